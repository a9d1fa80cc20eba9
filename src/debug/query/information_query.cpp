#include "debug/query/information_query.h"

#include <algorithm>

#include "debug/query/tool_answer.h"
#include "debug/system_box.h"
#include "file/startup/startup_info.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/log/trace_record.h"
#include "query/condition.h"

namespace
{

constexpr uint32_t FILE_CLOSED = UINT32_MAX;
constexpr uint32_t READ_MODE = 0755; // of CMF_FOpen
constexpr uint32_t WORD_NUM = 8;     // as many as any display looks at

constexpr uint8_t COND_WORD_1 = 16, COND_WORD_2 = 17;
constexpr uint32_t TYPE_BOX = 87;

uint32_t AnswerEmpty(DMS_MSG *pstReq, uint32_t uiResult, DMS_MSG **ppstRsp)
{
    Msg rsp;
    if (uint32_t uiRet = BeginAnswer(pstReq, rsp))
        return uiRet;
    if (uiResult)
        CMF_SetRetCode(rsp.get(), 0, uiResult);
    *ppstRsp = rsp.release();
    return CFG_OK;
}

void CloseFile(CFG_CMF_INFO_CTX &stCtx)
{
    if (stCtx.uiFile != FILE_CLOSED)
        CMF_FClose(static_cast<int32_t>(stCtx.uiFile));
    stCtx.uiFile = FILE_CLOSED;
}

// The file lies in a folder of its own.
void DeleteFile(CFG_CMF_INFO_CTX &stCtx)
{
    if (!stCtx.szFile[0])
        return;
    CMF_DeleteFile(stCtx.szFile);
    TemporaryFolder folder;
    folder.TakeFolderOf(stCtx.szFile);
}

void StopTimer(CFG_CMF_INFO_QUERY &stQuery, CFG_LOCAL_DATA *pstLocal)
{
    CFG_RelTimerStop(&stQuery.stTimer.hTimer, &stQuery.stTimer.stPara, pstLocal);
}

// The next piece of the file: from the heading, then the body, then the closing, with room for a zero
// behind it.
struct Chunk {
    char *pcTarget;
    uint32_t uiLen;
    uint32_t *puiLenField; // null: the record does not tell the length
};
Chunk NextChunk(CFG_CMF_INFO_CTX &stCtx)
{
    CFG_CMF_INFO_REC &stRec = stCtx.stRec;
    const uint32_t uiHeading = stCtx.auiSectionSize[0], uiBody = uiHeading + stCtx.auiSectionSize[1],
                   uiAll = uiBody + stCtx.auiSectionSize[2], uiSent = stCtx.uiSent;
    auto Piece = [uiSent](uint32_t uiEnd, size_t ulRoom) {
        return uiSent < uiEnd ? std::min(uiEnd - uiSent, static_cast<uint32_t>(ulRoom) - 1) : 0;
    };
    if (uiSent < uiHeading)
        return {stRec.szHeading, Piece(uiHeading, sizeof(stRec.szHeading)), &stRec.uiHeadingLen};
    if (uiSent < uiBody)
        return {stRec.szBody, Piece(uiBody, sizeof(stRec.szBody)), nullptr};
    return {stRec.szClosing, Piece(uiAll, sizeof(stRec.szClosing)), &stRec.uiClosingLen};
}

uint32_t Continue(DMS_MSG *pstReq, uint32_t auiPara[2], CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_CMF_INFO_QUERY &stQuery = pstLocal->stDebug.stCmfInfo;
    CFG_CMF_INFO_CTX &stCtx = *stQuery.pstCtx;
    stCtx.pstReq = stCtx.pstCurReq = pstReq;
    stCtx.puiParas = auiPara;
    StopTimer(stQuery, pstLocal);
    return CFG_MidQueryCmfInfo(pstReq, &stCtx, pstLocal, ppstRsp);
}

} // namespace

