// Areas, sections and objects, as a host makes them and as they are printed.
#include <chrono>

#include "model/report/host_ids.h"
#include "support/change_listener.h"
#include "support/compound_files.h"
#include "support/full_report.h"
#include "support/photograph.h"

namespace varnock {
namespace {

using namespace host;
using namespace std::chrono;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(HostIds, AreThoseOfTheDescriptions) {
    using namespace host_id;
    const std::pair<GUID, GUID> pairs[] = {{report, IReport::iid},
                                           {section, ISection::iid},
                                           {reportObject, IReportObject::iid},
                                           {fieldObject, IFieldObject::iid},
                                           {textObject, ITextObject::iid},
                                           {sectionClass, CLSID_Section},
                                           {fieldObjectClass, CLSID_FieldObject},
                                           {textObjectClass, CLSID_TextObject},
                                           {lineObjectClass, CLSID_LineObject},
                                           {boxObjectClass, CLSID_BoxObject},
                                           {crossTabObjectClass, CLSID_CrossTabObject},
                                           {graphObjectClass, CLSID_GraphObject},
                                           {subreportObjectClass, CLSID_SubreportObject}};
    for (const auto& pair : pairs) EXPECT_TRUE(pair.first == pair.second) << &pair - pairs;
}

class HostLayout : public ModelTest {
protected:
    // Hides the details, and returns the rows of the groups' footers.
    std::vector<std::string> printedSums() const {
        areaOf(report, "D").Suppress(true);
        return printedRows(report);
    }
    std::vector<std::string> sums(const std::string& order) const {
        return sqlRows("SELECT Product, printf('%.2f', sum(Quantity)) FROM Orders GROUP BY 1 ORDER BY " +
                       order);
    }
    // Returns a list of numbered days, grouped by these formulas from the outermost group to the innermost.
    Report newListOfDays(int first, int last, std::initializer_list<const char*> groups) {
        runSqlite(database, "CREATE TABLE Days AS SELECT value AS Day FROM generate_series(" +
                                std::to_string(first) + ", " + std::to_string(last) + ")");
        const Report days = newReport({"Days"});
        short number = 0;
        for (const char* const formula : groups) {
            const std::string name = "Group" + std::to_string(number);
            days.FormulaFields().Add(name, formula);
            days.AddGroup(number++, "{@" + name + "}", qvGCAnyValue, qvAscendingOrder);
        }
        show(days, "D", {"{Days.Day}"});
        return days;
    }

