/*
 * Keeps two kinds of trace records, one for generators and one for consumers, and prints them
 * together with the registries. Registration gives the debug frame one row for each kind, holding
 * its insert and format callbacks. The functions that take single values build a record on the
 * stack and pass it on through Insert, while the insert callbacks take a finished record and pass
 * it on through Store. Each format callback prints its status tree first and leaves the data tree
 * and the stored records to ShowRest.
 */
#include "rdm/trace.h"

#include <algorithm>

#include "debug/trace_record.h"
#include "frame/state/local_data.h"
#include "rdm/registry.h"

namespace
{

constexpr char RULE[] = "-------------------------------------------------------------------------------\r\n";

// Takes the record by value, so that the time and the data can be filled in here. The return value
// is CFG_OK on every path, so a caller cannot tell from it whether the record was kept.
uint32_t Insert(uint32_t uiType, RDM_DBG_REC stRec, uint16_t usRecLen, const void *pvRec)
{
    stRec.stTime = Now();
    // Clips to the 32 bytes of aucData: a record of 100 bytes leaves its first 32, one of 8 bytes
    // leaves the other 24 at the zeros that both callers set.
    if (pvRec)
        memcpy(stRec.aucData, pvRec, std::min<size_t>(usRecLen, sizeof(stRec.aucData)));
    CMF_InsertDebugInfo(uiType, &stRec, 0, 0);
    return CFG_OK;
}

// The length is fixed, so pvData must point to a whole RDM_DBG_REC; only null is refused.
uint32_t Store(uint32_t uiType, const void *pvData)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "RdmTraceRec");
    return CMF_InsertOneDebugInfoNode(uiType, pvData, sizeof(RDM_DBG_REC));
}

// Rec is not checked against the tree, so the caller must name the type that its nodes have. The
// next node is looked up from the current one after the visit, so fnVisit must not free or unlink
// it.
template <class Rec, class Visit> void Each(const RDM_REGISTRY &stRegistry, Visit fnVisit)
{
    for (void *pvNode = KEL_AVL3_First(&stRegistry.stTree, &stRegistry.stInfo); pvNode;
         pvNode = KEL_AVL3_Next(&stRegistry.stTree, pvNode, &stRegistry.stInfo))
        fnVisit(*static_cast<const Rec *>(pvNode));
}

// What a display shows below the statuses: the classes of each component, and the records.
struct Sections {
    const char *szData, *szTrace, *szColumns;
};
template <class Data>
void ShowRest(const TraceOutput &output, uint32_t uiType, const Sections &stSections, const RDM_REGISTRY &stData)
{
    output.Line("\r\n%s%s\r\nCompId          ClassId  \r\n%s", RULE, stSections.szData, RULE);
    Each<Data>(stData,
               [&](const Data &stNode) { output.Line("0x%08x      0x%08x  \r\n", stNode.CompId, stNode.ClassId); });
    // The joined string lives only until the end of this statement.
    output.Head((std::string("\r\n") + RULE + stSections.szTrace + " \r\n" + RULE).c_str());
    output.Head(stSections.szColumns);
    OldestFirst<const RDM_DBG_REC>(uiType, [&](const RDM_DBG_REC &stRec) {
        // The 16-bit session and operation are widened to eight digits like the rest, so session 5
        // shows as 0x00000005. The closing 0x belongs to the bytes that PrintData appends.
        output.Line("%s0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x", TimeColumn(stRec.stTime).szText,
                    stRec.uiTransNo, stRec.usSsnID, stRec.uiCompId, stRec.usOperation, stRec.uiClassId, stRec.uiResult);
        PrintData(output, stRec.aucData);
        output.Line("\r\n");
    });
    output.Line("%s", TRACE_BANNER.szEnd);
}

} // namespace

uint32_t RDM_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *)
{
    const CFG_DEBUG_TYPE_REG_ROW astRow[] = {
        {.uiType = RDM_DBG_GENERATOR,
         .uiMaxNum = RDM_DBG_MAX_NUM,
         .pfnInsert = RDM_DBG_InsertGeneratorInfo,
         .pfnFormat = RDM_DBG_FormatGeneratorInfo},
        {.uiType = RDM_DBG_CONSUMER,
         .uiMaxNum = RDM_DBG_MAX_NUM,
         .pfnInsert = RDM_DBG_InsertConsumerInfo,
         .pfnFormat = RDM_DBG_FormatConsumerInfo},
    };
    // The first failure ends the loop, and a row registered before it stays registered.
    for (const CFG_DEBUG_TYPE_REG_ROW &stRow : astRow)
        if (uint32_t uiRet = CMF_RegisteDebugInfo(&stRow))
            return Fail(uiRet, "RegisteDebugInfo");
    return CFG_OK;
}

