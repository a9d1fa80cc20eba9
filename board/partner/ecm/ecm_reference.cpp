// Reference actions and queries: the same as the plain ones, with objects and answers as trees
// (platform/message/object_tree.h).
#include <algorithm>

#include "board/partner/ecm/ecm.h"
#include "frame/state/local_data.h"
#include "platform/message/object_tree.h"
#include "vs/right.h"

namespace board
{
namespace
{

enum Node : uint16_t { RESULT_CODE = 1, RECORD = 3, CLASS = 5, FIELDS = 6 };
constexpr uint32_t KIND_ANSWER = 6;

using Tree = std::unique_ptr<CMF_MOTREE, decltype(&CMF_MOTree_Delete)>;

// A record of a tree as a row in which its fields are set.
std::optional<model::NewRow> RowOf(const CMF_MOTREE *tree, const CMF_MONODE *record)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(CMF_MOTree_GetClassId(record));
    if (!info)
        return std::nullopt;
    model::NewRow row(*info);
    const CMF_MONODE *fields = PLT_MOTreeFind(tree, record, FIELDS);
    for (const CMF_MONODE *node = nullptr; fields && (node = PLT_MOTreeNext(tree, fields, node));) {
        uint16_t fid = 0;
        uint8_t kind = 0;
        uint32_t number = 0;
        const void *bytes = nullptr;
        PLT_MOTreeNodeGet(node, &fid, &kind, &number, &bytes);
        if (!(kind == PLT_MO_INT ? row.SetNumber(fid, number)
                                 : row.Set(fid, {static_cast<const uint8_t *>(bytes), number})))
            return std::nullopt;
    }
    return row;
}

// Adds the rows that have the values which are set in the pattern.
uint32_t AddMatches(CMF_MOTREE *tree, CMF_MONODE *records, const Configuration &view, model::Row pattern)
{
    const std::span fields(pattern.Class().pstField, pattern.Class().usFieldNum);
    uint32_t failed = CFG_OK;
    const uint32_t result = ForEachRow(view, pattern.Class(), [&](model::Row row) {
        if (std::ranges::any_of(fields, [&](const MIM_FIELD_INFO &field) {
                return pattern.IsSet(field.usFid) && !std::ranges::equal(pattern.Value(field), row.Value(field));
            }))
            return;
        CMF_MONODE *record = PLT_MOTreeAddContainer(tree, records, RECORD);
        CMF_MONODE *values = record ? PLT_MOTreeAddContainer(tree, record, FIELDS) : nullptr;
        if (!values || PLT_MOTreeAddInt(tree, record, CLASS, pattern.Class().uiCid))
            failed = CFG_ERR_MALLOC_FAILED;
        for (const MIM_FIELD_INFO &field : fields)
            if (!failed && !(field.ucFlags & PLT_FIELD_SECRET))
                failed = PLT_MOTreeAddBytes(tree, values, field.usFid, row.Value(field).data(), field.usLen);
    });
    return result ? result : failed;
}

// The tree stands in the place of a result block's value, and a long one comes in pieces.
void SendTree(uint32_t sender, const DMS_MSG &request, const CMF_MOTREE *tree)
{
    constexpr uint16_t TREE = 175, RESULT = 45, RESULT_LENGTH = 8;
    constexpr size_t MOST = 60000;
    std::vector<uint8_t> bytes(CMF_MOTree_GetWriteLen(tree));
    CMF_MOTree_WriteEx(tree, nullptr, bytes.data(), static_cast<uint32_t>(bytes.size()));
    for (Bytes rest = bytes; !rest.empty();) {
        const Bytes piece = rest.first(std::min(rest.size(), MOST));
        rest = rest.subspan(piece.size());
        const uint16_t heads[] = {RESULT, RESULT_LENGTH, TREE, static_cast<uint16_t>(piece.size())};
        Writer answer(sender, request);
        answer.AddWhole(BytesOf(heads), 2).AddWhole(piece, 0).AddWhole(BytesOf(uint64_t{0}), 0);
        const uint8_t phase = CFG_MSGTRANS_TYPE_TER_RSP | (rest.empty() ? 0 : message::MoreFragments);
        answer.Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), phase).Send();
    }
}

} // namespace

