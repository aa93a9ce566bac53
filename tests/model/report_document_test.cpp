// Report documents in their files: what is saved, what is left out, and what older files lack.
#include <gmock/gmock.h>

#include "foundation/errors/error_chain.h"
#include "model/data/temp_streams.h"
#include "model/objects/subreport_object.h"
#include "platform/ui/message_box.h"
#include "support/compound_files.h"
#include "support/fonts.h"
#include "support/stored_report.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Key;
using testing::Not;
using testing::Pair;

// A report whose saved data is a text. As with real data, there is a record after the definition, and a
// stream.
class RunReport : public StoredReport {
public:
    // While this is empty, storeSavedData fails, so a test chooses between a failing and a
    // successful save by setting it.
    CString data;

protected:
    static constexpr RecordKind record{.tag = 901};
    static constexpr TextView element = u"DataSourceManager";

    bool keepsSavedData() const override { return true; }
    // Creates the binary element before it looks at the text, so an empty text fails the save when
    // the element already exists. The text goes into the record in the stream, not into the
    // element.
    ErrorNumber storeSavedData(TslvStream& stream, DWORD number) override {
        const auto file = openBinaryData(number, stgm::create | ownReadWrite, element);
        if (!file) return errors::fileFailed;
        if (data.empty()) return errors::diskFull;
        return saveRecord(stream, record, [&](RecordFields& fields) { fields.string(data); });
    }
    // The element is opened only for format 0x1001, and usable is false if either condition fails.
    // The record is read in both cases, which leaves the stream behind it for what follows.
    ErrorNumber loadSavedData(TslvStream& stream, DWORD number, WORD format, bool& usable) override {
        usable = format == 0x1001 && openBinaryData(number, ownRead, element);
        return loadRecord(stream, record, [&](RecordFields& fields) { fields.string(data); });
    }
};

class ReportFile : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    // The subdocument comes first, because the object that shows it refers to it by its number.
    // The details section must exist, so newDocument() has to run on main before this.
    static StoredReport& addSubreport(const StoredReport& main, const CString& name) {
        auto& child = static_cast<StoredReport&>(*const_cast<StoredReport&>(main).createSubdocument());
        child.reportName = name;
        LOGFONTW font;
        font.lfHeight = 200;
        RDSection& details = *main.report().getSection(AreaPairKind::details, 0, 0, true);
        main.report().insertObject(std::make_unique<RDSubreportObject>(
                                       &details, main.report().getFontCache()->getFontForLogFont(font), 0,
                                       child.subdocumentNumber()),
                                   details, {100, 0, 1540, 300});
        return child;
    }
    // Uses EXPECT, because ASSERT macros return without a value and don't compile in a function
    // that returns something. After a failed open the caller still gets the document and goes on
    // with it.
    template <class Report>
    CountedPtr<Report> opened(AccessMode mode = AccessMode::edit) const {
        CountedPtr<Report> document(new Report);
        EXPECT_EQ(document->openReport(path, mode, false), errors::none);
        return document;
    }

    // Has to stay above path: members are initialised in the order of their declaration, and path
    // is built from this folder.
    const TempFolder folder;
    const CString path = folder.text("report");
};

