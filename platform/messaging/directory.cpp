// The deployment list and everything that is answered from it.
#include "platform/messaging/directory.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <vector>

#include "platform/messaging/loop.h"
#include "platform/result.h"

namespace
{

// Answers which components exist, and under which identifiers, by searching one list that starts
// with the usual partners. Identifiers are computed from an entry's type, board and instance, not
// stored, so a change of the list shows in the next answer. Lookups that want one component for
// this board go through the nearest-instance search, and its result, perhaps null, becomes a
// result code and an out value; others scan the list themselves and take the first match. The
// list's order therefore decides between equals.
struct Entry {
    uint32_t type, instance, board, logicalSystem;

    uint32_t Cid() const { return PLT_MakeCid(type, board, instance); }
    // A partner that runs once has one identifier for everything.
    uint32_t Pid() const { return type == PLT_TYPE_CFG ? PLT_CFG_PID : Cid(); }
};

const Entry usual[] = {
    {PLT_TYPE_HA_AGENT, 1, 1, 0}, {PLT_TYPE_HA_AGENT, 1, 2, 0}, {PLT_TYPE_CFG, 1, 1, 0},  {PLT_TYPE_CFG, 1, 2, 0},
    {PLT_TYPE_NETCONF, 1, 0, 0},  {PLT_TYPE_CLI, 1, 0, 0},      {PLT_TYPE_ECM, 1, 0, 0},  {PLT_TYPE_ADM, 1, 0, 0},
    {PLT_TYPE_DBMS, 1, 0, 0},     {PLT_TYPE_APPCFG, 1, 0, 0},   {PLT_TYPE_SNMP, 1, 0, 0},
};
std::vector<Entry> deployed(std::begin(usual), std::end(usual));

// Board 0 in the list means "runs once", so an unset own board counts as board 1 and cannot match
// such entries by accident.
uint32_t OwnBoard()
{
    return messaging::process.cfg.uiBoard ? messaging::process.cfg.uiBoard : 1;
}

// The instance on a board, else the one that runs once. Logical system UINT32_MAX: any.
const Entry *Nearest(uint32_t type, uint32_t board, uint32_t logicalSystem = UINT32_MAX)
{
    const Entry *once = nullptr;
    for (const Entry &entry : deployed) {
        if (entry.type != type || (logicalSystem != UINT32_MAX && entry.logicalSystem != logicalSystem))
            continue;
        if (entry.board == board)
            return &entry;
        // Only remembered, since an instance on the wanted board may still follow. A type that
        // runs solely on other boards yields null. The pointer leads into the list and holds until
        // the list changes.
        if (entry.board == 0 && !once)
            once = &entry;
    }
    return once;
}

uint32_t Give(const Entry *entry, uint32_t *cid)
{
    if (!cid)
        return PLT_ERR_NULL;
    if (!entry)
        return PLT_ERR_NOT_FOUND;
    *cid = entry->Cid();
    return PLT_OK;
}

QEB_COMP_INS Describe(const Entry &entry)
{
    uint32_t ownRole = messaging::process.cfg.uiRole;
    bool here = entry.board == 0 || entry.board == OwnBoard();
    // A partner that runs once is reported as active and on this board, though its identifier
    // carries board 0. The other board gets the opposite role: own role 1 gives 0. An undecided
    // own role, 2, is passed on as it is, because 1 - 2 would wrap around.
    return {entry.type,
            entry.Pid(),
            entry.Cid(),
            entry.logicalSystem,
            here ? OwnBoard() : entry.board,
            entry.board == 0      ? 0
            : here || ownRole > 1 ? ownRole
                                  : 1 - ownRole};
}

} // namespace

namespace messaging
{
void ForgetDeployment()
{
    deployed.assign(std::begin(usual), std::end(usual));
}
} // namespace messaging

void PLT_Deploy(uint32_t uiCompType, uint32_t uiInstance, uint32_t uiBoard, uint32_t uiLsId)
{
    // Removing first makes a repeated deployment a replacement, which moves to the end of the
    // list. UINT32_MAX as logical system only removes; it is never stored, as searches use it for
    // "any".
    std::erase_if(deployed, [&](const Entry &entry) {
        return entry.type == uiCompType && entry.instance == uiInstance && entry.board == uiBoard;
    });
    if (uiLsId != UINT32_MAX)
        deployed.push_back({uiCompType, uiInstance, uiBoard, uiLsId});
}

uint32_t PLT_Deployment(QEB_COMP_INS *pstIns, uint32_t uiMax)
{
    // Null just counts. With the 11 usual entries and room for 4, 4 are copied and 11 is returned,
    // so the caller can tell that it needs more room.
    for (size_t i = 0; pstIns && i < std::min<size_t>(uiMax, deployed.size()); i++)
        pstIns[i] = Describe(deployed[i]);
    return static_cast<uint32_t>(deployed.size());
}

