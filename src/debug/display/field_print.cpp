/*
 * Turns one database field value into text in a column of limited size. CFG_DBG_FormatRecStr is
 * the way in: it picks out the eight-word lists by field name, otherwise checks the data type,
 * limits the column to what the stored field can fill and calls the printer from the table. Most
 * printers go through CheckArguments and then Column::Put, which cuts the text and reports its
 * length; the BCD printer writes its digits itself. Nothing is kept between calls.
 */
#include "debug/display/field_print.h"

#include <algorithm>

#include "frame/failure.h"

namespace
{

// Row 0 of the table, named because its column limit is counted in digits, two to a byte.
constexpr uint32_t TYPE_BCD = 0;
// A larger column still gets no more than 255 digits, and the terminator then follows them.
constexpr uint32_t MAX_DIGITS = 255;
// Eight words make 32 bytes, the least a field must store to be printed as such a list.
constexpr uint32_t VS_LIST_WORDS = 8;

// Where a value goes: cut to its size, with the length reported.
struct Column {
    char *szOut;
    uint16_t usSize;
    // Receives the characters really written, without the terminator.
    uint32_t *puiLen;

    // The format must fit the types of the values, as for printf.
    template <class... Value> uint32_t Put(const char *szFormat, Value... value) const
    {
        // snprintf returns the length the whole text would have had, hence the cut below. With
        // usSize 8, a text of 10 characters is stored as 7 and a terminator, and min(10, 7)
        // reports 7. With usSize 0 nothing is written, not even a terminator, and the length is 0;
        // the same length is reported when snprintf fails.
        const int iLen = usSize ? snprintf(szOut, usSize, szFormat, value...) : 0;
        *puiLen = iLen <= 0 ? 0 : std::min<uint32_t>(static_cast<uint32_t>(iLen), usSize - 1u);
        return CFG_OK;
    }
};

// The default location is taken where the call is written. PutNumber and PutText take one of their
// own and pass it on, so a failure is reported for the printer and not for the helper. A column
// size of 0 is accepted here and handled in Put.
uint32_t CheckArguments(const Column &column, const void *pvValue,
                        std::source_location at = std::source_location::current())
{
    return column.szOut && column.puiLen && pvValue ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "FldValue", at);
}

// The value may lie anywhere in a record.
template <class T> T Load(const void *pvValue)
{
    T value;
    // A cast pointer would need the alignment of T, which a field in a record need not have; the
    // copy works at any address.
    memcpy(&value, pvValue, sizeof(value));
    return value;
}

// Signed values are widened with their sign.
template <class T, class Shown = uint32_t>
uint32_t PutNumber(const Column &column, const void *pvValue, const char *szFormat,
                   std::source_location at = std::source_location::current())
{
    if (uint32_t uiRet = CheckArguments(column, pvValue, at))
        return uiRet;
    // T is the stored type and Shown the printed one, which must match the format. An int8_t of -1
    // becomes 0xffffffff as uint32_t, while a uint8_t of 0xFF stays 0xff.
    return column.Put(szFormat, static_cast<Shown>(Load<T>(pvValue)));
}

// For types shown by a fixed text. The value is not read, yet a null one still fails like in the
// other printers.
uint32_t PutText(const Column &column, const void *pvValue, const char *szText,
                 std::source_location at = std::source_location::current())
{
    if (uint32_t uiRet = CheckArguments(column, pvValue, at))
        return uiRet;
    return column.Put("%s", szText);
}

bool IsVsList(const CMF_DB_FIELD &stField)
{
    // The stored length is tested because the caller copies all eight words. The comparison is
    // bounded by the name array, so a name that fills it needs no terminator, and a longer name
    // that merely begins alike does not match.
    return stField.usStoredLen >= VS_LIST_WORDS * sizeof(uint32_t) &&
           (strncmp(stField.acName, "affectvslist", sizeof(stField.acName)) == 0 ||
            strncmp(stField.acName, "vsconfigidlist", sizeof(stField.acName)) == 0);
}

