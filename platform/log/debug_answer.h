// The answer to a debug query, as a display writes it.
#pragma once
#include "platform/forward.h"

extern "C" {

// The answer while it is being written. A display that fits stays in the response's one record; a
// longer one moves to the file, from which the component sends it piece by piece.
#pragma pack(push, 4)
struct CFG_CMF_INFO_REC {
    uint8_t aucHead[48];
    char szBody[45000];
    uint32_t uiSpare;
    char szHeading[1000];
    char szClosing[500];
    uint32_t uiHeadingLen, uiClosingLen;
    uint8_t aucTail[104];
};
struct CFG_CMF_INFO_CTX {
    DMS_MSG *pstReq;
    DMS_MSG *pstRsp;
    uint32_t uiZero;
    uint32_t uiDone; // 0: the text is in the file
    uint32_t uiFile; // 0xFFFFFFFF closed
    uint32_t uiFileSize, uiSent;
    char szFile[256];
    uint32_t uiDebugType, uiZero2;
    DMS_MSG *pstCurReq;
    uint32_t *puiParas;
    uint32_t auiSectionSize[3]; // heading, body, closing
    CFG_CMF_INFO_REC stRec;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CMF_INFO_REC) == 46664 && sizeof(CFG_CMF_INFO_CTX) == 46992);
inline constexpr uint32_t CFG_CMF_INFO_CLASS = 0x0815210D;

// A CMF_DBG_PRINT; the output is a CFG_CMF_INFO_CTX.
uint32_t APPCFG_DBG_DebugInfoWrite(uint32_t uiPhase, void *pOutput, const char *szFormat, ...);

} // extern "C"
