#include "checkpoint/difference/difference_cursor.h"

#include <algorithm>
#include <string>
#include <utility>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/management_file.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/system/place.h"
#include "query/condition.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t SEARCHED_REVERSED = 2;

// One side of a comparison, where it is a file.
struct Slot {
    char (&acFile)[CFG_PATH_LEN];
    uint32_t &uiCrc;
};
Slot LeftOf(CFG_CFG_DIFF_CURSOR &stCursor)
{
    return {stCursor.acFileLeft, stCursor.uiCrcLeft};
}
Slot RightOf(CFG_CFG_DIFF_CURSOR &stCursor)
{
    return {stCursor.acFileRight, stCursor.uiCrcRight};
}

uint32_t Put(const CFG_CKP_INFO *pstCkp, Slot stSlot, std::source_location at = std::source_location::current())
{
    if (!pstCkp)
        return Fail(CFG_ERR_RESERVEDF, "pstCkpInfo", at);
    stSlot.uiCrc = pstCkp->stRec.uiCkpCrc;
    return Report(CFG_GetCkpFileName(pstCkp->stRec.uiCommitId, stSlot.acFile, sizeof(stSlot.acFile)), "GetCkpFileName",
                  at);
}

uint32_t PutAutomatic(uint32_t uiVsId, uint32_t uiCommitId, Slot stSlot, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_CycleCkp_GetFileNameAndCrcByCommitId(uiVsId, uiCommitId - CFG_CYCLE_CKP_BASE_NUM, stSlot.acFile,
                                                           &stSlot.uiCrc, pstLocal),
                  "GetAutoCkp");
}

uint32_t PutLabelled(const char *szLabel, uint32_t uiVsId, Slot stSlot, CFG_LOCAL_DATA *pstLocal)
{
    if (!*szLabel) // that of every checkpoint without one
        return Fail(CFG_ERR_RESERVEDF, "szLabel");
    if (const CFG_CKP_INFO *pstCkp = CFG_GetCurCkpByLabel(uiVsId, szLabel, CFG_CKP_LABEL_LEN, pstLocal))
        return Put(pstCkp, stSlot);
    return Report(CFG_CycleCkp_GetFileNameAndCrcByUserLabel(uiVsId, szLabel, stSlot.acFile, &stSlot.uiCrc, pstLocal),
                  "GetAutoCkp");
}

void CompareWithRunning(CFG_CFG_DIFF_CURSOR &stCursor)
{
    stCursor.uiDiffKind = CFG_DIFF_CKP_RUNNING;
    stCursor.uiWithRunning = 1;
}

CFG_CKP_INFO *FindNormal(const char *szLabel, const CFG_VS_CKP_CB &stCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCommitId = 0;
    if (CFG_CheckParseCommitLabel(szLabel, &uiCommitId, pstLocal))
        return nullptr;
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &stCkpCb.stNormalList, pstLocal);
    if (!pstCkp)
        Note("uiCommitId", uiCommitId);
    return pstCkp;
}

// ---- Files that an agent names ---------------------------------------------------------------------

// Whether the path lies in a folder of the session's own domain or in the board's temporary one.
bool IsOpenToDomain(uint32_t uiLrID, uint32_t uiVrID, const char *szPath)
{
    char szCheckpoints[CFG_PATH_LEN] = "", szBases[CFG_PATH_LEN] = "";
    CFG_GetTargetCkpFileFullPath(szCheckpoints, "*", uiVrID);
    CFG_GetTargetCkpMngFileFullPath(szBases, "*", uiVrID);
    return PLT_PathIn(szPath, {PLT_StartupPlace(uiLrID, uiVrID), szCheckpoints, szBases, PLT_PLACE_TEMPORARY});
}

// ---- Conditions ------------------------------------------------------------------------------------

