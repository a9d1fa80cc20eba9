/*
 * Finds differences between the two boards' databases by comparing checksums table by table,
 * without sending the records. The active board lists a database's tables, packs their codes into
 * one request, arms a timer and waits; each answer leads to the next request until the table
 * cursor reaches the end. The standby makes the same codes from its own data and answers with the
 * ids of the tables that differ. Both sides work on the CFG_MSVERIFY_CB: it holds the cursor, the
 * codes of the table in progress and, on the active board, the results. The master database must
 * come before the running one, because the first list replaces the old results.
 */
#include "ha/verification/verification_database.h"

#include <algorithm>
#include <fnmatch.h>
#include <string>

#include "debug/alarm/active_alarm.h"
#include "debug/alarm/health_record.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/role/batch_end.h"
#include "ha/verification/verification_exchange.h"

namespace
{

constexpr uint32_t CRC_KIND = 3, CRC_FIELDS = 255; // a table's whole records
// The highest table id of the master database that is compared: 50 still is, 51 is not.
constexpr uint16_t LAST_MASTER_TABLE = 50;
constexpr uint16_t WATCHED_TABLE = 1280; // its way is told in the diagnosis log
// Values of DEP_GetStubTestScene that switch off the table filters, one for each database.
constexpr uint32_t SCENE_ALL_MASTER = 10, SCENE_ALL_RUNNING = 11;

// OpLen counts the bytes behind the CFG_CFGI_BLOCK, so both fixed lengths leave that block out,
// while usDataLen includes it.
constexpr uint32_t BLOCK = sizeof(CFG_CFGI_BLOCK);
constexpr uint32_t REQ_OPLEN = sizeof(CFG_MSVERIFY_DB_REQ) - BLOCK;
constexpr uint32_t RSP_OPLEN = sizeof(CFG_MSVERIFY_DB_RSP) - BLOCK;
constexpr uint32_t ENTRY = sizeof(CFG_MSVERIFY_TBL_ENTRY);

// The block lies directly behind the message's head. No length is tested here, so use it on a
// message built in this code or one that VerifyBlock has already accepted.
template <class T> T *BlockOf(DMS_MSG *pstMsg)
{
    return reinterpret_cast<T *>(CfgiHead(pstMsg) + 1);
}

// The codes of a table for a message whose records begin with that one.
uint32_t GetCodes(CFG_MSVERIFY_CB &stCb, uint32_t uiDbId, uint16_t usTblId, uint32_t uiRecord, CFG_LOCAL_DATA *pstLocal)
{
    // Codes are reused just for the later pieces of a table, so that all its pieces come from one
    // reading. Record 0 makes them anew, even for the same table, because the data may have
    // changed since an earlier run.
    if (uiRecord && stCb.stCodes.pusRecCrc && stCb.uiCodesDbId == uiDbId && stCb.usCodesTblId == usTblId)
        return CFG_OK;
    // The ids may be set before the codes exist: if making them fails, pusRecCrc is null and the
    // test above won't reuse them.
    CFG_MsVerify_FreeTblCRC(&stCb.stCodes);
    stCb.uiCodesDbId = uiDbId;
    stCb.usCodesTblId = usTblId;
    return CFG_MsVerify_MakeTblCRC(pstLocal, uiDbId, usTblId, &stCb.stCodes);
}

// The master's data hold no record for a stage that could not start: the run's end tells.
uint32_t StageFailed(uint32_t uiRet, const char *szItem, CFG_MSVERIFY_CB &stCb)
{
    Fail(uiRet, szItem);
    // This code is in the range that stops a run. The caller gets CFG_OK all the same, so
    // uiInfocode is what carries the failure on.
    stCb.uiInfocode = CFG_MSVERIFY_FAILED;
    return CFG_OK;
}

// Turns the database type of a request into the standby's own database id. If the running
// database's id can't be had, the caller gets CFG_ERR_BASE whatever CFG_GetRDBID returned.
uint32_t DatabaseOf(uint32_t uiDbType, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    *puiDbId = uiDbType == CFG_MSVERIFY_DB_MASTER ? g_uiMasterDBId : 0;
    if (uiDbType != CFG_MSVERIFY_DB_RDB)
        return CFG_OK;
    if (CFG_GetRDBID(0, 0, puiDbId, pstLocal) == CFG_OK)
        return CFG_OK;
    CFG_DEBUG("[MSVERIFY]Get RDB ID");
    return Fail(CFG_ERR_BASE, "GetRDBID");
}

std::string TableName(CFG_LOCAL_DATA *pstLocal, uint16_t usTblId, uint32_t uiDbType)
{
    CMF_DB_TBLINFO stInfo{};
    if (CFG_MsVerifyGetTblInfoByTblId(pstLocal, usTblId, uiDbType, &stInfo))
        return "";
    // The length is bounded by the array, so a name that fills it without a closing zero is not
    // read past its end.
    return {stInfo.acName, strnlen(stInfo.acName, sizeof(stInfo.acName))};
}

// Raising and clearing use the same alarm id and differ in the action alone, so that a clear meets
// the alarm that was raised.
uint32_t SendAlarm(uint32_t uiAction, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    return SendVerifyAlarm(uiAction, CFG_ALARM_CONFIG_NOT_SYNC, 0, stNow, pstLocal);
}

// Builds a new list from the first uiKept old ids and the uiNum new ones. With {3, 5} stored,
// uiKept 2 and the new id 9, the result is {3, 5, 9} and failTblNum 3; with uiKept 0 the old ids
// are dropped.
uint32_t ReplaceList(CFG_MSVERIFY_CB &stCb, uint32_t uiKept, uint32_t uiNum, const uint16_t *pusTblId,
                     const char *szFailure, CFG_LOCAL_DATA *pstLocal)
{
    // The new block is allocated before the old one is touched: if there is no memory, the stored
    // list and its count still belong together.
    auto *pusNew = NewBlock<uint16_t>(pstLocal, uiKept + uiNum);
    if (!pusNew) {
        CFG_DEBUG("%s", szFailure);
        return Fail(CFG_ERR_MALLOC_FAILED, "FailTblList");
    }
    std::copy_n(stCb.pusFailTblId, uiKept, pusNew);
    std::copy_n(pusTblId, uiNum, pusNew + uiKept);
    FreeBlock(stCb.pusFailTblId);
    stCb.pusFailTblId = pusNew;
    stCb.failTblNum = uiKept + uiNum;
    return CFG_OK;
}

} // namespace