    Report report = ordersByProduct();
};

TEST_F(HostLayout, RefusesWithTheReason) {
    const auto details = sectionOf(report, "D");
    const auto field = objectOf<FieldObject>(report, "D", 1);
    const auto group = areaOf(report, "GH1");
    const auto sorts = report.GroupSortFields();
    const auto stranger = newReport({"Orders"});
    const struct {
        std::function<void()> call;
        HRESULT result;
    } cases[] = {
        {[&] { areaOf(report, "GH2"); }, DISP_E_BADINDEX},
        {[&] { areaOf(report, "D").GroupNumber(); }, resultOfError(31411)},
        {[&] { group.GroupCondition(qvGCMonthly); }, resultOfError(30425)},
        {[&] { group.SpecifiedGroups(); }, resultOfError(31441)},
        {[&] { group.SetParentIDField("{Orders.Id}"); }, resultOfError(31436)},
        {[&] { group.Sections().Delete(1); }, resultOfError(30420)},
        {[&] { details.AddCrossTabObject(0, 0); }, resultOfError(30420)},
        {[&] { details.AddBlobFieldObject("{Orders.Id}", 0, 0); }, resultOfError(30468)},
        {[&] { details.AddFieldObject(columnOf(stranger, "Id"), 0, 0); }, E_INVALIDARG},
        {[&] { details.AddLineObject(0, 0, 0, 9, sectionOf(stranger, "RF")); }, E_INVALIDARG},
        {[&] { field.Top(-1); }, resultOfError(30475)},
        {[&] { field.Width(59); }, E_INVALIDARG},
        {[&] { field.LeftLineStyle(QVLineStyle{5}); }, resultOfError(30478)},
        {[&] { field.Name(details.Name()); }, resultOfError(31410)},
        {[&] { field.TextColor(0x02000000); }, E_INVALIDARG},
        {[&] { field.ConditionFormula(1.5); }, DISP_E_TYPEMISMATCH},
        {[&] { sorts.Add(columnOf(report, "Id"), qvAscendingOrder); }, resultOfError(30423)},
    };
    for (const auto& one : cases) EXPECT_EQ(failureOf(one.call).result, one.result) << &one - cases;
}

TEST_F(HostLayout, TellsBeginnersWhatToDo) {
    const auto details = sectionOf(report, "D");
    addFormula(report, "Broken", "{Orders.Product} + 1");
    report.SQLExpressionFields().Add("Refused", "abs(1, 2, 3)");
    report.FormulaFields().Add("Twice", "{%Refused} * 2");
    const auto year = report.ParameterFields().Add("Year", qvNumberField);
    const auto footer = sectionOf(report, "RF");
    const auto subreport = footer.AddSubreportObject("Inner", 0, 0).OpenSubreport();
    const auto sum = objectOf<FieldObject>(report, "GF1", 1).Field();
    report.AddGroup(1, "{Orders.Id}", qvGCAnyValue, qvAscendingOrder);
    addFormula(report, "Later", "WhilePrintingRecords; 1");
    const auto joined = newReport({"Customers", "Orders"});
    const auto weighted =
        report.SummaryFields().Add(1, "{Orders.Price}", qvSTDWeightedAvg, "{Orders.Quantity}");
    const auto soFar = report.RunningTotalFields().Add("SoFar");
    soFar.SetSummarizedField("{Orders.Price}").SummaryType(qvSTDWeightedAvg);
    const auto chart = footer.AddGraphObject(qvDetailGraph, 0, 0);
    const auto groupChart = footer.AddGraphObject(qvGroupGraph, 0, 0);
    const auto day = report.ParameterFields().Add("Day", qvDateField);
    const struct {
        std::function<void()> call;
        HRESULT result;
        const char* words;
    } cases[] = {
        {[&] { report.AddGroup(0, "{@Later}", qvGCAnyValue, qvAscendingOrder); }, E_INVALIDARG,
         "known while records are read"},
        {[&] {
             joined.Database().Links().Add(tablesOf(joined)[1], tablesOf(joined)[2], "{Orders.CustomerId}",
                                           "{Customers.Id}", qvJTEqual, qvLTLookupParallel, false, 0);
         },
         E_INVALIDARG, "in the same order"},
        {[&] { sectionOf(report, "GF1").AddSummaryFieldObject(sum, qvSTDPercentage, 0, 0); }, E_INVALIDARG,
         "0 for the report"},
        {[&] { footer.AddSummaryFieldObject(sum, qvSTDPercentage, 0, 0, 0); }, E_INVALIDARG,
         "0 for the report"},
        {[&] {
             const auto share = objectOf<FieldObject>(report, "GF1", 2).Field().as<SummaryFieldDefinition>();
             share.SummaryType(qvSTDPercentage);
             share.SetSecondarySummarizedField("Sum({Orders.Quantity}, {Orders.Id})");
         },
         E_INVALIDARG, "an outer group"},
        {[&] { sectionOf(subreport, "PH"); }, DISP_E_BADINDEX, "Subreports have no"},
        {[&] { sectionOf(subreport, "D").AddSubreportObject("Innermost", 0, 0); },
         resultOfError(errors::notSupported.value()), "another subreport"},
        {[&] { details.AddFieldObject("{Orders.Price}", 0, 0).DecimalPlaces(11); }, E_INVALIDARG,
         "only 0 to 10"},
        {[&] { details.AddLineObject(0, 0, 300, 0).LineStyle(qvLSDoubleLine); }, E_INVALIDARG, "add two"},
        {[&] { areaOf(report, "GH2").TopOrBottomNGroupSortOrder(qvTopNGroups); }, resultOfError(30423),
         "add one"},
        {[&] { areaOf(report, "GH1").SpecifiedGroups(); }, resultOfError(31441), "qvSpecifiedOrder first"},
        {[&] { year.MinimumValue(1); }, resultOfError(31435), "Set MaximumValue first"},
        {[&] { year.MaximumValue(-1); }, resultOfError(31435), "Set MinimumValue first"},
        {[&] { details.AddFieldObject("Price", 0, 0); }, E_INVALIDARG, "no field \"Price\""},
        {[&] { details.AddFieldObject("{Orders." + std::string(260, 'x') + "}", 0, 0); }, E_INVALIDARG,
         "it can have 256"},
        {[&] { areaOf(report, "GH1").SetInstanceIDField("{@Later}"); }, E_INVALIDARG, "must be a column"},
        {[&] { details.AddFieldObject("{@Broken}", 0, 0); }, E_INVALIDARG,
         "{@Broken} has an error. A string is required here."},
        {[&] { details.AddFieldObject("{@Twice}", 0, 0); }, E_INVALIDARG, "{%Refused}: Query Engine Error"},
        {[&] { sectionOf(report, "Details"); }, DISP_E_BADINDEX, "\"D\""},
        {[&] { details.AddSummaryFieldObject("{Orders.Price}", qvSTSum, 0, 0); }, resultOfError(30420),
         "Invalid section.\nSummaries"},
        {[&] { footer.AddSummaryFieldObject("{Orders.Price}", qvSTDWeightedAvg, 0, 0, "{Orders.Product}"); },
         resultOfError(30506), "ToNumber"},
        {[&] { weighted.SetSecondarySummarizedField("{Orders.Product}"); }, resultOfError(30506), "ToNumber"},
        {[&] { soFar.SetSecondarySummarizedField("{Orders.Product}"); }, resultOfError(30506), "ToNumber"},
        {[&] { year.AddCurrentValue("2025"); }, DISP_E_TYPEMISMATCH, "takes a number"},
        {[&] { day.AddCurrentValue(sys_days(January / 2 / 2025) + 3h); }, DISP_E_TYPEMISMATCH,
         "without a time"},
        {[&] { day.AddCurrentValue(sys_days(December / 30 / 1899)); }, DISP_E_TYPEMISMATCH,
         "means that there is none"},
        {[&] { objectOf<FieldObject>(report, "D", 1).Font().Size(0); }, E_INVALIDARG, "sizes from"},
        {[&] { objectOf<FieldObject>(report, "D", 1).Width(3); }, E_INVALIDARG, "1440 to the inch"},
        {[&] { report.Export(false); }, resultOfError(30444), "FormatType"},
        {[&] { report.GroupSelectionFormula("GroupNumber <= 2"); }, resultOfError(29236), "later"},
        {[&] { details.AddLineObject(0, 0, 300, 0).Left(600); }, E_INVALIDARG, "only 0 to"},
        {[&] { groupChart.EnableForEachRecord(false); }, E_INVALIDARG, "qvDetailGraph"},
        {[&] { groupChart.CrossTabObject(); }, E_INVALIDARG, "qvCrossTabGraph"},
        {[&] {
             for (const char* field : {"Id", "Product", "Price"})
                 chart.ConditionFields().Add("{Orders." + std::string(field) + "}");
         },
         E_INVALIDARG, "two fields at most"},
        {[&] { addFormula(report, "Empty", ""); }, E_INVALIDARG, "needs a text"},
        {[&] { report.ParameterFields().Add("", qvNumberField); }, E_INVALIDARG, "Give it a name"},
        {[&] { footer.AddSubreportObject("", 0, 0); }, E_INVALIDARG, "a name"},
        {[&] { details.AddTextObject("plain", 0, 0).FieldElements().Delete(1); }, resultOfError(30410), ""},
        {[&] { report.ParameterFields().Add("Word", qvStringField).MinimumValue("a"); }, DISP_E_TYPEMISMATCH,
         "by their length"},
        {[&] { report.GroupSortFields().Add(columnOf(report, "Price"), qvAscendingOrder); },
         resultOfError(30423), "sorted by their totals"},
        {[&] { report.AddGroup(0, columnOf(report, "Ordered"), qvGCByHour, qvAscendingOrder); },
         resultOfError(30425), "qvGCByHour for times"},
        {[&] { objectOf<FieldObject>(report, "D", 1).ConditionFormula(qvRotationConditionFormulaType); },
         E_INVALIDARG, "set the property"},
        {[&] { details.ConditionFormula(qvSectionAreaShowAreaConditionFormulaType); }, resultOfError(30412),
         "set HideForDrillDown"},
    };
    for (const auto& one : cases) {
        const HostFailure failure = failureOf(one.call);
        EXPECT_EQ(failure.result, one.result) << one.words;
        EXPECT_THAT(failure.text, HasSubstr(one.words));
        EXPECT_THAT(failure.text, testing::Not(HasSubstr("File :")));
    }
}

TEST_F(HostLayout, NewObjectsHaveRoomForWhatTheyShow) {
    const auto details = sectionOf(report, "D");
    const auto text = [&](const char* words) { return details.AddTextObject(words, 0, 0); };
    const std::pair<const char*, const char*> cases[] = {
        {"Date(2025, 10, 27)", "10/27/2025"},
        {"DateTime(2025, 10, 27, 10, 15, 30)", "10/27/2025  10:15:30AM"},
        {"False", "False"},
        {"'\u2611'", "\u2611"},
        {"'\u6771\u4eac'", "\u6771\u4eac"},
        {"-21057966.47", "-21,057,966.47"}};
    for (const auto& [value, shown] : cases) {
        const auto formula =
            addFormula(report, shown, ("WhileReadingRecords; " + std::string(value)).c_str());
        EXPECT_GE(details.AddFieldObject(formula, 0, 0).Width(), text(shown).Width()) << shown;
    }
    report.AddGroup(0, addFormula(report, "Known", "{Orders.Id} > 0"), qvGCAnyValue, qvAscendingOrder);
    report.GroupNameFields()[1].GroupNameConditionFormula("'September 2025'");
    EXPECT_GE(sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 0, 0).Width(),
              text("September 2025").Width());
    const auto one = text("Street"), two = text("Street\nTown");
    EXPECT_EQ(two.Width(), one.Width());
    EXPECT_GE(two.Height(), 2 * one.Height());
}

TEST_F(HostLayout, ATextThatNobodyGaveASizeGrowsWithItsWords) {
    const auto header = sectionOf(report, "RH").Height(100);
    for (const char* other : {"PH", "GH1", "D", "GF1", "PF"}) sectionOf(report, other).Suppress(true);
    const std::function<void(TextObject)> changes[] = {
        [](TextObject text) { text.Font().Bold(true); },
        [](TextObject text) { text.Font().Size(24); },
        [](TextObject text) { text.Font(text.Font().Size(30)); },
        [](TextObject text) { text.CharacterSpacing(60); },
        [](TextObject text) { text.LeftIndent(300); },
        [](TextObject text) {
            text.Font().Size(6);
            text.Font().Size(24);
        },
        [](TextObject text) {
            text.SetText("C").Font().Bold(true);
            text.SetText("Customer");
        },
        [](TextObject text) {
            text.SetText("Customers\r\nand orders").SetLineSpacing(2, qvMultipleSpacing);
        }};
    std::vector<std::string> expected;
    for (LONG top = 0; const auto& change : changes) {
        const auto text = header.AddTextObject("Customer", 0, top);
        change(text);
        top += text.Height() + 100;
        expected.push_back("Customer");
    }
    expected.back() = "Customers";
    expected.push_back("and orders");
    header.AddTextObject("Customers\tby country", 0, 7000);
    expected.push_back("Customers by country");
    EXPECT_EQ(printedRows(report), expected);
    EXPECT_EQ(printedRows(reopened(report)), expected);

    const auto greeting = header.AddTextObject("Dear , thanks", 0, 0);
    greeting.FieldElements().Add(6, "{Orders.Product}");
    const LONG oneLine = greeting.Height();
    greeting.Font().Size(24);
    EXPECT_GE(greeting.Height(), 2 * oneLine);

    // A text never gets narrower by itself, keeps a size that the host has set, and grows upwards if it is
    // turned.
    const auto text = header.AddTextObject("Customer", 0, 0);
    const LONG width = text.Width(), height = text.Height();
    EXPECT_EQ(text.SetText("C").Width(), width);
    EXPECT_EQ(header.AddTextObject("Customer", 0, 0).Width(width + 1).SetText("Customers of ours").Width(),
              width + 1);
    EXPECT_GT(header.AddTextObject("Customer", 0, 0).Height(height + 1).SetText("Customers of ours").Width(),
              width);
    EXPECT_EQ(header.AddTextObject("Customer", 0, 0).CanGrow(true).SetText("Customers of ours").Width(),
              header.AddTextObject("Customers of ours", 0, 0).Width());
    const auto turned =
        header.AddTextObject("Customer", 0, 0).TextRotationAngle(qvRotate90).SetText("Customers of ours");
    EXPECT_EQ(turned.Width(), height);
    EXPECT_EQ(turned.Height(), header.AddTextObject("Customers of ours", 0, 0).Width());
    EXPECT_EQ(turned.Height(2000).TextRotationAngle(qvRotate0).Height(), 2000);
    const auto date = header.AddSpecialVarFieldObject(qvSVTPrintDate, 0, 0);
    const LONG widthOfDate = date.Width();
    EXPECT_EQ(date.TextRotationAngle(qvRotate270).Height(), widthOfDate);
}

TEST_F(HostLayout, HeightsThatNobodyHasSetFollowTheContents) {
    const auto header = sectionOf(report, "RH");
    const LONG own = header.Height();
    const auto chart = header.AddGraphObject(qvDetailGraph, 0, 0);
    EXPECT_EQ(header.Height(), chart.Height());
    chart.Height(own / 2);
    EXPECT_EQ(header.Height(), own);
    chart.Height(3 * own);
    header.Height(2 * own);
    EXPECT_EQ(header.Height(), 3 * own);
    header.DeleteObject(chart);
    EXPECT_EQ(header.Height(), 2 * own);

    // A deleted field takes its heading along, so the heading's section shrinks. If a deleted box ended in
    // another section, that section shrinks, too.
    const auto headings = sectionOf(report, "PH"), details = sectionOf(report, "D"),
               footer = sectionOf(report, "RF");
    const LONG before = headings.Height();
    headings.AddTextObject("Product", 0, 2 * before);
    details.DeleteObject(details.AddFieldObject("{Orders.Product}", 0, 0));
    EXPECT_EQ(headings.Height(), before);
    const LONG low = footer.Height();
    details.DeleteObject(details.AddBoxObject(0, 0, 2000, 3 * low, footer));
    EXPECT_EQ(footer.Height(), low);

    const auto heightAt = [&](int size) {
        const auto text = header.AddTextObject("x", 0, 0);
        text.Font().Size(size);
        return text.Height();
    };
    const auto field = header.AddFieldObject("{Orders.Product}", 0, 0);
    const LONG small = field.Height();
    field.Font().Size(8).Size(24);
    EXPECT_EQ(field.Height(), heightAt(24));
    field.Font().Size(10);
    EXPECT_EQ(field.Height(), small);
    field.TextRotationAngle(qvRotate90).Font().Size(14);
    EXPECT_EQ(field.Width(), heightAt(14));
    field.Width(250).Font().Size(20);
    EXPECT_EQ(field.Width(), 250);
}

TEST_F(HostLayout, AParagraphWrapsAtTheRightMargin) {
    report = newReport({});
    const auto header = sectionOf(report, "RH");
    std::string paragraph;
    for (int word = 100; word < 200; ++word) paragraph += "w" + std::to_string(word) + " ";
    const LONG oneLine = header.AddTextObject("w", 0, 0).Height();
    const auto added = header.AddTextObject(paragraph, 3000, 300);
    const auto changed = header.AddTextObject("w", 3000, 300 + added.Height()).SetText(paragraph);
    const auto moved = header.AddTextObject(paragraph, 0, changed.Top() + added.Height()).Left(3000);
    for (const TextObject& text : {added, changed, moved}) {
        EXPECT_LE(text.Left() + text.Width(), 612 * 20 - 2 * 360);
        EXPECT_GE(text.Height(), 4 * oneLine);
        EXPECT_LE(text.Height(), 9 * oneLine);
    }
    exportTo(report, pdf);
    std::istringstream page(textOfPdf(pdf, "-raw"));
    const std::vector<std::string> words{std::istream_iterator<std::string>(page), {}};
    for (const char* word : {"w100", "w150", "w199"}) EXPECT_EQ(std::ranges::count(words, word), 3) << word;
    std::string letter;
    for (int line = 0; line < 100; ++line) letter += "line " + std::to_string(line) + "\n";
    EXPECT_GE(header.AddTextObject(letter, 0, 0).Height(), 100 * oneLine);
    const auto frame = addSubreport(report, "RF", "Inner");
    EXPECT_LE(sectionOf(frame.OpenSubreport(), "RH").AddTextObject(paragraph, 0, 0).Width(), frame.Width());
    // There isn't room for even one word, so the text isn't wrapped.
    EXPECT_EQ(header.AddTextObject("Customers of ours", 11000, 0).Height(), oneLine);
    // A word that is longer than its line is broken.
    const std::string address = "Write to customer.service@example-company.com for any question";
    EXPECT_GT(header.AddTextObject(address, 9300, 0).Height(), 2 * oneLine);
}

// The text grows only on pages, because its section keeps the height that the host has set.
TEST_F(HostLayout, ANarrowerParagraphStaysWholeUntilItsHeightIsSet) {
    report = newReport({});
    std::string paragraph;
    for (int word = 100; word < 200; ++word) paragraph += "w" + std::to_string(word) + " ";
    const auto isWhole = [&] {
        exportTo(report, pdf);
        return textOfPdf(pdf).find("w199") != std::string::npos;
    };
    const auto header = sectionOf(report, "RH");
    const auto text = header.AddTextObject(paragraph, 0, 0);
    const LONG height = header.Height();
    header.Height(height);
    text.Width(7000).Font().Size(14);
    EXPECT_TRUE(isWhole());
    text.Height(600);
    EXPECT_FALSE(isWhole());
    EXPECT_EQ(header.Height(), height);
    text.Width(3000);
    EXPECT_FALSE(isWhole());
    text.CanGrow(true).Height(700);
    EXPECT_TRUE(isWhole());
}

TEST_F(HostLayout, GroupsFollowTheirOrderAndTheirLimit) {
    const auto group = areaOf(report, "GH1");
    group.SortDirection(qvDescendingOrder);
    EXPECT_EQ(printedSums(), sums("1 DESC"));

    EXPECT_EQ(group.as<IArea>()->put_TopOrBottomNGroupSortOrder(qvTopNGroups), S_FALSE);
    group.NumberOfTopOrBottomNGroups(3).DiscardOtherGroups(true);
    EXPECT_EQ(printedSums(), sums("sum(Quantity) DESC LIMIT 3"));

    group.TopOrBottomNGroupSortOrder(qvAllGroupsUnsorted);
    EXPECT_EQ(report.GroupSortFields().Count(), 0);
    EXPECT_EQ(printedSums(), sums("1 DESC"));

    group.TopOrBottomNSortField(report.SummaryFields()[1]).TopOrBottomNGroupSortOrder(qvAllGroupsSorted);
    EXPECT_EQ(printedSums(), sums("sum(Quantity) DESC"));
    group.TopOrBottomNGroupSortOrder(qvAllGroupsUnsorted);

    report.GroupSortFields().Add("Sum({Orders.Price}, {Orders.Product})", qvAscendingOrder);
    group.TopOrBottomNGroupSortOrder(qvTopNGroups).NumberOfTopOrBottomNGroups(3).DiscardOtherGroups(true);
    EXPECT_EQ(printedSums(), sums("sum(Price) DESC LIMIT 3"));

    // A second field decides between groups with equal totals, even if the number of groups is limited.
    report.GroupSortFields().Add("Sum({Orders.Quantity}, {Orders.Product})", qvAscendingOrder);
    report.GroupSortFields().Add("Maximum({Orders.Id}, {Orders.Product})", qvDescendingOrder);
    group.TopOrBottomNSortField(report.GroupSortFields()[2].Field()).NumberOfTopOrBottomNGroups(4);
    EXPECT_EQ(report.GroupSortFields().Count(), 2);
    EXPECT_EQ(printedSums(), sums("sum(Quantity) DESC, max(Id) DESC LIMIT 4"));
}

TEST_F(HostLayout, RecordsFollowTheirSortFields) {
    runSqlite(database, "ALTER TABLE Customers ADD Notes CLOB");
    runSqlite(database, "UPDATE Customers SET Notes = substr(Name, 2)");
    report = newReport({"Customers"});
    show(report, "D", {"{Customers.Id}"});
    const auto sorts = report.RecordSortFields();
    for (const char* name : {"Name", "Region", "Id"}) sorts.Add(columnOf(report, name), qvAscendingOrder);
    const auto first = sorts.Item(1);
    sorts.Item(3).SortDirection(qvDescendingOrder);
    sorts.Delete(1);
    EXPECT_EQ(failureOf([&] { first.Field(); }).result, E_POINTER);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id || '.00' FROM Customers ORDER BY Region, Id DESC"));

    // Memos are sorted like other texts.
    sorts.Item(1).Field(columnOf(report, "Notes"));
    const auto byNotes = sqlRows("SELECT Id || '.00' FROM Customers ORDER BY substr(Name, 2), Id DESC");
    EXPECT_EQ(printedRows(report), byNotes);
    report = reopened(report);
    EXPECT_EQ(printedRows(report), byNotes);
    report.RecordSortFields().Item(1).SortDirection(qvDescendingOrder);
    EXPECT_EQ(printedRows(report),
              sqlRows("SELECT Id || '.00' FROM Customers ORDER BY substr(Name, 2) DESC, Id DESC"));
}

TEST_F(HostLayout, FormatsAndConditionsReachPagesThatWereMadeBefore) {
    EXPECT_EQ(printedSums(), sums("1"));
    const auto sum = objectOf<FieldObject>(report, "GF1", 2);
    sum.DecimalPlaces(1).DecimalSymbol(",");
    sectionOf(report, "GF1").ConditionFormula("Suppress", "{Orders.Product} > 'B'");
    sum.ConditionFormula("Suppress", "{Orders.Product} startswith 'Assam'");
    const auto expected = sqlRows(
        "SELECT Product, sum(Quantity) || ',0' FROM Orders WHERE Product LIKE 'Ara%'; SELECT 'Assam tea, 2 "
        "kg'");
    EXPECT_EQ(printedSums(), expected);
    report = reopened(report);
    EXPECT_EQ(printedSums(), expected);

    // Setting an option removes its formula, even if the option already has that value.
    const auto again = objectOf<FieldObject>(report, "GF1", 2).Suppress(false);
    EXPECT_EQ(again.ConditionFormula(qvEnableSuppressConditionFormulaType), "");
}

TEST_F(HostLayout, TheFirstAmountThatAPageShowsHasTheOnlyCurrencySymbol) {
    report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Id} < 10005");
    addFormula(report, "Credit", "if {Orders.Id} mod 2 = 0 then CCur({Orders.Id}) else CCur(0)");
    const auto credit = sectionOf(report, "D").AddFieldObject("{@Credit}", 0, 0);
    credit.SuppressIfZero(true).UseOneSymbolPerPage(true);
    areaOf(report, "D").CopiesToPrint(2);
    EXPECT_EQ(printedRows(report),
              sqlRows("SELECT iif(Id = 10002 AND copy = 1, '$', '') || printf('%,d.00', Id) FROM Orders, "
                      "(SELECT 1 AS copy UNION SELECT 2) WHERE Id < 10005 AND Id % 2 = 0 ORDER BY Id, copy"));
}

