// The component in the part of an application, so that a test needs none: it answers a reference
// action and the distribution of a pre-commit.
#include <algorithm>
#include <string>
#include <utility>

#include "frame/entry/test_scene.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/message/object_tree.h"
#include "query/own_class.h"

namespace
{

constexpr uint32_t FAILED = 1, NO_REQUEST = 0x00802001;
constexpr uint32_t CLASS_REFERENCE_TEST = 0x09376008;
constexpr uint32_t TREE_ANSWER = 6; // a kind of object tree

// What stands before the tree in the answer to a reference action.
#pragma pack(push, 1)
struct ReferenceAnswer {
    CFG_APPCFGI_MSG_HDR stHead;
    CFG_APPCFGI_RESULT stResult;
    uint16_t usTreeType, usTreeLen;
};
#pragma pack(pop)
static_assert(sizeof(ReferenceAnswer) == 60 && offsetof(ReferenceAnswer, usTreeLen) == 58);

std::string FirstText(CMF_MOTREE *pstTree)
{
    constexpr uint16_t FIELDS = 6, FIRST_FIELD = 1;
    constexpr uint32_t MAX_LEN = 64;
    const CMF_MONODE *pstRecord = CMF_MOTree_GetFirstClass(pstTree, nullptr, PLT_MO_RECORDS);
    const CMF_MONODE *pstFields = pstRecord ? PLT_MOTreeFind(pstTree, pstRecord, FIELDS) : nullptr;
    const CMF_MONODE *pstField = pstFields ? PLT_MOTreeFind(pstTree, pstFields, FIRST_FIELD) : nullptr;
    uint16_t usId = 0;
    uint8_t ucKind = 0;
    uint32_t uiLen = 0;
    const void *pvText = nullptr;
    if (!pstField || PLT_MOTreeNodeGet(pstField, &usId, &ucKind, &uiLen, &pvText) || ucKind != PLT_MO_BYTES || !pvText)
        return "";
    const auto *szText = static_cast<const char *>(pvText);
    return {szText, strnlen(szText, std::min(uiLen, MAX_LEN))};
}

// The classes that the test distributes, and in whose place they stand.
uint32_t HandlerClass(uint32_t uiClassId)
{
    constexpr uint32_t TEST_DATA_CHECK = 0x08150FAB, TEST_BACKUP_SERVER = 0x081502E6;
    switch (uiClassId) {
    case TEST_DATA_CHECK:
        return CFG_CLASS_DATA_CHECK_POLICY;
    case TEST_BACKUP_SERVER:
        return CFG_CLASS_BACKUP_SERVER;
    default:
        return 0;
    }
}

uint32_t ProcessAtom(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    uint16_t usSeq = 0;
    if (uint32_t uiRet = CMF_GetAtomSeq(pstAtom, &usSeq))
        return Fail(uiRet, "GetAtomSeq");
    const uint32_t uiClassId = pstAtom->uiClassId;
    CFG_DEBUG("proc dim pre commit msg, cid=0x%x, atomseq=%u", uiClassId, usSeq);
    const uint32_t uiHandlerClass = HandlerClass(uiClassId);
    if (!uiHandlerClass) {
        CFG_DEBUG("not support this dim class");
        return CFG_OK;
    }
    const CFG_ATOM_HANDLER pfn = CFG_GetDamDataHandlerByCid(uiHandlerClass, g_astCfgDamDataProcTbl);
    return Report(pfn ? pfn(pstReq, pstAtom, pstLocal, pstRsp, usSeq) : CFG_ERR_PARA_INVALID, "procdimatom");
}

} // namespace

// --- Reference actions ----------------------------------------------------------------------------

uint32_t CFG_RefActionProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_DEBUG("CFG_RefActionProc proc begin.\n");
    if (!pstReq || !pstLocal || !ppstRsp)
        return NO_REQUEST;
    if (pstReq->ucMsgType != CFG_APPCFGI_REF_ACTION)
        return CMF_AddOpInfoArea(*ppstRsp, 0, pstReq->ucMsgType, 0);
    CMF_MOTREE *pstTree = nullptr;
    uint32_t uiRet = CFG_GetMotreeFromMoMsg(pstReq, &pstTree, pstLocal);
    if (uiRet || !pstTree)
        return uiRet;
    const MoTree tree(pstTree);
    CMF_DBG_DumpObjTree(pstTree);
    const CMF_MONODE *pstRecord = CMF_MOTree_GetFirstClass(pstTree, nullptr, PLT_MO_RECORDS);
    const uint32_t uiClassId = pstRecord ? CMF_MOTree_GetClassId(pstRecord) : 0;
    CFG_DEBUG("CFG_RefActionProc uiClassId = %u.\n", uiClassId);
    if (uiClassId == CLASS_REFERENCE_TEST)
        uiRet = CFG_ActionTestRef(pstReq, pstTree, pstLocal, ppstRsp);
    CFG_DEBUG("CFG_RefActionProc proc end uiRet=%u.\n", uiRet);
    return uiRet;
}

