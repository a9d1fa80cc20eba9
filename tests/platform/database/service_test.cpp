// Services around the store: data types, signatures, packages, the text form of a database,
// and the files that a board starts from.
#include <sstream>

#include "fixture.h"
#include "platform/database/cfgdb/board_data.h"
#include "platform/database/cfgdb/text.h"
#include "platform/model/model.h"

namespace
{

using ServiceTest = DatabaseTest;

// The text of each accepted value must come back unchanged, so the cases are written in the very
// form that FormatOut gives.
TEST_F(ServiceTest, DataTypesGoToTextAndBack)
{
    SYS_InitDataType();
    // 255 fits into the one byte of type 2 and 256 does not. "a text" takes 7 bytes with its
    // terminator, and type 38 takes 21 for either kind of address. 2024 is a leap year and 2023 is
    // not, so just one of the two 29ths of February is accepted.
    struct {
        uint32_t type;
        const char *text;
        uint32_t length; // 0: refused
    } cases[] = {
        {2, "255", 1},
        {2, "256", 0},
        {4, "65535", 2},
        {6, "4294967295", 4},
        {6, "-1", 0},
        {6, "12x", 0},
        {21, "10.1.2.3", 4},
        {21, "10.1.2", 0},
        {22, "2001:db8::1", 16},
        {38, "10.1.2.3", 21},
        {38, "2001:db8::1", 21},
        {25, "a text", 7},
        {17, "2024-02-29 23:59:59", 7},
        {17, "2023-02-29 00:00:00", 0},
        {17, "2024-01-01 24:00:00", 0},
        {999, "1", 0},
    };
    for (const auto &test : cases) {
        void *value = nullptr;
        uint32_t length = 0;
        uint32_t ret = SYS_DataType_FormatIn(nullptr, test.type, test.text, &length, &value);
        // A wrong answer ends the test here, before value is used.
        ASSERT_EQ(test.length == 0, ret != 0) << test.text;
        EXPECT_EQ(test.length, length) << test.text;
        if (ret)
            continue;
        char *text = nullptr;
        EXPECT_EQ(0u, SYS_DataType_Check(test.type, value, length));
        EXPECT_EQ(0u, SYS_DataType_FormatOut(nullptr, test.type, value, length, &text));
        EXPECT_STREQ(test.text, text);
        SYS_DataTypeFree(text);
        SYS_DataTypeFree(value);
    }
    // The address is a number in the machine's own byte order: 0x0A is 10, followed by 1, 2 and 3.
    uint32_t host = 0x0A010203;
    char *text = nullptr;
    ASSERT_EQ(0u, SYS_DataType_FormatOut(nullptr, 21, &host, sizeof host, &text));
    EXPECT_STREQ("10.1.2.3", text);
    SYS_DataTypeFree(text);
}

TEST_F(ServiceTest, SignatureBelongsToTheFileAndTheKey)
{
    char root[256], file[256], folder[256];
    QEB_GetCommonRootPath(root, sizeof root);
    // The verification is given no key, so the public one has to lie below the common root, as
    // data/paf.pub.
    std::string paf = Path("paf.dat"), key = Path("key.pem"), pub = std::string(root) + "/data/paf.pub";
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, paf.c_str()));
    EXPECT_NE(0u, MIM_PAF_VerifyCodeSignature(paf.c_str(), 5)); // neither signature nor key
    // Nothing has written key.pem so far: signing has to create the key itself, and it puts the
    // signature beside the file as paf.dat.sig.
    ASSERT_EQ(0u, PLT_SignFile(paf.c_str(), key.c_str(), pub.c_str()));
    EXPECT_EQ(0u, MIM_PAF_VerifyCodeSignature(paf.c_str(), 5));
    // The private key must be readable and writable for its owner and for nobody else.
    EXPECT_EQ(std::filesystem::perms::owner_read | std::filesystem::perms::owner_write,
              std::filesystem::status(key).permissions());

    // The package carries the signature beside the file, so that the unpacked copy can be verified
    // in a different folder with the same public key.
    std::filesystem::create_directory(Path("pack"));
    std::filesystem::copy(paf, Path("pack/paf.dat"));
    std::filesystem::copy(paf + ".sig", Path("pack/paf.dat.sig"));
    ASSERT_EQ(0u, KEL_VFS_Zip(Path("pack").c_str(), Path("product.bin.zip").c_str()));
    ASSERT_EQ(0u, MIM_PAF_GetCorrectPafFilePath(Path("product.bin.zip").c_str(), file, folder));
    EXPECT_EQ(0u, MIM_PAF_VerifyCodeSignature(file, 5));
    EXPECT_EQ(0u, MIM_PAF_DeleteTmpPafDir(folder));
    EXPECT_FALSE(KEL_VFS_IsFileExist(file));
    EXPECT_NE(0u, MIM_PAF_DeleteTmpPafDir(strFolder.c_str())); // none of the temporary folders
    EXPECT_TRUE(std::filesystem::exists(paf));

    // One more record changes the saved bytes, while paf.dat.sig is still the signature of the
    // earlier ones.
    Insert(MakePort(1, "p1"));
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, paf.c_str()));
    EXPECT_EQ(0x00801FDFu, MIM_PAF_VerifyCodeSignature(paf.c_str(), 5));
    // This signature fits the new bytes but was not made with the key that belongs to paf.pub, so
    // the error stays the same.
    ASSERT_EQ(0u, PLT_SignFile(paf.c_str(), nullptr, nullptr)); // by somebody else
    EXPECT_EQ(0x00801FDFu, MIM_PAF_VerifyCodeSignature(paf.c_str(), 5));
}

