// Fields of a structure whose bytes are turned, by their place.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>

struct TurnedField {
    uint16_t usAt;
    uint8_t ucWidth;
    uint8_t ucNum = 1; // one behind the other
};

// Nothing beyond the length is touched; a field that it cuts stays as it is.
inline void Turn(void *pvData, uint32_t uiLen, std::span<const TurnedField> fields)
{
    for (const TurnedField &stField : fields)
        for (uint32_t uiNo = 0; uiNo < stField.ucNum; ++uiNo) {
            const uint32_t uiAt = stField.usAt + uiNo * stField.ucWidth;
            if (uiAt + stField.ucWidth > uiLen)
                return;
            uint8_t *pucField = static_cast<uint8_t *>(pvData) + uiAt;
            std::reverse(pucField, pucField + stField.ucWidth);
        }
}
