// What start-up restore keeps for the whole component: a member of its local data.
#pragma once
#include "frame/time/timer.h"
#include "restore/database/adaptation_file.h"

struct CFG_RESTORE_LOCAL {
    // The logical system's start
    uint16_t usStartupType;        // of its restore context
    uint8_t ucDeviceFile;          // it has a "device.sys"
    uint8_t ucDevCfgStageOver;     // the device configuration has been replayed
    uint8_t ucSmallSysOverMarked;  // the product has told the first of two ends
    uint8_t ucSmoothOverDue;       // waits until SmtQID is empty
    uint32_t uiFirstBuildrunDelay; // how often the first build-run was put off

    CFG_TIMER st2ndStepTimer;
    CFG_TIMER st2ndLongTimer;

    uint32_t uiProductNamePolicy; // 1: the product's full name stands in a file of its own

    // Translation
    uint8_t ucTransTimerRunning;
    CFG_TIMER stTransStatusTimer;
    CFG_TIMER stTransOverloadTimer;

    // Protected start; the mode is DcnStartupMode
    uint32_t uiDcnProtectStart; // up-time in seconds
    CFG_TIMER stDcnProtectTimer;
    CFG_TIMER stDcnEventTimer;

    CFG_TIMER stDeleteDataTimer; // one deletion of configuration data at a time

    // Specification
    char szMasterVersion[CFG_PAF_VERSION_LEN];
    char szPafVersion[CFG_PAF_VERSION_LEN];
    char szSpecDbFile[128]; // CFG_SPEC_DEFAULT, or the file's name
};
