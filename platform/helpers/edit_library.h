// What the engine for edited objects takes from its libraries: a trace of its own, memory, and
// commands that show its state.
#pragma once
#include "platform/log/trace_record.h"

extern "C" {

struct PUB_DIAG_ARG {
    uint32_t auiWord[2];
};
typedef uint32_t (*PUB_DIAG_FUNC)(void *pOwner /* local data, or a diagnosis handle */, CMF_DBG_PRINT pfnPrint,
                                  void *pOutput, PUB_DIAG_ARG *pstArg);
struct PUB_DIAG_ROW {
    const char *szCommand;
    PUB_DIAG_FUNC pfnFunc;
};
struct BDATA_TRACE_FILE {
    const char *szFile;
    uint32_t uiEnabled;
};
struct BDATA_LIB_PARA {
    uint16_t usReserved;
    uint32_t uiPid, uiCid;
    void *hMem;
    CFG_LOCAL_DATA *pstLocal;
    char szModule[16];
    uint32_t uiCompHandle;
    const BDATA_TRACE_FILE *pstFiles;
    uint32_t uiFileNum;
};
struct PUB_LIB_PARA {
    uint32_t uiVersion /* 0x10000 */, uiFlag, uiMemPt, uiCid, uiPid;
    void *hMem;
    CFG_LOCAL_DATA *pstLocal;
    char szModule[16];
    void *hBdata, *hTrace;
};

void *BdataLibInit(const BDATA_LIB_PARA *pstPara);
void *BdataTrcGet(void *hBdata);
bool BdataTrcIsEnable(void *hTrace, uint32_t uiLevel);
void BdataTrcRecord(void *hTrace, uint32_t uiLevel, const char *szFile, const char *szFunc, uint32_t uiLine,
                    const char *szFormat, ...);
void BdataTrcFileFlush(void *hTrace, uint32_t uiLevel);
void *PubLibInit(const PUB_LIB_PARA *pstPara);
uint32_t PubLibMemIDGet(void *hPubLib);
void *PubLibSysLogGet(void *hPubLib);
void PubSysExcDetail(void *hSysLog, const char *szFile, const char *szFunc, uint32_t uiLine, const char *szFormat, ...);
uint32_t PubDiagFuncReg(void *hPubLib, CFG_LOCAL_DATA *pstLocal, const char *szModule, uint32_t uiNum,
                        const PUB_DIAG_ROW *pstRows);
void PubDiagPrintHeader(CMF_DBG_PRINT pfnPrint, void *pOutput, const char *szTitle);
void PubDiagPrintFooter(CMF_DBG_PRINT pfnPrint, void *pOutput);
uint32_t PubDiagLibShow(void *hPubLib, CMF_DBG_PRINT pfnPrint, void *pOutput, PUB_DIAG_ARG *pstArg,
                        uint32_t uiReserved);
PUB_DIAG_FUNC PubSopDbgDiagGet(uint32_t uiCommand);

} // extern "C"
