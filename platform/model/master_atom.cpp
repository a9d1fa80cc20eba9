#include "platform/model/master_atom.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <vector>

#include "platform/database/database.h"
#include "platform/model/checkpoint_table.h"
#include "platform/model/class_block.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

struct Atom {
    Atom *next = nullptr;
    uint16_t table = 0, length = 0; // of each image
    std::vector<uint8_t> before, after;
};

// An atom on the way to the standby; the images follow.
struct AtomHead {
    uint16_t table, length, hasBefore, hasAfter;
    uint32_t spare;
};
static_assert(sizeof(AtomHead) == 12);

MIM_MASTER_ATOM g_all;
uint32_t g_alwaysOpen; // records of the table of classes that applications may always configure

Atom *First(const MIM_MASTER_ATOM *atoms)
{
    return static_cast<Atom *>(atoms->pstFirst);
}

void Append(MIM_MASTER_ATOM *atoms, Atom *atom)
{
    atom->next = nullptr;
    if (atoms->pstLast)
        static_cast<Atom *>(atoms->pstLast)->next = atom;
    else
        atoms->pstFirst = atom;
    atoms->pstLast = atom;
    ++atoms->uiCount;
}

size_t SizeOf(const Atom &atom)
{
    return sizeof(AtomHead) + atom.before.size() + atom.after.size();
}

uint32_t ApplyTo(uint32_t cdb, uint32_t db, const MIM_MASTER_ATOM *atoms)
{
    uint32_t number = 0;
    for (const Atom *atom = First(atoms); atom; atom = atom->next) {
        if (number++ < atoms->uiApplied)
            continue;
        PLT_CHANGE change{
            atom->table, static_cast<uint32_t>(atom->before.size()), static_cast<uint32_t>(atom->after.size()),
            atom->before.empty() ? nullptr : atom->before.data(), atom->after.empty() ? nullptr : atom->after.data()};
        if (uint32_t code = PLT_StoreApply(cdb, db, &change))
            return code;
    }
    return PLT_OK;
}

// Through a candidate, whose model must be readable before it comes into force.
uint32_t Apply(MIM_MASTER_ATOM *atoms)
{
    if (atoms->uiApplied >= atoms->uiCount)
        return PLT_OK;
    uint32_t db = NONE, cdb = NONE;
    uint32_t code = CFG_GetMasterDBID(&db, nullptr);
    if (!code)
        code = CMF_TPC_BeginCDB(db, &cdb);
    if (code)
        return Report(code, "master database");
    code = ApplyTo(cdb, db, atoms);
    if (!code)
        ClassBlock::Read(db, code, cdb);
    if (!code)
        code = CMF_TPC_CommitCDBEx(db, cdb);
    if (code) {
        CMF_TPC_RollbackCDBEx(db, cdb);
        return Report(code, "apply changes of the model");
    }
    atoms->uiApplied = atoms->uiCount;
    return PLT_ModelLoad(db);
}

void WriteAtom(const Atom &atom, std::vector<uint8_t> &out)
{
    AtomHead head{atom.table, atom.length, !atom.before.empty(), !atom.after.empty(), 0};
    auto *bytes = reinterpret_cast<const uint8_t *>(&head);
    out.insert(out.end(), bytes, bytes + sizeof head);
    out.insert(out.end(), atom.before.begin(), atom.before.end());
    out.insert(out.end(), atom.after.begin(), atom.after.end());
}

// The next atom of received data, or null where it is cut off.
Atom *ReadAtom(const uint8_t *&at, const uint8_t *end)
{
    if (end - at < static_cast<ptrdiff_t>(sizeof(AtomHead)))
        return nullptr;
    auto head = Load<AtomHead>(at);
    at += sizeof head;
    auto *atom = new Atom;
    atom->table = head.table;
    atom->length = head.length;
    for (auto [has, image] : {std::pair(head.hasBefore, &atom->before), std::pair(head.hasAfter, &atom->after)}) {
        if (!has)
            continue;
        if (end - at < head.length) {
            delete atom;
            return nullptr;
        }
        image->assign(at, at + head.length);
        at += head.length;
    }
    return atom;
}

