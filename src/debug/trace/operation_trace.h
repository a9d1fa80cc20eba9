// Which requests are traced as operations of a user. Their records open when the request arrives and
// close with the response.
#pragma once
#include "debug/registration.h"

extern "C" {

bool CFG_IsUserOperation(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
