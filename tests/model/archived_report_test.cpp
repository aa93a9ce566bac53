// Report definitions and documents in the oldest report files.
#include <gmock/gmock.h>

#include "fields/definitions/olap_fields.h"
#include "fields/formats/conditioned_format.h"
#include "foundation/text/connection_text.h"
#include "support/compound_files.h"
#include "support/fonts.h"
#include "support/old_objects.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// Writes a complete report definition of the oldest kind object by object, and reads it alone or
// inside a whole document. ArchivedReport::write builds the linked objects as local variables and
// hands the definition to a callback, which stores it and anything around it. ArchivedDocument
// puts the head, dates and stream numbers around it and places the result in a compound file in
// memory. The tests then check the values read, saving in the current version, refused versions
// and damaged bytes. Values are stored without names, so their order and width must match the
// reader exactly.
void writeOptions(CArchive& out, AreaPairKind kind, bool isHeader) {
    writeWords(out, {firstArchiveVersion, firstArchiveVersion, static_cast<WORD>(kind), isHeader});
    // The area is visible and has no settings for page breaks.
    writeWords(out, {0, 1, 1, 0, 0, 0, 0, 0, 0, 0});
    out.writeValue(LONG{-1});
    out.writeValue(firstArchiveVersion);
    for (const ConditionId id : RDSectionOptionsInstance::description().storedConditions) {
        // Conditions newer than the archives have no place in them. A null object written for one
        // would shift everything behind it.
        if (id <= FormatConditions::newestInArchives) out.WriteObject(nullptr);
    }
}

// An area without sections. It keeps a reference to the caller's pointer and not its value, so the
// pair may be filled in later, but the pointer variable must outlive the area. The kind and the
// header flag are written twice, in the options and in the area's code, and agree.
struct WrittenArea : OldObject {
    WrittenArea(const CObject*& pair, AreaPairKind kind, bool isHeader)
        : OldObject("RDArea", [&pair, kind, isHeader](CArchive& out) {
              out.writeValue(firstArchiveVersion);
              writeOptions(out, kind, isHeader);
              out.WriteObject(pair);
              writeWords(out,
                         {firstArchiveVersion, firstArchiveVersion, static_cast<WORD>(kind), 0, isHeader});
              out.writeValue(DWORD{0});
              out.writeValue(DWORD{0});
          }) {}
};

// A header and a footer that refer back to their pair, which refers to the report. The function
// and both areas keep addresses inside this object, so it must not be copied or moved.
struct WrittenPair : OldObject {
    WrittenPair(const char* name, const CObject*& report, AreaPairKind kind)
        : OldObject(name,
                    [this, &report, kind](CArchive& out) {
                        out.writeValue(firstArchiveVersion);
                        out.WriteObject(report);
                        writeWords(out, {firstArchiveVersion, static_cast<WORD>(kind), 0});
                        out.WriteObject(&header);
                        out.WriteObject(&footer);
                        out.writeValue(firstArchiveVersion);
                    }),
          header(self, kind, true),
          footer(self, kind, false) {}

    // The areas take a reference to a pointer, which `this` can't provide, so the pair keeps its
    // own address in a member. It's declared before the areas, so it is set when they are built.
    const CObject* self = this;
    WrittenArea header;
    WrittenArea footer;
};

// Writes the part that all kinds of fields have in common.
void writeField(CArchive& out, TextView name, const CObject* manager) {
    out.writeValue(firstArchiveVersion);
    out.writeString(name);
    writeWords(out, {static_cast<WORD>(ValueType::string), 8});
    out.WriteObject(manager);
    out.writeString(u"");
    out.writeValue(firstArchiveVersion);
}

// A printer as old files contain it. Its length isn't stored, so the reader must search for the fonts behind
// it.
const char unreadable[] = "\\\\SERVER\\Laser\0\xFF\xFF\0\0\xFF\xFF\0\0\x0B\0Font";

