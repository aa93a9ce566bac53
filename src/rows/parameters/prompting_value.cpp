#include "rows/parameters/prompting_value.h"

#include <algorithm>
#include <atomic>

#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "formula/value.h"
#include "foundation/records/record_fields.h"
#include "rows/values/archived_fields.h"
#include "rows/values/copy_of_value.h"
#include "rows/values/field_values.h"

namespace varnock {

VARNOCK_CLASS_RECORD(DSPromptingVarValue, CZAssociationItem)

namespace {

constexpr WORD oneValueVersion = 0x0700;
constexpr RecordKind valueSetRecord{.tag = 49, .version = 0x0702, .width = LengthWidth::four};
constexpr ErrorNumber valueSetUnreadable{29750};

}  // namespace

// The values as files store them.
struct DSPromptingVarValue::Stored {
    DWORD parameterNumber = 0;
    ValueType type = ValueType::none;
    bool holdsRanges = false;
    std::vector<ValueCopy> values;
    std::vector<BYTE> rangeFlags;
    bool given = true;

    void fields(RecordFields& record) {
        record.int32(parameterNumber);
        record.packed15(type);
        const auto value = [&](ValueCopy& each) {
            each.fields(record, type, record.version() >= valueSetRecord.version);
        };
        if (record.version() <= oneValueVersion) return value(values.emplace_back());
        record.int16(holdsRanges);
        record.list16(values, value);
        record.list16(rangeFlags, [&](BYTE& flags) { record.int8(flags); });
        record.whileBytesRemain();
        record.spare16();
        record.int16(given);
    }

