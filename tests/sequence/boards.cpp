/*
 * Foretells what a board and its virtual system red hold, and checks the real ones against it.
 * Prepare builds disks, which the constructor copies and describes again as texts by file. Take
 * lists the saved files, runs a step, and then compares running lines, startup files, the standby
 * and the files. Meanwhile Changed, HasSaved and Chosen keep the account, and CheckStart holds
 * what a start brings against the promised texts. Running and NextFile read only what the last
 * Look has stored in seen, so Look has to come first. End starts from copies of the disks.
 */
#include "boards.h"

#include <iostream>

#include "board/console/start.h"
#include "board/host/holdings.h"
#include "file/configuration_file.h"
#include "file/startup/startup_copy.h"
#include "tests/fixture/disk.h"

namespace fs = std::filesystem;

namespace
{

const std::set<std::string> EXTENSIONS{".cfg", ".zip", ".dat", ".db"};
const std::string OTHER = ".other";         // the second board's folder
constexpr uint32_t LITTLE_KB = 20;          // enough for a text, and for no database
const std::string FOREIGN = "port foreign"; // in a file that somebody has written elsewhere

// The space behind the number keeps 4 from matching "vlan 40 1"; only lines such as "vlan 4 1" are
// taken.
Text LinesOf(uint32_t vs, const Text &all)
{
    Text lines;
    std::ranges::copy_if(all, std::inserter(lines, lines.end()),
                         [&](const std::string &line) { return line.starts_with("vlan " + std::to_string(vs) + " "); });
    return lines;
}

} // namespace

Text With(Text text, const std::string &line)
{
    // For "undo port more" the object becomes "port more " with its trailing space. That removes
    // "port more" and "port more x", but not "port moreover".
    constexpr char UNDO[] = "undo ";
    if (!line.starts_with(UNDO))
        text.insert(line);
    else // whatever else the object has
        std::erase_if(text, [object = line.substr(strlen(UNDO)) + " "](const std::string &one) {
            return (one + " ").starts_with(object);
        });
    return text;
}

std::string Difference(const Text &expected, const Text &now)
{
    std::string difference;
    for (const std::string &line : expected)
        if (!now.contains(line))
            difference += "\n  missing: " + line;
    for (const std::string &line : now)
        if (!expected.contains(line))
            difference += "\n  too much: " + line;
    return difference;
}

const std::string Boards::RED_IS = "vscontainer 3 mode 1 name red";
const std::string Boards::RUNS = " state 1";
const std::string Boards::BLUE_RUNS = "vscontainer 4 mode 1 name blue state 1";

// What follows the start repeats the commits and saves of Prepare as texts, so a change of order
// or of lines there has to be made here, too.
Boards::Boards(bool isPair, const std::string &prepared)
{
    if (!isPair) {
        configuration.bManualHa = true;
        unsetenv("PLT_BUS");
    }
    if (prepared.empty())
        return;
    folder = getenv("BOARD_PLACE") + std::string("/board");
    CopyDisk(prepared, folder);
    if (isPair)
        CopyDisk(prepared + OTHER, other.Folder());
    for (const std::string &place : {folder, other.Folder()})
        MoveProduct(place);
    Start();
    Look();
    for (System *one : {&board, &red})
        one->Committed(Running(*one)), one->next = NextFile(*one);
    if (!HasRed()) {
        board.files[""] = {board.running};
        return;
    }
    board.hasHistory = red.hasHistory = true;
    EXPECT_TRUE(ComesToRun(RED));
    Text main = board.running, old, foreign;
    // Prepare made "port unsaved" behind the last save and "port more" just before it, so taking
    // them away one by one gives main and then old.
    main.erase("port unsaved");
    (old = main).erase("port more");
    std::ranges::remove_copy_if(old, std::inserter(foreign, foreign.end()), [](const std::string &line) {
        return line.starts_with("vs") || line == "port base" || line == SAVES_ITSELF;
    });
    board.files = {{"", {foreign}}, {board.next, {main}}, {"foreign.cfg", {With(foreign, FOREIGN)}}};
    for (const std::string file : {"old.cfg", "old.zip", "old.dat", "old.db", MISTYPED.c_str()})
        board.files[file] = {old};
    // "vlan 3 5" is in none of these: Prepare commits it behind the last save.
    red.files = {{"", {{}}}, {"redold.cfg", {{"vlan 3 1"}}}, {"red.cfg", {{"vlan 3 1", "vlan 3 2"}}}};
    // The board's files were saved when red had vlan 3 1 and 3 2, just as red.cfg. A start without
    // a file, or from the foreign one, brings no lines of red.
    for (const auto &[file, text] : board.files)
        red.files[InBoard(file)] = file.empty() || file == "foreign.cfg" ? Texts{{}} : red.files["red.cfg"];
    if (isPair) {
        ReturnStandby();
        MayHaveSaved(board, board.next);
    }
}

