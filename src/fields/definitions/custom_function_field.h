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
    // It only runs when a formula calls it.
    bool isEvaluatedBeforeReading() const override { return false; }
    bool isEvaluatedWhileReading() const override { return false; }
    bool isEvaluatedWhilePrinting() const override { return false; }
    CString computeName() const override { return storedName(); }
    CString getBraceName() const override { return storedName(); }

    // Compiles first where the signature isn't known; none when that fails.
    const FLFunctionSignature* getCompiledSignature() override;
    void setCompiledSignature(std::unique_ptr<FLFunctionSignature> signature) override;
    void discardCompiledCode() override;
    // The signature that the function's document declares; none if it wasn't read from one.
    const FLFunctionSignature* signature() const noexcept { return signature_.get(); }
    void setSignature(std::unique_ptr<FLFunctionSignature> signature) { signature_ = std::move(signature); }

    const RDCustomFunctionInfo& info() const noexcept { return info_; }
    // Leaves `argumentInfo` as it is; `setArgumentDescriptions` updates it, too.
    void setInfo(const RDCustomFunctionInfo& info) { info_ = info; }
    void setArgumentDescriptions(std::vector<RDArgumentDescription> descriptions);
    const std::vector<FLFunctionArgumentInfo>& argumentInfo() const noexcept { return argumentInfo_; }
    void copyArgumentInfo(const std::vector<FLFunctionArgumentInfo>& other) { argumentInfo_ = other; }
    // By name, whatever its letter case, and type; -1 when there is none.
    LONG findArgumentInfo(const FLFunctionArgument& argument) const;
    // The owner's function of the same name, made if there is none, with the content of this one; none when
    // that fails.
    RDCustomFunctionFieldDefinition* cloneCustomFunction() const;
    // Text, info and signature of another function; it keeps its own name.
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
