#include "board/partner.h"

namespace board
{

Partner::Partner(uint32_t type, uint32_t instance)
    : id(PLT_AddPeer(
          type, instance, [](DMS_MSG *message, void *self) { static_cast<Partner *>(self)->Handle(*message); }, this))
{
}

Partner::~Partner()
{
    PLT_RemovePeer(id, false);
}

} // namespace board
