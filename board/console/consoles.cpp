/*
 * Keeps the consoles and drives them from the message loop. After each message Watch compares what
 * consoles were last told with what holds now, and on a difference sends this partner one message.
 * Handle then does the work: a change of role, the preparation of a start, waking consoles that
 * wait, and removing those that are done. Notices take another path: Hear passes them to the
 * console whose session they name, or to all consoles if none has it. The flag isAtStart and the
 * task in preparation, together with the caller's isReady, decide whether the board counts as
 * ready.
 */
#include "board/console/consoles.h"

#include "board/console/reason.h"
#include "board/host/product.h"
#include "commit/trial/testrun.h"
#include "file/startup/point_base.h"
#include "frame/state/local_data.h"
#include "ha/awaited_partner.h"
#include "platform/messaging/loop.h"
#include "query/test_run_abort.h"
#include "session/session.h"

namespace board
{
namespace
{

// Hear adds the line's end, and for a failed abort also how the sentence ends, so the words here
// have neither.
constexpr CFG_VALUE_TEXT NOTICES[] = {
    {CFG_INFO_TRIAL_ABORT_BEGUN, "the trial's time is up"},
    {CFG_INFO_TRIAL_ABORT_FAILED, "the trial's changes could not be taken back"},
    {3458, "the trial's changes are taken back"},
    {3459, "the trial's changes are taken back, with warnings"},
    {3460, "not all changes of the trial could be taken back"},
    {3461, "not all changes of the trial could be taken back, and there were warnings"},
    {3469, "the trial's changes are taken back"},
    {3833, "the trial's changes are taken back, but no checkpoint was kept"},
    {341, "uncommitted changes were lost when the other board took over"},
};

} // namespace

Consoles::Consoles(Agent &line, std::function<bool()> isReady, bool isAtStart)
    : Partner(998), line(line), isReady(std::move(isReady)), isAtStart(isAtStart), isActive(IsActive())
{
    // Both callbacks hold this, so the destructor has to take them back.
    line.OnNotice([this](const Agent::Notice &notice) { Hear(notice); });
    messaging::process.afterMessage = [this] { Watch(); };
}

Consoles::~Consoles()
{
    messaging::process.afterMessage = nullptr;
    line.OnNotice(nullptr);
}

Console &Consoles::Open(Console::Person person, Console::Sink sink)
{
    uint32_t number = 0;
    // The lowest free number is taken: with 0 and 2 open, the next console is 1.
    while (std::ranges::find(consoles, number, &Console::Number) != consoles.end())
        ++number;
    // Elements of a list stay where they are, so the reference remains good while other consoles
    // come and go.
    Console &one = consoles.emplace_back(*this, number, std::move(person), std::move(sink));
    TellOfLatePartner(one);
    return one;
}

// No message tells an agent that the board is ready, or what its role is.
void Consoles::Watch()
{
    const bool isNews = isActive != IsActive() || (isAtStart && isActive && isReady()) ||
                        latePartner != LatePartner(g_pstCfgThis) ||
                        std::ranges::any_of(consoles, [this](const Console &one) {
                            return one.IsDone() || (one.IsWaitingForStart() && IsReady()) || one.HasLostSession();
                        });
    if (!isNews || isTold)
        return;
    isTold = true;
    if (DMS_MSG *message = QEB_MsgAlloc_F(Id(), sizeof(DMS_MSG), __FILE__, __LINE__))
        QEB_SEND_MSG(Id(), QEB_MSG_QUE_ID_APP_1ST, 0x017F, message, sizeof(DMS_MSG));
}

void Consoles::Handle(const DMS_MSG &)
{
    // Cleared before the work, so that what changes during it can be announced by a new message.
    isTold = false;
    if (isActive != IsActive()) {
        isActive = !isActive;
        // With isAtStart set IsReady() is false. It stays so until this board is active, isReady()
        // holds and a new preparation is done, so a board that has stepped down remains unready.
        hasTakenOver = isAtStart = true;
        preparation = {};
        EndRestoreMode(); // what the other board has counts
        for (Console &one : consoles)
            isActive ? one.TakeOver() : one.StepDown();
    }
    if (isAtStart && isActive && isReady()) {
        isAtStart = false;
        preparation = Prepare();
    }
    const bool isLateNews = std::exchange(latePartner, LatePartner(g_pstCfgThis)) != latePartner;
    for (Console &one : consoles) {
        if (isLateNews)
            TellOfLatePartner(one);
        if (IsReady())
            one.GoOn();
        if (one.HasLostSession())
            one.GoOnWithoutSession();
    }
    // Only now, as the loop above must not lose the element it stands on.
    consoles.remove_if([](const Console &one) { return one.IsDone(); });
}

// Who waits for the board would wait without a word.
void Consoles::TellOfLatePartner(const Console &one) const
{
    if (latePartner && one.IsWaitingForStart())
        one.Write(std::string("The start waits for the board's ") + latePartner + ", which does not answer.\n");
}

Task<uint32_t> Consoles::Prepare()
{
    start = ReportOfStart(hasTakenOver);
    // Stays CFG_OK when there is nothing to make, and then no warning follows below.
    uint32_t result = CFG_OK;
    // What the other board had is here, also the wish to start next from nothing.
    if (!hasTakenOver && LacksStartupDatabase()) {
        Session session(line);
        const Session::Description description;
        result = co_await session.Open(description);
        if (!result) {
            result = co_await MakeStartupDatabase(session);
            co_await session.End();
        }
    }
    EndRestoreMode();
    if (result && !DoesNextStartContinue(g_pstCfgThis)) {
        start.text += "Commits will not outlast a restart before they are saved: " + TextOf(result) + "\n";
        start.isClean = false;
    }
    co_return result;
}

void Consoles::Hear(const Agent::Notice &notice)
{
    std::string text = WordsFor(NOTICES, notice.code);
    const bool hasWords = !text.empty();
    if (notice.code == CFG_INFO_TRIAL_ABORT_FAILED) {
        const CFG_SESSION_CB *owner = DEP_GetSessionCB(notice.session);
        // Gives "could not be taken back yet" while the session's virtual system still has a
        // trial, otherwise "could not be taken back, and stay".
        text += owner && TrialStateOf(owner->uiVrId, g_pstCfgThis) ? " yet" : ", and stay";
    }
    if (!text.empty())
        text += "\n";
    if (!notice.text.empty())
        text += notice.text + "\n";
    std::erase(text, '\r');
    if (text.empty())
        return;
    // With nobody there, only notices that have words in the table are kept, and the same text
    // only once.
    if (consoles.empty() && hasWords && lost.find(text) == lost.npos)
        lost += text; // for the next one who comes
    // Without a console of that session, own is the end and everybody is told.
    const auto own = std::ranges::find(consoles, notice.session, &Console::SessionId);
    for (Console &one : consoles)
        if (own == consoles.end() || &one == &*own)
            one.Write(text);
}

void Consoles::ShutDown()
{
    for (Console &one : consoles)
        one.Dismiss();
    PLT_Stop();
}

} // namespace board
