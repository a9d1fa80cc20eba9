// One reader and writer for all ini-style files: the board's settings, the startup profile
// and what the component keeps in the same form.
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>

#include "platform/system/internal.h"
#include "platform/system/protected_file.h"

namespace plt
{

namespace
{

// Keeps an ini text as a list of lines, each with its raw text beside the section, key and value
// read from it. Lookups go by the parsed parts while saving writes the raw text, so comments,
// blank lines and order survive a change. Section names pass through one function on their way in,
// so "[net]" and "net" meet. The functions at the end take a lock on the file's folder, load,
// change one thing and save if something has changed.
std::string_view Trim(std::string_view text)
{
    constexpr std::string_view BLANKS = " \t\r\n";
    size_t ulFirst = text.find_first_not_of(BLANKS);
    return ulFirst == text.npos ? "" : text.substr(ulFirst, text.find_last_not_of(BLANKS) - ulFirst + 1);
}

std::string_view Unframe(std::string_view text, char cOpen, char cClose)
{
    // A lone quote would otherwise count as opening and closing at once and vanish. One pair goes:
    // ""a"" keeps the inner one.
    bool bFramed = text.size() >= 2 && text.front() == cOpen && text.back() == cClose;
    return bFramed ? text.substr(1, text.size() - 2) : text;
}

// Callers name a section with its brackets or without.
std::string_view SectionName(std::string_view section)
{
    return Unframe(Trim(section), '[', ']');
}

bool IsSameKey(std::string_view a, std::string_view b)
{
    size_t i = 0, j = 0;
    for (;; i++, j++) {
        // The search gives npos when nothing but blanks is left; the minimum turns that into the
        // end, so trailing blanks don't count either. "Max Size " and "MaxSize" are the same key.
        i = std::min(a.find_first_not_of(' ', i), a.size());
        j = std::min(b.find_first_not_of(' ', j), b.size());
        if (i == a.size() || j == b.size())
            return i == a.size() && j == b.size();
        if (a[i] != b[j])
            return false;
    }
}

// A line end inside a name or a value would write lines of its own.
bool IsOneLine(std::string_view text)
{
    return text.find_first_of("\r\n") == text.npos;
}

} // namespace

uint32_t IniFile::Load(const std::string &path)
{
    // A failed load leaves an empty object, which is what IniWrite starts from when there is no
    // file yet.
    m_lines.clear();
    std::string content;
    if (!ReadAll(path, content))
        return CodeOf(errno);
    Parse(content);
    return PLT_OK;
}

void IniFile::Parse(std::string_view content)
{
    m_lines.clear();
    std::string section;
    for (size_t ulAt = 0; ulAt < content.size();) {
        // The last line may lack its line end. "a\nb" and "a\nb\n" both give two lines, and Save
        // ends both with a line end.
        size_t ulEnd = std::min(content.find('\n', ulAt), content.size());
        std::string_view text = content.substr(ulAt, ulEnd - ulAt);
        ulAt = ulEnd + 1;
        std::string_view inner = Trim(text);
        Line line{.text = std::string(text), .section = section, .key = {}, .value = {}};
        if (!inner.empty() && inner.front() == '[' && inner.back() == ']') {
            // The name stays in force for the lines that follow, comments and blank ones included.
            // Lines before the first header have an empty section.
            line.section = section = SectionName(inner);
        } else if (size_t ulEqual = inner.find('='); ulEqual != inner.npos && inner[0] != ';' && inner[0] != '#') {
            // The first "=" divides, so "a=b=c" has the key "a" and the value "b=c". With nothing
            // before the "=" the key stays empty, and the line counts as one without a value.
            line.key = Trim(inner.substr(0, ulEqual));
            line.value = Unframe(Trim(inner.substr(ulEqual + 1)), '"', '"');
        }
        m_lines.push_back(std::move(line));
    }
}

uint32_t IniFile::Save(const std::string &path) const
{
    std::string content;
    for (const Line &line : m_lines)
        content += line.text + "\n";
    const auto write = [&] {
        Replacement file(path);
        file.Write(content.data(), content.size());
        return file.Commit(true);
    };
    const std::string room = path + ".room";
    uint32_t uiRet = write();
    // Emptying the file beside this one gives its blocks back to the disk, so a second attempt may
    // fit. If it can't be emptied, say because it is missing, the first failure stands.
    if (uiRet == PLT_ERR_DISK_FULL && truncate(room.c_str(), 0) == 0)
        uiRet = write();
    PLT_KeepRoom(room.c_str()); // what the next start finds must be right on a full disk, too
    return uiRet;
}

// The pointer leads into the list of lines, so it holds until the object is next changed or
// loaded. Of duplicate keys the first one counts. Lines without a key are passed over, or a blank
// key would match headers and comments.
const std::string *IniFile::Get(std::string_view section, std::string_view key) const
{
    section = SectionName(section);
    for (const Line &line : m_lines)
        if (!line.key.empty() && line.section == section && IsSameKey(line.key, key))
            return &line.value;
    return nullptr;
}

// A header alone is enough, since it carries its own section's name.
bool IniFile::Has(std::string_view section) const
{
    section = SectionName(section);
    return std::any_of(m_lines.begin(), m_lines.end(), [&](const Line &line) { return line.section == section; });
}

std::vector<std::string> IniFile::Sections() const
{
    std::vector<std::string> sections;
    for (const Line &line : m_lines)
        if (!line.section.empty() && std::ranges::find(sections, line.section) == sections.end())
            sections.push_back(line.section);
    return sections;
}

bool IniFile::Set(std::string_view section, std::string_view key, std::string_view value)
{
    section = SectionName(section);
    // The text keeps the quotes and the value loses them, so Get answers the same now as after
    // saving and loading.
    Line stNew{.text = std::string(key) + " =" + std::string(value),
               .section = std::string(section),
               .key = std::string(key),
               .value = std::string(Unframe(Trim(value), '"', '"'))};
    size_t ulPlace = m_lines.size(); // behind the section's last line that says something
    for (size_t i = 0; i < m_lines.size(); i++) {
        Line &line = m_lines[i];
        if (line.section != section)
            continue;
        if (!line.key.empty() && IsSameKey(line.key, key)) {
            // The file's spelling of the key wins: setting "MaxSize" where "Max Size" stands
            // writes "Max Size =5".
            stNew.key = line.key;
            stNew.text = line.key + " =" + std::string(value);
            // Compared before the move below empties the new line. Whole texts count, so
            // "mtu=1500" becoming "mtu =1500" is a change.
            bool bChanged = line.text != stNew.text;
            line = std::move(stNew);
            return bChanged;
        }
        // Blank lines don't move the place, so a new key lands above the gap before the next
        // section. With a header at 0, a key at 1 and a blank line at 2, it goes to 2.
        if (!Trim(line.text).empty())
            ulPlace = i + 1;
    }
    if (!Has(section)) {
        m_lines.push_back(
            {.text = "[" + std::string(section) + "]", .section = std::string(section), .key = {}, .value = {}});
        // Taken again because the header has just been added; the old place would put the key in
        // front of it.
        ulPlace = m_lines.size();
    }
    m_lines.insert(m_lines.begin() + static_cast<ptrdiff_t>(ulPlace), std::move(stNew));
    return true;
}

bool IniFile::Remove(std::string_view section)
{
    section = SectionName(section);
    // All lines under the header go, even a comment that stands right above the next header. An
    // empty name must not remove the lines before the first header.
    return std::erase_if(m_lines, [&](const Line &line) { return !section.empty() && line.section == section; }) > 0;
}

bool IniFile::Rename(std::string_view section, std::string_view name)
{
    section = SectionName(section), name = SectionName(name);
    if (section == name || !Has(section))
        return false;
    // Comes after the check above, so a missing source doesn't cost the target its content.
    Remove(name);
    for (Line &line : m_lines)
        if (line.section == section) {
            line.section = name;
            if (line.key.empty() && Trim(line.text).starts_with('['))
                line.text = "[" + line.section + "]";
        }
    return true;
}

std::vector<std::string> IniFile::Lines(std::string_view section) const
{
    section = SectionName(section);
    std::vector<std::string> found;
    for (const Line &line : m_lines)
        if (!line.key.empty() && line.section == section)
            found.emplace_back(Trim(line.text));
    return found;
}

namespace
{

// Reading, changing and writing back is one step for all threads and programs of the board.
class IniGuard
{
public:
    // The mutex is a member declared before the descriptor, so it is taken first. It is one for
    // all paths and not recursive: a thread must not create a second guard while it holds one.
    explicit IniGuard(const std::string &path) : m_guard(Mutex())
    {
        // The folder is locked, not the file, because saving puts a new file under the name and a
        // lock on the old one would no longer meet later openers. Close-on-exec keeps a started
        // program from inheriting the lock.
        m_iFd = open(path.substr(0, path.rfind('/')).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (m_iFd >= 0)
            flock(m_iFd, LOCK_EX);
    }
    ~IniGuard()
    {
        if (m_iFd >= 0)
            close(m_iFd); // gives the lock back
    }
    IniGuard(const IniGuard &) = delete;
    IniGuard &operator=(const IniGuard &) = delete;

private:
    static std::mutex &Mutex()
    {
        // Not destroyed at exit, so code that runs late can still lock it.
        static std::mutex &mutex = *new std::mutex;
        return mutex;
    }
    std::lock_guard<std::mutex> m_guard;
    int m_iFd;
};

} // namespace

uint32_t IniWrite(const std::string &path, std::string_view section, std::string_view key, std::string_view value)
{
    key = Trim(key);
    // Such keys would not come back as written: "a=b" would be split at its own "=", and "[a" with
    // the value "b]" would read as a header.
    bool bKey = !key.empty() && key.find_first_of("=") == key.npos && key[0] != '[' && key[0] != ';' && key[0] != '#';
    if (!bKey || SectionName(section).empty() || !IsOneLine(section) || !IsOneLine(key) || !IsOneLine(value))
        return PLT_ERR_ARGUMENT;
    IniGuard guard(path);
    IniFile file;
    // A missing file counts as empty and is created by the save. Other failures end here, or the
    // save would replace content that was not read.
    if (uint32_t uiRet = file.Load(path); uiRet && uiRet != PLT_ERR_NO_FILE)
        return uiRet;
    return file.Set(section, key, value) ? file.Save(path) : PLT_OK;
}

namespace
{

// The change tells whether it altered anything, and without that nothing is written. A missing
// file has no such section, so that is success.
template <class Change> uint32_t ChangeSection(const std::string &path, std::string_view section, Change change)
{
    if (SectionName(section).empty())
        return PLT_ERR_ARGUMENT;
    IniGuard guard(path);
    IniFile file;
    if (uint32_t uiRet = file.Load(path))
        return uiRet == PLT_ERR_NO_FILE ? PLT_OK : uiRet;
    return change(file) ? file.Save(path) : PLT_OK;
}

} // namespace

uint32_t IniRemove(const std::string &path, std::string_view section)
{
    return ChangeSection(path, section, [=](IniFile &file) { return file.Remove(section); });
}

uint32_t IniRename(const std::string &path, std::string_view section, std::string_view name)
{
    return ChangeSection(path, section, [=](IniFile &file) { return file.Rename(section, name); });
}

} // namespace plt
