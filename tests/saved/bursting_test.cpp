#include "model/report/bursting_field.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/selection_walker.h"
#include "sample_rows.h"
#include "saved/bursting/bursting_selection.h"
#include "support/temp_folder.h"

namespace varnock {

namespace {

struct BurstingCase {
    TextView selection;
    BurstingResult result;
    // Whether the indexes must mark the row. For an exact result, they mark the rows that the formula
    // selects.
    bool (*isMarked)(const SavedRow&);
};

bool isCity(const SavedRow& row, TextView city) {
    return row.city == city;
}

const BurstingCase burstingCases[] = {
    {u"{Orders.Region} = 'North'", BurstingResult::exact,
     [](const SavedRow& row) { return row.region == u"North"; }},
    {u"{Orders.Region} = 'Nowhere'", BurstingResult::exact, [](const SavedRow&) { return false; }},
    {u"{Orders.Region} <> 'North'", BurstingResult::exact,
     [](const SavedRow& row) { return row.region && row.region != u"North"; }},
    {u"IsNull({Orders.Region})", BurstingResult::exact, [](const SavedRow& row) { return !row.region; }},
    {u"not IsNull({Orders.Amount})", BurstingResult::exact,
     [](const SavedRow& row) { return row.amount.has_value(); }},
    {u"{Orders.Amount} < 500", BurstingResult::exact,
     [](const SavedRow& row) { return row.amount && *row.amount < 50000; }},
    {u"{Orders.Amount} < 600", BurstingResult::nothing, nullptr},
    {u"{Orders.Amount} > 10 and {Orders.Amount} <= 20 and {Orders.Region} = 'east'", BurstingResult::exact,
     [](const SavedRow& row) { return row.amount > 1000 && row.amount <= 2000 && row.region == u"east"; }},
    // A text that is too long for the record leaves its slot empty, but must not match the empty text.
    {u"{Orders.City} in ['', 'City 7']", BurstingResult::exact,
     [](const SavedRow& row) { return isCity(row, u"City 7"); }},
    {u"{@Label} = 'label 4711' or {Orders.City} = 'City 1'", BurstingResult::exact,
     [](const SavedRow& row) { return row.label == u"label 4711" || isCity(row, u"City 1"); }},
    // A null amount stops the formula before it compares the city, so it never selects such a row.
    {u"{Orders.Amount} = 5 or {Orders.City} = 'City 1'", BurstingResult::necessary,
     [](const SavedRow& row) { return row.amount && (row.amount == 500 || isCity(row, u"City 1")); }},
    {u"{Orders.City} = 'City 1' and ({Orders.Region} = 'North' or {Orders.Amount} > 1)",
     BurstingResult::necessary, [](const SavedRow& row) { return isCity(row, u"City 1"); }},
    {u"{Orders.City} = 'City 1' and Length({Orders.Region}) = 4", BurstingResult::necessary,
     [](const SavedRow& row) { return isCity(row, u"City 1"); }},
    {u"{Orders.City} = 'City 1' or {@Label} like '*7'", BurstingResult::sufficient,
     [](const SavedRow& row) { return isCity(row, u"City 1"); }},
    {u"{Orders.Region} like 'N*' or {Orders.City} = 'City 1'", BurstingResult::nothing, nullptr},
};

void checkBurstingCases(SavingReport& document, const std::vector<SavedRow>& rows) {
    RDFormulaFieldDefinition& formula = *document.report().getSpecialFormula(SpecialFormula::recordSelection);
    for (const BurstingCase& tested : burstingCases) {
        SCOPED_TRACE(narrow(tested.selection));
        formula.setFormulaText(CString(tested.selection), QVFormulaSyntax::varnock);
        ASSERT_EQ(formula.compile(), errors::none);
        SelectionConditionTree conditions;
        const bool complete = analyzeSelectionFormula(formula, {}, conditions, true);
        SRBurstingSelectionTree tree(*document.records);
        ASSERT_EQ(tree.build(conditions, complete), errors::none);
        EXPECT_EQ(tree.getResultKind(), tested.result);
        if (tree.getResultKind() == BurstingResult::nothing || !tested.isMarked) continue;
        ASSERT_EQ(document.view.applyBlockSelections(
                      std::bind_front(&SRBurstingSelectionTree::getBatchRecordMask, &tree)),
                  errors::none);
        std::vector<SavedRow> marked;
        std::ranges::copy_if(rows, std::back_inserter(marked), tested.isMarked);
        EXPECT_TRUE(document.shows(marked));
    }
}

}  // namespace

TEST(BurstingIndexes, SelectRecordsAndTellWhetherTheResultIsExact) {
    const auto document = SavingReport::create();
    for (const auto column : {SavingReport::region, SavingReport::city, SavingReport::amount,
                              SavingReport::notes, SavingReport::label})
        document->report().burstingFields().add(
            std::make_unique<RDBurstingField>(&document->fieldOf(column)));
    // Adds so many labels that their index is written to disk several times.
    const std::vector<SavedRow> rows = fillSorted(*document, 5000);
    checkBurstingCases(*document, rows);

    const TempFolder folder;
    ASSERT_EQ(document->saveDocumentCopy(folder.text("first.rpt"), 0), errors::none);
    ASSERT_EQ(SavingReport::open(folder.text("first.rpt"))->saveDocumentCopy(folder.text("second.rpt"), 0),
              errors::none);
    checkBurstingCases(*SavingReport::open(folder.text("second.rpt")), rows);
}

}  // namespace varnock
