// Saving a report over its own file: whatever happens, the file contains either the complete old report or
// the complete new one.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "support/note_document.h"
#include "support/shown_messages.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

class DocumentSave : public testing::Test {
protected:
    TempFolder folder;
    ShownMessages shown;
    CString path = folder.text("report");
    CountedPtr<NoteDocument> report{new NoteDocument};

    void SetUp() override {
        ASSERT_TRUE(report->newDocument());
        fill(u"a", 100000);
        ASSERT_TRUE(report->saveDocument(path, 0));
        ASSERT_EQ(report->openReport(path, AccessMode::edit, false), errors::none);
    }

    struct Copying : NoteDocument {
        bool doSaveCopy(TextView target, bool, DWORD flags) override { return saveDocument(target, flags); }
    };

    // Puts `letter` into the text, the data and the subreport, so that a mixture of two saves would be
    // noticed.
    static void fill(NoteDocument& document, TextView letter, std::size_t size) {
        document.text = letter;
        document.data.assign(size, static_cast<char>(letter[0]));
        if (document.subdocuments().empty()) document.createSubdocument();
        document.child(0)->text = letter;
    }
    void fill(TextView letter, std::size_t size) { fill(*report, letter, size); }

    // Returns the letter that the saved report consists of, or an empty text if the report isn't complete.
    CString letterInFile() {
        const CountedPtr<NoteDocument> read(new NoteDocument);
        if (read->openDocument(path, AccessMode::readOnly, false)) return {};
        const bool whole =
            read->subdocuments().size() == 1 && read->child(0)->text == read->text &&
            read->text.length() == 1 && !read->data.empty() &&
            read->data.find_first_not_of(static_cast<char>(read->text[0])) == std::string::npos;
        return whole ? read->text : CString();
    }

    std::size_t filesInFolder() const {
        return std::distance(std::filesystem::directory_iterator(folder.path()), {});
    }
};

TEST_F(DocumentSave, ReplacesTheFileAndKeepsItOpen) {
    std::filesystem::permissions(folder.path("report"), std::filesystem::perms(0640));
    for (const TextView letter : {u"b", u"c"}) {
        fill(letter, 5000);
        report->setModified(true, false);
        ASSERT_TRUE(report->saveDocument(path, 0));
        EXPECT_EQ(letterInFile(), letter);
        EXPECT_FALSE(report->anyModified());
        EXPECT_EQ(report->path(), path);
        EXPECT_TRUE(report->openBinaryData(1, stgm::read | stgm::shareExclusive));
        EXPECT_TRUE(report->child(0)->rootStorage());
    }
    EXPECT_EQ(std::filesystem::status(folder.path("report")).permissions(), std::filesystem::perms(0640));
    EXPECT_EQ(filesInFolder(), 1u);
    EXPECT_THAT(shown.texts, SizeIs(0));
}

