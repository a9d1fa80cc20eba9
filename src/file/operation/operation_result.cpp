#include "file/operation/operation_result.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "file/operation/operation_run.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "session/lock/startup_lock.h"

namespace
{

constexpr uint32_t INFO_STARTUP_PARAMETER = 45767;
constexpr uint32_t PROGRESS_DONE = 100, WAIT_STATION = 4;

CFG_QVCM_RSLT_NODE *Current(const CFG_QVCM_CB *pstQvcm)
{
    return reinterpret_cast<CFG_QVCM_RSLT_NODE *>(PLT_ListLast(&pstQvcm->stResultList));
}

void SetTimes(const CFG_QVCM_CB &stQvcm, uint32_t uiUptime, CFG_QVCFG_OPT_RESULT &stResult)
{
    stResult.uiElapsed = uiUptime - (stQvcm.uiStartSecond * 100 + stQvcm.uiStartMs / 10);
    stResult.uiEndTime = uiUptime;
}

uint32_t SetState(CFG_QVCM_RSLT_REC &stRec, uint32_t uiState, CFG_LOCAL_DATA *pstLocal)
{
    stRec.stResult.uiState = uiState;
    return CFG_QVCM_GetRstOperErrDescByOpState(uiState, stRec.szDescr, sizeof(stRec.szDescr), pstLocal);
}

uint32_t Fill(const CFG_QVCM_CB &stQvcm, CFG_QVCM_RSLT_NODE &stNode, uint32_t uiUptime, uint32_t uiState,
              CFG_LOCAL_DATA *pstLocal)
{
    SetTimes(stQvcm, uiUptime, stNode.stRslt.stResult);
    stNode.stRslt.uiProgress = CFG_QVCM_PROGRESS_RUNNING;
    CFG_GetGMTTime(&stNode.stCreateTime);
    if (uint32_t uiRet = CopyField(stNode.stRslt.szFileName, stQvcm.stEntry.FileName))
        return Fail(uiRet, "FileName");
    if (uint32_t uiRet = SetState(stNode.stRslt, uiState, pstLocal))
        return Fail(uiRet, "GetRstOper");
    return CFG_OK;
}

// What the answer of a step says. A step without an answer, or with an empty one, has only its code.
struct StepAnswer {
    const CFGI_INFOCODE_ITEM *pstItem = nullptr;
    bool bHasBlock = false;

    explicit StepAnswer(DMS_MSG **ppstRsp)
    {
        const DMS_MSG *pstRsp = ppstRsp ? *ppstRsp : nullptr;
        bHasBlock = pstRsp && CMF_GetBlockNum(pstRsp) != 0;
        if (bHasBlock)
            pstItem = CMF_GetInfoCodeHandle(pstRsp, 0);
    }
};

// Refines a result by the information code of the answer.
template <class Map> uint32_t Refine(uint32_t uiRet, DMS_MSG **ppstRsp, Map map)
{
    const StepAnswer answer(ppstRsp);
    if (!answer.bHasBlock)
        return uiRet;
    return answer.pstItem ? map(CMF_GetInfoCodeID(answer.pstItem)) : CFG_ERR_PARA_NULLPTR;
}

bool NamesFile(const CFGI_INFOCODE_ITEM *pstItem, std::string_view file)
{
    uint16_t usType = 0, usLen = 0;
    const void *pvText = nullptr;
    if (file.empty() || CMF_GetInfoCodeField(pstItem, 0, &usType, &usLen, &pvText) || !pvText)
        return false;
    return std::string_view(static_cast<const char *>(pvText), usLen).find(file) != std::string_view::npos;
}

} // namespace

const CFG_VALUE_TEXT g_astQvCfgOperateDescrMap[28] = {
    {0, "failure unknown"},
    {1, "specified operation is active"},
    {2, "specified operation is supported and completed successfully"},
    {3, "command invalid or command/protocol/device combination unsupported"},
    {4, "invalid protocol specified"},
    {5, "invalid source file name specified"},
    {6, "invalid target name specified"},
    {7, "invalid server address specified"},
    {8, "specified device is in use and locked by another process"},
    {9, "invalid device name"},
    {10, "device read, write or erase error"},
    {11, "device is read-only but a write or erase operation was specified"},
    {12, "device is filled to capacity"},
    {13, "invalid file name; file not found in partition"},
    {14, "file transfer was unsuccessful; network failure"},
    {15, "file checksum in Flash failed"},
    {16, "system running low on memory"},
    {17, "invalid user name or password"},
    {18, "file transfer was timeout"},
    {19, "failure unknown"},
    {20, "transfer operation has been aborted"},
    {21, "invalid source address specified"},
    {22, "invalid source interface specified"},
    {23, "execute command failed"},
    {24, "device is ready, wait nms file transfer"},
    {25, "the next startup file is locked by another user"},
    {26, "set startup file fail"},
    {27, "get startup file fail in mini-system mode"},
};

