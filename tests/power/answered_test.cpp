// What a request has done, when it was answered, outlasts a power cut at any step behind the answer.
#include <map>
#include <utility>

#include "checkpoint/control_block.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/record.h"
#include "checkpoint/user_label.h"
#include "cut.h"
#include "frame/list.h"
#include "saved_board.h"
#include "tests/fixture/disk.h"

namespace
{

using Facts = std::map<std::string, std::string>;

// Each of its steps has an answer.
struct Work {
    // Becomes the last part of the test's name, so it may hold only what is allowed there.
    const char *name;
    // Plain function pointers: the lambdas given below capture nothing and get the board as their
    // argument.
    std::vector<void (*)(class Answered &)> steps;
};

// Carries out requests and notes beside them what a start should find afterwards. The test
// compares these notes with what a board started from a cut disk really has.
class Answered : public SavedBoard, public testing::WithParamInterface<Work>
{
public:
    // The commit also decides what the next start runs, even when a file was chosen before; that
    // is why it overwrites atNextStart. The text is read before the user's session ends.
    void CommitAs(const std::string &user, const std::string &line, const std::string &label)
    {
        User somebody(*this, false, {.user = user});
        EXPECT_EQ(somebody.Edit(line), 0u);
        EXPECT_EQ(somebody.Commit({.description = "by " + user, .label = label}), 0u);
        atNextStart = Running();
        somebody.End();
    }
    template <class Record> void Do(uint32_t action, const Record &record, uint32_t fields)
    {
        EXPECT_EQ(Once([&](board::Session &session) { return session.Act(action, board::BytesOf(record), fields); }),
                  0u);
    }
    void Label(const std::string &id, const std::string &label)
    {
        // The record starts as zeros and each copy stops one byte short, so both texts stay
        // terminated.
        CFG_TAG_CKP_REC record{};
        id.copy(record.szCommitId, sizeof record.szCommitId - 1);
        label.copy(record.szLabel, sizeof record.szLabel - 1);
        Do(CFG_ACTION_TAG_CKP, record, 2);
    }
    void SaveAs(const std::string &file)
    {
        EXPECT_EQ(Save(file), 0u);
        // StartWith takes its expectation from here, so a file has to be saved through this method
        // before it is chosen.
        saved[file] = Running();
    }
    void Reboot()
    {
        ShutDown();
        Start();
    }
    void StartWith(const std::string &file)
    {
        EXPECT_EQ(Choose(file), 0u);
        atNextStart = saved[file];
    }

protected:
    // Puts the state into texts by name, so that two states can be compared piece by piece. The
    // running configuration is handed in, because during the work the one expected after a start
    // is wanted, and after a start the one that really runs. A file that doesn't exist gets no
    // entry.
    Facts Look(const std::string &running) const
    {
        Facts facts = {{"running", running}, {"next", board::NextStartupFile()}};
        for (const char *file : {"mine.dat", "other.zip"})
            if (const std::string path = Real(std::string("home/") + file); std::filesystem::exists(path))
                facts[file] = TextOf(path);
        const CFG_VS_CKP_CB &block = *CFG_GetCurVsCkpCb(0, Local());
        for (const DLL_LIST *list : {&block.stNormalList, &block.stLabelList})
            for (const CFG_CKP_INFO &one : ListOf<CFG_CKP_INFO>(*list)) {
                const CFG_CKP_REC &record = one.stRec;
                const uint8_t *time = reinterpret_cast<const uint8_t *>(&record.stTime);
                std::string &text = facts["checkpoint " + std::to_string(record.uiCommitId)];
                text = std::string(record.UserName) + ", " + record.Descrip + ", " + record.UserLabel + ", ";
                // The time goes in byte by byte, so a checkpoint that comes back with another time
                // is noticed.
                for (size_t i = 0; i < sizeof record.stTime; ++i)
                    text += std::to_string(time[i]) + " ";
            }
        return facts;
    }

