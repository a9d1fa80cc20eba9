#include "file/background_save.h"

#include "file/inner_transaction.h"
#include "frame/domain.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/local_data.h"
#include "platform/depository/virtual_system.h"
#include "platform/system/startup.h"
#include "vs/config_restore.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t RISK_SAVES_MOST = 121; // a virtual system whose saves always fail ends the chain, too
constexpr uint32_t POLICY_RISK_SAVE = 0x40;
constexpr uint32_t ALL_VS = UINT32_MAX;
constexpr uint32_t VS_RUNNING = 1;
constexpr uint32_t NAME_SIZE = 128;

// Whether the virtual system runs and its users are warned that its startup file is out of date.
// Without such a file nothing can be saved, and there is nothing to warn of.
bool NeedsRiskSave(uint32_t uiLrID, uint32_t uiVrID, char (&szFile)[NAME_SIZE], CFG_LOCAL_DATA *pstLocal)
{
    if (DEP_VsStateGet(uiLrID, uiVrID) != VS_RUNNING || !DEP_VsLoginRiskSavTipsFlgGet(uiLrID, uiVrID))
        return false;
    szFile[0] = 0;
    if (CFG_GetCurrStartupFile(uiLrID, uiVrID, szFile, pstLocal) == CFG_OK && *szFile)
        return true;
    DEP_VsLoginRiskSavTipsFlgSet(uiLrID, uiVrID, 0);
    CFG_BakOneVsLoginRiskTipsFlg(uiLrID, uiVrID, 0, CFG_SESSION_NONE, pstLocal);
    return false;
}

// The next virtual system to save, with its file; none leaves the record's name empty.
void ChooseRiskSave(uint32_t uiWanted, CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    char szFile[NAME_SIZE] = "";
    auto Take = [&](uint32_t uiLrID, uint32_t uiVrID) {
        if (!NeedsRiskSave(uiLrID, uiVrID, szFile, pstLocal))
            return false;
        pstRec->uiVrId = uiVrID;
        return CopyText(pstRec->szFileName, szFile) == CFG_OK;
    };
    if (uiWanted != ALL_VS || !pstLocal->uiVsMode) {
        Take(pstLocal->uiLrID, uiWanted == ALL_VS ? 0 : uiWanted);
        return;
    }
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (Take(stVrCb.uiLrID, stVrCb.uiVrID))
            return;
}

} // namespace

void CFG_CycleStartRiskAutoSaveForVsCurStartupFile(void *pvPrivate, DMS_MSG **, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_RISK_SAVE_PARA> pstPara(static_cast<CFG_RISK_SAVE_PARA *>(pvPrivate));
    if (!pstPara)
        return;
    if (pstPara->uiCount >= RISK_SAVES_MOST)
        return Note("RiskSavAutoStop", pstPara->uiCount);
    if (!(pstLocal->stPolicy.uiFlags126 & POLICY_RISK_SAVE))
        return Note("RiskSavPolicyOff");

    CFG_SAVE_REC stRec{};
    stRec.ucSaveType = CFG_SAVE_RISK;
    Note("PreRiskSav", pstPara->uiVrID);
    ChooseRiskSave(pstPara->uiVrID, &stRec, pstLocal);
    if (!*stRec.szFileName)
        return Note("NoNeedVsRiskSav", pstPara->uiVrID);

    pstPara->uiCount++;
    const uint32_t uiRet = CFG_StartSaveMtnTransWithPrivate(&stRec, CFG_CycleStartRiskAutoSaveForVsCurStartupFile,
                                                            pstPara.get(), pstLocal);
    Note("VsRiskSavStart", uiRet);
    if (uiRet == CFG_OK)
        pstPara.release(); // the save's end comes back with it
}
