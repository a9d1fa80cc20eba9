// What the component leaves in the black box, for a look after the trouble.
#include <optional>
#include <string>

#include "debug/query/tool_answer.h"
#include "debug/registration.h"
#include "frame/entry/component_machine.h"
#include "frame/message/application_message.h"
#include "held_back.h"
#include "platform/log/debug_answer.h"
#include "query/inner/inner_config.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"

namespace
{

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Gives a test of either scenario access to the log file. The same file name serves for the log
// itself and for the copy at home.
template <class Scenario> class Boxed : public Starting<Scenario>
{
protected:
    static std::string Name()
    {
        // With rack 1 and location 2, this is SystemBoxR1L2.log.
        return "SystemBoxR" + std::to_string(EnvValue(PLT_ENV_RACK)) + "L" +
               std::to_string(EnvValue(PLT_ENV_LOCATION)) + ".log";
    }
    static std::string Box()
    {
        char root[CFG_PATH_LEN] = "";
        QEB_GetCommonRootPath(root, sizeof root);
        return Boxed::Content(root + ("/var/log/" + Name()));
    }
};

class BlackBox : public Boxed<BoardScenario>
{
protected:
    // The model below repeats this number in its text, so the two have to be changed together.
    static constexpr uint32_t WATCHED_CLASS = 0x081305D6;
    // Applications may configure it before the configuration is ready.
    std::string MoreModel() const override
    {
        return "internal\nclass 0x081305D6 watched\n 1 id u32 key\n 2 speed u32\nrow openclass 1=0x081305D6 2=0x8000 "
               "3=207\n";
    }
};

TEST_F(BlackBox, AStartInWhichTheWatchedClassFailedLeavesACopyAtHome)
{
    EXPECT_FALSE(Exists("home/" + Name()));
    // The board of the fixture has to go first: the test needs a start of its own on the same
    // folder, one that it can stop halfway.
    ShutDown();
    {
        board::Host host(folder, configuration);
        // Keeps this message back, so that the start stays in the state awaited below until
        // Release.
        std::optional<HeldBack> ready(std::in_place, CFG_CFGI_DATA_READY);
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_ADM_DATA_READY_WAIT; }, ENOUGH_MS));
        DMS_MSG *request = nullptr;
        ASSERT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, host.App().Id(), &request), 0u);
        // The field holds the number in the opposite byte order.
        request->uiTransNoBe = __builtin_bswap32(host.App().NextTransNo());
        // Without this flag the request could wait for the lock instead of failing, and the
        // failure is what the test needs.
        AppcfgiHead(request)->usFlag |= CFG_INNER_FLAG_NO_WAIT; // and the start still holds the lock
        // Following the model above, id 1 with speed 100.
        const uint32_t record[] = {1, 100};
        CMF_AddAtom(request, CFG_ATOM_CREATE, WATCHED_CLASS, sizeof record, record, 2);
        EXPECT_NE(Ask(host.App().Ask(PLT_CFG_PID, board::Message(request)), 1000).result, 0u);
        // Only after the failed request may the start go on; the copy is looked for when it has
        // finished.
        ready->Release();
        ASSERT_TRUE(Run([&] { return host.IsReady(); }, ENOUGH_MS));
        EXPECT_THAT(Content("home/" + Name()),
                    AllOf(HasSubstr("cfgdataready"), HasSubstr("0x081305d6"), HasSubstr("The cfg fsm information"),
                          HasSubstr("LOCATION  PATH")));
        // The row of the class has to show 1 after its name, for the one request that failed.
        EXPECT_THAT(DebugDisplay(CFG_DBG_TYPE_INNER_CONFIG_STAT), testing::ContainsRegex("0x081305d6 +watched +1 "));
    }
    // The host above has left its scope by now, so the fixture's board can have the folder again.
    Start();
}

// Two causes lead to the same log: a query that asks for the dump, and the platform's report of a
// deadloop.
TEST_F(BlackBox, AToolAndAStuckThreadHaveTheStateWrittenDown)
{
    constexpr uint32_t WRITE_BOX = 87;
    User user(*this);
    ASSERT_EQ(user.Edit("port port2"), 0u);
    EXPECT_THAT(Box(), Not(HasSubstr("This is obj table")));
    // No columns are asked for, since the query matters for what it writes, not for its rows.
    std::vector<std::string> none;
    ASSERT_EQ(
        Wait(user.Session().Query(none, CFG_CMF_INFO_CLASS, {board::Session::Equals(CFG_DBG_COND_TYPE, WRITE_BOX)})),
        0u);
    const std::string box = Box();
    EXPECT_THAT(box, AllOf(HasSubstr("CMF_DEBUG_WRITE_BOX"), HasSubstr("This is obj table"), HasSubstr("Ssns info")));
    PLT_FireDeadloop();
    // Looks only at what was added behind the earlier text, so the first dump can't satisfy this.
    EXPECT_THAT(Box().substr(box.size()), HasSubstr("dump of trace records"));
}

using StandbysBlackBox = Boxed<BoardPair>;

TEST_F(StandbysBlackBox, TellsOfAFileThatFoundNoRoom)
{
    Fill();
    SwitchOver();
    // The room goes only now, so that filling and switching over still have it. It comes back
    // before the log is read, which must show the 0 KB of the moment of trouble.
    PLT_SetDiskFree(0);
    AskOther("save");
    Pass(2000);
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_THAT(Box(), AllOf(HasSubstr("DiskSpaceNotEnough: "), HasSubstr("Dir Info : "), HasSubstr("Free=0(KB)")));
}

} // namespace