uint32_t CMF_GetPIDByLR(uint32_t uiCompType, uint32_t uiInstance, uint32_t uiLsId, uint32_t *puiPid)
{
    if (!puiPid)
        return PLT_ERR_NULL;
    // Takes the first match in list order, without preferring this board's instance over one that
    // runs once.
    auto found = std::find_if(deployed.begin(), deployed.end(), [&](const Entry &entry) {
        return entry.type == uiCompType && entry.logicalSystem == uiLsId &&
               (uiInstance == 0 || entry.instance == uiInstance) && (entry.board == 0 || entry.board == OwnBoard());
    });
    *puiPid = found == deployed.end() ? 0 : found->Pid();
    return PLT_OK;
}

uint32_t CMF_GetCFGPid(uint32_t, uint32_t, uint32_t *puiPid)
{
    if (!puiPid)
        return PLT_ERR_NULL;
    *puiPid = PLT_CFG_PID;
    return PLT_OK;
}

uint32_t CMF_GetBasicCidByCType(uint32_t uiCompType, uint32_t uiBoard, uint32_t uiLsId, uint32_t *puiCid)
{
    return Give(Nearest(uiCompType, uiBoard ? uiBoard : OwnBoard(), uiLsId), puiCid);
}

uint32_t CMF_GetLocationCIDByVR(uint32_t uiCompType, uint32_t uiLsId, uint32_t, uint32_t *puiCid)
{
    return Give(Nearest(uiCompType, OwnBoard(), uiLsId), puiCid);
}

uint32_t CMF_QueryCompInsByLrAndCid(uint32_t uiLsId, uint32_t, uint32_t uiCid, QEB_COMP_INS *pstIns)
{
    if (!pstIns)
        return PLT_ERR_NULL;
    for (const Entry &entry : deployed) {
        if (entry.Cid() != uiCid || entry.logicalSystem != uiLsId)
            continue;
        *pstIns = Describe(entry);
        return PLT_OK;
    }
    return PLT_ERR_NOT_FOUND;
}

uint32_t CFG_GetComponetIDByLoc(uint32_t uiCompType, uint32_t)
{
    const Entry *entry = Nearest(uiCompType, OwnBoard());
    return entry ? entry->Cid() : 0;
}

uint32_t CFG_GetComponetIDBySvcType(uint32_t uiCompType, uint32_t uiLocType, uint32_t)
{
    return CFG_GetComponetIDByLoc(uiCompType, uiLocType);
}

uint32_t CFG_GetLocCidByPid(uint32_t uiPid, uint32_t, uint32_t *puiCid)
{
    const Entry *found = nullptr;
    // The configuration component's shared identifier fits two entries. On board 2 the first
    // match, 0x80CB0101, is replaced by 0x80CB0201; without an own-board match the first one
    // stays.
    for (const Entry &entry : deployed)
        if (entry.Pid() == uiPid && (!found || entry.board == OwnBoard()))
            found = &entry;
    return Give(found, puiCid);
}

uint32_t CFG_GetParallelByCompType(uint32_t uiCompType, uint32_t **ppuiList, uint32_t *puiNum, CFG_LOCAL_DATA *)
{
    if (!ppuiList || !puiNum)
        return PLT_ERR_NULL;
    *ppuiList = nullptr;
    *puiNum = 0;
    std::vector<uint32_t> found;
    for (const Entry &entry : deployed)
        if (entry.type == uiCompType)
            found.push_back(entry.Cid());
    // The outputs are already null and 0 here, and also when the allocation below fails.
    if (found.empty())
        return PLT_OK;
    // From calloc, since the caller releases it with free.
    auto *list = static_cast<uint32_t *>(calloc(found.size(), sizeof(uint32_t)));
    if (!list)
        return PLT_ERR_MEMORY;
    std::copy(found.begin(), found.end(), list);
    *ppuiList = list;
    *puiNum = static_cast<uint32_t>(found.size());
    return PLT_OK;
}

uint32_t CFG_GetParallelLeaderByCompType(uint32_t uiCompType)
{
    for (const Entry &entry : deployed)
        if (entry.type == uiCompType)
            return entry.Cid();
    return 0;
}

void SimpleParallelSelecter_AddOne(PARALLEL_SELECTER *pstSel, uint32_t uiCid)
{
    if (!pstSel)
        return;
    // The count is in the caller's structure, so it is capped at the array's size before the
    // search reads that many entries.
    std::span used(pstSel->auiCid, std::min<size_t>(pstSel->uiCount, std::size(pstSel->auiCid)));
    if (used.size() == std::size(pstSel->auiCid) || std::find(used.begin(), used.end(), uiCid) != used.end())
        return;
    pstSel->auiCid[pstSel->uiCount++] = uiCid;
}

uint32_t SimpleParallelSelecter_Select(PARALLEL_SELECTER *pstSel)
{
    if (!pstSel || pstSel->uiCount == 0 || pstSel->uiCount > std::size(pstSel->auiCid))
        return 0;
    // With three entries the turns go 0, 1, 2, 0. The check above keeps the divisor from being
    // zero and the index inside the array.
    return pstSel->auiCid[pstSel->uiNext++ % pstSel->uiCount];
}
