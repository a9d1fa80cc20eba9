// A short list of who configures what how often, written to the log now and then and emptied.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_IC_BRIEF_MAX_NUM = 50;
inline constexpr uint32_t CFG_IC_BRIEF_TEXT_SIZE = 800;

struct CFG_IC_BRIEF_KEY {
    uint32_t uiSenderId;
    uint32_t uiClassId;
    uint16_t usOpCode;
};
struct CFG_IC_BRIEF_NODE {
    KEL_AVL3_NODE stNode;
    CFG_IC_BRIEF_KEY stKey;
    uint8_t ucFault;
    uint16_t usCount;
    QEB_SYSTIME stStart; // of the first
    QEB_SYSTIME stEnd;   // of the last
};
struct CFG_IC_BRIEF {
    KEL_AVL3_TREE stTree;
    KEL_AVL3_INFO stTreeInfo;
    uint32_t uiNum;
    char szText[CFG_IC_BRIEF_TEXT_SIZE];
    uint32_t uiPos;
};

extern "C" {

uint32_t CMF_DBG_IC_Brief_Init(void);
uint32_t CMF_DBG_IC_Brief_Update(const void *pstInnerRec);
uint32_t CMF_DBG_IC_Brief_BurnAfterReading(void); // writes the list and empties it
void CMF_DBG_IC_Brief_UnInit(void);

extern CFG_IC_BRIEF *g_pstIcBrief;        // null before its first use
CFG_IC_BRIEF *CMF_DBG_IC_Brief_Get(void); // for other components
int32_t CMF_DBG_IC_Brief_Compare(const void *pvKeyA, const void *pvKeyB);

} // extern "C"
