// Saving and loading of variable values: as records, and from the archives of the oldest files.
#include <algorithm>

#include "formula/value_parts.h"
#include "formula/variables/variable_set.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

namespace {

constexpr WORD noStoredPlace = 0xFFFF;
constexpr RecordKind setRecord{.tag = 55, .version = 0x0701};
constexpr WORD setEnd = 56;
constexpr RecordKind valueRecord{.tag = 57};
constexpr RecordKind newestValueRecord{.tag = 57, .version = 0x0701};
constexpr RecordKind stateRecord{.tag = 58, .version = 0x0701};

// Returns the size that is stored with a value. Strings count as 4 bytes each, and ranges have a byte of
// flags.
WORD storedValueSize(FLType::Code type, std::size_t scalars) {
    constexpr BYTE widths[] = {8, 8, 2, 4, 4, 8, 4};
    const std::size_t width = widths[FLType::baseOf(type) - FLType::number];
    return static_cast<WORD>(scalars * width + (FLType::isRangeType(type) ? scalars / 2 : 0));
}

// Reads or writes a scalar, which has the same form in records and archives.
template <class Fields>
void moveScalar(Fields& fields, FLType::Code type, FLValue& value) {
    double number = value.isNumeric() ? value.engineNumber() : 0;
    bool truth = value.kind() == FLValueKind::boolean && value.truth();
    LONG day = value.day();
    LONG seconds = value.seconds();
    CString text = value.kind() == FLValueKind::string ? value.text() : CString();
    switch (type) {
        case FLType::number:
        case FLType::currency:
            fields.float64(number);
            value = type == FLType::number ? FLValue::number(number) : FLValue::currency(number);
            break;
        case FLType::boolean:
            fields.int16(truth);
            value = FLValue::boolean(truth);
            break;
        case FLType::date:
            fields.int32(day);
            value = FLValue::date(day);
            break;
        case FLType::time:
            fields.int32(seconds);
            value = FLValue::time(seconds);
            break;
        case FLType::dateTime:
            fields.int32(day);
            fields.int32(seconds);
            value = FLValue::dateTime(day, seconds);
            break;
        default:
            fields.string(text);
            value = FLValue::string(text);
            break;
    }
}

template <class Fields>
FLValueParts readScalars(Fields& fields, FLType::Code type, WORD elementCount) {
    FLValueParts parts;
    const FLType::Code base = FLType::baseOf(type);
    const std::size_t count = (FLType::isArray(type) ? elementCount : 1) * scalarsEach(type);
    for (std::size_t i = 0; i < count && !fields.error(); ++i)
        moveScalar(fields, base, parts.scalars.emplace_back());
    return parts;
}

bool hasValues(FLType::Code type) {
    return FLType::isScalar(FLType::baseOf(type));
}

void saveValue(RecordFields& record, const FLFormulaVariableValue& holder) {
    const FLType::Code type = holder.variable->type();
    FLValueParts parts = hasValues(type) ? takeApart(holder.value) : FLValueParts();
    WORD index = holder.variable->getIndex(true);
    WORD size = parts.scalars.empty() ? WORD{0} : storedValueSize(type, parts.scalars.size());
    WORD count =
        FLType::isArray(type) ? static_cast<WORD>(parts.scalars.size() / scalarsEach(type)) : WORD{0};
    record.int16(index);
    record.int16(size);
    record.int16(count);
    for (FLValue& scalar : parts.scalars) moveScalar(record, FLType::baseOf(type), scalar);
    for (BYTE& flags : parts.rangeFlags) record.int8(flags);
}

using Variables = std::vector<FLFormulaVariable*>;

// Loads a value, and ignores it if the report no longer has its variable.
void loadValue(RecordFields& record, const Variables& variables, FLFormulaVariableValue& holder) {
    WORD index = noStoredPlace;
    WORD size = 0;
    WORD count = 0;
    record.int16(index);
    record.int16(size);
    record.int16(count);
    holder.variable = record.error() || index >= variables.size() ? nullptr : variables[index];
    if (!holder.variable || size == 0 || !hasValues(holder.variable->type())) return;
    const FLType::Code type = holder.variable->type();
    FLValueParts parts = readScalars(record, type, count);
    record.whileBytesRemain();
    parts.rangeFlags.assign(FLType::isRangeType(type) ? parts.scalars.size() / 2 : 0, rangeFlag::closed);
    for (BYTE& flags : parts.rangeFlags) record.int8(flags);
    if (!record.error()) record.fail(putTogether(type, std::move(parts), holder.value));
}

void loadValue(ArchiveFields& fields, const Variables& variables, FLFormulaVariableValue& holder) {
    WORD index = noStoredPlace;
    WORD size = 0;
    WORD count = 0;
    fields.version();
    fields.int16(index);
    fields.int16(size);
    fields.int16(count);
    if (fields.error()) return;
    holder.variable = index < variables.size() ? variables[index] : nullptr;
    if (size == 0) return;
    // Fails if the variable is unknown, because only its type tells where the value ends.
    if (!holder.variable || !hasValues(holder.variable->type())) return fields.fail(errors::wrongVersion);
    FLValueParts parts = readScalars(fields, holder.variable->type(), count);
    if (!fields.error()) fields.fail(putTogether(holder.variable->type(), std::move(parts), holder.value));
}

// Reads a list from an archive, and calls `element` for each element that isn't missing. Each has a class
// number in front of it, which is always 1.
template <class Element>
void loadList(ArchiveFields& fields, Element&& element) {
    WORD count = 0;
    fields.int16(count);
    for (; count > 0 && !fields.error(); --count) {
        bool isMissing = false;
        WORD kind = 1;
        fields.int16(isMissing);
        if (isMissing) continue;
        fields.int16(kind);
        if (kind != 1) fields.fail(errors::wrongVersion);
        if (!fields.error()) element();
    }
}

}  // namespace

