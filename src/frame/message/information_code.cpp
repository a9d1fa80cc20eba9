// Result codes tell software what went wrong, information codes tell the person behind the agent.
//
// While a request is handled, whoever knows a reason adds its code to the location's collection. The
// response at the end takes them all; only when nothing was said does the result speak for itself.
#include "frame/message/information_code.h"

#include <algorithm>

#include "commit/commit_request.h"
#include "file/operation/backup_recover.h"
#include "file/save/save_admission.h"
#include "file/save/save_worker.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "restore/board_state.h"
#include "session/candidate.h"
#include "session/config_init_all.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "vs/conflict.h"

namespace
{

// Decides how precise a busy answer is: with the feature bit set callers choose a code or text for
// the exact cause, without it a general one.
bool TellsWhyBusy(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stPolicy.ucProductFeature & CFG_FEATURE_DETAILED_BUSY;
}

// Stands in for a result that no row or state case explains; the raw result number goes along as
// its parameter.
constexpr uint32_t INFO_UNKNOWN_RESULT = 387;
constexpr uint32_t INFO_UNKNOWN_TESTRUN = 3462;
// A frame code for busy events that have no code of their own; the description of the event fills
// it in as text.
constexpr uint32_t INFO_BUSY_TEXT = 6003;
constexpr char NO_MEMORY[] = "memory, please check the system memory status";

// Body offsets count from the start of the message, so what is written into a response has to add
// HEAD, or CFG_APP_HEAD_LEN for the application interface.
constexpr uint32_t HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t BLOCK_HEAD = sizeof(CFG_CFGI_BLOCK);
constexpr uint32_t RESULT_LEN = BLOCK_HEAD + sizeof(CFG_CFGI_RESULT);
constexpr uint32_t TIME_LEN = 7;
// 63488 bytes. The limit also keeps the tree length within the 16 bits of usTreeLen: with the two
// heads of 8 bytes taken off, a tree can have 63472 bytes at most.
constexpr uint32_t REF_DATA_MAX = 0xF800;
constexpr uint16_t BLOCK_TREE = 175;

#pragma pack(push, 1)
// Copied in one piece in front of the information codes. The codes belong to the same block, so
// usLen counts CFG_CFGI_RESULT and the codes together, but not the block head.
struct ResultHead {
    CFG_CFGI_BLOCK stBlock;
    CFG_CFGI_RESULT stResult;
};
struct RefHead { // the tree's block begins inside the result block
    uint16_t usResultType, usResultLen, usTreeType, usTreeLen;
};
#pragma pack(pop)
static_assert(sizeof(ResultHead) == RESULT_LEN && sizeof(RefHead) == 8);

// What a result code tells people. A code without a text has no parameter.
struct TestrunRow {
    // There is no stage here as in ResultRow, because a single function searches this table and
    // takes every row into account.
    uint32_t uiResult, uiInfoCode, uiMode;
    const char *szText;
};
struct ResultRow {
    uint32_t uiResult;
    // A search that starts at stage n sees the rows of stage n and above. CFG_ERR_IS_USER_LOCK
    // with stage 2 is found from 1 and 2; from 3 on it would be reported as an unknown result.
    uint32_t uiStage; // the numbered function that knows it
    uint32_t uiInfoCode, uiMode;
    const char *szText;
};
// Searched from the top, and the first row with the result and a sufficient stage wins, so a
// second row for the same result matters only if its stage is higher. Where szText is left out it
// is null, and Init then adds no parameter; a value such a code needs must be added by the caller.
constexpr ResultRow RESULTS[] = {
    {18, 3, 12956, 0},
    {CFG_ERR_SYSTEM_BUSY, 1, 61, 0},
    {CFG_ERR_HIT_MAX_CONFIG, 1, 386, 0},
    {CFG_ERR_PARA_INVALID, 3, 44616, 0},
    {CFG_ERR_MALLOC_FAILED, 3, 510, 1, NO_MEMORY},
    {CFG_ERR_SESSION_IS_NOT_EXIST, 1, 2863, 0},
    {CFG_ERR_OVER_SYS_LOAD, 1, 388, 0},
    {CFG_ERR_SYSTEM_LOCKED, 3, 61, 0},
    {CFG_ERR_TRANSACTION_ALREADY_CREATED, 1, 32026, 0},
    {CFG_ERR_FILENAME_INVALID, 1, 51, 1},
    {CFG_ERR_FILE_IS_NOT_EXIST, 1, 369, 0},
    {CFG_ERR_DEL_SESSION_PARA_INVALID, 1, 2863, 0},
    {CFG_ERR_IS_SAVE, 3, 12954, 0},
    {CFG_ERR_IS_USER_LOCK, 2, 3616, 1, "locked"},
    {CFG_ERR_OTHER_USER_LOCK, 2, 43, 1},
    {CFG_ERR_SYSTEM_SUPPORT_AUTO_SAVE, 1, 55, 0},
    {CFG_ERR_NOT_CONFIGDATA_FILE, 1, 49, 0},
    {CFG_ERR_IS_TESTRUN, 1, 340, 0},
    {CFG_ERR_OVER_LOAD, 1, 61, 0},
    {CFG_ERR_SAVE_FAILED, 1, 2908, 0},
    {CFG_ERR_INVALID_APP, 1, 78, 0},
    {CFG_ERR_IS_ISSU, 3, 12962, 0},
    {CFG_ERR_FILE_WRITE_FAIL, 3, 48, 0},
    {CFG_ERR_IS_ON_BATCH_BACKUP, 3, 12955, 0},
    {CFG_ERR_CREATE_MSG_FAILED, 3, 510, 1, NO_MEMORY},
    {CFG_ERR_CKPOINT_NOT_FIND, 1, 18, 1, "checkpoint"},
    {CFG_ERR_FILE_UNZIP_FAIL, 1, 929, 1},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, 1, 6, 0},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, 1, 5, 0},
    {CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, 1, 4, 0},
    {CFG_ERR_TOO_MANY_CONFIG_USERS, 2, 1118, 0},
    {CFG_ERR_NOT_ENOUGH_DISK_SPACE, 1, 2859, 0},
    {CFG_ERR_SYSTEM_NOT_READY, 2, 2864, 0},
    {CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE, 1, 3452, 0},
    {CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT, 1, 7, 0},
    {CFG_ERR_TESTRUN_START_FAILED, 1, 3452, 0},
    {CFG_ERR_IS_USER_UNLOCKED, 2, 3616, 1, "unlocked"},
    {CFG_ERR_IS_LOCK_CONFIG, 3, 12961, 0},
    {CFG_ERR_EXISIT_ANOTHER_OPERATION, 3, 944, 0},
    {CFG_ERR_HAVE_DIR_WITH_SAME_NAME, 1, 1066, 1, "at device"},
    {CFG_INFO_STOPPED_BY_COMMIT, 6, 53793, 0},
    {0x00801B03, 2, 6846, 0},
    {CFG_INFO_DCN_PROTECTED, 2, 6532, 0},
    {CFG_INFO_NOT_ALLOWED, 2, 6542, 0},
    {0x00801F06, 2, 225968699, 0},
    {0x00801F07, 2, 225968701, 0},
    {0x00801F09, 2, 225968707, 0},
    {CFG_INFO_NO_SAVE_THREAD, 2, 12954, 0},
    {0x00801F14, 2, 14135, 0},
    {CFG_INFO_BUILDRUN_PATCH, 3, 13458, 0},
    {0x00801F17, 3, 24937, 0},
    {0x00801F18, 3, 25033, 0},
    {0x00801F21, 3, 12954, 0},
    {CFG_INFO_INITALL_RUNNING, 3, 3011, 0},
    {CFG_LOCKEVT_DEVICE_COLLECT, 3, 12961, 0},
    {CFG_INFO_BAKRCOV_NAME_TOO_LONG, 2, 4536, 1},
    {CFG_ERR_MEMORY_HIGH, 3, 28206, 0},
    {0x00801F2F, 3, 2338, 1, "virtual system"},
    {CFG_INFO_VSN_LOCKED_BY_ADMIN, 3, 32406, 0},
    {CFG_INFO_ADMIN_LOCKED_BY_VSN, 3, 32405, 0},
    {CFG_LOCKEVT_EDIT_CONFIG, 4, 14135, 0},
    {CFG_INFO_USER_LOCKED_BY_NAME, 4, 35259, 1},
    {CFG_INFO_LOCK_KEPT, 4, 36475, 0},
    {CFG_LOCKEVT_STARTUP, 5, 36901, 1, "locked"},
    {CFG_INFO_STARTUP_NOT_LOCKED, 5, 36901, 1, "unlocked"},
    {CFG_INFO_STARTUP_LOCKED, 5, 36902, 1},
    {0x00801FBC, 5, 36903, 0},
    {0x00801FBD, 5, 36904, 0},
    {0x00801FBE, 5, 12954, 0},
    {0x00801FBF, 5, 12954, 0},
    {0x00801FC0, 5, 12943, 0},
    {0x00801FC2, 6, 225969313, 0},
    {0x00801FCD, 6, 225968128, 1, "This operation is not supported by this alarm."},
    {CFG_INFO_2ND_RESTORE, 6, 12942, 0},
    {CFG_INFO_LOADING, 6, 6003, 1, "loading configurations of other users"},
    {0x00801FEB, 6, 44613, 0},
    {CFG_INFO_MINI_SYSTEM, 6, 48563, 0},
    {CFG_INFO_BAKRCOV_FILENAME, 6, 51, 1},
};
// The same result can read differently for a test run: CFG_ERR_ROLLBACK_FINISH_WITH_DIFF gives
// 3460 here and 5 in RESULTS. Success has a row too, while CFG_InfoCodeManager_ReadyByErrorCode
// returns on CFG_OK before it looks anything up.
constexpr TestrunRow TESTRUN_RESULTS[] = {
    {CFG_OK, 3458, 0},
    {CFG_ERR_MALLOC_FAILED, 510, 1, NO_MEMORY},
    {CFG_ERR_SESSION_IS_NOT_EXIST, 2863, 0},
    {CFG_ERR_SYSTEM_LOCKED, 61, 0},
    {CFG_ERR_OTHER_USER_LOCK, 43, 1},
    {CFG_ERR_IS_TESTRUN, 340, 0},
    {CFG_ERR_CREATE_MSG_FAILED, 510, 1, NO_MEMORY},
    {CFG_ERR_ROLLBACK_NO_DIFF, 3469, 0},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, 3461, 0},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, 3460, 0},
    {CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, 3459, 0},
    {CFG_ERR_TESTRUN_CANCEL, 3464, 0},
    {CFG_ERR_TESTRUN_INVALID, 339, 0},
    {CFG_ERR_TESTRUN_NOT_THIS_SESSION, 3466, 0},
    {CFG_ERR_TESTRUN_NO_PERMISSION, 3457, 0},
    {CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT, 3833, 0},
    {CFG_INFO_NO_SAVE_THREAD, 12954, 0},
    {CFG_INFO_BUILDRUN_PATCH, 13458, 0},
    {CFG_INFO_WRONG_PERSIST_ID, 32303, 0},
};