class Filler
{
public:
    Filler(CFG_CFG_DIFF_CURSOR &stCursor, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
        : stCursor(stCursor), uiLrID(uiLrID), uiVrID(uiVrID), pstLocal(pstLocal)
    {
        CFG_CONFIG_POLICY_REC stPolicy{};
        Report(CFG_ConfigPolicyGet(&stPolicy, pstLocal), "ConfigPolicyGet");
        bLoginTips = stPolicy.uiFlags126 & CFG_POLICY_FLAG_LOGIN_TIPS;
    }

    uint32_t Apply(const QueryCondition &condition, CFG_VS_CKP_CB *pstCkpCb)
    {
        const std::string text = condition.Text();
        const char *szText = text.c_str();
        uint32_t uiNumber = 0, uiRet = CFG_OK;
        switch (condition.ucField) {
        case CFG_DIFF_COND_CKP:
            uiRet = CFG_CheckParseCommitLabel(szText, &uiNumber, pstLocal);
            return uiRet ? uiRet : CFG_GetCfgDiffCursorBySpeciCkp(uiNumber, &stCursor, pstCkpCb, pstLocal);
        case CFG_DIFF_COND_SINCE:
            return CFG_GetCfgDiffCursorByCommitLabel(szText, &stCursor, pstCkpCb, uiVrID, pstLocal);
        case CFG_DIFF_COND_LAST_NUM:
            uiRet = condition.Take(uiNumber);
            return uiRet ? uiRet : CFG_GetCfgDiffCursorByLastCkpNum(uiNumber, &stCursor, pstCkpCb, pstLocal);
        case CFG_DIFF_COND_RUNNING:
            return condition.Take(stCursor.uiWithRunning);
        case CFG_DIFF_COND_FILE_LEFT:
            return PutFile(szText, stCursor.acFileLeft);
        case CFG_DIFF_COND_FILE_RIGHT:
            return PutFile(szText, stCursor.acFileRight);
        case CFG_DIFF_COND_REVERSE:
            uiRet = condition.Take(uiNumber);
            stCursor.uiReverse = uiNumber == SEARCHED_REVERSED;
            return uiRet;
        case CFG_DIFF_COND_LABEL_LEFT:
            return CFG_GetCfgDiffCursorByUserLabel(szText, &stCursor, pstCkpCb, uiVrID, pstLocal);
        case CFG_DIFF_COND_LABEL_RIGHT:
            stCursor.uiDiffKind = CFG_DIFF_CKP_RUNNING;
            return PutLabelled(szText, uiVrID, RightOf(stCursor), pstLocal);
        case CFG_DIFF_COND_AFTER:
            return CFG_GetCfgDiffCursorByAftCommitLabelCond(szText, uiVrID, &stCursor, pstLocal);
        case CFG_DIFF_COND_ID_LEFT:
        case CFG_DIFF_COND_ID_RIGHT:
            return CFG_GetCfgDiffCursorByCommitID(szText, uiVrID, condition.ucField, &stCursor, pstLocal);
        default:
            if (condition.ucField == 0 || condition.ucField > CFG_DIFF_COND_ID_RIGHT)
                CFG_DEBUG("field %u not proc", condition.ucField);
            return CFG_OK;
        }
    }

private:
    uint32_t PutFile(const char *szName, char (&acFile)[CFG_PATH_LEN])
    {
        if (stCursor.uiDiffKind == CFG_DIFF_FILES_AS_GIVEN)
            return IsOpenToDomain(uiLrID, uiVrID, szName) ? CopyText(acFile, szName)
                                                          : Fail(CFG_ERR_FILENAME_INVALID, "FilePath");
        if (!PLT_IsOnePart(szName))
            return Fail(CFG_ERR_FILENAME_INVALID, "FileName");
        if (bLoginTips && DEP_VsLoginRiskSavTipsFlgGet(uiLrID, uiVrID) &&
            CFG_IsCurrStartupFile(uiLrID, uiVrID, szName, pstLocal))
            return Fail(CFG_INFO_UNSAFE_STARTUP, "IsCurrStartup");
        char szPath[CFG_PATH_LEN] = "";
        if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, ServingVs(uiLrID, uiVrID), szName, szPath, pstLocal))
            return Fail(uiRet, "MakeStartup");
        uint32_t uiExists = 0;
        if (uint32_t uiRet = CFG_IsFileExist(szPath, &uiExists, pstLocal))
            return Fail(uiRet, "IsFileExist");
        return uiExists ? CopyText(acFile, szPath) : Fail(CFG_ERR_FILE_IS_NOT_EXIST, "IsFileExist");
    }

    CFG_CFG_DIFF_CURSOR &stCursor;
    const uint32_t uiLrID, uiVrID;
    CFG_LOCAL_DATA *pstLocal;
    bool bLoginTips = false;
};

