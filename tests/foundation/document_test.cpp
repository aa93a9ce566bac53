#include "foundation/document/document.h"

#include <gmock/gmock.h>

#include <sstream>
#include <thread>

#include "foundation/automation/named_object.h"
#include "foundation/files/current_directory.h"
#include "platform/storage/whole_streams.h"
#include "support/note_document.h"
#include "support/shell.h"
#include "support/shown_messages.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
using testing::UnorderedElementsAre;

constexpr DWORD newStream = stgm::create | stgm::readWrite | stgm::shareExclusive;

// Returns the names of the elements that another program finds in the compound file.
std::vector<std::string> elementNames(const std::string& path) {
    std::vector<std::string> names;
    std::istringstream listing(runShell("gsf list '" + path + "'"));
    constexpr std::size_t nameColumn = 35;
    for (std::string line; std::getline(listing, line);) {
        // Skips the first lines, which name the file and its root.
        if (line[0] != '/' && line.find("*root*") == std::string::npos)
            names.push_back(line.substr(nameColumn));
    }
    return names;
}

class Document : public testing::Test {
protected:
    TempFolder folder;
    ShownMessages shown;

    CountedPtr<NoteDocument> newNote(TextView text) {
        CountedPtr<NoteDocument> document(new NoteDocument);
        EXPECT_TRUE(document->newDocument());
        document->text = text;
        return document;
    }
    CString saved(const std::string& name, TextView text = u"saved") {
        EXPECT_TRUE(newNote(text)->saveDocument(folder.text(name), 0));
        return folder.text(name);
    }
};

TEST_F(Document, KeepsSubreportsDataAndSummaryInTheirElements) {
    const CString path = folder.text("report");
    {
        const CountedPtr<NoteDocument> report = newNote(u"main");
        report->summaryInfo()->setTitle(u"Sales");
        report->data = "records";
        for (const TextView text : {u"first", u"second", u"third"})
            static_cast<NoteDocument*>(report->createSubdocument())->text = text;
        static_cast<NoteDocument*>(report->child(2)->createSubdocument())->text = u"deep";
        report->child(2)->data = "totals";
        ASSERT_TRUE(report->deleteSubdocument(report->child(1)));
        report->setOptionWord(0x1234);
        ASSERT_TRUE(report->saveDocument(path, 0));
        EXPECT_FALSE(report->anyModified());
    }
    EXPECT_THAT(elementNames(folder.path("report")),
                UnorderedElementsAre("Contents", "\x5SummaryInformation", "Binary Data 1l", "Subdocument 1",
                                     "Subdocument 1/Contents", "Subdocument 3", "Subdocument 3/Contents",
                                     "Subdocument 3/Binary Data 1l", "Subdocument 3/Subdocument 1",
                                     "Subdocument 3/Subdocument 1/Contents"));

    const CountedPtr<NoteDocument> report(new NoteDocument);
    ASSERT_EQ(report->openReport(path, AccessMode::edit, false), errors::none);
    EXPECT_EQ(report->summaryInfo()->getTitle(), u"Sales");
    EXPECT_EQ(report->data, "records");
    EXPECT_EQ(report->optionWord(), 0x1234);
    ASSERT_THAT(report->subdocuments(), SizeIs(2));
    EXPECT_EQ(report->child(0)->text, u"first");
    EXPECT_EQ(report->findSubdocument(3), report->child(1));
    EXPECT_EQ(report->child(1)->data, "totals");
    EXPECT_EQ(report->child(1)->child(0)->text, u"deep");
    EXPECT_FALSE(report->anyModified());
    // The number of a deleted subreport isn't used again.
    EXPECT_EQ(report->createSubdocument()->subdocumentNumber(), 4u);
}

