// The configuration points of this board, in order. Only this folder's files include this
// header.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "platform/model/point_file.h"

namespace model
{

class PointChain
{
public:
    static constexpr size_t EXTRA_SIZE = 10804; // of a running database's description, from byte 264 on
    using Extra = std::array<uint8_t, EXTRA_SIZE>;

    struct Point {
        uint32_t first = 0, size = 0;
        bool checked = false; // the file was read, or written, and is whole
        PointHead head;       // valid when checked
    };

    static PointChain &Get();

    // Reads the folder again. Everything else does it first when nobody has.
    uint32_t Open();
    void Forget();

    const std::map<uint32_t, Point> &Points() { return Ready().m_points; } // by last number
    std::string Path(uint32_t last);
    uint32_t Base();
    uint32_t Last();
    // 0x8015C3, 0x8015CD, 0x8015C4 or 0, as in point.h. After the files were once read, and for
    // points that were written here, this costs the same however many there are.
    uint32_t State(bool readFiles);

    // Appends the point of a commit; its numbers are set here. flowId: that of the running
    // database.
    uint32_t Append(PointHead head, uint32_t flowId, const ChangeBytes &changes);
    // A commit went on without its point: only a save makes the chain whole.
    void Break() { m_broken = true; }
    bool IsBroken() const { return m_broken; }

    uint32_t SetBase(uint32_t base);
    uint32_t SetExtra(const Extra &extra); // in host order
    uint32_t GetExtra(Extra &extra);
    // Takes the newest point back, durably: its commit failed.
    uint32_t DropLast();
    uint32_t DeleteUpTo(uint32_t last);
    // Deletes the points and the management file; the base stays known.
    uint32_t DeleteAll();
    // Takes the points from that one on out of the chain, as "badcfgdiff_...".
    uint32_t SetAside(uint32_t from);
    uint64_t Bytes() { return Ready().m_bytes; }

private:
    uint32_t Delete(uint32_t last);
    void Erase(uint32_t last);
    void Changed() { m_state[0] = m_state[1] = std::nullopt; }
    PointChain &Ready();
    uint32_t Check(bool readFiles);
    uint32_t WriteManagement();
    void ReadManagement();

    bool m_open = false, m_broken = false;
    bool m_hasBase = false, m_hasExtra = false;
    std::string m_folder;
    std::map<uint32_t, Point> m_points;
    uint64_t m_bytes = 0;
    uint32_t m_base = 0;
    Extra m_extra{};
    // What Check found by names alone, and with files, while nothing but Append has changed the
    // chain.
    std::optional<uint32_t> m_state[2];
};

// Writes the point of a commit, unless points are off. A caller that goes on with the commit
// after a failure breaks the chain.
uint32_t WriteCommitPoint(uint32_t cdb, uint32_t rdb, uint16_t session, const CFG_LOCAL_DATA *local);

} // namespace model
