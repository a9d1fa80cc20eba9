// Trace records, one bounded list for each debug type, and their displays.
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/log/box.h"
#include "platform/log/log_text.h"
#include "platform/log/symbol.h"
#include "platform/log/trace_record.h"

// Indexed by debug type. Static storage starts zeroed, so each type counts as unregistered until
// CMF_RegisteDebugInfo fills its entry.
CMF_DEBUG_INFO g_astCmfDebugInfoList[159];

using namespace plt;

namespace
{

constexpr uint32_t TYPE_NUM = std::size(g_astCmfDebugInfoList);
// Lies outside the table, whose last type is 158, so it cannot be mistaken for a type.
constexpr uint32_t ALL_TYPES = 160; // of CMF_FormatDebugInfoToBox
constexpr uint32_t DEFAULT_TYPE = 56;

CMF_DEBUG_INFO *Registered(uint32_t type)
{
    // The range test comes first, so callers may pass a type number unchecked and need only handle
    // null.
    return type < TYPE_NUM && g_astCmfDebugInfoList[type].uiRegistered ? &g_astCmfDebugInfoList[type] : nullptr;
}

// Format and insert handlers run under the mutex and call the list again: it is recursive.
class EntryLock
{
public:
    // Keeps a copy of the mutex handle; an entry without a mutex is used without locking.
    explicit EntryLock(CMF_DEBUG_INFO &entry) : mutex(entry.stMutex)
    {
        if (mutex)
            KEL_MutexLock(mutex);
    }
    ~EntryLock()
    {
        if (mutex)
            PLT_MutexUnlock(mutex);
    }
    EntryLock(const EntryLock &) = delete;
    EntryLock &operator=(const EntryLock &) = delete;

private:
    KEL_MUTEX mutex;
};

void *RecordOf(CMF_DBG_NODE *node)
{
    // The record lies directly behind its node in the same allocation, so adding one node steps
    // over the header.
    return node ? node + 1 : nullptr;
}

void Unlink(CMF_DBG_LIST &list, CMF_DBG_NODE *node)
{
    (node->pstPrev ? node->pstPrev->pstNext : list.pstFirst) = node->pstNext;
    (node->pstNext ? node->pstNext->pstPrev : list.pstLast) = node->pstPrev;
    --list.uiNum;
}

void Drop(uint32_t type, CMF_DEBUG_INFO &entry, CMF_DBG_NODE *node)
{
    // The node leaves the list before the free handler runs, so a handler that walks the list no
    // longer meets it. The memory is freed last because the handler still reads the record.
    Unlink(entry.stList, node);
    entry.uiRecNum = entry.stList.uiNum;
    if (entry.pfnFreeOne)
        entry.pfnFreeOne(type, RecordOf(node));
    free(node);
}

void DropAll(uint32_t type, CMF_DEBUG_INFO &entry)
{
    // Starts from the head each time instead of keeping a next pointer, which a free handler that
    // changes the list could make stale.
    while (entry.stList.pstFirst)
        Drop(type, entry, entry.stList.pstFirst);
}

uint32_t InsertPlain(uint32_t type, uint32_t update, uintptr_t para1, uintptr_t para2)
{
    PLT_PLAIN_REC rec{LocalTime(), update, para1, para2};
    // Turns the 1 for success of CMF_InsertOneDebugInfoNode into the 0 that insert handlers
    // return. That function locks the entry again, which the recursive mutex allows.
    return CMF_InsertOneDebugInfoNode(type, &rec, sizeof(rec)) ? 0 : PLT_ERR_MEMORY;
}

// A print callback that gathers text, for the box, the log and PLT_DebugShow.
struct TextOutput {
    std::string text;
};

uint32_t PrintText(uint32_t, void *output, const char *format, ...)
{
    va_list args;
    va_start(args, format);
    // The output pointer must be the TextOutput that Show passed to the format handler; the
    // handler only hands it back.
    static_cast<TextOutput *>(output)->text += FormatPrintf(format, args);
    va_end(args);
    return 0;
}

void PrintPlain(CMF_DEBUG_INFO &entry, TextOutput &output)
{
    for (CMF_DBG_NODE *node = entry.stList.pstFirst; node; node = node->pstNext) {
        // Records of another size were stored by someone else with another layout, and are passed
        // over.
        if (node->uiSize != sizeof(PLT_PLAIN_REC))
            continue;
        PLT_PLAIN_REC rec;
        memcpy(&rec, RecordOf(node), sizeof(rec));
        PrintText(1, &output, "%s %s %llu %llu\r\n", FormatTime(rec.stTime).c_str(), rec.uiUpdate ? "update" : "insert",
                  static_cast<unsigned long long>(rec.ullPara1), static_cast<unsigned long long>(rec.ullPara2));
    }
}

uint32_t Show(uint32_t type, const uint32_t *words, TextOutput &output)
{
    // The stuck-thread hook dumps unregistered types while a handler may hold a mutex: no lock here.
    CMF_DEBUG_INFO *entry = Registered(type);
    if (!entry) {
        PrintText(1, &output, "debug type %u is not registered\r\n", type);
        return 0;
    }
    EntryLock lock(*entry);
    // A format handler takes over the whole display and its result is returned; the listing below
    // serves types without one. The words are null for dumps and for CMF_PrintDebugInfo.
    if (entry->pfnFormat)
        return entry->pfnFormat(type, &output, PrintText, nullptr, words);
    PrintText(0, &output, "debug type %u: %u records\r\n", type, entry->stList.uiNum);
    PrintPlain(*entry, output);
    return 0;
}

// A dump that a display starts while it is being dumped itself is skipped.
thread_local bool g_dumping;

void DumpToBox(uint32_t type)
{
    if (g_dumping)
        return;
    g_dumping = true;
    // The display is gathered in full first, so it reaches the box as a single entry.
    TextOutput output;
    Show(type, nullptr, output);
    WriteBox(output.text);
    g_dumping = false;
}

std::mutex g_symbolMutex;
// Keyed by group and name, so one name may stand in several groups with different values.
std::map<std::pair<std::string, std::string>, uint32_t> g_symbols;

} // namespace