ErrorNumber FLLibraryState::save(TslvStream& stream) const {
    return saveRecord(stream, stateRecord, [this](RecordFields& record) {
        CString name = library;
        auto size = static_cast<DWORD>(state.size());
        record.string(name);
        record.int32(size);
        record.raw(const_cast<BYTE*>(state.data()), size);
    });
}

ErrorNumber FLLibraryState::load(TslvStream& stream) {
    return loadRecord(stream, stateRecord, [this](RecordFields& record) {
        DWORD size = 0;
        record.string(library);
        record.int32(size);
        record.check(size <= record.stream().remainingInRecord());
        if (record.error()) return;
        state.resize(size);
        record.raw(state.data(), size);
    });
}

ErrorNumber FLLibraryState::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    DWORD size = 0;
    fields.version();
    fields.string(library);
    fields.int32(size);
    state.clear();
    for (; size > 0 && !fields.error(); --size) fields.int8(state.emplace_back());
    return fields.error();
}

// Returns the values to save, in the order of the report's variables. Only a main report saves the values of
// shared variables, which belong to it.
std::vector<const FLFormulaVariableValue*> FLFormulaVariableSet::storedValues() const {
    const bool isMainReport = !parent_ || !parent_();
    std::vector<std::pair<WORD, const FLFormulaVariableValue*>> places;
    for (const auto& [variable, holder] : values_) {
        const FLScope scope = variable->scope();
        if (scope == FLScope::global || (scope == FLScope::shared && isMainReport))
            places.emplace_back(variable->getIndex(true), holder.get());
    }
    std::ranges::sort(places);
    std::vector<const FLFormulaVariableValue*> stored;
    for (const auto& [place, holder] : places) stored.push_back(holder);
    return stored;
}