// Tables of the master database that are not compared, by their exact name; upper and lower case
// count.
const char *const g_astCfgMasterNoCheckTbl[7] = {"defaultrec", "LocStatusTBL",  "AppStatusTBL", "SmoothDamOrder",
                                                 "CkpMng",     "incsyncclsmap", "MimVersion"};
// The same for groups of tables, as shell patterns that must match the whole name: "vr1_ckp"
// matches the first one, "vr1_ckp2" does not.
const char *const g_astCfgMasterNoCheckVagueTbl[3] = {"vr*_ckp", "vr*_rslt", "CfgChgLog_*"};

// ---- Stages

uint32_t CFG_MsVerifyFsmEvtProc_StartMasterVerify(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]start master verify, type:%u", pstCb->uiVerifyType);
    // The last run's list can still be read until the first new one arrives.
    // CFG_MsVerify_UpdateFailRecToResult then sets the flag to 0, so later lists are added, those
    // of the running database too.
    pstCb->dbFlag = 1;
    CFG_DEBUG("[MSVERIFY]Set result last, dbFlag:%u", pstCb->dbFlag);
    pstCb->bMasterDiff = pstCb->bRdbDiff = 0;
    if (pstCb->uiVerifyType == CFG_MSVERIFY_AUTOMATIC && CFG_MsVerify_StopAutoRetryTimer(pstLocal, pstCb))
        CFG_DEBUG("Stop auto retry timer not success in start master verify.");
    if (CFG_MsVerifyDB_ConditionCheck(pstLocal, pstCb)) {
        Note("MVerify", pstCb->uiInfocode);
        return CFG_OK; // the trigger ends the run
    }
    // This sends just the first request. The others are sent from
    // CFG_MsVerifyFsmEvtProc_AckDBProc, one for each answer.
    uint32_t uiRet = CFG_MsVerify_BeginMaster(pstLocal, pstCb);
    return uiRet ? StageFailed(uiRet, "beginmaster", *pstCb) : CFG_OK;
}

// Unlike the master's stage, this one leaves dbFlag and the difference flags alone, so that the
// results of both databases end up together.
uint32_t CFG_MsVerifyFsmEvtProc_StartRdbVerify(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]start rdb verify, type:%u", pstCb->uiVerifyType);
    if (CFG_MsVerifyDB_ConditionCheck(pstLocal, pstCb)) {
        Note("RVerify", pstCb->uiInfocode);
        return CFG_OK;
    }
    uint32_t uiRet = CFG_MsVerify_BeginRDB(pstLocal, pstCb);
    return uiRet ? StageFailed(uiRet, "beginrdb", *pstCb) : CFG_OK;
}

uint32_t CFG_MsVerifyFsmEvtProc_AckDBProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]DB Verify ack process, type:%u", pstCb->uiVerifyType);
    // The timer must be stopped before the next request goes out, because CFG_MsVerify_TblCheck
    // starts it again for that one.
    if (CFG_MsVerify_StopAckWaitTimer(pstLocal, pstCb))
        CFG_DEBUG("Stop ack wait timer not success in ack proc.");
    // The index moves when a table is packed, not when it is answered. If it equals tblNum here,
    // everything has been sent and this answer was the last one.
    if (pstCb->tableIndex != pstCb->tblNum) {
        const uint32_t uiRet = CFG_MsVerify_TblCheck(pstLocal, pstCb);
        if (!uiRet) {
            CFG_MsVerify_ManualVerifyMidRsp(pstLocal, pstCb, CFG_MSVERIFY_OK);
            return CFG_OK;
        }
        StageFailed(uiRet, "TblCheck", *pstCb);
    } else {
        CFG_MsVerify_ProcDBFinish(pstLocal, pstCb);
    }
    // Reached at the end of the stage or when the next request failed. After a request that went
    // out, the ids must stay, since the next answer goes on from them.
    CFG_MsVerify_FreeTblIdBuf(pstCb);
    return CFG_OK;
}

uint32_t CFG_MsVerify_BeginMaster(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    // The type has to be set before the tables are listed, because the filter in
    // CFG_MsVerify_GetAllTblId goes by it.
    pstCb->uiDbType = CFG_MSVERIFY_DB_MASTER;
    if (uint32_t uiRet = CFG_MsVerify_GetAllTblId(pstLocal, pstCb, g_uiMasterDBId))
        return uiRet;
    return CFG_MsVerify_TblCheck(pstLocal, pstCb);
}

