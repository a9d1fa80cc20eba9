// Models made from text, and what the rest of the system learns from them.
#include "board_test.h"
#include "tests/fixture/paths.h"

namespace
{

// Uses the board unchanged; most tests here only read what SetUp made of the sample model.
class ClassTest : public BoardTest
{
};

TEST_F(ClassTest, DescribesClassesAndTheirFields)
{
    const MIM_CLASS_INFO &port = ClassOf(PORT);
    EXPECT_STREQ("port", port.acName);
    EXPECT_EQ(0x1F01, port.usTblId);
    // The lengths of the four fields: a text of 31 letters takes 32 bytes with its end, then 4 for
    // the mtu, 81 for the description and 4 for the last. Hence the description starts at 32 + 4 =
    // 36.
    EXPECT_EQ(32u + 4 + 81 + 4, port.uiRecLen);
    EXPECT_EQ(uint32_t(PLT_CLASS_SAVED), port.uiFlags);
    ASSERT_EQ(4, port.usFieldNum);
    EXPECT_EQ(36u, port.pstField[2].uiOffset);
    EXPECT_EQ(1500u, port.pstField[1].uiDefault);
    EXPECT_EQ(1, port.usNameFid);
    ASSERT_EQ(1, port.usKeyNum);
    EXPECT_EQ(1, port.pusKeyFid[0]);
    // A reference is a number field that holds the index of an object of the class named here.
    EXPECT_EQ(uint32_t(PORT), ClassOf(PORTADDR).pstField[0].uiRefCid);
    EXPECT_EQ(0b1110, ClassOf(BUNDLE).usScript);
    // Field 1 of a route says which virtual system it belongs to. Row::Vs and the result table
    // take it from there.
    EXPECT_EQ(1, ClassOf(ROUTE).usVsFid);

    // It starts with a 1 inside, so the check below shows that a failed search clears the
    // structure.
    MIM_CLASS_INFO unknown{1};
    EXPECT_EQ(0x202A0056u, CMF_GetCfgClassInfo(0x01020304, &unknown, nullptr));
    EXPECT_EQ(0u, unknown.uiCid);
    EXPECT_TRUE(CMF_IsDevelopClass(PROBE, nullptr) && !CMF_IsDevelopClass(PORT, nullptr));

    uint32_t *classes = nullptr, count = 0;
    ASSERT_EQ(0u, MIM_GetSysAllDimClass(master, &classes, &count, nullptr));
    // The list leaves out REBOOT and PORTVIEW, although both have identifiers in the enum.
    EXPECT_EQ(std::vector<uint32_t>({PORT, BUNDLE, PORTADDR, PROBE, MEMBER, ROUTE, COUNTER}),
              std::vector<uint32_t>(classes, classes + count));
    // The array belongs to the caller, who returns it to the component's allocator.
    QEB_Free_F(classes, __FILE__, __LINE__);
}

// What was handed out must stay readable while a worker still looks at it.
TEST_F(ClassTest, KeepsOldInformationWhenTheModelIsReadAgain)
{
    // The pointer has to be taken before the reset. As the old description is not released, the
    // new one cannot get the same address, which is why comparing pointers is enough.
    const MIM_CLASS_INFO *before = MIM_LIB_SearchClassInfoByCid(PORT);
    MIM_ResetMasterCache(nullptr);
    EXPECT_NE(before, MIM_LIB_SearchClassInfoByCid(PORT));
    EXPECT_STREQ("descr", before->pstField[2].acName);
}

TEST_F(ClassTest, PutsDefaultRecordsWhereTheyBelong)
{
    // The row of port0 gives an mtu of 9000. The row of port1 gives none, so reading it yields the
    // class default of 1500.
    EXPECT_EQ(9000u, MtuOf("port0"));
    EXPECT_EQ(1500u, MtuOf("port1"));
    std::vector<uint8_t> bytes = ReadPort("port1");
    // The view refers to the bytes and does not own them, so the vector has to stay alive beside
    // it.
    model::Row row(ClassOf(PORT), bytes.data());
    EXPECT_EQ(2u, row.Index());
    // Number returns the default for an unset field, so only IsSet tells a given value from a
    // default one. Here the description was given and the mtu was not.
    EXPECT_TRUE(row.IsSet(3) && !row.IsSet(2));
    EXPECT_STREQ("the second one", reinterpret_cast<const char *>(row.Value(ClassOf(PORT).pstField[2]).data()));

    // Applications see plain records.
    uint32_t info = NONE, mtu = 0;
    ASSERT_EQ(0u, PLT_StoreLoad((folder + "/baseinfo").c_str(), "info", &info));
    // One field is asked for, so a buffer of 4 bytes is enough for the answer.
    CMF_DB_FIELDS second{1, {1}};
    CMF_DB_RECBUF buffer{0, 1, 4, 0, reinterpret_cast<uint8_t *>(&mtu)};
    EXPECT_EQ(0u, CMF_DBSelectFirstRec(info, ClassOf(PORTVIEW).usTblId, nullptr, &second, &buffer));
    EXPECT_EQ(68u, mtu);
    // This database was loaded by the test under a name that TearDown does not know.
    CMF_TPC_DropDB("info", 1);
}

TEST_F(ClassTest, KeepsARecordThroughAllItsForms)
{
    // The same record is followed from single fields to a row, to its image and back to a row.
    model::NewRow row(ClassOf(ROUTE));
    const uint8_t hop[21] = {1, 2, 3, 4};
    ASSERT_TRUE(row.SetNumber(1, 7) && row.SetText(2, "fifteen letters") && row.Set(3, hop));
    // The field takes 15 letters, so the sixteenth makes the call fail instead of being cut off.
    EXPECT_FALSE(row.SetText(2, "sixteen letters!"));
    EXPECT_FALSE(row.Set(5, hop));
    row.SetIndex(12);
    // Nobody set the virtual system as such; it is the value of field 1.
    EXPECT_EQ(7u, row.View().Vs());

    std::vector<uint8_t> image(model::ImageLength(ClassOf(ROUTE)));
    model::WriteImage(row.View(), 7, image.data());
    std::vector<uint8_t> again = model::RowOfImage(ClassOf(ROUTE), image.data());
    // Given both ends of both ranges, std::equal also compares the lengths. The bytes include the
    // index 12, so that has to survive the image too.
    EXPECT_TRUE(std::equal(again.begin(), again.end(), row.Bytes().begin(), row.Bytes().end()));
}

TEST_F(ClassTest, RefusesAModelWithMistakes)
{
    const std::string version = "version 1 \"V1\"\n", port = "class 0x07F01F01 port\n 1 name str:31 key name\n";
    const struct {
        std::string text, complaint; // the complaint begins with the line
    } mistakes[] = {
        {port, "no file has a line version"},
        {version + port + "class 0x07F01F01 other\n 1 id u32 key", "4: a class with this identifier"},
        {version + "class 0x06A11001 port\n 1 id u32 key", "2: port: the identifier of a product's class"},
        {version + "class 0x07F01F01 aNameOfSixteenCh\n 1 id u32 key", "2: class IDENTIFIER NAME"},
        {version + "class 0x07F01F01 \"a port\"\n 1 id u32 key", "2: a port: a name has letters"},
        {version + "class 0x07F01F01 commit\n 1 id u32 key", "2: commit: the console has a command"},
        {version + "class 0x07F01F01 port\n 1 id u32", "2: port: an ordinary class needs a key"},
        {version + port + " 2 a str:40000\n 3 b str:40000", "2: port: its objects would be longer"},
        {version + port + " 3 mtu u32", "4: NUMBER NAME TYPE"},
        {version + port + " 2 mtu u32\n 3 mtu u16", "5: mtu: the class has two fields"},
        {version + port + " 2 \"the mtu\" u32", "4: the mtu: a name has letters"},
        {version + port + " 2 mtu u8 default=256", "4: unknown field word, or one that does not fit"},
        {version + port + " 2 mtu u8 min=10 max=5", "4: mtu: min is above max"},
        {version + port + " 2 mtu u8 default=9 max=5", "4: mtu: the default is not between"},
        {version + port + " 2 mtu u32 max=bits", "4: bits of what?"},
        {version + "class 0x07F01F01 port\n 1 name str:256 key", "3: name: a key or name has at most 255"},
        {version + port + " 2 other u32 ref=nothing", "4: other: refers to an unknown class"},
        {version + port + " 2 other u32 ref=port", "4: other: refers to its own class"},
        {version + port + " 2 vlan u32 ref=vlan\nclass 0x07F01F02 vlan\n 1 name str:9 key name\n 2 port u32 ref=port",
         "7: port: refers to its own class, or to one that refers back"},
        {version + "class 0x07F01F02 vlan\n 1 id u16 key\n" + port + " 2 vlan u32 ref=vlan",
         "6: vlan: refers to a class whose key is not one text"},
        {version + "class 0x07F01F02 vlan\n 1 id u16 key\n 2 label str:9 name\n" + port + " 2 vlan u32 ref=vlan",
         "7: vlan: refers to a class whose key is not one text"},
        {version + "class 0x07F01F02 vlan\n 1 vs u32 key vs\n 2 name str:9 key name\n" + port + " 2 vlan u32 ref=vlan",
         "7: vlan: refers to a class whose key is not one text"},
        {version + "class 0x07F01F02 vlan temp\n 1 name str:9 key name\n" + port + " 2 vlan u32 ref=vlan",
         "6: vlan: refers to a class that no file keeps"},
        {version + "class 0x07F01F01 port\n 1 name str:31 key name secret", "3: name: a key cannot be secret"},
        {version + port + " 2 mtu u32\nrow port 2=1500", "5: port: a row gives each field of the key"},
        {version + "internal\nclass 0x08140FD9 notdcnclass\n 1 class u32 key\nrow notdcnclass 1=0x07F00999",
         "5: notdcnclass: no class has this identifier"},
        {version + version + port, "2: this file has a version already"},
        {version + port + "row port 1=12345678901234567890123456789012", "4: the value does not fit"},
        {version + port + "row port 1=a\nrow port 1=b\nrow port 1=a", "6: this file has a row with the same key"},
        {version + port + " 2 mtu u16 min=68\nrow port 1=a 2=67", "5: port: a number is not between"},
        {version + port + "class 0x07F01F02 link\n 1 port u32 key ref=port\nrow port 1=a\nrow link 1=2",
         "7: link: refers to an object that no row makes"},
        {version + port + " 2 other u32\nrel port port.3 refuse", "5: port: no such field refers"},
        {version + port + " 2 other u32\nrel port port.2 refuse", "5: port: no such field refers"},
        {version + "class 0x07F01F01 \"port", "2: a quote without end"},
    };
    const std::string path = folder + "/wrong.model";
    const char *file = path.c_str();
    for (const auto &[text, complaint] : mistakes) {
        // The stream is a temporary, so the file is written and closed at the end of this
        // statement, before the model is read. Opening it also empties it of the previous case.
        std::ofstream(path) << text << '\n';
        // Each capture has to be ended within the same round, as a second one cannot start while
        // the first is active.
        testing::internal::CaptureStderr();
        EXPECT_EQ(PLT_ERR_ARGUMENT, PLT_DmMakeModel(&file, 1, folder.c_str())) << text;
        EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(complaint));
    }
}

