#include "frame/folder.h"

#include "tests/fixture/component.h"

namespace
{

class FolderTest : public ComponentTest
{
};

std::string NamesOf(const std::vector<FolderEntry> &entries)
{
    std::string names;
    for (const auto &[path, name] : entries)
        names += path + " " + name + "\n";
    return names;
}

// Callers delete whole folders by these names: one too many costs somebody's files.
TEST_F(FolderTest, GivesWhatTheFolderHolds)
{
    for (const char *szPath : {"data/own/b.dat", "data/own/a.dat", "data/own/.dat", "data/own/text", "data/own/sub/x"})
        Put(szPath, "x");
    EXPECT_EQ(NamesOf(FilesLike("data/own/*.dat")), "data/own/.dat .dat\ndata/own/a.dat a.dat\ndata/own/b.dat b.dat\n");
    EXPECT_EQ(NamesOf(FoldersLike("data/own/*")), "data/own/sub sub\n");
    EXPECT_EQ(NamesOf(FoldersLike("data/own/sub/*")), "");
    EXPECT_EQ(NamesOf(FilesLike("data/nowhere/*")), "");
}

} // namespace
