#include "board/console/terminal.h"

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <histedit.h>
#include <optional>
#include <poll.h>
#include <pwd.h>
#include <sstream>
#include <unistd.h>
#include <vector>

#include "board/language/word.h"

namespace board
{
namespace
{

volatile sig_atomic_t interrupted, isOtherTerminal;
constexpr char BELOW[] = "\n\033[J"; // without what a long line has there

void OnInterrupt(int)
{
    interrupted = 1;
}

// The window has another size, or he is back from another program.
void OnOtherTerminal(int)
{
    isOtherTerminal = 1;
}

void Handle(int signal, void (*handler)(int), int flags)
{
    struct sigaction action {
    };
    action.sa_handler = handler;
    action.sa_flags = flags;
    sigaction(signal, &action, nullptr);
}

// As whom he has come to this machine, also when he has taken on another name since.
std::string LoginName()
{
    if (const char *name = getlogin())
        return name;
    const passwd *entry = getpwuid(getuid());
    return entry ? entry->pw_name : std::to_string(getuid());
}

void Show(std::string_view text)
{
    fwrite(text.data(), 1, text.size(), stdout);
    fflush(stdout);
}

class Terminal
{
public:
    Terminal(Link link, bool isAtTerminal);
    ~Terminal();
    int Run();

private:
    static constexpr int GONE = -2; // the board

    // Waits for the keyboard, and shows meanwhile what the board has to say. 0: a key; EINTR, or GONE.
    int WaitForKey();
    // The line that is being typed, as the terminal needs it now.
    void ShowLine();
    // With what has been typed behind it, where the terminal allows that.
    void ShowPrompt();
    // The terminal is gone: nobody can commit or discard what keeps him from leaving.
    bool IsCutOff() const;
    // What the board has said at last: a script's status, and words.
    static int Leave(const std::string &words = "1The board has ended.\n");
    // The next line. None: the end of the input, or the board is gone.
    std::optional<std::string> Read();
    std::optional<std::string> ReadPlain();
    std::optional<std::string> ReadEdited();
    std::vector<std::pair<std::string, std::string>> Choices(std::string_view begun);

    static Terminal &Of(EditLine *line);
    static int NextLetter(EditLine *line, wchar_t *letter);
    static unsigned char Complete(EditLine *line, int);
    static unsigned char Explain(EditLine *line, int);

