// Trace lines and displays of the data model.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <deque>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "platform/message/message.h"
#include "platform/messaging/messaging.h"
#include "platform/model/class_block.h"
#include "platform/model/displays.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/model/trace.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

constexpr uint32_t TRACE_LEVEL = 8;
constexpr char TRACE_TAG[] = "<MIM>";
constexpr size_t MOST_MERGES = 50;

struct Merge {
    time_t time;
    uint16_t session;
    uint32_t cdb, rdb, code;
};
std::deque<Merge> g_merges;
std::unique_ptr<MIM_ID2NAME> g_names; // from the first name on

// The first call makes the ring. MaxArry is set right there because NoteName takes its positions
// modulo this number.
MIM_ID2NAME &Names()
{
    if (!g_names) {
        g_names = std::make_unique<MIM_ID2NAME>();
        g_names->MaxArry = std::size(g_names->astRing);
    }
    return *g_names;
}

std::recursive_mutex g_copying; // of running databases to files

} // namespace

namespace model
{

void NoteName(uint32_t cid, uint32_t index, std::string_view name)
{
    MIM_ID2NAME &names = Names();
    auto &entry = names.astRing[names.Tail];
    entry.Cid = cid;
    entry.Index = index;
    // The view need not end in a terminator, so the length is cut to leave one byte for it and the
    // terminator is written by hand.
    size_t length = std::min(name.size(), sizeof entry.Name - 1);
    memcpy(entry.Name, name.data(), length);
    entry.Name[length] = '\0';
    names.Tail = static_cast<uint16_t>((names.Tail + 1) % names.MaxArry);
    // Tail is the place of the next name and must not stay equal to Head, so a full ring gives up
    // its oldest entry and holds at most MaxArry - 1 names. With 4 places, Head 0 and Tail 3, the
    // name goes to place 3, Tail becomes 0 and Head 1.
    if (names.Tail == names.Head)
        names.Head = static_cast<uint16_t>((names.Head + 1) % names.MaxArry);
    ++names.seq;
}

void NoteUnknownName()
{
    // A miss does not make the ring, so misses before the first NoteName are not counted.
    if (g_names)
        ++g_names->FailNum;
}

void NoteMerge(uint16_t session, uint32_t cdb, uint32_t rdb, uint32_t code)
{
    g_merges.push_back({static_cast<time_t>(PLT_WallMs() / 1000), session, cdb, rdb, code});
    // Entries are added at the back and dropped at the front, so the deque holds the latest 50
    // merges, oldest first.
    if (g_merges.size() > MOST_MERGES)
        g_merges.pop_front();
}

} // namespace model

void MIMLIB_VTRACE_OutCmfTransBeginFmt(const char *szLabel, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    // Without a message the line still appears, with type 0 and SESSION_NONE, since
    // CMF_GetSessionID is called for a real message only.
    CMF_OutFmtStr(TRACE_LEVEL, TRACE_TAG, "%s begins, type %u, session %u\r\n", szLabel ? szLabel : "-",
                  pstMsg ? pstMsg->ucMsgType : 0u, pstMsg ? CMF_GetSessionID(pstMsg) : SESSION_NONE);
}

void MIMLIB_VTRACE_OutCmfTransEndFmt(uint16_t usSessionId, uint32_t uiTransNo)
{
    CMF_OutFmtStr(TRACE_LEVEL, TRACE_TAG, "transaction %u of session %u ends\r\n", uiTransNo, usSessionId);
}

void MIMLIB_VTRACE_OutErrorFmt(const char *szText)
{
    CMF_OutFmtStr(TRACE_LEVEL, TRACE_TAG, "error: %s\r\n", szText);
}

void MIMLIB_VTRACE_OutQueryInfoFmt(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    CMF_OutFmtStr(TRACE_LEVEL, TRACE_TAG, "query, type %u, session %u\r\n", pstMsg ? pstMsg->ucMsgType : 0u,
                  pstMsg ? CMF_GetSessionID(pstMsg) : SESSION_NONE);
}

