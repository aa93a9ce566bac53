/*
 * Checks how ReplacementFile puts new content in the place of a target: create, then write, then
 * replaceTarget, each returning an errno value or 0. Ordinary files are replaced by a new file
 * that takes over owner and permissions, or overwritten in place if their folder allows no new
 * one. Devices, pipes and open descriptors are written into directly. The fixture counts the
 * folder's entries to notice temporary files left behind.
 */
#include "platform/files/replacement_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/files/share_locks.h"
#include "platform/threads/job_cancel.h"
#include "support/file_size_limit.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

class Replacement : public testing::Test {
protected:
    TempFolder folder;

    // Replaces `target` by a file with `content` and returns an errno value.
    static int put(const std::string& target, std::string_view content) {
        ReplacementFile file;
        int error = file.create(target);
        if (!error) error = file.write(content.data(), content.size());
        return error ? error : file.replaceTarget();
    }
    struct stat statusOf(const char* name) const {
        // Zeroed first, so a file that doesn't exist gives zeros instead of stray values.
        struct stat status {};
        ::stat(folder.path(name).c_str(), &status);
        return status;
    }
    std::ptrdiff_t countFiles() const {
        return std::distance(std::filesystem::directory_iterator(folder.path()), {});
    }
};

TEST_F(Replacement, KeepsPermissionsAndLinks) {
    folder.write("old", "old");
    ::chmod(folder.path("old").c_str(), 0640);
    const bool isRoot = ::geteuid() == 0;
    // Only root may give a file away. Other users skip this step, and the later comparison of
    // owners then covers their own.
    ASSERT_TRUE(!isRoot || ::chown(folder.path("old").c_str(), 65534, 65533) == 0);
    const struct stat before = statusOf("old");
    // The second name shows that the target is replaced rather than overwritten: it keeps the old
    // inode and so must still read "old" afterwards.
    std::filesystem::create_hard_link(folder.path("old"), folder.path("second"));
    std::filesystem::create_symlink("old", folder.path("link"));
    // This link points to a file that doesn't exist yet; writing through it must create that file
    // and keep the link.
    std::filesystem::create_symlink("fresh", folder.path("to come"));

    EXPECT_EQ(put(folder.path("link"), "new"), 0);
    EXPECT_EQ(put(folder.path("to come"), "fresh"), 0);
    EXPECT_TRUE(std::filesystem::is_symlink(folder.path("link")));
    EXPECT_EQ(folder.read("old"), "new");
    EXPECT_EQ(folder.read("second"), "old");
    EXPECT_EQ(folder.read("fresh"), "fresh");
    ReplacementFile late;
    EXPECT_EQ(late.create(folder.path("old")), 0);
    // The owner and permissions must have been taken over by create, because the target is gone
    // when replaceTarget runs.
    std::filesystem::remove(folder.path("old"));
    EXPECT_EQ(late.replaceTarget(), 0) << "the older file was deleted meanwhile";
    EXPECT_EQ(statusOf("old").st_mode, before.st_mode);
    EXPECT_EQ(statusOf("old").st_uid, before.st_uid);
    EXPECT_EQ(statusOf("old").st_gid, before.st_gid);
    EXPECT_EQ(put(folder.path(), ""), EISDIR);
    EXPECT_EQ(put(folder.path("none/new"), ""), ENOENT);
    // The entries are old, second, link, to come and fresh.
    EXPECT_EQ(countFiles(), 5);
}

TEST_F(Replacement, RespectsThePermissionsAndLocksOfTheFile) {
    // Root ignores file permissions, so the test acts as another user where it can. Whether it is
    // root is determined once, as the effective user changes later. Only the effective user is
    // switched, which lets becomeUser(0) switch back.
    const auto becomeUser = [isRoot = ::geteuid() == 0](uid_t user) {
        ASSERT_TRUE(!isRoot || ::seteuid(user) == 0);
    };
    folder.write("open", std::string(5000, 'a'));
    folder.write("protected", "old");
    ::chmod(folder.path("open").c_str(), 0666);
    ::chmod(folder.path("protected").c_str(), 0444);
    const ino_t file = statusOf("open").st_ino;
    for (const mode_t rights : {0777, 0555}) {
        ::chmod(folder.path().c_str(), rights);
        becomeUser(65534);
        // In a folder with rights 0777 a rename would succeed, but the file's own write protection
        // must still be respected.
        EXPECT_EQ(put(folder.path("protected"), "new"), EACCES);
        if (rights == 0555) {
            // As long as a reader holds the file under a share lock, overwriting must fail and
            // leave all 5000 bytes intact.
            const OpenedFile reader = openShared(folder.path("open"), O_RDONLY, {});
            EXPECT_EQ(put(folder.path("open"), "new"), EAGAIN);
            EXPECT_EQ(folder.read("open"), std::string(5000, 'a'));
            ::close(reader.descriptor);
            EXPECT_EQ(put(folder.path("open"), "new"), 0);
            EXPECT_EQ(put(folder.path("another"), "new"), EACCES);
            // The new file is complete, but the target can't grow to its length, as on a full disk.
            const std::string longer(5000, 'b');
            ReplacementFile late;
            // The limit is set only after the write. The target holds the 3 bytes of "new" and
            // would have to grow to 5000, past the limit of 4000, so replaceTarget must fail and
            // keep "new", which is read below.
            EXPECT_EQ(late.create(folder.path("open")), 0);
            EXPECT_EQ(late.write(longer.data(), longer.size()), 0);
            const FileSizeLimit fullDisk(4000);
            EXPECT_EQ(late.replaceTarget(), EFBIG);
        }
        becomeUser(0);
    }
    ::chmod(folder.path().c_str(), 0755);
    EXPECT_EQ(folder.read("protected"), "old");
    EXPECT_EQ(folder.read("open"), "new");
    EXPECT_EQ(statusOf("open").st_ino, file)
        << "the file must be overwritten if the folder allows no new one";
    EXPECT_EQ(countFiles(), 2);
}

