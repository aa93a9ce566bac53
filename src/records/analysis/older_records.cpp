// The analysis of records that come from older files.
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"
#include "records/analysis/analysis_state.h"
#include "records/items/item_lists.h"

namespace varnock {

namespace {

// The kinds of items in the oldest files, and the errors of reading them.
namespace archivedKind {
constexpr WORD crossTab = 1;
constexpr WORD databaseField = 3;
constexpr WORD specialVariable = 4;
constexpr WORD formula = 5;
constexpr WORD summary = 6;
}  // namespace archivedKind
constexpr ErrorNumber archivedColumnUnreadable{31620};
constexpr ErrorNumber archivedSpecialUnreadable{31621};
constexpr ErrorNumber archivedFormulaUnreadable{31622};
constexpr ErrorNumber archivedSummaryUnreadable{31623};
constexpr ErrorNumber archivedCrossTabUnreadable{31630};
constexpr ErrorNumber archivedModeUnreadable{29748};

enum class ArchiveSection : WORD {
    mode = 1,
    printTimeFormulaCount,
    columnsAndFormulas,
    selections,
    specialsAndSummaries,
    groups,
    savedText = 8,
    tableName,
    currentTables,
    currentGroupSorting
};

void readArchiveSection(ArchiveFields& archive, ArchiveSection section, AnalysisState& state) {
    SeenReport& seen = state.seen;
    RDReportDefinition& report = state.report();
    const auto readItem = [](ArchiveFields& fields, auto& item) { item.archiveFields(fields); };
    const auto readItemOfReport = [&](ArchiveFields& fields, auto& item) {
        item.archiveFields(fields, report);
    };
    switch (section) {
        case ArchiveSection::mode:
            archive.version();
            return archive.int16(seen.mode);
        case ArchiveSection::printTimeFormulaCount:
            return archive.int16(seen.sizes.printTimeFormulas);
        case ArchiveSection::columnsAndFormulas:
            archivedItemList(archive, archivedKind::databaseField, archivedColumnUnreadable,
                             seen.databaseItems, readItem);
            for (FormulaItems& items : seen.formulaItems) {
                archivedItemList(archive, archivedKind::formula, archivedFormulaUnreadable, items, readItem);
            }
            return;
        case ArchiveSection::selections:
            // Reads the selections but ignores them, because `createStoredLayout` takes them from the report.
            for (AnalysisFormulaFieldItem& unused : FormulaItems(2)) {
                archivedItem(archive, archivedKind::formula, archivedFormulaUnreadable,
                             [&](ArchiveFields& fields) { readItem(fields, unused); });
            }
            return;
        case ArchiveSection::specialsAndSummaries:
            archivedItemList(archive, archivedKind::specialVariable, archivedSpecialUnreadable,
                             seen.specialItems, readItem);
            return archivedItemList(archive, archivedKind::summary, archivedSummaryUnreadable,
                                    seen.summaryItems, readItemOfReport);
        case ArchiveSection::groups:
            archivedGroupItemList(archive, seen.groupItems, report);
            return archivedItemList(archive, archivedKind::crossTab, archivedCrossTabUnreadable,
                                    seen.crossTabItems, readItemOfReport);
        case ArchiveSection::savedText:
            return archive.string(seen.savedText);
        case ArchiveSection::tableName:
            return archive.string(seen.tableNames.emplace_back());
        case ArchiveSection::currentTables:
            updateTableNames(state);
            return;
        case ArchiveSection::currentGroupSorting:
            seen.sizes.groupsInRecordOrder = static_cast<WORD>(state.context->groupsInRecordOrder().size());
            return updateGroupSortFields(state);
    }
    archive.fail(errors::wrongVersion);
}

void logLengths(DiagnosticsEvent& event, const CString& when, const RecordSizes& sizes) {
    event.logInt(when + u" database record length", static_cast<LONG>(sizes.databaseLength));
    event.logInt(when + u" recurring formula length", static_cast<LONG>(sizes.recurringFormulaLength));
    event.logInt(when + u" constant formula length", static_cast<LONG>(sizes.constantFormulaLength));
    event.logInt(when + u" constant database length", static_cast<LONG>(sizes.constantDatabaseLength));
}

}  // namespace

ErrorNumber FirstPassAnalysisObject::loadFromArchive(CArchive& archive, WORD section) {
    // Ignores all states but the first, because each data source in the file has one.
    std::optional<AnalysisState> unused;
    if (state_->archiveIsFinished) unused.emplace(context(), state_->host);
    ArchiveFields fields(archive);
    readArchiveSection(fields, static_cast<ArchiveSection>(section), unused ? *unused : *state_);
    if (!fields.error()) return errors::none;
    if (!unused) reset();
    const bool isMode = static_cast<ArchiveSection>(section) == ArchiveSection::mode;
    return isMode && fields.error() != errors::wrongVersion ? setError(archivedModeUnreadable, fields.error())
                                                            : fields.error();
}

ErrorNumber FirstPassAnalysisObject::finishArchive(const RecordSizes& sizes, bool buildSortKeys) {
    if (state_->archiveIsFinished) return errors::none;
    SeenReport& seen = state_->seen;
    const RecordSizes known = std::exchange(seen.sizes, sizes);
    seen.sizes.printTimeFormulas = known.printTimeFormulas;
    seen.sizes.groupsInRecordOrder = known.groupsInRecordOrder;
    seen.hasNarrowTexts = true;
    if (ErrorNumber error = createStoredLayout(*state_)) {
        reset();
        return error;
    }
    if (buildSortKeys) state_->sortKeys = makeSortKeys(*state_);
    state_->archiveIsFinished = state_->analysed = true;
    return errors::none;
}

ErrorNumber FirstPassAnalysisObject::setPreviousState(std::unique_ptr<SavedRecordFile> records) {
    reset();
    if (!records) return errors::none;
    records->dropFormulaFieldItems(true);
    SeenReport& seen = state_->seen;
    for (const SavedFieldItem& stored : records->takeDatabaseFieldItems()) {
        if (!stored.field || stored.field->getKind() != FieldKind::database) continue;
        AnalysisDatabaseFieldItem& item = seen.databaseItems.emplace_back(stored.field.get());
        item.layoutIndex = stored.kind;
        item.valueOffset = static_cast<DWORD>(stored.value);
        ++(item.isConstant()                           ? seen.sizes.constantDatabaseFields
           : isMemoOrBlobType(item.field->valueType()) ? seen.sizes.memoFields
                                                       : seen.sizes.otherDatabaseFields);
    }
    seen.sizes.databaseLength = records->recordDataSize() + sequenceNumberLength;
    seen.sizes.constantDatabaseLength = records->headerCopySize();
    seen.hasNarrowTexts = true;
    seen.mode = 0;
    if (ErrorNumber error = createStoredLayout(*state_)) {
        reset();
        return error;
    }
    state_->previousState = std::move(records);
    return errors::none;
}

SavedRecordFile* FirstPassAnalysisObject::previousState() const noexcept {
    return state_->previousState.get();
}

void FirstPassAnalysisObject::dropPreviousState() noexcept {
    state_->previousState.reset();
}

bool FirstPassAnalysisObject::hasNarrowTexts() const noexcept {
    return state_->seen.hasNarrowTexts;
}

void FirstPassAnalysisObject::markNarrowTexts() noexcept {
    state_->seen.hasNarrowTexts = true;
}

ErrorNumber FirstPassAnalysisObject::widenLayout() {
    if (state_->widening) return errors::none;
    DiagnosticsEvent event(u"Converting report state to Unicode");
    AnalysisState wide(*state_->context, state_->host);
    AnalysisFindings& findings = wide;
    findings = *state_;
    logLengths(event, u"Old", wide.seen.sizes);
    wide.seen.hasNarrowTexts = true;
    auto widening = std::make_unique<ReportRecordLayout>(makeLayout(wide));

    wide.seen.hasNarrowTexts = false;
    layOutDatabaseFields(wide);
    layOutFormulas(wide, EvaluationTime::beforeReading);
    layOutFormulas(wide, EvaluationTime::whileReading);
    wide.layout = makeLayout(wide);
    if (!wide.layout->isSound()) return setError(errors::resourcesExhausted);
    wide.sortKeys = makeSortKeys(wide);
    logLengths(event, u"New", wide.seen.sizes);
    static_cast<AnalysisFindings&>(*state_) = std::move(findings);
    state_->widening = std::move(widening);
    return errors::none;
}

const ReportRecordLayout* FirstPassAnalysisObject::getWidening() const noexcept {
    return state_->widening.get();
}

}  // namespace varnock
