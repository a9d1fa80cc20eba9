// A board whose configuration files go to a server and come from there, by a management station.
#include <iostream>
#include <netinet/in.h>

#include "boards.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_row.h"
#include "file/operation/operation_run.h"
#include "file/server/backup_server.h"
#include "platform/depository/session.h"
#include "query/display/operation_display.h"
#include "tests/fixture/server.h"
#include "worlds.h"

namespace fs = std::filesystem;

namespace
{

// Runs each operation on the board and then notes here, and in the inherited models board and red,
// what it must have changed. The map stored is the measure for fetches: a name with an entry must
// come through, a name without one must fail.
class Files : public Boards
{
public:
    // Without a prepared folder the object serves for Prepare alone, as in FilesWorld, so the
    // server's files are not made up: there is no home folder to read them from yet.
    explicit Files(const std::string &prepared = "") : Boards(false, prepared)
    {
        if (prepared.empty())
            return;
        // The same two files lie on the server and in the board's home. Their entries in stored
        // hold the board's part and red's part, since a later fetch brings back both.
        for (const std::string old : {"old.cfg", "old.dat"}) {
            onServer[old] = Content("home/" + old);
            stored[old] = {board.files[old], red.files[InBoard(old)]};
        }
        // At most the first 300 bytes of the archive. Like empty.cfg, it gets no entry in stored,
        // so FetchStartup expects its fetch to fail.
        onServer["damaged.zip"] = Content("home/old.zip").substr(0, 300);
        onServer["lines.txt"] = "port fetched\r\n";
        stored["lines.txt"].text = {{"port fetched"}};
        onServer["empty.cfg"] = "";
    }

    // ---- What the station asks for

    void SaveByStation(const std::string &file)
    {
        // A refusal is no failure of the test here; the model just stays as it was.
        if (Operate(board, CFG_QVCM_RUN2STARTUP, file))
            HasSaved(board, file);
    }
    void SendRunning(System &system, const std::string &file)
    {
        const bool isSent = Operate(system, CFG_QVCM_RUN2NET, file);
        EXPECT_TRUE(isSent);
        if (isSent)
            stored[file] = {{system.running}, {red.running}};
    }
    // Files of different kinds are not made into each other.
    void SendStartup(const std::string &file)
    {
        // With equal extensions the operation must succeed. With different ones, such as old.cfg
        // sent as startup.dat, either end is accepted, but after a failure nothing is stored, and
        // a later fetch of startup.dat is then expected to fail.
        const bool isSent = Operate(board, CFG_QVCM_STARTUP2NET, file);
        EXPECT_TRUE(isSent || fs::path(file).extension() != fs::path(board.next).extension());
        if (isSent)
            stored[file] = {board.files[board.next], red.files[InBoard(board.next)]};
    }
    void FetchStartup(System &system, const std::string &file)
    {
        const bool isFetched = Operate(system, CFG_QVCM_NET2STARTUP, file);
        // Checked in both directions, so a fetch that succeeds without an entry is as wrong as one
        // that fails with it. It has to come before stored[file] below, which would itself create
        // a missing entry.
        EXPECT_EQ(isFetched, stored.contains(file));
        if (!isFetched)
            return;
        Look();
        const std::string next = NextFile(system); // the board gives it a name
        written.insert(next);
        system.files[next] = stored[file].text;
        // A file fetched for the board, whose vs is 0, replaces red's file of that name, too. One
        // fetched for red leaves the second part unused.
        if (!system.vs)
            red.files[InBoard(next)] = stored[file].ofRed;
        Chosen(system, next);
    }
    void FetchLines(const std::string &file)
    {
        const bool isFetched = Operate(board, CFG_QVCM_NET2RUN, file);
        EXPECT_EQ(isFetched, stored.contains(file));
        if (!isFetched)
            return;
        Text all = board.running;
        // Fetched lines are added to what runs and take nothing away. Since merge moves lines out
        // of its source, it gets a copy, and stored stays whole for a second fetch.
        all.merge(Text(*stored[file].text.begin()));
        if (all != board.running) // else nothing was committed, and the last word was another one
            Changed(board, all);
    }

    void SaveNoMore()
    {
        // That autosave:on came earlier in the sequence does not prove that its line still runs,
        // because other steps may have replaced the configuration since.
        if (board.running.contains(SAVES_ITSELF))
            Commit(board, "undo autosave 0");
    }

    // ---- What else happens to files