// A pair's half, or the side that is not the running configuration.
uint32_t PutCommit(CFG_CFG_DIFF_CURSOR &stCursor, const CFG_VS_CKP_CB &stCkpCb, const char *szLabel, bool bLeft,
                   CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CKP_INFO *pstCkp = FindNormal(szLabel, stCkpCb, pstLocal);
    if (!pstCkp)
        return Fail(CFG_ERR_RESERVEDF, "GetCurCkp");
    if (stCursor.uiWithRunning == 1) {
        stCursor.uiDiffKind = CFG_DIFF_CKP_RUNNING;
        (bLeft ? stCursor.acFileLeft : stCursor.acFileRight)[0] = '\0';
        return Put(pstCkp, bLeft ? RightOf(stCursor) : LeftOf(stCursor));
    }
    stCursor.uiDiffKind = CFG_DIFF_CKP_PAIRS;
    stCursor.uiPairNum = 1;
    CFG_DIFF_CKP_PAIR &stPair = stCursor.astCkpPair[0];
    (bLeft ? stPair.uiLeftCommitId : stPair.uiRightCommitId) = pstCkp->stRec.uiCommitId;
    (bLeft ? stPair.uiLeftCrc : stPair.uiRightCrc) = pstCkp->stRec.uiCkpCrc;
    return CFG_OK;
}

CFG_DIFF_CKP_PAIR PairOf(const CFG_CKP_INFO &stOlder, const CFG_CKP_INFO &stNewer)
{
    return {stOlder.stRec.uiCommitId, stOlder.stRec.uiCkpCrc, stNewer.stRec.uiCommitId, stNewer.stRec.uiCkpCrc};
}

} // namespace

// ---- The whole cursor ------------------------------------------------------------------------------

uint32_t CFG_GetCfgDiffCursorByCond(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_CFG_DIFF_CURSOR *pstCursor,
                                    uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstConds || !pstCursor || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DiffCursor");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    ReadCkpCbAgain(pstCkpCb, pstLocal);
    Filler filler(*pstCursor, uiLrID, uiVrID, pstLocal);
    for (uint32_t i = 0; i < uiNum; ++i) {
        QueryCondition condition;
        if (uint32_t uiRet = ReadCondition(pstConds, i, condition))
            return uiRet;
        if (uint32_t uiRet = filler.Apply(condition, pstCkpCb))
            return Fail(uiRet, "DiffCond");
    }
    return CFG_GetCfgDiffCursor4Ckp(pstConds, uiNum, pstCursor, pstCkpCb, pstLocal);
}

uint32_t CFG_GetCfgDiffCursor4Ckp(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_CFG_DIFF_CURSOR *pstCursor,
                                  CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    bool bLeft = false, bRight = false;
    for (uint32_t i = 0; i < uiNum; ++i) {
        QueryCondition condition;
        uint32_t uiRet = ReadCondition(pstConds, i, condition);
        if (uiRet == CFG_OK && condition.ucField == CFG_DIFF_COND_COMMIT_LEFT) {
            bLeft = true;
            uiRet = CFG_GetCfgDiffCommitLeft(pstCursor, pstCkpCb, condition.Text().c_str(), pstLocal);
        } else if (uiRet == CFG_OK && condition.ucField == CFG_DIFF_COND_COMMIT_RIGHT) {
            bRight = true;
            uiRet = CFG_GetCfgDiffCommitRight(pstCursor, pstCkpCb, condition.Text().c_str(), pstLocal);
        } else if (uiRet == CFG_OK) {
            CFG_DEBUG("field %u not proc", condition.ucField);
        }
        if (uiRet)
            return uiRet;
    }
    // The other half would name the checkpoint with the number 0.
    if (bLeft != bRight && pstCursor->uiWithRunning != 1)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "OneCommit");
    return CFG_OK;
}

