// The database stages of a verification: codes of tables and records go to the standby, which
// answers with the tables that differ.
#pragma once
#include "ha/verification/verification.h"

#pragma pack(push, 1)
// The one block of a request; CFG_MSVERIFY_TBL_ENTRY follow.
struct CFG_MSVERIFY_DB_REQ {
    uint16_t OpType; // CFG_BATCH_OPER_MSVERIFY_DB
    uint16_t OpLen;
    uint32_t FlowId;
    uint32_t DbType; // CFG_MSVERIFY_DB_*
    uint16_t TableNum;
    uint16_t usPad;
};
struct CFG_MSVERIFY_TBL_ENTRY {
    uint16_t TblInfoLen; // of the whole entry
    uint16_t TblID;
    uint16_t TblCRC;
    uint16_t RecordLen;
    uint32_t RecordNum;
    uint32_t RecordOffset; // of the first record whose code follows
    uint16_t BufLen;
    uint16_t usPad;
    uint16_t ausRecCrc[]; // BufLen bytes
};
struct CFG_MSVERIFY_DB_RSP {
    uint16_t OpType;
    uint16_t OpLen;
    uint32_t uiErrCode; // CFG_MSVERIFY_CODE
    uint16_t FailTblCnt;
    uint16_t usPad;
    uint16_t ausFailTblId[];
};
#pragma pack(pop)
static_assert(sizeof(CFG_MSVERIFY_DB_REQ) == 16 && sizeof(CFG_MSVERIFY_TBL_ENTRY) == 20 &&
              sizeof(CFG_MSVERIFY_DB_RSP) == 12);
inline constexpr uint32_t CFG_MSVERIFY_MAX_OPLEN = 30000;
inline constexpr uint32_t CFG_MSVERIFY_MAX_TBL_NUM = 100; // in one request

// The codes of one table.
typedef CMF_DB_TBLCRC CFG_MSVERIFY_TBL_CRC;

extern "C" {

extern const char *const g_astCfgMasterNoCheckTbl[7];      // tables that may differ
extern const char *const g_astCfgMasterNoCheckVagueTbl[3]; // patterns of such

CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_StartMasterVerify;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_StartRdbVerify;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_AckDBProc;

// Messages of both boards.
uint32_t CFG_ProcMsVerifyDB(uint32_t uiPhase, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// Active board: which tables, and one request after another.
uint32_t CFG_MsVerify_BeginMaster(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_BeginRDB(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_GetAllTblId(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiDbId);
void CFG_MsVerify_FreeTblIdBuf(CFG_MSVERIFY_CB *pstCb);
bool CFG_MsVerify_IsTableChkNeed(uint16_t usTblId, const char *szTblName, uint32_t uiDbType, CFG_LOCAL_DATA *pstLocal);
bool CFG_MsVerify_IsMasterChkNeed(uint16_t usTblId, const char *szTblName, CFG_LOCAL_DATA *pstLocal);
bool CFG_MsVerify_IsRdbChkNeed(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_TblCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_MakeTblCRC(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbId, uint16_t usTblId,
                                 CFG_MSVERIFY_TBL_CRC *pstCrc);
void CFG_MsVerify_FreeTblCRC(CFG_MSVERIFY_TBL_CRC *pstCrc); // what it owns
uint32_t CFG_MsVerify_CreateDBVerifyMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG **ppstReq);
// CFG_ERR_OVER_MAX_OBJ: the message is full; the table goes on in the next one.
uint32_t CFG_MsVerify_AddTblCRCToMsg(const CFG_MSVERIFY_TBL_CRC *pstCrc, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstReq);
uint32_t CFG_MsVerify_UpdateAndSendDBVerifyMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstReq);
void CFG_MsVerify_PrintSendMsg(const DMS_MSG *pstReq);
uint32_t CFG_MsVerify_SendMsg(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq); // to the standby
void CFG_MsVerify_FreeVerifyMsg(DMS_MSG *pstReq);

// Answers.
uint32_t CFG_MsVerify_ProcDBVerifyRsp(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp);
uint32_t CFG_MsVerify_ProcVerifyResult(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstRsp);
uint32_t CFG_MsVerify_GetResultFromAckMsg(DMS_MSG *pstRsp, uint32_t *puiCode, uint32_t *puiNum,
                                          const uint16_t **ppusTblId);
void CFG_MsVerify_SetResultInfo(CFG_MSVERIFY_CB *pstCb, uint32_t uiCode);
uint32_t CFG_MsVerify_AddFailRecToResult(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiNum,
                                         const uint16_t *pusTblId);
uint32_t CFG_MsVerify_UpdateFailRecToResult(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiNum,
                                            const uint16_t *pusTblId);
uint32_t CFG_MsVerify_ProcDBFinish(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerifyGetTblInfoByTblId(CFG_LOCAL_DATA *pstLocal, uint16_t usTblId, uint32_t uiDbType,
                                       CMF_DB_TBLINFO *pstInfo);

// "The standby's databases differ."
bool CFG_IsDBMsVerifyAlarmExist(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportDBMsVerifyAlarm(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportDBMsVerifyAlarmClear(CFG_LOCAL_DATA *pstLocal);

// Standby. *ppusTblId: tables that differ, the caller's to free.
uint32_t CFG_MsVerify_SlaveProcDBVerify(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq, DMS_MSG **ppstRsp);
uint32_t CFG_MsVerify_SlaveDBVerify(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq, uint32_t *puiCode, uint32_t *puiNum,
                                    uint16_t **ppusTblId);
uint32_t CFG_MsVerify_SlaveVerifyTables(CFG_LOCAL_DATA *pstLocal, const CFG_MSVERIFY_DB_REQ *pstReq, uint32_t *puiCode,
                                        uint32_t *puiNum, uint16_t *pusTblId);
uint32_t CFG_MsVerify_SlaveVerifyTable(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbType,
                                       const CFG_MSVERIFY_TBL_ENTRY *pstEntry, uint16_t *pusFailTblId,
                                       uint32_t *puiCode);
uint32_t CFG_MsVerify_SlaveVerifyTableCRC(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbType,
                                          const CFG_MSVERIFY_TBL_ENTRY *pstEntry, const CFG_MSVERIFY_TBL_CRC *pstCrc,
                                          uint16_t *pusFailTblId, uint32_t *puiCode);
uint32_t CFG_MsVerify_SlaveVerifyRecordsCRC(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbType,
                                            const CFG_MSVERIFY_TBL_ENTRY *pstEntry, const CFG_MSVERIFY_TBL_CRC *pstCrc,
                                            uint16_t *pusFailTblId, uint32_t *puiCode);
uint32_t CFG_MsVerify_UpdateFailTblBuf(uint32_t *puiNum, uint16_t *pusTblId); // neighbours that are equal become one
uint32_t CFG_MsVerify_SlaveMakeVerifyRsp(CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstReq, uint32_t uiCode, uint32_t uiNum,
                                         const uint16_t *pusTblId, DMS_MSG **ppstRsp);

} // extern "C"
