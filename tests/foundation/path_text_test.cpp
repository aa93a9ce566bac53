#include "foundation/files/path_text.h"

#include <gtest/gtest.h>

#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

TEST(PathText, SplitsAPathIntoItsParts) {
    const PathParts parts = splitPath(u"C:\\data/a.b.rpt");
    EXPECT_EQ(parts.found, 0x1E);
    EXPECT_EQ(parts.drive, u"C:");
    EXPECT_EQ(parts.folder, u"\\data/");
    EXPECT_EQ(parts.name, u"a.b");
    EXPECT_EQ(parts.extension, u".rpt");
    EXPECT_EQ(splitPath(u"/x.y/*").found, path_part::folder | path_part::name | path_part::wildcards);
    EXPECT_EQ(splitPath(u"").found, 0);

    CString path(u"/a/b.c"), drive, folder, name;
    EXPECT_EQ(splitPathToStrings(path, drive, folder, name, path), 0x0E);
    EXPECT_EQ(path, u".c");
}

TEST(PathText, OneFileHasOneName) {
    const TempFolder folder;
    const CString lower = folder.write("a.rpt", ""), upper = folder.text("A.rpt");
    EXPECT_TRUE(compareFileNames(lower, folder.text("x/../a.rpt")));
    EXPECT_FALSE(compareFileNames(lower, upper));
    EXPECT_TRUE(compareFileNames(upper, folder.text("./A.rpt")));
    std::filesystem::create_symlink("a.rpt", folder.path("link"));
    EXPECT_TRUE(compareFileNames(lower, folder.text("link")));
    std::filesystem::create_hard_link(folder.path("a.rpt"), folder.path("b.rpt"));
    EXPECT_FALSE(compareFileNames(lower, folder.text("b.rpt")));
}

}  // namespace varnock
