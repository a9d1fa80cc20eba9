// Actions: which are done here, and the two ways to have somebody else do one.
#include <algorithm>

#include "board/partner/ecm/ecm.h"
#include "checkpoint/change_trap.h"
#include "checkpoint/clear/clear_record.h"
#include "file/inner_transaction.h"
#include "file/startup/node_sync.h"
#include "file/startup/startup_action.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "query/application/application_database.h"
#include "restore/delete_data.h"
#include "restore/translation/translation_task.h"
#include "session/cli_gone.h"
#include "session/config_init_all.h"
#include "vs/home_folder.h"
#include "vs/reset.h"

namespace board
{

// Chooses the task that serves the action's class, starts it and keeps it by session and
// transaction number, where Cancel can find it.
void Ecm::Act(const DMS_MSG &message)
{
    // The actions that are done here. All others of the model are the component's own.
    constexpr struct {
        uint32_t cid;
        Task<uint32_t> (Ecm::*run)(Message request);
    } TABLE[] = {
        {CFG_CLASS_CFG_CHG_NOTIFY, &Ecm::TellApplication},
        {CFG_ACTION_CLI_BATCH, &Ecm::Carry},
        {CFG_CLASS_UNDO_OR_REBOOT, &Ecm::Reboot},
        {CFG_CLASS_CLEAR_CLI, &Ecm::Carry},
        {CFG_CLASS_CLEAR_FOR, &Ecm::Carry},
        {CFG_CLASS_COPY_APPDB, &Ecm::CopyDatabases},
        {CFG_CLASS_DELETE_BOARD_DATA, &Ecm::DeleteData},
        {CFG_CLASS_TRANS_COPY, &Ecm::FollowTranslation},
        {CFG_CLASS_TRANS_ABORT, &Ecm::FollowTranslation},
        {CFG_CLASS_TRANS_PROGRESS, &Ecm::FollowTranslation},
        {CFG_CLASS_VS_RESET, &Ecm::ResetVs},
        {CFG_CLASS_VS_HOME_DIR, &Ecm::MakeVsHomes},
        {CFG_ACTION_TRANSFILE, &Ecm::Transfer},
        {CFG_ACTION_ZFTP_STATUS, &Ecm::Transfer},
        {CFG_CLASS_SYN_CFGFILE, &Ecm::Transfer},
        {CFG_ACTION_COLD_STANDBY, &Ecm::Transfer},
        {CFG_CLASS_CLEAR_STARTUP, &Ecm::ClearStartup},
    };
    // Without an object block the class is 0 and is looked up like any other. A class that the
    // model does not know is refused before anything is copied or started.
    const DEP_OBJ_BLOCK *object = ObjectOf(message);
    const uint32_t cid = object ? uint32_t{object->uiClassId} : 0;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    if (!info)
        return void(Answer(message, CFG_ERR_CLASS_INVALID).Send());
    // One copy moves into the task. The other stays with the action, so that Cancel can still
    // answer when it destroys the task.
    Message request = Copy(message), kept = Copy(message);
    if (!request || !kept)
        return void(Answer(message, CFG_ERR_MALLOC_FAILED).Send());
    auto row = std::ranges::find(TABLE, cid, [](const auto &one) { return one.cid; });
    // The default for classes outside the table. A row of the table replaces it, and the script
    // class below replaces both.
    auto run = info->uiFlags & PLT_CLASS_ASKS ? &Ecm::AskFirst : &Ecm::HandBack;
    if (row != std::end(TABLE))
        run = row->run;
    if (cid == LOC_GetScriptClassID()) { // the script of an upgrade: the application runs it, once
        PLT_SysSet("sys", "script_class", "0");
        run = &Ecm::TellApplication;
    }
    // Finished actions may stay in the map until the next one arrives, which is why Cancel tests
    // Done as well. They must go before the insertion, or a finished action with the same number
    // would pass for one that runs.
    std::erase_if(actions, [](const auto &one) { return one.second.task.Done(); });
    // The entry is made before the task, because PassCancelOn looks it up by the same key and puts
    // the worker and the cancel message there.
    const auto [action, isNew] = actions.try_emplace(QueryOf(message), Action{std::move(kept)});
    if (isNew) // else it is a repetition of one that runs
        action->second.task = (this->*run)(std::move(request));
}

// A cancel itself is never answered, but what is over already is told again.
void Ecm::Cancel(const DMS_MSG &message)
{
    const Query query = QueryOf(message);
    // The number may belong to a query that is read in pieces; what is left of it is dropped.
    records.erase(query);
    texts.erase(query);
    const auto found = actions.find(query);
    if (found == actions.end() || found->second.task.Done())
        return void(RepeatAnswer(Id(), message));
    Action &action = found->second;
    if (!action.worker) {
        // Answered before erasing, since the request belongs to the entry that goes.
        Answer(*action.request, CFG_ERR_CONFIG_CANCEL).Send();
        // The message is moved out, so a second cancel sends nothing more. The entry stays, and
        // the task goes on waiting for the worker's answer.
        actions.erase(found);
    } else if (Message cancel = std::move(action.cancel)) {
        // Both are read before the call, as release gives the message away and the order in which
        // arguments are evaluated is not fixed.
        const uint16_t interface = DMS_MsgRecvIidGet(cancel.get());
        const uint32_t length = DMS_MsgLenGet(cancel.get());
        QEB_SEND_MSG(action.worker, QEB_MSG_QUE_ID_APP_1ST, interface, cancel.release(), length);
    }
}

void Ecm::PassCancelOn(const DMS_MSG &request, uint32_t receiver, const DMS_MSG *order)
{
    // Without an order nobody else does the work, so the worker stays 0 and a cancel ends the
    // action here.
    if (!order)
        return;
    Action &action = actions[QueryOf(request)];
    action.worker = receiver;
    // On this interface a cancel is a message of its own with the order's session and number.
    // Elsewhere it is the order once more, with another transport type.
    if (DMS_QEB_MSG_GET_SUB_INTF(order) == CFG_SUBINTF_CFG) {
        Writer cancel(Id(), CFG_CFGI_CANCEL, CMF_GetSessionID(order), TransNo(*order));
        action.cancel = cancel.Add(CFG_BLOCK_CANCEL).Take();
    } else if ((action.cancel = Copy(*order))) {
        CMF_SetTransType(action.cancel.get(), message::Cancel);
    }
}

// The component does its own actions itself.
Task<uint32_t> Ecm::HandBack(Message request)
{
    return HandOver(PLT_CFG_PID, std::move(request));
}

Task<uint32_t> Ecm::TellApplication(Message request)
{
    return HandOver(PLT_MakeCid(PLT_TYPE_APPCFG, 0, 1), std::move(request));
}

Message Ecm::OrderOf(uint16_t session, uint32_t cid, Bytes record, uint32_t fields, uint32_t meant)
{
    constexpr uint8_t ACTION = 2;
    uint32_t ls = 0, vs = 0;
    DEP_SessionGetDomainIDBySessId(session, &ls, &vs, nullptr);
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(ACTION, Id(), &made);
    Message order(made);
    if (order) {
        // The field holds the number with its bytes swapped: 1 is stored as 0x01000000.
        order->uiTransNoBe = __builtin_bswap32(NextTransNo());
        CMF_SetSessionID(order.get(), session);
        CMF_SetLRID(order.get(), ls);
        CMF_SetVRID(order.get(), vs);
        CMF_AddAtom(order.get(), CFG_ATOM_ACTION, cid, static_cast<uint32_t>(record.size()), record.data(), fields);
        message::View atoms(order.get());
        // CMF_AddAtom takes only one set of bits, so the second is written afterwards, into the
        // word right behind the atom's head.
        atoms.Set(atoms.FirstBlock() + sizeof(CMF_ATOM), meant);
    }
    return order;
}

// The receiver gets the action as a record, in the session that asks; perhaps under another class.
Task<uint32_t> Ecm::HandOver(uint32_t receiver, Message request, uint32_t cid)
{
    // Refers into the request, which the task holds by value, so it stays valid across the wait.
    const DEP_OBJ_BLOCK &object = *ObjectOf(*request);
    const ObjectRecord record = RecordOf(object);
    Message order = OrderOf(CMF_GetSessionID(request.get()), cid ? cid : uint32_t{object.uiClassId}, record.values,
                            record.fields, record.meant);
    // Has to come before Ask, which takes the order away.
    PassCancelOn(*request, receiver, order.get());
    Question question = Ask(receiver, std::move(order));
    // Passes each sign of life from the receiver on to the one who waits for this action.
    question.OnProgress([&] { StillWorking(*request); });
    Reply reply = co_await question;
    Answer(*request, reply.result, reply.message ? InformationIn(*reply.message) : std::vector<Information>()).Send();
    co_return reply.result;
}

Task<uint32_t> Ecm::CopyDatabases(Message request)
{
    // The order carries no block and has a number of its own. No worker is noted, so a cancel ends
    // this task here without telling the receiver.
    Writer order(Id(), CFG_CFGI_ACTION, CMF_GetSessionID(request.get()), NextTransNo());
    const Reply reply = co_await Ask(PLT_MakeCid(PLT_TYPE_ADM, LOC_GetLocationID(), 1), order.Take());
    Answer(*request, reply.result).Send();
    co_return reply.result;
}

Task<uint32_t> Ecm::Carry(Message request)
{
    return CarryTo(PLT_MakeCid(PLT_TYPE_CLI, 0, 1), CFG_INFO_CLI_UNAVAILABLE, std::move(request));
}

// The component waits for the work as long as it hears of it. The order has the request's own number: the next ECM asks
// for the same.
Task<uint32_t> Ecm::CarryTo(uint32_t worker, uint32_t whenAbsent, Message request)
{
    message::View view(request.get());
    uint32_t block = view.FirstBlock();
    Writer order(Id(), CFG_CFGI_ACTION, CMF_GetSessionID(request.get()), TransNo(*request));
    // Takes over the first block unchanged, head included: a length of 20 in the head means 24
    // bytes.
    order.AddWhole({view.Byte(block), 4u + view.HeadAt(block).length}, 1);
    Message command = order.Take();
    PassCancelOn(*request, worker, command.get());
    Question question = Ask(worker, std::move(command));
    question.OnProgress([&] { StillWorking(*request); });
    Reply reply = co_await question;
    if (reply.message) { // with all that the worker has to say
        message::View said(reply.message.get());
        const uint32_t first = said.FirstBlock();
        // A first place of 0 means that there are no blocks, and then the size is 0 too. With
        // blocks from 40 to 100 it is 60 bytes.
        Bytes blocks(said.Byte(first), first ? said.EndOfBlocks() - first : 0);
        Writer(Id(), *request).AddWhole(blocks, said.BlockNum()).Send();
    } else {
        // A missing worker is told with the code that the caller chose; other failures pass as
        // they are.
        Answer(*request, reply.result == PLT_ERR_NO_RECEIVER ? whenAbsent : reply.result).Send();
    }
    co_return reply.result;
}

} // namespace board
