// An application: it takes the changes of its classes, and refuses what its device cannot do.
#include "board/partners.h"
#include "board/word.h"
#include "platform/model/model.h"
#include "platform/model/record.h"

namespace board
{
namespace
{

constexpr uint32_t FASTEST = 400000; // Mbit/s of a port
constexpr uint16_t DELETE = 2;
constexpr const char *OPERATIONS[] = {"create", "set", "delete"};

} // namespace

Application::Application() : Partner(PLT_TYPE_APPCFG) {}

void Application::ReportReady()
{
    constexpr uint8_t DATABASES_READY = 7;
    DMS_MSG *notice = nullptr;
    if (!CMF_CreateInitMsg(DATABASES_READY, Id(), &notice))
        CMF_SndMsg(PLT_CFG_PID, notice);
}

void Application::Handle(const DMS_MSG &message)
{
    constexpr Row<Application> TABLE[] = {{0, &Application::Update}};
    if (DMS_QEB_MSG_GET_SUB_INTF(&message) == CFG_SUBINTF_APPCFG && CMF_GetTransType(&message) == 0)
        Serve(*this, TABLE, message);
}

// The answer carries one result for each atom taken, up to and including the first that fails; the
// atoms behind that one are neither taken nor mentioned. What was told for the earlier ones is cut
// off again.
void Application::Update(const DMS_MSG &message)
{
    DMS_MSG *answer = nullptr;
    if (CMF_CreateMsg(&message, CFG_MSGTRANS_TYPE_TER_RSP, &answer))
        return;
    CMF_ATOM *atom = nullptr;
    uint32_t result = CFG_OK;
    size_t before = told.size();
    while (!result && !CMF_GetNextAtom(&message, &atom)) {
        result = Take(atom);
        CMF_AddOpInfoArea(answer, atom->usOpCode, result, atom->usSeq);
    }
    if (result)
        told.resize(before); // all of a message or nothing
    CMF_SndMsg(DMS_MsgSendCidGet(&message), answer);
}

uint32_t Application::Take(const CMF_ATOM *atom)
{
    void *record = nullptr;
    uint32_t length = 0, cid = atom->uiClassId;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    // The order counts: the class is tested for null before its length is read. The record must be
    // exactly as long as the class says, since the fields below are read by their offsets, and an
    // operation above 2 would reach past OPERATIONS.
    if (CMF_GetRecData(atom, &record, &length) || !info || length != info->uiRecLen || atom->usOpCode > 2)
        return CFG_ERR_PARA_INVALID;
    std::string text = std::string(OPERATIONS[atom->usOpCode]) + " " + info->acName;
    for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum)) {
        std::span value(static_cast<const uint8_t *>(record) + field.uiOffset, field.usLen);
        // A delete passes whatever speed its record holds. For the others 400000 is still accepted
        // and 400001 refused; the text begun for this atom is then dropped, and Update takes back
        // the rest of its message.
        if (atom->usOpCode != DELETE && std::string_view(field.acName) == "speed" &&
            model::LoadNumber(value.data(), field.usLen) > FASTEST)
            return CFG_ERR_COMMIT_APP_FAILED;
        text += " " + WordOf(value, field);
    }
    told.push_back(std::move(text));
    return CFG_OK;
}

} // namespace board
