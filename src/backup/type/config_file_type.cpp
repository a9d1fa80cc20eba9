/*
 * Carries what the master knows of its configuration files to the standby: the startup files and
 * their choices, the file records, the database's description, the replacement file and the local
 * backups. An ExtractNext function writes a payload and the Restore function of the same name
 * applies it; the Compose functions and CFG_BakTranslateFile add objects to a backup transaction
 * instead. Names from a peer are checked before they become part of a path. The next startup files
 * are the most delicate, because their restore compares the old state with the new one and so
 * depends on the order of its steps.
 */
#include "backup/type/config_file_type.h"

#include <algorithm>
#include <string>

#include "backup/batch/batch_item.h"
#include "backup/event/state_event.h"
#include "backup/payload.h"
#include "backup/type/file_object.h"
#include "backup/type/startup_file.h"
#include "checkpoint/rollback/rollback_target.h"
#include "file/configuration_file.h"
#include "file/local_backup/local_backup_file.h"
#include "file/security_context.h"
#include "file/startup/choice.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_info.h"
#include "file/startup/startup_table.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/startup_profile.h"
#include "platform/model/point.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"
#include "restore/database/adaptation_file.h"
#include "vs/birth.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/home_folder.h"
#include "vs/reach.h"
#include "vs/waiting_files.h"

namespace
{

constexpr uint32_t DESC_MAX = 24576; // what fits a chunk

// ---- Startup files

typedef uint32_t StartupName(uint32_t uiLsId, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);

// Does not check for room, so the caller must have made sure of a free entry. If the name cannot
// be found this is reported, and the entry still counts.
void AddStartup(CFG_BAK_STARTUP_LIST &stList, uint32_t uiVrID, StartupName *pfnName, const char *szKind,
                CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_STARTUP_ENTRY &stEntry = stList.astEntry[stList.uiNum++];
    stEntry.uiVrID = uiVrID;
    Report(pfnName(stList.uiLrID, uiVrID, stEntry.szFileName, pstLocal), "StartupFile");
    CFG_DEBUG("Back %s startup file: Lr = %d, Vr = %d, filename = %s. \r\rn", szKind, stList.uiLrID, uiVrID,
              stEntry.szFileName);
}

// pvData is the number of a virtual system, or CFG_VS_ALL for all with a configuration of their own.
uint32_t ListStartup(CFG_BAK_STARTUP_LIST &stList, const void *pvData, StartupName *pfnName, const char *szKind,
                     CFG_LOCAL_DATA *pstLocal)
{
    const auto uiVrID = static_cast<uint32_t>(reinterpret_cast<uint64_t>(pvData));
    stList.uiLrID = pstLocal->uiLrID;
    // A single virtual system gets its entry without the test for one of its own configuration
    // that the loop below makes.
    if (uiVrID != CFG_VS_ALL) {
        AddStartup(stList, uiVrID, pfnName, szKind, pstLocal);
        return CFG_OK;
    }
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // A virtual system that is served by another has no entry of its own.
        if (ServingVs(stVrCb.uiLrID, stVrCb.uiVrID) != stVrCb.uiVrID)
            continue;
        // Tested before the entry is added. A list that cannot hold all of them fails as a whole;
        // it is not cut short.
        if (stList.uiNum == std::size(stList.astEntry))
            return Fail(CFG_ERR_BAK_DATA_LENGTH, "StartupList");
        AddStartup(stList, stVrCb.uiVrID, pfnName, szKind, pstLocal);
    }
    return CFG_OK;
}

// Once this succeeds, callers may use uiNum as a bound for astEntry and the names as single parts
// of a path. The list belongs to the caller's Block.
uint32_t ReadList(Block<CFG_BAK_STARTUP_LIST> &pstList, uint32_t uiLen, const void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    pstList.reset(NewBlock<CFG_BAK_STARTUP_LIST>(pstLocal));
    if (!pstList)
        return Fail(CFG_ERR_MALLOC_FAILED, "StartupList");
    if (!GetRecord(*pstList, uiLen, pvData) || pstList->uiNum > std::size(pstList->astEntry))
        return Fail(CFG_ERR_PARA_INVALID, "StartupList");
    // Goes over the whole array, not just the first uiNum entries. An empty name is allowed: the
    // virtual system then has no startup file.
    for (CFG_BAK_STARTUP_ENTRY &stEntry : pstList->astEntry)
        if (!IsText(stEntry.szFileName) || (*stEntry.szFileName && !PLT_IsOnePart(stEntry.szFileName)))
            return Fail(CFG_ERR_PARA_INVALID, "StartupName");
    return CFG_OK;
}

// What the startup profile has of a virtual system beside the names of its startup files.
struct VsSection {
    // Tells a virtual system from an earlier one with the same number and name. It must stay below
    // 2^48, since TakeSection goes by its top 16 bits; it is 0 when older software sent the
    // section.
    uint64_t ullBirth;
    HeldFileNote stHeld;
    // The name of the virtual system; the standby uses it only if it passes IsText and IsVsName.
    char szName[32];
};
// The section is sent as raw bytes, so its size is part of the format.
static_assert(sizeof(VsSection) == 80);

// Older software sends no birth, and so begins with the note, which is text. No choices follow then.
bool TakeSection(PayloadReader &reader, VsSection &stSection, bool &bOlder)
{
    // The section of older software: the same without the birth.
    struct {
        HeldFileNote stHeld;
        char szName[32];
    } stOlder;
    uint64_t ullBegin = 0;
    // Looks ahead with a copy of the reader, so the section is still unread when its form is
    // known.
    PayloadReader ahead = reader;
    // A birth such as 1700000000 gives 0 after the shift, while text in those two bytes does not.
    bOlder = ahead.Take(ullBegin) && ullBegin >> 48;
    if (!bOlder)
        return reader.Take(stSection);
    if (!reader.Take(stOlder))
        return false;
    // Brings the older form into the present one, with 0 for the birth it does not have.
    stSection = {0, stOlder.stHeld, ""};
    memcpy(stSection.szName, stOlder.szName, sizeof(stSection.szName));
    return true;
}

