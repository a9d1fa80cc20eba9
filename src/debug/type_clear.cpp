#include "debug/type_clear.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "debug/block_reader.h"
#include "debug/display/message_print.h"
#include "debug/trace/operation_trace.h"
#include "debug/trace_record.h"
#include "file/save/save.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t RECORDS_TO_KEEP = 200;
constexpr uint32_t CLEARABLE[] = {0,  1,  4,  7,  9,  10, 11, 13, 16,  17,  20,  28,  32,  38,  45,  47, 50,
                                  60, 65, 70, 71, 75, 76, 80, 83, 116, 134, 136, 142, 143, 147, 156, 158};

constexpr uint32_t REASON_SIZE = 64, OPERATION_SIZE = 20, SYSTEM_NAME_SIZE = 44, FILE_NAME_SIZE = 256;
constexpr uint32_t SAVE_COMMON = 0, SAVE_VSYS = 13;
constexpr uint32_t DATABASE_NAME_SIZE = 64;
constexpr const char *SAVE_RESTORE_STATES[] = {"SAVE_INTERRUPTED",
                                               "SAVE_RESTORE_BEGIN",
                                               "SAVE_RESTORE_END_OK",
                                               "SAVE_RESTORE_END_SET_STARTUP",
                                               "SAVE_RESTORE_END_RESET_STARTUP",
                                               "SAVE_RESTORE_END_MSG_FAIL",
                                               "SAVE_RESTORE_END_SAVE_FAIL",
                                               "SAVE_CONTINUE_CAN_NOT_SAVE"};

constexpr uint32_t INFO_TIME_MISSING = 0x00801705, INFO_TIME_INVALID = 0x00801707;
constexpr uint32_t TYPE_DATE_TIME = 277;
constexpr uint32_t CONFLICT_WAIT = 1;

constexpr uint16_t BLOCK_PLAIN_DATA = 45;
constexpr uint32_t FIRST_CLASS = 0x10000; // smaller numbers name an object of the candidate

bool IsType(uint32_t uiType)
{
    return uiType <= CFG_DBG_TYPE_MAX;
}

template <size_t N> const char *TextOf(const CFG_VALUE_TEXT (&astMap)[N], uint32_t uiValue)
{
    for (const CFG_VALUE_TEXT &stRow : astMap)
        if (stRow.uiValue == uiValue)
            return stRow.szText;
    return "UNDEFINE";
}

// Where a kind of message keeps class, operation and data in its blocks.
struct Layout {
    uint32_t uiClass, uiOper, uiData;
};
constexpr Layout COMMAND = {4, 10, 20}, QUERY = {172, 177, 184}, QUERY_ANSWER = {4, 14, 20};

const void *ReadAs(const Layout &stLayout, const BlockReader &block, uint32_t *puiClassId, uint16_t *pusOper)
{
    uint32_t uiClassId = 0;
    uint8_t ucOper = 0;
    if (!block.Read(stLayout.uiClass, uiClassId) || !block.Read(stLayout.uiOper, ucOper))
        return nullptr;
    *puiClassId = uiClassId;
    *pusOper = ucOper;
    return block.From(stLayout.uiData);
}

const void *ReadEdit(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock, uint32_t *puiClassId, uint16_t *pusOper,
                     CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiClassId = 0;
    if (!BlockReader(pstBlock).Read(COMMAND.uiClass, uiClassId))
        return nullptr;
    if (uiClassId >= FIRST_CLASS)
        return ReadAs(COMMAND, BlockReader(pstBlock), puiClassId, pusOper);
    const DEP_OBJ_BLOCK *pstObj = CFG_DBG_GetBlockByCfgEditMsg(pstMsg, pstBlock, pstLocal);
    return pstObj && pstObj->uiClassId >= FIRST_CLASS ? ReadAs(COMMAND, BlockReader(pstObj), puiClassId, pusOper)
                                                      : nullptr;
}

void LogInvalidTime(uint32_t uiRet, const CFG_REC_TIME &stTime, const CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, uiRet, "CFG get time _%u_%u_%u_%u_%u_%u is invalid.", stTime.usYear, stTime.ucMonth,
             stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
}

} // namespace

// ---- Clearing

uint32_t CFG_DBG_ClearSpecialDebugType(uint32_t uiType)
{
    if (!IsType(uiType))
        return CFG_ERR_BASE;
    if (const CMF_DBG_DATA pfnClear = g_astCmfDebugInfoList[uiType].pfnDeleteOne)
        pfnClear(uiType, nullptr, 0, 0);
    return CFG_OK;
}

