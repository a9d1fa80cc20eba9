#include "platform/model/point_chain.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <fcntl.h>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/model/trial_note.h"
#include "platform/system/internal.h"

namespace model
{
namespace
{

constexpr char FOLDER[] = "$DATA:/box", LOG[] = "points.log";
constexpr char BAD[] = "bad", UNREAD[] = "unread";
constexpr char CHOICE_NOTE[] = "startup.note", OWNER_NOTE[] = "owner.note";
constexpr size_t MOST_SET_ASIDE = 5;

// A record of the log that is no point: points in that range were deleted.
struct Deletion {
    uint32_t from, to;
};

// Nor is this one, which an orderly end leaves: the newest point that has a file.
struct Seal {
    uint32_t last;
};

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

// Everything that was written to the file system so far survives a power cut.
bool Flush(const std::string &folder)
{
    int file = plt::TryAgain([&] { return open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); });
    bool done = file >= 0 && syncfs(file) == 0;
    if (file >= 0)
        close(file);
    return done;
}

// The code of a point that could not be written.
uint32_t OfPoint(uint32_t code)
{
    return code == PLT_ERR_DISK_FULL ? PLT_ERR_CHECKPOINT_DISK_FULL : code;
}

} // namespace

PointChain &PointChain::Get()
{
    static PointChain chain;
    return chain;
}

uint32_t PointChain::Open()
{
    Close();
    m_folder = plt::RealPath(FOLDER);
    if (uint32_t code = plt::MakeFolders(m_folder, plt::FOLDER_MODE))
        return Report(code, "folder of the points");
    m_open = true;
    RenameAside(UNREAD, "");
    ReadFolder();
    m_management.Read(m_folder);
    bool isWhole = m_log.Open(m_folder + "/" + LOG, [this](std::span<const uint8_t> bytes) { TakeFromLog(bytes); });
    m_isUnread = m_log.IsUnread();
    ReadNotes();
    if (m_management.base && !IsVoid() && (!isWhole || m_sealedAt > Last()))
        m_mayHaveLost = true;
    if (isWhole || !m_management.base)
        WriteFiles(); // whoever looks at a start finds them all
    else
        Settle(); // and what lies behind the damage never comes back
    return PLT_OK;
}

void PointChain::ReadFolder()
{
    for (const std::string &name : plt::Matches(m_folder + "/*.cpnew"))
        unlink((m_folder + "/" + name).c_str());
    for (const std::string &name : plt::Matches(m_folder + "/cfgdiff_*")) {
        Point point;
        uint32_t last;
        struct stat file;
        if (!NumbersOf(name, point.first, last) || plt::Stat(m_folder + "/" + name, file) != 0)
            continue;
        point.size = static_cast<uint32_t>(file.st_size);
        Put(last, point);
    }
}

// What the log has counts more than a file, which may not have reached the disk whole.
void PointChain::TakeFromLog(std::span<const uint8_t> bytes)
{
    m_sealed = bytes.size() == sizeof(Seal);
    if (m_sealed) {
        m_sealedAt = Load<Seal>(bytes.data()).last;
        return;
    }
    if (bytes.size() == sizeof(Deletion)) {
        auto deletion = Load<Deletion>(bytes.data());
        if (deletion.to >= m_sealedAt)
            m_sealedAt = 0;
        while (true) {
            auto point = m_points.lower_bound(deletion.from);
            if (point == m_points.end() || point->first > deletion.to)
                return;
            unlink(Path(point->first).c_str());
            Erase(point->first);
        }
    }
    Point point;
    ChangeBytes changes;
    if (DecodePoint(bytes, point.head, changes))
        return;
    point.first = point.head.first;
    point.size = static_cast<uint32_t>(bytes.size());
    point.checked = true;
    point.bytes.assign(bytes.begin(), bytes.end());
    Put(point.head.last, std::move(point));
}

void PointChain::Close()
{
    if (m_open && !m_log.IsEmpty() && !m_sealed && Settle() == PLT_OK && !m_points.empty()) {
        Seal seal{m_points.rbegin()->first};
        m_log.Append({reinterpret_cast<const uint8_t *>(&seal), sizeof seal});
    }
    Forget();
}