TEST_F(ServiceTest, TextFormHoldsEverything)
{
    // The comparison below is exact, so this has to look just as WriteText writes it. The first
    // name fills its field: say "hi" #1 has 11 characters once the escapes are gone. The second
    // record has the largest u32 and s16 and an empty name.
    std::string text = "description 40\n"
                       "describe 0 block:32 0100000007000000000000000000000000000000000000000000000000000000\n"
                       "fixed 0 block:32 0000000053504300000000000000000000000000000000000000000000000000\n"
                       "\ntable 3 values max=9\n"
                       "field id u32 default=5\nfield name text:11\nfield level s16\nfield raw block:3\n"
                       "index key unique id\nindex byname name level\n"
                       "record 7 \"say \\\"hi\\\" #1\" -2 010203\n"
                       "record 4294967295 \"\" 32767 000000\n"
                       "\ntable 9 scratch temporary\nfield id u64\nrecord 1\n";
    database::Content content;
    std::istringstream in(text);
    std::string error;
    ASSERT_TRUE(database::ReadText(in, content, error)) << error;
    std::ostringstream out;
    database::WriteText(content, out);
    EXPECT_EQ(text, out.str());

    struct {
        const char *text, *error;
    } mistakes[] = {
        {"table 3 t\nfield a u8\nrecord 256\n", "line 3: 256 is too large"},
        {"table 3 t\nfield a u8\nrecord 1 2\n", "line 3: the table has 1 fields"},
        {"table 3 t\nfield a u8\nindex k unique b\n", "line 3: unknown field b"},
        {"describe 0 u32 1\n", "line 1: beyond the description's end"},
        {"record 1\n", "line 1: a record without a table"},
        {"table 3 t\nfield a text:2\nrecord \"abc\"\n", "line 3: \"abc\" is too long"},
    };
    for (const auto &mistake : mistakes) {
        database::Content nothing;
        std::istringstream wrong(mistake.text);
        EXPECT_FALSE(database::ReadText(wrong, nothing, error));
        EXPECT_EQ(mistake.error, error);
    }
}

TEST_F(ServiceTest, TableCrcNeverWritesBeyondItsBuffer)
{
    for (uint32_t id : {1u, 2u, 3u})
        Insert(MakePort(id, "p"));
    // The fourth element is a guard behind the checksums of the three records.
    uint16_t crc[4] = {0, 0, 0, 0xEEEE};
    // 4 bytes have room for two of the three 16-bit checksums. The call must fail as a whole and
    // not even fill crc[0].
    CMF_DB_TBLCRC table{0, 4, 0, 0, crc};
    EXPECT_NE(0u, CMF_TPC_GetTableCRC(uiDbId, PORT, 3, 255, &table));
    EXPECT_EQ(0, crc[0]);
    table.uiBufLen = 6;
    EXPECT_EQ(0u, CMF_TPC_GetTableCRC(uiDbId, PORT, 3, 255, &table));
    EXPECT_EQ(3u, table.uiRecNum);
    EXPECT_EQ(0xEEEE, crc[3]);
    // crc[1] belongs to record 2, the second in key order.
    uint16_t before = table.usTblCrc, record = crc[1];
    CMF_DB_CONDS second = WhereId(2);
    // Record 2 comes back under the same key with level 1 instead of 0, so its own checksum and
    // that of the table must both change.
    CMF_TPC_DeleteRec(PLT_DB_NONE, uiDbId, PORT, &second, nullptr);
    Insert(MakePort(2, "p", 1));
    CMF_TPC_GetTableCRC(uiDbId, PORT, 3, 255, &table);
    EXPECT_NE(before, table.usTblCrc);
    EXPECT_NE(record, crc[1]);
}

} // namespace
