// Byte order of the tables that travel between the boards: control data, then records. One row
// for each kind of table tells how both are turned.
//
// uiIsLocalOrder is 1 when the data are in this board's order now, 0 when they come in network order.
#pragma once
#include "backup/registry.h"

enum CFG_HA_TABLE : uint32_t {
    CFG_HA_TBL_RSLTSEQ = 0,
    CFG_HA_TBL_INDEX_BOOK = 1,
    CFG_HA_TBL_INDEX_MNG = 2,
    CFG_HA_TBL_DIM_ATOM = 3,
    CFG_HA_TBL_MASTER_ATOM = 4,
    CFG_HA_TBL_OPER_VR = 5,
    CFG_HA_TBL_CFG_FILE = 6,
    CFG_HA_TBL_CONFIG_ID = 7,
    CFG_HA_TBL_SYNC_OBJ = 8,
    CFG_HA_TBL_BUILDRUN_VR = 9,
    CFG_HA_TBL_BUILDRUN_INST = 10,
    CFG_HA_TBL_SESSION = 11,
    CFG_HA_TBL_CKP_SWITCH = 12,
    CFG_HA_TBL_LOC_VERI = 13, // for other components: no backup type sends it
    CFG_HA_TBL_CKP_MNG = 14,
    CFG_HA_TBL_MIM_VERSION = 15, // the same
    CFG_HA_TBL_INDEX_FRESH = 16,
    CFG_HA_TBL_USER_CONFIG = 17,
    CFG_HA_TBL_END = 18,
};

// What a bad record does.
inline constexpr uint32_t CFG_HA_REVERSE_GO_ON = 0;
inline constexpr uint32_t CFG_HA_REVERSE_STOP = 1;

// The standby's byte order; every other value is a foreign one.
inline constexpr uint32_t CFG_PEER_ORDER_SAME = 1;
inline constexpr uint32_t CFG_PEER_ORDER_UNKNOWN = 255;

extern "C" {

// One record. *puiLen comes in as the room that there is for it (of sessions, whose records don't
// tell their length, the average) and becomes the distance to the next one.
typedef uint32_t CFG_HA_REC_REVERSE_FN(void *pvRec, uint32_t uiIsLocalOrder, uint32_t *puiLen,
                                       CFG_LOCAL_DATA *pstLocal);
// The control data; where the records are comes out. Outputs may be null.
typedef uint32_t CFG_HA_CTL_REVERSE_FN(void *pvData, uint32_t uiLen, uint32_t uiIsLocalOrder, uint32_t *puiNum,
                                       uint16_t *pusSessionId, void **ppvFirst, uint32_t *puiRecsLen);

#pragma pack(push, 4)
struct CFG_HA_TBL_REC_REVERSE_ROW {
    uint32_t enTableType; // CFG_HA_TABLE
    CFG_HA_REC_REVERSE_FN *pfnRec;
    CFG_HA_CTL_REVERSE_FN *pfnCtl;
    uint32_t enReverseType; // CFG_HA_REVERSE_*
};
struct CFG_DATATYPE_REVERSE_ROW {
    uint32_t uiDataType; // of the database
    uint32_t (*pfn)(void *pvField);
};
#pragma pack(pop)
extern const CFG_HA_TBL_REC_REVERSE_ROW g_astHaTblRecReverseFunc[19];
extern const CFG_DATATYPE_REVERSE_ROW g_astDBDatatypeReverseFunc[7];

// A whole table, in place.
uint32_t CFG_BO_HA_TableRecReverse(uint32_t uiTableType, uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder,
                                   CFG_LOCAL_DATA *pstLocal);
const CFG_HA_TBL_REC_REVERSE_ROW *CFG_GetMsgHandlerByTableType(uint32_t uiTableType,
                                                               const CFG_HA_TBL_REC_REVERSE_ROW *pstTbl,
                                                               CFG_LOCAL_DATA *pstLocal); // or null

// A field by its type, and a record of a master system table field by field.
uint32_t CFG_BO_DATA_ReverseByDBDataType(uint8_t ucDataType, void *pvField);
uint32_t CFG_BO_DATA_ReverseMasterSystableRec(const MIM_TBL_INFO *pstInfo, void *pvRec);
uint32_t CFG_BO_ReverseByDBUint32(void *pvField);
uint32_t CFG_BO_ReverseByDBUint16(void *pvField);
uint32_t CFG_BO_ReverseIgnore(void *pvField);

// Learns the standby's byte order: uiPeerByteOrder of the local data.
uint32_t CFG_GetPeerByteOrder(CFG_LOCAL_DATA *pstLocal);

// Rows of the table.
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_CommonPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_MasterAtomPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_OpVrListPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_AllCfgFilePreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_ConfigIDPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_SycObjPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_BuildrunVrPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_BuildrunVrInstPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_AllSessionInfoPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_CkpSwPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_LocVeriPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_CkpMngPreCtlDataReverse;
CFG_HA_CTL_REVERSE_FN CFG_BO_HA_UserConfigRecPreCtlDataReverse;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseRsltSeqTableRec;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseSysIndexBookTableRec;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseIndexMngTableRec;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseDimAtomRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseMasterAtomRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseOpVRInfoRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseCfgFileRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseConfigIDRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseSycObjRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseBuildrunVrRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseBuildrunVrInstRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseSessionInfoRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseCkpSwRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseLocVeriRecData;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseCkpMngTableRec;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseMimVersionRec;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseIndexFreshRec;
CFG_HA_REC_REVERSE_FN CFG_BO_HA_ReverseUserConfigRecData;

// Parts of an atom's record: what is in front of its data, and the head of these.
uint32_t CFG_BO_HA_ReverseAtomTableRec(void *pvRec);
uint32_t CFG_BO_HA_ReverseTlvAtomBlock(void *pvBlock);

// Default records inside master atoms are stored in the order of the board that holds them: before
// they leave for a standby of the other order they are turned once more.
uint32_t CFG_BO_HA_ReverseSysDefaultBakData(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal);
bool CFG_BO_HA_IsNeedReverseSysDefault(const void *pvTableId, CFG_LOCAL_DATA *pstLocal);
bool CFG_BO_HA_IsNeedReverseRecData(const void *pvRec, uint32_t *puiClassId);
uint32_t CFG_BO_HA_ReverseSysDefaultRec(void *pvFirst, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BO_HA_GetOneSysDefaultRec(void *pvRec, void *pvBuf, uint32_t uiSize, uint16_t *pusLen,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BO_HA_SetOneSysDefaultRec(void *pvRec, void *pvBuf, uint32_t uiSize, uint16_t *pusLen,
                                       CFG_LOCAL_DATA *pstLocal);

} // extern "C"
