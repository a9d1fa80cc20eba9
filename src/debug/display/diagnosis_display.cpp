/*
 * Passes debug commands on to diagnostic routines, which print through the same pfnPrint and
 * pvOutput. Each entry point checks the output and the command words first, then packs two of the
 * words into a PUB_DIAG_ARG. Two of them use the second word to find the routine as well.
 */
#include "debug/display/diagnosis_display.h"

#include "commit/obj/container.h"
#include "debug/trace_record.h"
#include "frame/state/local_data.h"
#include "platform/helpers/edit_library.h"

namespace
{

constexpr uint32_t SHOW_ALL = 6;

uint32_t CheckCommand(const TraceOutput &output, const uint32_t *puiWords)
{
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    // CheckDump comes first, so a bad output is reported ahead of missing words.
    return puiWords ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "Diagnosis");
}

} // namespace

uint32_t CFG_DBG_FormatCfgDbgData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *puiWords)
{
    if (uint32_t uiRet = CheckCommand({pvOutput, pfnPrint}, puiWords))
        return uiRet;
    // Reads words 3 and 4, so the caller has to supply at least five words here; the other two
    // commands read words 0 and 1.
    PUB_DIAG_ARG stArg{{puiWords[3], puiWords[4]}};
    return PubDiagLibShow(g_pstCfgThis->stCommit.stObjEdit.pvPubLib, pfnPrint, pvOutput, &stArg, SHOW_ALL);
}

uint32_t CFG_DBG_FormatSopDbgData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *puiWords)
{
    if (uint32_t uiRet = CheckCommand({pvOutput, pfnPrint}, puiWords))
        return uiRet;
    PUB_DIAG_ARG stArg{{puiWords[0], puiWords[1]}};
    const PUB_DIAG_FUNC pfnShow = PubSopDbgDiagGet(puiWords[1]);
    // A command number without a routine prints nothing and counts as success.
    return pfnShow ? pfnShow(g_pstCfgThis->stCommit.stObjEdit.pvPubLib, pfnPrint, pvOutput, &stArg) : CFG_OK;
}

uint32_t CFG_DBG_FormatCfgEditConfigData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                         const uint32_t *puiWords)
{
    if (uint32_t uiRet = CheckCommand({pvOutput, pfnPrint}, puiWords))
        return uiRet;
    PUB_DIAG_ARG stArg{{puiWords[0], puiWords[1]}};
    CFG_DIAG_FN *pfnShow = CfgSopDbgDiagGet(puiWords[1]);
    return pfnShow ? pfnShow(g_pstCfgThis, pfnPrint, pvOutput, &stArg) : CFG_OK;
}
