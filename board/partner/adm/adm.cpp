// The application manager. It tells applications what a commit changes in the classes that they
// own, and waits until each has taken it. When one cannot, all that were taken before it get
// the old values back. The component owns a few classes itself and is told like any other.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>

#include "backup/standby/standby.h"
#include "board/language/configuration_file.h"
#include "board/partner/adm/adm_copy.h"
#include "board/partner/adm/adm_smoothing.h"
#include "board/partner/adm/adm_views.h"
#include "board/partner/asker.h"
#include "board/partner/measure.h"
#include "board/partner/partners.h"
#include "frame/entry/component_machine.h"
#include "frame/message/application_message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "platform/database/watch.h"
#include "platform/depository/files.h"
#include "query/application/application_database.h"
#include "query/application/file_request.h"
#include "query/own_class.h"
#include "restore/class_restore.h"
#include "vs/config_restore.h"

namespace board
{
namespace
{

// Who is told of a class, under which class he knows it: the component sees its own through views.
std::pair<uint32_t, uint32_t> OwnerOf(uint32_t cid)
{
    if (uint32_t view = PLT_ModelViewOf(cid))
        return {PLT_CFG_PID, view};
    return {IsOfProduct(cid) || cid == CFG_CLASS_VS_MIRROR ? PLT_MakeCid(PLT_TYPE_APPCFG, 0, 1) : 0, cid};
}

// The object's values as the class that its owner knows has them.
std::vector<uint8_t> ValuesOf(const Configuration &where, const MIM_CLASS_INFO &info, uint32_t index,
                              const MIM_CLASS_INFO &known)
{
    CMF_DB_CONDS conds{.usNum = 1};
    conds.astCond[0].ucFieldId = static_cast<uint8_t>(info.usFieldNum + 1);
    memcpy(conds.astCond[0].aucValue, &index, sizeof index);
    std::vector<uint8_t> bytes(model::RowLength(info));
    CMF_DB_RECBUF buffer{.usRecNum = 1, .uiBufLen = static_cast<uint32_t>(bytes.size()), .pucBuf = bytes.data()};
    if (CMF_TPC_SelectFirstRec(where.cdb, where.db, info.usTblId, &conds, nullptr, &buffer))
        return {};
    return AsKnown(model::Row(info, bytes.data()), info, known);
}

// What the session's commit changes, in the order in which it has to be told.
std::vector<Change> ChangesOf(uint16_t session)
{
    std::vector<Change> changes;
    const Configuration now = ViewOf(session);
    const CFG_SESSION_CB *committer = DEP_GetSessionCB(session);
    uint16_t table = 0;
    uint32_t results = g_pstDepLib ? g_pstDepLib->uiDepDbId : PLT_DB_NONE, *select = nullptr;
    if (!committer || MIM_LIB_RealGetRsltseqTblId(committer->uiVrId, results, &table, nullptr))
        return changes;
    std::vector<MIM_RSLT_REC> records(256);
    do {
        CMF_DB_RECBUF buffer{.uiBufLen = static_cast<uint32_t>(records.size() * sizeof(MIM_RSLT_REC)),
                             .pucBuf = reinterpret_cast<uint8_t *>(records.data())};
        if (CMF_DbDataExtractNext(PLT_DB_NONE, results, table, nullptr, &buffer, &select) ||
            buffer.uiRecLen != sizeof(MIM_RSLT_REC))
            break;
        for (const MIM_RSLT_REC &record : std::span(records).first(buffer.usRecNum)) {
            auto [receiver, cid] = OwnerOf(record.uiCid);
            const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(record.uiCid);
            const MIM_CLASS_INFO *known = MIM_LIB_SearchClassInfoByCid(cid);
            if (record.usSsnId == session && receiver && info && known)
                changes.push_back(
                    {receiver, cid, record.usOp,
                     record.usOp == CREATE ? std::vector<uint8_t>() : ValuesOf({now.db}, *info, record.uiIid, *known),
                     record.usOp == DELETE ? std::vector<uint8_t>() : ValuesOf(now, *info, record.uiIid, *known),
                     record.uiCid, record.uiIid});
        }
    } while (select);
    QEB_Free_F(select, __FILE__, __LINE__);
    OrderForVirtualSystems(changes);
    return changes;
}

// An answer has a result for each change, up to the first one that failed.
uint32_t ResultOf(const Reply &reply)
{
    message::View view(reply.message.get());
    uint32_t result = reply.result;
    for (message::Walk walk(view); walk && !result; ++walk)
        result = Number<uint32_t>({walk.Value(), walk.Head().length});
    return result;
}

// The results of a message's changes, as far as its receiver has gone: one that fails may end the message or not.
std::vector<uint32_t> ResultsOf(const Reply &reply, size_t changes)
{
    std::vector<uint32_t> results;
    message::View view(reply.message.get());
    for (message::Walk walk(view); walk && results.size() < changes; ++walk)
        results.push_back(Number<uint32_t>({walk.Value(), walk.Head().length}));
    if (std::ranges::any_of(results, [](uint32_t result) { return result != CFG_OK; }))
        return results;
    // Nothing is said of the others: all are taken, or the message has failed as such.
    results.resize(reply.result ? std::min(results.size() + 1, changes) : changes);
    results.back() = reply.result;
    return results;
}

// That of this board: the shared identifier reaches the active one.
uint32_t OwnComponent()
{
    return g_pstCfgThis->ThisCid;
}

bool IsStandby()
{
    return g_pstCfgThis && g_pstCfgThis->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY;
}

// The number by which the component finds the commands that have led to the change.
uint16_t MergeNumberOf(const Change &change, uint16_t session)
{
    constexpr size_t CLASS = 4, CHANGED_FIELDS = 12;
    const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(change.ownClass);
    const size_t row = CHANGED_FIELDS + (info.usFieldNum + 31u) / 32 * 4;
    DEP_ATOM_DEP atoms{};
    DEP_SessionGetAtomDep(session, &atoms);
    for (const DEP_ATOM_CB *atom : std::span(atoms.ppstAtom, atoms.uiAtomNum))
        if (atom && model::Load<uint32_t>(atom->pData + CLASS) == info.uiCid &&
            model::Row(info, atom->pData + row).Index() == change.index && atom->uiDimMergeId < UINT16_MAX)
            return static_cast<uint16_t>(atom->uiDimMergeId);
    return UINT16_MAX;
}

class Adm : public Asker
{
public:
    // The one that has its board in its name follows the database while that board is the standby.
    explicit Adm(uint32_t board) : Asker(PLT_TYPE_ADM, board << 8 | 1), followsStore(board != 0)
    {
        if (board)
            PLT_StoreWatch([](void *self) { static_cast<Adm *>(self)->OnStoreChange(); }, this);
        else
            Reconnect();
        // Another ADM has answered the component, and may have been about to tell of the rest.
        if (!board && g_pstCfgThis && g_pstCfgThis->AdmState == CFG_PARTNER_DATA_READY)
            smoother.CallApplication();
    }
    ~Adm() override
    {
        if (followsStore)
            PLT_StoreWatch(nullptr, nullptr);
        QEB_ReltmrStop(reminder);
    }

private:
    void HandleRequest(const DMS_MSG &message) override
    {
        if (DMS_MsgSendCidGet(&message) == Id())
            return isCalled ? Follow() : void();
        constexpr Row<Adm> TABLE[] = {
            {CFG_CFGI_DATA_READY, &Adm::DataReady}, {CFG_CFGI_PRE_COMMIT, &Adm::Agree},
            {CFG_CFGI_COMMIT, &Adm::Effect},        {CFG_CFGI_REQUEST_APPDATA, &Adm::Provide},
            {CFG_CFGI_GET_CFGFILE, &Adm::GiveFile}, {CFG_CFGI_SAVE_APPDB, &Adm::KeepFiles},
            {CFG_CFGI_SMOOTH, &Adm::Smooth},        {CFG_CFGI_LOC_VERIFY, &Adm::Verified},
            {CFG_CFGI_ISSU, &Adm::Agree},           {CFG_CFGI_ACTION, &Adm::CopyFiles},
            {CFG_CFGI_SAVE, &Adm::TakeFiles},       {CFG_CFGI_STOP_COMMIT, &Adm::Stop},
            {APP_BEGUN, &Adm::GoOnWithout},
        };
        Serve(TABLE, message);
    }