// The startup file gets its name before the base of the points comes. Should this board start alone in between, it gives the
// configuration of a file that somebody has chosen, and otherwise what runs. A fill has cared for that (own_start.h).
void PrepareForName(uint32_t uiLrID, const CFG_BAK_STARTUP_ENTRY &stNext, Choice enChoice, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_PATH_LEN] = {};
    // Acts only for virtual system 0, with a policy that saves each commit, outside an upgrade and
    // a batch, and if the name really changes. It compares with the name stored so far, so it must
    // run before CFG_UpdateNextStartupFile.
    if (stNext.uiVrID != 0 || !SavesEachCommit(pstLocal->stPolicy) || IsUpgrading(pstLocal) ||
        pstLocal->stBackupCb.BatchState != CFG_BATCH_END || CFG_GetNextStartupFile(uiLrID, 0, szName, pstLocal) ||
        strcmp(szName, stNext.szFileName) == 0)
        return;
    if (enChoice == Choice::CHOSEN)
        Report(PLT_DmExpectStartup(stNext.szFileName), "ExpectStartup");
    else
        Report(KeepInStore(pstLocal), "KeepInStore");
}

// The choices come behind the sections.
std::vector<Choice> ReadChoices(const CFG_BAK_STARTUP_LIST &stList, PayloadReader &reader)
{
    // Reads the sections only to get past them. The reader is the caller's and stands behind the
    // last choice afterwards, where the flag for waiting files follows.
    std::vector<Choice> choices;
    bool bOlder = false;
    // Virtual system 0 has no section but does have a choice: entries for 0, 3 and 5 mean two
    // sections and then three choices.
    for (uint32_t i = 0; i < stList.uiNum; ++i)
        if (VsSection stSection; stList.astEntry[i].uiVrID)
            TakeSection(reader, stSection, bOlder);
    // After an older section nothing is read, and the result is empty. Otherwise there may be
    // fewer choices than entries if the payload ends early, so callers must check the index.
    for (Choice enChoice; !bOlder && choices.size() < stList.uiNum && reader.Take(enChoice);)
        choices.push_back(enChoice);
    return choices;
}

void UnprotectOldCopy(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The stored name must still be the old one, so this has to run before the new name is set.
    // Without a name there is no copy to free.
    char szName[CFG_PATH_LEN] = {}, szCopy[CFG_PATH_LEN] = {};
    if (CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal) == CFG_OK && szName[0] &&
        CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, szCopy, pstLocal) == CFG_OK)
        CFG_UndoProtectFile(szCopy, pstLocal);
}

// ---- The running database's description

uint32_t ReadDescription(char (&szDbName)[16], CFG_VS_RDB_DESC &stDesc, uint32_t &uiLen, const CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_MakeNameForRDB(pstLocal->uiLrID, 0, szDbName);
    // Goes in as the room in stDesc and comes back as the length of the description.
    uiLen = sizeof(stDesc);
    // Without a database name the database is not asked, and the first error is the one returned.
    if (!uiRet)
        uiRet = CMF_TPC_GetDBDesc(szDbName, &uiLen, reinterpret_cast<uint8_t *>(&stDesc));
    return uiRet ? Fail(uiRet, "GET_DBDES") : CFG_OK;
}

// Copies the next block, {type, length, data}, into a field. A block from an older active board may be shorter.
template <class T> uint32_t TakeBlock(PayloadReader &reader, T &field)
{
    // A block longer than the field is refused. A shorter one replaces the beginning of the field,
    // and the rest keeps what the caller had put there.
    CFG_VS_DES_HEAD stHead;
    if (!reader.Take(stHead) || stHead.OpLen > sizeof(field))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "memcpy_s");
    const uint8_t *pucData = reader.TakeBytes(stHead.OpLen);
    if (!pucData)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "memcpy_s");
    memcpy(&field, pucData, stHead.OpLen);
    return CFG_OK;
}

#pragma pack(push, 1)
// Who changed and saved a configuration, as it was described until B260.
struct OldExtraInfo {
    uint32_t uiVsId;
    QEB_SYSTIME stChange;
    // Of these 88 bytes CopyUser takes at most 86.
    char acChangeUser[88];
    QEB_SYSTIME stSave;
    char acSaveUser[88];
};
struct OldCrcBlock {
    // The block is taken over as it stands, head included, because its form has not changed.
    CFG_VS_DES_HEAD stHead;
    CFG_VS_DES_CRC astCrc[16];
};
struct OldDesc {
    uint8_t aucFixed[268]; // as today, with the head of what follows at its end
    OldExtraInfo astExtra[CFG_VS_NUM];
    OldCrcBlock stCrc;
};
#pragma pack(pop)
// These structs are laid over received bytes, so a change of size would shift what follows.
static_assert(sizeof(OldExtraInfo) == 204 && sizeof(OldDesc) == 4480);
// The converter adds this constant to the length of the payload. It must therefore be the growth
// of one record times the number of records.
static_assert((sizeof(CFG_EXTRA_INFO) - sizeof(OldExtraInfo)) * CFG_VS_NUM == CFG_BAK_EXTRA_B260_LESS);

template <size_t N> void CopyUser(char (&szTo)[N], const char (&szFrom)[88])
{
    // Copies the text without an end, so the target has to be zero beforehand.
    constexpr size_t MAX = 86;
    memcpy(szTo, szFrom, strnlen(szFrom, MAX));
}

