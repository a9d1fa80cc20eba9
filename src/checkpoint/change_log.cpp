/*
 * Stores one record for a commit in a database table: who made it, from which terminal, and the
 * domain's baseline time. CFG_CreateConfigChangeLog runs the write path: it takes the domain from
 * the session, finds or creates the table, empties it when full, then builds and inserts the
 * record. Reading goes by flow ID through the same table lookup. Records move as raw bytes, so the
 * field list here and the packed CFG_CONFIG_CHG_LOG must describe the same layout.
 */
#include "checkpoint/change_log.h"

#include <iterator>

#include "checkpoint/control_block.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "ha/partner.h"
#include "session/create_session.h"
#include "session/session.h"

namespace
{

// Position of FlowId in FIELDS. Both the index and the lookup by flow ID use it, so it has to
// change if that entry moves.
constexpr uint8_t FIELD_FLOW_ID = 0;

// Order and sizes follow the packed CFG_CONFIG_CHG_LOG. Text fields are declared one byte shorter
// than their arrays, leaving out the ending zero: UserName is 253 for char[254], BaseTime 19 for
// char[20].
constexpr struct {
    const char *szName;
    uint32_t uiType, uiSize;
} FIELDS[] = {
    {"FlowId", 11, 4},    {"LogIndex", 11, 4}, {"SrcCmd", 11, 4},     {"SrcData", 11, 4},     {"DesData", 11, 4},
    {"UserName", 7, 253}, {"Address", 8, 21},  {"sLogTime", 11, 4},   {"BaseTime", 7, 19},    {"ChgType", 9, 1},
    {"TeiId", 11, 4},     {"DateTime", 24, 7}, {"FlowIDTime", 24, 7}, {"FlowIDAgent", 11, 4},
};
// Checks the count only; a swapped entry or a wrong size would still compile.
static_assert(std::size(FIELDS) == CFG_CHGLOG_FIELD_NUM);

CFG_TERMINAL_ADDR AddressOf(const CFG_SESSION_CB &stSession)
{
    CFG_TERMINAL_ADDR stAddr{};
    // The first terminal word tells the kind of address and the words after it hold the address.
    // Any other kind leaves the whole result zero.
    if (stSession.auiTerminal[0] == CFG_TERMINAL_IPV4)
        stAddr.uiIpv4 = stSession.auiTerminal[1];
    if (stSession.auiTerminal[0] == CFG_TERMINAL_IPV6) {
        memcpy(stAddr.aucIpv6, &stSession.auiTerminal[1], sizeof(stAddr.aucIpv6));
        stAddr.ucIsIpv6 = 1;
    }
    return stAddr;
}

} // namespace

// ---- The table -------------------------------------------------------------------------------------

uint32_t CFG_MakeConfigChangeLogTblName(uint32_t uiLrID, uint32_t, char *szName, CFG_LOCAL_DATA *)
{
    if (!szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "TblName");
    // uiVrID is not part of the name, so all virtual systems with one uiLrID share a table. For
    // uiLrID 2 the name is "CfgChgLog_2_0": 13 characters and the ending zero, within the 16
    // bytes.
    snprintf_truncated_s(szName, CFG_CHGLOG_NAME_LEN, "%s_%u_%d", "CfgChgLog", uiLrID, 0);
    return CFG_OK;
}

uint32_t CFG_InitConfigChgLogTblField(CMF_DB_TBLDEF *pstDef, CFG_LOCAL_DATA *)
{
    if (!pstDef || !pstDef->pstFields || !pstDef->pstIndices)
        return CFG_ERR_PARA_NULLPTR;
    for (size_t n = 0; n < std::size(FIELDS); ++n) {
        CMF_DB_FIELDDEF &stField = pstDef->pstFields[n];
        strcpy_s(stField.acName, sizeof(stField.acName), FIELDS[n].szName);
        // The default is all ones in the field's width: 255 for the byte field, 0xFFFFFFFF
        // otherwise.
        stField.uiDefault = FIELDS[n].uiType == PLT_TYPE_U8 ? UINT8_MAX : UINT32_MAX;
        stField.uiType = FIELDS[n].uiType;
        stField.uiSize = FIELDS[n].uiSize;
    }
    *pstDef->pstIndices = {"FlowId", 2, 1, 1, {FIELD_FLOW_ID}};
    return CFG_OK;
}