TEST_F(Document, OpensByAccessModeAndTellsWhyNot) {
    const CString report = saved("report");
    const CString plain = folder.write("plain", "no compound file");
    struct Case {
        CString path;
        AccessMode asked;
        bool copied;
        ErrorNumber error;
        AccessMode granted;
        const char* message;
    };
    const Case cases[]{
        {report, AccessMode::edit, false, errors::none, AccessMode::edit, ""},
        {report, AccessMode::shared, false, errors::none, AccessMode::shared, ""},
        {report, AccessMode::readWhenFree, false, errors::none, AccessMode::readWhenFree, ""},
        {report, AccessMode::readOnly, true, errors::none, AccessMode::edit, ""},
        {plain, AccessMode::readOnly, false, errors::oleFailed, AccessMode::readOnly,
         "Unable to read from plain, it is opened by someone else."},
        // Opening any other file for editing converts it to a compound file, but its contents aren't a
        // report.
        {plain, AccessMode::edit, false, errors::endOfFile, AccessMode::edit, "Failed to open document."},
        {folder.text("none"), AccessMode::edit, false, errors::oleFailed, AccessMode::edit,
         "Cannot find this file."},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << narrow(c.path) << " " << static_cast<int>(c.asked));
        shown.texts.clear();
        const CountedPtr<NoteDocument> document(new NoteDocument);
        EXPECT_EQ(document->openDocument(c.path, c.asked, c.copied), c.error);
        EXPECT_EQ(document->accessMode(), c.granted);
        EXPECT_THAT(shown.texts, SizeIs(*c.message ? 1 : 0));
        for (const CString& text : shown.texts) EXPECT_THAT(narrow(text), HasSubstr(c.message));
    }
    EXPECT_EQ(folder.read("plain"), "no compound file");
}

TEST_F(Document, ReadsWhatOthersHaveOpen) {
    const CString path = saved("report");
    const CountedPtr<NoteDocument> writer(new NoteDocument);
    ASSERT_EQ(writer->openDocument(path, AccessMode::edit, false), errors::none);

    // While a document is being edited, a second one for the same file can only read it.
    const CountedPtr<NoteDocument> second(new NoteDocument);
    ASSERT_EQ(second->openDocument(path, AccessMode::edit, false), errors::none);
    EXPECT_EQ(second->accessMode(), AccessMode::readOnly);
    EXPECT_EQ(second->text, u"saved");

    const std::string before = folder.read("report");
    second->text = u"changed";
    EXPECT_FALSE(second->saveDocument(path, 0));
    EXPECT_THAT(narrow(shown.texts.at(0)), HasSubstr("Unable to write to report, it is read-only"));
    EXPECT_EQ(folder.read("report"), before);

    // The second document can be saved to a file of its own, more than once.
    const CString own = folder.text("own");
    ASSERT_TRUE(second->saveDocument(own, 0));
    second->SetPathName(own);
    EXPECT_TRUE(second->saveDocument(own, 0));
    EXPECT_EQ(second->accessMode(), AccessMode::edit);
}

TEST_F(Document, ACopyDoesNotReplaceWhatSomebodyElseEdits) {
    const CString path = saved("report");
    const CountedPtr<NoteDocument> copy(new NoteDocument);
    ASSERT_EQ(copy->openDocument(path, AccessMode::readOnly, true), errors::none);
    CountedPtr<NoteDocument> editor(new NoteDocument);
    ASSERT_EQ(editor->openDocument(path, AccessMode::edit, false), errors::none);

    const std::string before = folder.read("report");
    copy->text = u"changed";
    EXPECT_FALSE(copy->saveDocument(path, 0));
    EXPECT_EQ(getCurrentError()->code(), errors::lockViolation);
    EXPECT_EQ(folder.read("report"), before);
    EXPECT_THAT(narrow(shown.texts.at(0)), HasSubstr("It has been saved in " + narrow(copy->path())));
    editor.reset();
    copy->SetPathName(path);
    EXPECT_TRUE(copy->saveDocument(path, 0));
}

TEST_F(Document, BecomesReadOnlyWhenAnotherReaderKeepsWritersOut) {
    const CString path = saved("report");
    const CountedPtr<NoteDocument> document(new NoteDocument);
    ASSERT_EQ(document->openDocument(path, AccessMode::edit, false), errors::none);
    document->closeStorage();
    CountedPtr<IStorage> reader;
    ASSERT_EQ(StgOpenStorage(path, stgm::transacted | stgm::read | stgm::shareDenyWrite, reader.out()), S_OK);
    document->reopenStorage();
    EXPECT_TRUE(document->rootStorage());
    EXPECT_EQ(document->accessMode(), AccessMode::readOnly);
}

