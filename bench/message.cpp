// The road of every request: allocated, sent, handed to its receiver, answered, freed.
#include <benchmark/benchmark.h>
#include <cstdlib>

#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

namespace
{

constexpr uint32_t Cid = 0x80CB0101;

class MessageRoad : public benchmark::Fixture
{
public:
    void SetUp(benchmark::State &) override
    {
        // The library calls SetUp before each run, also for those by which it finds the number of
        // iterations, and may use the same object again. A count left over would break the
        // comparison at the end of RequestAndAnswer.
        answers = 0;
        setenv("PLT_BOARD", "/tmp/bench_message", 1);
        PLT_CFG cfg{.uiBoard = 1, .bManualClock = true, .bManualHa = true};
        PLT_Start(&cfg);
        PLT_COMP comp{.uiPid = Cid,
                      .uiCid = Cid,
                      .pfnConstruct = [](uint32_t, uint32_t, uint32_t, CFG_LOCAL_DATA *) { return 0u; },
                      .pfnMsgProc = Answer};
        PLT_HostComp(&comp);
        // The callback has no captures and gets the counter as its context pointer. It therefore
        // writes into this fixture, which must outlive the peer; TearDown stops the platform
        // before that.
        agent = PLT_AddPeer(
            PLT_TYPE_NETCONF, 1, [](DMS_MSG *, void *answers) { ++*static_cast<uint64_t *>(answers); }, &answers);
    }
    void TearDown(benchmark::State &) override { PLT_Stop(); }

    // Answers whoever sent the request, by the sender's identifier in the message.
    static uint32_t Answer(DMS_MSG *request, CFG_LOCAL_DATA *)
    {
        uint32_t own = Cid;
        DMS_MSG *answer = CFG_MsgAlloc(&own, 1, 1, 6, 12);
        return QEB_SEND_MSG(DMS_MsgSendCidGet(request), 0, 0x0106, answer, 52);
    }
    uint32_t agent = 0;
    uint64_t answers = 0;
};

BENCHMARK_DEFINE_F(MessageRoad, RequestAndAnswer)(benchmark::State &state)
{
    uint32_t length = static_cast<uint32_t>(state.range(0));
    for (auto _ : state) {
        DMS_MSG *request = QEB_MsgAlloc_F(agent, length, __FILE__, __LINE__);
        QEB_SEND_MSG(Cid, 0, 0x0106, request, length);
        // One step hands the request to Answer, the other hands the answer to the agent.
        PLT_Step();
        PLT_Step();
    }
    if (answers != static_cast<uint64_t>(state.iterations()))
        state.SkipWithError("an answer is missing");
}
BENCHMARK_REGISTER_F(MessageRoad, RequestAndAnswer)->Arg(360)->Arg(8000);

BENCHMARK_DEFINE_F(MessageRoad, ManyAtOnce)(benchmark::State &state)
{
    constexpr int many = 1000;
    for (auto _ : state) {
        // All requests are waiting before the first is handled, so a cost that grows with the
        // length of the queue would show here.
        for (int i = 0; i < many; i++)
            QEB_SEND_MSG(Cid, 0, 0x0106, QEB_MsgAlloc_F(agent, 360, __FILE__, __LINE__), 360);
        PLT_RunUntilIdle(10000);
    }
    // An item is a request together with its answer.
    state.SetItemsProcessed(state.iterations() * many);
}
BENCHMARK_REGISTER_F(MessageRoad, ManyAtOnce);

void AtomsWrittenAndRead(benchmark::State &state)
{
    const char record[60] = "a record";
    for (auto _ : state) {
        DMS_MSG *msg = nullptr;
        CMF_CreateInitMsg(2, 1, &msg);
        for (int i = 0; i < state.range(0); i++)
            CMF_AddAtom(msg, 0, 0x100, sizeof record, record, 5);
        CMF_ATOM *atom = nullptr;
        // A null atom asks for the first one, and each call moves on from the one before until the
        // result is no longer 0.
        while (CMF_GetNextAtom(msg, &atom) == 0)
            benchmark::DoNotOptimize(atom);
        // This message is never sent, so nobody else takes it over and it must be freed here.
        DMS_MsgFree(msg);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(AtomsWrittenAndRead)->Arg(1)->Arg(16)->Arg(256);

} // namespace