DefaultRecord SliceOf(const Atom &atom)
{
    return Load<DefaultRecord>((atom.after.empty() ? atom.before : atom.after).data());
}

bool IsSlice(const Atom &atom)
{
    return atom.table == TABLE_DEFAULT && atom.length == sizeof(DefaultRecord) && SizeOf(atom) > sizeof(AtomHead);
}

// Whether it may travel in the block that begins with the first.
bool MayFollow(const Atom &first, const Atom &atom)
{
    return &atom == &first || (IsSlice(first) ? IsSlice(atom) && SliceOf(atom).slice != 0 : !IsSlice(atom));
}

// ---- The atoms of a patch

bool HasTable(const MIM_CLASS_INFO &info)
{
    return KindOf(info.uiCid) == PLT_KIND_ORDINARY || KindOf(info.uiCid) == PLT_KIND_VIEW;
}

bool IsLaidOutAlike(const MIM_CLASS_INFO &one, const MIM_CLASS_INFO &other)
{
    const auto alike = [](const MIM_FIELD_INFO &a, const MIM_FIELD_INFO &b) {
        return a.ucType == b.ucType && a.usLen == b.usLen && a.uiRefCid == b.uiRefCid &&
               !((a.ucFlags ^ b.ucFlags) & (PLT_FIELD_KEY | PLT_FIELD_VS));
    };
    return !((one.uiFlags ^ other.uiFlags) & PLT_CLASS_SAVED) &&
           std::ranges::equal(std::span(one.pstField, one.usFieldNum), std::span(other.pstField, other.usFieldNum),
                              alike);
}

bool KeepsRecordsOf(const ClassBlock &from, const ClassBlock &to)
{
    return std::ranges::all_of(from.Classes(), [&](const MIM_CLASS_INFO &info) {
        const MIM_CLASS_INFO *other = to.Find(info.uiCid);
        return other ? IsLaidOutAlike(info, *other) : !HasTable(info);
    });
}

struct Patch {
    MIM_MASTER_ATOM atoms{};
    std::set<std::pair<uint32_t, uint32_t>> defaults; // class and number of the default records that differ

    ~Patch() { MIM_MasterAtom_Clean(&atoms); }
    void Add(uint16_t table, std::span<const uint8_t> before, std::span<const uint8_t> after)
    {
        const auto length = static_cast<uint16_t>(std::max(before.size(), after.size()));
        Append(&atoms, new Atom{nullptr, table, length, {before.begin(), before.end()}, {after.begin(), after.end()}});
    }
};

// The master database also holds this board's working tables, which are no part of the model.
uint32_t NoteChange(const PLT_CHANGE *change, void *context)
{
    Patch &patch = *static_cast<Patch *>(context);
    const std::span before(change->pucOld, change->uiOldLen), after(change->pucNew, change->uiNewLen);
    switch (change->usTblId) {
    case TABLE_DEFAULT: {
        const std::span<const uint8_t> bytes = after.empty() ? before : after;
        if (bytes.size() != sizeof(DefaultRecord))
            return PLT_ERR_DOES_NOT_FIT;
        const auto slice = Load<DefaultRecord>(bytes.data());
        patch.defaults.emplace(uint32_t{slice.cid}, uint32_t{slice.number});
        return PLT_OK;
    }
    case TABLE_CLASS:
    case TABLE_FIELD:
    case TABLE_RELATION:
    case TABLE_VIEW:
    case TABLE_LIMIT:
        patch.Add(change->usTblId, before, after);
        return PLT_OK;
    default:
        return PLT_OK;
    }
}

// A default record changes as a whole: also its slices that stay as they are become atoms.
uint32_t AddDefaultRecord(Patch &patch, uint32_t fromDb, uint32_t toDb, uint32_t cid, uint32_t number)
{
    enum : uint8_t { CLASS, NUMBER };
    std::vector<std::vector<uint8_t>> before, after;
    for (auto [db, slices] : {std::pair(fromDb, &before), std::pair(toDb, &after)}) {
        const auto keep = [to = slices](std::span<const uint8_t> slice) {
            to->emplace_back(slice.begin(), slice.end());
            return uint32_t{PLT_OK};
        };
        if (uint32_t code = ForEach({NONE, db, TABLE_DEFAULT}, Where().Is(CLASS, cid).Is(NUMBER, number), keep))
            return code;
    }
    const size_t count = std::max(before.size(), after.size());
    before.resize(count);
    after.resize(count);
    for (size_t i = 0; i < count; ++i)
        patch.Add(TABLE_DEFAULT, before[i], after[i]);
    return PLT_OK;
}