void PointChain::Forget()
{
    m_log.Close();
    m_sealedAt = m_lastWaiting = 0;
    m_open = m_waits = m_sealed = m_broken = false;
    m_management.Forget();
    m_mayExpectChoice = true; // its note may lie there
    m_points.clear();
    m_trials.clear();
    m_tried.clear();
    m_owner.clear();
    m_bytes = 0;
    Changed();
}

PointChain &PointChain::Ready()
{
    if (!m_open)
        Open();
    return *this;
}

void PointChain::Put(uint32_t last, Point point)
{
    Point &place = m_points[last];
    m_bytes += point.size;
    m_bytes -= place.size;
    place = std::move(point);
}

void PointChain::Erase(uint32_t last)
{
    m_bytes -= m_points.at(last).size;
    m_points.erase(last);
    Changed();
}

std::string PointChain::Path(uint32_t last)
{
    return m_folder + "/" + NameOf(Points().at(last).first, last);
}

uint32_t PointChain::Read(uint32_t last, PointHead &head, ChangeBytes &changes)
{
    const Point &point = Points().at(last);
    if (!point.bytes.empty())
        return DecodePoint(point.bytes, head, changes);
    std::string bytes;
    const bool isRead = plt::ReadAll(Path(last), bytes);
    m_cannotRead = !isRead && plt::MayPass(errno);
    if (!isRead)
        return PLT_ERR_POINT_DAMAGED;
    return DecodePoint({reinterpret_cast<const uint8_t *>(bytes.data()), bytes.size()}, head, changes);
}

// Half a file does no harm while the log has the point.
uint32_t PointChain::Write(uint32_t last, Point &point)
{
    int file = plt::Open(Path(last), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, plt::FILE_MODE);
    if (file < 0)
        return plt::CodeOf(errno);
    uint32_t code = plt::WriteAll(file, point.bytes.data(), point.bytes.size());
    close(file);
    if (!code)
        point.bytes = {};
    return code;
}

uint32_t PointChain::WriteFiles()
{
    for (auto &[last, point] : Ready().m_points)
        if (uint32_t code = point.bytes.empty() ? PLT_OK : Write(last, point))
            return OfPoint(code);
    return PLT_OK;
}

uint32_t PointChain::Settle()
{
    uint32_t code = WriteFiles();
    if (!code && !Flush(m_folder))
        code = plt::CodeOf(errno);
    if (!code)
        code = m_log.Reset();
    return code ? Report(code, "write the points' files") : PLT_OK;
}

// Without a management file, as on a standby after its batch backup, the first point says what
// lies before it.
uint32_t PointChain::Base()
{
    Ready();
    if (m_management.base)
        return *m_management.base;
    if (!m_points.empty())
        return m_points.begin()->second.first - 1;
    uint32_t flowId = 0;
    return CFG_GetDBPrivInfo(0, 0, &flowId, nullptr, nullptr) ? 0 : flowId;
}

uint32_t PointChain::Last()
{
    uint32_t base = std::max(Base(), m_lastWaiting);
    return m_points.empty() ? base : std::max(base, m_points.rbegin()->first);
}

uint32_t PointChain::State(bool readPoints)
{
    Ready();
    std::optional<uint32_t> &state = m_state[readPoints];
    if (!state)
        state = Check(readPoints);
    return m_broken ? PLT_ERR_POINT_DAMAGED : *state;
}

uint32_t PointChain::Check(bool readPoints)
{
    uint32_t base = Base(), reached = base;
    if (m_points.empty() || IsVoid())
        return PLT_ERR_NO_POINT;
    if (m_points.rbegin()->first <= base)
        return PLT_ERR_POINTS_OLDER;
    for (auto point = m_points.upper_bound(base); point != m_points.end(); ++point) {
        m_suspect = point->first;
        if (point->second.first > reached + 1)
            return PLT_ERR_POINT_DAMAGED;
        reached = point->first;
        if (!readPoints || point->second.checked)
            continue;
        ChangeBytes changes;
        PointHead &head = point->second.head;
        if (Read(point->first, head, changes) || head.last != point->first || head.first != point->second.first)
            return PLT_ERR_POINT_DAMAGED;
        point->second.checked = true;
    }
    return PLT_OK;
}