// A tree may come in pieces, one tree at a time.
uint32_t CFG_GetMotreeFromMoMsg(DMS_MSG *pstReq, CMF_MOTREE **ppstTree, CFG_LOCAL_DATA *pstLocal)
{
    *ppstTree = nullptr;
    CMF_MO_MSG_INFO stInfo{};
    if (uint32_t uiRet = CMF_MOMsgInfo_ParseCfgBlock(pstReq, &stInfo))
        return Fail(uiRet, "ParseMoMsg");
    static struct {
        uint32_t uiSender, uiTransNo;
        std::string bytes;
    } s_stPieces;
    if (s_stPieces.uiSender != CFG_CommMsgSendIdGet(pstReq) || s_stPieces.uiTransNo != MsgTransNo(pstReq) ||
        s_stPieces.bytes.size() > PLT_MSG_MAX)
        s_stPieces = {CFG_CommMsgSendIdGet(pstReq), MsgTransNo(pstReq), {}};
    s_stPieces.bytes.append(static_cast<const char *>(stInfo.pvData), stInfo.uiLen);
    if (!stInfo.bLastFrag)
        return CFG_OK;
    CFG_DEBUG("it's last frag.");
    const std::string whole = std::exchange(s_stPieces.bytes, {});
    *ppstTree = CMF_MOTree_Read(pstLocal->stHead.pvMem, whole.data(), static_cast<uint32_t>(whole.size()));
    return *ppstTree ? CFG_OK : Fail(CFG_ERR_PARA_INVALID, "MOTree_Read");
}

uint32_t CFG_ActionTestRef(DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const std::string text = FirstText(pstTree);
    CFG_DEBUG("CFG_RefActionProc acBuf = %s.\n", text.c_str());
    if (text == "test") { // the test of an application that stays silent
        DMS_MsgFree(*ppstRsp);
        *ppstRsp = nullptr;
        return FAILED;
    }
    const uint32_t uiRet = CFG_CreateRefRspMsg(pstReq, pstTree, pstLocal, ppstRsp);
    CFG_DEBUG("CFG_CreateRefRspMsg end uiRet=%u.\n", uiRet);
    return uiRet;
}

uint32_t CFG_CreateRefRspMsg(DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t HEAD = sizeof(ReferenceAnswer), BLOCKS = HEAD - sizeof(CFG_APPCFGI_MSG_HDR);
    constexpr uint16_t BLOCK_RESULT = 13, BLOCK_TREE = 45;
    CFG_DEBUG("CFG_CreateRefRepMsg begin111.\n");
    CFG_DEBUG("CFG_CreateRefRepMsg hThisCid = %u\n.", pstLocal->ThisCid);
    if (RDMI_ObjTree_SetOpCode(pstTree, TREE_ANSWER))
        return FAILED;
    const uint32_t uiTreeLen = CMF_MOTree_GetWriteLen(pstTree);
    if (uiTreeLen > PLT_MSG_MAX - HEAD)
        return FAILED;
    Msg msg(QEB_MsgAlloc_F(pstLocal->ThisCid, uiTreeLen + HEAD, __FILE__, __LINE__));
    if (!msg)
        return FAILED;
    CFG_CommMsgIntfSet(msg.get(), CFG_INTF_SMP);
    CFG_CommMsgSubIntfSet(msg.get(), CFG_SUBINTF_APPCFG);
    CFG_CommMsgSendIdSet(msg.get(), CFG_CommMsgRecvIdGet(pstReq));
    CFG_CommMsgRecvIdSet(msg.get(), CFG_CommMsgSendIdGet(pstReq));

    ReferenceAnswer &stAnswer = *reinterpret_cast<ReferenceAnswer *>(msg.get());
    CFG_APPCFGI_MSG_HDR &stHead = stAnswer.stHead;
    stHead.usLen = __builtin_bswap16(static_cast<uint16_t>(uiTreeLen + HEAD));
    stHead.ucMsgType = CFG_APPCFGI_REF_ACTION;
    stHead.uiTransNo = pstReq->uiTransNoBe;
    stHead.usSessionId = CMF_GetSessionID(pstReq);
    stHead.usBlockNum = 2;
    stHead.usDataLen = static_cast<uint16_t>(uiTreeLen + BLOCKS);
    stHead.uiSenderId = CMF_GetAppPID(pstReq);
    CMF_SetTransType(msg.get(), CFG_MSGTRANS_TYPE_TER_RSP);
    stAnswer.stResult.usOpCode = BLOCK_RESULT;
    stAnswer.stResult.usLen = sizeof(CFG_APPCFGI_RESULT) - sizeof(CFG_CFGI_BLOCK);
    stAnswer.usTreeType = BLOCK_TREE;

    const uint32_t uiWritten = CMF_MOTree_WriteEx(pstTree, nullptr, &stAnswer + 1, uiTreeLen);
    stAnswer.usTreeLen = static_cast<uint16_t>(uiWritten);
    CFG_DEBUG("CFG_CreateRefRepMsg,uiTreeSize = %u, usOplen = %u\n.", uiTreeLen, uiWritten);
    if (uiWritten != uiTreeLen)
        return FAILED;
    stHead.ucBlockSeq = 1;
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = msg.release();
    return CFG_OK;
}

// --- Pre-commit -----------------------------------------------------------------------------------

uint32_t CFG_TestStub_AppPreCommitMsgProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t SCENE_SILENT = 107, INFO_PRE_COMMIT = 0x0D73004E;
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "AppPreCommit");
    if (DEP_IsStubTestScene(SCENE_SILENT))
        return CFG_OK;
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_TER_RSP, &pstRsp))
        return Fail(uiRet, "CreateOneMsg");
    CFG_CommMsgRecvIIDSet(pstRsp, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = pstRsp;

    uint32_t uiRet = CFG_OK;
    CMF_ATOM *pstAtom = nullptr;
    for (uint16_t usLeft = CMF_GetBlockNum(pstReq); usLeft && uiRet == CFG_OK; --usLeft) {
        uiRet = CMF_GetNextAtom(pstReq, &pstAtom);
        uiRet = uiRet ? Fail(uiRet, "GetNextAtom") : ProcessAtom(pstReq, pstAtom, pstLocal, pstRsp);
    }
    Report(CMF_AddInfoItem(pstRsp, INFO_PRE_COMMIT), "AddInfoItem");
    CFG_CommMsgRecvIdSet(pstRsp, CFG_CommMsgSendIdGet(pstReq));
    return uiRet;
}