ErrorNumber FLFormulaVariableSet::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        const std::vector<const FLFormulaVariableValue*> stored = storedValues();
        auto holders = static_cast<WORD>(stored.size());
        auto states = static_cast<WORD>(libraryStates_.size());
        Mode mode = mode_;
        bool valuesAreValid = true;
        record.record(setRecord, [&](RecordFields& inner) {
            inner.packed15(mode);
            inner.int16(holders);
            inner.int16(states);
            inner.int16(valuesAreValid);
        });
        for (const FLFormulaVariableValue* holder : stored) {
            record.record(valueRecord, [&](RecordFields& inner) { saveValue(inner, *holder); });
        }
        for (const auto& state : libraryStates_) record.object(*state);
        record.mark(setEnd);
    });
}

ErrorNumber FLFormulaVariableSet::load(TslvStream& stream, FLFormulaVariableManager& manager,
                                       bool& mustRecompute) {
    using UseClass = FLFormulaVariable::UseClass;
    mustRecompute = false;
    clear();
    return loadFields(stream, [&](RecordFields& record) {
        WORD holders = 0;
        WORD states = 0;
        bool valuesAreValid = false;
        record.record(setRecord, [&](RecordFields& inner) {
            inner.packed15(mode_);
            inner.int16(holders);
            inner.int16(states);
            inner.whileBytesRemain();
            inner.int16(valuesAreValid);
        });
        // Skips the values of older files if the report has local variables: those files numbered local
        // variables as well, so the values can't be matched to variables.
        const Variables variables = manager.nonLocalVariables();
        if (!valuesAreValid && !variables.empty() && manager.count(false) > variables.size()) {
            for (const FLFormulaVariable* variable : variables) {
                const bool isEarly = variable->useCount(UseClass::beforeReading) > 0 ||
                                     variable->useCount(UseClass::whileReading) > 0;
                mustRecompute = mustRecompute || (isEarly && variable->useCount(UseClass::whilePrinting) > 0);
            }
            return record.mark(setEnd);
        }
        for (; holders > 0 && !record.error(); --holders) {
            CountedPtr<FLFormulaVariableValue> holder(new FLFormulaVariableValue);
            record.record(newestValueRecord,
                          [&](RecordFields& inner) { loadValue(inner, variables, *holder); });
            if (holder->variable && !findValue(*holder->variable)) adopt(holder);
        }
        for (; states > 0 && !record.error(); --states) {
            CountedPtr<FLLibraryState> state(new FLLibraryState);
            record.object(*state);
            if (!record.error()) libraryStates_.push_back(std::move(state));
        }
        record.mark(setEnd);
    });
}

ErrorNumber FLFormulaVariableSet::loadArchiveValues(CArchive& archive, FLFormulaVariableManager& manager) {
    constexpr WORD withStates = 0x0501;
    ArchiveFields fields(archive);
    const WORD version = fields.version(withStates);
    fields.int16(mode_);
    const Variables variables = manager.nonLocalVariables();
    loadList(fields, [&] {
        CountedPtr<FLFormulaVariableValue> holder(new FLFormulaVariableValue);
        loadValue(fields, variables, *holder);
        if (holder->variable && !findValue(*holder->variable)) adopt(holder);
    });
    if (version == withStates) {
        loadList(fields, [&] {
            CountedPtr<FLLibraryState> state(new FLLibraryState);
            fields.part(*state);
            if (!fields.error()) libraryStates_.push_back(std::move(state));
        });
    }
    return fields.error();
}

ErrorNumber FLFormulaVariableSet::createFromArchive(CArchive& archive, FLFormulaVariableManager& manager,
                                                    CountedPtr<FLFormulaVariableSet>& set) {
    set.reset();
    ArchiveFields fields(archive);
    bool isMissing = false;
    WORD kind = 1;
    fields.int16(isMissing);
    if (fields.error() || isMissing) return fields.error();
    fields.int16(kind);
    if (!fields.error() && kind != 1) return errors::invalidRecord;
    if (fields.error()) return fields.error();
    CountedPtr<FLFormulaVariableSet> made(new FLFormulaVariableSet);
    if (ErrorNumber error = made->loadArchiveValues(archive, manager)) return error;
    set = std::move(made);
    return errors::none;
}

}  // namespace varnock
