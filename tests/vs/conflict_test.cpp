// Who changed what a session began with, and what a refused user is told.
#include "vs/conflict.h"

#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "vs_fixture.h"

namespace
{

// Checks whose change counts as a conflict for a virtual system, and which parameters go with a
// refusal. The first test sets the identifiers of the last changes by hand and asks for each
// combination; the second sets several locks at once and reads the holder from the parameters.
TEST_F(VsTest, OnlyALaterChangeOfAnotherVirtualSystemAloneIsItsConflict)
{
    for (uint32_t uiVrID : {0, 3, 4})
        AddVs(uiVrID, "vs");
    CFG_SESSION_CB *pstSession = AddSession(100, 3);
    // A conflict needs a change by the other system after uiBase, with none by 0 or by itself: 7
    // after 5 is one, 5 is not, and 7 is none either if 0 or the system itself changed something
    // at 7. Around the overflow the distance back from uiNow decides: with 2 as now, the change at
    // 1 lies 1 back and the base UINT32_MAX - 1 lies 4 back, so the change is later. UINT32_MAX -
    // 9 lies 12 back and is earlier.
    const struct {
        uint32_t uiNow, uiBase, uiLastOf0, uiLastOwn, uiLastOther;
        bool bConflict;
    } astCase[] = {
        {10, 10, 0, 0, 10, false},
        {10, 5, 0, 0, 7, true},
        {10, 5, 0, 0, 5, false},
        {10, 5, 3, 4, 7, true},
        {10, 5, 7, 0, 7, false},
        {10, 5, 0, 7, 7, false},
        {2, UINT32_MAX - 1, 0, 0, 1, true}, // the identifiers have begun anew
        {2, UINT32_MAX - 1, 0, 0, UINT32_MAX - 9, false},
    };
    for (const auto &stCase : astCase) {
        pstLocal->uiConfigID = stCase.uiNow;
        pstSession->uiConfigID = stCase.uiBase;
        DEP_VsLastLsConfigIDSet(pstLocal->uiLrID, 0, stCase.uiLastOf0);
        DEP_VsLastLsConfigIDSet(pstLocal->uiLrID, 3, stCase.uiLastOwn);
        DEP_VsLastLsConfigIDSet(pstLocal->uiLrID, 4, stCase.uiLastOther);
        // The difference of the pointers prints the index of the failing row.
        EXPECT_EQ(CFG_VsCfgIsConflict2OtherVs(100, pstLocal), stCase.bConflict) << &stCase - astCase;
    }
}

TEST_F(VsTest, ARefusalNamesTheHolderOfTheLock)
{
    AddVs(0, "Admin");
    CFG_VR_CTRL_CB *pstVs = AddVs(3, "red");
    // The asking user has the same name as the holder of the action lock. The refusal by name is
    // still expected to tell of bert, who holds the other one.
    strcpy_s(AddSession(100)->aucUserName, 254, "anne");
    pstVs->stStartupLock.uiLocked = 1;
    pstVs->stStartupLock.usLockStartSsnID = 77;
    pstDomain->stCfgLock.stActionUserLockInfo.ucLocked = 1;
    strcpy_s(pstDomain->stCfgLock.stActionUserLockInfo.szUserName, 255, "anne");
    pstDomain->stCfgLock.stUserNameLock.isLock = 1;
    strcpy_s(pstDomain->stCfgLock.stUserNameLock.szUserName, 255, "bert");
    const auto Told = [&](uint32_t uiVrID, uint32_t uiRet) {
        CFG_INFOCODE_PARAS stParas{};
        EXPECT_EQ(CFG_InfoCodeParas_InitByErrCodeForVs(&stParas, pstLocal->uiLrID, uiVrID, &uiRet, 100, pstLocal), 0u);
        // Another number of parameters becomes a text, so the comparison fails readably and
        // nothing is read from an empty array.
        if (stParas.uiParaNum != 1)
            return std::to_string(stParas.uiParaNum) + " parameters";
        // Type 4 points to a session identifier of two bytes; the other types used here point to a
        // string.
        return stParas.auiType[0] == 4 ? std::to_string(*static_cast<const uint16_t *>(stParas.apvValue[0]))
                                       : std::string(static_cast<const char *>(stParas.apvValue[0]));
    };
    EXPECT_EQ(Told(0, CFG_INFO_STARTUP_LOCKED), "77");
    EXPECT_EQ(Told(3, CFG_INFO_STARTUP_LOCKED), "77");
    EXPECT_EQ(Told(0, CFG_INFO_USER_LOCKED_BY_NAME), "bert");
    EXPECT_EQ(Told(3, CFG_ERR_FILENAME_INVALID), "*.cfg, *.zip");
    EXPECT_EQ(Told(0, CFG_ERR_FILENAME_INVALID), "*.cfg, *.zip, *.dat");

    // One too many is left out.
    CFG_INFOCODE_PARAS stFull{.uiParaNum = 8};
    // The array is full already, so the holder's identifier must be dropped without raising the
    // count.
    CFG_InfoCodeParas_InitByErrCodeForStartupLock(&stFull, pstLocal->uiLrID, 0, pstLocal);
    EXPECT_EQ(stFull.uiParaNum, 8u);
}

} // namespace
