// An answer that promises something about the next start waits until the standby has all that it was
// told: both boards may lose their power, and either may start alone. The event carries nothing; the
// standby answers it when those before it have taken effect.
#pragma once
#include "backup/registry.h"

// Takes a final answer that is ready to be sent, to an agent or an application, and sends it later.
// pstRsp stays the caller's when there is nobody to wait for.
void HoldAnswerForStandby(DMS_MSG *&pstRsp, CFG_LOCAL_DATA *pstLocal);

extern "C" CFG_BAK_NOTIFY_FN CFG_Bakevt_HeldAnswerNotify;
