// The applications' databases on their way to the standby. This part of the ADM has a name of its
// own on each board, so that the one on the active board can talk to the other.
#pragma once
#include <memory>

#include "board/partner.h"

namespace board
{

std::unique_ptr<Partner> MakeDatabaseCopier();
// Any action that this board's gets is the order to copy; the answer comes when the other board has all.
uint32_t DatabaseCopier();

} // namespace board
