// What a console and its board say to each other: packets over a socket in the board's folder. It belongs to
// the folder's owner alone, and both sides make sure that the other one is his.
#pragma once
#include <string>
#include <string_view>
#include <utility>

namespace board
{

enum class Packet : char {
    // To the board
    HELLO = 'h',        // first: "t" at a terminal, "s" for a script, and the login name
    LINE = 'l',         // one that was typed, or several of a script
    END_OF_INPUT = 'e', //
    CHOICES = 'c',      // a line's beginning; the answer has a line for each word that may follow: word, tab, meaning
    // From it
    TEXT = 't',   // to be shown
    PROMPT = 'p', // the next line is wanted
    LEAVE = 'x',  // the console is over: "0", or "1" when a script has failed, and some last words
};

class Link
{
public:
    static constexpr size_t LONGEST = 64000; // of a packet's text; a longer one goes in pieces

    Link() = default;
    explicit Link(int descriptor) : descriptor(descriptor) {}
    Link(Link &&other) noexcept : descriptor(std::exchange(other.descriptor, -1)) {}
    Link &operator=(Link &&other) noexcept
    {
        std::swap(descriptor, other.descriptor);
        return *this;
    }
    ~Link();

    // The board's side; a socket that an earlier board has left gives way.
    static Link Listen(const std::string &folder);
    // Not open when nobody calls, or it is somebody else.
    Link Accept() const;
    // The console's side; not open when no board runs there.
    static Link Connect(const std::string &folder);

    bool IsOpen() const { return descriptor >= 0; }
    int Descriptor() const { return descriptor; }
    // False: the other side is gone, or without patience it has no room yet.
    bool Send(Packet kind, std::string_view text, bool waits = true) const;
    // Waits for the next packet. False: the other side is gone, or a signal has come (EINTR).
    bool Receive(Packet &kind, std::string &text) const;

private:
    int descriptor = -1;
};

} // namespace board
