#include <gmock/gmock.h>

#include "charts/model/chart_object.h"
#include "legacy_files.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/drawing_object.h"
#include "model/objects/ole_object.h"

namespace varnock::legacy_file {
namespace {

using testing::HasSubstr;

// The areas of a report with one group are numbered: 0 report header, 1 page header, 2 group header,
// 3 details, 4 group footer, 5 report footer, 6 page footer, 7 second report footer.
Report groupedSales() {
    Report report;
    const Bytes landscape = padded("Gone", 32) + words({0x030A, 0, 46, 0}) + dword(0x10001) + words({2});
    report.printer = chunk(4117, words({8, 13, 13, 0}) + padded("Gone", 6)) + chunk(4118, landscape);
    const Bytes twice = reference(text(4109, "twice"));
    const Bytes factor =
        reference(text(4161, words({0, 6, 0}) + padded("factor", 256) + padded("By?", 256) + "2"));
    report.formulas = chunk(4107, words({2, 1})) + chunk(4108, words({6, 8, 1, 0, 0, 3})) +
                      text(4109, "twice") + text(4110, "{sales.amount} * {?factor} * {@one}") + amount +
                      factor + reference(text(4109, "one")) + chunk(4108, words({6, 8, 0, 0, 0})) +
                      text(4109, "one") + text(4110, "1") + factor;
    report.savedHeader = '\1' + real(100);
    report.bands = {
        band(1000,
             {line({}, {run("Our "), run("sales"), run("")}), line({item(0, literal("of\r\nMay"), 2)}),
              line({}, {run("lost")})},
             {.graphics = {graphic(6000, 500, picture())}}),
        band(2000, {line({item(0, literal("unseen"))})}, {.visible = false}),
        band(4000, {line({item(0, product), item(1500, twice)}), line({item(0, note)})},
             {.suppressesBlankLines = true}),
        band(6000, {line({item(0, literal("all")), item(1500, sumOf(amount, 5))})}),
        band(7000, {line({item(0, literal("page")), item(1500, reference(chunk(4116, words({5}))))})}),
        band(8000, {line({item(0, literal("end"))})})};
    report.groups = {chunk(4114, words({0, 0, 0, 0})) + region +
                     band(3000, {line({item(0, reference(chunk(4160, words({0, 0}))))})}) +
                     band(5000, {line({item(1500, sumOf(amount, 4))})})};
    report.lines = {chunk(4136, words({1, 0, 1, 20, 0, 0, 2, 0, 0, 32767, 2, 0, 3000, 32767})) + chunk(1)};
    report.boxes = {chunk(4137, padded(words({1, 0, 1, 20}), 44) + words({2, 0, 0, 0, 4, 0, 3100, 32767})) +
                    chunk(1)};
    return report;
}
const std::string groupedWords =
    "Our sales of May North apples 2 cr\u00E8me 1 South pears 4 ripe plums 6 5 all 6 end page 1";

Report crossTabOfFields() {
    return {.bands = {band(1000, {}, {.graphics = {graphic(0, 4000, chart(2, sumOf(amount)))}}), band(2000),
                      chunk(4141, words({1, 1, 1, 0, 0, 0, 0, 0, 0})) + amount + region + product,
                      band(4000, {line({item(0, note)})}, {.visible = false}), band(7000)}};
}

Report crossTabOfItems() {
    const auto cell = [](const Bytes& shown) {
        return chunk(4146, words({0})) + chunk(4148) + item(0, shown);
    };
    const Bytes sum = cell(sumOf(amount));
    const Bytes descending = chunk(4145, padded(words({0, 0, 0, 1}), 14));
    return {.major = 3,
            .bands = {band(2000),
                      chunk(4141, words({1, 1, 200})) + band(4000, {line({item(0, note)})}) +
                          chunk(4144, words({3, 3})) + chunk(4146, words({0})) + chunk(4147) + cell(region) +
                          cell(literal("Both")) + cell(product) + sum + sum + cell(literal("All")) + sum +
                          sum + descending + region + descending + product,
                      band(7000)}};
}

class LegacyReport : public RunningReportTest {
protected:
    // Writes a compound file with the report's contents and an object of another program, "Sketch".
    void writeCompound(const std::string& name, const Bytes& contents) const {
        CountedPtr<IStorage> root;
        CountedPtr<IStorage> object;
        ASSERT_EQ(StgCreateDocfile(folder_.text(name), stgm::create | ownReadWrite, root.out()), S_OK);
        ASSERT_EQ(writeStream(*root, u"CONTENTS", contents), S_OK);
        ASSERT_EQ(root->CreateStorage(u"Sketch", stgm::create | ownReadWrite, object.out()), S_OK);
        ASSERT_EQ(writeStream(*object, u"Strokes", "zigzag"), S_OK);
    }
    ErrorNumber tryOpen(const Bytes& file, Document& document) const {
        document = new RunningDocument;
        return document->openDocument(folder_.write("tried.rpt", file), AccessMode::readOnly, false);
    }
};

TEST_F(LegacyReport, ShowsItsSavedDataAndIsSavedInTheCurrentFormat) {
    for (const bool isCompound : {false, true}) {
        for (const AccessMode mode : {AccessMode::edit, AccessMode::readOnly}) {
            if (isCompound)
                writeCompound("old.rpt", groupedSales().bytes());
            else
                folder_.write("old.rpt", groupedSales().bytes());
            const std::string before = folder_.read("old.rpt");
            {
                const Document document = open("old.rpt", mode);
                ASSERT_TRUE(document->reportDefinition());
                EXPECT_FALSE(document->isModified());
                EXPECT_TRUE(document->hasSavedData());
                // In read-only mode, the report is saved before any record has been read.
                if (mode == AccessMode::edit) {
                    EXPECT_EQ(wordsOf(*document), groupedWords);
                }
                ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
            }
            EXPECT_TRUE(folder_.read("old.rpt") == before);
            EXPECT_EQ(wordsOf(*open("new.rpt")), groupedWords);
        }
    }
}

TEST_F(LegacyReport, IsReadFromAGivenStorageWhichOnlyASaveChanges) {
    writeCompound("old.rpt", groupedSales().bytes());
    CountedPtr<IStorage> storage;
    ASSERT_EQ(StgOpenStorage(folder_.text("old.rpt"), ownReadWrite, storage.out()), S_OK);
    const auto before = contentsOf(*storage);
    for (const bool isSaved : {false, true}) {
        const Document document(new RunningDocument);
        ASSERT_EQ(document->loadFromGivenStorage(storage.get()), errors::none);
        EXPECT_EQ(wordsOf(*document), groupedWords);
        if (isSaved) continue;
        EXPECT_EQ(contentsOf(*storage), before);
        ASSERT_EQ(document->saveToGivenStorage(storage.get(), true), errors::none);
    }
}

TEST_F(LegacyReport, IsReplacedOnlyWhenItsUserAgreesAndNobodyElseHasIt) {
    const CString path = folder_.write("old.rpt", groupedSales().bytes());
    const auto save = [&](MessageBoxButton answer) {
        const Document document = open("old.rpt");
        document->setModified(true, false);
        const MessageBoxHook former =
            setMessageBoxHook([=](Window*, TextView, TextView, DWORD) { return answer; });
        document->onFileSave();
        setMessageBoxHook(former);
        return StgIsStorageFile(path) == S_OK;
    };
    EXPECT_FALSE(save(MessageBoxButton::no));
    {
        CZFile other;
        ASSERT_EQ(other.open(path, CFile::modeRead | CFile::shareDenyWrite), errors::none);
        EXPECT_FALSE(save(MessageBoxButton::yes));
    }
    EXPECT_TRUE(save(MessageBoxButton::yes));
    EXPECT_EQ(wordsOf(*open("old.rpt")), groupedWords);
}

TEST_F(LegacyReport, OpenedThroughATemporaryCopyItIsSavedUnderItsOwnName) {
    const CString path = folder_.write("old.rpt", groupedSales().bytes());
    const Document document(new RunningDocument);
    ASSERT_EQ(document->openReport(path, AccessMode::readOnly, true), errors::none);
    EXPECT_EQ(document->saveToFile(path, false), errors::none);
    EXPECT_EQ(wordsOf(*open("old.rpt")), groupedWords);
}

TEST_F(LegacyReport, LinesBecomeSectionsWithGraphicsAndDrawings) {
    Document document;
    ASSERT_EQ(tryOpen(groupedSales().bytes(), document), errors::none);
    const RDReportDefinition& report = *document->reportDefinition();
    EXPECT_EQ(document->summaryInfo()->getTitle(), u"Fruit");
    EXPECT_EQ(report.page().storedMargins().top, 400);
    EXPECT_EQ(report.page().printer()->settings()->dmOrientation, DEVMODEW::landscape);

    // The text that can grow ends a section, and the picture is in a section of its own, which lies under
    // both others.
    const auto& headers = report.getReportAreaPair()->headerArea().sections();
    ASSERT_EQ(headers.size(), 3u);
    EXPECT_TRUE(headers[0]->getOptions().underlaySection && headers[0]->objects().at(0)->isOleObject());
    EXPECT_EQ(headers[1]->objects().at(1)->getPosition().y, headers[2]->getHeight());
    EXPECT_TRUE(headers[2]->objects().empty());

    const RDSection& groupHeader = *report.getSection(AreaPairKind::group, 0, 0, true);
    const auto& rule = dynamic_cast<const RDLineObject&>(*groupHeader.objects().at(1));
    EXPECT_TRUE(rule.isHorizontal());
    EXPECT_EQ(rule.getPosition().y, groupHeader.getHeight() - 20);
    const auto& box = dynamic_cast<const RDBoxObject&>(*groupHeader.objects().at(2));
    EXPECT_EQ(box.endSection(), report.getSection(AreaPairKind::group, 0, 0, false));
    EXPECT_TRUE(box.extendToBottomOfSection);
}

TEST_F(LegacyReport, GroupsKeepTheirOrderAndTheirChart) {
    Report report = groupedSales();
    report.groupSorts = {chunk(4113, words({1})) + sumOf(amount, 4)};
    report.bands[0] = band(1000, {}, {.graphics = {graphic(0, 5000, chart(2, sumOf(amount, 4)))}});
    Document document;
    ASSERT_EQ(tryOpen(report.bytes(), document), errors::none);
    const std::string words = wordsOf(*document);
    EXPECT_THAT(words, testing::AllOf(HasSubstr("Harvest"), HasSubstr("plums 6 5 North apples")));
    ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
    EXPECT_EQ(wordsOf(*open("new.rpt")), words);
}

TEST_F(LegacyReport, BothFormsOfCrossTabsAreTotalled) {
    const std::pair<Report, std::string> cases[] = {
        {crossTabOfFields(), "North South Total apples 1.00 0.00 1.00 pears 0.00 2.00 2.00"},
        {crossTabOfItems(), "South North Both plums 3 0 3 pears 2 0 2 apples 0 1 1 All 5 1 6"}};
    for (const auto& [report, expected] : cases) {
        Document document;
        ASSERT_EQ(tryOpen(report.bytes(), document), errors::none);
        const std::string words = wordsOf(*document);
        EXPECT_THAT(words, testing::AllOf(HasSubstr(expected), testing::Not(HasSubstr("ripe"))));
        for (const RDAnalysisObject* chart : document->reportDefinition()->grids().analysisObjects())
            EXPECT_TRUE(chart->hasValueGridKind(ValueGridKind::crossTab));
        ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
        EXPECT_EQ(wordsOf(*open("new.rpt")), words);
    }
}

TEST_F(LegacyReport, ObjectsOfOtherProgramsMoveIntoTheNewFile) {
    const Report report{
        .bands = {band(2000, {},
                       {.graphics = {graphic(0, 500, text(4128, "Sketch") + chunk(4139, Bytes(6, 0)))}})},
        .hasData = false};
    writeCompound("old.rpt", report.bytes());
    ASSERT_EQ(open("old.rpt")->saveToFile(folder_.text("new.rpt"), false), errors::none);
    CountedPtr<IStorage> saved;
    ASSERT_EQ(StgOpenStorage(folder_.text("new.rpt"), ownRead, saved.out()), S_OK);
    EXPECT_EQ(contentsOf(*saved)["Embedding 1/Strokes"], "zigzag");

    Document document;
    EXPECT_EQ(tryOpen(report.bytes(), document), errors::invalidRecord);
}

TEST_F(LegacyReport, LabelsStayLabelsWithoutTheirData) {
    Report report = groupedSales();
    report.options = chunk(4131, words({3000, 1400, 100, 0, 0})) + text(4135, "Address");
    folder_.write("old.rpt", report.bytes());
    const Document document = open("old.rpt", AccessMode::withoutSavedData);
    EXPECT_FALSE(document->hasSavedData() || document->getSaveDataWithReport());
    EXPECT_EQ(document->reportDefinition()->reportKind, ReportKind::label);
    EXPECT_EQ(document->reportDefinition()->detailColumnLayout.detailHeight, 1400);

    RunningDocument* subreport = nullptr;
    ASSERT_EQ(createListing(u"Regions", u"Region")->importSubreport(folder_.text("old.rpt"), subreport),
              errors::none);
}

TEST_F(LegacyReport, InvalidFilesAreRefusedWithTheReason) {
    const auto showing = [](const Bytes& shown) {
        return Report{.bands = {band(2000, {line({item(0, shown)})})}}.bytes();
    };
    Bytes endless = amount;
    for (int depth = 0; depth < 3000; ++depth) endless = sumOf(endless, 0);
    const std::pair<Bytes, LONG> cases[] = {
        {chunk(4097, lostTable()), 14563},
        {chunk(4096, Bytes(40, 1)), 14563},
        {Report{.major = 11}.bytes(), 29832},
        {showing(reference(text(4104, "region"))), 31811},
        {showing(sumOf(amount, 99)), 14596},
        {showing(endless), 14563},
        {Report{.bands = {band(2000, {}, {.graphics = {graphic(0, 500, chart(7, amount))}})}}.bytes(),
         14563}};
    for (const auto& [file, number] : cases) {
        Document document;
        EXPECT_EQ(tryOpen(file, document).value(), number);
        EXPECT_TRUE(!document->reportDefinition() && document->path().empty());
    }
}

TEST_F(LegacyReport, CutOrAlteredFilesGiveAnErrorOrASoundReport) {
    int opened = 0;
    const auto tryAll = [&](const Bytes& file) {
        Document document;
        if (tryOpen(file, document) || ++opened % 32 != 0) return;
        wordsOf(*document);
        if (!document->saveToFile(folder_.text("new.rpt"), true)) open("new.rpt");
    };
    for (const Report& report : {groupedSales(), crossTabOfFields(), crossTabOfItems()}) {
        const Bytes whole = report.bytes();
        std::set<Bytes> known;
        for (std::size_t start = 0, size = 0; start < whole.size(); start += 4 + size) {
            size = BYTE(whole[start + 2]) | BYTE(whole[start + 3]) << 8;
            const Bytes before = whole.substr(0, start);
            const Bytes after = whole.substr(start + 4 + size);
            if (!known.insert(whole.substr(start, 4 + size)).second) continue;
            tryAll(before);
            tryAll(before + after);
            tryAll(before + whole.substr(start, 2) + words({int(size / 2)}) +
                   whole.substr(start + 4, size / 2) + after);
            for (std::size_t at = 0; at < std::min<std::size_t>(size, 30); at += 1 + at % 3) {
                Bytes altered = whole;
                altered[start + 4 + at] ^= at % 2 ? '\xFF' : '\x01';
                tryAll(altered);
            }
        }
    }
    EXPECT_GT(opened, 100);
}

}  // namespace
}  // namespace varnock::legacy_file