uint32_t CMF_RegisteDebugInfo(const CFG_DEBUG_TYPE_REG_ROW *pstRow)
{
    if (!pstRow)
        return PLT_ERR_NULL;
    if (pstRow->uiType >= TYPE_NUM)
        return PLT_ERR_ARGUMENT;
    // An earlier registration goes first, so its records are released by the free handler they
    // were stored under and its mutex is destroyed before the entry is overwritten.
    CMF_UnRegisteDebugInfo(pstRow->uiType);
    CMF_DEBUG_INFO &entry = g_astCmfDebugInfoList[pstRow->uiType];
    entry = {.uiMaxNum = pstRow->uiMaxNum,
             .pfnInsert = pstRow->pfnInsert,
             .pfnUpdate = pstRow->pfnUpdate,
             .pfnFormat = pstRow->pfnFormat,
             .pfnFreeOne = pstRow->pfnFreeOne,
             .pfnDeleteOne = pstRow->pfnDeleteOne,
             .pfnCompare = pstRow->pfnCompare};
    KEL_MutexInit(&entry.stMutex);
    // Set last, because Registered goes by this field: the entry is found only once its handlers
    // and mutex are in place.
    entry.uiRegistered = 1;
    return 0;
}

uint32_t CMF_UnRegisteDebugInfo(uint32_t uiType)
{
    if (CMF_DEBUG_INFO *entry = Registered(uiType)) {
        {
            EntryLock lock(*entry);
            DropAll(uiType, *entry);
        }
        // The inner block has ended the lock by now; otherwise its destructor would unlock a
        // destroyed mutex.
        KEL_MutexDestroy(&entry->stMutex);
        *entry = {};
    }
    return 0;
}

uint32_t CMF_InsertDebugInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2)
{
    CMF_DEBUG_INFO *entry = Registered(uiType);
    if (!entry)
        return 0;
    EntryLock lock(*entry);
    // An insert handler decides itself whether and what to store, by calling
    // CMF_InsertOneDebugInfoNode. Without one, pData is ignored and the two parameters become a
    // plain record.
    return entry->pfnInsert ? entry->pfnInsert(uiType, pData, uPara1, uPara2) : InsertPlain(uiType, 0, uPara1, uPara2);
}