    void Effect(const DMS_MSG &message)
    {
        if (Message request = Copy(message))
            jobs.Start(Distribute(std::move(request)));
        else
            Answer(message, CFG_ERR_MALLOC_FAILED).Send();
    }

    // Behind its result the answer has a block for each change that has failed.
    Task<uint32_t> Distribute(Message request)
    {
        const uint16_t session = CMF_GetSessionID(request.get());
        std::vector<Change> changes = ChangesOf(session), taken;
        const uint32_t number = ++lastNumber;
        distributed[session] = {number, WithoutNewSystems(changes)};
        std::vector<CFG_CFGI_RESULT> failures;
        if (const auto replaced = FindReplacement(changes); replaced != changes.end()) {
            const CFG_CFGI_RESULT failure{CFG_ERR_FILE_IS_EXIST, MergeNumberOf(*replaced, session), 0, 0};
            Answer(*request, CFG_ERR_ROLLBACK_SUCCESS).Add(CFG_BLOCK_RESULT, BytesOf(failure)).Send();
            co_return CFG_ERR_FILE_IS_EXIST;
        }
        const bool hasSettings = std::ranges::count(changes, PLT_CFG_PID, &Change::receiver);
        if (hasSettings)
            views->Fill(ViewOf(session));
        if (HoldDeletionsBack(changes))
            ++views->deletions;
        uint32_t result = CFG_OK;
        for (auto at = changes.begin(); at != changes.end();) {
            const auto end = Together(at, changes.end());
            bool isRefused = false;
            const Reply reply = co_await Deliver({at, end}, *request);
            if (distributed[session].number != number) { // given up meanwhile
                smoother.Doubt();
                co_return CFG_ERR_MSG_PROC_TIME_OUT;
            }
            for (uint32_t failure : ResultsOf(reply, end - at)) {
                if (!failure) {
                    taken.push_back(std::move(*at++));
                    continue;
                }
                failures.push_back({failure, MergeNumberOf(*at, session), 0, 0});
                isRefused |= !(MIM_LIB_SearchClassInfoByCid(at++->ownClass)->uiFlags & PLT_CLASS_LENIENT);
                result = CFG_ERR_COMMIT_APP_FAILED;
            }
            if (!isRefused)
                continue;
            if (hasSettings)
                views->Fill(Running());
            result = co_await TakeBack(std::move(taken), *request);
            if (result == CFG_ERR_ROLLBACK_SUCCESS)
                distributed.erase(session);
            break;
        }
        Writer answer = Answer(*request, result);
        for (const CFG_CFGI_RESULT &failure : failures)
            if (answer.Room() >= sizeof failure)
                answer.Add(CFG_BLOCK_RESULT, BytesOf(failure));
        answer.Send();
        co_return result;
    }

