// Fields, links and subreports, as a host makes them and as they are printed.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

class HostFields : public ModelTest {
protected:
    static void showPlainly(Ref<IReport> in, const char* section, std::initializer_list<const char*> fields) {
        int left = -2600;
        for (const char* field : fields) {
            sectionOf(in, section)
                .call(&ISection::AddFieldObject, field, left += 2600, 0)
                .call(&IFieldObject::put_Width, 2200)
                .call(&IFieldObject::put_ThousandsSeparators, false)
                .call(&IFieldObject::put_DecimalPlaces, 0)
                .call(&IFieldObject::put_RoundingType, qvRoundToUnit);
        }
    }

    Ref<IReport> report = newReport({"Orders"});
};

TEST_F(HostFields, AFormulaIsCheckedAndStaysWhileItIsUsed) {
    const auto formulas = report.call(&IReport::get_FormulaFields);
    const auto formula = addFormula(report, "Double", "2 * (");
    VARIANT_BOOL isSound = 0;
    Bstr error;
    formula->Check(&isSound, error.out());
    EXPECT_TRUE(!isSound && !error.view().empty());
    formula.call(&IFormulaFieldDefinition::put_Text, "2 * {Orders.Quantity}")->Check(&isSound, error.out());
    EXPECT_TRUE(isSound);
    EXPECT_EQ(failureOf([&] { addFormula(report, "Double", "1"); }).result, resultOfError(31410));

    showPlainly(report, "D", {"{@Double}"});
    EXPECT_EQ(printedRows(report), sqlRows("SELECT 2 * Quantity FROM Orders"));
    EXPECT_EQ(failureOf([&] { formulas.call(&IFormulaFieldDefinitions::Delete, 1); }).result,
              resultOfError(30493));
    sectionOf(report, "D").call(&ISection::DeleteObject, 1);
    formulas.call(&IFormulaFieldDefinitions::Delete, "Double");
    EXPECT_EQ(failureOf([&] { formula.call(&IFormulaFieldDefinition::get_Text); }).result, E_POINTER);
}

TEST_F(HostFields, ASummaryBecomesAPercentageAndASumAgain) {
    report.call(&IReport::AddGroup, 0, columnOf(report, "CustomerId"), qvGCAnyValue, qvAscendingOrder);
    const auto summary = report.call(&IReport::get_SummaryFields)
                             .call(&ISummaryFieldDefinitions::Add, 1, "{Orders.Quantity}", qvSTSum);
    showPlainly(report, "GF1", {summary.call(&ISummaryFieldDefinition::get_Name).c_str()});
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) FROM Orders GROUP BY CustomerId"));

    summary.call(&ISummaryFieldDefinition::put_SummaryType, qvSTDPercentage);
    EXPECT_EQ(summary.call(&ISummaryFieldDefinition::get_SummarizedField)
                  .as<ISummaryFieldDefinition>()
                  .call(&ISummaryFieldDefinition::get_SummaryType),
              qvSTSum);
    EXPECT_EQ(printedRows(reopened(report)),
              sqlRows("SELECT printf('%.0f%%', 100.0 * sum(Quantity) / (SELECT sum(Quantity) FROM Orders)) "
                      "FROM Orders GROUP BY CustomerId"));
    summary.call(&ISummaryFieldDefinition::put_SummaryType, qvSTSum);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) || '.00' FROM Orders GROUP BY CustomerId"));
}

TEST_F(HostFields, ARunningTotalCountsWhatItsConditionsSay) {
    const auto totals = report.call(&IReport::get_RunningTotalFields);
    const auto total = totals.call(&IRunningTotalFieldDefinitions::Add, "Large");
    total.call(&IRunningTotalFieldDefinition::SetSummarizedField, "{Orders.Product}");
    EXPECT_EQ(total.call(&IRunningTotalFieldDefinition::get_SummaryType), qvSTCount);
    EXPECT_EQ(failureOf([&] { total.call(&IRunningTotalFieldDefinition::SetSummarizedField, total); }).result,
              E_INVALIDARG);
    total.call(&IRunningTotalFieldDefinition::SetSummarizedField, "{Orders.Quantity}")
        .call(&IRunningTotalFieldDefinition::put_SummaryType, qvSTSum)
        .call(&IRunningTotalFieldDefinition::put_EvaluateConditionFormula, "{Orders.Quantity} > 30")
        .call(&IRunningTotalFieldDefinition::put_ResetConditionFormula, "{Orders.Id} = 10100");
    showPlainly(report, "RF", {"{#Large}"});
    EXPECT_EQ(printedRows(reopened(report)),
              sqlRows("SELECT sum(Quantity) FROM Orders WHERE Quantity > 30 AND Id >= 10100"));
}