TEST_F(DocumentSave, KeepsLinksAndOwners) {
    const TempFolder elsewhere;
    std::filesystem::create_symlink(folder.path("report"), elsewhere.path("link"));
    const uid_t owner = ::geteuid() == 0 ? 65534 : ::geteuid();
    ASSERT_EQ(::chown(folder.path("report").c_str(), owner, static_cast<gid_t>(-1)), 0);
    ASSERT_EQ(report->openReport(elsewhere.text("link"), AccessMode::edit, false), errors::none);
    fill(u"b", 5000);
    ASSERT_TRUE(report->saveDocument(report->path(), 0));
    EXPECT_TRUE(std::filesystem::is_symlink(elsewhere.path("link")));
    EXPECT_EQ(letterInFile(), u"b");
    struct stat status;
    ASSERT_EQ(::stat(folder.path("report").c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, owner);
}

TEST_F(DocumentSave, RestoresThePermissionsOfADeletedFile) {
    const auto rights = [&] { return std::filesystem::status(folder.path("report")).permissions(); };
    std::filesystem::permissions(folder.path("report"), std::filesystem::perms(0640));
    for (const AccessMode mode : {AccessMode::edit, AccessMode::shared}) {
        ASSERT_EQ(report->openReport(path, mode, false), errors::none);
        std::filesystem::remove(folder.path("report"));
        ASSERT_TRUE(report->saveDocument(path, 0));
        EXPECT_EQ(rights(), std::filesystem::perms(0640));
    }
    // A file whose permissions are unknown gets the default ones.
    std::filesystem::remove(folder.path("report"));
    report->SetPathName({});
    report->SetPathName(path);
    const mode_t usual = ::umask(0027);
    EXPECT_TRUE(report->saveDocument(path, 0));
    ::umask(usual);
    EXPECT_EQ(rights(), std::filesystem::perms(0640));
    EXPECT_EQ(letterInFile(), u"a");
    EXPECT_EQ(filesInFolder(), 1u);
}

TEST_F(DocumentSave, KeepsTheOldFileWhenTheDiskIsFull) {
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit former;
    ::getrlimit(RLIMIT_FSIZE, &former);
    fill(u"b", 3000000);
    // A limit on the size of files acts like a disk that becomes full at different steps of the save.
    for (const rlim_t room : {0, 1000, 60000, 1000000, 2900000}) {
        const rlimit full{room, former.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &full);
        const bool saved = report->saveDocument(path, 0);
        ::setrlimit(RLIMIT_FSIZE, &former);
        EXPECT_FALSE(saved) << room;
        EXPECT_EQ(letterInFile(), u"a") << room;
        EXPECT_EQ(filesInFolder(), 1u) << room;
    }
    EXPECT_EQ(report->text, u"b");
    EXPECT_TRUE(report->saveDocument(path, 0)) << "the save must work once the disk has room";
    EXPECT_EQ(letterInFile(), u"b");
}

TEST_F(DocumentSave, LeavesACompleteFileAtAnyMomentEvenWhenKilled) {
    report.reset();
    for (int round = 0; round < 30; ++round) {
        const pid_t child = ::fork();
        if (child == 0) {
            // Saves either the document that was opened from the file, or a new one over it.
            const CountedPtr<Copying> saved(new Copying);
            if (round % 2 ? !saved->newDocument()
                          : saved->openReport(path, AccessMode::edit, false) != errors::none)
                ::_exit(1);
            for (char16_t letter = u'b';; letter = letter == u'z' ? u'b' : letter + 1) {
                fill(*saved, TextView(&letter, 1), 300000);
                if (saved->saveDocumentCopy(path, 0)) ::_exit(1);
            }
        }
        const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(3000 + round * 1700);
        while (std::chrono::steady_clock::now() < end) ASSERT_NE(letterInFile(), u"") << round;
        ::kill(child, SIGKILL);
        int status = 0;
        ::waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status)) << "a save failed";
        ASSERT_NE(letterInFile(), u"") << round;
    }
}

TEST_F(DocumentSave, SavesWhereTheFolderAllowsNoNewFile) {
    // Saves as another user, because permissions don't restrict root.
    const bool isRoot = ::geteuid() == 0;
    const auto becomeUser = [&](uid_t user) { EXPECT_TRUE(!isRoot || ::seteuid(user) == 0); };
    ::chmod(folder.path().c_str(), 0555);
    ::chmod(folder.path("report").c_str(), 0666);
    becomeUser(65534);

    fill(u"b", 5000);
    EXPECT_TRUE(report->saveDocument(path, 0)) << "the old file must be overwritten";
    EXPECT_EQ(letterInFile(), u"b");
    EXPECT_THAT(shown.texts, SizeIs(0));

    becomeUser(0);
    ::chmod(folder.path("report").c_str(), 0444);
    becomeUser(65534);
    fill(u"c", 5000);
    EXPECT_FALSE(report->saveDocument(path, 0));
    EXPECT_GE(getCurrentError()->getMessage().find(report->path()), 0) << "the error must name the copy";
    EXPECT_EQ(letterInFile(), u"b");
    EXPECT_NE(report->path(), path) << "the document must continue in the temporary folder";
    EXPECT_THAT(shown.texts, ElementsAre(CString(u"The document could not be saved in ") + path +
                                         u". It has been saved in " + report->path() + u'.'));
    path = report->path();
    EXPECT_EQ(letterInFile(), u"c");

    ::unlink(narrow(path).c_str());
    becomeUser(0);
    ::chmod(folder.path().c_str(), 0755);
}

TEST_F(DocumentSave, ACopyLeavesTheDocumentWhereItIs) {
    report.reset();
    const CountedPtr<Copying> document(new Copying);
    ASSERT_EQ(document->openReport(path, AccessMode::edit, false), errors::none);
    fill(*document, u"b", 5000);
    document->setModified(true, false);
    ASSERT_EQ(document->saveDocumentCopy(folder.text("copy"), 0), errors::none);
    EXPECT_TRUE(document->isModified());
    EXPECT_TRUE(document->isRemember());
    EXPECT_EQ(document->path(), path);
    EXPECT_EQ(letterInFile(), u"a");
    EXPECT_EQ(document->saveDocumentCopy(folder.text("none/copy"), 0), errors::sharingViolation);
    EXPECT_TRUE(document->rootStorage());

    // Saving a copy under a hard link to the document's own file must not change that file.
    std::filesystem::create_hard_link(folder.path("report"), folder.path("linked"));
    ASSERT_EQ(document->saveDocumentCopy(folder.text("linked"), 0), errors::none);
    EXPECT_EQ(letterInFile(), u"a");
    path = folder.text("linked");
    EXPECT_EQ(letterInFile(), u"b");
}

}  // namespace
}  // namespace varnock