    // A commit has ended behind its effect, and is not in force.
    void Stop(const DMS_MSG &message)
    {
        auto stopped = distributed.extract(CMF_GetSessionID(&message));
        if (!stopped) // all have been told the old values, or another ADM has told them of the new ones
            return jobs.Start(DeleteStrays());
        if (!views->Fill(Running()).empty())
            jobs.Start(TellToRead());
        smoother.Doubt();
        jobs.Start(TellVirtualSystems(std::move(stopped.mapped().newSystems)));
    }

    // The application does not hold them as objects: they are news of the systems' states.
    Task<uint32_t> TellVirtualSystems(std::vector<Change> states = {})
    {
        if (const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(CFG_CLASS_VS_MIRROR))
            ForEachRow(Running(), *info, [&](model::Row row) {
                const std::vector<uint8_t> values(row.Values().begin(), row.Values().end());
                states.push_back({OwnerOf(info->uiCid).first, info->uiCid, SET, values, values});
            });
        if (states.empty())
            co_return CFG_OK;
        const Reply reply = co_await Tell(states);
        co_return reply.result;
    }

    static void Reverse(Change &change)
    {
        std::swap(change.before, change.now);
        change.operation = change.operation == SET ? SET : change.operation == CREATE ? DELETE : CREATE;
    }