uint32_t CFG_GetCfgDiffCursorByAllCkp(uint32_t uiVsId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiLatestNum,
                                      CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb || !pstCursor)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    ReadCkpCbAgain(pstCkpCb, pstLocal);
    if (uiLatestNum == 0)
        pstLocal->stCheckpoint.ucOnePhaseWarning = 1;
    const uint32_t uiCkpNum = pstCkpCb->stNormalList.uiCount;
    if (uiCkpNum == 0) {
        pstCursor->uiPairNum = 0;
        pstCursor->ucQueryState = CFG_DIFF_PAIR_DONE;
        pstCursor->uiHeadDue = 0;
        return CFG_OK;
    }
    const uint32_t uiPairNum = uiLatestNum ? uiLatestNum : std::min(uiCkpNum, CFG_DIFF_PAIR_NUM);
    if (uiPairNum > uiCkpNum || uiPairNum > CFG_DIFF_PAIR_NUM)
        return Fail(CFG_ERR_PARA_NULLPTR, "uiLatestNum");
    CFG_CKP_INFO *pstNewer = CFG_GetLastCkp(&pstCkpCb->stNormalList, pstLocal);
    for (uint32_t i = 0; i < uiPairNum; ++i) {
        CFG_CKP_INFO *pstOlder = CFG_GetPreCkpForDiff(pstNewer, pstCkpCb, pstLocal);
        if (!pstOlder)
            return Fail(CFG_ERR_PARA_NULLPTR, "GetPreCkp");
        pstCursor->astCkpPair[i] = PairOf(*pstOlder, *pstNewer);
        pstNewer = pstOlder;
    }
    pstCursor->uiPairNum = uiPairNum;
    pstCursor->uiNoMerge = 1;
    pstCursor->uiHeadDue = 1;
    return CFG_OK;
}

void CFG_CorrectDiffCursor(CFG_CFG_DIFF_CURSOR *pstCursor, CFG_LOCAL_DATA *)
{
    if (!pstCursor || !pstCursor->uiReverse)
        return;
    for (CFG_DIFF_CKP_PAIR &stPair : pstCursor->astCkpPair)
        stPair = {stPair.uiRightCommitId, stPair.uiRightCrc, stPair.uiLeftCommitId, stPair.uiLeftCrc};
    std::swap(pstCursor->acFileLeft, pstCursor->acFileRight);
    std::swap(pstCursor->uiCrcLeft, pstCursor->uiCrcRight);
}

// ---- One condition each ----------------------------------------------------------------------------

uint32_t CFG_GetCfgDiffCursorBySpeciCkp(uint32_t uiCommitId, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                        CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal);
    if (!pstCkp)
        return Fail(CFG_ERR_RESERVEDF, "GetCurCkp");
    const CFG_CKP_INFO *pstPre = CFG_GetPreCkpForDiff(pstCkp, pstCkpCb, pstLocal);
    if (!pstPre)
        return Fail(CFG_ERR_RESERVEDF, "GetPreCkp");
    pstCursor->uiPairNum = 1;
    pstCursor->astCkpPair[0] = PairOf(*pstPre, *pstCkp);
    return CFG_OK;
}

uint32_t CFG_GetCfgDiffCursorBySinceCkp(uint32_t uiCommitId, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                        CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal);
    if (!pstCkp)
        return Fail(CFG_ERR_RESERVEDF, "GetCurCkp");
    CompareWithRunning(*pstCursor);
    return Put(CFG_GetPreCkpForDiff(pstCkp, pstCkpCb, pstLocal), RightOf(*pstCursor));
}

uint32_t CFG_GetCfgDiffCursorByLastCkpNum(uint32_t uiNum, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                          CFG_LOCAL_DATA *pstLocal)
{
    const DLL_LIST &stList = pstCkpCb->stNormalList;
    if (stList.uiCount == 0)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetLastCkp");
    if (uiNum > stList.uiCount)
        return Fail(CFG_ERR_RESERVEDF, "GetCkpNumExt");
    CFG_CKP_INFO *pstCkp = CFG_GetLastCkp(&stList, pstLocal);
    for (uint32_t i = 0; i < uiNum && pstCkp; ++i)
        pstCkp = CFG_GetPreCkpForDiff(pstCkp, pstCkpCb, pstLocal);
    CompareWithRunning(*pstCursor);
    return Put(pstCkp, RightOf(*pstCursor));
}

uint32_t CFG_GetCfgDiffCursorByCommitLabel(const char *szLabel, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                           uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_CheckParseCommitLabel(szLabel, &uiCommitId, pstLocal))
        return uiRet;
    if (uiCommitId < CFG_CYCLE_CKP_BASE_NUM)
        return CFG_GetCfgDiffCursorBySinceCkp(uiCommitId, pstCursor, pstCkpCb, pstLocal);
    CompareWithRunning(*pstCursor);
    return PutAutomatic(uiVsId, uiCommitId, RightOf(*pstCursor), pstLocal);
}

