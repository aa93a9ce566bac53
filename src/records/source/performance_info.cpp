#include "records/source/performance_info.h"

#include "foundation/text/message_texts.h"
#include "foundation/text/number_text.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/source/data_source.h"
#include "rows/selection/condition_tree.h"

namespace varnock {

namespace {

namespace performanceText {
constexpr LONG groupCount = 25944;
constexpr LONG totalCount = 25945;
constexpr LONG totalsSize = 25946;
constexpr LONG reordersGroups = 25947;
constexpr LONG processing = 25948;
constexpr LONG groupsOnServer = 25949;
constexpr LONG sortsOnServer = 25950;
constexpr LONG selectsOnServer = 25951;
constexpr LONG twoPasses = 25952;
constexpr LONG needsPageCount = 25953;
constexpr LONG latestChanges = 25954;
constexpr LONG firstChange = 25955;
constexpr LONG yes = 25972;
constexpr LONG partly = 25973;
constexpr LONG no = 25974;
constexpr LONG changed = 25975;
constexpr LONG kilobytes = 25977;
constexpr LONG oneByte = 26044;
constexpr LONG bytes = 26045;
constexpr LONG megabytes = 26057;
constexpr LONG perInstance = 26058;
}  // namespace performanceText

// In the order of the texts that describe these changes. Their message numbers begin with `firstChange`.
constexpr DataChange shownChanges[] = {DataChange::databaseFields,    DataChange::constantDatabaseFields,
                                       DataChange::summaryFields,     DataChange::runningTotalFields,
                                       DataChange::recordSelection,   DataChange::groupSelection,
                                       DataChange::grouping,          DataChange::crossTabGrouping,
                                       DataChange::constantFormulas,  DataChange::recurringFormulas,
                                       DataChange::printTimeFormulas, DataChange::printTimeFormulaOrder,
                                       DataChange::groupSorting,      DataChange::linking,
                                       DataChange::sorting,           DataChange::topN,
                                       DataChange::groupNameFormula};

CString countText(DWORD count) {
    CString text;
    formatULong(text, count);
    return text;
}

PerformanceInfoCategory describeProcessing(DSDataSource& source) {
    using namespace performanceText;
    PerformanceInfoCategory category{messageText(processing), {}};
    const auto add = [&](LONG label, CString value, CString unit = {}, CString remark = {}) {
        category.entries.push_back(
            {messageText(label), std::move(value), std::move(unit), std::move(remark)});
    };
    const auto answer = [&](LONG label, bool holds) { add(label, messageText(holds ? yes : no)); };

    SelectionConditionTree pushed;
    bool exact = false;
    const bool selects = !source.simplifyRecordSelection(pushed, exact) && !pushed.isEmpty();
    answer(groupsOnServer, !source.reportContext().includesDetails() || source.isDrillDownRoot());
    answer(sortsOnServer, source.isRecordsPreSorted());
    add(selectsOnServer, messageText(!selects ? no : exact ? yes : partly));
    answer(twoPasses, source.isTwoPassesNeeded());
    answer(needsPageCount, source.reportContext().hasActiveAlerts() ||
                               source.reportContext().report().usesTotalPageCountOrAlerts());
    if (const DSTotaller* totaller = source.getTotaller()) {
        const CString remark = source.document().isSubreport() ? messageText(perInstance) : CString();
        DWORD groups = 0;
        DWORD totals = 0;
        CString unit;
        totaller->countValues(groups, totals);
        const DWORD size = PerformanceInfoCategory::formatSize(totaller->spillLength(), unit);
        add(groupCount, countText(groups), {}, remark);
        add(totalCount, countText(totals), {}, remark);
        add(totalsSize, countText(size), unit);
        answer(reordersGroups, totaller->info().needsGroupReordering());
    }
    return category;
}

PerformanceInfoCategory describeChanges(const ReportChangeSet& changes) {
    PerformanceInfoCategory category{messageText(performanceText::latestChanges), {}};
    LONG label = performanceText::firstChange;
    for (const DataChange change : shownChanges) {
        if (changes.has(change))
            category.entries.push_back({messageText(label), messageText(performanceText::changed), {}, {}});
        ++label;
    }
    return category;
}

}  // namespace

DWORD PerformanceInfoCategory::formatSize(DWORD bytes, CString& unit) {
    const int shift = bytes >= 1 << 20 ? 20 : bytes > 1 << 10 ? 10 : 0;
    unit = messageText(shift == 20   ? performanceText::megabytes
                       : shift == 10 ? performanceText::kilobytes
                       : bytes == 1  ? performanceText::oneByte
                                     : performanceText::bytes);
    return bytes >> shift;
}

void addDiagnosticRecords(DSDataSourceBase& source, std::vector<PerformanceInfoCategory>& categories) {
    if (source.getKind() != DSDataSourceBase::Kind::reading || !source.firstPassAnalysis()) return;
    categories.push_back(describeProcessing(source.recordHolder()));
    categories.push_back(describeChanges(source.firstPassAnalysis()->getChangeSet()));
}

}  // namespace varnock
