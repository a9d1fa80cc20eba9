#include "ha/channel.h"

#include "backup/backup_cb.h"
#include "backup/notice.h"
#include "backup/registry.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t TO_HOST = 0, TO_NETWORK = 1;
constexpr uint32_t BEFORE = 1, AFTER = 2;
constexpr uint32_t LEVEL_DEBUG = 8;

struct Field {
    const char *szFormat;
    uint32_t uiValue;
};

// Stops when the level is lowered meanwhile.
template <size_t N> void PrintFields(const Field (&astField)[N])
{
    for (const Field &stField : astField) {
        if (!CMF_LOG_ON(LEVEL_DEBUG))
            return;
        BYTEORDER_PrintMsg(stField.szFormat, stField.uiValue);
    }
}

const CFG_HA_MSG_HEADER &Head(const DMS_MSG *pstMsg)
{
    return *reinterpret_cast<const CFG_HA_MSG_HEADER *>(pstMsg);
}
CFG_HA_MSG_HEADER &Head(DMS_MSG *pstMsg)
{
    return *reinterpret_cast<CFG_HA_MSG_HEADER *>(pstMsg);
}

// An event without objects sends a request that ends with its header.
bool HasBlock(const DMS_MSG *pstMsg)
{
    return __builtin_bswap16(pstMsg->usLenBe) >= sizeof(CFG_HA_MSG_HEADER) + sizeof(CFG_HA_BLOCK_HEADER);
}

void TurnHeader(CFG_HA_MSG_HEADER &stHead)
{
    stHead.usBakEvtType = __builtin_bswap16(stHead.usBakEvtType);
    stHead.usTransFlag = __builtin_bswap16(stHead.usTransFlag);
    stHead.usBakObjId = __builtin_bswap16(stHead.usBakObjId);
    stHead.uiSeqNo = __builtin_bswap32(stHead.uiSeqNo);
    stHead.usBlockNum = __builtin_bswap16(stHead.usBlockNum);
    stHead.usDataSize = __builtin_bswap16(stHead.usDataSize);
}

void PrintHeader(const CFG_HA_MSG_HEADER &stHead)
{
    if (CMF_LOG_ON(LEVEL_DEBUG))
        BYTEORDER_PrintMsg("CFG Type is MSG_TYPE_CFG_HAI_REALBACKUP:");
    PrintFields({
        {"CFG pstHAHeader->usBakEvtType=0x%x", stHead.usBakEvtType},
        {"CFG pstHAHeader->usTransFlag=0x%x", stHead.usTransFlag},
        {"CFG pstHAHeader->usBakObjId=0x%x", stHead.usBakObjId},
        {"CFG pstHAHeader->ucIsContiueIfFail=0x%x", stHead.ucIsContiueIfFail},
        {"CFG pstHAHeader->uiSeqNo=0x%x", stHead.uiSeqNo},
        {"CFG pstHAHeader->usBlockNum=0x%x", stHead.usBlockNum},
        {"CFG pstHAHeader->usDataSize=0x%x", stHead.usDataSize},
    });
}

const char *OrderName(uint32_t uiToNetwork)
{
    return uiToNetwork == TO_NETWORK ? "LITTLE_ENDIAN" : "BIG_ENDIAN";
}

const char *DirectionLine(bool bRsp, uint8_t ucRole)
{
    if (bRsp)
        return ucRole == CFG_HA_ROLE_MASTER ? "| Master CFG receive cfg hai response message from slave CFG.\r\n"
                                            : "| Slave CFG send cfg hai response message to master CFG.\r\n";
    return ucRole == CFG_HA_ROLE_MASTER ? "| Master CFG send cfg hai request message to slave CFG.\r\n"
                                        : "| Slave CFG receive cfg hai request message from master CFG.\r\n";
}

} // namespace

uint32_t CFG_SendCfgHaiMsg(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "CfgHaiMsg");
    CFG_CommMsgRecvIdSet(pstMsg, uiReceiver);
    CFG_CfgHaiMsgDebug(pstMsg, pstLocal);
    if (uint32_t uiRet = CFG_HA_ConvertMsgHTON(pstMsg, pstLocal)) {
        DMS_MsgFree(pstMsg);
        CFG_Printf("CFG ERROR BYTEORDER:CFG_HA_ConvertMsgHTON:Failed to convert to-be-sent SMPHA req/rsp msg from "
                   "host to network.");
        return uiRet;
    }
    uint32_t uiRet = QEB_SEND_MSG(uiReceiver, QEB_MSG_QUE_ID_APP_1ST, DMS_MsgRecvIidGet(pstMsg), pstMsg,
                                  __builtin_bswap16(pstMsg->usLenBe));
    if (uiRet)
        CMF_DBG_Report(2, uiRet, uiReceiver, 0, "CfgSndMsg2", __FILE__, __LINE__, __func__);
    return uiRet;
}

