#include "platform/model/point_log.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <unistd.h>
#include <vector>
#include <zlib.h>

#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/internal.h"

namespace model
{
namespace
{

constexpr char MAGIC[] = "CFGPOINT";
constexpr uint32_t BLOCK = 4096, BLOCKS = 1024;

struct RecordHead {
    char magic[8];
    uint32_t round, block, length, crc;
};
static_assert(sizeof(RecordHead) == 24);

uint32_t BlocksFor(size_t length)
{
    return static_cast<uint32_t>((sizeof(RecordHead) + length + BLOCK - 1) / BLOCK);
}

// Over the head without its last word, and the bytes.
uint32_t CrcOf(const RecordHead &head, const uint8_t *bytes)
{
    uLong crc = crc32(0, reinterpret_cast<const Bytef *>(&head), offsetof(RecordHead, crc));
    // An empty record has no bytes, and a null pointer would begin the sum again.
    return static_cast<uint32_t>(head.length ? crc32(crc, bytes, head.length) : crc);
}

// Writes past the page cache need memory on a block boundary.
struct Free {
    void operator()(void *block) const { free(block); }
};
using Blocks = std::unique_ptr<uint8_t, Free>;
Blocks NewBlocks(uint32_t count)
{
    Blocks blocks(static_cast<uint8_t *>(aligned_alloc(BLOCK, size_t(count) * BLOCK)));
    if (blocks)
        memset(blocks.get(), 0, size_t(count) * BLOCK);
    return blocks;
}

} // namespace

PointLog::~PointLog()
{
    Close();
}

void PointLog::Close()
{
    if (m_file >= 0)
        close(m_file);
    m_file = -1;
    m_next = 0;
    m_hasRecords = false;
}

bool PointLog::Takes(size_t length)
{
    return BlocksFor(length) <= BLOCKS / 4;
}
bool PointLog::Fits(size_t length) const
{
    return m_file >= 0 && m_next + BlocksFor(length) <= BLOCKS;
}

bool PointLog::Open(const std::string &path, const std::function<void(std::span<const uint8_t>)> &visit)
{
    Close();
    struct stat before = {};
    m_isUnread = plt::Stat(path, before) != 0 && plt::MayPass(errno);
    if (m_isUnread || !Make(path))
        return true;
    const auto open = [&](int more) {
        return plt::TryAgain([&] { return ::open(path.c_str(), O_RDWR | O_DSYNC | O_CLOEXEC | more); });
    };
    m_file = open(O_DIRECT);
    if (m_file < 0 && errno == EINVAL) // no such writes in memory file systems
        m_file = open(0);
    m_isUnread = m_file < 0 && plt::MayPass(errno);
    const bool isWhole = m_file < 0 || ReadRecords(visit);
    // The longest record would have been whole.
    return isWhole && before.st_size / BLOCK >= std::min(m_next + BLOCKS / 4, BLOCKS);
}

// All blocks are written once, so that later writes change nothing but their content.
bool PointLog::Make(const std::string &path)
{
    struct stat info;
    if (plt::Stat(path, info) == 0 && info.st_size == off_t(BLOCK) * BLOCKS)
        return true;
    std::string bytes; // a log that was cut keeps the records that are whole
    plt::ReadAll(path, bytes);
    bytes.resize(size_t(BLOCK) * BLOCKS);
    plt::Replacement file(path);
    file.Write(bytes.data(), bytes.size());
    return file.Commit(true) == PLT_OK;
}

bool PointLog::ReadRecords(const std::function<void(std::span<const uint8_t>)> &visit)
{
    // A few blocks at a time, in one place: fresh memory for all of them costs far more than the reading.
    constexpr uint32_t PIECE = 16;
    Blocks piece;
    uint32_t room = 0, first = 0, count = 0;
    bool isReadable = true;
    auto read = [&](uint32_t block, uint32_t needed) -> const uint8_t * {
        if (block < first || block + needed > first + count) {
            first = block;
            count = std::min(std::max(needed, PIECE), BLOCKS - block);
            if (count > room)
                piece = NewBlocks(room = count);
            isReadable = isReadable && piece &&
                         plt::TryAgain([&] {
                             return pread(m_file, piece.get(), size_t(count) * BLOCK, off_t(block) * BLOCK);
                         }) == ssize_t(count) * BLOCK;
        }
        return isReadable ? piece.get() + size_t(block - first) * BLOCK : nullptr;
    };
    RecordHead head;
    auto recordAt = [&](uint32_t block) -> const uint8_t * {
        const uint8_t *at = read(block, 1);
        if (!at)
            return nullptr;
        head = Load<RecordHead>(at);
        if (memcmp(head.magic, MAGIC, sizeof head.magic) || head.block != block ||
            head.length > size_t(BLOCKS - block) * BLOCK - sizeof head)
            return nullptr;
        at = read(block, BlocksFor(head.length));
        return at && head.crc == CrcOf(head, at + sizeof head) ? at + sizeof head : nullptr;
    };
    while (m_next < BLOCKS) {
        const uint8_t *record = recordAt(m_next);
        if (!record || (m_next && head.round != m_round))
            break;
        m_round = head.round;
        if (head.length) {
            visit({record, head.length});
            m_hasRecords = true;
        }
        m_next += BlocksFor(head.length);
    }
    // A power cut breaks the last record only. Where one follows, at most as far away as the longest reaches, there is
    // damage.
    bool isWhole = true;
    for (uint32_t block = m_next + 1; block < BLOCKS && block <= m_next + BLOCKS / 4; ++block)
        if (recordAt(block) && (m_next == 0 || head.round == m_round)) {
            m_round = std::max(m_round, head.round);
            isWhole = false;
        }
    m_isUnread = !isReadable;
    if (!isReadable)
        Close();
    return isWhole && isReadable;
}

uint32_t PointLog::WriteBlocks(std::span<const uint8_t> record)
{
    uint32_t count = BlocksFor(record.size());
    Blocks blocks = NewBlocks(count);
    if (!blocks)
        return PLT_ERR_MEMORY;
    RecordHead head{{}, m_round, m_next, static_cast<uint32_t>(record.size()), 0};
    memcpy(head.magic, MAGIC, sizeof head.magic);
    head.crc = CrcOf(head, record.data());
    Store(blocks.get(), head);
    if (!record.empty())
        memcpy(blocks.get() + sizeof head, record.data(), record.size());
    ssize_t size = ssize_t(count) * BLOCK;
    if (!PLT_MustFail(PLT_FAIL_WRITE) && pwrite(m_file, blocks.get(), size_t(size), off_t(m_next) * BLOCK) == size) {
        m_next += count;
        m_hasRecords = !record.empty();
        return PLT_OK;
    }
    uint32_t code = plt::CodeOf(errno ? errno : EIO);
    // What was refused must not come back after a restart.
    memset(blocks.get(), 0, BLOCK);
    if (pwrite(m_file, blocks.get(), BLOCK, off_t(m_next) * BLOCK) != BLOCK)
        Close();
    return code;
}

uint32_t PointLog::Append(std::span<const uint8_t> record)
{
    return Fits(record.size()) ? WriteBlocks(record) : PLT_ERR_FULL;
}

uint32_t PointLog::Reset()
{
    if (m_file < 0)
        return PLT_OK;
    ++m_round;
    m_next = 0;
    return WriteBlocks({}); // an empty record: the old ones are of another round
}

} // namespace model