TEST_F(HostLayout, PagesThatAHostHoldsOutliveWhateverIsDeleted) {
    const auto full = fullReport();
    const auto deleteSection = [&](const char* area) { areaOf(full, area).Sections().Delete(1); };
    for (const char* area : {"RH", "D"}) areaOf(full, area).Sections().Add();
    const auto page = full.PageEngine().CreatePageGenerator(arrayOf()).Pages().Item(1);
    // A listener that draws the page at each change. In one case, `meddle` makes it delete the section that
    // is just being deleted.
    std::function<void()> meddle;
    const ChangeListener listener(full, [&, held = page.as<IPage>().get()](LONG) {
        if (const auto now = std::exchange(meddle, nullptr)) now();
        Variant bytes;
        held->RenderEPF(qvUISafeArrayType, bytes.out());
    });

    const std::function<void()> deletions[] = {
        [&] { sectionOf(full, "RF").DeleteObject(1); },  // a cross-tab with a chart
        [&] { full.DeleteGroup(1); },                    // a group with a subreport and a chart
        [&] { deleteSection("RH"); },
        [&] {
            meddle = [&] { deleteSection("D"); };
            deleteSection("D");
        }};
    for (const auto& deletion : deletions) {
        page.RenderEPF(qvUISafeArrayType);
        deletion();
        page.RenderEPF(qvUISafeArrayType);
    }

    // The group's subreport is deleted as well, so it must not be in the file.
    full.Save(folder.path("rest.rpt"));
    CountedPtr<IStorage> file;
    ASSERT_EQ(StgOpenStorage(folder.text("rest.rpt"), ownRead, file.out()), S_OK);
    EXPECT_THAT(contentsOf(*file), testing::Each(testing::Key(testing::Not(HasSubstr("Subdocument")))));
}

