// Asks the DBMS component for differences: the first request for two configurations, further
// pages, and the end before the end.
#pragma once
#include "checkpoint/difference/difference_cursor.h"

// Always the first block of a first request.
inline constexpr uint16_t CFG_BLOCK_DIFF_LABEL = 121; // u32: 1 without tags
inline constexpr uint16_t CFG_BLOCK_DIFF_CKP = 118;   // CFG_DIFF_CKP_BLOCK
// Stands for the running configuration and carries no path.
inline constexpr uint16_t CFG_BLOCK_DIFF_DOMAIN = 125;
inline constexpr uint16_t CFG_BLOCK_DIFF_FILE = 30; // CFG_DIFF_FILE_BLOCK

#pragma pack(push, 1)
// Laid directly over message bytes, as are the two structures below, so packing and field order
// are part of the format.
struct CFG_DIFF_CKP_BLOCK {
    uint16_t usType;
    // Length of what follows this field, here 260 of 264 bytes.
    uint16_t usLen;
    uint32_t uiCrc;
    char szPath[256];
};
struct CFG_DIFF_DOMAIN_BLOCK {
    uint16_t usType;
    uint16_t usLen;
    uint32_t uiLrID;
    uint32_t uiVrID; // 0xFFFFFFFF: virtual systems have no configuration of their own
};
struct CFG_DIFF_FILE_BLOCK {
    uint16_t usType;
    uint16_t usLen;
    // For a startup database, the path of its unpacked text.
    char szPath[256];
};
#pragma pack(pop)
// Message lengths are added up from these sizes.
static_assert(sizeof(CFG_DIFF_CKP_BLOCK) == 264 && sizeof(CFG_DIFF_DOMAIN_BLOCK) == 12 &&
              sizeof(CFG_DIFF_FILE_BLOCK) == 260);

extern "C" {

// By the cursor's kind.
typedef uint32_t CFG_DIFF_REQ_FN(uint16_t usSessionId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiTransNo,
                                 uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq);
// The one to call: it chooses among the four below and fills the head, which they leave alone.
CFG_DIFF_REQ_FN CFG_CreateQueryCfgDiffReqMsg;
// Each success moves the cursor to its next pair.
CFG_DIFF_REQ_FN CFG_CreateQueryCfgDiffReqMsgForCkp;
CFG_DIFF_REQ_FN CFG_CreateQueryCfgDiffReqMsgForFile;
CFG_DIFF_REQ_FN CFG_CreateQueryCfgDiffReqMsgForRunCkp;
CFG_DIFF_REQ_FN CFG_CreateQueryCfgDiffReqMsgFor2Ckp;

// The caller has to send the message; the cancellation below sends its own.
uint32_t CFG_CreateQueryCfgDiffMidReqMsg(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq);
uint32_t CFG_SendCancelQueryCfgDiff(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

void CFG_AddDomainBlock(CFG_DIFF_DOMAIN_BLOCK *pstBlock, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Looks for the file in both checkpoint folders; usSessionId is not used.
uint32_t CFG_ConstructCommitFileNameBlock(CFG_DIFF_CKP_BLOCK *pstBlock, uint32_t uiCrc, const char *szName,
                                          uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Can unpack a file and note the folder in the cursor.
uint32_t CFG_AddSaveConfigBlock(CFG_DIFF_FILE_BLOCK *pstBlock, CFG_CFG_DIFF_CURSOR *pstCursor, const char *szName,
                                uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsKeyReplaceCmpCfgFile(const char *szName, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
