// The upgrade service: it leads both boards through an in-service upgrade. Each board has one; an
// order may be given to either, and the active board's carries it out.
//
//   START     the configuration is saved and closed, and its database written for the new version.
//             The standby starts anew, is filled from that, and becomes the active board.
//             A board that is alone stops after the writing: its next start ends the upgrade.
//   CONFIRM   the configuration is open again, and saved by the new version.
//   ABORT     the board that was active before is it again, and the configuration is open.
//
// A START that fails turns back by itself.
#pragma once
#include <memory>

#include "board/partner/agent/agent.h"

namespace board
{

enum class UpgradeOrder : uint8_t { START = 1, CONFIRM, ABORT };

// Its sessions are the command line's.
std::unique_ptr<Partner> MakeUpgradeService(Agent &line, uint32_t board);

// To this board's service; answered when it is carried out.
Asker::Question OrderUpgrade(Asker &asker, UpgradeOrder order);

} // namespace board