// The component reads these tables by number and checks the length of what it gets.
TEST_F(ClassTest, HasTheComponentsOwnClasses)
{
    // A folder of its own keeps the new files apart from those the running board was loaded from.
    std::string own = folder + "/own";
    std::filesystem::create_directory(own);
    const char *files[] = {SourcePath("platform/model/component.model"),
                           SourcePath("tests/platform/model/data/sample.model")};
    ASSERT_EQ(0u, PLT_DmMakeModel(files, 2, own.c_str()));
    uint32_t info = NONE;
    ASSERT_EQ(0u, PLT_StoreLoad((own + "/baseinfo").c_str(), "info", &info));
    // Each pair is a class and the record length its table must have. A change of a field's type
    // or size in the component's model shows up here.
    const std::pair<uint32_t, uint32_t> lengths[] = {
        {0x0814A65A, 48},  {0x0814A77C, 40},   {0x0815A63F, 26},  {0x0815A67D, 6},  {0x0815A2FE, 4},
        {0x0815AF03, 638}, {0x095BA0F6, 2079}, {0x0815AF04, 132}, {0x0815B0E1, 45}, {0x0815B3B6, 10},
        {0x0D30A0F3, 36},  {0x0815B813, 46},   {0x0815B815, 7},   {0x0815B838, 11}, {0x0815B863, 24},
        {0x1815A08D, 266}, {0x0815B85B, 20},   {0x0C25BFA0, 4},   {0x1C25A0DA, 8},  {0x1815A233, 8}};
    for (auto [cid, length] : lengths) {
        CMF_DB_TBLINFO table{};
        EXPECT_EQ(0u, CMF_DBGetTblInfo(info, CMF_GetTabIdByClassId(cid), &table)) << std::hex << cid;
        EXPECT_EQ(length, table.uiRecLen) << std::hex << cid;
    }
    CMF_VS_CONTAINER container{};
    CMF_DB_RECBUF buffer{0, 1, sizeof container, 0, reinterpret_cast<uint8_t *>(&container)};
    // The record is read as a whole into the structure, so the model's fields must have the same
    // order and sizes as its members.
    ASSERT_EQ(0u, CMF_DBSelectFirstRec(info, 1626, nullptr, nullptr, &buffer));
    EXPECT_EQ(1u, container.uiStatus);
    CMF_TPC_DropDB("info", 1);

    uint32_t base = NONE;
    // The name differs from that of the running database, which is loaded at the same time.
    ASSERT_EQ(0u, PLT_StoreLoad((own + "/base_config.dat").c_str(), "own", &base));
    for (uint16_t table :
         {43, 45, 271, 730, 1281, 1283, 1626, 1874, 1875, 1876, 4057, 5397, 6169, 12168, 14766, 14973, 15475, 15476}) {
        CMF_DB_TBLINFO found{};
        EXPECT_EQ(0u, CMF_DBGetTblInfo(base, table, &found)) << table;
    }
    CMF_TPC_DropDB("own", 1);
}

