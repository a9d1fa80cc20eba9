// The stores behind the depository service. Only this folder's files include it.
#pragma once
#include <cstring>
#include <memory>
#include <utility>

#include "platform/depository/depository.h"
#include "platform/depository/session_table.h"

namespace dep
{

// Result codes, the same for the same failure in every area.
enum Result : uint32_t {
    OK = 0,
    NULL_POINTER = 0x00800210,
    WRONG_ARGUMENT = 0x00800211,
    NO_MEMORY = 0x00800212,
    NO_SESSION = 0x00800217,
    NO_DOMAIN = 0x00800221,
    NO_DEPOSITORY = 0x0080022A,
    NOT_FOUND = 0x202A0056,
};

inline constexpr uint16_t SESSION_NONE = 0xFFFF;
inline constexpr uint32_t NONE = 0xFFFFFFFF;

// What g_pstDepLib points at: the words that the component reads, then the stores.
struct Depository : DEP_LIB {
    SessionTable sessions;
    void *waitCommitTimer = nullptr;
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
    uint32_t Failure() const { return lock_ ? NO_SESSION : NO_DEPOSITORY; }

private:
    Locked lock_;
    CFG_SESSION_CB *session_;
};

// Copies a text that may lack its zero into a caller's buffer. One that does not fit is
// refused and leaves the buffer empty.
uint32_t CopyOut(const char *text, size_t longest, char *buffer, uint32_t size);

} // namespace dep
