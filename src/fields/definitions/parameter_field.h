// Parameters: fields whose values users, hosts or the database supply when the report runs. The values of a
// run are kept by record processing.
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
    // Mirrors a parameter of a stored procedure or query.
    RDPromptingVarFieldDefinition(RDFieldManagerBase* owner, const DatabaseParameter& parameter);

    FieldKind getKind() const override { return FieldKind::parameter; }
    bool isEvaluatedBeforeReading() const override { return true; }
    bool allowsMultipleValues() const override { return options_.allowMultipleValues; }
    bool allowsDiscreteValues() const override { return options_.discreteValues; }
    bool allowsRangeValues() const override { return options_.rangeValues; }
    // Password parameters.
    bool isSecret() const override;

    // No other parameter of the report has it; kept in files.
    WORD parameterNumber() const noexcept { return parameterNumber_; }
    // The database's name of the parameter, whatever the field is called now.
    const CString& sourceParameterName() const noexcept { return sourceParameterName_; }

    const ParameterOptions& options() const noexcept { return options_; }
    // Everything but the name becomes as given.
    void redefine(const ParameterSettings& settings);
    // A new type removes the default values, the browse field, the limits, and what only fits booleans.
    void setValueType(ValueType type);
    // Those that another type leaves: the limits of numbers are no lengths of texts.
    ParameterLimits limitsFor(ValueType type) const;
    // The default values stay.
    void setLimits(const ParameterLimits& limits) noexcept {
        static_cast<ParameterLimits&>(options_) = limits;
    }
    void setAllowNull(bool allow) noexcept { options_.allowNull = allow; }
    void setServerTypeCode(DWORD code) noexcept { options_.serverTypeCode = code; }
    void setPromptText(const CString& text) { options_.promptText = text; }
    void setBrowseFieldName(const CString& name);
    // The column named `browseFieldName`, if the report has it. The parameter keeps it in the report and its
    // file.
    RDFieldDefinition* browsedColumn() const noexcept { return browsedColumn_.get(); }
    void setDisallowEditing(bool disallow) noexcept { options_.disallowEditing = disallow; }
    void setShowDescriptionOnly(bool show) noexcept { options_.showDescriptionOnly = show; }
    void setAllowMultipleValues(bool allow);
    // How the dialog arranges its questions: values that were given stay.
    void setPlaceInGroup(bool place) noexcept { options_.placeInGroup = place; }
    void setGroupNumber(WORD number) noexcept { options_.groupNumber = number; }
    void setExclusiveGroup(bool exclusive) noexcept { options_.exclusiveGroup = exclusive; }
    void setDiscreteOrRangeKind(bool discrete, bool range, bool both);
    // False for other than string parameters. Password masks allow one discrete value only, and sort the
    // default values if their order tells which of them runs have used.
    bool setEditMask(const CString& mask);
    // `refresh` brings the default values in the new order.
    void setPicklistSort(QVParameterPicklistSortMethod method, bool onDescription, bool refresh);

    // The first one is suggested.
    const std::vector<ParameterValue>& defaultValues() const noexcept { return defaultValues_; }
    // They in the order in which users choose, also those that came after `setPicklistSort`.
    std::vector<ParameterValue> picklist() const;
    // Puts the value first. One that is in the list keeps its description. A new one replaces a lone value
    // without a description, which is no list to choose from.
    void setDefaultValue(const ValueCopy& value);
    // Puts a value first that is given for a run. One that isn't in the list isn't saved, and takes the place
    // of the last such one; null only removes that.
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

    // With the data-access component's object for the same parameter
    // (fields/definitions/parameter_exchange.h).
    ErrorNumber exportToParameterObject(ParameterObject& object) const;
    ErrorNumber importFromParameterObject(ParameterObject& object);

private:
    PicklistOrder picklistOrder(bool latestFirst) const;
    // False for one that isn't among the default values.
    bool moveToFront(const ValueCopy& value);
    void takeParameterNumber(WORD number);
    void takeFreeParameterNumber();
    // The parameter's own part of the record, behind that of `RDFieldDefinition`.
    void ownFields(RecordFields& record, PendingFieldReferences& references);
    void defaultValueFields(RecordFields& record);
    void laterFields(RecordFields& record);
    void putReadOptionsInOrder();

    WORD parameterNumber_;
    CString sourceParameterName_;
    ParameterOptions options_;
    std::vector<ParameterValue> defaultValues_;
    // A value that was given for a run came first.
    bool isInOrderOfRuns_ = false;
    FieldReference browsedColumn_{FieldClaim::hold};
};

}  // namespace varnock
