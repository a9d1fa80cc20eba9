/*
 * Turns saved configurations, plain or zipped, into text for a query, one buffer at a time.
 * CFG_OpenQueryConfigHandle opens the source, CFG_ReadQueryConfigHandle is called until it reports
 * the end, and CFG_FreeQueryConfigHandle closes everything. Both kinds of source go through
 * ReadLines, which drops integrity lines, applies the query's filter and the user's access rights,
 * and appends what is left. The filter in the reader carries the state from one buffer to the
 * next, so a handle must be read in order. The same line reader also checks the beginning of a
 * startup file for characters that don't belong in text.
 */
#include "query/text_reader.h"

#include <algorithm>
#include <string_view>

#include "file/file_list.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "platform/model/secret.h"

namespace
{

// The check of a startup file ends after 50 lines or when 45000 bytes are nearly full, so it says
// nothing about the rest of a longer file.
constexpr uint32_t CHECKED_LINES = 50, CHECKED_SIZE = 45000;
constexpr uint8_t STRAY_BYTE = 0xFF; // read as a blank

// The access filters of the product's library, and a value that the second one wants.
enum : size_t { SLOT_LINE_FILTER = 1, SLOT_FILE_FILTER = 2, SLOT_FILE_VALUE = 5 };
// The library's slots hold untyped pointers that are cast to these two types, so the signatures
// must match the library exactly. CFG_OK as the result means that the user may see the line or
// file.
typedef uint32_t (*LineAccess)(const char *szUser, const char *szLine);
typedef uint32_t (*FileAccess)(const char *szUser, const char *szPath, void *pvValue);

bool IsIntegrityLine(std::string_view line)
{
    return line.starts_with("!CfgFileCrc:") || line.starts_with("#CfgFileCrc:") || line.starts_with("!CfgFileHmac:");
}

// Saved files end their lines as the board does, fetched ones as their writer did.
std::string_view WithoutEnd(std::string_view line)
{
    // Takes off any run of line ends, so "a\r\n" and "a\n" both become "a". For a line of nothing
    // else the search gives npos, and npos + 1 wraps to 0, which leaves an empty view.
    return line.substr(0, line.find_last_not_of("\r\n") + 1);
}

bool BelongsInText(uint8_t ucChar)
{
    // Passes backspace to carriage return (8 to 13), printable ASCII and all bytes from 128 on, so
    // that text in other encodings is accepted. Refused are 127 and the remaining control
    // characters.
    constexpr uint8_t END_OF_MEDIUM = 0x19, ESCAPE = 0x1B;
    return (ucChar >= 8 && ucChar <= 13) || (ucChar >= 32 && ucChar <= 126) || ucChar >= 128 ||
           ucChar == END_OF_MEDIUM || ucChar == ESCAPE;
}

// The text of one answer. There is always room for one more line.
class Text
{
public:
    // Needs room for at least the closing zero; the callers have made sure of a whole line before.
    Text(char *szText, uint32_t uiSize) : szText(szText), uiSize(uiSize) { *szText = '\0'; }
    void Append(std::string_view line)
    {
        // Cuts a line that does not fit and keeps one byte for the zero: with a size of 100 and 90
        // bytes used, at most 9 more are copied.
        uint32_t uiNum = static_cast<uint32_t>(std::min<size_t>(line.size(), uiSize - uiLen - 1));
        memcpy(szText + uiLen, line.data(), uiNum);
        uiLen += uiNum;
        szText[uiLen] = '\0';
    }
    // Full means that a line of the greatest length might no longer fit, not that no byte is left.
    // As long as this is asked before each line, Append has nothing to cut.
    bool IsFull() const { return uiLen + CFG_TEXT_LINE_SIZE > uiSize; }
    // Counts the closing zero, so an empty text has size 1.
    uint32_t Size() const { return uiLen + 1; }

private:
    char *szText;
    uint32_t uiSize, uiLen = 0;
};

// Appends what the filter leaves of the lines until the text is full or nothing is left.
// fnRead(line, end) gives the next line, fnAllow(line) says whether the user may see it.
template <class Read, class Allow>
uint32_t ReadLines(char *szText, uint32_t *puiSize, uint32_t *puiEnd, CFG_QUERY_LINE_FILTER *pstFilter, Read fnRead,
                   Allow fnAllow)
{
    if (!szText || !puiSize || !puiEnd)
        return Fail(CFG_ERR_PARA_NULLPTR, "szText");
    // With a smaller buffer the text would be full from the start, and a caller that reads until
    // the end would loop without getting anything. Exactly CFG_TEXT_LINE_SIZE is enough for one
    // line per call.
    if (*puiSize < CFG_TEXT_LINE_SIZE)
        return Fail(CFG_ERR_PARA_INVALID, "uiBufSize");
    char szLine[CFG_TEXT_LINE_SIZE], szFiltered[CFG_TEXT_LINE_SIZE];
    Text text(szText, *puiSize);
    // Stands in when there is no filter, so the loop needs no second form. Its state is lost at
    // the end of the call, unlike that of a filter kept in a reader.
    CFG_QUERY_LINE_FILTER stNoFilter{};
    CFG_QUERY_LINE_FILTER &stState = pstFilter ? *pstFilter : stNoFilter;
    *puiEnd = 0;
    while (!*puiEnd && !text.IsFull()) {
        // On an error *puiSize keeps its old value, so the caller can't take it for the length of
        // the text.
        if (uint32_t uiRet = fnRead(szLine, puiEnd))
            return uiRet;
        if (IsIntegrityLine(szLine))
            continue;
        char *szOut = szLine;
        // The filter may set *puiEnd. The current line is still handled below, and the loop ends
        // after it.
        if (pstFilter)
            CFG_FilterFileContextForOneLine(pstFilter, szLine, szFiltered, &szOut, puiEnd);
        if (!stState.uiInLine) // a long line comes in pieces, and only the first one names its command
            stState.uiHidden = *szOut && !fnAllow(szOut);
        // Judged by the line as read, not as filtered, because a filter may leave out the line
        // end. With the flag kept in the filter, a hidden line stays hidden even if its pieces
        // fall into two answers.
        stState.uiInLine = *szLine && !strchr(szLine, '\n');
        if (*szOut && !stState.uiHidden)
            text.Append(stState.secrets.Pass(szOut));
    }
    *puiSize = text.Size();
    return CFG_OK;
}

auto LinesOf(FILE *pstFile)
{
    return [=](char *szLine, uint32_t *puiLast) {
        return Report(CMF_GetLineExtend(pstFile, szLine, CFG_TEXT_LINE_SIZE, puiLast), "GetLineExtend");
    };
}

auto AllowedTo(uint16_t usSessionId)
{
    // Any result but CFG_OK hides the line, also when the session can't be found.
    return [=](const char *szLine) { return CFG_FirstQueryZipFileFilter(szLine, usSessionId) == CFG_OK; };
}

uint32_t ReadLine(void *pvZipCb, char *szLine, uint32_t uiSize, uint32_t *puiEnd, bool bCheck)
{
    if (!pvZipCb || !szLine || !puiEnd)
        return Fail(CFG_ERR_PARA_NULLPTR, "szLine");
    if (uiSize <= 1)
        return Fail(CFG_ERR_PARA_INVALID, "uiBufSize");
    // Two bytes less than the buffer, but at least one: a size of 100 reads up to 98 characters, a
    // size of 2 reads one and its zero. Sizes of 0 and 1 were refused above, so the subtraction
    // can't wrap.
    const uint32_t uiMost = std::max(uiSize - 2, 1u);
    uint32_t uiLen = 0, uiRet = CFG_OK;
    szLine[0] = '\0';
    *puiEnd = 0;
    while (uiLen < uiMost) {
        // A zero stands for the end of the data as well as for an error, so PLT_IsZipDamaged has
        // to tell them apart.
        uint8_t ucChar = SMP_GetCharFromZip(pvZipCb);
        if (!ucChar && PLT_IsZipDamaged(pvZipCb))
            return Fail(CFG_ERR_FILE_READ_FAIL, "ZipDamaged");
        // The end is reported only by a call that read nothing. For "a\nb" three calls give "a\n",
        // then "b" without the end, then an empty line with it.
        if (!ucChar) {
            *puiEnd = uiLen == 0;
            break;
        }
        // Replaced before the check, so this byte is accepted as a blank there too.
        if (ucChar == STRAY_BYTE)
            ucChar = ' ';
        // The first bad character sets the result, but reading goes on to the end of the line. The
        // caller can then show the line in its message, and the failure is noted once per line.
        if (bCheck && !uiRet && !BelongsInText(ucChar))
            uiRet = Fail(CFG_ERR_FILE_READ_FAIL, "ucNeedCheckTxt");
        szLine[uiLen++] = static_cast<char>(ucChar);
        szLine[uiLen] = '\0';
        if (ucChar == '\n')
            break;
    }
    return uiRet;
}

struct UnzipFree {
    void operator()(void *pvZipCb) const
    {
        // The archive is ended before its control block is freed, since SMP_UnZipEnd still works
        // on that block.
        SMP_UnZipEnd(pvZipCb);
        FreeBlock(pvZipCb);
    }
};

// Those that hold a file open, in whatever queue they wait.
template <class Use> void ForEachQueryOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, Use &&use)
{
    // A context counts as a file query if CFG_FreeQueryConfigHandle is its destroy function; a
    // query that is set up with another one is missed here. EndFileQueriesOf deletes the entry it
    // is handed during the walk, which a change to this loop must allow for.
    for (uint16_t usAt = 0; pstLocal->pstWaitQueue && usAt < pstLocal->QueueNum; ++usAt)
        for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usAt].stMsgList))
            if (stContext.usSessionId == usSessionId && stContext.pfnDestroy == CFG_FreeQueryConfigHandle)
                use(usAt, stContext);
}

