// Damaged compound files, and saves that are interrupted.
#include <sys/ptrace.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>

#include <gtest/gtest.h>

#include "support/compound_files.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

// Writes a storage, and short and long streams, which a file keeps in sectors of different sizes.
void fill(IStorage& root, char letter) {
    ASSERT_EQ(writeStream(root, u"short", std::string(200, letter)), S_OK);
    ASSERT_EQ(writeStream(root, u"long", std::string(9000, letter)), S_OK);
    CountedPtr<IStorage> inner;
    ASSERT_EQ(root.CreateStorage(u"inner", ownReadWrite | stgm::create, inner.out()), S_OK);
    ASSERT_EQ(writeStream(*inner, u"text", std::string(70, letter)), S_OK);
}

// Must mirror what fill writes. A storage appears as a path that ends in a slash, with empty
// content.
Contents filledWith(char letter) {
    return {{"short", std::string(200, letter)},
            {"long", std::string(9000, letter)},
            {"inner/", {}},
            {"inner/text", std::string(70, letter)}};
}

class DamagedStorage : public testing::Test {
protected:
    DamagedStorage() {
        CountedPtr<IStorage> root;
        EXPECT_EQ(StgCreateDocfile(path, ownReadWrite, root.out()), S_OK);
        fill(*root, 'a');
    }

    // If the file can't be opened, the failure is recorded and the result is empty, so a
    // comparison with filledWith fails instead of using a null root.
    Contents contentsOfFile() const {
        CountedPtr<IStorage> root;
        EXPECT_EQ(StgOpenStorage(path, ownRead, root.out()), S_OK);
        return root ? contentsOf(*root) : Contents();
    }

    const TempFolder folder;
    const CString path = folder.text("file.rpt");
};

// Opens the bytes, reads everything, and saves what could be read.
void use(std::string_view bytes) {
    const auto* first = reinterpret_cast<const BYTE*>(bytes.data());
    const CountedPtr<ILockBytes> memory = createMemoryLockBytes({first, first + bytes.size()});
    CountedPtr<IStorage> root;
    // A refusal is a proper answer to damaged bytes. From here on the calls only have to return,
    // whatever their results.
    if (failed(StgOpenStorageOnILockBytes(memory.get(), ownReadWrite, root.out()))) return;
    Contents contents;
    readContents(*root, contents);
    // A damaged length or a chain of sectors that runs in a circle could yield more bytes than the
    // whole file has.
    for (const auto& [name, content] : contents) EXPECT_LE(content.size(), bytes.size()) << name;
    writeStream(*root, u"more", "text");
    root->Commit(commitDefault);
}

TEST_F(DamagedStorage, GivesAnErrorOrASoundResult) {
    const std::string good = folder.read("file.rpt");
    // 61 doesn't divide the sector sizes, so the cuts fall at changing offsets within sectors as
    // well as between them.
    for (std::size_t length = 0; length < good.size(); length += 61) use(good.substr(0, length));
    // The fixed seed makes a failing alteration come back in the next run.
    std::minstd_rand numbers(3);
    constexpr BYTE values[] = {0x00, 0x01, 0x7F, 0xFE, 0xFF};
    for (std::size_t place = 0; place < good.size(); ++place) {
        // Skips the contents of streams, because they don't affect the structure of the file.
        if (good[place] == 'a') continue;
        std::string altered = good;
        altered[place] = static_cast<char>(values[numbers() % std::size(values)]);
        if (altered != good) use(altered);
    }
    for (int round = 0; round < 500; ++round) {
        std::string altered = good;
        for (int change = 0; change < 8; ++change) {
            // Replaces whole numbers, which the file has at multiples of four bytes.
            const std::size_t place = numbers() % (good.size() / 4) * 4;
            // Two draws in three give a number from 0 to 39, which is far more likely to be in
            // range for a file this small than a random 32-bit value.
            const DWORD value = numbers() % 3 ? numbers() % 40 : 0xFFFFFFFE;
            std::memcpy(altered.data() + place, &value, sizeof value);
        }
        use(altered);
    }
}

