// A report definition as a whole: its groups, formulas and settings, and how they are saved.
#include "model/report/report_definition.h"

#include <gmock/gmock.h>

#include "fields/definitions/olap_fields.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/summary_field.h"
#include "foundation/text/connection_text.h"
#include "model/changes/change_records.h"
#include "model/groups/sort_field.h"
#include "model/report/report_alert.h"
#include "support/memory_records.h"
#include "support/stored_report.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

// Returns the sections in the report's order, such as "RH PH 1H D 1F RF PF": headers and footers of the
// report, the page and the first group around the details.
std::string order(const RDReportDefinition& report) {
    std::string text;
    for (const RDSection* section : report.sections()) {
        const SectionCode& code = section->code();
        if (!text.empty()) text += ' ';
        switch (code.kind) {
            case AreaPairKind::page:
                text += 'P';
                break;
            case AreaPairKind::report:
                text += 'R';
                break;
            case AreaPairKind::group:
                text += static_cast<char>('1' + code.groupNumber);
                break;
            default:
                text += 'D';
                continue;
        }
        text += code.isHeader ? 'H' : 'F';
    }
    return text;
}

TEST(ReportDefinition, KeepsItsSectionsInOrder) {
    const auto document = StoredReport::create();
    RDReportDefinition& report = document->report();
    EXPECT_EQ(order(report), "RH PH D RF PF");
    RDGroupAreaPair& region = document->addGroup(u"Orders.Region");
    RDGroupAreaPair& city = document->addGroup(u"Orders.City");
    RDGroupAreaPair& date = document->addGroup(u"Orders.Date");
    EXPECT_EQ(order(report), "RH PH 1H 2H 3H D 3F 2F 1F RF PF");
    EXPECT_THAT(document->changes, Contains(DWORD{1027}));
    report.addSection(city.createSection(false, 0));
    EXPECT_EQ(order(report), "RH PH 1H 2H 3H D 3F 2F 2F 1F RF PF");
    EXPECT_EQ(report.sections()[7], city.footerArea().sections()[0].get());
    report.deleteSection(*city.footerArea().sections()[0]);
    // An area that has lost its last section can get a new one.
    RDReportAreaPair& whole = *report.getReportAreaPair();
    report.deleteSection(*whole.headerArea().sections()[0]);
    report.addSection(whole.createSection(true, 0));
    EXPECT_EQ(order(report), "RH PH 1H 2H 3H D 3F 2F 1F RF PF");

    EXPECT_EQ(report.getAreaPairForLevel(0), report.getReportAreaPair());
    EXPECT_EQ(report.getAreaPairForLevel(2), &city);
    EXPECT_EQ(report.getAreaPairForLevel(4), report.getDetailArea());
    EXPECT_EQ(report.getSection(AreaPairKind::group, 0, 5, true), nullptr);

    report.reorderGroups({&date, &region, &city});
    EXPECT_EQ(report.getGroupAreaPair(0), &date);
    EXPECT_EQ(region.code().groupNumber, 1);
    EXPECT_EQ(order(report), "RH PH 1H 2H 3H D 3F 2F 1F RF PF");

    struct Listener : CZObject {
        void update(CZObject*, DWORD hint1, WordParam hint2) override {
            if (hint1 == hint::groupNumberChanged) oldNumber = *reinterpret_cast<const DWORD*>(hint2);
        }
        DWORD oldNumber = 99;
    } listener;
    city.addDependant(&listener);
    report.deleteGroup(date);
    EXPECT_EQ(listener.oldNumber, 2u);
    EXPECT_EQ(city.groupOptions().orderFormula()->storedName(), u"Group #2 Order");
    EXPECT_EQ(report.getGroupAreaPair(0), &region);
    EXPECT_EQ(city.groupOptions().groupNumber(), 1);
    EXPECT_EQ(order(report), "RH PH 1H 2H D 2F 1F RF PF");
}

