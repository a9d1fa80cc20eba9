/*
 * Keeps the base and the extra part in memory and in one file of 10816 bytes: magic, base in
 * network order, extra part. Read has to come first, since it sets the path for the writes.
 * SetExtra overwrites just the extra part while the base stays the same; otherwise Write replaces
 * the whole file.
 */
#include "platform/model/point_management.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "platform/model/byte_order.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/internal.h"
#include "platform/system/protected_file.h"

namespace model
{
namespace
{

constexpr char NAME[] = "cfgdiff_mng.dat", MAGIC[] = "CFGDIFFM";
constexpr size_t MAGIC_SIZE = 8, HEAD = MAGIC_SIZE + sizeof(uint32_t); // the magic and the base
constexpr size_t DESCRIPTION_SIZE = 15572, EXTRA_OFFSET = 264;

} // namespace

void PointManagement::Read(const std::string &folder)
{
    m_path = folder + "/" + NAME;
    std::string bytes;
    // A file that is refused leaves base and m_extra as they were.
    if (!plt::ReadAll(m_path, bytes) || bytes.size() != HEAD + EXTRA_SIZE || bytes.compare(0, MAGIC_SIZE, MAGIC) != 0)
        return;
    base = ntohl(Load<uint32_t>(reinterpret_cast<const uint8_t *>(bytes.data()) + MAGIC_SIZE));
    // Zeros are what Write stores when the running database gave no description. m_extra then
    // stays empty, so GetExtra goes on asking that database.
    if (std::all_of(bytes.begin() + HEAD, bytes.end(), [](char byte) { return byte == 0; }))
        return;
    memcpy(m_extra.emplace().data(), bytes.data() + HEAD, EXTRA_SIZE);
    MIM_BO_HA_FileExtraReverse(EXTRA_SIZE, m_extra->data(), 0, nullptr);
}

void PointManagement::Forget()
{
    base = std::nullopt;
    m_extra = std::nullopt;
}

uint32_t PointManagement::Write()
{
    Extra extra;
    if (GetExtra(extra))
        extra.fill(0);
    else
        MIM_BO_HA_FileExtraReverse(EXTRA_SIZE, extra.data(), 1, nullptr);
    const uint32_t number = htonl(base.value_or(0));
    plt::Replacement file(m_path);
    file.Write(MAGIC, MAGIC_SIZE);
    file.Write(&number, sizeof number);
    file.Write(extra.data(), extra.size());
    uint32_t code = file.Commit(true);
    // Without room for a second file the base goes into the old one, whose extra part keeps its
    // earlier content.
    if (code == PLT_ERR_DISK_FULL && WriteBaseInPlace())
        code = PLT_OK;
    return code ? Report(code, "write the base of the points") : PLT_OK;
}

// It lies within one block, so a power cut leaves the old one or the new one.
bool PointManagement::WriteBaseInPlace() const
{
    const uint32_t number = htonl(base.value_or(0));
    struct stat file;
    return plt::Stat(m_path, file) == 0 && file.st_size == HEAD + EXTRA_SIZE &&
           !PLT_WriteWithin(m_path.c_str(), MAGIC_SIZE, {reinterpret_cast<const char *>(&number), sizeof number});
}

uint32_t PointManagement::GetExtra(Extra &extra) const
{
    if (m_extra) {
        extra = *m_extra;
        return PLT_OK;
    }
    uint32_t rdb = NONE;
    std::vector<uint8_t> description(DESCRIPTION_SIZE);
    uint32_t code = CFG_GetRDBID(0, 0, &rdb, nullptr);
    if (!code)
        code = MIM_RDB_ReadDescOf(rdb, description.data());
    // On failure extra is left untouched; Write fills it with zeros then.
    if (!code)
        std::copy_n(description.begin() + EXTRA_OFFSET, EXTRA_SIZE, extra.begin());
    return code;
}

uint32_t PointManagement::SetExtra(const Extra &extra, uint32_t newBase)
{
    // Asked before base is set: without an earlier base the file may be absent or damaged, so
    // Write makes it anew.
    const bool hadBase = base.has_value();
    base = newBase;
    m_extra = extra;
    return hadBase && WriteExtraInPlace() ? PLT_OK : Write();
}

// This happens at every commit, and no start needs to know who changed last: the file is neither made anew
// nor flushed. The base stays as it is whatever part of the write a power cut lets through.
bool PointManagement::WriteExtraInPlace() const
{
    Extra extra = *m_extra;
    MIM_BO_HA_FileExtraReverse(EXTRA_SIZE, extra.data(), 1, nullptr);
    int file = plt::Open(m_path, O_RDWR, 0);
    if (file < 0)
        return false;
    uint8_t head[HEAD];
    // Reading the head also leaves the position at byte 12, where the extra part begins. If the
    // file holds base 7 and SetExtra was given 8, the comparison fails and Write follows.
    bool done = read(file, head, sizeof head) == sizeof head && memcmp(head, MAGIC, MAGIC_SIZE) == 0 &&
                ntohl(Load<uint32_t>(head + MAGIC_SIZE)) == base && !plt::WriteAll(file, extra.data(), extra.size());
    close(file);
    return done;
}

} // namespace model
