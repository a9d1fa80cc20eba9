// Actions on files that the component asks for.
#include "board/partner/ecm/ecm.h"
#include "board/partner/transfer/transfer.h"
#include "query/action.h"

namespace board
{

Task<uint32_t> Ecm::Transfer(Message request)
{
    return CarryTo(TransferService::IdOn(LOC_GetLocationID()), CFG_ERR_TRANSFILE_FAILED, std::move(request));
}

// This product has nothing of its own to clear. The component's action reads the same two flags.
Task<uint32_t> Ecm::ClearStartup(Message request)
{
    return HandOver(PLT_CFG_PID, std::move(request), CFG_ACTION_RESET_STARTUP);
}

} // namespace board
