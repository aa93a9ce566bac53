// Parameters in report files.
#include "fields/definitions/field_records.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

constexpr RecordKind writtenRecord{.tag = 122, .version = 0x0701, .width = LengthWidth::four};
constexpr RecordKind readRecord{.tag = 122, .version = 0x0900, .width = LengthWidth::four};
constexpr ErrorNumber parameterFileError{28933};

// Reads or writes the limits of dates and times, which have the same order in records and in the archives of
// the oldest files.
template <class Fields>
void momentFields(Fields& fields, ParameterOptions& options) {
    fields.int32(options.minimumDate);
    fields.int32(options.maximumDate);
    fields.int32(options.minimumTime);
    fields.int32(options.maximumTime);
    fields.int32(options.minimumDateTime.day);
    fields.int32(options.minimumDateTime.seconds);
    fields.int32(options.maximumDateTime.day);
    fields.int32(options.maximumDateTime.seconds);
}

ErrorNumber withCause(ErrorNumber cause) {
    return cause ? setError(parameterFileError, cause) : cause;
}

}  // namespace

void RDPromptingVarFieldDefinition::defaultValueFields(RecordFields& record) {
    ValueType type = valueType();
    record.packed15(type);
    // Reads or writes only the values: their descriptions come at the end of the record.
    std::vector<ValueCopy> values;
    for (const ParameterValue& value : defaultValues_) {
        if (!value.isOfRun) values.push_back(value.value);
    }
    const bool wideLengths = record.version() > TslvStream::reportVersion;
    record.list16(values, [&](ValueCopy& value) { value.fields(record, type, wideLengths); });
    if (!record.loading()) return;
    defaultValues_.clear();
    // Empties values of another type, because the parameter would read past their ends.
    for (ValueCopy& value : values) {
        defaultValues_.push_back({type == valueType() ? std::move(value) : ValueCopy(), {}});
    }
}

void RDPromptingVarFieldDefinition::laterFields(RecordFields& record) {
    record.whileBytesRemain();
    momentFields(record, options_);
    record.packed15(options_.parameterType);
    record.int16(options_.allowNull);
    record.int16(options_.disallowEditing);
    record.int16(options_.allowMultipleValues);
    record.int16(options_.discreteValues);
    record.int16(options_.rangeValues);
    record.int16(options_.placeInGroup);
    record.int16(options_.groupNumber);
    record.int16(options_.exclusiveGroup);
    record.string(sourceParameterName_);
    record.int16(options_.discreteAndRangeValues);
    record.packed15(options_.serverTypeCode);
    record.int16(options_.showDescriptionOnly);
    record.packed15(options_.picklistSortMethod);
    record.int16(options_.sortOnDescription);
    for (ParameterValue& value : defaultValues_) {
        if (!value.isOfRun) record.string(value.description);
    }
}

void RDPromptingVarFieldDefinition::ownFields(RecordFields& record, PendingFieldReferences& references) {
    WORD number = parameterNumber_;
    record.int16(number);
    if (record.loading() && !record.error()) takeParameterNumber(number);
    record.string(options_.promptText);
    record.int16(options_.madeForLink);
    fieldReference(record, browsedColumn(), references);
    defaultValueFields(record);
    record.int16(options_.rangeLimitEnabled);
    record.float64(options_.maximum);
    record.float64(options_.minimum);
    record.string(options_.editMask);
    if (record.loading()) sourceParameterName_ = storedName();
    laterFields(record);
    if (record.loading()) putReadOptionsInOrder();
}