uint32_t CFG_MsVerify_BeginRDB(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(0, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    pstCb->uiDbType = CFG_MSVERIFY_DB_RDB;
    if (uint32_t uiRet = CFG_MsVerify_GetAllTblId(pstLocal, pstCb, uiRdbId))
        return Fail(uiRet, "GetAllTblId");
    return Report(CFG_MsVerify_TblCheck(pstLocal, pstCb), "TblCheck");
}

uint32_t CFG_MsVerify_ProcDBFinish(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    // The end of the master's stage closes nothing, as the running database is still to come.
    if (pstCb->enState != CFG_MS_VERIFY_STATE_RDB)
        return CFG_OK;
    CFG_MsVerify_FreshDBResult(pstCb);
    // Clearing takes a result without any code. Raising happens elsewhere, in
    // CFG_MsVerify_ProcVerifyResult, and needs a recheck.
    if (!pstCb->uiDbResult)
        CFG_ReportDBMsVerifyAlarmClear(pstLocal);
    uint32_t uiOnly = 0;
    CFG_GetCfgPolicyByType(&uiOnly, CFG_POLICY_VERIFY_DATABASES_ONLY, pstLocal);
    // The operator hears that the databases are done if the run isn't limited to them and doesn't
    // check a healing. uiOnly starts at 0, so the message goes out unless the policy sets it.
    if (!uiOnly && !pstCb->bRecheck)
        CFG_MsVerify_ManualVerifyMidRsp(pstLocal, pstCb, CFG_MSVERIFY_DB_FINISHED);
    return CFG_OK;
}

// ---- Which tables

uint32_t CFG_MsVerify_GetAllTblId(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiDbId)
{
    // Sets tblNum and both cursors to 0 as well, which the counting below relies on.
    CFG_MsVerify_FreeTblIdBuf(pstCb);
    const CMF_DB_REF stRef{CFG_DB_NONE, uiDbId, 1};
    uint32_t uiNum = 0;
    char(*pacNames)[16] = nullptr;
    uint32_t uiRet = CMF_DBInfo_GetAllTableName(&stRef, &uiNum, &pacNames);
    Block<void> names(pacNames);
    // There is room for all tables, though the filter may keep fewer; tblNum counts those kept. A
    // database without tables leaves the pointer null, and CFG_MsVerify_TblCheck takes that as
    // nothing to do.
    if (!uiRet && uiNum && !(pstCb->pusTblId = NewBlock<uint16_t>(pstLocal, uiNum)))
        uiRet = CFG_ERR_MALLOC_FAILED;
    for (uint32_t i = 0; i < uiNum && !uiRet; ++i) {
        // A name may fill all 16 bytes without a closing zero; the 17th byte stays 0 and ends it.
        char szName[17] = "";
        memcpy(szName, pacNames[i], sizeof(pacNames[i]));
        uint16_t usTblId = 0;
        uiRet = CMF_DBGetTblId(uiDbId, szName, &usTblId);
        if (!uiRet && CFG_MsVerify_IsTableChkNeed(usTblId, szName, pstCb->uiDbType, pstLocal))
            pstCb->pusTblId[pstCb->tblNum++] = usTblId;
    }
    // One failed lookup drops the whole list: a partial one would let the run pass over tables
    // without a word.
    if (uiRet) {
        CFG_MsVerify_FreeTblIdBuf(pstCb);
        CFG_DEBUG("[MSVERIRY]Get all table id.");
        return Fail(uiRet, "AllTblId");
    }
    // Set last, since CFG_MsVerify_FreeTblIdBuf resets it to CFG_DB_NONE.
    pstCb->uiDbId = uiDbId;
    return CFG_OK;
}

// Ends the walk through a database: besides the ids it drops the kept codes and resets the
// cursors, so nothing of one stage reaches the next. uiDbType stays as it is.
void CFG_MsVerify_FreeTblIdBuf(CFG_MSVERIFY_CB *pstCb)
{
    FreeBlock(pstCb->pusTblId);
    pstCb->pusTblId = nullptr;
    CFG_MsVerify_FreeTblCRC(&pstCb->stCodes);
    pstCb->tblNum = pstCb->tableIndex = pstCb->recIndex = 0;
    pstCb->uiDbId = CFG_DB_NONE;
}

// A type that is neither of the two selects no table.
bool CFG_MsVerify_IsTableChkNeed(uint16_t usTblId, const char *szTblName, uint32_t uiDbType, CFG_LOCAL_DATA *pstLocal)
{
    if (uiDbType == CFG_MSVERIFY_DB_MASTER)
        return CFG_MsVerify_IsMasterChkNeed(usTblId, szTblName, pstLocal);
    return uiDbType == CFG_MSVERIFY_DB_RDB && CFG_MsVerify_IsRdbChkNeed(usTblId, pstLocal);
}

bool CFG_MsVerify_IsMasterChkNeed(uint16_t usTblId, const char *szTblName, CFG_LOCAL_DATA *)
{
    // Must come first: in this scene the id limit and both name lists are passed over.
    if (DEP_GetStubTestScene() == SCENE_ALL_MASTER)
        return true;
    if (usTblId > LAST_MASTER_TABLE)
        return false;
    for (const char *szName : g_astCfgMasterNoCheckTbl)
        if (!strcmp(szName, szTblName))
            return false;
    // fnmatch returns 0 when the pattern matches.
    for (const char *szPattern : g_astCfgMasterNoCheckVagueTbl)
        if (!fnmatch(szPattern, szTblName, 0))
            return false;
    return true;
}

// The order of the tests matters for the cost: the table's name is looked up in the database just
// for ids that the black list let through.
bool CFG_MsVerify_IsRdbChkNeed(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    return DEP_GetStubTestScene() == SCENE_ALL_RUNNING ||
           (!CFG_MsVerify_IsBlackTable(usTblId, pstLocal) &&
            !MIM_LIB_IsDevelopSysTbl(TableName(pstLocal, usTblId, CFG_MSVERIFY_DB_RDB).c_str(), pstLocal));
}

uint32_t CFG_MsVerifyGetTblInfoByTblId(CFG_LOCAL_DATA *pstLocal, uint16_t usTblId, uint32_t uiDbType,
                                       CMF_DB_TBLINFO *pstInfo)
{
    uint32_t uiDbId = g_uiMasterDBId;
    // The type is tested before anything is looked up, so pstInfo stays untouched on an unknown
    // one.
    if (uiDbType != CFG_MSVERIFY_DB_MASTER && uiDbType != CFG_MSVERIFY_DB_RDB) {
        CFG_DEBUG("[MSVERIFY]Invalid final info code");
        return CFG_ERR_BASE;
    }
    if (uiDbType == CFG_MSVERIFY_DB_RDB)
        if (uint32_t uiRet = CFG_GetRDBID(0, 0, &uiDbId, pstLocal)) {
            CFG_DEBUG("[MSVERIFY]Get RDB ID not success when get result info");
            return uiRet;
        }
    const CMF_DB_REF stRef{CFG_DB_NONE, uiDbId, 1};
    const uint32_t uiRet = CMF_DBInfo_GetTableInfo(&stRef, usTblId, pstInfo);
    if (uiRet)
        CFG_DEBUG("[MSVERIFY]CMF get table info fail, DBId[%u], tableId[%u]", uiDbId, usTblId);
    return uiRet;
}

// ---- The codes of a table

uint32_t CFG_MsVerify_MakeTblCRC(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbId, uint16_t usTblId,
                                 CFG_MSVERIFY_TBL_CRC *pstCrc)
{
    // The records are counted first because the buffer must exist before the codes are read. The
    // caller must have freed old codes, as the struct is overwritten without freeing.
    uint32_t uiNum = 0;
    *pstCrc = {};
    if (uint32_t uiRet = CMF_TPC_GetRecordNum(uiDbId, usTblId, &uiNum)) {
        CFG_DEBUG("[MSVERIFY]Get db[%u] table[%u] record num", uiDbId, usTblId);
        return Fail(uiRet, "GetRecordNum");
    }
    // An empty table succeeds with all codes zero and no buffer. If the table is empty on both
    // boards, the zeros are equal and it passes; if not, the record numbers differ.
    if (!uiNum)
        return CFG_OK;
    // Two bytes for each record, so 300 records need 600. uiRecNum is not set here but left to the
    // reading below; CFG_MsVerify_AddTblCRCToMsg refuses codes where the two don't fit together.
    pstCrc->uiBufLen = uiNum * sizeof(uint16_t);
    pstCrc->pusRecCrc = NewBlock<uint16_t>(pstLocal, uiNum);
    if (!pstCrc->pusRecCrc) {
        CFG_DEBUG("[MSVERIFY]Malloc for db[%u] table[%u]", uiDbId, usTblId);
        return Fail(CFG_ERR_MALLOC_FAILED, "RecordCrc");
    }
    if (uint32_t uiRet = CMF_TPC_GetTableCRC(uiDbId, usTblId, CRC_KIND, CRC_FIELDS, pstCrc)) {
        CFG_DEBUG("[MSVERIFY]Get db[%u] table[0x%x] CRC", uiDbId, usTblId);
        CFG_MsVerify_FreeTblCRC(pstCrc);
        return Fail(uiRet, "GetTableCRC");
    }
    return CFG_OK;
}

// The struct is cleared after the buffer is freed, so that GetCodes, which looks at pusRecCrc,
// can't take the freed codes for valid ones.
void CFG_MsVerify_FreeTblCRC(CFG_MSVERIFY_TBL_CRC *pstCrc)
{
    FreeBlock(pstCrc->pusRecCrc);
    *pstCrc = {};
}

// ---- One request after another

uint32_t CFG_MsVerify_TblCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    // Returns CFG_OK without sending anything or starting the timer, so no answer will follow.
    if (!pstCb->pusTblId || pstCb->tableIndex == pstCb->tblNum) {
        CFG_DEBUG("[MSVERIFY]no table left for verify.");
        CFG_MsVerify_FreeTblIdBuf(pstCb);
        return CFG_OK;
    }
    DMS_MSG *pstReq = nullptr;
    if (CFG_MsVerify_CreateDBVerifyMsg(pstLocal, pstCb, &pstReq)) {
        CFG_DEBUG("[MSVERIFY]Create verify msg alloc");
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "CreateVerify");
    }
    // This call takes the message over: it frees it on a failed table or hands it to CFG_MsgSend.
    // Don't use or free pstReq afterwards.
    if (uint32_t uiRet = CFG_MsVerify_UpdateAndSendDBVerifyMsg(pstLocal, pstCb, pstReq)) {
        CFG_DEBUG("[MSVERIFY]Msg send.");
        return Fail(uiRet, "SendVerify");
    }
    // Counts requests, not runs: an automatic run that needs three messages adds 3.
    if (pstCb->uiVerifyType == CFG_MSVERIFY_AUTOMATIC) {
        pstCb->uiAutoRetryCnt++;
        CFG_DEBUG("[MSVERIFY]Auto retry count ++.");
    }
    // Started after a successful send, since without a request there is no answer to wait for.
    const uint32_t uiRet = CFG_MsVerify_StartAckWaitTimer(pstLocal, pstCb);
    if (uiRet)
        CFG_DEBUG("[MSVERIFY]Ack timer start.");
    return uiRet;
}