class ArchivedReport : public testing::Test {
protected:
    // Writes a report definition by calling `writeDefinition`, which can also write objects that refer to it.
    // Without `areasAreItsOwn`, the areas don't refer to the report.
    static void write(CArchive& out, bool areasAreItsOwn,
                      const std::function<void(const CObject&)>& writeDefinition) {
        // Both stay null until the definition exists at the end. The functions below capture them
        // by reference and see the final values when they write.
        const CObject* self = nullptr;
        const CObject* owner = nullptr;
        const WrittenPair whole("RDReportAreaPair", owner, AreaPairKind::report);
        const WrittenPair details("RDDetailArea", owner, AreaPairKind::details);
        // The bytes contain zeros, so the size must come from sizeof. The subtraction leaves out
        // the zero that ends the literal.
        const OldObject printer("SpecificPrinter",
                                [](CArchive& to) { to.write(unreadable, sizeof unreadable - 1); });
        const CObject* faceSelf = nullptr;
        const OldObject font("LogicalFont", [&](CArchive& to) {
            to.writeValue(firstArchiveVersion);
            to.WriteObject(faceSelf);
            writeWords(to, {0, 0, 0, 700, 12});
        });
        const OldObject face("TypeFace", [&](CArchive& to) {
            to.writeValue(firstArchiveVersion);
            to.writeString(u"Liberation Sans");
            writeWords(to, {0x20, 0x02, 0, 0});
            to.writeValue(DWORD{1});
            to.WriteObject(&font);
        });
        faceSelf = &face;
        const OldObject fonts("FontManager", [&](CArchive& to) {
            to.writeValue(firstArchiveVersion);
            to.WriteObject(&printer);
            to.writeValue(DWORD{1});
            to.WriteObject(&face);
        });
        const CObject* cubesSelf = nullptr;
        const OldObject cube("RDOlapCubeInfo", [&](CArchive& to) {
            to.writeValue(firstArchiveVersion);
            to.WriteObject(cubesSelf);
            // Each text has a word before it that is 1 if the text is empty, and then no string
            // follows. "OLE DB" becomes 0 and the string, while the empty text behind it becomes 1
            // alone.
            for (const TextView text : {u"OLE DB", u"", u"P7STARVS.DLL", u"", u"Sales", u"ann", u"P=a"}) {
                writeWords(to, {text.empty()});
                if (!text.empty()) to.writeString(text);
            }
        });
        const OldObject cubes("RDOLAPCubeManager", [&](CArchive& to) {
            to.writeValue(firstArchiveVersion);
            to.WriteObject(self);
            to.writeValue(DWORD{1});
            to.WriteObject(&cube);
        });
        cubesSelf = &cubes;
        const CObject* manager = nullptr;
        const OldObject dimension("RDOlapDimensionFieldDefinition", [&](CArchive& to) {
            writeField(to, u"Time", manager);
            writeWords(to, {0});
            to.writeString(u"Time");
            to.WriteObject(&cube);
        });
        const OldObject level("RDOlapGenerationFieldDefinition", [&](CArchive& to) {
            writeField(to, u"Year", manager);
            writeWords(to, {2});
            to.WriteObject(&dimension);
        });
        const OldObject fields("RDFieldManager", [&](CArchive& to) {
            to.writeValue(WORD{0x0501});
            to.WriteObject(self);
            // The manager has eight lists, each beginning with its count. Six are empty, and the
            // last two have one field each: the dimension, and then the level that refers to it.
            for (int kind = 0; kind < 6; ++kind) to.writeValue(DWORD{0});
            for (const OldObject* field : {&dimension, &level}) {
                to.writeValue(DWORD{1});
                to.WriteObject(field);
            }
            to.WriteObject(nullptr);
        });
        manager = &fields;
        const OldObject unused("RDPaigeManager", [&](CArchive& to) {
            to.writeValue(firstArchiveVersion);
            to.WriteObject(self);
        });
        const OldObject definition("RDReportDefinition", [&](CArchive& to) {
            // After the version come the report kind and the source kind, which the test finds
            // again as multiColumn and 3.
            writeWords(to, {0x0502, 2, 3, 4});
            to.writeValue(firstArchiveVersion);
            for (const TextView text : {u"a", u"b"}) to.writeString(text);
            for (const LONG value : {2880, 0, 0, 0}) to.writeValue(value);
            to.writeValue(WORD{1});
            // The printer must come directly before the fonts, since the reader finds its end by
            // searching for them. The fonts also refer to the printer, but by then it has been
            // written.
            to.WriteObject(&printer);
            to.WriteObject(&fonts);
            to.WriteObject(&unused);
            to.WriteObject(&cubes);
            to.WriteObject(&fields);
            for (int i = 0; i < 4; ++i) to.WriteObject(nullptr);  // no selections, no searches
            // The file has the order left, right, top, bottom, but a RECT has left, top, right,
            // bottom. The numbers 720, 700, 360, 300 are therefore read as {720, 360, 700, 300}.
            for (const LONG margin : {720, 700, 360, 300}) to.writeValue(margin);
            for (int i = 0; i < 2; ++i) to.writeValue(DWORD{0});  // no sort fields
            // Two pairs of areas follow.
            to.writeValue(DWORD{2});
            to.WriteObject(&whole);
            to.WriteObject(&details);
            to.WriteObject(nullptr);
            for (int i = 0; i < 4; ++i) to.writeValue(DWORD{0});
        });
        self = &definition;
        owner = areasAreItsOwn ? self : nullptr;
        // The pointers must be set by now, because the functions above run inside this call. The
        // objects are local, so the callback must write all that refers to them before it returns.
        writeDefinition(definition);
        out.close();
    }