uint32_t Compare(uint32_t toDb, Patch &patch)
{
    uint32_t fromDb = NONE, code = CFG_GetMasterDBID(&fromDb, nullptr);
    if (!code)
        code = MIM_DRM_CheckRDBPkgVersionByDBID(toDb);
    if (code)
        return code;
    const std::unique_ptr<ClassBlock> wanted = ClassBlock::Read(toDb, code);
    if (!wanted)
        return code;
    if (!Model() || !KeepsRecordsOf(*Model(), *wanted) || !KeepsRecordsOf(*wanted, *Model()))
        return PLT_ERR_DOES_NOT_FIT;
    code = PLT_StoreDiff(fromDb, toDb, NoteChange, &patch);
    for (const auto &[cid, number] : patch.defaults)
        if (!code)
            code = AddDefaultRecord(patch, fromDb, toDb, cid, number);
    return code;
}

} // namespace

uint32_t PLT_ModelPatch(const char *szPath, MIM_MASTER_ATOM *pstAtom)
{
    constexpr char NAME[] = "mstpatch";
    if (!szPath || !pstAtom)
        return Report(PLT_ERR_NULL, "patch of the model");
    uint32_t db = NONE;
    if (uint32_t code = PLT_StoreLoad(szPath, NAME, &db))
        return Report(code, "read a patch of the model");
    Patch patch;
    const uint32_t code = Compare(db, patch);
    CMF_TPC_DropDB(NAME, 1);
    if (code)
        return Report(code, "patch of the model");
    std::swap(*pstAtom, patch.atoms);
    return PLT_OK;
}

MIM_MASTER_ATOM *MIM_GetGlobalMasterAtom(void)
{
    return &g_all;
}

uint32_t MIM_MasterAtom_UpdateMim(MIM_MASTER_ATOM *pstAtom, CFG_LOCAL_DATA *)
{
    return pstAtom ? Apply(pstAtom) : Report(PLT_ERR_NULL, "master atoms");
}

uint32_t MIM_UpdateGlobalMasterAtom(MIM_MASTER_ATOM *pstAtom, CFG_LOCAL_DATA *)
{
    if (!pstAtom || !pstAtom->uiCount || pstAtom == &g_all)
        return PLT_OK;
    if (uint32_t code = Apply(pstAtom))
        return code;
    for (const Atom *atom = First(pstAtom); atom; atom = atom->next)
        Append(&g_all, new Atom(*atom));
    g_all.uiApplied = g_all.uiCount;
    return PLT_OK;
}

uint32_t MIM_MasterAtom_Extract(MIM_MASTER_ATOM *pstAtom, uint64_t *pullPos, uint32_t uiLimit, void **ppData,
                                uint32_t *puiLen, CFG_LOCAL_DATA *)
{
    if (!pstAtom || !pullPos || !ppData || !puiLen)
        return Report(PLT_ERR_NULL, "master atoms");
    *ppData = nullptr;
    *puiLen = 0;
    const Atom *atom = First(pstAtom);
    for (uint64_t skip = *pullPos; atom && skip; --skip)
        atom = atom->next;
    if (!atom) {
        *pullPos = 0;
        return PLT_OK;
    }
    std::vector<uint8_t> out(4); // u16 0, u16 count
    uint16_t count = 0;
    for (const Atom &first = *atom; atom && MayFollow(first, *atom); atom = atom->next, ++count) {
        if (count == UINT16_MAX || out.size() + SizeOf(*atom) > uiLimit)
            break;
        WriteAtom(*atom, out);
    }
    if (!count)
        return Report(PLT_ERR_FULL, "master atom");
    Store(&out[2], count);
    *ppData = QEB_Malloc_F(g_uiCmfMemPt, static_cast<uint32_t>(out.size()), __FILE__, __LINE__);
    if (!*ppData)
        return Report(PLT_ERR_MEMORY, "master atoms");
    memcpy(*ppData, out.data(), out.size());
    *puiLen = static_cast<uint32_t>(out.size());
    *pullPos = atom ? *pullPos + count : 0;
    return PLT_OK;
}