// ---- Files that were deleted

uint32_t DeleteFileOf(const CFG_BAK_DEL_CFGFILE &stFile, CFG_LOCAL_DATA *pstLocal)
{
    // Files with a delete function of their own. They are found by name alone; the record's uiLrID
    // and uiVrID play no part.
    constexpr struct {
        const char *szName;
        uint32_t (*pfnDelete)(CFG_LOCAL_DATA *pstLocal);
        const char *szText;
    } OWN[] = {
        {"startup_default.conf", CFG_DeleteStartupDefaultCfgFile,
         "slave restore delete default startup cfg(ret=0x%x)."},
        {"miniSystem.conf", CFG_DeleteMiniSystemCfgFile, "slave restore delete mini-system startup cfg(ret=0x%x)."},
        {"startupInfo", CFG_DeleteStartupInfoFile, "slave restore delete startup info cfg(ret=0x%x)."},
    };
    for (const auto &stOwn : OWN) {
        if (strcmp(stFile.aucFileName, stOwn.szName) != 0)
            continue;
        // The result is logged whether the deletion worked or not, and no other way of deleting is
        // tried.
        uint32_t uiRet = stOwn.pfnDelete(pstLocal);
        CMF_DiagLogFileOperation(stOwn.szName, "slave restore delete", stOwn.szText, uiRet);
        return uiRet;
    }
    char szPath[CFG_PATH_LEN] = "";
    // The protection has to go before the deletion below. If no path can be made, the deletion is
    // tried all the same.
    if (strcmp(stFile.aucFileName, CFG_FILE_INNER) == 0 &&
        CFG_MakeStartupFullPath(stFile.uiLrID, stFile.uiVrID, CFG_FILE_INNER, szPath, pstLocal) == CFG_OK)
        CFG_UndoProtectFile(szPath, pstLocal); // the component protects this file itself
    return CFG_DeleteCfgFile(stFile.uiLrID, stFile.uiVrID, stFile.aucFileName, pstLocal);
}

// The virtual system was made while this board was away, and the files belong to an earlier one with its number and
// name. Only the startup file is its own: that has come before the list of startup files.
void DeleteFilesOfEarlierVs(uint32_t uiLrID, const CFG_BAK_STARTUP_ENTRY &stNext, CFG_LOCAL_DATA *pstLocal)
{
    // A file that cannot be deleted is reported, and the loop goes on with the next.
    for (const FolderEntry &file : OtherSavedFiles(uiLrID, stNext.uiVrID, stNext.szFileName, pstLocal))
        Report(CFG_DeleteCfgFile(uiLrID, stNext.uiVrID, file.name.c_str(), pstLocal), "FileOfEarlierVs");
}

// ---- The file that replaces a configuration

uint32_t MakeFolderAnew(const char *szDir)
{
    // Removes what an earlier replacement has left. The result is not looked at, because the test
    // after the mkdir decides.
    if (KEL_VFS_IsDirExist(szDir)) {
        Note("RepDirExst");
        CMF_DeleteDir(szDir);
    }
    const int32_t iRet = P_QEB_Mkdir(szDir, PLT_MODE_FOLDER, 0);
    // A failed mkdir is no error if the folder is there, for instance because it could not be
    // deleted above.
    return iRet && !KEL_VFS_IsDirExist(szDir) ? Fail(CFG_ERR_VFS_OP_FAILED, "MakeReplaceDir") : CFG_OK;
}

uint32_t MoveToReplaceFolder(uint32_t uiVrID, const char *szTmpPath, CFG_LOCAL_DATA *pstLocal)
{
    // The file's name is taken from the rollback handle of this board, not from the payload. The
    // handle must therefore have its aucFileName by now, which the restore of the rollback handle
    // sets.
    const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurRollback");
    char szPath[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = CFG_GetConfigReplaceFilePath(uiVrID, szPath, sizeof(szPath), pstHandle->aucFileName))
        return Fail(uiRet, "ConfigReplace");
    return Report(CFG_RenameTmpFile(szTmpPath, szPath, pstLocal), "RenameTmp");
}

// The time becomes part of a path, so it must be a plain name.
bool IsBackupRecord(const CFG_AUTOBAK_MNG_REC &stRec)
{
    // Both texts are checked for their end, but only the time for being a single part, as the
    // restores here use no other text of the record.
    return IsText(stRec.szFileName) && IsText(stRec.szTime) && PLT_IsOnePart(stRec.szTime);
}

} // namespace

uint32_t CFG_Baktype_DeleteCfgFileExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                              CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_BAK_DEL_CFGFILE), pusLen, pvOut, pucIsEnd, "DeleteCfgFile");
}

uint32_t CFG_Baktype_DeleteCfgFileRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DEL_CFGFILE stFile;
    if (!GetRecord(stFile, uiLen, pvData))
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteCfgFile");
    // An empty name passes this test; a name of more than one part could lead out of the folder.
    if (!IsText(stFile.aucFileName) || (*stFile.aucFileName && !PLT_IsOnePart(stFile.aucFileName)))
        return Fail(CFG_ERR_PARA_INVALID, "DeleteCfgFile");
    CFG_DEBUG("[CFG_HA][CFG_Baktype_DeleteCfgFileRestore] aucFileName == %s\r\n", stFile.aucFileName);
    // A failed deletion is only reported, so a file that this board never had does not fail the
    // restore.
    Report(DeleteFileOf(stFile, pstLocal), "DeleteCfgFile");
    return CFG_OK;
}

