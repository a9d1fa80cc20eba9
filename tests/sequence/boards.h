// A board with a virtual system, "red", and perhaps a standby beside it; what users ask of them, what happens
// to them, and what has been promised. boards_requests.cpp has what users ask, boards_events.cpp what happens, and
// boards.cpp the rules by which they foretell what is there behind it.
#pragma once
#include <span>

#include "restore/dcn.h"
#include "system.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/translating.h"
#include "tests/fixture/virtual_systems.h"

// Old.cfg with a mistyped line, which no start takes.
inline const std::string MISTYPED = "mistyped.cfg";

Text With(Text text, const std::string &line); // behind a commit of the line
// What is there and should not be, and what is missing.
std::string Difference(const Text &expected, const Text &now);

class Boards : public Translating<WithVirtualSystems<BoardPair>>
{
public:
    // Without a folder they are new.
    explicit Boards(bool hasStandby, const std::string &prepared = "");

    System board, red{.vs = RED};

    // What a standby alone has no room for is in force.
    uint32_t InForce(uint32_t result) const
    {
        const bool isMissed = result == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE || result == CFG_ERR_EFFECT_WITH_ERR;
        return room != Room::PLENTY && !IsActive() && isMissed ? CFG_OK : result;
    }
    uint32_t Configure(uint32_t vs, std::initializer_list<std::string> lines)
    {
        return InForce(WithVirtualSystems<BoardPair>::Configure(vs, lines));
    }

    // ---- What users ask for. They expect the answer that is due, and note what it promises.
    void Commit(System &system) { Commit(system, NewLine(system)); }
    void CommitAgain(System &system) // what is there already
    {
        if (!system.running.empty())
            Commit(system, *system.running.begin());
    }
    void EditInOneStage(System &system) { Commit(system, NewLine(system), true); }
    // Behind the edit, and before the commit, something else may begin.
    void Commit(System &system, const std::string &line, bool oneStage = false,
                const std::function<void()> &begin = nullptr);
    void CommitOnFullDisk();                                 // which has room again soon
    void WorkBesideSilence(bool isCommit, uint32_t minutes); // of all partners
    void Delete(const std::string &line)                     // if it is there
    {
        if (board.running.contains(line))
            Commit(board, "undo " + line);
    }
    void Save(System &system, const std::string &file);
    void SaveBesideCommit();
    void SaveAllBesideCommitInRed();
    void Choose(System &system, const std::string &file); // for the next start
    void ChooseNothing();
    void RollBack(System &system);
    void ResetRed(); // to its startup file
    void MakeRedAnew();
    void StopRed(bool isStopped); // or resumes it
    // One more virtual system, which has no startup file: what it has counts as the board's.
    void CreateBlue();
    void CommitInBlue();
    void DeleteOther(uint32_t vs, const std::string &name);
    void CreateRed();
    void DeleteRed();
    // Somebody takes the number of red, which the running configuration lacks, and gives the new one a startup file.
    void CreateOther(uint32_t vs, const std::string &name); // while red is not there
    void Try();                                             // a trial commit
    void EndTrial(bool confirms);
    void TranslateNext(); // the next startup text into a database; that changes nothing but how long a start takes

    // ---- What happens to the boards
    void Pass(uint32_t minutes); // a board that saves by itself has done so
    void StartAnew(bool cut);    // this one alone
    // This one alone, as the operator has asked for: with the management network only, for this start or for good; or
    // with nothing, and the startup file and all plain databases are gone.
    void StartAs(CFG_DCN_MODE mode);
    void Upgrade(bool confirms = true); // to another version of the product
    // A commit is on its way when that happens.
    void CommitBeside(const std::function<void()> &event);
    void StartOther();     // a power cut of both, behind which the other one comes back alone
    void ReplaceStandby(); // by a new one, which has an empty disk
    void RenewStandby();
    void BeginFill(); // the next step comes in its midst
    void SilenceStandby();
    void LoseStandby();
    void ReturnStandby();
    void ChangeRoles();
    void FillDisk();                                // likewise, and this one's disk is full during the next step
    void LeaveLittleRoom() { room = Room::LITTLE; } // small writes still succeed during the next step
    void LoseActive();                              // behind a change of roles: this one goes on alone
    void ReplaceActive(); // this one dies, the other one takes over, and this one comes back as its standby

    // Takes a step, and asks whether anything has changed that it does not change.
    void Take(const std::string &name, const std::function<void(Boards &)> &step);
    // The power fails; and in another life, it fails behind one more commit of each system. Each board, started
    // alone, keeps the promise.
    void End();

