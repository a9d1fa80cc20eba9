// Information codes: the numbers, with parameters, by which agents and applications learn why
// something was refused or how it went. They are collected while a request is handled and leave
// with its response; what nobody sent is dropped after the message.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_INFO_TEXT = 0x0D780000; // its one parameter is shown as it stands

inline constexpr uint32_t CFG_INFOPARA_MAX = 8;
enum CFG_INFOPARA_TYPE : uint32_t { CFG_INFOPARA_SESSION = 4, CFG_INFOPARA_NUMBER = 6, CFG_INFOPARA_TEXT = 25 };

// Why the system is busy. The platform knows more of them.
enum CFG_BUSY_EVENT : uint32_t {
    CFG_BUSY_COMMIT = 1,
    CFG_BUSY_SAVE = 2,
    CFG_BUSY_ROLLBACK_CKP = 3,
    CFG_BUSY_ROLLBACK_FILE = 4,
    CFG_BUSY_ROLLBACK_TESTRUN = 7,
    CFG_BUSY_ROLLBACK_RESET = 8,
    CFG_BUSY_INNER_CONFIG = 10,
    CFG_BUSY_BATCH_BACKUP = 17,
    CFG_BUSY_CKP_LOCKED = 22,
    CFG_BUSY_DEL_CONFIG_DATA = 23,
    CFG_BUSY_SCRIPT_LOCK = 39,
    CFG_BUSY_NONE = 51,
};

inline constexpr uint32_t CFG_BUSY_TESTRUN = 5;
inline constexpr uint32_t CFG_BUSY_UPGRADE = 18;

extern "C" {

// Responses with what was collected, and with the code of the result when nothing was. They
// empty the collection. Null when the response cannot be made.
DMS_MSG *CFG_CreateRspMsgTakeInfoCode(const DMS_MSG *pstReq, uint8_t ucPhase, uint32_t uiResult,
                                      CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_CreateAppcfgRspTakeInfoCode(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                         CFG_LOCAL_DATA *pstLocal);

// Their parts: a response from a given collection, in the form that the request asks for.
DMS_MSG *CFG_InfoCodeManager_CreateResponseMsg(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint8_t ucPhase,
                                               uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_InfoCodeManager_CreateCommonRspMsg(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint8_t ucPhase,
                                                uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_InfoCodeManager_CreateRefRspMsg(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint8_t ucPhase,
                                             uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_InfoCodeManager_CreateAppcfgResponseMsg(CMF_INFOCODE_MANAGER *pstMng, const CMF_ATOM *pstAtom,
                                                     const DMS_MSG *pstReq, uint32_t uiResult,
                                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeManager_ReadyByErrorCode(const DMS_MSG *pstReq, CMF_INFOCODE_MANAGER *pstMng, uint32_t uiResult,
                                              uint32_t uiForce, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CountRspMsgLenth(const DMS_MSG *pstReq, uint32_t uiLen, uint32_t uiResult);
uint16_t CFG_AddOneBlockNumWhenAgentNetconf(uint16_t usNum, const DMS_MSG *pstReq, uint32_t uiResult);
uint32_t CFG_CreateCommonRspMsgContent(CMF_INFOCODE_MANAGER *pstMng, const DMS_MSG *pstReq, uint32_t uiItemLen,
                                       DMS_MSG *pstRsp, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

// The parameters that belong to a result code, which may be replaced. Their values must stay
// valid until the code is built. The numbered ones are for other components: each knows the
// codes from its stage on, and the first, which the component calls, knows all.
uint32_t CFG_InfoCodeParas_InitByErrCode(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCode2(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCode3(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCode4(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCode5(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCode6(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCode4Testrun(CFG_INFOCODE_PARAS *pstParas, uint32_t *puiResult,
                                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_AddInfoCode(CFG_LOCAL_DATA *pstLocal, uint32_t uiInfoCode, uint32_t uiMode);

// Collect why the system is busy, by event, by the lock of a domain, by a running rollback.
uint32_t CFG_AddSysBusyInfoCodeParas(CFG_LOCAL_DATA *pstLocal, uint32_t uiBusyEvt);
uint32_t CFG_AddSysLockInfoCodeParas(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AddRollbackInfoCodeParas(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSysLockBusyEvt(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetRollbackBusyEvt(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Drops what was collected and not sent.
void CFG_FreeMimlibInfoItem(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Adds a parameter; one too many is left out. The value is not copied.
void AddInfoPara(CFG_INFOCODE_PARAS &stParas, uint32_t uiType, uint32_t uiLen, const void *pvValue);
void AddInfoText(CFG_INFOCODE_PARAS &stParas, const char *szText);

// Collects a code with one text.
uint32_t AddTextInfoCode(uint32_t uiInfoCode, const char *szText, CFG_LOCAL_DATA *pstLocal);