uint32_t CFG_Baktype_NextStartupExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                            CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_BAK_STARTUP_LIST> pstList(NewBlock<CFG_BAK_STARTUP_LIST>(pstLocal));
    if (!pstList)
        return Fail(CFG_ERR_MALLOC_FAILED, "StartupList");
    if (uint32_t uiRet = ListStartup(*pstList, pvData, CFG_GetNextStartupFile, "next", pstLocal))
        return uiRet;
    // Making the payload also changes the master: protection is lifted there from files that are
    // no longer in use.
    for (uint32_t i = 0; i < pstList->uiNum; ++i)
        CFG_UnProtectAllNoUsedCfgFile(pstList->uiLrID, pstList->astEntry[i].uiVrID, pstLocal);
    // The list has a fixed length. Behind it follow the section of each virtual system but 0, the choice of each
    // domain, and the absent virtual systems whose files wait.
    std::string payload(reinterpret_cast<const char *>(pstList.get()), sizeof(*pstList));
    // ReadChoices relies on this order. With entries for 0 and 3 and one waiting virtual system,
    // 80 bytes of section, 2 choices, 1 flag and 4 bytes of number follow the list, 87 in all.
    for (uint32_t i = 0; i < pstList->uiNum; ++i)
        if (const uint32_t uiVrID = pstList->astEntry[i].uiVrID) {
            VsSection stSection{BirthOfVs(uiVrID), ReadHeldFileNote(uiVrID), ""};
            CFG_GetVsStartupName(uiVrID, stSection.szName, sizeof(stSection.szName), pstLocal);
            payload.append(reinterpret_cast<const char *>(&stSection), sizeof(stSection));
        }
    // One byte for each entry, virtual system 0 included, in the order of the list.
    for (uint32_t i = 0; i < pstList->uiNum; ++i)
        payload += static_cast<char>(ChoiceOf(pstList->astEntry[i].uiVrID, pstLocal));
    // Sent even when it is 0, so that the standby can tell a master that does not wait from an
    // older one that says nothing.
    payload += DoFilesOfAbsentVsWait(pstLocal) ? '\1' : '\0';
    for (uint32_t uiVrID : ListWaitingVs(pstLocal))
        payload.append(reinterpret_cast<const char *>(&uiVrID), sizeof(uiVrID));
    return PutBlock(payload.data(), static_cast<uint32_t>(payload.size()), pusLen, pvOut, pucIsEnd, "NextStartup");
}

// Applies the list entry by entry, then the choices, then the waiting virtual systems. Within an
// entry the old name and the old birth are needed first, so they are overwritten only after the
// steps that compare with them.
uint32_t CFG_Baktype_NextStartupRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_BAK_STARTUP_LIST> pstList;
    if (uint32_t uiRet = ReadList(pstList, uiLen, pvData, pstLocal))
        return uiRet;
    // ReadList has read a whole list from this payload, so the subtraction cannot wrap.
    PayloadReader more(static_cast<const char *>(pvData) + sizeof(*pstList), uiLen - uint32_t{sizeof(*pstList)});
    // Two readers share the rest: this one runs ahead to the choices and the flag, while the other
    // hands out one section per entry in the loop.
    PayloadReader behind = more;
    const std::vector<Choice> choices = ReadChoices(*pstList, behind);
    for (uint32_t i = 0; i < pstList->uiNum; ++i) {
        const CFG_BAK_STARTUP_ENTRY &stEntry = pstList->astEntry[i];
        // Older masters send no choices, and a short payload may lack some; NONE stands in for
        // them.
        PrepareForName(pstList->uiLrID, stEntry, i < choices.size() ? choices[i] : Choice::NONE, pstLocal);
        VsSection stSection{};
        bool bOlder = false;
        // Virtual system 0 has no section and must not take one, or the later entries would get
        // the wrong ones.
        const bool bKnown = stEntry.uiVrID && TakeSection(more, stSection, bOlder);
        // The name comes from the peer and is used only if it is a proper one. An older section
        // may have one as well, with a birth of 0.
        if (bKnown && IsText(stSection.szName) && IsVsName(stSection.szName)) {
            SetFilesOfEarlierVsAside(stEntry.uiVrID, stSection.szName, stSection.ullBirth, pstLocal);
            CFG_NewVsStartupKey(stEntry.uiVrID, stSection.szName, pstLocal);
        }
        // Looks up the old name and so must stand before the update in the next line.
        UnprotectOldCopy(pstList->uiLrID, stEntry.uiVrID, pstLocal);
        CFG_UpdateNextStartupFile(pstList->uiLrID, stEntry.uiVrID, stEntry.szFileName, pstLocal);
        if (bKnown) {
            // Compares with the birth stored on this board, which SetBirthOfVs replaces below.
            if (IsOtherBirth(stEntry.uiVrID, stSection.ullBirth))
                DeleteFilesOfEarlierVs(pstList->uiLrID, stEntry, pstLocal);
            WriteHeldFileNote(stEntry.uiVrID, stSection.stHeld);
            // The birth comes last: after a power cut before this, the next list deletes the files of the earlier one.
            Report(SetBirthOfVs(stEntry.uiVrID, stSection.ullBirth), "BirthOfVs");
        }
        // Goes by the name just set. Protection of files out of use is lifted after that, when the
        // new name already counts as used.
        RefreshStartupCopy(pstList->uiLrID, stEntry.uiVrID, pstLocal);
        CFG_UnProtectAllNoUsedCfgFile(pstList->uiLrID, stEntry.uiVrID, pstLocal);
    }
    // A value beyond DELETED is unknown here and ignored. DELETED is taken only for an entry
    // without a name, because together with a named startup file it would contradict the list.
    for (size_t i = 0; i < choices.size(); ++i)
        if (choices[i] <= Choice::DELETED && (choices[i] != Choice::DELETED || !*pstList->astEntry[i].szFileName))
            SetChoice(pstList->astEntry[i].uiVrID, choices[i], pstLocal);
    // If the payload ends before the flag, both the flag and the waiting virtual systems of this
    // board stay as they are.
    if (uint8_t ucWait = 0; behind.Take(ucWait)) {
        SetFilesOfAbsentVsWait(ucWait, pstLocal);
        std::vector<uint32_t> waiting;
        // The numbers have no count; they go on to the end of the payload.
        for (uint32_t uiVrID; behind.Take(uiVrID);)
            waiting.push_back(uiVrID);
        // Outside a batch the section of a new virtual system may be here before the virtual system itself.
        if (pstLocal->stBackupCb.BatchState != CFG_BATCH_END)
            DeleteWaitingVsExcept(waiting, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_Baktype_CurStartupExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_BAK_STARTUP_LIST> pstList(NewBlock<CFG_BAK_STARTUP_LIST>(pstLocal));
    if (!pstList)
        return Fail(CFG_ERR_MALLOC_FAILED, "StartupList");
    if (uint32_t uiRet = ListStartup(*pstList, pvData, CFG_GetCurrStartupFile, "current", pstLocal))
        return uiRet;
    // The list alone: the current startup files have no sections or choices behind them.
    return PutBlock(pstList.get(), sizeof(*pstList), pusLen, pvOut, pucIsEnd, "CurrStartup");
}

uint32_t CFG_Baktype_CurStartupRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_BAK_STARTUP_LIST> pstList;
    if (uint32_t uiRet = ReadList(pstList, uiLen, pvData, pstLocal))
        return uiRet;
    // Unlike the next startup files, these names are just recorded; no file is copied, deleted or
    // freed.
    for (uint32_t i = 0; i < pstList->uiNum; ++i)
        CFG_UpdateCurrStartupFile(pstList->uiLrID, pstList->astEntry[i].uiVrID, pstList->astEntry[i].szFileName,
                                  pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_CurPafExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                       CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_BAK_PAF_SIZE] = {};
    // A failure is only reported, and the payload goes out with what the buffer then holds.
    Report(CFG_GetCurrStartupPaf(szName, pstLocal), "CurrStartup");
    return PutBlock(szName, sizeof(szName), pusLen, pvOut, pucIsEnd, "CurPaf");
}

