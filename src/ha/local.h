// What high availability and consistency keep for the whole component: a member of its local data.
#pragma once
#include "ha/partner.h"
#include "ha/smoothing.h"

struct CFG_HA_LOCAL {
    // Partners
    CFG_ECM_SLOT astEcmSlot[CFG_ECM_MAX];
    uint32_t uiExtraEcmCid;         // an ECM beside them
    PARALLEL_SELECTER stAdm;        // those that have reported up, and how many there will be
    PARALLEL_SELECTER stStandbyAdm; // to be told that an upgrade's configuration is ready
    VEC_VECTOR *pstPartnerVec;      // CFG_PARTNER_NODE

    uint32_t uiBatchMsgNum; // messages of the running batch backup

    // Locks by message
    CFG_BASE_TIMER stLockConfigTimer;
    CFG_TIMER stSaveExclusiveTimer;

    // Smoothing
    CFG_SMOOTH_TRANS stSmooth;      // type 4
    CFG_SMOOTH_TRANS stSmoothCheck; // types 5 and 7
    DLL_LIST stSmoothList;          // CFG_SMOOTH_TRANS of types 3 and 6
    uint32_t uiOfflineDetect;

    // This board starts for an upgrade
    uint32_t uiIssuEcmCid;     // the ECM that it waits for; 0 none
    uint32_t uiIssuBakTransId; // the batch that is answered at its end; CFG_TRANS_NONE none

    uint32_t uiSpecificTdbId; // of the running specific synchronisation; 0xFFFFFFFF none
};
