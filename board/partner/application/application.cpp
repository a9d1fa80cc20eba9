// An application: it takes the changes of its classes, and refuses what its device cannot do.
#include <utility>

#include "board/language/objection.h"
#include "board/language/word.h"
#include "board/partner/partners.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "platform/depository/files.h"
#include "platform/model/model.h"
#include "platform/model/record.h"
#include "query/application/application_database.h"
#include "query/application/data_request.h"
#include "query/application/slot_persistence.h"

namespace board
{
namespace
{

constexpr uint32_t FASTEST = 400000; // Mbit/s of a port
constexpr uint16_t ACTION = 11;
// Indexed by an atom's operation code. Take turns away any code above CFG_ATOM_DELETE except
// ACTION, and words that one as "do", before it looks in here.
constexpr const char *OPERATIONS[] = {"create", "set", "delete"};

// What is wrong with an object's speed, in words; empty: nothing.
std::string TooFast(const CMF_ATOM *atom)
{
    // Fields are read by offset without a check, so the atom must already have passed Take's
    // checks of class and record length. The walk follows the field order of the class: keys in
    // front of the speed get into the object's name, and the first speed that is too high ends it.
    // 400000 passes, 400001 is refused.
    void *record = nullptr;
    uint32_t length = 0;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(atom->uiClassId);
    CMF_GetRecData(atom, &record, &length);
    std::string object = info->acName;
    for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum)) {
        const std::span value(static_cast<const uint8_t *>(record) + field.uiOffset, field.usLen);
        if (field.ucFlags & PLT_FIELD_KEY)
            object += " " + WordOf(value, field);
        if (std::string_view(field.acName) == "speed" && model::LoadNumber(value.data(), field.usLen) > FASTEST)
            return object + ": speed " + WordOf(value, field) + ", but no port is faster than " +
                   std::to_string(FASTEST) + " Mbit/s";
    }
    return "";
}

} // namespace

Application::Application() : Asker(PLT_TYPE_APPCFG)
{
    Writer(Id(), APP_BEGUN, 0, 0).SendTo(PLT_MakeCid(PLT_TYPE_ADM, 0, 1));
}

Application::~Application()
{
    if (timer)
        QEB_ReltmrStop(timer);
}

Message Application::NewRequest(uint8_t type)
{
    DMS_MSG *request = nullptr;
    CMF_CreateInitMsg(type, Id(), &request);
    // The header carries the number in network byte order. If no message could be made, the result
    // is an empty Message, which callers test before they fill it.
    if (request)
        request->uiTransNoBe = __builtin_bswap32(NextTransNo());
    return Message(request);
}

void Application::ReportStatus()
{
    const CFG_APP_STATUS_REC status{.hPid = Id(),
                                    .hCid = Id(),
                                    .uiCompType = PLT_TYPE_APPCFG,
                                    .uiLsId = OwnLogicalSystem(),
                                    .uiLocId = LOC_GetLocationID()};
    PLT_SetAppStatus(&status);
}

Message Application::ObjectRequest()
{
    const CFG_APPDATA_REQ body{.hAppPid = Id(), .hAppCid = Id(), .uiLocId = LOC_GetLocationID()};
    Message request = NewRequest(CFG_APPCFGI_REQUEST_APPDATA);
    if (request)
        if (message::Room room = message::Append(request.get(), sizeof body, 1); room.place)
            memcpy(room.place, &body, sizeof body);
    return request;
}

Task<uint32_t> Application::Fetch(Message request)
{
    // The answer has the layout of the request, and uiResult behind the message header is the
    // outcome. The result of the asking itself counts only when no answer came.
    Reply reply = co_await Ask(PLT_CFG_PID, std::move(request));
    constexpr uint32_t RESULT = sizeof(CFG_APPCFGI_MSG_HDR) + offsetof(CFG_APPDATA_REQ, uiResult);
    co_return reply.message ? message::View(reply.message.get()).Get<uint32_t>(RESULT) : reply.result;
}

Task<uint32_t> Application::FetchFile(std::string &path, uint16_t kind)
{
    constexpr uint16_t PATH = 30;
    const CFG_CFGFILE_REQ wanted{1, 1, {LOC_GetLocationID()}};
    Message request = NewRequest(CFG_APPCFGI_GET_CFGFILE);
    if (request)
        CMF_AddBlock(request.get(), kind, sizeof wanted, &wanted);
    Reply reply = co_await Ask(PLT_CFG_PID, std::move(request));
    Bytes found = reply.message ? FindBlock(*reply.message, PATH) : Bytes();
    path = TextOf(found, 0, found.size());
    // CFG_OK says only that an answer came. The path can still be empty, so a caller has to look
    // at it as well.
    co_return reply.message ? CFG_OK : reply.result;
}

void Application::HandleRequest(const DMS_MSG &message)
{
    constexpr Row<Application> TABLE[] = {{0, &Application::Update},
                                          {2, &Application::Update}, // an action
                                          {APP_COMPARE, &Application::Smooth},
                                          {APP_RENEW, &Application::Smooth},
                                          {APP_RENEWED, &Application::Smooth},
                                          {APP_CODE, &Application::Smooth},
                                          {APP_FETCH, &Application::Smooth},
                                          {CFG_APPMSG_PERSIST_APPDB, &Application::Persist},
                                          {CFG_APPCFGI_QUERY, &Application::AnswerTool}};
    if (DMS_QEB_MSG_GET_INTF(&message) == CFG_INTF_TIMER)
        Work();
    else if (CMF_GetTransType(&message) == CFG_MSGTRANS_TYPE_ORG_REQ)
        Serve(TABLE, message, CFG_SUBINTF_APPCFG);
}

