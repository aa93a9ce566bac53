/*
 * Opens one scratch file several times through openShared and checks which pairs of access and
 * sharing are granted, both within a process and across fork. The fixture derives the open flags
 * from the low bits of a mode word and passes the whole word to ShareMode::fromOpenMode, so both
 * describe the same request. Further tests check that a refused open leaves the contents alone,
 * and that a lease held on the file only delays an opener.
 */
#include "platform/files/share_locks.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <filesystem>

#include <gtest/gtest.h>

namespace varnock {
namespace {

constexpr DWORD read = 0, write = 1, readWrite = 2;
constexpr DWORD exclusive = 0x10, denyWrite = 0x20, denyRead = 0x30, denyNone = 0x40;

class ShareLocks : public testing::Test {
protected:
    ~ShareLocks() override { std::filesystem::remove(path_); }

    int opening(DWORD mode) const {
        // The sharing values start at 0x10, so the mask leaves the access alone: readWrite |
        // denyWrite is 0x22, and 0x22 & 3 is 2, which gives O_RDWR.
        const int flags = (mode & 3) == read ? O_RDONLY : (mode & 3) == write ? O_WRONLY : O_RDWR;
        const OpenedFile file = openShared(path_, flags | O_CREAT, ShareMode::fromOpenMode(mode));
        if (file.descriptor >= 0) close(file.descriptor);
        return file.error;
    }

    const std::string path_ = testing::TempDir() + "share_locks_" + std::to_string(getpid());
};

TEST_F(ShareLocks, grantWhatNobodyDenies) {
    struct Case {
        DWORD first;
        DWORD second;
        bool granted;
    };
    // A refusal can come from either side. In read | denyNone then readWrite | exclusive, the
    // first denies nothing, but the second denies the reading that already goes on.
    const Case cases[] = {
        {read | denyWrite, read | denyWrite, true},
        {read | denyWrite, readWrite | denyNone, false},
        {read | denyWrite, read | denyNone, true},
        {read | denyNone, readWrite | denyWrite, true},
        {readWrite | denyWrite, read | denyNone, true},
        {readWrite | denyWrite, read | denyWrite, false},
        {readWrite | denyWrite, readWrite | denyWrite, false},
        {readWrite | exclusive, read | denyNone, false},
        {read | denyNone, readWrite | exclusive, false},
        {write | denyRead, write | denyNone, true},
        {write | denyRead, read | denyNone, false},
        {readWrite, readWrite, true},
    };
    // Creates the file, because the first open in the loop passes no O_CREAT.
    ASSERT_EQ(opening(readWrite), 0);
    for (const Case& each : cases) {
        const OpenedFile first = openShared(path_, O_RDWR, ShareMode::fromOpenMode(each.first));
        ASSERT_EQ(first.error, 0);
        const int expected = each.granted ? 0 : EAGAIN;
        EXPECT_EQ(opening(each.second), expected) << std::hex << each.first << " then " << each.second;

        const pid_t child = fork();
        // _exit skips the fixture's destructor, which would remove the file while the parent still
        // uses it.
        if (child == 0) _exit(opening(each.second) == expected ? 0 : 1);
        int status = 1;
        // The child inherited a copy of the first descriptor, so it must have ended before the
        // close below can really end that opening.
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << "in another process: " << std::hex << each.first << " then " << each.second;

        close(first.descriptor);
        EXPECT_EQ(opening(each.second), 0) << "after the first file was closed";
    }
}

TEST_F(ShareLocks, truncateOnlyWhenGranted) {
    const OpenedFile first =
        openShared(path_, O_RDWR | O_CREAT, ShareMode::fromOpenMode(readWrite | denyWrite));
    ASSERT_EQ(::write(first.descriptor, "text", 4), 4);
    // The first opening denies writing. A plain open with O_TRUNC would have emptied the file
    // before any lock was checked.
    EXPECT_EQ(openShared(path_, O_RDWR | O_TRUNC, ShareMode::fromOpenMode(readWrite)).error, EAGAIN);
    EXPECT_EQ(std::filesystem::file_size(path_), 4u);
    close(first.descriptor);
    const OpenedFile second = openShared(path_, O_RDWR | O_TRUNC, ShareMode::fromOpenMode(readWrite));
    EXPECT_EQ(std::filesystem::file_size(path_), 0u);
    close(second.descriptor);
}

TEST_F(ShareLocks, waitForAFileServerThatHasLeasedTheFile) {
    // Static, so that the handler, a lambda without captures, can reach it.
    static int leased;
    leased = open(path_.c_str(), O_RDWR | O_CREAT, 0600);
    struct sigaction former, givingWay{};  // without SA_RESTART, so the signal interrupts the wait
    givingWay.sa_handler = [](int) { fcntl(leased, F_SETLEASE, F_UNLCK); };
    sigaction(SIGIO, &givingWay, &former);
    bool isLeased = true;
    for (const DWORD mode : {read, readWrite}) {
        // The handler gives up the lease, so each pass has to take it again.
        isLeased &= fcntl(leased, F_SETLEASE, F_WRLCK) == 0;
        EXPECT_EQ(opening(mode), 0);
    }
    sigaction(SIGIO, &former, nullptr);
    close(leased);
    if (!isLeased) GTEST_SKIP() << "this file system knows no leases";
}

}  // namespace
}  // namespace varnock
