// Virtual systems with configurations of their own, on a component without a board.
#pragma once
#include "platform/depository/virtual_system.h"
#include "tests/fixture/component.h"

class VsTest : public ComponentTest
{
protected:
    CFG_VR_CTRL_CB *AddVs(uint32_t uiVrID, const char *szName)
    {
        pstLocal->uiVsMode = 1;
        CFG_VS_COMM_CB *pstVs = DEP_VsCommCBInsert(pstLocal->uiLrID, uiVrID, pstLocal);
        pstVs->uiVsMode = uiVrID != 0;
        pstVs->uiVsState = 1;
        strcpy_s(pstVs->acVsName, sizeof(pstVs->acVsName), szName);
        return uiVrID ? AddDomain(uiVrID, 1) : pstDomain;
    }
};
