// The ADM's part in smoothing: it compares what the application holds with the configuration, and
// mends it. It also keeps the life state of the location, and has the component smooth one that
// has come back with old data, or whose smoothing a switch-over has cut short.
#pragma once
#include "board/host/ticker.h"
#include "board/partner/application/held_objects.h"
#include "board/partner/asker.h"

namespace board
{

// Of the objects that the application of a location must hold.
uint64_t VerificationCode(uint32_t location);

class Smoother
{
public:
    struct Owner {
        std::function<Task<uint32_t>(uint32_t receiver)> tellObjects; // all of that application's
        std::function<Task<uint32_t>()> tellComponent;                // its own settings, as at its start
    };
    Smoother(Asker &adm, Owner owner);

    // A request to smooth or to check, or its cancel.
    void Smooth(const DMS_MSG &request);
    // The component passes on the code with which an application has started.
    void Verified(const DMS_MSG &notice);
    // The application has been told of changes that have not come into force: it is compared with what runs.
    void Doubt();
    // The application is to ask for its objects: another ADM may have been about to tell them.
    void CallApplication();
    // The component starts, or takes over.
    void Resume();
    // To an application that is about to be told all of its objects: since it has asked for them, a commit may have told
    // it of changes that have not come into force.
    Task<uint32_t> Renew(uint32_t receiver);
    // To an application that has been told all of its objects.
    void HandCode(uint32_t receiver);

private:
    struct Run {
        Message request;
        Task<uint32_t> task;
    };

    Task<uint32_t> Serve(const DMS_MSG &request);
    Task<uint32_t> Check();
    Task<uint32_t> Mend(bool whole);
    Task<uint32_t> Step(SmoothingStep step, uint64_t code = 0);
    Message StepMessage(SmoothingStep step, uint64_t code = 0);
    void Report(const DMS_MSG &request, uint8_t phase, uint32_t progress, uint32_t result);
    Task<uint32_t> Compare();
    void SmoothLocation();
    Task<uint32_t> WatchLocation();
    Task<uint32_t> SmoothAgain();

    Asker &adm;
    Owner owner;
    Ticker ticker;
    bool mends = false;
    std::map<std::pair<uint16_t, uint32_t>, Run> runs; // by session and transaction number
    Task<uint32_t> watching, resuming, comparing;
};

} // namespace board
