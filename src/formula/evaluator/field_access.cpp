// Access of running formulas to alerts, and to fields in the previous, current and next record.
#include "fields/values/data_value.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/run.h"
#include "formula/evaluator/stored_values.h"

namespace varnock {

ErrorNumber FLEvaluator::Run::readField(RecordPlace place, const RDFieldDefinition& field, FLValue& value) {
    value = FLValue();
    DSRecordCursor* records = evaluator_.environment_.recordSource();
    if (!records) return errors::none;
    if (field.allowsMultipleValues() || field.allowsRangeValues()) return readValueList(place, field, value);
    const void* stored = nullptr;
    if (ErrorNumber error = records->getValue(place, field, stored)) return error;
    if (!stored) return errors::none;
    return readStoredValue(field.recordValueType(), stored, value);
}

ErrorNumber FLEvaluator::Run::readValueList(RecordPlace place, const RDFieldDefinition& field,
                                            FLValue& value) {
    const std::uint64_t version = evaluator_.environment_.recordSource()->versionOfValues(field);
    if (const auto last = evaluator_.valueLists_.find(&field);
        version != 0 && last != evaluator_.valueLists_.end() && last->second.first == version) {
        value = last->second.second;
        return errors::none;
    }
    std::vector<const void*> stored;
    std::vector<BYTE> flags;
    if (ErrorNumber error = evaluator_.environment_.recordSource()->getValues(place, field, stored, flags)) {
        return error;
    }
    const bool ofRanges = !field.allowsDiscreteValues() || !flags.empty();
    const ValueType type = field.recordValueType();
    std::vector<FLValue> values;
    const auto read = [&](std::size_t index, FLValue& one) {
        return stored[index] ? readStoredValue(type, stored[index], one) : errors::none;
    };
    if (ofRanges) {
        for (std::size_t i = 0; i + 1 < stored.size() && i / 2 < flags.size(); i += 2) {
            const BYTE pairFlags = flags[i / 2];
            FLValue lower;
            FLValue upper;
            if (!(pairFlags & rangeFlag::noLower)) {
                if (ErrorNumber error = read(i, lower)) return error;
                if (lower.isNone()) return errors::none;
            }
            if (!(pairFlags & rangeFlag::noUpper)) {
                if (ErrorNumber error = read(i + 1, upper)) return error;
                if (upper.isNone()) return errors::none;
            }
            if (ErrorNumber error =
                    makeRange(std::move(lower), std::move(upper), pairFlags, values.emplace_back())) {
                return error;
            }
        }
    } else {
        for (std::size_t i = 0; i < stored.size(); ++i) {
            if (ErrorNumber error = read(i, values.emplace_back())) return error;
            if (values.back().isNone()) return errors::none;
        }
    }
    if (values.empty()) return errors::none;
    if (!field.allowsMultipleValues()) {
        value = std::move(values.front());
        return errors::none;
    }
    const FLValueKind kind = values.front().kind();
    const FLValueKind inner = ofRanges ? values.front().asRange().elementKind : FLValueKind::none;
    value = FLValue::array(kind, std::move(values), inner);
    if (version != 0) evaluator_.valueLists_[&field] = {version, value};
    return errors::none;
}

bool FLEvaluator::Run::pushField(RecordPlace place, DWORD reference) {
    const auto& field = static_cast<const RDFieldDefinition&>(*frame_.code->references[reference]);
    if (top_ == limit_) return raiseError(evaluationErrors::tooComplex);
    FLValue& value = *top_;
    if (!checkedOutside(readField(place, field, value))) return false;
    // A formula that reads a field without a value has no value itself.
    if (value.isNone()) {
        stopped_ = true;
        return false;
    }
    settle(value);
    ++top_;
    return true;
}

bool FLEvaluator::Run::testNull(RecordPlace place, DWORD reference) {
    const auto& field = static_cast<const RDFieldDefinition&>(*frame_.code->references[reference]);
    DSRecordCursor* records = evaluator_.environment_.recordSource();
    bool isNull = true;
    if (records && (field.allowsMultipleValues() || field.allowsRangeValues())) {
        std::vector<const void*> stored;
        std::vector<BYTE> flags;
        if (!checkedOutside(records->getValues(place, field, stored, flags))) return false;
        isNull = stored.empty();
    } else if (records) {
        // Doesn't convert the stored value, because pictures and blobs can be tested for null although
        // formulas can't use their values.
        const void* stored = nullptr;
        if (!checkedOutside(records->getValue(place, field, stored))) return false;
        isNull = !stored;
    }
    return push(FLValue::boolean(isNull));
}

bool FLEvaluator::Run::askAlert(FLOpcode code, DWORD reference) {
    auto& alert = static_cast<ReportAlert&>(*frame_.code->references[reference]);
    if (code == FLOpcode::IsAlertEnabled) return push(FLValue::boolean(alert.isEnabled()));

    RDFormulaFieldDefinitionBase* condition = alert.conditionFormula();
    bool isTriggered = false;
    if (alert.isEnabled() && condition) {
        if (!checkedOutside(evaluator_.evaluate(*condition, caseSensitive_, {}))) return false;
        isTriggered = condition->result().kind() == FLValueKind::boolean && condition->result().truth();
    }
    if (code == FLOpcode::IsAlertTriggered) return push(FLValue::boolean(isTriggered));

    if (!isTriggered) return push(FLValue::string({}));
    const CString standard = alert.defaultMessage();
    RDFormulaFieldDefinitionBase* message = alert.messageFormula();
    if (!message || !message->code()) return push(FLValue::string(standard));
    DataValueView fallback(ValueType::string, standard.c_str());
    EvaluationContext context;
    context.valueSource = &fallback;
    if (!checkedOutside(evaluator_.evaluate(*message, caseSensitive_, context))) return false;
    const bool hasText = message->result().kind() == FLValueKind::string;
    return push(FLValue::string(hasText ? message->result().text() : standard));
}

}  // namespace varnock
