#include "foundation/files/shell_folders.h"

#include <gtest/gtest.h>

#include "support/changed_variable.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

TEST(ShellFolders, areTheUsersOwn) {
    const TempFolder home;
    const ChangedVariable usersFolder("HOME", home.path());
    const ChangedVariable usersSettings("XDG_CONFIG_HOME", std::nullopt);
    std::filesystem::create_directories(home.path(".config"));
    std::filesystem::create_directories(home.path("Papiere"));
    home.write(".config/user-dirs.dirs",
               "# comment\nXDG_DOCUMENTS_DIR=\"$HOME/Papiere\"\nXDG_DESKTOP_DIR=\"\n");
    CString path;
    EXPECT_TRUE(getSpecialFolderPath(shellFolder::documents, path));
    EXPECT_EQ(path, home.text("Papiere"));
    EXPECT_TRUE(specialFolderExists(shellFolder::documents));
    EXPECT_TRUE(getSpecialFolderPath(shellFolder::desktop, path));
    EXPECT_EQ(path, home.text("Desktop"));
    EXPECT_FALSE(specialFolderExists(shellFolder::desktop));
    EXPECT_FALSE(getSpecialFolderPath(0x24, path));
}

}  // namespace varnock
