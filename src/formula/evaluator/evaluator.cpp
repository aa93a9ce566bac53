#include "formula/evaluator/evaluator.h"

#include "formula/compiler/compiler_front.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/run.h"
#include "platform/threads/stack_room.h"

namespace varnock {

namespace {

// The compiler accepts only shorter chains of formulas that use each other. This limit just stops alerts
// whose conditions depend on each other in a circle.
constexpr std::size_t maxNestedRuns = FLFormulaCompilerFront::maxNestedFormulas + 50;

// Stores the result in the formula. Doesn't store arrays, which are only results of intermediate steps.
ErrorNumber deliverResult(FLValue& value, RDFormulaFieldDefinitionBase& formula) {
    if (value.kind() == FLValueKind::range ||
        (value.kind() == FLValueKind::array && value.asArray().elementKind == FLValueKind::range)) {
        return evaluationErrors::badCode;
    }
    if (value.kind() == FLValueKind::array) return errors::none;
    if (value.kind() == FLValueKind::integer) value.setNumeric(FLValueKind::number, value.engineNumber());
    if (value.kind() == FLValueKind::string) {
        const auto longest = static_cast<LONG>(formula.valueLength() / sizeof(char16_t)) - 1;
        if (longest >= 0 && value.text().length() > longest) value.text().truncate(longest);
    }
    formula.setResult(std::move(value));
    return errors::none;
}

}  // namespace

// A guard that reserves an unused `Run` of the evaluator for one evaluation.
class FLEvaluator::ActiveRun {
public:
    explicit ActiveRun(FLEvaluator& evaluator) : evaluator_(evaluator) {
        if (evaluator.depth_ == evaluator.runs_.size())
            evaluator.runs_.push_back(std::make_unique<Run>(evaluator));
        run_ = evaluator.runs_[evaluator.depth_++].get();
    }
    ~ActiveRun() {
        run_->clearStack();
        --evaluator_.depth_;
    }
    ActiveRun(const ActiveRun&) = delete;
    ActiveRun& operator=(const ActiveRun&) = delete;
    Run* operator->() const noexcept { return run_; }

private:
    FLEvaluator& evaluator_;
    Run* run_;
};

FLEvaluator::FLEvaluator(FLFormulaInterface& environment) : environment_(environment) {}
FLEvaluator::~FLEvaluator() = default;

bool FLEvaluator::isCaseSensitive() const noexcept {
    return runs_[depth_ - 1]->isCaseSensitive();
}

const EvaluationContext& FLEvaluator::context() const noexcept {
    return runs_[depth_ - 1]->context();
}

RDFormulaFieldDefinitionBase* FLEvaluator::formula() const noexcept {
    return runs_[depth_ - 1]->formula();
}

bool FLEvaluator::raiseError(ErrorNumber error, const CString& detail) {
    return runs_[depth_ - 1]->raiseError(error, detail);
}

bool FLEvaluator::raiseErrorAt(ErrorNumber error, const CString& detail, FLValue::Source source) {
    return runs_[depth_ - 1]->raiseErrorAt(error, detail, source);
}

void FLEvaluator::stop() noexcept {
    runs_[depth_ - 1]->stop();
}

bool FLEvaluator::isTooDeep() const noexcept {
    return depth_ == maxNestedRuns || (depth_ > 0 && !hasStackRoom());
}

ErrorNumber FLEvaluator::evaluate(RDFormulaFieldDefinitionBase& formula, bool caseSensitive,
                                  const EvaluationContext& context) {
    if (isTooDeep()) return setFormulaError(evaluationErrors::tooComplex, &formula, 0, 0);
    const std::shared_ptr<const FLCode> code = formula.code();
    if (!code) {
        formula.setResult({});
        return errors::none;
    }
    ActiveRun run(*this);
    run->begin(&formula, caseSensitive, context);
    if (!run->execute(*code)) return run->lastError();
    if (run->isStopped()) {
        formula.setResult({});
    } else if (run->top() != run->bottom() + 1) {
        run->raiseError(evaluationErrors::badCode);
    } else if (ErrorNumber error = deliverResult(*run->bottom(), formula)) {
        run->raiseError(error);
    }
    return run->lastError();
}

ErrorNumber FLEvaluator::runCode(RDFormulaFieldDefinitionBase* formula, const FLCode& code,
                                 bool caseSensitive, std::vector<FLValue>& results) {
    results.clear();
    if (isTooDeep()) return setFormulaError(evaluationErrors::tooComplex, formula, 0, 0);
    ActiveRun run(*this);
    run->begin(formula, caseSensitive, {});
    if (!run->execute(code)) return run->lastError();
    if (!run->isStopped()) {
        results.assign(std::make_move_iterator(run->bottom()), std::make_move_iterator(run->top()));
    }
    return errors::none;
}

}  // namespace varnock
