// A name from a message or a profile reaches no file that is not its own, and a secret no display.
#include <filesystem>
#include <fstream>
#include <numeric>

#include "checkpoint/checkpoint_query.h"
#include "checkpoint/difference/difference_query.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/alarm_action.h"
#include "file/save/save.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/delete_startup.h"
#include "file/startup/startup_action.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "ha/upgrade/upgrade.h"
#include "platform/model/secret.h"
#include "platform/system/place.h"
#include "query/action.h"
#include "query/application/application_file_query.h"
#include "query/display/result_display.h"
#include "query/long_action.h"
#include "restore/board_state.h"
#include "restore/delete_data.h"
#include "session/config_init_all.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

// Each test sends records through a user's session and then looks at the disk, because a refusal
// code alone does not prove that nothing was touched before the refusal.
class OutsideNames : public BoardScenario
{
protected:
    static constexpr uint32_t FILE_SYNC = 0x0815600E, CONTEXTS = 0x08156004, PROFILE = 0x08156164;
    static constexpr uint32_t MINUTE_MS = 60000;

    // Outside builds its path from the base's folder member, so the sibling folder goes before the
    // base tears down. The call creates the folder if a test never used it, so there is something
    // to remove either way.
    void TearDown() override
    {
        fs::remove_all(Outside(""));
        BoardScenario::TearDown();
    }
    // With folder /tmp/b, "mine.cfg" becomes /tmp/b_out/mine.cfg. The sibling starts with the same
    // characters as the board's own folder, so a comparison of prefixes that forgets the separator
    // would let it pass. The folder is created on every call, so no action can fail merely because
    // the parent is missing.
    std::string Outside(const std::string &name) const
    {
        fs::create_directories(folder + "_out");
        return folder + "_out/" + name;
    }
    // A missing file reads as "(no file)", so comparing the content before and after an action
    // shows a file that was created or removed as well as one that was changed.
    static std::string Content(const std::string &path)
    {
        std::ifstream file(Real(path), std::ios::binary);
        return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "(no file)";
    }
    // Sends the bytes of the record as they lie in memory and returns only the result code.
    template <class Rec> uint32_t Act(User &user, uint32_t classId, const Rec &record)
    {
        return Ask(user.Session().Act(classId, board::BytesOf(record), 12), MINUTE_MS).result;
    }
    // Goes through the board's action, where file name and value can be refused.
    // CFG_WriteProfileString, used further down, writes the profile without asking the board.
    uint32_t WriteKey(User &user, const std::string &file, const std::string &key, const std::string &value)
    {
        CFG_INI_FILE_REC record{.uiOptype = 1};
        CopyText(record.szSection, PLT_STARTUP_SECTION);
        CopyText(record.szFileName, file.c_str());
        CopyText(record.szKey, key.c_str());
        CopyText(record.szValue, value.c_str());
        return Act(user, PROFILE, record);
    }
};

