// The upgrade service: it leads both boards through an in-service upgrade. Each board has one; an
// order may be given to either, and the active board's carries it out.
//
//   START     the configuration is saved and closed, and its database translated for the new version.
//             The standby starts anew with that version, is filled, and becomes the active board;
//             the other one follows. A board that is alone stops after the translation: its next
//             start brings the new version for good, whatever it follows on.
//   CONFIRM   the configuration is open again, and saved by the new version.
//   ABORT     the same way back, with the database from before. A board that is alone with the new
//             version goes back at its next start.
//
// A START that fails turns back by itself, and so do boards that lose power before the confirmation.
// When the active board dies, the other one waits for a CONFIRM or an ABORT, too, or ends what it has no part in.
// A standby that comes with another version than the active board's gets that one.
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