uint32_t CFG_MsVerify_CreateDBVerifyMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG **ppstReq)
{
    // Allocated at full size from the start, because the tables are appended in place later. OpLen
    // begins with the fixed fields alone and TableNum with 0; both grow with each entry.
    DMS_MSG *pstReq = NewVerifyRequest(*pstCb, CFG_MSVERIFY_MAX_OPLEN + BLOCK, pstLocal);
    if (!pstReq)
        return CFG_ERR_CREATE_MSG_FAILED;
    *BlockOf<CFG_MSVERIFY_DB_REQ>(pstReq) = {
        CFG_BATCH_OPER_MSVERIFY_DB, REQ_OPLEN, pstCb->uiFlowId, pstCb->uiDbType, 0, 0};
    *ppstReq = pstReq;
    return CFG_OK;
}

// Appends one table, or as much of it as fits, and moves the cursor past what was copied.
// CFG_ERR_OVER_MAX_COND means that the message is full and should go out; the rest follows in the
// next one.
uint32_t CFG_MsVerify_AddTblCRCToMsg(const CFG_MSVERIFY_TBL_CRC *pstCrc, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstReq)
{
    constexpr uint32_t MOST = CFG_MSVERIFY_MAX_OPLEN - ENTRY;
    auto &stReq = *BlockOf<CFG_MSVERIFY_DB_REQ>(pstReq);
    // Without room for more than an entry's head, nothing is added and the cursor stays, so the
    // next message begins with this table.
    if (stReq.OpLen >= MOST) {
        CFG_DEBUG("[MSVERIFY]Stop add table crc for msg length[%u] limit!", stReq.OpLen);
        return CFG_ERR_OVER_MAX_COND;
    }
    // The second test also protects the subtraction below, which would wrap if the cursor stood
    // behind the last record.
    if (pstCrc->uiBufLen != pstCrc->uiRecNum * sizeof(uint16_t) || pstCb->recIndex > pstCrc->uiRecNum) {
        CFG_DEBUG("[MSVERIFY]Stop add table crc for recbuf[%u] length[%u] error!", pstCrc->uiBufLen, pstCrc->uiRecNum);
        return CFG_ERR_BASE;
    }
    if (pstCb->tableIndex >= pstCb->tblNum) {
        CFG_DEBUG("[MSVERIFY]Stop add table crc for index[0x%x] number[0x%x] error!", pstCb->tableIndex, pstCb->tblNum);
        return CFG_ERR_BASE;
    }
    const uint32_t uiNeed = (pstCrc->uiRecNum - pstCb->recIndex) * sizeof(uint16_t);
    // Rounded down to an even number, so that no code is cut in two. With 101 bytes left and 80
    // codes to send, need is 160 and space 100: 50 codes go now, recIndex becomes 50, and the next
    // message carries the other 30.
    const uint32_t uiSpace = (MOST - stReq.OpLen) & ~1u;
    const bool bWhole = uiNeed <= uiSpace;
    const uint32_t uiCopied = bWhole ? uiNeed : uiSpace;
    // Each piece of a split table repeats the checksum, record length and record number of the
    // whole table, so the standby can judge it without the earlier pieces.
    const CFG_MSVERIFY_TBL_ENTRY stEntry{static_cast<uint16_t>(ENTRY + uiCopied),
                                         pstCb->pusTblId[pstCb->tableIndex],
                                         pstCrc->usTblCrc,
                                         pstCrc->usRecLen,
                                         pstCrc->uiRecNum,
                                         pstCb->recIndex,
                                         static_cast<uint16_t>(uiCopied),
                                         0};
    // OpLen doesn't count the block's own head, so the first free byte is at BLOCK + OpLen.
    uint8_t *pucEntry = reinterpret_cast<uint8_t *>(&stReq) + BLOCK + stReq.OpLen;
    memcpy(pucEntry, &stEntry, ENTRY);
    if (stEntry.TblID == WATCHED_TABLE)
        CMF_Diag(0, CFG_OK, "[MSVERIFY-MASTER-ADD-MSG]tableID[%u]", stEntry.TblID);
    if (uiCopied)
        memcpy(pucEntry + ENTRY, pstCrc->pusRecCrc + pstCb->recIndex, uiCopied);
    if (bWhole) {
        pstCb->recIndex = 0;
        pstCb->tableIndex++;
    } else {
        // The cursor counts records, not bytes.
        pstCb->recIndex += uiCopied / sizeof(uint16_t);
    }
    // Counts entries, so a split table counts once in each message that has a piece of it. The
    // three numbers must change together, for the standby finds the entries by them.
    stReq.TableNum++;
    stReq.OpLen = static_cast<uint16_t>(stReq.OpLen + stEntry.TblInfoLen);
    CfgiHead(pstReq)->usDataLen = static_cast<uint16_t>(stReq.OpLen + BLOCK);
    return bWhole ? CFG_OK : CFG_ERR_OVER_MAX_COND;
}

