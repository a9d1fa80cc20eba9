// A standby beside an active board with older software, which a partner of the test stands for: it sends
// backup events as that software does.
#include "backup/notice.h"
#include "backup/type/session_type.h"
#include "ha/channel.h"
#include "platform/database/databases.h"
#include "platform/database/running.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/board.h"
#include "vs/description.h"

namespace
{

// Plays the active board towards a real standby and checks that events in older layouts still take
// effect there. Send builds a message by hand, header and one block, runs the loop until it is
// idle and returns the result from the standby's answer. Body turns today's session record into an
// older layout. The tests then look at the standby's session or its database description, so a
// result of zero alone does not satisfy those that expect a change.
constexpr uint16_t SESSION = 700;
enum Layout { B250, B260 };

template <class T> std::string Bytes(const T &record)
{
    return {reinterpret_cast<const char *>(&record), sizeof record};
}

// The names were shorter, and the oldest layout lacks one word.
std::string Body(const CFG_BAK_SSN_BODY &body, Layout layout)
{
    // The user name is cut to 86 bytes, and the 146 bytes from aucTerminal on follow it directly.
    // The resize then gives the length of B260. For B250 the four bytes at 202 are taken out, so
    // what stood behind them moves forward by four.
    constexpr size_t NAME = 86, MIDDLE = 146, NEWER_WORD = 202;
    const std::string now = Bytes(body);
    std::string old = now.substr(0, offsetof(CFG_BAK_SSN_BODY, aucUserName) + NAME) +
                      now.substr(offsetof(CFG_BAK_SSN_BODY, aucTerminal), MIDDLE);
    old.resize(CFG_BAKSSN_BODY_B260);
    return layout == B250 ? old.erase(NEWER_WORD, 4) : old;
}

class OlderMaster : public BoardScenario
{
protected:
    // The role has to be set before SetUp starts the board.
    OlderMaster() { configuration.uiRole = CFG_HA_ROLE_STANDBY; }
    void SetUp() override
    {
        BoardScenario::SetUp();
        master.emplace(PLT_TYPE_CFG, 0x201);
        // Lets the standby deal with the arrival of its partner before a first event is sent.
        PLT_RunUntilIdle(5000);
    }

    // An event of one object; the standby's answer.
    uint32_t Send(uint16_t type, const std::string &payload)
    {
        // Gives a 16-bit value in big-endian order, for example 6 as 0x0600. A size above 65535
        // would lose its upper bits.
        const auto big = [](size_t value) { return __builtin_bswap16(static_cast<uint16_t>(value)); };
        const std::string block = Bytes(CFG_HA_BLOCK_HEADER{big(type), big(payload.size())}) + payload;
        CFG_HA_MSG_HEADER head{};
        head.usLength = big(sizeof head + block.size());
        head.ucMsgType = CFG_HAI_BACKUP;
        head.uiTransNo = __builtin_bswap32(++master->transNo);
        head.usBakEvtType = big(CFG_BAKEVT_SESSION_TRANS);
        head.usTransFlag = head.usBakObjId = head.usBlockNum = big(1);
        head.ucMsgVersion = 2;
        head.uiSeqNo = __builtin_bswap32(1);
        head.usDataSize = big(block.size());
        const std::string bytes = Bytes(head) + block;
        DMS_MSG *message = CFG_MsgCreate(master->id, static_cast<uint32_t>(bytes.size()));
        memcpy(message, bytes.data(), bytes.size());
        // Earlier answers are dropped, so answers[0] belongs to this event. If none comes, the
        // result is CFG_ERR_BUTT.
        master->answers.clear();
        master->Send(message, Local()->ThisCid, CFG_INTF_SMP << 8 | CFG_SUBINTF_HA);
        PLT_RunUntilIdle(5000);
        constexpr size_t RESULT = sizeof head + offsetof(CFG_HA_RESULT, uiResult);
        return master->answers.empty() ? CFG_ERR_BUTT : __builtin_bswap32(master->answers[0].At<uint32_t>(RESULT));
    }
    static CFG_BAK_SSN_BODY Session()
    {
        CFG_BAK_SSN_BODY body{};
        body.usSsnId = SESSION;
        body.usState = CFG_SESSION_STATE_IDLE;
        body.uiAgentId = 0x80970001;
        body.uiCandidateConfigDataID = CFG_DB_NONE;
        strcpy(body.aucUserName, "anna");
        return body;
    }
    uint32_t Send(uint16_t type, const CFG_BAK_SSN_BODY &body, Layout layout)
    {
        const bool isList = type == CFG_BACKUP_TYPE_ALL_SESSIONS_V1 || type == CFG_BACKUP_TYPE_ALL_SESSIONS_V2;
        // The session id and a 16-bit 100 stand before the body. A list of sessions has its count,
        // here one, in front of that.
        const std::string window = Bytes(SESSION) + Bytes(uint16_t{100});
        return Send(type, (isList ? Bytes(uint16_t{1}) : "") + window + Body(body, layout));
    }

