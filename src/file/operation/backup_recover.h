// A simpler way to ask for a configuration operation: backup to a server or recover from one.
// The request becomes a row of the operation table that starts at once.
#pragma once
#include "cfg.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_row.h"

inline constexpr uint32_t CFG_INFO_BAKRCOV_FILENAME = 0x801FFC;
inline constexpr uint32_t CFG_INFO_BAKRCOV_NAME_TOO_LONG = 0x801F29;
inline constexpr uint32_t CFG_INFO_BAKRCOV_PORT = 0x801FDE;
inline constexpr uint32_t CFG_BAKRCOV_STATE_UNKNOWN = 15;

#pragma pack(push, 1)
struct CFG_BAKRCOV_ADDR {
    uint8_t aucAddr[20]; // IPv4: the first four bytes
    uint8_t ucIsIpv6;
};
struct CFG_BAKRCOV_REC {
    uint32_t OperIndex;
    uint32_t OperType; // 1 backup, 2 recover
    char FileName[129];
    uint32_t TransType; // CFG_TRANSFER_TYPE
    CFG_BAKRCOV_ADDR ServerIp;
    char UserName[86];
    char Password[433];
    char VpnInstName[36];
    uint32_t Port;
    char Url[256];
    CFG_BAKRCOV_ADDR SourceAddress;
    char SourceIfName[64];
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAKRCOV_REC) == 1062 && offsetof(CFG_BAKRCOV_REC, Password) == 248);
static_assert(offsetof(CFG_BAKRCOV_REC, SourceAddress) == 977);

extern "C" {

extern const CFG_VALUE_MAP_ROW g_astBakRcovStateMap[18]; // operation state to this action's state
uint32_t CFG_BAKRCOVOPER_GetOperateState(uint32_t uiState);

CFG_ACTION_FN CFG_BAKRCOVOPER_proc;
uint32_t CFG_BAKRCOVOPER_ConstructQVAtom(uint32_t uiLrID, uint32_t uiVrID, CMF_ATOM *pstAtom,
                                         CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *pstLocal);

// Creates the row; the queued request is answered at the end.
uint32_t CFG_QvcmOptTblTransTransStart(CFG_WAIT_MSG_BUF *pstContext, const CFG_QVCM_OPT_ENTRY *pstRow, uint32_t uiVrID,
                                       CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_QvcmOptTblSubTransFree;

// The fields; pvRec: a CFG_BAKRCOV_REC.
CFG_QVCM_SET_FN CFG_BAKRCOV_OperIndexSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_OperTypeSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_FileNameSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_TransTypeSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_ServerIpSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_UserNameSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_PasswordSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_VpnInstNameSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_PortSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_UrlSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_SourceAddressSet;
CFG_QVCM_SET_FN CFG_BAKRCOV_SourceIfNameSet;

} // extern "C"
