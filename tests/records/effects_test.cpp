// What is done again after each change of a report whose records have been read.
#include "records/source/data_source.h"
#include "records/walked_records.h"

namespace varnock {
namespace {

// Returns the effects as words. Reading the database includes all others.
std::string shown(const ChangeEffects& effects) {
    if (effects.readsDatabase) return "database";
    std::string text;
    for (const auto& [isDone, name] : {std::pair(effects.losesGroup, "group "),
                                       {effects.readsKeptRecords, "records "},
                                       {effects.constants, "constants "},
                                       {effects.formulas, "formulas "},
                                       {effects.selection, "selection "},
                                       {effects.sorting, "sorting "},
                                       {effects.totals, "totals "},
                                       {effects.grids, "grids "},
                                       {effects.formulaValues, "values "}}) {
        if (isDone) text += name;
    }
    return text.substr(0, text.size() - !text.empty());
}

struct Row {
    DataChange change;
    std::string plain;
    std::string selecting = plain;
    std::string counting = plain;
};

TEST(ChangeEffects, AreMoreWhereFormulasSelectOrCount) {
    using enum DataChange;
    const Row rows[] = {
        {databaseFields, "database"},
        {constantDatabaseFields, "database"},
        {summaryFields, "totals"},
        {runningTotalFields, "grids"},
        {recordSelection, "selection totals", "selection totals", "records formulas selection totals"},
        {groupSelection, "grids"},
        {grouping, "totals"},
        {groupingRequiresRefilter, "selection totals", "selection totals",
         "records formulas selection totals"},
        {groupingRequiresRefresh, "database"},
        {crossTabGrouping, "totals"},
        {constantFormulas, "constants totals", "constants formulas selection totals",
         "records constants formulas totals"},
        {recurringFormulas, "", "formulas selection totals", "records formulas totals"},
        {printTimeFormulas, "grids"},
        {printTimeFormulaOrder, ""},
        {formulaValues, "values"},
        {linking, "database"},
        {sorting, "sorting grids", "sorting grids", "records formulas sorting totals grids"},
        {groupSorting, "totals"},
        {topN, "totals"},
        {rowRestriction, ""},
        {viewTimeSelection, "selection totals", "selection totals", "records formulas selection totals"},
        {groupNameFormula, "totals"},
        {analysisObject, "totals"},
        {alerts, "totals"},
        {selectionValues, "selection totals", "selection totals", "records formulas selection totals"},
    };
    ASSERT_EQ(std::size(rows), ReportChangeSet::count);

    SalesReport<> plain, selecting, counting;
    selecting.addFormula(u"Key", u"{Orders.Id} mod 7");
    selecting.select(u"{@Key} = 1");
    counting.show(counting.addFormula(u"Counter", u"WhileReadingRecords; NumberVar n := n + 1"),
                  counting.details());
    for (const auto& [report, expected] :
         {std::pair(&plain, &Row::plain), {&selecting, &Row::selecting}, {&counting, &Row::counting}}) {
        const DSDataSource& source = report->runToEnd().recordHolder();
        for (const Row& row : rows) {
            const ReportState now{source.run().analysis, {row.change}};
            EXPECT_EQ(shown(source.effectsOf(source.run(), now)), row.*expected)
                << "change " << static_cast<int>(row.change);
        }
    }
}

TEST(ChangeEffects, LetFormulasCountAsTheRecordsAreSorted) {
    SalesReport<> sales(4);
    RDFieldDefinition& counter = sales.addFormula(u"Counter", u"WhileReadingRecords; NumberVar n := n + 1");
    sales.show(counter, sales.details());
    sales.sortBy(u"Orders.Id");
    sales.runToEnd();
    sales.takeDatabaseAway();
    const std::string counted = "1.00\n2.00\n3.00\n4.00\n";
    sales.sortBy(u"Orders.Amount", QVSortDirection::descending);
    EXPECT_EQ(walk(sales.run(), {&counter}), counted);
    RDGroupAreaPair& regions = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = regions.groupOptions();
    options.setSortDirection(QVSortDirection::descending);
    regions.setGroupOptions(options);
    sales.report().setModified();
    EXPECT_EQ(walk(sales.run(), {&counter}), counted);
}

TEST(ChangeEffects, LetFormulasCountInTheDatabasesOrderWhereItCantSort) {
    SalesReport<> sorted(50, 0), made(50, 0);
    const auto rows = [](SalesReport<>& sales) {
        return walk(sales.runToEnd(), {&sales.field(u"Orders.Id"), &sales.field(u"@Counter")});
    };
    for (const SalesReport<>* sales : {&sorted, &made}) {
        sales->addFormula(u"Key", u"{Orders.Id} mod 7");
        sales->show(sales->addFormula(u"Counter", u"WhileReadingRecords; NumberVar n := n + 1"),
                    sales->details());
    }
    sorted.sortBy(u"Orders.City");
    const std::string first = rows(sorted);
    for (const SalesReport<>* sales : {&sorted, &made}) sales->sortBy(u"@Key");
    EXPECT_NE(rows(sorted), first);
    EXPECT_EQ(rows(sorted), rows(made));
}

TEST(ChangeEffects, LetSelectionsCountAsTheRecordsAreSorted) {
    const auto select = [](const SalesReport<>& sales) {
        sales.show(u"Orders.Id");
        sales.select(u"WhileReadingRecords; NumberVar n := n + 1; n <= 2");
    };
    const auto shown = [](SalesReport<>& sales) { return walk(sales.run(), {&sales.field(u"Orders.Id")}); };
    SalesReport<> sorted(9, 0), sortedAnew(9, 0);
    select(sorted);
    sorted.sortBy(u"Orders.Id");
    const std::string first = shown(sorted);
    for (const SalesReport<>* sales : {&sorted, &sortedAnew})
        sales->sortBy(u"Orders.Id", QVSortDirection::descending);
    select(sortedAnew);
    EXPECT_NE(shown(sorted), first);
    EXPECT_EQ(shown(sorted), shown(sortedAnew));
}

}  // namespace
}  // namespace varnock
