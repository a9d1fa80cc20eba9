// Reads the text of a configuration file, plain or zipped, piece by piece and line by line.
//
// Lines with the file's own check sum are never handed out. A user sees only the lines that
// the access filter leaves him.
#pragma once
#include <cstdio>
#include <memory>

#include "cfg.h"
#include "platform/model/secret.h"

inline constexpr uint32_t CFG_TEXT_LINE_SIZE = 1026; // of a line buffer; a text buffer must be larger than this
inline constexpr uint16_t CFG_QUERY_KIND_TEXT = 1;
inline constexpr uint16_t CFG_QUERY_KIND_ZIP = 2;

struct CFG_QUERY_LINE_FILTER;

extern "C" {

// Writes to szOut (CFG_TEXT_LINE_SIZE) what is left of a line, or sets uiKeep; sets uiEnd when
// the rest of the file is not wanted.
typedef uint32_t CFG_LINE_FILTER_FN(const char *szLine, char *szOut, CFG_QUERY_LINE_FILTER *pstFilter);

} // extern "C"

// What one query wants of the lines. All zero: everything.
struct CFG_QUERY_LINE_FILTER {
    uint32_t uiInSection;
    uint32_t uiEnd;
    uint32_t uiKeep;
    uint32_t uiHeaderLen;
    uint32_t uiPrefixLen;
    char szHeader[128]; // the line that opens the wanted section
    char szPrefix[128]; // how every line begins that opens a section
    CFG_LINE_FILTER_FN *pfnFilter;
    uint32_t uiInLine, uiHidden; // the reader's: a long line goes on, and what the access filter said of it
    model::SecretHider secrets;  // the reader's, too
};

struct CFG_QUERY_CFG_READER {
    FILE *pstFile; // CFG_QUERY_KIND_TEXT
    void *pvZipCb; // CFG_QUERY_KIND_ZIP: SMP_GetZipCbSize bytes
    CFG_QUERY_LINE_FILTER stFilter;
};

// A file that a query reads part by part. Owned by the query's message context, which
// frees it with CFG_FreeQueryConfigHandle.
struct CFG_QUERY_CFG_HANDLE {
    uint16_t usKind;
    CFG_QUERY_CFG_READER *pstReader;
    char szFileName[256]; // names the read copy in the registry of file queries; empty: read in place
};

extern "C" {

// Read on from where the last call stopped. *puiSize: the buffer's size in, the text's length
// plus 1 out. *puiEnd 1: nothing is left. The second one applies the session's access filter.
uint32_t CFG_GetTxtContextExtend(FILE *pstFile, char *szText, uint32_t *puiSize, uint32_t *puiEnd,
                                 CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTxtContextFromZipExtend(void *pvZipCb, char *szText, uint16_t usSessionId, uint32_t *puiSize,
                                        uint32_t *puiEnd, CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal);

// At most uiMaxLines lines; uiCheck 1 fails with CFG_ERR_FILE_READ_FAIL at a character that no
// configuration holds.
uint32_t CFG_GetTxtContextFromZip(void *pvZipCb, char *szText, uint32_t uiMaxLines, uint32_t *puiSize, uint32_t *puiEnd,
                                  uint32_t uiCheck, CFG_LOCAL_DATA *pstLocal);

// One line with its line feed; one that is too long comes in pieces.
uint32_t CFG_GetLineFromZip(void *pvZipCb, char *szLine, uint32_t uiSize, uint32_t *puiEnd, uint32_t uiCheck,
                            CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLineFromZipExtend(void *pvZipCb, char *szLine, uint32_t uiSize, uint32_t *puiEnd,
                                  CFG_LOCAL_DATA *pstLocal);

// *pszOut is the line itself or szFiltered. *puiEnd is set when the filter wants no more.
void CFG_FilterFileContextForOneLine(CFG_QUERY_LINE_FILTER *pstFilter, char *szLine, char *szFiltered, char **pszOut,
                                     uint32_t *puiEnd);

// Leaves the section that szHeader opens.
uint32_t CFG_FilterSpecSectionCmdLine(const char *szLine, char *szOut, CFG_QUERY_LINE_FILTER *pstFilter);
// Takes the labels for a rollback from the head of a line.
uint32_t CFG_FilterRollbackTagOfCmdLineHeader(const char *szLine, char *szOut, CFG_QUERY_LINE_FILTER *pstFilter);

// What the user of a session may see: one line; a whole text file by its read copy. 0: he may.
uint32_t CFG_FirstQueryZipFileFilter(const char *szLine, uint16_t usSessionId);
uint32_t CFG_FirstQueryTxtFileFilter(const CFG_WAIT_MSG_BUF *pstContext, const char *szPath);

// Closes the file, ends its query and frees the CFG_QUERY_CFG_HANDLE; null is allowed.
void CFG_FreeQueryConfigHandle(void *pvHandle, CFG_LOCAL_DATA *pstLocal);

// A handle that reads a text or zipped file from its beginning. szKey names the read copy in the
// registry of file queries, whose query the handle ends then; null: the file is read in place.
uint32_t CFG_OpenQueryConfigHandle(uint16_t usKind, const char *szReadPath, const char *szKey,
                                   const CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal,
                                   CFG_QUERY_CFG_HANDLE **ppstHandle);
// The next text of either kind, for the user of the session.
uint32_t CFG_ReadQueryConfigHandle(const CFG_QUERY_CFG_HANDLE *pstHandle, uint16_t usSessionId, char *szText,
                                   uint32_t *puiSize, uint32_t *puiEnd, CFG_LOCAL_DATA *pstLocal);

// Whether the first lines of a text or zipped file hold only characters that belong there.
bool CFG_CheckTextFileCharacter(const char *szPath, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A query that waits for its next part holds its file open, for minutes when nobody asks on. A session may have
// a few of them, and its end ends them.
bool MayOpenAnotherFile(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void EndFileQueriesOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Whether the product has installed one of the two access filters.
bool IsAccessFiltered();

struct QueryConfigHandleFree {
    void operator()(CFG_QUERY_CFG_HANDLE *pstHandle) const { CFG_FreeQueryConfigHandle(pstHandle, pstLocal); }
    CFG_LOCAL_DATA *pstLocal;
};
typedef std::unique_ptr<CFG_QUERY_CFG_HANDLE, QueryConfigHandleFree> QueryConfigHandle;
