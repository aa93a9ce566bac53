// The stack machine that runs compiled formulas.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "fields/definitions/formula_field_base.h"
#include "formula/numeric/random.h"
#include "formula/value.h"

namespace varnock {

class FLCode;
class FLFormulaInterface;

// The evaluator of a report's formulas. A formula may run other formulas, so each nested evaluation has its
// own stack and state.
class FLEvaluator {
public:
    static constexpr LONG stackSize = 1010;
    static constexpr DWORD defaultLoopLimit = 100000;

    explicit FLEvaluator(FLFormulaInterface& environment);
    ~FLEvaluator();
    FLEvaluator(const FLEvaluator&) = delete;
    FLEvaluator& operator=(const FLEvaluator&) = delete;

    // Runs `formula` and sets its result. If the formula reads a field without a value, the result has no
    // value either.
    ErrorNumber evaluate(RDFormulaFieldDefinitionBase& formula, bool caseSensitive,
                         const EvaluationContext& context);
    // Runs code for the constant folder, and returns the values that the code leaves on the stack.
    ErrorNumber runCode(RDFormulaFieldDefinitionBase* formula, const FLCode& code, bool caseSensitive,
                        std::vector<FLValue>& results);

    // The following functions are for built-in functions, which call them while a formula runs.
    FLFormulaInterface& environment() const noexcept { return environment_; }
    bool isCaseSensitive() const noexcept;
    const EvaluationContext& context() const noexcept;
    // Returns the running formula, or null if the code belongs to none.
    RDFormulaFieldDefinitionBase* formula() const noexcept;
    FLRandomGenerator& randomNumbers() noexcept { return randomNumbers_; }
    // Records a formula error at the current instruction. Always returns false.
    bool raiseError(ErrorNumber error, const CString& detail = {});
    bool raiseErrorAt(ErrorNumber error, const CString& detail, FLValue::Source source);
    // Ends the evaluation without a result and without an error, because a function has no value in this
    // context.
    void stop() noexcept;

private:
    class Run;
    class ActiveRun;

    bool isTooDeep() const noexcept;

    FLFormulaInterface& environment_;
    std::vector<std::unique_ptr<Run>> runs_;
    std::size_t depth_ = 0;
    // The cached values of parameters that allow several values, each with the version number for which it is
    // valid.
    std::unordered_map<const RDFieldDefinition*, std::pair<std::uint64_t, FLValue>> valueLists_;
    bool isReporting_ = false;  // true while `collectValues` reads values for an error report
    FLRandomGenerator randomNumbers_;
};

}  // namespace varnock
