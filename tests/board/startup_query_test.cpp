// What management learns about the startup file before it restarts the board.
#include <filesystem>

#include "file/extra_info.h"
#include "file/startup/startup_mode.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "tests/fixture/board.h"

namespace
{

class StartupQuery : public BoardScenario
{
protected:
    // The first record of the answer; none when the answer has none. A refused query is a code.
    template <class Rec> uint32_t Query(CFG_MSG_HANDLER ask, const Msg &request, std::optional<Rec> &record)
    {
        record.reset();
        DMS_MSG *answer = nullptr;
        if (uint32_t ret = ask(request.get(), Local(), &answer))
            return ret;
        Msg owner(answer);
        void *place = nullptr;
        PLT_REC_AREA area;
        while (PLT_GetRecArea(answer, &place, &area) == 0)
            if (area.usRecNum && area.usRecLen == sizeof(Rec))
                memcpy(&record.emplace(), area.pucRecs, sizeof(Rec));
        return CFG_OK;
    }
    Msg Request(uint32_t classId) const
    {
        DMS_MSG *request = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_QUERY, 0x80CF0001, &request), 0u);
        EXPECT_EQ(PLT_AddQuery(request, PLT_QUERY_EXACT, classId), 0u);
        return Msg(request);
    }
    // How the next or the last start restores the configuration, or the code of the refusal.
    uint32_t Mode(uint32_t kind, const char *version = "")
    {
        Msg request = Request(CFG_CLASS_STARTUP_MODE);
        EXPECT_EQ(PLT_AddCond(request.get(), 0, 4, sizeof kind, &kind), 0u);
        EXPECT_EQ(PLT_AddCond(request.get(), 1, 3, static_cast<uint16_t>(strlen(version) + 1), version), 0u);
        std::optional<CFG_STARTUP_MODE_DISP_REC> record;
        const uint32_t ret = Query(CFG_QueryStartupMode, request, record);
        return ret ? ret : record.value().enMasterMode;
    }
    void SaveForNextStart(User &user, const char *name)
    {
        EXPECT_EQ(Ask(user.Session().Save(name), 60000).result, 0u) << name;
        // A file without a code gets one, and its user is told.
        EXPECT_THAT(Ask(user.Session().SetStartup(name), 60000).result, testing::AnyOf(0u, DEP_HMAC_NONE)) << name;
    }
    static size_t TemporaryEntries()
    {
        char folder[256] = "";
        EXPECT_EQ(CMF_GetTmpDirByBoard(folder, sizeof folder), 0u);
        const std::filesystem::directory_iterator entries(Real(folder));
        return static_cast<size_t>(std::distance(begin(entries), end(entries)));
    }
};

TEST_F(StartupQuery, TellsHowTheNextStartRestores)
{
    User user(*this);
    SaveForNextStart(user, "mine.dat");
    const size_t before = TemporaryEntries();
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_DATABASE);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT, "no such version"), CFG_MASTER_MODE_TEXT);
    EXPECT_EQ(Mode(3), CFG_ERR_PARA_INVALID);

    EXPECT_EQ(CFG_SetNextStartupMode("cfg", Local()), 0u);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_TEXT);
    EXPECT_EQ(CFG_SetNextStartupMode("data", Local()), 0u);

    // Without a database beside it, the archive decides; a broken one gives way to its copy.
    for (const char *path : {"data/app/config.dat", "../runbak/data/app/config.dat"})
        std::filesystem::remove(Real(path));
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_DATABASE);
    char copy[256] = "";
    ASSERT_EQ(CFG_MakeBakStartupFullPath(Local()->uiLrID, 0, "mine.dat", copy, Local()), 0u);
    ASSERT_EQ(CMF_UndoProtectFile("home/mine.dat"), 0u);
    std::filesystem::resize_file(Real("home/mine.dat"), 100);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_DATABASE);
    ASSERT_EQ(CMF_UndoProtectFile(copy), 0u);
    std::filesystem::remove(Real(copy));
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_NONE);
    EXPECT_EQ(TemporaryEntries(), before);
}

TEST_F(StartupQuery, TellsWhetherAPreparedDatabaseWouldServe)
{
    User user(*this);
    SaveForNextStart(user, "mine.cfg");
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB), CFG_MASTER_MODE_TEXT);
    std::filesystem::copy(Real("data/app/config.dat"), Real("data/app/pre_config.dat"));
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB), CFG_MASTER_MODE_DATABASE);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB, "no such version"), CFG_MASTER_MODE_TEXT);
    EXPECT_EQ(user.Edit("port later"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    SaveForNextStart(user, "mine.cfg");
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB), CFG_MASTER_MODE_TEXT);
}

TEST_F(StartupQuery, TellsWhoSavedTheNextStartupFile)
{
    User user(*this);
    const Msg request = Request(CFG_CLASS_FILE_EXTRA_INFO);
    std::optional<CFG_EXTRA_DISP_REC> record;
    EXPECT_EQ(Query(CFG_QueryFileExtraInfo, request, record), 0u);
    EXPECT_FALSE(record);
    for (const char *name : {"mine.cfg", "mine.zip", "mine.dat"}) {
        SaveForNextStart(user, name);
        EXPECT_EQ(Query(CFG_QueryFileExtraInfo, request, record), 0u);
        ASSERT_TRUE(record) << name;
        EXPECT_GT(record->stSaveTime.usYear, 2000) << name;
        EXPECT_STREQ(record->szSaveUser, "admin") << name;
    }
}

} // namespace
