// What partners have got and not answered yet. One that begins anew knows of none of it: the component then answers
// itself in his name, that his time is over, and whoever waits for him need not do so for hours. What the command line
// goes on with meanwhile is asked for once more.
#pragma once
#include "frame/message/message.h"

struct OpenRequest;

// Null: the message expects no answer, or does not go to a partner.
OpenRequest *NoteRequest(uint32_t uiReceiver, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void ForgetRequest(OpenRequest *pstOpen, CFG_LOCAL_DATA *pstLocal); // null is allowed
void NoteAnswer(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void AnswerForLost(uint32_t uiPartner, CFG_LOCAL_DATA *pstLocal);
void FreeOpenRequests(CFG_LOCAL_DATA *pstLocal);
