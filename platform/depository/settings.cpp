// Values that only a product or a test sets.
#include <charconv>
#include <cstdlib>
#include <fstream>
#include <optional>

#include "platform/depository/store.h"

using namespace dep;

namespace
{

// Exactly `N` decimal numbers, separated by commas.
template <size_t N> std::optional<std::array<uint32_t, N>> Numbers(std::string_view text)
{
    std::array<uint32_t, N> numbers{};
    const char *place = text.data(), *end = text.data() + text.size();
    for (size_t i = 0; i < N; ++i) {
        if (i > 0 && (place == end || *place++ != ','))
            return std::nullopt;
        auto [behind, error] = std::from_chars(place, end, numbers[i]);
        if (error != std::errc())
            return std::nullopt;
        place = behind;
    }
    return place == end ? std::optional(numbers) : std::nullopt;
}

// A setting that is one number.
template <class Take> uint32_t Number(const char *value, Take take)
{
    auto number = Numbers<1>(value);
    if (!number)
        return PLT_ERR_ARGUMENT;
    take((*number)[0]);
    return PLT_OK;
}

uint32_t SetUserLock(Depository &store, const char *value)
{
    auto numbers = Numbers<2>(value);
    if (!numbers || (*numbers)[1] > SESSION_NONE)
        return PLT_ERR_ARGUMENT;
    store.state.userLock = (*numbers)[0];
    store.state.userLockHolder = static_cast<uint16_t>((*numbers)[1]);
    return PLT_OK;
}

uint32_t SetLocation(Depository &store, const char *value)
{
    auto numbers = Numbers<3>(value);
    if (!numbers)
        return PLT_ERR_ARGUMENT;
    auto [id, life, differs] = *numbers;
    store.locations[id] = {id, life, differs};
    return PLT_OK;
}

uint32_t SetVsys(Depository &store, const char *value)
{
    std::string_view text = value;
    size_t comma = text.find(',');
    auto id = Numbers<1>(text.substr(0, comma));
    if (!id || comma == text.npos)
        return PLT_ERR_ARGUMENT;
    DEP_VSYS_SAVE_INFO info{(*id)[0], {}};
    if (uint32_t uiRet = CopyOut(value + comma + 1, text.size(), info.acName, sizeof(info.acName)))
        return uiRet;
    store.vsysSave = info;
    return PLT_OK;
}

uint32_t SetTemplates(Depository &store, const char *value)
{
    return Number(value, [&](uint32_t number) {
        store.templates = number;
        for (auto &[domain, vs] : store.virtualSystems)
            vs->uiSupportTmplt = number;
    });
}

struct Setting {
    std::string_view name;
    uint32_t (*set)(Depository &store, const char *value);
};
constexpr Setting SETTINGS[] = {
    {"buildrun_patch",
     [](Depository &store, const char *value) {
         return Number(value, [&](uint32_t number) { store.state.buildrunPatch = number != 0; });
     }},
    {"two_phase",
     [](Depository &store, const char *value) {
         return Number(value, [&](uint32_t number) { store.state.twoPhase = number != 0; });
     }},
    {"memrate",
     [](Depository &store, const char *value) {
         return Number(value, [&](uint32_t number) { store.state.memoryRate = number; });
     }},
    {"install_mode",
     [](Depository &store, const char *value) -> uint32_t {
         store.state.installMode = value;
         return PLT_OK;
     }},
    {"user_lock", SetUserLock},
    {"location", SetLocation},
    {"vsys", SetVsys},
    {"template", SetTemplates},
};

} // namespace

uint32_t dep::SetInSession(CFG_SESSION_CB &session, std::string_view name, const char *value)
{
    if (name == "callback") {
        auto numbers = Numbers<2>(value);
        if (!numbers || (*numbers)[0] >= sizeof(session.aucCallback) || (*numbers)[1] >= 8)
            return PLT_ERR_ARGUMENT;
        session.aucCallback[(*numbers)[0]] |= 1 << (*numbers)[1];
        return PLT_OK;
    }
    if (name == "precommit")
        return Number(value, [&](uint32_t number) { session.ucPreCommitFlags = static_cast<uint8_t>(number); });
    if (name == "maxatom")
        return Number(value, [&](uint32_t number) { session.uiMaxAtomNum = number; });
    if (name == "loadconfig")
        return Number(value,
                      [&](uint32_t number) { session.uiLoadConfigState = session.uiLoadConfigType = number ? 1 : 2; });
    return PLT_ERR_ARGUMENT;
}

uint32_t PLT_DepSet(const char *pszName, uint16_t usSessionId, const char *pszValue)
{
    if (!pszName || !pszValue)
        return PLT_ERR_NULL;
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    for (const Setting &setting : SETTINGS) {
        if (setting.name == pszName)
            return setting.set(*lock, pszValue);
    }
    if (usSessionId != SESSION_NONE) {
        CFG_SESSION_CB *session = lock->sessions.Find(usSessionId);
        return session ? SetInSession(*session, pszName, pszValue) : PLT_ERR_NO_SESSION;
    }
    CFG_SESSION_CB trial{};
    if (uint32_t uiRet = SetInSession(trial, pszName, pszValue))
        return uiRet;
    lock->sessions.ForEach([&](CFG_SESSION_CB &session) { SetInSession(session, pszName, pszValue); });
    lock->sessionSettings.emplace_back(pszName, pszValue);
    return PLT_OK;
}

void dep::ReadSettings()
{
    const char *pszPath = getenv("PLT_DEP_SETTINGS");
    if (!pszPath)
        return;
    std::ifstream file(pszPath);
    for (std::string line; std::getline(file, line);) {
        size_t equals = line.find('=');
        if (line.empty() || line[0] == '#')
            continue;
        if (equals == line.npos ||
            PLT_DepSet(line.substr(0, equals).c_str(), SESSION_NONE, line.c_str() + equals + 1) != PLT_OK)
            fprintf(stderr, "%s: cannot use \"%s\"\n", pszPath, line.c_str());
    }
}
