// The standby's side: messages arrive in sequence, their chunks are kept object by object, and
// after the last one the event takes effect, a few objects at a time.
//
// Events take effect in the order in which they began to arrive. A short one that has overtaken a long
// one waits for it: whenever the active board dies, this one holds all that happened up to some moment.
#pragma once
#include "backup/transaction.h"

// A received request, in host order.
struct CFG_BAK_REQ_INFO {
    uint32_t uiTransId;
    uint32_t uiSeqNo;
    uint16_t usBakObjId;
    uint16_t usBakEvtType;
    uint8_t ucIsContiueIfFail;
    uint8_t ucPeerVersion;
    uint16_t usDataSize; // of the block; 0: the message carries none
    uint16_t usBakType;
    uint16_t usTransFlag; // 1: the last message
    uint16_t usBlockLen;
    CFG_CFGI_BLOCK *pBlock; // inside the message: the block's header, then its payload
};
typedef CFG_BAK_REQ_INFO CFG_HA_SLAVE_REQ;

inline constexpr uint32_t CFG_BAK_EFFECT_OBJ_NUM = 10; // in one pass
inline constexpr uint32_t CFG_BAK_SILENT_MS = 600000;
inline constexpr uint32_t CFG_BAK_SILENT_NUM = 6;

// Whether this standby has got its copy of the active board's data, and in an upgrade has made it its own.
bool IsStandbyFilled(const CFG_LOCAL_DATA *pstLocal);
// Whether no earlier event is still on its way or taking effect.
bool IsNextToTakeEffect(const CFG_BAK_TRANS &stTrans, const CFG_LOCAL_DATA *pstLocal);
// Ends a transaction without a word to the master; the next one has its turn.
void DropReceivedEvent(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
// A batch begins: what has come only in part belongs to an earlier life of the active board or of this one, or is given
// up.
void DropUnfinishedEvents(CFG_LOCAL_DATA *pstLocal);
// This board takes over: what has arrived whole takes effect now, to its end.
void FinishReceivedEvents(CFG_LOCAL_DATA *pstLocal);

extern "C" {

extern uint32_t g_uiSmpLocalVersionInfo; // backup format of this software and of the peer's
extern uint32_t g_uiSmpPeerVersionInfo;
inline constexpr uint32_t CFG_BAK_PEER_UNKNOWN = 5;

// One received request: checked, kept, and after the last one effected and answered.
uint32_t CFG_SlaveExecBackupRestore(CFG_BAK_REQ_INFO *pstReq, CFG_LOCAL_DATA *pstLocal);
bool CFG_SlaveCheckMsgLost(const CFG_BAK_REQ_INFO *pstReq, CFG_LOCAL_DATA *pstLocal);
void CFG_SlaveCacheBakObjDataBeforeSpecProc(CFG_BAK_REQ_INFO *pstReq);
uint32_t CFG_SlaveGetBakTransAndObj(const CFG_BAK_REQ_INFO *pstReq, CFG_BAK_TRANS **ppstTrans, CFG_BAK_OBJ **ppstObj,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveGetBakTransAndObjOnFirstReq(const CFG_BAK_REQ_INFO *pstReq, CFG_BAK_TRANS **ppstTrans,
                                              CFG_BAK_OBJ **ppstObj, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveGetBakTransAndObjOnNoFirstReq(const CFG_BAK_REQ_INFO *pstReq, CFG_BAK_TRANS **ppstTrans,
                                                CFG_BAK_OBJ **ppstObj, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveExecBackupRestoreProc(CFG_BAK_TRANS *pstTrans, CFG_BAK_OBJ *pstObj, CFG_BAK_REQ_INFO *pstReq,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveCacheBakObjData(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveCacheMemBakObjData(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveCacheFileBakObjData(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveCheckFilebakInfo(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                   CFG_LOCAL_DATA *pstLocal);

// Effect. What is left over goes on with a message to ourselves.
uint32_t CFG_SlaveRestoreBakData(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveExecBackupEffect(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
CFG_BAK_EFFECT_FN CFG_DefaultEffect;
uint32_t CFG_EffectOneObj(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal);
bool CFG_BakEffectContinueIfFail(uint8_t ucFlag);
uint32_t CFG_LogCkpBakRetcode(uint8_t ucFlag, const CFG_BAK_TRANS *pstTrans, uint32_t uiResult);
uint32_t CFG_SlaveContinueBackupTrans(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);

// The end: the master is answered, and the transaction destroyed.
uint32_t CFG_SlaveRestoreBakDataFinishProc(CFG_BAK_TRANS *pstTrans, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveSendBakRsp2Master(uint32_t uiTransId, uint16_t usEvent, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_SlaveProcBakReqTimeout;
// The master doesn't wait for it any more. What has begun to take effect does so to its end.
void CFG_SlaveDestroyBackupTrans(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
