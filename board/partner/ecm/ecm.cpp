#include "board/partner/ecm/ecm.h"

#include "board/language/configuration_file.h"
#include "board/partner/model_patch.h"
#include "board/partner/partners.h"
#include "board/partner/transfer/transfer.h"
#include "debug/trace/packet_trace.h"
#include "restore/replay/auto_execution.h"

namespace board
{

Ecm::Ecm(uint32_t instance) : Asker(PLT_TYPE_ECM, instance)
{
    Reconnect();
    TransferService::ForgetOrdersOf(Id());
}

void Ecm::HandleRequest(const DMS_MSG &message)
{
    constexpr Row<Ecm> TABLE[] = {
        {CFG_CFGI_EDIT_CONFIG, &Ecm::EditOrUndoAll},
        {CFG_CFGI_PRE_COMMIT, &Ecm::Agree},
        {CFG_CFGI_COMMIT, &Ecm::AfterCommit},
        {CFG_CFGI_VALIDATE, &Ecm::Agree},
        {CFG_CFGI_DISCARD, &Ecm::Agree},
        {CFG_CFGI_DELETE_TRANS, &Ecm::Agree},
        {CFG_CFGI_DELETE_SESSION, &Ecm::EndSession},
        {CFG_CFGI_AUTO_EXEC, &Ecm::AutoExecute},
        {CFG_CFGI_QUERY_DATA, &Ecm::QueryRecords},
        {CFG_CFGI_QUERY_DATA_EX, &Ecm::QueryRecords},
        {CFG_CFGI_REF_QUERY, &Ecm::Reference},
        {CFG_CFGI_REF_ACTION, &Ecm::Reference},
        {CFG_CFGI_SET_CLI_VIEW, &Ecm::Agree}, // our command lines name their objects in full
        {CFG_CFGI_TEST, &Ecm::Agree},
        {CFG_CFGI_DATA_READY, &Ecm::Agree},
        {CFG_CFGI_BUILDRUN, &Ecm::QueryText},
        {CFG_CFGI_ACTION, &Ecm::Act},
        {CFG_CFGI_CANCEL, &Ecm::Cancel},
    };
    if (DMS_QEB_MSG_GET_INTF(&message) == CFG_INTF_SSP && DMS_QEB_MSG_GET_SUB_INTF(&message) == CFG_SUBINTF_PKT_TRACE)
        return ShowPacket(message);
    Serve(TABLE, message);
}

// What its agent has not read to the end goes with a session.
void Ecm::EndSession(const DMS_MSG &message)
{
    auto isOfSession = [&](const auto &query) { return query.first.first == CMF_GetSessionID(&message); };
    std::erase_if(records, isOfSession);
    std::erase_if(texts, isOfSession);
    Agree(message);
}

// Only a translator and a patched board have something to do. One of the requests is only told.
void Ecm::AutoExecute(const DMS_MSG &message)
{
    const auto stage = message::View(&message).Get<uint16_t>(sizeof(CFG_CFGI_MSG_HDR));
    if (stage == CFG_AUTOEXEC_PREWORK)
        return;
    const bool translates = DMF_IsCfgTransMode();
    if (stage != CFG_AUTOEXEC_RESTORED || (!translates && PatchOf(Running()).empty()))
        return Agree(message);
    if (Message request = Copy(message))
        jobs.Start(translates ? SaveTranslation(std::move(request)) : PatchAgain(std::move(request)));
    else
        Answer(message, CFG_ERR_MALLOC_FAILED).Send();
}

// No file keeps a patched model, and a start from a database has run no script.
Task<uint32_t> Ecm::PatchAgain(Message request)
{
    std::vector<std::string> lines(1, PATCH_CLASS + (" " + PatchOf(Running())));
    const uint32_t result = co_await Configure(0, std::move(lines));
    Answer(*request, result).Send();
    co_return result;
}

std::unique_ptr<Partner> MakeEcm(uint32_t instance)
{
    return std::make_unique<Ecm>(instance);
}

} // namespace board
