// Fields, links and subreports, as a host makes them and as they are printed.
#include <chrono>

#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

class HostFields : public ModelTest {
protected:
    Report report = newReport({"Orders"});
};

TEST_F(HostFields, AFormulaIsCheckedAndStaysWhileItIsUsed) {
    // Sets an unknown syntax, for which the library uses the usual one.
    report.FormulaSyntax(static_cast<QVFormulaSyntax>(7));
    const auto formulas = report.FormulaFields();
    const auto formula = addFormula(report, "Double", "2 * (");
    const auto [isSound, error] = formula.Check();
    EXPECT_TRUE(!isSound && !error.empty());
    EXPECT_TRUE(formula.Text("2 * {Orders.Quantity}").Check().Bool);
    EXPECT_EQ(failureOf([&] { addFormula(report, "Double", "1"); }).result, resultOfError(31410));

    showPlainly(report, "D", {"{@Double}"});
    addFormula(report, "Record_Selection", "true");
    EXPECT_EQ(printedRows(reopened(report)), sqlRows("SELECT 2 * Quantity FROM Orders"));
    EXPECT_EQ(formulas.Item("Record_Selection").Text(), "true")
        << "the report must keep a formula of the author with this name";
    const HostFailure inUse = failureOf([&] { formulas.Delete(1); });
    EXPECT_EQ(inUse.result, resultOfError(30493));
    EXPECT_THAT(inUse.text,
                HasSubstr("The object " + objectOf<FieldObject>(report, "D", 1).Name() + " uses this field"));
    sectionOf(report, "D").DeleteObject(1);
    formulas.Delete("Double");
    EXPECT_EQ(failureOf([&] { formula.Text(); }).result, E_POINTER);
}

TEST_F(HostFields, AFormulaMayHaveTheNameOfAnInternalOne) {
    report.AddGroup(0, columnOf(report, "Product"), qvGCAnyValue, qvAscendingOrder);
    report.GroupNameFields()[1].GroupNameConditionFormula("'-' + {Orders.Product}");
    addFormula(report, "GroupNameFormula", "{Orders.Quantity} * 0");
    addFormula(report, "Group #1 Order", "{@GroupNameFormula} + 7");
    show(report, "RF", {"{@Group #1 Order}"});
    show(report, "GH1", {"GroupName({Orders.Product})"});
    for (const auto& each : {report, reopened(report)}) {
        EXPECT_THAT(printedRows(each), testing::Contains("7.00"));
        EXPECT_THAT(printedRows(each), testing::Contains(testing::StartsWith("-")));
    }
}

TEST_F(HostFields, AFormatKeepsItsFormulasWhileNumbersAndAmountsTakeTurns) {
    constexpr auto reversesSign = qvDisplayReverseSignConditionFormulaType;
    const auto balance = addFormula(report, "Balance", "{Orders.Quantity}");
    const auto shown = sectionOf(report, "D").AddFieldObject("{@Balance}", 0, 0);
    shown.ConditionFormula(reversesSign, "{Orders.Id} > 0");
    for (const char* text : {"CCur({Orders.Quantity})", "{Orders.Quantity}"}) {
        balance.Text(text);
        EXPECT_EQ(shown.ConditionFormula(reversesSign), "{Orders.Id} > 0") << text;
        EXPECT_THAT(printedRows(report), testing::Each(testing::AnyOf(HasSubstr("-"), HasSubstr("("))))
            << text;
    }
    // Formulas must decide the format of amounts as well as that of other numbers.
    balance.Text("CCur({Orders.Quantity})");
    shown.ConditionFormula("DecimalPlaces", "1");
    EXPECT_THAT(printedRows(report), testing::Each(testing::ContainsRegex("[.]0([^0]|$)")));
    // A formula that the host has removed must not come back when the value becomes an amount of money.
    shown.ConditionFormula(reversesSign, "");
    balance.Text("CCur({Orders.Quantity})");
    EXPECT_EQ(shown.ConditionFormula(reversesSign), "");
}