    Link link;
    bool isAtTerminal, isGone = false;
    std::string prompt, typed, lastWords = "1The board has ended.\n";
    EditLine *editor = nullptr;
    History *history = nullptr;
};

Terminal::Terminal(Link connection, bool isAtTerminal) : link(std::move(connection)), isAtTerminal(isAtTerminal)
{
    link.Send(Packet::HELLO,
              (isAtTerminal ? "t" : "s") + LoginName() + "\n" + std::filesystem::current_path().string());
    if (!isAtTerminal)
        return;
    Handle(SIGINT, OnInterrupt, 0); // and what waits is woken
    sigset_t held;                  // until it waits for a key, or one that comes just before that would be missed
    sigemptyset(&held);
    for (const int signal : {SIGWINCH, SIGCONT}) {
        Handle(signal, OnOtherTerminal, SA_RESTART);
        sigaddset(&held, signal);
    }
    sigprocmask(SIG_BLOCK, &held, nullptr);
    const char *kind = getenv("TERM");
    if (!kind || !*kind || strcmp(kind, "dumb") == 0 || !isatty(STDOUT_FILENO)) // as behind "| tee"
        return;
    if (const char *letters = setlocale(LC_CTYPE, ""); !letters || strcmp(letters, "C") == 0)
        setlocale(LC_CTYPE, "C.UTF-8");
    editor = el_init("board", stdin, stdout, stderr);
    history = history_init(); // not in a file: what is typed may be secret
    HistEvent event;
    ::history(history, &event, H_SETSIZE, 500);
    ::history(history, &event, H_SETUNIQUE, 1);
    el_set(editor, EL_CLIENTDATA, this);
    el_set(
        editor, EL_PROMPT, +[](EditLine *line) { return Of(line).prompt.data(); });
    el_set(editor, EL_EDITOR, "emacs");
    el_set(editor, EL_SIGNAL, 1);
    el_set(editor, EL_HIST, ::history, history);
    el_set(editor, EL_GETCFN, NextLetter);
    el_set(editor, EL_ADDFN, "complete", "completes a word", Complete);
    el_set(editor, EL_ADDFN, "explain", "tells what may follow", Explain);
    el_set(editor, EL_BIND, "^I", "complete", nullptr);
    el_set(editor, EL_BIND, "?", "explain", nullptr);
    el_set(editor, EL_BIND, "^R", "em-inc-search-prev", nullptr);
    constexpr const char *KEYS[][2] = {
        // which many terminals have whatever their description says: Home, End, Delete, and the arrows with Ctrl
        {"\\e[1~", "ed-move-to-beg"},
        {"\\e[4~", "ed-move-to-end"},
        {"\\e[3~", "ed-delete-next-char"},
        {"\\e[1;5C", "em-next-word"},
        {"\\e[1;5D", "ed-prev-word"},
        // Insert and the page keys
        {"\\e[2~", "ed-ignore"},
        {"\\e[5~", "ed-ignore"},
        {"\\e[6~", "ed-ignore"},
    };
    for (const auto &[key, action] : KEYS)
        el_set(editor, EL_BIND, key, action, nullptr);
}

Terminal::~Terminal()
{
    if (editor) {
        el_end(editor);
        history_end(history);
    }
}

int Terminal::Run()
{
    Packet kind;
    bool isServed = false, isDisplay = false; // nothing else ends before it is done
    for (std::string text;;) {
        const bool isReceived = link.Receive(kind, text);
        if (!isReceived && errno != EINTR)
            return isServed ? Leave() : UNSERVED;
        isServed |= isReceived;
        if (interrupted && !isDisplay) {
            Show("\nthis cannot be interrupted, and goes on\n");
            interrupted = 0;
        }
        if (!isReceived)
            continue;
        if (kind == Packet::TEXT && !interrupted) // otherwise he has seen enough of it
            Show(text);
        if (kind == Packet::LEAVE)
            return Leave(text);
        if (kind != Packet::PROMPT)
            continue;
        prompt = text;
        const std::optional<std::string> line = Read();
        if (isGone)
            return Leave(lastWords);
        if (!line && IsCutOff())
            return 1;
        if (line && line->size() > Link::LONGEST) {
            fprintf(stderr, "a line has at most %zu characters\n", Link::LONGEST);
            return 1;
        }
        isDisplay = line && (line->starts_with("display") || line->starts_with("debug"));
        line ? link.Send(Packet::LINE, *line) : link.Send(Packet::END_OF_INPUT, "");
    }
}

bool Terminal::IsCutOff() const
{
    pollfd terminal{STDIN_FILENO, POLLIN, 0};
    return isAtTerminal && poll(&terminal, 1, 0) > 0 && terminal.revents & (POLLHUP | POLLERR);
}

int Terminal::Leave(const std::string &words)
{
    fputs(words.c_str() + 1, stderr);
    return words[0] - '0';
}

int Terminal::WaitForKey()
{
    constexpr timespec AT_ONCE{.tv_sec = 0, .tv_nsec = 20000000}; // so comes what the board says together
    for (bool hasPrompt = true;;) {
        pollfd sources[] = {{STDIN_FILENO, POLLIN, 0}, {link.Descriptor(), POLLIN, 0}};
        sigset_t none;
        sigemptyset(&none);
        const int ready = ppoll(sources, 2, hasPrompt ? nullptr : &AT_ONCE, &none);
        if (std::exchange(isOtherTerminal, 0))
            ShowLine();
        if (ready < 0 && interrupted)
            return EINTR;
        if (ready < 0)
            continue;
        if (!sources[1].revents) {
            if (!std::exchange(hasPrompt, true))
                ShowPrompt();
            if (ready)
                return 0;
            continue;
        }
        Packet kind = Packet::TEXT;
        std::string text;
        isGone = !link.Receive(kind, text) || kind == Packet::LEAVE;
        if (isAtTerminal && std::exchange(hasPrompt, false))
            Show(editor ? "\r\033[J" : "\n"); // in the place of the prompt
        if (kind == Packet::LEAVE)
            lastWords = text;
        if (isGone)
            return GONE;
        if (kind == Packet::PROMPT)
            prompt = text;
        if (kind == Packet::TEXT)
            Show(text);
    }
}

void Terminal::ShowPrompt()
{
    if (editor)
        el_set(editor, EL_REFRESH);
    else
        Show(prompt);
}

void Terminal::ShowLine()
{
    if (!editor)
        return;
    el_set(editor, EL_PREP_TERM, 1);
    el_resize(editor);
    Show("\r\033[J"); // the editor writes its line where the cursor is
    el_set(editor, EL_REFRESH);
}

std::optional<std::string> Terminal::Read()
{
    sigset_t interrupt; // held until it waits for a key, as the others
    sigemptyset(&interrupt);
    sigaddset(&interrupt, SIGINT);
    sigprocmask(SIG_BLOCK, &interrupt, nullptr);
    std::optional<std::string> line;
    do {
        if (std::exchange(interrupted, 0)) // this line, or a display before it
            Show(editor ? BELOW : "\n");
        line = editor ? ReadEdited() : ReadPlain();
    } while (!line && interrupted && !isGone);
    sigprocmask(SIG_UNBLOCK, &interrupt, nullptr);
    return line;
}

std::optional<std::string> Terminal::ReadPlain()
{
    if (isAtTerminal)
        Show(prompt);
    char piece[4096];
    for (;;) {
        // A script's lines go in one packet: the board obeys them in turn, up to the first refusal.
        size_t end = isAtTerminal ? typed.npos : typed.rfind('\n', Link::LONGEST);
        if (end == typed.npos)
            end = typed.find('\n');
        if (end != typed.npos) {
            std::string line = typed.substr(0, end);
            typed.erase(0, end + 1);
            return line;
        }
        if (WaitForKey())
            return std::nullopt;
        const ssize_t length = read(STDIN_FILENO, piece, sizeof piece);
        if (length <= 0)
            return typed.empty() ? std::nullopt : std::optional(std::exchange(typed, ""));
        typed.append(piece, static_cast<size_t>(length));
    }
}

std::optional<std::string> Terminal::ReadEdited()
{
    int length = 0;
    const char *line = el_gets(editor, &length);
    if (!line || length <= 0) {
        if (interrupted)
            el_reset(editor);
        else if (!isGone)
            Show("\n");
        return std::nullopt;
    }
    HistEvent event;
    if (*line != '\n')
        ::history(history, &event, H_ENTER, line);
    std::string text(line, static_cast<size_t>(length));
    text.erase(text.find_last_not_of("\r\n") + 1);
    return text;
}

Terminal &Terminal::Of(EditLine *line)
{
    void *own = nullptr;
    el_get(line, EL_CLIENTDATA, &own);
    return *static_cast<Terminal *>(own);
}

// Its words stand in a second row.
bool IsSearching(EditLine *editor)
{
    const LineInfo *line = el_line(editor);
    return std::find(line->buffer, line->lastchar, '\n') != line->lastchar;
}

bool HasMoreKeys()
{
    pollfd keys{STDIN_FILENO, POLLIN, 0};
    return poll(&keys, 1, 0) > 0;
}

int Terminal::NextLetter(EditLine *line, wchar_t *letter)
{
    mbstate_t state{};
    for (;;) {
        if (Of(line).WaitForKey()) {
            errno = EINTR;
            return -1;
        }
        char byte;
        if (read(STDIN_FILENO, &byte, 1) <= 0)
            return 0;
        // An arrow ends a search, which takes only its first letter: the others would get into the line.
        if (byte == '\033' && IsSearching(line) && HasMoreKeys())
            el_push(line, "\033");
        const size_t read = mbrtowc(letter, &byte, 1, &state);
        if (read <= 1)
            return 1;
        if (read == static_cast<size_t>(-1))
            state = {}; // no letter: forget it
    }
}

// ---- What may follow ------------------------------------------------------------------------------

std::vector<std::pair<std::string, std::string>> Terminal::Choices(std::string_view begun)
{
    std::vector<std::pair<std::string, std::string>> choices;
    link.Send(Packet::CHOICES, begun);
    Packet kind = Packet::TEXT;
    std::string text;
    while (kind != Packet::CHOICES)
        if (!link.Receive(kind, text))
            return choices;
        else if (kind == Packet::TEXT)
            Show("\n" + text);
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
        choices.emplace_back(line.substr(0, line.find('\t')), line.substr(line.find('\t') + 1));
    return choices;
}

std::string_view BeforeCursor(EditLine *editor)
{
    const LineInfo *line = el_line(editor);
    return {line->buffer, static_cast<size_t>(line->cursor - line->buffer)};
}

bool IsInQuotes(std::string_view text)
{
    bool isIn = false;
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] == '"')
            isIn = !isIn;
        else if (text[i] == '\\' && isIn)
            ++i;
    return isIn;
}

