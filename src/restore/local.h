// What start-up restore keeps for the whole component: a member of its local data.
#pragma once
#include "frame/time/timer.h"
#include "restore/database/adaptation_file.h"

struct CFG_RESTORE_LOCAL {
    // The logical system's start. Written by source/chain.
    uint16_t usStartupType; // of its restore context
    uint8_t ucDeviceFile;   // it has a "device.sys"
    uint8_t ucOther;        // it has taken another configuration than what ran

    // Written by replay/ and ready_road.
    uint8_t ucDevCfgStageOver;    // the device configuration has been replayed
    uint8_t ucSmallSysOverMarked; // the product has told the first of two ends

    // Written by smooth_over.
    uint8_t ucSmoothOverDue; // waits until SmtQID is empty

    // Written by replay/first_buildrun.
    uint32_t uiFirstBuildrunDelay; // how often the first build-run was put off

    // Written by replay/second_restore.
    CFG_TIMER st2ndStepTimer;
    CFG_TIMER st2ndLongTimer;

    // Written by early_policy, from the product's policy.
    uint32_t uiProductNamePolicy; // 1: the product's full name stands in a file of its own

    // Translation. Written by translation/translation_task, the first one atomically.
    uint8_t ucTransTimerRunning;
    CFG_TIMER stTransStatusTimer;
    CFG_TIMER stTransOverloadTimer;

    // Protected start; the mode is DcnStartupMode. Written by dcn; mirrored.
    uint32_t uiDcnProtectStart; // up-time in seconds
    CFG_TIMER stDcnProtectTimer;
    CFG_TIMER stDcnEventTimer;

    // Written by delete_data.
    CFG_TIMER stDeleteDataTimer; // one deletion of configuration data at a time

    // Specification. Written by database/adaptation_file.
    char szMasterVersion[CFG_PAF_VERSION_LEN];
    char szPafVersion[CFG_PAF_VERSION_LEN];
    char szSpecDbFile[128]; // CFG_SPEC_DEFAULT, or the file's name
};