// Every action is tried with every path. Each pair must give a nonzero result and leave the bytes
// at that path as they were.
TEST_F(OutsideNames, NoActionTouchesAFileOutsideItsPlaces)
{
    User user(*this);
    // The two codes are joined with a bitwise or, so the sum is zero only if the edit and the
    // commit both succeeded.
    ASSERT_EQ(user.Edit("port port1 mtu 2000") | user.Commit(), 0u);
    // This file exists beforehand and new.ini does not, so the list covers both overwriting and
    // creating. The temporary stream is closed at the end of the statement, so the bytes are on
    // disk before the first action.
    std::ofstream(Outside("mine.cfg")) << "mine";
    // The path starts in home, where saved files belong, and then climbs out. Outside("") ends in
    // a slash, so parent_path only drops the slash and filename yields the sibling's name, as
    // b_out for /tmp/b_out/.
    const std::string up = "home/../../../../../" + fs::path(Outside("")).parent_path().filename().string();
    // Each entry fills a different record but takes only the path, so one loop can drive them all.
    // The lambdas hold the user by reference and must not outlive it.
    const std::pair<const char *, std::function<uint32_t(const char *)>> ACTIONS[] = {
        {"save",
         [&](const char *path) {
             CFG_SAVE_REC record{.ucIsSaveRelDb = 1, .ucSaveStartup = 1, .ucWholeConfig = 1};
             CopyText(record.szFileName, path);
             return Act(user, CFG_ACTION_SAVE, record);
         }},
        {"file sync",
         [&](const char *path) {
             CFG_FILE_SYNC_REC record{.uiKind = 2};
             CopyText(record.szPath, path);
             return Act(user, FILE_SYNC, record);
         }},
        {"file sync of the wrong size",
         [&](const char *path) {
             // mine.cfg holds four bytes, so a stated size of 1 does not fit it. The content check
             // would show it if the mismatch led to the file being cut or removed.
             CFG_FILE_SYNC_REC record{.uiKind = 4};
             record.uiSize = 1;
             CopyText(record.szPath, path);
             return Act(user, FILE_SYNC, record);
         }},
        {"context",
         [&](const char *path) {
             CFG_SELINUX_CON_REC record{.uiRestoreFlags = 1};
             CopyText(record.szRestoreFile, path);
             return Act(user, CONTEXTS, record);
         }},
        {"profile", [&](const char *path) { return WriteKey(user, path, "key", "value"); }},
    };
    // The list mixes absolute paths, paths that climb out of a permitted folder, files in the
    // board's own data folder, and "homely", which only begins like "home".
    for (const std::string &path :
         {Outside("mine.cfg"), Outside("new.ini"), up + "/mine.cfg", folder + "/integrity.key", Real("data/paf.dat"),
          Real("home/../data/master"), std::string("$DATA:app/config.dat"), Real("data/lr/checkpoint/4294967295.chk"),
          std::string("/mnt/tmpfs/../../qebv8/os/run/data/paf.dat"), Real("homely/x.cfg")})
        for (const auto &[name, act] : ACTIONS) {
            // Read anew for each pair, so a change made by one action is not blamed on the next.
            const std::string before = Content(path);
            EXPECT_NE(act(path.c_str()), 0u) << name << " " << path;
            // Compared inside EXPECT_TRUE, because EXPECT_EQ would print both contents on failure,
            // and one of these paths is a key file.
            EXPECT_TRUE(Content(path) == before) << name << " " << path;
        }
    // Here the exact code counts: the name itself is refused for its ending, its folder, a blank
    // or a line break, and not because something failed later on.
    for (const char *name : {"x.txt", "$_checkpoint/0.chk", "$_checkpoint/x.cfg", "../data/paf.dat", "..", "a b.cfg",
                             "a\nb.cfg"}) // nobody could delete these
        EXPECT_EQ(Ask(user.Session().Save(name), MINUTE_MS).result, CFG_ERR_FILENAME_INVALID) << name;
    // A plain name works in the same session, so the refusals above come from the names.
    EXPECT_EQ(Ask(user.Session().Save("good.cfg"), MINUTE_MS).result, 0u);
}

// The next startup file is tried in two ways: written through the board's action, which has to
// refuse it, and put straight into the profile, where the code that uses the value has to refuse
// it.
TEST_F(OutsideNames, TheProfileNamesNoFileOutsideTheStartupFolder)
{
    User user(*this);
    const std::string profile = "data/qebfile.ini", key = "next startup file";
    // A plain value is accepted for the same file and key, so the refusal in the next line is
    // about the value.
    EXPECT_EQ(WriteKey(user, profile, key, "other.cfg"), 0u);
    EXPECT_EQ(WriteKey(user, profile, key, Outside("auto.dat")), CFG_ERR_FILENAME_INVALID);
    for (const std::string &name : {Outside("auto.dat"), std::string("../data/auto.dat")}) { // edited by hand
        ASSERT_EQ(CFG_WriteProfileString(profile.c_str(), PLT_STARTUP_SECTION, key.c_str(), name.c_str()), 0u);
        // The result is not looked at, since only the absence of the file matters: the automatic
        // save may fail or choose another name.
        Act(user, CFG_ACTION_SAVE, CFG_SAVE_REC{.ucSaveType = CFG_SAVE_AUTO});
        // Both places are checked for each name, since "../data/auto.dat" seen from the home
        // folder leads to data/auto.dat.
        EXPECT_FALSE(fs::exists(Outside("auto.dat")) || fs::exists(Real("data/auto.dat"))) << name;
    }
}

