/*
 * Brings a logical system up by walking a fixed table of steps, each a function that takes the
 * local data and returns 0 when it is done. The steps share only that local data: an early one
 * leaves there the queues, the domain's control block or the mode that later ones read, so their
 * order is part of the logic. The first non-zero answer stops the walk, tears down whatever may
 * exist and goes back to the caller. The memory partitions are handled apart from this, by a pair
 * of functions that fill and clear the global handles.
 */
#include "restore/driver.h"

#include "file/startup/boot_startup.h"
#include "file/startup/choice.h"
#include "file/startup/running_store.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/role/batch_end.h"
#include "platform/model/point.h"
#include "platform/system/board_service.h"
#include "restore/database/adaptation_file.h"
#include "restore/database/own_database.h"
#include "restore/domain.h"
#include "restore/restored_id.h"
#include "restore/source/chain.h"
#include "restore/start_log.h"
#include "vs/description.h"

// The first three point to slots 3, 4 and 5 of the table in stMemTable and are merely borrowed
// from it; the last one is created and finalized on its own.
void *g_hMimLibMemHandle;
void *g_hDepMemHandle;
void *g_hCfgLibMemHandle;
void *g_hMimLibSimpleMemHandle;

namespace
{

// Init and destroy of the table must be given the same count. The highest slot fetched below is 5.
constexpr uint32_t MEM_HANDLE_NUM = 6;
constexpr uint32_t SIMPLE_BLOCK_SIZE = 0x60000, SIMPLE_MODE = 2;

// All that may have come up before a step failed. Each part of it bears being called for nothing.
void Undo(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DestroyCfgDB(pstLocal);
    // Walks stVrList to learn which databases to close, so it has to run while the domains'
    // control blocks still exist, before CFG_DestoryAllVrCB.
    CFG_DropAllRDB(pstLocal);
    CFG_FreeBackupCB(&pstLocal->stBackupCb, pstLocal);
    CFG_DestoryAllVrCB(pstLocal);
    CFG_DestoryQueueList(pstLocal);
    // Last here because DEP_Init is first in STEPS: what registered with the depository goes
    // before the depository does.
    DEP_Destroy();
}

uint32_t RestoreOwnDatabase(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    return CFG_RestoreCfgDB(pstLocal, &uiDbId);
}

uint32_t RestoreDomain(CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListInit(&pstLocal->stCtrlFlow.stTaskList);
    // uiVsMode is not yet the answer of the specification, which is asked for in the last step;
    // LearnVsMode therefore writes it into this domain's block afterwards.
    return CFG_RestoreVRCB(pstLocal, pstLocal->uiLrID, 0, pstLocal->uiVsMode);
}

uint32_t RestoreSpecification(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    return CFG_RestoreSpecDB(pstLocal, &uiDbId);
}

// The board starts from what is recorded when the selection fails.
uint32_t SelectStartupFile(CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_SetNextStartupFileWhenBoot(pstLocal), "SetNextStartup");
    return CFG_OK;
}

uint32_t RestoreConfiguration(CFG_LOCAL_DATA *pstLocal)
{
    return CFG_RestoreVRDB(pstLocal->uiLrID, 0, pstLocal);
}

uint32_t CheckRunningDatabase(CFG_LOCAL_DATA *pstLocal)
{
    CFG_UpdateLrConfigIDAfterRestore(0, pstLocal);
    UpdateChoiceOnStart(0, false, pstLocal);
    // A failed write is only reported, so it cannot stop the start.
    if (RPM_IsOnIssuStat() && SavesEachCommit(pstLocal->stPolicy) && !PLT_DmArePointsVoid())
        Report(WriteStore(pstLocal), "WriteStore"); // what there was is of the other version
    // This lookup is what the step can fail on: a logical system without a running database ends
    // the restore here. The id itself is not needed.
    uint32_t uiRdbId = CFG_DB_NONE;
    return CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal);
}

// The logical system's domain is older than the answer, and its requests wait by this mode, too.
uint32_t LearnVsMode(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = DEP_GetPaf(CFG_SPEC_VS_MODE, &pstLocal->uiVsMode);
    // A failed query makes the pointer null and so skips the assignment. A domain that is not
    // found skips it too, but does not make the step fail.
    if (CFG_VR_CTRL_CB *pstVrCb = uiRet ? nullptr : CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal))
        pstVrCb->uiVsMode = pstLocal->uiVsMode;
    return uiRet;
}

