/*
 * Turns the changes of one commit into the bytes of a point's file and back. AppendChange gathers
 * changes in a buffer, which EncodePoint compresses behind a head of fixed size; DecodePoint
 * checks both, unpacks, and walks the result with NextChange. The rows that NextChange gives are
 * views into that buffer, so they hold only until it is resized or freed.
 */
#include "platform/model/point_file.h"

#include <arpa/inet.h>
#include <cstring>
#include <memory>
#include <zlib.h>

#include "platform/model/record.h"
#include "platform/model/table.h"

namespace model
{
namespace
{

constexpr char MAGIC[] = "CFGDIFF1";
constexpr size_t HEAD_SIZE = 64, MAGIC_SIZE = 8, VERSION_TEXT = 240;
constexpr size_t HEAD_CRC = HEAD_SIZE - sizeof(uint32_t);
constexpr size_t MOST_CHANGES = size_t(1) << 30; // what a file may unpack to

// A compressor costs more to set up than a small point to write, so one serves all.
z_stream *Compressor()
{
    struct End {
        void operator()(z_stream *stream) const
        {
            deflateEnd(stream);
            delete stream;
        }
    };
    static std::unique_ptr<z_stream, End> stream;
    // One stream serves all calls, so two may not run at a time; the reset drops what the last one
    // left.
    if (stream)
        return deflateReset(stream.get()) == Z_OK ? stream.get() : nullptr;
    auto made = std::make_unique<z_stream>();
    if (deflateInit(made.get(), Z_BEST_SPEED) != Z_OK)
        return nullptr;
    // Handed over only once deflateInit has succeeded, because End calls deflateEnd on what it
    // holds.
    stream.reset(made.release());
    return stream.get();
}

// Appends the compressed bytes.
bool Compress(const ChangeBytes &changes, std::vector<uint8_t> &out)
{
    z_stream *stream = Compressor();
    if (!stream)
        return false;
    size_t from = out.size();
    // With room for the bound, a single deflate with Z_FINISH can take everything; the unused rest
    // is cut off below. What out already holds, such as the head, stays in front.
    out.resize(from + deflateBound(stream, changes.size()));
    stream->next_in = const_cast<uint8_t *>(changes.data());
    stream->avail_in = static_cast<uInt>(changes.size());
    stream->next_out = out.data() + from;
    stream->avail_out = static_cast<uInt>(out.size() - from);
    bool done = deflate(stream, Z_FINISH) == Z_STREAM_END;
    out.resize(out.size() - stream->avail_out);
    return done;
}

bool Decompress(const uint8_t *from, size_t length, ChangeBytes &changes)
{
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK)
        return false;
    stream.next_in = const_cast<uint8_t *>(from);
    stream.avail_in = static_cast<uInt>(length);
    int state = Z_OK;
    changes.clear();
    // The room doubles: 64 KiB, 128 KiB, 256 KiB and so on. Input that is cut off ends in
    // Z_BUF_ERROR, and a stream still unfinished at 1 GiB leaves the loop with Z_OK; both give
    // false.
    while (state == Z_OK && changes.size() < MOST_CHANGES) {
        size_t have = changes.size();
        changes.resize(have + std::max<size_t>(have, 65536));
        stream.next_out = changes.data() + have;
        stream.avail_out = static_cast<uInt>(changes.size() - have);
        state = inflate(&stream, Z_NO_FLUSH);
        changes.resize(changes.size() - stream.avail_out);
    }
    inflateEnd(&stream);
    return state == Z_STREAM_END;
}

uint32_t Crc(const void *data, size_t length)
{
    return static_cast<uint32_t>(crc32(0, static_cast<const Bytef *>(data), static_cast<uInt>(length)));
}

void PutNumbers(uint8_t *at, std::initializer_list<uint32_t> numbers)
{
    for (uint32_t number : numbers) {
        Store(at, htonl(number));
        at += 4;
    }
}

void AppendRow(ChangeBytes &changes, const uint8_t *row, uint32_t length)
{
    size_t at = changes.size();
    changes.resize(at + 4 + length);
    PutNumbers(&changes[at], {length});
    // An absent row may come as a null pointer, and at + 4 is then the end of the buffer.
    if (length)
        memcpy(&changes[at + 4], row, length);
}

bool NextRow(const ChangeBytes &changes, size_t &at, const uint8_t *&row, uint32_t &length)
{
    if (changes.size() - at < 4)
        return false;
    length = ntohl(Load<uint32_t>(&changes[at]));
    at += 4;
    if (changes.size() - at < length)
        return false;
    row = length ? &changes[at] : nullptr;
    at += length;
    return true;
}

} // namespace