// The user's name ends up in the saved text. Were its line breaks kept, "port evil" would stand on
// a line of its own and read as a command when the file is loaded.
TEST_F(OutsideNames, AUsersNameIsNoLineOfASavedFile)
{
    User user(*this, false, {.user = "x\r\nport evil\r\ny"});
    ASSERT_EQ(user.Edit("port port1 mtu 2000") | user.Commit(), 0u);
    EXPECT_EQ(Ask(user.Session().Save("mine.cfg"), MINUTE_MS).result, 0u);
    // Each of the two line-break characters becomes one question mark, and the name still ends its
    // line.
    EXPECT_THAT(Content("home/mine.cfg"),
                testing::AllOf(HasSubstr("x??port evil??y\n"), Not(HasSubstr("\nport evil"))));
}

// One user supplies the name, description and label, and another user reads them, since it is the
// reader's terminal that would obey the control characters.
TEST_F(OutsideNames, WhatPeopleCallThemselvesAndTheirCommitsIsNoOrderToATerminal)
{
    // The name erases the current line and then imitates another row of the list.
    User user(*this, false, {.user = "bob\x1b[2K\r\n1000000009  admin"}), other(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 2000"), 0u);
    // The description holds a sequence that sets a window title. The label holds the control
    // character U+009B, which is two bytes in UTF-8, followed later by a letter outside ASCII that
    // has to survive.
    ASSERT_EQ(user.Commit({.description = "a\x1b]0;b\x07\nc", .label = "d\xc2\x9b[31m\xc3\xa4"}), 0u);
    std::vector<std::string> rows;
    ASSERT_EQ(Wait(other.Session().Query(rows, CFG_CLASS_CKP_LIST, {})), 0u);
    // Joined, so the test does not depend on how the texts are spread over the rows.
    const std::string all = std::accumulate(rows.begin(), rows.end(), std::string());
    // Every byte of a control character becomes one question mark: ESC gives one, CR LF gives two,
    // and U+009B gives two for its two bytes. The letter at the end of the label is left alone.
    for (const char *shown : {"bob?[2K??1000000009  admin", "a?]0;b??c", "d??[31m\xc3\xa4"})
        EXPECT_THAT(all, HasSubstr(shown));
    // The user's name also reaches others when a lock is refused, which is a different way out
    // than the list and needs its own check.
    ASSERT_EQ(user.Lock(), 0u);
    EXPECT_THAT(other.Session().NameHolder(Ask(other.Session().Lock())), testing::StartsWith("bob?[2K??1"));
}

// A private folder has to be a real directory with access for its owner alone. One that exists
// already is accepted only if it meets this.
TEST_F(OutsideNames, AFolderThatOthersCouldHavePreparedIsRefused)
{
    const std::string own = Outside("own"), link = Outside("link");
    EXPECT_TRUE(PLT_MakePrivateFolder(own.c_str()));
    EXPECT_EQ(fs::status(own).permissions(), fs::perms::owner_all);
    // The second call finds the folder from the first and must still succeed, since a restart
    // would meet the same situation.
    EXPECT_TRUE(PLT_MakePrivateFolder(own.c_str()));
    // The link leads to the very folder that was just accepted, so only the link itself can be the
    // reason for the refusal.
    fs::create_directory_symlink(own, link);
    EXPECT_FALSE(PLT_MakePrivateFolder(link.c_str()));
    // With a slash at the end, the system resolves the link before looking at it, so a check for
    // links that takes the path as given would see a plain directory.
    EXPECT_FALSE(PLT_MakePrivateFolder((link + "/").c_str()));
    // The owner stays the same and only the mode is widened, so checking the owner alone would not
    // be enough.
    fs::permissions(own, fs::perms::all);
    EXPECT_FALSE(PLT_MakePrivateFolder(own.c_str()));
}

// ---- One virtual system and the others

class NeighbourSystems : public VirtualSystems
{
protected:
    // The result, or all that the answer holds.
    std::string Get(User &user, uint32_t classId, const std::vector<board::Session::Condition> &conditions)
    {
        std::vector<std::string> records;
        // A failed query comes back as its decimal code, so callers compare it with the code
        // turned into text. A successful query without records gives an empty string.
        const uint32_t result = Wait(user.Session().Query(records, classId, conditions), MINUTE_MS);
        return result ? std::to_string(result) : std::accumulate(records.begin(), records.end(), std::string());
    }
    // The virtual system and the session named in the conditions are free to differ from those of
    // the user who asks, which is what the tests need.
    std::string File(User &user, uint32_t vs, const std::string &name, uint16_t inTheNameOf)
    {
        using board::Session;
        // The session number is passed as its two raw bytes, and the file name includes its
        // terminating zero.
        return Get(user, CFG_CLASS_BUILDRUN_QUERY,
                   {Session::Equals(CFG_BUILDRUN_FIELD_LS, 0),
                    Session::Equals(CFG_BUILDRUN_FIELD_VS, vs),
                    {CFG_BUILDRUN_FIELD_SESSION, std::string(reinterpret_cast<char *>(&inTheNameOf), 2)},
                    {CFG_BUILDRUN_FIELD_FILE, name + '\0'}});
    }
    // File, key and value are fixed, and only the section varies, since the section decides whose
    // startup file is chosen.
    uint32_t ChooseByProfile(User &user, const char *section)
    {
        CFG_INI_FILE_REC record{.uiOptype = 1};
        CopyText(record.szFileName, "data/qebfile.ini");
        CopyText(record.szSection, section);
        CopyText(record.szKey, "next startup file");
        CopyText(record.szValue, "own.cfg");
        return Ask(user.Session().Act(CFG_CLASS_INI_VALUE, board::BytesOf(record), 12), MINUTE_MS).result;
    }
};

TEST_F(NeighbourSystems, AreOutOfReachForAUserOfOne)
{
    CreateRedAndBlue();
    // Every file exists before anyone asks, so a refusal cannot be mistaken for a file that was
    // not found.
    for (const auto &[vs, name] : {std::pair(0u, "own.zip"), {RED, "own.zip"}, {BLUE, "own.zip"}, {BLUE, "own.cfg"}})
        ASSERT_EQ(SaveForNextStart(vs, name), 0u);
    User root(*this), red(*this, false, {.vs = RED}), blue(*this, false, {.vs = BLUE});
    const std::string refused = std::to_string(CFG_ERR_PARA_INVALID);
    // Red reads its own file, and the root user reads blue's file in the name of blue's session.
    // Both must work, or the refusals below would prove nothing.
    EXPECT_THAT(File(red, RED, "own.zip", red.Id()), HasSubstr("vlan 3 1"));
    EXPECT_THAT(File(root, BLUE, "own.cfg", blue.Id()), HasSubstr("vlan 4 1"));
    // Red names its own session but another system.
    for (const uint32_t vs : {0u, BLUE})
        EXPECT_EQ(File(red, vs, "own.zip", red.Id()), refused) << vs;
    // Now red borrows blue's session number: first for blue's system, where the two fit together,
    // then for its own. The number must belong to the one who asks, whichever system is named.
    EXPECT_EQ(File(red, BLUE, "own.cfg", blue.Id()), refused) << "in another one's name";
    EXPECT_EQ(File(red, RED, "own.cfg", blue.Id()), refused);

    // VS_3 is the section that red may use. Reading and writing are held to the same rule for each
    // of the three sections.
    for (const auto &[section, isOwn] : {std::pair("VS_3", true), {"VS_4", false}, {PLT_STARTUP_SECTION, false}}) {
        const std::string answer = Get(red, CFG_CLASS_INI_VALUE,
                                       {{1, std::string("data/qebfile.ini") + '\0'},
                                        {2, std::string(section) + '\0'},
                                        {3, std::string("next startup file") + '\0'}});
        // Anything but the refusal code counts as readable, even an empty answer.
        EXPECT_EQ(answer != refused, isOwn) << section;
        EXPECT_EQ(ChooseByProfile(red, section) == 0, isOwn) << section;
    }
}

// What a record names counts like what a condition names.
TEST_F(NeighbourSystems, AreNeitherSavedNorDeletedByAUserOfOne)
{
    CreateRedAndBlue();
    // A third system beside red and blue, so that the section saved by number below really exists.
    ASSERT_EQ(Configure(0, {"vscontainer 5 name five state 1", "vlan 5 1"}), 0u);
    for (const auto &[vs, name] : {std::pair(0u, "all.cfg"), {RED, "own.cfg"}, {BLUE, "own.cfg"}})
        ASSERT_EQ(SaveForNextStart(vs, name), 0u);
    User red(*this, false, {.vs = RED});
    for (const uint32_t vs : {0u, BLUE}) {
        // The session belongs to red, and only the record names the other system. "taken.cfg" is a
        // new name, so finding it on disk later can only mean that one of these saves wrote it.
        CFG_SAVE_REC save{.ucSaveType = CFG_SAVE_VR_OF_RECORD, .ucSaveStartup = 1, .ucWholeConfig = 1, .uiVrId = vs};
        CopyText(save.szFileName, "taken.cfg");
        EXPECT_NE(Ask(red.Session().Act(CFG_ACTION_SAVE, board::BytesOf(save), CFG_SAVE_FIELD_NUM), MINUTE_MS).result,
                  0u);
    }
    EXPECT_NE(Ask(red.Session().SaveSection("own.cfg", 5), MINUTE_MS).result, 0u);
    const CFG_DELETE_DATA_REQ deletion{1, CFG_DELDATA_DELETE, CFG_BOARD_MASTER, 0};
    EXPECT_NE(Ask(red.Session().Act(CFG_ACTION_DELETE_CONFIG_DATA, board::BytesOf(deletion), 4), MINUTE_MS).result, 0u);
    // The disk is searched as well, because a nonzero result does not exclude that something was
    // written or deleted first.
    EXPECT_FALSE(HasFileWith(folder, "taken.cfg"));
    EXPECT_TRUE(HasFileWith(folder, "VS_blue/own.cfg") && HasFileWith(folder, "all.cfg"));
}

// What belongs to the whole board is theirs, too.
TEST_F(NeighbourSystems, AreNotDisturbedByAUserOfOne)
{
    CreateRedAndBlue();
    // The time of the last write shows a save even if it would produce the same bytes. The file
    // has to exist already, since last_write_time throws otherwise.
    const auto saved = [] { return std::filesystem::last_write_time(Real("home/qebcfg.zip")); };
    const auto before = saved();
    {
        // The scope ends red's session before the wait, so whatever happens on leaving is covered
        // too.
        User red(*this, false, {.vs = RED});
        const auto act = [&](uint32_t classId, board::Bytes record, uint32_t fields) {
            return Ask(red.Session().Act(classId, record, fields), MINUTE_MS).result;
        };
        EXPECT_NE(act(CFG_ACTION_INIT_ALL, board::BytesOf(CFG_INITALL_ACTION{0, 0, CFG_INITALL_REBOOT}), 3), 0u);
        const CFG_ALARM_OPERATE_REC alarm{.ucOper = CFG_ALARM_CLEAR, .uiAlarmId = CFG_ALARM_UNSAVED, .uiVsId = BLUE};
        EXPECT_NE(act(CFG_ACTION_ALARM_OPERATE, board::BytesOf(alarm), 8), 0u);
        EXPECT_NE(act(CFG_ACTION_ISSU_STATE, board::BytesOf(CFG_ISSU_STATE_REC{CFG_ISSU_UPGRADING, 0}), 2), 0u);
    }
    // The condition is never true, so the full minute passes and an action that was put off would
    // show itself.
    Run([] { return false; }, MINUTE_MS);
    EXPECT_TRUE(saved() == before);
    // Blue can still be configured, so the refused upgrade state did not block the others.
    EXPECT_EQ(Configure(BLUE, {"vlan 4 5"}), 0u);
}

// A message names a virtual system beside its session.
TEST_F(NeighbourSystems, AreOutOfReachForAMessageThatNamesThem)
{
    CreateRedAndBlue();
    for (const auto &[vs, name] : {std::pair(0u, "own.cfg"), {BLUE, "own.cfg"}})
        ASSERT_EQ(SaveForNextStart(vs, name), 0u);
    User red(*this, false, {.vs = RED});
    // The message is built by hand, because Session().Act offers no place to name a system other
    // than the session's own. Here the session stays red's while the message header carries vs.
    const auto act = [&](uint32_t vs, uint32_t classId, board::Bytes record, uint32_t fields) {
        constexpr uint8_t ACTION = 2;
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(ACTION, Agent().Id(), &made);
        board::Message message(made);
        // The header field holds the number with its bytes reversed from the order that
        // NextTransNo returns.
        message->uiTransNoBe = __builtin_bswap32(Agent().NextTransNo());
        CMF_SetSessionID(message.get(), red.Id());
        CMF_SetVRID(message.get(), vs);
        CMF_AddAtom(message.get(), CFG_ATOM_ACTION, classId, static_cast<uint32_t>(record.size()), record.data(),
                    fields);
        return Ask(Agent().Ask(std::move(message)), MINUTE_MS).result;
    };
    // The record names no system, so the one in the message is what counts.
    CFG_SAVE_REC save{.ucSaveStartup = 1, .ucWholeConfig = 1};
    CopyText(save.szFileName, "own.cfg");
    for (const uint32_t vs : {0u, BLUE}) {
        EXPECT_NE(act(vs, CFG_ACTION_SAVE, board::BytesOf(save), CFG_SAVE_FIELD_NUM), 0u) << vs;
        EXPECT_NE(act(vs, CFG_ACTION_DELETE_STARTUP, board::BytesOf(uint32_t{0}), 1), 0u) << vs;
    }
    // The same message with red's own system is accepted, so the refusals came from the system
    // named and not from the way the message was built.
    EXPECT_EQ(act(RED, CFG_ACTION_SAVE, board::BytesOf(save), CFG_SAVE_FIELD_NUM), 0u);
}

// ---- Secrets

class Secrets : public BoardScenario
{
protected:
    // The user is called "password" as well, so hiding whatever follows the first such word would
    // hide the wrong part. The text ends in a blank, ready for the secret to be appended.
    static constexpr char SERVER[] = "saveserver 1 0 address 127.0.0.1 user password password ";

    // A failed query fails the test. Padding zeros are dropped after the records are joined, so a
    // secret that is split between two records is still found.
    std::string Records(User &user, uint32_t classId, const std::vector<board::Session::Condition> &conditions)
    {
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, classId, conditions), 60000), 0u);
        std::string all;
        for (const std::string &record : records)
            all += record;
        std::erase(all, '\0');
        return all;
    }
    // As a management station reads it.
    std::string ServerRecord(User &user)
    {
        constexpr uint32_t SAVE_SERVER = 0x08150F03;
        // The query block has 180 bytes with the class number at offset 168, and the rest stays
        // zero.
        std::vector<uint8_t> query(180);
        model::Store(&query[168], SAVE_SERVER);
        board::Writer request(Agent().Id(), CFG_CFGI_QUERY_DATA, user.Id(), Agent().NextTransNo());
        // Without a message the result is an empty string, which the caller's search for the
        // asterisks then reports as a failure.
        const board::Reply reply = Ask(Agent().Ask(request.Add(0, query).Take()));
        const board::Bytes records = reply.message ? board::FindBlock(*reply.message, 8) : board::Bytes();
        return {records.begin(), records.end()};
    }
    // The field decides what the name stands for: the tests pass 3 for a saved file and 13 for a
    // checkpoint.
    std::string File(User &user, uint8_t field, const std::string &name)
    {
        using board::Session;
        return Records(user, CFG_CLASS_BUILDRUN_QUERY,
                       {Session::Equals(7, Local()->uiLrID), Session::Equals(8, 0), {field, name + '\0'}});
    }
};

