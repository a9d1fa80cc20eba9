// Everything that reads an archive, on one file. The fuzzer calls it with what it invents, a
// test with the inputs that were worth keeping.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "platform/system/system.h"

// Unpacks at most this much: an input of a few bytes may claim gigabytes.
inline constexpr uint32_t MOST_UNPACKED = 1 << 20;

// Ends the process when a reader breaks a promise. Leaves the unpacked files in the folder.
inline void ReadArchiveEveryWay(const char *szZip, const char *szDir)
{
    auto Require = [](bool bHolds) {
        if (!bHolds)
            abort();
    };
    char szText[300];
    uint32_t uiLen = sizeof(szText), uiValue = 0;
    uint64_t ullSize = 0;
    memset(szText, 'x', sizeof(szText));
    if (KEL_ZipGetComment(szZip, szText, &uiLen) == 0)
        Require(uiLen == strlen(szText) + 1);
    CMF_GetZipFileNameInZip(szZip, szText, sizeof(szText));
    Require(strnlen(szText, sizeof(szText)) < sizeof(szText) && szText[0] != '/');
    CMF_IsZipFile(szZip);
    CFG_IsDatStartupFileValid(szZip, nullptr);

    std::unique_ptr<char, decltype(&free)> pCb(static_cast<char *>(calloc(1, SMP_GetZipCbSize())), free);
    for (const char *szMember : {"", "qebcfg.cfg"}) {
        uint32_t uiRet = *szMember ? KEL_UnzipFileOpen(pCb.get(), szZip, szMember) : SMP_UnZipStart(pCb.get(), szZip);
        for (uint32_t i = 0; uiRet == 0 && i < MOST_UNPACKED && SMP_GetCharFromZip(pCb.get()); i++)
            ;
        SMP_UnZipEnd(pCb.get());
        Require(SMP_GetCharFromZip(pCb.get()) == 0);
    }

    // Reading to the end takes as long as the content, so only what says that it is small.
    if (ZIP_GetUncompressSize(szZip, &ullSize) == 0 && ullSize <= MOST_UNPACKED) {
        CMF_GetZipCfgFileCRC(szZip, &uiValue);
        CMF_JudgeZipCRCMatch(szZip, &uiValue);
        CMF_GetSpecStrFromConfigFile(szZip, "!Version = ", szText, sizeof(szText));
    }
    void *pvWork = nullptr;
    if (KEL_ZipInterruptUncompressInitEx(szZip, szDir, MOST_UNPACKED, &pvWork, &uiValue) == 0)
        KEL_ZipInterruptUncompress(pvWork, &uiValue);
    KEL_ZipInterruptUncompressDestroy(pvWork, &uiValue);
}
