// The upgrade service's library, which knows the state of an upgrade better than its last notice.
#include <cstdint>

extern "C" {

uint32_t g_uiUpgradeState;

uint32_t SSP_SU_GetIssuState(uint32_t *puiState)
{
    *puiState = g_uiUpgradeState;
    return 0;
}

} // extern "C"
