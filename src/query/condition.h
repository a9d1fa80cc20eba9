// The conditions of a query, whose values have the lengths that their sender chose.
#pragma once
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "frame/failure.h"

struct QueryCondition {
    uint8_t ucField;
    uint8_t ucCompare; // 0 equal
    std::span<const uint8_t> value;

    // A shorter value is a smaller number.
    uint32_t Number() const
    {
        uint32_t uiValue = 0;
        if (!value.empty())
            memcpy(&uiValue, value.data(), std::min(value.size(), sizeof(uiValue)));
        return uiValue;
    }
    std::string Text() const
    {
        const char *pcText = reinterpret_cast<const char *>(value.data());
        return value.empty() ? std::string() : std::string(pcText, strnlen(pcText, value.size()));
    }
};

// The atom that asks. It also is the condition area.
inline uint32_t QueryAtom(const DMS_MSG *pstReq, CMF_ATOM *&pstAtom)
{
    pstAtom = nullptr;
    const uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom);
    return uiRet || pstAtom ? uiRet : static_cast<uint32_t>(CFG_ERR_PARA_NULLPTR);
}

inline uint32_t ReadConditions(const DMS_MSG *pstReq, std::vector<QueryCondition> &conditions,
                               std::source_location at = std::source_location::current())
{
    CMF_ATOM *pstAtom = nullptr;
    uint8_t ucNum = 0;
    if (uint32_t uiRet = QueryAtom(pstReq, pstAtom))
        return Fail(uiRet, "GetNextAtom", at);
    if (uint32_t uiRet = CMF_GetCondNum(pstAtom, &ucNum))
        return Fail(uiRet, "GetCondNum", at);
    for (uint8_t n = 0; n < ucNum; ++n) {
        CMF_FLD_DESC stField;
        const uint8_t *pucValue = nullptr;
        if (uint32_t uiRet = CMF_GetTblFldCond(pstAtom, n, &stField, &pucValue))
            return Fail(uiRet, "GetTblFldCond", at);
        conditions.push_back({stField.ucFieldId, stField.ucCompare, {pucValue, stField.usFieldLen}});
    }
    return CFG_OK;
}
