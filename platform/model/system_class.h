// Which classes are the component's own (component.model), and those of them that the platform reads, too.
#pragma once
#include <cstdint>

inline constexpr uint32_t CFG_CLASS_LOCATION = 0x0D30002B;
inline constexpr uint32_t CFG_CLASS_COMPONENT = 0x0D30002D;
inline constexpr uint32_t CFG_CLASS_LOC_VERI_CODE = 0x08140501;
inline constexpr uint32_t CFG_CLASS_CLI_POLICY = 0x08161065;

// Which virtual systems are detached: the class that is edited, and the view that is handed out.
inline constexpr uint32_t CFG_CLASS_VS_CONTAINER_TABLE = 0x0814065A;
inline constexpr uint32_t CFG_CLASS_VS_CONTAINER = 0x0814A65A; // CMF_VS_CONTAINER
inline constexpr uint32_t CFG_CLASS_VS_MIRROR = 0x08140578;    // CFG_VS_MIRROR_REC

namespace model
{

// Whether the product's model has the class; the others are the component's.
constexpr bool IsOfProduct(uint32_t cid)
{
    return cid >> 16 == 0x07F0;
}

} // namespace model
