// The configuration points of this board, in order. Only this folder's files include this
// header.
//
// A new point is first written to a log, which makes it durable quickly; its file follows when
// somebody asks for files, when the log is full, and at the end. After a crash the log brings
// back what has no file yet.
//
// Two notes beside the points tell the next start what was under way: the choice of another
// startup file, and the points of trials that nobody has confirmed.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "platform/model/point_file.h"
#include "platform/model/point_log.h"
#include "platform/model/point_management.h"

namespace model
{

class PointChain
{
public:
    struct Point {
        uint32_t first = 0, size = 0;
        bool checked = false;       // it is whole
        PointHead head;             // valid when checked
        std::vector<uint8_t> bytes; // while it has no file
    };

    static PointChain &Get();
    ~PointChain() { Close(); }

    // Reads the folder again. Everything else does it first when nobody has.
    uint32_t Open();
    // Forgets everything; all files are there then.
    void Close();

    const std::map<uint32_t, Point> &Points() { return Ready().m_points; } // by last number
    uint32_t Read(uint32_t last, PointHead &head, ChangeBytes &changes);
    // Every point gets its file.
    uint32_t WriteFiles();
    std::string Path(uint32_t last);
    uint32_t Base();
    // The base was set to 0: the points don't build on what the next start loads.
    bool IsVoid() { return Ready().m_management.base == 0; }
    // The start could not load what the points build on, and the next one may. Until there is another base the chain is
    // empty, with the base 0, and the disk stays as it is. The numbers go on, so that no point which waits comes on top of
    // a database that is saved meanwhile. A trial's points follow with the new base: it is to be taken back from what was
    // saved. False: there is nothing that could wait.
    bool LeaveToNextStart();
    bool Waits() const { return m_waits; }
    uint32_t Last();
    // PLT_ERR_NO_POINT, PLT_ERR_POINTS_OLDER, PLT_ERR_POINT_DAMAGED or 0, as in point.h. After the points were
    // once read, and for those that were written here, this costs the same however many there are.
    uint32_t State(bool readPoints);

    // Appends the point of a commit; its numbers are set here. flowId: that of the running
    // database. trial: the virtual system whose trial the commit belongs to.
    uint32_t Append(PointHead head, uint32_t flowId, const ChangeBytes &changes, std::optional<uint32_t> trial = {});
    // A commit went on without its point: only a new base makes the chain whole.
    void Break() { m_broken = true; }
    bool IsBroken() const { return m_broken; }
    // Whether the newest points may be missing, which leaves no gap. Told once.
    bool TakeLoss() { return std::exchange(m_mayHaveLost, false); }

    // Points on trial are kept also below the base, until their trial ends.
    uint32_t EndTrial(uint32_t vs);
    // Appends the point that takes back all that is on trial, and ends the trials.
    uint32_t UndoTrials();

    // Should the board end before the base is set again, and start from that file, the base is 0.
    // An empty name takes that back, and so does a new point.
    uint32_t ExpectChoice(const std::string &name);
    // The only database that the points may be merged into, by a note of older software; empty: any. A new point and
    // DeleteAll end that.
    const std::string &Owner() { return Ready().m_owner; }
    uint32_t SetBase(uint32_t base);
    uint32_t SetExtra(const PointManagement::Extra &extra);
    uint32_t GetExtra(PointManagement::Extra &extra) { return Ready().m_management.GetExtra(extra); }
    // Takes the newest point back, durably: its commit failed.
    uint32_t DropLast();
    uint32_t DeleteUpTo(uint32_t last);
    // Deletes the points and the management file; the base stays known.
    uint32_t DeleteAll();
    // Takes the points from that one on out of the chain, as "badcfgdiff_...". When it can't be read just now they are
    // "unreadcfgdiff_...": the next start tries them again, unless a point or a save has followed.
    uint32_t SetAside(uint32_t from);
    // The same from the first point that is damaged or lies behind a gap. False: there is none.
    bool SetDamageAside();
    uint64_t Bytes() { return Ready().m_bytes; }

private:
    PointChain &Ready();
    void Forget();
    void ReadFolder();
    void TakeFromLog(std::span<const uint8_t> bytes);
    // Makes all files durable and empties the log.
    uint32_t Settle();
    uint32_t Write(uint32_t last, Point &point);
    uint32_t Delete(uint32_t from, uint32_t to);
    uint32_t ForgetInLog(uint32_t from, uint32_t to);
    void Put(uint32_t last, Point point);
    void Erase(uint32_t last);
    void Changed() { m_state[0] = m_state[1] = std::nullopt; }
    uint32_t Check(bool readPoints);
    uint32_t WriteNote(const char *name, const std::string &text);
    void ReadNotes();
    void RenameAside(const std::string &from, const std::string &to);
    void GiveUpUnread();
    uint32_t GiveUpWaiting();
    uint32_t SetTrials(std::map<uint32_t, uint32_t> trials);
    uint32_t EndTrialsFrom(uint32_t last);
    uint32_t ForgetOwner();

    bool m_open = false, m_broken = false;
    bool m_waits = false;       // all that is on the disk, as the database below it could not be loaded
    uint32_t m_lastWaiting = 0; // the newest point there
    struct Tried {
        PointHead head;
        uint32_t flowId;
        ChangeBytes changes;
        uint32_t vs;
    };
    std::vector<Tried> m_tried; // meanwhile
    bool m_mayHaveLost = false;
    bool m_cannotRead = false; // the point that was to be read last
    bool m_isUnread = false;   // points, or the log, are left for the next start to read, unless a new point follows
    bool m_mayExpectChoice = true;
    bool m_sealed = false;   // the log holds nothing but the seal
    uint32_t m_sealedAt = 0; // the point that it names, unless that was deleted since
    std::string m_folder;
    std::map<uint32_t, Point> m_points;
    std::string m_owner;
    std::map<uint32_t, uint32_t> m_trials; // the virtual system, by the point's last number
    PointLog m_log;
    PointManagement m_management;
    uint64_t m_bytes = 0;
    uint32_t m_suspect = 0; // the point that Check looked at last
    // What Check found by names alone, and with the points' content, while nothing but Append
    // has changed the chain.
    std::optional<uint32_t> m_state[2];
};

// Writes the point of a commit, unless points are off. A caller that goes on with the commit
// after a failure breaks the chain.
uint32_t WriteCommitPoint(uint32_t cdb, uint32_t rdb, uint16_t session, const CFG_LOCAL_DATA *local);

} // namespace model
