// Makes the files of a first start from the text form of a model. The databases are built
// in memory, saved and dropped, so the program that runs this has no trace of them after.
#include <sstream>
#include <string>

#include "platform/database/database.h"
#include "platform/model/class.h"
#include "platform/model/record.h"
#include "platform/model/source.h"
#include "platform/model/table.h"
#include "platform/system/archive.h"

using namespace model;

namespace
{

constexpr uint32_t HOST_ORDER = 1;
constexpr uint32_t SHORT_DESCRIPTION = 256;

// A database that exists only until it is saved.
class Draft
{
public:
    explicit Draft(const char *name) : m_name(name)
    {
        CMF_DB_DEF parameters{{0x100000, 0x100000, 0x200000, 0, 256, 0}};
        CMF_TPC_DropDB(name, 1);
        m_code = CMF_TPC_CreateDB(name, "", &parameters, nullptr);
        if (!m_code)
            m_code = CMF_TPC_OpenDB("", name, &m_id);
    }
    ~Draft() { CMF_TPC_DropDB(m_name, 1); }
    uint32_t Code() const { return m_code; }
    uint32_t Id() const { return m_id; }
    uint32_t Save(std::span<const uint8_t> description, const std::string &path)
    {
        uint32_t code = CMF_TPC_SetDBDesc(m_name, description.data(), static_cast<uint32_t>(description.size()));
        return code ? code : PLT_StoreSave(m_id, path.c_str());
    }

private:
    const char *m_name;
    uint32_t m_id = NONE, m_code;
};

template <class Record> uint32_t Insert(uint32_t db, uint16_t table, const Record &record)
{
    return InsertRecord({NONE, db, table}, {reinterpret_cast<const uint8_t *>(&record), sizeof record});
}

template <size_t N> void SetName(char (&to)[N], const std::string &name)
{
    memcpy(to, name.c_str(), std::min(name.size() + 1, N));
}

uint32_t MakeMasterTables(uint32_t db)
{
    TableDefinition tables[] = {
        TableDefinition("classinfo")
            .Number("class")
            .Field("name", 7, 15)
            .Number("flags")
            .Number("extend")
            .Field("script", 10, 2)
            .Field("white", 9, 1)
            .Key({0}),
        TableDefinition("field")
            .Number("class")
            .Field("fid", 10, 2)
            .Field("name", 7, 15)
            .Field("type", 9, 1)
            .Field("length", 10, 2)
            .Field("flags", 9, 1)
            .Number("default")
            .Number("ref")
            .Key({0, 1}),
        TableDefinition("classrelation")
            .Number("class")
            .Number("child")
            .Field("fid", 10, 2)
            .Field("action", 9, 1)
            .Key({0, 1, 2}),
        TableDefinition("defaultrec")
            .Number("class")
            .Number("number")
            .Field("slice", 10, 2)
            .Field("slices", 10, 2)
            .Field("spare", 10, 2)
            .Field("data", 8, 40)
            .Key({0, 1, 2}),
        TableDefinition("damview").Number("class").Number("ordinary").Key({0, 1}),
        TableDefinition("limit").Number("class").Field("fid", 10, 2).Number("least").Number("greatest").Key({0, 1}),
    };
    static constexpr uint16_t NUMBERS[] = {TABLE_CLASS,   TABLE_FIELD, TABLE_RELATION,
                                           TABLE_DEFAULT, TABLE_VIEW,  TABLE_LIMIT};
    for (size_t i = 0; i < std::size(tables); ++i)
        if (uint32_t code = tables[i].Make(db, NUMBERS[i]))
            return code;

    // Tables of the model that this system keeps empty; displays list them with the others.
    static constexpr struct {
        uint16_t number;
        const char *name;
    } EMPTY[] = {{11, "dynclass"},  {12, "dynfield"},       {13, "complexcmd"}, {14, "complexcmdfield"},
                 {15, "actioncmd"}, {16, "actioncmdfield"}, {18, "viewfield"},  {20, "damviewfield"},
                 {21, "damdirsub"}, {34, "scriptcontrol"},  {42, "classinfoex"}};
    for (const auto &table : EMPTY)
        if (uint32_t code =
                TableDefinition(table.name).Number("class").Number("number").Key({0, 1}).Make(db, table.number))
            return code;
    return PLT_OK;
}

uint32_t WriteClass(uint32_t db, const Source &source, const SourceClass &cls)
{
    ClassRecord record{cls.cid, {}, cls.flags, cls.extend, cls.script, cls.white};
    SetName(record.name, cls.name);
    uint32_t code = Insert(db, TABLE_CLASS, record);
    for (size_t i = 0; i < cls.fields.size() && !code; ++i) {
        const SourceField &from = cls.fields[i];
        FieldRecord field{cls.cid,
                          static_cast<uint16_t>(i + 1),
                          {},
                          from.type,
                          from.Stored(),
                          from.flags,
                          from.initial,
                          from.refers.empty() ? 0 : source.Find(from.refers)->cid};
        SetName(field.name, from.name);
        code = Insert(db, TABLE_FIELD, field);
        if (!code && (from.limits.least || from.limits.greatest))
            code = Insert(db, TABLE_LIMIT,
                          LimitRecord{cls.cid, static_cast<uint16_t>(i + 1), from.limits.least, from.limits.greatest});
    }
    for (const std::string &name : cls.behind)
        if (!code)
            code = Insert(db, TABLE_VIEW, ViewRecord{cls.cid, source.Find(name)->cid});
    return code;
}

uint32_t WriteRelations(uint32_t db, const Source &source)
{
    for (const SourceRelation &relation : source.relations) {
        RelationRecord record{source.Find(relation.cls)->cid, source.Find(relation.child)->cid, relation.fid,
                              relation.cascade};
        if (uint32_t code = Insert(db, TABLE_RELATION, record))
            return code;
    }
    return PLT_OK;
}

NewRow DefaultRow(const MIM_CLASS_INFO &info, const SourceClass &cls, uint32_t number)
{
    NewRow row(info);
    for (const auto &[fid, value] : cls.rows[number].values)
        row.Set(fid, value);
    row.SetIndex(number + 1);
    return row;
}

uint32_t WriteSlices(uint32_t db, const NewRow &row, uint32_t number)
{
    std::span<const uint8_t> bytes = row.Bytes();
    DefaultRecord record{row.View().Class().uiCid, number, 0, 0, 0, {}};
    record.slices = static_cast<uint16_t>((bytes.size() + sizeof record.bytes - 1) / sizeof record.bytes);
    for (; !bytes.empty(); ++record.slice) {
        size_t length = std::min(bytes.size(), sizeof record.bytes);
        memset(record.bytes, 0, sizeof record.bytes);
        memcpy(record.bytes, bytes.data(), length);
        if (uint32_t code = Insert(db, TABLE_DEFAULT, record))
            return code;
        bytes = bytes.subspan(length);
    }
    return PLT_OK;
}

// Default records of ordinary classes: saved ones stand in the base database, too.
uint32_t WriteRows(uint32_t masterDb, uint32_t baseDb, const ClassBlock &block, const SourceClass &cls)
{
    const MIM_CLASS_INFO &info = *block.Find(cls.cid);
    bool saved = cls.flags & PLT_CLASS_SAVED;
    uint32_t code = saved ? PLT_ModelMakeTable(baseDb, &info) : PLT_OK;
    for (uint32_t i = 0; i < cls.rows.size() && !code; ++i) {
        NewRow row = DefaultRow(info, cls, i);
        code = WriteSlices(masterDb, row, i + 1);
        if (!code && saved)
            code = InsertRecord({NONE, baseDb, info.usTblId}, row.Bytes());
    }
    return code;
}

// What applications see: plain records, the fields counted from 0.
uint32_t WriteView(uint32_t db, const ClassBlock &block, const SourceClass &cls)
{
    const MIM_CLASS_INFO &info = *block.Find(cls.cid);
    TableDefinition table(info.acName);
    std::vector<uint8_t> keys;
    for (uint32_t i = 0; i < info.usFieldNum; ++i) {
        const SourceField &field = cls.fields[i];
        table.Field(field.name, field.type, field.size, field.initial);
        if (field.flags & PLT_FIELD_KEY)
            keys.push_back(static_cast<uint8_t>(i));
    }
    uint32_t code = table.Key(keys).Make(db, info.usTblId);
    for (uint32_t i = 0; i < cls.rows.size() && !code; ++i)
        code = InsertRecord({NONE, db, info.usTblId}, DefaultRow(info, cls, i).View().Values());
    return code;
}

// Tells apart models that have one version, but other records or, for the product, other default ones: a stored
// configuration builds on both.
uint32_t RecordsCode(const Source &source)
{
    std::ostringstream text;
    text << source.version;
    for (const SourceClass &cls : source.classes) {
        if (KindOf(cls.cid) != PLT_KIND_ORDINARY || !(cls.flags & PLT_CLASS_SAVED))
            continue;
        text << '\n' << cls.cid << ' ' << cls.name;
        for (const SourceField &field : cls.fields)
            text << '\n'
                 << field.name << ' ' << +field.type << ' ' << +field.flags << ' ' << field.size << ' ' << field.initial
                 << ' ' << field.limits.least << ' ' << field.limits.greatest << ' ' << field.refers;
        for (const SourceRow &row : cls.rows)
            for (const auto &[fid, value] : row.values)
                if (!cls.isInternal)
                    text << '\n' << fid << ' ' << std::string(value.begin(), value.end());
    }
    const std::string whole = text.str();
    return KEL_MakeCrc32bit(whole.data(), static_cast<uint32_t>(whole.size()), 0);
}

std::vector<uint8_t> DescriptionOf(const Source &source, uint32_t version, size_t size, size_t textAt)
{
    std::vector<uint8_t> description(size);
    Store(&description[0], HOST_ORDER);
    Store(&description[4], version);
    Store(&description[8], RecordsCode(source));
    memcpy(&description[textAt], source.versionText.data(), source.versionText.size());
    return description;
}

uint32_t Make(const Source &source, const std::string &folder)
{
    Draft master("mkmaster"), base("mkbase"), info("mkbaseinfo");
    for (const Draft *draft : {&master, &base, &info})
        if (draft->Code())
            return draft->Code();

    uint32_t code = MakeMasterTables(master.Id());
    for (const SourceClass &cls : source.classes)
        if (!code)
            code = WriteClass(master.Id(), source, cls);
    if (!code)
        code = WriteRelations(master.Id(), source);
    std::unique_ptr<ClassBlock> block = code ? nullptr : ClassBlock::Read(master.Id(), code);
    for (const SourceClass &cls : source.classes) {
        if (!code && KindOf(cls.cid) == PLT_KIND_ORDINARY)
            code = WriteRows(master.Id(), base.Id(), *block, cls);
        if (!code && KindOf(cls.cid) == PLT_KIND_VIEW)
            code = WriteView(info.Id(), *block, cls);
    }
    constexpr size_t SHORT_TEXT = 12, RUNNING_TEXT = 16;
    const uint32_t version = source.version, records = RecordsCode(source);
    if (!code)
        code = master.Save(DescriptionOf(source, version, SHORT_DESCRIPTION, SHORT_TEXT), folder + "/master");
    if (!code)
        code =
            base.Save(DescriptionOf(source, version, RUNNING_DESCRIPTION, RUNNING_TEXT), folder + "/base_config.dat");
    if (!code) // running databases repeat its version behind the model's
        code = info.Save(DescriptionOf(source, records, SHORT_DESCRIPTION, SHORT_TEXT), folder + "/baseinfo");
    return code;
}

} // namespace