TEST_F(HostFields, ASummaryBecomesAPercentageAndASumAgain) {
    report.AddGroup(0, columnOf(report, "CustomerId"), qvGCAnyValue, qvAscendingOrder);
    const auto summary = report.SummaryFields().Add(1, "{Orders.Quantity}", qvSTSum);
    showPlainly(report, "GF1", {summary.Name().c_str()});
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) FROM Orders GROUP BY CustomerId"));

    summary.SummaryType(qvSTDPercentage);
    EXPECT_EQ(summary.SummarizedField().as<SummaryFieldDefinition>().SummaryType(), qvSTSum);
    EXPECT_EQ(printedRows(reopened(report)),
              sqlRows("SELECT printf('%.0f%%', 100.0 * sum(Quantity) / (SELECT sum(Quantity) FROM Orders)) "
                      "FROM Orders GROUP BY CustomerId"));
    summary.SummaryType(qvSTSum);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) || '.00' FROM Orders GROUP BY CustomerId"));

    const auto late = addFormula(report, "Late", "{Orders.Price} / Sum({Orders.Price})");
    summary.SetSummarizedField("{@Late}");
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("only while pages are made"));
    late.Text("{Orders.Quantity}");
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) || '.00' FROM Orders GROUP BY CustomerId"));
}

TEST_F(HostFields, ARunningTotalCountsWhatItsConditionsSay) {
    const auto totals = report.RunningTotalFields();
    const auto total = totals.Add("Large");
    total.SetSummarizedField("{Orders.Product}");
    EXPECT_EQ(total.SummaryType(), qvSTCount);
    EXPECT_EQ(failureOf([&] { total.SetSummarizedField(total); }).result, E_INVALIDARG);
    total.SetSummarizedField("{Orders.Quantity}")
        .SummaryType(qvSTSum)
        .EvaluateConditionFormula("{Orders.Quantity} > 30")
        .ResetConditionFormula("{Orders.Id} = 10100");
    showPlainly(report, "RF", {"{#large}"});
    EXPECT_EQ(printedRows(reopened(report)),
              sqlRows("SELECT sum(Quantity) FROM Orders WHERE Quantity > 30 AND Id >= 10100"));
}

TEST_F(HostFields, AParameterTakesValuesAndRangesWithinItsLimits) {
    const auto prices = addParameter(report, "Prices", qvNumberField);
    prices.EnableMultipleValues(true)
        .DiscreteOrRangeKind(qvDiscreteAndRangeValue)
        .MaximumValue(200.0)
        .MinimumValue(10.0);
    report.RecordSelectionFormula("{Orders.Price} = {?Prices}");
    prices.AddCurrentValue(19.90).AddCurrentRange(84.5, 139.0, qvRangeIncludeUpperBound);
    const struct {
        std::function<void()> call;
        LONG error;
    } cases[] = {
        {[&] { prices.AddCurrentRange(84.5, 139.0, qvRangeIncludeUpperBound); }, 31439},
        {[&] { prices.AddCurrentValue(201); }, 31434},
        {[&] { prices.AddCurrentRange(150, 201, qvRangeIncludeUpperBound); }, 31434},
        {[&] { prices.AddCurrentRange(50, 40, qvRangeIncludeUpperBound); }, 31435},
        {[&] { prices.MinimumValue(300.0); }, 31435},
    };
    for (const auto& [call, error] : cases) EXPECT_EQ(failureOf(call).result, resultOfError(error));
    // The limits themselves are allowed.
    prices.AddCurrentValue(10).AddCurrentValue(200);
    // In a parameter with ranges, a single value counts as a range too.
    EXPECT_EQ(prices.NumberOfCurrentRanges(), 4);
    // Null can't be a default value, because files can't contain it.
    EXPECT_EQ(prices.AddDefaultValue(Variant()).NumberOfDefaultValues(), 0);

    showPlainly(report, "D", {"{Orders.Id}"});
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders WHERE Price = 19.9 OR Price > 84.5"));
}

TEST_F(HostFields, ADateTimeParameterKeepsItsTimeInItsLimitsAndInFiles) {
    using namespace std::chrono;
    const local_seconds noon = local_days(2025y / March / 4) + 12h;
    const auto since = addParameter(report, "Since", qvDateTimeField);
    since.AddDefaultValue(noon).EnableRangeLimit(true).MinimumValue(noon);
    EXPECT_EQ(failureOf([&] { since.SetCurrentValue(noon - 1s); }).result, resultOfError(31434));
    const auto saved = reopened(report).ParameterFields()[1].GetNthDefaultValue(1).as<local_seconds>();
    EXPECT_EQ((saved - noon).count(), 0);
}