void MIMLIB_VTRACE_OutProcObjFmt(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *)
{
    CMF_OutFmtStr(TRACE_LEVEL, TRACE_TAG, "session %u works on object %u\r\n", usSessionId, uiObjId);
}

void MIMLIB_VTRACE_OutObjInfoFmt(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiNewObjId, uint32_t uiKind,
                                 uint32_t uiPara1, uint32_t uiPara2, CFG_LOCAL_DATA *)
{
    CMF_OutFmtStr(TRACE_LEVEL, TRACE_TAG, "session %u, object %u, new object %u, kind %u, %u, %u\r\n", usSessionId,
                  uiObjId, uiNewObjId, uiKind, uiPara1, uiPara2);
}

uint32_t MIMLIB_DBG_FormatDBDiffPoints(uint32_t, void *pOutput, CMF_DBG_PRINT pfnPrint, CFG_LOCAL_DATA *)
{
    if (!pfnPrint)
        return Report(PLT_ERR_NULL, "print function");
    // The dump goes through "%s" so that a percent sign in it is not read as a format. The
    // temporary string lives until the call returns.
    pfnPrint(1, pOutput, "%s", DumpPoints().c_str());
    return PLT_OK;
}

uint32_t MIM_DBG_FormatDBInformation(void *pOutput, CMF_DBG_PRINT pfnPrint, CFG_LOCAL_DATA *)
{
    if (!pfnPrint)
        return Report(PLT_ERR_NULL, "print function");
    for (const Merge &merge : g_merges) {
        tm local{};
        char time[32];
        // The stored seconds are turned into local time at display, so the text follows the time
        // zone of the device at that moment.
        localtime_r(&merge.time, &local);
        strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", &local);
        pfnPrint(1, pOutput, "%s session %u candidate %u database %u result 0x%x\r\n", time, merge.session, merge.cdb,
                 merge.rdb, merge.code);
    }
    return PLT_OK;
}

// Null until NoteName has run once. The ring stays owned by g_names, so the caller must not free
// it.
MIM_ID2NAME *MIM_LIB_GetId2NameCache(void)
{
    return g_names.get();
}

namespace
{

std::string DumpClasses()
{
    std::string text;
    if (const ClassBlock *block = Model())
        for (const MIM_CLASS_INFO &info : block->Classes()) {
            char line[96];
            snprintf(line, sizeof line, "class 0x%08x %s table %u fields %u bytes %u\n", info.uiCid, info.acName,
                     info.usTblId, info.usFieldNum, info.uiRecLen);
            text += line;
        }
    return text;
}

} // namespace

uint32_t PLT_DmDump(uint32_t uiWhat, char *pcOut, uint32_t uiSize)
{
    // The position in this array is the value of uiWhat: 0 gives the classes, 1 the counters, 5
    // the points. A new dump belongs at the end, or the existing numbers shift.
    static constexpr std::string (*DUMPS[])() = {DumpClasses, DumpCounters,    DumpBook,
                                                 DumpResults, DumpCheckpoints, DumpPoints};
    if (!pcOut || !uiSize)
        return Report(PLT_ERR_NULL, "room for a dump");
    // Ended here first, so that an unknown uiWhat leaves an empty text. A dump longer than uiSize
    // - 1 characters is cut, and the result is still PLT_OK.
    pcOut[0] = '\0';
    if (uiWhat >= std::size(DUMPS))
        return PLT_ERR_ARGUMENT;
    snprintf(pcOut, uiSize, "%s", DUMPS[uiWhat]().c_str());
    return PLT_OK;
}

