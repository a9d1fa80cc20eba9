// What the running database says about each virtual system: who changed and saved its
// configuration, the code of its last saved file, and the number of its last user change.
//
// The description is one block that belongs to the database. It is always read and written
// whole, so bytes that nobody here knows stay as they are.
#pragma once
#include "cfg.h"

enum CFG_VS_MODE : uint32_t {
    CFG_VS_MODE_ATTACHED = 0, // shares the configuration and the files of its logical system
    CFG_VS_MODE_DETACHED = 1,
    CFG_VS_MODE_UNKNOWN = 0xFFFFFFFF, // there is no such virtual system; counts as detached
};
inline constexpr uint32_t CFG_VS_NUM = 20;               // in each table of the description
inline constexpr uint32_t CFG_VS_SLOT_FREE = 0xFFFFFFFF; // uiVsId of a free entry

// Sections of the description. A header that is 0: the section has never been set up.
inline constexpr uint16_t CFG_DES_EXTRA = 1;
inline constexpr uint16_t CFG_DES_CRC = 2;
inline constexpr uint16_t CFG_DES_MAGIC = 3;
inline constexpr uint16_t CFG_DES_USER_CONFIG = 7;
inline constexpr uint16_t CFG_DES_MKHASH = 8;

#pragma pack(push, 1)
struct CFG_VS_DES_HEAD {
    uint16_t OpType;
    uint16_t OpLen; // of what follows
};
struct CFG_VS_DES_CRC {
    uint32_t uiVsId;
    uint32_t VerifyCode;
};
struct CFG_VS_DES_USER_CONFIG {
    uint32_t uiVsId;
    uint32_t UserConfigID;
};
struct CFG_VS_RDB_DESC {
    uint32_t ByteOrder;
    uint32_t MimVer;
    uint32_t BaseinfoVer;
    uint32_t CfgChgFlowID;
    char VersionStr[240];
    uint32_t RelFileCrc;
    uint32_t SpecDbCrc;
    CFG_VS_DES_HEAD stExtraHead;
    CFG_EXTRA_INFO astExtra[CFG_VS_NUM];
    CFG_VS_DES_HEAD stCrcHead;
    CFG_VS_DES_CRC astCrc[CFG_VS_NUM];
    CFG_VS_DES_HEAD stMagicHead;
    uint32_t MagicID;
    CFG_VS_DES_HEAD stUserConfigHead;
    QEB_SYSTIME BaselineTime;
    CFG_VS_DES_USER_CONFIG astUserConfig[CFG_VS_NUM];
    CFG_VS_DES_HEAD stMkHashHead;
    uint8_t MKHash[48];
    uint8_t aucUnused[4104];
};
#pragma pack(pop)
static_assert(sizeof(CFG_VS_RDB_DESC) == 15572 && offsetof(CFG_VS_RDB_DESC, astExtra) == 268);
static_assert(offsetof(CFG_VS_RDB_DESC, astCrc) == 11072 && offsetof(CFG_VS_RDB_DESC, MagicID) == 11236);
static_assert(offsetof(CFG_VS_RDB_DESC, astUserConfig) == 11256 && offsetof(CFG_VS_RDB_DESC, MKHash) == 11420);

inline constexpr uint32_t CFG_FLOW_LIST_SIZE = 800; // of the list of user changes that are still to be reported

extern "C" {

uint32_t CFG_VsModeGet(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // CFG_VS_MODE

// All entries of a virtual system at once.
uint32_t CFG_VsInfoInRDBCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsInfoInRDBDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// The code of the saved file. uiRelFileCrc counts for the board, and for virtual systems that share its files.
uint32_t CFG_VsConfigCRCCodeCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsConfigCRCCodeSet(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiCode, uint32_t uiRelFileCrc,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsConfigCRCCodeDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_VsCfgExtraInfoCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsCfgExtraInfoDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCfgExtraInfoExist(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_ConfigBaselineTimeSet(uint32_t uiLrID, uint32_t uiVrID, const QEB_SYSTIME *pstTime,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigBaselineTimeGet(uint32_t uiLrID, uint32_t uiVrID, QEB_SYSTIME *pstTime, CFG_LOCAL_DATA *pstLocal);

// The identifier of the last user change: set after every commit.
uint32_t CFG_VsUserConfigCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsUserConfigDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsUserConfigGet(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiUserConfigId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsUserConfigSet(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsUserConfigSet2AllVs(uint32_t uiLrID, uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal);

// The changes since the last report go to the event log, and the list is emptied. 1: there were none.
uint32_t CFG_ReportConfigFlowList(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAgentTypeBySessionID4NMS(uint16_t usSessionId, uint16_t *pusAgentType, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
