// The conditions of a query, whose values have the lengths that their sender chose.
#pragma once
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "frame/failure.h"
#include "frame/message/message.h"

struct QueryCondition {
    uint8_t ucField = 0;
    uint8_t ucCompare = 0; // 0 equal
    std::span<const uint8_t> value;

    // A shorter value is a smaller number.
    uint32_t Number() const
    {
        uint32_t uiValue = 0;
        if (!value.empty())
            memcpy(&uiValue, value.data(), std::min(value.size(), sizeof(uiValue)));
        return uiValue;
    }
    // For those who refuse a value that is too short.
    template <class T> uint32_t Take(T &stValue) const
    {
        if (value.size() < sizeof(T))
            return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "FieldLen");
        memcpy(&stValue, value.data(), sizeof(T));
        return CFG_OK;
    }
    // It ends at its first zero.
    std::string Text() const
    {
        const char *pcText = reinterpret_cast<const char *>(value.data());
        return value.empty() ? std::string() : std::string(pcText, strnlen(pcText, value.size()));
    }
};

// The class that a query asks for.
inline uint32_t QueriedClass(const DMS_MSG *pstReq)
{
    constexpr uint32_t CLASS_OFFSET = 48;
    return MsgField<uint32_t>(pstReq, CLASS_OFFSET);
}

// The atom that asks. It also is the condition area.
inline uint32_t QueryAtom(const DMS_MSG *pstReq, CMF_ATOM *&pstAtom)
{
    pstAtom = nullptr;
    const uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom);
    return uiRet || pstAtom ? uiRet : CFG_ERR_PARA_NULLPTR;
}

// One condition of the atom, counted from 0. Its value stays in the message.
inline uint32_t ReadCondition(const CMF_ATOM *pstAtom, uint32_t uiIndex, QueryCondition &condition,
                              std::source_location at = std::source_location::current())
{
    CMF_FLD_DESC stField{};
    const uint8_t *pucValue = nullptr;
    if (uint32_t uiRet = CMF_GetTblFldCond(pstAtom, uiIndex, &stField, &pucValue))
        return Fail(uiRet, "GetTblFldCond", at);
    condition = {stField.ucFieldId, stField.ucCompare, {pucValue, pucValue ? size_t{stField.usFieldLen} : 0}};
    return CFG_OK;
}

// The first condition of a query that must have one.
inline uint32_t ReadFirstCondition(const DMS_MSG *pstReq, QueryCondition &condition,
                                   std::source_location at = std::source_location::current())
{
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = QueryAtom(pstReq, pstAtom))
        return Fail(uiRet, "GetNextAtom", at);
    return ReadCondition(pstAtom, 0, condition, at);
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
    for (uint8_t n = 0; n < ucNum; ++n)
        if (uint32_t uiRet = ReadCondition(pstAtom, n, conditions.emplace_back(), at))
            return uiRet;
    return CFG_OK;
}
