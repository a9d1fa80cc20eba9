/*
 * Turns a failed edit request into a trace record and passes it on to the alarm and log side. The
 * insert function locates the block where the request began and, if it can, the object being
 * worked on, and copies operation, class and leading fields of each into one record. That record
 * is stored, summarised for PADS when an edit context exists, and logged when its result is not
 * zero. The formatter later prints the stored records, oldest first. The copied fields use a
 * shorter layout than the block, so writer and readers of that layout must change together.
 */
#include "debug/trace/edit_error_trace.h"

#include <algorithm>

#include "commit/edit/edit_config.h"
#include "debug/alarm/health_record.h"
#include "debug/log_id.h"
#include "debug/trace_record.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "session/session.h"

namespace
{

constexpr uint32_t DIAG_SYSTEM_EDIT_ERROR = 0x0815105D;
// Keeps the top two bits of the low byte: a transaction type of 0xC3 is recorded as 0xC0.
constexpr uint8_t EDIT_MODE_BITS = 0xC0;
// A block's usLen leaves out its first 4 bytes, so a block with usLen 28 ends at offset 32.
constexpr uint32_t OBJ_HEAD = sizeof(DEP_OBJ_BLOCK), UNCOUNTED = 4;

// In a block, and in the record: {u16 number; u16 length; value}.
struct FieldHead {
    uint16_t usFieldId;
    // Present in the block but dropped in the record, which leaves more of the 32 bytes for
    // values.
    uint8_t aucType[4];
    uint16_t usLen;
};
// Heads are copied bytewise out of the block, so the compiler may not add padding: 2 + 4 + 2 must
// stay 8.
static_assert(sizeof(FieldHead) == 8);
constexpr uint32_t RECORD_HEAD = 4;

// Where the request began, and what it was at when it failed; the second may be null.
struct Objects {
    // Points into the request and is not owned, so it must not be used after the message is gone.
    const CFG_CFGI_BLOCK *pstStart = nullptr;
    DEP_OBJ_CB stCurrent{};
};

uint32_t FindObjects(const DMS_MSG *pstMsg, const CFG_EDIT_CONTEXT *pstEdit, Objects &stObjects,
                     CFG_LOCAL_DATA *pstLocal)
{
    // Without a context, without a current object, or with the root as the current object, the
    // failure belongs to the starting block and no second object is looked for.
    const bool bAtStart = !pstEdit || pstEdit->uiCurObjId == 0 || pstEdit->uiCurObjId == pstEdit->uiRootObjId;
    // usCmdNum counts from 1 and blocks from 0, so command 3 means block 2. The test for 0 keeps
    // the subtraction from wrapping to 65535.
    const uint16_t usIndex = bAtStart || pstEdit->usCmdNum == 0 ? 0 : pstEdit->usCmdNum - 1;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (uint32_t uiRet = CFG_GetBlockHeader(pstMsg, usIndex, &pstBlock))
        return uiRet;
    if (!pstBlock)
        return CFG_ERR_PARA_INVALID;
    stObjects.pstStart = pstBlock;
    if (bAtStart)
        return CFG_OK;
    DEP_OBJ_CB stObj{};
    // The object is accepted only if the lookup leads to the same block that the edit context
    // holds; otherwise stCurrent stays empty. A failed lookup is reported but does not cost the
    // record, which still has its starting block.
    if (uint32_t uiRet = DEP_ObjCBGetThisObjRec(CfgiHead(pstMsg)->usSessionId, pstEdit->uiCurObjId, &stObj, pstLocal))
        Fail(uiRet, "GetThisObj");
    else if (stObj.pstBlock && stObj.pstBlock == pstEdit->stCurObj.pstBlock)
        stObjects.stCurrent = stObj;
    return CFG_OK;
}

void Describe(const CFG_CFGI_BLOCK *pstBlock, uint16_t &usOptype, uint32_t &uiClassId, uint8_t (&aucData)[32])
{
    DEP_OBJ_BLOCK stHead{}; // a block that is no object may be shorter
    // Copies no more than the block has: with usLen 6 that is at most 10 bytes, and the rest of
    // stHead stays zero.
    memcpy(&stHead, pstBlock, std::min<size_t>(sizeof(stHead), pstBlock->usLen + UNCOUNTED));
    usOptype = stHead.usOptType;
    uiClassId = stHead.uiClassId;
    // The returned position is not needed here. If nothing is copied, aucData keeps the zeros that
    // the caller's new record started with.
    CFG_DBG_GetObjDataFromBlock(pstBlock, aucData, sizeof(aucData));
}

uint32_t VirtualSystemOf(const CFG_EDIT_CONTEXT &stEdit, uint16_t usSessionId)
{
    // The context's own value wins; CFG_EDIT_NO_VR means that it has none. Then the session's
    // value is used, or 0 if the session no longer exists.
    if (stEdit.uiCurVrId != CFG_EDIT_NO_VR)
        return stEdit.uiCurVrId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return pstSession ? pstSession->uiVrId : 0;
}

uint32_t Log(uint32_t uiType, const CFG_EDIT_ERROR_REC &stRec, const CFG_LOCAL_DATA *pstLocal)
{
    char szText[512];
    snprintf_truncated_s(szText, sizeof(szText),
                         "TransNo=0x%x, SsnID=0x%x, EditRunTime:%s, EditMode=0x%x, "
                         "RetCode=0x%08x, OrgClassId=0x%x, OrgOptype=0x%x, CurClassId=0x%x, CurOptype=0x%x.",
                         stRec.TransNo, stRec.SsnID, TimeText(stRec.EditRunTime).szText, stRec.EditMode, stRec.RetCode,
                         stRec.OrgClassId, stRec.OrgOptype, stRec.CurClassId, stRec.CurOptype);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_EDIT_ERROR, "%d%s", uiType, szText);
    CFG_SESSION_CB *pstSession = nullptr;
    // The session is needed just to decide about the second line, so a failure here comes after
    // the first line is already written.
    if (uint32_t uiRet = DEP_GetSession(stRec.SsnID, &pstSession))
        return Fail(uiRet, "GetSession");
    // Errors in the system's reserved sessions are logged once more under an identifier of their
    // own, except for the kind that builds the running configuration.
    if (CFG_IsSysResvSession(pstSession) && SessionKind(*pstSession) != CFG_SSN_KIND_BUILDRUN)
        SSP_DiagLog(pstLocal->ThisCid, DIAG_SYSTEM_EDIT_ERROR, "%u%s", uiType, szText);
    return CFG_OK;
}

