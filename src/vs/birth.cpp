/*
 * Keeps a virtual system's birth time as a decimal string in the profile section of its number; a
 * failed read counts as 0, not known.
 */
#include "vs/birth.h"

#include <string>

#include "file/configuration_file.h"
#include "platform/system/startup.h"

constexpr char KEY[] = "birth";

uint64_t BirthOfVs(uint32_t uiVrID)
{
    char szBirth[24] = "";
    const uint32_t uiRet =
        CFG_GetValueFromProfile(CFG_FILE_PROFILE, ProfileSectionOf(uiVrID).c_str(), KEY, szBirth, sizeof(szBirth));
    return uiRet ? 0 : strtoull(szBirth, nullptr, 10);
}

uint32_t SetBirthOfVs(uint32_t uiVrID, uint64_t ullBirth)
{
    // An equal time is not written again, nor is 0 while none is stored.
    if (ullBirth == BirthOfVs(uiVrID))
        return CFG_OK;
    const std::string value = '"' + std::to_string(ullBirth) + '"';
    return CFG_WriteProfileString(CFG_FILE_PROFILE, ProfileSectionOf(uiVrID).c_str(), KEY, value.c_str());
}

bool IsOtherBirth(uint32_t uiVrID, uint64_t ullBirth)
{
    const uint64_t ullKnown = BirthOfVs(uiVrID);
    // A 0 on either side proves nothing, so the answer is then false.
    return ullBirth && ullKnown && ullBirth != ullKnown;
}