void Application::Update(const DMS_MSG &message)
{
    DMS_MSG *answer = nullptr;
    if (CMF_CreateMsg(&message, CFG_MSGTRANS_TYPE_TER_RSP, &answer))
        return;
    CMF_ATOM *atom = nullptr;
    uint32_t result = CFG_OK;
    // Stops at the first refused atom: those behind it are neither taken nor given a result, while
    // those before it stay taken. As the result is tested first, atom still points at the refused
    // one, which TooFast needs below.
    while (!result && !CMF_GetNextAtom(&message, &atom)) {
        result = Take(atom);
        CMF_AddOpInfoArea(answer, atom->usOpCode, result, atom->usSeq);
    }
    TraceChanges(message);
    if (result == CFG_ERR_COMMIT_APP_FAILED) {
        const uint16_t session = CMF_GetSessionID(&message);
        const std::string why = TooFast(atom);
        const std::string what = session ? "a change of " + UserOf(session) : "what is in force"; // at a start
        CMF_Diag(Id(), result, "The application refuses %s: %s.", what.c_str(), why.c_str());
        TellTerminal(session, why);
    }
    // Answers at once when no delay is due, when another answer is already held back, or when the
    // request cannot be copied. The order of the tests counts: slowRequest is replaced only while
    // slowAnswer is empty, because Work addresses the waiting answer by it.
    if (!secondsLeft || slowAnswer || !(slowRequest = Copy(message)))
        return void(CMF_SndMsg(DMS_MsgSendCidGet(&message), answer));
    slowAnswer.reset(answer);
    Work();
}

// A sign of life each minute, and at last the answer.
void Application::Work()
{
    constexpr uint32_t MINUTE = 60;
    // Update calls this as well as the timer. The handle is cleared as it is stopped, so that
    // neither the next call nor the destructor stops it a second time.
    if (timer)
        QEB_ReltmrStop(std::exchange(timer, 0));
    if (!slowAnswer)
        return;
    // Waits in steps of at most a minute. With 150 seconds left, the calls at 0, 60 and 120
    // seconds each send a sign of life and start timers of 60, 60 and 30 seconds; the call at 150
    // finds 0 left and sends the answer.
    const uint32_t asker = DMS_MsgSendCidGet(slowRequest.get()), seconds = std::min(secondsLeft, MINUTE);
    if (!seconds)
        return void(CMF_SndMsg(asker, slowAnswer.release()));
    secondsLeft -= seconds;
    QEB_ReltmrMsgStart(&timer, Id(), seconds * 1000, 0, 0, nullptr, 0);
    DMS_MSG *sign = nullptr;
    if (!CMF_CreateMsg(slowRequest.get(), CFG_MSGTRANS_TYPE_MID_RSP, &sign))
        CMF_SndMsg(asker, sign);
}

// The ADM writes the objects. The application's part is the code by which it knows them to be good.
void Application::Persist(const DMS_MSG &message)
{
    const auto wanted = message::View(&message).Get<CFG_APPDB_PERSIST_REQ>(sizeof(CFG_APPCFGI_MSG_HDR));
    const uint32_t location = LOC_GetLocationID();
    const std::string path = AppDatabaseFolder() + CFG_APPDB_FILE_PREFIX + std::to_string(location) + ".code";
    // The file is replaced while the answer's body is built, and the outcome is its first field.
    // The file holds the code as decimal digits.
    const CFG_APPDB_PERSIST_DONE done{dep::ReplaceFile(path.c_str(), std::to_string(wanted.ullVeriCode)), location,
                                      location};
    Message answer = NewRequest(CFG_APPMSG_PERSIST_APPDB);
    if (const message::Room room = answer ? message::Append(answer.get(), sizeof done, 1) : message::Room{};
        room.place) {
        memcpy(room.place, &done, sizeof done);
        CMF_SndMsg(DMS_MsgSendCidGet(&message), answer.release());
    }
}

uint32_t Application::Take(const CMF_ATOM *atom)
{
    void *record = nullptr;
    uint32_t length = 0, cid = atom->uiClassId;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    // The length must be that of the class before any field is read: the loops here, in TooFast
    // and in KeyOf apply the offsets of the class to the record as they are.
    if (CMF_GetRecData(atom, &record, &length) || !info || length != info->uiRecLen ||
        (atom->usOpCode > CFG_ATOM_DELETE && atom->usOpCode != ACTION))
        return CFG_ERR_PARA_INVALID;
    std::string text = std::string(atom->usOpCode == ACTION ? "do" : OPERATIONS[atom->usOpCode]) + " " + info->acName;
    for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum)) {
        std::span value(static_cast<const uint8_t *>(record) + field.uiOffset, field.usLen);
        // The delays of an update's atoms add up: two objects with 20 and 40 seconds make Update
        // hold its answer back for 60.
        if (atom->usOpCode != CFG_ATOM_DELETE && std::string_view(field.acName) == "delay")
            secondsLeft += model::LoadNumber(value.data(), field.usLen);
        text += " " + WordOf(value, field);
    }
    if (atom->usOpCode != CFG_ATOM_DELETE && !TooFast(atom).empty())
        return CFG_ERR_COMMIT_APP_FAILED; // after the object's delay
    const Bytes values(static_cast<const uint8_t *>(record), length);
    if (atom->usOpCode == CFG_ATOM_DELETE)
        held.Drop(*info, values);
    // A deletion is told even if no such object was held. Otherwise Keep decides: it says false
    // for an object that was in doubt and has come again unchanged, which is no news.
    if (atom->usOpCode == CFG_ATOM_DELETE || held.Keep(*info, values))
        told.push_back(std::move(text));
    return CFG_OK;
}

} // namespace board