TEST_F(HostLayout, ListenersMayChangeTheReportOnlyOnceAnOperationHasEnded) {
    const auto subreport = addSubreport(report, "RF", "Others");
    const int groups = report.NumberOfGroup();
    std::vector<HRESULT> answers;
    bool isBusy = false;
    std::function<void()> answer = [&] {
        if (report.NumberOfGroup() > groups)
            answers.push_back(failureOf([&] { report.DeleteGroup(1); }).result);
    };
    const ChangeListener listener(report, [&](LONG) {
        if (std::exchange(isBusy, true)) return;
        answer();
        isBusy = false;
    });
    report.AddGroup(0, columnOf(report, "Quantity"), qvGCAnyValue, qvAscendingOrder);
    EXPECT_EQ(report.NumberOfGroup(), groups);
    EXPECT_THAT(answers, testing::IsSupersetOf({E_ACCESSDENIED, S_OK}));

    // The listener deletes the subreport while a link is being added to it.
    const auto section = sectionOf(report, "RF");
    answer = [&] { failureOf([&] { section.DeleteObject(subreport); }); };
    subreport.Links().Add("{Orders.Id}", "{Orders.Id}");
    EXPECT_EQ(section.ReportObjects().Count(), 0);

    // A listener that responds to every change with another one must be refused at some point.
    const auto text = section.AddTextObject("Others", 0, 0);
    answers.clear();
    answer = [&] {
        isBusy = false;
        answers.push_back(failureOf([&] { section.DeleteObject(text); }).result);
    };
    section.DeleteObject(text);
    EXPECT_EQ(answers.front(), E_ACCESSDENIED);
    EXPECT_EQ(section.ReportObjects().Count(), 0);
}

