#include "platform/model/owner.h"

#include "platform/database/database.h"
#include "platform/message/records.h"
#include "platform/result.h"
#include "platform/system/system.h"

uint32_t model::Owners::Of(uint32_t vs)
{
    constexpr uint32_t DETACHED = 1;
    if (!vs)
        return 0;
    auto [known, isNew] = m_detached.try_emplace(vs);
    if (isNew) {
        CMF_VS_CONTAINER *container = nullptr;
        const uint32_t result = CMF_GetVsContainerByVrId(m_cdb, m_db, vs, &container);
        // When it cannot be told, nobody else gets the records.
        known->second = result ? result != PLT_ERR_NOT_FOUND : container->uiMode == DETACHED;
        QEB_Free_F(container, __FILE__, __LINE__);
    }
    return known->second ? vs : 0;
}
