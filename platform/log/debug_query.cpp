#include "platform/log/debug_query.h"

#include <algorithm>
#include <cstring>

#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

namespace
{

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

} // namespace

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
