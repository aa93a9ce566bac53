// Assigns a slot in the records to each field, and creates the record layout and the sort keys.
#include <algorithm>

#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/summary_field.h"
#include "model/groups/sort_field.h"
#include "model/report/report_definition.h"
#include "records/analysis/analysis_state.h"

namespace varnock {

namespace {

using Special = QVSpecialVarType;

// In the order in which saved data contains them.
constexpr Special constantSpecials[] = {
    Special::printDate,        Special::printTime,        Special::dataDate,    Special::dataTime,
    Special::modificationDate, Special::modificationTime, Special::reportTitle, Special::reportComments,
    Special::recordSelection,  Special::groupSelection,   Special::filename,    Special::fileAuthor,
    Special::fileCreationDate};
constexpr Special printTimeSpecials[] = {Special::recordNumber, Special::pageNumber, Special::groupNumber,
                                         Special::totalPageCount, Special::pageNofM};

constexpr ErrorNumber specialFieldsFailed{29743};

DWORD slotLengthOfItem(const AnalysisFieldItem& item) {
    return slotLengthOf(item.field->recordValueType(), item.field->valueLength());
}

void assignSlot(ImageSlots& slots, AnalysisFieldItem& item) {
    ValueSlot slot;
    slot.length = slotLengthOfItem(item);
    slots.assign(slot);
    item.layoutIndex = slot.presenceBit;
    item.valueOffset = slot.offset;
}

// Assigns slots to all items, and returns the length of the memory block that contains the slots.
DWORD assignSlots(const std::vector<AnalysisFieldItem*>& items) {
    ImageSlots slots(items.size());
    for (AnalysisFieldItem* item : items) assignSlot(slots, *item);
    return items.empty() ? 0 : slots.length();
}

LONG levelOfSummary(const AnalysisSummaryFieldItem& item) {
    return static_cast<const RDSummaryFieldDefinition&>(*item.field.get()).getGroupLevel();
}

bool isReadFromDatabase(const AnalysisState& state, const AnalysisSummaryFieldItem& item) {
    return !state.context->includesDetails() && item.field &&
           levelOfSummary(item) == state.context->lastLevel();
}

bool takeSparePlace(SeenReport& seen, AnalysisSummaryFieldItem& item) {
    const auto spare =
        std::ranges::find_if(seen.spareSummaryItems,
                             [&](const AnalysisSummaryFieldItem& other) { return other.hasValuesOf(item); });
    if (spare == seen.spareSummaryItems.end()) return false;
    item.layoutIndex = spare->layoutIndex;
    item.valueOffset = spare->valueOffset;
    item.comesFromDatabase = true;
    seen.spareSummaryItems.erase(spare);
    return true;
}

ValueSlot groupOrdinalSlot() {
    return {.type = ValueType::int32u, .area = RecordArea::formula, .length = sizeof(DWORD)};
}

class LayoutMaker {
public:
    explicit LayoutMaker(const AnalysisState& state) : state_(state), seen_(state.seen) {}

    RecordLayoutPtr make() {
        contents_.nulls = seen_.nulls;
        contents_.databaseLength = std::max(seen_.sizes.databaseLength, sequenceNumberLength);
        contents_.formulaLength = seen_.sizes.recurringFormulaLength;
        for (const auto* items : {&seen_.databaseItems, &seen_.sqlExpressionItems}) {
            for (const auto& item : *items)
                add(item, item.isConstant() ? RecordArea::constantDatabase : RecordArea::database);
        }
        for (const auto& item : seen_.summaryItems) {
            if (item.comesFromDatabase) add(item, RecordArea::database);
        }
        for (const auto& item : seen_.spareSummaryItems) addSpare(item);
        for (const auto& item : seen_.specialItems) add(item, RecordArea::constantDatabase);
        for (const auto& item : seen_.formulasAt(EvaluationTime::beforeReading))
            add(item, RecordArea::constantFormula);
        for (const auto& item : seen_.formulasAt(EvaluationTime::whileReading))
            add(item, RecordArea::formula);
        addGroupOrdinals();
        addPrintTimeValues();
        return new RecordLayout(std::move(contents_));
    }

private:
    void add(const AnalysisFieldItem& item, RecordArea area) {
        if (!item.field) return;
        FieldSlot& slot = contents_.slots.emplace_back(*item.field.get(), area, seen_.nulls);
        slot.presenceBit = item.layoutIndex;
        slot.offset = item.valueOffset;
        if (seen_.hasNarrowTexts && slot.type == ValueType::string)
            slot.length = slotLengthOf(slot.type, item.field->usualLength() / 2);
    }

