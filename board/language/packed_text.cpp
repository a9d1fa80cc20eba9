/*
 * Keeps a long text as sorted pieces and makes a zip archive of it, deflating just those that have
 * changed. Set changes an entry and empties the packed bytes of its piece; Pack deflates the
 * pieces without packed bytes, then joins all of them between the records of the archive. A
 * piece's checksum and length count only while its packed bytes are there.
 */
#include "board/language/packed_text.h"

#include <zlib.h>

#include <ctime>

namespace board
{
namespace
{

constexpr size_t PIECE_ENTRIES = 256;
constexpr std::string_view LAST_BLOCK("\x03\x00", 2); // empty, and marked as the end of the stream

// ---- The records of a zip archive; their numbers have the lowest byte first

constexpr uint16_t ZIP_VERSION = 20, DEFLATED = 8;

void Append(std::string &bytes, size_t size, uint64_t number)
{
    for (size_t i = 0; i < size; ++i)
        bytes += static_cast<char>(number >> 8 * i);
}

// What the head of a member and its entry in the directory both say.
std::string Description(std::string_view name, uint32_t checksum, size_t packed, size_t length)
{
    // Taken anew for each archive, so two archives of the same text can differ in their bytes.
    const time_t now = time(nullptr);
    tm at{};
    gmtime_r(&now, &at);
    std::string bytes;
    Append(bytes, 2, ZIP_VERSION);
    Append(bytes, 2, 0); // flags
    Append(bytes, 2, DEFLATED);
    // Seconds are halved to fit five bits: 12:30:10 becomes 12 << 11 | 30 << 5 | 5, which is
    // 0x63C5.
    Append(bytes, 2, at.tm_hour << 11 | at.tm_min << 5 | at.tm_sec / 2);
    // The year counts from 1980 here but from 1900 in tm, and the month from 1 instead of 0.
    Append(bytes, 2, (at.tm_year - 80) << 9 | (at.tm_mon + 1) << 5 | at.tm_mday);
    Append(bytes, 4, checksum);
    Append(bytes, 4, packed);
    Append(bytes, 4, length);
    Append(bytes, 2, name.size());
    Append(bytes, 2, 0); // no extra field
    return bytes;
}

std::string Directory(std::string_view name, const std::string &description, size_t offset)
{
    std::string bytes = "PK\1\2";
    Append(bytes, 2, ZIP_VERSION);
    bytes += description;
    bytes.append(14, '\0'); // no comment, the first disk, no attributes; the member begins the file
    bytes += name;
    // Taken before the end record is added, because that record states the size of the directory
    // alone.
    const size_t length = bytes.size();
    bytes += "PK\5\6";
    Append(bytes, 4, 0); // disks
    Append(bytes, 2, 1); // members, here
    Append(bytes, 2, 1); // and in all
    Append(bytes, 4, length);
    Append(bytes, 4, offset);
    Append(bytes, 2, 0); // no comment
    return bytes;
}

} // namespace

void PackedText::Set(std::string place, std::string text)
{
    // The empty place sorts before all others, so upper_bound is never the first piece and
    // std::prev has one to go to.
    pieces.try_emplace("");
    const auto at = std::prev(pieces.upper_bound(place));
    auto &entries = at->second.entries;
    at->second.packed.clear();
    if (text.empty())
        entries.erase(place);
    else
        entries.insert_or_assign(std::move(place), std::move(text));

    // The piece at the empty place may go as well, since the next call makes it again.
    if (entries.empty()) {
        pieces.erase(at);
    } else if (entries.size() >= 2 * PIECE_ENTRIES) {
        // At 512 entries the upper 256 move to a new piece named by the first of them. Neither
        // half has packed bytes now, so both are deflated next time.
        auto moved = std::next(entries.begin(), PIECE_ENTRIES);
        auto &upper = pieces[moved->first].entries;
        while (moved != entries.end())
            upper.insert(upper.end(), entries.extract(moved++));
    }
}

std::string PackedText::Whole() const
{
    std::string text;
    for (const auto &[place, piece] : pieces)
        text += piece.Text();
    return text;
}

std::string PackedText::Piece::Text() const
{
    std::string text;
    for (const auto &[place, entry] : entries)
        text += entry;
    return text;
}

bool PackedText::Piece::Deflate()
{
    constexpr int RAW = -MAX_WBITS, MEMORY_LEVEL = 8, FLUSH_ROOM = 8;
    std::string text = Text();
    z_stream stream{};
    if (deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, RAW, MEMORY_LEVEL, Z_DEFAULT_STRATEGY) != Z_OK)
        return false;
    length = static_cast<uint32_t>(text.size());
    // deflateBound reckons with a stream finished in one call; the extra room is for the marker
    // that a flush adds.
    std::string room(deflateBound(&stream, length) + FLUSH_ROOM, '\0');
    stream.next_in = reinterpret_cast<Bytef *>(text.data());
    stream.avail_in = length;
    stream.next_out = reinterpret_cast<Bytef *>(room.data());
    stream.avail_out = static_cast<uInt>(room.size());
    checksum = static_cast<uint32_t>(crc32(0, stream.next_in, length));
    // A full flush ends on a byte and forgets the text before it, so the next piece can follow
    // without referring back. Room left over shows that the flush is complete.
    if (deflate(&stream, Z_FULL_FLUSH) == Z_OK && stream.avail_out > 0)
        packed.assign(room, 0, stream.total_out);
    deflateEnd(&stream);
    return !packed.empty();
}

PackedText::Archive PackedText::Pack(std::string_view member)
{
    Archive archive{};
    size_t packed = LAST_BLOCK.size(), length = 0;
    for (auto &[place, piece] : pieces) {
        if (piece.packed.empty() && !piece.Deflate())
            return {};
        // The checksums must be combined in the order of the text, each with the length of the
        // part it adds.
        archive.checksum = static_cast<uint32_t>(crc32_combine(archive.checksum, piece.checksum, piece.length));
        packed += piece.packed.size();
        length += piece.length;
    }
    const std::string description = Description(member, archive.checksum, packed, length);
    const std::string head = "PK\3\4" + description + std::string(member);
    // The directory begins behind the head and all packed bytes; packed has counted the last block
    // from the start.
    const std::string directory = Directory(member, description, head.size() + packed);
    archive.bytes.reserve(head.size() + packed + directory.size());
    archive.bytes += head;
    for (const auto &[place, piece] : pieces)
        archive.bytes += piece.packed;
    archive.bytes.append(LAST_BLOCK).append(directory);
    return archive;
}

} // namespace board
