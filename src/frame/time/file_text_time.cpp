/*
 * Helpers that replace, name and delete files, check texts before they are shown or set, and read
 * or convert times. Most of them are independent of each other and keep no state. The file
 * functions build paths in local buffers and leave the actual copying, moving and deleting to the
 * platform. The text checks build on one another: the null check comes first, then the character
 * set, then the rule for quoted texts.
 */
#include "frame/time/file_text_time.h"

#include <algorithm>
#include <string_view>

#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr uint32_t TMP_DIR_SIZE = 64;
constexpr char COPY_SUFFIX[] = ".copy.tmp";
constexpr size_t SYSTIME_REC_LEN = sizeof(CFG_REC_TIME);

// The checksum, where one is given, stands behind "crc" in the name.
uint32_t MemDiskPath(uint32_t uiLrID, const char *szSuffix, const uint32_t *puiCrc, char *szOut)
{
    // For system 0 and suffix ".dat" the name is "lr0.dat", and with checksum 123 it is
    // "lr0crc123.dat". A null puiCrc means no checksum, so a checksum of 0 still appears in the
    // name. szOut must have room for CFG_PATH_LEN bytes.
    char szDir[TMP_DIR_SIZE] = "";
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, sizeof(szDir)))
        return uiRet;
    if (puiCrc)
        snprintf_truncated_s(szOut, CFG_PATH_LEN, "%s/%s%u%s%u%s", szDir, "lr", uiLrID, "crc", *puiCrc, szSuffix);
    else
        snprintf_truncated_s(szOut, CFG_PATH_LEN, "%s/%s%u%s", szDir, "lr", uiLrID, szSuffix);
    CFG_DEBUG("[CFG_HA][CFG_MakeMemDiskFilePath]MemdiskPath=%s.", szOut);
    return CFG_OK;
}

} // namespace

uint32_t CFG_RenameTmpFile(const char *szTmpPath, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!szTmpPath || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "RenameTmpFile");
    if (!KEL_VFS_IsFileExist(szTmpPath))
        return Fail(CFG_ERR_FILE_NOT_EXIST, "NoTmpFile");
    char szCopy[CFG_PATH_LEN];
    // The copy's name is nine characters longer than the target's. With 256 bytes, a target of 246
    // characters still fits together with its terminating zero. A longer one is refused, since a
    // cut name would point to another file.
    if (strlen(szPath) + strlen(COPY_SUFFIX) >= sizeof(szCopy))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "DIRInvlaid");
    snprintf_truncated_s(szCopy, sizeof(szCopy), "%s%s", szPath, COPY_SUFFIX);

    // The temporary file may lie on another disk: only a rename within the target's folder
    // replaces the old file in one step.
    CFG_DEBUG("Copy tmp file %s to %s.", szTmpPath, szCopy);
    // The copy is flushed before it is renamed, so the final name doesn't come to stand for
    // contents that are still on their way to the disk.
    uint32_t uiRet = CMF_CopyFileWithFSync(szTmpPath, szCopy);
    if (uiRet) {
        Fail(uiRet, "DeleteFile");
    } else {
        CFG_DEBUG("Rename tmp file %s to %s.", szCopy, szPath);
        uiRet = KEL_Rename(szCopy, szPath);
    }
    // Exactly one file is left over. After a failure it is the copy, and the temporary file stays
    // for another attempt; after success it is the temporary file. The result of this deletion is
    // not returned.
    CFG_DeleteFile(uiRet ? szCopy : szTmpPath, pstLocal);
    return uiRet;
}

uint32_t CFG_MoveFileRobust(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_MvOrCopyFileRobust(szSrc, szDst, uiOver, CFG_MoveFile, pstLocal);
}