void Ecm::Reference(const DMS_MSG &message)
{
    CMF_MO_MSG_INFO piece{};
    Message request = Copy(message);
    if (!request || CMF_MOMsgInfo_ParseCfgBlock(&message, &piece))
        return void(Answer(message, request ? CFG_ERR_COMPMSG_INVALID : CFG_ERR_MALLOC_FAILED).Send());
    const Query query(CMF_GetSessionID(&message), TransNo(message));
    pieces[query].append(static_cast<const char *>(piece.pvData), piece.uiLen);
    if (piece.bLastFrag)
        jobs.Start(ServeTree(std::move(request), std::move(pieces.extract(query).mapped())));
}

// One result for each record; the first that fails is the last.
Task<uint32_t> Ecm::ServeTree(Message request, std::string bytes)
{
    const Tree asked(CMF_MOTree_Read(nullptr, bytes.data(), static_cast<uint32_t>(bytes.size())), CMF_MOTree_Delete);
    const Tree told(PLT_MOTreeCreate(nullptr), CMF_MOTree_Delete);
    CMF_MONODE *found = told ? PLT_MOTreeAddContainer(told.get(), nullptr, PLT_MO_RECORDS) : nullptr;
    if (!asked || !found)
        co_return Answer(*request, asked ? CFG_ERR_MALLOC_FAILED : CFG_ERR_COMPMSG_INVALID).Send();
    uint32_t sequence = 0, result = CFG_OK;
    if (const CMF_MONODE *node = PLT_MOTreeFind(asked.get(), nullptr, PLT_MO_SEQUENCE))
        PLT_MOTreeNodeGet(node, nullptr, nullptr, &sequence, nullptr);
    PLT_MOTreeAddInt(told.get(), nullptr, PLT_MO_KIND, KIND_ANSWER);
    PLT_MOTreeAddInt(told.get(), nullptr, PLT_MO_SEQUENCE, sequence);
    const uint16_t session = CMF_GetSessionID(request.get());
    const CMF_MONODE *record = nullptr;
    while (!result && (record = CMF_MOTree_GetFirstClass(asked.get(), record, PLT_MO_RECORDS))) {
        const std::optional<model::NewRow> row = RowOf(asked.get(), record);
        bool confirmed = true;
        if (row && request->ucMsgType == CFG_CFGI_REF_ACTION && row->View().Class().uiFlags & PLT_CLASS_ASKS) {
            Task<bool> question = Confirms(*request);
            confirmed = co_await question;
        }
        if (!row || !confirmed) {
            result = row ? CFG_ERR_CONFIG_CANCEL : CFG_ERR_CLASS_INVALID;
        } else if (request->ucMsgType == CFG_CFGI_REF_ACTION &&
                   !MayOrder(session, row->View().Class().uiCid, VsOf(session), g_pstCfgThis)) {
            result = CFG_INFO_NOT_ALLOWED;
        } else if (request->ucMsgType == CFG_CFGI_REF_QUERY) {
            result = AddMatches(told.get(), found, ViewOf(session), row->View());
        } else { // as the plain action that it stands for
            Writer action(Id(), CFG_CFGI_ACTION, session, NextTransNo());
            action.AddWhole(BlockOf({.row = *row}, ViewOf(session)), 1);
            Question question = Ask(Id(), action.Take());
            question.OnProgress([&] { StillWorking(*request); });
            const Reply reply = co_await question;
            result = reply.result;
        }
        if (CMF_MONODE *outcome = PLT_MOTreeAddContainer(told.get(), nullptr, PLT_MO_RESULT))
            PLT_MOTreeAddInt(told.get(), outcome, RESULT_CODE, result);
    }
    SendTree(Id(), *request, told.get());
    co_return result;
}

} // namespace board