uint32_t PLT_ModelMakeTable(uint32_t uiDbId, const MIM_CLASS_INFO *pstInfo)
{
    if (!pstInfo)
        return Report(PLT_ERR_NULL, "class");
    TableDefinition table(pstInfo->acName);
    table.Field("valid", PLT_TYPE_BYTES, 4u * pstInfo->usWords);
    for (uint32_t i = 0; i < pstInfo->usFieldNum; ++i) {
        const MIM_FIELD_INFO &field = pstInfo->pstField[i];
        table.Field(field.acName, field.ucType, field.usLen - (field.ucType == PLT_TYPE_TEXT), field.uiDefault);
    }
    table.Number("sno");
    std::vector<uint8_t> keys(pstInfo->pusKeyFid, pstInfo->pusKeyFid + pstInfo->usKeyNum);
    table.Key(keys).FoundBy({static_cast<uint8_t>(pstInfo->usFieldNum + 1)});
    for (uint32_t i = 0; i < pstInfo->usFieldNum; ++i) {
        const MIM_FIELD_INFO &field = pstInfo->pstField[i];
        bool sought = field.uiRefCid || field.ucFlags & PLT_FIELD_NAME;
        if (sought && (keys.empty() || keys[0] != field.usFid))
            table.FoundBy({static_cast<uint8_t>(field.usFid)});
    }
    return table.Make(uiDbId, pstInfo->usTblId);
}

uint32_t PLT_DmMakeModel(const char *const *ppcFiles, uint32_t uiNum, const char *pcFolder)
{
    if (!ppcFiles || !pcFolder)
        return Report(PLT_ERR_NULL, "model files");
    Source source;
    bool good = uiNum > 0;
    for (uint32_t i = 0; i < uiNum; ++i)
        good &= source.Read(ppcFiles[i]);
    if (!good || !source.Check())
        return PLT_ERR_ARGUMENT;
    uint32_t code = Make(source, pcFolder);
    return code ? Report(code, "make the model") : PLT_OK;
}
