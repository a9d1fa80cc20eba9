// A board with a virtual system, "red", and perhaps a standby beside it; what users ask of them, what happens
// to them, and what has been promised.
#pragma once
#include <span>

#include "restore/dcn.h"
#include "system.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/translating.h"
#include "tests/fixture/virtual_systems.h"

class Boards : public Translating<WithVirtualSystems<BoardPair>>
{
public:
    // Without a folder they are new.
    explicit Boards(bool hasStandby, const std::string &prepared = "");

    System board, red{.vs = RED};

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
    void FillDisk();      // likewise, and this one's disk is full during the next step
    void LoseActive();    // behind a change of roles: this one goes on alone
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
    void HasSaved(System &system, const std::string &file);
    void Chosen(System &system, const std::string &file);
    void Changed(System &system, const Text &now);
    void Look(); // what the active board holds
    std::string NextFile(const System &system) const;
    // What the board's file holds of red.
    static std::string InBoard(const std::string &file) { return "in the board's " + file; }
    std::set<std::string> olderThanRed; // files of the board: what they hold of red is older than its own file
    void RedHasNewFile();
    bool hasBoardChosenForRed = false; // nobody has in red
    void TakeBoardsChoiceBack();
    std::string written;      // a saved file, by the step that is taken
    bool isOtherDisk = false; // likewise
    bool isOtherRed = false;
    std::string nextInFill; // the board may still save it, when it is chosen no more
    void RedIsNew();
    std::map<std::string, std::shared_ptr<const System>> redOf; // by file of the board that has another one than this
    bool isOtherRedChosen = false;
    void RedIsThereAnew();
    void RedIsThatOf(const std::string &file);

private:
    using WithVirtualSystems<BoardPair>::Configure;
    void TestBody() override {}
    std::string MoreModel() const override;
    void MoveProduct(const std::string &place);
    std::string policies; // of another product

    std::string NewLine(const System &system);
    bool IsActive() const { return Local() && Local()->stBackupCb.HaRole != CFG_HA_ROLE_STANDBY; }
    bool HasRed() const { return seen.find(RED_IS) != seen.npos; }
    bool DoesRedRun() const { return seen.find(RED_IS + RUNS) != seen.npos; }
    void Settle(uint32_t ms = 200);
    Text Running(const System &system) const;
    std::string seen; // by the last look

    bool IsStandbyFilled() const;
    void CheckStandby();
    void ConfirmTrial(); // by a take-over
    void CheckStart();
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
    bool isBeginning = false; // a fill, and what follows does not wait for its end
    bool isFull = false;      // the disk, for the time of a step
    bool hasStandby = false, isProtected = false;
    std::set<std::string> savedAlone;         // files that only one board has
    std::map<std::string, Texts> onOtherDisk; // those that this one has deleted
    std::unique_ptr<User> trial;
    Text beforeTrial;
    std::string tried; // the trial's line
    int serial = 0;
};

// Its name is what a sequence is written with.
struct Step {
    const char *name;
    std::function<void(Boards &)> take;
    const char *behind = ""; // tells something only behind that one
};
// The steps of a board that is alone.
std::span<const Step> BoardSteps();