uint32_t CFG_DeleteFileByPostSuffix(const char *szDir, CFG_FILE_FILTER pfnFilter, CFG_LOCAL_DATA *pstLocal)
{
    if (!szDir)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelFileErr");
    char szPath[CFG_PATH_LEN];
    snprintf_truncated_s(szPath, sizeof(szPath), "%s*", szDir);
    KEL_VFS_FIND stFind{};
    if (uint32_t uiRet = KEL_VFS_FindFirst(szPath, &stFind)) // one that can't be read is not an empty one
        return Fail(uiRet, szPath);
    do {
        snprintf_truncated_s(szPath, sizeof(szPath), "%s%s", szDir, stFind.szName);
        // Subfolders are passed over before the filter is asked, and a null filter accepts each
        // file. The continue jumps to the loop's condition, so the search still advances.
        if (KEL_VFS_IsSubdir(&stFind) || (pfnFilter && !pfnFilter(szPath, pstLocal)))
            continue;
        Report(PLT_RemoveFile(szPath), "DelFileErr");
    } while (KEL_VFS_FindNext(&stFind) == CFG_OK);
    KEL_VFS_FindClose(&stFind);
    return CFG_OK;
}

uint32_t CFG_MakeMemDiskPath(uint32_t uiLrID, const char *szSuffix, char *szOut, CFG_LOCAL_DATA *)
{
    if (!szSuffix || !szOut)
        return Fail(CFG_ERR_PARA_NULLPTR, "MakeMemDiskPath");
    return MemDiskPath(uiLrID, szSuffix, nullptr, szOut);
}

// The file must already exist under its plain name with its final contents, because the checksum
// of those contents becomes part of the new name. szOut is filled before the move, so it names a
// real file only when CFG_OK is returned.
uint32_t CFG_MakeMemDiskPathWithCrc(uint32_t uiLrID, const char *szSuffix, char *szOut, CFG_LOCAL_DATA *pstLocal)
{
    if (!szSuffix || !szOut)
        return Fail(CFG_ERR_PARA_NULLPTR, "MakeMemDiskPath");
    char szPlain[CFG_PATH_LEN];
    if (uint32_t uiRet = MemDiskPath(uiLrID, szSuffix, nullptr, szPlain))
        return uiRet;
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = CFG_CalculateFileCRCCode(szPlain, &uiCrc, pstLocal)) {
        CFG_DEBUG("Failed to obtain the CRC code from file %s .\r\n", szPlain);
        return uiRet;
    }
    if (uint32_t uiRet = MemDiskPath(uiLrID, szSuffix, &uiCrc, szOut))
        return uiRet;
    return CFG_MoveFile(szPlain, szOut, 1, pstLocal);
}

// The null check belongs here, because the function called next reads szText without one.
uint32_t CFG_CheckDisplayString(const char *szText, uint32_t uiLen)
{
    return szText ? CFG_SYSDT_SNMP_StrValidate(szText, uiLen) : Fail(CFG_ERR_PARA_NULLPTR, "szText");
}

// uiLen must not count a terminating zero: "abc" with length 3 passes, with length 4 it is
// refused. An empty field, or one of zeros only, is valid, whereas a text of nothing but quotes is
// not.
uint32_t CFG_SYSDT_SNMP_StrValidate(const char *szText, uint32_t uiLen)
{
    const std::string_view field(szText, uiLen);
    const std::string_view text = field.substr(0, field.find('\0'));
    if (text.empty() && field.find_first_not_of('\0') == field.npos)
        return CFG_OK;
    // What remains has no byte behind the text: a terminating zero is no character of the set.
    if (text.size() != field.size() || text.find_first_not_of('"') == text.npos)
        return CFG_ERR_PARA_INVALID;
    const bool bQuoted = text.front() == '"' && text.back() == '"';
    if (bQuoted && CFG_SYSDT_ValidateStrWithQuotes(szText, uiLen))
        return CFG_ERR_PARA_INVALID;
    // A space is allowed only inside a quoted text. Characters are compared as signed, so bytes
    // from 0x80 up are negative and fall below the limit.
    const char cLowest = bQuoted ? ' ' : '!';
    bool bValid = std::all_of(text.begin(), text.end(),
                              [&](signed char cChar) { return cChar >= cLowest && cChar != '?' && cChar != 0x7F; });
    return bValid ? CFG_OK : CFG_ERR_PARA_INVALID;
}

