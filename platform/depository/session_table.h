// Where the live session records are kept.
//
// Creating, finding and deleting a session costs the same however many there are: a
// record is found by indexing with its identifier, the next identifier in use by looking
// at a few words of bits, and the session of a terminal channel by hashing.
#pragma once
#include <array>
#include <cstdlib>
#include <memory>
#include <set>
#include <unordered_map>

#include "platform/depository/depository.h"

namespace dep
{

// The 65,536 possible identifiers as bits, with one more level that tells which words are
// not empty, so that looking for the next one reads at most 17 words.
class IdSet
{
public:
    void Add(uint16_t id);
    void Remove(uint16_t id);
    // The smallest member not below `id`, or -1.
    int32_t AtOrAfter(uint32_t id) const;

private:
    std::array<uint64_t, 1024> words_{};
    std::array<uint64_t, 16> filled_{};
};

// One record with all that hangs on it and dies with it: private environment, forbidden
// actions, operated virtual systems, candidate data.
struct Session {
    explicit Session(const CFG_SESSION_CB &block);
    ~Session();
    Session(const Session &) = delete;
    Session &operator=(const Session &) = delete;

    CFG_SESSION_CB record{};

    struct Line {
        uint32_t lr, vr, channel;
        bool operator==(const Line &) const = default;
    };
    Line line{};       // where the record is filed by channel
    int32_t rank = -1; // -1: not filed
};

class SessionTable
{
public:
    SessionTable();
    ~SessionTable();

    // Null when there is none. The holder may write into the record.
    CFG_SESSION_CB *Find(uint16_t id);
    CFG_SESSION_CB *AtOrAfter(uint16_t id);
    CFG_SESSION_CB *OfChannel(uint32_t lr, uint32_t vr, uint32_t channel);

    // False when the identifier is taken already.
    bool Add(std::unique_ptr<Session> session);
    bool Remove(uint16_t id);

    // Calls `visit(CFG_SESSION_CB &)` for every session, in ascending order.
    template <class Visit> void ForEach(Visit visit)
    {
        for (int32_t id = ids_.AtOrAfter(0); id >= 0; id = ids_.AtOrAfter(id + 1))
            visit(*Find(static_cast<uint16_t>(id)));
    }

private:
    struct LineHash {
        size_t operator()(const Session::Line &line) const;
    };
    struct SlotsFree {
        void operator()(Session **slots) const { free(slots); }
    };

    void File(Session &session);
    void Unfile(Session &session);
    void FileLent();

    std::unique_ptr<Session *[], SlotsFree> slots_;
    IdSet ids_;
    // Sessions of a channel: users' sessions before temporary ones, then by identifier.
    std::unordered_map<Session::Line, std::set<int32_t>, LineHash> channels_;
    IdSet lent_; // records handed out since they were filed last
};

} // namespace dep
