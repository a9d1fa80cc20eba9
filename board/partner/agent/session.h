// A session of an agent, from its opening to its end. Each operation is one question to the
// component; its answer comes when the task that asks is carried on.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "board/language/command_text.h"
#include "board/partner/agent/agent.h"
#include "file/save/save.h"
#include "ha/upgrade/script_lock.h"
#include "query/buildrun.h"
#include "session/create_session.h"

namespace board
{

class Session
{
public:
    struct Description {
        uint32_t kind = 0;    // 0 a user's, 1 build-run, 5 or 9 rollback
        uint32_t channel = 0; // 0: one of its own
        uint32_t vs = 0;      // virtual system that it configures
        std::string user = "admin";
        uint16_t createMode = 1; // does not look for other sessions of the channel
        uint32_t userGroup = 0;  // 1: may end what others have begun
    };

    // The component keeps a session until it is ended, whatever becomes of this object.
    explicit Session(Agent &agent) : agent(agent) {}

    Task<uint32_t> Open(const Description &description);
    Task<uint32_t> End();
    uint16_t Id() const { return id; }
    Agent &OwnAgent() const { return agent; }
    void Forget() { id = CFG_SESSION_NONE; } // it has ended with a switch-over
    uint32_t Vs() const { return vs; }

    // A transaction; one-stage: each edit is committed at once. Its requests wait so long for a lock;
    // after a conflict it keeps the lock for a while, to try again.
    Asker::Question Begin(bool oneStage = false, uint16_t waitSeconds = 0, uint16_t conflictSeconds = 0);
    Asker::Question EndTransaction();

    // One line of configuration text. What cannot be understood never reaches the component:
    // the result is CFG_ERR_PARA_INVALID then, and Error() says why.
    Task<Reply> Edit(std::string line);
    const std::string &Error() const { return error; }
    bool IsErrorOfForm() const { return isErrorOfForm; } // the usage of the class helps
    // The lines that the answer to a commit names as failed.
    std::vector<std::string> FailedLines(const Reply &commit) const;
    // Whether it is in force here, and has failed on the standby alone.
    bool IsMissedByStandby(const Reply &commit) const;
    // Command blocks that are complete.
    Asker::Question EditBlocks(Bytes blocks, uint16_t count);

    struct CommitWish {
        uint8_t kind = 1; // 1 plain, 2 abort the trial, 3 trial, 5 without questions
        uint32_t trialSeconds = 0;
        std::string description, label;
        std::string persist, persistId; // names a trial, so that another session can end it; the name
    };
    Asker::Question Commit(const CommitWish &wish);
    Asker::Question Commit() { return Commit(CommitWish()); }
    Asker::Question Discard();
    Asker::Question Update(); // the edits once more, on what runs now
    Asker::Question Validate();
    Asker::Question Lock();
    Asker::Question Unlock();
    // Who holds the refused request up: the one that the refusal names, or else whose session has a lock. The user's
    // name stands in front where the component lists his session: "anna (VTY 1)".
    std::string NameHolder(const Reply &refusal) const;
    // A switch of its terminal: CFG_ENV_TERMINAL_MONITOR or CFG_ENV_TERMINAL_DEBUG.
    uint32_t SwitchTerminal(const char *name, bool on);
    // The locks of scripts and services.
    Asker::Question LockForScript(const CFG_SCRIPT_LOCK_PARA &lock, uint16_t operation = CFG_BLOCK_SCRIPT_LOCK);

    // An action: one atom with its record. The bits say which fields are meant.
    Asker::Question Act(uint32_t classId, Bytes record, uint32_t fields, uint32_t meant = 0);
    // The same as an agent asks for it: by way of the ECM, which knows who does it. The fields
    // that are not 0 are meant.
    Asker::Question Perform(uint32_t classId, Bytes record = {});
    // Asks to give up the request with this number, which then gets its answer.
    uint32_t Cancel(uint32_t transNo);
    // Saves the running configuration under a name in the startup folder; a saved configuration
    // is restored only when it is named for the next start, too.
    Asker::Question Save(const std::string &name);
    Asker::Question SetStartup(const std::string &name,
                               bool isSaved = false); // isSaved: what runs has just been saved there
    Asker::Question SaveDatabase();                   // alone, for the text that the next start has
    // Saves every virtual system into its own file for the next start, and this one's under the name.
    Asker::Question SaveAll(const std::string &name);
    // Renews, in the file of the next start, only the section of a virtual system that is not detached.
    Asker::Question SaveSection(const std::string &name, uint32_t attached);
    // Brings a virtual system back to its startup file. Its sessions end.
    Asker::Question Reset(uint32_t detached);
    // Goes back to an earlier configuration, named in one of these ways.
    struct Earlier {
        uint32_t commits = 0; // before the last so many
        std::string id, label;
        std::string file; // of the startup folder
    };
    Asker::Question Rollback(const Earlier &earlier);

    // Records that the component keeps, with conditions of the class. An answer in parts is read to
    // its end. Type PLT_QUERY_EXACT asks for the row of a key, any other for the one behind it.
    struct Condition {
        uint8_t field;
        std::string value;   // as the message carries it
        uint8_t compare = 0; // 0 equal; a few classes want the value's type here
    };
    static Condition Equals(uint8_t field, uint32_t number);
    // One request of it; the option bytes of an answer ask for the part behind it.
    Message QueryRequest(uint32_t transNo, uint32_t classId, const std::vector<Condition> &conditions,
                         const std::string &option, uint16_t type = 0);
    Task<uint32_t> Query(std::vector<std::string> &records, uint32_t classId, std::vector<Condition> conditions,
                         uint16_t type = 0);

    // A configuration as command text: the running one, or another that the component can show.
    // With a database: the one that another query, which is not ended yet, has had made.
    Task<uint32_t> Display(std::string &text, uint32_t which = CFG_BUILDRUN_RUNNING, uint32_t database = PLT_DB_NONE);
    // The commands that lead from the configuration with one identifier to that with a later one.
    Task<uint32_t> DisplayBetween(std::string &text, uint32_t from, uint32_t to);

private:
    Task<uint32_t> TakeId(Message request);
    Asker::Question Save(const std::string &name, CFG_SAVE_REC record);
    Writer Request(uint8_t type) { return Writer(agent.Id(), type, id, agent.NextTransNo()); }
    Asker::Question Ask(Writer &request) { return agent.Ask(request.Take()); }

    Agent &agent;
    uint16_t id = CFG_SESSION_NONE;
    uint32_t ls = 0, vs = 0;
    std::string error;
    bool isErrorOfForm = false;
    bool replays = false;                  // lines of saved texts
    std::map<uint16_t, std::string> lines; // of uncommitted edits, by the low half of their transaction numbers
};

// Whom a refusal names as the holder of a lock: his line ("VTY 1") or his session; empty for nobody.
std::string HolderIn(const Reply &refusal);

} // namespace board
