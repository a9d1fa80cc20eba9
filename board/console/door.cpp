/*
 * Lets guests in through the socket and carries packets between them and their consoles. Two
 * threads share the work: Serve polls the sockets on its own thread, and Handle runs in the
 * message loop, the only place where consoles are called. What a guest sends goes by Hear into
 * arrivals and on to Handle; what a console says goes by Say into the guest's queue and on to
 * Tell. The lock guards guests, arrivals and isClosing, while inside belongs to the loop alone and
 * needs none.
 */
#include "board/console/door.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "frame/shown_text.h"

namespace board
{

// The thread is the last member, so everything it uses is made before it starts.
Door::Door(const std::string &folder, Consoles &consoles)
    : Partner(999), consoles(consoles), listener(Link::Listen(folder)), wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      porter([this] { Serve(); })
{
}

Door::~Door()
{
    {
        std::lock_guard guard(lock);
        // Set under the lock and before Wake, so that the thread sees it on its next round. It
        // then sends what is queued and ends, and join waits for that.
        isClosing = true;
    }
    Wake();
    porter.join();
    close(wake);
}

void Door::Wake() const
{
    eventfd_write(wake, 1);
}

bool Door::MayEnter(uint32_t guest)
{
    std::lock_guard guard(lock);
    const auto found = guests.find(guest);
    // The first call for a guest gives true and later ones false, so a second HELLO opens no
    // second console.
    return found != guests.end() && !std::exchange(found->second.hasEntered, true);
}

// What somebody has named gives no orders to another one's terminal.
void Door::Say(uint32_t guest, Packet kind, std::string text)
{
    MakeShowable(text.data(), "\n\t");
    std::lock_guard guard(lock);
    const auto to = guests.find(guest);
    if (to == guests.end() || to->second.isOver)
        return;
    std::string_view rest = text;
    // Runs at least once, so an empty text still makes a packet. A text of 130,000 bytes becomes
    // three: 64,000, 64,000 and 2,000.
    do {
        to->second.out.emplace_back(kind, rest.substr(0, Link::LONGEST));
        rest.remove_prefix(std::min(rest.size(), Link::LONGEST));
    } while (!rest.empty());
    // Set after the queue is filled: the farewell itself still goes out, and whatever is said
    // later is dropped.
    to->second.isOver |= kind == Packet::LEAVE;
    Wake();
}

void Door::Handle(const DMS_MSG &)
{
    std::vector<Arrival> news;
    {
        std::lock_guard guard(lock);
        // Takes all at once and leaves the list empty, which lets the next arrival send a message
        // again. The lock is free while consoles work, because they call Say, which takes it.
        news.swap(arrivals);
    }
    for (Arrival &one : news) {
        const auto console = inside.find(one.guest);
        const bool isInside = console != inside.end();
        if (!isInside && !one.isGone && one.kind == Packet::HELLO && !one.text.empty() && MayEnter(one.guest)) {
            // The first letter tells the kind, then come the name and perhaps a folder:
            // "tanna\n/tmp" has end 5, so the name is "anna" and the folder "/tmp". Without a
            // newline the name runs to the end.
            const size_t end = one.text.find('\n');
            Console::Person person{.name = one.text.substr(1, end - 1),
                                   .isAtTerminal = one.text.starts_with('t'),
                                   .folder = end == one.text.npos ? "" : one.text.substr(end + 1)};
            inside[one.guest] =
                &consoles.Open(std::move(person), [this, guest = one.guest](Packet kind, std::string_view text) {
                    // A console that says LEAVE can't be reached any more, so its pointer goes
                    // first.
                    if (kind == Packet::LEAVE)
                        inside.erase(guest);
                    Say(guest, kind, std::string(text));
                });
        } else if (!isInside) {
            Say(one.guest, Packet::LEAVE, ""); // gone again without a word, or no console of ours
        } else if (one.isGone) {
            console->second->HangUp();
        } else if (one.kind == Packet::CHOICES) {
            Say(one.guest, Packet::CHOICES, console->second->ChoicesAfter(one.text));
        } else if (one.kind == Packet::LINE) {
            console->second->Take(std::move(one.text));
        } else if (one.kind == Packet::END_OF_INPUT) {
            console->second->Take(std::nullopt);
        }
    }
}

// ---- The thread -----------------------------------------------------------------------------------

void Door::Serve()
{
    constexpr int PATIENCE_MS = 1000;   // with those who don't read, at the end, and with a system short of descriptors
    constexpr size_t MOST_GUESTS = 250; // a process may open 1,024 files, as a rule, and the board needs some itself
    uint32_t last = 0;
    for (bool isShort = false;;) {
        // The first two places are fixed: the eventfd and the listener. poll passes over a
        // descriptor of -1, so the listener is off until it is set below. numbers has two unused
        // places so that both lists share their index.
        std::vector<pollfd> sources{{wake, POLLIN, 0}, {-1, POLLIN, 0}};
        std::vector<uint32_t> numbers(2);
        bool isLast;
        {
            std::lock_guard guard(lock);
            for (auto &[number, guest] : guests)
                if (guest.isGone)
                    guest.out.clear();
            // A guest who is gone stays until the loop has answered with LEAVE, for until then
            // Handle may still use the number.
            std::erase_if(guests, [](const auto &one) { return one.second.isOver && one.second.out.empty(); });
            for (const auto &[number, guest] : guests)
                if (!guest.isGone) {
                    // Even with no events asked for, poll reports a hang-up or an error, so the
                    // end of a guest who is over is still noticed.
                    const int events = (isClosing || guest.isOver ? 0 : POLLIN) | (guest.out.empty() ? 0 : POLLOUT);
                    sources.push_back({guest.link.Descriptor(), static_cast<short>(events), 0});
                    numbers.push_back(number);
                }
            if (!isShort && guests.size() < MOST_GUESTS)
                sources[1].fd = listener.Descriptor();
            isLast = isClosing;
            if (isLast && std::ranges::all_of(guests, [](const auto &one) { return one.second.out.empty(); }))
                return;
        }
        // The lock is not held while waiting. While closing, a whole second in which nothing
        // happens ends the thread, even if some guests have not read everything.
        if (poll(sources.data(), sources.size(), isLast || isShort ? PATIENCE_MS : -1) == 0 && isLast)
            return;
        eventfd_t ignored;
        // Sets the counter back to 0, or poll would return at once again. The descriptor doesn't
        // block, so this is harmless when something else woke the thread.
        eventfd_read(wake, &ignored);
        std::lock_guard guard(lock);
        isShort = false;
        if (sources[1].revents && !isLast) {
            Link link = listener.Accept();
            // A connection that can't be accepted for want of descriptors stays pending and would
            // wake poll without end, so the listener is left out for one round, of a second at
            // most.
            isShort = !link.IsOpen();
            if (link.IsOpen())
                guests[++last].link = std::move(link);
        }
        for (size_t i = 2; i < sources.size(); ++i) {
            Guest &guest = guests[numbers[i]];
            if (sources[i].revents & POLLOUT)
                Tell(guest);
            if (sources[i].revents & ~POLLOUT)
                Hear(numbers[i], guest);
        }
    }
}

void Door::Hear(uint32_t number, Guest &guest)
{
    Arrival news{.guest = number, .kind = Packet::HELLO, .text = "", .isGone = false};
    // When nothing can be received, kind and text keep their first values and isGone tells Handle
    // the rest.
    news.isGone = guest.isGone = !guest.link.Receive(news.kind, news.text);
    arrivals.push_back(std::move(news));
    // Only the first arrival in an empty list sends a message, as Handle takes all of them
    // together.
    if (arrivals.size() > 1)
        return; // the loop knows
    if (DMS_MSG *message = QEB_MsgAlloc_F(Id(), sizeof(DMS_MSG), __FILE__, __LINE__))
        QEB_SEND_MSG(Id(), QEB_MSG_QUE_ID_APP_1ST, 0x017F, message, sizeof(DMS_MSG));
}

void Door::Tell(Guest &guest)
{
    // A packet leaves the queue only once it is sent; the rest waits for the next POLLOUT.
    while (!guest.out.empty() && guest.link.Send(guest.out.front().first, guest.out.front().second, false))
        guest.out.pop_front();
}

} // namespace board
