/*
 * Derives from a save's context which files it has to write, in what order and under which paths,
 * and whether the startup database is replaced or left behind by it.
 */
#include "file/save/save_files.h"

#include "platform/system/board.h"

// The order of the tests decides: a uiVsysId outranks the transaction mode, and that outranks the
// save type. Each of these cases yields a single file.
std::vector<SavedFile> FilesToWrite(const CFG_SAVE_CONTEXT &stSave)
{
    const uint8_t ucType = stSave.ucSaveType;
    const SavedFile stDatabase{SavedFile::DATABASE, stSave.uiVrId, stSave.szTmpRelDbFile};
    if (stSave.uiVsysId)
        return {{SavedFile::SECTION, stSave.uiVrId, stSave.aucTmpFileName}};
    if (DMF_IsCfgTransMode())
        return {stDatabase};
    if (ucType == CFG_SAVE_DEVICE_DATA)
        return {{SavedFile::DATABASE_ONLY, CFG_SAVE_NO_VS, stSave.aucFileName}};
    if (ucType == CFG_SAVE_DATABASE_ONLY)
        return {{SavedFile::DATABASE_ONLY, CFG_SAVE_NO_VS, stSave.szTmpRelDbFile}};
    if (ucType == CFG_SAVE_INNER_ONLY && stSave.ucDataObject)
        return {{SavedFile::INNER, CFG_SAVE_NO_VS, stSave.aucTmpFileName}};

    // With ucDataObject 0, a main path, two systems and ucSaveRelDb set, the list has five
    // entries: inner, main, two system texts, database. CFG_SAVE_INNER_ONLY_EX puts its inner file
    // first even when ucDataObject is set.
    std::vector<SavedFile> files;
    const bool bInnerEx = ucType == CFG_SAVE_INNER_ONLY_EX;
    if (bInnerEx || !stSave.ucDataObject)
        files.push_back({bInnerEx ? SavedFile::INNER_EX : SavedFile::INNER, CFG_SAVE_NO_VS, stSave.szTmpInnerFile});
    // Leaves before the main file, so the list holds the inner file at most and may be empty when
    // ucDataObject is set.
    if (stSave.ucInnerFileOnly)
        return files;
    if (*stSave.aucTmpFileName)
        files.push_back({SavedFile::MAIN, stSave.uiVrId, stSave.aucTmpFileName});
    for (uint32_t i = 0; i < stSave.uiVsNum; ++i)
        files.push_back({SavedFile::SYSTEM_TEXT, stSave.pstVs[i].uiVsId, stSave.pstVs[i].szTmpPath});
    if (stSave.ucSaveRelDb)
        files.push_back(stDatabase);
    return files;
}

bool ReplacesDatabaseFile(const CFG_SAVE_CONTEXT &stSave)
{
    return stSave.ucSaveType == CFG_SAVE_DATABASE_ONLY ||
           (stSave.ucSaveStartup && stSave.ucSaveRelDb && !stSave.ucInnerFileOnly);
}

bool LeavesStartupDatabase(const CFG_SAVE_CONTEXT &stSave)
{
    // Wider than ReplacesDatabaseFile: a startup save with ucDataObject set counts even when
    // ucSaveRelDb is 0.
    return ReplacesDatabaseFile(stSave) || (stSave.ucSaveStartup && stSave.ucDataObject);
}