uint32_t CFG_QueryAppdbTblInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryAppdbTbl");
    *ppstRsp = nullptr;
    CMF_ATOM *pstConds = nullptr;
    if (uint32_t uiRet = QueryAtom(pstReq, pstConds))
        return Fail(uiRet, "GetNextAtom");
    if (CMF_GetCondNumEx(pstConds) == 0)
        return CFG_QueryAppdbTableInfoCancel(pstReq, pstLocal, ppstRsp);
    uint16_t usType = 0;
    if (uint32_t uiRet = CMF_GetCondType(pstConds, 0, &usType))
        return Fail(uiRet, "GetCondType");
    if (usType)
        return Fail(CFG_ERR_INVLID_QUERY_COND, "usCondType");
    QueryCondition first;
    if (uint32_t uiRet = ReadCondition(pstConds, 0, first))
        return uiRet;
    if (first.ucField == CFG_DBG_COND_TYPE && first.Number() == TYPE_BOX)
        WriteStateToBox();
    uint32_t uiDebugType = 0, auiWords[WORD_NUM] = {};
    if (uint32_t uiRet = CFG_GetDebugPara(pstConds, &uiDebugType, auiWords, pstLocal))
        return uiRet;
    return CFG_QueryCmfInfo(pstReq, uiDebugType, auiWords, pstLocal, ppstRsp);
}

uint32_t CFG_GetDebugPara(const CMF_ATOM *pstConds, uint32_t *puiDebugType, uint32_t auiPara[2], CFG_LOCAL_DATA *)
{
    const uint32_t uiNum = CMF_GetCondNumEx(pstConds);
    for (uint32_t n = 0; n < uiNum; ++n) {
        QueryCondition condition;
        if (uint32_t uiRet = ReadCondition(pstConds, n, condition))
            return uiRet;
        if (condition.ucField == COND_WORD_1)
            auiPara[0] = condition.Number();
        else if (condition.ucField == COND_WORD_2)
            auiPara[1] = condition.Number();
        else if (condition.ucField == CFG_DBG_COND_TYPE)
            *puiDebugType = condition.Number();
    }
    return CFG_OK;
}

uint32_t CFG_QueryAppdbTableInfoCancel(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (pstLocal->stDebug.stCmfInfo.usSessionId == CMF_GetSessionID(pstReq))
        CFG_FreeCmfInfo(pstLocal);
    return AnswerEmpty(pstReq, CFG_OK, ppstRsp);
}

