// The interface of the compiler for formula fields and other callers.
#pragma once

#include <list>
#include <memory>

#include "fields/definitions/formula_field_base.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLFormulaInterface;

// Compiles each formula with a separate `FLFormulaCompiler`, because a formula may first have to compile
// others that it refers to. After a success, the formula has its code and its `FormulaFacts`. After a failure
// it has no code, and the thread's current error says why.
class FLFormulaCompilerFront : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLFormulaCompilerFront)

    // The length of the longest chain of formulas that use each other. A longer chain could overflow the
    // stack when it is compiled or released.
    static constexpr std::size_t maxNestedFormulas = 200;

    explicit FLFormulaCompilerFront(FLFormulaInterface& environment);
    ~FLFormulaCompilerFront() override;

    // Marks every formula of the report as not compiled.
    void init();

    ErrorNumber compile(RDFormulaFieldDefinitionBase& formula);
    // Compiles a formula that must have a result of this type.
    ErrorNumber compileWithResultType(RDFormulaFieldDefinitionBase& formula, ValueType type);
    // Compiles a selection or search formula, whose result must be a boolean.
    ErrorNumber compileSelection(RDFormulaFieldDefinitionBase& formula);
    // Whether the formula is being compiled now, for itself or because another formula uses it.
    bool isCompiling(const RDFormulaFieldDefinitionBase& formula) const noexcept;

    // Creates the summary field that a function call names, and replaces the call by a reference to the
    // field.
    ErrorNumber createSummaryFromCall(RDFormulaFieldDefinitionBase& formula, FLParseNode::Ptr& call);
    // Finds the field that a text such as "{Orders.Amount}" or "Sum ({Orders.Amount})" names. Fails if there
    // is none, and leaves `field` empty. A field that is created for the text exists as long as something
    // refers to it.
    ErrorNumber findField(const CString& text, FieldReference& field);

private:
    friend class FLFormulaCompiler;
    class FieldText;

    // Called before and after the passes over a formula. `begin` fails if references are nested too deep.
    ErrorNumber begin(const RDFormulaFieldDefinitionBase& formula);
    void end(ErrorNumber failure);
    // Returns the error with which a formula has already failed since the outermost compile began. Without
    // this, formulas that share a broken one would compile it again and again.
    ErrorNumber findFailure(const RDFormulaFieldDefinitionBase& formula) const noexcept;

    // Notes a formula's change. After the outermost compile, notifies the objects that use changed formulas,
    // including formulas that change meanwhile.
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
