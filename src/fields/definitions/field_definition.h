// The root of everything that a report can show, sort, group, total or use in a formula.
#pragma once

#include "fields/definitions/field_reference.h"
#include "fields/value_types.h"
#include "foundation/automation/object_proxy.h"

namespace varnock {

class RDFieldManagerBase;
class FieldCollector;
class PendingFieldReferences;
class RecordFields;
class ReportInterface;
struct RecordKind;
enum class QVSpecialVarType : LONG;

// What fields tell their dependants, beside the hints of all objects.
namespace hint {
inline constexpr DWORD evaluationTimeChanged = 14;  // detail: the old EvaluationTime
inline constexpr DWORD fieldRemoved = 15;
inline constexpr DWORD parameterOptionsChanged = 1065;
inline constexpr DWORD fieldNameOrTypeChanged = 1066;
inline constexpr DWORD usedFormulaChanged = 65535;
// Told to the document, with the field.
inline constexpr DWORD fieldUseStarted = 1067;
inline constexpr DWORD fieldUseEnded = 1068;
}  // namespace hint

class RDFieldDefinition : public CZObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDFieldDefinition)

    explicit RDFieldDefinition(RDFieldManagerBase* owner = nullptr);
    // Tells the dependants that the field goes, and empties every reference to it.
    ~RDFieldDefinition() override;

    RDFieldManagerBase* owner() const noexcept { return owner_; }
    // That of the owner's report; none without one.
    OwnerDocument* getDocument() const override;

    // The field's kind, and when its value can be known.
    virtual FieldKind getKind() const { return FieldKind::none; }
    virtual bool isFormulaBased() const { return false; }
    virtual bool usesRunningTotals() const { return false; }
    virtual bool isEvaluatedBeforeReading() const { return false; }
    virtual bool isEvaluatedWhileReading() const { return false; }
    virtual bool isEvaluatedWhilePrinting() const { return false; }
    EvaluationTime getEvaluationTime() const;

    virtual bool allowsMultipleValues() const { return false; }
    virtual bool allowsDiscreteValues() const { return true; }
    virtual bool allowsRangeValues() const { return false; }

    virtual ValueType valueType() const { return valueType_; }
    // The type that the field's values have in records and formulas.
    virtual ValueType recordValueType() const { return valueType_; }
    DWORD valueLength() const noexcept { return valueLength_; }
    // The length that its values get room for. Some may be longer.
    virtual DWORD usualLength() const { return valueLength_; }
    bool canBeGroupField() const;

    // Counted claims; FieldReference takes and gives them. The first use and the end of the last one are
    // announced to the report document.
    DWORD useCount() const noexcept { return useCount_; }
    DWORD holdCount() const noexcept { return holdCount_; }
    bool isClaimed() const noexcept { return useCount_ > 0 || holdCount_ > 0; }
    // Fields that exist for their users alone: giving back the last claim deletes them, so that their classes
    // can't do anything after `RDFieldDefinition::releaseUse` and `unhold`.
    virtual bool endsWithLastClaim() const { return false; }
    virtual void addUse();
    virtual void releaseUse();
    virtual void hold();
    virtual void unhold();
    virtual bool announcesUseChanges() const { return true; }

    // Names: the stored one, the one with its kind's decoration, and the forms in formula text.
    const CString& storedName() const noexcept { return name_; }
    // Dependants hear of a new name if the kind has a prefix (`namePrefixOf`).
    void setName(const CString& name);
    CString getName() const;
    virtual CString computeName() const;
    virtual CString getBraceName() const { return namePrefixOf(getKind()) ? getName() : name_; }
    virtual CString getFormulaForm() const;
    virtual CString getHeadingName(bool plain) const;
    virtual CString getQualifiedName() const { return getName(); }
    // People see "Region" where formulas say "?Region".
    virtual CString getShortName() const;
    virtual void setShortName(const CString& name);
    virtual CString getFieldDescription() const { return {}; }
    virtual CString getDatabaseDisplayName(bool qualified) const;
    void clearCachedName() { cachedName_.clear(); }

    WORD getOptionWord() const noexcept { return optionWord_; }
    void setOptionWord(WORD word) noexcept { optionWord_ = word; }

    // The field that a summary or running total computes over.
    virtual RDFieldDefinition* getSummarizedField() const { return nullptr; }
    // Which special variable this is (fields/definitions/special_variable_field.h); -1 for other fields.
    virtual QVSpecialVarType getSpecialVarType() const { return QVSpecialVarType{-1}; }
    // For a group name: the field of the group, and whether it is a row or column group of a cross-tab.
    virtual RDFieldDefinition* getGroupField() const { return nullptr; }
    virtual bool namesGridGroup() const { return false; }

    virtual bool usesNonLocalVariablesWhilePrinting() const { return false; }
    virtual bool dependsOnStringComparison() const { return false; }
    // What its value is made of, and what decides when a running total counts.
    virtual std::vector<RDFieldDefinition*> usedFields() const { return {}; }
    // Whether it is one of them, or uses one, itself or through others.
    bool dependsOnAnyOf(const std::vector<RDFieldDefinition*>& fields) const;
    virtual void collectFields(FieldCollector& collector);
    virtual bool isTemplateField() const { return false; }
    // Its values are shown nowhere, not even in error reports: passwords, and what is computed from them.
    virtual bool isSecret() const { return false; }

    // Each class says which record it has and what is in it; the part of `RDFieldDefinition` comes first.
    virtual RecordKind recordKind() const;
    virtual void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const override;
    virtual ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Fields that a record names are looked up when all fields are there.
    virtual ErrorNumber resolveFieldReferences(const PendingFieldReferences& references);
    virtual ErrorNumber writeDescription(TslvStream& stream) const;

protected:
    void storeValueType(ValueType type) noexcept { valueType_ = type; }
    void storeValueLength(DWORD length) noexcept { valueLength_ = length; }

private:
    friend class FieldReference;
    // None while nobody has to hear of them.
    ReportInterface* listenerToUses() const;
    void endIfUnclaimed();

    RDFieldManagerBase* owner_;
    FieldReference* references_ = nullptr;
    CString name_;
    mutable CString cachedName_;
    CString shortName_;
    ValueType valueType_ = ValueType::string;
    DWORD valueLength_ = longestStringLength;
    DWORD useCount_ = 0;
    DWORD holdCount_ = 0;
    WORD optionWord_ = 0;
};

}  // namespace varnock