TEST_F(Replacement, WorksWhereLinksAreForbidden) {
    folder.write("old", "old");
    // A filter of system calls can't be removed again, so it is installed in a child process.
    const pid_t child = ::fork();
    if (child == 0) {
        // Loads the number of the system call. If it is linkat, the next line answers EACCES;
        // otherwise the jump skips that line and the call is allowed.
        sock_filter refuseLinks[] = {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_linkat, 0, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EACCES),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        };
        const sock_fprog program{std::size(refuseLinks), refuseLinks};
        ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        // Exit code 2 means that the filter was refused. It can't be confused with a failed put,
        // because || yields only 0 or 1. _exit skips the clean-up that belongs to the parent.
        if (::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0) ::_exit(2);
        ::_exit(put(folder.path("old"), "new") || put(folder.path("fresh"), "fresh"));
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == 2) GTEST_SKIP() << "Filters of system calls are refused.";
    EXPECT_EQ(status, 0);
    EXPECT_EQ(folder.read("old"), "new");
    EXPECT_EQ(folder.read("fresh"), "fresh");
    EXPECT_EQ(countFiles(), 2);
}

TEST_F(Replacement, AppendsToAnOpenStream) {
    folder.write("out", "before|");
    const std::string path = folder.path("out");
    // Both descriptors are opened before the permissions are taken away, so writing has to use the
    // descriptor itself rather than open the file again by its name.
    const int stream = ::open(path.c_str(), O_WRONLY | O_APPEND), input = ::open(path.c_str(), O_RDONLY);
    std::filesystem::create_symlink("/dev/fd/" + std::to_string(stream), folder.path("link"));
    ::chmod(path.c_str(), 0);
    EXPECT_EQ(put("/proc/self/fd/" + std::to_string(stream), "new|"), 0);
    EXPECT_EQ(put(folder.path("link"), "more|"), 0);
    EXPECT_EQ(put("/dev/fd/" + std::to_string(input), "lost"), EACCES);
    EXPECT_EQ(::write(stream, "after", 5), 5);
    ::chmod(path.c_str(), 0600);
    EXPECT_EQ(folder.read("out"), "before|new|more|after");
    ::close(stream);
    ::close(input);
}

TEST_F(Replacement, WritesIntoDevicesAndPipes) {
    EXPECT_EQ(put("/dev/null", "new"), 0);
    EXPECT_EQ(put("/dev/full", "new"), ENOSPC);
    // The device must not have been replaced by an ordinary file.
    EXPECT_TRUE(std::filesystem::is_character_file("/dev/full"));

    // The content is larger than a pipe's usual buffer of 64 KiB, so the writer has to wait for
    // its reader.
    const std::string pipe = folder.path("pipe"), sent(300'000, 'a');
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(put(pipe, "new"), ENXIO) << "a pipe without a reader can't be written";
    // The first reader takes everything. The second closes the pipe after its first 10 or more
    // bytes, and the writer must then report EPIPE instead of being ended by SIGPIPE.
    for (const std::size_t wanted : {sent.size(), std::size_t{10}}) {
        // Without O_NONBLOCK, opening would wait for a writer that doesn't exist yet. The thread
        // clears the flag again.
        const int reader = ::open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
        std::string got;
        std::thread reading([&] {
            ::fcntl(reader, F_SETFL, 0);
            char piece[4096];
            while (got.size() < wanted) {
                // Gives 0 until the writer has opened the pipe, so the loop tries again.
                const ssize_t count = ::read(reader, piece, sizeof piece);
                if (count > 0) got.append(piece, static_cast<std::size_t>(count));
            }
            ::close(reader);
        });
        EXPECT_EQ(put(pipe, sent), wanted == sent.size() ? 0 : EPIPE);
        reading.join();
        EXPECT_EQ(got, sent.substr(0, got.size()));
    }
    EXPECT_TRUE(std::filesystem::is_fifo(pipe));

    // Opened for both directions, the pipe has a reader that never reads. Writing starts, fills
    // the buffer and hangs until the job is cancelled.
    const int hanging = ::open(pipe.c_str(), O_RDWR);
    for (const std::string& name : {pipe, "/dev/fd/" + std::to_string(hanging)}) {
        JobCancel cancel;
        const JobScope job(cancel);
        const std::jthread user([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            cancel.request();
        });
        EXPECT_EQ(put(name, sent), ECANCELED);
    }
    ::close(hanging);
}

}  // namespace
}  // namespace varnock
