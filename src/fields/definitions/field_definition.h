// The base class of fields: everything that a report can show, sort, group, total or use in a formula.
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

// Hints that fields send to their dependants, in addition to the hints of all objects.
namespace hint {
inline constexpr DWORD evaluationTimeChanged = 14;  // sent with the old EvaluationTime
inline constexpr DWORD fieldRemoved = 15;
inline constexpr DWORD parameterOptionsChanged = 1065;
inline constexpr DWORD fieldNameOrTypeChanged = 1066;
inline constexpr DWORD usedFormulaChanged = 65535;
// Sent to the document, with the field.
inline constexpr DWORD fieldUseStarted = 1067;
inline constexpr DWORD fieldUseEnded = 1068;
}  // namespace hint

class RDFieldDefinition : public CZObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDFieldDefinition)

    explicit RDFieldDefinition(RDFieldManagerBase* owner = nullptr);
    // Notifies the dependants, and clears all references to the field.
    ~RDFieldDefinition() override;

    RDFieldManagerBase* owner() const noexcept { return owner_; }
    // Returns the document of the owner's report, or null.
    OwnerDocument* getDocument() const override;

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
    // Returns the length of usual values, for which objects and exports make room. Some values may be longer.
    virtual DWORD usualLength() const { return valueLength_; }
    bool canBeGroupField() const;

    // Reference counts, which `FieldReference` changes: a use needs the field's value, a hold only keeps the
    // field alive. The document is notified of the first use and of the end of the last one.
    DWORD useCount() const noexcept { return useCount_; }
    DWORD holdCount() const noexcept { return holdCount_; }
    bool isClaimed() const noexcept { return useCount_ > 0 || holdCount_ > 0; }
    // Whether the end of its last use or hold deletes the field. Overrides of `releaseUse` and `unhold` must
    // then do nothing after they call the base function.
    virtual bool endsWithLastClaim() const { return false; }
    virtual void addUse();
    virtual void releaseUse();
    virtual void hold();
    virtual void unhold();
    virtual bool announcesUseChanges() const { return true; }

    // The field's names: as stored, with the prefix of its kind, as written in formulas, and as shown to
    // users.
    const CString& storedName() const noexcept { return name_; }
    // Notifies the dependants of a new name if the field is of a kind that authors name, such as a formula or
    // a parameter.
    void setName(const CString& name);
    CString getName() const;
    virtual CString computeName() const;
    virtual CString getBraceName() const { return namePrefixOf(getKind()) ? getName() : name_; }
    virtual CString getFormulaForm() const;
    virtual CString getHeadingName(bool plain) const;
    virtual CString getQualifiedName() const { return getName(); }
    // Returns the name that users see, such as "Region" for "?Region".
    virtual CString getShortName() const;
    virtual void setShortName(const CString& name);
    virtual CString getFieldDescription() const { return {}; }
    virtual CString getDatabaseDisplayName(bool qualified) const;
    void clearCachedName() { cachedName_.clear(); }

    WORD getOptionWord() const noexcept { return optionWord_; }
    void setOptionWord(WORD word) noexcept { optionWord_ = word; }

    // Returns the field that a summary or running total is computed from; null for other fields.
    virtual RDFieldDefinition* getSummarizedField() const { return nullptr; }
    // Which special variable this is (fields/definitions/special_variable_field.h); -1 for other fields.
    virtual QVSpecialVarType getSpecialVarType() const { return QVSpecialVarType{-1}; }
    // Returns the field of the group whose name this field shows; null for other fields.
    virtual RDFieldDefinition* getGroupField() const { return nullptr; }
    // Whether the field shows the name of a row or column group of a cross-tab.
    virtual bool namesGridGroup() const { return false; }

    virtual bool usesNonLocalVariablesWhilePrinting() const { return false; }
    virtual bool dependsOnStringComparison() const { return false; }
    // Returns the fields that this field is computed from. For running totals, these include the fields of
    // the conditions.
    virtual std::vector<RDFieldDefinition*> usedFields() const { return {}; }
    // Whether this field is one of `fields` or uses one of them, directly or indirectly.
    bool dependsOnAnyOf(const std::vector<RDFieldDefinition*>& fields) const;
    virtual void collectFields(FieldCollector& collector);
    virtual bool isTemplateField() const { return false; }
    // Whether the values must never be shown, not even in error reports: those of passwords, and all that is
    // computed from them.
    virtual bool isSecret() const { return false; }

    // The field's record in report files. Each class defines its own, which begins with the part of
    // `RDFieldDefinition`.
    virtual RecordKind recordKind() const;
    virtual void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const override;
    virtual ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Restores the references to other fields that were read from the record, when all fields are loaded.
    virtual ErrorNumber resolveFieldReferences(const PendingFieldReferences& references);
    virtual ErrorNumber writeDescription(TslvStream& stream) const;

protected:
    void storeValueType(ValueType type) noexcept { valueType_ = type; }
    void storeValueLength(DWORD length) noexcept { valueLength_ = length; }

private:
    friend class FieldReference;
    // Returns the report to notify of uses, or null if no report needs to know.
    ReportInterface* listenerToUses() const;
    void endIfUnclaimed();

    RDFieldManagerBase* owner_;
    FieldReference* references_ = nullptr;
    CString name_;
    mutable CString cachedName_;
    CString shortName_;
    ValueType valueType_ = ValueType::string;
    DWORD valueLength_ = maxStringLength;
    DWORD useCount_ = 0;
    DWORD holdCount_ = 0;
    WORD optionWord_ = 0;
};

}  // namespace varnock
