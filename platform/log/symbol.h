// Names for numbers, which the component registers for those who read its traces.
#pragma once
#include <cstdint>

extern "C" {

uint32_t CMF_SymbolRegist(uint32_t uiCid, const char *szGroup, const char *szName, uint32_t uiValue);
uint32_t CMF_SymbolUnRegist(const char *szGroup, const char *szName);

bool PLT_SymbolFind(const char *szGroup, const char *szName, uint32_t *puiValue);

} // extern "C"
