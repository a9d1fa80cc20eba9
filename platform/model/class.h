// Class information: what the configuration consists of.
//
// The master database says which classes there are. PLT_ModelLoad reads it into one block
// in memory; every look-up after that is a hash look-up and may be made on any thread.
// Class information that was handed out, and everything it points to, stays as it is until
// PLT_ModelUnload, also when a patch brings a new model meanwhile.
//
// A class identifier says much by itself:
//   bits 0 to 12, 28 to 30   number of the class's table in a running database
//   bits 13 to 15            kind (PLT_CLASS_KIND)
//   bits 16 to 27, 31        the model that owns the class
//
// How the records of a class look: platform/model/record.h.
#pragma once
#include <cstdint>

#include "platform/depository/depository.h"
#include "platform/forward.h"

extern "C" {

// Only ordinary classes have a table in the running database.
inline constexpr uint32_t PLT_ERR_STILL_REFERRED_TO = 0x00801530; // an object that others refer to stays

enum PLT_CLASS_KIND : uint32_t {
    PLT_KIND_ORDINARY = 0,
    PLT_KIND_DYNAMIC = 1,
    PLT_KIND_COMPLEX = 2,
    PLT_KIND_ACTION = 3,
    PLT_KIND_SPECIFICATION = 4,
    PLT_KIND_VIEW = 5,
};
enum PLT_CLASS_FLAG : uint32_t {
    PLT_CLASS_DEVELOP = 1, // a commit of such classes alone keeps no checkpoint
    PLT_CLASS_SAVED = 4,   // kept in database files; others live in temporary tables
    PLT_CLASS_VS_ONLY = 8, // a record is seen by its own virtual system only
    PLT_CLASS_COMPLEX = 16,
    PLT_CLASS_ALL_VS = 32, // concerns every virtual system
    // For the partners:
    PLT_CLASS_IMMEDIATE = 64, // its script has the edit committed at once
    PLT_CLASS_STAGED = 128,   // its script wants to hear of the commit before and after the effect
    PLT_CLASS_LENIENT = 256,  // an application's failure does not hold the commit up
    PLT_CLASS_DUMMY = 512,    // where a script makes such objects they are written without further steps
    PLT_CLASS_ASKS = 1024,    // an action that its application does only when the user says yes
};
enum PLT_FIELD_FLAG : uint8_t {
    PLT_FIELD_KEY = 1,
    PLT_FIELD_NAME = 2, // by this field an object is named
    PLT_FIELD_SECRET = 4,
    PLT_FIELD_VS = 8,         // holds the virtual system
    PLT_FIELD_COMPOSITE = 16, // a command may give a list, "a,b": it stands for one command for each
};
enum PLT_FIELD_TYPE : uint8_t { // the database's types of fields
    PLT_TYPE_TEXT = 7,
    PLT_TYPE_BYTES = 8, // raw bytes, or an address
    PLT_TYPE_U8 = 9,
    PLT_TYPE_U16 = 10,
    PLT_TYPE_U32 = 11,
    PLT_TYPE_U64 = 19,
    PLT_TYPE_TIME = 24, // u16 year, then month, day, hour, minute, second
};
inline constexpr uint16_t PLT_ADDRESS_LEN = 21; // u32 IPv4, 16 bytes IPv6, u8 1 = IPv6

struct MIM_FIELD_INFO {
    char acName[16];
    uint32_t uiDefault, uiOffset; // the offset counts from the first field value
    uint16_t usFid, usLen;        // number from 1; bytes stored
    uint8_t ucType;               // PLT_FIELD_TYPE
    uint8_t ucFlags;              // PLT_FIELD_FLAG
    uint32_t uiRefCid;            // the field holds the index of an object of that class; 0 none
};
struct MIM_CLASS_INFO {
    uint32_t uiCid;
    char acName[16];
    uint32_t uiFlags;  // PLT_CLASS_FLAG
    uint32_t uiExtend; // 2: messages say "object"
    uint32_t uiRecLen; // bytes of all field values
    uint16_t usTblId, usModelId, usFieldNum, usWords /* words that say which fields are set */;
    uint16_t usKeyNum, usNameFid, usVsFid /* 0 none */, usScript /* bit n: the ECM is asked in phase n */;
    const MIM_FIELD_INFO *pstField; // usFieldNum entries in field order
    const uint16_t *pusKeyFid;      // usKeyNum entries
};
struct MIM_REL_REQ {
    uint16_t usSessionId;
    uint32_t uiObjId;
    const void *pstObjRec; // the object's command block
    uint32_t uiMasterDbId, uiCdbId, uiRdbId;
    MIM_CLASS_INFO stClass;
    DEP_SESSION_PUBINFO stPub;
    void *pClassRelMap;
};

// Reads the model from the master database. The block in use stays as it is when that fails.
uint32_t PLT_ModelLoad(uint32_t uiMasterDbId);
// Frees all class information that was ever handed out.
void PLT_ModelUnload(void);

// One class; PLT_ERR_NOT_FOUND and a zeroed output when there is none. The four differ in nothing
// but their arguments: there is one model, and the database identifier is not looked at.
uint32_t MIM_LIB_GetCfgClassInfo(uint32_t uiMasterDbId, uint32_t uiCid, MIM_CLASS_INFO *pstInfo,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetCfgClassInfo(uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetSysClassInfo(uint32_t uiMasterDbId, uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_GetSysClassInfo(uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
// The class without a copy, or null.
const MIM_CLASS_INFO *MIM_LIB_SearchClassInfoByCid(uint32_t uiCid);
// 0 when the class exists, whatever its kind, else PLT_ERR_NOT_FOUND.
uint32_t MIM_LIB_IsClassExistByCid(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);

// Names are compared exactly. An unknown class leaves the name empty.
uint32_t MIM_LIB_GetClassIdbyClassName(const char *szName, uint32_t *puiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetClassNameByCid(uint32_t uiCid, char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);

// All ordinary classes, ascending. The caller frees the array; none is null and 0.
uint32_t MIM_GetSysAllDimClass(uint32_t uiMasterDbId, uint32_t **ppuiCid, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetClassExtend(const MIM_CLASS_INFO *pstInfo);
// On a failure the output keeps the caller's value.
uint32_t CMF_GetClassFieldNum(uint32_t uiCid, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);

// Develop classes, by identifier and by the name of their table.
bool CMF_IsDevelopClass(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
bool CMF_IsDimDevelopClass(const char *szTableName, CFG_LOCAL_DATA *pstLocal);
// A table of a running database that is no configuration: the indexes' own tables and those
// of develop classes. It is neither merged from a file nor compared between the boards.
bool MIM_LIB_IsDevelopSysTbl(const char *szTableName, CFG_LOCAL_DATA *pstLocal);

// Bytes in front of a row's field values.
uint32_t MIM_LIB_GetValidFlagLengthByClassInfo(const MIM_CLASS_INFO *pstInfo, uint32_t *puiLen);
// The virtual system that a row belongs to; 0 for a class without such a field.
uint32_t MIM_LIB_GetVisibleVRFromRecByClassInfo(const MIM_CLASS_INFO *pstInfo, const void *pRow, uint32_t *puiVsId,
                                                CFG_LOCAL_DATA *pstLocal);
// Where a field stands in a row; its distance from the row's start is the same in every row
// of the table. Null for an unknown field.
const void *MIM_GetFidValAddrFromRecByFid(const MIM_TBL_INFO *pstTblInfo, const void *pRow, uint16_t usFid);
// 0 when the model has views, PLT_ERR_NOT_FOUND when it has none. The map comes with the model.
uint32_t CMF_InitDeployDamviewMap(uint32_t uiMasterDbId, CFG_LOCAL_DATA *pstLocal);

// The view through which applications see a class; 0 when it has none.
uint32_t PLT_ModelViewOf(uint32_t uiCid);

// Asked before an object is deleted. Where the model refuses it while others refer to the
// object: PLT_ERR_STILL_REFERRED_TO. Where it lets them go too, they and the object are deleted through the
// object writer, and *pucHandled becomes 1. Otherwise *pucHandled is 0. The object's virtual
// system becomes the active one in the request's public information.
uint32_t MIM_LIB_ProcessClassRelAction(MIM_REL_REQ *pstReq, uint32_t uiCid, const void *pstObjRec, uint8_t *pucHandled,
                                       CFG_LOCAL_DATA *pstLocal);
// Whether the atom's change still stands in the session's candidate.
bool MIM_LIB_AtomIsValid(uint16_t usSessionId, const DEP_ATOM_CB *pstAtom);

// Makes the class's empty table in a database, with the rows' layout; PLT_ERR_EXISTS when it exists.
uint32_t PLT_ModelMakeTable(uint32_t uiDbId, const MIM_CLASS_INFO *pstInfo);

// Makes the files that a first start needs from text files that describe the classes (their
// form: platform/model/source.h): "master", "base_config.dat" and "baseinfo" in the folder.
// A mistake in the text is reported on stderr with its line.
uint32_t PLT_DmMakeModel(const char *const *ppcFiles, uint32_t uiNum, const char *pcFolder);

} // extern "C"