TEST_F(HostFields, AParameterTakesValuesAndRangesWithinItsLimits) {
    using Parameter = IParameterFieldDefinition;
    const auto prices = addParameter(report, "Prices", qvNumberField);
    prices.call(&Parameter::put_EnableMultipleValues, true)
        .call(&Parameter::put_DiscreteOrRangeKind, qvDiscreteAndRangeValue)
        .call(&Parameter::put_EnableRangeLimit, true)
        .call(&Parameter::put_MaximumValue, 200.0)
        .call(&Parameter::put_MinimumValue, 10.0);
    report.call(&IReport::put_RecordSelectionFormula, "{Orders.Price} = {?Prices}");
    prices.call(&Parameter::AddCurrentValue, 19.90)
        .call(&Parameter::AddCurrentRange, 84.5, 139.0, qvRangeIncludeUpperBound);
    const struct {
        std::function<void()> call;
        LONG error;
    } cases[] = {
        {[&] { prices.call(&Parameter::AddCurrentRange, 84.5, 139.0, qvRangeIncludeUpperBound); }, 31439},
        {[&] { prices.call(&Parameter::AddCurrentValue, 201); }, 31434},
        {[&] { prices.call(&Parameter::AddCurrentRange, 50, 40, qvRangeIncludeUpperBound); }, 31435},
        {[&] { prices.call(&Parameter::put_MinimumValue, 300.0); }, 31435},
    };
    for (const auto& [call, error] : cases) EXPECT_EQ(failureOf(call).result, resultOfError(error));
    // Beside ranges, a value is a range too.
    EXPECT_EQ(prices.call(&Parameter::get_NumberOfCurrentRanges), 2);

    showPlainly(report, "D", {"{Orders.Id}"});
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders WHERE Price = 19.9 OR Price > 84.5"));
}

TEST_F(HostFields, ATableLinkIsReplacedUnlessTheNewOneIsRefused) {
    report = newReport({"Customers", "Orders"});
    linkTables(report);
    const auto links = report.call(&IReport::get_Database).call(&IDatabase::get_Links);
    const auto table = [&](int number) { return tablesOf(report).call(&IDatabaseTables::get_Item, number); };
    EXPECT_NE(failureOf([&] {
                  links.call(&ITableLinks::Add, table(1), table(2), arrayOf(columnOf(report, "Id"), 7.5),
                             arrayOf(columnOf(report, "Id", 2), columnOf(report, "Price", 2)), qvJTEqual,
                             qvLTLookupParallel);
              }).result,
              S_OK);
    show(report, "D", {"{Customers.Region}", "{Orders.Product}"});
    EXPECT_THAT(printedRows(report),
                testing::UnorderedElementsAreArray(
                    sqlRows("SELECT Region, Product FROM Customers c JOIN Orders ON CustomerId = c.Id")));

    // The records that were read don't outlast their link.
    links.call(&ITableLinks::Add, table(1), table(2), columnOf(report, "Id"), columnOf(report, "Quantity", 2),
               qvJTEqual, qvLTLookupParallel);
    EXPECT_THAT(printedRows(report),
                testing::UnorderedElementsAreArray(
                    sqlRows("SELECT Region, Product FROM Customers c JOIN Orders ON Quantity = c.Id")));
}

