#include "automation/formats/condition_formulas.h"

#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/objects/report_object_proxy.h"
#include "fields/definitions/formula_field.h"
#include "fields/formats/format_conditions_by_type.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

ConditionId servedCondition(const ObjectConditions& conditions, const Argument& type) {
    const LONG number = conditionTypeOf(type);
    const ConditionId option = conditionOfType(number);
    require(option != ConditionId::none && conditions.serves(number), E_INVALIDARG, objectConditionTypes);
    return option;
}

// Returns the part of the object's format that stores the option's formula. Null if the object itself stores
// it.
RDFormatOptionsBase* conditionRecordToChange(RDReportObject& object, ConditionId option) {
    auto* const field = objectCast<RDFieldObject>(&object);
    switch (describeCondition(option).record) {
        case FormatRecordKind::borderOptions:
            return &object.borderToChange();
        case FormatRecordKind::reportObject:
            return &object.formatToChange();
        case FormatRecordKind::fontColour:
            return field ? &field->fontColourToChange() : object.getFontColour();
        default:
            return field ? partForCondition(field->fieldFormatToChange(), option, field->getFieldDefinition())
                         : nullptr;
    }
}

}  // namespace

LONG conditionTypeOf(const Argument& type) {
    if (const std::optional<LONG> number = type.find<LONG>()) return *number;
    LONG number = 0;
    require(succeeded(getConditionFormulaTypeByName(type.as<TextView>(), number)), E_INVALIDARG,
            objectConditionTypes);
    return number;
}

ConditionId conditionOfType(LONG type) noexcept {
    const ConditionFormulaType* const known = findConditionFormulaType(type);
    return known ? known->condition : ConditionId::none;
}

CString textOfFormula(const RDFormulaFieldDefinition* formula) {
    return formula ? formula->text() : CString();
}

CString handOutFormulaText(const RDFormulaFieldDefinition* formula) {
    if (formula) documentOf(*formula).setLastGetFormulaSyntax(formula->syntax());
    return textOfFormula(formula);
}

RDFormulaFieldDefinition& writeCondition(RDReportDocument& document, RDFormulaFieldDefinition* present,
                                         ConditionId option, TextView text, FormattedThing formatted) {
    const QVFormulaSyntax syntax = document.getFormulaSyntax();
    if (!present) {
        RDFieldManager& fields = *existing(document.reportDefinition()).getFieldManager();
        check(
            fields.createConditionFormula(option, text, syntax, present, formatted.field, formatted.object));
        return *present;
    }
    for (std::size_t i = 0; i < present->getUsedFieldCount(); ++i) {
        if (RDFieldDefinition* used = present->getUsedField(i)) document.keepForJob(*used);
    }
    present->setFormulaText(text, syntax);
    present->setFormattedObjectAndCompile(formatted.object, formatted.field).ignore();
    return *present;
}

void writeCondition(RDReportDocument& document, RDFormatOptionsBase& record, ConditionId option,
                    TextView text, FormattedThing formatted) {
    record.setConditionFormula(
        &writeCondition(document, record.getConditionFormula(option), option, text, formatted), option);
}

RDFormatOptionsBase* partForCondition(RDFieldFormat& format, ConditionId option,
                                      const RDFieldDefinition* field) {
    switch (describeCondition(option).record) {
        case FormatRecordKind::commonField:
            return &format.common();
        case FormatRecordKind::string:
            return &format.string();
        case FormatRecordKind::number:
            return field && field->valueType() == ValueType::currency ? &format.currency() : &format.number();
        case FormatRecordKind::boolean:
            return &format.boolean();
        case FormatRecordKind::date:
            return &format.date();
        case FormatRecordKind::time:
            return &format.time();
        case FormatRecordKind::dateTime:
            return &format.dateTime();
        default:
            return nullptr;
    }
}

CString ObjectConditions::operator()(RDReportObject& object, Argument type) const {
    return textOfFormula(object.getConditionFormula(static_cast<LONG>(servedCondition(*this, type))));
}

void ObjectConditions::operator()(RDReportObject& object, Argument type, TextView text) const {
    const ConditionId option = servedCondition(*this, type);
    RDReportDocument& document = documentOf(object);
    const bool lasts = !object.isInFormatEvent();
    const FormattedThing formatted{object.getFieldDefinition(), &object};
    const RECT oldRect = object.getBorderRect();
    const bool wasFormatDependent = object.isFormatDependent();
    if (RDFormatOptionsBase* record = conditionRecordToChange(object, option)) {
        writeCondition(document, *record, option, text, formatted);
    } else {
        const auto id = static_cast<LONG>(option);
        object.setConditionFormula(
            &writeCondition(document, object.getConditionFormula(id), option, text, formatted), id);
    }
    if (!lasts) return;
    if (describeCondition(option).record != FormatRecordKind::borderOptions || object.isDrawingObject())
        return markChanged(document);
    object.makeRoomForBorder();
    announceNewRect(object, oldRect, wasFormatDependent);
}

}  // namespace varnock
