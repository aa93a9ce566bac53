/*
 * Checks files on disk, in memory and in compound storages, together with temporary files, path
 * building and the current folder of a thread. Operations report failure through the error number
 * they return, and some tests also look at the detail kept in the current error. The tests of the
 * Files fixture each get a temporary folder of their own, so they can use simple names such as "a"
 * again.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>

#include "foundation/buffers/file_owner.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/current_directory.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/memory_files.h"
#include "foundation/files/named_files.h"
#include "foundation/files/path_text.h"
#include "foundation/files/stream_file.h"
#include "support/changed_variable.h"
#include "support/compound_files.h"
#include "support/file_size_limit.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

namespace {

// Exclusive sharing is what makes a second open of the same file fail with
// errors::sharingViolation.
constexpr DWORD newFile = CFile::modeCreate | CFile::modeReadWrite | CFile::shareExclusive;

struct Files : testing::Test {
    TempFolder folder;
};

// The structure starts zeroed, so a file that can't be examined gives 0 instead of random bits.
mode_t permissions(const CString& path) {
    struct stat status {};
    ::stat(nativePath(path).c_str(), &status);
    return status.st_mode & 0777;
}

}  // namespace

TEST_F(Files, AnswerErrorNumbers) {
    CZFile file;
    std::uint32_t count;
    char byte;
    EXPECT_EQ(file.getLength(), unknownPosition);
    EXPECT_EQ(file.write("a", 1), errors::invalidFileHandle);
    // A missing file, a missing folder and a folder in place of a file each have their own error.
    EXPECT_EQ(file.open(folder.text("a"), CFile::modeRead), errors::fileNotFound);
    EXPECT_EQ(file.open(folder.text("none/a"), CFile::modeRead), errors::invalidDirectory);
    EXPECT_EQ(file.open(folder.text(), CFile::modeRead), errors::accessDenied);

    ASSERT_EQ(file.open(folder.text("a"), newFile), errors::none);
    EXPECT_EQ(file.write("abc", 3), errors::none);
    // The position is at the end after writing. Reading nothing succeeds there, while reading one
    // byte is an error, unlike the short reads of CZFileBuffer.
    EXPECT_EQ(file.read(&byte, 0, count), errors::none);
    EXPECT_EQ(file.read(&byte, 1, count), errors::endOfFile);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(file.seek(-4, CFile::Origin::end, count), errors::badSeek);
    std::unique_ptr<CZFileBase> second;
    EXPECT_EQ(file.duplicate(second, 0), errors::sharingViolation);
    EXPECT_EQ(second, nullptr);

    CZMemoryFile fixed;
    // A growth of 0 fixes the size at 2 bytes, so the third byte has no room.
    fixed.attach(std::vector<BYTE>(2), 0);
    EXPECT_EQ(fixed.write("abc", 3), errors::memoryFull);
    EXPECT_EQ(fixed.duplicate(second, 0), errors::notImplemented);
}

TEST_F(Files, CanBeTemporary) {
    CZFile beside, elsewhere, prefixed;
    // The file is created in the folder of the given path, under a new name and readable only by
    // its owner.
    ASSERT_EQ(beside.createTempFile(folder.text("report.rpt"), newFile), errors::none);
    EXPECT_TRUE(beside.name().view().starts_with((folder.text("~zpt{")).view())) << narrow(beside.name());
    EXPECT_EQ(permissions(beside.name()), 0600u);
    CZFile other;
    EXPECT_EQ(other.open(beside.name(), CFile::modeRead), errors::sharingViolation);

    // If that folder doesn't exist, the file is created in another place and the call still
    // succeeds.
    ASSERT_EQ(elsewhere.createTempFile(folder.text("none/report.rpt"), newFile), errors::none);
    EXPECT_TRUE(fileExists(elsewhere.name()));
    EXPECT_EQ(safeRemoveFile(elsewhere.name()), errors::none);
    EXPECT_EQ(safeRemoveFile(elsewhere.name()), errors::fileNotFound);
    // Only the first three characters of the prefix are used: "abcd" becomes "~abc{".
    ASSERT_EQ(prefixed.createTempFile(folder.text(""), newFile, u"abcd"), errors::none);
    EXPECT_TRUE(prefixed.name().view().starts_with((folder.text("~abc{")).view()));
}

TEST_F(Files, WithoutANameLeaveNothingBehind) {
    // Must be set before the file is created. The temporary folder is then the test's own, where a
    // leftover name would show.
    const ChangedVariable forFiles("TMPDIR", folder.path());
    CZFile file;
    ASSERT_EQ(file.createUnnamedFile(), errors::none);
    ASSERT_EQ(file.write("abc", 3), errors::none);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    std::unique_ptr<CZFileBase> second;
    // The copy can be made although there is no name to open. It starts at position 0, while the
    // original stands at 3.
    ASSERT_EQ(file.duplicate(second, 0), errors::none);
    EXPECT_EQ(second->getLength(), 3u);
    EXPECT_EQ(second->getPosition(), 0u);
}

TEST_F(Files, SayWhereTheDiskIsFull) {
    CZFile named, unnamed;
    ASSERT_EQ(named.open(folder.text("a"), newFile), errors::none);
    ASSERT_EQ(unnamed.createUnnamedFile(), errors::none);
    // Set after both files are open, so that only the writes fail: 3 bytes exceed the limit of 2.
    // For an unnamed file the message speaks of the temporary folder, as there is no name to show.
    const FileSizeLimit limit(2);
    EXPECT_EQ(named.write("abc", 3), errors::diskFull);
    EXPECT_EQ(getCurrentError()->detail(), u"There is no space left for \"" + folder.text("a") + u"\".");
    EXPECT_EQ(unnamed.write("abc", 3), errors::diskFull);
    EXPECT_EQ(getCurrentError()->detail(), u"The temporary folder has no space left.");
}

TEST_F(Files, TellTheirTimes) {
    FileTimes times;
    ASSERT_TRUE(getFileTimes(folder.write("file", "1"), times));
    EXPECT_GT(times.written, 0);
    EXPECT_GT(times.created, 0);
    EXPECT_FALSE(getFileTimes(folder.text("missing"), times));
}

TEST_F(Files, CopyTheRestOfAStream) {
    CountedPtr<IStorage> storage;
    ASSERT_EQ(StgCreateDocfile(folder.text("a"), stgm::create | ownReadWrite, storage.out()), S_OK);
    ASSERT_EQ(writeStream(*storage, u"From", "abcdef"), S_OK);
    CZOleStreamFile from, to;
    ASSERT_FALSE(from.openStream(*storage, u"From", ownRead));
    ASSERT_FALSE(to.createStream(*storage, u"To", stgm::create | ownReadWrite));
    // Copying starts at the current position, so "ab" is left out.
    ASSERT_FALSE(from.seekTo(2));
    EXPECT_FALSE(from.copyAllTo(to));
    EXPECT_FALSE(to.close());
    EXPECT_EQ(contentOf(*storage, u"To"), "cdef");
}

TEST_F(Files, HavePathsOfSeveralParts) {
    // A separator or a dot is added only where it is missing. A trailing backslash counts as a
    // separator, so no slash follows it.
    EXPECT_EQ(makePath(u"/data", u"a", u"rpt"), u"/data/a.rpt");
    EXPECT_EQ(makePath(u"data\\", u"a", u".rpt"), u"data\\a.rpt");
    EXPECT_EQ(makePath({}, u"a"), u"a");
    CString path;
    ASSERT_TRUE(getFullPathIn(folder.text(), u"..\\x\\a.rpt", path));
    EXPECT_EQ(nativePath(path), std::filesystem::path(folder.path()).parent_path().parent_path() / "x/a.rpt");
    EXPECT_FALSE(getFullPathIn(folder.text("missing"), u"a.rpt", path));
}

TEST_F(Files, AreFoundInTheCurrentFolderOfTheThread) {
    std::filesystem::create_directories(folder.path("inner"));
    folder.write("inner/a", "1");
    const std::filesystem::path process = std::filesystem::current_path();
    {
        const CZCurrentDirectory outer(folder.text());
        // "inner" is resolved against the folder set by outer. The attempt with "missing" fails
        // and leaves inner in force, so "a" is still found.
        const CZCurrentDirectory inner(u"inner"), missing(u"missing");
        EXPECT_TRUE(inner.isSet());
        EXPECT_FALSE(missing.isSet());
        EXPECT_TRUE(fileExists(u"a"));
        EXPECT_TRUE(compareFileNames(u"..\\inner\\a", folder.text("inner/a")));
        // Another thread doesn't see this folder, and the directory of the process stays the same
        // throughout.
        std::thread([] { EXPECT_FALSE(fileExists(u"a")); }).join();
        EXPECT_EQ(std::filesystem::current_path(), process);
    }
    EXPECT_FALSE(fileExists(u"a"));
}

TEST(ObjectOwnerPtr, UsesTheFileItselfIfItCannotBeCopied) {
    CZMemoryFile file;
    clearCurrentError();
    // A copy is asked for, but a memory file has no duplicate. The owner falls back on the file
    // itself and must not leave the failed attempt behind as the current error.
    EXPECT_EQ(&*CZObjectOwnerPtr(file, true), &file);
    EXPECT_FALSE(getCurrentError());
}

}  // namespace varnock
