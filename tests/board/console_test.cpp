// What an operator sees at the command line of the real program.
#include <filesystem>

#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

class Console : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        home = Real("home/");
        ShutDown();
    }
    std::string home;
};

TEST_F(Console, ACheckpointHasOneNumberEverywhere)
{
    RunProgram(folder, "port port1 mtu 2001\ncommit\nport port1 mtu 2002\ncommit\nport port1 mtu 2003\ncommit");
    const std::string shown = RunProgram(folder, "display checkpoints\ndisplay history 1000000002\n"
                                                 "rollback last 1\ndisplay\nrollback 1000000001\ndisplay");
    EXPECT_THAT(shown, HasSubstr("\n1000000003 "));
    EXPECT_THAT(shown, Not(HasSubstr("1000000004"))) << "a start with the same configuration adds none";
    EXPECT_THAT(shown, testing::EndsWith("port port1 mtu 2002\n"
                                         "port port0 mtu 1500\nport port1 mtu 2002\n"
                                         "port port0 mtu 1500\nport port1 mtu 2001\n"));
}

TEST_F(Console, ShowsNoSecretAndSavesUnderNoBadName)
{
    const std::string longName = std::string(130, 'x') + ".cfg";
    const std::string shown =
        RunProgram(folder, "saveserver 1 0 address 127.0.0.1 password hush\nchanges\ncommit\ndisplay history\n"
                           "save ../data/x.zip\nsave x.txt\nsave " +
                               longName);
    EXPECT_THAT(shown, testing::ContainsRegex("password \\*{6}.*password \\*{6}"));
    EXPECT_THAT(shown, Not(HasSubstr("hush")));
    for (const std::string &name : {std::string("../data/x.zip"), std::string("x.txt"), longName})
        EXPECT_FALSE(std::filesystem::exists(home + name)) << name;
}

} // namespace
