// Runs diagnostic commands of the platform's and of the edit's own libraries as debug displays.
#include "commit/obj/container.h"
#include "debug/display/dump.h"
#include "debug/trace_record.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t SHOW_ALL = 6;

// Whether there is anything to run it with; *puiRet says what the display returns if not.
bool IsReady(const TraceOutput &output, const uint32_t *puiWords, uint32_t *puiRet)
{
    *puiRet = CFG_ERR_BASE;
    if (!output)
        return false;
    if (!g_pstCfgThis || !puiWords) {
        *puiRet = Fail(CFG_ERR_PARA_NULLPTR, "Diagnosis");
        return false;
    }
    return true;
}

} // namespace

uint32_t CFG_DBG_FormatCfgDbgData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *puiWords)
{
    uint32_t uiRet = CFG_OK;
    if (!IsReady({pvOutput, pfnPrint}, puiWords, &uiRet))
        return uiRet;
    PUB_DIAG_ARG stArg{{puiWords[3], puiWords[4]}};
    return PubDiagLibShow(g_pstCfgThis->stCommit.stObjEdit.pvPubLib, pfnPrint, pvOutput, &stArg, SHOW_ALL);
}

uint32_t CFG_DBG_FormatSopDbgData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *puiWords)
{
    uint32_t uiRet = CFG_OK;
    if (!IsReady({pvOutput, pfnPrint}, puiWords, &uiRet))
        return uiRet;
    PUB_DIAG_ARG stArg{{puiWords[0], puiWords[1]}};
    const PUB_DIAG_FUNC pfnShow = PubSopDbgDiagGet(puiWords[1]);
    return pfnShow ? pfnShow(g_pstCfgThis->stCommit.stObjEdit.pvPubLib, pfnPrint, pvOutput, &stArg) : CFG_OK;
}

uint32_t CFG_DBG_FormatCfgEditConfigData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                         const uint32_t *puiWords)
{
    uint32_t uiRet = CFG_OK;
    if (!IsReady({pvOutput, pfnPrint}, puiWords, &uiRet))
        return uiRet;
    PUB_DIAG_ARG stArg{{puiWords[0], puiWords[1]}};
    CFG_DIAG_FN *pfnShow = CfgSopDbgDiagGet(puiWords[1]);
    return pfnShow ? pfnShow(g_pstCfgThis, pfnPrint, pvOutput, &stArg) : CFG_OK;
}
