// What a handler has hung on a waiting request. A peer's answer may name any request, also one of another kind: data are
// known by the function that frees them.
#pragma once
#include "frame/queue/message_context.h"

// Null when the request has none, or those of another handler.
template <class T> T *DataOf(const CFG_WAIT_MSG_BUF *pstContext, CFG_USER_DATA_FREE pfnDestroy)
{
    return pstContext && pstContext->pfnDestroy == pfnDestroy ? static_cast<T *>(pstContext->pUserData) : nullptr;
}
