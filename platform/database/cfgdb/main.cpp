// Makes and shows database files, and the files of a board's first start.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <span>
#include <string>
#include <vector>

#include "platform/database/cfgdb/board_data.h"
#include "platform/database/cfgdb/text.h"
#include "platform/database/file.h"
#include "platform/model/model.h"
#include "platform/system/system.h"

namespace
{

using Arguments = std::span<const char *const>;

int Fail(const std::string &what, uint32_t code)
{
    fprintf(stderr, "cfgdb: %s: 0x%08x\n", what.c_str(), code);
    return 1;
}

int Make(Arguments words)
{
    database::Content content;
    std::ifstream text(words[0]);
    // Set beforehand for a text file that does not open, since ReadText is not called then and
    // cannot give a reason.
    std::string error = "cannot be read";
    if (!text || !database::ReadText(text, content, error)) {
        fprintf(stderr, "cfgdb: %s: %s\n", words[0], error.c_str());
        return 1;
    }
    uint32_t ret = database::WriteFile(content, words[1]);
    return ret ? Fail(words[1], ret) : 0;
}

int Show(Arguments words)
{
    database::Content content;
    if (uint32_t ret = database::LoadFile(words[0], true, content))
        return Fail(words[0], ret);
    database::WriteText(content, std::cout, words.size() > 1 ? words[1] : "");
    return 0;
}

int Sign(Arguments words)
{
    uint32_t ret = PLT_SignFile(words[0], words[1], words.size() > 2 ? words[2] : nullptr);
    return ret ? Fail(words[0], ret) : 0;
}

int Model(Arguments words)
{
    // The last word is the folder, and the words before it are the models. The minimum of two
    // words in VERBS makes sure that there is at least one model.
    uint32_t ret = PLT_DmMakeModel(words.data(), static_cast<uint32_t>(words.size() - 1), words.back());
    return ret ? Fail(words.back(), ret) : 0;
}

// A model that is refused leaves nothing, or a start would take the folder for a new board's and give it the sample's.
int Board(Arguments words)
{
    namespace fs = std::filesystem;
    const fs::path folder = words.back();
    std::error_code failed;
    // Both this and isNew are worked out before the board is opened and files are made. Afterwards
    // the folder would no longer show what it was like, and the cleaning at the end depends on it.
    const bool isThere = fs::exists(folder, failed);
    // Catches a forgotten folder: with "board a.txt b.txt" the second model would otherwise be
    // taken for it.
    if (isThere && !fs::is_directory(folder, failed)) {
        fprintf(stderr, "cfgdb: %s is no folder; behind the models comes that of the board\n", folder.c_str());
        return 1;
    }
    const bool isNew = !isThere || fs::is_empty(folder, failed);
    char root[256] = "";
    if (PLT_BoardOpen(folder.c_str()) || QEB_GetCommonRootPath(root, sizeof root))
        return Fail(folder, PLT_ERR_ARGUMENT);
    // Tested before anything is made, so that the master database of an existing board is not
    // overwritten.
    if (fs::exists(fs::path(root) / "data/master", failed)) {
        fprintf(stderr, "cfgdb: %s has a board already, which gets another model by an upgrade\n", folder.c_str());
        return 1;
    }
    const uint32_t ret = PLT_MakeBoardData(words.data(), static_cast<uint32_t>(words.size() - 1), nullptr);
    if (!ret)
        return 0;
    // Only a folder that was missing or empty is cleared, since everything in it then comes from
    // this run. Files that were there before are left alone, and the folder itself goes only if
    // this run made it.
    if (isNew)
        for (const fs::directory_entry &made : fs::directory_iterator(folder, failed))
            fs::remove_all(made, failed);
    if (!isThere)
        fs::remove(folder, failed);
    return Fail(folder, ret);
}

// Serves both the choice of the verb and the usage text. The limits count the words behind the
// verb, and main checks them, so the functions use words[0] and, where the minimum is two,
// words[1] without a test.
constexpr struct {
    const char *name;
    size_t least, most;
    int (*run)(Arguments);
    const char *usage;
} VERBS[] = {
    {"make", 2, 2, Make, "make TEXT FILE            a database file from its text form"},
    {"show", 1, 2, Show, "show FILE [TABLE]         a database file, or one in an archive, as text"},
    {"sign", 2, 3, Sign, "sign FILE KEY [PUBLIC]    FILE.sig, with the private key in KEY, made when missing"},
    {"model", 2, SIZE_MAX, Model, "model MODEL... FOLDER     master, base_config.dat and baseinfo of a data model"},
    {"board", 2, SIZE_MAX, Board, "board MODEL... FOLDER     all that a board needs before its first start"},
};

} // namespace

// Files are named as they are on this machine, not as a board sees them.
int main(int argc, char **argv)
{
    std::vector<std::string> real;
    for (int i = 2; i < argc; ++i)
        real.push_back(argv[i]);
    std::string verb = argc > 1 ? argv[1] : "";
    // The second word of "show" is a table and must not become a path. The minimum in the loop
    // covers "show" without any words.
    size_t paths = verb == "show" ? 1 : real.size();
    for (size_t i = 0; i < std::min(paths, real.size()); ++i)
        if (!real[i].starts_with('/'))
            if (char *here = realpath(".", nullptr)) {
                // In /work, "out.dat" becomes "/work/out.dat". Only the current folder is resolved
                // and not the file, because realpath fails for files that do not exist yet, such
                // as those to be made.
                real[i] = std::string(here) + "/" + real[i];
                free(here);
            }
    // These point into the strings of real, so they are collected only when the paths are final,
    // and real must stay unchanged until the verb has run.
    std::vector<const char *> words;
    for (const std::string &word : real)
        words.push_back(word.c_str());
    // A known verb with a wrong number of words falls through to the usage text as well. That ends
    // with 2, while a verb that ran and failed gives 1.
    for (const auto &known : VERBS)
        if (verb == known.name && words.size() >= known.least && words.size() <= known.most)
            return known.run(words);
    fputs("usage:\n", stderr);
    for (const auto &known : VERBS)
        fprintf(stderr, "  cfgdb %s\n", known.usage);
    return 2;
}