TEST_F(HostFields, ASubreportLinkNarrowsTheWholeSelectionAndGivesItBack) {
    report = newReport({"Customers"});
    report.call(&IReport::put_RecordSelectionFormula, "{Customers.Id} <= 3");
    const auto object = addSubreport(report, "D", "Orders");
    const auto inner = object.call(&ISubreportObject::OpenSubreport);
    showPlainly(inner, "D", {"{Orders.Id}"});
    const auto links = object.call(&ISubreportObject::get_Links);
    const struct {
        const char* selection;
        const char* left;
        const char* sql;
    } cases[] = {
        {"", "", "1"},
        {"{Orders.Quantity} > 9 and {Orders.Price} > 50 // dear",
         "{Orders.Quantity} > 9 and\r\n{Orders.Price} > 50", "Quantity > 9 AND Price > 50"},
        {"{Orders.Quantity} < 9 or {Orders.Price} > 99", "({Orders.Quantity} < 9 or {Orders.Price} > 99)",
         "Quantity < 9 OR Price > 99"},
    };
    for (const auto& [selection, left, sql] : cases) {
        inner.call(&IReport::put_RecordSelectionFormula, selection);
        links.call(&ISubreportLinks::Add, "{Customers.Id}", "{Orders.CustomerId}");
        EXPECT_EQ(
            failureOf([&] { links.call(&ISubreportLinks::Add, "{Customers.Id}", "{Orders.Id}"); }).result,
            makeResult(0x800700B7));
        EXPECT_EQ(printedRows(reopened(report)),
                  sqlRows(std::string("SELECT Id FROM Orders WHERE CustomerId <= 3 AND (") + sql +
                          ") ORDER BY CustomerId, Id"));
        EXPECT_EQ(links->Delete(65537), DISP_E_BADINDEX);
        exportTo(report, pdf);
        links.call(&ISubreportLinks::Delete, 1);
        EXPECT_EQ(inner.call(&IReport::get_RecordSelectionFormula), left);
        EXPECT_EQ(printedRows(report).size(),
                  3 * sqlRows(std::string("SELECT Id FROM Orders WHERE ") + sql).size());
        EXPECT_EQ(inner.call(&IReport::get_ParameterFields).call(&IParameterFieldDefinitions::get_Count), 0);
    }
}

TEST_F(HostFields, ImportedSubreportsAreNamedAfterTheirFileAndReadAgain) {
    const std::string file = folder.path("part.rpt");
    const auto text = sectionOf(report, "PH").call(&ISection::AddTextObject, "first edition", 0, 0);
    report.call(&IReport::Save, folder.path("edition.rpt"));
    std::filesystem::copy_file(folder.path("edition.rpt"), file);
    const auto main = newReport({});
    const auto one = sectionOf(main, "RH").call(&ISection::ImportSubreport, file, 0, 0);
    const auto two = sectionOf(main, "RF").call(&ISection::ImportSubreport, file, 0, 0);
    EXPECT_EQ(two.call(&ISubreportObject::get_SubreportName), "part.rpt - 01");
    EXPECT_EQ(failureOf([&] { two.call(&ISubreportObject::put_SubreportName, "part.rpt"); }).result,
              resultOfError(30464));

    text.call(&ITextObject::SetText, "second");
    report.call(&IReport::Save, file);
    report = {};
    EXPECT_TRUE(one.call(&ISubreportObject::ReimportSubreport));
    EXPECT_THAT(printedRows(main), testing::ElementsAre("second", "first edition"));
}

TEST_F(HostFields, TheHostMapsAColumnThatWasRenamed) {
    showPlainly(report, "D", {"{Orders.Quantity}"});
    const auto expected = sqlRows("SELECT Quantity FROM Orders");
    askSqlite(database, "ALTER TABLE Orders RENAME Quantity TO Pieces");
    report.call(&IReport::put_FieldMappingType, qvEventFieldMapping);
    const auto placeOfName = [](const VARIANT& array, const std::string& name) {
        const std::span fields(static_cast<IDispatch**>(array.array->data), array.array->bounds[0].cElements);
        for (LONG place = 0; IDispatch * field : fields) {
            const Ref<IFieldMappingData> data = queryInterface<IFieldMappingData>(field);
            if (data.call(&IFieldMappingData::get_FieldName) == name) return std::pair(data, place);
            ++place;
        }
        throw CallError(DISP_E_BADINDEX);
    };
    const EventListener listener(report.get(), IReportEvent::iid,
                                 [&](DISPID event, std::span<const VARIANT> arguments) {
                                     if (event != 484) return;
                                     placeOfName(*static_cast<VARIANT*>(arguments[0].reference), "Quantity")
                                         .first.call(&IFieldMappingData::put_MappingToFieldIndex,
                                                     placeOfName(arguments[1], "Pieces").second);
                                 });
    report.call(&IReport::get_Database).call(&IDatabase::Verify);
    EXPECT_EQ(printedRows(report), expected);
}

}  // namespace
}  // namespace varnock
