// What a standby would start with by itself. A fill replaces its startup files, with their names and notes, one by one,
// and counts when all has come. A start before that, in whichever role, first puts back what is kept here.
//
//   a fill begins         the files are copied; they count when the list of them is there
//   all has come          the list goes, as soon as the store is replaced (running_store.h)
//   a start finds a list  the files take their places again; and the list goes, if that is not a standby's start
#pragma once
#include "cfg.h"

// What a fill that was broken off has left stays: it is from before that fill.
uint32_t KeepOwnStart(CFG_LOCAL_DATA *pstLocal);
bool IsOwnStartKept();
uint32_t DropOwnStart();
void BringBackOwnStart(CFG_LOCAL_DATA *pstLocal); // before anything reads the startup profile