uint32_t CFG_MsVerify_UpdateAndSendDBVerifyMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstReq)
{
    // A round without an error finishes one table, so this bound also keeps tableIndex inside the
    // id list.
    const uint32_t uiTables = std::min(pstCb->tblNum - pstCb->tableIndex, CFG_MSVERIFY_MAX_TBL_NUM);
    uint32_t uiRet = CFG_OK;
    for (uint32_t i = 0; i < uiTables && !uiRet; ++i) {
        // recIndex is above 0 when the last message ended inside this table; then the kept codes
        // are used again.
        if ((uiRet = GetCodes(*pstCb, pstCb->uiDbId, pstCb->pusTblId[pstCb->tableIndex], pstCb->recIndex, pstLocal))) {
            CFG_DEBUG("[MSVERIFY]Make crc fail");
            break;
        }
        uiRet = CFG_MsVerify_AddTblCRCToMsg(&pstCb->stCodes, pstCb, pstReq);
        CFG_DEBUG("[MSVERIFY]Table check table loop[%u], index[%u]", i, pstCb->tableIndex);
    }
    // A full message is the normal way out of the loop. Any other error throws the message away,
    // with the tables already packed in it.
    if (uiRet && uiRet != CFG_ERR_OVER_MAX_COND) {
        CFG_DEBUG("[MSVERIFY]Add crc fail, uiRet[%u]", uiRet);
        CFG_MsVerify_FreeVerifyMsg(pstReq);
        return uiRet;
    }
    CFG_MsVerify_PrintSendMsg(pstReq);
    return CFG_MsVerify_SendMsg(pstLocal, pstReq);
}

void CFG_MsVerify_PrintSendMsg(const DMS_MSG *pstReq)
{
    const auto *pstBlock = VerifyBlock<CFG_MSVERIFY_DB_REQ>(pstReq);
    if (!pstBlock)
        return;
    CFG_DEBUG("[MSVERIFY][Req Msg]OpType = %u, OpLen = %u", pstBlock->OpType, pstBlock->OpLen);
    CFG_DEBUG("[MSVERIFY][Req Msg]DbType = %u, FlowId = %u, TableNum = %u", pstBlock->DbType, pstBlock->FlowId,
              pstBlock->TableNum);
}

uint32_t CFG_MsVerify_SendMsg(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq)
{
    return CFG_MsgSend(pstLocal->PeerCid, pstReq, pstLocal);
}

void CFG_MsVerify_FreeVerifyMsg(DMS_MSG *pstReq)
{
    if (pstReq)
        DMS_MsgFree(pstReq);
}

// Entered on both boards: the standby gets the request and makes an answer, the active board gets
// that answer. ppstRsp is filled on the standby's way alone.
uint32_t CFG_ProcMsVerifyDB(uint32_t uiPhase, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    if (uint32_t uiRet = CheckVerifyPhase(uiPhase, pstLocal))
        return uiRet;
    return uiPhase == CFG_MSGTRANS_TYPE_ORG_REQ ? CFG_MsVerify_SlaveProcDBVerify(pstLocal, pstMsg, ppstRsp)
                                                : CFG_MsVerify_ProcDBVerifyRsp(pstLocal, pstMsg);
}

// ---- Answers

uint32_t CFG_MsVerify_ProcDBVerifyRsp(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    CFG_DEBUG("[MSVERIFY]Proc DB verify rsp.");
    // Wrapped up so that GoOnWithAnswer gets the evaluation together with the check whether a
    // database run may go on.
    auto Take = [&](CFG_MSVERIFY_CB *pstCb) {
        const uint32_t uiRet = CFG_MsVerify_ProcVerifyResult(pstLocal, pstCb, pstRsp);
        if (uiRet)
            CFG_DEBUG("[MSVERIFY]Save verify result fail, return[0x%x]", uiRet);
        return uiRet;
    };
    return GoOnWithAnswer(CFG_MsVerifyDB_ConditionCheck, Take, pstLocal);
}

uint32_t CFG_MsVerify_ProcVerifyResult(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstRsp)
{
    uint32_t uiCode = CFG_MSVERIFY_OK, uiNum = 0;
    const uint16_t *pusTblId = nullptr;
    if (uint32_t uiRet = CFG_MsVerify_GetResultFromAckMsg(pstRsp, &uiCode, &uiNum, &pusTblId)) {
        // An answer that can't be read stops the run, as this code lies between 1 and 11.
        pstCb->uiInfocode = CFG_MSVERIFY_BAD_RSP;
        pstCb->dbFlag = 0;
        CFG_DEBUG("[MSVERIFY]Set result flag, dbFlag:%u", pstCb->dbFlag);
        return uiRet;
    }
    CFG_MsVerify_SetResultInfo(pstCb, uiCode);
    // These four codes are real differences; the lower ones say why a comparison couldn't be made.
    if (uiCode >= CFG_MSVERIFY_MASTER_TABLE && uiCode <= CFG_MSVERIFY_RDB_RECORD) {
        CMF_InsertPadsInfo(CFG_PADS_CONFIG_NOT_SYNC, &uiCode, 0, 0, pstLocal);
        // The first run raises no alarm, since the standby may yet be healed. It is raised if the
        // boards still differ when the healing is checked.
        if (pstCb->bRecheck == 1)
            CFG_ReportDBMsVerifyAlarm(pstLocal);
    }
    // Nothing to store; the code has already gone into uiInfocode.
    if (!uiNum) {
        CFG_DEBUG("[MSVERIFY]Ack[%u] no db verify fail.", MsgTransNo(pstRsp));
        return CFG_OK;
    }
    // The answer doesn't name its database, so the stage that is running tells it.
    pstCb->ucResultDbType = pstCb->enState == CFG_MS_VERIFY_STATE_MASTER ? CFG_MSVERIFY_DB_MASTER : CFG_MSVERIFY_DB_RDB;
    const uint32_t uiRet = pstCb->dbFlag ? CFG_MsVerify_UpdateFailRecToResult(pstLocal, pstCb, uiNum, pusTblId)
                                         : CFG_MsVerify_AddFailRecToResult(pstLocal, pstCb, uiNum, pusTblId);
    if (uiRet)
        return uiRet;
    return uiCode >= CFG_MSVERIFY_NO_STANDBY && uiCode <= CFG_MSVERIFY_CHANGED ? CFG_ERR_BASE : CFG_OK;
}