// A length of 0 is refused before uiLen - 1 is used as an index. Extra quotes only matter together
// with a space: "a"b" with its outer quotes passes, "a" b" does not.
uint32_t CFG_SYSDT_ValidateStrWithQuotes(const char *szText, uint32_t uiLen)
{
    if (!szText || uiLen == 0 || szText[0] != '"' || szText[uiLen - 1] != '"')
        return CFG_ERR_PARA_INVALID;
    const std::string_view text(szText, strnlen(szText, uiLen));
    const bool bSpace = text.find(' ') != text.npos;
    return bSpace && std::count(text.begin(), text.end(), '"') > 2 ? CFG_ERR_PARA_INVALID : CFG_OK;
}

// Only the second value of the tick is handed out and the first is dropped, so callers see a
// 32-bit count that wraps.
uint32_t CFG_GetTimeTick(CFG_LOCAL_DATA *, uint32_t *puiTick)
{
    uint32_t uiHigh = 0;
    if (uint32_t uiRet = KEL_TickGet(&uiHigh, puiTick))
        return Fail(uiRet, "KEL_TickGet");
    return CFG_OK;
}

// The bytes are copied as they are, which requires CMF_DATETIME to match the beginning of
// QEB_SYSTIME and to be no larger. After a failure the output is untouched.
uint32_t CFG_GetGMTTime(CMF_DATETIME *pstTime)
{
    if (!pstTime)
        return Fail(CFG_ERR_PARA_NULLPTR, "stSysTime");
    QEB_SYSTIME stNow{};
    if (uint32_t uiRet = QEB_GMT_SystimeGet(&stNow))
        return Fail(uiRet, "stSysTime");
    memcpy(pstTime, &stNow, sizeof(*pstTime));
    return CFG_OK;
}

uint32_t CFG_GetSecondNow(uint32_t *puiSecond, uint32_t *puiMs)
{
    return QEB_GetUptimeSec(puiSecond, puiMs);
}

// 12 s and 340 ms give 1234. The 32-bit result wraps after about 497 days, so use differences
// rather than comparing two values directly.
uint32_t CFG_GetSystemUptime(uint32_t *puiTick)
{
    if (!puiTick)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetUptimeSec");
    uint32_t uiSecond = 0, uiMs = 0;
    if (uint32_t uiRet = QEB_GetUptimeSec(&uiSecond, &uiMs))
        return Fail(uiRet, "GetUptimeSec");
    *puiTick = uiSecond * 100 + uiMs / 10;
    return CFG_OK;
}

// This and its counterpart below copy sizeof(CFG_REC_TIME) bytes, so both structures must begin
// with the same fields in the same order.
uint32_t CFG_TransferSystimeToDatetime(const QEB_SYSTIME *pstSystime, CFG_LOCAL_DATA *pstLocal, CFG_REC_TIME *pstTime)
{
    if (!pstSystime || !pstLocal || !pstTime)
        return Fail(CFG_ERR_PARA_NULLPTR, "SystimeToDatetime");
    memcpy(pstTime, pstSystime, SYSTIME_REC_LEN);
    return CFG_OK;
}

// Bytes of QEB_SYSTIME behind the copied length keep their old contents. A caller that reads them
// has to set them first.
uint32_t CFG_TransferDatetimeToSystime(QEB_SYSTIME *pstSystime, CFG_LOCAL_DATA *pstLocal, const CFG_REC_TIME *pstTime)
{
    if (!pstSystime || !pstLocal || !pstTime)
        return Fail(CFG_ERR_PARA_NULLPTR, "DatetimeToSystime");
    memcpy(pstSystime, pstTime, SYSTIME_REC_LEN);
    return CFG_OK;
}

uint32_t CFG_Rand(void)
{
    return CMF_CRYPTRandom(UINT32_MAX);
}