TEST_F(HostFields, ABooleanParameterTakesBothValuesButNoRange) {
    const auto isDear = addParameter(report, "IsDear", qvBooleanField).EnableMultipleValues(true);
    EXPECT_THAT(failureOf([&] { isDear.DiscreteOrRangeKind(qvRangeValue); }).text,
                testing::HasSubstr("EnableMultipleValues"));
    report.RecordSelectionFormula("({Orders.Price} > 50) = {?IsDear}");
    showPlainly(report, "D", {"{Orders.Id}"});
    isDear.AddCurrentValue(true);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders WHERE Price > 50"));
    isDear.AddCurrentValue(false);
    // These options only arrange the dialog, so they must not change the values.
    isDear.PlaceInGroup(true).GroupNumber(1).EnableExclusiveGroup(false);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders"));
}

TEST_F(HostFields, LimitsCanBeMovedBeforeTheNextValueIsSet) {
    const auto first = addParameter(report, "First", qvInt32sField);
    report.RecordSelectionFormula("{Orders.Id} in {?First} to {?First} + 1");
    showPlainly(report, "D", {"{Orders.Id}"});
    first.SetCurrentValue(10001).EnableRangeLimit(true).MaximumValue(99999);
    for (const int id : {10010, 10020}) {
        first.MinimumValue(id);
        EXPECT_EQ(failureOf([&] { first.SetCurrentValue(id - 1); }).result, resultOfError(31434));
        first.SetCurrentValue(id);
        EXPECT_THAT(printedRows(report), testing::ElementsAre(std::to_string(id), std::to_string(id + 1)));
    }
    const auto level = addParameter(report, "Level", qvNumberField);
    level.MaximumValue(40);
    // The default value makes this a text parameter, whose limits are lengths, so the limits for numbers are
    // dropped.
    EXPECT_FALSE(level.MinimumValue(15).SetDefaultValue("high", qvStringField).EnableRangeLimit());
}

// The report is saved while the parameter's value is a text, which the selection can't compare with numbers.
// A number must select records again.
TEST_F(HostFields, AParameterSelectsByItsValueAsSoonAsItsTypeFits) {
    addParameter(report, "Last", qvUnknownField).SetCurrentValue(10010, qvNumberField);
    report.RecordSelectionFormula("IsNull({?Last}) or {Orders.Id} <= {?Last}");
    showPlainly(report, "D", {"{Orders.Id}"});
    EXPECT_EQ(printedRows(report).size(), 10);
    report.ParameterFields()[1].SetCurrentValue("10010", qvStringField);
    const auto opened = reopened(report);
    opened.ParameterFields()[1].SetCurrentValue(10005, qvNumberField);
    EXPECT_EQ(printedRows(opened).size(), 5);
}

TEST_F(HostFields, AnOpenRangeNeedsOneValue) {
    const auto since = addParameter(report, "Since", qvNumberField).DiscreteOrRangeKind(qvRangeValue);
    report.RecordSelectionFormula("{Orders.Id} in {?Since}");
    EXPECT_THAT(failureOf([&] { since.AddCurrentRange(Variant(), 10100, qvRangeNoUpperBound); }).text,
                HasSubstr("needs a value"));
    since.AddCurrentRange(10100, Variant(), qvRangeNoUpperBound);
    showPlainly(report, "D", {"{Orders.Id}"});
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders WHERE Id > 10100"));
    since.ClearCurrentValueAndRange().AddCurrentRange(
        Variant(), 10100, QVRangeInfo(qvRangeNoLowerBound | qvRangeIncludeUpperBound));
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders WHERE Id <= 10100"));
    addFormula(report, "IsOld", "10100 in {?Since} and not (10101 in {?Since})");
    show(report, "RH", {"{@IsOld}"});
    EXPECT_EQ(printedRows(report)[0], "True");
}

