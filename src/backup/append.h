// For compose functions: appending an object, with the report of a failure.
#pragma once
#include <type_traits>

#include "backup/transaction.h"
#include "frame/failure.h"

// The object reads the component's state when it is sent.
inline uint32_t AppendState(CFG_BAK_TRANS *pstTrans, uint16_t usType, CFG_LOCAL_DATA *pstLocal, uint64_t ullHandle = 0,
                            uint8_t ucFlag = CFG_BAK_STOP, const char *szItem = "AppendObj",
                            std::source_location at = std::source_location::current())
{
    return Report(CFG_AppendObj2BakTransWithContinueFlag(pstTrans, usType, ullHandle, ucFlag, pstLocal), szItem, at);
}

// The object takes a copy of the record along.
template <class T>
uint32_t AppendCopy(CFG_BAK_TRANS *pstTrans, uint16_t usType, const T &stRec, CFG_LOCAL_DATA *pstLocal,
                    const char *szItem = "AppendObj", uint8_t ucFlag = CFG_BAK_STOP,
                    std::source_location at = std::source_location::current())
{
    static_assert(!std::is_pointer_v<T>);
    uint32_t uiRet =
        CFG_AppendObj2BakTransByPtrWithContinueFlag(pstTrans, usType, &stRec, sizeof(stRec), ucFlag, pstLocal);
    return uiRet ? Fail(uiRet, szItem, at) : CFG_OK;
}

// The same of a record that is the event's handle.
inline uint32_t AppendHandle(CFG_BAK_TRANS *pstTrans, uint16_t usType, const void *pvHandle, uint32_t uiSize,
                             CFG_LOCAL_DATA *pstLocal, const char *szItem = "AppendObj",
                             std::source_location at = std::source_location::current())
{
    const uint32_t uiRet =
        pvHandle ? CFG_AppendObj2BakTransByPtrData(pstTrans, usType, pvHandle, uiSize, pstLocal) : CFG_ERR_PARA_NULLPTR;
    return uiRet ? Fail(uiRet, szItem, at) : CFG_OK;
}
