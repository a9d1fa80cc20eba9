/*
 * Finds the name of the model patch that a configuration asks for and gives the session's master
 * atom the path of the matching master database. RenewPatch compares candidate and committed
 * configuration through PatchOf and goes on to NotePatch only when a patch is involved.
 */
#include "board/partner/model_patch.h"

#include <cstring>

#include "frame/state/local_data.h"
#include "platform/model/master_atom.h"
#include "platform/system/place.h"
#include "restore/database/own_database.h"

namespace board
{

std::string PatchOf(const Configuration &configuration)
{
    std::string last;
    if (const MIM_CLASS_INFO *info = ClassNamed(PATCH_CLASS))
        ForEachRow(configuration.Of(EVERY_VS), *info, [&](model::Row row) {
            const auto *name = reinterpret_cast<const char *>(row.Values().data());
            // The greatest name in byte order stays, whatever order the rows come in: of "a1" and
            // "a2" it is "a2".
            last = std::max(last, std::string(name, strnlen(name, row.Values().size())));
        });
    return last;
}

uint32_t NotePatch(uint16_t session)
{
    const std::string name = PatchOf(ViewOf(session));
    if (!name.empty() && !PLT_IsOnePart(name))
        return CFG_ERR_PARA_INVALID;
    char master[CFG_PATH_LEN] = "";
    if (uint32_t result = CFG_MakeMasterDBFullPath(master, sizeof master, g_pstCfgThis))
        return result;
    // The name "a2" gives the master's path with ".a2" behind it; no name leads back to the
    // board's own model.
    const std::string path = name.empty() ? master : master + ("." + name);
    return PLT_ModelPatch(path.c_str(), static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(session)));
}

uint32_t RenewPatch(uint16_t session)
{
    const Configuration candidate = ViewOf(session);
    const bool patches = DEP_SessionIsPatchMim(session) || PatchOf(candidate) != PatchOf(candidate.Committed());
    return patches ? NotePatch(session) : CFG_OK;
}

} // namespace board
