/*
 * Keeps the state that must outlast a single `FLFormulaCompiler`: the stack of formulas being
 * compiled, the failures found since the outermost compile began, and a queue of changed formulas.
 * `begin` and `end` push and pop the stack. An empty stack means that no compile is running, which
 * is when failures are dropped and changes can be announced. Lookups of fields by text go through
 * `FieldText`, a restricted compiler that is created at the first lookup and then reused.
 */
#include "formula/compiler/compiler_front.h"

#include <algorithm>

#include "fields/definitions/special_variable_field.h"
#include "formula/builtin_functions/function_ids.h"
#include "formula/builtin_functions/function_names.h"
#include "formula/compiler/compiler.h"
#include "formula/environment/formula_interface.h"
#include "formula/parser/formula_parser.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLFormulaCompilerFront, CZObject)

// A compiler for texts that name a field. It knows only names in braces, and calls that name a summary, a
// group or a special variable.
class FLFormulaCompilerFront::FieldText : public FLFormulaCompiler {
public:
    explicit FieldText(FLFormulaInterface& environment)
        : FLFormulaCompiler(environment), parser_(environment) {}

    // Parses the text, checks the tree and takes the field from its root. The object serves many
    // lookups, so the error and facts of the previous one are reset first.
    ErrorNumber resolve(const CString& text, FieldReference& field) {
        firstError_ = errors::none;
        facts_ = {};
        Node tree;
        if (ErrorNumber error = parser_.parse(text, tree)) return error;
        // `checkNode` accepts a null tree, so an empty one must be caught here, before its kind is
        // read below.
        if (!tree) {
            fail(compilerErrors::fieldRequired, nullptr);
            return firstError_;
        }
        if (!checkNode(tree)) return firstError_;
        // The check can turn a call into a field node, as for "Sum ({Orders.Amount})", so the kind
        // can't be tested earlier. A number is a kind that `checkNode` admits as part of a call,
        // but as the whole text it fails here.
        if (tree->kind != FLNodeKind::field) {
            fail(compilerErrors::fieldRequired, tree.get());
            return firstError_;
        }
        // Must happen before the tree is released on return, because the tree may hold the last
        // reference to a field created for this text.
        field.set(tree->field.get());
        return errors::none;
    }

protected:
    // Node kinds outside this list, such as a variable or a sequence, fail with `badTree` before
    // the base class sees them.
    bool checkNode(Node& node) override {
        if (!node) return true;
        switch (node->kind) {
            case FLNodeKind::number:
            case FLNodeKind::currency:
            case FLNodeKind::string:
            case FLNodeKind::functionName:
            case FLNodeKind::field:
            case FLNodeKind::list:
            case FLNodeKind::call:
                return FLFormulaCompiler::checkNode(node);
            default:
                return fail(compilerErrors::badTree, node.get());
        }
    }

    bool typeFromField(const RDFieldDefinition& field, FLParseNode& node) override {
        // Gives picture fields the type of a text: formulas can't read pictures, but their fields must be
        // found by name.
        const ValueType type = isBlobType(field.valueType()) ? ValueType::persistentMemo : field.valueType();
        // Unlike the base method, this adds no range or array type: a field that allows multiple
        // values gets the type of a single one.
        return typeFromValueType(type, field.valueLength(), node);
    }

    bool checkFunctionCall(Node& call) override {
        using namespace functionIds;
        const LONG id = call->left->functionId;
        if (id == PrintDate) return makeSpecialVariable(call, QVSpecialVarType::printDate);
        if (id == PrintTime) return makeSpecialVariable(call, QVSpecialVarType::printTime);
        // Relies on the ids of the summary functions lying together from `Sum` to
        // `PercentOfDistinctCount`.
        const bool isSummary = isFrom(id, Sum, PercentOfDistinctCount);
        const bool isVariable = findSpecialVariable(functionName(id)).has_value();
        if (!isSummary && !isVariable && id != GroupName)
            return fail(compilerErrors::fieldRequired, call.get());
        return FLFormulaCompiler::checkFunctionCall(call);
    }

private:
    FLValueTextParser parser_;
};

FLFormulaCompilerFront::FLFormulaCompilerFront(FLFormulaInterface& environment) : environment_(environment) {}
// Defined here because `FieldText` is incomplete in the header, and `std::unique_ptr` needs the
// complete type to delete it.
FLFormulaCompilerFront::~FLFormulaCompilerFront() = default;