uint32_t CFG_GetCfgDiffCursorByAftCommitLabelCond(const char *szLabel, uint32_t uiVsId, CFG_CFG_DIFF_CURSOR *pstCursor,
                                                  CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_CheckParseCommitLabel(szLabel, &uiCommitId, pstLocal))
        return uiRet;
    CompareWithRunning(*pstCursor);
    if (uiCommitId >= CFG_CYCLE_CKP_BASE_NUM)
        return PutAutomatic(uiVsId, uiCommitId, RightOf(*pstCursor), pstLocal);
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    return Put(CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal), RightOf(*pstCursor));
}

uint32_t CFG_GetCfgDiffCursorByCommitID(const char *szLabel, uint32_t uiVsId, uint8_t ucField,
                                        CFG_CFG_DIFF_CURSOR *pstCursor, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_CheckParseCommitLabel(szLabel, &uiCommitId, pstLocal))
        return uiRet;
    pstCursor->uiDiffKind = CFG_DIFF_TWO_CKP;
    const Slot stSlot = ucField == CFG_DIFF_COND_ID_LEFT ? LeftOf(*pstCursor) : RightOf(*pstCursor);
    return uiCommitId >= CFG_CYCLE_CKP_BASE_NUM ? PutAutomatic(uiVsId, uiCommitId, stSlot, pstLocal)
                                                : Put(CFG_GetCurCkp(uiVsId, uiCommitId, pstLocal), stSlot);
}

uint32_t CFG_GetCfgDiffCursorByUserLabel(const char *szLabel, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *,
                                         uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    pstCursor->uiDiffKind = CFG_DIFF_CKP_RUNNING;
    return PutLabelled(szLabel, uiVsId, LeftOf(*pstCursor), pstLocal);
}

uint32_t CFG_GetCfgDiffCommitLeft(CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb, const char *szLabel,
                                  CFG_LOCAL_DATA *pstLocal)
{
    return PutCommit(*pstCursor, *pstCkpCb, szLabel, true, pstLocal);
}

uint32_t CFG_GetCfgDiffCommitRight(CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb, const char *szLabel,
                                   CFG_LOCAL_DATA *pstLocal)
{
    return PutCommit(*pstCursor, *pstCkpCb, szLabel, false, pstLocal);
}

// ---- Checkpoints by number -------------------------------------------------------------------------

CFG_CKP_INFO *CFG_GetPreCkpForDiff(CFG_CKP_INFO *pstCkp, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkp || !pstCkpCb)
        return nullptr;
    if (pstCkp == CFG_GetFirstCkp(&pstCkpCb->stNormalList, pstLocal))
        return pstCkpCb->pstBase;
    CFG_CKP_INFO *pstPre = pstCkp == pstCkpCb->pstBase ? nullptr // stands in no list
                                                       : CFG_GetPreCkp(pstCkp, &pstCkpCb->stNormalList, pstLocal);
    if (!pstPre)
        Fail(CFG_ERR_RESERVEDF, "uiCommitId");
    return pstPre;
}

uint32_t CFG_GetCkpListByCommitID(uint16_t usSessionId, uint32_t uiCommitId, CFG_CKP_INFO **ppstCkp,
                                  CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NOT_FOUND = 1;
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCbBySsnId(usSessionId, pstLocal);
    if (!pstCkpCb || !ppstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetVsCkpCb");
    *ppstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal);
    if (!*ppstCkp)
        *ppstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stLabelList, pstLocal);
    return *ppstCkp ? CFG_OK : NOT_FOUND;
}

uint32_t CFG_CheckParseCommitLabel(const char *szLabel, uint32_t *puiCommitId, CFG_LOCAL_DATA *)
{
    if (!szLabel || !CFG_IsDigitString(szLabel))
        return Fail(CFG_ERR_RESERVEDF, "IsDigitString");
    return KEL_StrToUint32(szLabel, puiCommitId) ? Fail(CFG_ERR_RESERVEDF, "StrToUint32") : CFG_OK;
}

uint32_t CFG_GetCommitTimeString(char **pszTime, const CFG_REC_TIME *pstTime, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t DATE_AND_TIME = 17;
    *pszTime = nullptr;
    if (uint32_t uiRet =
            SYS_DataType_FormatOut(pstLocal->stHead.pvMem, DATE_AND_TIME, pstTime, sizeof(*pstTime), pszTime))
        CFG_DEBUG("\r\n\r\nAn error occurred! File: %s, Line: %d, ErrNo: 0x%08x.", __FILE__, __LINE__, uiRet);
    return CFG_OK;
}
