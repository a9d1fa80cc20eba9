// Work that waits for answers and yet reads from top to bottom.
//
//   Task<uint32_t> Play(Session &session) { ... Reply reply = co_await session.Commit(); ... }
//
// A task runs at once, up to the first answer that it has to wait for; the loop's messages
// carry it on. Everything happens on the loop's thread. Destroying a task gives its work up.
//
// In an expression that waits, give structures with texts in them a name before: GCC 12 moves
// such temporary ones byte by byte. An enum inside a task may crash it: use constants there.
#pragma once
#include <coroutine>
#include <cstdint>
#include <exception>
#include <list>
#include <optional>
#include <utility>

namespace board
{

template <class T> class Task
{
public:
    struct promise_type {
        std::optional<T> value;
        std::coroutine_handle<> waiting; // who wants the result

        Task get_return_object() { return Task(std::coroutine_handle<promise_type>::from_promise(*this)); }
        std::suspend_never initial_suspend() noexcept { return {}; }
        auto final_suspend() noexcept
        {
            struct GoOn {
                bool await_ready() noexcept { return false; }
                std::coroutine_handle<> await_suspend(std::coroutine_handle<promise_type> done) noexcept
                {
                    auto next = done.promise().waiting;
                    return next ? next : std::noop_coroutine();
                }
                void await_resume() noexcept {}
            };
            return GoOn{};
        }
        void return_value(T result) { value = std::move(result); }
        void unhandled_exception() { std::terminate(); }
    };

    Task() = default;
    Task(Task &&other) noexcept : handle(std::exchange(other.handle, {})) {}
    Task &operator=(Task &&other) noexcept
    {
        std::swap(handle, other.handle);
        return *this;
    }
    ~Task()
    {
        if (handle)
            handle.destroy();
    }

    bool Done() const { return !handle || handle.done(); }
    // Only of a task that is done.
    T &Value() { return *handle.promise().value; }

    bool await_ready() const { return Done(); }
    void await_suspend(std::coroutine_handle<> next) { handle.promise().waiting = next; }
    T await_resume() { return std::move(Value()); }

private:
    explicit Task(std::coroutine_handle<promise_type> handle) : handle(handle) {}
    std::coroutine_handle<promise_type> handle;
};

// Tasks that nobody waits for. Those that still run end with their owner.
class Jobs
{
public:
    void Start(Task<uint32_t> task)
    {
        running.remove_if([](const Task<uint32_t> &one) { return one.Done(); });
        if (!task.Done())
            running.push_back(std::move(task));
    }

private:
    std::list<Task<uint32_t>> running;
};

} // namespace board
