#include "fields/highlighting/highlighting_rules.h"

#include <algorithm>
#include <cmath>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/stored_references.h"
#include "fields/values/engine_number.h"
#include "foundation/errors/error_chain.h"
#include "foundation/objects/dependants.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/number_text.h"
#include "platform/ui/item_boxes.h"

namespace varnock {

VARNOCK_CLASS_RECORD(HighlightingItem, CZObject)
VARNOCK_CLASS_RECORD(FieldValueHighlightingItem, HighlightingItem)
VARNOCK_CLASS_RECORD(GridCellHighlightingItem, HighlightingItem)
VARNOCK_CLASS_RECORD(OtherFieldHighlightingItem, HighlightingItem)
VARNOCK_CLASS_RECORD(ChartHighlightingItem, HighlightingItem)

namespace {

// Reads a number, which has an exponent if it is very large. Returns 0 if the text isn't a number.
double readNumberText(TextView text) {
    const std::size_t exponentMark = std::min(text.find(u'e'), text.size());
    bool isValid = false;
    double number = parseEngineNumber(text.substr(0, exponentMark), isValid);
    if (exponentMark < text.size()) {
        TextView exponent = text.substr(exponentMark + 1);
        if (exponent.starts_with(u'+')) exponent.remove_prefix(1);
        number *= std::pow(10, parseNumberWithDot(exponent, isValid));
    }
    return isValid && std::isfinite(number) ? number : 0;
}

// The content of this record depends on its place: alone, inside one of the next three records, or in a
// chart.
constexpr RecordKind ruleRecord{.tag = 191, .width = LengthWidth::four};
constexpr RecordKind fieldValueRecord{.tag = 340, .width = LengthWidth::four};
constexpr RecordKind gridCellRecord{.tag = 341, .width = LengthWidth::four};
constexpr RecordKind otherFieldRecord{.tag = 342, .width = LengthWidth::four};

// Reads or writes one of a rule's two values; `other` is the other one. The record needs a value here, so a
// null `value` is written as the default value for the type of `other`.
void valueFields(RecordFields& record, std::unique_ptr<HighlightingValue>& value,
                 const HighlightingValue* other) {
    record.custom(
        [&](TslvStream& stream) { return HighlightingValue::load(stream, value); },
        [&](TslvStream& stream) {
            if (value) return value->save(stream);
            return HighlightingValue(other ? other->getValueType() : ValueType::number).save(stream);
        });
}

// Writes a reference to the field, or reads one and finds its field; an empty reference clears `field`.
void fieldFields(RecordFields& record, FieldReference& field, const RDFieldManagerBase* manager) {
    StoredFieldReference reference(field.get());
    reference.fields(record);
    if (!record.loading() || record.error()) return;
    RDFieldDefinition* found = nullptr;
    if (ErrorNumber error = reference.resolve(*manager, found)) return record.fail(error);
    field.set(found);
}

std::unique_ptr<HighlightingValue> copyOf(const std::unique_ptr<HighlightingValue>& value) {
    return value ? value->clone() : nullptr;
}

bool isSameValue(const HighlightingValue* a, const HighlightingValue* b) {
    return a == b || (a && b && a->isEqual(*b));
}

bool holds(HighlightingOperator comparison, const HighlightingValue& value, const HighlightingValue* first,
           const HighlightingValue* second) {
    if (!first) return false;
    const auto isLess = [&value](const HighlightingValue* limit) { return value.isLessThan(*limit); };
    const auto isEqual = [&value](const HighlightingValue* limit) { return value.isEqual(*limit); };
    const auto isBetween = [&] { return !isLess(first) && (isLess(second) || isEqual(second)); };
    switch (comparison) {
        case HighlightingOperator::equal:
            return isEqual(first);
        case HighlightingOperator::notEqual:
            return !isEqual(first);
        case HighlightingOperator::less:
            return isLess(first);
        case HighlightingOperator::lessOrEqual:
            return isLess(first) || isEqual(first);
        case HighlightingOperator::greater:
            return !isLess(first) && !isEqual(first);
        case HighlightingOperator::greaterOrEqual:
            return !isLess(first);
        case HighlightingOperator::between:
            return second && isBetween();
        case HighlightingOperator::notBetween:
            return second && !isBetween();
    }
    return false;
}

}  // namespace

HighlightingItem::HighlightingItem(const HighlightingItem& other)
    : CZObject(other),
      comparison(other.comparison),
      borderStyle(other.borderStyle),
      fontColour(other.fontColour),
      backgroundColour(other.backgroundColour),
      fontStyle(other.fontStyle),
      firstValue_(copyOf(other.firstValue_)),
      secondValue_(copyOf(other.secondValue_)) {}

bool HighlightingItem::canConvertValuesTo(ValueType type) const noexcept {
    return firstValue_ && secondValue_ && firstValue_->canConvertTo(type) && secondValue_->canConvertTo(type);
}

void HighlightingItem::adaptValuesToType(ValueType type) {
    if (canConvertValuesTo(type)) {
        firstValue_->convertTo(type);
        secondValue_->convertTo(type);
    } else {
        firstValue_ = createHighlightingValue(type);
        secondValue_ = createHighlightingValue(type);
    }
}

HighlightingReaction HighlightingItem::onFieldChange(const CZObject*, DWORD, const RDFieldDefinition*) {
    return HighlightingReaction::none;
}

HighlightingReaction HighlightingItem::followTestedField(DWORD hint, ValueType type) {
    if (hint == hint::deleted || hint == hint::fieldRemoved) return HighlightingReaction::dropRule;
    if (hint == hint::valueTypeChanged) {
        if (!canConvertValuesTo(type)) return HighlightingReaction::dropRule;
        adaptValuesToType(type);
    }
    return HighlightingReaction::none;
}

void HighlightingItem::fields(RecordFields& record) {
    record.packed15(comparison);
    record.packed15(borderStyle);
    record.int32(fontColour);
    record.int32(backgroundColour);
    record.packed15(fontStyle);
    valueFields(record, firstValue_, secondValue_.get());
    valueFields(record, secondValue_, firstValue_.get());
}

ErrorNumber HighlightingItem::create(TslvStream& stream, const RDFieldManagerBase& manager, ValueType ownType,
                                     std::unique_ptr<HighlightingItem>& out) {
    out.reset();
    for (;;) {
        WORD tag = 0;
        if (ErrorNumber error = stream.peekNextTag(tag)) return error;
        std::unique_ptr<HighlightingItem> rule;
        ErrorNumber error;
        if (tag == ruleRecord.tag) {
            auto textRule = std::make_unique<FieldValueHighlightingItem>();
            error = textRule->loadTextForm(stream, ownType);
            rule = std::move(textRule);
        } else if (tag == fieldValueRecord.tag) {
            rule = std::make_unique<FieldValueHighlightingItem>();
        } else if (tag == gridCellRecord.tag) {
            rule = std::make_unique<GridCellHighlightingItem>();
        } else if (tag == otherFieldRecord.tag) {
            rule = std::make_unique<OtherFieldHighlightingItem>();
        } else {
            if (tag == TslvStream::defaultStopTag) return setError(errors::recordNotFound);
            WORD version = 0;
            error = stream.readRecordHeader(tag, version);
            if (!error) error = stream.closeRecord();
            if (error) return error;
            continue;
        }
        if (tag != ruleRecord.tag) error = rule->loadRule(stream, manager);
        if (!error) out = std::move(rule);
        return error;
    }
}

// --- Rules that test the drawn value

std::unique_ptr<HighlightingItem> FieldValueHighlightingItem::clone() const {
    return std::make_unique<FieldValueHighlightingItem>(*this);
}

CString FieldValueHighlightingItem::getDisplayName() const {
    constexpr LONG message = 17366;
    CString name;
    loadMessageText(message, name);
    return name;
}

bool FieldValueHighlightingItem::hasNumericValues() const {
    return firstValue_ && secondValue_ && firstValue_->isNumeric() && secondValue_->isNumeric();
}

HighlightingReaction FieldValueHighlightingItem::onFieldChange(const CZObject* sender, DWORD hint,
                                                               const RDFieldDefinition* ownField) {
    return ownField && sender == ownField ? followTestedField(hint, ownField->valueType())
                                          : HighlightingReaction::none;
}

ErrorNumber FieldValueHighlightingItem::saveRule(TslvStream& stream) const {
    if (hasNumericValues()) {
        return saveRecord(stream, ruleRecord, [this](RecordFields& record) {
            auto& rule = const_cast<FieldValueHighlightingItem&>(*this);
            CString first = firstValue_->getFormulaText();
            CString second = secondValue_->getFormulaText();
            record.packed15(rule.comparison);
            record.string(first);
            record.string(second);
            record.packed15(rule.borderStyle);
            record.int32(rule.fontColour);
            record.int32(rule.backgroundColour);
            record.packed15(rule.fontStyle);
        });
    }
    return saveRecord(stream, fieldValueRecord, [this](RecordFields& record) {
        record.record(ruleRecord, [this](RecordFields& inner) {
            const_cast<FieldValueHighlightingItem*>(this)->fields(inner);
        });
    });
}

ErrorNumber FieldValueHighlightingItem::loadRule(TslvStream& stream, const RDFieldManagerBase&) {
    return loadRecord(stream, fieldValueRecord, [this](RecordFields& record) {
        record.record(ruleRecord, [this](RecordFields& inner) { fields(inner); });
    });
}

ErrorNumber FieldValueHighlightingItem::loadTextForm(TslvStream& stream, ValueType ownType) {
    return loadRecord(stream, ruleRecord, [&](RecordFields& record) {
        CString texts[2];
        record.packed15(comparison);
        for (CString& text : texts) record.string(text);
        record.packed15(borderStyle);
        record.int32(fontColour);
        record.int32(backgroundColour);
        record.whileBytesRemain();
        record.packed15(fontStyle);
        const ValueType type =
            ownType == ValueType::currency || ownType == ValueType::number ? ownType : ValueType::int32s;
        const auto read = [type](const CString& text) {
            const double number = readNumberText(text);
            return std::make_unique<HighlightingValue>(
                type, type == ValueType::currency ? FLValue::currency(number) : FLValue::number(number));
        };
        firstValue_ = read(texts[0]);
        secondValue_ = read(texts[1]);
    });
}

// --- Rules that test a row or column of the cross-tab

std::unique_ptr<HighlightingItem> GridCellHighlightingItem::clone() const {
    return std::make_unique<GridCellHighlightingItem>(*this);
}

CString GridCellHighlightingItem::getTestedText() const {
    CString name = cellName;
    name.replace(u"\"", u"\"\"");
    return u"GridRowColumnValue (\"" + name + u"\")";
}

HighlightingChoice GridCellHighlightingItem::findInComboBox(const ItemBox& box) const {
    const LONG index = box.findStringExact(getDisplayName());
    return {.itemData = index < 0 ? 0 : box.itemData(index)};
}

ErrorNumber GridCellHighlightingItem::saveRule(TslvStream& stream) const {
    return saveRecord(stream, gridCellRecord, [this](RecordFields& record) {
        auto& rule = const_cast<GridCellHighlightingItem&>(*this);
        record.record(ruleRecord, [&rule](RecordFields& inner) { rule.fields(inner); });
        record.string(rule.cellName);
    });
}

ErrorNumber GridCellHighlightingItem::loadRule(TslvStream& stream, const RDFieldManagerBase&) {
    return loadRecord(stream, gridCellRecord, [this](RecordFields& record) {
        record.record(ruleRecord, [this](RecordFields& inner) { fields(inner); });
        record.string(cellName);
    });
}

// --- Rules that test another field

std::unique_ptr<HighlightingItem> OtherFieldHighlightingItem::clone() const {
    return std::make_unique<OtherFieldHighlightingItem>(*this);
}

CString OtherFieldHighlightingItem::getGuardText() const {
    return field_ ? u"not isNull(" + field_->getFormulaForm() + u") and " : CString();
}

CString OtherFieldHighlightingItem::getDisplayName() const {
    return field_ ? field_->getQualifiedName() : CString();
}

HighlightingReaction OtherFieldHighlightingItem::onFieldChange(const CZObject* sender, DWORD hint,
                                                               const RDFieldDefinition*) {
    if (!field_ || sender != field_.get()) return HighlightingReaction::none;
    if (hint == hint::parameterOptionsChanged) return HighlightingReaction::dropRule;
    if (hint == hint::groupOptionsChanged) return HighlightingReaction::rebuild;
    return followTestedField(hint, field_->valueType());
}

ErrorNumber OtherFieldHighlightingItem::saveRule(TslvStream& stream) const {
    return saveRecord(stream, otherFieldRecord, [this](RecordFields& record) {
        auto& rule = const_cast<OtherFieldHighlightingItem&>(*this);
        record.record(ruleRecord, [&rule](RecordFields& inner) { rule.fields(inner); });
        fieldFields(record, rule.field_, nullptr);
    });
}

ErrorNumber OtherFieldHighlightingItem::loadRule(TslvStream& stream, const RDFieldManagerBase& manager) {
    return loadRecord(stream, otherFieldRecord, [&](RecordFields& record) {
        record.record(ruleRecord, [this](RecordFields& inner) { fields(inner); });
        fieldFields(record, field_, &manager);
    });
}

// --- Rules for the data points of a chart

ChartHighlightingItem::ChartHighlightingItem() {
    fontColour = 0;
    backgroundColour = 0;
}

std::unique_ptr<HighlightingItem> ChartHighlightingItem::clone() const {
    return std::make_unique<ChartHighlightingItem>(*this);
}

CString ChartHighlightingItem::getTestedText() const {
    return field_ ? field_->getFormulaForm() : CString();
}

CString ChartHighlightingItem::getDisplayName() const {
    return field_ ? field_->getName() : CString();
}

COLORREF ChartHighlightingItem::evaluate(const RDFieldDefinition* field, const void* value,
                                         ValueType type) const {
    const auto* own = objectCast<const RDSummaryFieldDefinition>(field_.get());
    const auto* other = objectCast<const RDSummaryFieldDefinition>(field);
    const bool isSame = own && other ? own->isSameSummary(*other) : field && field == field_.get();
    if (!isSame) return noMatch;
    const ReportInterface* report = field->owner() ? field->owner()->getReport() : nullptr;
    const bool isCaseSensitive = report && !report->getCaseInsensitiveSQLData();
    const auto current = createHighlightingValue(type, value, isCaseSensitive);
    if (!current) return noMatch;
    const bool hasOrder = comparison > HighlightingOperator::notEqual;
    if (hasOrder && current->getDisplayText().empty()) return noMatch;
    return holds(comparison, *current, firstValue_.get(), secondValue_.get()) ? colour : noMatch;
}

bool ChartHighlightingItem::isFreeOfPrintTimeFields() const {
    if (!field_) return true;
    const auto* summary = objectCast<const RDSummaryFieldDefinition>(field_.get());
    if (!summary) return !field_->isEvaluatedWhilePrinting();
    if (summary->isPercentage()) return false;
    FieldCollector collector;
    field_.get()->collectFields(collector);
    return std::ranges::none_of(collector.fields(), [&](const RDFieldDefinition* used) {
        return used != field_.get() && used->isEvaluatedWhilePrinting();
    });
}

bool ChartHighlightingItem::isEqual(const CZObject& other) const {
    const auto* rule = objectCast<const ChartHighlightingItem>(&other);
    return rule && field_.get() == rule->field_.get() && comparison == rule->comparison &&
           colour == rule->colour && isSameValue(firstValue_.get(), rule->firstValue_.get()) &&
           isSameValue(secondValue_.get(), rule->secondValue_.get());
}

ErrorNumber ChartHighlightingItem::saveRule(TslvStream& stream) const {
    return saveRecord(stream, ruleRecord, [this](RecordFields& record) {
        const_cast<ChartHighlightingItem*>(this)->chartFields(record, nullptr);
    });
}

ErrorNumber ChartHighlightingItem::loadRule(TslvStream& stream, const RDFieldManagerBase& manager) {
    return loadRecord(stream, ruleRecord, [&](RecordFields& record) { chartFields(record, &manager); });
}

void ChartHighlightingItem::chartFields(RecordFields& record, const RDFieldManagerBase* manager) {
    const auto* summary = objectCast<const RDSummaryFieldDefinition>(field_.get());
    bool hasSecond = secondValue_ != nullptr;
    bool isOfGrid = summary && summary->valueGrid();
    record.packed15(comparison);
    valueFields(record, firstValue_, secondValue_.get());
    record.int16(hasSecond);
    if (hasSecond) valueFields(record, secondValue_, firstValue_.get());
    record.int32(colour);
    record.int16(isOfGrid);
    if (!isOfGrid) fieldFields(record, field_, manager);
}

}  // namespace varnock