    // Adds a slot for a total that no summary uses. Without it, the total's long texts would be lost when
    // the records are stored.
    void addSpare(const AnalysisSummaryFieldItem& item) {
        if (item.shape.type == ValueType::none) return;
        FieldSlot& slot = contents_.slots.emplace_back();
        slot.type = item.shape.type;
        slot.presenceBit = item.layoutIndex;
        slot.offset = item.valueOffset;
        slot.valueLength = item.shape.length;
        const bool isNarrow = seen_.hasNarrowTexts && slot.type == ValueType::string;
        slot.length = slotLengthOf(slot.type, isNarrow ? slot.valueLength / 2 : slot.valueLength);
    }

    void addPrintTime(RDFieldDefinition* field) {
        if (!field) return;
        contents_.slots.emplace_back(*field, RecordArea::printTime, seen_.nulls);
        ++printTimeCount_;
    }

    // Adds a slot for the running number of each group with `QVSortDirection::recordOrder`. These numbers
    // come right after the bits that mark nulls.
    void addGroupOrdinals() {
        const WORD count = seen_.sizes.groupsInRecordOrder;
        const DWORD first = (seen_.sizes.recurringSlots + 7u) / 8;
        for (WORD index = 0; index < count; ++index) {
            ValueSlot& slot = contents_.groupOrdinals.emplace_back(groupOrdinalSlot());
            slot.presenceBit = index;
            slot.offset = first + index * slot.length;
        }
    }

    void addPrintTimeValues() {
        for (const bool isOnDemand : {true, false}) {
            for (const auto& item : seen_.formulasAt(EvaluationTime::whilePrinting)) {
                if (item.field && item.formula()->isConstantFormula() == isOnDemand)
                    addPrintTime(item.field.get());
            }
            (isOnDemand ? contents_.onDemandFormulaCount : contents_.printFormulaCount) = printTimeCount_;
        }
        for (const Special type : printTimeSpecials)
            addPrintTime(state_.report().getFieldManager()->findSpecialVarField(type));

        const auto& groups = state_.context->groups();
        for (std::size_t level = 0; level <= groups.size(); ++level) {
            contents_.levelStarts.push_back(printTimeCount_);
            if (level > 0) addPrintTime(groups[level - 1]->groupOptions().groupNameField());
            for (const auto& item : seen_.summaryItems) {
                // Adds the summaries of cross-tabs, which have no level, to level 0, the whole report.
                const auto lastLevel = static_cast<LONG>(groups.size());
                if (item.field && std::clamp(levelOfSummary(item), 0, lastLevel) == static_cast<LONG>(level))
                    addPrintTime(item.field.get());
            }
        }
    }

