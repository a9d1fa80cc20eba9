// The database partner. The component decides what happens to a session's changes; this partner
// does it: it compares them with the running configuration, merges them, or drops them. It also
// writes the files that a save, a commit or a checkpoint names, and works out differences.
#include <algorithm>
#include <deque>
#include <map>
#include <unordered_map>
#include <utility>

#include "board/host/management_network.h"
#include "board/language/configuration_file.h"
#include "board/language/objection.h"
#include "board/partner/dbms/dbms_check.h"
#include "board/partner/dbms/dbms_checkpoint.h"
#include "board/partner/dbms/dbms_preview.h"
#include "board/partner/dbms/dbms_save.h"
#include "board/partner/measure.h"
#include "board/partner/model_patch.h"
#include "board/partner/partners.h"
#include "checkpoint/difference/difference_request.h"
#include "commit/edit/template_edit.h"
#include "commit/obj/relation_step.h"
#include "file/change_record.h"
#include "file/save/save.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "frame/message/response.h"
#include "platform/depository/configuration_file.h"
#include "platform/system/protected_file.h"
#include "restore/delete_data.h"
#include "session/end_session.h"
#include "session/session.h"

namespace board
{
namespace
{

constexpr uint16_t CHECKPOINT_FILE = 118; // as a block and as a kind of file

// ---- Edits that are played again --------------------------------------------------------------

// Makes the session's edits once more, on top of today's configuration. When that fails they are as they were.
uint32_t PlayAgain(CFG_SESSION_CB &session)
{
    const uint32_t running = session.uiRunningConfigDataID, candidate = session.uiCandidateConfigDataID;
    std::vector<uint32_t> objects;
    uint32_t before = PLT_DB_NONE, result = FindEditsToRepeat({running, candidate}, session.usSsnId, objects);
    if (!result)
        result = CMF_TPC_BeginCDB(running, &before);
    if (result)
        return result;
    PLT_StoreExchange(candidate, before);
    const auto countAtoms = [&] {
        DEP_ATOM_DEP atoms{};
        DEP_SessionGetAtomDep(session.usSsnId, &atoms);
        return atoms.uiAtomNum;
    };
    const uint32_t first = countAtoms();
    for (uint32_t object : objects) {
        DEP_OBJ_BLOCK *block = nullptr;
        if (!result && !DEP_ObjCBGetThisObj(session.usSsnId, object, &block, nullptr))
            result = WriteObjectAgain(&session, object, block, g_pstCfgThis);
    }
    if (result == PLT_ERR_NOT_FOUND) // somebody else has deleted what it had found as it wants it
        result = CFG_ERR_CONFIG_CONFLICT;
    if (result)
        PLT_StoreExchange(candidate, before);
    const uint32_t end = result ? countAtoms() : first;
    for (uint32_t atom = result ? first : 0; atom < end; ++atom)
        DEP_MoveAtomCBToRollbackAtomDep(session.usSsnId, atom);
    DEP_SessionClearRollBackAtomDep(session.usSsnId);
    CMF_TPC_RollbackByCDBId(before);
    return result;
}

// ---- Files --------------------------------------------------------------------------------------

std::string lineNotRead;

// Configurations that are read from files, for comparisons. What this board has written differs in little from the
// running configuration, so it is made from that. Whoever reads the history asks for one checkpoint after the other,
// each twice: so the last ones stay, and the next one is made from them.
class ReadFiles
{
public:
    explicit ReadFiles(CheckpointWriter &checkpoints) : checkpoints(checkpoints) {}

