// Property sets: typed values in sections, kept in a stream in the published serialized format.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/storage/storage.h"
#include "platform/text/code_page.h"

namespace varnock {

// The type codes of stored values. `vector` is added to a type for a counted list of its values.
enum class PropertyType : DWORD {
    empty = 0,
    int16 = 2,
    int32 = 3,
    float32 = 4,
    float64 = 5,
    currency = 6,
    date = 7,
    automationText = 8,
    boolean = 11,
    int64 = 20,
    narrowText = 30,
    wideText = 31,
    fileTime = 64,
    blob = 65,
    stream = 66,
    storage = 67,
    storedStream = 68,
    storedStorage = 69,
    blobObject = 70,
    clipboardData = 71,
    classId = 72,
    vector = 0x1000,
};

// One typed value. Its bytes are those of the file without the type word and the padding at the end, so
// texts, blobs and vectors begin with their 32-bit length or count.
class CZProperty : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZProperty)

    explicit CZProperty(DWORD id) : id_(id) {}

    DWORD id() const noexcept { return id_; }
    PropertyType type() const noexcept { return type_; }
    // False, and nothing changed, for an unknown type or bytes that are no value of it.
    bool set(std::span<const BYTE> value, PropertyType type);
    std::span<const BYTE> get() const noexcept { return value_; }

    // The type word, the value and its padding, as they stand in a file.
    void writeTo(std::vector<BYTE>& section) const;
    // Takes the value that begins the bytes; what follows it is not looked at.
    bool readFrom(std::span<const BYTE> bytes);

private:
    DWORD id_;
    PropertyType type_ = PropertyType::empty;
    std::vector<BYTE> value_;
};

class CZPropertySection : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZPropertySection)

    explicit CZPropertySection(const GUID& formatId) : formatId_(formatId) {}

    const GUID& formatId() const noexcept { return formatId_; }

    // Replaces a property of the same id.
    bool setValue(DWORD id, std::span<const BYTE> value, PropertyType type);
    // The value's bytes; `found` tells an absent property from an empty one.
    std::span<const BYTE> getValue(DWORD id, bool* found = nullptr) const;
    const CZProperty* findProperty(DWORD id) const;
    void remove(DWORD id);
    void removeAll();
    // The dictionary gives names to properties.
    bool setName(DWORD id, TextView name);
    // An empty text for a property without a name.
    CString getName(DWORD id) const;

    // Narrow text is converted with the section's code page.
    bool setText(DWORD id, TextView text);
    CString getText(DWORD id) const;
    bool setInt32(DWORD id, LONG value);
    bool setFileTime(DWORD id, std::uint64_t time);
    // 0 when the property is absent or of another type.
    std::uint64_t getFileTime(DWORD id) const;

    bool writeToStream(IStream& stream) const;
    // Values of unknown types, and damaged ones, are left out.
    bool readFromStream(IStream& stream);

    const std::vector<std::unique_ptr<CZProperty>>& properties() const noexcept { return properties_; }

private:
    struct Name {
        DWORD id;
        CString text;
    };

    friend class CZPropertySet;

    CodePage codePage() const;
    std::vector<BYTE> bytes() const;
    void writeDictionary(std::vector<BYTE>& section) const;
    void readDictionary(std::span<const BYTE> dictionary);

    GUID formatId_;
    std::vector<std::unique_ptr<CZProperty>> properties_;
    std::vector<Name> names_;
};

class CZPropertySet : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZPropertySet)

    // The section with the id, made when it is missing.
    CZPropertySection& addSection(const GUID& formatId);
    CZPropertySection* findSection(const GUID& formatId) const;
    void removeAll() { sections_.clear(); }
    const std::vector<std::unique_ptr<CZPropertySection>>& sections() const noexcept { return sections_; }

    void setFormat(WORD format) noexcept { format_ = format; }
    void setOsVersion(DWORD version) noexcept { osVersion_ = version; }
    void setClassId(const CLSID& id) noexcept { classId_ = id; }
    WORD format() const noexcept { return format_; }
    const CLSID& classId() const noexcept { return classId_; }

    bool writeToStream(IStream& stream) const;
    bool readFromStream(IStream& stream);

private:
    WORD format_ = 0;
    DWORD osVersion_ = 0;
    CLSID classId_;
    std::vector<std::unique_ptr<CZPropertySection>> sections_;
};

}  // namespace varnock
