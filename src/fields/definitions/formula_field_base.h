// The base class of formula fields: their text, their compiled code and what the compiler found out about it.
#pragma once

#include <memory>

#include "fields/definitions/field_definition.h"
#include "fields/definitions/formula_facts.h"
#include "fields/report/report_object.h"
#include "formula/value.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class FLCode;
class FLFormulaVariable;
class FLFormulaInterface;
class DSRecordCursor;
class DSFieldDataValue;
class FormulaExpertCustomFunctionCall;
class ReportAlert;
struct FLFunctionSignature;

// What a running formula can read in addition to the record: the value that it formats, and the grid cell
// that contains this value.
struct EvaluationContext {
    DSFieldDataValue* valueSource = nullptr;  // supplies the result if the formula returns none
    DSFieldDataValue* currentFieldValue = nullptr;
    ReportObject* gridCell = nullptr;
};

// The properties of a formula's values. Its dependants are notified when one changes.
struct FormulaShape {
    ValueType type;
    DWORD length;
    EvaluationTime time;
    friend bool operator==(const FormulaShape&, const FormulaShape&) = default;
};

class RDFormulaFieldDefinitionBase : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDFormulaFieldDefinitionBase)

    ~RDFormulaFieldDefinitionBase() override;

    bool isFormulaBased() const override { return true; }
    // Derived from the usual lengths of the fields that the formula reads.
    DWORD usualLength() const override { return std::min(usualLength_, valueLength()); }
    bool usesRunningTotals() const override { return facts_.usesRunningTotals; }
    bool isEvaluatedBeforeReading() const override {
        return !facts_.usesRecordData && !isEvaluatedWhilePrinting();
    }
    bool isEvaluatedWhileReading() const override {
        return facts_.usesRecordData && !isEvaluatedWhilePrinting();
    }
    bool isEvaluatedWhilePrinting() const override {
        return facts_.usesSummaries || facts_.usesRunningTotals || facts_.needsPrintTime;
    }
    // True only for formulas that authors write as fields (`FormulaKind::ordinary`).
    bool announcesUseChanges() const override;

    const CString& text() const noexcept { return text_; }
    QVFormulaSyntax syntax() const noexcept { return syntax_; }
    FormulaKind formulaKind() const noexcept { return formulaKind_; }
    // The format attribute that a condition formula computes.
    LONG attributeCode() const noexcept { return attributeCode_; }
    // The field and the object that a formatting formula formats; null for other formulas.
    RDFieldDefinition* formattedField() const noexcept { return formattedField_.get(); }
    ReportObject* formattedObject() const noexcept { return formattedObject_.get(); }

    // Sets the field that a formatting formula formats. Compiles again, because the field decides which texts
    // are valid.
    ErrorNumber setFormattedFieldAndCompile(RDFieldDefinition* field) {
        formattedField_.set(field);
        return compile();
    }
    // Sets the object that a formatting formula formats, and compiles again. `field` is the field that the
    // object shows, or null.
    ErrorNumber setFormattedObjectAndCompile(ReportObject* object, RDFieldDefinition* field) {
        formattedObject_ = object;
        if (field) formattedField_.set(field);
        return compile();
    }

    // If the text or syntax has changed, drops the code and notifies the dependants. Doesn't compile.
    void setFormulaText(const CString& text, QVFormulaSyntax syntax);
    ErrorNumber compile();
    virtual void discardCompiledCode();

    // Runs the formula for the current record of the cursor. `result` returns the result until the next run.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context = {});
    const FLValue& result() const noexcept { return result_; }
    // Run the formula and convert its result. If the formula returns none, `context.valueSource` supplies the
    // value; if that has none either, `out` is 0 or empty. Fractions and numbers out of bounds fail with "Bad
    // formula result" (28931). However, `evaluateToInt16` truncates fractions, and `evaluateToDouble` returns
    // any number, multiplied by 100.
    ErrorNumber evaluateToDouble(DSRecordCursor* records, const EvaluationContext& context, double& out);
    ErrorNumber evaluateToInt16(DSRecordCursor* records, const EvaluationContext& context, std::int16_t& out);
    ErrorNumber evaluateToString(DSRecordCursor* records, const EvaluationContext& context, CString& out);
    ErrorNumber evaluateToLong(DSRecordCursor* records, const EvaluationContext& context, LONG count,
                               LONG& out) {
        return evaluateToLongEx(records, context, count, 0, out);
    }
    // Accepts only whole numbers from `minimum` to `minimum` + `count` - 1.
    ErrorNumber evaluateToLongEx(DSRecordCursor* records, const EvaluationContext& context, LONG count,
                                 LONG minimum, LONG& out);
    ErrorNumber evaluateToUInt16(DSRecordCursor* records, const EvaluationContext& context, WORD& out);
    ErrorNumber evaluateToInt32(DSRecordCursor* records, const EvaluationContext& context, LONG& out);
    ErrorNumber evaluateToColour(DSRecordCursor* records, const EvaluationContext& context, COLORREF& out);

    // What the compiler has found out about the formula. The code and the objects that it uses are stored
    // only while the formula is in use.
    const FormulaFacts& facts() const noexcept { return facts_; }
    // Notifies no one: the compiler calls `announceChanges` when the formula is ready.
    void setFacts(const FormulaFacts& facts, ValueType type, DWORD length, DWORD usualLength = UINT32_MAX);
    FormulaShape shape() const { return {valueType(), valueLength(), getEvaluationTime()}; }
    void announceChanges(const FormulaShape& old);
    const std::shared_ptr<const FLCode>& code() const noexcept { return code_; }
    // Whether the formula can run. This includes an empty text, which has no `code` and returns no value.
    bool hasCode() const noexcept { return hasCode_; }
    bool isCodeDifferent(const FLCode* code) const;
    // Whether the formula reads or changes anything that outlives its evaluation: variables, or the state of
    // a function library.
    bool reachesVariables() const;
    // Whether the value depends only on the record: the formula uses no variables except local ones, no
    // neighbouring records and no functions of user libraries.
    bool isConstantFormula() const;
    void setCode(std::shared_ptr<const FLCode> code);
    void setUsedFields(const std::vector<RDFieldDefinition*>& fields);
    void setVariables(const std::vector<FLFormulaVariable*>& variables);
    void setUserLibraryFunctions(std::vector<WORD> functions);
    void setValueType(ValueType type);
    void setValueLength(DWORD length);
    // Only custom functions store a signature, and only `RDFormulaFieldDefinition` stores alerts and the
    // expert value, which describes a formula that is a single call of a custom function. Other classes
    // ignore them.
    virtual const FLFunctionSignature* getCompiledSignature() { return nullptr; }
    virtual void setCompiledSignature(std::unique_ptr<FLFunctionSignature> signature);
    virtual void setAlerts(std::vector<CountedPtr<ReportAlert>> alerts);
    virtual void setExpertValue(std::unique_ptr<FormulaExpertCustomFunctionCall> call);
    bool isCompiled() const noexcept { return compiled_; }
    void setCompiled(bool compiled) noexcept { compiled_ = compiled; }
    bool isRecompiling() const noexcept { return recompiling_; }
    // How many levels of other formulas this one uses; 0 for none.
    DWORD nesting() const noexcept { return nesting_; }
    std::size_t getUsedFieldCount() const noexcept { return usedFields_.size(); }
    RDFieldDefinition* getUsedField(std::size_t index) const noexcept { return usedFields_[index].get(); }
    const std::vector<FLFormulaVariable*>& variables() const noexcept { return variables_; }
    const std::vector<WORD>& userLibraryFunctions() const noexcept { return userLibraryFunctions_; }
    // Called by the evaluator.
    void setResult(FLValue result) { result_ = std::move(result); }
    FLFormulaInterface* getFormulaEngine() const;

    void addUse() override;
    void releaseUse() override;
    bool usesNonLocalVariablesWhilePrinting() const override {
        return isEvaluatedWhilePrinting() && facts_.usesNonLocalVariables;
    }
    bool dependsOnStringComparison() const override { return facts_.usesStringComparison; }
    std::vector<RDFieldDefinition*> usedFields() const override;
    void collectFields(FieldCollector& collector) override;
    bool isSecret() const override;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber resolveFieldReferences(const PendingFieldReferences& references) override;

