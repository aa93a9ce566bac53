// Parameters: fields whose values come from users, hosts or the database when the report runs. Record
// processing stores the values of each run.
#pragma once

#include "fields/definitions/field_definition.h"
#include "fields/definitions/parameter_settings.h"

namespace varnock {

class DatabaseParameter;
class ParameterObject;
class RecordFields;
struct PicklistOrder;

class RDPromptingVarFieldDefinition : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDPromptingVarFieldDefinition)

    explicit RDPromptingVarFieldDefinition(RDFieldManagerBase* owner = nullptr);
    RDPromptingVarFieldDefinition(RDFieldManagerBase* owner, const ParameterSettings& settings);
    // Creates the field for a parameter of a stored procedure or query.
    RDPromptingVarFieldDefinition(RDFieldManagerBase* owner, const DatabaseParameter& parameter);

    FieldKind getKind() const override { return FieldKind::parameter; }
    bool isEvaluatedBeforeReading() const override { return true; }
    bool allowsMultipleValues() const override { return options_.allowMultipleValues; }
    bool allowsDiscreteValues() const override { return options_.discreteValues; }
    bool allowsRangeValues() const override { return options_.rangeValues; }
    // True for password parameters.
    bool isSecret() const override;

    // Identifies the parameter in its report and in files.
    WORD parameterNumber() const noexcept { return parameterNumber_; }
    // The parameter's name in the database, even if the field was renamed.
    const CString& sourceParameterName() const noexcept { return sourceParameterName_; }

    const ParameterOptions& options() const noexcept { return options_; }
    // Replaces everything but the name.
    void redefine(const ParameterSettings& settings);
    // Changes the type. Removes the default values, the browse field, and limits and options that don't fit
    // the new type.
    void setValueType(ValueType type);
    // Returns the limits that stay if the parameter gets this type. Numeric types share their limits; the
    // limits of strings are lengths.
    ParameterLimits limitsFor(ValueType type) const;
    // Keeps default values that are outside the new limits.
    void setLimits(const ParameterLimits& limits) noexcept {
        static_cast<ParameterLimits&>(options_) = limits;
    }
    void setAllowNull(bool allow) noexcept { options_.allowNull = allow; }
    void setServerTypeCode(DWORD code) noexcept { options_.serverTypeCode = code; }
    void setPromptText(const CString& text) { options_.promptText = text; }
    void setBrowseFieldName(const CString& name);
    // The column named `browseFieldName`, or null if the report has none. The parameter keeps this column in
    // the report and its file.
    RDFieldDefinition* browsedColumn() const noexcept { return browsedColumn_.get(); }
    void setDisallowEditing(bool disallow) noexcept { options_.disallowEditing = disallow; }
    void setShowDescriptionOnly(bool show) noexcept { options_.showDescriptionOnly = show; }
    void setAllowMultipleValues(bool allow);
    // These options only arrange the questions in the dialog, so values that were already given stay.
    void setPlaceInGroup(bool place) noexcept { options_.placeInGroup = place; }
    void setGroupNumber(WORD number) noexcept { options_.groupNumber = number; }
    void setExclusiveGroup(bool exclusive) noexcept { options_.exclusiveGroup = exclusive; }
    void setDiscreteOrRangeKind(bool discrete, bool range, bool both);
    // Returns false for a mask if the parameter isn't a string. A password mask allows only one discrete
    // value, and hides which default values were used in runs.
    bool setEditMask(const CString& mask);
    // With `refresh`, also sorts the stored default values.
    void setPicklistSort(QVParameterPicklistSortMethod method, bool onDescription, bool refresh);

    // Dialogs suggest the first default value.
    const std::vector<ParameterValue>& defaultValues() const noexcept { return defaultValues_; }
    // Returns the default values in the order in which users see them, including those added after
    // `setPicklistSort`.
    std::vector<ParameterValue> picklist() const;
    // Puts the value first in the list of default values. A value that is already in the list keeps its
    // description. If the list has only one value, without a description, a new value replaces it, because
    // nobody chooses from a single value.
    void setDefaultValue(const ValueCopy& value);
    // Puts the value of a run first in the list of default values, so that dialogs suggest it. If it isn't in
    // the list, it is added only until the next call, and isn't saved. Null removes the value that the last
    // call added.
    void suggestValueOfRun(const ValueCopy& value);
    // `value` has the stored layout of the parameter's type.
    void addDefaultValue(const void* value, const CString& description);
    // A null `value` removes the entry.
    bool setNthDefaultValue(std::size_t index, const void* value);
    bool deleteDefaultValue(std::size_t index);
    void clearDefaultValues() { defaultValues_.clear(); }
    bool setValueDescription(std::size_t index, const CString& text);

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber resolveFieldReferences(const PendingFieldReferences& references) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;

    // Copy the parameter to or from the data-access component's object for it
    // (fields/definitions/parameter_exchange.h).
    ErrorNumber exportToParameterObject(ParameterObject& object) const;
    ErrorNumber importFromParameterObject(ParameterObject& object);

private:
    PicklistOrder picklistOrder(bool latestFirst) const;
    // Returns false if the value isn't a default value.
    bool moveToFront(const ValueCopy& value);
    void takeParameterNumber(WORD number);
    void assignFreeParameterNumber();
    // Reads or writes the parameter's own part of the record, which follows that of `RDFieldDefinition`.
    void ownFields(RecordFields& record, PendingFieldReferences& references);
    void defaultValueFields(RecordFields& record);
    void laterFields(RecordFields& record);
    void putReadOptionsInOrder();

    WORD parameterNumber_;
    CString sourceParameterName_;
    ParameterOptions options_;
    std::vector<ParameterValue> defaultValues_;
    // Whether the value of a run was moved to the front of the default values.
    bool isInOrderOfRuns_ = false;
    FieldReference browsedColumn_{FieldClaim::hold};
};

}  // namespace varnock