TEST_F(Document, ReportsOnlyItsOwnErrors) {
    struct Broken : CZDoc {
        void loadContents(bool) override { throwErrorCode(errors::invalidRecord); }
    };
    setError(errors::diskFull).ignore();
    EXPECT_EQ(CountedPtr<CZDoc>(new Broken)->openDocument(saved("report"), AccessMode::readOnly, false),
              errors::invalidRecord);
    CString text;
    EXPECT_EQ(getErrorMessageText(getCurrentError(), text), errors::invalidRecord);
    EXPECT_EQ(narrow(text), "Invalid TLV record.");
}

TEST_F(Document, WaitsForAFileThatIsLockedForAMoment) {
    const CString path = saved("report");
    CFile holder;
    ASSERT_EQ(holder.open(path, CFile::modeReadWrite | CFile::shareExclusive), CFileException::Cause::none);
    std::thread release([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(150));
        holder.close();
    });
    const CountedPtr<NoteDocument> document(new NoteDocument);
    EXPECT_EQ(document->openDocument(path, AccessMode::readOnly, false), errors::none);
    EXPECT_EQ(document->text, u"saved");
    release.join();
}

TEST_F(Document, KeepsOnlyLargeFilesOpenForReading) {
    const CString path = saved("report");
    const auto othersMayWrite = [&](std::uintmax_t size) {
        std::filesystem::resize_file(folder.path("report"), size);
        const CountedPtr<NoteDocument> document(new NoteDocument);
        EXPECT_EQ(document->openDocument(path, AccessMode::readOnly, false), errors::none);
        for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd")) {
            std::error_code gone;
            if (std::filesystem::read_symlink(open, gone) == folder.path("report")) return false;
        }
        return true;
    };
    EXPECT_TRUE(othersMayWrite(1048576));
    EXPECT_FALSE(othersMayWrite(1048577));
}

TEST_F(Document, NumbersItsDataStreams) {
    const CountedPtr<NoteDocument> document = newNote(u"");
    const auto create = [&](DWORD number, TextView prefix = {}) {
        return document->openBinaryData(number, newStream, prefix) != nullptr;
    };
    EXPECT_TRUE(create(7));
    EXPECT_EQ(document->nextBinaryDataNumber(), 8u);
    EXPECT_FALSE(readElement(*document->rootStorage(), u"Binary Data 7l").data());
    CountedPtr<IStream> stream;
    EXPECT_EQ(document->rootStorage()->OpenStream(u"Binary Data 7l", stgm::read | stgm::shareExclusive,
                                                  stream.out()),
              S_OK);
    stream.reset();
    EXPECT_TRUE(create(12345, u"A prefix of 24 letters.."));
    EXPECT_FALSE(create(12345, u"A prefix of 25 letters..."));
    EXPECT_TRUE(document->destroyBinaryData(7));
    EXPECT_FALSE(document->destroyBinaryData(7));
    EXPECT_FALSE(document->openBinaryData(7, stgm::read | stgm::shareExclusive));

    // After the highest number, numbering starts again at 1 and skips streams that still exist.
    EXPECT_TRUE(create(99999));
    EXPECT_TRUE(create(1));
    EXPECT_EQ(document->nextBinaryDataNumber(), 2u);
    EXPECT_TRUE(create(500));
    EXPECT_EQ(document->nextBinaryDataNumber(), 3u);

    const CountedPtr<NoteDocument> damaged = newNote(u"");
    EXPECT_TRUE(damaged->openBinaryData(0xFFFFFFFF, newStream));
    EXPECT_EQ(damaged->nextBinaryDataNumber(), 1u);
    EXPECT_EQ(damaged->createSubdocument()->subdocumentNumber(), 1u);
    damaged->createSubdocumentObject(0xFFFFFFFF);
    EXPECT_EQ(damaged->createSubdocument()->subdocumentNumber(), 2u);
}

