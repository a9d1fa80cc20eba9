// Actions that applications ask of the component, and updates of the component's own classes.
#include <filesystem>
#include <fstream>
#include <sstream>

#include "checkpoint/rollback/rollback_query.h"
#include "file/inner_transaction.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/state/auto_save_settings.h"
#include "platform/database/cfgdb/text.h"
#include "platform/database/file.h"
#include "platform/log/flow_log.h"
#include "query/action.h"
#include "query/own_class.h"
#include "tests/fixture/board.h"

namespace
{

class Actions : public BoardScenario
{
protected:
    // The record goes out as the bytes of the string, with their exact number. That lets a test
    // send one that is too short.
    uint32_t Act(User &user, uint32_t classId, const std::string &record)
    {
        return Ask(user.Session().Act(classId, {reinterpret_cast<const uint8_t *>(record.data()), record.size()}, 1),
                   60000)
            .result;
    }
    // Sends the record as it lies in memory, so 1u goes as four bytes. Texts have to be wrapped in
    // std::string by the caller, or a literal would land here as an array with its closing zero.
    template <class T> uint32_t Act(User &user, uint32_t classId, const T &record)
    {
        return Act(user, classId, std::string(reinterpret_cast<const char *>(&record), sizeof record));
    }
    static void Put(const std::string &path, const std::string &text)
    {
        // An ofstream makes no folders. The stream is a temporary, so the file is closed and
        // complete when Put returns.
        std::filesystem::create_directories(std::filesystem::path(Real(path)).parent_path());
        std::ofstream(Real(path)) << text;
    }
    static bool Exists(const std::string &path) { return std::filesystem::exists(Real(path)); }
};

TEST_F(Actions, KeepTheLastFiveSpansOfTime)
{
    constexpr uint32_t CLASS = CFG_CLASS_CHG_INFO_TIME;
    User user(*this);
    // This is a reference to the live list, so indexes() sees what each action has changed.
    auto &list = CFG_GetRealVrCtrlCB(Local()->uiLrID, 0, Local())->stCfgChgTimeList;
    // An end year left at 0 is accepted, although it is less than the beginning. It is not taken
    // for a span that ends too early.
    auto add = [&](const char *index, uint16_t from, uint16_t to = 0) {
        CFG_CHG_INFO_TIME time{};
        strcpy(time.szIndex, index);
        time.stStart.usYear = from;
        time.stEnd.usYear = to;
        return Act(user, CLASS, time);
    };
    auto indexes = [&] {
        std::string all;
        for (const CFG_CHG_INFO_TIME_NODE &node : ListOf<CFG_CHG_INFO_TIME_NODE>(list))
            all += node.stTime.szIndex;
        return all;
    };
    for (const char *index : {"a", "b", "", "d", "e", "f"})
        EXPECT_EQ(add(index, 2024), 0u);
    // Six spans went in and five are kept: a, the oldest, has fallen out, and the third stands in
    // the list as 0.
    EXPECT_EQ(indexes(), "b0def");
    // A span whose index is known replaces the old one and moves to the end. Nothing falls out, as
    // the number stays five.
    EXPECT_EQ(add("d", 2024, 2025), 0u);
    EXPECT_EQ(indexes(), "b0efd");
    EXPECT_EQ(add("g", 2025, 2024), 1u) << "it ends before it begins";
    EXPECT_EQ(indexes(), "b0efd");
    EXPECT_NE(Act(user, CLASS, std::string(81, '\0')), 0u) << "a short record";
}

TEST_F(Actions, ReceivedFilesAreCheckedAndProcessed)
{
    constexpr uint32_t CLASS = CFG_ACTION_FILE_ARRIVED, DAMAGED = 2859;
    // The lambda becomes a plain function and can't capture, so what it was called with is kept in
    // a static.
    static std::string called;
    // The plus turns the lambda into a function pointer, which can then be cast to the void
    // pointer that the setter takes.
    auto process = +[](const char *received, const char *target, const char *dir) {
        called = std::string(received) + " " + target + " " + dir;
        return 0u;
    };
    User user(*this);
    auto notify = [&](uint32_t kind, const std::string &path, uint32_t size) {
        CFG_FILE_SYNC_REC record{.uiKind = kind, .uiSize = size};
        strcpy(record.szPath, path.c_str());
        return Act(user, CLASS, record);
    };
    PLT_SetEfficientSaveProc(reinterpret_cast<void *>(process));
    Put("/mnt/tmpfs/a.b/saved.db.tmp", "12345");
    // The file has 5 bytes and 6 were announced, so it counts as damaged and is removed.
    EXPECT_EQ(notify(2, "/mnt/tmpfs/a.b/saved.db.tmp", 6), DAMAGED);
    EXPECT_FALSE(Exists("/mnt/tmpfs/a.b/saved.db.tmp"));
    // This notice brings no file, yet the damage found before is still reported. Only after a good
    // file does the last notice, of kind 5, get 0.
    EXPECT_EQ(notify(4, "/mnt/none", 0), DAMAGED) << "as long as the exchange lasts";
    Put("/mnt/tmpfs/a.b/saved", "12345");
    // The size is right this time, so the function is called with the file, its target and its
    // folder, and the received file is removed afterwards.
    EXPECT_EQ(notify(1, "/mnt/tmpfs/a.b/saved", 5), 0u);
    // Cutting at the last dot of the whole path would give /mnt/tmpfs/a as the target, since the
    // folder has a dot and the name has none.
    EXPECT_EQ(called, "/mnt/tmpfs/a.b/saved /mnt/tmpfs/a.b/saved /mnt/tmpfs/a.b/") << "only the name has an end to cut";
    EXPECT_FALSE(Exists("/mnt/tmpfs/a.b/saved"));
    EXPECT_EQ(notify(5, "/mnt/none", 0), 0u);
    // The function is taken out again, so that later tests in this process don't call it.
    PLT_SetEfficientSaveProc(nullptr);

    char target[256];
    CMF_GetDirOrigFileFromFullPath("/mnt/tmpfs/a.b/saved.db.tmp", target);
    // Just the last ending goes: saved.db.tmp becomes saved.db, not saved.
    EXPECT_STREQ(target, "/mnt/tmpfs/a.b/saved.db");
}

TEST_F(Actions, ABrokenPackageLeavesTheInstalledModels)
{
    constexpr uint32_t CLASS = CFG_ACTION_DEBUG_MODEL;
    const std::string model = "/usr/local/omu/model-packages/debug-model/one/master.dat";
    User user(*this);
    // The folder one is inside the archive, so the installed model is found under debug-model/one.
    Put("/mnt/package/one/master.dat", "model");
    ASSERT_EQ(KEL_Zip("/mnt/package", "home/debug.zip", 0, 0), 0u);
    Put("home/broken.zip", "no archive");
    // Reads the setting anew at each call, as the tests below compare it before and after the
    // orders.
    auto profile = [] {
        char value[64] = "";
        CFG_GetValueFromProfile("data/qebfile.ini", "startup debug mode information", "next debug model file", value,
                                sizeof value);
        return std::string(value);
    };
    // The first byte is the order, 1 to install and 2 to remove, and the path follows it.
    // flash:/debug.zip is the file that was zipped into home.
    EXPECT_EQ(Act(user, CLASS, std::string("\1flash:/debug.zip")), 0u);
    EXPECT_TRUE(Exists(model));
    EXPECT_THAT(profile(), testing::HasSubstr("debug.zip"));
    // In turn: a file that is no archive, one that does not exist, no path at all, and a folder.
    // The message leaves out the order byte.
    for (const char *wrong : {"\1home/broken.zip", "\1missing.zip", "\1", "\1home/"})
        EXPECT_NE(Act(user, CLASS, std::string(wrong)), 0u) << wrong + 1;
    // A refused package must change neither the installed model nor the setting for the next
    // start.
    EXPECT_TRUE(Exists(model));
    EXPECT_THAT(profile(), testing::HasSubstr("debug.zip"));
    EXPECT_EQ(Act(user, CLASS, std::string("\2")), 0u);
    // Removing takes the whole folder of debug models and clears the setting with it.
    EXPECT_FALSE(Exists("/usr/local/omu/model-packages/debug-model"));
    EXPECT_EQ(profile(), "");
}

TEST_F(Actions, ANewStartupFileIsNotOverwrittenAtOnce)
{
    constexpr uint32_t CLASS = CFG_ACTION_SET_STARTUP;
    User user(*this);
    char path[256] = "";
    // The component builds the path itself, so the test writes the file just where the action will
    // look for it.
    ASSERT_EQ(CFG_MakeStartupFullPath(Local()->uiLrID, 0, "next.cfg", path, Local()), CFG_OK);
    Put(path, "#\nsysname x\n#\n");
    auto set = [&](const char *name) {
        CFG_SET_STARTUP_REC record{};
        strcpy(record.szFileName, name);
        return Act(user, CLASS, record);
    };
    const CFG_AUTOSAVE_CB *saves = CFG_GetAutoSaveCB(Local()->uiLrID, 0, Local());
    // The first choice reports the missing code and gives the file one. The same choice below
    // therefore returns 0.
    EXPECT_EQ(set("next.cfg"), uint32_t{DEP_HMAC_NONE}) << "it had no integrity code";
    EXPECT_FALSE(saves->bForbid) << "unless the policy wants it";
    // The reference goes to the live policy, so the next action already works with these values.
    CFG_CONFIG_POLICY_REC &policy = Local()->stPolicy;
    policy.ucFlags87 |= 32;
    policy.uiValue106 = 5;
    policy.uiValue110 = 2;
    EXPECT_EQ(set("next.cfg"), 0u);
    // With the flag and both values set, the same choice now also holds automatic saves back.
    EXPECT_TRUE(saves->bForbid);
    // A name that contains a path is refused.
    EXPECT_EQ(set("../home/next.cfg"), CFG_ERR_FILENAME_INVALID);
}

TEST_F(Actions, TheMiniSystemFileGetsItsCodeOnceAndIsHeldToIt)
{
    const std::string path = "data/minisystem/miniSystem.conf";
    User user(*this);
    const auto check = [&] { return Ask(user.Session().Perform(CFG_ACTION_CHECK_MINI_STARTUP)).result; };
    EXPECT_NE(check(), 0u) << "there is none";
    Put(path, "#\r\nport port1 mtu 1234\r\n#\r\n");
    // The check reports that there was no code and adds one, so the check right after it passes.
    EXPECT_EQ(check(), uint32_t{DEP_HMAC_NONE});
    EXPECT_EQ(check(), 0u);

    // The text is read back because it has its code by now. Only the number is changed, so the
    // code stays in the file and no longer fits.
    std::string text = (std::ostringstream() << std::ifstream(Real(path)).rdbuf()).str();
    // The protection goes first. Put does not look at whether its write succeeded, so a refused
    // write would only show in the next check.
    CMF_UndoProtectFile(path.c_str());
    Put(path, text.replace(text.find("1234"), 4, "4321"));
    EXPECT_EQ(check(), uint32_t{DEP_HMAC_TEXT_WRONG});
    // The second check shows that the first has not written a new code over the wrong one. A
    // missing code is added, but a wrong one stays wrong.
    EXPECT_EQ(check(), uint32_t{DEP_HMAC_TEXT_WRONG}) << "a change from outside is never made good";
}

TEST_F(Actions, APackageBringsItsDataTypesAndTakesThemAway)
{
    constexpr uint32_t TYPE = 7001, STORED_AS_U32 = 11;
    enum : uint32_t { LOAD, REMOVE };
    // The package is a small database with one table. Its only record says that type 7001 is
    // stored as type 11.
    std::istringstream text(
        "table 1 datatype\nfield type u32\nfield stored u32\nindex key unique type\nrecord 7001 11\n");
    database::Content content;
    std::string error;
    ASSERT_TRUE(database::ReadText(text, content, error)) << error;
    Put("/mnt/broken/master.dat", "no database");
    // Put is used here to make the folder; WriteFile then writes the real content.
    Put("/mnt/types/master.dat", "");
    ASSERT_EQ(database::WriteFile(content, Real("/mnt/types/master.dat")), 0u);
    User user(*this);
    const auto notify = [&](const CFG_DRM_NOTIFY_REC &record) {
        return Ask(user.Session().Perform(CFG_ACTION_DRM_NOTICE, board::BytesOf(record))).result;
    };
    uint32_t stored = 0;
    // The broken package has the same name as the good one, so the load after it also shows that
    // the failure leaves nothing in its way.
    EXPECT_NE(notify({LOAD, "types", "/mnt/broken"}), 0u);
    EXPECT_EQ(notify({LOAD, "types", "/mnt/types"}), 0u);
    EXPECT_EQ(SYS_GetDBTypeByQebDataType(TYPE, &stored), 0u);
    EXPECT_EQ(stored, STORED_AS_U32);
    // The name is enough to remove a package. After that its type is unknown again, so the lookup
    // fails as it would have before the load.
    EXPECT_EQ(notify({REMOVE, "types"}), 0u);
    EXPECT_NE(SYS_GetDBTypeByQebDataType(TYPE, &stored), 0u);
}

TEST_F(Actions, AFlowIsLoggedForTheRequestThatAsksForIt)
{
    User user(*this);
    const FLOWLOG_CB flow{.uiActive = 1, .uiLevel = 1, .szName = "mine"};
    const CFG_SAVE_REC save{.szFileName = "a.cfg"};
    // The message is built by hand because one request has to carry two actions: the flow log and
    // the save that it is to follow.
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(CFG_APPCFGI_ACTION, Agent().Id(), &made);
    // The number is put into the message with its bytes swapped. It comes from the agent, so that
    // the answer can be matched to this request.
    made->uiTransNoBe = __builtin_bswap32(Agent().NextTransNo());
    CMF_SetSessionID(made, user.Id());
    // The flow log stands before the save, so it is already on when the save is carried out.
    CMF_AddAtom(made, CFG_ATOM_ACTION, CFG_ACTION_FLOW_LOG, sizeof flow, &flow, 4);
    CMF_AddAtom(made, CFG_ATOM_ACTION, CFG_ACTION_SAVE, sizeof save, &save, 1);
    EXPECT_EQ(Ask(Agent().Ask(board::Message(made)), 60000).result, 0u);
    EXPECT_TRUE(Exists("home/a.cfg"));
    const uint32_t lines = PLT_LogCount(PLT_SINK_FLOW, 0, nullptr);
    EXPECT_GT(lines, 0u);
    EXPECT_EQ(Ask(user.Session().Save("b.cfg"), 60000).result, 0u);
    // The second save asks for no log and adds no line, so the flow has ended with the request
    // that began it.
    EXPECT_EQ(PLT_LogCount(PLT_SINK_FLOW, 0, nullptr), lines);
}

TEST_F(Actions, RefuseWhatMakesNoSense)
{
    constexpr uint32_t CLASS_ALARM = CFG_ACTION_CLEAR_ALARM, CLASS_MODE = CFG_ACTION_STARTUP_MODE,
                       CLASS_FORBID = CFG_ACTION_FORBID_AUTO_SAVE;
    User user(*this);
    EXPECT_EQ(Act(user, CLASS_ALARM, std::string("NO_SUCH_ALARM")), 0x00801FCDu);
    // 3 is no mode. 2 is accepted and makes the next start one of the mini system, which the
    // refused 1 below would undo.
    EXPECT_NE(Act(user, CLASS_MODE, 3u), 0u);
    EXPECT_EQ(Act(user, CLASS_MODE, 2u), 0u);
    EXPECT_TRUE(CFG_IsNextStartupMiniSystemMode(Local()));
    EXPECT_EQ(Act(user, CLASS_MODE, 1u), 0x00801FFFu) << "only a start can leave it";
    // The number goes as four bytes. The text below it is a single byte, and is refused for its
    // length.
    EXPECT_EQ(Act(user, CLASS_FORBID, 1u), 0u);
    EXPECT_TRUE(CFG_GetRealVrCtrlCB(Local()->uiLrID, 0, Local())->stAutoSave.bForbid);
    EXPECT_NE(Act(user, CLASS_FORBID, std::string("1")), 0u) << "a short record";
}

// --- Updates ------------------------------------------------------------------------------------------

class Updates : public BoardScenario
{
protected:
    // The record is kept as raw bytes, and its length becomes that of the atom. A test can thus
    // cut it short.
    struct Atom {
        uint16_t operation;
        uint32_t classId;
        std::string record;
    };
    template <class T> static std::string Bytes(const T &record)
    {
        return {reinterpret_cast<const char *>(&record), sizeof record};
    }
    // The results of the atoms, as far as the update came.
    std::vector<uint32_t> Update(const std::vector<Atom> &atoms)
    {
        DMS_MSG *made = nullptr, *answer = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_UPDATE, Local()->ThisCid, &made), 0u);
        // The request is owned from here on, so it is freed however the test goes on.
        Msg request(made);
        for (const Atom &atom : atoms)
            EXPECT_EQ(CMF_AddAtom(made, atom.operation, atom.classId, static_cast<uint32_t>(atom.record.size()),
                                  atom.record.data(), 1),
                      0u);
        // The update is processed by a direct call, so its effects can be looked at as soon as
        // Update returns.
        CFG_UpdateMsgProc(made, Local(), &answer);
        Msg owned(answer);
        std::vector<uint32_t> results;
        CMF_ATOM *block = nullptr;
        // The block starts as null and is moved on by each call. Without an answer the list of
        // results stays empty.
        while (answer && CMF_GetNextBlock(answer, &block) == 0) {
            uint32_t result;
            // The result is copied out bytewise, as a block inside a message need not be aligned
            // for a 32-bit read.
            memcpy(&result, reinterpret_cast<uint8_t *>(block) + offsetof(CFG_APPCFGI_RESULT, uiRetCode),
                   sizeof result);
            results.push_back(result);
        }
        return results;
    }
};