struct ClassName {
    char szText[16] = "";
    explicit ClassName(uint32_t uiClassId)
    {
        if (uint32_t uiRet = MIM_LIB_GetClassNameByCid(uiClassId, szText, sizeof(szText), g_pstCfgThis)) {
            // The failed call may have left part of a name, so the text is emptied before it can
            // be printed.
            szText[0] = '\0';
            CFG_DEBUG("MIM_GetSysClassInfo return 0x%x, CID 0x%x\r\n", uiRet, uiClassId);
        }
    }
};

} // namespace

uint32_t CFG_DBG_InsertOneEditConfigErrRec(uint32_t uiType, void *pvData, uintptr_t uResult, uintptr_t uEdit)
{
    CFG_LOCAL_DATA *pstLocal = g_pstCfgThis;
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    const auto *pstEdit = reinterpret_cast<const CFG_EDIT_CONTEXT *>(uEdit);
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "EditConfigErr");
    Objects stObjects;
    if (uint32_t uiRet = FindObjects(pstMsg, pstEdit, stObjects, pstLocal))
        return uiRet;
    // Starts as zeros, so the Cur fields read 0 when no current object was found.
    CFG_EDIT_ERROR_REC stRec{};
    stRec.EditRunTime = Now();
    stRec.TransNo = MsgTransNo(pstMsg);
    stRec.SsnID = CfgiHead(pstMsg)->usSessionId;
    stRec.EditMode = CfgiHead(pstMsg)->usTransType & EDIT_MODE_BITS;
    stRec.RetCode = static_cast<uint32_t>(uResult);
    Describe(stObjects.pstStart, stRec.OrgOptype, stRec.OrgClassId, stRec.OrgData);
    if (const DEP_OBJ_BLOCK *pstCurrent = stObjects.stCurrent.pstBlock)
        Describe(reinterpret_cast<const CFG_CFGI_BLOCK *>(pstCurrent), stRec.CurOptype, stRec.CurClassId,
                 stRec.CurData);
    const uint32_t uiStored = StoreRecord(uiType, stRec);
    if (pstEdit) {
        // PADS takes one class and operation. The current object is preferred as the closer one to
        // the failure; a class of 0 means there is none, and the starting block's pair is used.
        CFG_PADS_EDIT_REC stPads{stRec.CurClassId ? stRec.CurClassId : stRec.OrgClassId,
                                 stRec.CurClassId ? stRec.CurOptype : stRec.OrgOptype, stRec.RetCode};
        CMF_InsertPadsInfo(CFG_PADS_EDIT_ERROR, &stPads, 0, VirtualSystemOf(*pstEdit, stRec.SsnID), pstLocal);
    }
    const uint32_t uiLogged = stRec.RetCode ? Log(uiType, stRec, pstLocal) : CFG_OK;
    // Logging is tried even if storing failed. When both fail, the caller gets the storing error.
    return uiStored ? uiStored : uiLogged;
}

