/*
 * Adds to the stored values of a record those that arise while printing: formulas, special
 * variables, summaries and group names. Each has an entry in `values_`, which is computed through
 * the supplier or the cursor when it is first read and then kept until something it depends on
 * changes. The order of the entries matters: formulas evaluated on demand come first, and the
 * values of the group levels come last, from the outermost level inwards, so each kind of change
 * clears one contiguous range. The record's bytes and long values come from the supplier; without
 * one they stay null.
 */
#include "rows/buffers/record_value_cache.h"

#include <algorithm>
#include <cassert>

#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager_base.h"
#include "formula/evaluator/stored_values.h"
#include "model/areas/area_pair.h"
#include "rows/buffers/constant_record.h"
#include "rows/buffers/group_names.h"
#include "rows/buffers/record_supplier.h"

namespace varnock {

namespace {

// Whether a group's name must come from its first record, because other records may give another one, such as
// "tea" instead of "Tea". False for name formulas that run while printing, because they may give the group a
// new name on each page.
bool mayNameRecordsDifferently(const RDGroupOptions& options) {
    if (options.useGroupNameFormula()) {
        const RDFormulaFieldDefinition* formula = options.groupNameFormula();
        // Without a formula there is no name to differ, so no search for the first record is
        // needed.
        return formula && !formula->isEvaluatedWhilePrinting();
    }
    const RDFieldDefinition* field = options.conditionField();
    return field && (isStringOrMemoValueType(field->valueType()) || field->valueType() == ValueType::boolean);
}

}  // namespace

// `this->layout()` is needed because the parameter of the same name has already been moved into
// the base class, which may also have replaced a null by the empty layout.
DSRecordValueCache::DSRecordValueCache(RecordSupplier* supplier, RecordLayoutPtr layout)
    : DSRecordValueBuffer(std::move(layout)),
      supplier_(supplier),
      values_(this->layout().slots(RecordArea::printTime).size()) {}

void DSRecordValueCache::setLayout(RecordLayoutPtr newLayout) {
    if (newLayout == &layout()) return;
    // Allocated first, so that a failure leaves both the layout and the values as they were. The
    // new entries are all uncomputed, since indexes of the old layout mean nothing in the new one.
    std::vector<PrintTimeValue> values(newLayout ? newLayout->slots(RecordArea::printTime).size() : 0);
    DSRecordValueBuffer::setLayout(std::move(newLayout));
    values_ = std::move(values);
}

// --- The position of the record

void DSRecordValueCache::setAtEnd(bool atEnd) {
    atEnd_ = atEnd;
    // `atEnd_` is already set, so later reads of stored values find no images and don't ask the
    // supplier for a record that doesn't exist.
    if (atEnd) forgetRecord();
}

void DSRecordValueCache::markGroupBegin(WORD level) {
    marks.beginsGroup = true;
    marks.beginLevel = level;
    // The values of this level and of the levels within it still belong to the preceding group.
    clearLevelValues(level);
}

void DSRecordValueCache::markGroupEnd(WORD level) {
    marks.endsGroup = true;
    marks.endLevel = level;
    // Unless the record is skipped, the values of the ending group are kept, so that they can
    // still be read.
    if (skipped) clearLevelValues(level);
}

void DSRecordValueCache::releaseRecord() {
    forgetRecord();
    clearPrintTimeValues();
    recordNumber = viewPosition = noRecord;
    marks = {};
    skipLevel = -1;
    skipped = atEnd_ = false;
}

// --- Reading

ErrorNumber DSRecordValueCache::readValue(const FieldSlot& slot, const void*& value, DSRecordCursor* cursor) {
    // A slot belongs to one of three sources: the record images, the supplier's constant record,
    // or `values_`.
    if (slot.isInImage()) return DSRecordValueBuffer::readValue(slot, value, cursor);
    value = nullptr;
    if (slot.area != RecordArea::printTime) {
        if (supplier_) value = supplier_->getConstantRecord().getValue(slot);
        return errors::none;
    }
    // Leaves summaries of groups null after the last record, where only the whole report has totals.
    const bool isTotal = slot.field && slot.field->getKind() == FieldKind::summary;
    if (atEnd_ && isTotal && slot.index >= layout().levelStart(1)) return errors::none;

    // The reference sees what `computeValue` stores, because that changes the entry in place. The
    // state is therefore tested anew below.
    const PrintTimeValue& cached = values_[slot.index];
    if (cached.state == PrintTimeValue::State::notComputed) {
        if (ErrorNumber error = computeValue(slot, cursor)) return error;
    }
    switch (cached.state) {
        case PrintTimeValue::State::number:
            value = cached.number;
            break;
        case PrintTimeValue::State::text:
            value = cached.text.c_str();
            break;
        // Reached for nulls and for values that couldn't be computed. The latter stay
        // `notComputed`, so the next read tries again.
        default:
            value = slot.nullValue;
    }
    return errors::none;
}

ErrorNumber DSRecordValueCache::fetchImages() {
    return supplier_ && !atEnd_ ? supplier_->loadImages(*this) : errors::none;
}

ErrorNumber DSRecordValueCache::fetchLongValue(const FieldSlot& slot) {
    return supplier_ ? supplier_->loadLongValue(*this, slot) : errors::none;
}

// Computes the value when it is first read. Special variables and formulas with side effects aren't computed
// here: `storeFieldValue` must have stored their values.
ErrorNumber DSRecordValueCache::computeValue(const FieldSlot& slot, DSRecordCursor* cursor) {
    if (!slot.field) return errors::none;
    // On-demand formulas have the lowest indexes, so the index alone identifies them.
    if (slot.index < layout().onDemandFormulaCount()) return evaluateFormula(slot, cursor);
    switch (slot.field->getKind()) {
        case FieldKind::summary:
            return supplier_ ? supplier_->computeSummary(*this, slot) : errors::none;
        case FieldKind::groupName:
            return computeGroupName(slot, cursor);
        default:
            return errors::none;
    }
}

ErrorNumber DSRecordValueCache::getGroupNameText(const RDGroupOptions& options, CString& text,
                                                 DSRecordCursor* cursor, const RDFieldFormat* format) {
    CountedPtr<DSRecordValueCache> first;
    if (supplier_ && !atEnd_ && mayNameRecordsDifferently(options)) {
        // Level 0 is the whole report, so group number 0 is level 1.
        const auto level = static_cast<WORD>(options.groupNumber() + 1);
        if (ErrorNumber error = supplier_->findFirstOfGroup(*this, level, first)) return error;
    }
    // `first` stays null if this record can name the group itself. The cursor isn't passed on to
    // another record, because it reads from this one; formulas there are evaluated without a
    // cursor, through `evaluateOnRecord`.
    return first ? varnock::getGroupNameText(*first, options, text, nullptr, format)
                 : varnock::getGroupNameText(*this, options, text, cursor, format);
}

ErrorNumber DSRecordValueCache::computeGroupName(const FieldSlot& slot, DSRecordCursor* cursor) {
    const auto& field = static_cast<const RDGroupNameFieldDefinition&>(*slot.field.get());
    const ReportInterface* report = field.owner() ? field.owner()->getReport() : nullptr;
    const ReportAreaPair* group = report ? report->getGroupAreaPair(field.getGroupNumber()) : nullptr;
    // A missing group isn't an error: the name reads as null and isn't cached.
    if (!group || atEnd_) return errors::none;
    CString name;
    const RDGroupOptions& options = static_cast<const RDGroupAreaPair*>(group)->groupOptions();
    if (ErrorNumber error = getGroupNameText(options, name, cursor)) return error;
    PrintTimeValue& cached = values_[slot.index];
    // An empty name is cached as a null, so it isn't computed again and reads as the slot's null
    // value.
    cached.state = name.empty() ? PrintTimeValue::State::null : PrintTimeValue::State::text;
    cached.text = std::move(name);
    return errors::none;
}

// --- Print-time values

ErrorNumber DSRecordValueCache::storeFieldValue(const RDFieldDefinition& field, const void* value) {
    // Values of unused fields are dropped silently, even if the layout has no slot for them.
    if (field.useCount() == 0) return errors::none;
    const FieldSlot* slot = layout().find(field);
    if (slot && slot->area == RecordArea::printTime) {
        storeFieldValue(*slot, value);
        return errors::none;
    }
    if (!slot || !slot->isInImage()) return setError(errors::fieldHasNoSlot, errors::none, field.getName());
    if (!areImagesLoaded()) {
        // The images must be loaded before the value is stored, because a later load would
        // overwrite it.
        if (ErrorNumber error = fetchImages()) return error;
    }
    storeValue(*slot, value);
    return errors::none;
}

void DSRecordValueCache::storeFieldValue(const FieldSlot& slot, const void* value) {
    assert(slot.area == RecordArea::printTime && slot.index < values_.size());
    PrintTimeValue& cached = values_[slot.index];
    if (!value) {
        // The old text stays in the entry. Only the state decides which member is valid.
        cached.state = PrintTimeValue::State::null;
    } else if (isStringOrMemoValueType(slot.type)) {
        // The pointers are equal when `evaluateFormula` has already put the text into the entry.
        // Comparing the contents as well keeps an equal text shared with other records instead of
        // making a new copy.
        if (cached.text.c_str() != value && cached.text != textOfValue(value))
            cached.text = textOfValue(value);
        cached.state = PrintTimeValue::State::text;
    } else {
        std::memcpy(cached.number, value, storedLength(slot.type));
        cached.state = PrintTimeValue::State::number;
    }
    // Clears the results of formulas that are evaluated on demand, because they may use the value that has
    // just been stored. A page number, for example, changes within a record that continues on the next page.
    if (slot.index >= layout().onDemandFormulaCount() && slot.index < layout().levelStart(0))
        forgetOnDemandValues();
}

ErrorNumber DSRecordValueCache::evaluateFormula(const FieldSlot& slot, DSRecordCursor* cursor) {
    auto* formula = static_cast<RDFormulaFieldDefinitionBase*>(slot.field.get());
    // Without a cursor and a supplier nothing can evaluate the formula, so the value stays
    // uncomputed and reads as null.
    if (!formula || (!cursor && !supplier_)) return errors::none;
    if (ErrorNumber error =
            cursor ? formula->evaluate(cursor) : supplier_->evaluateOnRecord(*this, *formula)) {
        return error;
    }
    const FLValue& result = formula->result();
    if (result.isNone()) {
        storeFieldValue(slot, nullptr);
    } else if (result.kind() == FLValueKind::string && slot.type == ValueType::string) {
        // The value shares the result's text, so that `storeFieldValue` needn't copy it.
        values_[slot.index].text = result.text();
        storeFieldValue(slot, result.text().c_str());
    } else {
        if (ErrorNumber error = varnock::storeValue(slot.type, result, convertedValue_)) return error;
        // Storing the result doesn't clear the other on-demand values, as the index of this
        // formula is below `onDemandFormulaCount`. Otherwise each formula would discard its own
        // result.
        storeFieldValue(slot, convertedValue_.data());
    }
    return errors::none;
}

void DSRecordValueCache::clearValues(std::size_t first, std::size_t end) noexcept {
    // Only the states change. The texts remain, so that `storeFieldValue` can keep one if the new
    // text is equal.
    for (std::size_t index = first; index < end; ++index)
        values_[index].state = PrintTimeValue::State::notComputed;
}

void DSRecordValueCache::forgetOnDemandValues() noexcept {
    // Limits the count to the size of `values_`, because `setLayout` calls this function before it resizes
    // them.
    clearValues(0, std::min<std::size_t>(layout().onDemandFormulaCount(), values_.size()));
}

void DSRecordValueCache::clearPrintTimeValues() noexcept {
    clearValues(0, values_.size());
}

void DSRecordValueCache::clearLevelValues(WORD level) noexcept {
    // If levels 0, 1 and 2 start at indexes 6, 8 and 11, clearing level 1 clears everything from 8
    // on and keeps the report's values at 6 and 7.
    clearValues(layout().levelStart(level), values_.size());
}

// Takes over the values that continue from another record, usually a neighbour in the same groups.
// With different layouts the indexes don't correspond, so all values are cleared instead.
void DSRecordValueCache::copyFrom(const DSRecordValueCache& other, bool withFormulas) {
    if (&other.layout() != &layout()) return clearPrintTimeValues();
    // With 2 on-demand formulas and a `printFormulaCount` of 5, copying starts at index 2 with
    // formulas and at index 5 without. On-demand results are never copied, because they may depend
    // on the record's own fields.
    const std::size_t first = withFormulas ? layout().onDemandFormulaCount() : layout().printFormulaCount();
    clearValues(0, first);
    for (std::size_t index = first; index < values_.size(); ++index) {
        const PrintTimeValue& source = other.values_[index];
        PrintTimeValue& cached = values_[index];
        cached.state = source.state;
        std::memcpy(cached.number, source.number, sizeof cached.number);
        // Copies a text only if it isn't shared already, because most texts stay the same from record to
        // record, and sharing one costs two atomic operations.
        if (source.state == PrintTimeValue::State::text && cached.text.c_str() != source.text.c_str())
            cached.text = source.text;
    }
    // The loop has also copied values of groups that `other` is in but this record isn't. The
    // marks of this record tell which they are, so they must be set before the call, or
    // `markGroupBegin` must follow it.
    if (marks.beginsGroup) clearLevelValues(marks.beginLevel);
    if (marks.endsGroup && skipped) clearLevelValues(marks.endLevel);
}

CountedPtr<DSRecordSnapshot> DSRecordValueCache::takeSnapshot() const {
    // Callers must expect null, which means that there is nothing to restore. A snapshot contains
    // neither the stored fields nor the marks.
    if (values_.empty()) return nullptr;
    CountedPtr<DSRecordSnapshot> snapshot = new DSRecordSnapshot;
    snapshot->layout = &layout();
    snapshot->values = values_;
    return snapshot;
}

void DSRecordValueCache::restoreSnapshot(const DSRecordSnapshot& snapshot) {
    if (snapshot.layout == &layout()) {
        values_ = snapshot.values;
    } else {
        for (const FieldSlot& slot : snapshot.layout->slots(RecordArea::printTime)) {
            const FieldSlot* const own = slot.field ? layout().find(*slot.field.get()) : nullptr;
            // The types must match, because the bytes of a number would otherwise be read as
            // another type. Slots without a counterpart in the snapshot keep their present values.
            if (own && own->area == RecordArea::printTime && own->type == slot.type)
                values_[own->index] = snapshot.values[slot.index];
        }
    }
    // The snapshot may contain on-demand results too, but they are recomputed, since they may
    // depend on values that have just been replaced.
    forgetOnDemandValues();
}

// --- Records with running totals

ErrorNumber DSTotallerRecordValueCache::readValue(const FieldSlot& slot, const void*& value,
                                                  DSRecordCursor* cursor) {
    // While this object has no loaded images of its own, `getValue` passes every slot to this
    // function. The slot's offsets and indexes are then applied to `record_`, so both must have
    // the same layout.
    return record_.getValue(slot, value, cursor);
}

ErrorNumber DSTotallerRecordValueCache::readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                                          DSRecordCursor* cursor) {
    // Running totals without a slot in the layout arrive here and are read from `runningTotals_`.
    // Other fields without a slot are left to `record_`, which may report `fieldHasNoSlot`.
    if (field.getKind() == FieldKind::runningTotal) return runningTotals_.getRunningTotal(field, value);
    return record_.getValue(field, value, cursor);
}

}  // namespace varnock