    void DeleteFile(const std::string &file)
    {
        User user(*this);
        board::Writer request(Agent().Id(), CFG_CFGI_DELETE_STARTUP, user.Id(), Agent().NextTransNo());
        // The name travels with its closing zero: old.cfg has 7 characters and goes as 8 bytes.
        request.Add(1, {reinterpret_cast<const uint8_t *>(file.c_str()), file.size() + 1});
        const uint32_t result = Ask(Agent().Ask(request.Take()), MINUTE_MS).result;
        std::cout << "   delete " << file << ": " << std::hex << result << std::dec << std::endl;
        user.End();
        // The board must refuse to delete the file of its next start and a file that it does not
        // have. So a second delete:old.cfg expects a refusal, as the first one has erased the name
        // from the model.
        EXPECT_EQ(result != 0, file == board.next || !board.files.contains(file));
        if (result)
            return;
        written.insert(file);
        board.files.erase(file);
    }

private:
    FileServer &Server()
    {
        // Started at the first operation and kept for the rest of the sequence, so what one step
        // sends is there for a later fetch. Each stream is closed at the end of its statement, so
        // the contents are complete before anybody connects.
        if (!server) {
            server = std::make_unique<FileServer>();
            for (const auto &[name, content] : onServer)
                std::ofstream(server->Path(name)) << content;
        }
        return *server;
    }
    // Whether the operation succeeds. It ends in its time in any case.
    bool Operate(System &system, uint32_t type, const std::string &file)
    {
        constexpr uint32_t FIELDS = 21, MEANT = 0x17F, STATUS_ONLY = 0x10F;
        // The session belongs to the system whose files are meant, and State below reads the block
        // of that same system.
        User station(*this, false, {.vs = system.vs});
        CFG_QVCM_OPT_ENTRY row{.Index = 1,
                               .Type = type,
                               .Protocol = CFG_TRANSFER_FTP,
                               .ServIpAddr = INADDR_LOOPBACK,
                               .ServPort = Server().Port()};
        // One request both creates the row and starts it. The row outlives the operation, so it is
        // destroyed below; each call uses index 1 again.
        row.RowStatus = CFG_QVCM_ROW_CREATE_AND_GO;
        row.OperOnError = 2; // it goes on
        row.uiServAddrType = 1;
        row.uiChannelId = DEP_GetSessionCB(station.Id())->uiChannelID;
        // copy adds no closing zero. The row starts out zeroed and its last byte is never written,
        // so even a name that is cut short stays terminated.
        file.copy(row.FileName, sizeof row.FileName - 1);
        strcpy(row.UserName, FileServer::USER);
        strcpy(row.PassWd, FileServer::PASSWORD);
        strcpy(row.szSsnUserName, "station");
        uint32_t result =
            Ask(station.Session().Act(CFG_CLASS_QVCM_OPT, board::BytesOf(row), FIELDS, MEANT), MINUTE_MS).result;
        // Reads the state of the newest result straight from the board's memory, or 0 while the
        // list is empty.
        const auto State = [&] {
            const CFG_QVCM_CB &block = *CFG_QVCM_GetQvcmCB(Local()->uiLrID, system.vs, Local());
            const auto *last = reinterpret_cast<const CFG_QVCM_RSLT_NODE *>(PLT_ListLast(&block.stResultList));
            return last ? last->stRslt.stResult.uiState : 0;
        };
        // Here result is still the answer to the request, and 0 means that it was taken. From then
        // on it holds the state in which the operation ended; a refused request has no row to wait
        // for or destroy.
        if (!result) {
            EXPECT_TRUE(RunInRealTime([&] { return State() != CFG_QVCM_STATE_ACTIVE; })) << "it does not end";
            result = State();
            row.RowStatus = CFG_QVCM_ROW_DESTROY;
            EXPECT_EQ(
                Ask(station.Session().Act(CFG_CLASS_QVCM_OPT, board::BytesOf(row), FIELDS, STATUS_ONLY), MINUTE_MS)
                    .result,
                0u);
        }
        std::cout << "   operation " << type << " with " << file << " ends in state " << result << std::endl;
        station.End();
        return result == CFG_QVCM_STATE_SUCCESS;
    }