// Corrects options that were read: older files don't set all of them, and some combinations have no meaning.
void RDPromptingVarFieldDefinition::putReadOptionsInOrder() {
    std::erase_if(defaultValues_, [](const ParameterValue& value) { return !value.value; });
    if (valueType() == ValueType::boolean) options_.minimum = options_.maximum = 0;
    if (options_.parameterType == QVParameterFieldType::query)
        options_.parameterType = QVParameterFieldType::storedProcedure;
    const bool isPassword = isPasswordMask(options_.editMask);
    if (options_.parameterType == QVParameterFieldType::report) {
        options_.allowNull = true;
        if (isPassword && options_.editMask != u"*") options_.editMask = u"Password";
    } else if (isPassword) {
        options_.editMask.clear();
    }
    setDiscreteOrRangeKind(options_.discreteValues, options_.rangeValues, options_.discreteAndRangeValues);
}

ErrorNumber RDPromptingVarFieldDefinition::save(TslvStream& stream) const {
    auto& self = const_cast<RDPromptingVarFieldDefinition&>(*this);
    bool isOwnPart = false;
    PendingFieldReferences none;
    const ErrorNumber error = saveRecord(stream, writtenRecord, [&](RecordFields& record) {
        rootRecord(record, self);
        isOwnPart = !record.error();
        self.ownFields(record, none);
    });
    return isOwnPart ? withCause(error) : error;
}

ErrorNumber RDPromptingVarFieldDefinition::load(TslvStream& stream) {
    bool isOwnPart = false;
    PendingFieldReferences references;
    const ErrorNumber error = loadRecord(stream, readRecord, [&](RecordFields& record) {
        rootRecord(record, *this);
        isOwnPart = !record.error();
        if (isOwnPart) ownFields(record, references);
    });
    if (error) return isOwnPart ? withCause(error) : error;
    return owner() ? owner()->resolveReferences(*this, std::move(references)) : errors::none;
}

ErrorNumber RDPromptingVarFieldDefinition::resolveFieldReferences(const PendingFieldReferences& references) {
    RDFieldDefinition* browsed = nullptr;
    if (references.size() > 0) {
        if (ErrorNumber error = references[0].resolve(*owner(), browsed)) return error;
    }
    if (browsed) setBrowseFieldName(browsed->getName());
    return errors::none;
}

ErrorNumber RDPromptingVarFieldDefinition::loadArchive(CArchive& archive) {
    constexpr WORD severalDefaults = 0x0501;
    constexpr WORD editing = 0x0502;
    constexpr WORD moments = 0x0503;
    constexpr WORD optionsBeside = 0x0601;

    if (ErrorNumber error = RDFieldDefinition::loadArchive(archive)) return error;
    ArchiveFields fields(archive);
    WORD version = 0;
    fields.int16(version);
    if (fields.error()) return withCause(fields.error());
    if (version < ArchiveFields::firstVersion || version > moments) return errors::wrongVersion;

    WORD number = 0;
    fields.int16(number);
    fields.string(options_.promptText);
    fields.int16(options_.madeForLink);
    RDFieldDefinition* browsed = nullptr;
    fields.reference(browsed);
    if (browsed) setBrowseFieldName(browsed->getName());
    ValueType type = ValueType::none;
    fields.int16(type);
    WORD count = 1;
    if (version >= severalDefaults) fields.int16(count);
    for (; count > 0 && !fields.error(); --count) {
        ValueCopy value;
        fields.custom([&](CArchive& inner) { return value.loadArchive(inner, type); });
        if (value && type == valueType()) defaultValues_.push_back({std::move(value), {}});
    }
    if (version >= editing) fields.int16(options_.disallowEditing);
    fields.side(optionsBeside, [&](ArchiveFields& more) {
        more.int16(options_.rangeLimitEnabled);
        more.float64(options_.maximum);
        more.float64(options_.minimum);
        more.string(options_.editMask);
        if (version < moments) return;
        momentFields(more, options_);
        more.int16(options_.parameterType);
        more.int16(options_.allowNull);
    });
    if (fields.error()) return withCause(fields.error());
    takeParameterNumber(number);
    sourceParameterName_ = storedName();
    putReadOptionsInOrder();
    return errors::none;
}

ErrorNumber RDPromptingVarFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveDescription(stream, 607, *this);
}

}  // namespace varnock
