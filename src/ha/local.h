// What high availability and consistency keep for the whole component: a member of its local data.
#pragma once
#include "ha/partner.h"
#include "ha/smoothing/smoothing.h"

// The specific synchronisation that runs.
struct CFG_SPECIFIC_SYNC {
    uint32_t uiTdbId = CFG_DB_NONE; // none runs
    uint32_t uiTransNo = 0;         // of the query
    uint16_t usTarget = CFG_SESSION_NONE;
    uint16_t usSource = CFG_SESSION_NONE; // who gets his changes back; none once the agent has them
};

struct CFG_HA_LOCAL {
    // Partners. Written by partner; the standby's ADMs by upgrade/.
    CFG_ECM_SLOT astEcmSlot[CFG_ECM_MAX];
    PARALLEL_SELECTER stAdm;        // those that have reported up, and how many there will be
    PARALLEL_SELECTER stStandbyAdm; // to be told that an upgrade's configuration is ready
    VEC_VECTOR *pstPartnerVec;      // CFG_PARTNER_NODE

    // Written by open_request.
    DLL_LIST stOpenRequestList;

    // Written by channel, from 0 when a new standby comes.
    uint32_t uiBatchMsgNum; // messages of the running batch backup

    // Locks by message. Written by upgrade/script_lock.
    DLL_LIST stScriptSessions; // the temporary sessions that hold them (script_lock.cpp)

    // Smoothing. Written by smoothing/.
    CFG_SMOOTH_TRANS stSmooth;      // type 4
    CFG_SMOOTH_TRANS stSmoothCheck; // types 5 and 7
    DLL_LIST stSmoothList;          // CFG_SMOOTH_TRANS of types 3 and 6
    uint32_t uiOfflineDetect;
    uint32_t uiReplacementRet; // whether a replaced running database outlasts a restart

    // This board starts for an upgrade. Written by upgrade/upgrade_start.
    uint32_t uiIssuEcmCid;     // the ECM that it waits for; 0 none
    uint32_t uiIssuBakTransId; // the batch that is answered at its end; CFG_TRANS_NONE none

    // Written by upgrade/upgrade_start.
    uint16_t usUpgradeSsnId; // reserved for the upgrade's action while the ECM carries it out

    // Synchronisations of agents. Written by smoothing/full_sync and specific_sync.
    uint16_t usFullSyncSsnId; // that has set ucFullSync
    CFG_SPECIFIC_SYNC stSpecificSync;
};