TEST_F(HostFields, AParameterKeepsItsPicklistWhateverIsChosen) {
    const auto drink = addParameter(report, "Drink", qvStringField);
    const auto picklist = [](ParameterFieldDefinition parameter) {
        std::string all;
        for (LONG i = 1; i <= parameter.NumberOfDefaultValues(); ++i)
            all += parameter.GetNthDefaultValue(i).as<std::string>() + "=" +
                   parameter.NthValueDescription(i) + " ";
        return all;
    };
    // Setting the default value a second time replaces it, because the picklist has no other values yet.
    drink.SetDefaultValue("C").SetDefaultValue("T").NthValueDescription(1, "Tea");
    drink.AddDefaultValue("W").NthValueDescription(2, "Wine");
    const struct {
        std::function<void()> choose;
        const char* picklist;
    } cases[] = {
        {[&] { drink.SetCurrentValue("W"); }, "W=Wine T=Tea "},
        {[&] { drink.SetCurrentValue(Variant()); }, "W=Wine T=Tea "},
        {[&] { drink.SetDefaultValue("T"); }, "T=Tea W=Wine "},
        {[&] { drink.SetDefaultValue("M"); }, "M= T=Tea W=Wine "},
    };
    for (const auto& [choose, expected] : cases) {
        choose();
        EXPECT_EQ(picklist(reopened(report).ParameterFields()[1]), expected);
    }
    // While nothing uses the parameter, its value is also its default value. It isn't saved, as it may be a
    // password.
    drink.SetCurrentValue("hush!").SetCurrentValue("pssst!");
    EXPECT_EQ(picklist(drink), "pssst!= M= T=Tea W=Wine ");
    EXPECT_EQ(picklist(reopened(report).ParameterFields()[1]), "M= T=Tea W=Wine ");
    // The order of a password's picklist must not show which value was chosen.
    drink.SetCurrentValue("W").EditMask("Password");
    EXPECT_EQ(picklist(drink), "M= T=Tea W=Wine ");
}

TEST_F(HostFields, AParameterKeepsItsValueWhenItComesToAllowMore) {
    const auto ids = addParameter(report, "Ids", qvNumberField);
    report.RecordSelectionFormula("{Orders.Id} = {?Ids}");
    showPlainly(report, "D", {"{Orders.Id}"});
    ids.SetCurrentValue(10001).EnableMultipleValues(true).AddCurrentValue(10003);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders WHERE Id IN (10001, 10003)"));
}

TEST_F(HostFields, AParameterThatTheDatabaseCannotSelectByHasItsPresentValues) {
    const auto products = addParameter(report, "Products", qvStringField);
    products.EnableMultipleValues(true);
    report.RecordSelectionFormula("UpperCase({Orders.Product}) = {?Products}");
    showPlainly(report, "D", {"{Orders.Id}"});
    for (const std::string other : {"OLIVE OIL, 5 L", "SEA SALT, 25 KG"}) {
        report.DiscardSavedData();
        products.AddCurrentValue("ASSAM TEA, 2 KG").AddCurrentValue(other);
        EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders WHERE upper(Product) IN ('" + other +
                                               "', 'ASSAM TEA, 2 KG')"));
    }
}

TEST_F(HostFields, ATableLinkIsReplacedUnlessTheNewOneIsRefused) {
    report = newReport({"Customers", "Orders"});
    linkTables(report);
    const auto links = report.Database().Links();
    const auto table = [&](int number) { return tablesOf(report).Item(number); };
    EXPECT_NE(failureOf([&] {
                  links.Add(table(1), table(2), arrayOf(columnOf(report, "Id"), 7.5),
                            arrayOf(columnOf(report, "Id", 2), columnOf(report, "Price", 2)), qvJTEqual,
                            qvLTLookupParallel, false, 0);
              }).result,
              S_OK);
    show(report, "D", {"{Customers.Region}", "{Orders.Product}"});
    EXPECT_THAT(printedRows(report),
                testing::UnorderedElementsAreArray(
                    sqlRows("SELECT Region, Product FROM Customers c JOIN Orders ON CustomerId = c.Id")));

    // The records belong to the former link, so a new one must make the report read again.
    links.Add(table(1), table(2), columnOf(report, "Id"), columnOf(report, "Quantity", 2), qvJTEqual,
              qvLTLookupParallel, false, 0);
    EXPECT_THAT(printedRows(report),
                testing::UnorderedElementsAreArray(
                    sqlRows("SELECT Region, Product FROM Customers c JOIN Orders ON Quantity = c.Id")));
}