// ---- The first lines of a startup file

uint32_t CheckText(const char *szPath, char *szText, CFG_LOCAL_DATA *pstLocal)
{
    FILE *pstFile = CMF_VFS_FOpen(szPath, "r");
    if (!pstFile)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "pstFile");
    uint32_t uiSize = CHECKED_SIZE, uiEnd = 0;
    uint32_t uiRet = CFG_GetTxtContext(pstFile, szText, CHECKED_LINES, &uiSize, &uiEnd, 1, pstLocal);
    // Closed before the result is looked at, so the file does not stay open after a failed check.
    CMF_VFS_FClose(pstFile);
    return uiRet;
}

uint32_t CheckZip(const char *szPath, char *szText, CFG_LOCAL_DATA *pstLocal)
{
    std::unique_ptr<void, UnzipFree> zip(NewBlock<uint8_t>(pstLocal, std::max(SMP_GetZipCbSize(), 8u)));
    if (!zip)
        return Fail(CFG_ERR_MALLOC_FAILED, "pvZipCb");
    if (uint32_t uiRet = SMP_UnZipStart(zip.get(), szPath))
        return Fail(uiRet, "UnZipStart");
    uint32_t uiSize = CHECKED_SIZE, uiEnd = 0;
    // The size passed in must be that of the caller's buffer, which is allocated with the same
    // CHECKED_SIZE. The 1 turns on the character check in ReadLine.
    return CFG_GetTxtContextFromZip(zip.get(), szText, CHECKED_LINES, &uiSize, &uiEnd, 1, pstLocal);
}

} // namespace