    // What takes the news of virtual systems that a commit makes back.
    static std::vector<Change> WithoutNewSystems(const std::vector<Change> &changes)
    {
        std::vector<Change> back;
        for (const Change &change : changes)
            if (change.cid == CFG_CLASS_VS_MIRROR && change.operation == CREATE)
                Reverse(back.emplace_back(change));
        return back;
    }

    Task<uint32_t> TakeBack(std::vector<Change> changes, const DMS_MSG &request)
    {
        uint32_t result = CFG_ERR_ROLLBACK_SUCCESS;
        std::reverse(changes.begin(), changes.end());
        for (Change &change : changes) {
            Reverse(change);
            Reply reply = co_await Deliver({&change, 1}, request);
            if (ResultOf(reply))
                result = CFG_ERR_ROLLBACK_FAILED;
        }
        co_return result;
    }

    // The commit waits as long as the application says that it is at it. When one dies, the next one is told, but no
    // third: it may be the change that they die of.
    Task<Reply> Deliver(std::span<const Change> changes, const DMS_MSG &commit)
    {
        const Measure measure(CFG_PERF_TYPE_DEPLOY, CMF_GetSessionID(&commit), "delivery", changes.front().ownClass);
        for (bool isFirst = true;; isFirst = false) {
            Question question = Tell(changes, CMF_GetSessionID(&commit));
            question.OnProgress([&] { StillWorking(commit); });
            Reply reply = co_await question;
            if (!isFirst || reply.result != PLT_ERR_NO_RECEIVER)
                co_return reply;
        }
    }

    // Changes in a row for one receiver, as many as one message takes.
    static std::vector<Change>::iterator Together(std::vector<Change>::iterator at, std::vector<Change>::iterator end)
    {
        constexpr size_t MOST = 32000, HEAD = 64;
        uint32_t receiver = at->receiver;
        size_t size = 0;
        do
            size += HEAD + std::max(at->before.size(), at->now.size());
        while (++at != end && at->receiver == receiver && size < MOST);
        return at;
    }

    // The session is the one that commits: what it has changed can be read with it.
    Question Tell(std::span<const Change> changes, uint16_t session = 0)
    {
        constexpr uint8_t UPDATE = 0;
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(UPDATE, Id(), &made);
        Message message(made);
        if (message)
            message->uiTransNoBe = __builtin_bswap32(NextTransNo());
        CMF_SetSessionID(made, session);
        for (const Change &change : changes) {
            const std::vector<uint8_t> &record = change.operation == DELETE ? change.before : change.now;
            uint32_t fields = MIM_LIB_SearchClassInfoByCid(change.cid)->usFieldNum;
            if (message && CMF_AddAtom(message.get(), change.operation, change.cid,
                                       static_cast<uint32_t>(record.size()), record.data(), fields))
                message.reset();
        }
        const uint32_t receiver = changes.front().receiver;
        return Ask(receiver == PLT_CFG_PID ? OwnComponent() : receiver, std::move(message));
    }

    // ---- The component starts: its own settings come to it as to any application

    void DataReady(const DMS_MSG &message)
    {
        if (Message request = Copy(message))
            jobs.Start(GetReady(std::move(request)));
        else
            Answer(message, CFG_ERR_MALLOC_FAILED).Send();
    }

    // Also after a take-over, where the component starts what only the active board does.
    Task<uint32_t> GetReady(Message request)
    {
        co_await CatchUp(true);
        Agree(*request);
        smoother.Resume();
        co_return CFG_OK;
    }