    // A checkpoint comes with its checksum, where that is known: what is left of a damaged one would pass
    // for a smaller configuration. With a place to note lines that the data model does not know it is for somebody
    // to read; otherwise they are mistakes, and the file is read whole.
    uint32_t Read(uint32_t vs, const std::string &path, std::optional<uint32_t> checkpoint, bool *hasUnknown,
                  std::shared_ptr<const Snapshot> &content)
    {
        lineNotRead.clear();
        if (const std::string head = VersionLines(); head != version || vs != owner) {
            files.clear();
            version = head;
            owner = vs;
        }
        File file{{}, path, checkpoint.value_or(0)};
        const bool isKept = hasUnknown && file.checksum;
        const auto known = std::ranges::find_if(
            files, [&](const File &one) { return one.checksum == file.checksum && one.path == file.path; });
        if (isKept && known != files.end() && KEL_VFS_IsFileExist(path.c_str())) {
            content = known->content;
            *hasUnknown |= known->hasUnknown;
            return CFG_OK;
        }
        uint32_t result = ReadTextFile(path, file.text);
        if (!result && checkpoint &&
            (*checkpoint ? *checkpoint != KEL_MakeCrc32bit(file.text.data(), static_cast<uint32_t>(file.text.size()), 0)
                         : !CMF_IsZipFile(path.c_str())))
            result = CFG_ERR_FILE_INVALIDATA;
        // In a startup file an object may have two lines, or stand behind what refers to it: whoever chooses a text
        // of his own gets it signed.
        const bool isOwn = file.checksum || path == CFG_CHANGE_BASE_FILE;
        const auto follow = [&] {
            if (!isKept || files.empty())
                return Follow(checkpoints.Tell(Running(vs)), file);
            file.hasUnknown = files.back().hasUnknown;
            return Follow(files.back(), file);
        };
        if (!result && !(isOwn && follow()))
            result = Load(file, hasUnknown ? &file.hasUnknown : nullptr);
        if (result)
            return result;
        content = file.content;
        if (hasUnknown)
            *hasUnknown |= file.hasUnknown;
        if (isKept)
            files.push_back(std::move(file));
        if (files.size() > 3) // the two of the last comparison, and the next one's first
            files.pop_front();
        return CFG_OK;
    }
    void Clear() { files.clear(); }

private:
    struct File : Told {
        std::string path;
        uint32_t checksum;
        bool hasUnknown = false;
    };

    static bool Follow(const Told &last, Told &file)
    {
        if (!last.content)
            return false;
        file.content = std::make_shared<const Snapshot>(last.content->Db());
        TextLoader loader(file.content->Db(), last.nextIndex);
        const bool isGood = !file.content->Result() && loader.LoadChanges(last.text, file.text);
        file.nextIndex = loader.NextIndex();
        return isGood;
    }
    static uint32_t Load(File &file, bool *hasUnknown)
    {
        file.hasUnknown = false;
        BaseConfiguration base("board_base");
        if (base.Result())
            return base.Result();
        file.content = std::make_shared<const Snapshot>(base.Get().db);
        if (file.content->Result())
            return file.content->Result();
        TextLoader loader(file.content->Db());
        if (file.checksum && file.text.find(VersionLines()) == file.text.npos)
            loader.TakeObjectsWhole();
        const uint32_t result = loader.Load(file.text, hasUnknown);
        lineNotRead = loader.Error();
        file.nextIndex = loader.NextIndex();
        return result;
    }

    CheckpointWriter &checkpoints;
    std::deque<File> files; // the oldest first
    std::string version;    // of the model that all of them have
    uint32_t owner = 0;     // the virtual system whose they are
};

// ---- The partner ----------------------------------------------------------------------------------

class Dbms : public Partner
{
public:
    Dbms() : Partner(PLT_TYPE_DBMS) { Reconnect(); }

private:
    void Handle(const DMS_MSG &message) override
    {
        constexpr Row<Dbms> TABLE[] = {
            {CFG_CFGI_DELETE_SESSION, &Dbms::EndSession},
            {CFG_CFGI_DELETE_TRANS, &Dbms::DropCandidate},
            {CFG_CFGI_DISCARD, &Dbms::DropCandidate},
            {CFG_CFGI_UPDATE, &Dbms::Update},
            {CFG_CFGI_PRE_COMMIT, &Dbms::PreCommit},
            {CFG_CFGI_VALIDATE, &Dbms::Compare},
            {CFG_CFGI_COMMIT, &Dbms::Persist},
            {CFG_CFGI_SAVE, &Dbms::Save},
            {CFG_CFGI_DELETE_CKP, &Dbms::DeleteFiles},
            {CFG_CFGI_DATA_READY, &Dbms::DataReady},
            {CFG_CFGI_GET_DIFF, &Dbms::Difference},
            {CFG_CFGI_BUILDRUN, &Dbms::Generate},
        };
        if (!previews.Answer(message))
            Serve(TABLE, message);
    }