uint32_t MIM_MasterAtom_Restore(MIM_MASTER_ATOM *pstAtom, const void *pData, uint32_t uiLen, CFG_LOCAL_DATA *)
{
    if (!pstAtom || !pData)
        return Report(PLT_ERR_NULL, "master atoms");
    if (uiLen < 4)
        return Report(WRONG_LENGTH, "master atoms");
    auto *at = static_cast<const uint8_t *>(pData), *end = at + uiLen;
    MIM_MASTER_ATOM received{};
    uint32_t count = Load<uint16_t>(at + 2);
    at += 4;
    while (received.uiCount < count) {
        Atom *atom = ReadAtom(at, end);
        if (!atom) {
            MIM_MasterAtom_Clean(&received);
            return Report(WRONG_LENGTH, "master atoms");
        }
        Append(&received, atom);
    }
    if (pstAtom == &g_all)
        if (uint32_t code = Apply(&received)) {
            MIM_MasterAtom_Clean(&received);
            return code;
        }
    for (Atom *atom = First(&received); atom;) {
        Atom *next = atom->next;
        Append(pstAtom, atom);
        atom = next;
    }
    if (pstAtom == &g_all)
        g_all.uiApplied = g_all.uiCount;
    return PLT_OK;
}

void MIM_MasterAtom_Clean(MIM_MASTER_ATOM *pstAtom)
{
    if (!pstAtom)
        return;
    for (Atom *atom = First(pstAtom); atom;) {
        Atom *next = atom->next;
        delete atom;
        atom = next;
    }
    *pstAtom = {};
}

void *MIM_ReadyMasterCache(CFG_LOCAL_DATA *pstLocal)
{
    if (!Model())
        MIM_ResetMasterCache(pstLocal);
    return const_cast<ClassBlock *>(Model());
}

uint32_t MIM_MasterCache_GetDomComplex(void *hCache, uint32_t uiCid, char *szName, uint32_t uiSize)
{
    if (!hCache || !szName)
        return Report(PLT_ERR_NULL, "class name");
    const MIM_CLASS_INFO *info = static_cast<const ClassBlock *>(hCache)->Find(uiCid);
    if (!info || KindOf(uiCid) == PLT_KIND_ORDINARY)
        return PLT_ERR_NOT_FOUND;
    return MIM_LIB_GetClassNameByCid(uiCid, szName, uiSize, nullptr);
}

void MIM_MasterCache_MemoryFormat(void *pOutput, CMF_DBG_PRINT pfnPrint)
{
    const ClassBlock *block = Model();
    if (!pfnPrint || !block)
        return;
    pfnPrint(1, pOutput, "Data model: %u classes, %u fields, %u bytes, %u always open\r\n",
             static_cast<uint32_t>(block->Classes().size()), static_cast<uint32_t>(block->FieldCount()),
             static_cast<uint32_t>(block->Bytes()), g_alwaysOpen);
}

void MIM_MasterCache_Aging(CFG_LOCAL_DATA *)
{
    FreeOldImages();
}

void MIM_ResetMasterCache(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t db = NONE;
    if (CFG_GetMasterDBID(&db, pstLocal) == PLT_OK)
        PLT_ModelLoad(db);
}

uint32_t MIM_RefreshMasterCacheForDimCfgWhiteList(uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    constexpr uint16_t ALWAYS_OPEN = 271;
    g_alwaysOpen = 0;
    uint32_t code = RecordLength({NONE, uiRdbId, ALWAYS_OPEN})
                        ? CountRecords({NONE, uiRdbId, ALWAYS_OPEN}, nullptr, g_alwaysOpen)
                        : PLT_OK;
    return code == PLT_DB_NO_TABLE ? PLT_OK : code;
}
