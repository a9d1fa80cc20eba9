#include "platform/helpers/edit_library.h"

#include "platform/log/log_text.h"

using namespace plt;

namespace
{

struct Command {
    std::string module;
    CFG_LOCAL_DATA *local;
    PUB_DIAG_ROW row;
};

struct PubLib {
    PUB_LIB_PARA para;
    std::vector<Command> commands;
};

} // namespace

void *BdataLibInit(const BDATA_LIB_PARA *pstPara)
{
    // One library for the process: the component makes it at each construction.
    static BDATA_LIB_PARA library;
    if (!pstPara || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    library = *pstPara;
    return &library;
}

void *BdataTrcGet(void *hBdata)
{
    return hBdata;
}

bool BdataTrcIsEnable(void *hTrace, uint32_t uiLevel)
{
    return hTrace && uiLevel <= g_stCmfLogger.uiVTraceLevel;
}

void BdataTrcRecord(void *hTrace, uint32_t uiLevel, const char *szFile, const char *szFunc, uint32_t uiLine,
                    const char *szFormat, ...)
{
    if (!BdataTrcIsEnable(hTrace, uiLevel))
        return;
    va_list args;
    va_start(args, szFormat);
    std::string text = FormatPrintf(szFormat, args);
    va_end(args);
    Write({.sink = PLT_SINK_TRACE, .level = uiLevel, .file = szFile, .func = szFunc, .line = uiLine}, text);
}

void BdataTrcFileFlush(void *, uint32_t)
{
    SyncLog();
}

void *PubLibInit(const PUB_LIB_PARA *pstPara)
{
    static PubLib library;
    if (!pstPara || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    library = {*pstPara, {}};
    return &library;
}

uint32_t PubLibMemIDGet(void *hPubLib)
{
    return hPubLib ? static_cast<PubLib *>(hPubLib)->para.uiMemPt : 0;
}

void *PubLibSysLogGet(void *hPubLib)
{
    return hPubLib;
}

void PubSysExcDetail(void *, const char *szFile, const char *szFunc, uint32_t uiLine, const char *szFormat, ...)
{
    va_list args;
    va_start(args, szFormat);
    std::string text = FormatPrintf(szFormat, args);
    va_end(args);
    Write({.sink = PLT_SINK_REPORT, .level = 2, .item = "Exception", .file = szFile, .func = szFunc, .line = uiLine},
          text);
}

uint32_t PubDiagFuncReg(void *hPubLib, CFG_LOCAL_DATA *pstLocal, const char *szModule, uint32_t uiNum,
                        const PUB_DIAG_ROW *pstRows)
{
    if (!hPubLib || !pstRows)
        return PLT_ERR_NULL;
    for (uint32_t n = 0; n < uiNum; ++n)
        static_cast<PubLib *>(hPubLib)->commands.push_back({szModule ? szModule : "", pstLocal, pstRows[n]});
    return 0;
}

void PubDiagPrintHeader(CMF_DBG_PRINT pfnPrint, void *pOutput, const char *szTitle)
{
    if (pfnPrint)
        pfnPrint(1, pOutput, "\r\n======== %s ========\r\n", szTitle ? szTitle : "");
}

void PubDiagPrintFooter(CMF_DBG_PRINT pfnPrint, void *pOutput)
{
    if (pfnPrint)
        pfnPrint(1, pOutput, "========================\r\n");
}

uint32_t PubDiagLibShow(void *hPubLib, CMF_DBG_PRINT pfnPrint, void *pOutput, PUB_DIAG_ARG *pstArg, uint32_t)
{
    if (!hPubLib || !pfnPrint || !pstArg)
        return PLT_ERR_NULL;
    const std::vector<Command> &commands = static_cast<PubLib *>(hPubLib)->commands;
    uint32_t wanted = pstArg->auiWord[0];
    if (wanted == 0) {
        for (size_t n = 0; n < commands.size(); ++n)
            pfnPrint(1, pOutput, "%zu %s %s\r\n", n + 1, commands[n].module.c_str(), commands[n].row.szCommand);
        return 0;
    }
    if (wanted > commands.size())
        return PLT_ERR_ARGUMENT;
    const Command &command = commands[wanted - 1];
    PUB_DIAG_ARG argument{{pstArg->auiWord[1], 0}};
    return command.row.pfnFunc(command.local, pfnPrint, pOutput, &argument);
}

PUB_DIAG_FUNC PubSopDbgDiagGet(uint32_t)
{
    return nullptr;
}
