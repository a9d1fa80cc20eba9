// Who changed the configuration, one record for each commit. At its limit the log is emptied.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

inline constexpr uint32_t CFG_CHGLOG_MAX_NUM = 1000;
inline constexpr uint32_t CFG_CHGLOG_NAME_LEN = 16;
inline constexpr uint32_t CFG_CHGLOG_FIELD_NUM = 14;

#pragma pack(push, 1)
struct CFG_CONFIG_CHG_LOG {
    uint32_t FlowId;
    uint32_t LogIndex; // 1
    uint32_t SrcCmd;   // agent: 1 to 4
    uint32_t SrcData;  // 3
    uint32_t DesData;  // 2
    char UserName[254];
    CFG_TERMINAL_ADDR Address;
    uint32_t sLogTime;
    char BaseTime[20]; // "2024-05-17 08:15:00"
    uint8_t ChgType;
    uint32_t TeiId;
    CFG_REC_TIME DateTime; // the same as BaseTime
    CFG_REC_TIME FlowIDTime;
    uint32_t FlowIDAgent;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CONFIG_CHG_LOG) == 342 && offsetof(CFG_CONFIG_CHG_LOG, Address) == 274);
static_assert(offsetof(CFG_CONFIG_CHG_LOG, BaseTime) == 299 && offsetof(CFG_CONFIG_CHG_LOG, FlowIDAgent) == 338);

extern "C" {

uint32_t CFG_CreateConfigChangeLog(const CFG_SESSION_CB *pstSession, uint32_t uiFlowId, uint8_t ucChgType,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeConfigChgLog(uint32_t uiFlowId, uint8_t ucChgType, const CFG_SESSION_CB *pstSession,
                              CFG_CONFIG_CHG_LOG *pstLog, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetConfigChgLogByFlowId(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlowId, CFG_CONFIG_CHG_LOG *pstLog,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearConfigChangeLog(CFG_LOCAL_DATA *pstLocal); // always 0
uint32_t CFG_JudgeConfigChangeLogMaxRec(uint32_t uiDbId, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);

// The table, made at its first use. The name has CFG_CHGLOG_NAME_LEN bytes; the definition comes
// with room for CFG_CHGLOG_FIELD_NUM fields and an index.
uint32_t CFG_GetConfigChangeLogTblId(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiDbId, uint16_t *pusTblId,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateConfigChangeLogTbl(uint32_t uiLrID, uint32_t uiVrID, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeConfigChangeLogTblName(uint32_t uiLrID, uint32_t uiVrID, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitConfigChgLogTblField(CMF_DB_TBLDEF *pstDef, CFG_LOCAL_DATA *pstLocal);

// The domain's baseline time as text (20 bytes) and, unless null, as a record has it.
uint32_t CFG_GetBaselineTimeForTrap(uint32_t uiLrID, uint32_t uiVrID, char *szTime, CFG_REC_TIME *pstTime,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TransferAgentType(uint32_t uiToolAgentType, uint32_t *puiSrcCmd, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
