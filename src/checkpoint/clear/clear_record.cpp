/*
 * Keeps the text that tells how the latest clear of each interface went, and turns a clear action
 * from a message into a command line record or an inner configuration message. The texts lie in
 * the stRsltList of the virtual system's clear handle, which the result functions look up by
 * virtual system. A clear first calls CFG_ClearPartCfgInitResult, which stores the interface name
 * in the handle and adds the record; the lock and end functions then replace its text, and
 * CFG_ClearPartCfgRsltBackup copies it to the standby. The end and backup steps find the record
 * through the handle's name, so they depend on that first call. Both outgoing forms are built from
 * the same action record, each leaving out the fields it has no place for.
 */
#include "checkpoint/clear/clear_record.h"

#include <algorithm>

#include "backup/tell_standby.h"
#include "backup/type/checkpoint_type.h"
#include "checkpoint/clear/clear_pass.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "query/inner/inner_config.h"
#include "session/session.h"

namespace
{

constexpr char TEXT_ACCEPTED[] = "There is no clear interface configuration operation since system startup.";
constexpr char TEXT_BUSY[] = "System is busy, please try later.";
constexpr char TEXT_LOCKED[] = "Error: The configuration is locked by other user. [Session ID = %d]";
constexpr char TEXT_REMAINS[] =
    "Some configurations were not cleared in the lastest clear interface configuration operation.";
constexpr char TEXT_SUCCESS[] = "The latest clear interface configuration operation is successful.";
constexpr char TEXT_FAILED[] = "The latest clear interface configuration operation is failed.";
constexpr char OPERATION_END[] = "Clear interface configuration finish";

// Takes a record that may be null, so the deleting functions can pass a failed search straight in.
// The node must leave the list before its memory is freed, or the list would keep a dangling link.
void Remove(DLL_LIST &stList, CFG_CLEAR_IF_CFG_RSLT *pstRslt)
{
    if (!pstRslt)
        return;
    PLT_ListRemove(&stList, &pstRslt->stNode);
    FreeBlock(pstRslt);
}

// What ends a clear says for its interface; null: the text stays.
const char *EndText(uint32_t uiRet, CFG_CLEAR_PART_CB *pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The order of the tests matters: an error wins over everything, then a clear with nothing
    // left to continue counts as successful. With work left, pass 2 gives TEXT_REMAINS, while pass
    // 1 gives null because another pass may still settle the outcome.
    if (uiRet)
        return TEXT_FAILED;
    if (!CFG_IsContinueClearPartCfg(pstHandle, pstLocal))
        return TEXT_SUCCESS;
    return pstHandle->uiPassNum == 2 ? TEXT_REMAINS : nullptr;
}

} // namespace

// Returns a pointer into the atom's own data, so it must not be used after the message is gone. A
// record longer than the structure is accepted, a shorter one is not.
const CFG_CLEAR_IF_CFG_ACTION *ClearActionOf(const CMF_ATOM *pstAtom)
{
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (CMF_GetRecData(pstAtom, &pvRec, &uiLen) || !pvRec || uiLen < sizeof(CFG_CLEAR_IF_CFG_ACTION))
        return nullptr;
    const auto *pstAction = static_cast<const CFG_CLEAR_IF_CFG_ACTION *>(pvRec);
    // Demanding a terminator within the 65 bytes lets later code treat szIfName as a string and
    // copy the whole array without looking for its end again.
    return memchr(pstAction->szIfName, '\0', sizeof(pstAction->szIfName)) ? pstAction : nullptr;
}

void LogClearProgress(uint32_t uiVsId, uint16_t usSessionId, const char *szProgress, const char *szOperation)
{
    constexpr uint32_t LEVEL = 3, KIND = 2;
    CMF_Debugging(LEVEL, KIND, "info", "VrID=0x%x SsnId=0x%x Progress=%s Operation=%s.", uiVsId, usSessionId,
                  szProgress, szOperation);
}

// ---- The results ---------------------------------------------------------------------------------------

