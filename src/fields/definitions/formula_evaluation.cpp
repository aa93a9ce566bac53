// Evaluation of formula fields.
#include <cmath>

#include "fields/definitions/formula_field_base.h"
#include "fields/values/data_value.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/evaluator.h"
#include "formula/evaluator/stored_values.h"

namespace varnock {

namespace {

constexpr ErrorNumber noCode{28930};
constexpr ErrorNumber badResult{28931};

// A scope that sets the records that the running formula reads.
class InstalledRecords {
public:
    // Does nothing if the engine already reads from these records, as when one formula evaluates
    // another on the same cursor.
    InstalledRecords(FLFormulaInterface& engine, DSRecordCursor* records)
        : engine_(engine), changes_(engine.recordSource() != records) {
        if (!changes_) return;
        // Holds a counted pointer, so that the former cursor still exists when the destructor puts
        // it back.
        former_ = engine.recordSource();
        engine.setRecordSource(records);
    }
    // Runs on every way out of the evaluation, including exceptions, so that an outer formula goes
    // on with its own records.
    ~InstalledRecords() {
        if (changes_) engine_.setRecordSource(former_.get());
    }
    InstalledRecords(const InstalledRecords&) = delete;
    InstalledRecords& operator=(const InstalledRecords&) = delete;

private:
    FLFormulaInterface& engine_;
    CountedPtr<DSRecordCursor> former_;
    bool changes_;
};

}  // namespace

ErrorNumber RDFormulaFieldDefinitionBase::evaluate(DSRecordCursor* records,
                                                   const EvaluationContext& context) {
    // Clears the last result first, so that a failed evaluation doesn't leave an earlier value
    // behind.
    result_ = {};
    FLFormulaInterface* engine = getFormulaEngine();
    if (!hasCode_ || !engine) return setError(noCode);
    const ReportInterface* report = owner()->getReport();
    // Without a report to ask, strings are compared with regard to case.
    const bool caseSensitive = !report || report->getStringComparisonMode() != StringComparison::ignoreCase;
    const InstalledRecords installed(*engine, records);
    return engine->evaluator().evaluate(*this, caseSensitive, context);
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateOrDefault(DSRecordCursor* records,
                                                            const EvaluationContext& context,
                                                            FLValue& value) {
    if (ErrorNumber error = evaluate(records, context)) return error;
    value = result_;
    // Falls back to the stored value of the context only if the formula succeeded without giving a
    // value; an error is returned as it is. If the source has no stored value either, `value`
    // stays empty and the call still succeeds.
    if (!value.isNone() || !context.valueSource) return errors::none;
    const void* stored = nullptr;
    if (ErrorNumber error = context.valueSource->getValue(stored)) return error;
    return stored ? readStoredValue(context.valueSource->valueType(), stored, value) : errors::none;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateToDouble(DSRecordCursor* records,
                                                           const EvaluationContext& context, double& out) {
    out = 0;
    FLValue value;
    const ErrorNumber error = evaluateOrDefault(records, context, value);
    // Passes on the engine's number as it is, without the division by 100 that the integer
    // functions make. A result that isn't numeric leaves 0 and is no error.
    if (!error && value.isNumeric()) out = value.engineNumber();
    return error;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateToInt16(DSRecordCursor* records,
                                                          const EvaluationContext& context,
                                                          std::int16_t& out) {
    out = 0;
    FLValue value;
    const ErrorNumber error = evaluateOrDefault(records, context, value);
    if (error) return error;
    // Booleans become 1 or 0 here, whereas `evaluateWhole` gives 0 for them because they aren't
    // numeric.
    if (value.kind() == FLValueKind::boolean) {
        out = value.truth();
        return errors::none;
    }
    if (!value.isNumeric()) return errors::none;
    const double number = wholeIfNear(value.engineNumber() / 100);
    // The test is negated so that NaN fails too, since all comparisons with it are false.
    if (!(number >= INT16_MIN && number <= INT16_MAX)) return setFormulaError(badResult, this, 0, 0);
    // Drops a remaining fraction: an engine number of 250 stands for 2.5 and gives 2, where
    // `evaluateWhole` would report `badResult`.
    out = static_cast<std::int16_t>(number);
    return errors::none;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateToString(DSRecordCursor* records,
                                                           const EvaluationContext& context, CString& out) {
    out.clear();
    FLValue value;
    const ErrorNumber error = evaluateOrDefault(records, context, value);
    // Values of other kinds aren't converted to text; they leave `out` empty without an error.
    if (!error && value.kind() == FLValueKind::string) out = value.text();
    return error;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateWhole(DSRecordCursor* records,
                                                        const EvaluationContext& context, double minimum,
                                                        double maximum, double& out) {
    // Must come before any return, because the callers convert the number before they look at the
    // error.
    out = 0;
    FLValue value;
    if (ErrorNumber error = evaluateOrDefault(records, context, value)) return error;
    // Succeeds with 0 even if 0 lies outside the range, so callers with a minimum above 0 must
    // expect it.
    if (!value.isNumeric()) return errors::none;
    const double number = wholeIfNear(value.engineNumber() / 100);
    // Both limits are allowed. An engine number of 300 gives 3, while 350 gives 3.5 and fails
    // because it isn't whole.
    if (!(number >= minimum && number <= maximum) || number != std::floor(number)) {
        return setFormulaError(badResult, this, 0, 0);
    }
    out = number;
    return errors::none;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateToLongEx(DSRecordCursor* records,
                                                           const EvaluationContext& context, LONG count,
                                                           LONG minimum, LONG& out) {
    // Accepts `count` consecutive values from `minimum` on: a minimum of 1 and a count of 3 allow
    // 1 to 3. The upper limit is computed as a double, because the sum could overflow a LONG. With
    // a count of 0, every number fails.
    double number;
    const ErrorNumber error =
        evaluateWhole(records, context, minimum, static_cast<double>(minimum) + count - 1, number);
    out = static_cast<LONG>(number);
    return error;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateToUInt16(DSRecordCursor* records,
                                                           const EvaluationContext& context, WORD& out) {
    double number;
    // Numbers out of range are errors and don't wrap around: -1 fails instead of becoming 65535.
    const ErrorNumber error = evaluateWhole(records, context, 0, UINT16_MAX, number);
    out = static_cast<WORD>(number);
    return error;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateToInt32(DSRecordCursor* records,
                                                          const EvaluationContext& context, LONG& out) {
    double number;
    // A double holds both limits exactly, so a number that passes fits the conversion below.
    const ErrorNumber error = evaluateWhole(records, context, INT32_MIN, INT32_MAX, number);
    out = static_cast<LONG>(number);
    return error;
}

ErrorNumber RDFormulaFieldDefinitionBase::evaluateToColour(DSRecordCursor* records,
                                                           const EvaluationContext& context, COLORREF& out) {
    double number;
    // Allows all 32 bits, so colours above the largest LONG pass as well, which `evaluateToInt32`
    // would refuse.
    const ErrorNumber error = evaluateWhole(records, context, 0, UINT32_MAX, number);
    out = static_cast<COLORREF>(number);
    return error;
}

}  // namespace varnock
