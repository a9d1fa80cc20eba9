// What the console shows: configurations, checkpoints, the history and the saved files.
// And the way back to one of them.
#include <algorithm>
#include <cstddef>
#include <cstring>
#include <sstream>

#include "board/console/console.h"
#include "board/console/reason.h"
#include "board/console/start.h"
#include "board/host/holdings.h"
#include "board/language/configuration_file.h"
#include "board/language/word.h"
#include "board/partner/partners.h"
#include "checkpoint/checkpoint_query.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/user_label.h"
#include "file/configuration_file.h"
#include "query/application/application_file_query.h"

namespace board
{
namespace
{

// As the component takes it: automatic checkpoints are counted from 0 like those of commits, and named behind them.
uint32_t NumberOf(const CFG_CKP_REC &record)
{
    // An automatic checkpoint with the commit id "3" becomes CFG_CYCLE_CKP_BASE_NUM + 3, while a
    // commit's "3" stays 3. This keeps the two series apart in one number.
    uint32_t own = 0;
    ReadNumber(record.szCommitId, own);
    return own + (record.Client == CFG_CKP_CLIENT_AUTO ? CFG_CYCLE_CKP_BASE_NUM : 0);
}

// The component's history shows a greater number than the one by which it takes a commit's checkpoint. People see
// that one everywhere.
std::string ShownNumber(const CFG_CKP_REC &record)
{
    // The comparison tells the two series apart again: below the base it is a commit's and is
    // raised by CFG_CKP_SHOWN_BASE_NUM, from the base on it is automatic and shown as it is.
    // Nothing here converts a shown number back; Listed finds the record by this text instead.
    const uint32_t number = NumberOf(record);
    return std::to_string(number < CFG_CYCLE_CKP_BASE_NUM ? number + CFG_CKP_SHOWN_BASE_NUM : number);
}

// Those of one object begin with its class and its keys.
std::string LinesThatBegin(const std::string &text, const std::string &wanted)
{
    std::string found;
    std::istringstream lines(text);
    for (std::string line, word, other; std::getline(lines, line);) {
        // Compares word by word and not by characters, so the wish "a 1" takes the line "a 1 x"
        // but not "a 10 x", and differences in spacing do not count. A line that runs out of words
        // before the wish does is left out.
        Words theirs(line), ours(wanted);
        bool isSame = true;
        while (isSame && ours.Next(word))
            isSame = theirs.Next(other) && word == other;
        if (isSame)
            found += line + "\n";
    }
    return found;
}

// An object of the product that is named whole, and nothing else: it can be read alone, however many there are.
std::optional<board::Command> ObjectNamedIn(const std::string &text, const Configuration &running)
{
    std::string word, mistake;
    ptrdiff_t words = 0;
    for (Words rest(text); rest.Next(word);)
        ++words;
    // What ReadCommand has to say about a mistake is dropped, because text that names no whole
    // object is no error here: Display then filters lines instead.
    std::optional<board::Command> command = ReadCommand(text, running, mistake);
    if (!command || !IsOfProduct(command->Class().uiCid))
        return std::nullopt;
    const std::span fields(command->Class().pstField, command->Class().usFieldNum);
    const auto isKey = [](const MIM_FIELD_INFO &field) { return (field.ucFlags & PLT_FIELD_KEY) != 0; };
    // One word for the class and one for each key field: a class with two keys needs exactly three
    // words. With fewer the object is not named whole, with more the text holds something besides
    // its name.
    return words == 1 + std::ranges::count_if(fields, isKey) ? std::move(command) : std::nullopt;
}

} // namespace

// Tries the fixed words first, then takes an optional source off the front; what remains is a
// class, perhaps with keys, or nothing for the whole configuration. The text comes from one of
// three readers and is then narrowed to the lines asked for.
Task<uint32_t> Console::Display(std::string text)
{
    constexpr struct {
        const char *name;
        uint32_t which;
    } SOURCES[] = {{"current", CFG_BUILDRUN_RUNNING},
                   {"candidate", CFG_BUILDRUN_UNCOMMITTED},
                   {"startup", CFG_BUILDRUN_NEXT_STARTUP}};
    if (text == "board") {
        Write(Holdings());
        co_return CFG_OK;
    }
    if (text == "checkpoints")
        co_return co_await DisplayCheckpoints();
    if (text == "files")
        co_return co_await DisplayFiles();
    // For plain "history" the search finds no blank, and npos + 1 wraps to 0, so the whole word is
    // passed on; DisplayHistory takes that as "no number given". For "history 12" it passes "12".
    if (text == "history" || text.starts_with("history "))
        co_return co_await DisplayHistory(text.substr(text.find_last_of(' ') + 1));
    Words words(text);
    std::string word;
    uint32_t which = CFG_BUILDRUN_RUNNING;
    words.Next(word);
    for (const auto &source : SOURCES)
        if (word == source.name) {
            // From here on text holds only what follows the source, and word its first word. For
            // "candidate a 1" that is "a 1" and "a".
            which = source.which;
            text = std::string(words.Rest());
            Words(text).Next(word);
            break;
        }
    if (!text.empty() && !ClassNamed(word))
        co_return Unknown(word);
    std::string shown;
    const Configuration running = Running(VsOf(session.Id()));
    const auto object = which == CFG_BUILDRUN_RUNNING ? ObjectNamedIn(text, running) : std::nullopt;
    const auto add = [&](const std::string &line) { shown += line + "\n"; };
    // The class is looked up only for the running configuration, since the rows at hand are those
    // of running. For the other sources info stays null, which makes isKept true and sends them to
    // session.Display.
    const MIM_CLASS_INFO *info = which == CFG_BUILDRUN_RUNNING ? ClassNamed(word) : nullptr;
    const bool isKept = !info || info->uiFlags & PLT_CLASS_SAVED; // no text has the others
    // The order matters: a wholly named object is written from its row without building the full
    // text, even if its class is not saved. Only then is it decided between the session's text and
    // walking all rows of a class that no text contains.
    uint32_t result = object   ? WriteObject(running, object->row.View(), add)
                      : isKept ? co_await session.Display(shown, which)
                               : ForEachRow(running, *info, [&](model::Row row) { WriteObject(running, row, add); });
    std::erase(shown, '\r');
    if (result && which == CFG_BUILDRUN_NEXT_STARTUP && NextStartupFile(VsOf(session.Id())).empty())
        Write("nothing is saved for the next start\n");
    else if (result)
        Print("%s\n", TextOf(result).c_str());
    else if (shown = text.empty() ? shown : LinesThatBegin(shown, text); shown.empty() && text != word)
        Show(PLT_ERR_NOT_FOUND); // which answers the question: a script goes on
    else
        Write(shown);
    co_return result;
}

Task<uint32_t> Console::ShowChanges(std::string)
{
    Write(Changes());
    co_return CFG_OK;
}

Task<uint32_t> Console::Checkpoints(std::vector<CFG_CKP_REC> &checkpoints)
{
    // The rows start at szCommitId, so each is copied in behind the members that precede it in the
    // record; those keep the zeros from emplace_back. The length limit keeps a longer row from
    // writing past the record. A change to the layout of CFG_CKP_REC changes this copy too.
    constexpr size_t LEFT_OUT = offsetof(CFG_CKP_REC, szCommitId);
    std::vector<std::string> rows;
    const uint32_t result = co_await session.Query(rows, CFG_CLASS_CKP_LIST, {});
    for (const std::string &row : rows)
        row.copy(reinterpret_cast<char *>(&checkpoints.emplace_back()) + LEFT_OUT, sizeof(CFG_CKP_REC) - LEFT_OUT);
    co_return result;
}

Task<std::optional<CFG_CKP_REC>> Console::Listed(std::string number)
{
    std::vector<CFG_CKP_REC> checkpoints;
    // The result is not looked at: if the query fails without rows, the caller sees the same as
    // for a number that is not in the list.
    co_await Checkpoints(checkpoints);
    // Compared as text with what DisplayCheckpoints prints, so a number with a leading zero does
    // not match.
    const auto found = std::ranges::find(checkpoints, number, ShownNumber);
    co_return found == checkpoints.end() ? std::nullopt : std::optional(*found);
}

Task<uint32_t> Console::DisplayCheckpoints()
{
    std::vector<CFG_CKP_REC> checkpoints;
    if (const uint32_t result = co_await Checkpoints(checkpoints))
        co_return Show(result);
    Print("%-12s%-21s%-12s%s\n", "ID", "time", "user", "label and description");
    for (const CFG_CKP_REC &record : checkpoints) {
        const CFG_REC_TIME &time = record.stTime;
        // The time takes 19 characters and two blanks, which makes the 21 of its heading; change
        // both together.
        Print("%-12s%04u-%02u-%02u %02u:%02u:%02u  %-12s%s %s\n", ShownNumber(record).c_str(), time.usYear,
              time.ucMonth, time.ucDay, time.ucHour, time.ucMinute, time.ucSecond, record.UserName, record.UserLabel,
              record.Descrip);
    }
    co_return CFG_OK;
}

Task<uint32_t> Console::DisplayHistory(std::string id)
{
    std::vector<Session::Condition> conditions;
    if (id != "history") {
        const std::optional<CFG_CKP_REC> listed = co_await Listed(id);
        if (!listed)
            co_return Show(CFG_ERR_RESERVEDF);
        // The query gets the component's number, not the shown one: a commit shown as
        // CFG_CKP_SHOWN_BASE_NUM + 5 goes out as "5". The null is appended on purpose, so that it
        // counts in the length of the value.
        conditions.push_back({CFG_DIFF_COND_CKP, std::to_string(NumberOf(*listed)) + '\0'});
    }
    std::vector<std::string> pages;
    uint32_t result = co_await session.Query(pages, CFG_CLASS_CFG_DIFF, conditions);
    // The same failure means different things with and without a checkpoint, hence the look at
    // conditions. The friendlier words do not change the result, which is still returned.
    if (result == CFG_ERR_FILE_IS_NOT_EXIST && conditions.empty())
        Write("no commit is recorded yet\n");
    else if (result == CFG_ERR_RESERVEDF && !conditions.empty()) // automatic, or older than the history
        Write("what had changed by then is not known\n");
    else if (result)
        Print("%s\n", TextOf(result).c_str());
    for (const std::string &page : pages) {
        CFG_DIFF_REC record{};
        page.copy(reinterpret_cast<char *>(&record), sizeof record);
        // The text may fill its array to the end without a null, so strnlen bounds it. A page
        // shorter than the record leaves zeros behind what was copied.
        std::string text(record.szText, strnlen(record.szText, sizeof record.szText));
        std::erase(text, '\r');
        Write(text);
    }
    co_return result;
}

Task<uint32_t> Console::DisplayFiles()
{
    const uint32_t mine = VsOf(session.Id());
    const std::string next = NextStartupFile(mine);
    const char *const note = GoesOnAtNextStart(mine) ? "  (for the next start, which gives the running configuration)"
                                                     : "  (for the next start)";
    for (const std::string &name : SavedFiles(mine))
        Print("%s%s\n", name.c_str(), name == next ? note : "");
    co_return CFG_OK;
}

// Takes "label" or "file" with a value, a listed number alone, or "last" with a count. Each form
// fills one member of Earlier, and the session does the rest. The number is read here only to
// recognise the form; Listed then searches by the word itself.
Task<uint32_t> Console::Rollback(std::string text)
{
    Words words(text);
    std::string word, value;
    Session::Earlier earlier;
    words.Next(word);
    const bool hasValue = words.Next(value);
    if (hasValue && word == "label") {
        earlier.label = value;
    } else if (hasValue && word == "file") {
        earlier.file = value;
    } else if (uint32_t id = 0; !hasValue && ReadNumber(word, id)) {
        const std::optional<CFG_CKP_REC> listed = co_await Listed(word);
        if (!listed)
            co_return Show(CFG_ERR_RESERVEDF);
        earlier.label = listed->UserLabel; // the only way to one that its label has kept
        // The id is used only when the label is empty, and as NumberOf gives it, not as the user
        // typed it.
        if (earlier.label.empty())
            earlier.id = std::to_string(NumberOf(*listed));
    } else if (!hasValue || word != "last" || !ReadNumber(value, earlier.commits)) {
        co_return Misused("rollback");
    }
    // Fetched before the rollback, so that TellNextStart gets the choice as it was beforehand.
    const std::string chosen = OtherStartupFile();
    Reply reply = co_await session.Rollback(earlier);
    // Must be taken before OutcomeOfRollback replaces reply.result. Afterwards hasRun together
    // with a nonzero result means that the request was accepted but its outcome was not a plain
    // success, and then the leftovers are shown.
    const bool hasRun = !reply.result;
    if (hasRun)
        TellNextStart(chosen);
    reply.result = OutcomeOfRollback(reply);
    if (reply.result == CFG_ERR_FILE_INVALIDATA && !LineNotRead().empty()) {
        Print("this version of the product has no place for all of it: %s\n", LineNotRead().c_str());
        co_return reply.result;
    }
    co_await Show(reply);
    if (hasRun && reply.result)
        co_await ShowLeftByRollback();
    co_return reply.result;
}

Task<uint32_t> Console::ShowLeftByRollback()
{
    constexpr uint8_t LOGICAL_SYSTEM = 7, VIRTUAL_SYSTEM = 8, FILE = 3;
    std::vector<Session::Condition> which{Session::Equals(LOGICAL_SYSTEM, 0), Session::Equals(VIRTUAL_SYSTEM, vs)};
    which.push_back({FILE, std::string(CFG_ROLLBACK_RESULT_FILE) + '\0'});
    std::vector<std::string> pages;
    const uint32_t result = co_await session.Query(pages, CFG_CLASS_BUILDRUN_QUERY, which);
    std::string text;
    // Each page contributes its text from the offset up to the null; at throws if a page is
    // shorter than that. The pages are joined before lines are split, so a line that runs across
    // two pages is still handled whole.
    for (const std::string &page : pages)
        text += &page.at(CFG_BUILDRUN_REC_TEXT_OFFSET);
    std::erase(text, '\r');
    bool isWarning = false; // a line that could not be played, and the result
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);) {
        // Each line that begins with "!" sets the state anew: exactly "!warning information" turns
        // it on, another such line turns it off. Error codes are put into words only while it is
        // on.
        if (line.starts_with("!"))
            isWarning = line == "!warning information";
        // In "vlan 5: 0x20" the match is at 6, so the code starts at 8 and is read as 32;
        // everything from there to the end of the line gives way to the text for 32. The last
        // match counts, as the part before it may contain the same characters.
        if (const size_t at = line.rfind(": 0x"); isWarning && at != line.npos)
            line.replace(at + 2, line.npos, TextOf(static_cast<uint32_t>(strtoul(&line[at + 2], nullptr, 16))));
        Write(line + "\n");
    }
    co_return result;
}