void RDM_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *)
{
    CMF_UnRegisteDebugInfo(RDM_DBG_GENERATOR);
    CMF_UnRegisteDebugInfo(RDM_DBG_CONSUMER);
}

uint32_t RDM_DBG_InsertGeneratorData(uint32_t uiGenerator, uint32_t uiTransNo, uint16_t usSsnID, uint16_t usOperation,
                                     uint32_t uiClassId, uint32_t uiResult, uint16_t usRecLen, const void *pvRec)
{
    // The values are matched by position, so their order must follow RDM_DBG_REC. The empty first
    // and last members are the time and the data, which Insert fills.
    return Insert(RDM_DBG_GENERATOR, {{}, uiGenerator, uiTransNo, usSsnID, usOperation, uiClassId, uiResult, {}},
                  usRecLen, pvRec);
}

uint32_t RDM_DBG_InsertConsumerData(uint32_t uiConsumer, uint32_t uiTransNo, uint16_t usSsnID, uint16_t usOperation,
                                    uint32_t uiClassId, uint32_t uiResult, uint16_t usRecLen, const void *pvRec)
{
    return Insert(RDM_DBG_CONSUMER, {{}, uiConsumer, uiTransNo, usSsnID, usOperation, uiClassId, uiResult, {}},
                  usRecLen, pvRec);
}

// Does the same as the consumer's callback, since uiType alone decides where the record goes.
uint32_t RDM_DBG_InsertGeneratorInfo(uint32_t uiType, void *pData, uintptr_t, uintptr_t)
{
    return Store(uiType, pData);
}

uint32_t RDM_DBG_InsertConsumerInfo(uint32_t uiType, void *pData, uintptr_t, uintptr_t)
{
    return Store(uiType, pData);
}

uint32_t RDM_DBG_FormatGeneratorInfo(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pOutput, pfnPrint);
    // Without local data or an output there is nothing to print, which counts as success.
    if (!g_pstCfgThis || !output)
        return CFG_OK;
    const CFG_RDM_LOCAL &stRdm = g_pstCfgThis->stRdm;
    // The legend prints the values of the constants themselves, so that the raw numbers in the
    // columns below can be read against it.
    output.Line("%sThe generator status from rdm as follow:\r\nCOMP-NOT-OK: %u, COMP-OK: %u, HELLO-OK: %u, "
                "HELLO-NOT-OK: %u, HELLO-DELETING: %u \r\nDELETE-COMP: %u, NO-DELETE-COMP: %u\r\n"
                "CompId          CompStatus      HelloStatus     DelStatus  \r\n%s",
                TRACE_BANNER.szBegin, RDM_COMP_NOK, RDM_COMP_OK, RDM_HELLO_OK, RDM_HELLO_NOK, RDM_HELLO_DELETING, 1, 0,
                RULE);
    Each<RDM_GEN_STATUS>(stRdm.stGenStatus, [&](const RDM_GEN_STATUS &stNode) {
        output.Line("0x%08x      0x%08x      0x%08x      0x%08x  \r\n", stNode.CompId, stNode.CompStatus,
                    stNode.HelloStatus, stNode.DelStatus);
    });
    ShowRest<RDM_GEN_DATA>(output, uiType,
                           {"The generator data from rdm as follow:", "The generate data trace:",
                            "GenerateTime                       TransNo    SessionID   GeneratorId   OpType     ClassId"
                            "     RetCode     DynData                               \r\n"},
                           stRdm.stGenData);
    return CFG_OK;
}

uint32_t RDM_DBG_FormatConsumerInfo(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pOutput, pfnPrint);
    if (!g_pstCfgThis || !output)
        return CFG_OK;
    const CFG_RDM_LOCAL &stRdm = g_pstCfgThis->stRdm;
    // Consumers have a first-get status where generators have a hello and a delete status, hence
    // the shorter legend and three columns.
    output.Line("%sThe consumer status from rdm as follow:\r\nCOMP-NOT-OK: %u, COMP-OK: %u, GET-OK: %u, "
                "GET-NOT-OK: %u\r\nCompId          CompStatus      FirGetStatus  \r\n%s",
                TRACE_BANNER.szBegin, RDM_COMP_NOK, RDM_COMP_OK, RDM_GET_OK, RDM_GET_NOK, RULE);
    Each<RDM_CUM_STATUS>(stRdm.stCumStatus, [&](const RDM_CUM_STATUS &stNode) {
        output.Line("0x%08x      0x%08x      0x%08x  \r\n", stNode.CompId, stNode.CompStatus, stNode.FirGetStatus);
    });
    ShowRest<RDM_CUM_DATA>(output, uiType,
                           {"The consumer data from rdm as follow:", "The consumer data trace:",
                            "ConsumeTime                        TransNo     SessionID   ConsumerId   Optype     ClassId"
                            "     RetCode     DynData                               \r\n"},
                           stRdm.stCumData);
    return CFG_OK;
}