uint32_t CFG_ClearPartCfgAddRsltRec(uint32_t uiVsId, const char *szIfName, const char *szText, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVsId, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    Block<CFG_CLEAR_IF_CFG_RSLT> rslt(NewBlock<CFG_CLEAR_IF_CFG_RSLT>(pstLocal));
    if (!rslt)
        return Fail(CFG_ERR_MALLOC_FAILED, "ClearIfCfgRslt");
    if (uint32_t uiRet = CopyText(rslt->acIfName, szIfName))
        return Fail(uiRet, "acIfName");
    if (uint32_t uiRet = CopyText(rslt->acRsltText, szText))
        return Fail(uiRet, "acRsltText");
    // The old record of the same interface goes only after the new one is complete, so a failed
    // allocation or copy leaves the earlier text in place. It also keeps one record for each name
    // and moves a repeated interface to the tail as the newest.
    CFG_ClearPartCfgDelRsltRecByIfName(uiVsId, szIfName, pstLocal);
    // From here the list owns the record; until the release, an early return frees it.
    PLT_ListAddTail(&pstHandle->stRsltList, &rslt.release()->stNode);
    return CFG_OK;
}

// Adds a record and then trims the list. With 10 records, a new name makes 11 and the oldest is
// dropped; a name already present is replaced, so the count stays at 10 and nothing else goes. One
// removal is enough as long as the list was within the limit before.
uint32_t CFG_ClearPartCfgAddRealRsltRec(uint32_t uiVsId, const char *szIfName, const char *szText,
                                        CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_ClearPartCfgAddRsltRec(uiVsId, szIfName, szText, pstLocal))
        return Fail(uiRet, "AddClearIfCfgRsltRec");
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVsId, pstLocal);
    if (pstHandle->stRsltList.uiCount > CFG_CLEAR_RSLT_NUM)
        CFG_ClearPartCfgDelRsltRec(uiVsId, pstLocal);
    return CFG_OK;
}

// Searches from the oldest record by exact, case-sensitive comparison. The result still belongs to
// the list and dies with the next deletion or replacement of that interface.
CFG_CLEAR_IF_CFG_RSLT *CFG_ClearPartCfgGetRsltRecByIfName(uint32_t uiVsId, const char *szIfName,
                                                          CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVsId, pstLocal);
    if (!pstHandle || !szIfName)
        return nullptr;
    for (CFG_CLEAR_IF_CFG_RSLT &stRslt : ListOf<CFG_CLEAR_IF_CFG_RSLT>(pstHandle->stRsltList))
        if (strcmp(stRslt.acIfName, szIfName) == 0)
            return &stRslt;
    return nullptr;
}

// Changes the text in place, so the record keeps its age in the list. An interface without a
// record is not an error: nothing is added and CFG_OK comes back.
uint32_t CFG_ClearPartCfgUpdateRsltRec(uint32_t uiVsId, const char *szIfName, const char *szText,
                                       CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_CLEAR_IF_CFG_RSLT *pstRslt = CFG_ClearPartCfgGetRsltRecByIfName(uiVsId, szIfName, pstLocal))
        CopyText(pstRslt->acRsltText, szText);
    return CFG_OK;
}

uint32_t CFG_ClearPartCfgDelRsltRecByIfName(uint32_t uiVsId, const char *szIfName, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVsId, pstLocal))
        Remove(pstHandle->stRsltList, CFG_ClearPartCfgGetRsltRecByIfName(uiVsId, szIfName, pstLocal));
    return CFG_OK;
}

// New records are appended at the tail, so the head is the one to drop when the list is over its
// limit.
uint32_t CFG_ClearPartCfgDelRsltRec(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVsId, pstLocal))
        Remove(pstHandle->stRsltList, ListHead<CFG_CLEAR_IF_CFG_RSLT>(pstHandle->stRsltList));
    return CFG_OK;
}

// ---- Their texts -----------------------------------------------------------------------------------------