// ---- Lines of an archive

uint32_t CFG_GetLineFromZip(void *pvZipCb, char *szLine, uint32_t uiSize, uint32_t *puiEnd, uint32_t uiCheck,
                            CFG_LOCAL_DATA *)
{
    // Only the value 1 turns the check on; other non-zero values read without it.
    return ReadLine(pvZipCb, szLine, uiSize, puiEnd, uiCheck == 1);
}

uint32_t CFG_GetLineFromZipExtend(void *pvZipCb, char *szLine, uint32_t uiSize, uint32_t *puiEnd, CFG_LOCAL_DATA *)
{
    return ReadLine(pvZipCb, szLine, uiSize, puiEnd, false);
}

// ---- Text

uint32_t CFG_GetTxtContextExtend(FILE *pstFile, char *szText, uint32_t *puiSize, uint32_t *puiEnd,
                                 CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *)
{
    if (!pstFile)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstFile");
    // Lets every line through as far as rights go. CFG_ReadQueryConfigHandle therefore comes here
    // only when the library has no access filter.
    return ReadLines(szText, puiSize, puiEnd, pstFilter, LinesOf(pstFile), [](const char *) { return true; });
}

uint32_t CFG_GetTxtContextFromZipExtend(void *pvZipCb, char *szText, uint16_t usSessionId, uint32_t *puiSize,
                                        uint32_t *puiEnd, CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal)
{
    // A null archive is not tested here, because ReadLine refuses it on the first line.
    auto fnRead = [=](char *szLine, uint32_t *puiLast) {
        return Report(CFG_GetLineFromZipExtend(pvZipCb, szLine, CFG_TEXT_LINE_SIZE, puiLast, pstLocal), "pcLineBuf");
    };
    return ReadLines(szText, puiSize, puiEnd, pstFilter, fnRead, AllowedTo(usSessionId));
}

