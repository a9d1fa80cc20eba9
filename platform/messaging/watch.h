// Notices a message whose handling doesn't end. What the component has recorded is written down then, for whoever
// looks for the reason. Nothing is done about it: no time can be named that the largest configuration surely keeps.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace messaging
{

// The loop marks the message in hand. Odd: there is one; its interface, sub-interface and type.
struct Underway {
    std::atomic<uint64_t> count{0};
    std::atomic<uint32_t> kind{0};
};
extern Underway underway;

class LoopWatch
{
public:
    explicit LoopWatch(std::chrono::milliseconds round = std::chrono::seconds(5));
    ~LoopWatch();

private:
    void Run();

    const std::chrono::milliseconds round;
    std::mutex mutex;
    std::condition_variable wake;
    bool end = false;
    std::thread thread;
};

} // namespace messaging