uint32_t CFG_CreateConfigChangeLogTbl(uint32_t uiLrID, uint32_t uiVrID, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal)
{
    CMF_DB_FIELDDEF astField[CFG_CHGLOG_FIELD_NUM]{};
    CMF_DB_INDEXDEF stIndex{};
    // The definition only points to the local field and index arrays, so they must stay alive
    // until CMF_TPC_CreateTbl returns. uiMaxRec is the same limit at which
    // CFG_JudgeConfigChangeLogMaxRec empties the table.
    CMF_DB_TBLDEF stDef{.uiRsv = 1,
                        .uiGrow = 10,
                        .uiMaxRec = CFG_CHGLOG_MAX_NUM,
                        .uiFieldNum = CFG_CHGLOG_FIELD_NUM,
                        .uiIndexNum = 1,
                        .pstFields = astField,
                        .pstIndices = &stIndex};
    CFG_MakeConfigChangeLogTblName(uiLrID, uiVrID, stDef.acName, pstLocal);
    CFG_InitConfigChgLogTblField(&stDef, pstLocal);
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDbId, pstLocal))
        return Fail(uiRet, "GetDepositoryDBID");
    return Report(CMF_TPC_CreateTbl(uiDbId, &stDef, pusTblId), "CreateTbl");
}

uint32_t CFG_GetConfigChangeLogTblId(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiDbId, uint16_t *pusTblId,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!puiDbId || !pusTblId)
        return CFG_ERR_PARA_NULLPTR;
    char szName[CFG_CHGLOG_NAME_LEN];
    CFG_MakeConfigChangeLogTblName(uiLrID, uiVrID, szName, pstLocal);
    if (uint32_t uiRet = CFG_GetDepositoryDBID(puiDbId, pstLocal))
        return Fail(uiRet, "GetDepositoryDBID");
    uint32_t uiRet = CMF_TPC_GetTblId(*puiDbId, szName, pusTblId);
    // Only a missing table leads to creation; other errors go back to the caller. Since readers
    // and CFG_ClearConfigChangeLog also come through here, they too can create an empty table.
    if (uiRet == PLT_DB_NO_TABLE)
        return CFG_CreateConfigChangeLogTbl(uiLrID, uiVrID, pusTblId, pstLocal);
    return uiRet ? Fail(uiRet, "GetTblId") : CFG_OK;
}

uint32_t CFG_JudgeConfigChangeLogMaxRec(uint32_t uiDbId, uint16_t usTblId, CFG_LOCAL_DATA *)
{
    uint32_t uiNum = 0;
    // Null conditions count the whole table. "Not found" is accepted as an empty table, with uiNum
    // still 0.
    uint32_t uiRet = CMF_TPC_CountMatchingRecs(CFG_DB_NONE, uiDbId, usTblId, nullptr, &uiNum);
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return Fail(uiRet, "CountMatchingRecs");
    // With 999 records nothing is deleted and the following insert makes 1000. At the next commit
    // the count is 1000, the whole table is emptied, and the new record is alone in it.
    if (uiNum < CFG_CHGLOG_MAX_NUM)
        return CFG_OK;
    uiRet = CMF_TPC_DeleteRec(CFG_DB_NONE, uiDbId, usTblId, nullptr, nullptr);
    return uiRet ? Fail(uiRet, "DeleteRec") : CFG_OK;
}

uint32_t CFG_ClearConfigChangeLog(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        uint32_t uiDbId = CFG_DB_NONE;
        uint16_t usTblId = 0;
        // The table of uiLrID 0 is cleared in any case, the others only for a virtual system with
        // checkpoints of its own. A table that can't be found or made is passed over, so the rest
        // are still cleared.
        if (stVrCb.uiLrID != 0 && !HasOwnCheckpoints(stVrCb.uiVrID, pstLocal))
            continue;
        if (CFG_GetConfigChangeLogTblId(stVrCb.uiLrID, stVrCb.uiVrID, &uiDbId, &usTblId, pstLocal) == CFG_OK)
            CMF_TPC_DeleteRec(CFG_DB_NONE, uiDbId, usTblId, nullptr, nullptr);
    }
    return CFG_OK;
}

// ---- Records ---------------------------------------------------------------------------------------

uint32_t CFG_GetBaselineTimeForTrap(uint32_t uiLrID, uint32_t uiVrID, char *szTime, CFG_REC_TIME *pstTime,
                                    CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t TEXT_SIZE = 20;
    if (!szTime)
        return CFG_ERR_PARA_NULLPTR;
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVrCtrlCB");
    const QEB_SYSTIME &stBase = pstVrCb->ConfigBaseLineTime;
    // With a four-digit year the zero padding gives exactly 19 characters, which fill TEXT_SIZE
    // together with the ending zero.
    snprintf_truncated_s(szTime, TEXT_SIZE, "%u-%02u-%02u %02u:%02u:%02u", stBase.usYear, stBase.ucMonth, stBase.ucDay,
                         stBase.ucHour, stBase.ucMinute, stBase.ucSecond);
    if (pstTime)
        *pstTime = {stBase.usYear, stBase.ucMonth, stBase.ucDay, stBase.ucHour, stBase.ucMinute, stBase.ucSecond};
    return CFG_OK;
}

