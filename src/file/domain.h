// What configuration files keep for each domain: automatic save, periodic and local backup,
// and the file operation of the management station. Part of the domain's control block.
#pragma once
#include "frame/time/timer.h"

struct CFG_SUB_TRANS_CTX;
struct CFG_TMP_BACKUP_SERVER;

inline constexpr uint32_t CFG_BACKUP_SERVER_NUM = 5;
inline constexpr uint32_t CFG_BACKUP_SERVER_UNUSED = 0xFFFFFFFF;

#pragma pack(push, 1)
// A server that receives backups, as it is configured and stored.
struct CFG_BACKUP_SERVER_REC {
    uint32_t uiIndex;
    uint32_t uiIpv4;
    uint8_t aucIpv6[16];
    uint8_t ucAddrType;      // 0 IPv4, 1 IPv6
    uint32_t uiTransferType; // 1 FTP, 2 TFTP, 3 SFTP
    char szUser[65];
    char szPassword[433]; // as the configuration stores it
    char szRemotePath[69];
    uint32_t uiVsId; // CFG_BACKUP_SERVER_UNUSED: the slot is empty
    char szVpnName[32];
    uint16_t usPort;
    uint32_t uiReserved;
};
// Its addresses with their type, as they are made into text.
inline constexpr uint32_t CFG_BACKUP_SERVER_ADDR = offsetof(CFG_BACKUP_SERVER_REC, uiIpv4),
                          CFG_BACKUP_SERVER_ADDR_LEN = 21;
static_assert(sizeof(CFG_BACKUP_SERVER_REC) == 638 && offsetof(CFG_BACKUP_SERVER_REC, uiVsId) == 596);

// The one operation row of a domain: what the management station sets and reads.
struct CFG_QVCM_OPT_ENTRY {
    uint32_t Index; // 0: no row
    uint32_t Type;
    uint32_t Protocol;
    char FileName[132];
    uint32_t ServIpAddr;
    char UserName[86];
    char PassWd[433]; // never returned to a reader
    uint32_t EndTrap;
    uint32_t RowStatus;
    uint32_t ServPort;
    uint32_t SrcIpAddr;
    char SrcIntf[64];
    uint32_t OperOnError;
    char VpnName[33];
    uint32_t DestroyType;
    char szSsnUserName[254];
    uint8_t aucClientAddr[21];
    uint32_t uiChannelId;
    uint32_t uiServAddrType; // 1 IPv4, 2 IPv6
    char szServIpv6[256];
    char acUrl[256];
};
static_assert(sizeof(CFG_QVCM_OPT_ENTRY) == 1583 && offsetof(CFG_QVCM_OPT_ENTRY, acUrl) == 1327);

// When a save ended, and the time zone that was meant.
struct CFG_QV_SAVE_TIME {
    uint8_t aucTime[11]; // begins with the year, in host byte order
    char acZone[102];
};
#pragma pack(pop)

// The file operation that the management station runs.
struct CFG_QVCM_CB {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint8_t ucOption1;
    uint8_t ucAgeTime;   // minutes, 1 to 60
    uint8_t ucMaxResult; // 1 to 50
    uint8_t ucLocalBackup;
    uint16_t usOptSubStatus;
    uint32_t uiPrevRowStatus;
    uint32_t uiSubTransId; // 65535 none
    uint32_t uiStartSecond;
    uint32_t uiStartMs;
    char szTmpPath[256];
    char szBatchFile[128];
    char szStartupFile[128]; // the name that a fetched startup file gets
    CFG_QVCM_OPT_ENTRY stEntry;
    uint32_t uiNextResult;   // 1 to 0x7FFFFFFF
    uint32_t uiPlacedCrc;    // of the fetched startup file when it was put in its place
    DLL_LIST stResultList;   // oldest first
    uint16_t usAppSessionId; // in whose name it runs; 0xFFFF none
    uint32_t uiAppTransId;   // 65535 none
};