    // It is only told.
    void EndSession(const DMS_MSG &message)
    {
        const auto ended = Number<uint16_t>(FindBlock(message, CFG_BLOCK_DELETE_SESSION),
                                            offsetof(CFG_SESSION_CREATE_BLOCK, usSessionId));
        previews.Forget(CMF_GetSessionID(&message));
        saves.Forget(ended);
        if (ended == reader)
            read.Clear();
    }
    Previews previews;

    void PreCommit(const DMS_MSG &message)
    {
        saves.YieldToCommit();
        Compare(message);
    }

    void DropCandidate(const DMS_MSG &message)
    {
        uint16_t session = CMF_GetSessionID(&message);
        uint32_t result = CMF_RollbackSession(session);
        if (!result && message.ucMsgType == CFG_CFGI_DISCARD)
            DEP_SessionClearDepositoryWithLock(session);
        Answer(message, result).Send();
    }

    // Around the replay of templates. A candidate's text is written from its database whenever somebody
    // asks for it, so there is none to bring up to date; but there must be a candidate.
    void Generate(const DMS_MSG &message)
    {
        const Bytes kind = FindBlock(message, CFG_BLOCK_GEN_CDB);
        if (kind.empty() || Number<uint32_t>(kind) > CFG_GEN_CDB_UNDO)
            return void(Answer(message, CFG_ERR_COMPMSG_INVALID).Send());
        const bool hasCandidate = ViewOf(CMF_GetSessionID(&message)).cdb != PLT_DB_NONE;
        Answer(message, hasCandidate ? CFG_OK : CFG_ERR_NULL_DEPOSITORY).Send();
    }

    void Update(const DMS_MSG &message)
    {
        CFG_SESSION_CB *session = DEP_GetSessionCB(CMF_GetSessionID(&message));
        uint32_t result = session ? CFG_OK : CFG_ERR_SESSION_IS_NOT_EXIST;
        if (session && session->uiCandidateConfigDataID != PLT_DB_NONE)
            result = PlayAgain(*session);
        Answer(message, result).Send();
    }

    void Compare(const DMS_MSG &message)
    {
        uint16_t session = CMF_GetSessionID(&message);
        std::string why;
        uint32_t result = CheckCandidate(ViewOf(session), why);
        if (!why.empty())
            CMF_Diag(Id(), result, "A commit of %s is refused: %s.", UserOf(session).c_str(), why.c_str());
        if (!result)
            result = RenewPatch(session);
        if (!result)
            result = PLT_DmBuildResult(session);
        Answer(message, result).Send();
    }

    // With two names the first file holds the configuration before this commit: what was
    // committed one by one since the last checkpoint.
    void Persist(const DMS_MSG &message)
    {
        // Once the component has given the commit up, its agent has been told that nothing has changed.
        const CFG_SESSION_CB *session = DEP_GetSessionCB(CMF_GetSessionID(&message));
        if (!session || session->usState != CFG_SESSION_STATE_COMMIT_PERSISTENT)
            return void(Answer(message, CFG_ERR_MSG_PROC_TIME_OUT).Send());
        const Measure measure(CFG_PERF_TYPE_COMMIT, CMF_GetSessionID(&message), "persistence");
        std::vector<std::string> names;
        message::View view(&message);
        for (message::Walk walk(view); walk; ++walk)
            if (walk.Head().type == CHECKPOINT_FILE)
                names.emplace_back(TextOf({walk.Value(), walk.Head().length}, 0, walk.Head().length));
        const Configuration running = Running(VsOf(CMF_GetSessionID(&message)));
        std::vector<CFG_CKP_SAVE_RESULT> files;
        if (names.size() > 1)
            files.push_back(checkpoints.Write(running, names.front()));
        uint32_t result = PLT_DmPersist(CMF_GetSessionID(&message));
        if (result == PLT_ERR_SYSTEM) // nothing else is asked of the system here
            result = CFG_ERR_FILE_WRITE_FAIL;
        Writer answer = Answer(message, result);
        if (!result && !names.empty())
            files.push_back(checkpoints.Write(running, names.back()));
        for (const CFG_CKP_SAVE_RESULT &file : files)
            answer.Add(CFG_BLOCK_FILE_RESULT, BytesOf(file));
        answer.Send();
    }

