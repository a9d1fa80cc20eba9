#include "platform/model/point_chain.h"

#include <arpa/inet.h>
#include <cinttypes>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "platform/model/byte_order.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/internal.h"

namespace model
{
namespace
{

constexpr char FOLDER[] = "$DATA:/box", MANAGEMENT[] = "cfgdiff_mng.dat", MANAGEMENT_MAGIC[] = "CFGDIFFM";
constexpr size_t MOST_SET_ASIDE = 5, EXTRA_OFFSET = 264;

std::string NameOf(uint32_t first, uint32_t last)
{
    char name[32];
    snprintf(name, sizeof name, "cfgdiff_%08x_%08x.dat", first, last);
    return name;
}

bool NumbersOf(const std::string &name, uint32_t &first, uint32_t &last)
{
    return sscanf(name.c_str(), "cfgdiff_%8" SCNx32 "_%8" SCNx32 ".dat", &first, &last) == 2 &&
           name == NameOf(first, last);
}

} // namespace

PointChain &PointChain::Get()
{
    static PointChain chain;
    return chain;
}

uint32_t PointChain::Open()
{
    Forget();
    m_folder = plt::RealPath(FOLDER);
    if (uint32_t code = plt::MakeFolders(m_folder, plt::FOLDER_MODE))
        return Report(code, "folder of the points");
    m_open = true;
    for (const std::string &name : plt::Matches(m_folder + "/*.cpnew"))
        unlink((m_folder + "/" + name).c_str());
    for (const std::string &name : plt::Matches(m_folder + "/cfgdiff_*")) {
        Point point;
        uint32_t last;
        struct stat file;
        if (!NumbersOf(name, point.first, last) || stat((m_folder + "/" + name).c_str(), &file) != 0)
            continue;
        point.size = static_cast<uint32_t>(file.st_size);
        m_points[last] = point;
        m_bytes += point.size;
    }
    ReadManagement();
    return OK;
}

void PointChain::Forget()
{
    *this = PointChain();
}

PointChain &PointChain::Ready()
{
    if (!m_open)
        Open();
    return *this;
}

std::string PointChain::Path(uint32_t last)
{
    return m_folder + "/" + NameOf(Points().at(last).first, last);
}

// Without a management file, as on a standby after its batch backup, the first point says what
// lies before it.
uint32_t PointChain::Base()
{
    Ready();
    if (m_hasBase)
        return m_base;
    if (!m_points.empty())
        return m_points.begin()->second.first - 1;
    uint32_t flowId = 0;
    return CFG_GetDBPrivInfo(0, 0, &flowId, nullptr, nullptr) ? 0 : flowId;
}

uint32_t PointChain::Last()
{
    uint32_t base = Base();
    return m_points.empty() ? base : std::max(base, m_points.rbegin()->first);
}

uint32_t PointChain::State(bool readFiles)
{
    Ready();
    std::optional<uint32_t> &state = m_state[readFiles];
    if (!state)
        state = Check(readFiles);
    return m_broken ? static_cast<uint32_t>(POINT_DAMAGED) : *state;
}

uint32_t PointChain::Check(bool readFiles)
{
    uint32_t base = Base(), reached = base;
    if (m_points.empty())
        return NO_POINT;
    if (m_points.rbegin()->first <= base)
        return POINTS_OLDER;
    for (auto point = m_points.upper_bound(base); point != m_points.end(); ++point) {
        if (point->second.first > reached + 1)
            return POINT_DAMAGED;
        reached = point->first;
        if (!readFiles || point->second.checked)
            continue;
        ChangeBytes changes;
        PointHead &head = point->second.head;
        if (ReadPoint(Path(point->first), head, changes) || head.last != point->first ||
            head.first != point->second.first)
            return POINT_DAMAGED;
        point->second.checked = true;
    }
    return OK;
}

uint32_t PointChain::Append(PointHead head, uint32_t flowId, const ChangeBytes &changes)
{
    uint32_t before = Last();
    bool wraps = std::max(flowId, before) == NONE;
    head.last = wraps ? 2 : std::max(flowId, before) + 1;
    head.first = wraps ? 2 : before + 1;
    if (!m_hasBase && m_points.empty()) {
        m_base = before; // the running database's identifier moves on with this commit
        m_hasBase = true;
    }
    Point point{head.first, 0, true, head};
    if (uint32_t code = WritePoint(m_folder + "/" + NameOf(head.first, head.last), head, changes, &point.size))
        return code;
    if (wraps) {
        // The numbers begin again below the base, so a restart cannot tell what is newer.
        DeleteUpTo(NONE);
        Break();
    }
    m_points[head.last] = point;
    m_bytes += point.size;
    for (std::optional<uint32_t> &state : m_state)
        if (state == NO_POINT || state == POINTS_OLDER)
            state = OK;
    return OK;
}

uint32_t PointChain::SetBase(uint32_t base)
{
    Ready();
    m_base = base;
    m_hasBase = true;
    m_broken = false;
    Changed();
    return WriteManagement();
}

uint32_t PointChain::SetExtra(const Extra &extra)
{
    m_base = Base();
    m_hasBase = m_hasExtra = true;
    m_extra = extra;
    return WriteManagement();
}

uint32_t PointChain::GetExtra(Extra &extra)
{
    Ready();
    if (!m_hasExtra) {
        uint32_t rdb = NONE;
        std::vector<uint8_t> description(15572);
        uint32_t code = CFG_GetRDBID(0, 0, &rdb, nullptr);
        if (!code)
            code = MIM_RDB_ReadDescOf(rdb, description.data());
        if (code)
            return code;
        std::copy_n(description.begin() + EXTRA_OFFSET, EXTRA_SIZE, extra.begin());
        return OK;
    }
    extra = m_extra;
    return OK;
}

uint32_t PointChain::WriteManagement()
{
    Extra extra;
    if (GetExtra(extra))
        extra.fill(0);
    else
        MIM_BO_HA_FileExtraReverse(EXTRA_SIZE, extra.data(), 1, nullptr);
    uint32_t base = htonl(m_base);
    plt::Replacement file(m_folder + "/" + MANAGEMENT);
    file.Write(MANAGEMENT_MAGIC, 8);
    file.Write(&base, sizeof base);
    file.Write(extra.data(), extra.size());
    uint32_t code = file.Commit(true);
    return code ? Report(code, "write the base of the points") : OK;
}

void PointChain::ReadManagement()
{
    std::string bytes;
    if (!plt::ReadAll(m_folder + "/" + MANAGEMENT, bytes) || bytes.size() != 12 + EXTRA_SIZE ||
        bytes.compare(0, 8, MANAGEMENT_MAGIC) != 0)
        return;
    m_base = ntohl(Load<uint32_t>(reinterpret_cast<const uint8_t *>(bytes.data()) + 8));
    m_hasBase = true;
    memcpy(m_extra.data(), bytes.data() + 12, EXTRA_SIZE);
    m_hasExtra = std::any_of(m_extra.begin(), m_extra.end(), [](uint8_t byte) { return byte != 0; });
    if (m_hasExtra)
        MIM_BO_HA_FileExtraReverse(EXTRA_SIZE, m_extra.data(), 0, nullptr);
}

void PointChain::Erase(uint32_t last)
{
    m_bytes -= m_points.at(last).size;
    m_points.erase(last);
    Changed();
}

uint32_t PointChain::Delete(uint32_t last)
{
    uint32_t code = plt::RemoveFile(Path(last));
    if (code && code != plt::NO_FILE)
        return Report(code, "delete a point");
    Erase(last);
    return OK;
}

uint32_t PointChain::DropLast()
{
    if (Points().empty())
        return OK;
    uint32_t code = Delete(m_points.rbegin()->first);
    int folder = open(m_folder.c_str(), O_RDONLY | O_DIRECTORY);
    if (folder >= 0) {
        fsync(folder);
        close(folder);
    }
    return code;
}

uint32_t PointChain::DeleteUpTo(uint32_t last)
{
    Ready();
    uint32_t result = OK;
    std::vector<uint32_t> old;
    for (const auto &[number, point] : m_points)
        if (number <= last)
            old.push_back(number);
    for (uint32_t number : old)
        if (uint32_t code = Delete(number))
            result = code;
    return result;
}

uint32_t PointChain::DeleteAll()
{
    m_base = Base();
    m_hasBase = true;
    uint32_t result = OK;
    for (const std::string &name : plt::Matches(m_folder + "/cfgdiff_*"))
        if (uint32_t code = plt::RemoveFile(m_folder + "/" + name))
            result = Report(code, "delete a point");
    m_points.clear();
    m_bytes = 0;
    Changed();
    return result;
}

uint32_t PointChain::SetAside(uint32_t from)
{
    uint32_t result = OK;
    while (!Points().empty() && m_points.rbegin()->first >= from) {
        uint32_t last = m_points.rbegin()->first;
        std::string name = NameOf(m_points.rbegin()->second.first, last);
        if (uint32_t code = plt::MoveFile(m_folder + "/" + name, m_folder + "/bad" + name))
            result = Report(code, "set a point aside");
        Erase(last);
    }
    std::vector<std::string> bad = plt::Matches(m_folder + "/badcfgdiff_*"); // by number
    for (size_t i = 0; i + MOST_SET_ASIDE < bad.size(); ++i)
        plt::RemoveFile(m_folder + "/" + bad[i]);
    return result;
}

} // namespace model