// The offset is in bytes and is not checked; the caller must have created the message long enough
// for what it writes there.
uint8_t *Body(DMS_MSG *pstMsg, uint32_t uiOffset)
{
    return reinterpret_cast<uint8_t *>(pstMsg) + uiOffset;
}

// The default argument is evaluated at the call, so the log names the line that found the null
// pointer and not this helper.
uint32_t NullPointer(std::source_location at = std::source_location::current())
{
    CFG_DEBUG("File=%s, Line=%d, ErrNo=0x%08x", at.file_name(), at.line(), CFG_ERR_PARA_NULLPTR);
    return CFG_ERR_PARA_NULLPTR;
}
// Returns null so that a failing function can log its own line and leave in one statement.
DMS_MSG *NoResponse(std::source_location at = std::source_location::current())
{
    CFG_DEBUG("File=%s, Line=%d, TokenCondition is false", at.file_name(), at.line());
    return nullptr;
}

// Does not clear stParas: a text is appended behind parameters that are already there, so callers
// start from a zeroed structure. The text is kept as a pointer and has to live until the code is
// built.
void Init(CFG_INFOCODE_PARAS &stParas, uint32_t uiInfoCode, uint32_t uiMode = 0, const char *szText = nullptr)
{
    stParas.uiInfoCode = uiInfoCode;
    stParas.uiMode = uiMode;
    if (szText)
        AddInfoText(stParas, szText);
}