uint32_t CFG_Baktype_CurPafRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // The setter takes a string, so its end must lie within the payload. An empty payload fails
    // here, too.
    if (!pvData || !memchr(pvData, '\0', uiLen))
        return Fail(CFG_ERR_PARA_INVALID, "CurPaf");
    CFG_SetCurrStartupPaf(static_cast<const char *>(pvData), pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_NextPafExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                        CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_BAK_PAF_SIZE] = {};
    // As with the current one, a failure does not keep the payload from being sent.
    Report(CFG_GetNextStartupPaf(szName, pstLocal), "StartupPaf");
    return PutBlock(szName, sizeof(szName), pusLen, pvOut, pucIsEnd, "NextPaf");
}

uint32_t CFG_Baktype_NextPafRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // Looks for the end within uiLen bytes only, so nothing behind the payload is read.
    if (!pvData || !memchr(pvData, '\0', uiLen))
        return Fail(CFG_ERR_PARA_INVALID, "NextPaf");
    CFG_SetNextStartupPaf(static_cast<const char *>(pvData), pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_NewCfgFileExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_CFGFILE_REC), pusLen, pvOut, pucIsEnd, "NewCfgFile");
}

uint32_t CFG_Baktype_NewCfgFileRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGFILE_REC stRec;
    // A bad record is skipped without an error, and CFG_Baktype_AllCfgFileRestore then goes on
    // with the next one.
    if (!GetRecord(stRec, uiLen, pvData) || !IsText(stRec.aucFileName))
        return CFG_OK;
    Report(CFG_UpdateCfgFileRecord(&stRec, pstLocal), "CfgFileRecord");
    return CFG_OK;
}

// Sends the table of file records in chunks, each a 16-bit count with the records behind it. The
// position lies in the caller's CFG_BAK_WALK between the calls, and *pusLen is the room on entry
// and the length used on return.
uint32_t CFG_Baktype_AllCfgFileExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *pstLocal)
{
    auto *pstWalk = static_cast<CFG_BAK_WALK *>(pvData);
    // There must be room for the count and at least one record, otherwise a call could not get any
    // further.
    if (!pstWalk || *pusLen < sizeof(uint16_t) + sizeof(CFG_CFGFILE_REC))
        return Fail(CFG_ERR_PARA_INVALID, "AllCfgFile");
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetCfgDBID(pstLocal->uiLrID, &uiDbId, pstLocal))
        return Fail(uiRet, "GetCfgDBID");
    uint16_t usTblId = 0;
    if (uint32_t uiRet = CFG_GetStartupTblID(uiDbId, &usTblId, pstLocal))
        return Fail(uiRet, "StartupTbl");

    // As many whole records as fit behind the count: if a record had 100 bytes, room for 1050
    // would give (1050 - 2) / 100 = 10.
    const auto usMax = static_cast<uint16_t>((*pusLen - sizeof(uint16_t)) / sizeof(CFG_CFGFILE_REC));
    // The database writes the records straight into the chunk, just behind the place of the count.
    CMF_DB_RECBUF stBuf{0, usMax, usMax * static_cast<uint32_t>(sizeof(CFG_CFGFILE_REC)), 0,
                        static_cast<uint8_t *>(pvOut) + sizeof(uint16_t)};
    auto *puiSelect = static_cast<uint32_t *>(pstWalk->pvWalk);
    uint32_t uiRet = CMF_DbDataExtractNext(CFG_DB_NONE, uiDbId, usTblId, nullptr, &stBuf, &puiSelect);
    // The position is stored before the result is looked at, so the handle has what the database
    // left even after a failure.
    pstWalk->uiDbId = CFG_DB_NONE;
    pstWalk->pvWalk = puiSelect;
    if (uiRet)
        return Fail(uiRet, "AllCfgFile");
    // The count goes in last, as the database tells it only now. The walk is at its end when the
    // database gives back no selection.
    memcpy(pvOut, &stBuf.usRecNum, sizeof(stBuf.usRecNum));
    *pusLen = static_cast<uint16_t>(sizeof(uint16_t) + stBuf.usRecNum * sizeof(CFG_CFGFILE_REC));
    *pucIsEnd = !puiSelect;
    return CFG_OK;
}