// One that names the startup file knows where that lies.
void Boards::MoveProduct(const std::string &place)
{
    const std::string settings = place + "/board.ini", home = "/qebv8/os/run/home/";
    std::ifstream in(settings);
    std::string text{std::istreambuf_iterator<char>(in), {}};
    if (const size_t end = text.find(home); end != text.npos) {
        // With place /b, "x=/a/qebv8/os/run/home/main.dat" becomes
        // "x=/b/qebv8/os/run/home/main.dat": what lies between the equals sign and the home path
        // is replaced.
        const size_t start = text.rfind('=', end) + 1;
        std::ofstream(settings) << text.replace(start, end - start, place);
    }
}

std::string Boards::MoreModel() const
{
    return policies;
}

// Leaves the disks in place and in place with OTHER behind it, where the constructor looks for
// them. A beginning other than new, bare, names and saving is itself the extension of the main
// file: zip gives main.zip.
void Boards::Prepare(const std::string &beginning, const std::string &place)
{
    const bool isBare = beginning == "bare", names = beginning == "names", savesItself = beginning == "saving";
    if (isBare) // its .dat files are bare databases, and it saves what nobody has saved
        policies = "row extpolicy 14=2\nrow cfgpolicy 1=48 2=1";
    if (names) // its startup files itself
        policies = "row extpolicy 19=1";
    SetUp();
    if (!configuration.bManualHa)
        Fill();
    if (beginning != "new") {
        if (savesItself) {
            EXPECT_EQ(Configure(0, {SAVES_ITSELF}), 0u);
        }
        EXPECT_EQ(Create(RED, "red"), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
        EXPECT_EQ(SaveForNextStart(RED, "redold.cfg"), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
        EXPECT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        EXPECT_EQ(Configure(0, {"port base"}), 0u);
        for (const char *old : {"old.cfg", "old.zip", "old.dat", "old.db"})
            EXPECT_EQ(SaveForNextStart(0, old), 0u);
        EXPECT_EQ(Configure(0, {"port more"}), 0u);
        EXPECT_EQ(SaveForNextStart(0, "main." + (isBare || names ? "dat" : savesItself ? "cfg" : beginning)), 0u);
        EXPECT_EQ(Configure(0, {"port unsaved"}), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 5"}), 0u);
        const std::string text = Content("home/old.cfg"), begin = "#\n";
        const size_t from = text.find(begin) + begin.size();
        Put("home/foreign.cfg", begin + FOREIGN + "\n#\n");
        Put("home/" + MISTYPED, begin + "prot base\n" + text.substr(from, text.find("!CfgFileHmac") - from) + "#\n");
        for (const std::string file : {"foreign.cfg", MISTYPED.c_str()})
            if (!configuration.bManualHa)
                fs::copy(Real("home/" + file), other.Folder() + Real("home/").substr(folder.size()));
        Settle(2000);
    }
    other.Stop();
    ShutDown();
    fs::rename(folder, place);
    fs::rename(other.Folder(), place + OTHER);
}

// ---- The rules

void Boards::HasSaved(System &system, const std::string &file)
{
    written.insert(file);
    // With a standby the file is on both disks, without one only here; StartOther drops files that
    // the other disk lacks.
    if (hasStandby)
        savedAlone.erase(file);
    else
        savedAlone.insert(file);
    const Text lasts = trial && !system.vs ? beforeTrial : system.running; // a start takes a trial back
    // Outside a trial both texts are equal and the set holds one. In a trial the file may give the
    // tried line or the state before it.
    system.files[file] = {system.running, lasts};
    // A save of the board holds red as well: the present one, and newer than red's own file, so
    // earlier notes on this file end.
    if (!system.vs) {
        red.files[InBoard(file)] = {red.running};
        redOf.erase(file);
        olderThanRed.erase(file);
    }
    if (file != system.next)
        return;
    system.promised = {lasts};
    system.isChosen = false;
    if (system.vs)
        RedHasNewFile();
    else
        TakeBoardsChoiceBack();
}

// Whoever commits wants all of what runs at the next start.
void Boards::Changed(System &system, const Text &now)
{
    if (isProtected) {
        system.running = now;
        return;
    }
    system.Committed(now);
    if (&system == &red)
        board.promised = {board.running}, board.isCommitted = true;
    TakeBoardsChoiceBack();
    // FollowOwnChoice asks NextFile, which sees only what Look has fetched.
    Look();
    FollowOwnChoice(system); // what is committed from now on is not in that file
}

// A board without a startup file saves what runs and chooses that file by itself.
void Boards::FollowOwnChoice(System &system)
{
    const std::string file = NextFile(system);
    if (!system.next.empty() || file.empty())
        return;
    EXPECT_TRUE(system.IsKept()) << "the board starts from " << file << ", though nobody has committed";
    system.next = file;
    system.isChosen = false;
    system.files[file] = {system.running};
    if (!hasStandby)
        savedAlone.insert(file);
}

// A virtual system that runs keeps its commits, or who chooses hears that it loses them. Then it may come from its own
// file. One that is as it was saved may come from the board's file.
void Boards::Chosen(System &system, const std::string &file)
{
    system.Chosen(file);
    if (system.vs) {
        RedHasNewFile();
        return;
    }
    const Text blue = LinesOf(BLUE, board.running); // it has no file of its own
    // Blue may come back with its present vlan lines, too: with "vlan 4 1" in the file and "vlan 4
    // 2" running, both texts are promised. The loop goes over a copy, because it inserts into the
    // set.
    for (Text text : Texts(board.promised))
        if (text.contains(BLUE_RUNS)) {
            std::erase_if(text, [](const std::string &line) { return line.starts_with("vlan 4 "); });
            text.insert(blue.begin(), blue.end());
            board.promised.insert(text);
        }
    const bool isAsked = IsActive() && !file.empty();
    const std::string note = isAsked ? board::NoteOnChoice() : "";
    if (isAsked && note.empty()) { // the board runs that configuration
        TakeBoardsChoiceBack();
        return;
    }
    const bool isTold = !isAsked || !HasRed() || note.find("committed in red") != note.npos;
    EXPECT_TRUE(isTold || !DoesRedRun() || !red.IsKept() || red.files[red.next].contains(red.running))
        << "nobody was told that red loses something";
    const bool isKept = HasRed() && red.IsKept();
    hasBoardChosenForRed |= isKept;
    red.promised = isKept ? Texts{red.running} : Texts{}; // nobody minds that
    // Merge takes the elements out of its source, so it gets a copy and red.files keeps its texts.
    red.promised.merge(Texts(red.files[red.next]));
    // The board's file counts where red has no file of its own, or where that file is not older
    // than red's. With "vlan 3 5" committed behind red.cfg and old.cfg chosen, red may come back
    // with that line, if it is kept, or without it.
    if (red.next.empty() || (isTold && !olderThanRed.contains(file)))
        red.promised.merge(Texts(red.files[InBoard(file)]));
    isOtherRedChosen = redOf.contains(file);
    if (isOtherRedChosen) {
        // That file was saved beside an earlier red, so the startup file of that one and its part
        // of the board's file replace the promise for the present one.
        System other = *redOf[file];
        Texts theirs = other.files[other.next];
        theirs.merge(Texts(other.files[InBoard(file)]));
        if (IsDatabaseOnly(file.c_str(), Local())) // it does not tell when it was saved
            theirs.merge(red.promised);
        red.promised = theirs;
    }
}

void Boards::TakeBoardsChoiceBack()
{
    isOtherRedChosen = false;
    if (std::exchange(hasBoardChosenForRed, false))
        red.promised = {red.running};
}

void Boards::RedHasNewFile()
{
    hasBoardChosenForRed = false;
    // Every file of the board known now is older than red's new one, until HasSaved takes it off
    // the list again.
    for (const auto &[file, texts] : board.files)
        olderThanRed.insert(file);
}

void Boards::Look()
{
    seen = IsActive() ? board::Holdings() : OtherHoldings();
}

Text Boards::Running(const System &system) const
{
    Text lines;
    std::istringstream in(seen);
    std::string line;
    // The first line is dropped, and the list ends at "change ". Red gets only lines with "vlan 3
    // "; "vscontainer 3 ..." and "vlan 4 ..." count for the board.
    for (std::getline(in, line); std::getline(in, line) && !line.starts_with("change ");)
        if (line.starts_with("vlan 3 ") == (system.vs == RED))
            lines.insert(line);
    return lines;
}

std::string Boards::NextFile(const System &system) const
{
    const std::string words = "\nsystem " + std::to_string(system.vs) + " starts next from ";
    const size_t at = seen.find(words);
    // For red.cfg of system 3 the words take 27 characters and the name 7: the line ends at + 34,
    // and 34 - 27 gives the length. The search starts at at + 1, because at itself is a line
    // break.
    return at == seen.npos ? "" : seen.substr(at + words.size(), seen.find('\n', at + 1) - at - words.size());
}

// While it waits somebody may have its number or its name.
std::string Boards::FolderOfRed() const
{
    const std::string folder = "home/VS_red";
    char name[CFG_FILE_NAME_LEN] = "";
    if (CFG_GetVsStartupName(RED, name, sizeof name, nullptr) == 0 && name == std::string("red"))
        return folder;
    // Otherwise its key is one that leaves RED as the remainder by PLT_VS_ASIDE and still bears
    // the name. The loop ends when there is no further key, and then the folder is empty.
    for (uint32_t vs = RED; CFG_GetNextVsStartupKey(vs, &vs, nullptr) == 0;)
        if (char path[CFG_PATH_LEN];
            vs % PLT_VS_ASIDE == RED && CFG_GetVsStartupName(vs, name, sizeof name, nullptr) == 0 &&
            name == std::string("red") && CFG_MakeStartupRelFullPath(0, vs, "", path, nullptr) == 0)
            return path;
    return "";
}

std::map<std::string, std::string> Boards::SavedFiles() const
{
    std::map<std::string, std::string> files;
    // Files of both folders go into one map by bare name, so a name that is in both keeps the
    // content from red's folder.
    for (const fs::path place : {std::string("home"), FolderOfRed()})
        if (!place.empty() && fs::exists(Real(place)))
            for (const fs::directory_entry &entry : fs::directory_iterator(Real(place)))
                if (EXTENSIONS.contains(entry.path().extension()))
                    files[entry.path().filename()] = Content(place / entry.path().filename());
    return files;
}

bool Boards::IsToHoldWhatRuns(const System &system) const
{
    if (system.vs && !HasRed())
        return false;
    return system.IsKept() || (trial && system.promised.contains(beforeTrial));
}

bool Boards::MayWrite(const System &system) const
{
    // A chosen file is left alone until isChosen is reset, as a save into it does.
    return IsToHoldWhatRuns(system) && (!system.isChosen || system.next.empty());
}

void Boards::MayHaveSaved(System &system, const std::string &file)
{
    // Adds to what the file may hold, where HasSaved replaces it: the moment of the save is
    // unknown, so each text that ran during the step is possible.
    system.files[file].merge(Texts(system.ran));
    system.files[file].insert(system.running);
    if (trial && !system.vs)
        system.files[file].insert(beforeTrial);
    if (!system.vs) {
        red.files[InBoard(file)].merge(Texts(red.ran));
        red.files[InBoard(file)].insert(red.running);
        redOf.erase(file);
    }
}

void Boards::CheckFiles(const std::map<std::string, std::string> &before)
{
    const auto now = SavedFiles();
    for (const auto &[file, content] : before) {
        if ((isOtherDisk && savedAlone.contains(file)) || (isOtherRed && !board.files.contains(file)))
            continue;
        System &owner = file == red.next ? red : board;
        EXPECT_TRUE(now.contains(file) || written.contains(file) ||
                    !(board.files.contains(file) || red.files.contains(file)))
            << file << " is gone";
        if (written.contains(file) || !now.contains(file) || now.at(file) == content)
            continue;
        // The step did not announce this change, so it must be the board's own save: into the
        // startup file, or into the one that was it when a fill began.
        EXPECT_TRUE(file == nextInFill || (file == owner.next && MayWrite(owner))) << file << " has changed";
        MayHaveSaved(owner, file);
    }
}

void Boards::Take(const std::string &name, const std::function<void(Boards &)> &step)
{
    if (name.starts_with("red.") && !DoesRedRun()) {
        room = Room::PLENTY; // the next step is not for little room
        return;
    }
    std::cout << "-- " << name << std::endl;
    // Taken before the step, since CheckFiles compares with it; the marks of the last step end
    // here, too.
    const auto files = SavedFiles();
    written.clear(), isOtherDisk = isOtherRed = false;
    board.ran = red.ran = {};
    if (room != Room::PLENTY)
        PLT_SetDiskFree(room == Room::NONE ? 0 : LITTLE_KB);
    // Noted before the step, which may itself set room for the next one, as FillDisk does. Only
    // the step behind that ends the shortage.
    const bool isTight = room != Room::PLENTY;
    step(*this);
    if (isTight) {
        room = Room::PLENTY;
        Settle(1000);
        PLT_SetDiskFree(UINT32_MAX);
        Settle(2 * MINUTE_MS); // a standby gets what it has missed
    }
    // The fill still runs, so nothing is compared yet. The next step does that, and nextInFill is
    // kept for it.
    if (std::exchange(isBeginning, false)) {
        if (MayWrite(board)) // it is saved first
            MayHaveSaved(board, nextInFill = board.next);
        return;
    }
    Settle();
    Look();
    for (System *one : {&board, &red}) {
        const std::string whose = one->vs ? "red" : "board";
        EXPECT_EQ(Difference(one->running, Running(*one)), "") << "runs in " << whose;
        if (one->vs && !HasRed())
            continue;
        FollowOwnChoice(*one);
        EXPECT_EQ(NextFile(*one), one->next) << "the startup file of " << whose;
    }
    if (hasStandby)
        CheckStandby(); // a fill that has waited saves first
    CheckFiles(files);
    nextInFill.clear();
}

void Boards::CheckStandby()
{
    EXPECT_TRUE(Run([&] { return IsStandbyFilled(); }, MINUTE_MS)) << "the standby is not filled";
    // A filled standby has got the rest by now; only files that were deleted here and kept there
    // may still differ.
    std::erase_if(savedAlone, [&](const std::string &file) { return !onOtherDisk.contains(file); });
    std::set<std::string> except = savedAlone;
    except.insert("initial.config"); // made anew where it is missing
    if (!HasNextStartText(Local()))
        except.insert("config.dat"); // the database beside a text: no start looks at it
    EXPECT_TRUE(Alike(except));
}

void Boards::CheckStart()
{
    isProtected = false;
    Look();
    std::cout << board::ReportOfStart().text << std::endl;
    EXPECT_TRUE(!DoesRedRun() || ComesToRun(RED));
    Look();
    if (std::exchange(isOtherRedChosen, false) && HasRed() && redOf.contains(board.next) &&
        NextFile(red) == redOf[board.next]->next)
        RedIsThatOf(board.next);
    for (System *one : {&board, &red}) {
        const Text now = Running(*one);
        if (one->vs && HasRed() && !DoesRedRun()) { // it gets its promise when it is resumed
            one->running = now;
            continue;
        }
        EXPECT_TRUE(one->promised.contains(now) || (one->vs && !HasRed())) // the board's configuration has no red
            << (one->vs ? "red" : "the board") << " has" << Difference(*one->promised.begin(), now);
        one->isChosen = one->isChosen && (one->isCommitted || one->next == MISTYPED); // else the start has taken it
        one->Committed(now);
    }
}

void Boards::KeepDisks()
{
    const auto Keep = [&](const std::string &from, uint32_t number) {
        // The number is taken before the entry is added. A pair gives .cut0 and .cut1, and behind
        // the commits of End .cut2 and .cut3; each keeps the account of that moment.
        disks.push_back(
            {folder + ".cut" + std::to_string(disks.size()), from, number, board, red, redOf, isOtherRedChosen});
        CopyDisk(from, disks.back().copy);
    };
    Keep(folder, configuration.uiBoard);
    if (hasStandby)
        Keep(other.Folder(), other.number);
}

void Boards::StartFrom(const Disk &disk)
{
    folder = disk.folder;
    configuration.uiBoard = disk.number;
    PutDiskBack(disk.copy, folder);
    board = disk.board, red = disk.red, redOf = disk.redOf, isOtherRedChosen = disk.isOtherRedChosen;
}

// The text of a startup file gives what its translation gives.
void Boards::StartWithAndWithoutTranslation(const Disk &disk)
{
    constexpr char TRANSLATION[] = "/qebv8/os/run/data/app/cfgTransTarget.dat";
    Disk text = disk;
    text.copy += ".text";
    const bool isTranslated = fs::exists(disk.copy + TRANSLATION);
    if (isTranslated)
        CopyDisk(disk.copy, text.copy);
    StartFrom(disk);
    Start();
    CheckStart();
    ShutDown();
    if (!isTranslated)
        return;
    // StartFrom overwrites board and red, so the results of the first start are kept here.
    const Text ofBoard = board.running, ofRed = red.running;
    StartFrom(text);
    fs::remove(folder + TRANSLATION);
    Start();
    CheckStart();
    ShutDown();
    EXPECT_EQ(Difference(board.running, ofBoard) + Difference(red.running, ofRed), "") << "by the translation";
}

void Boards::End()
{
    KeepDisks();
    // During a trial nothing further is committed, so only the first cut is tried.
    if (!trial) {
        std::cout << "-- commits, and the power fails" << std::endl;
        Commit(board);
        if (DoesRedRun())
            Commit(red);
        Settle();
        KeepDisks();
    }
    trial.reset();
    other.Stop(SIGKILL);
    ShutDown();
    for (const Disk &disk : disks) {
        std::cout << "-- board " << disk.number << " starts" << std::endl;
        StartWithAndWithoutTranslation(disk);
    }
}
