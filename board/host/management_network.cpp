/*
 * Writes what a deletion of the configuration data leaves, and filters configuration text by the
 * class that each line names. The kind of path decides the route: a database file gets a backup of
 * the base configuration, a configuration file gets text, and other paths are written over with
 * nothing. The text is written to the file first, read back, filtered in place, marked and written
 * over the same path.
 */
#include "board/host/management_network.h"

#include <algorithm>
#include <sstream>

#include "board/language/configuration_file.h"
#include "frame/select.h"
#include "frame/state/local_data.h"
#include "platform/depository/configuration_file.h"
#include "platform/system/protected_file.h"
#include "restore/dcn.h"
#include "session/config_init_all.h"

namespace board
{
namespace
{

// "undo NAME" and "NAME" give the same class. An empty line or an unknown name gives 0, so
// comments and headers stay unless 0 is in the list of customers.
uint32_t ClassOfLine(const std::string &line)
{
    std::istringstream words(line);
    std::string name;
    if (words >> name; name == "undo")
        words >> name;
    uint32_t cid = 0;
    return name.empty() || MIM_LIB_GetClassIdbyClassName(name.c_str(), &cid, nullptr) ? 0 : cid;
}

uint32_t WriteRemainingText(const Configuration &configuration, const std::string &path)
{
    std::string text;
    uint32_t result = WriteTextFile(configuration, path);
    if (!result)
        result = ReadTextFile(path, text);
    if (!result)
        result = KeepManagementNetwork(text);
    if (result)
        return result;
    // The mark goes behind the first line. In a text without a line break find gives npos, npos +
    // 1 is 0, and the mark comes first.
    text.insert(text.find('\n') + 1, CFG_DCN_MARK);
    DEP_HMAC_RES check{};
    // The HMAC is added last because the mark has changed what the file holds.
    if (!(result = PLT_WriteOver(text, path.c_str())))
        result = DEP_AddHmac2CfgFile(path.c_str(), 0, &check);
    DEP_ClearHmacRecalRes(&check);
    return result;
}

} // namespace

uint32_t KeepManagementNetwork(std::string &text)
{
    constexpr uint8_t CLASS = 1;
    std::vector<uint32_t> customers;
    // Without rows of that class nothing is the customer's: the text stays as it was, and that is
    // a success.
    if (uint32_t result = Select(Running().db, CFG_TBL_NON_DCN_CLASS).All<CLASS>(customers))
        return result == PLT_ERR_NOT_FOUND ? CFG_OK : result;
    std::istringstream lines(std::move(text));
    text.clear();
    for (std::string line; std::getline(lines, line);)
        if (std::ranges::find(customers, ClassOfLine(line)) == customers.end())
            text += line + "\n";
    return CFG_OK;
}

// All that remains is in the text, which the next start plays on top of the database.
uint32_t WriteRemainder(uint32_t vs, const std::string &path)
{
    const BaseConfiguration base("board_remains");
    if (base.Result())
        return base.Result();
    if (CFG_IsDbFile(path.c_str(), nullptr))
        return CMF_TPC_BkpPhy(base.Get().db, path.c_str());
    if (!CFG_IsCfgFile(path.c_str(), nullptr))
        return PLT_WriteOver("", path.c_str()); // what the device itself keeps: nothing on this board
    const bool initialises = g_pstCfgThis->stSession.stConfigInit.uiState == CFG_INITALL_RUNNING;
    return WriteRemainingText(initialises ? base.Get().Of(vs) : Running(vs), path);
}

} // namespace board