uint32_t CFG_Baktype_AllCfgFileRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    PayloadReader reader(pvData, uiLen);
    uint16_t usNum = 0;
    reader.Take(usNum);
    CFG_CFGFILE_REC stRec;
    // Records taken before the payload ends too early stay. With a count of 5 and 3 records, all 3
    // are stored, 2 remain in usNum, and the length error is returned.
    for (; usNum && reader.Take(stRec); --usNum)
        CFG_Baktype_NewCfgFileRestore(sizeof(stRec), &stRec, pstLocal);
    return usNum ? Fail(CFG_ERR_BAK_DATA_LENGTH, "AllCfgFile") : CFG_OK;
}

uint32_t CFG_Baktype_SetCfgFileExtraInfoExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                    CFG_LOCAL_DATA *pstLocal)
{
    if (!pvOut)
        return Fail(CFG_ERR_PARA_NULLPTR, "ExtraInfo");
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "RdbDesc");
    char szDbName[16];
    uint32_t uiLen;
    if (uint32_t uiRet = ReadDescription(szDbName, *pstDesc, uiLen, pstLocal))
        return uiRet;
    // A description over 24576 bytes would not fit a chunk and is not sent at all.
    if (uiLen > DESC_MAX) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_BAK_DATA_LENGTH, "Backup data len %u >24k, RDB des too long.", uiLen);
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "SEQ_DATA");
    }
    return PutBlock(pstDesc.get(), sizeof(*pstDesc), pusLen, pvOut, pucIsEnd, "ExtraInfo");
}

uint32_t CFG_Baktype_SetCfgFileExtraInfoRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiLen || !pvData)
        return CFG_OK;
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "RdbDesc");
    char szDbName[16];
    uint32_t uiDescLen;
    // Starts from this board's own description and replaces three parts of it: the extra records,
    // the checksums and RelFileCrc. What else the master sent is not used.
    if (uint32_t uiRet = ReadDescription(szDbName, *pstDesc, uiDescLen, pstLocal))
        return uiRet;

    PayloadReader reader(pvData, uiLen);
    // The part before the first block is passed over; only RelFileCrc is taken from it, further
    // down.
    const uint8_t *pucFixed = reader.TakeBytes(offsetof(CFG_VS_RDB_DESC, stExtraHead));
    if (!pucFixed)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "ExtraInfo");
    // The blocks have to be read in the order in which they lie in the struct, first the extra
    // records and then the checksums.
    if (uint32_t uiRet = TakeBlock(reader, pstDesc->astExtra))
        return uiRet;
    if (uint32_t uiRet = TakeBlock(reader, pstDesc->astCrc))
        return uiRet;
    memcpy(&pstDesc->RelFileCrc, pucFixed + offsetof(CFG_VS_RDB_DESC, RelFileCrc), sizeof(pstDesc->RelFileCrc));
    // The database is written once, at the end. A payload that turns out too short or wrong has
    // changed nothing until here.
    return Report(CMF_TPC_SetDBDesc(szDbName, reinterpret_cast<const uint8_t *>(pstDesc.get()), uiDescLen),
                  "CFG_SET_DBDES");
}

uint32_t CFG_Baktype_SetCfgFileExtraInfoRestoreFromYqB260Data(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    void *pvNew = nullptr;
    // uiLen goes in as the length of the old payload and comes back as that of the converted one.
    if (uint32_t uiRet = CFG_HaDataTrans(CFG_BACKUP_TYPE_EXTRA_INFO_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280, pvData,
                                         &pvNew, &uiLen, pstLocal))
        return Fail(uiRet, "HaDataTrans");
    // Frees the converted payload on return, after the restore has used it.
    Block<void> pvOwned(pvNew);
    return CFG_Baktype_SetCfgFileExtraInfoRestore(uiLen, pvNew, pstLocal);
}

