// What every function of the component does sooner or later: report a failure where it
// happens, allocate zeroed memory that frees itself, copy text into a field.
#pragma once
#include <cstring>
#include <memory>
#include <new>
#include <source_location>
#include <type_traits>

#include "cfg.h"

// Reports the failure with the name of what failed and gives the code back:
//   if (uint32_t uiRet = CFG_MsgSend(...)) return Fail(uiRet, "MsgSend");
inline uint32_t Fail(uint32_t uiRet, const char *szItem, std::source_location at = std::source_location::current())
{
    CFG_ReportError(uiRet, szItem, at.file_name(), at.line(), at.function_name());
    return uiRet;
}

// The same for a result that may be a success, which is not reported. For a step whose failure stops nothing, as in
// an ending, or to hand the result on:
//   return Report(CFG_MsgSend(...), "MsgSend");
inline uint32_t Report(uint32_t uiRet, const char *szItem, std::source_location at = std::source_location::current())
{
    return uiRet ? Fail(uiRet, szItem, at) : uiRet;
}

// Notes in the same place something that is no failure, with a value that tells more.
inline void Note(const char *szItem, uint32_t uiValue = 0, std::source_location at = std::source_location::current())
{
    CMF_DBG_Report(0, uiValue, 0, 0, szItem, at.file_name(), at.line(), at.function_name());
}

// A debug line. Its arguments are only looked at when the logger's level asks for them.
#define CFG_DEBUG(...)                                                                                                 \
    do {                                                                                                               \
        if (CMF_LOG_ON(8))                                                                                             \
            CFG_Printf(__VA_ARGS__);                                                                                   \
    } while (0)

// A zeroed array of plain records from the component's memory; null when there is none
// left, which callers turn into CFG_ERR_MALLOC_FAILED.
template <class T>
T *NewBlock(const CFG_LOCAL_DATA *pstLocal, uint32_t uiNum = 1,
            std::source_location at = std::source_location::current())
{
    static_assert(std::is_trivially_copyable_v<T>, "the platform's memory runs no constructors");
    if (uiNum == 0 || uiNum > UINT32_MAX / sizeof(T))
        return nullptr;
    void *hMem = pstLocal ? reinterpret_cast<const PLT_LOCAL_HEAD *>(pstLocal)->pvMem : nullptr;
    return static_cast<T *>(CMF_MallocInit(hMem, static_cast<uint32_t>(uiNum * sizeof(T)), at.file_name(), at.line()));
}

inline void FreeBlock(void *pvBlock, std::source_location at = std::source_location::current())
{
    if (pvBlock)
        QEB_Free_F(pvBlock, at.file_name(), at.line());
}

struct BlockFree {
    void operator()(void *pvBlock) const { FreeBlock(pvBlock); }
};
struct MsgFree {
    void operator()(DMS_MSG *pstMsg) const { DMS_MsgFree(pstMsg); }
};
struct TreeFree {
    void operator()(CMF_MOTREE *pstTree) const { CMF_MOTree_Delete(pstTree); }
};

// Owners: a block from the platform or the component, a platform message, and a tree of objects.
template <class T> using Block = std::unique_ptr<T, BlockFree>;
using Msg = std::unique_ptr<DMS_MSG, MsgFree>;
using MoTree = std::unique_ptr<CMF_MOTREE, TreeFree>;

// Copies a text into a field of fixed size. One that does not fit is refused and leaves
// the field empty; nothing is ever cut silently.
template <size_t N> uint32_t CopyText(char (&szField)[N], const char *szText)
{
    szField[0] = '\0';
    if (!szText)
        return CFG_ERR_PARA_NULLPTR;
    size_t ulLen = 0; // by hand: the compiler warns of strnlen when it knows a shorter source
    while (ulLen < N && szText[ulLen])
        ++ulLen;
    if (ulLen == N)
        return CFG_ERR_PARA_INVALID;
    memcpy(szField, szText, ulLen + 1);
    return CFG_OK;
}