uint32_t CFG_TransferAgentType(uint32_t uiToolAgentType, uint32_t *puiSrcCmd, CFG_LOCAL_DATA *)
{
    // The agent type is the index, so the order of the entries is the mapping: 0 gives 1, 1 gives
    // 3, 2 gives 2, and 3 or more gives OTHER.
    constexpr uint32_t KNOWN[] = {1, 3, 2}, OTHER = 4;
    if (puiSrcCmd)
        *puiSrcCmd = uiToolAgentType < std::size(KNOWN) ? KNOWN[uiToolAgentType] : OTHER;
    return CFG_OK;
}

uint32_t CFG_MakeConfigChgLog(uint32_t uiFlowId, uint8_t ucChgType, const CFG_SESSION_CB *pstSession,
                              CFG_CONFIG_CHG_LOG *pstLog, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSession || !pstLog)
        return CFG_ERR_PARA_NULLPTR;
    constexpr uint32_t LOG_INDEX = 1, SOURCE_COMMAND = 3, TARGET_RUNNING = 2;
    const CFG_SESSION_CB &stSession = *pstSession;
    uint32_t uiAgentType = CFG_AGENT_UNKNOWN, uiSrcCmd = 0, uiTick = 0;
    // These three calls are not checked: a record is made even if the agent or the tick can't be
    // found, from the start values above.
    CFG_GetToolAgentTypeByPid(stSession.uiLrId, stSession.uiVrId, stSession.uiAgentId, pstLocal, &uiAgentType);
    CFG_TransferAgentType(uiAgentType, &uiSrcCmd, pstLocal);
    CFG_GetTimeTick(pstLocal, &uiTick);
    CFG_REC_TIME stBaseline{};
    // The text goes straight into the record, so an error from here on can leave it partly filled;
    // callers must then drop it.
    if (uint32_t uiRet =
            CFG_GetBaselineTimeForTrap(stSession.uiLrId, stSession.uiVrId, pstLog->BaseTime, &stBaseline, pstLocal))
        return uiRet;
    if (uint32_t uiRet =
            CopyText(pstLog->UserName, CFG_IsSysSession(pstSession) ? CFG_SYSTEM_USER : stSession.aucUserName))
        return Fail(uiRet, "strcpy_s");
    pstLog->FlowId = uiFlowId;
    pstLog->LogIndex = LOG_INDEX;
    pstLog->SrcCmd = uiSrcCmd;
    pstLog->SrcData = SOURCE_COMMAND;
    pstLog->DesData = TARGET_RUNNING;
    pstLog->Address = AddressOf(stSession);
    pstLog->sLogTime = uiTick;
    pstLog->ChgType = ucChgType;
    pstLog->TeiId = stSession.uiItem165;
    // FlowIDTime and FlowIDAgent are not set here. They keep what the caller passed, which is zero
    // from CFG_CreateConfigChangeLog, and CFG_ReportChgNotifyEventLog fills them in its own copy
    // when it reports.
    pstLog->DateTime = stBaseline;
    return CFG_OK;
}

uint32_t CFG_CreateConfigChangeLog(const CFG_SESSION_CB *pstSession, uint32_t uiFlowId, uint8_t ucChgType,
                                   CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiDbId = CFG_DB_NONE;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainID(pstSession, &uiLrID, &uiVrID))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CFG_GetConfigChangeLogTblId(uiLrID, uiVrID, &uiDbId, &usTblId, pstLocal))
        return uiRet;
    // This must come before the insert, as a full table has to be emptied first. The result is
    // ignored, so the insert is tried even if counting or deleting failed.
    CFG_JudgeConfigChangeLogMaxRec(uiDbId, usTblId, pstLocal);
    CFG_CONFIG_CHG_LOG stLog{};
    if (uint32_t uiRet = CFG_MakeConfigChgLog(uiFlowId, ucChgType, pstSession, &stLog, pstLocal))
        return uiRet;
    return Report(CFG_InsertOneRecord(uiDbId, usTblId, sizeof(stLog), &stLog), "InsertOneRecord");
}

uint32_t CFG_GetConfigChgLogByFlowId(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlowId, CFG_CONFIG_CHG_LOG *pstLog,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLog)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiDbId = CFG_DB_NONE;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = CFG_GetConfigChangeLogTblId(uiLrID, uiVrID, &uiDbId, &usTblId, pstLocal))
        return uiRet;
    CMF_DB_CONDS stConds{.usNum = 1};
    stConds.astCond[0].ucFieldId = FIELD_FLOW_ID;
    // The condition value is the flow ID's own four bytes, as the record stores them.
    memcpy(stConds.astCond[0].aucValue, &uiFlowId, sizeof(uiFlowId));
    CMF_DB_RECBUF stBuf{.usRecNum = 1, .uiBufLen = sizeof(*pstLog), .pucBuf = reinterpret_cast<uint8_t *>(pstLog)};
    // The result goes back unlogged and unchanged, because CFG_ReportChgNotifyEventLog treats a
    // missing record differently from a failed read.
    return CMF_TPC_SelectFirstRec(CFG_DB_NONE, uiDbId, usTblId, &stConds, nullptr, &stBuf);
}