uint32_t CFG_Baktype_SetCfgFileExtraInfoDataTransFromYqB260ToB280(void *pvIn, void **ppvOut, uint32_t *puiLen,
                                                                  CFG_LOCAL_DATA *pstLocal)
{
    // On success the new buffer in *ppvOut belongs to the caller. On failure neither *ppvOut nor
    // *puiLen is touched.
    if (!pvIn || !ppvOut || !puiLen)
        return Fail(CFG_ERR_PARA_NULLPTR, "ExtraInfoTrans");
    // A longer payload is accepted, but what lies behind OldDesc is not copied.
    if (*puiLen < sizeof(OldDesc))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "ExtraInfoTrans");
    const uint32_t uiLen = *puiLen + CFG_BAK_EXTRA_B260_LESS;
    // At least a whole struct is allocated, because the conversion writes through stNew whatever
    // the length comes to.
    Block<uint8_t> pucNew(NewBlock<uint8_t>(pstLocal, std::max<uint32_t>(uiLen, sizeof(CFG_VS_RDB_DESC))));
    if (!pucNew)
        return Fail(CFG_ERR_MALLOC_FAILED, "ExtraInfoTrans");
    const auto &stOld = *static_cast<const OldDesc *>(pvIn);
    auto &stNew = *reinterpret_cast<CFG_VS_RDB_DESC *>(pucNew.get());
    // This brings along the head of the extra records with its old length. TakeBlock finds the
    // next block by that length, so it is corrected right after.
    memcpy(&stNew, stOld.aucFixed, sizeof(stOld.aucFixed));
    stNew.stExtraHead.OpLen = sizeof(stNew.astExtra); // the records have grown
    // Copied field by field, because the user names have another size now and the fields behind
    // them have moved.
    for (uint32_t i = 0; i < CFG_VS_NUM; ++i) {
        stNew.astExtra[i].uiVsId = stOld.astExtra[i].uiVsId;
        stNew.astExtra[i].stChange = stOld.astExtra[i].stChange;
        stNew.astExtra[i].stSave = stOld.astExtra[i].stSave;
        CopyUser(stNew.astExtra[i].acChangeUser, stOld.astExtra[i].acChangeUser);
        CopyUser(stNew.astExtra[i].acSaveUser, stOld.astExtra[i].acSaveUser);
    }
    // One copy for the head and the checksums, which works because they lie together in the new
    // struct as well.
    memcpy(&stNew.stCrcHead, &stOld.stCrc, sizeof(stOld.stCrc));
    *ppvOut = pucNew.release();
    *puiLen = uiLen;
    return CFG_OK;
}

uint32_t CFG_Baktype_ConfigReplaceExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                              CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstFile = static_cast<const CFG_BAK_FILE_REC *>(pvData);
    // A missing file matters only before the first fragment, while uiTotalFragNum is still 0. A
    // file that is already on its way, and a null handle, are left to the ordinary copying.
    if (!pstFile || pstFile->uiTotalFragNum || KEL_VFS_IsFileExist(pstFile->acFileAbsPath))
        return CFG_Baktype_CopyFileExtractNext(pvData, pusLen, pvOut, pucIsEnd, pstLocal);
    CFG_DEBUG("The configuration replace file %s is not exist!\r\n", pstFile->acFileAbsPath);
    // Called for its record of the error; the result is dropped, because the payload is sent
    // nevertheless.
    Fail(CFG_ERR_FILE_IS_NOT_EXIST, "ReplaceFileNoExistEx");
    // Only the head of the record is sent, and the first byte of the path lies within it.
    uint8_t aucHead[CFG_BAK_FILE_HEAD];
    memcpy(aucHead, pstFile, sizeof(aucHead));
    aucHead[offsetof(CFG_BAK_FILE_REC, acFileRelPath)] = '\0'; // no path: the standby gets no file
    return PutBlock(aucHead, sizeof(aucHead), pusLen, pvOut, pucIsEnd, "ConfigReplace");
}

// The content has come before this and lies in a temporary file, which the head in pvData leads
// to. Here it is moved into the replacement folder of its virtual system.
uint32_t CFG_Baktype_ConfigReplaceRestore(uint32_t, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHead = static_cast<const CFG_BAK_FILE_REC *>(pvData);
    if (!pstHead)
        return Fail(CFG_ERR_PARA_NULLPTR, "ConfigReplace");
    char szTmpPath[CFG_BAK_TMP_PATH_SIZE] = {}, szDir[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = CFG_GetBakTmpFileAbsPath(pstHead, szTmpPath, pstLocal))
        return Fail(uiRet, "GetBakTmpFile");
    if (uint32_t uiRet = CFG_GetConfigReplaceDir(pstHead->uiVrId, szDir, sizeof(szDir)))
        return Fail(uiRet, "ReplaceDir");
    // Must come before the move: the folder is emptied here, and the file needs it to be there.
    if (uint32_t uiRet = MakeFolderAnew(szDir))
        return uiRet;
    uint32_t uiRet = MoveToReplaceFolder(pstHead->uiVrId, szTmpPath, pstLocal);
    // A folder without its file is of no use, so it goes again. The error returned is still that
    // of the move.
    if (uiRet)
        CMF_DeleteDir(szDir);
    return uiRet;
}

uint32_t CFG_Baktype_DelReplaceFileExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                               CFG_LOCAL_DATA *)
{
    // Here pvData points to the number of the virtual system, unlike in the payload for clearing
    // all checkpoints, where the pointer itself is the number.
    return PutBlock(pvData, sizeof(uint32_t), pusLen, pvOut, pucIsEnd, "DelReplaceFile");
}

uint32_t CFG_Baktype_DelReplaceFileRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *)
{
    uint32_t uiVrID;
    // The payload must be exactly the 4 bytes of the number, since a whole folder is deleted by
    // it.
    if (uiLen != sizeof(uiVrID) || !GetRecord(uiVrID, uiLen, pvData))
        return Fail(CFG_ERR_PARA_NULLPTR, "DelReplaceFile");
    char szDir[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = CFG_GetConfigReplaceDir(uiVrID, szDir, sizeof(szDir)))
        return Fail(uiRet, "ReplaceDir");
    // A folder that cannot be deleted is logged, and the restore still succeeds.
    if (uint32_t uiRet = CMF_DeleteDir(szDir)) {
        CFG_DEBUG("CFG_Baktype_DelReplaceFileRestore delete dir %s fail. uiRet = 0x%08x\r\n", szDir, uiRet);
        Fail(uiRet, "DeleteDir");
    }
    return CFG_OK;
}

uint32_t CFG_Baktype_BackupFileNodeNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                        CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_AUTOBAK_MNG_REC), pusLen, pvOut, pucIsEnd, "BackupFileNode");
}

