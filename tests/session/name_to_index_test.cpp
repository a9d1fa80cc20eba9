// Requests that name their objects: the queue has them with indexes, and knows them again.
#include "frame/message/name_to_index.h"

#include <optional>

#include "frame/queue/message_context.h"
#include "frame/queue/queue_inspection.h"
#include "frame/queue/queue_schedule.h"
#include "tests/fixture/agents.h"

namespace
{

// Builds requests whose atoms carry a name in place of an index and checks what the queue makes of
// them. Request joins atoms from Atom and Named into one block and marks the message as naming its
// objects; Body cuts off the head, so that contents can be compared byte by byte. The tests follow
// such a request through conversion, through a conversion that fails, and through the queues,
// where a repeated request has to be found again.
constexpr uint32_t PORT = 0x07F01F01;
using Data = std::vector<uint8_t>;

void Append(Data &to, const Data &from)
{
    to.insert(to.end(), from.begin(), from.end());
}
template <class T> void Put(Data &to, T value)
{
    auto *puc = reinterpret_cast<const uint8_t *>(&value);
    to.insert(to.end(), puc, puc + sizeof(value));
}

// Lays an atom out as four bytes, a two-byte index, a two-byte length and the value. Atom(3, {1,
// 2, 3}) thus takes 4 + 2 + 2 + 3 = 11 bytes, and the value is at its end.
Data Atom(uint16_t usIndex, const Data &value)
{
    Data atom;
    Put<uint32_t>(atom, 1);
    Put(atom, usIndex);
    Put(atom, static_cast<uint16_t>(value.size()));
    Append(atom, value);
    return atom;
}
// The index 0xFFFF marks an atom that has a name instead. Its value is PORT and the name with its
// closing zero: "port1" gives 4 + 6 = 10 bytes, so the atom has 18.
Data Named(const std::string &name)
{
    Data value;
    Put(value, PORT);
    value.insert(value.end(), name.c_str(), name.c_str() + name.size() + 1);
    return Atom(0xFFFF, value);
}

class NameToIndex : public OneSessionTest
{
protected:
    board::Message Request(uint8_t ucType, uint16_t usBlock, const std::vector<Data> &atoms, uint8_t ucFlags = 0)
    {
        // The offsets 177, 10 and 12 count from the start of the block with its four-byte head.
        // The head is not part of this vector, hence the minus 4.
        Data block(ucType == CFG_CFGI_QUERY_DATA ? 180 : 16);
        block[ucType == CFG_CFGI_QUERY_DATA ? 177 - 4 : 10 - 4] = static_cast<uint8_t>(atoms.size());
        if (ucType != CFG_CFGI_QUERY_DATA)
            block[12 - 4] = ucFlags;
        for (const Data &atom : atoms)
            Append(block, atom);
        board::Writer writer(agent->Id(), ucType, session->Id(), 7);
        board::Message request = writer.Add(usBlock, block).Take();
        CfgiHead(request.get())->usCmdFlag |= CFG_CMD_FLAG_BY_NAME;
        return request;
    }
    // Leaves out the first 40 bytes, so that a change of the flags in the head does not count as a
    // change of the contents.
    static Data Body(const DMS_MSG *pstMsg)
    {
        auto *puc = reinterpret_cast<const uint8_t *>(pstMsg);
        return {puc + 40, puc + CFG_CommMsgLenGet(pstMsg)};
    }
};

// The name stands between two plain atoms, so the one behind it has to move up when the name
// shrinks to an index.
TEST_F(NameToIndex, ReplacesNamesInTheCopyAndInTheRequest)
{
    const Data plain = Atom(3, {1, 2, 3});
    struct Case {
        const char *what;
        uint8_t type;
        uint16_t block;
        uint8_t flags;
        bool converts;
    } cases[] = {
        {"an edit", CFG_CFGI_EDIT_CONFIG, 1, 0, true}, {"an action", CFG_CFGI_ACTION, 1, 0, true},
        {"a query", CFG_CFGI_QUERY_DATA, 1, 0, true},  {"a view that keeps names", CFG_CFGI_SET_CLI_VIEW, 1, 0, false},
        {"a view", CFG_CFGI_SET_CLI_VIEW, 1, 1, true}, {"a raw block", CFG_CFGI_EDIT_CONFIG, 145, 0, false},
    };
    for (const Case &c : cases) {
        board::Message request = Request(c.type, c.block, {plain, Named("port1"), plain}, c.flags);
        const Data before = Body(request.get());
        uint32_t uiResult = 0;
        DMS_MSG *pstCopy = CFG_CopyName2IndexMsg(session->Id(), request.get(), &uiResult, pstLocal);
        ASSERT_NE(pstCopy, nullptr) << c.what;
        const Data after = Body(pstCopy);
        // The request is converted in place along with the copy; both must hold the same bytes
        // afterwards.
        EXPECT_EQ(after, Body(request.get())) << c.what;
        EXPECT_EQ(after.size() < before.size(), c.converts) << c.what;
        EXPECT_EQ(after == before, !c.converts) << c.what;
        // Compares from the end backwards: the last 11 bytes must still be the plain atom,
        // wherever it has moved to.
        EXPECT_TRUE(std::equal(plain.rbegin(), plain.rend(), after.rbegin())) << c.what;
        EXPECT_EQ(CfgiHead(pstCopy)->usDataLen, after.size()) << c.what;
        EXPECT_EQ(after[2] + after[3] * 256u, after.size() - 4) << "the block's length: " << c.what;
        // The copy belongs to the caller and goes back through the component's own release.
        CFG_FreeCommMsg(pstCopy, pstLocal);
    }
}

TEST_F(NameToIndex, LeavesTheRequestAloneWhenItCannot)
{
    // The good name comes before the unknown one. Had the request been rewritten name by name, the
    // first would already be gone when the second fails, and the comparison of the bodies would
    // show it.
    board::Message request = Request(CFG_CFGI_EDIT_CONFIG, 1, {Named("port0"), Named("nowhere")});
    const Data before = Body(request.get());
    uint32_t uiResult = 0;
    EXPECT_EQ(CFG_CopyName2IndexMsg(session->Id(), request.get(), &uiResult, pstLocal), nullptr);
    EXPECT_EQ(uiResult, CFG_ERR_NAME2INDEXFAILED);
    EXPECT_EQ(Body(request.get()), before);
    EXPECT_TRUE(CfgiHead(request.get())->usCmdFlag & CFG_CMD_FLAG_BAD_NAME);

    // Lengths that lie: nothing beyond the message is read or written.
    for (uint8_t ucType : {CFG_CFGI_EDIT_CONFIG, CFG_CFGI_QUERY_DATA})
        for (size_t at = 2; at < before.size(); ++at) {
            // Each offset gets a new request, since a conversion that succeeds changes the one it
            // was given.
            board::Message bad = Request(ucType, 1, {Named("port0")});
            auto *puc = reinterpret_cast<uint8_t *>(bad.get()) + 40;
            // The offsets come from the longer request with two names, so the last ones can lie
            // behind the end of this one. Without the check the test itself would write past the
            // message.
            if (at < Body(bad.get()).size())
                puc[at] = 0xF0;
            // Some wrong bytes still allow a conversion, so either outcome is accepted; a copy, if
            // there is one, has to be released.
            if (DMS_MSG *pstCopy = CFG_CopyName2IndexMsg(session->Id(), bad.get(), &uiResult, pstLocal))
                CFG_FreeCommMsg(pstCopy, pstLocal);
        }
}

TEST_F(NameToIndex, ARequestThatIsSentAgainIsRecognised)
{
    board::Message first = Request(CFG_CFGI_EDIT_CONFIG, 1, {Named("port1")});
    // The repetition is copied before the first is queued, so it still has the name as it was
    // sent. The other differs from it in the name alone: session, type and the 7 given to the
    // writer are the same, and so cannot be what tells them apart.
    board::Message again = board::Copy(*first), other = Request(CFG_CFGI_EDIT_CONFIG, 1, {Named("port0")});
    EXPECT_FALSE(CFG_IsCFGIMsgResend(again.get(), pstLocal));
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    ASSERT_EQ(CFG_Insert2Queue(first.get(), pstLocal, pstDomain->MsgExQID, 1000, &pstContext), CFG_OK);
    EXPECT_TRUE(CFG_IsCFGIMsgResend(again.get(), pstLocal));
    EXPECT_FALSE(CFG_IsCFGIMsgResend(other.get(), pstLocal)) << "the next part of it";

    // Also after the lock was free and it went on to the next queue.
    pstLocal->CompRecv = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) {
        // Stands in for the component's receiver and puts the scheduled message straight into the
        // wait queue, where the repetition must be found as well.
        CFG_WAIT_MSG_BUF *pstNext = nullptr;
        return CFG_InsertMsg2WaitQueue(pstMsg, 1000, &pstNext, pstLocal);
    };
    ASSERT_EQ(CFG_ScheduleQueue(pstDomain->MsgExQID, pstLocal), CFG_OK);
    EXPECT_TRUE(CFG_IsCFGIMsgResend(again.get(), pstLocal));
}

} // namespace
