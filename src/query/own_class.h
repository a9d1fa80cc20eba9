// Updates of the component's own classes: what a commit or a restore makes effective here.
//
// Every handler adds its outcome to the response; its result stops the update when it fails.
// Classes without a row go to the product.
#pragma once
#include "cfg.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "platform/model/system_class.h"
#include "query/dispatch.h"
#include "session/lock/system_lock.h"

struct CFG_SMOOTH_TRANS;

// The classes of g_astCfgDamDataProcTbl; those of locks are in session/lock/system_lock.h.
inline constexpr uint32_t CFG_CLASS_VS_SYSTEM = 0x0814A77C; // CMF_VS_REC
inline constexpr uint32_t CFG_CLASS_AUTO_SAVE = 0x0815A63F;
inline constexpr uint32_t CFG_CLASS_BACKUP_SERVER = 0x0815AF03;
inline constexpr uint32_t CFG_CLASS_DEPLOY_INST_1 = 0x0D30A02E;
inline constexpr uint32_t CFG_CLASS_DEPLOY_INST_2 = 0x0D30A02F;
inline constexpr uint32_t CFG_CLASS_DEPLOY_PEER = 0x0D30A6B6;
inline constexpr uint32_t CFG_CLASS_TIME_RANGE_INST = 0x0D04A755;
inline constexpr uint32_t CFG_CLASS_CFG_START = 0x0815A67D;
inline constexpr uint32_t CFG_CLASS_SYSNAME = 0x095BA0F6;
inline constexpr uint32_t CFG_CLASS_CONFIG_POLICY = 0x0815AF04;
inline constexpr uint32_t CFG_CLASS_BACKUP_SERVER_CYCLE = 0x0815B3B6;
inline constexpr uint32_t CFG_CLASS_ECM_FORWARD_RULE = 0x0815A4A9;
inline constexpr uint32_t CFG_CLASS_COMP_DEPLOY = 0x0D30A0F3;
inline constexpr uint32_t CFG_CLASS_AUTO_BACKUP_LOCAL = 0x0815B813;
inline constexpr uint32_t CFG_CLASS_AUTO_CHECKPOINT = 0x0815B815;
inline constexpr uint32_t CFG_CLASS_DATA_CHECK_POLICY = 0x0815B838;
inline constexpr uint32_t CFG_CLASS_ACCESS_CPU_LIMIT = 0x0815B863;
inline constexpr uint32_t CFG_CLASS_ECM_FORWARD_RULE_EX = 0x0815B85B;
inline constexpr uint32_t CFG_CLASS_PADS_SWITCH = 0x0C25BFA0;
inline constexpr uint32_t CFG_CLASS_PADS_APP_SWITCH = 0x1C25A0DA;
inline constexpr uint32_t CFG_CLASS_CHECKPOINT_SWITCH = 0x1815A233;
inline constexpr uint32_t CFG_CLASS_OVERLOAD_MEM = 0x1815BD1B;
inline constexpr uint32_t CFG_CLASS_CFG_MARK = 0x0815A2FE;

#pragma pack(push, 1)
struct CFG_CFG_START_REC {
    uint16_t usUserLockTime; // seconds
    uint32_t uiVsId;
};

struct CFG_DATA_CHECK_REC {
    uint32_t uiSwitch;    // CFG_DATA_CHECK_ON, CFG_DATA_CHECK_OFF
    uint8_t aucPolicy[3]; // hour, minute and second of the daily check
    uint32_t uiKind;      // CFG_DATA_CHECK_SMOOTH, CFG_DATA_CHECK_MSVERIFY
};
static_assert(offsetof(CFG_DATA_CHECK_REC, uiKind) == 7);

struct CFG_OVERLOAD_MEM_REC {
    uint32_t uiReserved;
    uint32_t uiThreshold;
};
#pragma pack(pop)

inline constexpr uint32_t CFG_DATA_CHECK_ON = 1;
inline constexpr uint32_t CFG_DATA_CHECK_OFF = 2;
inline constexpr uint32_t CFG_DATA_CHECK_SMOOTH = 1;
inline constexpr uint32_t CFG_DATA_CHECK_MSVERIFY = 2;

extern "C" {

extern const CFG_ATOM_HANDLER_ROW g_astCfgDamDataProcTbl[26];

CFG_ATOM_FN CFG_OnAtomClassIsVsContainer;
CFG_ATOM_FN CFG_OnAtomClassIsVsSystem;
CFG_ATOM_FN CFG_OnAtomClassIsTrngInst;
CFG_ATOM_FN CFG_OnAtomClassIsCfgStart;
CFG_ATOM_FN CFG_OnAtomClassIsConfigPolicy;
CFG_ATOM_FN CFG_OnAtomClassIsCompDeploy;
CFG_ATOM_FN CFG_OnAtomClassIsDataCheckPolicy;
CFG_ATOM_FN CFG_OnAtomClassIsEcmFowardRuleEx;
CFG_ATOM_FN CFG_OnAtomClassOvLoadMem;

// Only acknowledged.
CFG_ATOM_FN CFG_OnAtomClassIsDeployByInst;
CFG_ATOM_FN CFG_OnAtomClassIsDeployByPeer;
CFG_ATOM_FN CFG_OnAtomClassIsEcmFowardRule;

// What a virtual system's atom asks for.
uint32_t CFG_OnAtomCreateVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OnAtomSetVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OnAtomDeleteVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OnAtomStartVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OnAtomStopVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);

// Switches the check of application data, or of the standby's data, on and off.
uint32_t CFG_OnAtomSetDataCheckPolicy(const CFG_DATA_CHECK_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OnAtomSetSmthAndVerifySwitchOn(uint32_t uiKind, CFG_SMOOTH_TRANS *pstSmooth, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OnAtomSetSmthAndVerifySwitchOff(uint32_t uiKind, CFG_SMOOTH_TRANS *pstSmooth, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
