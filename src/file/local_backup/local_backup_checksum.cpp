// The check sum by which two backups of one configuration are known: their texts differ in the
// heading comments, which carry the time of the save.
#include <algorithm>

#include "file/local_backup/local_backup_file.h"
#include "frame/failure.h"

namespace
{

constexpr uint32_t BLOCK_SIZE = 5120, MAX_CONTENT = 16777216;
enum CHECKSUM_ERROR : uint32_t { NO_ARGUMENT = 3, NO_BUFFER = 4, NOT_READ = 6 };

// Where the configuration begins: at the first line that is nothing but "#". A text without one
// counts from its start: a difference must never go unseen.
uint32_t StartOfConfiguration(const uint8_t *pucBlock, uint32_t uiLen)
{
    for (uint32_t i = 0; i + 1 < uiLen; ++i)
        if (pucBlock[i] == '#' && (pucBlock[i + 1] == '\r' || pucBlock[i + 1] == '\n'))
            return i;
    return 0;
}

} // namespace

uint32_t CFG_AutoBakLoc_CalcBackupFileCRCCode(const char *szPath, uint32_t *puiCrc)
{
    if (!szPath || !puiCrc)
        return Fail(NO_ARGUMENT, "BackupCrc");
    CFG_DEBUG("[AutoBackupLocal]The file name is %s\r\n", szPath);
    if (!KEL_VFS_IsFileExist(szPath))
        return Fail(CFG_ERR_FILE_NOT_EXIST, "FileExist");
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    if (iLen < 0)
        return Fail(NOT_READ, "FileLength");
    const Block<uint8_t> buffer(NewBlock<uint8_t>(nullptr, BLOCK_SIZE));
    if (!buffer) {
        CFG_DEBUG("CMF_MALLOC Failed, Malloc Size:0x%x", BLOCK_SIZE);
        return NO_BUFFER;
    }
    const int32_t iFile = KEL_VFS_Open(szPath, 1, 0);
    if (iFile < 0)
        return Fail(NOT_READ, "FOpen");
    const auto uiLen = static_cast<uint32_t>(iLen);
    const uint32_t uiRet = CFG_AutoBakLoc_CalcCRCCode(buffer.get(), uiLen, iFile, puiCrc);
    KEL_VFS_Close(iFile);
    if (uiRet)
        return uiRet;
    const uint8_t aucLen[] = {static_cast<uint8_t>(uiLen >> 24), static_cast<uint8_t>(uiLen >> 16),
                              static_cast<uint8_t>(uiLen >> 8), static_cast<uint8_t>(uiLen)};
    *puiCrc = KEL_MakeCrc32bit(aucLen, sizeof(aucLen), *puiCrc);
    CFG_DEBUG("The file %s CRC is %#x\r\n", szPath, *puiCrc);
    return CFG_OK;
}

uint32_t CFG_AutoBakLoc_CalcCRCCode(uint8_t *pucBuf, uint32_t uiLen, int32_t iFile, uint32_t *puiCrc)
{
    if (!pucBuf || !puiCrc)
        return Fail(NO_ARGUMENT, "CalcCrc");
    const uint32_t uiSize = std::min(uiLen, MAX_CONTENT);
    CFG_DEBUG("[AutoBackupLocal]The file real size %u, file size %u, frag num %u, frag size %u\r\n", uiLen, uiSize,
              uiSize / BLOCK_SIZE, uiSize % BLOCK_SIZE);
    for (uint32_t uiDone = 0, uiPart = 0; uiDone < uiSize; uiDone += uiPart) {
        uiPart = std::min(uiSize - uiDone, BLOCK_SIZE);
        if (KEL_VFS_Read(iFile, pucBuf, uiPart) != static_cast<int32_t>(uiPart))
            return Fail(NOT_READ, "FRead");
        const uint32_t uiStart = uiDone ? 0 : StartOfConfiguration(pucBuf, uiPart);
        *puiCrc = KEL_MakeCrc32bit(pucBuf + uiStart, uiPart - uiStart, *puiCrc);
    }
    return CFG_OK;
}
