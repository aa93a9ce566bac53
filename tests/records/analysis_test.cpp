/*
 * Builds grouped reports in memory and checks what the analysis before reading concludes from
 * them: what an edit changes, how records are laid out, when formulas are evaluated and how far to
 * read ahead. The fixture is also the analysis' host and holds its context. Tests typically call
 * check() for a baseline, edit the report and call check() again, which compares the report with
 * the state kept from the call before. Saving and loading between the two shows that this state
 * survives in a file. The last two tests turn to widening older records and to grouping on the
 * server.
 */
#include <gtest/gtest.h>

#include "fields/definitions/running_total_field.h"
#include "fields/values/stored_parts.h"
#include "model/analysis/analysis_object.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/data/saved_record_file.h"
#include "model/grids/cross_tab_object.h"
#include "model/groups/sort_field.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/analysis/level_ranges.h"
#include "records/analysis/record_widening.h"
#include "rows/buffers/record_value_cache.h"
#include "rows/context/report_context.h"
#include "support/grouped_report.h"
#include "support/memory_records.h"
#include "support/memory_stream.h"

namespace varnock {
namespace {

// A report with two groups, and its analysis.
class AnalysedReport : public GroupedReport, public AnalysisHost {
public:
    using Changes = std::vector<DataChange>;

    std::size_t getLevelRangeCount() const override { return 1; }
    bool isQueryShown() const override { return false; }
    DWORD rowsOrigin() const override { return 0; }
    ErrorNumber recompileForStringComparison() override { return report().compileAllFormulas(); }
    void discardDetailGrids() override {}
    void discardCrossTabData(RDGridObject&) override {}
    void discardAnalysisData(RDAnalysisObject&, bool removeInstances) override {
        // Appends a word for each call, so that a test can compare both the number and the order
        // of discards.
        discardedOfCharts += removeInstances ? "instances " : "values ";
    }

    void prepare() {
        // A lastLevel of 0 becomes the level after the innermost group, which is 3 with the two
        // groups of this report. Any other value is passed on as it is and turns the third
        // argument false.
        context->prepare(0, lastLevel ? lastLevel : static_cast<WORD>(report().getGroupCount() + 1),
                         lastLevel == 0, true);
    }
    // Compiles, prepares the context and only then compares, as an edit may have changed formulas
    // and groups. The result follows the order of the DataChange values, so expected lists have to
    // be written in that order too.
    Changes check() {
        EXPECT_EQ(report().compileAllFormulas(), errors::none);
        prepare();
        ReportChangeSet set;
        EXPECT_EQ(analysis->checkForChanges(set, analysis->compareRecordSelection()), errors::none);
        Changes changes;
        for (std::size_t change = 0; change < ReportChangeSet::count; ++change) {
            if (set.has(static_cast<DataChange>(change))) changes.push_back(static_cast<DataChange>(change));
        }
        return changes;
    }
    std::vector<BYTE> savedState() const {
        TslvStream stream = memoryStream();
        EXPECT_EQ(analysis->save(stream), errors::none);
        return bytesOfStream(stream);
    }
    ErrorNumber loadState(const std::vector<BYTE>& bytes) {
        // The former analysis is given up before anything is read. After a failed load the fixture
        // holds the new, incompletely loaded one, so a test has to load again before it relies on
        // it.
        analysis = new FirstPassAnalysisObject(*context, *this);
        TslvStream stream = streamOverBytes(bytes);
        return analysis->load(stream);
    }

