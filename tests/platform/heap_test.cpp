#include "platform/memory/heap.h"

#include <dlfcn.h>

#include <cstdlib>
#include <thread>

#include <gtest/gtest.h>

#include "platform/objects/object.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

struct Thing : CObject {};

void checkHeap(bool isModule) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] { EXPECT_EQ(CString(u"abc") + u"d", CString(u"abcd")); });
    }
    for (std::thread& thread : threads) thread.join();

    const std::string file = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "qvheapalloc.so";
    void* module = ::dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD);
    ASSERT_EQ(module != nullptr, isModule);
    if (!module) return;
    const auto& blocks = *static_cast<std::atomic<int>*>(::dlsym(module, "testBlocksInUse"));
    const int before = blocks;
    {
        const CString text(u"abc");
        const auto thing = std::make_unique<Thing>();
        EXPECT_EQ(blocks, before + 2);
    }
    EXPECT_EQ(blocks, before);
}

// Runs this test program again as a host in a folder of its own, because a process chooses its heap only
// once. The host's folder contains `module`, if given.
int runHost(const std::string& module, const std::string& expected) {
    const TempFolder folder;
    std::filesystem::copy_file("/proc/self/exe", folder.path("host"));
    const std::string libraries = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    if (!module.empty()) std::filesystem::copy_file(TEST_MODULES + module, folder.path("qvheapalloc.so"));
    const std::string command = "EXPECTED_HEAP=" + expected + " LD_LIBRARY_PATH='" + libraries + "' " +
                                folder.path("host") + " --gtest_filter=Heap.* >/dev/null";
    return std::system(command.c_str());
}

TEST(Heap, comesFromTheModuleOnlyIfThatIsCompleteAndNeedsNothing) {
    if (const char* expected = std::getenv("EXPECTED_HEAP"))
        return checkHeap(expected == std::string("module"));
    EXPECT_EQ(runHost("heap.so", "module"), 0);
    EXPECT_EQ(runHost("heap_without_expand.so", "process"), 0);
    EXPECT_EQ(runHost("heap_with_strings.so", "process"), 0);
    EXPECT_EQ(runHost("", "process"), 0);
}

}  // namespace
}  // namespace varnock
