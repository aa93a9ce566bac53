// The compiler as formula fields and others see it.
#pragma once

#include <list>
#include <memory>

#include "fields/definitions/formula_field_base.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLFormulaInterface;

// Each compile runs in a compiler of its own, so that a formula may compile those that it refers to. On
// success the formula holds its code and facts; on failure it holds no code, and the thread's last error
// tells why.
class FLFormulaCompilerFront : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLFormulaCompilerFront)

    // How many formulas may use each other in a chain. A longer one could use up the stack, when compiled or
    // let go.
    static constexpr std::size_t mostNestedFormulas = 200;

    explicit FLFormulaCompilerFront(FLFormulaInterface& environment);
    ~FLFormulaCompilerFront() override;

    // Marks every formula of the report as not compiled.
    void init();

    ErrorNumber compile(RDFormulaFieldDefinitionBase& formula);
    // For formulas whose place demands a type of result.
    ErrorNumber compileWithResultType(RDFormulaFieldDefinitionBase& formula, ValueType type);
    // Selection and search formulas must answer a boolean.
    ErrorNumber compileSelection(RDFormulaFieldDefinitionBase& formula);
    // Is the formula being compiled now, for itself or for another one that uses it?
    bool isCompiling(const RDFormulaFieldDefinitionBase& formula) const noexcept;

    // Makes the summary field that a function call names, and puts a reference to it in the place of the
    // call.
    ErrorNumber createSummaryFromCall(RDFormulaFieldDefinitionBase& formula, FLParseNode::Ptr& call);
    // The field that a text such as "{Orders.Amount}" or "Sum ({Orders.Amount})" names; none when it names
    // none. A field that was made for the text lives as long as it is claimed.
    ErrorNumber findField(const CString& text, FieldReference& field);

private:
    friend class FLFormulaCompiler;
    class FieldText;

    // Around the passes over one formula. `begin` refuses those that nest too deep through their references.
    ErrorNumber begin(const RDFormulaFieldDefinitionBase& formula);
    void end(ErrorNumber failure);
    // What a formula failed with since the outermost compile began: formulas that share a broken one would
    // compile it again and again.
    ErrorNumber findFailure(const RDFormulaFieldDefinitionBase& formula) const noexcept;

    // When the outermost compile is through, those who use the changed formulas hear of it. Formulas that
    // this changes are announced next.
    void announceChanges(RDFormulaFieldDefinitionBase& formula, const FormulaShape& old);

    std::vector<const RDFormulaFieldDefinitionBase*> compiling_;
    struct Change {
        FieldReference formula{FieldClaim::observe};
        FormulaShape old;
    };
    std::list<Change> changes_;
    bool announcing_ = false;
    std::vector<std::pair<const RDFormulaFieldDefinitionBase*, ErrorNumber>> failures_;
    FLFormulaInterface& environment_;
    std::unique_ptr<FieldText> fieldText_;
};

}  // namespace varnock
