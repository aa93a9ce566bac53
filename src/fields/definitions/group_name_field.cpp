/*
 * Finds the group that a group name field stands for and builds its names, formula text and stored
 * forms. The field keeps only a kind and a number; areaPair() and grid() look the group up again
 * on each call, so a group that has gone gives null instead of a stale pointer. getGroupField()
 * chooses between the two by kind, and the value type, the template test and the list of used
 * fields rest on its result. The condition formula is a separate, observed reference that the
 * storage methods here neither read nor write.
 */
#include "fields/definitions/group_name_field.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/field_records.h"
#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager_base.h"
#include "formula/environment/condition_names.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/text/message_texts.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDGroupNameFieldDefinition, RDFieldDefinition)

namespace {

constexpr RecordKind groupNameRecord{.tag = 121};
constexpr LONG reportGroupMessage = 17032;
constexpr LONG columnGroupMessage = 17033;
constexpr LONG rowGroupMessage = 17034;

CString numberedName(LONG message, LONG number) {
    CString name;
    loadFormattedMessage(name, message, number);
    return name;
}

}  // namespace

CString groupReferenceText(const ReportAreaPair& group, bool withBraces) {
    const RDFieldDefinition* field = group.groupField();
    if (!field) return {};
    CString text = withBraces ? field->getFormulaForm() : field->getBraceName();
    const TextView condition = getGroupConditionWord(field->valueType(), group.groupCondition());
    // The condition is added only to a field text that isn't empty. A monthly group on Orders.Date
    // gives {Orders.Date}, "monthly" with braces; without a condition word the field text stands
    // alone.
    if (!text.empty() && !condition.empty()) text += u", \"" + CString(condition) + u"\"";
    return text;
}

RDGroupNameFieldDefinition::RDGroupNameFieldDefinition(RDFieldManagerBase* owner, GroupKind kind,
                                                       WORD groupNumber)
    : RDFieldDefinition(owner), kind_(kind), groupNumber_(groupNumber) {}

bool RDGroupNameFieldDefinition::isEqual(const CZObject& other) const {
    const auto* name = objectCast<RDGroupNameFieldDefinition>(&other);
    // The condition formula doesn't count: two fields for the same group are equal even if their
    // names are computed differently.
    return name && name->kind_ == kind_ && name->groupNumber_ == groupNumber_;
}

ReportAreaPair* RDGroupNameFieldDefinition::areaPair() const {
    ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    // The number is compared with the current group count before it is used as an index. The kind
    // isn't tested here, so callers first make sure that this is a report group.
    return report && groupNumber_ < report->getGroupCount() ? report->getGroupAreaPair(groupNumber_)
                                                            : nullptr;
}

ReportGrid* RDGroupNameFieldDefinition::grid() const {
    ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    // The high byte selects the cross-tab and the low byte the group in it: 0x0203 means group
    // index 3 of cross-tab 2, which needs at least four groups in that direction.
    ReportGrid* grid = report ? report->findGrid(static_cast<BYTE>(groupNumber_ >> 8)) : nullptr;
    if (!grid) return nullptr;
    // Whatever isn't a column group is counted as a row group, so callers check namesGridGroup()
    // first.
    const LONG count = isColumnGroup() ? grid->columnGroupCount() : grid->rowGroupCount();
    return groupIndex() < count ? grid : nullptr;
}

RDFieldDefinition* RDGroupNameFieldDefinition::getGroupField() const {
    if (isReportGroup()) {
        const ReportAreaPair* group = areaPair();
        return group ? group->groupField() : nullptr;
    }
    // The kinds none and unnamed belong to neither a report nor a grid group and end here with
    // null.
    const ReportGrid* place = namesGridGroup() ? grid() : nullptr;
    if (!place) return nullptr;
    return isColumnGroup() ? place->columnGroupField(groupIndex()) : place->rowGroupField(groupIndex());
}

const void* RDGroupNameFieldDefinition::getCurrentCrossTabGroupValue() const {
    const ReportGrid* place = namesGridGroup() ? grid() : nullptr;
    if (!place) return nullptr;
    return isColumnGroup() ? place->currentColumnGroupValue(groupIndex())
                           : place->currentRowGroupValue(groupIndex());
}

ValueType RDGroupNameFieldDefinition::valueType() const {
    const RDFieldDefinition* field = getGroupField();
    return field ? field->valueType() : RDFieldDefinition::valueType();
}

