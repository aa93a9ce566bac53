#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <sstream>

#include "platform/files/memory_file.h"
#include "platform/files/network_mounts.h"
#include "platform/files/own_shares.h"
#include "platform/files/replacement_file.h"
#include "platform/storage/storage.h"
#include "platform/threads/sync.h"
#include "support/temp_folder.h"

namespace varnock {

namespace {

using Cause = CFileException::Cause;

std::string contentOf(CFile& file) {
    file.seek(0, CFile::Origin::begin);
    std::string content(file.length(), ' ');
    EXPECT_EQ(file.read(content.data(), static_cast<std::uint32_t>(content.size())), content.size());
    return content;
}

// Edits the file and checks its position and length, which behave alike in every kind of file.
void editFile(CFile& file) {
    file.write("abcdef", 6);
    EXPECT_EQ(file.seek(-4, CFile::Origin::end), 2u);
    file.write("XY", 2);
    file.setLength(3);
    EXPECT_EQ(file.position(), 3u);
    EXPECT_THROW(file.seek(-4, CFile::Origin::current), CFileException);
    EXPECT_THROW(file.seek(0xFFFFFFFFll, CFile::Origin::begin), CFileException);
    EXPECT_EQ(file.position(), 3u) << "a seek that fails must not move the position";
    file.seek(2, CFile::Origin::current);
    file.write("z", 1);
    EXPECT_EQ(contentOf(file), std::string("abX\0\0z", 6));
}

}  // namespace

TEST(NetworkMounts, GiveFilesTheNamesThatOtherComputersUse) {
    std::istringstream table(R"(22 1 8:1 / / rw shared:1 - ext4 /dev/sda1 rw
30 22 0:50 / /mnt/my\040docs rw,noatime shared:2 master:3 - cifs //Server/Docs rw
31 22 0:51 /a /mnt/part rw - smb3 \134\134server\134all rw
32 22 0:52 / /mnt/exports rw - nfs4 host:/srv/exports rw
33 30 8:2 / /mnt/my\040docs/disk rw - ext4 /dev/sdb1 rw
)");
    const NetworkMounts mounts(table);
    const std::pair<const char*, const char*> names[] = {
        {"/mnt/my docs/dir/a.rpt", "//Server/Docs/dir/a.rpt"},
        {"/mnt/part/a.rpt", "//server/all/a/a.rpt"},
        {"/mnt/exports", "//host/srv/exports"},
    };
    for (const auto& [path, name] : names) {
        EXPECT_EQ(mounts.networkName(path), name);
        EXPECT_EQ(mounts.mountedPath(name), path);
    }
    EXPECT_EQ(mounts.mountedPath("//SERVER/docs/a.rpt"), "/mnt/my docs/a.rpt");
    for (const char* local : {"/mnt/my docs/disk/a.rpt", "/mnt/my docs2/a.rpt", "/a.rpt"}) {
        EXPECT_EQ(mounts.networkName(local), "");
    }
    EXPECT_EQ(mounts.mountedPath("//server/docs2/a.rpt"), "");
}

TEST(OwnShares, GiveLocalFilesTheNamesThatOtherComputersUse) {
    std::istringstream settings(R"([global]
   workgroup = OFFICE
[hidden$]
   path = /srv
; path = /nowhere
[printers]
   path = /srv/spool
[homes]
   path = /srv/%U
[Docs]
   comment = Everybody's
   Path = /srv/data/
)");
    const OwnShares shares(settings, "pc1");
    EXPECT_EQ(shares.makeSharePath("/srv/data/reports/a.rpt"), "//pc1/Docs/reports/a.rpt");
    EXPECT_EQ(shares.localPath("//PC1/docs/reports/a.rpt"), "/srv/data/reports/a.rpt");
    for (const char* local : {"/srv/database/a.rpt", "/srv/spool/a", "/a.rpt"}) {
        EXPECT_EQ(shares.makeSharePath(local), local);
    }
    EXPECT_EQ(shares.localPath("//pc2/docs/a.rpt"), "");
}

TEST(Files, AreEditedAlikeOnDiskAndInMemory) {
    const TempFolder folder;
    CFile disk;
    ASSERT_EQ(disk.open(folder.text("a"), CFile::modeCreate | CFile::modeReadWrite), Cause::none);
    editFile(disk);
    CMemFile memory;
    editFile(memory);
    CSharedFile shared;
    editFile(shared);
    EXPECT_EQ(shared.detach()->bytes().size(), 6u);
}

TEST(Files, OpenAsTheirModeSays) {
    struct Case {
        DWORD mode;
        const char* before;
        Cause cause;
        const char* after;
    };
    const Case cases[] = {
        {CFile::modeRead, nullptr, Cause::fileNotFound, ""},
        {CFile::modeRead, "old", Cause::none, "old"},
        {CFile::modeReadWrite | CFile::modeCreate, nullptr, Cause::none, ""},
        {CFile::modeReadWrite | CFile::modeCreate, "old", Cause::none, ""},
        {CFile::modeRead | CFile::modeCreate, "old", Cause::none, ""},
        {CFile::modeReadWrite | CFile::modeCreate | CFile::modeNoTruncate, "old", Cause::none, "old"},
    };
    for (const Case& each : cases) {
        const TempFolder folder;
        if (each.before) folder.write("a", each.before);
        CFile file;
        EXPECT_EQ(file.open(folder.text("a"), each.mode), each.cause) << each.mode;
        EXPECT_EQ(folder.read("a"), each.after) << each.mode;
    }
}

// The library's files mustn't take the numbers of standard streams that the host has closed but still writes
// to, nor stay open in programs that the host starts.
TEST(Files, StayOutOfReachOfTheHostAndItsPrograms) {
    const TempFolder folder;
    const pid_t child = ::fork();
    if (child == 0) {
        constexpr int most = 64;
        for (int descriptor = 0; descriptor < most; ++descriptor) ::close(descriptor);
        const CEvent event;
        CFile file;
        ReplacementFile other;
        CountedPtr<IStorage> storage;
        constexpr DWORD mode = CFile::modeCreate | CFile::modeReadWrite;
        bool isSound = file.open(folder.text("a"), mode) == Cause::none &&
                       other.create(folder.path("b")) == 0 &&
                       StgCreateDocfile(folder.text("c"), mode, storage.out()) == S_OK;
        for (int descriptor = 0; descriptor < most; ++descriptor) {
            const int flags = ::fcntl(descriptor, F_GETFD);
            isSound &= flags == -1 || (descriptor > STDERR_FILENO && (flags & FD_CLOEXEC));
        }
        ::_exit(isSound ? 0 : 1);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

}  // namespace varnock
