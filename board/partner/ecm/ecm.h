// The command partner. It knows what stands behind an object that is no plain record: it turns
// scripted objects into plain ones while an edit runs. It also reads records and configuration
// text for agents, and carries commands to the command line.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "board/language/command_text.h"
#include "board/partner/action.h"
#include "board/partner/asker.h"

namespace board
{

class Ecm : public Asker
{
public:
    explicit Ecm(uint32_t instance = 1);

private:
    using Query = std::pair<uint16_t, uint32_t>; // session and transaction number

    // ecm.cpp
    void HandleRequest(const DMS_MSG &message) override;
    void AutoExecute(const DMS_MSG &message);
    Task<uint32_t> PatchAgain(Message request);
    void EndSession(const DMS_MSG &message);
    static Query QueryOf(const DMS_MSG &message) { return {CMF_GetSessionID(&message), TransNo(message)}; }

    // ecm_script.cpp
    void Edit(const DMS_MSG &message);
    void AfterCommit(const DMS_MSG &message);

    // ecm_records.cpp
    struct Records {
        const MIM_CLASS_INFO *info = nullptr;
        std::vector<uint8_t> values; // one record behind the other
    };
    void QueryRecords(const DMS_MSG &message);
    void TellRecords(const DMS_MSG &message, Records &found);
    // Whether every condition of a query is whole, and holds.
    static bool AllConditions(const DMS_MSG &query, const std::function<bool(uint16_t fid, Bytes value)> &holds);
    std::map<Query, Records> records;

    // ecm_debug.cpp
    void AskApplication(const DMS_MSG &message, uint32_t cid);

    // ecm_reference.cpp
    void Reference(const DMS_MSG &message);
    Task<uint32_t> ServeTree(Message request, std::string bytes);
    std::map<Query, std::string> pieces;

    // ecm_initialise.cpp
    void EditOrUndoAll(const DMS_MSG &message);
    Task<uint32_t> UndoAll(Message request, uint16_t user);
    Task<uint32_t> Reboot(Message request);

    // ecm_text.cpp
    void QueryText(const DMS_MSG &message);
    void TellText(const DMS_MSG &message, PagedText &text);
    std::map<Query, PagedText> texts;

    // ecm_action.cpp. Each action is a task that answers its request.
    void Act(const DMS_MSG &message);
    // A cancelled task is destroyed, and its request answered with CFG_ERR_CONFIG_CANCEL; unless it
    // has said that somebody else does the work. Then that one is told, and his answer counts.
    void Cancel(const DMS_MSG &message);
    void PassCancelOn(const DMS_MSG &request, uint32_t receiver, const DMS_MSG *order);
    // An action as the application interface carries it. The bits say which fields are meant.
    Message OrderOf(uint16_t session, uint32_t cid, Bytes record, uint32_t fields, uint32_t meant = 0);
    Task<uint32_t> HandBack(Message request);
    Task<uint32_t> TellApplication(Message request);
    Task<uint32_t> HandOver(uint32_t receiver, Message request, uint32_t cid = 0);
    Task<uint32_t> Carry(Message request); // to the command line
    Task<uint32_t> CarryTo(uint32_t worker, uint32_t whenAbsent, Message request);
    Task<uint32_t> CopyDatabases(Message request);

    // ecm_question.cpp
    Task<bool> Confirms(const DMS_MSG &request);
    Task<uint32_t> AskFirst(Message request);

    // ecm_deletion.cpp
    Task<uint32_t> DeleteData(Message request);

    // ecm_translation.cpp
    Task<uint32_t> SaveTranslation(Message request);
    Task<uint32_t> FollowTranslation(Message request);

    // ecm_file.cpp
    Task<uint32_t> Transfer(Message request);
    Task<uint32_t> ClearStartup(Message request);

    // ecm_packet.cpp
    void ShowPacket(const DMS_MSG &message);

    // ecm_vs.cpp
    Task<uint32_t> ResetVs(Message request);
    Task<uint32_t> MakeVsHomes(Message request);
    Message NewOrder(uint8_t type, uint32_t vs); // on the application interface
    // As inner configuration. Lines delete objects or create them; a mirror record or a patch is set.
    Task<uint32_t> Configure(uint32_t vs, std::vector<std::string> lines);

    struct Action {
        Message request, cancel; // the latter for the one who does the work
        uint32_t worker = 0;
        Task<uint32_t> task;
    };
    // Last: they end before what they use.
    std::map<Query, Action> actions;
    Jobs jobs;
};

} // namespace board