// No printer reads beyond what the record holds: it stops when its column is full.
uint32_t ReadableSize(uint32_t uiDataType, uint32_t uiSize, const CMF_DB_FIELD &stField)
{
    // A field of 4 bytes holds at most 8 digits, so a column of 20 is cut to 8 and the printer
    // stops after the fourth byte.
    if (uiDataType == TYPE_BCD)
        return std::min<uint32_t>(uiSize, stField.usStoredLen * 2u);
    // The string printer reads at most one character less than its column, hence the extra 1: 20
    // stored bytes give a column of 21 and 20 characters read. Comparing the function covers every
    // data type mapped to it. The type must already be known to lie within the table.
    if (g_astCfgDbgPrintFldValue[uiDataType].pfn == CFG_DBG_PrintFldValueOfString)
        return std::min<uint32_t>(uiSize, stField.usStoredLen + 1u);
    return uiSize;
}

} // namespace

// The data type is used directly as the index and uiDataType is not searched for, so row n must
// stay the row of type n. Types without a printer need a row too, or the later ones would shift.
const CFG_DBG_PRINT_VALUE_ROW g_astCfgDbgPrintFldValue[37] = {
    {0, CFG_DBG_PrintFldValueOfBCD},         {1, CFG_DBG_PrintFldValueOfNotSupport},
    {2, CFG_DBG_PrintFldValueOfNotSupport},  {3, CFG_DBG_PrintFldValueOfNotSupport},
    {4, CFG_DBG_PrintFldValueOfNotSupport},  {5, CFG_DBG_PrintFldValueOfNotSupport},
    {6, CFG_DBG_PrintFldValueOfTime},        {7, CFG_DBG_PrintFldValueOfString},
    {8, CFG_DBG_PrintFldValueOfBlock},       {9, CFG_DBG_PrintFldValueOfUint8},
    {10, CFG_DBG_PrintFldValueOfUint16},     {11, CFG_DBG_PrintFldValueOfUint32},
    {12, CFG_DBG_PrintFldValueOfSint8},      {13, CFG_DBG_PrintFldValueOfSint16},
    {14, CFG_DBG_PrintFldValueOfSint32},     {15, CFG_DBG_PrintFldValueOfDate},
    {16, CFG_DBG_PrintFldValueOfIpAddr},     {17, CFG_DBG_PrintFldValueOfMacAddr},
    {18, CFG_DBG_PrintFldValueOfNotSupport}, {19, CFG_DBG_PrintFldValueOfInt64},
    {20, CFG_DBG_PrintFldValueOfUint64},     {21, CFG_DBG_PrintFldValueOfIpv4Prefix},
    {22, CFG_DBG_PrintFldValueOfIpv6},       {23, CFG_DBG_PrintFldValueOfIpv6Prefix},
    {24, CFG_DBG_PrintFldValueOfDatetime},   {25, CFG_DBG_PrintFldValueOfTimezone},
    {26, CFG_DBG_PrintFldValueOfString},     {27, CFG_DBG_PrintFldValueOfNotSupport},
    {28, CFG_DBG_PrintFldValueOfNotSupport}, {29, CFG_DBG_PrintFldValueOfNotSupport},
    {30, CFG_DBG_PrintFldValueOfNotSupport}, {31, CFG_DBG_PrintFldValueOfNotSupport},
    {32, CFG_DBG_PrintFldValueOfString},     {33, CFG_DBG_PrintFldValueOfString},
    {34, CFG_DBG_PrintFldValueOfNotSupport}, {35, CFG_DBG_PrintFldValueOfString},
    {36, CFG_DBG_PrintFldValueOfNotSupport},
};

// Lets a caller bound its own index into the table; a null pointer is ignored.
void CFG_DBG_GetPrintFldValueSize(uint32_t *puiNum)
{
    if (puiNum)
        *puiNum = std::size(g_astCfgDbgPrintFldValue);
}

// Two digits in each byte, the high half first; the first half byte that is no digit ends them.
uint32_t CFG_DBG_PrintFldValueOfBCD(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    if (uint32_t uiRet = CheckArguments({szOut, usSize, puiLen}, pvValue))
        return uiRet;
    const auto *pucValue = static_cast<const uint8_t *>(pvValue);
    const uint32_t uiMax = std::min<uint32_t>(usSize, MAX_DIGITS);
    uint32_t uiNum = 0;
    for (; uiNum < uiMax; ++uiNum) {
        // Even positions take the high half and odd ones the low half. The bytes 0x12 0x3F give 1,
        // 2 and 3, and then 0xF ends the number with length 3.
        const uint8_t ucDigit = uiNum % 2 ? pucValue[uiNum / 2] & 0x0F : pucValue[uiNum / 2] >> 4;
        if (ucDigit > 9)
            break;
        szOut[uiNum] = static_cast<char>('0' + ucDigit);
    }
    // When the digits fill the whole column there is no room for a terminator and none is written,
    // so the end is known from the length alone.
    if (uiNum < usSize)
        szOut[uiNum] = '\0';
    *puiLen = uiNum;
    return CFG_OK;
}

