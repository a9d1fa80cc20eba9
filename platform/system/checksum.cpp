// Checksums of files and of the startup files inside archives.
#include <zlib.h>

#include <cstdlib>
#include <cstring>

#include "platform/system/internal.h"
#include "platform/system/startup_package.h"

namespace
{

constexpr char COMMENT_KEY[] = "#DatFileCrc:";

// Feeding pieces one after the other, each with the result of the last, gives the same sum as the
// whole in one call. crc32_z takes a size_t, so the length is not narrowed.
uint32_t Continue(uint32_t uiCrc, const char *pcData, size_t ulLen)
{
    return static_cast<uint32_t>(crc32_z(uiCrc, reinterpret_cast<const Bytef *>(pcData), ulLen));
}

// The sink keeps a reference: uiCrc must outlive it and holds the sum once reading has ended.
plt::Sink Summing(uint32_t &uiCrc)
{
    return [&uiCrc](const char *pcData, size_t ulLen) {
        uiCrc = Continue(uiCrc, pcData, ulLen);
        return PLT_OK;
    };
}

// Leaves out lines that begin with "!" or "#".
plt::Sink SummingCommands(uint32_t &uiCrc)
{
    // Both flags live on between calls, because a piece may end in the middle of a line and the
    // next one must know whether that line is a comment.
    return [&uiCrc, bLineStart = true, bComment = false](const char *pcData, size_t ulLen) mutable {
        size_t ulFrom = 0; // what is not summed yet
        for (size_t ulAt = 0; ulAt < ulLen;) {
            if (bLineStart)
                bComment = pcData[ulAt] == '!' || pcData[ulAt] == '#';
            const void *pvEnd = memchr(pcData + ulAt, '\n', ulLen - ulAt);
            size_t ulNext = pvEnd ? static_cast<size_t>(static_cast<const char *>(pvEnd) - pcData) + 1 : ulLen;
            // A comment flushes what came before it and moves ulFrom behind itself. For
            // "a\n#b\nc\n" the comment at 2 sums bytes 0 and 1 and sets ulFrom to 5; the rest,
            // "c\n", is summed after the loop.
            if (bComment) {
                uiCrc = Continue(uiCrc, pcData + ulFrom, ulAt - ulFrom);
                ulFrom = ulNext;
            }
            // Without a newline the line goes on in the next piece, which then keeps bComment as
            // it is.
            bLineStart = pvEnd;
            ulAt = ulNext;
        }
        uiCrc = Continue(uiCrc, pcData + ulFrom, ulLen - ulFrom);
        return PLT_OK;
    };
}

// puiCrc is only checked here. The callers write it after success, so a file that breaks off
// halfway leaves no partial sum behind.
uint32_t SumFile(const char *szPath, uint32_t *puiCrc, const plt::Sink &sink)
{
    if (!szPath || !puiCrc)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    if (path.empty())
        return PLT_ERR_ARGUMENT;
    return plt::IsFile(path) ? plt::ReadPieces(path, sink) : PLT_ERR_FILE_MISSING;
}

} // namespace

uint32_t KEL_MakeCrc32bit(const void *pvData, uint32_t uiLen, uint32_t uiCrc)
{
    return pvData ? Continue(uiCrc, static_cast<const char *>(pvData), uiLen) : uiCrc;
}

uint32_t CMF_CalculateFileCRCCode(const char *szPath, uint32_t *puiCrc)
{
    // The value passed in is where the sum starts, so several files can be chained. It must be set
    // beforehand, to 0 for a single file.
    uint32_t uiCrc = puiCrc ? *puiCrc : 0;
    uint32_t uiRet = SumFile(szPath, puiCrc, Summing(uiCrc));
    if (uiRet == PLT_OK)
        *puiCrc = uiCrc;
    return uiRet;
}

uint32_t CFG_CalculateFileCRCCode(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *)
{
    // Starts afresh instead of chaining; after a failure the caller therefore finds 0.
    if (puiCrc)
        *puiCrc = 0;
    return CMF_CalculateFileCRCCode(szPath, puiCrc);
}