TEST_F(DamagedStorage, ASaveThatIsKilledLeavesAWholeFile) {
    int killed = 0;
    bool sawNew = false;
    // Odd stops are entries to system calls. Nothing changes on disk between the exit from one
    // call and the entry to the next, so every second stop can be left out.
    for (int step = 1;; step += 2) {
        const pid_t child = ::fork();
        if (child == 0) {
            CountedPtr<IStorage> root;
            if (failed(StgOpenStorage(path, ownReadWrite | stgm::transacted, root.out()))) _exit(2);
            fill(*root, 'b');
            // Tracing starts after the fill, so the counted stops belong to the commit and to the
            // exit that follows it.
            if (::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) _exit(3);
            ::raise(SIGSTOP);
            _exit(succeeded(root->Commit(commitDefault)) ? 0 : 1);
        }
        // The child stops before and after each system call, so all states of the disk are seen.
        int status = 0;
        ASSERT_EQ(::waitpid(child, &status, 0), child);
        for (int stop = 0; stop < step && WIFSTOPPED(status); ++stop) {
            // The last argument is the signal to deliver. Passing none drops the SIGSTOP, so the
            // child runs on.
            ASSERT_EQ(::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr), 0);
            ASSERT_EQ(::waitpid(child, &status, 0), child);
        }
        // The child ended before it reached this stop, so its whole commit has been walked
        // through. Status 0 means that the commit succeeded.
        if (!WIFSTOPPED(status)) {
            EXPECT_EQ(status, 0);
            break;
        }
        ::kill(child, SIGKILL);
        // Waits until the child is gone, so that it no longer holds the file when contentsOfFile
        // opens it.
        ASSERT_EQ(::waitpid(child, &status, 0), child);
        ++killed;
        const Contents contents = contentsOfFile();
        // Each child starts from the file that the earlier ones left. Once the new contents have
        // arrived, the old ones can't come back, and a mixture matches neither.
        sawNew = sawNew || contents == filledWith('b');
        ASSERT_EQ(contents, filledWith(sawNew ? 'b' : 'a')) << "killed at stop " << step;
    }
    EXPECT_TRUE(sawNew);
    // Guards against a run in which the child was hardly ever stopped and the loop proved nothing.
    EXPECT_GT(killed, 10);
    EXPECT_EQ(contentsOfFile(), filledWith('b'));
}

TEST_F(DamagedStorage, AFullDiskLeavesTheOldFile) {
    // A write beyond the size limit raises SIGXFSZ, which would end the process. When the signal
    // is ignored, the write fails with an error instead.
    const auto oldHandler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit unlimited{};
    ::getrlimit(RLIMIT_FSIZE, &unlimited);
    CountedPtr<IStorage> root;
    ASSERT_EQ(StgOpenStorage(path, ownReadWrite | stgm::transacted, root.out()), S_OK);
    fill(*root, 'b');
    // Starts as a failure so that the loop is entered. The check at the top of the loop then looks
    // at the result of the previous pass.
    HRESULT result = STG_E_MEDIUMFULL;
    for (rlim_t room = 0; failed(result); room += 512) {
        EXPECT_EQ(result, STG_E_MEDIUMFULL);
        // Only the soft limit is lowered. The hard limit stays, so the old value can be restored
        // after the commit.
        const rlimit limited{room, unlimited.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limited);
        result = root->Commit(commitDefault);
        ::setrlimit(RLIMIT_FSIZE, &unlimited);
        // A failed commit must leave the open transaction with its changes, while the file, read
        // after the root is released, still has the old contents.
        EXPECT_EQ(contentsOf(*root), filledWith('b'));
        root.reset();
        ASSERT_EQ(contentsOfFile(), filledWith(failed(result) ? 'a' : 'b')) << room;
        ASSERT_EQ(StgOpenStorage(path, ownReadWrite | stgm::transacted, root.out()), S_OK);
        fill(*root, 'b');
    }
    std::signal(SIGXFSZ, oldHandler);
}

}  // namespace
}  // namespace varnock