// Goes through all the classes instead of stopping at the first mismatch, so that each one gets
// its own diagnostic line. Without a model there is nothing to compare and the result is PLT_OK.
uint32_t MIMLIB_CompareTable(uint32_t, uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    const ClassBlock *block = Model();
    uint32_t wrong = 0;
    for (const MIM_CLASS_INFO &info : block ? block->Classes() : std::span<const MIM_CLASS_INFO>()) {
        if (KindOf(info.uiCid) != PLT_KIND_ORDINARY || !(info.uiFlags & PLT_CLASS_SAVED))
            continue;
        CMF_DB_TBLINFO table{};
        uint32_t code = CMF_TPC_GetTblInfo(NONE, uiRdbId, info.usTblId, &table);
        // A class's table has two columns more than the class has fields: a class with 5 fields
        // needs a table with 7.
        if (code == PLT_OK && table.usFieldNum == info.usFieldNum + 2)
            continue;
        ++wrong;
        CMF_Diag(0, code, "class 0x%08x has %u fields, its table %u", info.uiCid, info.usFieldNum, table.usFieldNum);
    }
    return wrong ? PLT_ERR_DOES_NOT_FIT : PLT_OK;
}

// The mutex is recursive, so a thread that holds it may lock again. Each lock needs one
// PLT_MutexUnlockForPersistRdb from the same thread.
uint32_t MIMLIB_MutexLockForPersistRdb(void)
{
    g_copying.lock();
    return PLT_OK;
}

void PLT_MutexUnlockForPersistRdb(void)
{
    g_copying.unlock();
}

uint32_t MIM_EDITDB_DeleteAtomOpTblBySpecField(uint32_t uiEditCdbId, uint32_t uiEditDbId, uint32_t uiKind,
                                               uint32_t uiObjId, CFG_LOCAL_DATA *)
{
    uint16_t table = 0;
    uint32_t code = CMF_TPC_GetTblId(uiEditDbId, "atomop", &table);
    // The kind serves below as the column to compare with uiObjId, so just 1 and 2 are let
    // through. Other kinds, or a failed lookup of the table, delete nothing and still give PLT_OK.
    if (code || uiKind < 1 || uiKind > 2)
        return PLT_OK;
    Where object;
    object.Is(static_cast<uint8_t>(uiKind), uiObjId);
    return DeleteRecords({uiEditCdbId, uiEditDbId, table}, object);
}

namespace
{

using ItemSet = std::set<std::pair<uint32_t, std::vector<uint8_t>>>;

// The key is the command with a copy of the item's bytes, so the caller may free the item
// afterwards. The item tells its own length: with usParaLen 8, the header and 8 bytes behind it
// must be readable.
ItemSet::value_type PairOf(uint32_t command, const void *item)
{
    auto *bytes = static_cast<const uint8_t *>(item);
    size_t length = sizeof(CFGI_INFOCODE_ITEM) + Load<CFGI_INFOCODE_ITEM>(bytes).usParaLen;
    return {command, {bytes, bytes + length}};
}

} // namespace

// Must come before the other calls on the map. It frees nothing, so a filled map needs
// MIM_MutiMap_DropAll first.
void MIM_MutiMap_Init(MIM_MUTI_MAP *pstMap)
{
    if (pstMap)
        pstMap->pImpl = nullptr;
}

// The set is made at the first insertion. An item that is already there under the same command is
// not added twice, and the result is PLT_OK as well.
uint32_t MIM_MutiMap_Insert(MIM_MUTI_MAP *pstMap, uint32_t uiCmd, const void *pstItem)
{
    if (!pstMap || !pstItem)
        return Report(PLT_ERR_NULL, "information item");
    if (!pstMap->pImpl)
        pstMap->pImpl = new ItemSet;
    static_cast<ItemSet *>(pstMap->pImpl)->insert(PairOf(uiCmd, pstItem));
    return PLT_OK;
}

bool MIM_MutiMap_IsContainsInfoItem(const MIM_MUTI_MAP *pstMap, uint32_t uiCmd, const void *pstItem)
{
    return pstMap && pstMap->pImpl && pstItem &&
           static_cast<const ItemSet *>(pstMap->pImpl)->contains(PairOf(uiCmd, pstItem));
}

// Afterwards the map is empty and can be filled again, because the next insertion makes a new set.
// Dropping an empty map does nothing.
void MIM_MutiMap_DropAll(MIM_MUTI_MAP *pstMap)
{
    if (!pstMap)
        return;
    delete static_cast<ItemSet *>(pstMap->pImpl);
    pstMap->pImpl = nullptr;
}