// Adds the file to this board's list of local backups, removes what has become too old and saves
// the list. The file itself has to be here already.
uint32_t CFG_Baktype_BackupFileNodeRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOBAK_MNG_REC stRec;
    if (!GetRecord(stRec, uiLen, pvData) || !IsBackupRecord(stRec))
        return Fail(CFG_ERR_PARA_INVALID, "BackupFileNode");
    // The local backups are kept with virtual system 0, whatever the record says.
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    CFG_AUTOBAK_LOCAL_CB *pstBackup = &pstAutoSave->stLocalBackup;
    if (uint32_t uiRet = CFG_AutoBakLoc_UpdateFileList(pstBackup, stRec.szTime, pstLocal)) {
        // If the file did not reach this board, that is noted and the list is neither aged nor
        // saved. Other errors fail the restore.
        if (uiRet != PLT_ERR_NO_FILE)
            return Fail(uiRet, "UpdateFileList");
        Note("FileNotExist", uiRet);
        return CFG_OK;
    }
    // Ageing comes after the addition, so that the new file counts, and before the saving, so that
    // the stored list is the aged one.
    if (uint32_t uiRet = CFG_AutoBakLoc_AgeFileList(pstBackup, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Age auto backup file list");
        return uiRet;
    }
    return CFG_AutoBakLoc_SaveToMngFile(pstBackup, pstLocal);
}

uint32_t CFG_Baktype_DelBackupFileNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    // The log line reads the record, so a null pointer must not get there.
    if (pvData)
        CFG_DEBUG("[AutoBackupLocal]Delete backup file next, %s", static_cast<CFG_AUTOBAK_MNG_REC *>(pvData)->szTime);
    return PutBlock(pvData, sizeof(CFG_AUTOBAK_MNG_REC), pusLen, pvOut, pucIsEnd, "DelBackupFile");
}

uint32_t CFG_Baktype_DelBackupFileRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOBAK_MNG_REC stRec;
    if (!GetRecord(stRec, uiLen, pvData) || !IsBackupRecord(stRec))
        return Fail(CFG_ERR_PARA_INVALID, "DelBackupFile");
    CFG_DEBUG("[AutoBackupLocal]Delete backup file restore, %s", stRec.szTime);
    char szPath[CFG_PATH_LEN] = {};
    // The path is made from the time alone; the file name in the record is not used.
    uint32_t uiRet = CFG_AutoBakLoc_GetFileNameByFileTime(szPath, stRec.szTime, pstLocal);
    if (!uiRet) {
        CFG_DEBUG("[AutoBackupLocal]Delete backup file %s", szPath);
        uiRet = PLT_RemoveFile(szPath);
    }
    // Covers both a path that could not be made and a file that could not be removed. Either is
    // recorded, and the restore succeeds.
    if (uiRet)
        Fail(uiRet, "DelFileFail");
    return CFG_OK;
}

uint32_t CFG_Bakevt_CfgBackupFileNodeCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "BackupFileNode");
    // The file is added before its record, because the restore of the record looks for the file on
    // the standby.
    if (uint32_t uiRet =
            AppendLocalBackupFile(pstTrans, static_cast<CFG_AUTOBAK_MNG_REC *>(pvHandle)->szFileName, pstLocal))
        return uiRet;
    // The record is added with its size; the restore there expects a whole CFG_AUTOBAK_MNG_REC.
    return CFG_AppendObj2BakTransByPtrWithContinueFlag(pstTrans, CFG_BACKUP_TYPE_NEW_LOCAL_BACKUP, pvHandle,
                                                       sizeof(CFG_AUTOBAK_MNG_REC), CFG_BAK_SKIP_RESTORE, pstLocal);
}

uint32_t CFG_Bakevt_DelBackupFileCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The record is enough here, as the standby finds its own file by the time in it.
    return CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_LOCAL_BACKUP, pvHandle,
                                           sizeof(CFG_AUTOBAK_MNG_REC), pstLocal);
}

uint32_t CFG_BakTranslateFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_FILE_REC stFile{};
    const int iLen =
        snprintf(stFile.acFileRelPath, sizeof(stFile.acFileRelPath), "home/$_translatefile/%s", szFileName);
    // The result of snprintf does not count the terminator, so a length equal to the size already
    // means a path that was cut.
    if (iLen < 0 || static_cast<size_t>(iLen) >= sizeof(stFile.acFileRelPath))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "TranslateFile");
    if (uint32_t uiRet = CFG_GetTranslateFileFullPath(szFileName, stFile.acFileAbsPath, pstLocal))
        return Fail(uiRet, "TranslateFile");
    // A missing file is no error: nothing is added, and the transaction goes on without it.
    if (!KEL_VFS_IsFileExist(stFile.acFileAbsPath)) {
        CFG_DEBUG("The file %s is not exist", stFile.acFileAbsPath);
        return CFG_OK;
    }
    // The record lives on this stack and is handed over with its size. Both paths must be set by
    // now: the absolute one finds the file here, the relative one goes with it.
    if (uint32_t uiRet = CFG_AppendObj2BakTransWithProtectMode(pstTrans, CFG_BACKUP_TYPE_COPY_STANDBYFILE, &stFile,
                                                               sizeof(stFile), CFG_BAK_SKIP_RESTORE, pstLocal))
        return Fail(uiRet, "Appendcopyfile");
    CFG_DEBUG("CFG_BakTranslateFile, Append bak obj(CFG_BACKUP_TYPE_COPY_COMMFILE)File = %s, FileRelPath = %s, "
              "FileAbsPath = %s",
              szFileName, stFile.acFileRelPath, stFile.acFileAbsPath);
    return CFG_OK;
}