TEST_F(HostLayout, ATextShowsItsFieldsUntilItGetsAnotherText) {
    const auto text = sectionOf(report, "GH1").AddTextObject("From  on", 0, 0);
    const auto elements = text.Width(6000).FieldElements();
    elements.Add(6, "{Orders.Price}");
    const auto price = elements.Item(1).DecimalPlaces(1);
    EXPECT_THAT(printedSums(), Contains("From 84.5 on"));
    text.SetText("Plain");
    EXPECT_EQ(failureOf([&] { price.DecimalPlaces(); }).result, E_POINTER);
    EXPECT_THAT(printedSums(), Contains("Plain"));
}

TEST_F(HostLayout, AFieldThatTakesThePlaceOfAnotherInATextHasTheFormatOfItsOwnType) {
    const auto elements = sectionOf(report, "GH1").AddTextObject("From ", 0, 0).Width(6000).FieldElements();
    elements.Add(6, "{Orders.Price}");
    const auto element = elements.Item(1).DecimalPlaces(0);
    element.FieldDefinition(columnOf(report, "Ordered"));
    EXPECT_THAT(printedSums(), Contains("From 1/28/2024"));
}

TEST_F(HostLayout, SectionsGrowWithTheirObjectsAndLinesKeepTheirEndsInOrder) {
    const auto header = sectionOf(report, "PH");
    const auto line = header.AddLineObject(900, 4000, 100, 4000);
    EXPECT_EQ(line.Left(), 100);
    EXPECT_EQ(line.Right(), 900);
    EXPECT_GE(header.Height(), 4000);
    // Lines are never slanted: most become vertical, but one that is nearly horizontal becomes horizontal.
    const auto upright = header.AddLineObject(3000, 0, 0, 500), flat = header.AddLineObject(0, 0, 3000, 10);
    EXPECT_EQ(std::pair(upright.Right(), upright.Bottom()), std::pair(3000, 500));
    EXPECT_EQ(std::pair(flat.Right(), flat.Bottom()), std::pair(3000, 0));

    const auto extra = areaOf(report, "D").Sections().Add();
    for (const auto& box :
         {header.AddBoxObject(0, 0, 500, 100, extra), extra.AddBoxObject(0, 100, 500, 0, header)}) {
        EXPECT_EQ(box.BottomRightSection().as<ISection>(), extra.as<ISection>());
        EXPECT_EQ(std::pair(box.Top(), box.Bottom()), std::pair(0, 100));
    }
    areaOf(report, "D").Sections().Delete(2);
    EXPECT_EQ(failureOf([&] { extra.Height(); }).result, E_POINTER);
    EXPECT_EQ(printedRows(reopened(report)), printedRows(report));
}

TEST_F(HostLayout, AHeadingGoesWithTheOnlyFieldUnderIt) {
    runSqlite(database, "ALTER TABLE Orders RENAME Product TO Name");
    report = newReport({"Customers", "Orders"});
    const auto details = sectionOf(report, "D"), header = sectionOf(report, "PH");
    show(report, "D", {"{Customers.Name}", "{Orders.Name}", "{Orders.Name}"});
    details.AddFieldObject("{Customers.Name}", 0, 300);
    for (const int left : {0, 2600, 9000}) header.AddTextObject("Name", left, 0);
    const auto headings = [&] {
        std::vector<LONG> places;
        for (int index = 1; index <= header.ReportObjects().Count(); ++index)
            places.push_back(objectOf<TextObject>(report, "PH", index).Left());
        return places;
    };
    details.DeleteObject(3);  // a field without a heading
    EXPECT_THAT(headings(), ElementsAre(0, 2600, 9000));
    details.DeleteObject(2);
    EXPECT_THAT(headings(), ElementsAre(0, 9000));
    details.DeleteObject(2);  // a field that shared its heading
    EXPECT_THAT(headings(), ElementsAre(0, 9000));
    details.DeleteObject(1);
    EXPECT_THAT(headings(), ElementsAre(9000));
}

