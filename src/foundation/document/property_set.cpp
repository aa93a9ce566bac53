/*
 * Converts property sets between objects in memory and the bytes of a stream. A set finds its
 * sections by format id, and a section finds its typed values by number and may have a dictionary
 * of names. Writing builds the bytes in vectors first, because the tables in front hold offsets to
 * the data behind them. Reading checks sizes and counts against the bytes that are left before it
 * allocates. Values enter a section through CZProperty::set, which accepts only the exact size for
 * a type, and the typed getters rely on that.
 */
#include "foundation/document/property_set.h"

#include <algorithm>
#include <unordered_set>

#include "platform/base/byte_order.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZProperty, CZObject)
VARNOCK_CLASS_RECORD(CZPropertySection, CZObject)
VARNOCK_CLASS_RECORD(CZPropertySet, CZObject)

namespace {

using Bytes = std::span<const BYTE>;

constexpr WORD byteOrderMark = 0xFFFE;
constexpr DWORD dictionaryId = 0;
constexpr DWORD codePageId = 1;
// Byte order mark 2, format 2, OS version 4, class id 16 and section count 4 make 28 bytes.
constexpr std::size_t setHeaderSize = 28;
// A 16-byte format id and a 32-bit offset, counted from the start of the set.
constexpr std::size_t sectionEntrySize = 20;
constexpr std::size_t sectionHeaderSize = 8;
constexpr std::size_t propertyEntrySize = 8;
constexpr std::size_t wordSize = sizeof(DWORD);

// The type of the argument decides how many bytes are stored, so callers cast to DWORD or WORD
// where the width matters. A vector must be turned into Bytes first, or this template would take
// it as T.
template <class T>
void append(std::vector<BYTE>& bytes, T value) {
    bytes.resize(bytes.size() + sizeof(T));
    storeLittle(bytes.data() + bytes.size() - sizeof(T), value);
}

void append(std::vector<BYTE>& bytes, Bytes more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

void append(std::vector<BYTE>& bytes, const GUID& id) {
    append(bytes, Bytes(reinterpret_cast<const BYTE*>(&id), sizeof id));
}

// Rounds the size up to a multiple of 4 with zero bytes: 5 becomes 8, and 8 stays 8. It counts
// from the start of the buffer, so that start must itself be at a multiple of 4 in the stream.
void pad(std::vector<BYTE>& bytes) {
    bytes.resize((bytes.size() + wordSize - 1) / wordSize * wordSize);
}

// The size of a type's values: fixed, or a 32-bit count followed by that many units.
struct ValueForm {
    PropertyType type;
    // Bytes of a value without a count; 0 for counted types and for `empty`.
    BYTE fixedSize;
    // Bytes per counted unit; 0 if the type has no count. Wide text counts 16-bit units, narrow
    // text counts bytes.
    BYTE unitSize;
};

constexpr ValueForm valueForms[] = {
    {PropertyType::empty, 0, 0},         {PropertyType::int16, 2, 0},
    {PropertyType::boolean, 2, 0},       {PropertyType::int32, 4, 0},
    {PropertyType::float32, 4, 0},       {PropertyType::float64, 8, 0},
    {PropertyType::currency, 8, 0},      {PropertyType::date, 8, 0},
    {PropertyType::int64, 8, 0},         {PropertyType::fileTime, 8, 0},
    {PropertyType::narrowText, 0, 1},    {PropertyType::automationText, 0, 2},
    {PropertyType::wideText, 0, 2},      {PropertyType::blob, 0, 1},
    {PropertyType::blobObject, 0, 1},    {PropertyType::stream, 0, 2},
    {PropertyType::storage, 0, 2},       {PropertyType::storedStream, 0, 2},
    {PropertyType::storedStorage, 0, 2}, {PropertyType::clipboardData, 0, 1},
    {PropertyType::classId, 16, 0},
};

// Greater than the size of any buffer, so a plain comparison with the available bytes also rejects
// it.
constexpr std::uint64_t noValue = ~std::uint64_t{0};

// Calculates in 64 bits, because a damaged 32-bit count times the unit size could wrap around in
// 32 bits and look small. The result may exceed the bytes given; the caller compares them.
std::uint64_t countedSize(Bytes bytes, std::size_t unitSize) {
    if (bytes.size() < wordSize) return noValue;
    return wordSize + std::uint64_t{loadLittle<DWORD>(bytes.data())} * unitSize;
}

// Returns the size of the value at the beginning of the bytes; noValue if it is incomplete or unknown.
std::uint64_t valueSize(Bytes bytes, PropertyType type) {
    const DWORD code = static_cast<DWORD>(type);
    const DWORD vector = static_cast<DWORD>(PropertyType::vector);
    // Takes the vector flag off, so one table entry serves both the single value and the list:
    // 0x101F is a vector of wideText, 31.
    const auto element = static_cast<PropertyType>(code & ~vector);
    const auto form = std::ranges::find(valueForms, element, &ValueForm::type);
    if (form == std::end(valueForms)) return noValue;

    std::uint64_t size = form->fixedSize;
    if (!(code & vector)) {
        if (form->unitSize) size = countedSize(bytes, form->unitSize);
    } else if (form->fixedSize) {
        // The elements of a fixed size follow the count directly, so three int32 values take 4 + 3
        // * 4 = 16 bytes.
        size = countedSize(bytes, form->fixedSize);
    } else {
        // A vector of `empty` ends here, as its elements have neither a fixed size nor a count.
        if (!form->unitSize || bytes.size() < wordSize) return noValue;
        size = wordSize;
        // Each element has its own count, so the sizes must be added one by one. Two narrow texts
        // of 3 and 1 bytes give 4, then 4 + 7 = 11, then 11 + 5 = 16. A huge false count ends
        // early, because every element needs at least 4 bytes.
        for (DWORD left = loadLittle<DWORD>(bytes.data()); left > 0; --left) {
            const std::uint64_t next = countedSize(bytes.subspan(size), form->unitSize);
            if (next > bytes.size() - size) return noValue;
            size += next;
        }
    }
    return size <= bytes.size() ? size : noValue;
}

// Loads each unit separately, since the bytes are little-endian and may not be aligned for
// char16_t.
CString wideTextOf(Bytes units) {
    CString text;
    char16_t* target = text.writable(static_cast<LONG>(units.size() / sizeof(char16_t)));
    for (std::size_t index = 0; index < units.size() / sizeof(char16_t); ++index) {
        target[index] = loadLittle<char16_t>(units.data() + index * sizeof(char16_t));
    }
    return text;
}

CString narrowTextOf(Bytes bytes, CodePage codePage) {
    return toWideString({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, codePage);
}

// Cuts off the terminating zero, and any others that some writers add.
CString upToZero(CString text) {
    const LONG end = text.find(u'\0');
    return end < 0 ? text : text.left(end);
}

// A stream may report success and still deliver fewer bytes at its end, so the count is compared
// too.
bool readAll(IStream& stream, std::span<BYTE> buffer) {
    ULONG done = 0;
    const auto count = static_cast<ULONG>(buffer.size());
    return succeeded(stream.Read(buffer.data(), count, &done)) && done == count;
}

bool writeAll(IStream& stream, Bytes bytes) {
    ULONG done = 0;
    const auto count = static_cast<ULONG>(bytes.size());
    return succeeded(stream.Write(bytes.data(), count, &done)) && done == count;
}

bool getPosition(IStream& stream, std::uint64_t& position) {
    return succeeded(stream.Seek(0, SeekOrigin::current, &position));
}

// Measures by seeking to the end, then goes back to the old position, so the caller can read on. A
// position beyond the end gives 0 rather than wrapping around.
bool getBytesLeft(IStream& stream, std::uint64_t& left) {
    std::uint64_t position = 0;
    if (!getPosition(stream, position) || failed(stream.Seek(0, SeekOrigin::end, &left))) return false;
    left -= std::min(left, position);
    return succeeded(stream.Seek(static_cast<std::int64_t>(position), SeekOrigin::begin, nullptr));
}

}  // namespace

// The bytes must match the type's size exactly, with no padding or remainder. This check comes
// before the assignments, so a refused value leaves the old one whole. Getters may therefore load
// a file time's 8 bytes or skip a text's count without checking the size again.
bool CZProperty::set(std::span<const BYTE> value, PropertyType type) {
    if (valueSize(value, type) != value.size()) return false;
    value_.assign(value.begin(), value.end());
    type_ = type;
    return true;
}

void CZProperty::writeTo(std::vector<BYTE>& section) const {
    append(section, static_cast<DWORD>(type_));
    append(section, Bytes(value_));
    pad(section);
}

// The bytes may run to the end of the section, since an entry gives only an offset. The size comes
// from the type and the value's own count, and just that part is kept.
bool CZProperty::readFrom(std::span<const BYTE> bytes) {
    if (bytes.size() < wordSize) return false;
    const auto type = static_cast<PropertyType>(loadLittle<DWORD>(bytes.data()));
    const Bytes value = bytes.subspan(wordSize);
    const std::uint64_t size = valueSize(value, type);
    return size != noValue && set(value.first(size), type);
}

bool CZPropertySection::setValue(DWORD id, std::span<const BYTE> value, PropertyType type) {
    // Id 0 marks the dictionary in the section's table, so a property can't use it.
    if (id == dictionaryId) return false;
    const auto same = std::ranges::find(properties_, id, [](const auto& property) { return property->id(); });
    // If the new value is refused, the existing property keeps its old value and type.
    if (same != properties_.end()) return (*same)->set(value, type);
    auto property = std::make_unique<CZProperty>(id);
    if (!property->set(value, type)) return false;
    properties_.push_back(std::move(property));
    return true;
}

const CZProperty* CZPropertySection::findProperty(DWORD id) const {
    const auto found =
        std::ranges::find(properties_, id, [](const auto& property) { return property->id(); });
    return found == properties_.end() ? nullptr : found->get();
}

// The bytes belong to the property, so they are valid only until it is changed or removed.
std::span<const BYTE> CZPropertySection::getValue(DWORD id, bool* found) const {
    const CZProperty* const property = findProperty(id);
    if (found) *found = property != nullptr;
    return property ? property->get() : std::span<const BYTE>();
}

// Leaves the name in the dictionary, so a property added later with this id has that name again.
void CZPropertySection::remove(DWORD id) {
    std::erase_if(properties_, [&](const auto& property) { return property->id() == id; });
}

void CZPropertySection::removeAll() {
    properties_.clear();
    names_.clear();
}

// The property needn't exist: names are kept in a list of their own and are written even without a
// value.
bool CZPropertySection::setName(DWORD id, TextView name) {
    if (id == dictionaryId) return false;
    const auto same = std::ranges::find(names_, id, &Name::id);
    if (same != names_.end()) {
        same->text = name;
    } else {
        names_.push_back({id, name});
    }
    return true;
}

CString CZPropertySection::getName(DWORD id) const {
    const auto found = std::ranges::find(names_, id, &Name::id);
    return found == names_.end() ? CString() : found->text;
}

bool CZPropertySection::setText(DWORD id, TextView text) {
    std::vector<BYTE> value;
    value.reserve(wordSize + (text.size() + 1) * sizeof(char16_t));
    // The count includes the terminating zero. "ab" gives count 3 and 4 + 3 * 2 = 10 bytes;
    // padding is added only when the property is written.
    append(value, static_cast<DWORD>(text.size() + 1));
    for (const char16_t unit : text) append(value, static_cast<WORD>(unit));
    append(value, WORD{0});
    return setValue(id, value, PropertyType::wideText);
}

CString CZPropertySection::getText(DWORD id) const {
    const CZProperty* const property = findProperty(id);
    if (!property) return {};
    if (property->type() == PropertyType::wideText) {
        // Skips the 32-bit count, which `set` has already checked against the length of the text.
        return upToZero(wideTextOf(property->get().subspan(wordSize)));
    }
    if (property->type() == PropertyType::narrowText) {
        return upToZero(narrowTextOf(property->get().subspan(wordSize), codePage()));
    }
    return {};
}

bool CZPropertySection::setInt32(DWORD id, LONG value) {
    BYTE bytes[sizeof value];
    storeLittle(bytes, static_cast<DWORD>(value));
    return setValue(id, bytes, PropertyType::int32);
}

bool CZPropertySection::setFileTime(DWORD id, std::uint64_t time) {
    BYTE bytes[sizeof time];
    storeLittle(bytes, time);
    return setValue(id, bytes, PropertyType::fileTime);
}

std::uint64_t CZPropertySection::getFileTime(DWORD id) const {
    const CZProperty* const property = findProperty(id);
    if (!property || property->type() != PropertyType::fileTime) return 0;
    return loadLittle<std::uint64_t>(property->get().data());
}

// Falls back to the system's ANSI code page if the property is missing or isn't an int16. Names
// are both written and read with this page, so changing the property changes how they are stored.
CodePage CZPropertySection::codePage() const {
    const CZProperty* const property = findProperty(codePageId);
    if (!property || property->type() != PropertyType::int16) return ansiCodePage();
    return loadLittle<WORD>(property->get().data());
}

void CZPropertySection::writeDictionary(std::vector<BYTE>& section) const {
    append(section, static_cast<DWORD>(names_.size()));
    for (const Name& name : names_) {
        const std::string text = toMultiByte(name.text, codePage());
        append(section, name.id);
        // Counts bytes after conversion, not characters, because one character may take several
        // bytes in the code page. The zero is included.
        append(section, static_cast<DWORD>(text.size() + 1));
        append(section, Bytes(reinterpret_cast<const BYTE*>(text.c_str()), text.size() + 1));
    }
    // Entries follow each other without padding; only the whole dictionary is padded. A single
    // name "Key", at one byte per character, takes 4 + 4 + 4 + 4 = 16 bytes.
    pad(section);
}

void CZPropertySection::readDictionary(std::span<const BYTE> dictionary) {
    if (dictionary.size() < wordSize) return;
    DWORD left = loadLittle<DWORD>(dictionary.data());
    dictionary = dictionary.subspan(wordSize);
    for (; left > 0 && dictionary.size() >= 2 * wordSize; --left) {
        const DWORD id = loadLittle<DWORD>(dictionary.data());
        const DWORD length = loadLittle<DWORD>(dictionary.data() + wordSize);
        dictionary = dictionary.subspan(2 * wordSize);
        // Stops at the first entry that is cut off but keeps the names before it. The span reaches
        // to the end of the section, so this is the only limit on a length.
        if (length > dictionary.size()) return;
        names_.push_back({id, upToZero(narrowTextOf(dictionary.first(length), codePage()))});
        dictionary = dictionary.subspan(length);
    }
}

std::vector<BYTE> CZPropertySection::bytes() const {
    const std::size_t count = properties_.size() + (names_.empty() ? 0 : 1);
    std::vector<BYTE> section(sectionHeaderSize + count * propertyEntrySize);
    // Points into `section`, which therefore mustn't grow until all entries are filled. The values
    // are collected in a separate vector for this reason.
    BYTE* entry = section.data() + sectionHeaderSize;
    std::vector<BYTE> values;
    const auto enter = [&](DWORD id) {
        storeLittle(entry, id);
        // Must run before the value is appended, so that the sum is where the value will begin.
        // With two int32 properties and no names, the table ends at 8 + 2 * 8 = 24; the offsets
        // are 24 and 32, and the section has 40 bytes.
        storeLittle(entry + wordSize, static_cast<DWORD>(section.size() + values.size()));
        entry += propertyEntrySize;
    };
    if (!names_.empty()) {
        enter(dictionaryId);
        writeDictionary(values);
    }
    for (const auto& property : properties_) {
        enter(property->id());
        property->writeTo(values);
    }
    append(section, Bytes(values));
    storeLittle(section.data(), static_cast<DWORD>(section.size()));
    storeLittle(section.data() + wordSize, static_cast<DWORD>(count));
    return section;
}

bool CZPropertySection::writeToStream(IStream& stream) const {
    return writeAll(stream, bytes());
}

bool CZPropertySection::readFromStream(IStream& stream) {
    removeAll();
    BYTE header[sectionHeaderSize];
    std::uint64_t left = 0;
    if (!getBytesLeft(stream, left) || !readAll(stream, header)) return false;
    const DWORD size = loadLittle<DWORD>(header);
    const DWORD count = loadLittle<DWORD>(header + wordSize);
    // The size includes this header and is checked before the allocation, so a damaged file can't
    // request more memory than the stream has bytes.
    if (size < sectionHeaderSize || size > left) return false;
    // Divides instead of multiplying, so a large count can't overflow. A size of 40 allows at most
    // (40 - 8) / 8 = 4 entries.
    if (count > (size - sectionHeaderSize) / propertyEntrySize) return false;
    std::vector<BYTE> section(size);
    if (!readAll(stream, std::span(section).subspan(sectionHeaderSize))) return false;

    Bytes dictionary;
    std::unordered_set<DWORD> ids;
    std::size_t taken = 0;
    for (DWORD index = 0; index < count; ++index) {
        const BYTE* const entry = section.data() + sectionHeaderSize + index * propertyEntrySize;
        const DWORD id = loadLittle<DWORD>(entry);
        const DWORD offset = loadLittle<DWORD>(entry + wordSize);
        if (offset > size) continue;
        const Bytes value = Bytes(section).subspan(offset);
        if (id == dictionaryId) {
            dictionary = value;
            continue;
        }
        auto property = std::make_unique<CZProperty>(id);
        // Registers the id only after the value was read, so a damaged entry doesn't block a later
        // good one with the same id. Of several good ones, the first is kept.
        if (!property->readFrom(value) || !ids.insert(id).second) continue;
        // Limits the total size, because entries of a damaged file may share one long value.
        taken += property->get().size();
        if (taken > size) return false;
        properties_.push_back(std::move(property));
    }
    // Reads the names last, because their code page is one of the section's properties.
    readDictionary(dictionary);
    return true;
}

// The sections are held by pointer, so the returned reference stays valid when more are added,
// until `removeAll` or a new read.
CZPropertySection& CZPropertySet::addSection(const GUID& formatId) {
    if (CZPropertySection* const section = findSection(formatId)) return *section;
    return *sections_.emplace_back(std::make_unique<CZPropertySection>(formatId));
}

CZPropertySection* CZPropertySet::findSection(const GUID& formatId) const {
    const auto found =
        std::ranges::find(sections_, formatId, [](const auto& section) { return section->formatId(); });
    return found == sections_.end() ? nullptr : found->get();
}

bool CZPropertySet::writeToStream(IStream& stream) const {
    std::vector<BYTE> bytes;
    append(bytes, byteOrderMark);
    append(bytes, format_);
    append(bytes, osVersion_);
    append(bytes, classId_);
    append(bytes, static_cast<DWORD>(sections_.size()));
    // An index rather than a pointer, because appending the sections may move the buffer.
    std::size_t entry = bytes.size();
    bytes.resize(bytes.size() + sections_.size() * sectionEntrySize);
    for (const auto& section : sections_) {
        std::memcpy(bytes.data() + entry, &section->formatId(), sizeof(GUID));
        // Stores the offset before the section is appended. With two sections, the first begins at
        // 28 + 2 * 20 = 68; if it has 24 bytes, the second begins at 92.
        storeLittle(bytes.data() + entry + sizeof(GUID), static_cast<DWORD>(bytes.size()));
        entry += sectionEntrySize;
        append(bytes, Bytes(section->bytes()));
    }
    return writeAll(stream, bytes);
}

bool CZPropertySet::readFromStream(IStream& stream) {
    std::uint64_t start = 0;
    std::uint64_t left = 0;
    BYTE header[setHeaderSize];
    if (!getPosition(stream, start) || !getBytesLeft(stream, left) || !readAll(stream, header)) return false;
    if (loadLittle<WORD>(header) != byteOrderMark) return false;
    // The old sections survive a stream that is too short or has a wrong mark. A later failure
    // leaves those read so far.
    removeAll();
    format_ = loadLittle<WORD>(header + 2);
    osVersion_ = loadLittle<DWORD>(header + 4);
    std::memcpy(&classId_, header + 8, sizeof classId_);
    const DWORD count = loadLittle<DWORD>(header + 24);

    if (count > (left - setHeaderSize) / sectionEntrySize) return false;
    std::vector<BYTE> entries(count * sectionEntrySize);
    if (!readAll(stream, entries)) return false;
    for (DWORD index = 0; index < count; ++index) {
        const BYTE* const entry = entries.data() + index * sectionEntrySize;
        GUID formatId;
        std::memcpy(&formatId, entry, sizeof formatId);
        // Offsets count from the start of the set, which needn't be the start of the stream.
        const std::uint64_t offset = start + loadLittle<DWORD>(entry + sizeof formatId);
        if (failed(stream.Seek(static_cast<std::int64_t>(offset), SeekOrigin::begin, nullptr))) return false;
        auto section = std::make_unique<CZPropertySection>(formatId);
        if (!section->readFromStream(stream)) return false;
        // Limits the total size, because sections of a damaged file may overlap.
        std::uint64_t end = 0;
        if (!getPosition(stream, end) || end - offset > left) return false;
        left -= end - offset;
        sections_.push_back(std::move(section));
    }
    return true;
}

}  // namespace varnock
