// Functions that the report's author wrote in the formula language.
#pragma once

#include "fields/definitions/custom_function_info.h"
#include "fields/definitions/formula_field_base.h"
#include "formula/custom_functions/function_signature.h"

namespace varnock {

class RecordFields;

class RDCustomFunctionFieldDefinition : public RDFormulaFieldDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDCustomFunctionFieldDefinition)

    explicit RDCustomFunctionFieldDefinition(RDFieldManagerBase* owner = nullptr, const CString& name = {});

    FieldKind getKind() const override { return FieldKind::customFunction; }
    // Always false, because a custom function runs only when a formula calls it.
    bool isEvaluatedBeforeReading() const override { return false; }
    bool isEvaluatedWhileReading() const override { return false; }
    bool isEvaluatedWhilePrinting() const override { return false; }
    CString computeName() const override { return storedName(); }
    CString getBraceName() const override { return storedName(); }

    // Returns the signature, and compiles the function first if needed. Returns null if that fails.
    const FLFunctionSignature* getCompiledSignature() override;
    void setCompiledSignature(std::unique_ptr<FLFunctionSignature> signature) override;
    void discardCompiledCode() override;
    // The signature that the function's XML document declares; null if the function wasn't read from one.
    const FLFunctionSignature* signature() const noexcept { return signature_.get(); }
    void setSignature(std::unique_ptr<FLFunctionSignature> signature) { signature_ = std::move(signature); }

    const RDCustomFunctionInfo& info() const noexcept { return info_; }
    // Doesn't update `argumentInfo`; `setArgumentDescriptions` does.
    void setInfo(const RDCustomFunctionInfo& info) { info_ = info; }
    void setArgumentDescriptions(std::vector<RDArgumentDescription> descriptions);
    const std::vector<FLFunctionArgumentInfo>& argumentInfo() const noexcept { return argumentInfo_; }
    void copyArgumentInfo(const std::vector<FLFunctionArgumentInfo>& other) { argumentInfo_ = other; }
    // Returns the index of the argument with this type and name, ignoring case; -1 if there is none.
    LONG findArgumentInfo(const FLFunctionArgument& argument) const;
    // Puts a copy of this function into the owner's list, or overwrites the function that has its name there.
    // Returns the function in the list; null if that fails.
    RDCustomFunctionFieldDefinition* cloneCustomFunction() const;
    // Copies the text, info and signature of another function, but not its name.
    void copyFrom(const RDCustomFunctionFieldDefinition& other);

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber load(TslvStream& stream) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;

private:
    void syncArgumentInfo();
    void mergeArgumentInfo(const FLFunctionSignature& signature);

    std::unique_ptr<FLFunctionSignature> compiledSignature_;
    std::unique_ptr<FLFunctionSignature> signature_;
    std::vector<FLFunctionArgumentInfo> argumentInfo_;
    RDCustomFunctionInfo info_;
};

}  // namespace varnock
