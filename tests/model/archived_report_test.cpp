// The definition of the oldest report files.
#include "fields/definitions/olap_fields.h"
#include "fields/formats/conditioned_format.h"
#include "foundation/text/connection_text.h"
#include "support/archived_object.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

constexpr WORD firstVersion = 0x0500;

void writeWords(CArchive& out, std::initializer_list<WORD> words) {
    for (const WORD word : words) out.writeValue(word);
}

void writeOptions(CArchive& out, AreaPairKind kind, bool isHeader) {
    writeWords(out, {firstVersion, firstVersion, static_cast<WORD>(kind), isHeader});
    // Neither a section's nor hidden anywhere, and without page control.
    writeWords(out, {0, 1, 1, 0, 0, 0, 0, 0, 0, 0});
    out.writeValue(LONG{-1});
    out.writeValue(firstVersion);
    for (const ConditionId id : RDSectionOptionsInstance::description().storedConditions) {
        if (id <= FormatConditions::newestInArchives) out.WriteObject(nullptr);
    }
}

struct WrittenArea : Written {
    WrittenArea(const CObject*& pair, AreaPairKind kind, bool isHeader)
        : Written("RDArea", [&pair, kind, isHeader](CArchive& out) {
              out.writeValue(firstVersion);
              writeOptions(out, kind, isHeader);
              out.WriteObject(pair);
              writeWords(out, {firstVersion, firstVersion, static_cast<WORD>(kind), 0, isHeader});
              out.writeValue(DWORD{0});
              out.writeValue(DWORD{0});
          }) {}
};

struct WrittenPair : Written {
    WrittenPair(const char* name, const CObject*& report, AreaPairKind kind)
        : Written(name,
                  [this, &report, kind](CArchive& out) {
                      out.writeValue(firstVersion);
                      out.WriteObject(report);
                      writeWords(out, {firstVersion, static_cast<WORD>(kind), 0});
                      out.WriteObject(&header);
                      out.WriteObject(&footer);
                      out.writeValue(firstVersion);
                  }),
          header(self, kind, true),
          footer(self, kind, false) {}

    const CObject* self = this;
    WrittenArea header;
    WrittenArea footer;
};

// The part that all fields have.
void writeField(CArchive& out, TextView name) {
    out.writeValue(firstVersion);
    out.writeString(name);
    writeWords(out, {static_cast<WORD>(ValueType::string), 8});
    out.WriteObject(nullptr);
    out.writeString(u"");
    out.writeValue(firstVersion);
}

