// Payloads with one record for each domain, behind their number. The records begin with the
// identifiers of their domain.
#pragma once
#include "backup/payload.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "restore/domain.h"

// All of them have to fit into one chunk. fill(record) adds what belongs to the domain.
template <class Record, class Fill>
uint32_t PutDomains(uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, const CFG_LOCAL_DATA *pstLocal, Fill fill)
{
    ChunkWriter chunk(pvOut, *pusLen);
    bool bFits = chunk.Add(pstLocal->stVrList.uiCount);
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        Record stRec{};
        stRec.uiLrID = stVrCb.uiLrID;
        stRec.uiVrID = stVrCb.uiVrID;
        fill(stRec);
        bFits = bFits && chunk.Add(stRec);
    }
    if (!bFits)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DomainRec");
    *pusLen = chunk.Length();
    *pucIsEnd = 1;
    return CFG_OK;
}

// take(record) for each of them; a domain that this board does not have yet is made before. uiSize
// is less than the record's where an older peer sends only its first fields.
template <class Record, class Take>
uint32_t TakeDomains(uint32_t uiLen, const void *pvData, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal, Take take)
{
    PayloadReader reader(pvData, uiLen);
    uint32_t uiNum = 0;
    if (!reader.Take(uiNum) || reader.Left() < uint64_t{uiNum} * uiSize)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DomainRec");
    for (uint32_t uiNo = 0; uiNo < uiNum; ++uiNo) {
        Record stRec{};
        memcpy(&stRec, reader.TakeBytes(uiSize), uiSize);
        if (uint32_t uiRet = CFG_RestoreVRCB(pstLocal, stRec.uiLrID, stRec.uiVrID, pstLocal->uiVsMode))
            return Fail(uiRet, "RestoreVRCB");
        take(stRec);
    }
    return CFG_OK;
}