// The codes whose meaning depends on the system's state, each with its stage.
bool InitByState(CFG_INFOCODE_PARAS &stParas, uint32_t uiResult, uint32_t uiStage, CFG_LOCAL_DATA *pstLocal)
{
    // True means that the result is dealt with and RESULTS is not searched. Each case ends at its
    // own stage; a search that starts later gets false and goes on to the table, and without a row
    // there ends at INFO_UNKNOWN_RESULT.
    switch (uiResult) {
    case CFG_ERR_CONFIG_CANCEL:
    case CFG_ERR_RESERVEDB:
    case CFG_ERR_RESERVEDC: // nobody needs to be told
        // True with stParas untouched: the table is skipped, so these results do not turn into the
        // code for unknown results.
        return uiStage <= 2;
    case CFG_ERR_RESERVEDD:
        if (uiStage <= 3)
            Init(stParas, TellsWhyBusy(pstLocal) ? 12942 : 4611);
        return uiStage <= 3;
    case CFG_INFO_DELETING_DATA:
        if (uiStage > 3)
            return false;
        // The state is read at the moment of the answer: 6532 needs no parameter, 6573 names the
        // board as "master" or "slave".
        if (CFG_DefCfgFileIsDat(pstLocal))
            Init(stParas, 6532);
        else
            Init(stParas, 6573, 1, CFG_GetDbStateByBoardHa(1, pstLocal) ? "master" : "slave");
        return true;
    case CFG_ERR_IS_INNER_CONFIG:
    case CFG_LOCKEVT_PROTOCOL:
        // The code goes through CFG_AddSysBusyInfoCodeParas, which fills and builds parameters of
        // its own; stParas stays as the caller passed it.
        if (uiStage <= 4)
            CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_INNER_CONFIG);
        return uiStage <= 4;
    default:
        return false;
    }
}

