/*
 * Finds the control block of a domain in the list kept in the local data, and answers questions
 * from what that block holds. Nearly all functions go through one search, which takes a test and
 * returns the first block that passes; they differ in whether they ask for the exact domain, the
 * logical system or the virtual system that serves it. The rest deals with the start of a domain:
 * where its configuration came from, how its startup file is copied and how its recovery went.
 */
#include "frame/state/domain.h"

#include "file/startup/vs_startup_copy.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t RESTORED_FROM_RELDB = 2; // uiRestoreType: the running database itself
// The highest result that is kept as given, and also the value that a reset puts in.
constexpr uint8_t RECOVER_RESULT_MAX = 8;
constexpr uint8_t RECOVER_RESULT_OTHER = 5;
constexpr uint8_t RECOVER_TYPE_RESET = 3;
constexpr uint32_t RESTORED_FROM_NULL = 9;

// The first control block for which the question is answered with yes, or null.
template <class Match> CFG_VR_CTRL_CB *FindDomain(const CFG_LOCAL_DATA *pstLocal, Match match)
{
    if (pstLocal)
        for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            if (match(stVrCb))
                return &stVrCb;
    return nullptr;
}

} // namespace

CFG_VR_CTRL_CB *CFG_GetRealVrCtrlCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return FindDomain(pstLocal,
                      [&](const CFG_VR_CTRL_CB &stVrCb) { return stVrCb.uiLrID == uiLrID && stVrCb.uiVrID == uiVrID; });
}

// The second parameter is ignored: the block of the logical system is that of its virtual system
// 0.
CFG_VR_CTRL_CB *CFG_GetLrCtrlCB(uint32_t uiLrID, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, 0, pstLocal);
    if (!pstVrCb)
        CFG_DEBUG("Lr%u-Vr%u is not exist.\r\n", uiLrID, 0);
    return pstVrCb;
}

// With uiVsMode 0 every virtual system leads to the block of virtual system 0; otherwise the one
// that serves it is looked up.
CFG_VR_CTRL_CB *CFG_GetVrCtrlCBByMode(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetRealVrCtrlCB(uiLrID, pstLocal && pstLocal->uiVsMode ? ServingVs(uiLrID, uiVrID) : 0, pstLocal);
}

uint32_t CFG_MakeDomainMagicID(uint32_t uiLrID, uint16_t usVrID, uint32_t *puiMagicID, CFG_LOCAL_DATA *)
{
    if (!puiMagicID)
        return Fail(CFG_ERR_PARA_NULLPTR, "MakeDomainMagicID");
    *puiMagicID = ((uiLrID & 0xFFFF) << 16 | usVrID) + CFG_DOMAIN_MAGIC_BASE;
    return CFG_OK;
}

// Looks through the blocks of all logical systems. The other virtual system's number is written
// only when one is found, and the pointer for it may be null.
bool CFG_IsOtherVsChangeLsConfig(uint32_t uiVrID, uint32_t *puiOtherVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstOther = FindDomain(pstLocal, [&](const CFG_VR_CTRL_CB &stVrCb) {
        return stVrCb.uiVrID != 0 && stVrCb.uiVrID != uiVrID && stVrCb.uiVsChangeLsConfig;
    });
    if (pstOther && puiOtherVrID)
        *puiOtherVrID = pstOther->uiVrID;
    return pstOther != nullptr;
}

void CFG_ResetVsChangeLsConfig(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal))
        pstVrCb->uiVsChangeLsConfig = 0;
}

// Despite the name, the choice is by virtual system: one matching block in any logical system is
// enough for a yes.
bool CFG_IsRestoredFromDbByLr(CFG_LOCAL_DATA *pstLocal, uint32_t uiVrID)
{
    return FindDomain(pstLocal, [&](const CFG_VR_CTRL_CB &stVrCb) {
        return stVrCb.uiVrID == uiVrID &&
               (CFG_IsDbFile(stVrCb.LsStartupFile, pstLocal) || CFG_IsDatFile(stVrCb.LsStartupFile, pstLocal));
    });
}

uint32_t CFG_IsNullOrBuildrunStart(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiFlag, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb || !puiFlag)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetVrCtrlCB");
    *puiFlag = !CFG_IsDatFile(pstVrCb->LsStartupFile, pstLocal);
    return CFG_OK;
}

// Looks at the component's own global data and not at the argument, and there at the first block
// of virtual system 0.
bool CFG_IsCanUseRelDbStarup(CFG_LOCAL_DATA *)
{
    const CFG_VR_CTRL_CB *pstOwn =
        FindDomain(g_pstCfgThis, [](const CFG_VR_CTRL_CB &stVrCb) { return stVrCb.uiVrID == 0; });
    return pstOwn && pstOwn->uiRestoreType == RESTORED_FROM_RELDB;
}

// Copies for each logical system that has this virtual system. The first failure ends the run,
// leaving later ones uncopied; if no block matches, the result is still CFG_OK.
uint32_t CFG_CopyStartupFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CopyStartupFile");
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.uiVrID != uiVrID)
            continue;
        if (!DEP_VsCommCBGet(stVrCb.uiLrID, uiVrID))
            return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsCommCBGet");
        bool bRelDb = CFG_IsCanUseRelDbStarup(pstLocal);
        uint32_t uiRet =
            bRelDb ? CFG_CopyStartupFileFromRelDB(&stVrCb, pstLocal) : CFG_CopyStartupFileFromDat(&stVrCb, pstLocal);
        if (uiRet)
            return Fail(uiRet, bRelDb ? "CpStartRelDB" : "CpStartDat");
    }
    return CFG_OK;
}

// The result points into the control block itself, so changes through it take effect there and it
// must not be freed.
CFG_RECOVER_INFO *CFG_GetVsRecoverInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    return pstVrCb ? &pstVrCb->stRecover : nullptr;
}

void CFG_InitVsRecoverInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb) {
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVr");
        return;
    }
    pstVrCb->stRecover.ucType = RECOVER_TYPE_RESET;
    pstVrCb->stRecover.ucResult = RECOVER_RESULT_MAX;
    pstVrCb->stRecover.uiFromText = 0;
    // From here on CFG_IsCanUseRelDbStarup says no for virtual system 0 of the component's own
    // data, until a restore sets the type to 2.
    pstVrCb->uiRestoreType = RESTORED_FROM_NULL;
    pstVrCb->VsRestoreResultBeforeDefTxt = RECOVER_RESULT_MAX;
}

uint32_t CFG_SetVsRecoverRst(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVr");
    // Results 0 to 8 are stored unchanged; 9 and above become 5.
    pstVrCb->stRecover.ucResult = uiResult <= RECOVER_RESULT_MAX ? uiResult : RECOVER_RESULT_OTHER;
    return CFG_OK;
}