TEST_F(Document, ASubreportThatAHostStillUsesOutlivesItsRemoval) {
    static int alive;
    struct Counted : NoteDocument {
        Counted() { ++alive; }
        ~Counted() override { --alive; }
    };
    CountedPtr<NoteDocument> report(new Counted);
    ASSERT_TRUE(report->newDocument());
    CountedPtr<CZDoc> host(report->createSubdocument());
    static_cast<NoteDocument*>(host.get())->text = u"text";
    CZDoc* unheld = report->createSubdocument();

    EXPECT_TRUE(report->removeSubdocument(host.get()));
    EXPECT_FALSE(report->removeSubdocument(host.get()));
    EXPECT_TRUE(report->removeSubdocument(unheld));
    EXPECT_TRUE(host->contentsReleased());
    EXPECT_TRUE(static_cast<NoteDocument*>(host.get())->text.empty());
    report.reset();
    EXPECT_EQ(alive, 1) << "a subreport must keep its main report alive";
    host.reset();
    EXPECT_EQ(alive, 0);
}

TEST_F(Document, ChangesReachTheParent) {
    struct View : DocumentView {
        using DocumentView::DocumentView;
        void onUpdate(CObject*, DWORD hint, CObject* change) override {
            hints.push_back(hint);
            flag = static_cast<CZChangeData*>(change)->flag;
        }
        bool close() override { return closed = true; }
        std::vector<DWORD> hints;
        WORD flag = 1;
        bool closed = false;
    };
    struct Sink : DocumentErrorSink {
        void takeWarning(ErrorNumber, WORD& flags) override { flags = 4; }
        void takeError(ErrorNumber number) override { errors.push_back(number); }
        std::vector<ErrorNumber> errors;
    };
    const CountedPtr<NoteDocument> report = newNote(u"");
    CZDoc* child = report->createSubdocument();
    report->setModified(false, true);
    child->setModified(true, true);
    EXPECT_TRUE(report->isModified());
    child->setModified(false, true);
    EXPECT_TRUE(report->isModified()) << "the report may have changes of its own";

    View view(*report);
    View childView(*child);
    View sender(*child);
    child->notifyChange(&sender, 20, nullptr);
    CZChangeData plain;
    report->notifySubdocuments(nullptr, 21, &plain);
    EXPECT_THAT(view.hints, ElementsAre(3));
    EXPECT_EQ(view.flag, 0);
    EXPECT_THAT(childView.hints, ElementsAre(20, 21));
    EXPECT_THAT(sender.hints, ElementsAre(21));

    WORD flags = 1;
    EXPECT_FALSE(child->reportWarning(errors::diskFull, flags));
    Sink sink;
    report->setErrorSink(&sink);
    EXPECT_TRUE(child->reportWarning(errors::diskFull, flags));
    EXPECT_EQ(flags, 5);
    EXPECT_TRUE(child->reportError(errors::diskFull));
    EXPECT_THAT(sink.errors, ElementsAre(errors::diskFull));

    report->removeSubdocument(child);
    EXPECT_TRUE(childView.closed);
    EXPECT_FALSE(view.closed);
}

TEST_F(Document, TheOldestFormIsAnArchive) {
    struct Old : CZDoc {
        Old() = default;
        Old(CZDoc& parent, DWORD number) : CZDoc(parent, number) {}
        CZDoc* createSubdocumentObject(DWORD number) override { return new Old(*this, number); }
        void loadContents(bool) override { loadArchiveContents(); }
    };
    const CString path = folder.text("report");
    const CountedPtr<CZDoc> written(new Old);
    ASSERT_TRUE(written->newDocument());
    ASSERT_TRUE(written->createSubdocument());
    ASSERT_TRUE(written->saveDocument(path, 0));
    const std::vector<BYTE> bytes = readElement(*written->rootStorage(), u"Contents");
    ASSERT_THAT(bytes, SizeIs(2 + 4 + 4 + 4 + 2 + 4 + 4));
    EXPECT_EQ(loadLittle<WORD>(bytes.data()), 0x0500);
    EXPECT_EQ(loadLittle<DWORD>(&bytes[10]), 1u) << "next data number";
    EXPECT_EQ(loadLittle<WORD>(&bytes[14]), 1) << "subreports";
    EXPECT_EQ(loadLittle<DWORD>(&bytes[16]), 1u) << "number of the first subreport";
    EXPECT_EQ(loadLittle<DWORD>(&bytes[20]), 0u) << "items";

    const CountedPtr<CZDoc> read(new Old);
    ASSERT_EQ(read->openDocument(path, AccessMode::readOnly, false), errors::none);
    EXPECT_THAT(read->subdocuments(), SizeIs(1));
    EXPECT_EQ(read->modificationDay(), written->modificationDay());
    EXPECT_EQ(read->modificationTime(), written->modificationTime());
}

