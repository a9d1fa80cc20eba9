// Which two configurations a difference query compares: a cursor made of its conditions. A query
// over the whole history compares one pair of checkpoints after another.
#pragma once
#include "checkpoint/control_block.h"

enum CFG_DIFF_KIND : uint32_t {
    CFG_DIFF_CKP_PAIRS = 0,
    CFG_DIFF_FILES = 1,       // startup files, with their full path
    CFG_DIFF_CKP_RUNNING = 2, // a checkpoint file and the running configuration
    CFG_DIFF_FILES_AS_GIVEN = 3,
    CFG_DIFF_TWO_CKP = 4,
};

// ucQueryState.
inline constexpr uint8_t CFG_DIFF_MORE = 2; // the DBMS component has more text for this pair
inline constexpr uint8_t CFG_DIFF_PAIR_DONE = 3;

// Fields of a query's conditions.
enum CFG_DIFF_COND : uint8_t {
    CFG_DIFF_COND_CKP = 1, // what this checkpoint changed
    CFG_DIFF_COND_SINCE = 2,
    CFG_DIFF_COND_LAST_NUM = 3,
    CFG_DIFF_COND_RUNNING = 7,
    CFG_DIFF_COND_FILE_LEFT = 8,
    CFG_DIFF_COND_FILE_RIGHT = 9,
    CFG_DIFF_COND_REVERSE = 10,
    CFG_DIFF_COND_LABEL_LEFT = 11,
    CFG_DIFF_COND_LABEL_RIGHT = 12,
    CFG_DIFF_COND_TAG = 13,
    CFG_DIFF_COND_AFTER = 14,
    CFG_DIFF_COND_COMMIT_RIGHT = 15,
    CFG_DIFF_COND_COMMIT_LEFT = 16,
    CFG_DIFF_COND_LATEST_NUM = 17,
    CFG_DIFF_COND_ID_LEFT = 18,
    CFG_DIFF_COND_ID_RIGHT = 19,
};

inline constexpr uint32_t CFG_DIFF_PAIR_NUM = 80;

struct CFG_DIFF_CKP_PAIR {
    uint32_t uiLeftCommitId; // the older one
    uint32_t uiLeftCrc;
    uint32_t uiRightCommitId;
    uint32_t uiRightCrc;
};

struct CFG_CFG_DIFF_CURSOR {
    uint32_t uiDiffKind;
    CFG_DIFF_CKP_PAIR astCkpPair[CFG_DIFF_PAIR_NUM];
    uint32_t uiCurPairIdx; // the next to ask for
    uint32_t uiPairNum;
    uint8_t ucQueryState;
    uint8_t ucUnzipDirFlag; // acUnzipDir holds an unpacked startup database
    uint32_t uiNoMerge;     // each pair has a header of its own
    uint32_t uiHeadDue;     // and it has not been sent yet
    uint32_t uiReverse;
    uint32_t uiWithRunning; // 1: one side is the running configuration
    uint32_t uiCrcLeft;
    char acFileLeft[256]; // empty: unused
    uint32_t uiCrcRight;
    char acFileRight[256];
    char acUnzipDir[256];
    CFG_TIMER stKeepAliveTimer;
    uint8_t *pucHeadText; // owned; the next pair's header
};

extern "C" {

uint32_t CFG_GetCfgDiffCursorByCond(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_CFG_DIFF_CURSOR *pstCursor,
                                    uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// All pairs, newest first; uiLatestNum not 0: only so many.
uint32_t CFG_GetCfgDiffCursorByAllCkp(uint32_t uiVsId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiLatestNum,
                                      CFG_LOCAL_DATA *pstLocal);

// One condition each.
uint32_t CFG_GetCfgDiffCursorBySpeciCkp(uint32_t uiCommitId, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCursorBySinceCkp(uint32_t uiCommitId, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCursorByLastCkpNum(uint32_t uiNum, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCursorByCommitLabel(const char *szLabel, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                           uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCursorByAftCommitLabelCond(const char *szLabel, uint32_t uiVsId, CFG_CFG_DIFF_CURSOR *pstCursor,
                                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCursorByCommitID(const char *szLabel, uint32_t uiVsId, uint8_t ucField,
                                        CFG_CFG_DIFF_CURSOR *pstCursor, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCursorByUserLabel(const char *szLabel, CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb,
                                         uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCursor4Ckp(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_CFG_DIFF_CURSOR *pstCursor,
                                  CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCommitLeft(CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb, const char *szLabel,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffCommitRight(CFG_CFG_DIFF_CURSOR *pstCursor, CFG_VS_CKP_CB *pstCkpCb, const char *szLabel,
                                   CFG_LOCAL_DATA *pstLocal);

CFG_CKP_INFO *CFG_GetPreCkpForDiff(CFG_CKP_INFO *pstCkp, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal); // or null
uint32_t CFG_GetCkpListByCommitID(uint16_t usSessionId, uint32_t uiCommitId, CFG_CKP_INFO **ppstCkp,
                                  CFG_LOCAL_DATA *pstLocal); // 1: none
uint32_t CFG_CheckParseCommitLabel(const char *szLabel, uint32_t *puiCommitId, CFG_LOCAL_DATA *pstLocal);
void CFG_CorrectDiffCursor(CFG_CFG_DIFF_CURSOR *pstCursor, CFG_LOCAL_DATA *pstLocal); // turns it round if asked to
uint32_t CFG_GetCommitTimeString(char **pszTime, const CFG_REC_TIME *pstTime,
                                 CFG_LOCAL_DATA *pstLocal); // SYS_DataTypeFree

} // extern "C"
