// Saving and loading of the analysis, which is stored with the records.
#include <algorithm>

#include "database/definition/database_definition.h"
#include "fields/definitions/summary_field.h"
#include "model/groups/sort_field.h"
#include "model/report/report_definition.h"
#include "records/analysis/analysis_state.h"
#include "records/items/item_lists.h"

namespace varnock {

namespace {

namespace stateTags {
constexpr WORD head = 5;
constexpr WORD mode = 9;
constexpr WORD end = 10;
constexpr WORD tableName = 35;
constexpr ItemListTags databaseFields{11, 12};
constexpr ItemListTags recurringFormulas{13, 14};
constexpr ItemListTags constantFormulas{15, 16};
constexpr ItemListTags printTimeFormulas{17, 18};
constexpr ItemListTags customFunctions{117, 118, 19};
constexpr ItemListTags summaries{19, 21};
constexpr ItemListTags specialFields{22, 24};
constexpr ItemListTags sqlExpressions{61, 62, 25};
constexpr ItemListTags crossTabs{30, 31};
constexpr ItemListTags tableNames{34, 36};
constexpr ItemListTags sortKeys{37, 39};
constexpr ItemListTags groupSortFields{40, 42};
}  // namespace stateTags

constexpr WORD wideLengthsVersion = 0x0702;
constexpr BYTE hasRecordSelectionItem = 1;
constexpr BYTE hasGroupSelectionItem = 2;

// Saves the state, or loads it.
class StateFields {
public:
    StateFields(RecordFields& record, AnalysisState& state)
        : record_(record), state_(state), seen_(state.seen), report_(state.report()) {}

    void move() {
        head();
        list(stateTags::databaseFields, seen_.databaseItems, FieldKind::database);
        list(stateTags::recurringFormulas, seen_.formulasAt(EvaluationTime::whileReading));
        list(stateTags::constantFormulas, seen_.formulasAt(EvaluationTime::beforeReading));
        list(stateTags::printTimeFormulas, seen_.formulasAt(EvaluationTime::whilePrinting));
        list(stateTags::customFunctions, seen_.customFunctionItems, FieldKind::customFunction);
        summaries();
        list(stateTags::specialFields, seen_.specialItems);
        list(stateTags::sqlExpressions, seen_.sqlExpressionItems, FieldKind::sqlExpression);
        groupItemListFields(record_, seen_.groupItems, report_);
        list(stateTags::crossTabs, seen_.crossTabItems);
        selections();
        itemListFields(record_, stateTags::tableNames, seen_.tableNames, [&](CString& name) {
            record_.record(shortAnalysisRecord(stateTags::tableName),
                           [&](RecordFields& inner) { inner.string(name); });
        });
        sortKeys();
        itemListFields(record_, stateTags::groupSortFields, seen_.groupSortFields,
                       [&](SortFieldItem& item) { groupSortField(item); });
        record_.record(shortAnalysisRecord(stateTags::mode), [&](RecordFields& inner) {
            inner.packed15(seen_.mode);
            inner.whileBytesRemain();
            inner.string(seen_.collation);
        });
        record_.elements(seen_.objectItems, objectCount_,
                         [&](AnalysisObjectItem& item) { item.fields(record_, report_); });
        analysisMark(record_, stateTags::end);
    }

private:
    template <class Item, class... Arguments>
    void list(ItemListTags tags, std::vector<Item>& items, Arguments... arguments) {
        itemListFields(record_, tags, items,
                       [&](Item& item) { item.fields(record_, report_, arguments...); });
    }