void FLFormulaCompilerFront::init() {
    environment_.forEachFormulaField([](RDFieldDefinition& field) {
        if (field.isFormulaBased()) static_cast<RDFormulaFieldDefinitionBase&>(field).setCompiled(false);
        return true;
    });
}

bool FLFormulaCompilerFront::isCompiling(const RDFormulaFieldDefinitionBase& formula) const noexcept {
    return std::ranges::find(compiling_, &formula) != compiling_.end();
}

// After a failure nothing has been pushed, so `end` must not be called for that formula. With 200
// formulas on the stack, the next one is refused.
ErrorNumber FLFormulaCompilerFront::begin(const RDFormulaFieldDefinitionBase& formula) {
    if (compiling_.size() == maxNestedFormulas) return formulaErrors::tooComplex;
    compiling_.push_back(&formula);
    return errors::none;
}

// Pops the formula that was begun last, so calls must nest strictly and each needs a successful
// `begin`.
void FLFormulaCompilerFront::end(ErrorNumber failure) {
    const RDFormulaFieldDefinitionBase* const formula = compiling_.back();
    compiling_.pop_back();
    // Ignores a lack of memory: without this entry, the formula is only compiled once more.
    if (failure) guarded([&] { failures_.emplace_back(formula, failure); }).ignore();
    // Formulas may be edited or deleted between compiles, so neither the errors nor the raw
    // pointers may be kept longer.
    if (compiling_.empty()) failures_.clear();
}

// If A uses B and B's shape changes while A is compiled, B's change waits in the queue because the
// stack isn't empty. The call after A's `end` then announces it, even if A itself hasn't changed.
// While `announcing_` is set, nested calls just add to the queue, and the loop that is already
// running picks their changes up.
void FLFormulaCompilerFront::announceChanges(RDFormulaFieldDefinitionBase& formula, const FormulaShape& old) {
    if (formula.shape() != old) {
        Change& change = changes_.emplace_back();
        change.formula.set(&formula);
        change.old = old;
    }
    if (!compiling_.empty() || announcing_) return;
    announcing_ = true;
    // Ignores a failure: the remaining changes are announced after the next compile.
    guarded([&] {
        while (!changes_.empty()) {
            const FormulaShape oldShape = changes_.front().old;
            auto* changed = static_cast<RDFormulaFieldDefinitionBase*>(changes_.front().formula.get());
            // Removes the entry before the notification, so that a failure there doesn't leave it
            // at the front to be announced again. The old shape is copied above because this
            // destroys it.
            changes_.pop_front();
            if (changed) changed->announceChanges(oldShape);
        }
    }).ignore();
    announcing_ = false;
}

ErrorNumber FLFormulaCompilerFront::findFailure(const RDFormulaFieldDefinitionBase& formula) const noexcept {
    const auto found = std::ranges::find(failures_, &formula, &decltype(failures_)::value_type::first);
    return found == failures_.end() ? errors::none : found->second;
}

ErrorNumber FLFormulaCompilerFront::compile(RDFormulaFieldDefinitionBase& formula) {
    return FLFormulaCompiler(environment_).compile(formula);
}

ErrorNumber FLFormulaCompilerFront::compileWithResultType(RDFormulaFieldDefinitionBase& formula,
                                                          ValueType type) {
    return FLFormulaCompiler(environment_).compileWithResultType(formula, type);
}

ErrorNumber FLFormulaCompilerFront::compileSelection(RDFormulaFieldDefinitionBase& formula) {
    return FLFormulaCompiler(environment_).compileSelection(formula);
}

ErrorNumber FLFormulaCompilerFront::createSummaryFromCall(RDFormulaFieldDefinitionBase& formula,
                                                          FLParseNode::Ptr& call) {
    return FLFormulaCompiler(environment_).createSummaryFromCall(formula, call);
}

ErrorNumber FLFormulaCompilerFront::findField(const CString& text, FieldReference& field) {
    // Emptied first, so that a failure at any later point leaves no earlier field in it.
    field.set(nullptr);
    return guarded([&] {
        if (!fieldText_) fieldText_ = std::make_unique<FieldText>(environment_);
        return fieldText_->resolve(text, field);
    });
}

}  // namespace varnock
