#include "debug/trace/operation_trace.h"

#include <algorithm>

#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "session/session.h"

namespace
{

// What peers and the component say to each other, not a user.
constexpr uint8_t NO_USER_TYPES[] = {0, 18, 20, 25, 26, 27, 28, 29, 36, 49, 50, 51, 52, 53, 60, 61, 63, 64, 65, 66, 74};

} // namespace

bool CFG_IsUserOperation(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal) {
        Fail(CFG_ERR_PARA_NULLPTR, "IsUserOperation");
        return false;
    }
    if (IsOwnId(CFG_CommMsgSendIdGet(pstMsg), pstLocal) && IsOwnId(CFG_CommMsgRecvIdGet(pstMsg), pstLocal))
        return false;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    if (pstSession && SessionKind(*pstSession) == CFG_SSN_KIND_BUILDRUN)
        return false;
    return std::find(std::begin(NO_USER_TYPES), std::end(NO_USER_TYPES), pstMsg->ucMsgType) == std::end(NO_USER_TYPES);
}