// Backups that stay on this board.
struct CFG_AUTOBAK_LOCAL_CB {
    uint8_t ucHour;
    uint8_t ucMinute;
    uint32_t uiIntervalDays;
    uint32_t IsEnable;
    uint32_t CpuThreshold;
    uint32_t FileNum;
    uint32_t FileSpace; // bytes; 0 no limit
    char FilePostfix[8];
    uint32_t IsChgSave;
    CFG_BASE_TIMER stTimer;
    QEB_SYSTIME stNextTime;
    CFG_BASE_TIMER stRetryTimer;
    struct CFG_AUTOSAVE_CB *pstAutoSave; // the block that holds this one
    char szTime[24];
    DLL_LIST stFileList;
    uint32_t uiRetryLeft;
    uint32_t uiLastRet;
    uint32_t uiDue;
    uint32_t uiFirstRun;
    uint32_t uiTotalSize;
    uint32_t uiLastConfigId;
    uint32_t uiCurConfigId;
};

struct CFG_AUTOSAVE_CB {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiInterval; // minutes
    uint32_t uiDelay;    // minutes
    uint32_t uiCpulimit; // percent
    uint8_t ucIntervalSw;
    uint8_t ucDelaySw;
    uint8_t ucDailySw;
    uint8_t aucDailyTime[3]; // hour, minute, second
    uint32_t uiIncFileSize;
    QEB_SYSTIME BeginTime;                 // when the current interval began
    uint32_t bIsNoCycle;                   // the interval timer runs with a shortened first period
    uint32_t bDailyDone;                   // the minute of the daily save has begun
    uint32_t bDailyDue;                    // and its save has not run yet
    uint32_t uiSaveType;                   // why the save that is being started was started; each start says it anew
    uint32_t bWaitForbid;                  // the type of the operation that has reserved the prohibition; 0 none
    uint32_t uiFileCrc;                    // of the file that a network-to-startup operation fetched
    uint32_t bForbid;                      // the forbid timer runs
    uint32_t TransId;                      // running save; 0xFFFF none
    uint32_t bFinished;                    // no save runs
    uint32_t bSending;                     // a round of transfers to servers runs
    uint32_t uiSentSave;                   // the save whose file is sent; 0xFFFF none
    CFG_SUB_TRANS_CTX *pstTransferContext; // of a transfer to a server that runs; null none
    uint32_t uiNextServer;
    uint32_t uiTransferRet;
    char szBackupFile[64];
    CFG_BASE_TIMER stIntervalTimer;
    CFG_BASE_TIMER stDelayTimer;
    CFG_BASE_TIMER stDailyTimer;
    CFG_BASE_TIMER stForbidTimer;    // owner: the forbid context
    CFG_QV_SAVE_TIME astSaveTime[2]; // automatic saves, other saves
    CFG_BACKUP_SERVER_REC astServer[CFG_BACKUP_SERVER_NUM];
    CFG_BASE_TIMER stFirstSaveTimer;
    CFG_AUTOBAK_LOCAL_CB stLocalBackup;
    uint32_t uiLastConfigId;
    uint32_t auiServerConfigId[CFG_BACKUP_SERVER_NUM];
};

// The periodic backup to servers.
struct CFG_BACKUP_CYCLE_CB {
    uint32_t uiKind;    // 1: monthly
    QEB_SYSTIME stTime; // when it is due next
    uint32_t uiLrID;
    uint32_t uiVrID;
    CFG_BASE_TIMER *pstTimer; // polls for the due time; null while it does not run
    uint32_t uiState;         // 0 idle, 1 saving, 2 sending, 3 to be saved again
    uint32_t uiDue;
    uint32_t uiStopAfterRound;
    uint32_t uiSubTransId; // 0xFFFF none
    uint32_t uiServer;
    CFG_BACKUP_SERVER_REC astServer[CFG_BACKUP_SERVER_NUM];
    char szTmpFile[64];
    uint32_t uiSaveLeft;
    CFG_TMP_BACKUP_SERVER *pstServerList; // servers of the running round
};