Task<uint32_t> Console::Delete(std::string text)
{
    Words words(text);
    std::string word, value;
    uint32_t number = 0;
    if (!words.Next(word) || !words.Next(value))
        co_return Misused("delete");
    Reply reply;
    // If the value is no number, "checkpoints" falls through to the test for "label" below and is
    // answered as misuse.
    if (word == "checkpoints" && ReadNumber(value, number)) {
        reply = co_await session.Act(CFG_ACTION_DEL_CKP, BytesOf(number), 1);
        co_return co_await Show(reply);
    }
    if (word != "label")
        co_return Misused("delete");
    std::vector<CFG_CKP_REC> checkpoints;
    if (const uint32_t result = co_await Checkpoints(checkpoints))
        co_return Show(result);
    // Takes the first checkpoint in list order whose label equals the value in full; a beginning
    // of the label is not enough.
    const auto labelled = std::ranges::find(checkpoints, value, &CFG_CKP_REC::UserLabel);
    if (labelled == checkpoints.end()) {
        Print("no checkpoint has the label %s\n", value.c_str());
        co_return CFG_ERR_RESERVEDF;
    }
    CFG_TAG_CKP_REC record{};
    // Copying at most one character less than the array holds keeps the final null of the zeroed
    // record. The id is the component's number, and the other members stay zero.
    std::to_string(NumberOf(*labelled)).copy(record.szCommitId, sizeof record.szCommitId - 1);
    reply = co_await session.Act(CFG_ACTION_TAG_CKP, BytesOf(record), 2);
    co_return co_await Show(reply);
}

} // namespace board