TEST_F(HostLayout, APictureIsScaledAndCropped) {
    const auto object = sectionOf(report, "RH").AddPictureObject(picture, 0, 0);
    const LONG width = object.Width();
    EXPECT_NEAR(width, 2 * object.Height(), 2);
    EXPECT_EQ(object.XScaling(2.01).XScaling(), 2.01);
    EXPECT_NEAR(object.XScaling(0.5).Width(), width / 2, 1);
    EXPECT_EQ(failureOf([&] { object.LeftCropping(width + 1); }).result, resultOfError(31413));
    EXPECT_EQ(failureOf([&] { object.YScaling(101); }).result, resultOfError(31414));
    EXPECT_EQ(failureOf([&] { object.FormattedPicture(); }).result, E_ACCESSDENIED);
}

TEST_F(HostLayout, ACroppedPictureShowsTheOtherSide) {
    // A bitmap of 40 by 40 pixels, whose quarters are red, green, blue and black.
    const auto half = [](const char* first, const char* second) {
        std::string line;
        for (const char* colour : {first, second}) {
            for (int x = 0; x < 20; ++x) line.append(colour, 3);
        }
        std::string lines;
        for (int y = 0; y < 20; ++y) lines += line;
        return lines;
    };
    constexpr char header[] =
        "BM\xF6\x12\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\x28\0\0\0\x28\0\0\0\1\0\x18\0\0\0\0\0\xC0\x12\0\0"
        "\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0";
    folder.write("quarters.bmp",
                 std::string(header, 54) + half("\xFF\0\0", "\0\0\0") + half("\0\0\xFF", "\0\xFF\0"));
    report = newReport({"Orders"}).LeftMargin(0).TopMargin(0);
    areaOf(report, "D").Suppress(true);
    const auto shown = sectionOf(report, "RH").AddPictureObject(folder.path("quarters.bmp"), 0, 0);
    const auto expectColour = [&](const char* colour) {
        exportTo(report, pdf);
        EXPECT_EQ(runShell("pdftoppm -r 72 -x 7 -y 7 -W 1 -H 1 " + pdf + " | tail -c 3 | od -An -tx1"),
                  colour);
    };
    expectColour(" ff 00 00\n");
    shown.LeftCropping(300);
    expectColour(" 00 ff 00\n");
    shown.LeftCropping(0).TopCropping(300);
    expectColour(" 00 00 ff\n");
    shown.TopCropping(0).RightCropping(300).BottomCropping(300);
    expectColour(" ff 00 00\n");
}

TEST_F(HostLayout, AnIndentOnTheLeftMovesWordsToTheRight) {
    addFormula(report, "Figure", "'figure'");
    const auto header = sectionOf(report, "PH");
    const auto text = header.AddTextObject("word", 0, 0).Width(3000);
    const auto field = header.AddFieldObject("{@Figure}", 4000, 0).Width(3000);
    const auto leftOf = [&](const std::string& word) {
        exportTo(report, pdf);
        const std::string words = textOfPdf(pdf, "-bbox");
        return std::stod(words.substr(words.rfind("xMin=", words.find(">" + word + "<")) + 6));
    };
    const double ofText = leftOf("word"), ofField = leftOf("figure");
    text.LeftIndent(600);
    field.LeftIndent(600);
    EXPECT_NEAR(leftOf("word"), ofText + 30, 1);
    EXPECT_NEAR(leftOf("figure"), ofField + 30, 1);
}

TEST_F(HostLayout, AnUnderlinedTextIsNotStruckThrough) {
    sectionOf(report, "RH").AddTextObject("word", 0, 0).Font().Underline(true);
    const auto font = objectOf<TextObject>(reopened(report), "RH", 1).Font();
    EXPECT_TRUE(font.Underline());
    EXPECT_FALSE(font.Strikethrough());
}

TEST_F(HostLayout, ATurnedTextIsReadUpwardsOrDownwards) {
    const auto text = sectionOf(report, "PH").AddTextObject("first last", 0, 0);
    const auto topOf = [&](const std::string& word) {
        const std::string words = textOfPdf(pdf, "-bbox");
        return std::stod(words.substr(words.rfind("yMin=", words.find(">" + word + "<")) + 6));
    };
    for (const auto angle : {qvRotate90, qvRotate270}) {
        text.TextRotationAngle(angle);
        exportTo(report, pdf);
        EXPECT_EQ(topOf("first") > topOf("last"), angle == qvRotate90);
    }
}

TEST_F(HostLayout, APictureFieldHasTheSizeOfItsFirstPicture) {
    runSqlite(database,
              "ALTER TABLE Customers ADD Logo BLOB; UPDATE Customers SET Logo = x'0102' WHERE Id = 2");
    report = newReport({"Customers"});
    const auto details = sectionOf(report, "D");
    const auto add = [&] { return details.AddBlobFieldObject("{Customers.Logo}", 0, 0); };
    EXPECT_EQ(add().Width(), 1440);

    runSqlite(database, "UPDATE Customers SET Logo = readfile('" + picture + "') WHERE Id = 4");
    const auto logo = add();
    EXPECT_EQ(logo.Width(), 30);
    EXPECT_EQ(logo.Height(), 15);
    EXPECT_EQ(objectOf<BlobFieldObject>(reopened(report), "D", 2).XScaling(), 1);

    // Photographs may be taken upright or not, so the field must not get too narrow for the wide ones.
    const std::vector<BYTE> upright = photograph(6);
    folder.write("upright.jpg", {upright.begin(), upright.end()});
    runSqlite(database, "UPDATE Customers SET Logo = readfile('" + folder.path("upright.jpg") + "')");
    const auto photo = add();
    EXPECT_EQ(photo.Width(), 2 * photo.Height());
}

TEST_F(HostLayout, BlobsCanOnlyBeCounted) {
    runSqlite(database,
              "ALTER TABLE Customers ADD Logo BLOB; UPDATE Customers SET Logo = x'01' WHERE Id < 3");
    report = newReport({"Customers"});
    const auto footer = sectionOf(report, "RF");
    for (const QVSummaryType type : {qvSTSum, qvSTMaximum, qvSTDistinctCount, qvSTDMode}) {
        EXPECT_EQ(failureOf([&] { footer.AddSummaryFieldObject("{Customers.Logo}", type, 0, 0); }).result,
                  resultOfError(type == qvSTSum ? 30506 : 30468));
    }
    const auto count = footer.AddSummaryFieldObject("{Customers.Logo}", qvSTCount, 0, 0);
    EXPECT_TRUE(failed(failureOf([&] {
                           count.Field().as<SummaryFieldDefinition>().SummaryType(qvSTDistinctCount);
                       }).result));
    const auto other = footer.AddSummaryFieldObject("{Customers.Id}", qvSTDistinctCount, 0, 500)
                           .Field()
                           .as<SummaryFieldDefinition>();
    other.SetSummarizedField("{Customers.Logo}");
    EXPECT_EQ(other.SummaryType(), qvSTCount);
    EXPECT_THAT(printedRows(report), ::testing::Contains("2"));
}