uint32_t CFG_MsVerify_GetResultFromAckMsg(DMS_MSG *pstRsp, uint32_t *puiCode, uint32_t *puiNum,
                                          const uint16_t **ppusTblId)
{
    const auto *pstResult = VerifyBlock<CFG_MSVERIFY_DB_RSP>(pstRsp);
    // The ids are read straight from the message, so OpLen must cover them all: three ids need
    // RSP_OPLEN + 6. The pointer handed out is valid as long as the message is, and ReplaceList
    // copies from it.
    if (!pstResult || pstResult->OpLen < RSP_OPLEN + pstResult->FailTblCnt * sizeof(uint16_t)) {
        CFG_DEBUG("[MSVERIFY]Invalid verify rsp oplen, opLen = %u", pstResult ? pstResult->OpLen : 0);
        return CFG_ERR_BASE;
    }
    *puiCode = pstResult->uiErrCode;
    *puiNum = pstResult->FailTblCnt;
    *ppusTblId = reinterpret_cast<const uint16_t *>(pstResult + 1);
    return CFG_OK;
}

void CFG_MsVerify_SetResultInfo(CFG_MSVERIFY_CB *pstCb, uint32_t uiCode)
{
    // A difference is noted if its code belongs to the database of the current stage.
    if (pstCb->enState == CFG_MS_VERIFY_STATE_MASTER &&
        (uiCode == CFG_MSVERIFY_MASTER_TABLE || uiCode == CFG_MSVERIFY_MASTER_RECORD))
        pstCb->bMasterDiff = 1;
    if (pstCb->enState == CFG_MS_VERIFY_STATE_RDB &&
        (uiCode == CFG_MSVERIFY_RDB_TABLE || uiCode == CFG_MSVERIFY_RDB_RECORD))
        pstCb->bRdbDiff = 1;
    // The highest code of the run is kept: 13 followed by 0 stays 13, followed by 14 it becomes
    // 14.
    pstCb->uiInfocode = std::max(pstCb->uiInfocode, uiCode);
    CFG_DEBUG("[MSVERIFY]Verify rsp infocode[%u].", pstCb->uiInfocode);
}

uint32_t CFG_MsVerify_UpdateFailRecToResult(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiNum,
                                            const uint16_t *pusTblId)
{
    // From now on the lists of this run are added to each other.
    pstCb->dbFlag = 0;
    CFG_DEBUG("[MSVERIFY]Set result flag, dbFlag:%u", pstCb->dbFlag);
    return ReplaceList(*pstCb, 0, uiNum, pusTblId, "[MSVERIFY]Update fail record malloc.", pstLocal);
}

uint32_t CFG_MsVerify_AddFailRecToResult(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiNum,
                                         const uint16_t *pusTblId)
{
    return ReplaceList(*pstCb, pstCb->failTblNum, uiNum, pusTblId, "[MSVERIFY]Add fail record malloc.", pstLocal);
}

// ---- The alarm

bool CFG_IsDBMsVerifyAlarmExist(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ACTIVE_ALARM *pstAlarm = CFG_ActiveAlarmGet(0, CFG_ALARM_CONFIG_NOT_SYNC, 0, 0, 0, pstLocal);
    if (!pstAlarm)
        return false;
    const QEB_SYSTIME &stTime = pstAlarm->stReportTime;
    CFG_DEBUG("[MSVERIFY]DB alarm exist, startTime[%u-%u-%u %u:%u:%u].", stTime.usYear, stTime.ucMonth, stTime.ucDay,
              stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
    return true;
}

// An alarm that is already active is not sent again and counts as success.
uint32_t CFG_ReportDBMsVerifyAlarm(CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsDBMsVerifyAlarmExist(pstLocal)) {
        CFG_DEBUG("[MSVERIFY]DB alarm exist, not report again.");
        return CFG_OK;
    }
    const uint32_t uiRet = SendAlarm(CFG_ALARM_RAISE, pstLocal);
    if (uiRet)
        CFG_DEBUG("[MSVERIFY]Report DB alarm not success, ret[%u]", uiRet);
    else
        CFG_DEBUG("[MSVERIFY]DB alarm new alarm add");
    return uiRet;
}

// Sends nothing if no alarm is active, so it may be called after any run without differences.
uint32_t CFG_ReportDBMsVerifyAlarmClear(CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsDBMsVerifyAlarmExist(pstLocal)) {
        CFG_DEBUG("[MSVERIFY]DB alarm not exist");
        return CFG_OK;
    }
    if (uint32_t uiRet = SendAlarm(CFG_ALARM_CLEAR, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]Report DB alarm clear not success, ret[%u].", uiRet);
        return uiRet;
    }
    CFG_DEBUG("[MSVERIFY]DB alarm alarm cleared");
    return CFG_OK;
}

// ---- The standby compares