const CFG_VALUE_MAP_ROW g_astQvCfgOperateStateMap[19] = {
    {CFG_OK, CFG_QVCM_STATE_SUCCESS},
    {CFG_ERR_PARA_INVALID, 3},
    {CFG_ERR_MALLOC_FAILED, 16},
    {CFG_ERR_MSG_PROC_TIME_OUT, 18},
    {CFG_ERR_FILE_IS_NOT_EXIST, 13},
    {CFG_ERR_FILENAME_INVALID, 13},
    {CFG_ERR_OPERATION_CANCELED, 20},
    {CFG_ERR_CMD_EXE_FAILED, 23},
    {CFG_ERR_FILE_NOT_EXIST, 13},
    {CFG_ERR_TRANSFILE_AUTHEN_FAILED, 17},
    {CFG_ERR_TRANSFILE_ADDR_NOT_EXIST, 7},
    {CFG_ERR_TRANSFILE_FAILED, 14},
    {CFG_ERR_NOT_ENOUGH_DISK_SPACE, 12},
    {CFG_ERR_TRANSFILE_INVALID_SRCADDR, 21},
    {CFG_ERR_TRANSFILE_INVALID_SRCINTF, 22},
    {CFG_ERR_SYSTEM_LOCKED, 8},
    {CFG_INFO_STARTUP_LOCKED, 25},
    {CFG_INFO_SET_STARTUP, 26},
    {CFG_INFO_NOT_SENT_IN_MINI_SYSTEM, 27},
};

// ---- The list ------------------------------------------------------------------------------------

uint32_t CFG_QVCM_QvCfgOptRsltAddRow(CFG_QVCM_CB *pstQvcm, uint32_t uiRowIndex, uint32_t uiType, uint32_t uiState,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQvcm || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "OptRsltAddRow");
    while (pstQvcm->stResultList.uiCount && pstQvcm->stResultList.uiCount >= pstQvcm->ucMaxResult)
        CFG_QVCM_DelOptRsltRec(&pstQvcm->stResultList);
    return CFG_QVCM_AddOptRsltRec(pstQvcm, uiRowIndex, uiType, uiState, pstLocal);
}

uint32_t CFG_QVCM_AddOptRsltRec(CFG_QVCM_CB *pstQvcm, uint32_t uiRowIndex, uint32_t uiType, uint32_t uiState,
                                CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiUptime = 0;
    if (uint32_t uiRet = CFG_GetSystemUptime(&uiUptime))
        return Fail(uiRet, "GetSystem");
    Block<CFG_QVCM_RSLT_NODE> node(NewBlock<CFG_QVCM_RSLT_NODE>(pstLocal));
    if (!node)
        return Fail(CFG_ERR_MALLOC_FAILED, "OptRsltRec");
    node->stRslt.stResult.uiResultIndex = pstQvcm->uiNextResult;
    node->stRslt.stResult.uiRowIndex = uiRowIndex;
    node->stRslt.stResult.uiType = uiType;
    if (uint32_t uiRet = Fill(*pstQvcm, *node, uiUptime, uiState, pstLocal))
        return uiRet;
    PLT_ListAddTail(&pstQvcm->stResultList, &node.release()->stNode);
    if (++pstQvcm->uiNextResult >= CFG_QVCM_RESULT_INDEX_MAX)
        pstQvcm->uiNextResult = 1;
    return CFG_OK;
}

void CFG_QVCM_DelOptRsltRec(DLL_LIST *pstResultList)
{
    DLL_NODE *pstNode = PLT_ListFirst(pstResultList);
    if (!pstNode)
        return;
    PLT_ListRemove(pstResultList, pstNode);
    FreeBlock(pstNode);
}