uint32_t CFG_GetTxtContextFromZip(void *pvZipCb, char *szText, uint32_t uiMaxLines, uint32_t *puiSize, uint32_t *puiEnd,
                                  uint32_t uiCheck, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvZipCb || !szText || !puiSize || !puiEnd)
        return Fail(CFG_ERR_PARA_NULLPTR, "szText");
    if (*puiSize < CFG_TEXT_LINE_SIZE)
        return Fail(CFG_ERR_PARA_INVALID, "uiBufSize");
    char szLine[CFG_TEXT_LINE_SIZE];
    Text text(szText, *puiSize);
    *puiEnd = 0;
    // Ends at the line limit, at the end of the data or when the text is full, whichever comes
    // first. A dropped integrity line counts towards the limit.
    for (uint32_t uiAt = 0; uiAt < uiMaxLines && !*puiEnd && !text.IsFull(); ++uiAt) {
        if (uint32_t uiRet = CFG_GetLineFromZip(pvZipCb, szLine, sizeof(szLine), puiEnd, uiCheck, pstLocal)) {
            // szLine can be printed even after a failure: ReadLine empties it first and closes it
            // with a zero after each character.
            CMF_Diag(pstLocal ? pstLocal->ThisCid : 0, uiRet, "This file have invalid character at (%s).", szLine);
            return Fail(uiRet, "uiLineLen");
        }
        // Here an integrity line is left out only as the first line; further down it stays in the
        // text, unlike in ReadLines.
        if (uiAt || !IsIntegrityLine(szLine))
            text.Append(szLine);
    }
    *puiSize = text.Size();
    return CFG_OK;
}

// ---- Filters of a query

void CFG_FilterFileContextForOneLine(CFG_QUERY_LINE_FILTER *pstFilter, char *szLine, char *szFiltered, char **pszOut,
                                     uint32_t *puiEnd)
{
    *pszOut = szLine;
    if (!pstFilter || !pstFilter->pfnFilter)
        return;
    // Cleared before the call, so that the answer for an earlier line can't count for this one. A
    // filter sets it to keep the line as it is; otherwise its own output is used, and an empty
    // output drops the line.
    pstFilter->uiKeep = 0;
    szFiltered[0] = '\0';
    pstFilter->pfnFilter(szLine, szFiltered, pstFilter);
    if (!pstFilter->uiKeep)
        *pszOut = szFiltered;
    pstFilter->uiKeep = 0;
    // The end is only ever set here, not cleared, so an end that the reader has found stays.
    if (pstFilter->uiEnd)
        *puiEnd = 1;
}

uint32_t CFG_FilterSpecSectionCmdLine(const char *szLine, char *szOut, CFG_QUERY_LINE_FILTER *pstFilter)
{
    if (!szLine || !szOut || !pstFilter)
        return Fail(CFG_ERR_PARA_NULLPTR, "szLine");
    const std::string_view line(szLine);
    // The stored lengths are capped at 128 bytes, so a larger value can't carry the comparison on
    // without limit.
    const std::string_view header(pstFilter->szHeader, std::min<size_t>(pstFilter->uiHeaderLen, 128));
    const std::string_view prefix(pstFilter->szPrefix, std::min<size_t>(pstFilter->uiPrefixLen, 128));
    szOut[0] = '\0';
    // With header "sec" and prefix "#", the lines "a", "sec", "b", "#" give "sec" and "b". Lines
    // before the header and the closing line set no uiKeep and leave the output empty, so they
    // vanish. An empty prefix matches at once, and the section is then the header alone.
    if (!pstFilter->uiInSection)
        pstFilter->uiInSection = pstFilter->uiKeep = WithoutEnd(line) == WithoutEnd(header);
    else if (line.starts_with(prefix))
        pstFilter->uiEnd = 1;
    else
        pstFilter->uiKeep = 1;
    return CFG_OK;
}

