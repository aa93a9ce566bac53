/*
 * Checks that an output file takes over the permissions of the input file checked before it, and
 * what happens if either is missing.
 */
#include "foundation/files/file_access_check.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

TEST(FileAccessCheck, givesTheNewFileTheRightsOfTheOld) {
    const TempFolder folder;
    const CString old = folder.write("old", "1"), fresh = folder.write("new", "2");
    const auto mode = [&](const char* name) {
        struct stat status;
        return ::stat(folder.path(name).c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
    };
    ::chmod(folder.path("old").c_str(), 0640);
    ::chmod(folder.path("new").c_str(), 0600);
    CZFileAccessCheck check;
    // No input file is known yet, so the output keeps its 0600.
    EXPECT_EQ(check.checkOutputFile(fresh), errors::none);
    EXPECT_EQ(mode("new"), 0600u);
    EXPECT_EQ(check.checkInputFile(old), errors::none);
    EXPECT_EQ(check.checkOutputFile(fresh), errors::none);
    EXPECT_EQ(mode("new"), 0640u);

    EXPECT_EQ(check.checkOutputFile(folder.text("none")), errors::fileNotFound);
    // A failed check also forgets the previous input file. Without one there are no rights to pass
    // on, so the same missing output file is no error any more.
    EXPECT_EQ(check.checkInputFile(folder.text("none")), errors::fileNotFound);
    EXPECT_EQ(check.checkOutputFile(folder.text("none")), errors::none);
}

}  // namespace varnock