    // Writes the definition to memory and reads it back. The error is returned, so that a test can
    // also expect a refusal.
    ErrorNumber load(bool areasAreItsOwn, std::unique_ptr<RDReportDefinition>& report) {
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        write(out, areasAreItsOwn, [&](const CObject& definition) { out.WriteObject(&definition); });
        EXPECT_EQ(file.seekToBegin(), errors::none);
        CArchive in(file.getFile(), CArchive::Mode::load);
        // The definition is read as part of this document, whose storage received a database in
        // SetUp.
        in.m_pDocument = document.get();
        return archiveReadObjectSafe(in, report);
    }

    // A failed ASSERT only leaves this function, and its caller goes on. The stream takes over the
    // file and must be flushed before the database is complete in the storage.
    static void writeDatabase(IStorage& storage) {
        auto file = std::make_unique<CZOleStreamFile>();
        ASSERT_EQ(file->createStream(storage, u"Database (TLV)", stgm::create | ownReadWrite), errors::none);
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        ASSERT_EQ(StoredDatabase().save(stream), errors::none);
        ASSERT_EQ(stream.flush(), errors::none);
    }

    static void SetUpTestSuite() { pinFonts(); }
    // The document has no storage to write the database into until newDocument has succeeded.
    void SetUp() override {
        ASSERT_TRUE(document->newDocument());
        writeDatabase(*document->rootStorage());
    }

    CountedPtr<StoredReport> document{new StoredReport};
};