bool PointChain::LeaveToNextStart()
{
    if (IsVoid() || (!m_management.base && m_points.empty()))
        return false;
    const uint32_t last = Last();
    Forget();
    m_open = m_waits = true;
    m_management.base = 0;
    m_lastWaiting = last;
    return true;
}

// Whenever the power fails, the next start finds either all of what waits or none.
uint32_t PointChain::GiveUpWaiting()
{
    if (!m_waits)
        return PLT_OK;
    uint32_t code = m_management.Write(); // with the base 0
    std::vector<Tried> tried = m_tried;
    if (!code)
        code = Open();
    if (code)
        return code;
    m_tried = std::move(tried);
    GiveUpUnread();
    SetAside(0);
    return ForgetInLog(0, NONE); // a full disk has no room for the files
}

uint32_t PointChain::Append(PointHead head, uint32_t flowId, const ChangeBytes &changes, std::optional<uint32_t> trial)
{
    if (m_waits) {
        if (trial)
            m_tried.push_back({head, flowId, changes, *trial});
        return PLT_OK;
    }
    uint32_t before = Last();
    bool wraps = std::max(flowId, before) == NONE;
    head.last = wraps ? 2 : std::max(flowId, before) + 1;
    head.first = wraps ? 2 : before + 1;
    Point point{head.first, 0, true, head, EncodePoint(head, changes)};
    if (point.bytes.empty())
        return PLT_ERR_MEMORY;
    point.size = static_cast<uint32_t>(point.bytes.size());

    GiveUpUnread();
    if (uint32_t code = ForgetOwner())
        return OfPoint(code);
    if (uint32_t code = ExpectChoice("")) // a standby's: the active board died before the base came
        return OfPoint(code);
    // The note goes first, so it may name a point that was never written.
    std::map<uint32_t, uint32_t> trials(m_trials.begin(), m_trials.lower_bound(head.first));
    if (trial)
        trials[head.last] = *trial;
    if (uint32_t code = SetTrials(std::move(trials)))
        return OfPoint(code);

    // A point that is too large for the log gets its file at once, and so does the one with which
    // the numbers begin again, because the log forgets all others then. The log must be empty
    // first: it would be read after that file.
    bool logged = !wraps && m_log.IsOpen() && PointLog::Takes(point.size);
    if (!m_log.IsEmpty() && !(logged && m_log.Fits(point.size)))
        if (uint32_t code = Settle())
            return code;
    m_sealed = false;
    uint32_t code;
    if (logged) {
        code = m_log.Append(point.bytes);
    } else {
        const std::string path = m_folder + "/" + NameOf(head.first, head.last);
        plt::Replacement file(path);
        file.Write(point.bytes.data(), point.bytes.size());
        code = file.Commit(true);
        if (code)
            unlink(path.c_str()); // a start would take what was refused
        point.bytes = {};
    }
    if (code)
        return OfPoint(code);

    if (!m_management.base && m_points.empty() && before != 0)
        m_management.base = before; // the running database's identifier moves on with this commit
    if (wraps) {
        // The numbers begin again below the base, so a restart cannot tell what is newer.
        Delete(0, NONE);
        Break();
    }
    Put(head.last, std::move(point));
    for (std::optional<uint32_t> &state : m_state)
        if (!IsVoid() && (state == PLT_ERR_NO_POINT || state == PLT_ERR_POINTS_OLDER))
            state = PLT_OK;
    return PLT_OK;
}

uint32_t PointChain::SetBase(uint32_t base)
{
    if (uint32_t code = GiveUpWaiting())
        return code;
    for (; !m_tried.empty(); m_tried.erase(m_tried.begin())) {
        const Tried &one = m_tried.front();
        if (uint32_t code = Append(one.head, one.flowId, one.changes, one.vs))
            return code;
    }
    const bool wasVoid = IsVoid();
    if (base != Base())
        GiveUpUnread();
    m_management.base = base;
    m_broken = false;
    Changed();
    uint32_t code = m_management.Write();
    if (code && wasVoid)
        m_management.base = 0; // as the next start finds it; any other base it corrects by the database that it loads
    return code ? code : ExpectChoice("");
}