    void archiveFields(ArchiveFields& archive) {
        const WORD version = archive.version(0x0501);
        archive.int16(parameterNumber);
        archive.int16(type);
        WORD count = 1;
        if (version > ArchiveFields::firstVersion) {
            archive.int16(holdsRanges);
            archive.int16(count);
        }
        for (; count > 0 && !archive.error(); --count) {
            archive.custom([&](CArchive& from) { return values.emplace_back().loadArchive(from, type); });
        }
        if (version > ArchiveFields::firstVersion) archive.int16(count);
        for (; count > 0 && !archive.error(); --count) archive.int8(rangeFlags.emplace_back());
    }
};

DSPromptingVarValue::DSPromptingVarValue(RDPromptingVarFieldDefinition* field, const void* value)
    : DSPromptingVarValue(field) {
    setSingleValue(value);
}

RDPromptingVarFieldDefinition* DSPromptingVarValue::getParameterField() const noexcept {
    return static_cast<RDPromptingVarFieldDefinition*>(field_.get());
}

void DSPromptingVarValue::setParameterField(RDPromptingVarFieldDefinition* field) {
    field_.set(field);
    if (!field) return;
    if ((field->allowsRangeValues() && !holdsRanges_) || field->valueType() != type_) clearValues();
    type_ = field->valueType();
    holdsRanges_ = field->allowsRangeValues();
    if (!holdsRanges_ && !rangeFlags().empty()) changeContents().rangeFlags.clear();
    knownRanges_.clear();
    pending_.reset();
}

bool DSPromptingVarValue::matchesKey(WordParam key) const {
    return field_ && getParameterField()->parameterNumber() == key;
}

void DSPromptingVarValue::update(CZObject* sender, DWORD hint1, WordParam) {
    if (sender != field_.get()) return;
    const bool isEnd = hint1 == hint::deleted;
    if (!isEnd && hint1 != hint::valueTypeChanged && hint1 != hint::parameterOptionsChanged) return;
    if (hint1 == hint::parameterOptionsChanged && fitsOptions()) return;
    clearValues();
    if (isEnd)
        field_.set(nullptr);
    else
        setParameterField(getParameterField());
}

bool DSPromptingVarValue::fitsOptions() const {
    const std::size_t count = holdsRanges_ ? getRangeCount() : values().size();
    const RDPromptingVarFieldDefinition& field = *getParameterField();
    return (count <= 1 || field.allowsMultipleValues()) && holdsRanges_ == field.allowsRangeValues();
}

// --- Changing the values

DSPromptingVarValue::Contents& DSPromptingVarValue::changeContents() {
    static std::atomic<std::uint64_t> latest = 0;
    if (contents_.use_count() > 1) contents_ = std::make_shared<Contents>(*contents_);
    contents_->version = ++latest;
    return *contents_;
}

void DSPromptingVarValue::makeRoomForAnother() {
    if (!field_ || !field_->allowsMultipleValues()) clearValues();
    given_ = true;
    isOfFormerRun_ = isWithdrawn_ = false;
}

void DSPromptingVarValue::withdraw() {
    clearValues();
    isWithdrawn_ = true;
}

void DSPromptingVarValue::setSingleValue(const void* value) {
    // Keeps the old values alive, because `value` may point into them.
    const auto old = contents_;
    clearValues();
    addValue(value);
}

void DSPromptingVarValue::addValue(const void* value) {
    const ValueCopy added = copyOfValue(type_, value);
    makeRoomForAnother();
    if (!added) return;
    Contents& contents = changeContents();
    contents.values.insert(contents.values.end(), holdsRanges_ ? 2 : 1, added);
    if (holdsRanges_) contents.rangeFlags.push_back(rangeFlag::closed);
}

ErrorNumber DSPromptingVarValue::addRange(const void* lower, const void* upper, BYTE flags) {
    if (!holdsRanges_) return errors::notSupported;
    const ValueCopy first = copyOfValue(type_, lower), last = copyOfValue(type_, upper);
    makeRoomForAnother();
    Contents& contents = changeContents();
    contents.values.insert(contents.values.end(), {first, last});
    contents.rangeFlags.push_back(flags);
    return errors::none;
}

void DSPromptingVarValue::clearValues() {
    contents_ = std::make_shared<Contents>();
    knownRanges_.clear();
    given_ = false;
}

void DSPromptingVarValue::copyValuesFrom(const DSPromptingVarValue& source) {
    if (&source == this) return;
    field_.set(source.field_.get());
    type_ = source.type_;
    contents_ = source.contents_;
    knownRanges_.clear();
    holdsRanges_ = source.holdsRanges_;
    given_ = source.given_;
    isOfFormerRun_ = source.isOfFormerRun_;
    isWithdrawn_ = source.isWithdrawn_;
    pending_ = source.pending_;
}

// --- Reading the values

const void* DSPromptingVarValue::getValueDataAt(std::size_t index) const noexcept {
    return index < values().size() ? values()[index].get() : nullptr;
}

const void* DSPromptingVarValue::getDiscreteValueData(std::size_t index) const noexcept {
    return holdsRanges_ ? nullptr : getValueDataAt(index);
}

DSPromptingVarValue::Range DSPromptingVarValue::getRangeAt(std::size_t index) const noexcept {
    if (index >= getRangeCount()) return {};
    return {getValueDataAt(2 * index), getValueDataAt(2 * index + 1), rangeFlags()[index]};
}

bool DSPromptingVarValue::hasRange(const Range& range) {
    const auto keyOf = [this](const Range& one) {
        std::string key(1, static_cast<char>(one.flags));
        for (const void* end : {one.lower, one.upper}) {
            if (end) key.append(static_cast<const char*>(end), sizeOfValue(type_, end));
        }
        return key;
    };
    const std::size_t count = holdsRanges_ ? getRangeCount() : values().size();
    for (std::size_t i = knownRanges_.size(); i < count; ++i) {
        const void* single = getDiscreteValueData(i);
        knownRanges_.insert(keyOf(holdsRanges_ ? getRangeAt(i) : Range{single, single, rangeFlag::closed}));
    }
    return knownRanges_.contains(keyOf(range));
}

bool DSPromptingVarValue::isEmptyButSet() const {
    return field_ && getParameterField()->options().allowNull && values().empty() && given_;
}

bool DSPromptingVarValue::isCurrent(bool requireValues) const {
    const RDPromptingVarFieldDefinition* field = getParameterField();
    if (!field) return false;
    if (field->useCount() == 0 && field->options().parameterType != QVParameterFieldType::storedProcedure)
        return false;
    return !requireValues || !values().empty() || isEmptyButSet();
}

bool DSPromptingVarValue::hasEqualValues(const DSPromptingVarValue& other) const {
    const auto have = [](const Contents& own, const Contents& others) {
        return &own == &others || (own.rangeFlags == others.rangeFlags && own.values == others.values);
    };
    return holdsRanges_ == other.holdsRanges_ && given_ == other.given_ && have(*contents_, *other.contents_);
}

// --- Files

DSPromptingVarValue::Stored DSPromptingVarValue::describe() const {
    if (pending_) return *pending_;
    const RDPromptingVarFieldDefinition& field = *getParameterField();
    if (field.isSecret()) return {field.parameterNumber(), type_, holdsRanges_, {}, {}, false};
    // Stores withdrawn values (see `withdraw`) as range flags without a range, which `restore` recognizes.
    if (isWithdrawn()) return {field.parameterNumber(), type_, true, {}, {rangeFlag::closed}, false};
    // Replaces memos by nulls, because files don't store them.
    std::vector<ValueCopy> stored = isMemoType(type_) ? std::vector<ValueCopy>(values().size()) : values();
    return {field.parameterNumber(), type_, holdsRanges_, std::move(stored), rangeFlags(), given_};
}

ErrorNumber DSPromptingVarValue::restore(const Stored& stored, const RDFieldManagerInterface& fields) {
    RDPromptingVarFieldDefinition* field =
        fields.getParameterFieldByNumber(static_cast<WORD>(stored.parameterNumber));
    if (!field) return errors::wrongVersion;
    setParameterField(field);
    clearValues();
    // Ignores values whose type or form no longer fits the field, so that new ones must be given.
    if (stored.type != type_) return errors::none;
    if (!stored.holdsRanges) {
        Contents& contents = changeContents();
        for (const ValueCopy& value : stored.values) {
            if (value) contents.values.insert(contents.values.end(), holdsRanges_ ? 2 : 1, value);
        }
        contents.rangeFlags.assign(getRangeCount(), rangeFlag::closed);
    } else if (holdsRanges_ && stored.values.size() == 2 * stored.rangeFlags.size()) {
        Contents& contents = changeContents();
        contents.values = stored.values;
        contents.rangeFlags = stored.rangeFlags;
    } else {
        if (stored.values.empty()) withdraw();
        return errors::none;
    }
    given_ = stored.given;
    isOfFormerRun_ = true;
    return errors::none;
}

ErrorNumber DSPromptingVarValue::save(TslvStream& stream) const {
    return field_ || pending_ ? saveRecord(stream, valueSetRecord, describe()) : errors::notSupported;
}

ErrorNumber DSPromptingVarValue::load(TslvStream& stream, const RDFieldManagerInterface& fields) {
    Stored stored;
    if (ErrorNumber error = loadRecord(stream, valueSetRecord, stored)) return error;
    return restore(stored, fields);
}

ErrorNumber DSPromptingVarValue::loadUnresolved(TslvStream& stream) {
    auto stored = std::make_shared<Stored>();
    if (ErrorNumber error = loadRecord(stream, valueSetRecord, *stored)) return error;
    field_.set(nullptr);
    clearValues();
    pending_ = std::move(stored);
    return errors::none;
}

ErrorNumber DSPromptingVarValue::resolveParameterField(const RDFieldManagerInterface& fields) {
    const std::shared_ptr<const Stored> stored = pending_;
    return stored ? restore(*stored, fields) : errors::none;
}

ErrorNumber DSPromptingVarValue::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    Stored stored;
    stored.archiveFields(fields);
    if (fields.error() == errors::wrongVersion) return fields.error();
    // Looks for the parameter's field only if there are values. Without any, it may be missing.
    const RDFieldManager* manager = fieldManagerOf(archive);
    if (!fields.error() && !stored.values.empty())
        fields.fail(manager ? restore(stored, *manager) : errors::notSupported);
    if (fields.error()) return setError(valueSetUnreadable, fields.error());
    if (stored.values.empty()) given_ = true;
    return errors::none;
}

ErrorNumber DSPromptingVarValue::readFromArchive(CArchive& archive,
                                                 std::unique_ptr<DSPromptingVarValue>& value) {
    return readArchivedObject(archive, value);
}

}  // namespace varnock