TEST_F(ArchivedReport, HasAreasAndSettings) {
    std::unique_ptr<RDReportDefinition> report;
    ASSERT_EQ(load(true, report), errors::none);
    ASSERT_TRUE(report);
    EXPECT_EQ(report->reportKind, ReportKind::multiColumn);
    EXPECT_EQ(report->sourceKind, 3);
    EXPECT_EQ(report->detailColumnLayout.detailWidth, 2880);
    EXPECT_EQ(report->page().storedMargins(), (RECT{720, 360, 700, 300}));
    EXPECT_TRUE(report->databaseNeedsVerify);
    EXPECT_TRUE(report->getReportAreaPair());
    EXPECT_TRUE(report->getDetailArea());
    // The stored printer is skipped. The report gets this computer's printer, with the report's own fonts.
    ASSERT_TRUE(report->page().printer());
    EXPECT_EQ(report->getFontCache()->printer(), report->page().printer());
    EXPECT_GT(report->getFontCache()->getFont(u"Liberation Sans", 0, 0, {240, 0, 0, 0, 700})->height(), 0);
    const RDOlapCubeInfo* cube = report->getOlapCubes()->getCube(0);
    ASSERT_TRUE(cube);
    // The file names P7STARVS.DLL, which the reader replaces by the name of the current driver.
    EXPECT_EQ(cube->source().driverName, u"PQSOLAP.DLL");
    EXPECT_EQ(cube->source().cube, u"Sales");
    // The file has the connection text in plain form, but in memory it's kept encrypted.
    EXPECT_EQ(decryptConnectionText(cube->source().connectionText), u"P=a");
    const auto* level = objectCast<RDOlapGenerationFieldDefinition>(
        report->getFieldManager()->getFieldByKindAndIndex(FieldKind::olapGeneration, 0));
    ASSERT_TRUE(level);
    // The name comes from the dimension and the level, not from the stored name "Year".
    EXPECT_EQ(level->getDisplayName(), u"Time, Level 1");
    // Compares addresses: the dimension must refer to the very cube that the cube manager owns,
    // not to a second one.
    EXPECT_EQ(level->dimension()->cube(), cube);

    // The areas now have null in place of their report. The whole definition is refused, and no
    // partly read report may come back.
    std::unique_ptr<RDReportDefinition> refused;
    EXPECT_TRUE(load(false, refused));
    EXPECT_FALSE(refused);
}

// A whole document of the oldest version: the definition and everything around it.
class ArchivedDocument : public ArchivedReport {
protected:
    // The defaults make a file that can be read. Tests change single values to have it refused.
    struct Head {
        WORD schema = 0x0502;
        WORD major = 5;
        WORD minor = 1;
    };

    static std::string contents(const Head& head) {
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        // All of this is written inside the callback, because the definition exists only there.
        // The formulas refer to it later as an object that is already in the archive.
        write(out, true, [&](const CObject& definition) {
            writeWords(out, {head.schema, head.major, head.minor});
            out.writeString(u"Oldest");
            writeWords(out, {3, 0});
            out.WriteObject(&definition);
            // The print date and the print time.
            for (const LONG value : {40000, 3600}) out.writeValue(value);
            out.writeValue(WORD{1});
            const OldObject formulas("RDReportFormulaInterface", [&](CArchive& to) {
                to.writeValue(firstArchiveVersion);
                to.WriteObject(&definition);
                to.WriteObject(nullptr);
                to.writeValue(firstArchiveVersion);
                to.WriteObject(nullptr);
            });
            out.WriteObject(&formulas);
            // The fields of the document itself, which has no subreports.
            out.writeValue(firstArchiveVersion);
            // The first number is the day of the last modification.
            for (const LONG value : {36000, 60, 9}) out.writeValue(value);
            out.writeValue(WORD{0});
            // The numbers of the streams with the data of the last run.
            writeWords(out, {3, 1, 1, firstArchiveVersion});
            // The numbers 4, 5 and 6 are the ones at the end of the stream names that `file`
            // creates, such as "SavedRecordsStream 5l". They must stay the same in both places.
            for (const LONG number : {4, 0, 5, 0, 0, 6}) out.writeValue(number);
        });
        // `write` has closed the archive, so nothing is still waiting in its buffer.
        const std::vector<BYTE> bytes = file.detach();
        return {bytes.begin(), bytes.end()};
    }

    // Makes a report file in memory, with a database and saved data.
    static CountedPtr<IStorage> file(const std::string& contents) {
        CountedPtr<IStorage> storage;
        EXPECT_EQ(StgCreateDocfileOnILockBytes(createMemoryLockBytes().get(), stgm::create | ownReadWrite,
                                               storage.out()),
                  S_OK);
        writeDatabase(*storage);
        for (const TextView name : {u"DataSource0 4l", u"SavedRecordsStream 5l", u"MemoValuesStream 6l"})
            EXPECT_EQ(writeStream(*storage, name, "old"), S_OK);
        EXPECT_EQ(writeStream(*storage, u"Contents", contents), S_OK);
        return storage;
    }
};