// State cases come before the table. An unknown result still ends with CFG_OK and a usable code;
// only a null pointer makes this fail.
uint32_t InitFrom(uint32_t uiStage, CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstParas || !puiResult)
        return NullPointer();
    if (InitByState(*pstParas, *puiResult, uiStage, pstLocal))
        return CFG_OK;
    auto *pstRow = std::find_if(std::begin(RESULTS), std::end(RESULTS), [&](const ResultRow &stRow) {
        // The comparison is "at least", so a start at 1 covers the whole table and a start at 6
        // just the rows marked 6.
        return stRow.uiResult == *puiResult && stRow.uiStage >= uiStage;
    });
    if (pstRow != std::end(RESULTS)) {
        Init(*pstParas, pstRow->uiInfoCode, pstRow->uiMode, pstRow->szText);
    } else {
        Init(*pstParas, INFO_UNKNOWN_RESULT, 1);
        // Stores the address of the caller's result, not its value. That variable must stay alive
        // and unchanged until the code has been built, which is why the functions take the result
        // by pointer.
        AddInfoPara(*pstParas, CFG_INFOPARA_NUMBER, sizeof(*puiResult), puiResult);
    }
    return CFG_OK;
}

// The answer to a commit tells agents that ask for it when the configuration last changed.
bool CarriesChangeTime(const DMS_MSG *pstReq, uint32_t uiResult)
{
    // The length, the content and the block count of one response each ask this separately. They
    // must get the same answer, or the time block would be written without room for it or be left
    // out of usBlockNum. DEP_IsNeedAddTimeStamp says yes with 0.
    return pstReq->ucMsgType == CFG_CFGI_COMMIT && DEP_IsNeedAddTimeStamp(CfgiHead(pstReq)->usSessionId, uiResult) == 0;
}

// What both interfaces' responses have in common: collect, build, forget.
template <class Build>
DMS_MSG *TakeInfoCode(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, Build build)
{
    // A null pstLocal yields a null collection, so the one check below covers both.
    CMF_INFOCODE_MANAGER *pstMng = pstLocal ? CMF_LOCATION_GetInfoCodeManager(pstLocal) : nullptr;
    if (!pstReq || !pstMng)
        return NoResponse();
    // Who waits must hear the result even when its explanation cannot be made.
    Report(CFG_InfoCodeManager_ReadyByErrorCode(pstReq, pstMng, uiResult, 0, pstLocal), "ReadyByErrCode");
    // The builder reads the collection, so it has to run before the collection is emptied.
    DMS_MSG *pstRsp = build(pstMng);
    // Done also when the build failed; otherwise the reasons of this request would turn up in the
    // response to the next one.
    CMF_InfoCodeManager_Destruct(pstMng);
    return pstRsp ? pstRsp : NoResponse();
}

// The event of the lock that holds a domain; 0 when there is none.
uint32_t LockEvent(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // A failed lookup counts as no lock, so callers have one value to test.
    uint32_t uiEvt = 0;
    return CFG_GetLockEventByLrVr(uiLrID, uiVrID, &uiEvt, pstLocal) == CFG_OK ? uiEvt : 0;
}

// The first virtual system that holds a lock; 0 when none does.
uint32_t LockedVs(const CFG_LOCAL_DATA *pstLocal)
{
    // Entry 0 is passed over because it stands for the logical system itself, whose lock
    // CFG_GetSysLockBusyEvt has already asked for. Shared and exclusive locks count alike.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stVrCb.uiVrID != 0 && (stVrCb.stCfgLock.usShareNum || stVrCb.stCfgLock.usExclusiveNum))
            return stVrCb.uiVrID;
    return 0;
}

} // namespace

// Ends a request of the configuration interface. Whether it gets a common or a reference response
// is decided by the message type in CFG_InfoCodeManager_CreateResponseMsg. The collection is used
// up afterwards, so a second call for the same request would know only the result.
DMS_MSG *CFG_CreateRspMsgTakeInfoCode(const DMS_MSG *pstReq, uint8_t ucPhase, uint32_t uiResult,
                                      CFG_LOCAL_DATA *pstLocal)
{
    return TakeInfoCode(pstReq, uiResult, pstLocal, [&](CMF_INFOCODE_MANAGER *pstMng) {
        return CFG_InfoCodeManager_CreateResponseMsg(pstMng, pstReq, ucPhase, uiResult, pstLocal);
    });
}

// The counterpart for applications: the answer refers to one atom, from which the operation code
// and the sequence number are read.
DMS_MSG *CFG_CreateAppcfgRspTakeInfoCode(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                         CFG_LOCAL_DATA *pstLocal)
{
    return TakeInfoCode(pstReq, uiResult, pstLocal, [&](CMF_INFOCODE_MANAGER *pstMng) {
        return CFG_InfoCodeManager_CreateAppcfgResponseMsg(pstMng, pstAtom, pstReq, uiResult, pstLocal);
    });
}