uint32_t CFG_FilterRollbackTagOfCmdLineHeader(const char *szLine, char *szOut, CFG_QUERY_LINE_FILTER *)
{
    if (!szLine || !szOut)
        return Fail(CFG_ERR_PARA_NULLPTR, "szLine");
    const char *const szEnd = szLine + strlen(szLine);
    // Removes difference labels at the head of a line and keeps the blanks before them. If the
    // label is 3 long and followed by 1 blank, "  <x> abc" becomes "  abc". The output is never
    // longer than the input, so a buffer of the same size is enough.
    for (bool bHead = true; szLine < szEnd; *szOut++ = *szLine++) {
        if (bHead && *szLine == '<') {
            uint32_t uiLabel = 0, uiName = 0, uiBlanks = 0;
            DIFF_GetDiffLabelInfoEx(szLine, &uiLabel, &uiName, &uiBlanks);
            // The skip is limited to what is left of the line, so the lengths from the label can't
            // lead past its end. If nothing is left, the loop must stop here, because its step
            // would still copy and advance once.
            szLine += std::min<size_t>(size_t{uiLabel} + uiBlanks, static_cast<size_t>(szEnd - szLine));
            if (szLine == szEnd)
                break;
        } else if (*szLine != ' ') {
            bHead = false;
        }
    }
    *szOut = '\0';
    return CFG_OK;
}

// ---- What a user may see

bool IsAccessFiltered()
{
    // Either filter is enough to send plain files through the check of each line in
    // CFG_ReadQueryConfigHandle.
    return DEP_GetEamSoHandle()[SLOT_LINE_FILTER] || DEP_GetEamSoHandle()[SLOT_FILE_FILTER];
}

uint32_t CFG_FirstQueryZipFileFilter(const char *szLine, uint16_t usSessionId)
{
    // Without a library filter everybody sees every line, and the session is not even looked up.
    auto pfnAccess = reinterpret_cast<LineAccess>(DEP_GetEamSoHandle()[SLOT_LINE_FILTER]);
    if (!pfnAccess)
        return CFG_OK;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    return Report(pfnAccess(pstSession->aucUserName, szLine), "ZipFileFilter");
}

uint32_t CFG_FirstQueryTxtFileFilter(const CFG_WAIT_MSG_BUF *pstContext, const char *szPath)
{
    if (!pstContext || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "szPath");
    void **ppvSlot = DEP_GetEamSoHandle();
    auto pfnAccess = reinterpret_cast<FileAccess>(ppvSlot[SLOT_FILE_FILTER]);
    if (!pfnAccess)
        return CFG_OK;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(pstContext->usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    return Report(pfnAccess(pstSession->aucUserName, szPath, ppvSlot[SLOT_FILE_VALUE]), "TxtFileFilter");
}

// ---- The handle

void CFG_FreeQueryConfigHandle(void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // Both blocks are taken over at once, so they are freed on every way out. The tests below
    // allow for a handle that has no reader, file or archive yet.
    Block<CFG_QUERY_CFG_HANDLE> handle(static_cast<CFG_QUERY_CFG_HANDLE *>(pvHandle));
    if (!handle)
        return;
    Block<CFG_QUERY_CFG_READER> reader(handle->pstReader);
    if (reader && reader->pvZipCb)
        UnzipFree()(reader->pvZipCb);
    if (reader && reader->pstFile)
        CMF_VFS_FClose(reader->pstFile);
    // Comes after the file is closed. A handle without a name has no read copy to give back.
    if (handle->szFileName[0])
        CFG_FileQuery_EndOneQuery(handle->szFileName, pstLocal);
}

uint32_t CFG_OpenQueryConfigHandle(uint16_t usKind, const char *szReadPath, const char *szKey,
                                   const CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal,
                                   CFG_QUERY_CFG_HANDLE **ppstHandle)
{
    if (!szReadPath || !pstLocal || !ppstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "OpenHandle");
    // Owned here until the last step, so each early return cleans up what was built so far and
    // leaves *ppstHandle untouched.
    QueryConfigHandle handle(NewBlock<CFG_QUERY_CFG_HANDLE>(pstLocal), {pstLocal});
    if (!handle || !(handle->pstReader = NewBlock<CFG_QUERY_CFG_READER>(pstLocal)))
        return Fail(CFG_ERR_MALLOC_FAILED, "pstReader");
    CFG_QUERY_CFG_READER &stReader = *handle->pstReader;
    handle->usKind = usKind;
    // Copied, so the caller's filter may go away, and each handle keeps its own reading state.
    if (pstFilter)
        stReader.stFilter = *pstFilter;
    if (usKind == CFG_QUERY_KIND_ZIP) {
        stReader.pvZipCb = NewBlock<uint8_t>(pstLocal, std::max(SMP_GetZipCbSize(), 8u));
        if (!stReader.pvZipCb)
            return Fail(CFG_ERR_MALLOC_FAILED, "pvZipCb");
        if (uint32_t uiRet = SMP_UnZipStart(stReader.pvZipCb, szReadPath)) {
            Fail(uiRet, "UnZipStart");
            return CFG_ERR_FILE_UNZIP_FAIL;
        }
    } else if (!(stReader.pstFile = CMF_VFS_FOpen(szReadPath, "r"))) {
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "pstBuildrunFile");
    }
    // Last: until here the caller ends the query of the read copy.
    if (szKey)
        if (uint32_t uiRet = CopyText(handle->szFileName, szKey))
            return Fail(uiRet, "HandleName");
    *ppstHandle = handle.release();
    return CFG_OK;
}