uint32_t CFG_CalculateFileCRC(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CalculateFileCRCCode(szPath, puiCrc, pstLocal);
}

uint32_t CFG_CalculateFileCRCCodeWithoutComment(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *)
{
    // The old value of *puiCrc is ignored, and it stays unchanged on failure.
    uint32_t uiCrc = 0;
    uint32_t uiRet = SumFile(szPath, puiCrc, SummingCommands(uiCrc));
    if (uiRet == PLT_OK)
        *puiCrc = uiCrc;
    return uiRet;
}

bool PLT_HoldSameCommands(const char *szZip, const char *szOther)
{
    uint32_t uiCrc = 0, uiOther = 0;
    // An archive that cannot be read counts as different, even from itself.
    return plt::ReadZipFirst(szZip, SummingCommands(uiCrc)) == PLT_OK &&
           plt::ReadZipFirst(szOther, SummingCommands(uiOther)) == PLT_OK && uiCrc == uiOther;
}

uint32_t CMF_GetZipCfgFileCRC(const char *szZip, uint32_t *puiCrc)
{
    if (!puiCrc)
        return PLT_ERR_NULL;
    uint32_t uiCrc = 0;
    uint32_t uiRet = plt::ReadZipFirst(szZip, Summing(uiCrc));
    if (uiRet == PLT_OK)
        *puiCrc = uiCrc;
    return uiRet;
}

uint32_t CMF_JudgeZipCRCMatch(const char *szZip, uint32_t *puiMatch)
{
    if (!puiMatch)
        return PLT_ERR_NULL;
    *puiMatch = 0;
    // A zip comment has a 16-bit length, so 65535 bytes and a terminator are the most that is
    // needed.
    std::string comment(UINT16_MAX + 1, '\0');
    uint32_t uiLen = static_cast<uint32_t>(comment.size());
    if (uint32_t uiRet = KEL_ZipGetComment(szZip, comment.data(), &uiLen))
        return uiRet;
    const char *szKey = strstr(comment.c_str(), COMMENT_KEY);
    // An archive without the key, or with no hex digits behind it, is no error: the call succeeds
    // and the match stays 0.
    if (!szKey)
        return PLT_OK;
    char *szEnd = nullptr;
    const char *szValue = szKey + strlen(COMMENT_KEY);
    uint32_t uiWant = static_cast<uint32_t>(strtoul(szValue, &szEnd, 16));
    if (szEnd == szValue)
        return PLT_OK;
    // The second reading goes on from this sum instead of starting at 0, so it covers the first
    // text followed by device.sys. If device.sys cannot be read, the call still succeeds with no
    // match.
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = plt::ReadZipText(szZip, nullptr, Summing(uiCrc)))
        return uiRet;
    *puiMatch = uiCrc == uiWant;
    // Some writers count the device's own settings in.
    if (!*puiMatch && plt::ReadZipText(szZip, "device.sys", Summing(uiCrc)) == PLT_OK)
        *puiMatch = uiCrc == uiWant;
    return PLT_OK;
}

uint32_t CMF_JudgeCfgFileCRCMatch(uint32_t uiInner, const char *szPath, uint32_t *puiMatch, uint32_t *puiFlag)
{
    if (!szPath || !puiMatch || !puiFlag)
        return PLT_ERR_NULL;
    // A plain text carries no checksum: nothing vouches for it unless the system made it itself.
    *puiMatch = 0;
    *puiFlag = 1;
    if (uiInner != 1)
        return PLT_OK;
    // The sum itself is not compared. Computing it makes a file that cannot be read return its
    // error, with match 0 and flag 1 still in place.
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = CMF_CalculateFileCRCCode(szPath, &uiCrc))
        return uiRet;
    *puiMatch = 1;
    *puiFlag = 0;
    return PLT_OK;
}