DMS_MSG *CFG_InfoCodeManager_CreateResponseMsg(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint8_t ucPhase,
                                               uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq)
        return NoResponse();
    // Reference requests get their reasons as a tree of objects, the others as a result block
    // followed by the codes. Both creators share one signature, so only the pointer differs.
    bool bRef = pstReq->ucMsgType == CFG_CFGI_REF_ACTION || pstReq->ucMsgType == CFG_CFGI_REF_QUERY;
    auto *pfnCreate = bRef ? CFG_InfoCodeManager_CreateRefRspMsg : CFG_InfoCodeManager_CreateCommonRspMsg;
    return pfnCreate(pstMng, pstReq, ucPhase, uiResult, pstLocal);
}

// Measures first, then creates the message at exactly that length, then fills it. The same
// uiItemLen must go into the length and the content, since the codes and the time block are placed
// by it.
DMS_MSG *CFG_InfoCodeManager_CreateCommonRspMsg(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint8_t ucPhase,
                                                uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMng || !pstReq || !pstLocal)
        return NoResponse();
    uint32_t uiItemLen = CMF_InfoCodeManager_GetMsgLength(pstMng);
    uint32_t uiDataLen = CFG_CountRspMsgLenth(pstReq, uiItemLen, uiResult);
    if (HEAD + uiDataLen > PLT_MSG_MAX) { // better the bare result than no answer
        // Length 0 also tells CFG_CreateCommonRspMsgContent to write no codes and to leave
        // ucInfoCodeNum at 0. The length is then counted again, as a time block may still be part
        // of it.
        uiItemLen = 0;
        uiDataLen = CFG_CountRspMsgLenth(pstReq, uiItemLen, uiResult);
    }
    // The response comes from whoever the request was addressed to, so the request's receiver
    // becomes its owner.
    uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstReq);
    Msg rsp(CFG_CreateRspMsg(&uiOwnId, pstReq, ucPhase, uiDataLen, pstLocal));
    // rsp owns the message until release(), so a failure while filling it drops the half-written
    // message on return.
    if (!rsp || CFG_CreateCommonRspMsgContent(pstMng, pstReq, uiItemLen, rsp.get(), uiResult, pstLocal))
        return NoResponse();
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(rsp.get());
    stHead.uiSenderId = CFG_CommMsgSendIdGet(pstReq);
    // 1 for the result block, 2 when the time block follows; the codes lie inside the result block
    // and are not counted.
    stHead.usBlockNum = CFG_AddOneBlockNumWhenAgentNetconf(1, pstReq, uiResult);
    return rsp.release();
}

// Counts what follows the message head. A commit that carries the change time needs BLOCK_HEAD + 7
// bytes more than the result block and its codes.
uint32_t CFG_CountRspMsgLenth(const DMS_MSG *pstReq, uint32_t uiLen, uint32_t uiResult)
{
    return uiLen + RESULT_LEN + (CarriesChangeTime(pstReq, uiResult) ? BLOCK_HEAD + TIME_LEN : 0);
}

uint16_t CFG_AddOneBlockNumWhenAgentNetconf(uint16_t usNum, const DMS_MSG *pstReq, uint32_t uiResult)
{
    return CarriesChangeTime(pstReq, uiResult) ? usNum + 1 : usNum;
}

// Lays out the result block, the codes and, if asked for, the time block, one directly behind the
// other. pstRsp must have the length that CFG_CountRspMsgLenth gives for the same uiItemLen and
// uiResult.
uint32_t CFG_CreateCommonRspMsgContent(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint32_t uiItemLen,
                                       DMS_MSG *pstRsp, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    ResultHead stResult{};
    stResult.stBlock.usType = CFG_BLOCK_RESULT;
    stResult.stBlock.usLen = static_cast<uint16_t>(uiItemLen + sizeof(CFG_CFGI_RESULT));
    stResult.stResult.uiRetCode = uiResult;
    if (uiItemLen) {
        // The field has one byte; capping at 255 keeps 256 codes from being announced as 0.
        stResult.stResult.ucInfoCodeNum = static_cast<uint8_t>(std::min(pstMng->uiItemNum, 255u));
        if (uint32_t uiRet = CMF_InfoCodeManager_WriteMsg(pstMng, Body(pstRsp, HEAD + RESULT_LEN), uiItemLen, pstLocal))
            return Fail(uiRet, "CommonMsgInfo");
    }
    memcpy(Body(pstRsp, HEAD), &stResult, sizeof(stResult));
    if (!CarriesChangeTime(pstReq, uiResult))
        return CFG_OK;

    CFG_DEBUG("Add Flow id timestamp after commit conflict.");
    CFG_CFGI_BLOCK stTime{};
    stTime.usType = CFG_BLOCK_CHANGE_TIME;
    stTime.usLen = TIME_LEN;
    // The time block starts where the codes end: right behind the result block when uiItemLen is
    // 0.
    uint8_t *pucTime = Body(pstRsp, HEAD + RESULT_LEN + uiItemLen);
    memcpy(pucTime, &stTime, sizeof(stTime));
    // The time goes straight into the message behind its block head. The caller drops the whole
    // response if this returns anything but 0.
    return Report(DEP_GetConfigChgTimeBySession(CfgiHead(pstReq)->usSessionId, pucTime + BLOCK_HEAD), "GetCfgTime");
}