    void Prepare(const std::string &beginning, const std::string &place);
    // Each half hour, soon after a commit, and each night.
    static constexpr char SAVES_ITSELF[] = "autosave 0 interval 30 delay 3 cpu 100 cyclic 1 delayed 1 daily 1 hour 2";

protected:
    // A save into the startup file, beside which somebody commits.
    void SaveAndMeanwhile(board::Asker::Question (*ask)(board::Session &, const std::string &), System &committing);
    // What a request that has succeeded changes in what is promised.
    void HasSaved(System &system, const std::string &file);
    void Chosen(System &system, const std::string &file);
    void Changed(System &system, const Text &now);
    // A commit or a save counts again for red, too, whatever the choice of a file for the board had meant for it.
    void TakeBoardsChoiceBack();
    void RedHasNewFile();
    void RedIsNew();                           // nothing is left of the one that had its name
    void RedIsThereAnew();                     // and files of the board bring the earlier one back
    void RedIsThatOf(const std::string &file); // the earlier one is back by that file
    void Look();                               // what the active board holds
    std::string NextFile(const System &system) const;
    // What the board's file holds of red, as one of red's own files.
    static std::string InBoard(const std::string &file) { return "in the board's " + file; }

    // By the step that is taken; each begins without them.
    std::set<std::string> written; // the saved files that it may change
    bool isOtherDisk = false;      // the other board goes on, with the files that it has
    bool isOtherRed = false;       // red has become another one, and the files of the one before may be gone

    // The startup file as a fill begins: the board may still save it when another one has been chosen behind that.
    std::string nextInFill;
    // Red comes from the board's startup file where that was saved behind red's own. These files of the board were not.
    std::set<std::string> olderThanRed;
    // The choice of a file for the board, not one in red, says what red has at the next start.
    bool hasBoardChosenForRed = false;
    // A file of the board may have been saved while there was another red, whose files wait: that one, by file.
    std::map<std::string, std::shared_ptr<const System>> redOf;
    bool isOtherRedChosen = false; // such a file is chosen, so the next start may bring that red back

private:
    using WithVirtualSystems<BoardPair>::Configure;
    void TestBody() override {}
    std::string MoreModel() const override;
    void MoveProduct(const std::string &place);
    std::string policies; // rows of the data model, for a product that saves or starts otherwise than the sample

    std::string NewLine(const System &system);
    bool IsActive() const { return Local() && Local()->stBackupCb.HaRole != CFG_HA_ROLE_STANDBY; }
    bool HasRed() const { return seen.find(RED_IS) != seen.npos; }
    bool DoesRedRun() const { return seen.find(RED_IS + RUNS) != seen.npos; }
    void Settle(uint32_t ms = 200);
    Text Running(const System &system) const;
    std::string seen; // what the active board held at the last look, as "display board" has it

    bool IsStandbyFilled() const;
    void CheckStandby();
    void ConfirmTrial(); // by a take-over
    void CheckStart();
    // A board's disk as the power fails, and what is promised for a start from it.
    struct Disk {
        std::string copy, folder;
        uint32_t number;
        System board, red;
        std::map<std::string, std::shared_ptr<const System>> redOf;
        bool isOtherRedChosen;
    };
    void KeepDisks();
    void StartFrom(const Disk &disk);
    void StartWithAndWithoutTranslation(const Disk &disk);
    std::vector<Disk> disks;

    bool IsFree(uint32_t vs, const std::string &name) const; // for a virtual system that is made now
    void IsMade(uint32_t vs, const std::string &name);
    std::string FolderOfRed() const;
    std::map<std::string, std::string> SavedFiles() const;
    void FollowOwnChoice(System &system);
    bool IsToHoldWhatRuns(const System &system) const; // its startup file
    // Whether the board may write by itself into that startup file.
    bool MayWrite(const System &system) const;
    void MayHaveSaved(System &system, const std::string &file);
    void CheckFiles(const std::map<std::string, std::string> &before);

    static const std::string RED_IS, RUNS, BLUE_RUNS;
    bool isBeginning = false; // the step has begun a fill, and what follows does not wait for its end
    enum class Room : uint8_t { PLENTY, LITTLE, NONE } room = Room::PLENTY; // on this disk, during the next step
    // Whoever is refused then must find all as it was, and whoever is not has what he asked for.
    bool MayBeRefused() const { return room == Room::LITTLE; }
    bool hasStandby = false;
    bool isProtected = false;                 // what is committed ends with the next start, which brings the rest back
    std::set<std::string> savedAlone;         // files that only one board has
    std::map<std::string, Texts> onOtherDisk; // files that this board has deleted, and the other one has still
    std::unique_ptr<User> trial;              // whose it is, while one runs
    Text beforeTrial;                         // what its end brings back
    std::string tried;                        // its line
    int serial = 0;                           // of the last new line
};

// Its name is what a sequence is written with.
struct Step {
    const char *name;
    std::function<void(Boards &)> take;
    const char *behind = ""; // tells something only behind that one
};
// The steps of a board that is alone.
std::span<const Step> BoardSteps();