uint32_t CFG_ClearPartCfgInitResult(uint32_t, uint32_t uiVrID, uint16_t usSessionId, const char *szIfName,
                                    CFG_LOCAL_DATA *pstLocal)
{
    CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    // The name goes into the handle first because CFG_ClearPartCfgSetRslt and
    // CFG_ClearPartCfgRsltBackup later search for the record by this copy and not by a parameter.
    if (uint32_t uiRet = CopyText(pstHandle->acIfName, szIfName))
        return Fail(uiRet, "acIfName");
    if (uint32_t uiRet = CFG_ClearPartCfgAddRealRsltRec(uiVrID, szIfName, TEXT_ACCEPTED, pstLocal))
        return Fail(uiRet, "ClearIfCfgRsltRec");
    LogClearProgress(uiVrID, usSessionId, TEXT_ACCEPTED, "Clear interface configuration.");
    return CFG_OK;
}

uint32_t CFG_ClearPartCfgLockResult(uint32_t uiLockRet, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                    const CFG_CLEAR_IF_CFG_ACTION *pstAction, CFG_LOCAL_DATA *pstLocal)
{
    // Sized like the record's text field, so whatever snprintf leaves here, cut or not, fits when
    // it is copied into the record.
    char szText[sizeof(CFG_CLEAR_IF_CFG_RSLT::acRsltText)];
    snprintf(szText, sizeof(szText), "%s", TEXT_BUSY);
    if (uiLockRet == CFG_ERR_OTHER_USER_LOCK) {
        const CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
        // Leaving here keeps the record's former text, since the update comes further down.
        if (!pstVrCb)
            return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetVrCtrl");
        snprintf(szText, sizeof(szText), TEXT_LOCKED, pstVrCb->stCfgLock.usLockRDBSsnID);
    }
    // The name comes from the action, not from the handle. The progress line below carries the
    // busy text even when the record names the locking session.
    CFG_ClearPartCfgUpdateRsltRec(uiVrID, pstAction->szIfName, szText, pstLocal);
    LogClearProgress(uiVrID, usSessionId, TEXT_BUSY, OPERATION_END);
    return CFG_OK;
}

// Writes the outcome of a pass. A failed clear is logged, but the return value tells whether the
// text was handled, not whether the clear succeeded. With uiRet 0, work left and uiPassNum 1,
// EndText gives null and the record stays untouched.
uint32_t CFG_ClearPartCfgSetRslt(uint32_t uiRet, CFG_CLEAR_PART_CB *pstHandle, uint32_t uiVsId,
                                 CFG_LOCAL_DATA *pstLocal)
{
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    if (uiRet) {
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "Vs %u clear ifname %s cfg finish is not successful.",
                                 uiVsId, pstHandle->acIfName);
        Fail(uiRet, "clearrsltfail.");
    }
    const char *szText = EndText(uiRet, pstHandle, pstLocal);
    if (!szText)
        return CFG_OK;
    LogClearProgress(uiVsId, pstHandle->usWorksession, szText, OPERATION_END);
    return CFG_ClearPartCfgUpdateRsltRec(uiVsId, pstHandle->acIfName, szText, pstLocal);
}

uint32_t CFG_ClearPartCfgRsltBackup(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, CFG_CLEAR_PART_CB *pstHandle,
                                    CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstHandle || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    const CFG_CLEAR_IF_CFG_RSLT *pstRslt = CFG_ClearPartCfgGetRsltRecByIfName(uiVsId, pstHandle->acIfName, pstLocal);
    // Without a record there is nothing for the standby to copy, which is not a failure.
    if (!pstRslt)
        return CFG_OK;
    CFG_BAK_CLEARIF_RSLT stRec{};
    // Both text arrays must match in size because they are copied whole, terminators included. A
    // change to either structure stops the build here instead of reading or writing past an array.
    static_assert(sizeof(stRec) == 200 && sizeof(stRec.szIfName) == sizeof(pstRslt->acIfName) &&
                  sizeof(stRec.szResult) == sizeof(pstRslt->acRsltText));
    stRec.uiVrID = uiVsId;
    memcpy(stRec.szIfName, pstRslt->acIfName, sizeof(stRec.szIfName));
    memcpy(stRec.szResult, pstRslt->acRsltText, sizeof(stRec.szResult));
    return TellStandby(CFG_BAKEVT_CLEAR_IF_RSLT, &stRec, pstLocal, pstContext->usSessionId);
}

