// What the sources of a restore have in common: the copies of a startup file, and the unpacked
// content of a .dat file.
#pragma once
#include "restore/source/chain.h"

// The startup file in the main and in the backup area, as far as there are two.
class StartupPaths
{
public:
    StartupPaths(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal);
    const char *const *begin() const { return apszPath; }
    const char *const *end() const { return apszPath + uiNum; }

private:
    const char *apszPath[2];
    uint32_t uiNum = 1;
};

// An archive with a startup file's text and database, whatever its name ends with.
bool IsDatArchive(const char *szPath, CFG_LOCAL_DATA *pstLocal);

// Owns the folder with the unpacked content: it goes unless somebody keeps it. The context has
// the paths of text and database as long as the folder exists.
class UnpackedDat
{
public:
    explicit UnpackedDat(CFG_RESTORE_CTX &stCtx) : stCtx(stCtx) {}
    ~UnpackedDat() { Delete(); }
    UnpackedDat(const UnpackedDat &) = delete;
    UnpackedDat &operator=(const UnpackedDat &) = delete;

    uint32_t Unpack(const char *szPath, CFG_LOCAL_DATA *pstLocal);
    void Delete();
    void Keep() { szDir[0] = '\0'; }
    uint32_t IniType() const { return uiIniType; } // CFG_DAT_INI_TYPE

private:
    CFG_RESTORE_CTX &stCtx;
    char szDir[256] = "";
    uint32_t uiIniType = 0;
};

// The domain forgets what it was started from: a new source has its turn.
void ForgetStart(CFG_VR_CTRL_CB &stVrCb);
// szUsed: what the domain was restored from, or what the command line has to replay. The other two
// say where the startup file lies in the main and in the backup area.
void NameStart(CFG_VR_CTRL_CB &stVrCb, const char *szUsed, const char *szFirst, const char *szFirstBackup);

// Only the default configuration, or none, can help now.
uint32_t GiveUpStartupFile(CFG_RESTORE_CTX &stCtx, uint32_t uiRet, const char *szItem);