const uint8_t *CFG_DBG_GetObjDataFromBlock(const CFG_CFGI_BLOCK *pstBlock, uint8_t *pucData, uint32_t uiSize)
{
    if (!pstBlock || !pucData)
        return nullptr;
    const auto *pucBlock = reinterpret_cast<const uint8_t *>(pstBlock);
    // Both lengths are widened to 32 bits here, so a usLen of 65535 gives 65539 and does not wrap.
    const uint32_t uiEnd = pstBlock->usLen + UNCOUNTED;
    DEP_OBJ_BLOCK stHead;
    if (uiEnd < sizeof(stHead))
        return nullptr;
    memcpy(&stHead, pucBlock, sizeof(stHead));
    uint32_t uiAt = OBJ_HEAD, uiUsed = 0;
    // For a password class no byte reaches pucData; the returned position is that of the first
    // field.
    if (CFG_IsPassWordTypeByCid(stHead.uiClassId, g_pstCfgThis))
        return pucBlock + uiAt;
    while (uiAt + sizeof(FieldHead) < uiEnd && uiUsed < uiSize) {
        FieldHead stField;
        // Copied instead of cast, because a value of odd length leaves the next head at an
        // unaligned address.
        memcpy(&stField, pucBlock + uiAt, sizeof(stField));
        // Fields are taken whole or not at all. With 32 bytes, a value of 10 uses 14; a following
        // value of 20 would need 24 more, making 38, so the loop ends. The first test keeps a
        // wrong length from reading past the block.
        if (uiAt + sizeof(stField) + stField.usLen > uiEnd || uiUsed + RECORD_HEAD + stField.usLen > uiSize)
            break;
        memcpy(pucData + uiUsed, &stField.usFieldId, sizeof(stField.usFieldId));
        memcpy(pucData + uiUsed + sizeof(stField.usFieldId), &stField.usLen, sizeof(stField.usLen));
        memcpy(pucData + uiUsed + RECORD_HEAD, pucBlock + uiAt + sizeof(stField), stField.usLen);
        uiUsed += RECORD_HEAD + stField.usLen;
        uiAt += sizeof(stField) + stField.usLen;
    }
    return pucBlock + uiAt;
}

uint32_t CFG_DBG_FormatAllEditConfigErrRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                           const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The edit-config error from cfg: \r\n",
        "TransNo     SsnID       EditRunTime                        EditMode    RetCode     OrgClassName    OrgClassId "
        " "
        "OrgOptype   CurClassName    CurClassId  CurOptype   OrgData                               CurData             "
        "                  \r\n",
        [&] {
            OldestFirst<const CFG_EDIT_ERROR_REC>(uiType, [&](const CFG_EDIT_ERROR_REC &stRec) {
                // ClassName and TimeColumn are temporaries that last until the call returns, which
                // is long enough for their text to be printed.
                output.Line("0x%08x 0x%08x %s 0x%08x 0x%08x %-16s 0x%08x 0x%08x %-16s 0x%08x  0x%08x ", stRec.TransNo,
                            stRec.SsnID, TimeColumn(stRec.EditRunTime).szText, stRec.EditMode, stRec.RetCode,
                            ClassName(stRec.OrgClassId).szText, stRec.OrgClassId, stRec.OrgOptype,
                            ClassName(stRec.CurClassId).szText, stRec.CurClassId, stRec.CurOptype);
                PrintData(output, stRec.OrgData);
                output.Line("0x");
                PrintData(output, stRec.CurData);
                output.Line("\r\n");
            });
        });
}