uint32_t CMF_UpdateDebugInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2)
{
    CMF_DEBUG_INFO *entry = Registered(uiType);
    if (!entry)
        return 0;
    EntryLock lock(*entry);
    if (entry->pfnUpdate)
        return entry->pfnUpdate(uiType, pData, uPara1, uPara2);
    // With an insert handler but no update handler, the update is dropped without error, so plain
    // records do not mix with the handler's own.
    return entry->pfnInsert ? 0 : InsertPlain(uiType, 1, uPara1, uPara2);
}

uint32_t CMF_InsertOneDebugInfoNode(uint32_t uiType, const void *pstRec, uint32_t uiSize)
{
    CMF_DEBUG_INFO *entry = Registered(uiType);
    if (!entry || !pstRec || !uiSize)
        return 0;
    EntryLock lock(*entry);
    // Allocated before old records are dropped, so a failure costs none of them. The zeroed memory
    // also supplies the null pstNext of a last node.
    auto *node = static_cast<CMF_DBG_NODE *>(calloc(1, sizeof(CMF_DBG_NODE) + uiSize));
    if (!node)
        return 0;
    // Makes room for one: with a maximum of 3 and 3 records, the oldest goes and the new one is
    // the third again. With a maximum of 0 the list empties and then holds just the new record.
    while (entry->stList.pstFirst && entry->stList.uiNum >= entry->uiMaxNum)
        Drop(uiType, *entry, entry->stList.pstFirst);
    memcpy(RecordOf(node), pstRec, uiSize);
    node->uiSize = uiSize;
    CMF_DBG_LIST &list = entry->stList;
    node->pstPrev = list.pstLast;
    (list.pstLast ? list.pstLast->pstNext : list.pstFirst) = node;
    list.pstLast = node;
    entry->uiRecNum = ++list.uiNum;
    // Holds the size of the latest record only; each node keeps its own in uiSize.
    entry->uiRecSize = uiSize;
    return 1;
}

static void *At(void **ppCursor, CMF_DBG_NODE *pstNode)
{
    if (!ppCursor)
        return nullptr;
    *ppCursor = pstNode;
    // The cursor keeps the node while the caller gets the record behind it. At the end both are
    // null, and stepping on from a null cursor gives null again.
    return RecordOf(pstNode);
}

static CMF_DBG_NODE *NodeAt(void **ppCursor)
{
    return ppCursor ? static_cast<CMF_DBG_NODE *>(*ppCursor) : nullptr;
}

void *CMF_DebugInfoListFirst(CMF_DBG_LIST *pstList, void **ppCursor)
{
    return At(ppCursor, pstList ? pstList->pstFirst : nullptr);
}

void *CMF_DebugInfoListLast(CMF_DBG_LIST *pstList, void **ppCursor)
{
    return At(ppCursor, pstList ? pstList->pstLast : nullptr);
}

void *CMF_DebugInfoListNext(CMF_DBG_LIST *, void **ppCursor)
{
    // Walking takes no lock and trusts the cursor, so the node must still be on its list when the
    // walk goes on.
    CMF_DBG_NODE *node = NodeAt(ppCursor);
    return At(ppCursor, node ? node->pstNext : nullptr);
}

void *CMF_DebugInfoListPre(CMF_DBG_LIST *, void **ppCursor)
{
    CMF_DBG_NODE *node = NodeAt(ppCursor);
    return At(ppCursor, node ? node->pstPrev : nullptr);
}

static CMF_DBG_LIST *ListOf(uint32_t uiType)
{
    CMF_DEBUG_INFO *entry = Registered(uiType);
    return entry ? &entry->stList : nullptr;
}

void *CMF_DebugInfoFirst(uint32_t uiType, void **ppCursor)
{
    return CMF_DebugInfoListFirst(ListOf(uiType), ppCursor);
}
void *CMF_DebugInfoNext(uint32_t uiType, void **ppCursor)
{
    return CMF_DebugInfoListNext(ListOf(uiType), ppCursor);
}
void *CMF_DebugInfoLast(uint32_t uiType, void **ppCursor)
{
    return CMF_DebugInfoListLast(ListOf(uiType), ppCursor);
}
void *CMF_DebugInfoPre(uint32_t uiType, void **ppCursor)
{
    return CMF_DebugInfoListPre(ListOf(uiType), ppCursor);
}

