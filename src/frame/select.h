// Reads fields of a table of the data model into a record that holds just them.
//
//   uint32_t uiKind = 0;
//   uint32_t uiRet = Select(uiDbId, TABLE_ERROR_KIND).Where(FIELD_ITEM, uiInfoCode).First<FIELD_KIND>(uiKind);
//
// A stored row also has a word of flags in front and the object's number behind, so it is never
// read whole. Fields count from 1, as in the model. No match is PLT_ERR_NOT_FOUND; fields that
// together are not as long as the record are CFG_ERR_PARA_INVALID.
#pragma once
#include <cstring>
#include <type_traits>
#include <vector>

#include "cfg.h"

class Select
{
public:
    enum Comparison : uint32_t { EQUAL = 0, AT_MOST = 3, AT_LEAST = 5 };

    // With a candidate: the table as its session sees it.
    Select(uint32_t uiDbId, uint16_t usTblId, uint32_t uiCdbId = CFG_DB_NONE)
        : uiDbId(uiDbId), uiCdbId(uiCdbId), usTblId(usTblId)
    {
    }

    // The value has the field's own width.
    template <class T> Select &Where(uint8_t ucField, T value, Comparison enHow = EQUAL)
    {
        static_assert(std::is_integral_v<T>);
        CMF_DB_COND &stCond = stConds.astCond[stConds.usNum++];
        stCond.ucFieldId = ucField;
        stCond.uiOp = enHow;
        memcpy(stCond.aucValue, &value, sizeof(value));
        return *this;
    }

    template <uint8_t... FIELDS, class Rec> uint32_t First(Rec &stRec) const
    {
        return Read({sizeof...(FIELDS), {FIELDS...}}, &stRec, sizeof(Rec), 1);
    }

    template <uint8_t... FIELDS, class Rec> uint32_t All(std::vector<Rec> &records) const
    {
        uint32_t uiNum = 0;
        if (uint32_t uiRet = CMF_TPC_CountMatchingRecs(uiCdbId, uiDbId, usTblId, &stConds, &uiNum))
            return uiRet;
        records.resize(uiNum);
        return uiNum ? Read({sizeof...(FIELDS), {FIELDS...}}, records.data(), sizeof(Rec), uiNum) : PLT_ERR_NOT_FOUND;
    }

private:
    uint32_t Read(const CMF_DB_FIELDS &stFields, void *pvRecords, uint32_t uiRecLen, uint32_t uiNum) const
    {
        CMF_DB_RECBUF stBuf{.uiBufLen = uiNum * uiRecLen, .pucBuf = static_cast<uint8_t *>(pvRecords)};
        if (uint32_t uiRet = CMF_TPC_SelectAllRec(uiCdbId, uiDbId, usTblId, &stConds, &stFields, &stBuf))
            return uiRet;
        return stBuf.uiRecLen == uiRecLen && stBuf.usRecNum == uiNum ? CFG_OK : CFG_ERR_PARA_INVALID;
    }

    uint32_t uiDbId, uiCdbId;
    uint16_t usTblId;
    CMF_DB_CONDS stConds{};
};