    std::unique_ptr<FileServer> server;
    struct Stored {
        Texts text, ofRed;
    };
    std::map<std::string, std::string> onServer; // from the beginning
    std::map<std::string, Stored> stored;        // what configurations are there
};

// Wraps a step of Files so that it fits the table type of Boards. The cast holds because play in
// FilesWorld hands these steps a Files object.
template <class Take> std::function<void(Boards &)> OfFiles(Take take)
{
    return [take](Boards &board) { take(static_cast<Files &>(board)); };
}

// The optional third entry names a step that must have come earlier in the sequence, which
// makesSense checks. It need not have succeeded: a fetch asks stored for that.
const Step STEPS[] = {
    {"station:save:new.cfg", OfFiles([](Files &f) { f.SaveByStation("new.cfg"); })},
    {"station:save", OfFiles([](Files &f) { f.SaveByStation(f.board.next); })},
    {"send:running.cfg", OfFiles([](Files &f) { f.SendRunning(f.board, "running.cfg"); })},
    {"send:startup.cfg", OfFiles([](Files &f) { f.SendStartup("startup.cfg"); })},
    {"send:startup.dat", OfFiles([](Files &f) { f.SendStartup("startup.dat"); })},
    {"fetch:running.cfg", OfFiles([](Files &f) { f.FetchStartup(f.board, "running.cfg"); }), "send:running.cfg"},
    {"fetch:startup.cfg", OfFiles([](Files &f) { f.FetchStartup(f.board, "startup.cfg"); }), "send:startup.cfg"},
    {"fetch:startup.dat", OfFiles([](Files &f) { f.FetchStartup(f.board, "startup.dat"); }), "send:startup.dat"},
    {"fetch:old.cfg", OfFiles([](Files &f) { f.FetchStartup(f.board, "old.cfg"); })},
    {"fetch:old.dat", OfFiles([](Files &f) { f.FetchStartup(f.board, "old.dat"); })},
    {"fetch:missing.cfg", OfFiles([](Files &f) { f.FetchStartup(f.board, "missing.cfg"); })},
    {"fetch:empty.cfg", OfFiles([](Files &f) { f.FetchStartup(f.board, "empty.cfg"); })},
    {"fetch:damaged.zip", OfFiles([](Files &f) { f.FetchStartup(f.board, "damaged.zip"); })},
    {"fetch:lines", OfFiles([](Files &f) { f.FetchLines("lines.txt"); })},
    {"red.send", OfFiles([](Files &f) { f.SendRunning(f.red, "red.cfg"); })},
    {"red.fetch", OfFiles([](Files &f) { f.FetchStartup(f.red, "red.cfg"); }), "red.send"},
    {"delete:old.cfg", OfFiles([](Files &f) { f.DeleteFile("old.cfg"); })},
    {"delete:next", OfFiles([](Files &f) { f.DeleteFile(f.board.next); })},
    {"autosave:on", OfFiles([](Files &f) { f.Commit(f.board, f.SAVES_ITSELF); })},
    {"autosave:off", OfFiles([](Files &f) { f.SaveNoMore(); }), "autosave:on"},
    {"hour", OfFiles([](Files &f) { f.Pass(61); })},
};
// Of the board's own steps those that meet files.
const std::set<std::string> COMMON{
    "commit",         "save",           "save:new.cfg", "choose:new.cfg", "choose:old.cfg",
    "choose:old.dat", "choose:nothing", "red.commit",   "red.save",       "cut"};

const Step &Find(const std::string &name)
{
    // The table above goes before the board's own steps. The second search is dereferenced
    // unchecked, so each name in COMMON must be one of BoardSteps.
    const auto found = std::ranges::find(STEPS, name, &Step::name);
    return found == std::end(STEPS) ? *std::ranges::find(BoardSteps(), name, &Step::name) : *found;
}

} // namespace

World FilesWorld()
{
    World world{.beginnings = {"cfg", "dat", "zip", "db", "saving"},
                .steps = {},
                .makesSense = {},
                .prepare = {},
                .play = {},
                .pairs = 100,
                .longer = 10};
    for (const Step &step : STEPS)
        world.steps.push_back(step.name);
    world.steps.insert(world.steps.end(), COMMON.begin(), COMMON.end());
    world.makesSense = [](const Sequence &sequence) {
        // Judges the last step alone. It must differ from its predecessor and have its condition
        // behind it: cfg, hour, hour is dropped, and so is cfg, fetch:running.cfg without
        // send:running.cfg. The sequence needs at least two entries, the beginning and one step.
        const std::string &last = sequence.back(), behind = Find(last).behind;
        return last != *(sequence.end() - 2) && (behind.empty() || std::ranges::count(sequence, behind));
    };
    world.prepare = [](const std::string &beginning, const std::string &folder) { Files().Prepare(beginning, folder); };
    world.play = [](const Sequence &sequence, const std::string &prepared) {
        Files files(prepared);
        // Entry 0 is the beginning, which is already contained in the prepared folder.
        for (size_t n = 1; n < sequence.size(); ++n)
            files.Take(sequence[n], Find(sequence[n]).take);
        files.End();
    };
    return world;
}