    // Brings the component up to the running configuration. It must not read the views before they are
    // filled: it deletes the files of every virtual system that it does not find there.
    Task<uint32_t> CatchUp(bool withAll)
    {
        std::vector<Change> changes = views->Fill(Running());
        if (!std::exchange(views->areRead, true)) {
            // It reads its settings from the views by itself, but for this one.
            std::erase_if(changes, [](const Change &change) { return change.cid != CFG_CLASS_OVERLOAD_MEM; });
            withAll = true;
        }
        for (const Change &change : changes)
            co_await Tell({&change, 1});
        if (!withAll)
            co_return CFG_OK;
        co_return co_await TellToRead();
    }

    // The component reads all of its settings from the views.
    Task<uint32_t> TellToRead()
    {
        co_await DeleteStrays();
        co_return co_await TellReady();
    }

    Task<uint32_t> DeleteStrays()
    {
        unsigned known = views->deletions;
        const std::vector<Change> changes = StrayVirtualSystems();
        for (const Change &change : changes) {
            Question question = Tell({&change, 1});
            question.Repeat();
            co_await question;
        }
        if (!changes.empty() && StrayVirtualSystems().empty()) // else the next commit looks again
            views->deletions.compare_exchange_strong(known, 0);
        co_return CFG_OK;
    }

    Task<uint32_t> TellReady()
    {
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_APPDB_READY, Id(), &made);
        Message message(made);
        if (message)
            message->uiTransNoBe = __builtin_bswap32(NextTransNo());
        Reply reply = co_await Ask(OwnComponent(), std::move(message));
        co_return reply.result;
    }

    // ---- The standby: commits reach its database, and nobody asks for their effect. On the active board a
    // virtual system goes when it is gone there.

    void OnStoreChange()
    {
        if (!(IsStandby() || views->deletions) || isCalled.exchange(true))
            return;
        constexpr uint32_t MINUTE_MS = 60000;
        QEB_ReltmrStop(reminder);
        QEB_ReltmrMsgStart(&reminder, Id(), MINUTE_MS, 0, 0, nullptr, CFG_TIMER_ONCE); // should the message be lost
        if (Writer(Id(), CFG_CFGI_DATA_READY, 0, 0).SendTo(Id()))
            isCalled = false;
    }

    // A batch brings the component itself all that is in its database. What the views held before would
    // pass for changes, and take away the files that have just come.
    void Follow()
    {
        isCalled = false;
        if (!IsStandby())
            return jobs.Start(DeleteStrays());
        if (IsStandbyFilled(g_pstCfgThis))
            jobs.Start(CatchUp(false));
        else
            views->areRead = false;
    }

    // ---- Applications that start

    // The one before it has died, perhaps of what it was told.
    void GoOnWithout(const DMS_MSG &message)
    {
        if (EndQuestionsTo(DMS_MsgSendCidGet(&message)))
            smoother.CallApplication();
    }

    void Provide(const DMS_MSG &message) { jobs.Start(TellAll(Copy(message))); }

    // Tells the application of every object that it owns, as if all had just been made. One that it cannot take keeps
    // no other from it: the configuration is in force.
    Task<uint32_t> TellObjects(uint32_t application)
    {
        std::vector<Change> objects;
        for (const MIM_CLASS_INFO *info : Classes())
            if (auto [receiver, cid] = OwnerOf(info->uiCid); receiver == application)
                ForEachRow(Running(), *info, [&, receiver = receiver, cid = cid](model::Row row) {
                    objects.push_back({receiver, cid, CREATE, {}, {row.Values().begin(), row.Values().end()}});
                });
        for (auto at = objects.begin(); at != objects.end();) {
            const auto end = Together(at, objects.end());
            const Reply reply = co_await Tell({at, end});
            if (!reply.message)
                co_return reply.result;
            at += static_cast<ptrdiff_t>(ResultsOf(reply, end - at).size());
        }
        smoother.HandCode(application);
        co_return co_await TellVirtualSystems();
    }