// Makes a report with something of each kind that a definition saves itself, such as a group and an alert.
CountedPtr<StoredReport> makeFullReport() {
    auto document = StoredReport::create();
    RDReportDefinition& report = document->report();
    document->addGroup(u"Orders.Region");
    document->addGroup(u"Orders.City");
    RDFormulaFieldDefinition& formula = document->addFormula(u"Tax", u"{Orders.Amount} * 0.2");
    report.recordSort().set(0, std::make_unique<RDSortField>(&formula, QVSortDirection::descending));
    RDFieldDefinition* total = nullptr;
    SummarySettings sum{.areaPair = report.getGroupAreaPair(0), .field = &document->field(u"Orders.Amount")};
    EXPECT_EQ(document->fieldsOf().getOrCreateSummaryField(sum, total), errors::none);
    report.groupSort().set(0, std::make_unique<RDSortField>(total));
    report.setFormulaText(*report.getSpecialFormula(SpecialFormula::recordSelection), u"{@Tax} > 100",
                          QVFormulaSyntax::varnock);
    CountedPtr<RDReportAlert> alert(new RDReportAlert(&report.alerts()));
    alert->setName(u"High");
    alert->setDefaultMessage(u"High tax");
    alert->setEnabled(true);
    EXPECT_TRUE(report.alerts().add(alert.get()));
    OlapCubeSource source;
    source.cube = u"Unused";
    report.getOlapCubes()->add(new RDOlapCubeInfo(source));
    source.cube = u"Sales";
    source.userName = u"ann";
    source.connectionText = encryptConnectionText(u"Provider=MSOLAP;PWD=secret#Sales");
    const OlapCubePtr sales(new RDOlapCubeInfo(source));
    report.getOlapCubes()->add(sales);
    RDOlapDimensionFieldDefinition* dimension = nullptr;
    EXPECT_EQ(document->fieldsOf().getOrCreateOlapDimensionField(*sales, u"Time", dimension), errors::none);
    report.page().setMargins({720, 500, 720, ReportPage::marginNotSet});
    report.page().pagesAcross = 3;
    report.databaseSettings.enableSelectDistinctRecords = true;
    report.detailColumnLayout.detailHeight = 77;
    EXPECT_EQ(report.endChangingReportStructure(true), errors::none);
    return document;
}

TEST(ReportDefinition, ComesBackFromItsRecords) {
    const auto document = makeFullReport();
    const std::vector<BYTE> bytes = document->saved();
    const auto again = StoredReport::loaded(bytes);
    const RDReportDefinition& report = again->report();
    EXPECT_EQ(order(report), "RH PH 1H 2H D 2F 1F RF PF");
    EXPECT_EQ(report.getGroupAreaPair(1)->groupField(), &again->field(u"Orders.City"));
    EXPECT_EQ(again->fieldsOf().findFormulaFieldByName(u"Tax")->text(), u"{Orders.Amount} * 0.2");
    ASSERT_EQ(report.recordSort().all().size(), 1u);
    EXPECT_EQ(report.recordSort().all()[0]->getField(), &again->field(u"@Tax"));
    ASSERT_EQ(report.groupSort().all().size(), 1u);
    const auto* total = objectCast<RDSummaryFieldDefinition>(report.groupSort().all()[0]->getField());
    ASSERT_TRUE(total);
    EXPECT_EQ(total->areaPair(), report.getGroupAreaPair(0));
    const RDFormulaFieldDefinition* selection = report.getSpecialFormula(SpecialFormula::recordSelection);
    EXPECT_EQ(selection->text(), u"{@Tax} > 100");
    EXPECT_TRUE(selection->hasCode());
    ASSERT_EQ(report.alerts().all().size(), 1u);
    EXPECT_EQ(report.alerts().all()[0]->defaultMessage(), u"High tax");
    ASSERT_EQ(report.getOlapCubes()->cubes().size(), 1u);
    RDOlapCubeInfo& cube = *report.getOlapCubes()->getCube(0);
    EXPECT_EQ(cube.source().cube, u"Sales");
    EXPECT_EQ(cube.source().userName, u"");
    EXPECT_EQ(decryptConnectionText(cube.source().connectionText), u"Provider=MSOLAP#Sales");
    EXPECT_TRUE(again->fieldsOf().findOlapDimensionField(cube, u"Time"));
    EXPECT_EQ(report.page().storedMargins().bottom, ReportPage::marginNotSet);
    EXPECT_EQ(report.page().pagesAcross, 3);
    EXPECT_TRUE(report.databaseSettings.enableSelectDistinctRecords);
    EXPECT_EQ(report.detailColumnLayout.detailHeight, 77);
    EXPECT_EQ(again->saved(), bytes);
}