    void head() {
        RecordSizes& sizes = seen_.sizes;
        DWORD* const lengths[] = {&sizes.constantDatabaseLength, &sizes.databaseLength,
                                  &sizes.constantFormulaLength, &sizes.recurringFormulaLength,
                                  &sizes.specialFieldLength};
        const bool isWide = record_.loading() || std::ranges::any_of(lengths, [](const DWORD* length) {
                                return *length > 0xFFFF;
                            });
        selectionItems_ = (seen_.recordSelection.empty() ? 0 : hasRecordSelectionItem) |
                          (seen_.groupSelection.empty() ? 0 : hasGroupSelectionItem);
        objectCount_ = static_cast<WORD>(seen_.objectItems.size());
        record_.record(
            {.tag = stateTags::head, .version = isWide ? wideLengthsVersion : analysisRecordVersion},
            [&](RecordFields& inner) {
                for (WORD* count :
                     {&sizes.constantDatabaseFields, &sizes.otherDatabaseFields, &sizes.memoFields,
                      &sizes.constantFormulas, &sizes.recurringSlots, &sizes.printTimeFormulas,
                      &sizes.specialFields, &sizes.groupsInRecordOrder}) {
                    inner.int16(*count);
                }
                for (DWORD* length : lengths)
                    inner.version() >= wideLengthsVersion ? inner.int32(*length) : inner.int16(*length);
                inner.int8(selectionItems_);
                inner.string(seen_.savedText);
                inner.whileBytesRemain();
                inner.int16(sizes.sqlExpressions);
                inner.int16(objectCount_);
                // Two unused flags: whether the database sorts and selects. Each query decides this again.
                inner.spare16();
                inner.spare16();
            });
    }

    // Saves or loads the summaries. Those that the report context has added aren't saved, because
    // `layOutAddedSummaries` restores them. It can't do so if records contain unused totals, or totals in
    // another order: then all totals from the server are saved.
    void summaries() {
        if (record_.loading()) return list(stateTags::summaries, seen_.summaryItems);
        std::vector<AnalysisSummaryFieldItem> read;
        std::ranges::copy_if(seen_.summaryItems, std::back_inserter(read),
                             &AnalysisSummaryFieldItem::comesFromDatabase);
        const bool areInOrder = std::ranges::is_sorted(read, {}, &AnalysisSummaryFieldItem::valueOffset);
        const bool isAsRead = areInOrder && seen_.spareSummaryItems.empty();
        std::vector<AnalysisSummaryFieldItem> stored;
        for (AnalysisSummaryFieldItem item : seen_.summaryItems) {
            const bool isAdded = item.field && item.field->owner() != report_.getFieldManager();
            if (isAdded && (isAsRead || !item.comesFromDatabase)) continue;
            if (isAdded) item.field.set(nullptr);
            stored.push_back(item);
        }
        stored.insert(stored.end(), seen_.spareSummaryItems.begin(), seen_.spareSummaryItems.end());
        // Saves a total without its field if the field's SQL expression has changed since the records were
        // read. Otherwise, it would later be taken for a total of the new expression.
        for (AnalysisSummaryFieldItem& item : stored) {
            const AnalysisDatabaseFieldItem* totalled =
                item.computes.summarizedField
                    ? findItem(seen_.totalledItems, *item.computes.summarizedField.get())
                    : nullptr;
            if (totalled && totalled->isChanged()) item.computes.summarizedField.set(nullptr);
        }
        list(stateTags::summaries, stored);
    }

    // Saves an empty item for each selection, and ignores the items when loading, because
    // `createStoredLayout` takes the selections from the report.
    void selections() {
        for (const BYTE which : {hasRecordSelectionItem, hasGroupSelectionItem}) {
            if (selectionItems_ & which) AnalysisFormulaFieldItem().fields(record_, report_);
        }
    }

    void sortKeys() {
        std::vector<DSKeyEntry> keys = state_.sortKeys.entries();
        itemListFields(record_, stateTags::sortKeys, keys, [&](DSKeyEntry& key) {
            record_.custom([&](TslvStream& stream) { return key.load(stream, *report_.getFieldManager()); },
                           [&](TslvStream& stream) { return key.store(stream); });
        });
        if (!record_.loading()) return;
        for (DSKeyEntry& key : keys) state_.sortKeys.addUnique(std::move(key));
        state_.sortKeys.adopt(seen_.textOrder, seen_.nulls);
    }

