// Reading and replacing whole files. Only this folder's files include it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace dep
{

// PLT_ERR_FILE_MISSING when the file is missing.
uint32_t ReadFile(const char *pszPath, std::string &content);
// The target has the old content or the new one, whatever happens.
uint32_t ReplaceFile(const char *pszPath, std::string_view content);

// The common root path, which is also the work path, without "/" at the end.
uint32_t RootPath(std::string &path);

// At a start: the key behind the integrity codes is made, or comes back from its copy when it is lost or damaged.
void PrepareIntegrityKey();

} // namespace dep