TEST_F(HostLayout, AFieldInATextKeepsTheFontOfAFormatEventForThatRecordOnly) {
    const auto header = sectionOf(report, "GH1");
    const auto text = header.AddTextObject("All about ", 0, 0);
    const auto elements = text.Width(6000).FieldElements();
    elements.Add(11, "{Orders.Id}");
    const auto element = elements.Item(1);
    {
        const auto listener = header.format([&] { element.Font().Bold(true); });
        exportTo(report, pdf);
        EXPECT_THAT(runShell("pdffonts " + pdf), HasSubstr("Bold"));
    }
    exportTo(reopened(report), pdf);
    EXPECT_THAT(runShell("pdffonts " + pdf), Not(HasSubstr("Bold")));
}

TEST_F(HostLayout, TheFormatEventChangesOneRecordAtATime) {
    const auto details = sectionOf(report, "D");
    const auto id = objectOf<FieldObject>(report, "D", 1);
    const auto quantity = objectOf<FieldObject>(report, "D", 2);
    const auto note = details.AddTextObject("as designed", 6000, 0);
    const auto font = id.Font();
    sectionOf(report, "GF1").Suppress(true);
    std::set<int> starts;
    FormattingInfo kept = nullptr;
    std::optional<Listening> listener = details.format([&](const Object& info) {
        kept = info.as<FormattingInfo>();
        if (kept.IsStartOfGroup()) starts.insert(id.Value().as<int>());
        EXPECT_EQ(failureOf([&] { id.Name("Other"); }).result, E_ACCESSDENIED);
        if (quantity.Value().as<int>() <= 55) return;
        quantity.Suppress(true);
        note.SetText("many");
        font.Bold(true);
    });
    id.ThousandsSeparators(false).DecimalPlaces(0);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id, iif(Quantity > 55, 'many', Quantity || '.00|as "
                                           "designed') FROM Orders ORDER BY Product, Id"));
    EXPECT_THAT(runShell("pdffonts " + pdf), HasSubstr("Bold"));
    std::vector<std::string> firstOrders;
    for (const int order : starts) firstOrders.push_back(std::to_string(order));
    EXPECT_EQ(firstOrders, sqlRows("SELECT min(Id) FROM Orders GROUP BY Product ORDER BY 1"));
    exportTo(report, folder.path("values"), qvEFTCommaSeparatedValues);
    EXPECT_EQ(runShell("tr -d '\"\r' <" + folder.path("values")),
              runSqlite(database,
                        "SELECT Id || iif(Quantity > 55, ',,many', ',' || Quantity || ',as designed') "
                        "FROM Orders ORDER BY Product, Id"));
    EXPECT_EQ(failureOf([&] { kept.IsEndOfGroup(); }).result, E_ACCESSDENIED);

    listener.reset();
    EXPECT_THAT(printedRows(report), Not(Contains(HasSubstr("many"))));
    EXPECT_THAT(runShell("pdffonts " + pdf), Not(HasSubstr("Bold")));
}

TEST_F(HostLayout, AConditionFromTheEventOfASubreportAppliesFromTheNextRecord) {
    const auto id = objectOf<FieldObject>(report, "D", 1).ThousandsSeparators(false).DecimalPlaces(0);
    const auto footer = sectionOf(report, "GF1");
    for (int object = 0; object < 2; ++object) footer.DeleteObject(1);
    const Report inner = footer.AddSubreportObject("Inner", 0, 0).OpenSubreport();
    tablesOf(inner).Add(database, "Customers");
    const auto listener = sectionOf(inner, "RF").format([&] {
        id.ConditionFormula(qvEnableSuppressConditionFormulaType, "True");
    });
    EXPECT_EQ(printedRows(report), sqlRows("SELECT iif(Product = (SELECT min(Product) FROM Orders), "
                                           "Id || '|', '') || Quantity || '.00' FROM Orders "
                                           "ORDER BY Product, Id"));
}

TEST_F(HostLayout, ACrossTabShowsTheSumsOfItsGroups) {
    report = newReport({"Orders"});
    const auto crossTab = sectionOf(report, "RH").AddCrossTabObject(0, 0);
    const auto rows = crossTab.RowGroups();
    rows.Add("{Orders.Product}");
    const auto second = rows.Add("{Orders.CustomerId}");
    rows.Delete(1);
    second.SortDirection(qvDescendingOrder);
    crossTab.SummaryFields().Add("{Orders.Quantity}");
    crossTab.EnableSuppressColumnGrandTotals(true);

    std::vector<std::string> printed = printedRows(reopened(report));
    std::erase(printed, "Total");
    EXPECT_EQ(printed, sqlRows("SELECT printf('%.2f|%.2f', CustomerId, sum(Quantity)) FROM Orders "
                               "GROUP BY CustomerId ORDER BY CustomerId DESC"));
}

TEST_F(HostLayout, EveryPageHasSomethingToShow) {
    const auto expectPages = [&](const Report& of, std::size_t count) {
        exportTo(of, pdf);
        const std::vector<std::string> boxes = rowsOfText(boxesOfPdf(pdf));
        EXPECT_EQ(boxes.size(), count);
        EXPECT_THAT(boxes, Not(Contains("0 0 0 0")));
    };
    const auto groups = sqlRows("SELECT DISTINCT Product FROM Orders").size();
    // The report's header is empty, so it must not have a page of its own.
    sectionOf(report, "GH1").NewPageBefore(true);
    expectPages(report, groups);
    // A chart without fields shows nothing, so the header still needs no page.
    sectionOf(report, "RH").AddGraphObject(qvDetailGraph, 0, 0);
    expectPages(report, groups);

    const Report labels = newReport({"Customers"});
    for (const char* section : {"RH", "PH", "PF", "RF"}) sectionOf(labels, section).Suppress(true);
    labels.LeftMargin(0).TopMargin(0).RightMargin(0).BottomMargin(0);
    const auto label = sectionOf(labels, "D");
    label.AddFieldObject("{Customers.Name}", 0, 0);
    const auto customers = printedRows(labels).size();
    // These heights in millimetres aren't whole numbers of twips or dots, but rounding must not add pages.
    for (const int height : {25, 50, 54, 105, 148}) {
        labels.SetUserPaperSize(static_cast<short>(height * 10), 1000);
        label.Height(static_cast<int>(std::lround(height * 1440 / 25.4)));
        expectPages(labels, customers);
    }
    label.Height(label.Height() + 300).AddFieldObject("{Customers.Id}", 0, label.Height()).Suppress(true);
    expectPages(labels, customers);
}