RDFormulaFieldDefinition* RDGroupNameFieldDefinition::getConditionFormula() const noexcept {
    // The cast holds because setConditionFormula() is the only place that stores a field here, and
    // it takes nothing but formulas.
    return static_cast<RDFormulaFieldDefinition*>(conditionFormula_.get());
}

void RDGroupNameFieldDefinition::setConditionFormula(RDFormulaFieldDefinition* formula) {
    conditionFormula_.set(formula);
}

// Clears the reference when the formula sends `deleted`. A formula that has lost its last use does so even if
// another reference still keeps it alive.
void RDGroupNameFieldDefinition::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted && sender == conditionFormula_.get()) conditionFormula_.set(nullptr);
}

CString RDGroupNameFieldDefinition::computeName() const {
    const LONG message = isColumnGroup() ? columnGroupMessage
                         : isRowGroup()  ? rowGroupMessage
                                         : reportGroupMessage;
    // Indexes start at 0 and names at 1, so group index 0 is named with the number 1. Kinds that
    // are neither column nor row use the report's message.
    return numberedName(message, groupIndex() + 1);
}

CString RDGroupNameFieldDefinition::groupNameCall(bool withBraces) const {
    if (!isReportGroup()) return {};
    const ReportAreaPair* group = areaPair();
    const CString reference = group ? groupReferenceText(*group, withBraces) : CString();
    // Tells two cases apart: a group that has gone gives "GroupName ()", whereas an existing group
    // without a reference text gives an empty string.
    return group && reference.empty() ? CString() : u"GroupName (" + reference + u")";
}

CString RDGroupNameFieldDefinition::getFormulaForm() const {
    return groupNameCall(true);
}

CString RDGroupNameFieldDefinition::getPlainFormulaForm() const {
    return groupNameCall(false);
}

CString RDGroupNameFieldDefinition::getGroupDisplayText() const {
    if (!isReportGroup()) return {};
    const ReportAreaPair* group = areaPair();
    // Without the group there is no field to name, so the text has the fixed number 1 and ends
    // after the colon.
    if (!group) return numberedName(reportGroupMessage, 1) + u": ";
    const RDFieldDefinition* field = group->groupField();
    const CString fieldName = field ? field->getName() : CString();
    return fieldName.empty() ? fieldName
                             : numberedName(reportGroupMessage, groupIndex() + 1) + u": " + fieldName;
}

std::optional<ValueType> RDGroupNameFieldDefinition::getNameAndValueType(CString& text) const {
    const RDFieldDefinition* field = getGroupField();
    // Leaves before `text` is assigned, so the caller's text is unchanged when there is no result.
    if (!field) return {};
    text = getName() + u": " + field->getName();
    return field->valueType();
}

void RDGroupNameFieldDefinition::collectFields(FieldCollector& collector) {
    // The formula is offered only if the collector accepted this field, so a refusal ends the walk
    // here.
    if (collector.add(*this) && conditionFormula_) collector.add(*conditionFormula_.get());
}

std::vector<RDFieldDefinition*> RDGroupNameFieldDefinition::usedFields() const {
    std::vector<RDFieldDefinition*> fields{getGroupField(), conditionFormula_.get()};
    // Either entry can be null, for a group that has gone or a name without a formula. Callers get
    // only real fields, the group's field first.
    std::erase(fields, nullptr);
    return fields;
}

bool RDGroupNameFieldDefinition::isTemplateField() const {
    const RDFieldDefinition* field = getGroupField();
    return field && field->isTemplateField();
}

void RDGroupNameFieldDefinition::fields(RecordFields& record) {
    rootRecord(record, *this);
    record.packed15(kind_);
    // Stored in 16 bits because both bytes carry meaning for cross-tabs. The description below
    // packs the same number instead, so the two layouts must not be mixed.
    record.int16(groupNumber_);
    record.string(reservedText_);
}

RecordKind RDGroupNameFieldDefinition::recordKind() const {
    return groupNameRecord;
}

ErrorNumber RDGroupNameFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldDefinition::loadArchive(archive));
    fields.version();
    fields.int16(kind_);
    fields.int16(groupNumber_);
    fields.string(reservedText_);
    return fields.error();
}

ErrorNumber RDGroupNameFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveDescription(stream, 606, *this, [this](RecordFields& record) {
        // The record methods take modifiable references, since they also serve loading, while this
        // method is const.
        auto* self = const_cast<RDGroupNameFieldDefinition*>(this);
        bool inUse = useCount() > 0;
        record.packed15(self->kind_);
        record.packed15(self->groupNumber_);
        record.string(self->reservedText_);
        record.int8(inUse);
    });
}

}  // namespace varnock