void PointHead::SetVersion(const uint8_t *description)
{
    recordsCode = Load<uint32_t>(description + 8);
    const char *text = reinterpret_cast<const char *>(description + 16);
    // Only the text before its zero counts, at most 240 bytes, so leftovers behind it cannot make
    // equal versions differ.
    versionCrc = Crc(text, strnlen(text, VERSION_TEXT));
}

void AppendChange(ChangeBytes &changes, const PLT_CHANGE &change)
{
    size_t at = changes.size();
    // The table takes two of these bytes, and resize leaves the other two zero. A change without
    // rows has 4 + 4 + 4 = 12 bytes.
    changes.resize(at + 4);
    Store(&changes[at], htons(change.usTblId));
    AppendRow(changes, change.pucOld, change.pucOld ? change.uiOldLen : 0);
    AppendRow(changes, change.pucNew, change.pucNew ? change.uiNewLen : 0);
}

bool NextChange(const ChangeBytes &changes, size_t &at, PLT_CHANGE &change)
{
    if (changes.size() - at < 4)
        return false;
    change.usTblId = ntohs(Load<uint16_t>(&changes[at]));
    size_t next = at + 4;
    if (!NextRow(changes, next, change.pucOld, change.uiOldLen) ||
        !NextRow(changes, next, change.pucNew, change.uiNewLen))
        return false;
    // Moves only past a whole change, so that a caller can tell the end from a remainder.
    at = next;
    return true;
}

std::vector<uint8_t> EncodePoint(const PointHead &head, const ChangeBytes &changes)
{
    std::vector<uint8_t> bytes(HEAD_SIZE);
    if (!Compress(changes, bytes))
        return {};
    const uint8_t *data = bytes.data() + HEAD_SIZE;
    size_t length = bytes.size() - HEAD_SIZE;
    memcpy(bytes.data(), MAGIC, MAGIC_SIZE);
    PutNumbers(bytes.data() + MAGIC_SIZE, {head.last, head.first, head.userId, head.recordsCode, head.versionCrc,
                                           static_cast<uint32_t>(length), Crc(data, length)});
    // Comes last, as it covers the first 60 bytes, the data's length and checksum among them.
    PutNumbers(&bytes[HEAD_CRC], {Crc(bytes.data(), HEAD_CRC)});
    return bytes;
}

uint32_t DecodePoint(std::span<const uint8_t> bytes, PointHead &head, ChangeBytes &changes)
{
    if (bytes.size() < HEAD_SIZE || memcmp(bytes.data(), MAGIC, MAGIC_SIZE) != 0)
        return PLT_ERR_POINT_DAMAGED;
    const uint32_t headCrc = ntohl(Load<uint32_t>(&bytes[HEAD_CRC]));
    if (headCrc != 0 && headCrc != Crc(bytes.data(), HEAD_CRC)) // older files have none
        return PLT_ERR_POINT_DAMAGED;
    uint32_t numbers[7];
    memcpy(numbers, bytes.data() + MAGIC_SIZE, sizeof numbers);
    for (uint32_t &number : numbers)
        number = ntohl(number);
    head = {numbers[0], numbers[1], numbers[2], numbers[3], numbers[4]};
    std::span<const uint8_t> data = bytes.subspan(HEAD_SIZE);
    // Length and checksum come first, so bytes that fail them are not unpacked.
    if (numbers[5] != data.size() || numbers[6] != Crc(data.data(), data.size()) ||
        !Decompress(data.data(), data.size(), changes))
        return PLT_ERR_POINT_DAMAGED;
    // The checksum says nothing of the structure, so the walk must end exactly at the last byte.
    // With 3 stray bytes NextChange stops at size - 3, and the point counts as damaged.
    size_t at = 0;
    for (PLT_CHANGE change; NextChange(changes, at, change);)
        ;
    return at == changes.size() ? PLT_OK : PLT_ERR_POINT_DAMAGED;
}

} // namespace model
