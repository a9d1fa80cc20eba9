// A start with one file of the board removed, emptied or cut.
#include "file/save/own_save.h"
#include "saved_board.h"
#include "tests/fixture/disk.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace
{

enum Damage { REMOVED, EMPTIED, HALVED };

class DamagedFile : public SavedBoard, public testing::WithParamInterface<std::string>
{
protected:
    // Write permission comes first, since without it a file could not be resized. Halving rounds
    // down: 7 bytes become 3, and a file of a single byte ends up empty, as with EMPTIED.
    static void Spoil(const std::string &path, Damage damage)
    {
        fs::permissions(path, fs::perms::owner_all);
        if (damage == REMOVED)
            fs::remove(path);
        else
            fs::resize_file(path, damage == EMPTIED ? 0 : fs::file_size(path) / 2);
    }
    // Each start finds the disk as it is now, but for one damage.
    void ForEachDamage(const std::vector<std::string> &files, const std::function<void()> &check)
    {
        // The board has to be off here, as each round starts it and shuts it down. Afterwards the
        // folder holds what the last round left, so a caller who needs the undamaged disk again
        // keeps a copy of its own.
        const std::string intact = folder + ".intact";
        CopyDisk(folder, intact);
        for (const std::string &file : files)
            for (Damage damage : {REMOVED, EMPTIED, HALVED}) {
                SCOPED_TRACE(file + ", damage " + std::to_string(damage));
                CopyDisk(intact, folder);
                // A file that this disk does not have is passed over and counts as no failure.
                if (!fs::exists(Real(file)))
                    continue;
                Spoil(Real(file), damage);
                Start();
                check();
                ShutDown();
            }
        fs::remove_all(intact);
    }
    static std::string BytesIn(const std::string &path)
    {
        // A file that cannot be opened gives an empty string, so comparing with bytes read earlier
        // also shows that the file is still there.
        std::ifstream file(Real(path), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // For "dat" the two paths are home/mine.dat and, with the prefix in front,
    // ../runbak/home/mine.dat.
    const std::string mine = "home/mine." + GetParam(), backup = "../runbak/";
};
INSTANTIATE_TEST_SUITE_P(Files, DamagedFile, testing::Values("dat", "cfg", "zip", "db"));

TEST_P(DamagedFile, TheOtherCopyServesAndMendsIt)
{
    Settle("mine." + GetParam());
    const std::string configuration = Running(), saved = BytesIn(mine);
    SwitchOff();
    // Eight files with three damages each make at most 24 starts for one parameter.
    ForEachDamage({mine, backup + mine, "data/app/config.dat", backup + "data/app/config.dat", "data/qebfile.ini",
                   backup + "data/qebfile.ini", "data/box/cfgdiff_mng.dat", folder + "/integrity.key"},
                  [&] {
                      EXPECT_EQ(Running(), configuration);
                      // Whichever of the two was spoilt, both must hold the saved bytes after the
                      // start, so serving from the other copy is not enough.
                      EXPECT_TRUE(BytesIn(mine) == saved && BytesIn(backup + mine) == saved);
                      EXPECT_THAT(board::ReportOfStart().text, AllOf(HasSubstr("mine."), Not(HasSubstr("Alarm"))));
                  });
}

// It says, among other things, that commits outlast a start.
TEST_P(DamagedFile, TheProductsPoliciesAreInItsBaseDatabaseAsWell)
{
    Settle("mine." + GetParam());
    ASSERT_EQ(Save("older.cfg"), 0u);
    SwitchOff();
    ForEachDamage({"data/com_cb_cfg.dat"}, [&] {
        EXPECT_EQ(Choose("older.cfg"), 0u);
        Commit("port later");
        // Read after the commit and before the restart, so the second start is held against what
        // the first one ran.
        const std::string before = Running();
        Restart();
        EXPECT_EQ(Running(), before);
    });
}

// These have no copy. The saved configuration stays, and a loss is told.
TEST_P(DamagedFile, NoCommitIsLostInSilence)
{
    Settle("mine." + GetParam());
    Restart();
    Commit("port logged");
    const std::string configuration = Running(), saved = BytesIn(mine);
    // Losing the logged commit passes only if the report of the start is not clean. Losing what
    // was saved does not pass at all.
    auto check = [&] {
        EXPECT_THAT(Running(), HasSubstr("port saved"));
        EXPECT_TRUE(BytesIn(mine) == saved && BytesIn(backup + mine) == saved);
        EXPECT_TRUE(Running() == configuration || !board::ReportOfStart().isClean);
    };
    SwitchOff();
    CopyDisk(folder, folder + ".cut");
    ForEachDamage({"data/box/points.log"}, check);

    PutDiskBack(folder + ".cut", folder);
    CopyDisk(folder, folder + ".cut");
    // Here both copies go at once, while ForEachDamage spoils one file at a time.
    for (const std::string area : {"", "../runbak/"})
        fs::remove(Real(area + "data/app/config.dat"));
    Start();
    check();
    ShutDown();

    // One start and an orderly end come first, because this part needs the two cfgdiff_0 files
    // that are then expected in the folder.
    PutDiskBack(folder + ".cut", folder);
    Start();
    ShutDown();
    std::vector<std::string> points;
    for (const auto &file : fs::directory_iterator(Real("data/box")))
        if (file.path().filename().string().starts_with("cfgdiff_0"))
            points.push_back(file.path());
    ASSERT_EQ(points.size(), 2u);
    CopyDisk(folder, folder + ".cut");
    ForEachDamage(points, check);

    // A flipped bit, also in the head: the commit before that one stays.
    PutDiskBack(folder + ".cut", folder);
    const std::string newest = std::ranges::max(points), point = BytesIn(newest);
    // Steps of nine move through the places of an eight-byte word: 8, 17 and 26 are its bytes 0, 1
    // and 2. So the flipped bit is not in the same byte of a field each time.
    for (size_t at = 8; at < point.size(); at += 9) {
        SCOPED_TRACE(at);
        CopyDisk(folder, folder + ".cut");
        std::string damaged = point;
        damaged[at] ^= 0x10;
        std::ofstream(newest, std::ios::binary) << damaged;
        Start();
        EXPECT_THAT(Running(), AllOf(HasSubstr("port unsaved"), Not(HasSubstr("port logged"))));
        EXPECT_FALSE(board::ReportOfStart().isClean);
        ShutDown();
        // The start has worked on the damaged disk, so the next offset needs the whole one again.
        PutDiskBack(folder + ".cut", folder);
    }
}

// Nor does one come back on top of later ones.
TEST_P(DamagedFile, ACommitBehindADamagedOneInTheLogStaysAway)
{
    Settle("mine." + GetParam());
    EXPECT_EQ(Save("mine." + GetParam()), 0u);
    const std::string before = BytesIn("data/box/points.log");
    Commit("port damaged");
    std::string log = BytesIn("data/box/points.log");
    // The first byte that the commit changed. If the log has only grown, from 100 bytes say, this
    // is 100, the first byte of the new part. It is taken before the next commit, so that the
    // damage hits this one and not the one behind it.
    const auto damaged = std::ranges::mismatch(log, before).in1 - log.begin();
    Commit("port behind");
    SwitchOff();
    log = BytesIn("data/box/points.log");
    log.at(damaged) ^= 0x10;
    std::ofstream(Real("data/box/points.log"), std::ios::binary) << log;
    Start();
    EXPECT_FALSE(board::ReportOfStart().isClean);
    // The new commit goes in after the loss. If the start had left the commit behind the damage in
    // the log, the restart below could bring it back and the comparison would fail.
    Commit("port later");
    const std::string configuration = Running();
    EXPECT_THAT(configuration, AllOf(HasSubstr("port saved"), Not(HasSubstr("port behind"))));
    Restart();
    EXPECT_EQ(Running(), configuration);
}

TEST_P(DamagedFile, AWrongCharacterInEitherProfileCostsNothing)
{
    Settle("mine." + GetParam());
    const std::string configuration = Running(), profile = Real("data/qebfile.ini");
    const std::string copy = Real(backup + "data/qebfile.ini");
    for (const std::string &path : {profile, copy})
        for (const char *word : {"next startup", "mine", "current startup"}) {
            SCOPED_TRACE(path + " " + word);
            SwitchOff();
            std::string text = BytesIn(path);
            ASSERT_NE(text.find(word), text.npos);
            // One character is replaced and the length stays: "mine" becomes "mi~e". The test does
            // not put the profile back, so the next round works on what this start leaves.
            text[text.find(word) + 2] = '~';
            fs::permissions(path, fs::perms::owner_all);
            std::ofstream(path) << text;
            Start();
            EXPECT_EQ(Running(), configuration);
        }
}

// The real program, as its operator sees it.
TEST_F(SavedBoard, TheConsoleTellsWhatItStartedFrom)
{
    Settle(CFG_USUAL_STARTUP);
    const std::string file = Real("home/startup.dat"), copy = Real("../runbak/home/startup.dat");
    SwitchOff();
    fs::remove(Real("data/qebfile.ini"));
    fs::remove(file);
    EXPECT_THAT(
        RunProgram(folder, "display"),
        AllOf(HasSubstr("Started from the database of startup.dat.\nThe startup file was taken from the backup"),
              HasSubstr("port unsaved")));
    // The run before may have brought the file back from its copy, so it is removed once more, now
    // together with the copy.
    fs::remove(file);
    fs::remove(copy);
    EXPECT_THAT(RunProgram(folder, "display"),
                AllOf(HasSubstr("an empty configuration"), HasSubstr("is missing"), HasSubstr("Alarm 0x0815200a")));
}

} // namespace
