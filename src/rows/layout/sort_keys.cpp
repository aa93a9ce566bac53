#include "rows/layout/sort_keys.h"

#include <algorithm>

#include "fields/definitions/field_definition.h"
#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"
#include "rows/buffers/group_names.h"

namespace varnock {

namespace {

constexpr WORD narrowKeyVersion = 0x0701;
constexpr WORD wideKeyVersion = 0x0702;

constexpr RecordKind keyRecord(WORD version) {
    return {.tag = 38, .version = version, .width = LengthWidth::one};
}

void keyFields(RecordFields& record, DSKeyEntry& key, StoredFieldReference& field) {
    record.packed15(key.type);
    LONG area = static_cast<LONG>(key.area);
    record.packed15(area);
    key.area = area == static_cast<LONG>(RecordArea::formula) ? RecordArea::formula : RecordArea::database;
    record.int16(key.length);
    if (record.version() >= wideKeyVersion) {
        record.int32(key.offset);
    } else {
        record.int16(key.offset);
    }
    record.int16(key.presenceBit);
    record.packed15(key.direction);
    record.packed15(key.condition);
    field.fields(record);
    record.whileBytesRemain();
    record.int16(key.followsValue);
}

// Whether to skip the next key, the field by which records are grouped: it doesn't order the records inside
// "others", or inside a group that the report's author has defined.
bool skipsNextKey(const DSKeyEntry& key, const void* value) noexcept {
    return key.followsValue && key.type == ValueType::number && groupCodeOf(value) != groupCode::ownGroup;
}

// Returns 0 for booleans, because conditions such as "change to Yes" only tell where a group begins.
LONG orderingCondition(const DSKeyEntry& key) noexcept {
    return key.type == ValueType::boolean ? 0 : key.condition;
}

}  // namespace

DSKeyEntry::DSKeyEntry(const FieldSlot& slot, QVSortDirection direction, LONG condition)
    : ValueSlot(slot), field(slot.field), direction(direction), condition(condition) {}

bool DSKeyEntry::isEqual(const DSKeyEntry& other) const {
    const bool isSameValue =
        area == RecordArea::formula ? field || presenceBit == other.presenceBit : length == other.length;
    return isSameValue && type == other.type && area == other.area && direction == other.direction &&
           condition == other.condition && field.get() == other.field.get() &&
           followsValue == other.followsValue;
}

ErrorNumber DSKeyEntry::store(TslvStream& stream) const {
    DSKeyEntry key = *this;
    StoredFieldReference reference(field.get());
    return saveRecord(stream, keyRecord(offset > 0xFFFF ? wideKeyVersion : narrowKeyVersion),
                      [&](RecordFields& record) { keyFields(record, key, reference); });
}

ErrorNumber DSKeyEntry::load(TslvStream& stream, const RDFieldManagerBase& fields) {
    StoredFieldReference reference;
    const auto read = [&](RecordFields& record) { keyFields(record, *this, reference); };
    if (ErrorNumber error = loadRecord(stream, keyRecord(wideKeyVersion), read)) return error;
    RDFieldDefinition* keyField = nullptr;
    if (ErrorNumber error = reference.resolve(fields, keyField)) return error;
    field.set(keyField);
    // Converts the length of a text to bytes, because older files count characters.
    if (type == ValueType::string && keyField && keyField->valueLength() == 2 * length) length *= 2;
    length = slotLengthOf(type, length);
    return errors::none;
}

bool DSKeyList::hasFormulaKey() const noexcept {
    return std::ranges::find(entries_, RecordArea::formula, &DSKeyEntry::area) != entries_.end();
}

bool DSKeyList::hasTextKey() const noexcept {
    return std::ranges::find(entries_, ValueType::string, &DSKeyEntry::type) != entries_.end();
}

bool DSKeyList::isEqual(const DSKeyList& other) const {
    return (texts_ == other.texts_ || !hasTextKey()) &&
           std::ranges::equal(entries_, other.entries_, &DSKeyEntry::isEqual);
}

void DSKeyList::addUnique(DSKeyEntry entry) {
    const auto isSame = [&](const DSKeyEntry& known) { return known.isEqual(entry); };
    // Leaves out a key that is already in the list, unless one of the two comes right after the key of an
    // order formula (`followsValue`). For some records, that formula's value makes comparisons skip the next
    // key.
    const bool follows = !entries_.empty() && entries_.back().followsValue;
    const auto known = std::ranges::find_if(entries_, isSame);
    const bool knownFollows =
        known != entries_.end() && known != entries_.begin() && std::prev(known)->followsValue;
    if (follows || knownFollows || known == entries_.end()) add(std::move(entry));
}

void DSKeyList::adopt(TextOrder texts, NullConversion nulls) {
    texts_ = texts;
    for (DSKeyEntry& key : entries_) {
        key.nullValue = key.field ? nulls.replacementInRecord(key.field->getKind(), key.type) : nullptr;
    }
}

bool DSKeyList::fitsImages(DWORD databaseLength, DWORD formulaLength) const noexcept {
    return std::ranges::all_of(entries_, [&](const DSKeyEntry& key) {
        const DWORD length = key.area == RecordArea::formula ? formulaLength : databaseLength;
        return !isMemoOrBlobType(key.type) && key.presenceBit / 8u < length &&
               std::uint64_t{key.offset} + key.length <= length;
    });
}

int DSKeyList::compareRecords(const RecordImages& first, const RecordImages& second) const {
    RecordImages::TextBuffer buffers[2];
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        const DSKeyEntry& key = entries_[i];
        const void* firstValue = first.read(key, buffers[0]);
        const void* secondValue = second.read(key, buffers[1]);
        if (const int order = compareFieldValues(firstValue, secondValue, key.type, orderingCondition(key),
                                                 key.direction, texts_)) {
            return order;
        }
        if (skipsNextKey(key, firstValue)) ++i;
    }
    return 0;
}

void SortKeyMaker::append(const RecordImages& record, std::vector<BYTE>& bytes) {
    RecordImages::TextBuffer buffer;
    const std::vector<DSKeyEntry>& keys = keys_.entries();
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const DSKeyEntry& key = keys[i];
        const void* value = record.read(key, buffer);
        appendSortKey(bytes, value, key.type, key.condition, key.direction, texts_);
        if (skipsNextKey(key, value)) ++i;
    }
}

}  // namespace varnock
