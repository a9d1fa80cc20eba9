#include "file/startup/node_sync.h"

#include "backup/backup_cb.h"
#include "file/inner_transaction.h"
#include "frame/failure.h"
#include "frame/peer/os_node.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t WAIT_MS = 180000; // a node that has just come up is busy for a while
constexpr uint32_t MAX_FAIL_NUM = 20;
constexpr uint32_t ANY_LOCATION = 0xFFFFFFFF;
constexpr uint16_t SUB_TRANS_NODE_SYNC = 10;

void DropTimer(CFG_OS_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstNode || !pstNode->pstTimer)
        return;
    CFG_StopTimer(pstNode->pstTimer, pstLocal);
    FreeBlock(pstNode->pstTimer);
    pstNode->pstTimer = nullptr;
}

uint32_t OwnNode(uint32_t *puiOsNodeId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM),
             uiLocId = EnvValue(PLT_ENV_LOCATION), uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    return Report(CFG_GetOsNodeByLoc(CFG_DB_NONE, uiRdbId, uiLocId, puiOsNodeId, pstLocal), "GetOsNodeByLoc");
}

} // namespace

uint32_t CFG_SynConfigurationFile2SlaveTimerStart(uint32_t uiOsNodeId, uint32_t uiLocId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_OS_NODE *pstNode = CFG_OsNodeGet(uiOsNodeId, pstLocal);
    if (!pstNode)
        return CFG_OK;
    if (pstNode->pstTimer)
        CFG_DEBUG("CFG_SynConfigurationFile2SlaveTimerStart will stop a timer");
    DropTimer(pstNode, pstLocal);
    uint32_t uiOwnNode = 0;
    if (uint32_t uiRet = OwnNode(&uiOwnNode, pstLocal))
        return uiRet;
    if (uiOwnNode == uiOsNodeId)
        return CFG_OK;
    // The node may be gone when the time is up, so its number stands for it.
    pstNode->pstTimer = CFG_CreateNStartTimer(CFG_TIMER_SYN_FILE_TO_SLAVE, WAIT_MS,
                                              reinterpret_cast<void *>(uintptr_t{uiOsNodeId}), pstLocal);
    const uint32_t uiRet = pstNode->pstTimer ? CFG_OK : CFG_ERR_MALLOC_FAILED;
    CFG_DEBUG("CFG_SynConfigurationFile2SlaveTimerStart, OsNode = %u, uiLocationID = %u, Ret : 0x%08x  \r\n",
              uiOsNodeId, uiLocId, uiRet);
    return uiRet;
}

uint32_t CFG_SynConfigurationFile2SlaveTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SynFileTimeOut");
    const auto uiOsNodeId = static_cast<uint32_t>(pstPara->ullOwner);
    CFG_DEBUG("CFG_SynConfigurationFile2SlaveTimeOut will stop a timer");
    DropTimer(CFG_OsNodeGet(uiOsNodeId, pstLocal), pstLocal); // and the parameter with it
    if (ProductChoosesStartup(pstLocal->stPolicy))
        return CFG_OK;
    const uint32_t uiRet = CFG_SynConfigurationFile2SlaveTransStart(uiOsNodeId, pstLocal);
    CFG_DEBUG("CFG_SynConfigurationFile2SlaveTimeOut, OsNode = %u, Ret : 0x%08x \r\n", uiOsNodeId, uiRet);
    return uiRet;
}

uint32_t CFG_SynConfigurationFile2SlaveTransStart(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_MASTER)
        return CFG_OK;
    Block<uint32_t> node(NewBlock<uint32_t>(pstLocal));
    if (!node)
        return Fail(CFG_ERR_MALLOC_FAILED, "SynFileTrans");
    *node = uiOsNodeId;
    const InnerRequest stRequest{SUB_TRANS_NODE_SYNC, CFG_SYN_CFGFILE_MS, CFG_CLASS_SYN_CFGFILE, 1,
                                 "CreateSubTran",     "MakeAndSend"};
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = StartInner(stRequest, nullptr, node.get(), sizeof(uiOsNodeId), 0, &pstSub, pstLocal))
        return uiRet;
    pstSub->pvPrivate = node.release();
    pstSub->pfnEnd = CFG_SynConfigurationFile2SlaveTransEnd;
    CFG_DEBUG("SubTrans Create: CFG_SynConfigurationFile2SlaveTransStart OK for OsID 0x%08x\r\n", uiOsNodeId);
    return CFG_OK;
}

void CFG_SynConfigurationFile2SlaveTransEnd(void *pvPrivate, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvPrivate) {
        CFG_DEBUG("SubTrans Finish: CFG_SynConfigurationFile2SlaveTransEnd, but the private date is null "
                  "(RetCode: %u)\r\n",
                  uiRet);
        return;
    }
    const Block<uint32_t> node(static_cast<uint32_t *>(pvPrivate));
    CFG_DEBUG("SubTrans Finish: CFG_SynConfigurationFile2SlaveTransEnd OK for OsID 0x%08x\r\n", *node);
    CFG_OS_NODE *pstNode = CFG_OsNodeGet(*node, pstLocal);
    if (!pstNode)
        return;
    if (uiRet == CFG_OK) {
        pstNode->uiFailNum = 0;
    } else if (pstNode->uiFailNum < MAX_FAIL_NUM) {
        pstNode->uiFailNum++;
        CFG_SynConfigurationFile2SlaveTimerStart(*node, ANY_LOCATION, pstLocal);
    }
}