uint32_t CFG_HA_ConvertMsgHTON(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (pstMsg->ucMsgType != CFG_HAI_BACKUP)
        return CFG_OK;
    CFG_DEBUG("CFG INFO BYTEORDER: BEGIN TO CONVERT SMPHA: HTON");
    CFG_HA_SwapMsg(pstMsg, TO_NETWORK, pstLocal);
    CFG_DEBUG("CFG INFO BYTEORDER: CONVERT SMPHA: HTON DONE");
    return CFG_OK;
}

uint32_t CFG_HA_ConvertMsgNTOH(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CMF_CheckQEBMsgValidity(pstMsg)) {
        CFG_Printf("file=[%s] line=[%d] retcode=[0x%x] \r\n", __FILE__, __LINE__, uiRet);
        return uiRet;
    }
    if (pstMsg->ucMsgType != CFG_HAI_BACKUP)
        return CFG_OK;
    CFG_DEBUG("CFG INFO BYTEORDER: BEGIN TO CONVERT SMPHA : NTOH");
    CFG_HA_SwapMsg(pstMsg, TO_HOST, pstLocal);
    CFG_DEBUG("CFG INFO BYTEORDER: CONVERT SMPHA : NTOH DONE");
    return CFG_OK;
}

uint32_t CFG_HA_SwapMsg(DMS_MSG *pstMsg, uint32_t uiToNetwork, CFG_LOCAL_DATA *pstLocal)
{
    const bool bRsp = pstMsg->ucFlag & CFG_HA_FLAG_RSP;
    uint32_t uiRet =
        bRsp ? CFG_HA_SwapRspMsg(pstMsg, uiToNetwork, pstLocal) : CFG_HA_SwapReqMsg(pstMsg, uiToNetwork, pstLocal);
    if (uiToNetwork == TO_NETWORK)
        pstMsg->ucFlag &= static_cast<uint8_t>(~CFG_HA_FLAG_HOST_ORDER);
    else
        pstMsg->ucFlag |= CFG_HA_FLAG_HOST_ORDER;
    return uiRet;
}

uint32_t CFG_HA_SwapReqMsg(DMS_MSG *pstMsg, uint32_t uiToNetwork, CFG_LOCAL_DATA *pstLocal)
{
    CFG_HA_MSG_HEADER &stHead = Head(pstMsg);
    auto &stBlock = *reinterpret_cast<CFG_HA_BLOCK_HEADER *>(&stHead + 1);
    const bool bBlock = HasBlock(pstMsg);
    CFG_DEBUG("CFG INFO BYTEORDER: BEGIN TO SWAP SMPHA REQ MSG WITH BYTEORDER %s", OrderName(uiToNetwork));
    CFG_HA_PrintReqMsg(BEFORE, pstMsg, pstLocal);
    if (uiToNetwork == TO_NETWORK)
        CMF_HA_DiagBak(stHead.usBakEvtType, bBlock ? stBlock.usType : 0, "HTON", pstLocal);
    TurnHeader(stHead);
    if (bBlock) {
        stBlock.usType = __builtin_bswap16(stBlock.usType);
        stBlock.usLen = __builtin_bswap16(stBlock.usLen);
    }
    if (uiToNetwork != TO_NETWORK)
        CMF_HA_DiagBak(stHead.usBakEvtType, bBlock ? stBlock.usType : 0, "NTOH", pstLocal);
    CFG_HA_PrintReqMsg(AFTER, pstMsg, pstLocal);
    return CFG_OK;
}

uint32_t CFG_HA_SwapRspMsg(DMS_MSG *pstMsg, uint32_t uiToNetwork, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG INFO BYTEORDER: BEGIN TO SWAP SMPHA RSP MSG WITH BYTEORDER %s", OrderName(uiToNetwork));
    CFG_HA_PrintRspMsg(BEFORE, pstMsg, pstLocal);
    CFG_HA_MSG_HEADER &stHead = Head(pstMsg);
    TurnHeader(stHead);
    auto &stResult = *reinterpret_cast<CFG_HA_RESULT *>(&stHead + 1);
    stResult.usType = __builtin_bswap16(stResult.usType);
    stResult.usLen = __builtin_bswap16(stResult.usLen);
    stResult.uiResult = __builtin_bswap32(stResult.uiResult);
    CFG_HA_PrintRspMsg(AFTER, pstMsg, pstLocal);
    return CFG_OK;
}