TEST_F(ReportFile, HoldsAReportWithItsSubreports) {
    {
        const CountedPtr<StoredReport> document(new StoredReport);
        ASSERT_TRUE(document->newDocument());
        document->addGroup(u"Orders.Region");
        document->addFormula(u"Tax", u"{Orders.Amount} * 0.2");
        document->reportName = u"Taxes";
        // With false the date doesn't count as set by a host, so -1 comes back. With true, further
        // down, the same 40000 is kept.
        document->setPrintDate(40000, false);
        for (const TextView name : {u"City", u"CITY", u"city"}) addSubreport(*document, name);
        ASSERT_TRUE(document->createSubdocument()) << "a subreport that no object shows";
        ASSERT_TRUE(document->saveDocument(path, 0));
    }
    const auto document = opened<StoredReport>();
    EXPECT_FALSE(document->isModified());
    EXPECT_EQ(document->reportName, u"Taxes");
    EXPECT_EQ(document->getPrintDate(), -1) << "only a print date that a host has set is saved";
    EXPECT_EQ(document->report().getGroupCount(), 1);
    EXPECT_TRUE(document->fieldsOf().findFormulaFieldByName(u"Tax"));
    std::vector<std::string> names;
    for (const CZDoc* child : document->subdocuments()) {
        const auto& subreport = static_cast<const StoredReport&>(*child);
        names.push_back(narrow(subreport.reportName));
        EXPECT_EQ(subreport.report().getMainReport(), &document->report());
        EXPECT_EQ(subreport.report().page().printer(), document->report().page().printer());
    }
    // "CITY" equals "City" when case is ignored and gets " - 01". With the same ending, "city"
    // would equal "CITY - 01", so " - 02" is added as well. Four subdocuments were made, so three
    // names also show that the one without an object is dropped.
    EXPECT_THAT(names, ElementsAre("City", "CITY - 01", "city - 01 - 02"));
    // An opened report can be changed and saved in the same file.
    document->setPrintDate(40000, true);
    EXPECT_TRUE(document->saveDocument(path, 0));
    EXPECT_EQ(opened<StoredReport>()->getPrintDate(), 40000);
}

TEST_F(ReportFile, IsClosedAfterAskingWhetherToSaveChanges) {
    MessageBoxButton answer = MessageBoxButton::cancel;
    std::vector<std::string> questions;
    // The hook captures both locals by reference: a new value of answer changes the reply to the
    // next question. The former hook is put back at the end, because this one refers to variables
    // that end with the test.
    MessageBoxHook former = setMessageBoxHook([&](Window*, TextView text, TextView, DWORD) {
        questions.push_back(narrow(text));
        return answer;
    });
    const CountedPtr<StoredReport> document(new StoredReport);
    ASSERT_TRUE(document->newDocument());
    document->summaryInfo()->setTitle(u"Orders of the year");
    EXPECT_TRUE(document->saveModified()) << "a new document without changes needs no save";
    document->setModified(true, false);
    // Cancel gives false, which means that closing must not go on. "No" gives true below, although
    // nothing is saved.
    EXPECT_FALSE(document->saveModified());
    // With true the document moves to the new file and path() changes. With false, below, it stays
    // with its own file and still counts as modified, so the next saveModified() asks again.
    ASSERT_TRUE(document->doSaveCopy(path, true, 0));
    EXPECT_EQ(document->path(), path);
    EXPECT_EQ(document->title(), u"Orders of the year");

    document->reportName = u"Changed";
    document->setModified(true, false);
    ASSERT_TRUE(document->doSaveCopy(folder.text("copy"), false, 0));
    EXPECT_EQ(document->path(), path);
    EXPECT_EQ(opened<StoredReport>()->reportName, u"");
    answer = MessageBoxButton::no;
    EXPECT_TRUE(document->saveModified());
    answer = MessageBoxButton::yes;
    EXPECT_TRUE(document->saveModified());
    EXPECT_EQ(opened<StoredReport>()->reportName, u"Changed");
    EXPECT_EQ(questions.front(), "Save changes to Untitled?");
    EXPECT_EQ(questions.back(), "Save changes to " + narrow(path) + "?");
    setMessageBoxHook(std::move(former));
}