bool CFG_DBG_IsRecordNumberOK(uint32_t uiType, uint32_t)
{
    if (!IsType(uiType) || !g_astCmfDebugInfoList[uiType].uiRegistered)
        return false;
    const CMF_DEBUG_INFO &stInfo = g_astCmfDebugInfoList[uiType];
    if (KEL_MutexLock(stInfo.stMutex))
        return false;
    const bool bMany = stInfo.uiRecNum > RECORDS_TO_KEEP;
    PLT_MutexUnlock(stInfo.stMutex);
    return bMany;
}

bool CFG_DBG_DebugTypeCanBeDeleted(uint32_t uiType)
{
    return std::find(std::begin(CLEARABLE), std::end(CLEARABLE), uiType) != std::end(CLEARABLE) &&
           CFG_DBG_IsRecordNumberOK(uiType, 0);
}

uint32_t CFG_DBG_ClearCommonDebugType(uint32_t)
{
    for (uint32_t uiType = 0; IsType(uiType); ++uiType)
        if (uiType == CFG_DBG_TYPE_USER_OPERATION || CFG_DBG_DebugTypeCanBeDeleted(uiType))
            CMF_ResetDebugInfo(uiType);
    return CFG_OK;
}

// ---- Names

void CFG_DBG_FormatAutoSaveStartReason(uint32_t uiValue, char *szOut)
{
    snprintf(szOut, REASON_SIZE, "%s", TextOf(g_astCfgAutoSaveStartDescrMap, uiValue));
}

void CFG_DBG_FormatAutoSaveEndReason(uint32_t uiValue, char *szOut)
{
    snprintf(szOut, REASON_SIZE, "%s", TextOf(g_astCfgAutoSaveEndDescrMap, uiValue));
}

void CFG_DBG_FormatSaveRestorState(uint32_t uiValue, char *szOut)
{
    const bool bKnown = uiValue < std::size(SAVE_RESTORE_STATES);
    snprintf(szOut, REASON_SIZE, "%s", bKnown ? SAVE_RESTORE_STATES[uiValue] : "UNDEFINE");
}

void CFG_DBG_FormatSaveOperate(uint32_t uiValue, char *szOut)
{
    switch (uiValue) {
    case SAVE_COMMON:
        snprintf(szOut, OPERATION_SIZE, "comm-save");
        break;
    case CFG_SAVE_AUTO:
        snprintf(szOut, OPERATION_SIZE, "auto-save");
        break;
    case SAVE_VSYS:
        snprintf(szOut, OPERATION_SIZE, "vsys-save");
        break;
    default:
        snprintf_truncated_s(szOut, OPERATION_SIZE, "%s %u", "other-save", uiValue);
    }
}

void CFG_DBG_FormatSaveSystemName(uint32_t uiVrID, uint32_t uiFromVsys, const char *szVsysName, char *szOut)
{
    if (uiVrID == 0) {
        if (uiFromVsys)
            snprintf_truncated_s(szOut, SYSTEM_NAME_SIZE, "%s %s", "vsys", szVsysName);
        else
            snprintf(szOut, SYSTEM_NAME_SIZE, "system");
        return;
    }
    uint32_t uiLrID = 0;
    QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID);
    if (const char *szName = DEP_VsNameGet(uiLrID, uiVrID))
        snprintf_truncated_s(szOut, SYSTEM_NAME_SIZE, "%s %s", "virtual-system", szName);
    else
        CFG_DEBUG("Virtual system %u has no name.\r\n", uiVrID);
}

void CFG_GetStartupFileName(const char *szPath, char *szName)
{
    const char *pcSlash = strrchr(szPath, '/');
    const char *pcName = pcSlash ? pcSlash + 1 : szPath;
    if (!*pcName) {
        Note("debugFileNull");
        pcName = "NULL";
    }
    if (const errno_t iRet = strcpy_s(szName, FILE_NAME_SIZE, pcName))
        Fail(static_cast<uint32_t>(iRet), "debugFileName");
}

// ---- Databases

uint32_t CFG_DBG_DisplayALLDbOperationRecord(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_BASE;
    struct Stamp {
        char szText[40];
        explicit Stamp(const QEB_SYSTIME &stTime)
        {
            snprintf(szText, sizeof(szText), "%04u-%02u-%02u,%02u:%02u:%02u:%03u", stTime.usYear, stTime.ucMonth,
                     stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond, stTime.uiMillSec);
        }
    };
    OldestFirst<const CMF_DB_OPER_REC>(uiType, [&](const CMF_DB_OPER_REC &stRec) {
        output.Line("0x%08x  0x%08x  %s  %s  %s  %s  0x%08x  0x%08x  0x%08x  0x%08x  %s\r\n", stRec.uiCdbId,
                    stRec.uiDbId, Stamp(stRec.stStart).szText, Stamp(stRec.stClose).szText, Stamp(stRec.stDrop).szText,
                    Stamp(stRec.stCommit).szText, stRec.uiOpenRet, stRec.uiCloseRet, stRec.uiDropRet, stRec.uiCommitRet,
                    stRec.szName);
    });
    return CFG_OK;
}