void CFG_HA_PrintReqMsg(uint32_t, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    if (!CMF_LOG_ON(LEVEL_DEBUG))
        return;
    PrintHeader(Head(pstMsg));
    const auto &stBlock = *reinterpret_cast<const CFG_HA_BLOCK_HEADER *>(&Head(pstMsg) + 1);
    if (HasBlock(pstMsg))
        PrintFields(
            {{"CFG pstBlkHeader->usType=0x%x", stBlock.usType}, {"CFG pstBlkHeader->usLen=0x%x", stBlock.usLen}});
}

void CFG_HA_PrintRspMsg(uint32_t, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    if (!CMF_LOG_ON(LEVEL_DEBUG))
        return;
    PrintHeader(Head(pstMsg));
    const auto &stResult = *reinterpret_cast<const CFG_HA_RESULT *>(&Head(pstMsg) + 1);
    PrintFields({{"CFG pstHAResult->usType=0x%x", stResult.usType},
                 {"CFG pstHAResult->usLen=0x%x", stResult.usLen},
                 {"CFG pstHAResult->uiResult=0x%x", stResult.uiResult}});
}

void CFG_CfgHaiMsgDebug(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg) {
        CFG_Printf("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return;
    }
    const CFG_HA_MSG_HEADER &stHead = Head(pstMsg);
    if (stHead.usBakEvtType == CFG_BAKEVT_BATCH)
        ++pstLocal->stHa.uiBatchMsgNum;
    if (!CMF_LOG_ON(LEVEL_DEBUG))
        return;

    const bool bRsp = pstMsg->ucFlag & CFG_HA_FLAG_RSP;
    const auto &stBlock = *reinterpret_cast<const CFG_HA_BLOCK_HEADER *>(&stHead + 1);
    const auto &stResult = *reinterpret_cast<const CFG_HA_RESULT *>(&stHead + 1);
    CFG_DEBUG("|---------------------------------------------------------------------------\r\n");
    CFG_DEBUG("%s", DirectionLine(bRsp, pstLocal->stBackupCb.HaRole));
    if (bRsp)
        CFG_DEBUG("| Msg Process Result  : 0x%x\r\n", stResult.uiResult);
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    CFG_DEBUG("| Msg Debug Time       : UTC %u-%u-%u, %u:%u:%u:%u, week: %u\r\n", stNow.usYear, stNow.ucMonth,
              stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond, stNow.uiMillSec, stNow.ucWeek);
    CFG_DEBUG("| Msg Sender PID       : 0x%08x\r\n", CFG_CommMsgSendIdGet(pstMsg));
    CFG_DEBUG("| Msg Receive PID      : 0x%08x\r\n", CFG_CommMsgRecvIdGet(pstMsg));
    CFG_DEBUG("| Msg Type             : 0x%08x\r\n", stHead.ucMsgType);
    CFG_DEBUG("| Msg Transaction ID   : 0x%x\r\n", MsgTransNo(pstMsg));
    CFG_DEBUG("| Backup Event Type    : 0x%x\r\n", stHead.usBakEvtType);
    CFG_DEBUG("| Msg End Flag         : 0x%x\r\n", stHead.usTransFlag);
    CFG_DEBUG("| Msg SEQ No           : 0x%x\r\n", stHead.uiSeqNo);
    CFG_DEBUG("| Msg Block Num        : 0x%x\r\n", stHead.usBlockNum);
    CFG_DEBUG("| Msg Data Size        : 0x%x\r\n", stHead.usDataSize);
    CFG_DEBUG("| Backup Obj ID        : 0x%x\r\n", stHead.usBakObjId);
    if (HasBlock(pstMsg)) {
        CFG_DEBUG("| Backup Type(OpType)  : 0x%x\r\n", stBlock.usType);
        CFG_DEBUG("| Backup DataSize      : 0x%x\r\n", stBlock.usLen);
    }
    CFG_DEBUG("|---------------------------------------------------------------------------\r\n");
}

void CMF_HA_DiagBak(uint16_t usBakEvt, uint16_t usBakType, const char *szPlace, CFG_LOCAL_DATA *pstLocal)
{
    if (usBakEvt < CFG_BAK_EVT_NUM && usBakType <= CFG_BAK_TYPE_MAX)
        return;
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_BAK_TYPE_NOT_REG, "BakEvt=0x%x, BakType=0x%x, Des=%s.", usBakEvt, usBakType,
             szPlace);
}