// A queue can only be allocated after InitQueue, and the configuration needs the domain of
// RestoreVRCB. szItem is just the label under which a failure is logged: "DestroyCfgDB" labels the
// step that runs CFG_InitBackupCB.
constexpr struct {
    const char *szItem;
    uint32_t (*pfn)(CFG_LOCAL_DATA *pstLocal);
    const char *szDone;
} STEPS[] = {
    {"DepInit", DEP_Init}, // domains register with the depository
    {"RestoreCfgDB", RestoreOwnDatabase, "Finish to restore configurate database... \r\n"},
    {"DestroyCfgDB", [](CFG_LOCAL_DATA *pstLocal) { return CFG_InitBackupCB(&pstLocal->stBackupCb, pstLocal); },
     "Finish to init the contrl block for HA... \r\n"},
    {"InitQueue", [](CFG_LOCAL_DATA *pstLocal) { return CFG_InitQueueList(pstLocal, CFG_QUEUE_NUM); },
     "Finish to init the system queues... \r\n"},
    {"SmtAllocQueue", [](CFG_LOCAL_DATA *pstLocal) { return CFG_AllocQueue(pstLocal, &pstLocal->SmtQID); }},
    {"GetAppDbAllocQueue", [](CFG_LOCAL_DATA *pstLocal) { return CFG_AllocQueue(pstLocal, &pstLocal->APPCfgDataQID); }},
    {"RestoreVRCB", RestoreDomain},
    {"RestoreSpecDB", RestoreSpecification, "Finish to restore spec database... \r\n"},
    {"SetNextStartup", SelectStartupFile},
    {"RestoreVRDB", RestoreConfiguration},
    {"GetRDBID", CheckRunningDatabase, "Finish to restore LR RDB... \r\n"},
    {"GetCurVal", LearnVsMode},
};

// For the log only: which version the running database has.
void TellVersion(CFG_LOCAL_DATA *pstLocal)
{
    // The result is not looked at, because CheckRunningDatabase has made the same lookup as a step
    // that had to succeed.
    uint32_t uiRdbId = CFG_DB_NONE;
    char szName[16];
    CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal);
    if (uint32_t uiRet = CMF_TPC_GetDBName(uiRdbId, szName)) {
        Fail(uiRet, "GET_DBNAME");
        return;
    }
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc) {
        Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
        return;
    }
    uint32_t uiLen = sizeof(CFG_VS_RDB_DESC);
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, reinterpret_cast<uint8_t *>(pstDesc.get())))
        Fail(uiRet, "GET_DBDES");
    else
        LogFact("Rdb version", CFG_OK, "%s", pstDesc->VersionStr);
}

} // namespace

uint32_t CFG_CompRestore(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_COMPMSG_INVALID, "CompRestore");
    // If RestoreVRCB fails, for example, which is row 7 of 12, the remaining five steps do not
    // run, Undo runs in full, and that step's code is passed to Fail.
    for (const auto &stStep : STEPS) {
        if (uint32_t uiRet = stStep.pfn(pstLocal)) {
            Undo(pstLocal);
            return Fail(uiRet, stStep.szItem);
        }
        if (stStep.szDone)
            CFG_DEBUG("%s", stStep.szDone);
    }
    TellVersion(pstLocal);
    return CFG_OK;
}

uint32_t CFG_DropAllRDB(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        uint32_t uiRdbId = CFG_DB_NONE;
        if (CFG_GetRDBID(stVrCb.uiLrID, stVrCb.uiVrID, &uiRdbId, pstLocal))
            continue; // never restored, or dropped with its logical system's
        char szName[16];
        // Closing goes by id and dropping by name, so both are needed. Failures are only reported,
        // which lets the remaining domains have their turn.
        CFG_MakeNameForRDB(stVrCb.uiLrID, stVrCb.uiVrID, szName);
        Report(CMF_TPC_CloseDB(uiRdbId), "CLOSE_DB");
        Report(CMF_TPC_DropDB(szName, 1), "DROP_DB");
    }
    return CFG_OK;
}

uint32_t CFG_InitMemHandle(CFG_LOCAL_DATA *pstLocal)
{
    CMF_MEM_HANDLE_TABLE *pstTable = &pstLocal->stMemTable;
    if (uint32_t uiRet = CMF_MemHandleTableInit(pstTable, MEM_HANDLE_NUM, pstLocal->ThisCid))
        return Fail(uiRet, "MemHandleTable");
    g_hMimLibMemHandle = CMF_MemHandleTableGet(pstTable, 3);
    g_hDepMemHandle = CMF_MemHandleTableGet(pstTable, 4);
    g_hCfgLibMemHandle = CMF_MemHandleTableGet(pstTable, 5);
    // This partition is not part of the table, so destroying the table does not release it.
    return QEB_HandleInitialize_Ex(pstLocal->ThisCid, SIMPLE_BLOCK_SIZE, 0, SIMPLE_MODE, &g_hMimLibSimpleMemHandle);
}

uint32_t CFG_DestroyMemHandle(CFG_LOCAL_DATA *pstLocal)
{
    KEL_HandleFinalize(pstLocal->CompHandle);
    uint32_t uiRet = CMF_MemHandleTableDestroy(&pstLocal->stMemTable, MEM_HANDLE_NUM);
    g_hMimLibMemHandle = g_hDepMemHandle = g_hCfgLibMemHandle = nullptr;
    // The test and the reset below let a second call pass without finalizing the same handle
    // twice.
    if (g_hMimLibSimpleMemHandle)
        QEB_HandleFinalize(g_hMimLibSimpleMemHandle);
    g_hMimLibSimpleMemHandle = nullptr;
    return uiRet;
}
