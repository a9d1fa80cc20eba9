// A generator's records on their way to a consumer, from the first hello to the generator's end.
#include "rdm/distribution.h"

#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "rdm/consumer.h"
#include "rdm/generator.h"
#include "rdm/partner.h"
#include "tests/fixture/component.h"

namespace
{

// Calls the handlers of the component directly with messages built by hand and reads their return
// codes and answers. What the component sends on its own account travels through the queue to two
// peers, which keep it as text.
class DistributionTest : public ComponentTest
{
protected:
    // Needs the way back to the fixture because Describe reads trees with the memory of the
    // component under test.
    struct Peer {
        DistributionTest *test;
        std::vector<std::string> heard;
        uint32_t uiCid = 0;
        static void Hear(DMS_MSG *pstMsg, void *pvPeer)
        {
            auto *peer = static_cast<Peer *>(pvPeer);
            peer->heard.push_back(peer->test->Describe(pstMsg));
        }
        // Nothing is delivered before the queue runs, so this runs it first. The list is emptied,
        // and the next call returns what came after this one.
        std::vector<std::string> Heard()
        {
            PLT_RunUntilIdle(5000);
            return std::exchange(heard, {});
        }
    };

    void SetUp() override
    {
        // Has to come first, as the lines below work on pstLocal. The peers come last, when their
        // messages already have a handler.
        ComponentTest::SetUp();
        ASSERT_EQ(RDM_Init_Env(pstLocal), CFG_OK);
        pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
        // Takes what reaches the component through the queue. The handlers for subscriptions,
        // queries and data are called by Ask and Generate instead.
        onMessage = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstData) {
            return RDM_OnMsgHaMsgTypeIsSubscribe(0, pstMsg, pstData);
        };
        consumer.uiCid = PLT_AddPeer(PLT_TYPE_NETCONF, 1, Peer::Hear, &consumer);
        generator.uiCid = PLT_AddPeer(PLT_TYPE_NETCONF, 2, Peer::Hear, &generator);
    }
    void TearDown() override
    {
        // Before the base class, in the reverse order of SetUp, since this still needs pstLocal.
        RDM_UnInit_Env(pstLocal);
        ComponentTest::TearDown();
    }

    // The records of a tree: operation, class and fields of each; in answers the results.
    std::string Records(const void *pvTree, uint32_t uiLen)
    {
        // Each part starts with a blank, so that Describe can put the type right in front: "17 op2
        // 0=gen 1=0 2=8" is a deletion with three fields, each given as number and value.
        std::string text;
        CMF_MOTREE *pstTree = CMF_MOTree_Read(pstLocal->stHead.pvMem, pvTree, uiLen);
        if (!pstTree)
            return " no tree";
        // 999 stands for a node that is absent or cannot be read, so an operation left out shows
        // up as "op999" and a result without its code counts as failed.
        const auto Int = [&](const CMF_MONODE *pstParent, uint16_t usId) {
            uint16_t usNode = 0;
            uint8_t ucKind = 0;
            uint32_t uiValue = 0;
            const void *pvData = nullptr;
            const CMF_MONODE *pstNode = PLT_MOTreeFind(pstTree, pstParent, usId);
            return pstNode && PLT_MOTreeNodeGet(pstNode, &usNode, &ucKind, &uiValue, &pvData) == 0 ? uiValue : 999;
        };
        for (CMF_MONODE *pstRec = CMF_MOTree_GetFirstClass(pstTree, nullptr, PLT_MO_RECORDS); pstRec;
             pstRec = CMF_MOTree_GetFirstClass(pstTree, pstRec, PLT_MO_RECORDS)) {
            text += " op" + std::to_string(Int(pstRec, RDM_NODE_OPERATION));
            const CMF_MONODE *pstFields = PLT_MOTreeFind(pstTree, pstRec, RDM_NODE_FIELDS);
            for (CMF_MONODE *pstField = PLT_MOTreeNext(pstTree, pstFields, nullptr); pstField;
                 pstField = PLT_MOTreeNext(pstTree, pstFields, pstField)) {
                uint16_t usId = 0;
                uint8_t ucKind = 0;
                uint32_t uiValue = 0;
                const void *pvData = nullptr;
                PLT_MOTreeNodeGet(pstField, &usId, &ucKind, &uiValue, &pvData);
                // The generator's id is given out when the peer is added, so it is replaced by a
                // fixed word that expectations can name. Another field that happened to hold the
                // same value would be shown so too.
                text +=
                    " " + std::to_string(usId) + "=" + (uiValue == generator.uiCid ? "gen" : std::to_string(uiValue));
            }
        }
        // A second pass over the nodes at the root finds the results, one for each record, where
        // child 1 holds the code and 0 means success. Trees of plain data have no such nodes and
        // gain nothing here.
        for (const CMF_MONODE *pstNode = PLT_MOTreeNext(pstTree, nullptr, nullptr); pstNode;
             pstNode = PLT_MOTreeNext(pstTree, nullptr, pstNode)) {
            uint16_t usId = 0;
            uint8_t ucKind = 0;
            uint32_t uiValue = 0;
            const void *pvData = nullptr;
            PLT_MOTreeNodeGet(pstNode, &usId, &ucKind, &uiValue, &pvData);
            if (usId == PLT_MO_RESULT)
                text += Int(pstNode, 1) ? " failed" : " ok";
        }
        CMF_MOTree_Delete(pstTree);
        return text;
    }
    std::string Describe(const DMS_MSG *pstMsg)
    {
        const std::string type = std::to_string(pstMsg->ucMsgType);
        if (pstMsg->ucMsgType != CFG_APPCFGI_DISTRIBUTE)
            return type;
        const auto *pstBlock = reinterpret_cast<const CFG_CFGI_BLOCK *>(AppcfgiHead(pstMsg) + 1);
        return type + Records(pstBlock + 1, pstBlock->usLen);
    }

