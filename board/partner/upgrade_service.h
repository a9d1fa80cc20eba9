// The upgrade service: it leads both boards through an in-service upgrade. Each board has one; an
// order may be given to either, and the active board's carries it out.
//
// This is the road of an upgrade. The states are the component's (ha/upgrade/upgrade.h), the functions stand in
// upgrade_service.cpp, and board/host/software.h keeps both versions.
//
//   state                        what is done                                                  by
//   NONE                         START: commits are locked out, what runs is saved, and its    Start
//                                database translated for the new version
//   UPGRADING, STANDBY_FIRST     the standby begins anew with that version, and is filled      RenewStandby: StartWith
//   UPGRADING, STANDBY_SERVES    the boards change places. The other one follows, and is       HandOver: TakeOver
//                                filled, too
//   WAIT_CONFIRM                 nothing, until there is an order
//   NONE                         CONFIRM: commits are let in again, and what runs is saved     End: EndOnStandby
//
// Behind a colon: what the other board does for it. ABORT goes the same way back with the previous version and its
// database: STANDBY_FIRST, then ROLLBACKING, in which the boards change places, and NONE (TurnBack).
//
// A board that is alone stops after the translation: its next start brings the new version for good, whatever it
// follows on. With the new version already, it goes back at its next start.
//
// Any of this may fail, and either board may die, hang or come back in between. Then DoWhatIsLeft looks up in
// NEXT_STEPS how the upgrade goes on: a START that fails turns back, and so do boards that lose power before the
// confirmation. When the active board dies, the other one waits for a CONFIRM or an ABORT, too, or ends what it has no
// part in. A standby that comes with another version than the active board's gets that one.
#pragma once
#include <memory>

#include "board/partner/agent/agent.h"

namespace board
{

enum class UpgradeOrder : uint8_t { START = 1, CONFIRM, ABORT };

// Its sessions are the command line's.
std::unique_ptr<Partner> MakeUpgradeService(Agent &line, uint32_t board);

// To this board's service; answered when it is carried out. The models of a START are the files of
// the new version's product, by their full paths; without any the version stays.
Asker::Question OrderUpgrade(Asker &asker, UpgradeOrder order, const std::vector<std::string> &models = {});

// The board was switched off in an upgrade. Until that is ended, a commit would not outlast a power cut.
bool IsEndingUpgradeOfLastStart();
// For who reads what this start has done: how it has ended an upgrade, if there was one.
const char *NoteOnUpgrade();

} // namespace board
