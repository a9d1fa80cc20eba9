// Answers to edits, with the information codes that were collected for their commands.
#pragma once
#include "commit/edit/edit_config.h"
#include "frame/message/response.h"

// An information block as it travels: of type CFG_BLOCK_RESULT; uiRetCode is the code,
// usAtomSeq the command's number (0 the whole request). Its items follow.
struct CFG_INFO_BLOCK {
    CFG_CFGI_BLOCK stHead;
    CFG_CFGI_RESULT stResult;
};
static_assert(sizeof(CFG_INFO_BLOCK) == 12);

// One element of an edit's information list. The copies follow in the same memory block.
struct CFG_INFO_CODE_NODE {
    DLL_NODE stNode;
    CFG_INFO_BLOCK *pstInfo;
    DEP_OBJ_BLOCK *pstCmd; // the command that it is about, or null
};

// Flags of a response's header.
inline constexpr uint16_t CFG_RSPFLAG_CONFLICT = 1;
inline constexpr uint16_t CFG_RSPFLAG_CONFLICT_USER = 2;
inline constexpr uint16_t CFG_RSPFLAG_COMMIT_NOW = 0x800;
inline constexpr uint16_t CFG_RSPFLAG_ONCE = 0x2000; // said once, after the session's flag 0x800 was raised

inline constexpr uint32_t CFG_EDIT_RSP_MAX = 63489; // bytes of blocks that no response reaches

extern "C" {

// Without the list: refusals and plain success. Also answers for a session that is gone.
uint32_t CFG_CreateEditConfigRspOnReady(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp);
// With the list; a long one is sent ahead in middle responses. An empty list gives the edit
// context's failure code.
uint32_t CFG_CreateEditConfigRsp(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateEditConfigRspForMultiInfo(CFG_WAIT_MSG_BUF *pstContext, CFG_INFO_CODE_NODE *pstFirst,
                                             DLL_NODE *pstEnd, uint32_t uiDataLen, uint8_t ucPhase,
                                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_SendEditConfigMidRsp(CFG_WAIT_MSG_BUF *pstContext, CFG_INFO_CODE_NODE *pstFirst, DLL_NODE *pstEnd,
                                  uint32_t uiDataLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetAutoIdOnEditConfigRsp(CFG_EDIT_CONTEXT *pstEdit, DMS_MSG *pstRsp, uint16_t *pusBlockNum,
                                      uint32_t *puiOffset);
uint32_t CFG_CountDataSizeOnEditConfigRsp(CFG_EDIT_CONTEXT *pstEdit, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiDataLen,
                                          CFG_INFO_CODE_NODE **ppstFirst,
                                          CFG_LOCAL_DATA *pstLocal); // for other components
uint32_t CFG_ConflictBitSetForEditRsp(DMS_MSG *pstRsp, CFG_SESSION_CB *pstSession, CFG_EDIT_CONTEXT *pstEdit,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckSessionCommitState(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint8_t *pucConflict);

// The list of an edit. Blocks are copied into it.
uint32_t CFG_InsertInfoCode2List(const CFG_INFO_BLOCK *pstInfo, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
bool CFG_InfocodeNeedMergeWithTail(const CFG_CFGI_RESULT *pstResult, DLL_LIST *pstList);
uint32_t CFG_CreateInfoCodeforObj(uint32_t uiInfoCode, uint16_t usCmdNum, CFG_INFO_BLOCK **ppstInfo,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetInfoCode2MsgContext(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiResult,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetMimInfoCodeOnEditConfig(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext);
uint32_t CFG_GetNcfErrInfo(uint32_t uiInfoCode, uint32_t *puiErrKind, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Notes a failure that concerns the whole request, or was met before a command was current.
void NoteRequestFailure(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
// The information block of an ECM's answer, behind what it may tell of new objects; null when the
// answer has none. It lies in the answer as long as its length says.
CFG_INFO_BLOCK *FindInfoBlock(const DMS_MSG *pstMsg);