    // Set by whichever came last, a commit or a choice: after StartWith("mine.dat") it is the text
    // saved there, after a further commit the running one.
    std::string atNextStart;
    Facts saved; // the configuration in each file
};

// Cuts the power around each step of the work, starts from each disk left behind, and expects each
// fact to be as it was after the last answered step or as the step under way would make it.
TEST_P(Answered, OutlastsAPowerCut)
{
    // The comparison is one of texts: 3 and 4 get the labels kept3 and kept4, 1 and 2 get none.
    for (const std::string number : {"1", "2", "3", "4"})
        CommitAs("anna", "port x" + number, number > "2" ? "kept" + number : "");
    SaveAs("mine.dat");
    StartWith("mine.dat");
    CommitAs("bert", "port x5", "");
    // Lets work that goes on behind the answers finish, so that the first known state is complete.
    Pass(2000);
    // known[n] is the state after n answered steps; the first entry is the one before the work.
    std::vector<Facts> known = {Look(Running())};
    std::vector<size_t> answered; // steps, at each cut
    const std::vector<std::string> disks = DisksOfEveryCut(
        folder,
        [&] {
            for (auto *step : GetParam().steps) {
                step(*this);
                // A cut reads the size of known under the same lock, possibly in another thread,
                // so it must not come while the vector grows.
                std::lock_guard guard(PowerCut::Lock());
                known.push_back(Look(atNextStart));
            }
            // Writing that goes on after the last answer is cut as well.
            Pass(2000);
        },
        [&] { answered.push_back(known.size() - 1); });
    std::pair<size_t, Facts> last;
    for (size_t i = 0; i < disks.size(); ++i) {
        // A disk with the same files and the same answered step as the one before would only
        // repeat its start. The exchange remembers the current pair even when they differ.
        if (std::pair now(answered[i], FilesOfAStart(disks[i], true)); now == std::exchange(last, now)) {
            std::filesystem::remove_all(disks[i]);
            continue;
        }
        StartOnDisk(disks[i]);
        SCOPED_TRACE("cut " + std::to_string(i) + " of " + std::to_string(disks.size()) + " after step " +
                     std::to_string(answered[i]));
        // For a cut after step 1 of 3, these are known[1] and known[2]. After the last step both
        // are the same entry, so nothing but the final state will do.
        const Facts found = Look(Running()), &before = known[answered[i]],
                    &after = known[std::min(answered[i] + 1, known.size() - 1)];
        const auto in = [](const Facts &facts, const std::string &what) {
            return facts.contains(what) ? facts.at(what) : "none";
        };
        // Only the names count here, the values are looked up again. A checkpoint of the first
        // state that an answered step deleted is "none" in before, so it must not come back. What
        // only the step under way would add is not judged.
        Facts all = known.front(); // what was deleted stays away
        all.insert(before.begin(), before.end());
        for (const auto &[what, text] : all)
            EXPECT_THAT(in(found, what), testing::AnyOf(in(before, what), in(after, what))) << what;
    }
}

// The steps of a work build on each other and on mine.dat, which the test saved and chose before.
// A reboot is a step like the others, so cuts come during shutdown and start too.
INSTANTIATE_TEST_SUITE_P(
    Works, Answered,
    testing::Values(Work{"Commit", {[](Answered &board) { board.CommitAs("carl", "port x6", "new"); }}},
                    Work{"LabelAndDeletion",
                         {[](Answered &board) { board.Label("4", "best"); },
                          [](Answered &board) { board.Do(CFG_ACTION_DEL_CKP, uint32_t{3}, 1); }}},
                    Work{"DeletionOfAll",
                         {[](Answered &board) { board.Do(CFG_ACTION_DEL_CKP, uint32_t{CFG_DEL_CKP_ALL}, 1); },
                          [](Answered &board) { board.CommitAs("carl", "port x6", "new"); }}},
                    Work{"SaveAndChoice",
                         {[](Answered &board) { board.SaveAs("mine.dat"); },
                          [](Answered &board) { board.SaveAs("other.zip"); },
                          [](Answered &board) { board.StartWith("other.zip"); }}},
                    Work{"CommitBehindTheStartFromAChoice",
                         {[](Answered &board) { board.StartWith("mine.dat"); },
                          [](Answered &board) { board.CommitAs("dora", "port x7", ""); },
                          [](Answered &board) { board.StartWith("mine.dat"); }, [](Answered &board) { board.Reboot(); },
                          [](Answered &board) { board.CommitAs("dora", "port x8", ""); }}}),
    [](const auto &test) { return test.param.name; });

} // namespace
