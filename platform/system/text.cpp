// Reading configuration text out of open files.
#include <algorithm>
#include <cctype>
#include <cstring>
#include <memory>

#include "platform/system/internal.h"
#include "platform/system/startup_package.h"

namespace
{

constexpr uint32_t LINE_SIZE = 1026;
constexpr uint32_t BAD_CHARACTER = 0x0080029D;
constexpr std::string_view INTEGRITY_KEYS[] = {"!CfgFileCrc:", "#CfgFileCrc:"};

// What a configuration text may hold: printable characters, white space, two editing
// characters, and the bytes of any national character.
bool IsTextCharacter(unsigned char ucChar)
{
    // The argument must be unsigned: bytes from 128 up pass as parts of national characters, while
    // as signed values they would be negative and fail.
    return (ucChar >= 8 && ucChar <= 13) || (ucChar >= 32 && ucChar != 127) || ucChar == 0x19 || ucChar == 0x1B;
}

bool IsIntegrityLine(std::string_view line)
{
    return line.starts_with(INTEGRITY_KEYS[0]) || line.starts_with(INTEGRITY_KEYS[1]);
}

// A text file, or the configuration text of an archive.
uint32_t ReadText(const char *szFile, const plt::Sink &sink)
{
    return CMF_IsZipFile(szFile) ? plt::ReadZipText(szFile, nullptr, sink)
                                 : plt::ReadPieces(plt::RealPath(szFile), sink);
}

} // namespace

uint32_t CFG_GetLine(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd, uint32_t uiCheck, CFG_LOCAL_DATA *)
{
    uint32_t uiRet = CMF_GetLine(pFile, szLine, uiSize, puiEnd);
    // Only the value 1 asks for the check of the characters; with any other the line is given as
    // it was read.
    if (uiRet || uiCheck != 1)
        return uiRet;
    for (const char *pc = szLine; *pc; pc++)
        if (!IsTextCharacter(static_cast<unsigned char>(*pc)))
            return BAD_CHARACTER; // with the line, which the caller shows
    return PLT_OK;
}

uint32_t CFG_GetTxtContext(FILE *pFile, char *szText, uint32_t uiMaxLines, uint32_t *puiSize, uint32_t *puiEnd,
                           uint32_t uiCheck, CFG_LOCAL_DATA *pstLocal)
{
    if (!pFile || !szText || !puiSize || !puiEnd)
        return PLT_ERR_NULL;
    if (*puiSize < LINE_SIZE)
        return PLT_ERR_ARGUMENT;
    uint32_t uiUsed = 0;
    szText[0] = '\0';
    *puiEnd = 0;
    // A line is started only when a whole LINE_SIZE still fits. With a buffer of 4000 bytes that
    // is so up to 2974 used bytes; the caller gets the rest with its next call.
    for (uint32_t uiLine = 0; uiLine < uiMaxLines && !*puiEnd && uiUsed + LINE_SIZE <= *puiSize; uiLine++) {
        if (uint32_t uiRet = CFG_GetLine(pFile, szText + uiUsed, LINE_SIZE, puiEnd, uiCheck, pstLocal))
            return uiRet;
        // A leading checksum line is emptied, so uiUsed stays 0 and the next line is written over
        // it. It still counts as one of uiMaxLines.
        if (uiLine == 0 && IsIntegrityLine(szText))
            szText[0] = '\0';
        uiUsed += static_cast<uint32_t>(strlen(szText + uiUsed));
    }
    *puiSize = uiUsed + 1;
    return PLT_OK;
}

uint32_t PLT_CheckText(const char *szFile)
{
    char cFirst = '\0'; // behind blanks and ends of lines
    size_t ulRead = 0, ulLines = 0;
    bool bCarriageReturns = false;
    // Called once for each piece, so the counters and flags live outside and a text gives the same
    // answer however it is cut.
    auto Look = [&](const char *pcData, size_t ulLen) -> uint32_t {
        ulLines += std::count(pcData, pcData + ulLen, '\n');
        if ((ulRead += ulLen) > PLT_MOST_TEXT_BYTES)
            return PLT_ERR_UNPACKED_TOO_LARGE;
        // Takes bytes until one is not blank. In a text of blanks alone cFirst ends as a blank, by
        // which bEmpty knows it below.
        for (size_t i = 0; i < ulLen && (!cFirst || isspace(static_cast<uint8_t>(cFirst))); i++)
            cFirst = pcData[i];
        bCarriageReturns = bCarriageReturns || memchr(pcData, '\r', ulLen);
        return cFirst == '<' || memchr(pcData, '\0', ulLen) ? PLT_ERR_ARGUMENT : PLT_OK;
    };
    if (!szFile)
        return PLT_ERR_NULL;
    const uint32_t uiRet = ReadText(szFile, Look);
    if (uiRet)
        return uiRet;
    const bool bEmpty = !cFirst || isspace(static_cast<uint8_t>(cFirst));
    // Carriage returns are accepted only if there is at least one line feed: "a\r\n" passes,
    // "a\rb\r" does not.
    return bEmpty || (bCarriageReturns && !ulLines) ? PLT_ERR_ARGUMENT : PLT_OK;
}

uint32_t CMF_GetSpecStrFromConfigFile(const char *szFile, const char *szPrefix, char *szValue, uint32_t uiSize)
{
    if (!szFile || !szPrefix || !szValue)
        return PLT_ERR_NULL;
    // Look returns this to stop the reading at the first match; it must differ from every real
    // result code, and it never reaches the caller.
    constexpr uint32_t FOUND = UINT32_MAX;
    plt::Give("", szValue, uiSize);
    std::string line, prefix = szPrefix, value;
    // The line is kept outside the pieces, so one that is cut between two of them is put together
    // again.
    auto Look = [&](const char *pcData, size_t ulLen) -> uint32_t {
        for (size_t i = 0; i < ulLen; i++) {
            if (pcData[i] != '\n' && pcData[i] != '\r') {
                // Keeps up to uiSize + 1 characters of the value. For a buffer of 8, which holds
                // 7, up to 9 are kept, so a value that is too long is still seen as such by Give.
                if (line.size() <= prefix.size() + uiSize) // more is never needed
                    line += pcData[i];
                continue;
            }
            if (line.starts_with(prefix))
                return FOUND;
            line.clear();
        }
        return PLT_OK;
    };
    uint32_t uiRet = ReadText(szFile, Look);
    if (uiRet == PLT_OK && line.starts_with(prefix)) // the last line may have no end
        uiRet = FOUND;
    if (uiRet != FOUND)
        return uiRet ? uiRet : PLT_ERR_NOT_FOUND;
    return plt::Give(std::string_view(line).substr(prefix.size()), szValue, uiSize);
}