    RDFieldDefinition& show(RDFieldDefinition& field, AreaPairKind kind = AreaPairKind::details,
                            bool header = true, WORD group = 0) {
        addField(section(kind, header, group), field, {5000, 0, 6000, 220});
        return field;
    }
    RDFieldDefinition& showFormula(const CString& name, const CString& text) {
        return show(document->addFormula(name, text));
    }
    // Levels count from 0 for the whole report, so the outer group is level 1 and the inner one
    // level 2. The group numbers taken by show, options and specifyOrder start at 0 for the outer
    // group.
    RDFieldDefinition& summary(LONG level, RDFieldDefinition& field,
                               QVSummaryType operation = QVSummaryType::sum) {
        RDFieldDefinition* made = nullptr;
        EXPECT_EQ(
            document->fieldsOf().getOrCreateSummaryField(
                {.areaPair = report().getAreaPairForLevel(level), .field = &field, .operation = operation},
                made),
            errors::none);
        return *made;
    }
    void setText(RDFieldDefinition& formula, const CString& text) {
        // The cast is unchecked, so the field passed in has to be a formula, such as one found by
        // a name with "@".
        report().setFormulaText(static_cast<RDFormulaFieldDefinition&>(formula), text,
                                QVFormulaSyntax::varnock);
    }
    void select(const CString& text) {
        setText(*report().getSpecialFormula(SpecialFormula::recordSelection), text);
    }
    RDGroupOptions& options(LONG group) { return report().getGroupAreaPair(group)->groupOptions(); }
    void specifyOrder(OthersMode others, const CString& formula = u"{Orders.Region} = 'North'",
                      LONG group = 0) {
        // Leaves a single named range in the group, by default the records whose region is
        // 'North'. The mode decides what becomes of the records outside it.
        RDValueRangeList groups;
        groups.ranges = {{u"North", formula}};
        groups.othersMode = others;
        options(group).setSortDirection(QVSortDirection::specifiedOrder);
        options(group).setSpecifiedGroups(&groups);
    }
    void addCrossTab() {
        RDSection& footer = section(AreaPairKind::report, false);
        // The cross-tab starts with a row and a summary but no column, which leaves adding a
        // column as an edit for the tests.
        std::unique_ptr<RDCrossTabObject> made = RDCrossTabObject::create(footer);
        EXPECT_EQ(made->addRow(document->field(u"Orders.City")), errors::none);
        EXPECT_EQ(made->addSummary({.field = &document->field(u"Orders.Amount")}), errors::none);
        report().insertObject(std::move(made), footer, {0, 300, 3000, 1200});
    }
    // This toggles, so a second call on the same report would show the details again.
    void hideDetails() { report().toggleAreaHideForDrillDown(report().getDetailArea()->headerArea()); }

