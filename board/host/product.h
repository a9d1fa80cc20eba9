// The product's part in a start: it says how the board is to come up, brings up the devices of a
// small system, and tells when its own initialisation is over.
#pragma once
#include <memory>

#include "board/partner/agent/agent.h"

namespace board
{

// Before the component is constructed. "restore_mode" in section [sys] counts for this one start.
void PrepareStart();
// Whether this start keeps only the configuration of the management network.
bool KeepsOnlyManagementNetwork();
// Whether lines that are refused at the start get a second try when everything runs.
bool OffersSecondRestore();

// Of the active board, when the component is constructed. It opens its sessions through the agent.
std::unique_ptr<Partner> MakeProduct(Agent &agent);

} // namespace board