// Two different secrets are committed in turn, so that the history and the difference have an old
// and a new one to give away. The texts are collected first and then held to the same two
// conditions.
TEST_F(Secrets, AreHiddenInEveryDisplayAndKeptByARollback)
{
    User user(*this);
    std::map<std::string, std::string> displays;
    ASSERT_EQ(user.Edit(SERVER + std::string("\"hush one\"")), 0u);
    // Has to happen before the commit, while the edit is still uncommitted.
    EXPECT_EQ(Wait(user.Session().Display(displays["candidate"], CFG_BUILDRUN_UNCOMMITTED)), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    for (const char *name : {"s.cfg", "s.zip", "s.dat"}) {
        ASSERT_EQ(Ask(user.Session().Save(name), 60000).result, 0u);
        displays[name] = File(user, 3, name);
    }
    ASSERT_EQ(user.Edit(SERVER + std::string("hush2")) | user.Commit(), 0u);
    displays["running"] = user.Display();
    displays["checkpoint"] = File(user, 13, "1");
    displays["history"] = Records(user, CFG_CLASS_CFG_DIFF, {});
    // The length 6 takes in the zero behind "s.cfg".
    displays["difference"] =
        Records(user, CFG_CLASS_CFG_DIFF,
                {board::Session::Equals(CFG_DIFF_COND_RUNNING, 1), {CFG_DIFF_COND_FILE_LEFT, {"s.cfg", 6}}});
    for (const auto &[name, text] : displays) {
        // The asterisks must be there too, so an empty display does not pass for a well-hidden
        // one.
        EXPECT_THAT(text, HasSubstr("password ******")) << name;
        EXPECT_THAT(text, Not(HasSubstr("hush"))) << name;
    }

    EXPECT_THAT(ServerRecord(user), testing::AllOf(HasSubstr("******"), Not(HasSubstr("hush"))));

    // Had the checkpoint kept the asterisks in place of the secret, the rollback would now
    // configure the asterisks.
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), 60000).result, 0u);
    EXPECT_THAT(Running(), HasSubstr("password \"hush one\""));
    Run([] { return false; }, 120000); // the record of changes is logged
    // The folder is searched with all below it, and entries that are not regular files are passed
    // over.
    for (const auto &file : fs::recursive_directory_iterator(board::LogFolder()))
        if (std::ifstream log(file.path()); file.is_regular_file()) {
            EXPECT_THAT(std::string(std::istreambuf_iterator<char>(log), {}), Not(HasSubstr("hush"))) << file.path();
        }
}

