// What the log, the black box and the debug output say of a smoothing.
#pragma once
#include <string>

#include "ha/smoothing/smoothing.h"

std::string DescribeSmooth(const CFG_SMOOTH_TRANS &stTrans);
std::string NameSmooth(const CFG_SMOOTH_TRANS &stTrans); // its session and number

void NoteSmooth(const std::string &text);                                                // black box and debug output
void LogSmooth(const CFG_LOCAL_DATA *pstLocal, uint32_t uiRet, const std::string &text); // diagnosis log, too