protected:
    explicit RDFormulaFieldDefinitionBase(RDFieldManagerBase* owner = nullptr) : RDFieldDefinition(owner) {}
    // Sets the result type that formulas of this kind have before they are compiled.
    RDFormulaFieldDefinitionBase(RDFieldManagerBase* owner, const CString& name, FormulaKind kind,
                                 LONG attributeCode = 0);
    void fields(RecordFields& record) override;
    // Reads or writes the part that the records of formulas and custom functions have in common.
    void baseFields(RecordFields& record);

    CString text_;
    QVFormulaSyntax syntax_ = QVFormulaSyntax::varnock;
    FormulaKind formulaKind_ = FormulaKind::ordinary;
    LONG attributeCode_ = 0;
    FieldReference formattedField_{FieldClaim::observe};
    ObservedPtr<ReportObject> formattedObject_;
    FormulaFacts facts_;
    std::vector<FieldReference> usedFields_;
    std::vector<FLFormulaVariable*> variables_;
    std::vector<WORD> userLibraryFunctions_;
    std::shared_ptr<const FLCode> code_;
    FLValue result_;
    bool compiled_ = false;
    bool recompiling_ = false;

private:
    ErrorNumber runCompiler();
    // Register or end the formula's use of variables and libraries, which must know when they are needed.
    void claimVariables(const std::vector<FLFormulaVariable*>& variables);
    void releaseVariables();
    void claimLibraryFunctions(std::vector<WORD> functions);
    void claimToWords(bool claim);
    // Runs the formula and returns its result or, if it has none, the value of `context.valueSource`.
    ErrorNumber evaluateOrDefault(DSRecordCursor* records, const EvaluationContext& context, FLValue& value);
    ErrorNumber evaluateWhole(DSRecordCursor* records, const EvaluationContext& context, double minimum,
                              double maximum, double& out);

    bool hasCode_ = false;
    bool textIsNew_ = false;
    bool usesToWordsModule_ = false;
    EvaluationTime variableTime_ = EvaluationTime::unknown;
    DWORD nesting_ = 0;
    DWORD usualLength_ = UINT32_MAX;
};

}  // namespace varnock