uint32_t CFG_ReadQueryConfigHandle(const CFG_QUERY_CFG_HANDLE *pstHandle, uint16_t usSessionId, char *szText,
                                   uint32_t *puiSize, uint32_t *puiEnd, CFG_LOCAL_DATA *pstLocal)
{
    // The handle is const, but the reader behind it is not: each call moves the file position and
    // the filter's state on, so two calls with the same arguments give successive parts.
    CFG_QUERY_CFG_READER *pstReader = pstHandle ? pstHandle->pstReader : nullptr;
    if (!pstReader)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstReader");
    if (pstHandle->usKind == CFG_QUERY_KIND_ZIP)
        return CFG_GetTxtContextFromZipExtend(pstReader->pvZipCb, szText, usSessionId, puiSize, puiEnd,
                                              &pstReader->stFilter, pstLocal);
    if (!IsAccessFiltered())
        return CFG_GetTxtContextExtend(pstReader->pstFile, szText, puiSize, puiEnd, &pstReader->stFilter, pstLocal);
    return ReadLines(szText, puiSize, puiEnd, &pstReader->stFilter, LinesOf(pstReader->pstFile),
                     AllowedTo(usSessionId));
}

// ---- A session's queries

bool MayOpenAnotherFile(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t MOST_OPEN = 16;
    uint32_t uiOpen = 0;
    // Counted afresh over all queues on each call, so no counter can get out of step. With 15 open
    // files another is allowed, with 16 it is not.
    ForEachQueryOf(usSessionId, pstLocal, [&](uint16_t, const CFG_WAIT_MSG_BUF &) { ++uiOpen; });
    return uiOpen < MOST_OPEN;
}

void EndFileQueriesOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    ForEachQueryOf(usSessionId, pstLocal, [&](uint16_t usQueueId, CFG_WAIT_MSG_BUF &stContext) {
        CFG_DeleteMsgFromQueueByContext(usQueueId, &stContext, pstLocal);
    });
}

// ---- The check of a startup file

bool CFG_CheckTextFileCharacter(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath) {
        Fail(CFG_ERR_PARA_NULLPTR, "szPath");
        return false;
    }
    // A file that is neither kind is refused here without the message at the end, which is meant
    // for content that failed the check.
    const bool bText = CFG_IsCfgFile(szPath, pstLocal);
    if (!bText && !CFG_IsZipFile(szPath, pstLocal))
        return false;
    Block<char> text(NewBlock<char>(pstLocal, CHECKED_SIZE));
    if (!text) {
        Fail(CFG_ERR_MALLOC_FAILED, "szText");
        return false;
    }
    uint32_t uiRet = bText ? CheckText(szPath, text.get(), pstLocal) : CheckZip(szPath, text.get(), pstLocal);
    if (uiRet == CFG_OK)
        return true;
    // Shows just the last part of an absolute path: "/a/b.cfg" becomes "b.cfg". The leading slash
    // guarantees that strrchr finds one; other names are shown whole.
    const char *szName = *szPath == '/' ? strrchr(szPath, '/') + 1 : szPath;
    CMF_Diag(pstLocal ? pstLocal->ThisCid : 0, uiRet, "The startup file format is invalid, file = %s.", szName);
    return false;
}
