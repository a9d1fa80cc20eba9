// What sessions, transactions and locks keep for the whole component: a member of its local data.
#pragma once
#include "session/config_init.h"
#include "session/lock/cmf_lock.h"

struct CFG_SESSION_LOCAL {
    // Written by config_init, and by the start that such an initialisation has asked for.
    CFG_CONFIG_INIT_CTX stConfigInit;

    // Written by lock/cmf_lock.
    CFG_CMF_LOCK_CB stCmfLock;

    // Written by lock/save_lock.
    DLL_LIST stSaveLocks;

    // Written by create_session.
    uint16_t usCollectLockSsnId; // holds the lock of device collection; 0xFFFF none
    CFG_TIMER stCollectLockTimer;
};