TEST_F(HostFields, ASubreportLinkNarrowsTheWholeSelectionAndGivesItBack) {
    report = newReport({"Customers"});
    report.RecordSelectionFormula("{Customers.Id} <= 3");
    const auto object = addSubreport(report, "D", "Orders");
    const auto inner = object.OpenSubreport();
    showPlainly(inner, "D", {"{Orders.Id}"});
    const auto links = object.Links();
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
        inner.RecordSelectionFormula(selection);
        links.Add("{Customers.Id}", "{Orders.CustomerId}");
        EXPECT_EQ(failureOf([&] { links.Add("{Customers.Id}", "{Orders.Id}"); }).result,
                  makeResult(0x800700B7));
        EXPECT_EQ(printedRows(reopened(report)),
                  sqlRows(std::string("SELECT Id FROM Orders WHERE CustomerId <= 3 AND (") + sql +
                          ") ORDER BY CustomerId, Id"));
        EXPECT_EQ(failureOf([&] { links.Delete(65537); }).result, DISP_E_BADINDEX);
        exportTo(report, pdf);
        links.Delete(1);
        EXPECT_EQ(inner.RecordSelectionFormula(), left);
        EXPECT_EQ(printedRows(report).size(),
                  3 * sqlRows(std::string("SELECT Id FROM Orders WHERE ") + sql).size());
        EXPECT_EQ(inner.ParameterFields().Count(), 0);
    }
}

TEST_F(HostFields, ImportedSubreportsAreNamedAfterTheirFileAndReadAgain) {
    const std::string file = folder.path("part.rpt");
    const auto text = sectionOf(report, "PH").AddTextObject("first edition", 0, 0);
    report.Save(folder.path("edition.rpt"));
    std::filesystem::copy_file(folder.path("edition.rpt"), file);
    const auto main = newReport({});
    const auto one = sectionOf(main, "RH").ImportSubreport(file, 0, 0);
    const auto two = sectionOf(main, "RF").ImportSubreport(file, 0, 0);
    EXPECT_EQ(two.SubreportName(), "part.rpt - 01");
    EXPECT_EQ(failureOf([&] { two.SubreportName("part.rpt"); }).result, resultOfError(30464));

    text.SetText("second");
    report.Save(file);
    report = nullptr;
    EXPECT_TRUE(one.ReimportSubreport());
    EXPECT_THAT(printedRows(main), testing::ElementsAre("second", "first edition"));
}

TEST_F(HostFields, TheHostMapsAColumnThatWasRenamed) {
    showPlainly(report, "D", {"{Orders.Quantity}"});
    const auto expected = sqlRows("SELECT Quantity FROM Orders");
    runSqlite(database, "ALTER TABLE Orders RENAME Quantity TO Pieces");
    report.FieldMappingType(qvEventFieldMapping);
    const auto listener = report.FieldMapping([&](Value& ofReport, const Value& ofDatabase, bool&) {
        const auto names = ofDatabase.as<std::vector<FieldMappingData>>();
        const auto pieces =
            std::ranges::find(names, "Pieces", [](const auto& one) { return one.FieldName(); });
        for (const FieldMappingData& field : ofReport.as<std::vector<FieldMappingData>>()) {
            if (field.FieldName() == "Quantity")
                field.MappingToFieldIndex(static_cast<short>(pieces - names.begin()));
        }
    });
    report.Database().Verify();
    EXPECT_EQ(printedRows(report), expected);
}

TEST_F(HostFields, AnUnusedColumnOfTimesHasTheTypeThatTheReportConvertsItTo) {
    runSqlite(database, "ALTER TABLE Orders ADD Sent DATETIME");
    report = newReport({"Orders"});
    showPlainly(report, "D", {"{Orders.Quantity}"});
    const auto sent = tablesOf(report).Item(1).Fields().GetItemByName("Sent");
    for (const auto& [conversion, type] : {std::pair(qvConvertDateTimeToDate, qvDateField),
                                           {qvConvertDateTimeToString, qvStringField},
                                           {qvKeepDateTimeType, qvDateTimeField}}) {
        report.ConvertDateTimeType(conversion);
        EXPECT_EQ(sent.ValueType(), type);
    }
}

}  // namespace
}  // namespace varnock
