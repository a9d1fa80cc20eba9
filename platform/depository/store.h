// The stores behind the depository service. Only this folder's files include it.
#pragma once
#include <array>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "platform/depository/depository.h"
#include "platform/depository/session_table.h"
#include "platform/result.h"

namespace dep
{

inline constexpr uint16_t SESSION_NONE = 0xFFFF;
inline constexpr uint32_t NONE = 0xFFFFFFFF;

// Words that callers keep here, with their values at start.
struct SystemState {
    uint32_t system = 0, component = 0, componentEvent = 0, ready = 0;
    uint32_t autoexecStatus = 0, autoexecKind = 0, uninstall = 0;
    uint32_t standbyEdits = 1, standbyRdbReady = 0;
    uint32_t configPoints = 0, noVersionCheck = 0;
    uint32_t appTablePolicy = 0, appTimeOut1 = 0, appTimeOut2 = 0, appWorkPolicy = 1;
    uint32_t issu = 0;
    uint32_t locked = 0, lockReason = NONE;
    uint32_t userLock = 0;
    uint16_t userLockHolder = SESSION_NONE;
    uint32_t buildrunPending = 0;
    bool buildrunPatch = false;
    uint32_t overload = 0, memoryRate = NONE; // memoryRate: instead of measuring
    uint32_t testScene = 0, testStub = 0;
    uint32_t policyBits = 0, preDistribution = 0, recoverType = 0;
    std::array<uint32_t, 3> scriptAging{0, 255, 255};
    bool persisting = false, commitWhilePersisting = false, secondRestore = false, twoPhase = true;
    std::array<uint8_t, 68> startInfo{};
    std::string installMode, lastFailure;
};

// Who changed the configuration of a domain last, in the form that databases carry.
struct ChangeRecord {
    uint32_t ls, vs;
    CMF_DATETIME time;
    uint32_t terminal;
};
static_assert(sizeof(ChangeRecord) == 20);

struct BuildrunOrder {
    bool operator()(const DEP_BUILDRUN_VR &a, const DEP_BUILDRUN_VR &b) const
    {
        return std::tie(a.uiVsId, a.uiSectType) < std::tie(b.uiVsId, b.uiSectType);
    }
    bool operator()(const DEP_BUILDRUN_INST &a, const DEP_BUILDRUN_INST &b) const
    {
        return std::tie(a.usSsnId, a.uiSectType, a.uiVsId, a.uiClassId, a.uiInstId) <
               std::tie(b.usSsnId, b.uiSectType, b.uiVsId, b.uiClassId, b.uiInstId);
    }
};

// What g_pstDepLib points at: the words that the component reads, then the stores.
struct Depository : DEP_LIB {
    SessionTable sessions;
    void *waitCommitTimer = nullptr;
    uint16_t editSession = SESSION_NONE;                              // one that uses the edit database
    std::vector<std::pair<std::string, std::string>> sessionSettings; // for sessions that come
    std::map<std::pair<uint32_t, uint32_t>, std::unique_ptr<CFG_VS_COMM_CB>> virtualSystems;
    std::vector<ChangeRecord> keptRecords; // of virtual systems that have no block yet
    uint32_t templates = 0;
    uint32_t maxVsysId = 0;
    DEP_VSYS_SAVE_INFO vsysSave{};
    std::set<DEP_BUILDRUN_VR, BuildrunOrder> buildrunVs;
    std::set<DEP_BUILDRUN_INST, BuildrunOrder> buildrunInstances;
    std::map<uint32_t, DEP_LOC_NODE> locations;
    SystemState state;
};

// Holds the service's mutex. False while the service does not exist.
//
// The mutex is recursive and outlives the service, so that a worker that waits for it
// while the service is destroyed finds no service instead of freed memory.
class Locked
{
public:
    Locked();
    ~Locked();
    Locked(const Locked &) = delete;
    Locked &operator=(const Locked &) = delete;

    explicit operator bool() const { return store_ != nullptr; }
    Depository *operator->() const { return store_; }
    Depository &operator*() const { return *store_; }

private:
    KEL_MUTEX mutex_;
    Depository *store_;
};

// The session of an identifier, and the service locked as long as this exists.
class LockedSession
{
public:
    explicit LockedSession(uint16_t id) : session_(lock_ ? lock_->sessions.Find(id) : nullptr) {}

    explicit operator bool() const { return session_ != nullptr; }
    CFG_SESSION_CB *operator->() const { return session_; }
    CFG_SESSION_CB &operator*() const { return *session_; }
    // Why there is no session.
    uint32_t Failure() const { return lock_ ? PLT_ERR_NO_SESSION : PLT_ERR_NO_DEPOSITORY; }

private:
    Locked lock_;
    CFG_SESSION_CB *session_;
};

// Copies a text that may lack its zero into a caller's buffer. One that does not fit is
// refused and leaves the buffer empty.
uint32_t CopyOut(const char *text, size_t longest, char *buffer, uint32_t size);

// What PLT_DepSet does for one session.
uint32_t SetInSession(CFG_SESSION_CB &session, std::string_view name, const char *value);
// Takes the lines of the file that the environment names.
void ReadSettings();

// Hands a list to a caller who frees it with the platform's allocator; none is null and 0.
template <class T, class Count> uint32_t NewArray(const std::vector<T> &values, T **array, Count *count)
{
    *array = nullptr;
    *count = 0;
    if (values.empty())
        return PLT_OK;
    *array = static_cast<T *>(CMF_MallocInit(nullptr, values.size() * sizeof(T), __FILE__, __LINE__));
    if (!*array)
        return PLT_ERR_MEMORY;
    memcpy(*array, values.data(), values.size() * sizeof(T));
    *count = static_cast<Count>(values.size());
    return PLT_OK;
}

} // namespace dep