    std::string discardedOfCharts;
    // The innermost level to analyse; 0 for all groups and the details.
    WORD lastLevel = 0;
    // Has to stand before the analysis: members are initialised in the order of their declaration,
    // and the analysis is constructed from this context.
    CountedPtr<DSReportContext> context{new DSReportContext(report())};
    CountedPtr<FirstPassAnalysisObject> analysis{new FirstPassAnalysisObject(*context, *this)};
};

// Each case goes through before, check, edit and check. Its list must match exactly, so a change
// reported needlessly fails as well as one that is missed.
TEST(FirstPassAnalysis, EachEditIsFoundOnceAsWhatItChanges) {
    using enum DataChange;
    using Edit = void (*)(AnalysedReport&);
    const Edit nothing = [](AnalysedReport&) {};
    // The constant lies two steps below the total: the total sums gross, and gross multiplies by
    // rate. A new rate therefore has to be traced through gross to the summary.
    const Edit sumUpFormula = [](AnalysedReport& r) {
        r.document->addFormula(u"rate", u"1.19");
        r.show(r.summary(0, r.document->addFormula(u"gross", u"{Orders.Amount} * {@rate}")),
               AreaPairKind::report, false);
    };
    // Serves as an edit and as a starting point. Going to discard is expected to ask for a
    // refilter, while going back to one group asks for a refresh, because records given up before
    // are wanted again.
    const Edit discardOthers = [](AnalysedReport& r) { r.specifyOrder(OthersMode::discard); };
    const struct {
        const char* name;
        Edit before;
        Edit edit;
        AnalysedReport::Changes expected;
    } cases[] = {
        {"nothing", sumUpFormula, nothing, {}},
        {"a column of another table",
         nothing,
         [](AnalysedReport& r) {
             // Staff is not among the tables used so far, so showing its column changes the
             // linking as well as the database fields.
             static_cast<StoredDatabase*>(r.report().database())
                 ->addColumn(u"Staff", u"Name", ValueType::string);
             r.show(r.document->field(u"Staff.Name"));
         },
         {databaseFields, linking}},
        {"a formula that is only shown",
         nothing,
         [](AnalysedReport& r) { r.showFormula(u"f", u"{Orders.Amount} * 2"); },
         {printTimeFormulas}},
        {"a constant below a total",
         sumUpFormula,
         [](AnalysedReport& r) { r.setText(r.document->field(u"@rate"), u"1.07"); },
         {summaryFields, constantFormulas, recurringFormulas, formulaValues}},
        {"a variable that a total reads",
         [](AnalysedReport& r) {
             // The total reads n through b, while a assigns it. The later edit touches only a, so
             // it can be traced to the total only through the shared variable.
             r.showFormula(u"a", u"numberVar n := {Orders.Amount}");
             r.show(r.summary(0, r.document->addFormula(u"b", u"WhileReadingRecords; numberVar n")),
                    AreaPairKind::report, false);
         },
         [](AnalysedReport& r) { r.setText(r.document->field(u"@a"), u"numberVar n := -{Orders.Amount}"); },
         {summaryFields, recurringFormulas, formulaValues}},
        {"a counter while printing",
         nothing,
         [](AnalysedReport& r) { r.showFormula(u"f", u"WhilePrintingRecords; numberVar n := n + 1"); },
         {printTimeFormulas, printTimeFormulaOrder}},
        {"a total less",
         nothing,
         [](AnalysedReport& r) { r.report().deleteObject(*r.report().findFieldObject(r.total(1)), false); },
         {summaryFields}},
        {"the selection",
         nothing,
         [](AnalysedReport& r) { r.select(u"{Orders.Amount} > 1"); },
         {recordSelection}},
        {"a formula of the selection",
         [](AnalysedReport& r) {
             r.document->addFormula(u"least", u"1");
             r.select(u"{Orders.Amount} > {@least}");
         },
         [](AnalysedReport& r) { r.setText(r.document->field(u"@least"), u"2"); },
         {recordSelection, constantFormulas, formulaValues}},
        {"the group selection",
         nothing,
         [](AnalysedReport& r) {
             r.setText(*r.report().getSpecialFormula(SpecialFormula::groupSelection),
                       u"Sum({Orders.Amount}, {Orders.Region}) > 5");
         },
         {groupSelection}},
        {"a sort field",
         nothing,
         [](AnalysedReport& r) {
             r.report().recordSort().set(0,
                                         std::make_unique<RDSortField>(&r.document->field(u"Orders.Date")));
         },
         {sorting}},
        {"a group's direction",
         nothing,
         [](AnalysedReport& r) { r.options(1).setSortDirection(QVSortDirection::descending); },
         {grouping, sorting}},
        {"record order",
         nothing,
         [](AnalysedReport& r) { r.options(1).setSortDirection(QVSortDirection::recordOrder); },
         {grouping, recurringFormulas, sorting}},
        {"top groups",
         nothing,
         [](AnalysedReport& r) {
             // Picking the top three needs an order of the groups, here by the outer group's
             // total. The one edit therefore shows up as both groupSorting and topN.
             r.report().groupSort().set(0, std::make_unique<RDSortField>(&r.total(1)));
             r.options(0).setTopOrBottomN(3, true, 0);
         },
         {groupSorting, topN}},
        {"others are discarded",
         nothing,
         discardOthers,
         {grouping, groupingRequiresRefilter, recurringFormulas, sorting}},
        {"others are needed again",
         discardOthers,
         [](AnalysedReport& r) { r.specifyOrder(OthersMode::oneGroup); },
         {grouping, groupingRequiresRefresh, recurringFormulas, formulaValues, sorting}},
        {"letter case",
         [](AnalysedReport& r) { r.report().setCaseInsensitiveCompare(StringComparison::ignoreCase); },
         [](AnalysedReport& r) { r.report().setCaseInsensitiveCompare(StringComparison::exact); },
         {grouping, sorting}},
        {"letter case below a distinct count of memos",
         [](AnalysedReport& r) {
             r.report().setCaseInsensitiveCompare(StringComparison::ignoreCase);
             static_cast<StoredDatabase*>(r.report().database())
                 ->addColumn(u"Orders", u"Note", ValueType::persistentMemo);
             // Which memos count as distinct depends on the comparison of letter case. That is why
             // this case expects summaryFields on top of what the plain case of letter case
             // reports.
             r.show(r.summary(0, r.document->field(u"Orders.Note"), QVSummaryType::distinctCount),
                    AreaPairKind::report, false);
         },
         [](AnalysedReport& r) { r.report().setCaseInsensitiveCompare(StringComparison::exact); },
         {summaryFields, grouping, sorting}},
        {"a cross-tab's column",
         [](AnalysedReport& r) { r.addCrossTab(); },
         [](AnalysedReport& r) {
             // addColumn returns an error number, so false means that the column was added.
             EXPECT_FALSE(
                 asCrossTab(r.report().grids().crossTabs()[0])->addColumn(r.document->field(u"Orders.Date")));
         },
         {crossTabGrouping}},
    };
    for (const auto& each : cases) {
        // The second time, the state of the analysis has been saved and loaded before the edit.
        for (const bool isLoaded : {false, true}) {
            SCOPED_TRACE(testing::Message() << each.name << (isLoaded ? ", loaded" : ""));
            AnalysedReport report;
            each.before(report);
            // Sets the baseline. What this first check reports is of no interest, as the analysis
            // has nothing earlier to compare with.
            report.check();
            const RecordLayoutPtr layout = report.analysis->layout();
            if (isLoaded) {
                ASSERT_EQ(report.loadState(report.savedState()), errors::none);
                // The loaded analysis has a layout object of its own, so the contents are compared
                // rather than the pointers.
                EXPECT_TRUE(report.analysis->layout()->isEqual(*layout));
            }
            each.edit(report);
            EXPECT_EQ(report.check(), each.expected);
            const RecordLayoutPtr changedLayout = report.analysis->layout();
            // A check has to take over the state it has just compared, so a second one without an
            // edit finds nothing. The layout is then expected to be the very same object, not an
            // equal one built anew.
            EXPECT_EQ(report.check(), AnalysedReport::Changes());
            EXPECT_EQ(report.analysis->layout(), changedLayout);
        }
    }
}

class AnalysedChart final : public RDAnalysisObject {
public:
    using RDAnalysisObject::RDAnalysisObject;
    bool isChart() const override { return true; }
    ErrorNumber loadBody(TslvStream&, RDSection&) override { return errors::notSupported; }