// Without a text there is no note. Either way that is durable.
uint32_t PointChain::WriteNote(const char *name, const std::string &text)
{
    const std::string path = Ready().m_folder + "/" + name;
    uint32_t code = PLT_OK;
    if (!text.empty()) {
        plt::Replacement file(path);
        file.Write(text.data(), text.size());
        code = file.Commit(true);
    } else if (plt::IsFile(path) && !(code = plt::RemoveFile(path))) {
        code = plt::FlushFolder(path);
    }
    return code ? Report(code, name) : PLT_OK;
}

void PointChain::ReadNotes()
{
    std::string text;
    if (plt::ReadAll(m_folder + "/" + PLT_DM_TRIAL_NOTE, text)) {
        std::istringstream lines(text);
        for (uint32_t last, vs; lines >> last >> vs;)
            m_trials[last] = vs;
    }
    if (plt::ReadAll(m_folder + "/" + OWNER_NOTE, text))
        m_owner = text;
    char next[128] = "";
    if (!plt::ReadAll(m_folder + "/" + CHOICE_NOTE, text) || CFG_GetVsNextStartupFile(0, next, nullptr))
        return;
    if (text == next)
        SetBase(0);
    else
        ExpectChoice("");
}

uint32_t PointChain::ExpectChoice(const std::string &name)
{
    if (name.empty() && !m_mayExpectChoice)
        return PLT_OK;
    const uint32_t code = WriteNote(CHOICE_NOTE, name);
    m_mayExpectChoice = code || !name.empty();
    return code;
}

uint32_t PointChain::ForgetOwner()
{
    uint32_t code = m_owner.empty() ? PLT_OK : WriteNote(OWNER_NOTE, "");
    if (!code)
        m_owner.clear();
    return code;
}

uint32_t PointChain::SetTrials(std::map<uint32_t, uint32_t> trials)
{
    if (trials == m_trials)
        return PLT_OK;
    std::string text;
    for (auto [last, vs] : trials)
        text += std::to_string(last) + " " + std::to_string(vs) + "\n";
    uint32_t code = WriteNote(PLT_DM_TRIAL_NOTE, text);
    if (!code)
        m_trials = std::move(trials);
    return code;
}

uint32_t PointChain::EndTrialsFrom(uint32_t last)
{
    return SetTrials({m_trials.begin(), m_trials.lower_bound(last)});
}

uint32_t PointChain::EndTrial(uint32_t vs)
{
    if (!m_open) // nothing was put on trial since the start
        return PLT_OK;
    std::erase_if(m_tried, [vs](const Tried &one) { return one.vs == vs; });
    std::map<uint32_t, uint32_t> others = m_trials;
    std::erase_if(others, [vs](const auto &trial) { return trial.second == vs; });
    return SetTrials(std::move(others));
}

// A point more, and not some less: a save during the trial has put its changes into the startup file.
// The new point is on trial itself, so a start that is cut short here comes to the same end next time.
uint32_t PointChain::UndoTrials()
{
    ChangeBytes undo;
    std::optional<PointHead> newest;
    for (auto trial = Ready().m_trials.rbegin(); trial != m_trials.rend(); ++trial) {
        if (!m_points.contains(trial->first))
            continue;
        PointHead head;
        ChangeBytes bytes;
        if (uint32_t code = Read(trial->first, head, bytes))
            return code;
        newest = newest.value_or(head);
        std::vector<PLT_CHANGE> changes;
        size_t at = 0;
        for (PLT_CHANGE change; NextChange(bytes, at, change);)
            changes.push_back(change);
        for (auto change = changes.rbegin(); change != changes.rend(); ++change) {
            std::swap(change->pucOld, change->pucNew);
            std::swap(change->uiOldLen, change->uiNewLen);
            AppendChange(undo, *change);
        }
    }
    if (newest) {
        newest->userId = Last() + 1;
        if (Append(*newest, Last(), undo, 0)) // the note of it may find no room; the log has some
            if (uint32_t code = Append(*newest, Last(), undo))
                return code;
    }
    return SetTrials({});
}

uint32_t PointChain::SetExtra(const PointManagement::Extra &extra)
{
    return m_waits ? PLT_OK : m_management.SetExtra(extra, Base());
}

