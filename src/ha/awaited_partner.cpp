#include "ha/awaited_partner.h"

#include <algorithm>

#include "frame/entry/component_machine.h"
#include "frame/entry/long_tick.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "ha/partner_connection.h"
#include "ha/role/self_failure.h"
#include "restore/replay/auto_execution.h"
#include "restore/smooth_over.h"

namespace
{

constexpr uint32_t LATE_TICKS = 30000 / CFG_LONGTICK_MS;
// Longer than a script's own time, whose end is a failure of the board.
constexpr uint32_t AGAIN_TICKS = 1860000 / CFG_LONGTICK_MS;

constexpr char ECM[] = "ECM", ADM[] = "ADM", DBMS[] = "DBMS", COMMAND_LINE[] = "command line";

struct Question {
    uint32_t uiState;
    const char *szPartner;
    uint32_t uiType;  // of the one who is asked again, 0: a timer does that
    uint16_t usStage; // of a script
};
constexpr Question QUESTIONS[] = {
    {CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT, ECM, CFG_COMP_TYPE_ECM, CFG_AUTOEXEC_BEFORE_BUILDRUN},
    {CFG_COMP_STATE_AUTOEXEC_WAIT, ECM, CFG_COMP_TYPE_ECM, CFG_AUTOEXEC_RESTORED},
    {CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT, ECM, CFG_COMP_TYPE_ECM, CFG_AUTOEXEC_FIRST_BUILDRUN},
    {CFG_COMP_STATE_AUTOEXEC_BEFORE, ECM, CFG_COMP_TYPE_ECM, CFG_AUTOEXEC_SWITCH_CONNECTED},
    {CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT, ECM, CFG_COMP_TYPE_ECM, CFG_AUTOEXEC_SWITCH_READY},
    {CFG_COMP_STATE_2ND_AUTOEXEC_WAIT, ECM, CFG_COMP_TYPE_ECM, CFG_AUTOEXEC_2ND_BUILDRUN},
    {CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT, ECM, CFG_COMP_TYPE_ECM, CFG_AUTOEXEC_ISSU},
    {CFG_COMP_STATE_ADM_DATA_READY_WAIT, ADM, CFG_COMP_TYPE_ADM, 0},
    {CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS, ADM, CFG_COMP_TYPE_ADM, 0},
    {CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT, ADM, CFG_COMP_TYPE_ADM, 0},
    {CFG_COMP_STATE_DBMS_DATA_READY_WAIT, DBMS, 0, 0},
    {CFG_COMP_STATE_FIRST_BUILDRUN_WAIT, DBMS, 0, 0},
    {CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT, DBMS, 0, 0},
};

const Question *OpenQuestion(const CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstFound = std::ranges::find(QUESTIONS, pstLocal->CompState, &Question::uiState);
    return pstFound == std::end(QUESTIONS) ? nullptr : pstFound;
}

void Ask(const Question &stQuestion, CFG_LOCAL_DATA *pstLocal)
{
    if (stQuestion.uiType == CFG_COMP_TYPE_ECM)
        Report(CFG_AutoExec(stQuestion.usStage, pstLocal), "AskEcmAgain");
    else if (stQuestion.uiType == CFG_COMP_TYPE_ADM)
        Report(AskAdms(pstLocal), "AskAdmAgain");
}

// While connections are made there is no question yet.
const char *MissingPartner(const CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->DbmsState < CFG_PARTNER_CONNECTED)
        return DBMS;
    if (pstLocal->AdmState < CFG_PARTNER_CONNECTED)
        return ADM;
    return pstLocal->CliState < CFG_PARTNER_CONNECTED ? COMMAND_LINE : ECM;
}

bool IsConnecting(uint32_t uiState)
{
    return uiState == CFG_COMP_STATE_SUBSCRIBE_WAIT || uiState == CFG_COMP_STATE_CONNECT_WAIT ||
           uiState == CFG_COMP_STATE_SWITCH_SUBSCRIBE_WAIT || uiState == CFG_COMP_STATE_SWITCH_CONNECT_WAIT;
}

} // namespace

const char *LatePartner(const CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || pstLocal->uiStateTicks < LATE_TICKS)
        return nullptr;
    if (IsConnecting(pstLocal->CompState))
        return MissingPartner(pstLocal);
    const Question *pstQuestion = OpenQuestion(pstLocal);
    return pstQuestion ? pstQuestion->szPartner : nullptr;
}

void WatchAwaitedPartner(CFG_LOCAL_DATA *pstLocal)
{
    const char *szLate = LatePartner(pstLocal);
    if (!szLate)
        return;
    if (pstLocal->uiStateTicks == LATE_TICKS)
        WarnOnConsole(pstLocal, "The start waits for the %s", szLate);
    const Question *pstQuestion = OpenQuestion(pstLocal);
    if (pstQuestion && pstLocal->uiStateTicks % AGAIN_TICKS == 0)
        Ask(*pstQuestion, pstLocal);
}

void AskNewPartner(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    const Question *pstQuestion = OpenQuestion(pstLocal);
    if (pstQuestion && pstQuestion->uiType && CFG_IsPidByCompType(uiCid, pstQuestion->uiType, pstLocal))
        Ask(*pstQuestion, pstLocal);
}
