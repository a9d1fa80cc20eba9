// The checkpoint lists survive a restart in two files of the management directory: the normal
// list with the base at its end, and the labelled list. A file is replaced as a whole or not at all.
#pragma once
#include <vector>

#include "checkpoint/control_block.h"

inline constexpr char CFG_CKP_MNG_FILE[] = "commit_checkpoint.chk";
inline constexpr char CFG_CKP_LABEL_MNG_FILE[] = "label_commit_checkpoint.chk";
inline constexpr char CFG_CKP_MNG_MAGIC[] = "@#!$%^*";

#pragma pack(push, 1)
// Records follow. Another byte order than 1: they were written on a board of the other kind. The second byte of
// what follows the length says what has no checkpoint yet: uiOnePhase of CFG_ONE_PHASE_INFO.
struct CFG_CKP_MNG_FILE_HEAD {
    char acMagic[7];
    uint8_t ucByteOrder;
    uint16_t usReserved;
    uint16_t usExtLen; // of what follows; 0: records of CFG_CKP_REC_LEN_V1 bytes
    uint8_t aucExt[4];
};
// Records of older software.
struct CFG_CKP_REC_OLD {
    uint32_t uiCommitId, uiCkpCrc, uiSize;
    char szCommitId[21];
    char UserName[86];
    char szLine[12];
    uint32_t Client;
    CFG_REC_TIME stTime;
    char Descrip[61];
    uint32_t uiReserved;
    char UserLabel[257];
};
#pragma pack(pop)
static_assert(sizeof(CFG_CKP_MNG_FILE_HEAD) == 16 && sizeof(CFG_CKP_REC_OLD) == 464);
inline constexpr uint32_t CFG_CKP_REC_LEN_V1 = 396; // the same record with a label of 21 bytes

uint32_t ReadMngFile(const char *szPath, std::vector<uint8_t> &content);
// Before a list is read: one that is missing, cut or not whole gives way to a whole copy in the backup area.
// After a failure it is not known what the list holds.
uint32_t MendMngFile(const char *szPath, bool (*pfnIsWhole)(const std::vector<uint8_t> &), CFG_LOCAL_DATA *pstLocal);
// A record of a board with the other byte order.
void ReverseCkpRec(CFG_CKP_REC &stRec);

extern "C" {

uint32_t CFG_InitCkpMngFileHeader(CFG_CKP_MNG_FILE_HEAD *pstHead, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveNomalCkpMngInfo(uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveLabeledCkpMngInfo(uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal);

// Reads the lists. uiActive 1: this board is, or becomes, the active one.
uint32_t CFG_RestoreAllCkpCB(uint32_t uiActive, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreCkpCB(uint32_t uiActive, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreCkpCBProc(uint32_t uiNormal, CFG_VS_CKP_CB *pstCkpCb, uint32_t uiVsId,
                              CFG_LOCAL_DATA *pstLocal); // uiNormal 0: the labelled file
uint32_t CFG_CkpInfoOld2Current(const CFG_CKP_REC_OLD *pstOld, CFG_CKP_INFO *pstCkp,
                                CFG_LOCAL_DATA *pstLocal); // for other components
// Who changes a list or goes by it reads it once more when that has failed before.
uint32_t ReadCkpCbAgain(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// For the next start, into the file that the list has already: what has no checkpoint yet.
uint32_t NoteStateAhead(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