    Task<uint32_t> TellAll(Message request)
    {
        constexpr uint32_t BODY = sizeof(CFG_CFGI_MSG_HDR), CID = BODY + 4, RESULT = BODY + 36, LENGTH = 40;
        message::View view(request.get());
        co_await smoother.Renew(view.Get<uint32_t>(CID));
        const uint32_t result = co_await TellObjects(view.Get<uint32_t>(CID));
        Writer answer(Id(), *request);
        if (view.Length() >= BODY + LENGTH)
            answer.AddWhole({view.Byte(BODY), LENGTH}, 1).Set(RESULT, result).Send();
        co_return result;
    }

    // The objects as a database of the application's own, or the code by which it knows them to be good.
    // What cannot be written is answered without a file.
    void GiveFile(const DMS_MSG &message)
    {
        constexpr uint16_t PATH = 30;
        const bool isCode = !FindBlock(message, CFG_BLOCK_ADM_VERICODE_FILE).empty();
        const uint16_t block = isCode ? CFG_BLOCK_ADM_VERICODE_FILE : CFG_BLOCK_ADM_APPDB_FILE;
        const auto location = Number<uint32_t>(FindBlock(message, block), offsetof(CFG_CFGFILE_REQ, auiLocId));
        const std::string name =
            isCode ? AppDatabaseFolder() + "vericode_" + std::to_string(location) : FileOf(location);
        const bool isWritten =
            !(isCode ? dep::ReplaceFile(name.c_str(), std::to_string(VerificationCode(location))) : WriteObjects(name));
        char path[256] = "";
        name.copy(path, sizeof path - 1);
        Writer answer(Id(), message);
        answer.Add(block, BytesOf(CFG_CFGFILE_REQ{1, isWritten, {location}}));
        if (isWritten)
            answer.Add(PATH, BytesOf(path));
        answer.Send();
    }

    void KeepFiles(const DMS_MSG &message) { Answer(message, WriteObjects(FileOf(LOC_GetLocationID()))).Send(); }

    void CopyFiles(const DMS_MSG &message) { copier.Start(message); }
    void TakeFiles(const DMS_MSG &message) { Answer(message, copier.Receive(message)).Send(); }

    static std::string FileOf(uint32_t location)
    {
        return AppDatabaseFolder() + CFG_APPDB_FILE_PREFIX + std::to_string(location) + ".dat";
    }

    static uint32_t WriteObjects(const std::string &path)
    {
        constexpr char NAME[] = "board_app";
        uint32_t db = PLT_DB_NONE;
        CMF_DB_DEF sizes{};
        if (uint32_t result = CMF_TPC_CreateDB(NAME, nullptr, &sizes, nullptr))
            return result;
        CMF_TPC_GetDBId(NAME, &db);
        for (const MIM_CLASS_INFO *info : Classes())
            if (IsOfProduct(info->uiCid) && !PLT_ModelMakeTable(db, info))
                ForEachRow(Running(), *info, [&](model::Row row) {
                    PLT_StoreInsert(PLT_DB_NONE, db, info->usTblId, row.Bytes().data(),
                                    static_cast<uint32_t>(row.Bytes().size()));
                });
        uint32_t result = PLT_StoreSave(db, path.c_str());
        CMF_TPC_DropDB(NAME, 1);
        return result;
    }

    // ---- Smoothing

    void Smooth(const DMS_MSG &message) { smoother.Smooth(message); }
    void Verified(const DMS_MSG &message) { smoother.Verified(message); }

    Smoother smoother{*this,
                      {[this](uint32_t application) { return TellObjects(application); },
                       [this] {
                           views->Fill(Running());
                           return TellToRead();
                       }}};
    DatabaseCopier copier{*this};
    const bool followsStore;
    std::shared_ptr<Views> views = Views::OfBoard();
    std::atomic<bool> isCalled = false; // Follow
    uint64_t reminder = 0;
    struct Distribution {
        uint32_t number = 0;
        std::vector<Change> newSystems; // their deletions
    };
    std::map<uint16_t, Distribution> distributed; // by session, that of its last commit unless it was stopped
    uint32_t lastNumber = 0;
    Jobs jobs;
};

} // namespace

std::unique_ptr<Partner> MakeAdm(uint32_t board)
{
    return std::make_unique<Adm>(board);
}

} // namespace board