TEST(ReportDefinition, TakesOlderFilesWithFewerSettings) {
    auto document = StoredReport::create();
    document->addGroup(u"Orders.Region");
    document->report().page().pagesAcross = 3;
    document->report().multiplyFontSize = 50;

    // Makes the file of an older version: the first record has only its oldest fields, and the rest is
    // unchanged.
    auto file = std::make_unique<CZMemoryFile>();
    const std::vector<BYTE> bytes = document->saved();
    file->attach(bytes, 0);
    TslvStream whole(std::move(file), TslvStream::reportVersion);
    TslvStream older(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    constexpr RecordKind first{.tag = 102, .width = LengthWidth::four};
    const auto oldest = [](RecordFields& record, std::vector<LONG>& values) {
        const auto move = [&](int count, auto&& field) {
            for (; count > 0; --count) {
                if (record.loading()) values.push_back(0);
                field(record.loading() ? values.back() : values.front());
                if (!record.loading()) values.erase(values.begin());
            }
        };
        move(3, [&](LONG& value) { record.packed15(value); });
        move(4, [&](LONG& value) { record.int32(value); });
        move(13, [&](LONG& value) { record.int16(value); });
    };
    std::vector<LONG> values;
    ASSERT_EQ(loadRecord(whole, first, [&](RecordFields& record) { oldest(record, values); }), errors::none);
    ASSERT_EQ(saveRecord(older, first, [&](RecordFields& record) { oldest(record, values); }), errors::none);
    std::vector<BYTE> rest(bytes.size() - whole.getPosition());
    ASSERT_EQ(whole.readRaw(rest.data(), static_cast<DWORD>(rest.size())), errors::none);
    ASSERT_EQ(older.writeRaw(rest.data(), static_cast<DWORD>(rest.size())), errors::none);
    std::unique_ptr<CZFileBase> written;
    ASSERT_EQ(older.detachFile(written), errors::none);

    const auto loaded = StoredReport::loaded(static_cast<CZMemoryFile&>(*written).detach());
    EXPECT_EQ(order(loaded->report()), "RH PH 1H D 1F RF PF");
    EXPECT_EQ(loaded->report().page().pagesAcross, 1);
    EXPECT_EQ(loaded->report().multiplyFontSize, 100);
}

TEST(ReportDefinition, KeepsColumnsThatOnlyParametersUse) {
    const auto document = StoredReport::create();
    document->field(u"Orders.Amount");
    ParameterSettings settings;
    settings.name = u"City";
    settings.browseFieldName = document->field(u"Orders.City").getName();
    RDPromptingVarFieldDefinition* parameter = nullptr;
    ASSERT_EQ(document->fieldsOf().createParameterField(settings, parameter), errors::none);
    document->addGroup(u"Orders.Region");
    // The column "Orders.City" is saved, although the report shows it nowhere and only the parameter refers
    // to it.
    const auto again = document->savedAndLoaded();
    EXPECT_EQ(again->fieldsOf().findParameterFieldByName(u"City")->options().browseFieldName, u"Orders.City");
    EXPECT_EQ(again->report().getGroupAreaPair(0)->groupField(), &again->field(u"Orders.Region"));

    // The parameters of a stored procedure become parameters of the report.
    static_cast<StoredDatabase&>(*again->report().database()).parameters = {{u"@from", ValueType::date}};
    EXPECT_EQ(again->report().endChangingReportStructure(false), errors::none);
    EXPECT_TRUE(again->fieldsOf().findParameterFieldByName(u"@from"));
}

TEST(ReportDefinition, SurvivesDamagedRecords) {
    const std::vector<BYTE> bytes = makeFullReport()->saved();
    for (std::size_t i = 0; i < bytes.size(); i += 1 + i / 97) {
        std::vector<BYTE> damaged = bytes;
        damaged[i] ^= static_cast<BYTE>(1u << i % 8);
        ErrorNumber error;
        StoredReport::loaded(damaged, &error);
        damaged.resize(i);
        StoredReport::loaded(damaged, &error);
        EXPECT_TRUE(error) << "cut at " << i;
    }
}

TEST(ReportDefinition, JoinsBothSelectionsInItsFile) {
    constexpr auto varnock = QVFormulaSyntax::varnock;
    constexpr auto basic = QVFormulaSyntax::basic;
    const struct {
        const char16_t* selection;
        QVFormulaSyntax syntax;
        const char16_t* additional;
        QVFormulaSyntax additionalSyntax;
        const char16_t* saved;
    } cases[] = {
        {u"{Orders.Amount} > 5", varnock, u"", varnock, u"{Orders.Amount} > 5"},
        {u"", varnock, u"{Orders.Amount} < 9", varnock, u"{Orders.Amount} < 9"},
        {u"{Orders.Amount} > 5", varnock, u"{Orders.Amount} < 9", varnock,
         u"({Orders.Amount} > 5) AND ({Orders.Amount} < 9)"},
        {u"{Orders.Amount} > 5 // more", varnock, u"{Orders.Amount} < 9", varnock,
         u"({Orders.Amount} > 5 // more\r\n) AND ({Orders.Amount} < 9)"},
        {u"If {Orders.Amount} > 5 Then\r\nformula = True\r\nElse\r\nformula = False\r\nEnd If ' more", basic,
         u"{Orders.Amount} < 9", varnock, u"{@Basic_Selection} AND ({Orders.Amount} < 9)"},
        {u"{Orders.Amount} > 5", varnock, u"formula = {Orders.Amount} < 9", basic,
         u"({Orders.Amount} > 5) AND {@Basic_Selection}"},
        {u"dim low\r\nlow = 5\r\nformula = {Orders.Amount} > low", basic, u"formula = {Orders.Amount} < 9",
         basic, u"{@Basic_Selection} AND {@Basic_Selection_2}"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(narrow(one.saved));
        const auto document = StoredReport::create();
        RDReportDefinition& report = document->report();
        report.getSpecialFormula(SpecialFormula::recordSelection)->setFormulaText(one.selection, one.syntax);
        report.getSpecialFormula(SpecialFormula::additionalSelection)
            ->setFormulaText(one.additional, one.additionalSyntax);
        EXPECT_EQ(report.compileAllFormulas(), errors::none);
        const std::vector<BYTE> bytes = document->saved();
        EXPECT_TRUE(document->fieldsOf().getFields(FieldKind::formula).empty());

        const auto again = StoredReport::loaded(bytes);
        RDFormulaFieldDefinition& selection =
            *again->report().getSpecialFormula(SpecialFormula::recordSelection);
        EXPECT_EQ(selection.text(), one.saved);
        EXPECT_TRUE(again->report().getSpecialFormula(SpecialFormula::additionalSelection)->text().empty());
        EXPECT_EQ(again->saved(), bytes);
        MemoryRecords records;
        for (const double amount : {300, 700, 1100})
            records.rows.push_back({{}, {}, {}, FLValue::number(amount)});
        for (std::size_t row = 0; row < records.rows.size(); ++row) {
            const bool isWanted = (row != 0 || !*one.selection) && (row != 2 || !*one.additional);
            records.moveTo(row);
            EXPECT_EQ(selection.evaluate(&records), errors::none);
            EXPECT_EQ(selection.result().truth(), isWanted) << row;
        }
    }
}

TEST(ReportDefinition, SavesSelectionsThatDontCompile) {
    const auto document = StoredReport::create();
    RDReportDefinition& report = document->report();
    report.getSpecialFormula(SpecialFormula::recordSelection)
        ->setFormulaText(u"{Orders.Amount} >", QVFormulaSyntax::varnock);
    RDFormulaFieldDefinition& additional = *report.getSpecialFormula(SpecialFormula::additionalSelection);
    additional.setFormulaText(u"{Orders.Amount} < 9", QVFormulaSyntax::varnock);
    EXPECT_EQ(additional.compile(), errors::none);
    EXPECT_EQ(document->savedAndLoaded()->report().getSpecialFormula(SpecialFormula::recordSelection)->text(),
              u"({Orders.Amount} >) AND ({Orders.Amount} < 9)");
}

TEST(ReportDefinition, TellsTheSyntaxOfAnOldFormulaText) {
    const auto document = StoredReport::create();
    RDFormulaFieldDefinition& formula = document->addFormula(u"Tax", {});
    formula.setFormulaText(u"formula = 1", QVFormulaSyntax::basic);
    RDFormulaTextChangeData change(formula);
    formula.setFormulaText(u"2", QVFormulaSyntax::varnock);
    Bstr text;
    EXPECT_EQ(change.get_OldText(text.out()), S_OK);
    EXPECT_EQ(text.string(), u"formula = 1");
    EXPECT_EQ(document->getLastGetFormulaSyntax(), QVFormulaSyntax::basic);
}

TEST(ReportDefinition, AnnouncesSettingsThatReallyChange) {
    const auto document = StoredReport::create();
    RDReportDefinition& report = document->report();
    report.setGroupingOnServer(true);
    report.setSuppressPrintingIfNoRecords(false);
    report.beginChangingReportStructure();
    document->setModified(false, false);
    report.setShowAllHeadersOnDrillDown(true);
    document->setModified(true, false);
    EXPECT_FALSE(document->isModified());
    EXPECT_THAT(document->changes, ElementsAre(1064u));
}

}  // namespace
}  // namespace varnock