uint32_t CFG_QueryCmfInfo(DMS_MSG *pstReq, uint32_t uiDebugType, uint32_t auiPara[2], CFG_LOCAL_DATA *pstLocal,
                          DMS_MSG **ppstRsp)
{
    CFG_CMF_INFO_QUERY &stQuery = pstLocal->stDebug.stCmfInfo;
    uint32_t uiRet;
    if (CMF_GetOptionSize(pstReq)) {
        if (!stQuery.pstCtx || stQuery.usSessionId != CMF_GetSessionID(pstReq))
            return CFG_OK; // that query has ended
        uiRet = Continue(pstReq, auiPara, pstLocal, ppstRsp);
    } else {
        if (uint32_t uiRefused = CFG_CheckQueryCmfInfoEnv(pstReq, uiDebugType, auiPara, pstLocal)) {
            AnswerEmpty(pstReq, uiRefused, ppstRsp);
            return uiRefused;
        }
        uiRet = CFG_FirstQueryCmfInfo(pstReq, stQuery.pstCtx, pstLocal, ppstRsp);
    }
    return CFG_QueryCmfInfoAfter(pstReq, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_CheckQueryCmfInfoEnv(DMS_MSG *pstReq, uint32_t uiDebugType, uint32_t auiPara[2], CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_INFO_QUERY &stQuery = pstLocal->stDebug.stCmfInfo;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    if (stQuery.pstCtx && stQuery.usSessionId != usSessionId)
        return Fail(CFG_ERR_SYSTEM_BUSY, "CmfInfoRuns");
    CFG_FreeCmfInfo(pstLocal);
    auto *pstCtx = NewBlock<CFG_CMF_INFO_CTX>(pstLocal);
    if (!pstCtx)
        return Fail(CFG_ERR_MALLOC_FAILED, "CmfInfoCtx");
    pstCtx->pstReq = pstCtx->pstCurReq = pstReq;
    pstCtx->puiParas = auiPara;
    pstCtx->uiDebugType = uiDebugType;
    pstCtx->uiDone = 1;
    pstCtx->uiFile = FILE_CLOSED;
    stQuery.pstCtx = pstCtx;
    stQuery.usSessionId = usSessionId;
    stQuery.uiTransNo = MsgTransNo(pstReq);
    return CFG_OK;
}

// ---- The first answer

uint32_t CFG_FirstQueryCmfInfo(DMS_MSG *, CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (pstCtx->uiDebugType == CFG_BOX_ALL_STATE)
        return CFG_OK;
    if (pstCtx->uiDebugType == CFG_DBG_TYPE_STARTUP_INFO && CMF_GetDebugInfoSize(CFG_DBG_TYPE_STARTUP_INFO) == 0) {
        uint32_t uiNum = 0;
        Report(CFG_RestoreStartupInfo(&uiNum, pstLocal), "RestoreStartupInfo");
    }
    const uint32_t uiRet = CFG_DBG_FormatCmfInfo(pstCtx, pstLocal);
    Msg rsp(pstCtx->pstRsp);
    pstCtx->pstRsp = nullptr;
    if (uiRet || !rsp)
        return uiRet;
    if (!pstCtx->uiDone) {
        const int32_t iSize = CMF_FSize(pstCtx->szFile);
        if (iSize < 0)
            return Fail(PLT_ERR_NO_FILE, "FSize");
        pstCtx->uiFileSize = static_cast<uint32_t>(iSize);
        if (uint32_t uiAsked = AskForMore(pstCtx->uiFileSize, rsp.get()))
            return uiAsked;
    }
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_DBG_FormatCmfInfo(CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *)
{
    const uint32_t uiType = pstCtx->uiDebugType;
    CMF_DEBUG_INFO *pstInfo = CMF_GetDebugInfo(uiType);
    if (!pstInfo || !pstInfo->pfnFormat || !pstInfo->uiMaxNum)
        return CFG_OK;
    if (uint32_t uiRet = KEL_MutexLock(pstInfo->stMutex))
        return Fail(uiRet, "MutexLock");
    const uint32_t uiRet =
        pstInfo->pfnFormat(uiType, pstCtx, APPCFG_DBG_DebugInfoWrite, pstCtx->pstReq, pstCtx->puiParas);
    PLT_MutexUnlock(pstInfo->stMutex);
    CloseFile(*pstCtx);
    return uiRet ? Fail(uiRet, "pfnFormat") : CFG_OK;
}

// ---- Pieces of a long text

uint32_t CFG_MidQueryCmfInfo(DMS_MSG *pstReq, CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (uint32_t uiRet = CFG_MidQueryInitCmfInfo(pstCtx, pstLocal))
        return uiRet;
    const Chunk chunk = NextChunk(*pstCtx);
    if (chunk.uiLen) {
        const int32_t iRead = KEL_VFS_Read(static_cast<int32_t>(pstCtx->uiFile), chunk.pcTarget, chunk.uiLen);
        if (iRead < 0 || static_cast<uint32_t>(iRead) != chunk.uiLen)
            return Fail(PLT_ERR_SHORT_READ, "ReadCmfInfo");
        if (chunk.puiLenField)
            *chunk.puiLenField = chunk.uiLen;
    }
    return CFG_MidQueryCmfInfoRsp(pstReq, pstCtx, chunk.uiLen, pstLocal, ppstRsp);
}

uint32_t CFG_MidQueryInitCmfInfo(CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *)
{
    if (pstCtx->uiFileSize < pstCtx->uiSent)
        return Fail(CFG_ERR_PARA_INVALID, "uiFileSize");
    if (pstCtx->uiFile == FILE_CLOSED) {
        const int32_t iFile = CMF_FOpen(pstCtx->szFile, PLT_OPEN_READ, nullptr, READ_MODE);
        if (iFile < 0)
            return Fail(PLT_ERR_NO_FILE, "FOpen");
        pstCtx->uiFile = static_cast<uint32_t>(iFile);
    }
    CFG_CMF_INFO_REC &stRec = pstCtx->stRec;
    memset(stRec.szBody, 0, sizeof(stRec.szBody));
    memset(stRec.szHeading, 0, sizeof(stRec.szHeading));
    memset(stRec.szClosing, 0, sizeof(stRec.szClosing));
    stRec.uiHeadingLen = stRec.uiClosingLen = 0;
    return CFG_OK;
}

uint32_t CFG_MidQueryCmfInfoRsp(DMS_MSG *pstReq, CFG_CMF_INFO_CTX *pstCtx, uint32_t uiChunk, CFG_LOCAL_DATA *,
                                DMS_MSG **ppstRsp)
{
    Msg rsp;
    if (uint32_t uiRet = BeginAnswer(pstReq, rsp))
        return uiRet;
    if (uiChunk) {
        const uint32_t uiRet = CMF_AddRec(rsp.get(), &pstCtx->stRec, sizeof(pstCtx->stRec), CFG_CMF_INFO_CLASS);
        if (uiRet > PLT_QUERY_LAST_THAT_FITS)
            return Fail(uiRet, "AddRec");
        pstCtx->uiSent += uiChunk;
    }
    pstCtx->uiDone = uiChunk == 0 || pstCtx->uiSent >= pstCtx->uiFileSize;
    if (!pstCtx->uiDone)
        if (uint32_t uiRet = AskForMore(pstCtx->uiFileSize, rsp.get()))
            return uiRet;
    *ppstRsp = rsp.release();
    return CFG_OK;
}

// ---- The end

uint32_t CFG_QueryCmfInfoAfter(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!*ppstRsp) {
        CFG_FreeCmfInfo(pstLocal);
        return AnswerEmpty(pstReq, uiRet, ppstRsp);
    }
    CFG_CMF_INFO_CTX &stCtx = *pstLocal->stDebug.stCmfInfo.pstCtx;
    stCtx.pstReq = stCtx.pstCurReq = nullptr; // they end with the request
    stCtx.puiParas = nullptr;
    if (uiRet || stCtx.uiDone || CFG_QueryCmfInfoTimeOut(pstLocal))
        CFG_FreeCmfInfo(pstLocal);
    return uiRet;
}

uint32_t CFG_QueryCmfInfoTimeOut(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_INFO_QUERY &stQuery = pstLocal->stDebug.stCmfInfo;
    stQuery.stTimer.stPara.uiEvt = CFG_TIMER_QUERY_APPDB_TABLE;
    stQuery.stTimer.stPara.ullOwner = stQuery.usSessionId;
    return Report(CFG_RelTimerStart(&stQuery.stTimer.hTimer, pstLocal->CompHandle, CFG_CMF_INFO_IDLE_MS,
                                    &stQuery.stTimer.stPara, 0, 0, CFG_TIMER_ONCE, pstLocal),
                  "RelTimerStart");
}

uint32_t CFG_QueryAppdbTableInfoTimeoutProc(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstPara->ullOwner)
        return Fail(CFG_ERR_PARA_INVALID, "AppdbTableTimeout");
    if (pstLocal->stDebug.stCmfInfo.usSessionId == pstPara->ullOwner)
        CFG_FreeCmfInfo(pstLocal);
    return CFG_OK;
}

void CFG_FreeCmfInfo(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_INFO_QUERY &stQuery = pstLocal->stDebug.stCmfInfo;
    stQuery.usSessionId = CFG_SESSION_NONE;
    if (!stQuery.pstCtx)
        return;
    CloseFile(*stQuery.pstCtx);
    DeleteFile(*stQuery.pstCtx);
    StopTimer(stQuery, pstLocal);
    DMS_MsgFree(stQuery.pstCtx->pstRsp);
    FreeBlock(stQuery.pstCtx);
    stQuery.pstCtx = nullptr;
}