    // Returns the handler's own code. The answer to the consumer is not handed back through
    // pstRsp, which has to stay null, but is found in consumer.Heard().
    uint32_t Ask(CFG_MSG_FN *pfn, uint8_t ucType, uint32_t uiOperation, std::vector<uint32_t> classes)
    {
        const uint32_t uiLen = sizeof(CFG_APPCFGI_MSG_HDR) + sizeof(RDM_CUM_REQUEST);
        DMS_MSG *pstMsg = CFG_MsgCreate(consumer.uiCid, static_cast<uint32_t>(uiLen + classes.size() * 4));
        CFG_CommMsgRecvIIDSet(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
        CFG_CommMsgSendIdSet(pstMsg, consumer.uiCid);
        CFG_CommMsgRecvIdSet(pstMsg, CID);
        pstMsg->ucMsgType = ucType;
        // Counts the request and its classes, 4 bytes each, but not the head in front of them,
        // which uiLen includes.
        AppcfgiHead(pstMsg)->usDataLen = static_cast<uint16_t>(sizeof(RDM_CUM_REQUEST) + classes.size() * 4);
        auto *pstAsk = reinterpret_cast<RDM_CUM_REQUEST *>(AppcfgiHead(pstMsg) + 1);
        pstAsk->opCode = uiOperation;
        pstAsk->hCompId = consumer.uiCid;
        pstAsk->classNum = static_cast<uint16_t>(classes.size());
        // With no classes the vector's data may be null, which memcpy must not be given even for a
        // length of 0.
        if (!classes.empty())
            memcpy(pstAsk->auiClassId, classes.data(), classes.size() * 4);
        DMS_MSG *pstRsp = nullptr;
        const uint32_t uiRet = pfn(pstMsg, pstLocal, &pstRsp);
        EXPECT_EQ(pstRsp, nullptr);
        // The handler leaves the request to its caller, here as in Generate and Hello.
        DMS_MsgFree(pstMsg);
        return uiRet;
    }

    // Fields are pairs of number and value, so that a test can leave one out or use a number that
    // does not belong.
    struct Record {
        uint32_t uiOperation;
        std::vector<std::pair<uint16_t, uint32_t>> fields;
    };
    // What the generator is answered.
    std::string Generate(const std::vector<Record> &records, uint32_t uiClass = RDM_CLASS_COND_ALL,
                         uint16_t usBlock = 169)
    {
        CMF_MOTREE *pstTree = PLT_MOTreeCreate(pstLocal->stHead.pvMem);
        PLT_MOTreeAddInt(pstTree, nullptr, PLT_MO_SEQUENCE, 77);
        CMF_MONODE *pstRecords = PLT_MOTreeAddContainer(pstTree, nullptr, PLT_MO_RECORDS);
        for (const Record &record : records) {
            CMF_MONODE *pstRec = PLT_MOTreeAddContainer(pstTree, pstRecords, RDM_NODE_RECORD);
            PLT_MOTreeAddInt(pstTree, pstRec, RDM_NODE_CLASS, uiClass);
            PLT_MOTreeAddInt(pstTree, pstRec, RDM_NODE_OPERATION, record.uiOperation);
            CMF_MONODE *pstFields = PLT_MOTreeAddContainer(pstTree, pstRec, RDM_NODE_FIELDS);
            for (auto [usId, uiValue] : record.fields)
                PLT_MOTreeAddInt(pstTree, pstFields, usId, uiValue);
        }
        const uint32_t uiLen = CMF_MOTree_GetWriteLen(pstTree);
        // The 4 bytes are for the type and length of the block that precedes the tree.
        DMS_MSG *pstMsg = CFG_MsgAlloc(&generator.uiCid, 5, CFG_INTF_SMP, CFG_SUBINTF_CFG, 4 + uiLen);
        CFG_CommMsgSendIdSet(pstMsg, generator.uiCid);
        CFG_CommMsgRecvIdSet(pstMsg, CID);
        pstMsg->ucMsgType = CFG_CFGI_GENERATE_DATA;
        auto *pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(CfgiHead(pstMsg) + 1);
        pstBlock->usType = usBlock;
        // The length has 16 bits, so the tree has to stay below 65536 bytes.
        pstBlock->usLen = static_cast<uint16_t>(uiLen);
        CMF_MOTree_WriteEx(pstTree, nullptr, pstBlock + 1, uiLen);
        CMF_MOTree_Delete(pstTree);
        DMS_MSG *pstRsp = nullptr;
        // The handler reports success even if records fail; their failure is seen in the answer
        // alone.
        EXPECT_EQ(RDM_MsgGenerateDataProc(pstMsg, pstLocal, &pstRsp), CFG_OK);
        // Tells a handler that gave no answer from one whose answer holds no results, which would
        // be an empty text.
        std::string answer = "nothing";
        if (pstRsp) {
            pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(CfgiHead(pstRsp) + 1);
            answer = Records(pstBlock + 1, pstBlock->usLen);
            DMS_MsgFree(pstRsp);
        }
        DMS_MsgFree(pstMsg);
        return answer;
    }
    void Hello()
    {
        DMS_MSG *pstMsg = CFG_MsgAlloc(&generator.uiCid, 4, CFG_INTF_SMP, CFG_SUBINTF_CFG, 0), *pstRsp = nullptr;
        CFG_CommMsgSendIdSet(pstMsg, generator.uiCid);
        EXPECT_EQ(RDM_MsgGeneratorHelloProc(pstMsg, pstLocal, &pstRsp), CFG_OK);
        DMS_MsgFree(pstMsg);
    }

    // The ids stay 0 until SetUp adds the peers.
    Peer consumer{this}, generator{this};
};

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(DistributionTest, AConsumerGetsWhatIsThereAndThenEveryChange)
{
    const uint32_t uiGen = generator.uiCid;
    EXPECT_EQ(Generate({{RDM_OP_ADD, {{0, uiGen}, {1, 1}, {2, 1}}}}), "nothing"); // before its hello
    Hello();
    EXPECT_THAT(generator.Heard(), ElementsAre("72"));
    for (uint32_t n = 1; n <= 4; ++n)
        EXPECT_EQ(Generate({{RDM_OP_ADD, {{0, uiGen}, {1, n}, {2, 8}}}}), " ok");

    EXPECT_EQ(Ask(RDM_SubscribeProc, CFG_APPCFGI_SUBSCRIBE, RDM_CUM_SUBSCRIBE, {RDM_CLASS_COND_ALL}), CFG_OK);
    EXPECT_THAT(consumer.Heard(), ElementsAre("15"));
    EXPECT_EQ(Ask(RDM_QueryFullProc, CFG_APPCFGI_QUERY_FULL, RDM_CUM_FIRST_GET, {}), CFG_OK);
    // Four records come in two messages, three in the first and the fourth alone, so the
    // expectation also fixes where the answer is split.
    EXPECT_THAT(consumer.Heard(),
                ElementsAre("16", "17 op0 0=gen 1=1 2=8 op0 0=gen 1=2 2=8 op0 0=gen 1=3 2=8", "17 op0 0=gen 1=4 2=8"));

    // Sent twice in one message: the first finds no such record and is passed on as an addition,
    // op0, the second finds it and becomes a change, op1.
    const Record stNew{RDM_OP_ADD_OR_MODIFY, {{0, uiGen}, {1, 9}, {2, 9}}};
    EXPECT_EQ(Generate({stNew, stNew}), " ok");
    EXPECT_THAT(consumer.Heard(), ElementsAre("17 op0 0=gen 1=9 2=9", "17 op1 0=gen 1=9 2=9"));
    // A key field that is left out moves no other.
    EXPECT_EQ(Generate({{RDM_OP_DELETE, {{0, uiGen}, {2, 8}}}}), " ok");
    // Field 1, which was left out, arrives as 0, and the 8 stays in field 2.
    EXPECT_THAT(consumer.Heard(), ElementsAre("17 op2 0=gen 1=0 2=8"));

    PLT_RemovePeer(uiGen, true);
    EXPECT_THAT(consumer.Heard(), ElementsAre("17 op9 0=gen"));
    // Starts at a value other than the expected 0, so that the count must really have been
    // written.
    uint32_t uiNum = 9;
    EXPECT_EQ(CMF_TPC_GetRecordNum(pstLocal->stRdm.uiDbId, RDM_CLASS_COND_ALL, &uiNum), CFG_OK);
    EXPECT_EQ(uiNum, 0u);
    EXPECT_EQ(RDM_FindGenStatusNode(uiGen, pstLocal), nullptr);
}

TEST_F(DistributionTest, EachRecordHasItsOwnResult)
{
    const uint32_t uiGen = generator.uiCid;
    Hello();
    EXPECT_THAT(generator.Heard(), ElementsAre("72"));
    const Record stGood{RDM_OP_ADD, {{0, uiGen}, {1, 1}, {2, 1}}}, stOther{RDM_OP_ADD, {{0, uiGen}, {1, 2}, {2, 1}}};
    // A change without fields, an addition with nothing but field 3, and an operation 5. Each
    // stands between two good records, which shows that a failure stops neither the one before nor
    // the one after it.
    for (const Record &stBad : {Record{RDM_OP_MODIFY, {}}, Record{RDM_OP_ADD, {{3, 1}}}, Record{5, {{0, uiGen}}}}) {
        EXPECT_EQ(Generate({stGood, stBad, stOther}), " ok failed ok");
        // Names the generator alone and so removes both good records. If one stayed, adding it in
        // the next round would fail, as the last expectation of this test shows.
        EXPECT_EQ(Generate({{RDM_OP_DELETE, {{0, uiGen}}}}), " ok");
    }
    EXPECT_EQ(Generate({stGood}, 5), " failed");                     // no such class
    EXPECT_EQ(Generate({stGood}, RDM_CLASS_COND_ALL, 5), " failed"); // no such block
    EXPECT_EQ(Generate({stGood, stGood}), " ok failed");             // there already
}

TEST_F(DistributionTest, WhoLeavesGetsNothingMore)
{
    Hello();
    Ask(RDM_SubscribeProc, CFG_APPCFGI_SUBSCRIBE, RDM_CUM_SUBSCRIBE, {RDM_CLASS_COND_ALL, RDM_CLASS_IP});
    // Lets the subscription be answered before the query is made. Nothing is taken from the list,
    // so both answers are read together below.
    PLT_RunUntilIdle(5000);
    Ask(RDM_QueryFullProc, CFG_APPCFGI_QUERY_FULL, RDM_CUM_FIRST_GET, {});
    EXPECT_THAT(consumer.Heard(), ElementsAre("15", "16"));
    // Names one of the two classes, yet the record of the other class below is not heard either:
    // this request ends the whole subscription.
    EXPECT_EQ(Ask(RDM_SubscribeProc, CFG_APPCFGI_SUBSCRIBE, RDM_CUM_UNSUBSCRIBE, {RDM_CLASS_IP}), CFG_OK);
    EXPECT_THAT(consumer.Heard(), ElementsAre("15"));
    EXPECT_EQ(Generate({{RDM_OP_ADD, {{0, generator.uiCid}, {1, 1}, {2, 1}}}}), " ok");
    EXPECT_THAT(consumer.Heard(), IsEmpty());
    // Who names no class only wants to know that the component is there.
    EXPECT_EQ(Ask(RDM_SubscribeProc, CFG_APPCFGI_SUBSCRIBE, RDM_CUM_SUBSCRIBE, {}), RDM_ERR_PARA_INVALID);
    // One message arrives although the handler returned an error, and no status is kept for the
    // consumer afterwards.
    EXPECT_EQ(consumer.Heard().size(), 1u);
    EXPECT_EQ(RDM_FindCumStatusNode(consumer.uiCid, pstLocal), nullptr);
}

} // namespace
