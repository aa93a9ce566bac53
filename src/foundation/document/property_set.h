// Property sets: typed values in sections, such as a document's title and author. Streams contain them in the
// standard format of OLE property sets.
// Specified in [MS-OLEPS].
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
    // Returns false and changes nothing if the type is unknown or the bytes aren't a value of it.
    bool set(std::span<const BYTE> value, PropertyType type);
    std::span<const BYTE> get() const noexcept { return value_; }

    // Appends the type word, the value and its padding, as files store them.
    void writeTo(std::vector<BYTE>& section) const;
    // Reads the value at the beginning of the bytes, and ignores what follows it.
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

    // Sets the property, and adds it if the section has none with this id.
    bool setValue(DWORD id, std::span<const BYTE> value, PropertyType type);
    // Returns the value's bytes. `found` distinguishes a missing property from an empty one.
    std::span<const BYTE> getValue(DWORD id, bool* found = nullptr) const;
    const CZProperty* findProperty(DWORD id) const;
    void remove(DWORD id);
    void removeAll();
    // Sets the property's name in the dictionary of the section.
    bool setName(DWORD id, TextView name);
    // Returns an empty text if the property has no name.
    CString getName(DWORD id) const;

    // Texts are stored as UTF-16. `getText` also reads one-byte texts, in the section's code page.
    bool setText(DWORD id, TextView text);
    CString getText(DWORD id) const;
    bool setInt32(DWORD id, LONG value);
    bool setFileTime(DWORD id, std::uint64_t time);
    // Returns 0 if the property is missing or has another type.
    std::uint64_t getFileTime(DWORD id) const;

    bool writeToStream(IStream& stream) const;
    // Skips damaged values and those of unknown types.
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

    // Returns the section with this format id, and adds it if it is missing.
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