    // Puts a chart with a value grid definition of the chosen type into the report footer. The
    // cast at the end holds because the definition was constructed around a Values object just
    // above. The reference it returns lets a test edit the grid after the report has taken over
    // the chart.
    template <class Values, class... Arguments>
    static Values& add(AnalysedReport& r, Arguments... arguments) {
        RDSection& footer = r.section(AreaPairKind::report, false);
        auto* definition =
            new RDAnalysisObjectDefinition(r.report(), std::make_unique<Values>(r.report(), arguments...));
        r.report().insertObject(std::make_unique<AnalysedChart>(footer, definition), footer,
                                {0, 1300, 3000, 3000});
        return static_cast<Values&>(*definition->getValueGridDefinition());
    }
};

TEST(FirstPassAnalysis, DiscardsOnlyTheChartDataThatAChangeAffects) {
    AnalysedReport r;
    r.addCrossTab();
    RDCrossTabObject* crossTab = asCrossTab(r.report().grids().crossTabs()[0]);
    AnalysedChart::add<RDCrossTabValueGridDefinition>(r, crossTab);
    auto& details = AnalysedChart::add<RDDetailValueGridDefinition>(r);
    details.addGroupOptions({&r.document->field(u"Orders.City"), 0, QVSortDirection::ascending});
    ASSERT_EQ(details.addSummary({.field = &r.document->field(u"Orders.Amount")}), errors::none);
    // Sorts the groups by the chart's own summary, which gives the first edit below something to
    // remove.
    details.groupSortFields[0].push_back(
        std::make_unique<RDSortField>(details.getSummaryField(0), QVSortDirection::descending));
    r.check();
    // The edits below are thus compared with a loaded state, which also has to cover the grids of
    // both charts.
    ASSERT_EQ(r.loadState(r.savedState()), errors::none);
    EXPECT_EQ(r.check(), AnalysedReport::Changes());
    EXPECT_EQ(r.discardedOfCharts, "");

    details.groupSortFields[0].clear();
    EXPECT_EQ(r.check(), AnalysedReport::Changes{DataChange::analysisObject});
    details.setGroupOptions(0, {&r.document->field(u"Orders.Region"), 0, QVSortDirection::ascending});
    EXPECT_EQ(r.check(), AnalysedReport::Changes{DataChange::analysisObject});
    ASSERT_EQ(crossTab->addColumn(r.document->field(u"Orders.Date")), errors::none);
    EXPECT_EQ(r.check(), AnalysedReport::Changes{DataChange::crossTabGrouping});
    // One word stands for each of the three edits: removing the sorting discards values, another
    // group field discards instances, and the cross-tab's new column discards values again. A
    // discard of the chart that an edit leaves alone would add a word.
    EXPECT_EQ(r.discardedOfCharts, "values instances values ");
}

TEST(FirstPassAnalysis, FormulasAreEvaluatedAsLateAsTheyCanBeAndAfterThoseTheyUse) {
    AnalysedReport r;
    // Uses inner before it exists, which is possible because compiling waits until check(). The
    // order of definition is thus the wrong order for evaluation, so the right one has to come
    // from the use.
    r.document->addFormula(u"outer", u"{@inner} + 1");
    RDFieldDefinition& inner = r.document->addFormula(u"inner", u"{Orders.Amount} + 1");
    RDFieldDefinition& compared = r.document->addFormula(u"compared", u"{Orders.Amount} + 2");
    RDFieldDefinition& shown = r.showFormula(u"shown", u"{@inner} * 2");
    RDFieldDefinition& counter =
        r.document->addFormula(u"counter", u"WhilePrintingRecords; numberVar n := n + 1");
    RDFieldDefinition& step =
        r.showFormula(u"step", u"{@counter} + (if OnFirstRecord then 0 else Previous({@compared}))");
    r.select(u"{@outer} > 0");
    r.check();

    const auto whileReading = r.analysis->layout()->slots(RecordArea::formula);
    // The selection needs outer, and outer needs inner, so both are evaluated while reading, inner
    // first. The third is compared, since Previous in a formula evaluated while printing needs its
    // value from another record. The formula shown needs neither and waits for printing.
    ASSERT_EQ(whileReading.size(), 3u);
    EXPECT_EQ(whileReading[0].field.get(), &inner);
    EXPECT_EQ(whileReading[2].field.get(), &compared);
    EXPECT_EQ(r.analysis->getFieldEvaluationTime(shown), EvaluationTime::whilePrinting);

    const RDSection& details = r.section(AreaPairKind::details, true);
    EXPECT_TRUE(r.analysis->usesPreviousOrNext(details));
    MemoryRecords cursor;
    // Differs on purpose from what evaluating the counter gives. Adding 1 to the fresh variable is
    // stored as 100, whereas step ends up with 500: it took the counter from the cursor and added
    // nothing for the first record.
    cursor.setValue(counter, FLValue::number(500));
    DSRecordValueCache record(nullptr, r.analysis->layout());
    ASSERT_EQ(r.analysis->evaluatePrintTimeFormulas(details, cursor, record), errors::none);
    for (const auto& [field, expected] : {std::pair(&counter, 100), {&step, 500}}) {
        const void* value = nullptr;
        ASSERT_EQ(record.getValue(*field, value), errors::none);
        EXPECT_EQ(readStored<double>(value), expected);
    }
}

TEST(FirstPassAnalysis, RecordsAreReadAheadAsFarAsTotalsAreShownEarly) {
    AnalysedReport r;
    const auto lookAhead = [&] {
        r.check();
        return r.analysis->getLookAheadLevel();
    };
    // Totals in the places the report starts with are complete by the time they are printed, so
    // nothing has to be read ahead.
    EXPECT_EQ(lookAhead(), FirstPassAnalysisObject::noLookAhead);
    // A total in the header of its own group is printed before the group's records, so reading
    // ahead has to reach the end of that inner group, level 2.
    r.show(r.total(2), AreaPairKind::group, true, 1);
    EXPECT_EQ(lookAhead(), 2);
    // The footer of the inner group comes before the outer group is complete, so its total raises
    // the look-ahead to level 1.
    r.show(r.total(1), AreaPairKind::group, false, 1);
    EXPECT_EQ(lookAhead(), 1);
    // A page can end in the middle of the report, so the grand total there needs all records,
    // which is level 0.
    r.show(r.total(0), AreaPairKind::page, false);
    EXPECT_EQ(lookAhead(), 0);

    EXPECT_FALSE(r.analysis->isTwoPassesNeeded());
    r.showFormula(u"read", u"numberVar n := n + {Orders.Amount}");
    // Prints a variable that the other formula adds to while reading. Its final value is known
    // only after the last record, which calls for a pass before printing.
    r.showFormula(u"printed", u"WhilePrintingRecords; numberVar n");
    r.check();
    EXPECT_TRUE(r.analysis->isTwoPassesNeeded());
}

TEST(FirstPassAnalysis, AGroupWithoutAFieldFailsTheCheckAndLosesNoChange) {
    AnalysedReport r;
    r.check();
    r.options(1).setConditionField(nullptr);
    // Called directly, because check() expects the comparison to succeed.
    r.prepare();
    ReportChangeSet changes;
    // Passing true announces a changed record selection. The failed call must not use that up: the
    // next check reports recordSelection although no selection was edited in between.
    EXPECT_EQ(r.analysis->checkForChanges(changes, true), 29698);
    EXPECT_FALSE(r.analysis->isAnalysed());
    r.options(1).setConditionField(&r.document->field(u"Orders.City"));
    EXPECT_EQ(r.check(), AnalysedReport::Changes{DataChange::recordSelection});
}

TEST(FirstPassAnalysis, GroupedRecordsKeepThePlacesOfTheirSummariesThroughASave) {
    AnalysedReport r;
    r.hideDetails();
    // Ends the analysis at the outer group. Records are then rows grouped by the database, and the
    // summaries arrive in them as database fields.
    r.lastLevel = 1;
    r.show(r.summary(0, r.document->field(u"Orders.Date"), QVSummaryType::maximum), AreaPairKind::report,
           false);
    r.check();
    const auto offsets = [&] {
        std::vector<std::pair<WORD, DWORD>> found;
        for (const FieldSlot& slot : r.analysis->layout()->slots(RecordArea::database))
            found.emplace_back(slot.presenceBit, slot.offset);
        return found;
    };
    const auto before = offsets();
    ASSERT_EQ(before.size(), 3u);
    EXPECT_NE(r.analysis->layout()->find(r.total(1))->fromDatabase, nullptr);
    ASSERT_EQ(r.loadState(r.savedState()), errors::none);
    EXPECT_EQ(r.check(), AnalysedReport::Changes());
    // Presence bits and offsets have to be the same as before the save. Records written with the
    // old places would otherwise be read from the wrong bytes.
    EXPECT_EQ(offsets(), before);
}

TEST(FirstPassAnalysis, ADamagedStateIsRefusedOrSound) {
    // The two rounds save different kinds of state: first sort keys, formulas, a specified order
    // and a cross-tab, then grouped records with summaries among their database fields.
    for (const bool isGrouped : {false, true}) {
        AnalysedReport r;
        if (isGrouped) {
            r.hideDetails();
            r.lastLevel = 1;
            r.show(r.summary(0, r.document->field(u"Orders.City"), QVSummaryType::maximum),
                   AreaPairKind::report, false);
            // The total has to get its slot in this check before it is deleted, or the saved state
            // would have no slot without a summary on the report.
            r.check();
            // The slot of the deleted total stays in the records.
            r.report().deleteObject(*r.report().findFieldObject(r.total(1)), false);
        } else {
            r.specifyOrder(OthersMode::keepOwnGroups);
            r.options(1).setSortDirection(QVSortDirection::recordOrder);
            r.showFormula(u"constant", u"'text'");
            r.select(u"{Orders.Amount} > 1");
            r.addCrossTab();
        }
        r.check();
        const std::vector<BYTE> sound = r.savedState();
        for (std::size_t at = 0; at < sound.size(); ++at) {
            std::vector<BYTE> damaged = sound;
            // Flips one bit in each byte in turn, moving through the bit positions: at byte 10 it
            // is bit 2, since 10 % 8 is 2.
            damaged[at] ^= static_cast<BYTE>(1 << at % 8);
            // Refusing the damaged state is a correct outcome. What is accepted has to keep its
            // slots sound and its sort keys within the lengths of the two record images.
            if (r.loadState(damaged)) continue;
            const RecordLayout& layout = *r.analysis->layout();
            EXPECT_TRUE(layout.isSound() &&
                        r.analysis->sortKeys().fitsImages(layout.databaseLength(), layout.formulaLength()))
                << at;
            ReportChangeSet changes;
            if (r.analysis->checkForChanges(changes, false)) continue;
            // Asks for the layout anew, so that a layout put in place by the check is the one
            // tested, not the reference taken before.
            EXPECT_TRUE(r.analysis->layout()->isSound()) << at;
        }
    }
}

TEST(FirstPassAnalysis, RecordsOfOlderFilesAreWidened) {
    AnalysedReport r;
    r.prepare();
    // One byte of presence bits, two texts of 255 bytes, four bytes of date and eight of amount
    // make 523. The offsets below follow from this: 1, 256, 511 and 515.
    constexpr WORD narrowLength = 1 + 255 + 255 + 4 + 8;
    auto file = std::make_unique<SavedRecordFile>(0, narrowLength);
    WORD bit = 0;
    for (const auto& [name, offset] : {std::pair(u"Orders.Region", 1),
                                       {u"Orders.City", 256},
                                       {u"Orders.Date", 511},
                                       {u"Orders.Amount", 515}}) {
        file->addDatabaseFieldItem(r.document->field(name), bit++, offset);
    }
    // The old layout has to be handed over before the check, which must keep it because the
    // widening still has to map its places to the new ones.
    ASSERT_EQ(r.analysis->setPreviousState(std::move(file)), errors::none);
    r.check();
    EXPECT_NE(r.analysis->previousState(), nullptr);
    ASSERT_EQ(r.analysis->widenLayout(), errors::none);

    // The fill byte is "ä" in one-byte text. City is never written below, so its 255 bytes hold no
    // terminator, and the conversion has to stop at the field's width by itself.
    std::vector<BYTE> old(narrowLength + 4, 0xE4);
    // Bits 0, 1 and 3 mark region, city and amount as present. Bit 2 is clear, so the date has to
    // read as null whatever its bytes contain.
    old[0] = 0b1011;
    // The literal is split because a hex escape takes in every hex digit that follows, and "d" is
    // one. The length of 4 includes the terminator.
    std::memcpy(&old[1],
                "S\xFC"
                "d",
                4);
    const double amount = 1234;
    std::memcpy(&old[515], &amount, sizeof amount);
    DSRecordValueBuffer record(r.analysis->layout());
    r.analysis->getWidening()->convertRecord(old, {}, record);
    const auto read = [&](const CString& name) {
        const void* value = nullptr;
        EXPECT_EQ(record.getValue(r.document->field(name), value), errors::none);
        return value;
    };
    EXPECT_EQ(textOfValue(read(u"Orders.Region")), u"Süd");
    // Of the 255 units, one is kept for the terminator, which leaves 254 letters.
    EXPECT_EQ(textOfValue(read(u"Orders.City")), CString(254, u'ä'));
    EXPECT_EQ(read(u"Orders.Date"), nullptr);
    EXPECT_EQ(readStored<double>(read(u"Orders.Amount")), amount);
}

TEST(GroupByAnalysis, TheServerGroupsDownToWhatTheReportNeeds) {
    using Edit = void (*)(AnalysedReport&);
    const struct {
        const char* name;
        Edit edit;
        // The last level of each range that can be fetched in one go, with 3 for the details. {1,
        // 2, 3} lets the server group down to the outer group first, while {3} means that single
        // records are needed from the start.
        std::vector<WORD> lastLevels;
    } cases[] = {
        {"totals of the outer group", [](AnalysedReport&) {}, {1, 2, 3}},
        {"a selection that can be pushed",
         [](AnalysedReport& r) { r.select(u"{Orders.Amount} > 1"); },
         {1, 2, 3}},
        {"the inner group's field",
         [](AnalysedReport& r) { r.show(r.document->field(u"Orders.City"), AreaPairKind::group); },
         {2, 3}},
        {"a field of the details",
         [](AnalysedReport& r) { r.show(r.document->field(u"Orders.Date"), AreaPairKind::page); },
         {3}},
        {"an average",
         [](AnalysedReport& r) {
             // An average for level 2 rules out stopping there, so the second range runs from
             // level 2 to the details.
             r.show(r.summary(2, r.document->field(u"Orders.Amount"), QVSummaryType::average),
                    AreaPairKind::group, false, 1);
         },
         {1, 3}},
        {"a total of the outer group that only the inner one shows",
         [](AnalysedReport& r) {
             // The value belongs to the outer group but appears only in the inner group's footer,
             // so no range ends at level 1.
             r.show(r.summary(1, r.document->field(u"Orders.Amount"), QVSummaryType::maximum),
                    AreaPairKind::group, false, 1);
         },
         {2, 3}},
        {"one that both show",
         [](AnalysedReport& r) {
             // Shown in the outer group's footer as well, the same total brings back the range
             // that ends at level 1.
             for (const WORD group : {0, 1})
                 r.show(r.summary(1, r.document->field(u"Orders.Amount"), QVSummaryType::maximum),
                        AreaPairKind::group, false, group);
         },
         {1, 2, 3}},
        {"a variable of the details",
         [](AnalysedReport& r) {
             r.showFormula(u"a", u"WhilePrintingRecords; numberVar n := n + 1");
             // The report footer prints a variable that a formula in the hidden details counts up.
             // Each record therefore has to arrive, even though no detail is shown.
             r.show(r.document->addFormula(u"b", u"WhilePrintingRecords; numberVar n"), AreaPairKind::report,
                    false);
         },
         {3}},
        {"a selection that can't", [](AnalysedReport& r) { r.select(u"Length({Orders.City}) > 1"); }, {3}},
        {"a specified order", [](AnalysedReport& r) { r.specifyOrder(OthersMode::oneGroup); }, {3}},
        {"a hidden group that selects",
         [](AnalysedReport& r) { r.specifyOrder(OthersMode::discard, u"{Orders.City} = 'York'", 1); },
         {3}},
        {"a day of each month",
         [](AnalysedReport& r) {
             RDFieldDefinition& date = r.document->field(u"Orders.Date");
             r.options(0).setConditionField(&date);
             r.options(0).setCondition(4);
             // The group covers many dates, yet its footer shows a single one, which a row for the
             // whole group can't provide.
             r.show(date, AreaPairKind::group, false);
         },
         {3}},
        {"a formula that counts records",
         [](AnalysedReport& r) {
             r.show(r.document->addFormula(u"n", u"WhileReadingRecords; numberVar n := n + 1"),
                    AreaPairKind::report, false);
         },
         {3}},
        {"converted nulls",
         [](AnalysedReport& r) { r.report().databaseSettings.convertNullFieldToDefault = true; },
         {3}},
        {"distinct records",
         [](AnalysedReport& r) { r.report().databaseSettings.enableSelectDistinctRecords = true; },
         {3}},
        {"not wanted", [](AnalysedReport& r) { r.report().setGroupingOnServer(false); }, {3}},
    };
    for (const auto& each : cases) {
        AnalysedReport r;
        r.report().setGroupingOnServer(true);
        r.hideDetails();
        // Hides header and footer of the inner group along with the details, so that at first only
        // the outer group needs data. The edits come afterwards and show more where their case
        // calls for it.
        for (const bool header : {true, false})
            r.report().toggleAreaHideForDrillDown(r.report().getGroupAreaPair(1)->area(header));
        each.edit(r);
        // Compiling has to follow the edit, because new formulas and selections are among the
        // things that decide how far the server can group.
        ASSERT_EQ(r.report().compileAllFormulas(), errors::none);
        const LevelRanges ranges = analyzeGroupBy(r.report(), GroupByPurpose::grouping);
        std::vector<WORD> lastLevels;
        for (const LevelRange range : ranges) lastLevels.push_back(range.last);
        EXPECT_EQ(lastLevels, each.lastLevels) << each.name;
        // A range begins one level after the end of the one before it, so {1, 3} starts its last
        // range at 2. A single range starts at 0.
        EXPECT_EQ(findRangeStart(ranges, ranges.back()), ranges.size() > 1 ? ranges.end()[-2].last + 1 : 0);
        // With the third argument set, one range covers all levels, whatever the case would
        // otherwise allow.
        EXPECT_EQ(analyzeGroupBy(r.report(), GroupByPurpose::grouping, true), (LevelRanges{{0, 3}}));
    }
}

}  // namespace
}  // namespace varnock