uint32_t CFG_MsVerify_SlaveProcDBVerify(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq, DMS_MSG **ppstRsp)
{
    const auto *pstBlock = VerifyBlock<CFG_MSVERIFY_DB_REQ>(pstReq);
    if (!pstBlock) {
        CFG_DEBUG("[MSVERIFY]Invalid slave DB verify OpLen, OpLen = %u",
                  MsgField<CFG_CFGI_BLOCK>(pstReq, sizeof(CFG_CFGI_MSG_HDR)).usLen);
        return CFG_ERR_BASE;
    }
    if (pstBlock->OpType != CFG_BATCH_OPER_MSVERIFY_DB) {
        CFG_DEBUG("[MSVERIFY]Invalid slave DB verify OpType, OpType = %u", pstBlock->OpType);
        return CFG_ERR_BASE;
    }
    // The control block is needed on the standby too: it holds the memory limit and the codes kept
    // between two requests.
    if (!pstLocal->pstMsVerify) {
        CFG_DEBUG("[MSVERIFY]Invalid slave DB verify local data.");
        return CFG_ERR_BASE;
    }
    // The code for lack of memory stands unless the comparison runs. From here on trouble is told
    // in the answer instead of returned, so the active board learns the reason without waiting for
    // its timer.
    uint32_t uiCode = CFG_MSVERIFY_MEMORY, uiNum = 0;
    uint16_t *pusTblId = nullptr;
    if (CFG_IsMemAboveLimit(pstLocal->pstMsVerify->uiMemLimit))
        if (uint32_t uiRet = CFG_MsVerify_SlaveDBVerify(pstLocal, pstReq, &uiCode, &uiNum, &pusTblId)) {
            CFG_DEBUG("[MSVERIFY]Slave DB verify return 0x%x.", uiRet);
            uiCode = CFG_MSVERIFY_FAILED;
            Fail(uiRet, "SlaveDB");
        }
    // Holds the ids until the answer has its own copy.
    Block<uint16_t> tables(pusTblId);
    CFG_DEBUG("[MSVERIFY]Slave DB Verify, uiErrCode[%u], FailTblCnt[%u].", uiCode, uiNum);
    return CFG_MsVerify_SlaveMakeVerifyRsp(pstLocal, pstReq, uiCode, uiNum, pusTblId, ppstRsp);
}

uint32_t CFG_MsVerify_SlaveDBVerify(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq, uint32_t *puiCode, uint32_t *puiNum,
                                    uint16_t **ppusTblId)
{
    // The caller has already checked the block's length and type.
    const auto *pstBlock = BlockOf<const CFG_MSVERIFY_DB_REQ>(pstReq);
    CFG_DEBUG("[MSVERIFY]Enter Slave DB Verify.");
    CFG_DEBUG("[MSVERIFY]DbType[%u], FlowId[%u], TableNum[%u].", pstBlock->DbType, pstBlock->FlowId,
              pstBlock->TableNum);
    *puiNum = 0;
    *puiCode = CFG_MSVERIFY_OK;
    // Tables of different configurations would differ anyway, so nothing is compared and the code
    // says that the configuration changed.
    if (pstBlock->FlowId != pstLocal->uiConfigID) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]FlowId:%u, ConfigID:%u.", pstBlock->FlowId,
                 pstLocal->uiConfigID);
        *puiCode = CFG_MSVERIFY_CHANGED;
        return CFG_OK;
    }
    if (!pstBlock->TableNum)
        return CFG_OK;
    *ppusTblId = NewBlock<uint16_t>(pstLocal, pstBlock->TableNum);
    // One place for each entry is enough, since an entry yields at most one id. The buffer belongs
    // to the caller, also when the comparison fails.
    if (!*ppusTblId) {
        CFG_DEBUG("Slave DB verify malloc failed.");
        return Fail(CFG_ERR_MALLOC_FAILED, "FailTbl");
    }
    if (uint32_t uiRet = CFG_MsVerify_SlaveVerifyTables(pstLocal, pstBlock, puiCode, puiNum, *ppusTblId)) {
        CFG_DEBUG("Slave DB verify failed");
        if (!*puiNum) // else what was found until then counts
            return uiRet;
    }
    CFG_DEBUG("[MSVERIFY]Prepara update fail table buf, failTblCnt[%u]", *puiNum);
    return CFG_MsVerify_UpdateFailTblBuf(puiNum, *ppusTblId);
}

uint32_t CFG_MsVerify_SlaveVerifyTables(CFG_LOCAL_DATA *pstLocal, const CFG_MSVERIFY_DB_REQ *pstReq, uint32_t *puiCode,
                                        uint32_t *puiNum, uint16_t *pusTblId)
{
    const auto *pucNext = reinterpret_cast<const uint8_t *>(pstReq + 1);
    uint32_t uiLeft = pstReq->OpLen - REQ_OPLEN;
    // Starts at the highest of the four difference codes, so the smallest one wins: after 13 and
    // 12 the answer is 12, and a further 13 doesn't change it. A differing table thus outweighs a
    // differing record.
    uint32_t uiWorst = CFG_MSVERIFY_RDB_RECORD;
    // The second condition keeps the writes inside pusTblId, which has TableNum places.
    while (uiLeft && *puiNum < pstReq->TableNum) {
        const auto *pstEntry = reinterpret_cast<const CFG_MSVERIFY_TBL_ENTRY *>(pucNext);
        // The room for the entry's head is tested first because the other tests read it. A length
        // of at least ENTRY makes sure that the loop moves on, and BufLen must fit inside the
        // entry.
        if (uiLeft < ENTRY || pstEntry->TblInfoLen > uiLeft || pstEntry->TblInfoLen < ENTRY ||
            pstEntry->BufLen > pstEntry->TblInfoLen - ENTRY)
            return Fail(CFG_ERR_BASE, "VerifyEntry");
        uint32_t uiCode = CFG_MSVERIFY_OK;
        if (uint32_t uiRet =
                CFG_MsVerify_SlaveVerifyTable(pstLocal, pstReq->DbType, pstEntry, &pusTblId[*puiNum], &uiCode))
            return uiRet;
        // The called function has written the id into the next free place; it counts from here on.
        if (uiCode) {
            ++*puiNum;
            *puiCode = uiWorst = std::min(uiWorst, uiCode);
        }
        pucNext += pstEntry->TblInfoLen;
        uiLeft -= pstEntry->TblInfoLen;
    }
    return CFG_OK;
}