TEST_F(ReportFile, KeepsAttachedStreams) {
    {
        const CountedPtr<StoredReport> document(new StoredReport);
        ASSERT_TRUE(document->newDocument());
        for (const TextView name : {u"Notes", u"Notes.data"}) {
            CZFileBase* stream =
                document->getTempStreamFactory().createStream(TempStreamFactory::Kind::file, true);
            ASSERT_TRUE(stream);
            ASSERT_EQ(stream->write("remember", 8), errors::none);
            document->addAttachedStream(*stream, name);
        }
        ASSERT_TRUE(document->saveDocument(path, 0));
    }
    // A save to another file must include the attached streams, which the document has only in its former
    // file.
    const CString other = folder.text("other");
    const auto document = opened<StoredReport>();
    // Here the document writes over the very file that holds its attached streams, so they must be
    // carried over before they are lost.
    ASSERT_TRUE(document->saveDocument(path, 0));
    ASSERT_TRUE(document->saveDocument(other, 0));
    const Contents contents = contentsOf(*document->rootStorage());
    EXPECT_THAT(contents, Contains(Pair(HasSubstr("Notes "), "remember")));
    EXPECT_THAT(contents, Not(Contains(Key(HasSubstr("Notes.data")))))
        << "this stream belongs to the saved data";

    const CountedPtr<StoredReport> full(new StoredReport);
    ASSERT_TRUE(full->newDocument());
    // Element names in a compound file have at most 31 characters, so a stream with a name of 40
    // can't be stored.
    full->addAttachedStream(
        *full->getTempStreamFactory().createStream(TempStreamFactory::Kind::stream, false),
        CString(40, u'n'));
    EXPECT_FALSE(full->saveDocument(path, 0)) << "the save must fail instead of leaving out a stream";
    EXPECT_TRUE(opened<StoredReport>());
}

TEST_F(ReportFile, HasSavedDataForDocumentsThatCanUseIt) {
    {
        const CountedPtr<RunReport> document(new RunReport);
        ASSERT_TRUE(document->newDocument());
        // The text is still empty, so storeSavedData returns errors::diskFull and the whole save
        // fails.
        EXPECT_FALSE(document->saveDocument(path, 0));
        EXPECT_EQ(getCurrentError()->code(), 29851);
        document->data = u"all orders";
        ASSERT_TRUE(document->saveDocument(path, 0));
    }
    EXPECT_EQ(opened<RunReport>(AccessMode::readOnly)->data, u"all orders");
    {
        const auto without = opened<RunReport>(AccessMode::withoutSavedData);
        EXPECT_EQ(without->data, u"");
        EXPECT_FALSE(without->getSaveDataWithReport());
    }
    // A document that can't use saved data drops it when saving, even if a container owns the storage.
    CountedPtr<IStorage> storage;
    // In transacted mode changes stay with this storage object until a commit. contentsOf reads
    // through the same object, so it sees the result of the save with or without one.
    ASSERT_EQ(StgOpenStorage(path, stgm::transacted | ownReadWrite, storage.out()), S_OK);
    // Without this check, the last one could pass merely because the element was never there.
    EXPECT_THAT(contentsOf(*storage), Contains(Key(HasSubstr("DataSourceManager"))));
    const CountedPtr<StoredReport> document(new StoredReport);
    ASSERT_EQ(document->loadFromGivenStorage(storage.get()), errors::none);
    EXPECT_FALSE(document->getSaveDataWithReport());
    EXPECT_FALSE(document->getSaveSummariesWithReport());
    ASSERT_EQ(document->saveToGivenStorage(storage.get(), true), errors::none);
    EXPECT_THAT(contentsOf(*storage), Not(Contains(Key(HasSubstr("DataSourceManager")))));
}

