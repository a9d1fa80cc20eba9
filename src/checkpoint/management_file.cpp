#include "checkpoint/management_file.h"

#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/local_data.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t TRACE_RESTORE = 0; // kind of a record of checkpoint management
constexpr uint32_t DETACHED = 1;

} // namespace

uint32_t CFG_RestoreAllCkpCB(uint32_t uiActive, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.uiVrID && CFG_VsModeGet(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal) != DETACHED)
            continue;
        if (uint32_t uiRet = CFG_RestoreCkpCB(uiActive, stVrCb.uiVrID, pstLocal))
            Fail(uiRet, "RestCkpCb");
        CMF_InsertDebugInfo(CFG_DBG_TYPE_CKP_MNG, pstLocal, stVrCb.uiVrID, TRACE_RESTORE);
    }
    return CFG_OK;
}
