// The deletion of a board's configuration data. The board goes on with what is running; its next
// start finds only the file that the request brings, or none.
#include "backup/event/saved_file_event.h"
#include "board/partner/ecm/ecm.h"
#include "frame/state/local_data.h"
#include "platform/system/place.h"
#include "restore/deleted_startup.h"

namespace board
{
// Another board's disk is out of reach from here; board 0 is whichever is the active one.
Task<uint32_t> Ecm::DeleteData(Message request)
{
    constexpr uint16_t BOARD = 1, FILE = 2;
    const uint32_t board = NumberField(ObjectOf(*request), BOARD);
    const std::string file = TextField(ObjectOf(*request), FILE);
    char temporary[256] = "";
    CMF_GetTmpDirByBoard(temporary, sizeof temporary);
    const bool isGood = (!board || board == LOC_GetLocationID()) &&
                        (file.empty() || PLT_PathIn(file.c_str(), {std::string(temporary) + "/"}));
    const uint32_t result = isGood ? ReplaceStartupData(file.c_str(), g_pstCfgThis) : CFG_ERR_PARA_INVALID;
    if (!result && !file.empty()) // both boards have the same startup file
        TellStandbySavedFiles(0, "", g_pstCfgThis);
    Answer(*request, result).Send();
    co_return result;
}

} // namespace board
