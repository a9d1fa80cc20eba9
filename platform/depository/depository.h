// The depository: what the configuration component knows while it runs and keeps in no database.
//
//   session.h             session records and what hangs on them
//   candidate.h           objects and changes of an edit that is not committed yet
//   virtual_system.h      control blocks of virtual systems
//   system_state.h        states, locks and flags of the whole system
//   configuration_file.h  integrity codes of startup files
//
// Everything lives in memory between DEP_Init and DEP_Destroy. Without the service, functions
// return PLT_ERR_NO_DEPOSITORY and questions are answered with no. Local data may be null everywhere.
//
// One recursive mutex guards the service, and every function takes it. Records handed out by
// pointer belong to the framework's thread; a worker copies what it needs while it holds
// g_pstDepLib->hMutex. The database layer calls this service while it holds its own mutex, so
// nobody may call the database layer while holding this one.
#pragma once
#include <cstdio>

#include "platform/depository/candidate.h"
#include "platform/depository/configuration_file.h"
#include "platform/depository/session.h"
#include "platform/depository/system_state.h"
#include "platform/depository/virtual_system.h"

extern "C" {

struct DEP_LIB {
    KEL_MUTEX hMutex;
    uint32_t uiWarnAtomCount; // a session with so many changes is about to overflow
    uint32_t uiMaxAtomCount;  // no more are accepted
    uint32_t uiDepDbId;       // the database of the component's working tables: the master database
    uint32_t uiLocVeriCodeUpdated;
};
extern DEP_LIB *g_pstDepLib; // null while the service does not exist

// Begins the service, after the master database was opened. A second call changes nothing.
uint32_t DEP_Init(CFG_LOCAL_DATA *pstLocal);
void DEP_Destroy(void); // harmless when called twice
// Makes the service's folder and removes what an interrupted run left in it.
uint32_t DEP_InitBackDir(CFG_LOCAL_DATA *pstLocal);

// Values that nothing else writes, for products and tests. A session is 0xFFFF for "every
// session, also later ones".
//   callback=GROUP,KIND  precommit=FLAGS  maxatom=N  loadconfig=0|1          for a session
//   buildrun_patch=0|1  two_phase=0|1  template=0|1  install_mode=TEXT
//   user_lock=0|1,SESSION  location=ID,LIFE,DIFF  memrate=PERCENT  vsys=ID,NAME
// DEP_Init also reads such lines from the file that the environment variable PLT_DEP_SETTINGS
// names. An unknown name or a value that cannot be read is PLT_ERR_ARGUMENT.
uint32_t PLT_DepSet(const char *pszName, uint16_t usSessionId, const char *pszValue);
// Writes a store as text: "sessions", "objects", "atoms", "vs", "buildrun" or "flags".
uint32_t PLT_DepDump(const char *pszStore, FILE *pFile);
void DEP_DebugPrintObjTbl(uint16_t usSessionId); // the session's objects, to the debug log at level 8

} // extern "C"
