// A partner that asks others and waits for their answers, as steps of a task (task.h).
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <vector>

#include "board/partner/partner.h"
#include "board/partner/task.h"

namespace board
{

struct Reply {
    uint32_t result = 0; // 0, what the other said, or why he could not be asked
    Message message;     // null when there was no answer

    uint16_t Session() const { return CMF_GetSessionID(message.get()); }
    // Whether the component says that the session has uncommitted changes.
    bool HasChanges() const;
};

class Asker : public Partner
{
public:
    using Partner::Partner;

    // One question. Answers that only say "still working" are passed over, unless the answer
    // comes in pages: then each page is one.
    class Question
    {
    public:
        Question(Asker &asker, uint32_t receiver, Message request, bool pages)
            : asker(asker), receiver(receiver), request(std::move(request)), pages(pages)
        {
        }
        Question(const Question &) = delete;
        ~Question();
        // Called for each answer that is passed over.
        Question &OnProgress(std::function<void()> call)
        {
            progress = std::move(call);
            return *this;
        }
        // Asked once more when there is no answer for a minute: the request may be lost. For those that are served once,
        // however often they come, or do no harm when they are served twice.
        Question &Repeat()
        {
            again = request ? Copy(*request) : nullptr;
            return *this;
        }
        bool await_ready() const { return false; }
        bool await_suspend(std::coroutine_handle<> next);
        Reply await_resume() { return std::move(reply); }

    private:
        friend Asker;
        Asker &asker;
        uint32_t receiver;
        Message request, again;
        uint64_t timer = 0; // until it is asked again
        bool pages;
        std::function<void()> progress;
        uint32_t transNo = 0; // while it waits
        std::coroutine_handle<> next;
        Reply reply;
    };
    Question Ask(uint32_t receiver, Message request, bool pages = false)
    {
        return Question(*this, receiver, std::move(request), pages);
    }
    uint32_t NextTransNo();

protected:
    // The receiver has begun anew, and knows nothing of what he was asked before. False: nothing was open.
    bool EndQuestionsTo(uint32_t receiver);
    void Handle(const DMS_MSG &message) final;
    // What is no answer to a question of this partner.
    virtual void HandleRequest(const DMS_MSG &message) = 0;
    // An answer of the configuration interface for which no question waits.
    virtual void HandleUnawaited(const DMS_MSG &) {}

private:
    // By transaction number. The work for a request may ask under the request's own number, and is answered first.
    // Null: given up.
    using Questions = std::map<uint32_t, std::vector<Question *>>;
    void ForgetLast(Questions::iterator number);
    bool AskAgain(const DMS_MSG &timer);

    // One that begins anew goes on counting: its first request is none that is known already.
    static inline std::atomic<uint16_t> lastTrans = 0;
    Questions questions;
};

} // namespace board