uint32_t CFG_DBG_PrintFldValueOfNotSupport(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    return PutText({szOut, usSize, puiLen}, pvValue, "not support");
}

uint32_t CFG_DBG_PrintFldValueOfTime(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    const Column column{szOut, usSize, puiLen};
    if (uint32_t uiRet = CheckArguments(column, pvValue))
        return uiRet;
    const auto *pucTime = static_cast<const uint8_t *>(pvValue);
    // Reads three bytes. Numbers are padded on the right to two places: 7, 5, 30 gives "7 :5 :30".
    return column.Put("%-2u:%-2u:%-2u", pucTime[0], pucTime[1], pucTime[2]);
}

uint32_t CFG_DBG_PrintFldValueOfString(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    const Column column{szOut, usSize, puiLen};
    if (uint32_t uiRet = CheckArguments(column, pvValue))
        return uiRet;
    // The precision keeps the read within usSize - 1 characters, so the value needs no terminator;
    // an earlier one ends the text.
    return column.Put("%.*s", usSize ? usSize - 1 : 0, static_cast<const char *>(pvValue));
}

uint32_t CFG_DBG_PrintFldValueOfBlock(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    // Shows just the first four bytes of the block, read as one number in the machine's byte
    // order.
    return PutNumber<uint32_t>({szOut, usSize, puiLen}, pvValue, "0x%-8x");
}

uint32_t CFG_DBG_PrintFldValueOfUint8(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    // The width pads on the right with spaces and adds no leading zeros: 5 gives "0x5 ".
    return PutNumber<uint8_t>({szOut, usSize, puiLen}, pvValue, "0x%-2x");
}

uint32_t CFG_DBG_PrintFldValueOfUint16(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    return PutNumber<uint16_t>({szOut, usSize, puiLen}, pvValue, "0x%-4x");
}

uint32_t CFG_DBG_PrintFldValueOfUint32(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    return PutNumber<uint32_t>({szOut, usSize, puiLen}, pvValue, "0x%-8x");
}

uint32_t CFG_DBG_PrintFldValueOfSint8(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    // The width is only a minimum: -1 is widened to 32 bits and takes eight digits, while 5 still
    // gives "0x5 ".
    return PutNumber<int8_t>({szOut, usSize, puiLen}, pvValue, "0x%-2x");
}

uint32_t CFG_DBG_PrintFldValueOfSint16(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    // As with the 8-bit type, a negative value shows its widened form: -2 gives 0xfffffffe.
    return PutNumber<int16_t>({szOut, usSize, puiLen}, pvValue, "0x%-4x");
}

uint32_t CFG_DBG_PrintFldValueOfSint32(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    return PutNumber<int32_t>({szOut, usSize, puiLen}, pvValue, "0x%-8x");
}

uint32_t CFG_DBG_PrintFldValueOfDate(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    const Column column{szOut, usSize, puiLen};
    if (uint32_t uiRet = CheckArguments(column, pvValue))
        return uiRet;
    const auto *pucDate = static_cast<const uint8_t *>(pvValue);
    // A 16-bit number in the machine's byte order, then two single bytes: 2024, 3, 9 gives "2024/3
    // /9 ".
    return column.Put("%-4d/%-2d/%-2d", Load<uint16_t>(pucDate), pucDate[2], pucDate[3]);
}

uint32_t CFG_DBG_PrintFldValueOfIpAddr(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    // Printed as one number, not in dotted form: a stored value of 0x0A000001 gives "0xa000001 ".
    return PutNumber<uint32_t>({szOut, usSize, puiLen}, pvValue, "0x%-8x");
}

uint32_t CFG_DBG_PrintFldValueOfMacAddr(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    const Column column{szOut, usSize, puiLen};
    if (uint32_t uiRet = CheckArguments(column, pvValue))
        return uiRet;
    const auto *pucMac = static_cast<const uint8_t *>(pvValue);
    // Bytes go out in memory order with leading zeros, so the full text is always 14 characters.
    return column.Put("0x%02x%02x%02x%02x%02x%02x", pucMac[0], pucMac[1], pucMac[2], pucMac[3], pucMac[4], pucMac[5]);
}

