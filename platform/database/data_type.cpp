// Data types: what they are stored as, which values they take, and values as text.
#include <arpa/inet.h>

#include <charconv>
#include <cinttypes>
#include <map>
#include <mutex>
#include <string>

#include "platform/database/database.h"
#include "platform/database/file.h"
#include "platform/system/system.h"

namespace
{

// The database types that values of a data type are stored as.
enum Stored : uint32_t { TEXT = 7, BLOCK = 8, U8 = 9, U16 = 10, U32 = 11, IPV4 = 16, IPV6 = 22, DATE_TIME = 24 };
// A block that has a form of its own: an address of either family.
constexpr uint32_t ADDRESS = 0x100 | BLOCK, DATABASE_TYPE = 0xFF;

struct Type {
    // One of Stored, ADDRESS, or the number that a package's record gives. 0 cannot be used, since
    // Find returns it for an unknown type.
    uint32_t stored;
    std::string package; // empty: built in
};

// The list is filled once by the component and by packages; without that no type is known.
struct Types {
    std::mutex mutex;
    std::map<uint32_t, Type> known;
    // Gives the number itself and not a reference into the map, so the result stays good when a
    // package's types are removed after the lock is released.
    uint32_t Find(uint32_t type)
    {
        std::lock_guard lock(mutex);
        auto at = known.find(type);
        return at == known.end() ? 0 : at->second.stored;
    }
    void Add(uint32_t type, uint32_t stored, const std::string &package = {})
    {
        std::lock_guard lock(mutex);
        // The first entry for a number wins. A package cannot change a type that is already known,
        // and filling the list twice does no harm.
        known.try_emplace(type, Type{stored, package});
    }
};
Types &TheTypes()
{
    static Types types;
    return types;
}

// Packed to 7 bytes; with the usual padding it would have 8. LengthOf compares this size with the
// length of values from outside, and the bytes are copied as they are.
struct __attribute__((packed)) DateTime {
    uint16_t year;
    uint8_t month, day, hour, minute, second;
};

// 21 bytes: the IPv4 address at 0, the IPv6 address at 4 and the flag at 20. Parse puts the same
// form together by hand, so the two must change together.
struct __attribute__((packed)) Address {
    uint32_t ipv4; // host order, as everywhere
    uint8_t ipv6[16], isIpv6;
};

// Bytes of a value; 0: any number.
uint32_t LengthOf(uint32_t stored)
{
    // Text and blocks have no fixed length and give 0, as does an unknown type. Callers therefore
    // test `stored` itself for 0 as well.
    switch (stored) {
    case U8:
        return 1;
    case U16:
        return 2;
    case U32:
    case IPV4:
        return 4;
    case IPV6:
        return 16;
    case DATE_TIME:
        return sizeof(DateTime);
    case ADDRESS:
        return sizeof(Address);
    default:
        return 0;
    }
}

bool IsMoment(const DateTime &time)
{
    static constexpr uint8_t DAYS[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    // The month is checked before it serves as an index into DAYS.
    if (!time.year || time.month < 1 || time.month > 12)
        return false;
    bool leap = time.year % 4 == 0 && (time.year % 100 != 0 || time.year % 400 == 0);
    // February gets one more day in a leap year: 29 in 2000 and 2024, but 28 in 1900, which 100
    // divides and 400 does not.
    int days = DAYS[time.month - 1] + (leap && time.month == 2);
    return time.day >= 1 && time.day <= days && time.hour < 24 && time.minute < 60 && time.second < 60;
}

// Expects a length that already fits the type, as the numbers are copied into 4 bytes and the
// fixed forms are read whole. SYS_DataType_FormatOut checks that. The value may lie at any
// address, hence the copies instead of casts.
std::string Format(uint32_t stored, const uint8_t *value, uint32_t length)
{
    char text[64] = "";
    uint32_t number = 0;
    DateTime time;
    switch (stored) {
    case TEXT:
        return {reinterpret_cast<const char *>(value), strnlen(reinterpret_cast<const char *>(value), length)};
    case U8:
    case U16:
    case U32:
        memcpy(&number, value, length);
        return std::to_string(number);
    case IPV4:
        memcpy(&number, value, length);
        // The value is kept in host order, but inet_ntop wants network order: 0x0a000001 has to
        // come out as 10.0.0.1.
        number = htonl(number);
        inet_ntop(AF_INET, &number, text, sizeof text);
        return text;
    case IPV6:
        inet_ntop(AF_INET6, value, text, sizeof text);
        return text;
    case ADDRESS:
        return value[offsetof(Address, isIpv6)] ? Format(IPV6, value + offsetof(Address, ipv6), 16)
                                                : Format(IPV4, value, 4);
    case DATE_TIME:
        memcpy(&time, value, sizeof time);
        snprintf(text, sizeof text, "%04u-%02u-%02u %02u:%02u:%02u", time.year, time.month, time.day, time.hour,
                 time.minute, time.second);
        return text;
    default: {
        std::string hex;
        for (uint32_t i = 0; i < length; ++i) {
            snprintf(text, sizeof text, "%02x", value[i]);
            hex += text;
        }
        return hex;
    }
    }
}

// The value's bytes; empty for a text that gives none.
std::string Parse(uint32_t stored, const std::string &text)
{
    const char *end = text.data() + text.size();
    uint32_t length = LengthOf(stored), number = 0;
    char address[16], rest;
    DateTime time;
    unsigned part[6];
    switch (stored) {
    case TEXT:
        // The zero belongs to the value, so even an empty text gives one byte and is not mistaken
        // for a failure.
        return text + '\0';
    case U8:
    case U16:
    case U32: {
        auto [stop, error] = std::from_chars(text.data(), end, number);
        // Nothing may be left above the type's bytes: for a U8, 256 >> 8 is 1 and is refused. Four
        // bytes are left out of the test because the number has no more than 32 bits, and shifting
        // by all of them is undefined.
        bool fits = error == std::errc() && stop == end && (length == 4 || number >> (8 * length) == 0);
        return fits ? std::string(reinterpret_cast<char *>(&number), length) : std::string();
    }
    case IPV4:
        if (inet_pton(AF_INET, text.c_str(), &number) != 1)
            return {};
        number = ntohl(number);
        return {reinterpret_cast<char *>(&number), sizeof number};
    case IPV6:
        return inet_pton(AF_INET6, text.c_str(), address) == 1 ? std::string(address, sizeof address) : std::string();
    case ADDRESS: {
        const std::string ipv4 = Parse(IPV4, text), ipv6 = Parse(IPV6, text);
        if (ipv4.empty() && ipv6.empty())
            return {};
        // Both forms fill the 21 bytes of Address: 4 bytes and 17 zeros, whose last one is the
        // flag, or 4 zeros, 16 bytes and a flag of 1.
        return ipv6.empty() ? ipv4 + std::string(17, '\0') : std::string(4, '\0') + ipv6 + '\1';
    }
    case DATE_TIME:
        // The last %c is there to fail: anything after the seconds is read into `rest` and makes
        // the count 7 instead of 6.
        if (sscanf(text.c_str(), "%4u-%2u-%2u %2u:%2u:%2u%c", &part[0], &part[1], &part[2], &part[3], &part[4],
                   &part[5], &rest) != 6)
            return {};
        time = {static_cast<uint16_t>(part[0]), static_cast<uint8_t>(part[1]), static_cast<uint8_t>(part[2]),
                static_cast<uint8_t>(part[3]),  static_cast<uint8_t>(part[4]), static_cast<uint8_t>(part[5])};
        return IsMoment(time) ? std::string(reinterpret_cast<char *>(&time), sizeof time) : std::string();
    // Blocks end here, as do unknown types. A block can be written as text by Format but not read
    // back from it.
    default:
        return {};
    }
}

// A new block with these bytes, which SYS_DataTypeFree takes back.
void *Block(const std::string &bytes)
{
    void *block = CMF_MallocInit(nullptr, static_cast<uint32_t>(bytes.size()), __FILE__, __LINE__);
    if (block)
        memcpy(block, bytes.data(), bytes.size());
    return block;
}

} // namespace

uint32_t SYS_InitDataType(void)
{
    static constexpr struct {
        // The first number is a data type, the second the database type that holds it. These are
        // two separate numberings, even where they coincide as for 22.
        uint32_t type, stored;
    } BUILT_IN[] = {{2, U8},         {4, U16},   {6, U32},   {13, U32},  {29, U32},   {31, U32},     {32, U32},
                    {17, DATE_TIME}, {21, IPV4}, {22, IPV6}, {25, TEXT}, {26, BLOCK}, {38, ADDRESS}, {277, DATE_TIME}};
    for (const auto &type : BUILT_IN)
        TheTypes().Add(type.type, type.stored);
    return 0;
}

uint32_t SYS_RegisterDBExtendDataType(void)
{
    static constexpr struct {
        uint32_t type, stored;
    } EXTENDED[] = {{32, TEXT}, {33, TEXT}, {34, BLOCK}, {35, TEXT}, {36, BLOCK}};
    // Added to each number in the list, so the first entry becomes type 7936, stored as text.
    constexpr uint32_t FIRST = 7904;
    for (const auto &type : EXTENDED)
        TheTypes().Add(FIRST + type.type, type.stored);
    return 0;
}

// The types of a package are the records {number, stored as} of its table "datatype".
uint32_t SYS_Drm_InitDataTypeByPkgName(const char *pcPkgName, const char *pcPath)
{
    using namespace database;
    if (!pcPkgName || !pcPath)
        return PLT_ERR_NULL;
    std::string file = std::string(pcPath) + "/master.dat";
    // A package without this file has no types to add, which is no error.
    if (!KEL_VFS_IsFileExist(file.c_str()))
        return 0;
    return Guarded(PLT_DB_NONE, [&](Store &) -> uint32_t {
        Content content;
        if (uint32_t ret = LoadFile(file.c_str(), false, content))
            return ret;
        for (const auto &[id, table] : content.tables) {
            uint32_t record[2];
            // The length is checked as well as the name, because the records are copied as two
            // 32-bit numbers and must have exactly 8 bytes.
            if (table.layout->name != "datatype" || table.layout->length != sizeof record)
                continue;
            for (Tree<Row>::Cursor at(table.rows.byKey); at.Get(); at.Next()) {
                memcpy(record, at.Get()->Data(), sizeof record);
                TheTypes().Add(record[0], record[1], pcPkgName);
            }
        }
        return 0;
    });
}

uint32_t SYS_Drm_FinalizeDataTypeByPkgName(const char *pcPkgName)
{
    if (!pcPkgName)
        return PLT_ERR_NULL;
    Types &types = TheTypes();
    // Takes the lock itself, as it works on the map directly. Find and Add must not be called
    // while it is held: the mutex cannot be locked twice by one thread.
    std::lock_guard lock(types.mutex);
    std::erase_if(types.known, [&](const auto &entry) { return entry.second.package == pcPkgName; });
    return 0;
}

uint32_t SYS_GetDBTypeByQebDataType(uint32_t uiDataType, uint32_t *puiDbType)
{
    if (!puiDbType)
        return PLT_ERR_NULL;
    uint32_t stored = TheTypes().Find(uiDataType);
    // The mask that follows takes off the mark of ADDRESS: 0x108 becomes 8, so callers see an
    // ordinary block.
    if (!stored)
        return PLT_ERR_NOT_FOUND;
    *puiDbType = stored & DATABASE_TYPE;
    return 0;
}

uint32_t SYS_DataType_Check(uint32_t uiDataType, const void *pvValue, uint32_t uiLen)
{
    if (!pvValue)
        return PLT_ERR_NULL;
    uint32_t stored = TheTypes().Find(uiDataType), length = LengthOf(stored);
    // A fixed length must match exactly, a text must have its zero within uiLen, and a block may
    // have any length. For a date this also ensures that the copy below finds its 7 bytes.
    if (!stored || (length && length != uiLen) || (stored == TEXT && !memchr(pvValue, 0, uiLen)))
        return PLT_ERR_ARGUMENT;
    DateTime time;
    if (stored == DATE_TIME)
        memcpy(&time, pvValue, sizeof time);
    return stored != DATE_TIME || IsMoment(time) ? 0 : PLT_ERR_ARGUMENT;
}

uint32_t SYS_DataType_FormatIn(const uint32_t *, uint32_t uiDataType, const char *pcText, uint32_t *puiLen,
                               void **ppvValue)
{
    if (!pcText || !puiLen || !ppvValue)
        return PLT_ERR_NULL;
    // An unknown type is found as 0, for which Parse gives nothing, so it ends in the same error
    // as a wrong text. The outputs are written only on success, and the length of a text includes
    // its zero.
    std::string value = Parse(TheTypes().Find(uiDataType), pcText);
    if (value.empty())
        return PLT_ERR_ARGUMENT;
    void *block = Block(value);
    if (!block)
        return PLT_ERR_MEMORY;
    *puiLen = static_cast<uint32_t>(value.size());
    *ppvValue = block;
    return 0;
}

uint32_t SYS_DataType_FormatOut(void *, uint32_t uiDataType, const void *pvValue, uint32_t uiLen, char **ppcText)
{
    if (!pvValue || !ppcText)
        return PLT_ERR_NULL;
    uint32_t stored = TheTypes().Find(uiDataType), length = LengthOf(stored);
    if (!stored || (length && length != uiLen))
        return PLT_ERR_ARGUMENT;
    // The added zero ends the string for the caller and also keeps the block from being empty when
    // the text is. The caller gives it back with SYS_DataTypeFree.
    void *block = Block(Format(stored, static_cast<const uint8_t *>(pvValue), uiLen) + '\0');
    if (!block)
        return PLT_ERR_MEMORY;
    *ppcText = static_cast<char *>(block);
    return 0;
}

void SYS_DataTypeFree(void *pvBlock)
{
    if (pvBlock)
        QEB_Free_F(pvBlock, __FILE__, __LINE__);
}