TEST_F(Updates, OneWrongAtomEndsOnlyWhatItMust)
{
    const uint32_t ls = Local()->uiLrID;
    // A reference to the live value, so each comparison below sees what the update before it has
    // done.
    const uint16_t &seconds = CFG_GetRealVrCtrlCB(ls, 0, Local())->stCfgLock.usUserLockTimeCount;
    auto lockTime = [](uint16_t value) {
        return Atom{CFG_ATOM_SET, CFG_CLASS_CFG_START, Bytes(CFG_CFG_START_REC{value, 0})};
    };
    const std::string container = Bytes(CMF_VS_CONTAINER{.uiVsId = 7, .uiLsId = ls});
    // A virtual system that can't be made is told of in its own result.
    EXPECT_EQ(Update({{3, CFG_CLASS_VS_CONTAINER, container}, lockTime(90)}), (std::vector<uint32_t>{0x00800200, 0}));
    EXPECT_EQ(seconds, 90);
    // What can't be read ends the update: its result is the last.
    auto results = Update({lockTime(91), {CFG_ATOM_SET, CFG_CLASS_CFG_START, "12"}, lockTime(92)});
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(results[0], 0u);
    EXPECT_NE(results[1], 0u);
    EXPECT_EQ(seconds, 91);
    EXPECT_EQ(Update({{CFG_ATOM_DELETE, CFG_CLASS_CFG_START, lockTime(93).record}}), std::vector<uint32_t>{0});
    EXPECT_EQ(seconds, 91) << "a deletion changes nothing";
}