uint32_t CFG_DBG_PrintFldValueOfInt64(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    // The wider Shown type is needed to match %llx and to keep the upper half; the default
    // uint32_t would drop it.
    return PutNumber<int64_t, unsigned long long>({szOut, usSize, puiLen}, pvValue, "0x%llx");
}

uint32_t CFG_DBG_PrintFldValueOfUint64(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    return PutNumber<uint64_t, unsigned long long>({szOut, usSize, puiLen}, pvValue, "0x%llx");
}

// The length of the prefix stands behind its address.
uint32_t CFG_DBG_PrintFldValueOfIpv4Prefix(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    const Column column{szOut, usSize, puiLen};
    if (uint32_t uiRet = CheckArguments(column, pvValue))
        return uiRet;
    // Skips the four address bytes and prints only the fifth, in hexadecimal: a length of 24
    // appears as "18".
    return column.Put("%-2x", static_cast<const uint8_t *>(pvValue)[sizeof(uint32_t)]);
}

uint32_t CFG_DBG_PrintFldValueOfIpv6(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    // Names the type only; the address itself is not shown.
    return PutText({szOut, usSize, puiLen}, pvValue, "IPV6 TYPE");
}

uint32_t CFG_DBG_PrintFldValueOfIpv6Prefix(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    return PutText({szOut, usSize, puiLen}, pvValue, "IPV6PREFIX TYPE");
}

uint32_t CFG_DBG_PrintFldValueOfDatetime(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    const Column column{szOut, usSize, puiLen};
    if (uint32_t uiRet = CheckArguments(column, pvValue))
        return uiRet;
    const auto stTime = Load<CFG_REC_TIME>(pvValue);
    // Day and hour are parted by a slash like the date parts, and short numbers are padded on the
    // right: "2024/1 /5 /7 :30:15".
    return column.Put("%-4d/%-2d/%-2d/%-2d:%-2d:%-2d", uint16_t{stTime.usYear}, stTime.ucMonth, stTime.ucDay,
                      stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
}

uint32_t CFG_DBG_PrintFldValueOfTimezone(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen)
{
    const Column column{szOut, usSize, puiLen};
    if (uint32_t uiRet = CheckArguments(column, pvValue))
        return uiRet;
    const auto *pucZone = static_cast<const uint8_t *>(pvValue);
    // The first byte is printed as an unsigned number without padding, the other two in two
    // places: 1, 8, 0 gives "1:8 :0 ".
    return column.Put("%-1d:%-2d:%-2d", pucZone[0], pucZone[1], pucZone[2]);
}

uint32_t CFG_DBG_FormatRecStr(uint32_t uiDataType, char *szOut, const void *pvValue, const CMF_DB_FIELD *pstFields,
                              uint32_t uiSize, uint32_t uiField)
{
    // The return value is a length, so the error code goes only to Fail and the caller sees 0
    // characters. uiField is not checked and must be a valid index into pstFields.
    if (!szOut || !pvValue || !pstFields) {
        Fail(CFG_ERR_PARA_NULLPTR, "FormatRecStr");
        return 0;
    }
    const CMF_DB_FIELD &stField = pstFields[uiField];
    uint32_t uiLen = 0;
    // The name is looked at before the data type, so such a list is printed as words whatever its
    // type says.
    if (IsVsList(stField)) {
        uint32_t auiVs[VS_LIST_WORDS];
        memcpy(auiVs, pvValue, sizeof(auiVs));
        // The size is limited before the cast, as 65536 would turn into 0. The words follow each
        // other without a separator, each with its own 0x, and take at most 80 characters.
        Column{szOut, static_cast<uint16_t>(std::min<uint32_t>(uiSize, UINT16_MAX)), &uiLen}.Put(
            "0x%x0x%x0x%x0x%x0x%x0x%x0x%x0x%x", auiVs[0], auiVs[1], auiVs[2], auiVs[3], auiVs[4], auiVs[5], auiVs[6],
            auiVs[7]);
        return uiLen;
    }
    // Must stand before ReadableSize, which already uses the type as an index.
    if (uiDataType >= std::size(g_astCfgDbgPrintFldValue))
        return 0;
    const uint32_t uiRoom = std::min<uint32_t>(ReadableSize(uiDataType, uiSize, stField), UINT16_MAX);
    // The printer's code is dropped; uiLen starts at 0 and stays there if the printer rejects its
    // arguments.
    g_astCfgDbgPrintFldValue[uiDataType].pfn(szOut, pvValue, static_cast<uint16_t>(uiRoom), &uiLen);
    return uiLen;
}