    std::optional<TestAgent> master;
};

TEST_F(OlderMaster, BringsItsSessions)
{
    const std::pair<uint16_t, Layout> cases[] = {
        {CFG_BACKUP_TYPE_CREATE_SESSION_V1, B250}, {CFG_BACKUP_TYPE_CREATE_SESSION_V2, B260},
        {CFG_BACKUP_TYPE_TEMP_SESSION_V1, B260},   {CFG_BACKUP_TYPE_TEMP_SESSION_V2, B260},
        {CFG_BACKUP_TYPE_ALL_SESSIONS_V1, B260},   {CFG_BACKUP_TYPE_ALL_SESSIONS_V2, B260},
    };
    CFG_BAK_SSN_BODY body = Session();
    body.usEMode = CFG_EFFECT_1STAGE; // it stands behind the word that the oldest layout lacks
    // The session is deleted after each type and must be gone, so the next type has to create it
    // anew.
    for (const auto &[type, layout] : cases) {
        EXPECT_EQ(Send(type, body, layout), 0u) << type;
        const CFG_SESSION_CB *session = DEP_GetSessionCB(SESSION);
        ASSERT_NE(session, nullptr) << type;
        EXPECT_EQ(session->uiAgentId, +body.uiAgentId) << type;
        EXPECT_EQ(session->usEMode, +body.usEMode) << type;
        EXPECT_EQ(Send(CFG_BACKUP_TYPE_DELETE_SESSION, Bytes(__builtin_bswap16(SESSION))), 0u);
        ASSERT_EQ(DEP_GetSessionCB(SESSION), nullptr);
    }
}

TEST_F(OlderMaster, ChangesThem)
{
    const std::pair<uint16_t, Layout> states[] = {{CFG_BACKUP_TYPE_SESSION_STATE_V1, B250},
                                                  {CFG_BACKUP_TYPE_SESSION_STATE_V2, B260}};
    CFG_BAK_SSN_BODY body = Session();
    ASSERT_EQ(Send(CFG_BACKUP_TYPE_CREATE_SESSION_V2, body, B260), 0u);
    const CFG_SESSION_CB &session = *DEP_GetSessionCB(SESSION);
    for (const auto &[type, layout] : states) {
        // The two types bring different states, so the second cannot pass on what the first has
        // set.
        body.usState = layout == B250 ? CFG_SESSION_STATE_READY : CFG_SESSION_STATE_PRE_COMMIT;
        EXPECT_EQ(Send(type, body, layout), 0u) << type;
        EXPECT_EQ(session.usState, +body.usState) << type;
    }
    for (uint16_t type : {CFG_BACKUP_TYPE_SESSION_TRANS_V1, CFG_BACKUP_TYPE_SESSION_TRANS_V2}) {
        // The bit starts at 0, so the first type brings 1 and the second 0, and either has
        // something to change.
        body.ucTransType ^= 1;
        EXPECT_EQ(Send(type, body, B260), 0u) << type;
        EXPECT_EQ(session.ucTransType & 1, body.ucTransType) << type;
    }
    for (uint16_t type : {CFG_BACKUP_TYPE_SESSION_REC_V1, CFG_BACKUP_TYPE_SESSION_REC_V2}) {
        // Flipped for the same reason: 1 with the first type, 0 with the second.
        body.uiSaveCkp ^= 1;
        EXPECT_EQ(Send(type, body, B260), 0u) << type;
        EXPECT_EQ(session.uiSaveCkp, +body.uiSaveCkp) << type;
    }
}

TEST_F(OlderMaster, TellsWhoChangedAndSaved)
{
    constexpr size_t NAME = 88, CHECK_SUMS = 16 * sizeof(CFG_VS_DES_CRC);
    // Pads with zeros to 88 bytes. A longer text would make the subtraction wrap round, so names
    // have to fit.
    const auto name = [](std::string text) { return text.append(NAME - text.size(), '\0'); };
    const auto block = [](const std::string &data) {
        CFG_VS_DES_HEAD head{};
        head.OpLen = static_cast<uint16_t>(data.size());
        return Bytes(head) + data;
    };
    std::string users;
    // A record holds the VS number, then time and user of the change, then time and user of the
    // save. The number within the name shows below whether the fourth record has arrived at index
    // 3.
    for (uint32_t vs = 0; vs < CFG_VS_NUM; ++vs)
        users += Bytes(vs) + Bytes(QEB_SYSTIME{.usYear = 2020}) + name("anna" + std::to_string(vs)) +
                 Bytes(QEB_SYSTIME{.usYear = 2021}) + name("bert");
    // The part before stExtraHead is left zero. Behind it come two blocks, the users and the check
    // sums, with a head that tells the length of each.
    const std::string fixed(offsetof(CFG_VS_RDB_DESC, stExtraHead), '\0');
    EXPECT_EQ(Send(CFG_BACKUP_TYPE_EXTRA_INFO_V1, fixed + block(users) + block(std::string(CHECK_SUMS, '\0'))), 0u);

    char database[64];
    const auto description = std::make_unique<CFG_VS_RDB_DESC>();
    uint32_t length = sizeof *description;
    CFG_MakeNameForRDB(0, 0, database);
    ASSERT_EQ(CMF_TPC_GetDBDesc(database, &length, reinterpret_cast<uint8_t *>(description.get())), 0u);
    EXPECT_STREQ(description->astExtra[3].acChangeUser, "anna3");
    EXPECT_STREQ(description->astExtra[3].acSaveUser, "bert");
    EXPECT_EQ(uint16_t{description->astExtra[3].stSave.usYear}, 2021);
}

TEST_F(OlderMaster, MaySendATypeThatIsGoneButNoneThatNeverWas)
{
    EXPECT_EQ(Send(CFG_BACKUP_TYPE_IGNORED, "anything"), 0u);
    // Nine bytes are less than a session body. The type is known, so its error differs from that
    // of the unknown type below.
    EXPECT_EQ(Send(CFG_BACKUP_TYPE_SESSION_STATE_V1, "too short"), CFG_ERR_HA_DATA_TRANS_FAILED);
    EXPECT_EQ(Send(CFG_BAK_TYPE_MAX + 1, "anything"), CFG_ERR_CREATE_BAK_OBJ_FAIL);
}

} // namespace
