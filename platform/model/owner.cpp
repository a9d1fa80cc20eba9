/*
 * Decides whose records are whose by the mode in a virtual system's container, and rebuilds a
 * session's list of operated virtual systems after an edit. That rebuild compares each listed
 * system in the running database alone with the same one seen through the candidate, so what was
 * created and undone again drops off the list.
 */
#include "platform/model/owner.h"

#include <vector>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/message/records.h"
#include "platform/model/index.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace
{

constexpr uint32_t DETACHED = 1, NO_CONTAINER = 0xFFFFFFFF;

// When it cannot be told, nobody else gets the records.
uint32_t ModeOf(uint32_t cdb, uint32_t db, uint32_t vs)
{
    CMF_VS_CONTAINER *container = nullptr;
    if (uint32_t result = CMF_GetVsContainerByVrId(cdb, db, vs, &container))
        return result == PLT_ERR_NOT_FOUND ? NO_CONTAINER : DETACHED;
    const uint32_t mode = container->uiMode;
    QEB_Free_F(container, __FILE__, __LINE__);
    return mode;
}

} // namespace

uint32_t model::DetachedOrFirst(uint32_t vs)
{
    return vs && DEP_VsModeGet(0, vs) == DETACHED ? vs : 0;
}

bool model::Owners::IsDetached(uint32_t vs)
{
    if (!vs)
        return false;
    // The entry starts as false and the database is asked only when it is new, so the answer stays
    // fixed for the life of the object.
    auto [known, isNew] = m_detached.try_emplace(vs);
    if (isNew)
        known->second = ModeOf(m_cdb, m_db, vs) == DETACHED;
    return known->second;
}

uint32_t PLT_SettleOperatedVs(uint16_t usSessionId)
{
    constexpr uint16_t CREATED = 0, DELETED = 2;
    const CFG_SESSION_CB *session = DEP_GetSessionCB(usSessionId);
    if (!session)
        return PLT_ERR_NO_SESSION;
    const uint32_t cdb = session->uiCandidateConfigDataID, rdb = session->uiRunningConfigDataID;
    std::vector<DEP_OPER_VR> touched;
    // Copied first, because the list is cleared before its nodes are made again from their
    // identifiers and data.
    for (const DEP_OPER_VR *node = session->pstOperVr; node; node = node->pstNext)
        touched.push_back(*node);
    DEP_ClearOperateVrList(usSessionId);
    uint32_t result = PLT_OK;
    for (const DEP_OPER_VR &node : touched) {
        const bool was = ModeOf(PLT_DB_NONE, rdb, node.uiVsId) != NO_CONTAINER;
        const bool is = ModeOf(cdb, rdb, node.uiVsId) != NO_CONTAINER;
        const uint32_t one =
            was != is ? DEP_CreateOperateVrNode(usSessionId, node.uiVsId, node.aucData, is ? CREATED : DELETED)
            : was     ? PLT_OK
                      : model::DeleteVsIndex(rdb, node.uiVsId);
        // The first failure is returned, but the remaining systems are still settled.
        result = result ? result : one;
    }
    return result;
}