// To rows that are no wider than a terminal.
void AddToRows(std::string &rows, std::string_view word)
{
    constexpr size_t WIDTH = 78;
    if (rows.size() - (rows.rfind('\n') + 1) + word.size() > WIDTH)
        rows += "\n";
    rows.append("  ").append(word);
}

// Below the line, which comes once more behind it. A redisplay would clear as many rows above the cursor as the line has:
// there stands the text now.
unsigned char ShowBelow(EditLine *editor, const std::string &text)
{
    Show(BELOW + text);
    el_set(editor, EL_REFRESH);
    return CC_NORM;
}

// As much as all that fit have in common; when that is nothing, they are shown.
unsigned char Terminal::Complete(EditLine *editor, int)
{
    const std::string begun(BeforeCursor(editor));
    std::string common, all;
    size_t count = 0;
    for (const auto &[word, meaning] : Of(editor).Choices(begun)) {
        if (word.empty())
            continue;
        common = count++ ? common.substr(0, std::ranges::mismatch(common, word).in1 - common.begin()) : word;
        AddToRows(all, word);
    }
    std::vector<std::string> before;
    const size_t typed = BegunWord(begun, before).size();
    if (!count)
        return CC_ERROR;
    if (count == 1)
        common += ' ';
    if (common.size() > typed && !el_insertstr(editor, common.c_str() + typed)) // not a part of a letter
        return CC_REFRESH;
    return ShowBelow(editor, all + "\n");
}

