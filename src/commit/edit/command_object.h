// The commands of an edit request become objects of the session's candidate, and the ECM peer
// is asked to process them one by one.
#pragma once
#include "commit/edit/edit_config.h"

#pragma pack(push, 1)
// A field of a command block; its value follows.
struct CFG_CMD_FIELD {
    uint16_t usFieldId;
    uint8_t ucRes2;
    uint8_t ucFlags; // CFG_CMDFIELD_CLEAR
    uint16_t usRes4;
    uint16_t usLen;
};
// Request to the ECM peer, behind the message header.
struct CFG_PROCESS_OBJ_BLOCK {
    CFG_CFGI_BLOCK stHead; // the edit context's block type, length 8
    uint32_t uiPhase;      // CFG_OBJ_PHASE
    uint32_t uiObjId;      // 0: concerns no object in particular
};
#pragma pack(pop)
static_assert(sizeof(CFG_CMD_FIELD) == 8 && sizeof(CFG_PROCESS_OBJ_BLOCK) == 12);

inline constexpr uint8_t CFG_CMDFIELD_CLEAR = 32;
// Flags of a command block.
inline constexpr uint8_t CFG_CMDFLAG_AGGREGATE = 2; // belongs together with the command before
inline constexpr uint8_t CFG_CMDFLAG_DEPENDENT = 4;
inline constexpr uint8_t CFG_CMDFLAG_CLEAR = 16; // some of its fields are to be cleared

// Blocks in front of an ECM answer's information block: what the edit created.
inline constexpr uint16_t CFG_BLOCK_AUTO_ID = 197;
inline constexpr uint16_t CFG_BLOCK_AUTO_STR = 204;

// What CFG_ParseCmdObj made of one command.
struct CFG_CMD_OBJ {
    uint32_t uiObjId;
    uint16_t usOptType;
    uint8_t ucAggregate;
    uint8_t ucDependent;
};

// Which objects CFG_DeleteDepData removes.
enum CFG_DEL_DEP_KIND : uint32_t {
    CFG_DEL_DEP_ROOT = 0,      // a request's whole tree
    CFG_DEL_DEP_CMD = 1,       // one command
    CFG_DEL_DEP_GROUP = 2,     // all commands of a group
    CFG_DEL_DEP_WELLKNOWN = 3, // a batch object
};

extern "C" {

// Decomposes the request and starts its first object. 0 with *puiFinished 0: an answer or an
// undoing is awaited; 0 with 1: all is done.
uint32_t CFG_CycleProcessObjs(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRootObjId,
                              CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal, uint32_t *puiFinished);
uint32_t CFG_ParseCmdObjAll(uint16_t usSessionId, const DMS_MSG *pstMsg, uint32_t uiRootObjId,
                            CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal, uint32_t *puiFinished);
// One command: the request's block of that index.
uint32_t CFG_ParseCmdObj(uint16_t usSessionId, uint32_t uiRootObjId, const CFG_CFGI_BLOCK *pstBlock, uint32_t uiIndex,
                         CFG_CMD_OBJ *pstCmd, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InsertCmdObj2Dep(const DEP_OBJ_BLOCK *pstBlock, uint16_t usSessionId, uint32_t uiRootObjId,
                              uint32_t *puiObjId, CFG_LOCAL_DATA *pstLocal);
// Splits a copy of a command block: the fields to clear go into a block of their own, which the
// caller frees. The request stays as it is.
uint32_t CFG_ParseClearFieldObj(DEP_OBJ_BLOCK *pstBlockCopy, DEP_OBJ_BLOCK **ppstClear, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDependentObjValid(uint16_t usSessionId, uint32_t uiObjId, const DEP_OBJ_BLOCK *pstBlock, uint32_t uiClassId);
uint32_t CFG_AllocFatherObj(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiIterFlag, uint32_t *puiRootObjId,
                            CFG_LOCAL_DATA *pstLocal);

// Makes an object the current one of its edit.
uint32_t CFG_SetCfgEditContext(CFG_SESSION_CB *pstSession, uint32_t uiObjId, CFG_EDIT_CONTEXT *pstEdit,
                               CFG_LOCAL_DATA *pstLocal);

// The virtual systems that an object concerns, and who of them has had its notices.
inline constexpr uint32_t CFG_SCRIPT_BEFORE = 1;
inline constexpr uint32_t CFG_SCRIPT_AFTER = 3;
uint32_t CFG_DepCreateVrListHandleByObj(uint32_t uiObjId, CFG_SESSION_CB *pstSession, CFG_EDIT_VR **ppstVrArray,
                                        CFG_LOCAL_DATA *pstLocal);
CFG_EDIT_VR *CFG_DepCreateScriptVrList(uint16_t usSessionId, uint32_t uiNum, const uint32_t *puiVrId,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DepSetScriptFlag(CFG_SESSION_CB *pstSession, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiScriptType,
                              uint8_t ucValue, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DepGetIdleVrExecuteBefore(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiFound, uint32_t *puiVrID,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DepGetIdleVsExecuteAfter(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiFound, uint32_t *puiVrID,
                                      CFG_LOCAL_DATA *pstLocal);

// Asks the ECM peer to process the current object; on success the session waits for the answer.
uint32_t CFG_NotifyEcmProcessObj(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiPhase, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendProcessObjReq2ECM(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiPhase, CFG_LOCAL_DATA *pstLocal);
// Reads the answer: its result, what was created, its information codes.
uint32_t CFG_ParseDecomposeResult(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiResult,
                                  CFG_LOCAL_DATA *pstLocal);

// Writes an object into the candidate without asking anybody.
uint32_t CFG_ConfigObjMsgProcess(CFG_EDIT_CONTEXT *pstEdit, uint16_t usSessionId, uint32_t uiObjId,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsComplexObj(const DEP_OBJ_BLOCK *pstBlock, uint8_t *pucComplex, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteDepData(uint16_t usSessionId, uint32_t uiKind, uint32_t uiObjId, const DEP_AGGRE_GROUP *pstGroup,
                           CFG_LOCAL_DATA *pstLocal);
void CFG_UpdateMsgSeq(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