    void Save(const DMS_MSG &message)
    {
        if (CMF_GetTransType(&message) == CFG_MSGTRANS_TYPE_MID_REQ)
            return saves.GoOn(message);
        for (const CFG_SAVE_BLOCK &file : FilesOf(message))
            if (file.usFileKind == CHECKPOINT_FILE)
                return SaveCheckpoint(message, DetachedOrFirst(file.uiVrId), file.szPath);
            else if (file.usFileKind == CFG_SAVE_KIND_DCN)
                return SaveRemainder(message, DetachedOrFirst(file.uiVrId), file.szPath);
            else if (std::string_view(file.szPath) == CFG_CHANGE_TMP_FILE)
                return void(
                    Answer(message, checkpoints.WriteCopy(Running(DetachedOrFirst(file.uiVrId)), file.szPath)).Send());
        saves.Add(message);
    }

    void SaveCheckpoint(const DMS_MSG &message, uint32_t vs, const std::string &name)
    {
        Writer(Id(), message).Add(CFG_BLOCK_FILE_RESULT, BytesOf(checkpoints.Write(Running(vs), name))).Send();
    }

    // The block is a result block by another name.
    void SaveRemainder(const DMS_MSG &message, uint32_t vs, const std::string &path)
    {
        Answer(message, WriteRemainder(vs, path)).Set(sizeof(CFG_CFGI_MSG_HDR), CFG_SAVE_KIND_DCN).Send();
    }

    void DeleteFiles(const DMS_MSG &message)
    {
        message::View view(&message);
        for (message::Walk walk(view); walk; ++walk)
            if (walk.Head().type == CFG_BLOCK_DELETE_CKP) {
                std::string path(TextOf({walk.Value(), walk.Head().length}, 0, walk.Head().length));
                PLT_RemoveFile(path.c_str(), PLT_FILE_WITH_COPY); // one that stays is found as rubbish later
            }
        Answer(message, CFG_OK).Send();
    }

    void DataReady(const DMS_MSG &message)
    {
        saves.ForgetLost();
        Bytes path = FindBlock(message, CFG_BLOCK_SAVE_PATH);
        std::string name(TextOf(path, 0, path.size()));
        Writer answer = Answer(message, name.empty() ? CFG_OK : WriteRunningDatabase(name.c_str()));
        if (!name.empty())
            answer.Add(CFG_BLOCK_SAVE_PATH, path);
        answer.Send();
    }

    // ---- Differences: worked out at once, told in pages

    void Difference(const DMS_MSG &message)
    {
        auto query = std::pair(CMF_GetSessionID(&message), TransNo(message));
        bool isNext = CMF_GetTransType(&message) == CFG_MSGTRANS_TYPE_MID_REQ;
        if (isNext && message::View(&message).Get<uint16_t>(sizeof(CFG_CFGI_MSG_HDR)) == CFG_BLOCK_CANCEL)
            return void(differences.erase(query));
        uint32_t result = CFG_OK;
        if (!isNext)
            result = WorkOut(message, differences[query]);
        TellPage(message, result, differences[query]);
        if (differences[query].IsTold() || result)
            differences.erase(query);
    }

