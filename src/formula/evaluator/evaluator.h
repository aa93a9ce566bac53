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

// Formulas may start formulas: each evaluation has a stack and a state of its own, which are used again.
class FLEvaluator {
public:
    static constexpr LONG stackSize = 1010;
    static constexpr DWORD defaultLoopLimit = 100000;

    explicit FLEvaluator(FLFormulaInterface& environment);
    ~FLEvaluator();
    FLEvaluator(const FLEvaluator&) = delete;
    FLEvaluator& operator=(const FLEvaluator&) = delete;

    // Leaves the result with the formula: no value when the formula reads a field that has none.
    ErrorNumber evaluate(RDFormulaFieldDefinitionBase& formula, bool caseSensitive,
                         const EvaluationContext& context);
    // For the constant folder: runs a bare block and hands out what it leaves.
    ErrorNumber runCode(RDFormulaFieldDefinitionBase* formula, const FLCode& code, bool caseSensitive,
                        std::vector<FLValue>& results);

    // For the functions of the language, while they run.
    FLFormulaInterface& environment() const noexcept { return environment_; }
    bool isCaseSensitive() const noexcept;
    const EvaluationContext& context() const noexcept;
    // The formula that runs; none for bare code.
    RDFormulaFieldDefinitionBase* formula() const noexcept;
    FLRandomGenerator& randomNumbers() noexcept { return randomNumbers_; }
    // Records a formula error at the running instruction; always false.
    bool raiseError(ErrorNumber error, const CString& detail = {});
    bool raiseErrorAt(ErrorNumber error, const CString& detail, FLValue::Source source);
    // The context gives no value: the evaluation ends without a result and without an error.
    void stop() noexcept;

private:
    class Run;
    class ActiveRun;

    bool isTooDeep() const noexcept;

    FLFormulaInterface& environment_;
    std::vector<std::unique_ptr<Run>> runs_;
    std::size_t depth_ = 0;
    // What parameters with several values gave last, with the version of these.
    std::unordered_map<const RDFieldDefinition*, std::pair<std::uint64_t, FLValue>> valueLists_;
    bool isReporting_ = false;  // while values are read for an error's record
    FLRandomGenerator randomNumbers_;
};

}  // namespace varnock