// The unnamed parameter is the result: it is accepted to match the common creator's signature but
// does not enter the response, which tells its outcome through the tree alone.
DMS_MSG *CFG_InfoCodeManager_CreateRefRspMsg(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint8_t ucPhase,
                                             uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMng || !pstReq || !pstLocal)
        return NoResponse();
    MoTree tree(CMF_InfoCodeManager_BuildMoTree(pstMng, CMF_MemHandleTableGet(&pstLocal->stMemTable, 6), pstLocal));
    if (!tree)
        return NoResponse();
    uint32_t uiTreeLen = CMF_MOTree_GetWriteLen(tree.get());
    uint32_t uiDataLen = uiTreeLen + 2 * sizeof(RefHead);
    // Unlike the common response there is no shorter form to fall back on, so a tree that is too
    // long means no response.
    if (uiDataLen > REF_DATA_MAX)
        return NoResponse();
    uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstReq);
    Msg rsp(CFG_CreateRspMsg(&uiOwnId, pstReq, ucPhase, uiDataLen, pstLocal));
    if (!rsp)
        return NoResponse();
    RefHead stHead = {CFG_BLOCK_RESULT, sizeof(CFG_CFGI_RESULT), BLOCK_TREE, static_cast<uint16_t>(uiTreeLen)};
    memcpy(Body(rsp.get(), HEAD), &stHead, sizeof(stHead));
    void *pvIter = CMF_MOTree_CreateWriteIterEx(tree.get());
    // Without an iterator nothing is written and 0 counts as the written length.
    uint32_t uiWritten =
        pvIter ? CMF_MOTree_WriteEx(tree.get(), pvIter, Body(rsp.get(), HEAD + sizeof(stHead)), uiTreeLen) : 0;
    // Stands before the check so that a failed or short write releases the iterator too.
    CMF_MOTree_DestroyWriteIterEx(pvIter);
    // A short write would leave a tree that ends before the length announced in usTreeLen, so the
    // message is given up.
    if (!pvIter || uiWritten < uiTreeLen)
        return NoResponse();
    CfgiHead(rsp.get())->uiSenderId = CFG_CommMsgSendIdGet(pstReq);
    // The result block and the tree's block.
    CfgiHead(rsp.get())->usBlockNum = 2;
    return rsp.release();
}

// Has no time block and a fixed phase, CFG_MSGTRANS_TYPE_TER_RSP; the message type is taken over
// from the request. The atom must be readable, because without its operation code and sequence
// number no answer is made.
DMS_MSG *CFG_InfoCodeManager_CreateAppcfgResponseMsg(CMF_INFOCODE_MANAGER *pstMng, const CMF_ATOM *pstAtom,
                                                     const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMng || !pstReq || !pstLocal)
        return NoResponse();
    uint32_t uiItemLen = CMF_InfoCodeManager_GetMsgLength(pstMng);
    // As in the common response, codes that do not fit are dropped together and the result goes
    // out alone.
    if (CFG_APP_HEAD_LEN + RESULT_LEN + uiItemLen > PLT_MSG_MAX)
        uiItemLen = 0;
    Msg rsp(CFG_CreateAppcfgRspMsg(CFG_CommMsgRecvIdGet(pstReq), pstReq, pstReq->ucMsgType, CFG_MSGTRANS_TYPE_TER_RSP,
                                   static_cast<uint16_t>(uiItemLen + RESULT_LEN)));
    if (!rsp) {
        Fail(CFG_ERR_CREATE_RSP_FAILED, "AppcfgRspMsg");
        return NoResponse();
    }
    uint16_t usOpCode = 257, usSeq = 0xFFFF;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode)) {
        Fail(uiRet, "GetAtomOp");
        return NoResponse();
    }
    if (uint32_t uiRet = CMF_GetAtomSeq(pstAtom, &usSeq)) {
        Fail(uiRet, "GetAtomSeq");
        return NoResponse();
    }
    ResultHead stResult{};
    // The operation code of the atom takes the place that CFG_BLOCK_RESULT has in a common
    // response; with usAtomSeq it ties the result to the atom it answers.
    stResult.stBlock.usType = usOpCode;
    stResult.stBlock.usLen = static_cast<uint16_t>(uiItemLen + sizeof(CFG_CFGI_RESULT));
    stResult.stResult.uiRetCode = uiResult;
    stResult.stResult.usAtomSeq = usSeq;
    if (uiItemLen) {
        stResult.stResult.ucInfoCodeNum = static_cast<uint8_t>(std::min(pstMng->uiItemNum, 255u));
        if (uint32_t uiRet = CMF_InfoCodeManager_WriteMsg(pstMng, Body(rsp.get(), CFG_APP_HEAD_LEN + RESULT_LEN),
                                                          uiItemLen, pstLocal)) {
            Fail(uiRet, "InfoCodeManager");
            return NoResponse();
        }
    }
    memcpy(Body(rsp.get(), CFG_APP_HEAD_LEN), &stResult, sizeof(stResult));
    return rsp.release();
}