// ---- The command ---------------------------------------------------------------------------------------

uint32_t CFG_MakeSendCliClearCmdInfo(DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint16_t usSessionId,
                                     CFG_CLI_CLEAR_CMD_INFO **ppstCmd, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t KIND = 6;
    *ppstCmd = nullptr;
    // The block is held locally until both filling steps succeed. On an early return it is freed
    // and the caller sees the null set above, never a half-filled command.
    Block<CFG_CLI_CLEAR_CMD_INFO> cmd(NewBlock<CFG_CLI_CLEAR_CMD_INFO>(pstLocal));
    if (!cmd)
        return Fail(CFG_ERR_MALLOC_FAILED, "ClearCmdInfo");
    if (uint32_t uiRet = CFG_GetClearCfgFieldVauleFromMsg(pstReq, pstAtom, cmd.get(), pstLocal))
        return Fail(uiRet, "GetClearCfg");
    cmd->uiReserved = 1;
    cmd->uiKind = KIND;
    if (uint32_t uiRet = CFG_SetUserLevelInfoFromSessionInfo(usSessionId, cmd.get(), pstLocal))
        return Fail(uiRet, "SetUserLevel");
    *ppstCmd = cmd.release();
    return CFG_OK;
}

// Copies the fields that both records share. The action's uiValue4080, uiValue4084 and interface
// name have no counterpart in the command and stay behind.
uint32_t CFG_GetClearCfgFieldVauleFromMsg(DMS_MSG *, CMF_ATOM *pstAtom, CFG_CLI_CLEAR_CMD_INFO *pstCmd,
                                          CFG_LOCAL_DATA *)
{
    const CFG_CLEAR_IF_CFG_ACTION *pstAction = ClearActionOf(pstAtom);
    if (!pstAction)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "GetRecData");
    pstCmd->uiValue0 = pstAction->uiValue0;
    pstCmd->uiValue4 = pstAction->uiValue4;
    memcpy(pstCmd->aucData8, pstAction->aucData8, sizeof(pstCmd->aucData8));
    pstCmd->uiValue72 = pstAction->uiValue72;
    pstCmd->uiValue76 = pstAction->uiValue76;
    memcpy(pstCmd->aucData80, pstAction->aucData80, sizeof(pstCmd->aucData80));
    return CFG_OK;
}

uint32_t CFG_SetUserLevelInfoFromSessionInfo(uint16_t usSessionId, CFG_CLI_CLEAR_CMD_INFO *pstCmd, CFG_LOCAL_DATA *)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    // One decision serves all four identity fields, so a level of one user is not mixed with the
    // group of another. The name below is taken from aucUserName in either case.
    const bool bOrigin = CFG_IsOrgSessionRecorded(pstSession); // the user in whose name the session works
    pstCmd->uiUserLevel = bOrigin ? pstSession->uiOrgUserLevel : pstSession->uiUserLevel;
    pstCmd->uiLocalUserId = bOrigin ? pstSession->uiOrgLocalUserId : pstSession->uiLocalUserId;
    pstCmd->uiFileAuthorType = bOrigin ? pstSession->uiOrgFileAuthorType : pstSession->uiFileAuthorType;
    pstCmd->uiUserGroupId = bOrigin ? pstSession->uiOrgUserGroupId : pstSession->uiUserGroupId;
    const char *szName = pstSession->aucUserName;
    const size_t ulLen = strnlen(szName, sizeof(pstSession->aucUserName));
    // 85 of the 86 bytes, which leaves the last one for the terminator. The memcpy writes none
    // itself, so szUserName must already be zero when the command arrives here.
    constexpr size_t ROOM = sizeof(pstCmd->szUserName) - 1;
    memcpy(pstCmd->szUserName, szName, std::min(ulLen, ROOM));
    if (ulLen > ROOM)
        CFG_DEBUG("The user name of session %u is cut to %zu characters.", usSessionId, ROOM);
    return CFG_OK;
}