TEST_F(Updates, SettingsTakeEffect)
{
    // The policy starts as a copy of the one in force, so the update changes only what is altered
    // here.
    CFG_CONFIG_POLICY_REC policy = Local()->stPolicy;
    // Flipping the bit makes a difference whatever it was before.
    policy.ucFlags74 ^= 1;
    policy.uiEditCfgLock = 5;
    // The class takes only the first 130 bytes. The lock value set above must not come through
    // with them.
    const std::string record = Bytes(policy).substr(0, 130);
    EXPECT_EQ(Update({{CFG_ATOM_SET, CFG_CLASS_CONFIG_POLICY, record}}), std::vector<uint32_t>{0});
    EXPECT_EQ(Local()->stPolicy.ucFlags74, policy.ucFlags74);
    // The plus makes a plain value of the field, so that the macro needs no reference to it.
    EXPECT_NE(+Local()->stPolicy.uiEditCfgLock, 5u) << "not its part";
    EXPECT_EQ(Update({{CFG_ATOM_DELETE, CFG_CLASS_CONFIG_POLICY, record}}),
              std::vector<uint32_t>{CFG_ERR_PARA_INVALID});

    // Sets the threshold by an update and returns the process limit that is in force afterwards.
    auto overload = [&](uint32_t threshold) {
        EXPECT_EQ(Update({{CFG_ATOM_SET, CFG_CLASS_OVERLOAD_MEM, Bytes(CFG_OVERLOAD_MEM_REC{0, threshold})}}),
                  std::vector<uint32_t>{0});
        uint32_t unsupported = 0, process = 0, slot = 0;
        Dep_GetLuaAgingPolicy(&unsupported, &process, &slot);
        return process;
    };
    // Gives the limit a known start of 80. An update with 80 leaves it, 70 lowers it, and 90 then
    // leaves it at 70.
    Dep_SetLuaAgingPolicy(0, 80, 80);
    EXPECT_EQ(overload(80), 80u);
    EXPECT_EQ(overload(70), 70u);
    EXPECT_EQ(overload(90), 70u) << "it is only lowered";

    // The time reaches the smooth check's own settings: the 30 in the middle is found there as its
    // minute.
    const CFG_DATA_CHECK_REC check{CFG_DATA_CHECK_ON, {3, 30, 0}, CFG_DATA_CHECK_SMOOTH};
    EXPECT_EQ(Update({{CFG_ATOM_SET, CFG_CLASS_DATA_CHECK_POLICY, Bytes(check)}}), std::vector<uint32_t>{0});
    EXPECT_EQ(Local()->stHa.stSmoothCheck.uiAutoCheck, 1u);
    EXPECT_EQ(Local()->stHa.stSmoothCheck.ucDetectMinute, 30);
}

} // namespace
