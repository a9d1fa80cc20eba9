// The product's part in a start: it says how the board is to come up, brings up the devices of a
// small system, and tells when its own initialisation is over.
#pragma once
#include <memory>

#include "board/partner/agent/agent.h"

namespace board
{

// "restore_mode" in section [sys] counts for one start, and until that has done what it says: a power cut before is no
// way around it.
void PrepareStart(); // before the component is constructed
void EndStart();     // when it is
void EndRestoreMode();
// Whether this start keeps only the configuration of the management network.
bool KeepsOnlyManagementNetwork();
// Whether lines that are refused at the start get a second try when everything runs.
bool OffersSecondRestore();

// Of the active board, when the component is constructed. It opens its sessions through the agent.
std::unique_ptr<Partner> MakeProduct(Agent &agent);

} // namespace board