    // The configurations in the order in which the message names them. The running one has its
    // place by its domain's block; beside two files that block only says whose they are.
    uint32_t WorkOut(const DMS_MSG &message, PagedText &text)
    {
        Configuration configurations[] = {Running(), Running()};
        std::shared_ptr<const Snapshot> contents[std::size(configurations)];
        std::vector<std::string> paths; // empty: the running one
        std::map<size_t, std::optional<uint32_t>> checksums;
        bool hasTags = false;
        message::View view(&message);
        uint32_t end = DMS_MsgLenGet(&message), vs = VsOf(CMF_GetSessionID(&message));
        for (uint32_t at = sizeof(CFG_CFGI_MSG_HDR); at + 4 <= end;) {
            auto head = view.HeadAt(at);
            Bytes value(view.Byte(at + 4), std::min<uint32_t>(head.length, end - at - 4));
            if (head.type == CFG_BLOCK_DIFF_CKP)
                checksums[paths.size()] = Number<uint32_t>(value, 0);
            if (head.type == CFG_BLOCK_DIFF_LABEL)
                hasTags = Number<uint32_t>(value, 0) == 0;
            else if (head.type == CFG_BLOCK_DIFF_CKP)
                paths.emplace_back(TextOf(value, 4, 256));
            else if (head.type == CFG_BLOCK_DIFF_FILE)
                paths.emplace_back(TextOf(value, 0, 256));
            else if (head.type == CFG_BLOCK_DIFF_DOMAIN && paths.size() < 2)
                paths.emplace_back();
            if (head.type == CFG_BLOCK_DIFF_DOMAIN)
                vs = DetachedOrFirst(Number<uint32_t>(value, 4));
            at += 4 + head.length;
        }
        // Only what a rollback has the command line carry out needs the values, and must be complete; all else is for
        // somebody to read.
        const CFG_SESSION_CB *session = DEP_GetSessionCB(CMF_GetSessionID(&message));
        const bool isCarriedOut = hasTags && session &&
                                  (session->usState == CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY ||
                                   session->usState == CFG_SESSION_STATE_ROLLBACK_CHECK_FIR);
        bool hasUnknown = false;
        reader = CMF_GetSessionID(&message);
        for (size_t i = 0; i < std::min(paths.size(), std::size(configurations)); ++i) {
            if (paths[i].empty())
                continue;
            contents[i] = paths[i] == CFG_CHANGE_BASE_FILE ? checkpoints.FindCopy(paths[i])
                                                           : checkpoints.Find(vs, paths[i], checksums[i].value_or(0));
            if (uint32_t result = contents[i]
                                      ? CFG_OK
                                      : read.Read(vs, paths[i], checksums[i],
                                                  isCarriedOut || !checksums[i] ? nullptr : &hasUnknown, contents[i]))
                return result;
            configurations[i].db = contents[i]->Db();
        }
        if (hasUnknown)
            text.AddLine("!This version of the data model does not know all that was configured then.");
        return WriteDifference(
            configurations[0].Of(vs), configurations[1].Of(vs), [&](const std::string &line) { text.AddLine(line); },
            isCarriedOut ? Secrets::Kept : Secrets::Hidden);
    }

    void TellPage(const DMS_MSG &message, uint32_t result, PagedText &text)
    {
        constexpr uint16_t TEXT = 122;
        constexpr size_t LONGEST = 3200, BLOCKS = 12; // of a block, and of them in a message
        struct __attribute__((packed)) Block {
            uint8_t labels[46];
            char text[LONGEST];
            uint32_t length;
            uint8_t more[1151];
        };
        static_assert(sizeof(Block) == 4401 && offsetof(Block, length) == 3246);
        std::vector<std::string_view> pages;
        while (!text.IsTold() && pages.size() < BLOCKS)
            pages.push_back(text.NextPage(LONGEST));
        Writer answer(Id(), message, text.IsTold() ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP);
        answer.Result(result);
        for (std::string_view page : pages) {
            Block block{};
            block.length = static_cast<uint32_t>(page.copy(block.text, page.size()));
            answer.Add(TEXT, BytesOf(block));
        }
        answer.Send();
    }

    CheckpointWriter checkpoints;
    ReadFiles read{checkpoints};
    uint16_t reader = CFG_SESSION_NONE; // whose question the files were read for
    Saves saves{Id()};
    std::map<std::pair<uint16_t, uint32_t>, PagedText> differences;
};

} // namespace

const std::string &LineNotRead()
{
    return lineNotRead;
}

std::unique_ptr<Partner> MakeDbms()
{
    return std::make_unique<Dbms>();
}

} // namespace board