CFG_QVCM_RSLT_REC *CFG_QVCM_UpdateCurRsltRec(CFG_QVCM_CB *pstQvcm, uint32_t uiStep, uint32_t uiRet, DMS_MSG **ppstRsp,
                                             CFG_LOCAL_DATA *pstLocal)
{
    CFG_QVCM_RSLT_NODE *pstNode = Current(pstQvcm);
    if (!pstNode)
        return nullptr;
    uint32_t uiUptime = 0;
    if (uint32_t uiTimeRet = CFG_GetSystemUptime(&uiUptime)) {
        Fail(uiTimeRet, "GetSystem");
        return nullptr;
    }
    CFG_QVCM_RSLT_REC &stRec = pstNode->stRslt;
    SetTimes(*pstQvcm, uiUptime, stRec.stResult);
    if (uint32_t uiNameRet = CopyField(stRec.szFileName, pstQvcm->stEntry.FileName)) {
        Fail(uiNameRet, "CopyNameErr");
        return nullptr;
    }
    const uint32_t uiCode = CFG_QVCM_GetErrCodeFromRetCode(pstQvcm, uiStep, uiRet, ppstRsp, pstLocal);
    stRec.uiStep = uiStep;
    stRec.uiWait = 0;
    if (uiRet == CFG_OK)
        stRec.uiProgress = PROGRESS_DONE;
    SetState(stRec, CFG_QVCM_GetQvCfgOperateState(uiCode), pstLocal);
    return &stRec;
}

uint32_t CFG_UpdateOptSubStatus(CFG_QVCM_CB *pstQvcm, uint16_t usStep, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("QvOperate SubStatus update from %d to %d", pstQvcm->usOptSubStatus, usStep);
    pstQvcm->usOptSubStatus = usStep;
    if (CFG_QVCM_RSLT_NODE *pstNode = Current(pstQvcm)) {
        pstNode->stRslt.uiStep = usStep;
        pstNode->stRslt.uiWait = usStep == CFG_QVCM_STEP_ZFTP_WAIT ? WAIT_STATION : 0;
    }
    return CFG_OK;
}

CFG_QVCM_RSLT_REC *CFG_QVCM_GetCfgOptRsltRecByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiRsltIndex, CFG_LOCAL_DATA *)
{
    for (CFG_QVCM_RSLT_NODE &stNode : ListOf<CFG_QVCM_RSLT_NODE>(pstQvcm->stResultList))
        if (stNode.stRslt.stResult.uiResultIndex == uiRsltIndex)
            return &stNode.stRslt;
    return nullptr;
}

CFG_QVCM_RSLT_REC *CFG_QVCM_GetNextCfgOptRsltRecByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiRsltIndex, CFG_LOCAL_DATA *)
{
    for (CFG_QVCM_RSLT_NODE &stNode : ListOf<CFG_QVCM_RSLT_NODE>(pstQvcm->stResultList))
        if (static_cast<int32_t>(stNode.stRslt.stResult.uiResultIndex) > static_cast<int32_t>(uiRsltIndex))
            return &stNode.stRslt;
    return nullptr;
}

CFG_QVCM_TRANSFILE_REC *CFG_QVCM_GetTransFileByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiRowIndex, CFG_LOCAL_DATA *)
{
    for (DLL_NODE *pstNode = PLT_ListLast(&pstQvcm->stResultList); pstNode;
         pstNode = PLT_ListPrev(&pstQvcm->stResultList, pstNode)) {
        auto *pstResult = reinterpret_cast<CFG_QVCM_RSLT_NODE *>(pstNode);
        if (uiRowIndex && pstResult->stTransFile.uiIndex == uiRowIndex) // 0: the operation had no transfer
            return &pstResult->stTransFile;
    }
    return nullptr;
}

CFG_QVCM_TRANSFILE_REC *CFG_QVCM_UpdateCurTransFileRec(CFG_QVCM_CB *pstQvcm, const CFG_QVCM_TRANSFILE_REC *pstRec,
                                                       CFG_LOCAL_DATA *)
{
    CFG_QVCM_RSLT_NODE *pstNode = Current(pstQvcm);
    if (!pstNode)
        return nullptr;
    pstNode->stTransFile = *pstRec;
    explicit_bzero(pstNode->stTransFile.acPasswd, sizeof(pstNode->stTransFile.acPasswd));
    return &pstNode->stTransFile;
}

// ---- From result codes to states -----------------------------------------------------------------

uint32_t CFG_QVCM_GetErrCodeFromRetCode(const CFG_QVCM_CB *pstQvcm, uint32_t uiStep, uint32_t uiRet, DMS_MSG **ppstRsp,
                                        CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet == CFG_OK)
        return CFG_OK;
    Fail(uiRet, "ErrCMRetCode");
    Fail(uiStep, "ErrSubState");
    if (!Current(pstQvcm))
        return uiRet;
    switch (uiStep) {
    case CFG_QVCM_STEP_SAVE:
        return CFG_QVCM_GetSaveFileErrorCode(uiRet, ppstRsp, pstLocal);
    case CFG_QVCM_STEP_TRANSFER:
        return CFG_QVCM_GetFileTransErrorCode(uiRet, ppstRsp, pstLocal);
    case CFG_QVCM_STEP_CLI_BATCH:
        return CFG_QVCM_GetRstOperErrDesc(pstQvcm, uiRet, ppstRsp, pstLocal);
    case CFG_QVCM_STEP_ZFTP_WAIT:
        return CFG_QVCM_GetZFTPTransErrorCode(uiRet, ppstRsp, pstLocal);
    case CFG_QVCM_STEP_SET_STARTUP:
        return CFG_QVCM_GetSetStartupErrorCode(uiRet, ppstRsp, pstLocal);
    default:
        return uiRet;
    }
}

