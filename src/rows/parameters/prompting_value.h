// The values that were given for one parameter, for one run.
#pragma once

#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/values/value_copy.h"
#include "foundation/containers/association_item.h"

namespace varnock {

class RDFieldManagerInterface;
class RDPromptingVarFieldDefinition;
class RecordFields;

// The values of one parameter: single values, or ranges with the flags of formula/value.h. They are dropped
// if the parameter's field no longer allows them or changes its type. If the field is deleted, this object
// has neither field nor values.
class DSPromptingVarValue : public CZAssociationItem {
    VARNOCK_RUNTIME_CLASS(DSPromptingVarValue)

    struct Range {
        const void* lower = nullptr;
        const void* upper = nullptr;
        BYTE flags = 0;
    };

    DSPromptingVarValue() = default;
    explicit DSPromptingVarValue(RDPromptingVarFieldDefinition* field) { setParameterField(field); }
    DSPromptingVarValue(RDPromptingVarFieldDefinition* field, const void* value);
    DSPromptingVarValue(const DSPromptingVarValue& other) : CZAssociationItem(other) {
        copyValuesFrom(other);
    }
    DSPromptingVarValue& operator=(const DSPromptingVarValue&) = delete;

    RDPromptingVarFieldDefinition* getParameterField() const noexcept;
    // Sets the field, which decides whether the set holds ranges. Drops single values if the field now wants
    // ranges, and all values if its type differs.
    void setParameterField(RDPromptingVarFieldDefinition* field);
    // The key is the number of the parameter.
    bool matchesKey(WordParam key) const override;
    // The type of the values.
    ValueType valueType() const noexcept { return type_; }
    bool holdsRanges() const noexcept { return holdsRanges_; }
    // Whether the parameter was answered, even if only with a null.
    bool isGiven() const noexcept { return given_; }
    void setGiven(bool given) noexcept { given_ = given; }
    // Whether the values are from an earlier run or from a file, and weren't given for the next run.
    bool isOfFormerRun() const noexcept { return isOfFormerRun_; }
    void noteRun() noexcept { isOfFormerRun_ = true; }
    // Drops the values, and prevents runs until new ones are given, even if no user is asked for them.
    void withdraw();
    bool isWithdrawn() const noexcept { return isWithdrawn_ && !given_; }

    // --- Changing the values.
    // Values are raw values of the field's type; a null pointer gives a null. If the field allows only one
    // value, a new one replaces it. In a set of ranges, a single value becomes the range from itself to
    // itself.
    void setSingleValue(const void* value);
    void addValue(const void* value);
    // Returns notSupported for a set of single values.
    ErrorNumber addRange(const void* lower, const void* upper, BYTE flags);
    void clearValues();
    // Copies the values and the field to which they belong.
    void copyValuesFrom(const DSPromptingVarValue& source);

    // --- Reading the values. Null past the end. Each range counts as two values, the lower one first.
    std::size_t getValueCount() const noexcept { return values().size(); }
    const void* getValueDataAt(std::size_t index) const noexcept;
    // Returns null for a set of ranges.
    const void* getDiscreteValueData(std::size_t index) const noexcept;
    std::size_t getRangeCount() const noexcept { return holdsRanges_ ? values().size() / 2 : 0; }
    Range getRangeAt(std::size_t index) const noexcept;
    // Whether exactly this range was added. A single value counts as the range from itself to itself.
    bool hasRange(const Range& range);
    const std::vector<BYTE>& rangeFlags() const noexcept { return contents_->rangeFlags; }
    // Returns a number that identifies the values. Only unchanged copies and sets without values can have the
    // same number.
    std::uint64_t version() const noexcept { return contents_->version; }

    // Whether a null was chosen.
    bool isEmptyButSet() const;
    // Whether the report still uses the parameter. With `requireValues`, also requires values or a chosen
    // null.
    bool isCurrent(bool requireValues) const;
    // Whether the values are identical. Upper and lower case differ, because reports may show the texts.
    bool hasEqualValues(const DSPromptingVarValue& other) const;

    // --- Files. A set without a field can't be saved, unless `resolveParameterField` is still to find it.
    // Passwords aren't saved: their sets are loaded as unanswered.
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerInterface& fields);
    // Loads values before the report's fields exist. `resolveParameterField` finds their field later.
    ErrorNumber loadUnresolved(TslvStream& stream);
    ErrorNumber resolveParameterField(const RDFieldManagerInterface& fields);
    ErrorNumber loadArchive(CArchive& archive) override;
    // `value` becomes null if the archive has none.
    static ErrorNumber readFromArchive(CArchive& archive, std::unique_ptr<DSPromptingVarValue>& value);

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

private:
    struct Stored;
    struct Contents {
        std::vector<ValueCopy> values;
        std::vector<BYTE> rangeFlags;
        std::uint64_t version = 0;
    };

    const std::vector<ValueCopy>& values() const noexcept { return contents_->values; }
    // Returns the contents for a change, after copying them if other sets share them.
    Contents& changeContents();
    bool fitsOptions() const;
    void makeRoomForAnother();
    Stored describe() const;
    ErrorNumber restore(const Stored& stored, const RDFieldManagerInterface& fields);

    FieldReference field_{FieldClaim::hold, this};
    ValueType type_ = ValueType::none;
    // Never null. Copies share the contents until one of them is changed, because each subreport that is
    // linked to a parameter has a copy of its values, and there may be thousands.
    std::shared_ptr<Contents> contents_ = std::make_shared<Contents>();
    // The ranges that `hasRange` has seen so far, so that it stays fast when hosts add thousands one by one.
    std::unordered_set<std::string> knownRanges_;
    bool holdsRanges_ = false;
    bool given_ = false;
    bool isOfFormerRun_ = false;
    bool isWithdrawn_ = false;
    std::shared_ptr<const Stored> pending_;
};

}  // namespace varnock
