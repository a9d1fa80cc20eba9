// One checkpoint: what the management files say about it, and its place in memory.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CKP_LABEL_LEN = 257;
inline constexpr uint32_t CFG_CKP_DESC_LEN = 61;

// Client of a record: who caused the checkpoint.
inline constexpr uint32_t CFG_CKP_CLIENT_ROLLBACK = 3;
inline constexpr uint32_t CFG_CKP_CLIENT_RESTORE = 5;
inline constexpr uint32_t CFG_CKP_CLIENT_AUTO = 6; // of automatic checkpoints only
inline constexpr uint32_t CFG_CKP_CLIENT_OTHER = 8;

// What is added to a commit checkpoint's number where people read it; agents convert.
inline constexpr uint32_t CFG_CKP_SHOWN_BASE_NUM = 1000000001;
// Agents name checkpoints by number: from here on automatic ones, by their own identifiers.
inline constexpr uint32_t CFG_CYCLE_CKP_BASE_NUM = 2000000001;

#pragma pack(push, 1)
// Stored and listed as it stands. Numbers are in the order of the board that wrote them.
struct CFG_CKP_REC {
    uint32_t uiCommitId;
    uint32_t uiCkpCrc; // of the file, as the DBMS component reported it; 0 none
    uint32_t uiSize;   // of the file
    char szCommitId[21];
    char UserName[254]; // "-" unknown
    char szLine[12];    // "-" for the system's own work
    uint32_t Client;
    CFG_REC_TIME stTime;
    char Descrip[CFG_CKP_DESC_LEN];
    uint32_t uiMoreCommits;            // that have found no room for checkpoints of their own, and share this one
    char UserLabel[CFG_CKP_LABEL_LEN]; // empty: none
};
#pragma pack(pop)
static_assert(sizeof(CFG_CKP_REC) == 632 && offsetof(CFG_CKP_REC, szCommitId) == 12);
static_assert(offsetof(CFG_CKP_REC, Client) == 299 && offsetof(CFG_CKP_REC, stTime) == 303 &&
              offsetof(CFG_CKP_REC, UserLabel) == 375);

// In one list of its virtual system, or its base checkpoint.
struct CFG_CKP_INFO {
    DLL_NODE stNode;
    uint16_t usShareNum; // who reads its file
    uint16_t usExcluNum; // who deletes it
    CFG_CKP_REC stRec;
};
