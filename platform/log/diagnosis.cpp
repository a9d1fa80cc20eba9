// Diagnosis for the object-edit engine, generic debug queries, dumps of object trees.
#include <cstring>

#include "platform/log/log_text.h"
#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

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

struct GenericDebug {
    GENDBG_INIT init;
};

// One element of a debug source, as the answer carries it.
struct Element {
    uint32_t source, length;
    uint8_t bytes[1000];
};

using FirstElement = void (*)(void **block, uint32_t *length, CFG_LOCAL_DATA *local);
using NextElement = void (*)(void **block, uint32_t *length, void *previous, uint32_t fromPrevious,
                             CFG_LOCAL_DATA *local);

constexpr uint8_t MSG_TYPE_QUERY = 3;

void DumpNodes(const CMF_MOTREE *tree, const CMF_MONODE *parent, int depth)
{
    for (const CMF_MONODE *node = PLT_MOTreeNext(tree, parent, nullptr); node;
         node = PLT_MOTreeNext(tree, parent, node)) {
        uint16_t id = 0;
        uint8_t kind = 0;
        uint32_t value = 0;
        const void *data = nullptr;
        if (PLT_MOTreeNodeGet(node, &id, &kind, &value, &data) != 0)
            continue;
        CMF_Debug("%*sid=%u kind=%u value=%u", depth * 2, "", id, kind, value);
        DumpNodes(tree, node, depth + 1);
    }
}

} // namespace

void CMF_DBG_DumpObjTree(const void *pstTree)
{
    if (pstTree && CMF_LOG_ON(8))
        DumpNodes(static_cast<const CMF_MOTREE *>(pstTree), nullptr, 0);
}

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

uint32_t GENDBG_Initialize(const GENDBG_INIT *pstInit, void **phGendbg)
{
    static GenericDebug debug;
    if (!pstInit || !phGendbg)
        return PLT_ERR_NULL;
    debug.init = *pstInit;
    *phGendbg = &debug;
    return 0;
}

bool GENDBG_IsGendbgQueryMsg(const DMS_MSG *pstMsg)
{
    CMF_ATOM *atom = nullptr;
    return pstMsg && CMF_GetMsgType(pstMsg) == MSG_TYPE_QUERY && CMF_GetNextAtom(pstMsg, &atom) == 0 && atom &&
           atom->usLen >= sizeof(atom->uiClassId) && atom->uiClassId == PLT_GENDBG_CLASS;
}

uint32_t GENDBG_ProcessQueryMsg(uint32_t uiSenderCid, const DMS_MSG *pstMsg, void *hGendbg)
{
    if (!pstMsg || !hGendbg)
        return PLT_ERR_NULL;
    CMF_ATOM *atom = nullptr;
    CMF_FLD_DESC field{};
    const uint8_t *value = nullptr;
    if (uint32_t ret = CMF_GetNextAtom(pstMsg, &atom))
        return ret;
    if (CMF_GetTblFldCond(atom, 0, &field, &value) != 0 || field.usFieldLen < 4)
        return PLT_ERR_DAMAGED;
    uint32_t number = 0;
    memcpy(&number, value, sizeof(number));

    const GENDBG_INIT &init = static_cast<GenericDebug *>(hGendbg)->init;
    const GENDBG_SOURCE *source = nullptr;
    for (uint32_t n = 0; n < init.uiTableSize / sizeof(GENDBG_SOURCE); ++n)
        if (init.pstTable[n].uiSource == number)
            source = &init.pstTable[n];
    if (!source || !source->pfnFirst)
        return PLT_ERR_NOT_FOUND;

    DMS_MSG *rsp = nullptr;
    uint32_t ret = CMF_CreateMsg(pstMsg, 3, &rsp);
    ret = ret ? ret : CMF_AddQueryRec(rsp, 0);
    void *block = nullptr;
    uint32_t length = 0;
    if (ret == 0)
        reinterpret_cast<FirstElement>(source->pfnFirst)(&block, &length, init.pstLocal);
    while (ret == 0 && block) {
        Element element{number, length, {}};
        memcpy(element.bytes, block, std::min<size_t>(length, sizeof(element.bytes)));
        ret = CMF_AddRec(rsp, &element, sizeof(element), PLT_GENDBG_CLASS);
        if (ret != 0 || !source->pfnNext)
            break;
        void *previous = block;
        reinterpret_cast<NextElement>(source->pfnNext)(&block, &length, previous, 1, init.pstLocal);
    }
    if (ret > 1) {
        DMS_MsgFree(rsp);
        return ret;
    }
    return CMF_SndMsg(uiSenderCid, rsp);
}