// Turns the result into a code when nobody has given a reason. Success adds nothing, and a
// collection that already has codes is left alone unless uiForce is set, which adds the result's
// code to them.
uint32_t CFG_InfoCodeManager_ReadyByErrorCode(const DMS_MSG *pstReq, CMF_INFOCODE_MANAGER *pstMng, uint32_t uiResult,
                                              uint32_t uiForce, CFG_LOCAL_DATA *pstLocal)
{
    if (uiResult == CFG_OK)
        return CFG_OK;
    if (!pstMng)
        return NullPointer();
    if (!uiForce && !CMF_InfoCodeManager_IsEmpty(pstMng))
        return CFG_OK;
    // The outcome of CFG_GetMsgSysEnv is not checked, so these values apply where it fills nothing
    // in.
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal);
    CFG_INFOCODE_PARAS stParas{};
    // Passes the address of this function's own copy of the result. It may end up as a parameter
    // in stParas, which is fine as the code is built before the function returns.
    if (uint32_t uiRet =
            CFG_InfoCodeParas_InitByErrCodeForVs(&stParas, uiLrID, uiVrID, &uiResult, usSessionId, pstLocal)) {
        CFG_DEBUG("File=%s, Line=%d, ErrNo=0x%08x", __FILE__, __LINE__, uiRet);
        return uiRet;
    }
    return CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal);
}

// The six numbered functions differ only in the stage at which the search starts.
// CFG_LOCKEVT_STARTUP, for example, has stage 5: functions 1 to 5 give 36901 with "locked", the
// sixth gives 387 with the number.
uint32_t CFG_InfoCodeParas_InitByErrCode(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    return InitFrom(1, pstParas, puiResult, pstLocal);
}
uint32_t CFG_InfoCodeParas_InitByErrCode2(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    return InitFrom(2, pstParas, puiResult, pstLocal);
}
uint32_t CFG_InfoCodeParas_InitByErrCode3(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    return InitFrom(3, pstParas, puiResult, pstLocal);
}
uint32_t CFG_InfoCodeParas_InitByErrCode4(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    return InitFrom(4, pstParas, puiResult, pstLocal);
}
// From this stage on no case of InitByState applies any more; only the table is left.
uint32_t CFG_InfoCodeParas_InitByErrCode5(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    return InitFrom(5, pstParas, puiResult, pstLocal);
}
uint32_t CFG_InfoCodeParas_InitByErrCode6(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    return InitFrom(6, pstParas, puiResult, pstLocal);
}

// Knows neither stages nor cases that depend on the state. A result without a row gives 3462 with
// the number as parameter, and the number is again kept by address.
uint32_t CFG_InfoCodeParas_InitByErrCode4Testrun(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *)
{
    if (!pstParas || !puiResult)
        return NullPointer();
    auto *pstRow = std::find_if(std::begin(TESTRUN_RESULTS), std::end(TESTRUN_RESULTS),
                                [&](const TestrunRow &stRow) { return stRow.uiResult == *puiResult; });
    if (pstRow != std::end(TESTRUN_RESULTS)) {
        Init(*pstParas, pstRow->uiInfoCode, pstRow->uiMode, pstRow->szText);
    } else {
        Init(*pstParas, INFO_UNKNOWN_TESTRUN);
        AddInfoPara(*pstParas, CFG_INFOPARA_NUMBER, sizeof(*puiResult), puiResult);
    }
    return CFG_OK;
}

// For codes that need no parameter; those with a text go through AddTextInfoCode.
uint32_t CFG_InfoCodeParas_AddInfoCode(CFG_LOCAL_DATA *pstLocal, uint32_t uiInfoCode, uint32_t uiMode)
{
    CFG_INFOCODE_PARAS stParas{};
    Init(stParas, uiInfoCode, uiMode);
    return CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal);
}

// Finds the most precise wording in three steps: the general code if details are switched off,
// else the event's own code, else its description as text.
uint32_t CFG_AddSysBusyInfoCodeParas(CFG_LOCAL_DATA *pstLocal, uint32_t uiBusyEvt)
{
    if (!pstLocal)
        return NullPointer();
    CFG_INFOCODE_PARAS stParas{};
    uint32_t uiInfoCode = CFG_INFOCODE_BUSY;
    // The order matters: with details off the lookup is not made at all, and uiInfoCode keeps the
    // general code. With details on, a successful lookup has replaced it.
    if (!TellsWhyBusy(pstLocal) || CMF_GetInfoCodeByBusyEvent(uiBusyEvt, &uiInfoCode) == CFG_OK) {
        Init(stParas, uiInfoCode);
    } else {
        const char *szText = CMF_GetSysBusyDescByEvent(uiBusyEvt);
        // An event with neither code nor description adds nothing and is reported as an error.
        if (!szText)
            return Fail(CFG_ERR_PARA_NULLPTR, "pcStrNull");
        Init(stParas, INFO_BUSY_TEXT, 1, szText);
    }
    return CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal);
}