uint32_t CFG_MsVerify_SlaveVerifyTable(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbType,
                                       const CFG_MSVERIFY_TBL_ENTRY *pstEntry, uint16_t *pusFailTblId,
                                       uint32_t *puiCode)
{
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = DatabaseOf(uiDbType, &uiDbId, pstLocal))
        return uiRet;
    // A missing table is a result, not an error. Other return values are not judged here; making
    // the codes comes next and reports its own failure.
    if (CMF_DB_TBLINFO stInfo{}; CMF_TPC_GetTblInfo(CFG_DB_NONE, uiDbId, pstEntry->TblID, &stInfo) == PLT_DB_NO_TABLE) {
        *pusFailTblId = pstEntry->TblID;
        *puiCode = uiDbType == CFG_MSVERIFY_DB_MASTER ? CFG_MSVERIFY_MASTER_TABLE : CFG_MSVERIFY_RDB_TABLE;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]Slave DB table missing, DBType = %u, tableID = %u", uiDbType,
                 pstEntry->TblID);
        return CFG_OK;
    }
    CFG_MSVERIFY_CB &stCb = *pstLocal->pstMsVerify;
    // An offset above 0 marks a further piece of a table, which is compared with the codes kept
    // from the request before.
    if (uint32_t uiRet = GetCodes(stCb, uiDbId, pstEntry->TblID, pstEntry->RecordOffset, pstLocal))
        return uiRet;
    if (pstEntry->TblID == WATCHED_TABLE)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY-SLAVE-RECV]tableID[%u]", pstEntry->TblID);
    const CFG_MSVERIFY_TBL_CRC &stCodes = stCb.stCodes;
    uint32_t uiRet = CFG_MsVerify_SlaveVerifyTableCRC(pstLocal, uiDbType, pstEntry, &stCodes, pusFailTblId, puiCode);
    // Records are looked at when the table as a whole agrees. The record numbers are equal then,
    // so an offset means the same record on both boards.
    if (!uiRet && !*puiCode)
        uiRet = CFG_MsVerify_SlaveVerifyRecordsCRC(pstLocal, uiDbType, pstEntry, &stCodes, pusFailTblId, puiCode);
    CFG_DEBUG("[MSVERIFY]Prepara update fail table buf, result[%u], ret[%u].", *puiCode, uiRet);
    return uiRet;
}

uint32_t CFG_MsVerify_SlaveVerifyTableCRC(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbType,
                                          const CFG_MSVERIFY_TBL_ENTRY *pstEntry, const CFG_MSVERIFY_TBL_CRC *pstCrc,
                                          uint16_t *pusFailTblId, uint32_t *puiCode)
{
    // All three must agree; the record number also catches rows that are missing or extra on one
    // side.
    if (pstCrc->usTblCrc == pstEntry->TblCRC && pstCrc->usRecLen == pstEntry->RecordLen &&
        pstCrc->uiRecNum == pstEntry->RecordNum)
        return CFG_OK;
    *pusFailTblId = pstEntry->TblID;
    *puiCode = uiDbType == CFG_MSVERIFY_DB_MASTER ? CFG_MSVERIFY_MASTER_TABLE : CFG_MSVERIFY_RDB_TABLE;
    CMF_Diag(pstLocal->ThisCid, CFG_OK,
             "[MSVERIFY]Slave DB table inconsistent, DBType = %u, tableID = %u, tableName = %s, slaveTblCRC = %u, "
             "slaveTblRecLen = %u, slaveTblRecNum = %u, priTblCRC = %u, priTblRecLen = %u, priTblRecNum = %u",
             uiDbType, pstEntry->TblID, TableName(pstLocal, pstEntry->TblID, uiDbType).c_str(), pstCrc->usTblCrc,
             pstCrc->usRecLen, pstCrc->uiRecNum, pstEntry->TblCRC, pstEntry->RecordLen, pstEntry->RecordNum);
    return CFG_OK;
}

uint32_t CFG_MsVerify_SlaveVerifyRecordsCRC(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbType,
                                            const CFG_MSVERIFY_TBL_ENTRY *pstEntry, const CFG_MSVERIFY_TBL_CRC *pstCrc,
                                            uint16_t *pusFailTblId, uint32_t *puiCode)
{
    // Computed in 64 bits, as doubling a 32-bit offset may overflow. Offset 50 with 60 bytes of
    // codes covers bytes 100 to 159, so a table of 80 records just fits.
    const uint64_t ullFrom = uint64_t(pstEntry->RecordOffset) * sizeof(uint16_t);
    if (ullFrom + pstEntry->BufLen > pstCrc->uiBufLen)
        return Fail(CFG_ERR_BASE, "VerifyRecords");
    // An entry without codes passes before memcmp is reached; for an empty table pusRecCrc is
    // null.
    if (!pstEntry->BufLen || !memcmp(reinterpret_cast<const uint8_t *>(pstCrc->pusRecCrc) + ullFrom,
                                     reinterpret_cast<const uint8_t *>(pstEntry + 1), pstEntry->BufLen))
        return CFG_OK;
    *pusFailTblId = pstEntry->TblID;
    *puiCode = uiDbType == CFG_MSVERIFY_DB_MASTER ? CFG_MSVERIFY_MASTER_RECORD : CFG_MSVERIFY_RDB_RECORD;
    CFG_DEBUG("[MSVERIFY]Slave table[0x%x] record check fail, record offset[%u].", pstEntry->TblID,
              pstEntry->RecordOffset);
    // The index tells where the compared piece begins, not which record in it differs.
    CMF_Diag(pstLocal->ThisCid, CFG_OK,
             "[MSVERIFY]Slave DB record inconsistent, DBType = %u, tableID = %u, tableName = %s, startRecIndex = %u",
             uiDbType, pstEntry->TblID, TableName(pstLocal, pstEntry->TblID, uiDbType).c_str(), pstEntry->RecordOffset);
    return CFG_OK;
}

// Drops repeated ids that stand next to each other, within one answer: {7, 7, 9} becomes {7, 9}
// and the number 2.
uint32_t CFG_MsVerify_UpdateFailTblBuf(uint32_t *puiNum, uint16_t *pusTblId)
{
    *puiNum = static_cast<uint32_t>(std::unique(pusTblId, pusTblId + *puiNum) - pusTblId);
    return CFG_OK;
}

uint32_t CFG_MsVerify_SlaveMakeVerifyRsp(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq, uint32_t uiCode, uint32_t uiNum,
                                         const uint16_t *pusTblId, DMS_MSG **ppstRsp)
{
    const auto usList = static_cast<uint16_t>(uiNum * sizeof(uint16_t));
    DMS_MSG *pstRsp = NewVerifyAnswer(pstReq, sizeof(CFG_MSVERIFY_DB_RSP) + usList, pstLocal);
    if (!pstRsp) {
        CFG_DEBUG("[MSVERIFY]Msg alloc");
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "VerifyRsp");
    }
    // OpLen is the fixed fields plus two bytes for each id, which is what
    // CFG_MsVerify_GetResultFromAckMsg tests on the other board.
    const CFG_MSVERIFY_DB_RSP stResult{CFG_BATCH_OPER_MSVERIFY_DB, static_cast<uint16_t>(RSP_OPLEN + usList), uiCode,
                                       static_cast<uint16_t>(uiNum), 0};
    auto *pucBlock = BlockOf<uint8_t>(pstRsp);
    memcpy(pucBlock, &stResult, sizeof(stResult));
    if (usList)
        memcpy(pucBlock + sizeof(stResult), pusTblId, usList);
    *ppstRsp = pstRsp;
    return CFG_OK;
}