TEST_F(ArchivedDocument, IsReadAndThenSavedInTheCurrentVersion) {
    const auto storage = file(contents({}));
    ASSERT_EQ(document->loadFromGivenStorage(storage.get()), errors::none);
    EXPECT_EQ(document->reportName, u"Oldest");
    // The head contains 5 and 1, but the document reports 5.0.0.
    EXPECT_EQ(document->version, (ReportVersion{5, 0, 0}));
    EXPECT_EQ(document->getPrintDate(), 40000);
    EXPECT_EQ(document->getPrintTime(), 3600);
    EXPECT_EQ(document->modificationDay(), 36000);
    EXPECT_EQ(document->report().reportKind, ReportKind::multiColumn);
    EXPECT_FALSE(document->report().isChangingStructure());
    // The saved data is dropped, because its format is too old.
    EXPECT_FALSE(document->getSaveDataWithReport());
    // The storage received five streams: the database, three with saved data, and the contents.
    // Loading removes the three from the storage itself, so two are left.
    EXPECT_THAT(contentsOf(*storage), testing::SizeIs(2));

    // Saving writes the current version.
    ASSERT_EQ(document->saveToGivenStorage(storage.get(), true), errors::none);
    const CountedPtr<StoredReport> again(new StoredReport);
    ASSERT_EQ(again->loadFromGivenStorage(storage.get()), errors::none);
    EXPECT_EQ(again->version, ReportVersion());
    EXPECT_TRUE(again->saved() == document->saved());
    EXPECT_EQ(again->getPrintDate(), 40000);
}

TEST_F(ArchivedDocument, RefusesOtherVersions) {
    // The schema must be exactly 0x0502, as one more and one less are both refused. The other two
    // numbers have an upper limit of 5.1 and are compared in order: 5.2 and 6.0 are too new, but
    // 4.9 is accepted, because its major number is lower and the 9 then doesn't matter.
    const struct {
        Head head;
        ErrorNumber error;
    } cases[] = {{{0x1000, 5, 1}, 29825}, {{0x0503, 5, 1}, 29831}, {{0x04FF, 5, 1}, 29831},
                 {{0x0502, 5, 2}, 29832}, {{0x0502, 6, 0}, 29832}, {{0x0502, 4, 9}, {}}};
    for (const auto& one : cases) {
        const CountedPtr<StoredReport> read(new StoredReport);
        EXPECT_EQ(read->loadFromGivenStorage(file(contents(one.head)).get()), one.error);
        EXPECT_EQ(read->lastError(), one.error);
    }
}

TEST_F(ArchivedDocument, SurvivesDamage) {
    const std::string whole = contents({});
    for (std::size_t i = 0; i < whole.size(); ++i) {
        std::string damaged = whole;
        // Every third byte has all its bits inverted, and the others have just the lowest bit
        // changed. A 5 becomes 0xFA at index 0, but 4 at index 1. Small changes produce plausible
        // counts and references, which get further into the reader.
        damaged[i] = static_cast<char>(damaged[i] ^ (i % 3 == 0 ? 0xFF : 1));
        const CountedPtr<StoredReport> read(new StoredReport);
        // Some changes still leave a readable file, so no error is demanded. A report that was
        // loaded must then also survive being saved.
        if (!read->loadFromGivenStorage(file(damaged).get())) read->saved();
        const CountedPtr<StoredReport> cut(new StoredReport);
        // The reader needs the contents up to the last byte, so each shorter beginning, even the
        // empty one, must give an error.
        EXPECT_TRUE(cut->loadFromGivenStorage(file(whole.substr(0, i)).get())) << "cut at " << i;
    }
}

}  // namespace
}  // namespace varnock