// ---- The action as configuration of our own -----------------------------------------------------------------

uint32_t CFG_SendClearIfCfgInnerConfig(uint32_t uiVsId, uint16_t usSessionId, const CFG_CLEAR_IF_CFG_ACTION *pstAction,
                                       CFG_LOCAL_DATA *pstLocal)
{
    // Must equal the number of members in CFG_CLEAR_IF_CFG_INNER: five plain values, aucData80 and
    // szIfName. The action's aucData8 and uiValue4080 are not part of it.
    constexpr uint32_t FIELD_NUM = 7;
    Block<CFG_CLEAR_IF_CFG_INNER> inner(NewBlock<CFG_CLEAR_IF_CFG_INNER>(pstLocal));
    if (!inner)
        return Fail(CFG_ERR_MALLOC_FAILED, "mallocclearifcfg");
    inner->uiValue0 = pstAction->uiValue0;
    inner->uiValue4 = pstAction->uiValue4;
    inner->uiValue72 = pstAction->uiValue72;
    inner->uiValue76 = pstAction->uiValue76;
    memcpy(inner->aucData80, pstAction->aucData80, sizeof(inner->aucData80));
    inner->uiValue4084 = pstAction->uiValue4084;
    memcpy(inner->szIfName, pstAction->szIfName, sizeof(inner->szIfName));
    const uint32_t uiRet = CFG_SendClearIfCfgInnerConfigMsg(CFG_CLASS_CLEAR_FOR, sizeof(*inner), inner.get(), FIELD_NUM,
                                                            uiVsId, usSessionId, pstLocal);
    return uiRet ? Fail(uiRet, "ClearIfCfgInner") : CFG_OK;
}

uint32_t CFG_SendClearIfCfgInnerConfigMsg(uint32_t uiClassId, uint32_t uiLen, const void *pvRec, uint32_t uiFieldNum,
                                          uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    DMS_MSG *pstMsg = nullptr;
    if (uint32_t uiRet = CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, pstLocal->ThisCid, &pstMsg))
        return Fail(uiRet, "InnerInitMsg");
    // Owns the message from here on, so a failure to add the block or the atom frees it on return.
    Msg msg(pstMsg);
    CMF_SetInitReq(pstMsg);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(pstMsg);
    // The transaction number is stored with its bytes reversed, unlike the other header fields,
    // which are stored as they are. Code that compares it with a number of its own has to take
    // that into account.
    stHead.uiTransNo = __builtin_bswap32(uiTransNo);
    stHead.usSessionId = usSessionId;
    stHead.uiLrID = pstLocal->uiLrID;
    stHead.uiVrID = uiVsId;
    stHead.uiSenderId = pstLocal->ThisCid;
    const uint32_t auiDomain[] = {pstLocal->uiLrID, uiVsId};
    uint32_t uiRet = CMF_AddBlock(pstMsg, CFG_BLOCK_INNER_DOMAIN, sizeof(auiDomain), auiDomain);
    if (uiRet == CFG_OK)
        uiRet = CMF_AddAtom(pstMsg, CFG_ATOM_ACTION, uiClassId, uiLen, pvRec, uiFieldNum);
    if (uiRet)
        return Fail(uiRet, "InnerAddAton");
    // The release comes before the result is known: ownership passes to CMF_SndMsg, and this
    // function does not free the message after a failed send.
    if ((uiRet = CMF_SndMsg(pstLocal->ThisCid, msg.release())))
        return Fail(uiRet, "InnerCMF_SndMsg");
    CFG_DEBUG("Send a inner config to CFG, ClassID = 0x%08x\r\n", uiClassId);
    return CFG_OK;
}