uint32_t CFG_AddSysLockInfoCodeParas(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // With details off the locks are not even looked at and the event is 0.
    uint32_t uiBusyEvt = TellsWhyBusy(pstLocal) ? CFG_GetSysLockBusyEvt(uiLrID, uiVrID, pstLocal) : 0;
    if (uiBusyEvt == CFG_BUSY_NONE)
        return CFG_OK;
    return Report(CFG_AddSysBusyInfoCodeParas(pstLocal, uiBusyEvt), "CodePara");
}

// Asks for the rollback whether or not details are on; the choice between a general and a precise
// code is left to CFG_AddSysBusyInfoCodeParas.
uint32_t CFG_AddRollbackInfoCodeParas(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBusyEvt = CFG_GetRollbackBusyEvt(uiVrID, pstLocal);
    if (uiBusyEvt == CFG_BUSY_NONE)
        return CFG_OK;
    return Report(CFG_AddSysBusyInfoCodeParas(pstLocal, uiBusyEvt), "CodePara");
}

// Looks for the holder in a fixed order: a user lock on the domain, the event of the domain's own
// lock, then that of the other level. The first one found is the reason given.
uint32_t CFG_GetSysLockBusyEvt(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb) {
        CFG_DEBUG("file=[%s] line=[%d] retcode=[0x%x] \r\n", __FILE__, __LINE__, CFG_ERR_LRVR_NOT_EXSIT);
        return CFG_BUSY_NONE;
    }
    // The control block found by mode may belong to another virtual system than the one asked for,
    // so its own number is used from here on.
    uiVrID = pstVrCb->uiVrID;
    if (pstVrCb->stCfgLock.usLockRDBSsnID != CFG_SESSION_NONE)
        return CMF_GetSysLockRetByLockEvent(CFG_ERR_IS_USER_LOCK);
    uint32_t uiHolder = uiVrID;
    uint32_t uiEvt = LockEvent(uiLrID, uiVrID, pstLocal);
    if (uiEvt == 0) {
        // The logical system's lock holds its virtual systems up, and the other way round.
        uiHolder = uiVrID ? 0 : LockedVs(pstLocal);
        if (uiVrID || uiHolder)
            uiEvt = LockEvent(uiLrID, uiHolder, pstLocal);
    }
    // A rollback is described by its kind, and its handle is looked up under the holder, which
    // need not be the system that was asked about.
    return uiEvt == CFG_ERR_IS_ROLLBACK ? CFG_GetRollbackBusyEvt(uiHolder, pstLocal)
                                        : CMF_GetSysLockRetByLockEvent(uiEvt);
}

uint32_t CFG_GetRollbackBusyEvt(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return CFG_BUSY_NONE;
    switch (pstHandle->uiRollbackType) {
    case 1:
        return CFG_BUSY_ROLLBACK_TESTRUN;
    case 2:
        return CFG_BUSY_ROLLBACK_FILE;
    case 4:
        return CFG_BUSY_ROLLBACK_RESET;
    // Type 3 and any other value not listed count as a rollback to a checkpoint.
    default:
        return CFG_BUSY_ROLLBACK_CKP;
    }
}

// Type, length and value of a parameter share one index. When CFG_INFOPARA_MAX is reached a
// further parameter is dropped without a word. Only the pointer is stored, so the value must
// outlive the building of the code.
void AddInfoPara(CFG_INFOCODE_PARAS &stParas, uint32_t uiType, uint32_t uiLen, const void *pvValue)
{
    if (stParas.uiParaNum >= CFG_INFOPARA_MAX)
        return;
    stParas.auiType[stParas.uiParaNum] = uiType;
    stParas.auiLen[stParas.uiParaNum] = uiLen;
    stParas.apvValue[stParas.uiParaNum++] = pvValue;
}
void AddInfoText(CFG_INFOCODE_PARAS &stParas, const char *szText)
{
    // The length includes the closing zero: "locked" counts 7. The text must not be null.
    AddInfoPara(stParas, CFG_INFOPARA_TEXT, static_cast<uint32_t>(strlen(szText) + 1), szText);
}

// Builds the code at once, so the text pointer is not kept in a structure beyond this call. The
// mode stays 0, whereas Init lets its caller choose it.
uint32_t AddTextInfoCode(uint32_t uiInfoCode, const char *szText, CFG_LOCAL_DATA *pstLocal)
{
    CFG_INFOCODE_PARAS stParas{};
    stParas.uiInfoCode = uiInfoCode;
    stParas.uiParaNum = 1;
    stParas.auiType[0] = CFG_INFOPARA_TEXT;
    stParas.auiLen[0] = static_cast<uint32_t>(strlen(szText) + 1);
    stParas.apvValue[0] = szText;
    return Report(CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal), "BuildInfoCode");
}