class ArchivedReport : public testing::Test {
protected:
    // `owner` is the report that its areas name.
    ErrorNumber load(bool areasAreItsOwn, std::unique_ptr<RDReportDefinition>& report) {
        const CObject* self = nullptr;
        const CObject* owner = nullptr;
        const WrittenPair whole("RDReportAreaPair", owner, AreaPairKind::report);
        const WrittenPair details("RDDetailArea", owner, AreaPairKind::details);
        const CObject* cubesSelf = nullptr;
        const Written cube("RDOlapCubeInfo", [&](CArchive& out) {
            out.writeValue(firstVersion);
            out.WriteObject(cubesSelf);
            for (const TextView text : {u"OLE DB", u"", u"P7STARVS.DLL", u"", u"Sales", u"ann", u"P=a"}) {
                writeWords(out, {text.empty()});
                if (!text.empty()) out.writeString(text);
            }
        });
        const Written cubes("RDOLAPCubeManager", [&](CArchive& out) {
            out.writeValue(firstVersion);
            out.WriteObject(self);
            out.writeValue(DWORD{1});
            out.WriteObject(&cube);
        });
        cubesSelf = &cubes;
        const Written dimension("RDOlapDimensionFieldDefinition", [&](CArchive& out) {
            writeField(out, u"Time");
            writeWords(out, {0});
            out.writeString(u"Time");
            out.WriteObject(&cube);
        });
        const Written level("RDOlapGenerationFieldDefinition", [&](CArchive& out) {
            writeField(out, u"Year");
            writeWords(out, {2});
            out.WriteObject(&dimension);
        });
        const Written fields("RDFieldManager", [&](CArchive& out) {
            out.writeValue(WORD{0x0501});
            out.WriteObject(self);
            for (int kind = 0; kind < 6; ++kind) out.writeValue(DWORD{0});
            for (const Written* field : {&dimension, &level}) {
                out.writeValue(DWORD{1});
                out.WriteObject(field);
            }
            out.WriteObject(nullptr);
        });
        const Written definition("RDReportDefinition", [&](CArchive& out) {
            writeWords(out, {0x0502, 2, 3, 4});
            out.writeValue(firstVersion);
            for (const TextView text : {u"a", u"b"}) out.writeString(text);
            for (const LONG value : {2880, 0, 0, 0}) out.writeValue(value);
            out.writeValue(WORD{1});
            for (int i = 0; i < 3; ++i) out.WriteObject(nullptr);  // printer, fonts, and one that has no use
            out.WriteObject(&cubes);
            out.WriteObject(&fields);
            for (int i = 0; i < 4; ++i) out.WriteObject(nullptr);  // selections and searches
            for (const LONG margin : {720, 700, 360, 300}) out.writeValue(margin);
            for (int i = 0; i < 2; ++i) out.writeValue(DWORD{0});  // sort fields
            out.writeValue(DWORD{2});
            out.WriteObject(&whole);
            out.WriteObject(&details);
            out.WriteObject(nullptr);
            for (int i = 0; i < 4; ++i) out.writeValue(DWORD{0});
        });
        self = &definition;
        owner = areasAreItsOwn ? self : nullptr;
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        out.WriteObject(&definition);
        out.close();
        EXPECT_EQ(file.seekToBegin(), errors::none);
        CArchive in(file.getFile(), CArchive::Mode::load);
        in.m_pDocument = document.get();
        return archiveReadObjectSafe(in, report);
    }

    void SetUp() override {
        ASSERT_TRUE(document->newDocument());
        auto file = std::make_unique<CZOleStreamFile>();
        ASSERT_EQ(file->createStream(*document->rootStorage(), u"Database (TLV)",
                                     stgm::create | stgm::readWrite | stgm::shareExclusive),
                  errors::none);
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        ASSERT_EQ(StoredDatabase().save(stream), errors::none);
        ASSERT_EQ(stream.flush(), errors::none);
    }

    CountedPtr<StoredReport> document{new StoredReport};
};

TEST_F(ArchivedReport, HasAreasAndSettings) {
    std::unique_ptr<RDReportDefinition> report;
    ASSERT_EQ(load(true, report), errors::none);
    ASSERT_TRUE(report);
    EXPECT_EQ(report->reportKind, ReportKind::multiColumn);
    EXPECT_EQ(report->sourceKind, 3);
    EXPECT_EQ(report->detailColumnLayout.values[0], 2880);
    EXPECT_EQ(report->storedMargins(), (RECT{720, 360, 700, 300}));
    EXPECT_TRUE(report->databaseNeedsVerify);
    EXPECT_TRUE(report->getReportAreaPair());
    EXPECT_TRUE(report->getDetailArea());
    EXPECT_TRUE(report->getPrinter());
    const RDOlapCubeInfo* cube = report->getOlapCubes()->getCube(0);
    ASSERT_TRUE(cube);
    EXPECT_EQ(cube->source().driverName, u"PQSOLAP.DLL");
    EXPECT_EQ(cube->source().cube, u"Sales");
    EXPECT_EQ(decryptConnectionText(cube->source().connectionText), u"P=a");
    const auto* level = objectCast<RDOlapGenerationFieldDefinition>(
        report->getFieldManager()->getFieldByKindAndIndex(FieldKind::olapGeneration, 0));
    ASSERT_TRUE(level);
    EXPECT_EQ(level->getDisplayName(), u"Time, Level 1");
    EXPECT_EQ(level->dimension()->cube(), cube);

    std::unique_ptr<RDReportDefinition> refused;
    EXPECT_TRUE(load(false, refused));
    EXPECT_FALSE(refused);
}

}  // namespace
}  // namespace varnock
