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

// Single values, or ranges with the flags of formula/value.h. They stay while the field's options allow them.
// A change of its type leaves the set without values, and the field's end without the field, too.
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
    // The field decides whether the set holds ranges. Single values go when it does from now on.
    void setParameterField(RDPromptingVarFieldDefinition* field);
    // The key is the number of the parameter.
    bool matchesKey(WordParam key) const override;
    // That of the values.
    ValueType valueType() const noexcept { return type_; }
    bool holdsRanges() const noexcept { return holdsRanges_; }
    // Somebody has answered, if only with a null.
    bool isGiven() const noexcept { return given_; }
    void setGiven(bool given) noexcept { given_ = given; }
    // A run or a file has had them: they weren't given for the next run.
    bool isOfFormerRun() const noexcept { return isOfFormerRun_; }
    void noteRun() noexcept { isOfFormerRun_ = true; }
    // No run goes on until others are given, whether or not anybody is asked.
    void withdraw();
    bool isWithdrawn() const noexcept { return isWithdrawn_ && !given_; }

    // --- Raw values of the field's type; each replaces the others where the field allows only one. None
    // gives a null. In a set of ranges, a single value is the range from itself to itself.
    void setSingleValue(const void* value);
    void addValue(const void* value);
    // notSupported for a set of single values.
    ErrorNumber addRange(const void* lower, const void* upper, BYTE flags);
    void clearValues();
    // Takes over the field, too.
    void copyValuesFrom(const DSPromptingVarValue& source);

    // --- None beyond the end. Each range counts as two values, the lower one first.
    std::size_t getValueCount() const noexcept { return values().size(); }
    const void* getValueDataAt(std::size_t index) const noexcept;
    // None for a set of ranges.
    const void* getDiscreteValueData(std::size_t index) const noexcept;
    std::size_t getRangeCount() const noexcept { return holdsRanges_ ? values().size() / 2 : 0; }
    Range getRangeAt(std::size_t index) const noexcept;
    // Whether just this range was added; a single value is one from itself to itself.
    bool hasRange(const Range& range);
    const std::vector<BYTE>& rangeFlags() const noexcept { return contents_->rangeFlags; }
    // Another number for other values: only copies ever share one.
    std::uint64_t version() const noexcept { return contents_->version; }

    // A null was chosen.
    bool isEmptyButSet() const;
    // The report still needs the field.
    bool isCurrent(bool requireValues) const;
    // Character by character, since reports show their parameters.
    bool hasEqualValues(const DSPromptingVarValue& other) const;

    // --- A set without a field can't be saved, unless it waits for one. Passwords stay out of files: their
    // sets come back as if nobody had answered.
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerInterface& fields);
    // Where the fields aren't there yet: the values wait for `resolveParameterField`.
    ErrorNumber loadUnresolved(TslvStream& stream);
    ErrorNumber resolveParameterField(const RDFieldManagerInterface& fields);
    ErrorNumber loadArchive(CArchive& archive) override;
    // None where the archive has none.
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
    // From now on the set's own.
    Contents& changeContents();
    bool fitsOptions() const;
    void makeRoomForAnother();
    Stored describe() const;
    ErrorNumber take(const Stored& stored, const RDFieldManagerInterface& fields);

    FieldReference field_{FieldClaim::hold, this};
    ValueType type_ = ValueType::none;
    // Never none. Each subreport that is linked to a parameter has a copy of its values, maybe thousands:
    // copies share them until one is changed.
    std::shared_ptr<Contents> contents_ = std::make_shared<Contents>();
    // The first ranges, as far as `hasRange` was asked for them: hosts add thousands one by one.
    std::unordered_set<std::string> knownRanges_;
    bool holdsRanges_ = false;
    bool given_ = false;
    bool isOfFormerRun_ = false;
    bool isWithdrawn_ = false;
    std::shared_ptr<const Stored> pending_;
};

}  // namespace varnock