uint32_t CFG_QVCM_GetSaveFileErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *)
{
    return Refine(uiRet, ppstRsp, [](uint32_t uiInfoCode) -> uint32_t {
        if (CMF_IsBusyInfoCode(uiInfoCode))
            return CFG_ERR_SYSTEM_LOCKED;
        return uiInfoCode == CFG_INFO_DISK_FULL ? CFG_ERR_NOT_ENOUGH_DISK_SPACE : CFG_ERR_SAVE_FAILED;
    });
}

uint32_t CFG_QVCM_GetFileTransErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *)
{
    return Refine(uiRet, ppstRsp, [](uint32_t uiInfoCode) -> uint32_t {
        switch (uiInfoCode) {
        case CFG_INFO_LOGIN:
            return CFG_ERR_TRANSFILE_AUTHEN_FAILED;
        case CFG_INFO_SOURCE_ADDRESS:
            return CFG_ERR_TRANSFILE_INVALID_SRCADDR;
        case CFG_INFO_NO_FILE:
            return CFG_ERR_FILE_NOT_EXIST;
        case CFG_INFO_SOURCE_INTERFACE:
            return CFG_ERR_TRANSFILE_INVALID_SRCINTF;
        case CFG_INFO_DISK_FULL:
            return CFG_ERR_NOT_ENOUGH_DISK_SPACE;
        case CFG_INFO_NO_SERVER:
            return CFG_ERR_TRANSFILE_ADDR_NOT_EXIST;
        default:
            return CFG_ERR_TRANSFILE_FAILED;
        }
    });
}

uint32_t CFG_QVCM_GetRstOperErrDesc(const CFG_QVCM_CB *pstQvcm, uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *)
{
    // A command that failed is named; only the one that runs the file means that the file failed.
    const StepAnswer answer(ppstRsp);
    return answer.pstItem && CMF_GetInfoCodeID(answer.pstItem) == CFG_INFO_COMMAND_FAILED &&
                   NamesFile(answer.pstItem, pstQvcm->szBatchFile)
               ? CFG_ERR_CMD_EXE_FAILED
               : uiRet;
}

uint32_t CFG_QVCM_GetZFTPTransErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *)
{
    return Refine(uiRet, ppstRsp, [uiRet](uint32_t uiInfoCode) {
        return uiInfoCode == CFG_INFO_TRANSFER_FAILED ? CFG_ERR_TRANSFILE_FAILED : uiRet;
    });
}

uint32_t CFG_QVCM_GetSetStartupErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *)
{
    return Refine(uiRet, ppstRsp, [](uint32_t uiInfoCode) -> uint32_t {
        if (CMF_IsBusyInfoCode(uiInfoCode))
            return CFG_ERR_SYSTEM_LOCKED;
        return uiInfoCode == INFO_STARTUP_PARAMETER ? CFG_ERR_PARA_INVALID : CFG_INFO_SET_STARTUP;
    });
}

uint32_t CFG_QVCM_GetQvCfgOperateState(uint32_t uiRet)
{
    CFG_DEBUG("OperateRetCode = %u \r\n", uiRet);
    const auto *pstRow = std::find_if(std::begin(g_astQvCfgOperateStateMap), std::end(g_astQvCfgOperateStateMap),
                                      [uiRet](const auto &stRow) { return stRow.uiFrom == uiRet; });
    return pstRow == std::end(g_astQvCfgOperateStateMap) ? CFG_QVCM_STATE_UNKNOWN : pstRow->uiTo;
}

uint32_t CFG_QVCM_GetRstOperErrDescByOpState(uint32_t uiState, char *szText, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    const char *szState =
        g_astQvCfgOperateDescrMap[uiState < std::size(g_astQvCfgOperateDescrMap) ? uiState : CFG_QVCM_STATE_UNKNOWN]
            .szText;
    if (!szText || strlen(szState) >= uiSize)
        return Fail(CFG_ERR_PARA_INVALID, "RstOperErrDesc");
    memcpy(szText, szState, strlen(szState) + 1);
    return CFG_OK;
}