    const AnalysisState& state_;
    const SeenReport& seen_;
    RecordLayout::Contents contents_;
    WORD printTimeCount_ = 0;
};

}  // namespace

void layOutDatabaseFields(AnalysisState& state) {
    SeenReport& seen = state.seen;
    const auto itemsOf = [&](FieldKind kind) {
        std::vector<AnalysisDatabaseFieldItem> items;
        for (RDFieldDefinition* field : state.fieldsOf(kind)) {
            if (field->useCount() > 0) items.emplace_back(field);
        }
        return items;
    };
    seen.databaseItems = itemsOf(FieldKind::database);
    seen.sqlExpressionItems = itemsOf(FieldKind::sqlExpression);

    std::vector<AnalysisFieldItem*> constant;
    std::vector<AnalysisFieldItem*> recurring;
    WORD memos = 0;
    for (AnalysisDatabaseFieldItem& item : seen.databaseItems) {
        (item.isConstant() ? constant : recurring).push_back(&item);
        if (isMemoOrBlobType(item.field->valueType())) ++memos;
    }
    RecordSizes& sizes = seen.sizes;
    sizes.constantDatabaseFields = static_cast<WORD>(constant.size());
    sizes.memoFields = memos;
    sizes.otherDatabaseFields = static_cast<WORD>(recurring.size() - memos);
    sizes.sqlExpressions = static_cast<WORD>(seen.sqlExpressionItems.size());

    for (AnalysisDatabaseFieldItem& item : seen.sqlExpressionItems) recurring.push_back(&item);
    seen.spareSummaryItems.clear();
    for (AnalysisSummaryFieldItem& item : seen.summaryItems) {
        item.comesFromDatabase = isReadFromDatabase(state, item);
        if (item.comesFromDatabase) recurring.push_back(&item);
    }
    updateTotalledFields(seen);
    sizes.constantDatabaseLength = std::max<DWORD>(assignSlots(constant), 1);
    sizes.databaseLength = assignSlots(recurring) + sequenceNumberLength;
}

void updateTotalledFields(SeenReport& seen) {
    seen.totalledItems.clear();
    for (const auto* items : {&seen.summaryItems, &seen.spareSummaryItems}) {
        for (const AnalysisSummaryFieldItem& item : *items) {
            if (!item.comesFromDatabase) continue;
            for (const FieldReference* field :
                 {&item.computes.summarizedField, &item.computes.secondaryField})
                if (*field) seen.totalledItems.emplace_back(field->get());
        }
    }
}

bool updateSummaries(AnalysisState& state) {
    SeenReport& seen = state.seen;
    for (AnalysisSummaryFieldItem& item : std::exchange(seen.summaryItems, {})) {
        if (!item.comesFromDatabase) continue;
        item.field.set(nullptr);
        seen.spareSummaryItems.push_back(item);
    }
    bool hasAll = true;
    for (RDSummaryFieldDefinition* summary : state.context->collectSummaries(true)) {
        AnalysisSummaryFieldItem& item = seen.summaryItems.emplace_back(summary);
        if (isReadFromDatabase(state, item) && !takeSparePlace(seen, item)) hasAll = false;
    }
    return hasAll;
}

void layOutAddedSummaries(AnalysisState& state) {
    SeenReport& seen = state.seen;
    const RecordLayoutPtr stored = makeLayout(state);
    WORD bit = 0;
    DWORD storedEnd = 0;
    for (const FieldSlot& slot : stored->slots(RecordArea::database)) {
        bit = std::max<WORD>(bit, slot.presenceBit + 1);
        storedEnd = std::max(storedEnd, slot.offset + slot.length);
    }
    std::vector<AnalysisSummaryFieldItem> added;
    for (RDSummaryFieldDefinition* summary : state.context->collectSummaries(true)) {
        if (summary->owner() == state.report().getFieldManager()) continue;
        AnalysisSummaryFieldItem item(summary);
        if (takeSparePlace(seen, item))
            seen.summaryItems.push_back(item);
        else
            added.push_back(item);
    }
    DWORD end = stored->databaseLength() - sequenceNumberLength;
    for (std::size_t index = added.size(); index-- > 0;) {
        AnalysisSummaryFieldItem& item = added[index];
        const DWORD length = slotLengthOfItem(item);
        end -= std::min(end, length + length % 2);
        item.comesFromDatabase = true;
        item.valueOffset = end;
        item.layoutIndex = static_cast<WORD>(bit + index);
    }
    // Checks that the slots computed here are free in the stored records. If they aren't, the records don't
    // have these totals: leaves the summaries out, so that the next check finds them missing and has them
    // read. If the layout isn't sound, the slots can't be checked yet: `createStoredLayout` corrects those of
    // older files later.
    if (end >= storedEnd || !stored->isSound())
        seen.summaryItems.insert(seen.summaryItems.end(), added.begin(), added.end());
    updateTotalledFields(seen);
}

ErrorNumber makeSpecialFields(const AnalysisState& state) {
    for (const std::span<const Special> types :
         std::initializer_list<std::span<const Special>>{printTimeSpecials, constantSpecials}) {
        for (const Special type : types) {
            RDFieldDefinition* field = nullptr;
            if (ErrorNumber error = state.report().getFieldManager()->getOrCreateSpecialVarField(type, field))
                return setError(specialFieldsFailed, error);
        }
    }
    return errors::none;
}

ErrorNumber layOutSpecialFields(AnalysisState& state) {
    if (ErrorNumber error = makeSpecialFields(state)) return error;
    SeenReport& seen = state.seen;
    const bool areThere = seen.specialItems.size() == std::size(constantSpecials) &&
                          std::ranges::all_of(seen.specialItems,
                                              [](const auto& item) { return static_cast<bool>(item.field); });
    if (areThere && !state.changes.has(DataChange::constantDatabaseFields)) return errors::none;

    seen.specialItems.clear();
    auto bit = static_cast<WORD>((seen.sizes.constantDatabaseFields + 7) / 8 * 8);
    DWORD length = 2;
    for (const Special type : constantSpecials) {
        AnalysisSpecialVarFieldItem& item =
            seen.specialItems.emplace_back(state.report().getFieldManager()->findSpecialVarField(type));
        item.layoutIndex = bit++;
        item.valueOffset = seen.sizes.constantDatabaseLength + length;
        length += slotLengthOfItem(item);
    }
    seen.sizes.specialFields = static_cast<WORD>(seen.specialItems.size());
    seen.sizes.specialFieldLength = length;
    return errors::none;
}

void layOutFormulas(AnalysisState& state, EvaluationTime time) {
    FormulaItems& items = state.seen.formulasAt(time);
    std::erase_if(items, [](const AnalysisFormulaFieldItem& item) { return !item.field; });
    RecordSizes& sizes = state.seen.sizes;
    if (time == EvaluationTime::whilePrinting) {
        sizes.printTimeFormulas = static_cast<WORD>(items.size());
        return;
    }
    const bool isRecurring = time == EvaluationTime::whileReading;
    const WORD ordinals = isRecurring ? sizes.groupsInRecordOrder : 0;
    const auto count = static_cast<WORD>(items.size() + ordinals);
    ImageSlots slots(count);
    for (WORD index = 0; index < ordinals; ++index) {
        ValueSlot slot = groupOrdinalSlot();
        slots.assign(slot);
    }
    for (AnalysisFormulaFieldItem& item : items) assignSlot(slots, item);
    (isRecurring ? sizes.recurringSlots : sizes.constantFormulas) = count;
    (isRecurring ? sizes.recurringFormulaLength : sizes.constantFormulaLength) = slots.length();
}

RecordLayoutPtr makeLayout(const AnalysisState& state) {
    return LayoutMaker(state).make();
}

DSKeyList makeSortKeys(const AnalysisState& state) {
    const RecordLayout& layout = *state.layout;
    DSKeyList keys(state.seen.textOrder);
    // Ignores fields that have the same value for all records, or get it only while printing, because they
    // can't sort records.
    const auto add = [&](const RDFieldDefinition* field, QVSortDirection direction, LONG condition,
                         bool followsValue = false) {
        const FieldSlot* slot = field ? layout.find(*field) : nullptr;
        if (!slot || !slot->isInImage() || slot->isMemoOrBlob()) return false;
        DSKeyEntry key(*slot, direction, condition);
        key.followsValue = followsValue;
        keys.addUnique(std::move(key));
        return true;
    };

    std::size_t ordinals = 0;
    for (const RDGroupAreaPair* group : state.context->groups()) {
        const RDGroupOptions& options = group->groupOptions();
        if (options.sortDirection() == QVSortDirection::recordOrder) {
            if (ordinals == layout.groupOrdinals().size()) continue;
            DSKeyEntry key;
            static_cast<ValueSlot&>(key) = layout.groupOrdinals()[ordinals++];
            keys.add(std::move(key));
        } else if (options.sortDirection() == QVSortDirection::specifiedOrder) {
            const bool othersFollow = options.isSpecifiedOrderKeepingOwnGroups();
            if (add(options.orderFormula(), QVSortDirection::ascending, 0, othersFollow) && othersFollow) {
                add(options.conditionField(), QVSortDirection::ascending, options.condition());
            }
        } else {
            add(options.conditionField(), options.sortDirection(), options.condition());
        }
    }
    for (const RDSortField* sort : state.context->recordSortFields()) {
        if (const RDFieldDefinition* field = sort->keyField())
            add(field, sort->getSortDirection(), exactCondition(field->valueType()));
    }
    return keys;
}

}  // namespace varnock
