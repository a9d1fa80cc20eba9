// The state of virtual systems and domains, as it travels.
#pragma once
#include "backup/registry.h"

#pragma pack(push, 1)
struct CFG_BAK_BUILDRUN_VR {
    uint8_t aucRes0[16];
    uint32_t auiWord[2]; // uiVsId and uiSectType of a DEP_BUILDRUN_VR
};
struct CFG_BAK_BUILDRUN_INST {
    uint8_t aucRes0[16];
    uint32_t uiSectType;
    uint32_t uiVsId;
    uint32_t uiClassId;
    uint32_t uiInstId;
};
struct CFG_BAK_EDIT_VS {
    uint32_t uiVrID;
    uint32_t uiVsMode;
    uint32_t uiLrID;
    char szVsName[32];
    uint8_t aucRes44[52];
    uint32_t uiVsState;
    uint32_t uiCreateEvt;
    uint32_t uiStartEvt;
    uint32_t uiRunningTime;
    uint32_t uiRes112;
};
struct CFG_BAK_RECOVER_RSLT {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint8_t ucRecoverType;
    uint8_t ucRecoverResult;
    char szFile[256];
    uint8_t ucNotKept; // what runs has no checkpoint yet: uiOnePhase of CFG_ONE_PHASE_INFO
    uint8_t aucRes267[5];
};
// One word of a virtual system: its last saved configuration, its login tip, its reset mode.
struct CFG_BAK_VS_WORD {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiValue;
};
struct CFG_BAK_PUB_DIM_NO {
    uint16_t usSessionId;
    uint16_t usRes2;
    uint32_t uiValue;
    uint32_t uiRes8;
};
struct CFG_BAK_USERNAME_LOCK {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiId;
    uint32_t isLock;
    CFG_REC_TIME stLockTime;
    uint8_t ucRes23;
    CFG_REC_TIME stUnlockTime;
    uint8_t ucRes31;
    char szUnlockUserName[256];
};
struct CFG_BAK_TIME_TICK {
    uint32_t uiVrID;
    uint32_t uiLastChangedTick;
    uint32_t uiLastSavedTick;
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_BUILDRUN_VR) == 24 && sizeof(CFG_BAK_BUILDRUN_INST) == 32);
static_assert(sizeof(CFG_BAK_EDIT_VS) == 116 && offsetof(CFG_BAK_EDIT_VS, uiVsState) == 96);
static_assert(sizeof(CFG_BAK_RECOVER_RSLT) == 272 && sizeof(CFG_BAK_VS_WORD) == 12 && sizeof(CFG_BAK_PUB_DIM_NO) == 12);
static_assert(sizeof(CFG_BAK_USERNAME_LOCK) == 288 && sizeof(CFG_BAK_TIME_TICK) == 12);

extern "C" {

CFG_BAK_COMPOSE_FN CFG_Bakevt_ResetVsCompose;        // CFG_BAK_VS_WORD
CFG_BAK_COMPOSE_FN CFG_Bakevt_ConfigTimeTickCompose; // the handle is a virtual system

CFG_BAK_EXTRACT_FN CFG_Baktype_UpdateBuildrunVrExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateBuildrunVrRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_UpdateBuildrunInstExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateBuildrunInstRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_EditVsExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_EditVsRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_VsRecoverRsltExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_VsRecoverRsltRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_LastSaveConfigIdExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_LastSaveConfigIdRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_VsLoginRiskSavTipsFlgExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_VsLoginRiskSavTipsFlgRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_VsResetExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_VsResetRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_PubDimNoExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_PubDimNoRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_UserNameLockExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_UserNameLockRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_ConfigTimeTickExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ConfigTimeTickRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_MaxVsysidExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_MaxVsysidRestore;

} // extern "C"

// What the standby is told about a virtual system and about its restore. CFG_ERR_LRVR_NOT_EXSIT
// when there is none.
uint32_t FillEditVs(CFG_BAK_EDIT_VS &stRec, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t FillRecoverResult(CFG_BAK_RECOVER_RSLT &stRec, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