// Many words of one kind share their rows.
unsigned char Terminal::Explain(EditLine *editor, int key)
{
    const std::string begun(BeforeCursor(editor));
    if (IsInQuotes(begun) || HasMoreKeys()) { // a question mark of a text, or of one that is pasted
        const char itself[] = {static_cast<char>(key), '\0'};
        el_insertstr(editor, itself);
        return CC_REFRESH;
    }
    constexpr size_t WIDTH_OF_WORD = 18, MANY = 8;
    std::string text;
    const auto choices = Of(editor).Choices(begun);
    for (auto first = choices.begin(), last = first; first != choices.end(); first = last) {
        const auto &[word, meaning] = *first;
        last = std::find_if(first, choices.end(),
                            [&](const auto &one) { return one.first.empty() || one.second != first->second; });
        if (last - first >= static_cast<ptrdiff_t>(MANY)) {
            std::string rows = meaning.empty() ? "" : "  " + meaning + ":";
            for (; first != last; ++first)
                AddToRows(rows, first->first);
            text += rows + "\n";
            continue;
        }
        std::string column = word.empty() ? "" : word + " ";
        column.resize(word.empty() ? 0 : std::max(column.size(), WIDTH_OF_WORD), ' ');
        text += "  " + column + meaning + "\n";
        last = first + 1;
    }
    Show("?");
    return ShowBelow(editor, text);
}

} // namespace

int RunTerminal(Link link, bool isAtTerminal)
{
    return Terminal(std::move(link), isAtTerminal).Run();
}

} // namespace board