// Authors use an empty page, for example, as the back of each customer's last sheet.
TEST_F(HostLayout, AnEmptySectionBetweenTwoPageBreaksHasAPage) {
    const auto groups = sqlRows("SELECT DISTINCT Product FROM Orders").size();
    const struct {
        std::function<void(Area, Section)> ask;
        std::size_t pages;
    } cases[] = {
        {[](Area footer, Section back) { footer.NewPageAfter(true), back.NewPageBefore(true); }, 2 * groups},
        {[&](Area, Section back) {
             back.NewPageBefore(true);
             sectionOf(report, "GH1").NewPageBefore(true);
         },
         2 * groups - 1},
        // With a single page break, the empty section only separates the page above it from the one below.
        {[](Area, Section back) { back.NewPageBefore(true); }, groups},
        {[](Area footer, Section) { footer.NewPageAfter(true); }, groups},
        {[](Area footer, Section back) {
             footer.NewPageAfter(true);
             back.NewPageBefore(true).SuppressIfBlank(true);
         },
         groups},
        {[&](Area footer, Section) {
             const Area cover = areaOf(report, "RH");
             cover.Sections()[1].NewPageAfter(true).AddTextObject("Orders", 0, 0);
             cover.Sections().Add().Suppress(true);
             cover.Sections().Add().Height(300).NewPageAfter(true);
             footer.NewPageAfter(true);
         },
         groups + 2},
    };
    for (const auto& c : cases) {
        report = ordersByProduct();
        sectionOf(report, "RF").Suppress(true);
        const Area footer = areaOf(report, "GF1");
        c.ask(footer, footer.Sections().Add().Height(300));
        exportTo(report, pdf);
        EXPECT_EQ(rowsOfText(boxesOfPdf(pdf)).size(), c.pages) << "case " << &c - cases;
    }
}

TEST_F(HostLayout, APageWithOnlyATitleShowsNoValuesOfTheNextPage) {
    sectionOf(report, "RH").AddTextObject("Sales", 0, 0);
    sectionOf(report, "D").Height(900);
    sectionOf(report, "PH").AddFieldObject("{Orders.Id}", 0, 0);
    sectionOf(report, "PF").AddFieldObject("{Orders.Id}", 0, 0);
    areaOf(report, "GH1").KeepGroupTogether(true);
    exportTo(report, pdf);
    const std::string text = textOfPdf(pdf);
    EXPECT_EQ(rowsOfText(text.substr(0, text.find('\f'))), std::vector<std::string>{"Sales"});
}

TEST_F(HostLayout, SmallGroupsThatStayTogetherShareAPage) {
    const Report days = newListOfDays(0, 209, {"{Days.Day} \\ 7"});
    exportTo(days, pdf);
    const std::size_t pages = rowsOfText(boxesOfPdf(pdf)).size();
    areaOf(days, "GH1").KeepGroupTogether(true);
    exportTo(days, pdf);
    EXPECT_LE(rowsOfText(boxesOfPdf(pdf)).size(), pages + 1);
}

// A group that moves to the next page as a whole takes its footers along.
TEST_F(HostLayout, PageNumbersGoOnWhereTheFooterThatRestartsThemHasMoved) {
    const Report days = newListOfDays(0, 119, {"{Days.Day} \\ 40", "{Days.Day} \\ 4"});
    for (const char* unused : {"RH", "PH", "GH1", "GH2", "GF1", "RF"}) sectionOf(days, unused).Suppress(true);
    sectionOf(days, "GF2").Height(20);
    areaOf(days, "GH1").KeepGroupTogether(true);
    areaOf(days, "GF2").ConditionFormula("ResetPageNumberAfter", "{Days.Day} = 43");
    sectionOf(days, "PF").AddSpecialVarFieldObject(qvSVTPageNofM, 0, 0);
    const std::vector<std::string> rows = printedRows(days);
    EXPECT_THAT(rows, Contains("Page 2 of 2"));
}

TEST_F(HostLayout, ThousandsOfGroupsWithoutContentsPrintQuickly) {
    const Report days = newListOfDays(1, 20'000, {"{Days.Day} \\ 19000", "{Days.Day}"});
    objectOf<FieldObject>(days, "D", 1).Suppress(true);
    areaOf(days, "GH1").RepeatGroupHeader(true);
    show(days, "GH1", {"{@Group0}"});
    show(days, "GF1", {"Count({Days.Day}, {@Group0})"});
    for (const bool isKeptTogether : {false, true}) {
        if (isKeptTogether) areaOf(days, "D").KeepTogether(true).Sections().Add().Height(300);
        const std::clock_t start = std::clock();
        // The pages between a header and its footer are blank, and so are left out.
        EXPECT_THAT(printedRows(days), ElementsAre("0.00", "0.00", "18,999", "1.00", "1.00", "1,001"));
        EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
    }
}

TEST_F(HostLayout, RunningTotalsCountEachGroupAndEndWithThePage) {
    // Groups by month, and then by week.
    const Report days = newListOfDays(1, 120, {"({Days.Day} - 1) \\ 40", "{Days.Day} \\ 7"});
    for (const char* name : {"Days", "Weeks"})
        days.RunningTotalFields().Add(name).SetSummarizedField("{Days.Day}").SummaryType(qvSTCount);
    days.RunningTotalFields()["Weeks"].EvaluateGroupNumber(2);
    for (const char* unused : {"RH", "PH", "GH1", "GH2", "GF1", "GF2"})
        sectionOf(days, unused).Suppress(true);
    show(days, "RF", {"{#Weeks}"});
    show(days, "PF", {"{#Days}"});
    objectOf<FieldObject>(days, "D", 1).DecimalPlaces(0);
    const std::vector<std::string> rows = printedRows(days);
    // A week that two months share counts in each.
    EXPECT_EQ(rows[rows.size() - 2],
              sqlRows("SELECT count(DISTINCT (Day - 1) / 40 * 100 + Day / 7) FROM Days").front());
    const std::string text = textOfPdf(pdf);
    const std::vector<std::string> first = rowsOfText(text.substr(0, text.find('\f')));
    EXPECT_EQ(first.back(), first[first.size() - 2]);
}

TEST_F(HostLayout, ANewSubreportHasItsWholeFrameInTheSection) {
    const auto subreport = sectionOf(report, "D").AddSubreportObject("Inner", 0, 0);
    EXPECT_EQ(subreport.LeftLineStyle(), qvLSSingleLine);
    EXPECT_EQ(subreport.Left(), 0);
    EXPECT_EQ(subreport.Top(), 0);
    const int room = sectionOf(report, "D").Width() - 5000;
    EXPECT_EQ(sectionOf(report, "D").AddSubreportObject("Beside it", 5000, 0).Width(), room);
}

TEST_F(HostLayout, ABorderThatAFormulaSetsHasRoomInTheSection) {
    constexpr std::pair roomForDoubleLine(80, 80);
    const auto field = sectionOf(report, "D").AddFieldObject("{Orders.Price}", 0, 0);
    for (const char* side : {"LeftLineStyle", "TopLineStyle"})
        field.ConditionFormula(side, "if {Orders.Id} > 0 then 2 else qvNoLine");
    EXPECT_EQ(std::pair(field.Left(), field.Top()), roomForDoubleLine);
    field.Left(0).Top(0);
    EXPECT_EQ(std::pair(field.Left(), field.Top()), roomForDoubleLine);
}

TEST_F(HostLayout, AFrameAsWideAsThePageHasItsRightLine) {
    report.PaperSize(qvPaperLetter).LeftMargin(1440).RightMargin(1440).TopMargin(1440);
    sectionOf(report, "RH").AddSubreportObject("Inner", 0, 0).Width(12240 - 2 * 1440);
    exportTo(report, pdf);
    // Reads a few dots at the right margin, where the line of the frame must be black.
    EXPECT_THAT(runShell("pdftoppm -gray -r 300 -l 1 -x 2252 -W 20 -y 350 -H 1 " + pdf), Contains('\0'));
}

}  // namespace
}  // namespace varnock
