#include "fields/formats/conditioned_format.h"

#include <algorithm>
#include <cmath>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager_base.h"
#include "fields/manager/stored_references.h"

namespace varnock {

namespace {

ErrorNumber evaluateOption(const FormatOption& option, const ConditionSlot& slot, DSRecordCursor* records,
                           const EvaluationContext& context, const RDFormatOptionsBase& values,
                           RDFormatOptionsBase& result) {
    if (option.form == OptionForm::text) {
        CString text = option.text(values);
        const ErrorNumber error = slot.evaluate(records, context, text);
        if (!error) option.setText(result, text);
        return error;
    }
    LONG number = option.number(values);
    ErrorNumber error;
    if (option.form == OptionForm::flag) {
        bool flag = number != 0;
        error = slot.evaluate(records, context, flag);
        number = flag;
    } else if (option.form == OptionForm::unsignedNumber) {
        auto any = static_cast<DWORD>(number);
        error = slot.evaluate(records, context, any);
        number = static_cast<LONG>(any);
    } else if (option.form == OptionForm::wholePart) {
        double any = number;
        error = slot.evaluate(records, context, any);
        number = static_cast<LONG>(std::fmax(option.minimum, std::fmin(any, option.maximum)));
    } else {
        error = slot.evaluate(records, context, number, option.minimum, option.maximum);
    }
    if (!error) option.setNumber(result, number);
    return error;
}

}  // namespace

// Skips empty slots, whose formulas were deleted.
template <class Visit>
void FormatConditions::forEachFormula(Visit&& visit) const {
    for (const Condition& condition : conditions_) {
        if (condition.slot.formula()) visit(condition.option->condition, *condition.slot.formula());
    }
}

FormatConditions::FormatConditions(const FormatConditions& other) : description_(other.description_) {
    *this = other;
}

FormatConditions& FormatConditions::operator=(const FormatConditions& other) {
    if (this == &other) return *this;
    conditions_.clear();
    other.forEachFormula(
        [&](ConditionId id, RDFormulaFieldDefinition& formula) { set(id, formula.cloneFormulaField()); });
    return *this;
}

const ConditionSlot* FormatConditions::findSlot(ConditionId id) const {
    for (const Condition& condition : conditions_) {
        if (condition.option->condition == id) return &condition.slot;
    }
    return nullptr;
}

RDFormulaFieldDefinition* FormatConditions::get(ConditionId id) const {
    const ConditionSlot* slot = findSlot(id);
    return slot ? slot->formula() : nullptr;
}

void FormatConditions::set(ConditionId id, RDFormulaFieldDefinition* formula) {
    const std::span<const FormatOption> options = description_->options;
    const auto option = std::find_if(options.begin(), options.end(),
                                     [id](const FormatOption& one) { return one.condition == id; });
    if (option == options.end()) {
        // Begins and ends a use of the formula, so that it is deleted unless somebody else uses it.
        const FieldReference unused(formula);
        return;
    }
    const auto place = std::lower_bound(
        conditions_.begin(), conditions_.end(), &*option,
        [](const Condition& condition, const FormatOption* wanted) { return condition.option < wanted; });
    const bool found = place != conditions_.end() && place->option == &*option;
    if (found && formula) {
        place->slot.setFormula(formula);
    } else if (found) {
        conditions_.erase(place);
    } else if (formula) {
        conditions_.insert(place, Condition{&*option, {}})->slot.setFormula(formula);
    }
}

bool FormatConditions::isAnyActive() const {
    return std::any_of(conditions_.begin(), conditions_.end(),
                       [](const Condition& condition) { return condition.slot.isActive(); });
}

ErrorNumber FormatConditions::compile(RDFieldDefinition* formattedField) {
    ErrorNumber result;
    forEachFormula([&](ConditionId, RDFormulaFieldDefinition& formula) {
        if (ErrorNumber error = formula.setFormattedFieldAndCompile(formattedField)) result = error;
    });
    return result;
}

ErrorNumber FormatConditions::bind(ReportObject* formattedObject, RDFieldDefinition* formattedField) {
    ErrorNumber result;
    forEachFormula([&](ConditionId, RDFormulaFieldDefinition& formula) {
        if (ErrorNumber error = formula.setFormattedObjectAndCompile(formattedObject, formattedField)) {
            result = error;
        }
    });
    return result;
}

void FormatConditions::collectFields(FieldCollector& collector) const {
    forEachFormula([&](ConditionId, RDFormulaFieldDefinition& formula) { formula.collectFields(collector); });
}

ErrorNumber FormatConditions::evaluate(DSRecordCursor* records, const EvaluationContext& context,
                                       const RDFormatOptionsBase& values, RDFormatOptionsBase& result,
                                       Settles settles) const {
    for (const Condition& condition : conditions_) {
        if (!condition.slot.isActive()) continue;
        if (ErrorNumber error =
                evaluateOption(*condition.option, condition.slot, records, context, values, result)) {
            return error;
        }
        if (settles && settles(*condition.option, result)) break;
    }
    return errors::none;
}

void FormatConditions::copyDecided(const RDFormatOptionsBase& from, RDFormatOptionsBase& to) const {
    for (const Condition& condition : conditions_) {
        const FormatOption& option = *condition.option;
        if (!condition.slot.isActive()) continue;
        if (option.form == OptionForm::text) {
            option.setText(to, option.text(from));
        } else {
            option.setNumber(to, option.number(from));
        }
    }
}

bool FormatConditions::isDifferent(DWORD bit, const FormatConditions& other) const {
    for (const FormatOption& option : description_->options) {
        if ((option.conditionBit & bit) &&
            !isSameConditionFormula(get(option.condition), other.get(option.condition))) {
            return true;
        }
    }
    return false;
}

void FormatConditions::clear(DWORD bit) {
    std::erase_if(conditions_,
                  [bit](const Condition& condition) { return (condition.option->conditionBit & bit) != 0; });
}

void FormatConditions::fields(RecordFields& record, const RDFieldManagerBase* manager) {
    std::size_t read = 0;
    for (const ConditionId id : description_->storedConditions) {
        if (read++ == description_->oldestConditions) record.whileBytesRemain();
        if (!record.more()) return;
        StoredFieldReference reference(get(id));
        reference.fields(record);
        if (!record.loading() || record.error()) continue;
        RDFieldDefinition* field = nullptr;
        if (ErrorNumber error = reference.resolve(*manager, field)) return record.fail(error);
        adopt(id, field);
    }
}

void FormatConditions::archiveFields(ArchiveFields& archive, ConditionId newest) {
    for (const ConditionId id : description_->storedConditions) {
        if (id > newest) continue;
        RDFormulaFieldDefinition* formula = nullptr;
        archive.reference(formula);
        if (archive.error()) return;
        adopt(id, formula);
    }
}

void FormatConditions::adopt(ConditionId id, RDFieldDefinition* field) {
    auto* formula = objectCast<RDFormulaFieldDefinition>(field);
    if (!formula) return;
    const bool isCondition = formula->formulaKind() == FormulaKind::condition;
    if (!isCondition && description_->takesOnlyConditions) return;
    // Renames only condition formulas, because users know ordinary formulas by their names.
    if (const CString name = describeCondition(id).name; isCondition && !name.empty()) formula->setName(name);
    set(id, formula);
}

}  // namespace varnock
