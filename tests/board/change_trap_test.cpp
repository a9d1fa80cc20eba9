// What management stations hear of changes, and what the event log keeps of them.
#include <filesystem>
#include <fstream>

#include "tests/fixture/board.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace
{

class ChangeTrapScenario : public BoardScenario
{
protected:
    static constexpr uint32_t TICK_MS = 3000;

    // The texts of an event's lines since the last call.
    std::vector<std::string> Events(const std::string &id)
    {
        // Each call reads the whole log again and drops the first `seen` texts, so the count fits
        // only while a test keeps to one id: with a second id, lines would be skipped by a number
        // that was not theirs.
        std::vector<std::string> found;
        for (const auto &file : std::filesystem::directory_iterator(board::LogFolder())) {
            std::ifstream log(file.path());
            for (std::string line; std::getline(log, line);)
                if (line.find("sink=event") != line.npos && line.find("id=" + id) != line.npos)
                    found.push_back(line.substr(line.find("text=\"") + 6));
        }
        // The log may hold fewer lines than at the last call; without the min the start would lie
        // behind the end. `seen` then falls back to the smaller number.
        std::vector<std::string> fresh(found.begin() + std::min(seen, found.size()), found.end());
        seen = found.size();
        return fresh;
    }
    void Wait(uint32_t ms = TICK_MS)
    {
        // The condition never holds, so the time alone ends the run.
        Run([] { return false; }, ms);
    }
    size_t seen = 0;
};

TEST_F(ChangeTrapScenario, ChangesAreReportedOnceWithinThreeSeconds)
{
    const std::string changed = "0x08150016";
    User user(*this);
    Wait();
    Events(changed);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(user.Edit("port port1 mtu 9200"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    // Read behind the second commit: both commits fall into one period, so the single line
    // expected below carries the newer number and the first commit gets no line of its own.
    const std::string number = std::to_string(DEP_VsUserConfigIDGet(Local()->uiLrID, 0));
    Wait();
    EXPECT_THAT(Events(changed), ElementsAre(StartsWith(number + ",0,10000,")));
    Wait();
    EXPECT_THAT(Events(changed), IsEmpty());
}

class ChangeNotice : public ChangeTrapScenario
{
    std::string MoreModel() const override { return "row cfgpolicy 1=37 2=1"; }
};

TEST_F(ChangeNotice, ReachesTheApplication)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    Wait();
    EXPECT_EQ(Host().App().Told().back(), "do changenotice 0 " + std::to_string(DEP_VsUserConfigIDGet(0, 0)));
    EXPECT_EQ(user.Edit("port port1 mtu 9200"), 0u) << "nothing is left that would hold a commit up";
    EXPECT_EQ(user.Commit(), 0u);
}

TEST_F(ChangeTrapScenario, EachChangedLineIsLoggedAMinuteAfterTheLastChange)
{
    const std::string line = "0x0815111a";
    constexpr uint32_t SECOND = 1000;
    User user(*this);
    Wait(90 * SECOND); // the first record is the base, and tells nothing
    EXPECT_THAT(Events(line), IsEmpty());
    for (const char *edit : {"port port1 mtu 9100", "port port1 mtu 9200"}) {
        EXPECT_EQ(user.Edit(edit), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        // After both rounds the first commit is 100 seconds old and the second 50. Nothing is
        // logged yet, so a commit starts the minute anew; 20 seconds more make it 70, and the one
        // line then shows 9200.
        Wait(50 * SECOND);
    }
    EXPECT_THAT(Events(line), IsEmpty());
    Wait(20 * SECOND);
    EXPECT_THAT(Events(line), ElementsAre(HasSubstr("port port1 mtu 9200")));

    EXPECT_EQ(user.Edit("undo port port1 mtu"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    Wait(70 * SECOND);
    EXPECT_THAT(Events(line), ElementsAre(HasSubstr("port port1")));
}

} // namespace