// The secret is the value behind the keyword of a saveserver line. The cases put the same word
// into a user's name, a quoted text, an undo line and another command, where nothing may be
// hidden. A quote without an end hides everything up to the line break, which stays.
TEST_F(Secrets, AreFoundByTheirPlaceInTheLine)
{
    const std::pair<const char *, const char *> CASES[] = {
        {"saveserver 1 0 user password password x path y\r\n",
         "saveserver 1 0 user password password ****** path y\r\n"},
        {R"(saveserver 1 0 user "a password b" password "x \" y\\" port 1)",
         R"(saveserver 1 0 user "a password b" password ****** port 1)"},
        {"saveserver 1 0 password \"no end\n", "saveserver 1 0 password ******\n"},
        {"saveserver 1 0 password", "saveserver 1 0 password"},
        {"undo saveserver 1 0 password path", "undo saveserver 1 0 password path"},
        {"port password descr password", "port password descr password"},
        {"", ""},
    };
    // A line of n characters is tried with n + 1 cuts, including those that leave one piece empty,
    // and the output must be the same for each.
    for (const auto &[line, shown] : CASES)
        for (size_t cut = 0; cut <= strlen(line); ++cut) {
            // A new hider for each cut, since it remembers from one Pass to the next where in the
            // line it is.
            model::SecretHider hider{};
            // Kept in a variable so that the first piece is surely passed first. Within one sum
            // the order of the two calls would be open.
            const std::string first = hider.Pass({line, cut});
            EXPECT_EQ(first + hider.Pass(line + cut), shown) << cut;
        }
}

// A file is read in pieces of about a thousand bytes: their end falls before, in and behind the secret.
TEST_F(Secrets, AreHiddenAtTheEndOfALongLine)
{
    User user(*this);
    std::string text;
    // The blanks grow from 975 to 1014, so the opening quote stands 998 to 1037 characters into
    // its line and moves on by one each time.
    for (size_t blanks = 975; blanks < 1015; ++blanks)
        text += "saveserver 1 0" + std::string(blanks, ' ') + "password \"hush hush\" port 21\r\n";
    std::ofstream(Real("home/long.cfg")) << text;
    ASSERT_EQ(CMF_Zip("home/long.cfg", "home/long.zip"), 0u);
    for (const char *name : {"long.cfg", "long.zip"}) {
        std::string shown = File(user, 3, name);
        // The long runs of blanks go, which leaves a short text to compare.
        std::erase(shown, ' ');
        // Searched without its first letter, since a piece that begins inside the secret might
        // show only the rest of the word.
        EXPECT_THAT(shown, testing::AllOf(HasSubstr("password******port21"), Not(HasSubstr("ush")))) << name;
    }
}

} // namespace