uint32_t PointChain::Delete(uint32_t from, uint32_t to)
{
    uint32_t result = PLT_OK;
    const size_t count = Points().size();
    for (auto point = m_points.lower_bound(from); point != m_points.end() && point->first <= to;) {
        uint32_t last = point->first;
        uint32_t code = plt::RemoveFile(Path(last)); // half a one, perhaps, while the log has the point
        ++point;
        if (code && code != PLT_ERR_NO_FILE)
            result = Report(code, "delete a point");
        else
            Erase(last);
    }
    const bool isLogRight = m_log.IsEmpty() || (count == m_points.size() && count != 0);
    uint32_t code = isLogRight ? PLT_OK : ForgetInLog(from, to);
    return result ? result : code;
}

// The log must not bring back what was deleted.
uint32_t PointChain::ForgetInLog(uint32_t from, uint32_t to)
{
    m_sealed = false;
    if (m_points.empty())
        return m_log.Reset();
    Deletion deletion{from, to};
    if (!m_log.Fits(sizeof deletion))
        return Settle();
    return m_log.Append({reinterpret_cast<const uint8_t *>(&deletion), sizeof deletion});
}

uint32_t PointChain::DropLast()
{
    if (Points().empty())
        return PLT_OK;
    uint32_t last = m_points.rbegin()->first;
    uint32_t code = Delete(last, last);
    Flush(m_folder);
    return code;
}

uint32_t PointChain::DeleteUpTo(uint32_t last)
{
    return Delete(0, Ready().m_trials.empty() ? last : std::min(last, m_trials.begin()->first - 1));
}

uint32_t PointChain::DeleteAll()
{
    if (uint32_t code = GiveUpWaiting())
        return code;
    m_management.base = Base();
    uint32_t result = Delete(0, NONE);
    for (const std::string &name : plt::Matches(m_folder + "/cfgdiff_*"))
        if (uint32_t code = plt::RemoveFile(m_folder + "/" + name))
            result = Report(code, "delete a point");
    m_mayHaveLost = false; // what is lost was to go
    uint32_t code = EndTrialsFrom(0);
    return result ? result : code ? code : ForgetOwner();
}

bool PointChain::SetDamageAside()
{
    if (State(true) != PLT_ERR_POINT_DAMAGED || m_broken)
        return false;
    SetAside(m_suspect);
    return true;
}

void PointChain::RenameAside(const std::string &from, const std::string &to)
{
    for (const std::string &name : plt::Matches(m_folder + "/" + from + "cfgdiff_*"))
        plt::MoveFile(m_folder + "/" + name, m_folder + "/" + to + name.substr(from.size()));
}

// It would come on top of what has followed.
void PointChain::GiveUpUnread()
{
    if (!std::exchange(m_isUnread, false))
        return;
    RenameAside(UNREAD, BAD);
    if (!m_log.IsUnread())
        return;
    plt::RemoveFile(m_folder + "/" + LOG);
    m_log.Open(m_folder + "/" + LOG, [](std::span<const uint8_t>) {});
}

uint32_t PointChain::SetAside(uint32_t from)
{
    const bool isUnread = from && m_cannotRead;
    m_isUnread |= isUnread;
    uint32_t result = Ready().m_log.IsEmpty() ? PLT_OK : Settle();
    m_mayHaveLost = false; // who sets points aside knows
    while (!m_points.empty() && m_points.rbegin()->first >= from) {
        uint32_t last = m_points.rbegin()->first;
        std::string name = NameOf(m_points.rbegin()->second.first, last);
        if (uint32_t code = plt::MoveFile(m_folder + "/" + name, m_folder + "/" + (isUnread ? UNREAD : BAD) + name))
            result = Report(code, "set a point aside");
        Erase(last);
    }
    std::vector<std::string> bad = plt::Matches(m_folder + "/badcfgdiff_*"); // by number
    for (size_t i = 0; i + MOST_SET_ASIDE < bad.size(); ++i)
        plt::RemoveFile(m_folder + "/" + bad[i]);
    uint32_t code = EndTrialsFrom(from);
    return result ? result : code;
}

} // namespace model