TEST_F(ClassTest, OpensOnlyMarkedClassesWhileLocked)
{
    // Before a condition has been chosen, even a class without a mark is open.
    EXPECT_TRUE(MIM_ClassWhiteList_IsWhite(MIM_ClassWhiteList_GetInstance(), PORT));
    ASSERT_EQ(0u, MIM_ClassWhiteList_MakeReadyByCond(0, 6542, nullptr));
    // The instance is fetched again after each change of condition instead of being kept.
    MIM_WHITE_LIST *list = MIM_ClassWhiteList_GetInstance();
    EXPECT_TRUE(MIM_ClassWhiteList_IsWhite(list, BUNDLE) && MIM_ClassWhiteList_IsWhite(list, REBOOT));
    EXPECT_FALSE(MIM_ClassWhiteList_IsWhite(list, PORT));
    // A new condition replaces the former set and does not add to it, so BUNDLE is closed now.
    ASSERT_EQ(0u, MIM_ClassWhiteList_MakeReadyByCond(1, 12942, nullptr)); // nothing is marked for it
    EXPECT_FALSE(MIM_ClassWhiteList_IsWhite(MIM_ClassWhiteList_GetInstance(), BUNDLE));
    // Switched off, the list is no longer handed out at all, so callers get a null pointer.
    MIM_ClassWhiteList_SetEnableState(MIM_ClassWhiteList_GetInstance(), 0);
    EXPECT_EQ(nullptr, MIM_ClassWhiteList_GetInstance());
}

} // namespace