TEST_F(Document, CanBeSavedInsideAnotherFile) {
    CountedPtr<IStorage> container;
    const DWORD mode = stgm::create | stgm::transacted | stgm::readWrite | stgm::shareExclusive;
    ASSERT_EQ(StgCreateDocfile(folder.text("container"), mode, container.out()), S_OK);
    CountedPtr<IStorage> place;
    CountedPtr<IStorage> other;
    ASSERT_EQ(container->CreateStorage(u"One", mode, place.out()), S_OK);
    ASSERT_EQ(container->CreateStorage(u"Two", mode, other.out()), S_OK);

    const CountedPtr<NoteDocument> document(new NoteDocument);
    ASSERT_EQ(document->initNewInStorage(place.get()), errors::none);
    EXPECT_TRUE(document->isEmbedded());
    EXPECT_TRUE(document->isModified());
    document->text = u"inside";
    ASSERT_EQ(document->saveToGivenStorage(place.get(), true), errors::none);
    EXPECT_FALSE(document->isModified());
    document->text = u"moved";
    ASSERT_EQ(document->saveToGivenStorage(other.get(), false), errors::none);
    EXPECT_EQ(document->rootStorage(), place.get());
    ASSERT_EQ(document->saveCompleted(other.get()), errors::none);
    EXPECT_EQ(document->rootStorage(), other.get());

    for (const auto& [storage, text] : {std::pair(place, u"inside"), std::pair(other, u"moved")}) {
        const CountedPtr<NoteDocument> again(new NoteDocument);
        ASSERT_EQ(again->loadFromGivenStorage(storage.get()), errors::none);
        EXPECT_EQ(again->text, text);
    }

    CountedPtr<IStorage> foreign;
    ASSERT_EQ(container->CreateStorage(u"Three", mode, foreign.out()), S_OK);
    EXPECT_NE(document->loadFromGivenStorage(foreign.get()), errors::none);
    EXPECT_EQ(document->rootStorage(), foreign.get())
        << "the storage must stay, because another reader may know its format";
}

TEST_F(Document, AskedToCloseItAsksAboutEveryChange) {
    struct Asking : NoteDocument {
        bool askToSaveChanges() override {
            asked = isModified();
            return answer;
        }
        bool asked = false;
        bool answer = false;
    };
    const CountedPtr<Asking> report(new Asking);
    ASSERT_TRUE(report->newDocument());
    CZDoc* child = report->createSubdocument();
    report->setModified(false, true);
    child->setModified(true, true);
    report->setModified(false, true);

    child->onFileClose();
    EXPECT_TRUE(report->asked);
    EXPECT_TRUE(report->rootStorage()) << "the report must stay open if the user cancels";
    report->answer = true;
    child->onFileClose();
    EXPECT_FALSE(report->rootStorage());
    EXPECT_TRUE(report->subdocuments().empty());
}

TEST_F(Document, KeepsItsFileWhenTheHostChangesTheCurrentFolder) {
    saved("report");
    const CountedPtr<NoteDocument> document(new NoteDocument);
    {
        const CZCurrentDirectory here(folder.text());
        ASSERT_EQ(document->openDocument(u"./report", AccessMode::edit, false), errors::none);
    }
    EXPECT_EQ(document->path(), folder.text("./report"));
    EXPECT_TRUE(document->saveDocument(document->path(), 0));
}

TEST_F(Document, ProposesANameForItsFile) {
    const DocumentTemplate reports{.extension = u".rpt"};
    const CountedPtr<NoteDocument> document = newNote(u"");
    document->setDocumentTemplate(&reports);
    document->SetTitle(u"Sales: North");
    EXPECT_EQ(document->getDefaultSaveName(false), u"");
    EXPECT_EQ(document->getDefaultSaveName(true), u"Sales.rpt");
    document->SetPathName(u"/reports/a");
    EXPECT_EQ(document->getDefaultSaveName(true), u"/reports/a");
}

}  // namespace
}  // namespace varnock
