// The product's configuration policies: one record, kept in the local data as it is stored.
#pragma once
#include "cfg.h"

#pragma pack(push, 1)
struct CFG_CONFIG_POLICY_REC {
    uint8_t ucMode;
    uint16_t usDelStartupMinutes; // how long automatic saves rest after the startup file was deleted ...
    uint16_t usDelStartupCount;   // ... both nonzero, or the protection is off
    uint16_t usNetStartupMinutes; // the same after a file was fetched as startup file
    uint16_t usNetStartupCount;
    char szDefStartupFile[64]; // "qebcfg.zip" unless the product says otherwise
    uint8_t ucFlags73;
    uint8_t ucFlags74; // bit 0: clearing part of the configuration asks the startup lock first
    uint8_t ucFlags75; // bit 1: application databases are saved slot by slot
    uint8_t ucFlags76;
    uint32_t uiTime77;
    uint32_t uiTime81;
    uint8_t ucCkpSavePolicy;
    uint8_t ucDatContent; // 2: a .dat startup file holds just the database
    uint8_t ucFlags87;    // bit 4: the interval of automatic saves is adjusted
    uint8_t ucFlags88;
    uint32_t uiValue89;
    uint32_t uiValue93;
    uint8_t ucFlags97;
    uint8_t ucFlags98;
    uint8_t ucFlags99;  // bit 4: build-run text without its header; bit 5: longer wait for checkpoints
    uint8_t ucFlags100; // bit 0: keep the security context of the backup area's startup file
    uint8_t ucFlags101;
    uint32_t uiValue102;
    uint32_t uiValue106;
    uint32_t uiValue110;
    uint32_t uiReserved114;
    uint32_t uiValue118;
    uint32_t uiReserved122;
    uint32_t uiFlags126; // bit 6: tips about unsaved configuration at login
    uint16_t usReserved130;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CONFIG_POLICY_REC) == 132);
static_assert(offsetof(CFG_CONFIG_POLICY_REC, szDefStartupFile) == 9 &&
              offsetof(CFG_CONFIG_POLICY_REC, ucCkpSavePolicy) == 85);
static_assert(offsetof(CFG_CONFIG_POLICY_REC, ucFlags99) == 99 && offsetof(CFG_CONFIG_POLICY_REC, uiFlags126) == 126);