uint32_t CFG_DBG_DisplayAllDb(void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    uint32_t uiNum = 0;
    if (!g_pstCfgThis || !output)
        return 1;
    if (DBINIT_GetDatabaseNamesEx(&uiNum, nullptr) || uiNum == 0)
        return 0;
    const uint32_t uiRoom = uiNum;
    char **ppcNames = NewBlock<char *>(g_pstCfgThis, uiRoom);
    if (!ppcNames)
        return 1;
    bool bDone = true;
    for (uint32_t n = 0; n < uiRoom && bDone; ++n)
        bDone = (ppcNames[n] = NewBlock<char>(g_pstCfgThis, DATABASE_NAME_SIZE)) != nullptr;
    bDone = bDone && DBINIT_GetDatabaseNamesEx(&uiNum, ppcNames) == CFG_OK;
    for (uint32_t n = 0; bDone && n < std::min(uiNum, uiRoom); ++n)
        output.Line("%u      %.64s\r\n", n + 1, ppcNames[n]);
    CFG_DBG_FreeDbInfo(ppcNames, uiRoom);
    return bDone ? 0 : 1;
}

void CFG_DBG_FreeDbInfo(char **ppcNames, uint32_t uiNum)
{
    if (!ppcNames)
        return;
    for (uint32_t n = 0; n < uiNum; ++n)
        FreeBlock(ppcNames[n]);
    FreeBlock(ppcNames);
}

// ---- Blocks of messages

const void *CFG_DBG_GetBlockByMsgType(const DMS_MSG *pstMsg, uint32_t uiIndex, uint16_t *pusBlockType,
                                      uint32_t *puiClassId, uint16_t *pusOper, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetBlockHeader(pstMsg, static_cast<uint16_t>(uiIndex), &pstBlock) || !pstBlock)
        return nullptr;
    *pusBlockType = pstBlock->usType;
    if (*pusBlockType == BLOCK_PLAIN_DATA)
        return pstBlock + 1;
    const bool bRequest = CfgiPhase(pstMsg) <= CFG_MSGTRANS_TYPE_MID_REQ;
    switch (pstMsg->ucMsgType) {
    case CFG_CFGI_EDIT_CONFIG:
        return ReadEdit(pstMsg, pstBlock, puiClassId, pusOper, pstLocal);
    case CFG_CFGI_ACTION:
        return bRequest ? ReadAs(COMMAND, BlockReader(pstBlock), puiClassId, pusOper) : nullptr;
    case CFG_CFGI_QUERY_DATA:
        return ReadAs(bRequest ? QUERY : QUERY_ANSWER, BlockReader(pstBlock), puiClassId, pusOper);
    default:
        return nullptr;
    }
}

DEP_OBJ_BLOCK *CFG_DBG_GetBlockByCfgEditMsg(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock,
                                            CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiObjId = 0;
    DEP_OBJ_BLOCK *pstObj = nullptr;
    if (!BlockReader(pstBlock).Read(COMMAND.uiClass, uiObjId) ||
        DEP_ObjCBGetThisObj(CfgiHead(pstMsg)->usSessionId, uiObjId, &pstObj, pstLocal))
        return nullptr;
    return pstObj;
}

// ---- Checks

uint32_t CFG_ChkDatetimeValid(const CFG_REC_TIME *pstTime, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTime) {
        CMF_Diag(pstLocal->ThisCid, INFO_TIME_MISSING, "CFG get time is invalid.");
        return INFO_TIME_MISSING;
    }
    constexpr CFG_REC_TIME NEVER{};
    uint32_t uiRet = CFG_OK; // a time that was never set is valid, but worth a line
    if (memcmp(pstTime, &NEVER, sizeof(NEVER)) != 0) {
        if (!pstTime->usYear || !pstTime->ucMonth || !pstTime->ucDay) {
            uiRet = INFO_TIME_INVALID;
        } else {
            uiRet = SYS_DataType_Check(TYPE_DATE_TIME, pstTime, sizeof(*pstTime));
            if (uiRet == CFG_OK)
                return CFG_OK;
            CFG_DEBUG("The check of a time failed, result 0x%08x.\r\n", uiRet);
        }
    }
    LogInvalidTime(uiRet, *pstTime, pstLocal);
    return uiRet;
}

bool CFG_IsValidDbgDatFile(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDatFile(szPath, pstLocal) && !CMF_IsZipFile(szPath);
}

void CFG_CheckEnv(CFG_LOCAL_DATA *pstLocal)
{
    if (!getenv("QEB_CONFIGMODE_WAIT"))
        return;
    pstLocal->ConfigSchMode = CONFLICT_WAIT;
    CFG_DEBUG("The mode of configuration conflict is WAIT.");
}
