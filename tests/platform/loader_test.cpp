#include "platform/modules/loader.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "platform/text/code_page.h"
#include "support/shell.h"

namespace varnock {
namespace {

// Runs the test again in a program of its own, because a process looks for the folder only once.
TEST(InstanceFolder, IsTheLibrarysEvenIfTheHostHasChangedItsFolder) {
    const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    if (std::getenv("IS_SERVICE")) {
        ASSERT_EQ(::chdir("/"), 0);
        EXPECT_EQ(toUtf8(currentInstanceFolder()), folder + "/");
        return;
    }
    runShell("cd '" + folder +
             "' && IS_SERVICE=1 LD_LIBRARY_PATH=. ./platform_tests --gtest_filter=InstanceFolder.*");
}

}  // namespace
}  // namespace varnock