    void groupSortField(SortFieldItem& item) {
        RDSortField sort(nullptr, item.direction);
        sort.setHeldField(item.field.get());
        record_.custom([&](TslvStream& stream) { return sort.load(stream, *report_.getFieldManager()); },
                       [&](TslvStream& stream) { return sort.save(stream); });
        if (record_.loading()) item = SortFieldItem(sort);
    }

    RecordFields& record_;
    AnalysisState& state_;
    SeenReport& seen_;
    RDReportDefinition& report_;
    BYTE selectionItems_ = 0;
    WORD objectCount_ = 0;
};

void addLevelSummaryItems(AnalysisState& state) {
    auto& items = state.seen.summaryItems;
    if (state.context->includesDetails()) {
        for (AnalysisSummaryFieldItem& item : items) item.comesFromDatabase = false;
        return;
    }
    state.context->rebuildLevelSummaries();
    const auto spare = std::ranges::stable_partition(
        items, [](const AnalysisSummaryFieldItem& item) { return item.field || !item.comesFromDatabase; });
    state.seen.spareSummaryItems.assign(spare.begin(), spare.end());
    items.erase(spare.begin(), spare.end());
    layOutAddedSummaries(state);
}

// Whether the layout has a value for each sort key. Keys from a file must be checked, because they are used
// before the first `checkForChanges`.
bool areKeysInLayout(const DSKeyList& keys, const RecordLayout& layout) {
    return std::ranges::all_of(keys.entries(), [&](const DSKeyEntry& key) {
        const auto isAt = [&](const ValueSlot& slot) {
            return slot.type == key.type && slot.area == key.area && slot.offset == key.offset &&
                   slot.presenceBit == key.presenceBit && slot.length == key.length;
        };
        return std::ranges::any_of(layout.slots(key.area), isAt) ||
               std::ranges::any_of(layout.groupOrdinals(), isAt);
    });
}

}  // namespace

ErrorNumber createStoredLayout(AnalysisState& state) {
    SeenReport& seen = state.seen;
    // Creates the special fields that older reports lack. The next save refers to all of them, so the report
    // must contain them by then.
    if (ErrorNumber error = makeSpecialFields(state)) return error;
    RecordLayoutPtr layout = makeLayout(state);
    // Tries again with one byte per character if the slots aren't valid, because a loaded state doesn't tell
    // how wide its characters are.
    if (!layout->isSound() && !std::exchange(seen.hasNarrowTexts, true)) layout = makeLayout(state);
    if (!layout->isSound() || seen.sizes.databaseLength < sequenceNumberLength) return errors::invalidRecord;
    state.layout = std::move(layout);
    if (!areKeysInLayout(state.sortKeys, *state.layout)) state.sortKeys = DSKeyList(seen.textOrder);

    // Takes from the loaded report what the stored state doesn't contain.
    seen.hasDistinctRecords = DBDatabaseDefinition::readsDistinctRecords(state.report());
    seen.recordSelection.take(state.context->getRecordSelectionFormula(), seen.textOrder.ignoresCase());
    seen.groupSelection.take(state.context->getGroupSelectionFormula(), seen.textOrder.ignoresCase());
    updateRunningTotals(state);
    updateAlerts(state);
    return errors::none;
}

ErrorNumber FirstPassAnalysisObject::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) { StateFields(record, *state_).move(); });
}

ErrorNumber FirstPassAnalysisObject::load(TslvStream& stream) {
    reset();
    ErrorNumber error =
        loadFields(stream, [this](RecordFields& record) { StateFields(record, *state_).move(); });
    if (!error) addLevelSummaryItems(*state_);
    if (!error) error = createStoredLayout(*state_);
    if (error) reset();
    // Marks the loaded analysis as valid without a check for changes, because it matches its records.
    state_->analysed = !error;
    return error;
}

}  // namespace varnock
