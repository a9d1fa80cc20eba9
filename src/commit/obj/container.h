// A record of what every edited object went through, for diagnosis. It is empty until somebody
// opens the box.
#pragma once
#include "commit/obj/step.h"

inline constexpr uint32_t CFG_OBJ_CONT_HIST_NUM = 24; // steps kept for each object

struct CFG_OBJ_CONT_NODE;

struct CFG_OBJ_CONT_HIST {
    CFG_OBJ_CONT_NODE *pstOwner;
    DLL_NODE stNode; // in the session's history
    const char *szStep;
    uint16_t usAttr;
    uint32_t uiSeq;
    uint32_t uiTime; // day, hour, minute, second, millisecond in 5, 5, 6, 6 and 10 bits
};

struct CFG_OBJ_CONT_NODE {
    KEL_AVL3_NODE stIndex;   // by ObjId
    PUB_TREE_SNODE stFamily; // parent and sons
    uint32_t ObjId;
    uint32_t Cid;
    uint32_t ParentObjId; // 0: a root
    uint32_t RootObjId;
    uint32_t CmdObj;
    uint32_t ExciteObjId; // the object whose processing made this one; 0 for a root
    uint8_t Finish;
    uint8_t ucHistNum;
    uint16_t SonCnt;
    CFG_OBJ_CONT_HIST astHist[CFG_OBJ_CONT_HIST_NUM];
};

// One edit.
struct CFG_OBJ_CONT_ROOT {
    DLL_NODE stNode;
    KEL_AVL3_TREE stIndex;  // CFG_OBJ_CONT_NODE
    uint32_t ObjCnt;        // without the root
    uint32_t uiRootIndexed; // 1: the root has been put into the index
    CFG_OBJ_CONT_NODE stRoot;
};

struct CFG_OBJ_CONT_SESS {
    KEL_AVL3_NODE stIndex; // by usSessionId
    uint16_t usSessionId;
    uint8_t ucWorking; // an edit is being recorded
    uint32_t uiHistSeq;
    DLL_LIST stSaved; // CFG_OBJ_CONT_ROOT of edits that have ended
    DLL_LIST stHist;  // CFG_OBJ_CONT_HIST of all edits
    CFG_OBJ_CONT_ROOT *pstCurrent;
};

struct CFG_OBJ_CONT {
    uint32_t uiBoxOpen;
    KEL_AVL3_TREE stSessIndex;
    CFG_OBJ_CONT_SESS *pstLastFound;
    uint32_t memSize; // bytes and number of all its blocks, this one included
    uint32_t memNum;
};

extern "C" {

CFG_OBJ_CONT *CfgObjContLibInit(CFG_LOCAL_DATA *pstLocal);

// Called by the steps and their driver; nothing fails for want of a record.
bool CfgObjContBoxIsOpen(CFG_LOCAL_DATA *pstLocal);
void CfgObjContBegin(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, const char *szStep);
void CfgObjContSet(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, const char *szStep);
void CfgObjContAddSubObjs(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiExciteObjId, const char *szStep);
void CfgObjContFinish(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
void CfgObjContEnd(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId);

CFG_DIAG_FN CfgObjContSessionShow;
CFG_DIAG_FN CfgObjContSessionInfoShow;
CFG_DIAG_FN CfgObjContShow;
CFG_DIAG_FN CfgObjContClear;
CFG_DIAG_FN CfgObjContBoxSet;

// Diagnostic commands 120 to 125 and their handlers.
struct CFG_SOP_DIAG_MAP {
    uint32_t uiCommand;
    uint32_t uiSlot;
};
extern CFG_DIAG_FN *g_apfCfgSopDiagArr[6];
extern const CFG_SOP_DIAG_MAP g_auiCfgSopDiagMapping[6];
void CfgSopDbgFuncReg(uint32_t uiSlot, CFG_DIAG_FN *pfnFunc);
CFG_DIAG_FN *CfgSopDbgDiagGet(uint32_t uiCommand);

} // extern "C"

// The end of the container with all that it recorded.
void FreeObjContainer(CFG_LOCAL_DATA *pstLocal);