uint32_t CMF_DeleteOneDebugInfoNode(uint32_t uiType, void **ppCursor)
{
    CMF_DEBUG_INFO *entry = Registered(uiType);
    CMF_DBG_NODE *node = NodeAt(ppCursor);
    if (!entry || !node)
        return PLT_ERR_ARGUMENT;
    EntryLock lock(*entry);
    // The cursor must come from a walk over this same type, because the list ends and the count of
    // this entry are adjusted. It is cleared afterwards, so a walk that deletes must step a copy
    // of the cursor on first.
    Drop(uiType, *entry, node);
    *ppCursor = nullptr;
    return 0;
}

uint32_t CMF_ResetDebugInfo(uint32_t uiType)
{
    if (CMF_DEBUG_INFO *entry = Registered(uiType)) {
        EntryLock lock(*entry);
        // Only the records go; handlers, capacity and mutex stay, and the type can be filled
        // again.
        DropAll(uiType, *entry);
    }
    return 0;
}

CMF_DEBUG_INFO *CMF_GetDebugInfo(uint32_t uiType)
{
    return Registered(uiType);
}

uint32_t CMF_GetDebugInfoSize(uint32_t uiType)
{
    CMF_DEBUG_INFO *entry = Registered(uiType);
    return entry ? entry->stList.uiNum : 0;
}

uint32_t PLT_DebugShow(uint32_t uiType, const uint32_t *puiWords, char *szOut, uint32_t uiSize)
{
    if (!szOut || !uiSize)
        return PLT_ERR_NULL;
    TextOutput output;
    uint32_t ret = Show(uiType, puiWords, output);
    // A display too long for the buffer is cut to uiSize - 1 characters and still terminated; the
    // return value is that of the display and does not tell of the cut.
    snprintf(szOut, uiSize, "%s", output.text.c_str());
    return ret;
}

void CMF_PrintDebugInfo(uint32_t uiType)
{
    TextOutput output;
    Show(uiType, nullptr, output);
    Write({.sink = PLT_SINK_DIAG, .id = uiType}, output.text);
}

void CMF_WriteDebugInfoToBox(uint32_t uiRet, uint32_t uiNum, const uint32_t *puiTypes)
{
    char head[48];
    snprintf(head, sizeof(head), "dump of trace records\t0x%08x", uiRet);
    WriteBox(head);
    // Without a list, uiNum is itself the type: 7 dumps type 7, and 0 dumps type 56. Type 0 can
    // therefore be asked for only through a list.
    if (!puiTypes)
        return DumpToBox(uiNum ? uiNum : DEFAULT_TYPE);
    for (uint32_t n = 0; n < uiNum; ++n)
        DumpToBox(puiTypes[n]);
}

void CMF_FormatDebugInfoToBox(uint32_t uiType)
{
    if (uiType != ALL_TYPES)
        return DumpToBox(uiType);
    // Types of capacity 1 are displays and actions: some of them would do something.
    for (uint32_t type = 0; type < TYPE_NUM; ++type)
        if (CMF_DEBUG_INFO *entry = Registered(type); entry && entry->uiMaxNum > 1 && entry->stList.uiNum)
            DumpToBox(type);
}

uint32_t CMF_SymbolRegist(uint32_t, const char *szGroup, const char *szName, uint32_t uiValue)
{
    if (!szGroup || !szName)
        return PLT_ERR_NULL;
    std::lock_guard lock(g_symbolMutex);
    // Registering a known pair again replaces its value.
    g_symbols[{szGroup, szName}] = uiValue;
    return 0;
}

uint32_t CMF_SymbolUnRegist(const char *szGroup, const char *szName)
{
    if (!szGroup || !szName)
        return PLT_ERR_NULL;
    std::lock_guard lock(g_symbolMutex);
    g_symbols.erase({szGroup, szName});
    return 0;
}

bool PLT_SymbolFind(const char *szGroup, const char *szName, uint32_t *puiValue)
{
    if (!szGroup || !szName || !puiValue)
        return false;
    std::lock_guard lock(g_symbolMutex);
    auto found = g_symbols.find({szGroup, szName});
    // An unknown pair leaves the caller's value untouched, so a default set beforehand survives.
    if (found == g_symbols.end())
        return false;
    *puiValue = found->second;
    return true;
}