TEST_F(ReportFile, MayBeOlderAndLackSomeSettings) {
    {
        const CountedPtr<StoredReport> document(new StoredReport);
        ASSERT_TRUE(document->newDocument());
        auto file = std::make_unique<CZOleStreamFile>();
        // The root storage of the document is just a place to write in. The finished stream is
        // copied into a new file below, which then holds nothing but "Contents".
        ASSERT_EQ(file->createStream(*document->rootStorage(), u"Contents", stgm::create | ownReadWrite),
                  errors::none);
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        // The order and width of the fields make up the format, so neither can change. The first
        // three, 8, 5 and 'a', come back as ReportVersion{8, 5, 'a'}.
        const auto write = [&](RecordFields& fields) {
            for (WORD word : {8, 5}) fields.int16(word);
            BYTE letter = 'a';
            fields.int8(letter);
            fields.spare16();
            fields.string(document->reportName = u"Old");
            fields.packed15(letter);
            for (int i = 0; i < 2; ++i) fields.spare32(7);
            for (WORD word : {0, 2, 0, 0}) fields.int16(word);
            fields.custom([](TslvStream&) { return errors::none; },
                          [&](TslvStream&) { return document->saveDocumentRecord(stream); });
        };
        ASSERT_EQ(saveRecord(stream, {.tag = 100, .width = LengthWidth::four}, write), errors::none);
        ASSERT_EQ(document->report().save(stream), errors::none);
        ASSERT_EQ(saveFields(stream,
                             [](RecordFields& fields) {
                                 fields.record({.tag = 353}, [](RecordFields& inner) { inner.spare16(5); });
                                 fields.mark(354);
                                 fields.mark(101);
                             }),
                  errors::none);
        std::unique_ptr<CZFileBase> written;
        // Detaching gives ownership of the file to written, and the reset closes it. A stream in a
        // compound file is opened exclusively, so "Contents" couldn't be read below while this one
        // was open.
        ASSERT_EQ(stream.detachFile(written), errors::none);
        written.reset();
        CountedPtr<IStorage> storage;
        ASSERT_EQ(StgCreateDocfile(path, stgm::create | ownReadWrite, storage.out()), S_OK);
        ASSERT_EQ(writeStream(*storage, u"Contents", contentOf(*document->rootStorage(), u"Contents")), S_OK);
    }
    const auto document = opened<StoredReport>();
    EXPECT_EQ(document->reportName, u"Old");
    EXPECT_EQ(document->version, (ReportVersion{8, 5, 'a'}));
    EXPECT_EQ(document->getPrintDate(), -1);
    EXPECT_TRUE(document->getSaveDataWithReport());
    EXPECT_FALSE(document->getSaveSummariesWithReport());
    EXPECT_TRUE(document->getFormulaInterface());
    // Saving a copy in the current version doesn't change the document's version, which is that of its own
    // file.
    EXPECT_EQ(document->saveDocumentCopy(folder.text("copy"), 0), errors::none);
    EXPECT_EQ(document->version.major, 8);
    EXPECT_EQ(document->path(), path);
    ASSERT_TRUE(document->saveDocument(path, 0));
    EXPECT_EQ(document->version, ReportVersion());
}

TEST_F(ReportFile, SharesItsSettingsWithSubreports) {
    const CountedPtr<StoredReport> document(new StoredReport);
    ASSERT_TRUE(document->newDocument());
    StoredReport& child = addSubreport(*document, u"City");
    child.setSaveDataWithReport(false);
    EXPECT_FALSE(document->getSaveDataWithReport());
    // The choice is remembered even while it reads as false: it shows in the subreport as soon as
    // the data is saved there.
    child.setSaveSummariesWithReport(true);
    EXPECT_FALSE(document->getSaveSummariesWithReport()) << "summaries are saved only with the data";
    // The second argument limits the change to this subreport, so the main report keeps the false
    // set above.
    child.setSaveDataWithReport(true, true);
    EXPECT_TRUE(child.getSaveSummariesWithReport());
    EXPECT_FALSE(document->getSaveDataWithReport());

    RDSection& section = *child.report().sections()[0];
    // The section belongs to the subreport, so suspending the main report must reach its
    // subreports too.
    document->suspendSections();
    EXPECT_EQ(section.state(), RDSection::State::formatted);
    document->resumeSections();
    EXPECT_EQ(section.state(), RDSection::State::design);
    section.endFormatEvent();
    // No suspension is open now, so this leaves the section in the state that endFormatEvent()
    // gave it.
    document->resumeSections();
    EXPECT_EQ(section.state(), RDSection::State::formatted);
}

}  // namespace
}  // namespace varnock
