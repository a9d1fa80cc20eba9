#include "platform/depository/session_table.h"

#include <bit>
#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/depository/candidate_store.h"

namespace dep
{

namespace
{

constexpr uint32_t TEMPORARY = 0x40000000;
constexpr uint32_t RESERVED = 0x80000000;
constexpr size_t SLOTS = 0x10000;

// Users' sessions come first, temporary ones after them, reserved ones are never found.
int32_t RankOf(const CFG_SESSION_CB &record)
{
    if (record.uiType & RESERVED)
        return -1;
    return (record.uiType & TEMPORARY ? 0x10000 : 0) | record.usSsnId;
}

} // namespace

void IdSet::Add(uint16_t id)
{
    words_[id >> 6] |= 1ull << (id & 63);
    filled_[id >> 12] |= 1ull << (id >> 6 & 63);
}

void IdSet::Remove(uint16_t id)
{
    words_[id >> 6] &= ~(1ull << (id & 63));
    if (words_[id >> 6] == 0)
        filled_[id >> 12] &= ~(1ull << (id >> 6 & 63));
}

int32_t IdSet::AtOrAfter(uint32_t id) const
{
    if (id > 0xFFFF)
        return -1;
    uint32_t word = id >> 6;
    if (uint64_t rest = words_[word] & (~0ull << (id & 63)))
        return static_cast<int32_t>(word << 6) + std::countr_zero(rest);

    uint32_t next = word + 1;
    for (uint32_t group = next >> 6; group < filled_.size(); ++group) {
        uint64_t rest = filled_[group];
        if (group == next >> 6)
            rest &= ~0ull << (next & 63);
        if (rest) {
            word = (group << 6) + std::countr_zero(rest);
            return static_cast<int32_t>(word << 6) + std::countr_zero(words_[word]);
        }
    }
    return -1;
}

Session::Session(const CFG_SESSION_CB &block)
{
    memcpy(&record, &block, offsetof(CFG_SESSION_CB, usTransIdCounter));
    record.pstCandidate = new DEP_CANDIDATE;
}

Session::~Session()
{
    if (DEP_ENV_LIST *list = record.pPriEnv) {
        const void *end = list;
        for (DEP_ENV_VALUE *value = list->pstNext; value && value != end;) {
            DEP_ENV_VALUE *next = value->pstNext;
            free(value->pValue);
            free(value);
            value = next;
        }
        free(list);
    }
    free(record.puiForbidAction);
    for (DEP_OPER_VR *node = record.pstOperVr; node;) {
        DEP_OPER_VR *next = node->pstNext;
        delete node;
        node = next;
    }
    delete record.pstCandidate;
}

size_t SessionTable::LineHash::operator()(const Session::Line &line) const
{
    uint64_t mixed = (static_cast<uint64_t>(line.vr) << 32 | line.channel) * 0x9E3779B97F4A7C15ull;
    return mixed ^ (mixed >> 32) ^ line.lr;
}

// calloc: of the half megabyte only the pages that sessions use ever become real.
SessionTable::SessionTable() : slots_(static_cast<Session **>(calloc(SLOTS, sizeof(Session *))))
{
    if (!slots_)
        throw std::bad_alloc();
}

SessionTable::~SessionTable()
{
    for (int32_t id = ids_.AtOrAfter(0); id >= 0; id = ids_.AtOrAfter(id + 1))
        delete slots_[id];
}

CFG_SESSION_CB *SessionTable::Find(uint16_t id)
{
    Session *session = slots_[id];
    if (!session)
        return nullptr;
    lent_.Add(id);
    return &session->record;
}

CFG_SESSION_CB *SessionTable::AtOrAfter(uint16_t id)
{
    int32_t found = ids_.AtOrAfter(id);
    return found < 0 ? nullptr : Find(static_cast<uint16_t>(found));
}

CFG_SESSION_CB *SessionTable::OfChannel(uint32_t lr, uint32_t vr, uint32_t channel)
{
    FileLent();
    auto found = channels_.find({lr, vr, channel});
    return found == channels_.end() ? nullptr : Find(static_cast<uint16_t>(*found->second.begin()));
}

bool SessionTable::Add(std::unique_ptr<Session> session)
{
    uint16_t id = session->record.usSsnId;
    if (slots_[id])
        return false;
    File(*session);
    ids_.Add(id);
    slots_[id] = session.release();
    return true;
}

bool SessionTable::Remove(uint16_t id)
{
    std::unique_ptr<Session> session(slots_[id]);
    if (!session)
        return false;
    slots_[id] = nullptr;
    ids_.Remove(id);
    lent_.Remove(id);
    Unfile(*session);
    return true;
}

void SessionTable::File(Session &session)
{
    const CFG_SESSION_CB &record = session.record;
    session.line = {record.uiLrId, record.uiVrId, record.uiChannelID};
    session.rank = RankOf(record);
    if (session.rank >= 0)
        channels_[session.line].insert(session.rank);
}

void SessionTable::Unfile(Session &session)
{
    if (session.rank < 0)
        return;
    auto line = channels_.find(session.line);
    line->second.erase(session.rank);
    if (line->second.empty())
        channels_.erase(line);
    session.rank = -1;
}

// Callers write domain, channel and type straight into the record that they were lent,
// so those records are filed anew before the next question about a channel.
void SessionTable::FileLent()
{
    for (int32_t id = lent_.AtOrAfter(0); id >= 0; id = lent_.AtOrAfter(id + 1)) {
        lent_.Remove(static_cast<uint16_t>(id));
        Session &session = *slots_[id];
        const CFG_SESSION_CB &record = session.record;
        if (session.rank == RankOf(record) &&
            session.line == Session::Line{record.uiLrId, record.uiVrId, record.uiChannelID})
            continue;
        Unfile(session);
        File(session);
    }
}

} // namespace dep
