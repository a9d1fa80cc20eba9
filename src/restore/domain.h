// A domain's control block comes and goes. Looking one up: frame/state/domain.h.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

// An entry of a domain's stSyncAtomList.
struct CFG_SYNC_ATOM_NODE {
    DLL_NODE stNode;
    void *pvAtom; // owned
};

extern "C" {

// Builds the block with its queues unless the domain has one. For a logical system uiVsMode is
// the component's own mode, for a virtual system its CFG_VS_MODE.
uint32_t CFG_RestoreVRCB(CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiVsMode);

// Takes the block out of the list and frees it with all it owns; 0 also when there is none.
uint32_t CFG_DeleteVRCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestoryAllVrCB(CFG_LOCAL_DATA *pstLocal);

// Releases what a block owns, but not the block.
uint32_t CFG_DestroyVrCB(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestorySyncList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestorySyncAtomList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// The domain's requests leave the logical system's application queue, and its reserved sessions
// go back to the logical system.
uint32_t CFG_DeleteVrMsgFromLRQueue(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Empties the domain's queues; it keeps them.
void RenewQueues(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal);
