// The bytes of one record. It has two images: one for what the database gave, one for the formulas that are
// evaluated while reading. Each begins with a bit for each value, set when the value is there. The database
// image ends with the record's sequence number. Images begin at even addresses.
#pragma once

#include <cstring>

#include "fields/value_types.h"
#include "platform/base/byte_order.h"

namespace varnock {

// Where a value is kept. The first two are the images, in the numbers that files have for them.
enum class RecordArea : BYTE { database = 0, formula = 1, constantDatabase, constantFormula, printTime };

inline bool isValuePresent(const BYTE* image, WORD bit) noexcept {
    return (image[bit >> 3] >> (bit & 7) & 1) != 0;
}
inline void setValuePresent(BYTE* image, WORD bit, bool present) noexcept {
    const auto mask = static_cast<BYTE>(1 << (bit & 7));
    image[bit >> 3] = static_cast<BYTE>(present ? image[bit >> 3] | mask : image[bit >> 3] & ~mask);
}

// No slot is larger. A text that needs more bytes is kept beside the record, and its slot begins with the
// marker, which reads as an empty text.
inline constexpr DWORD longestSlotLength = 512;
inline constexpr BYTE longValueMarker[] = {0, 0, 0xFF, 0xFF, 0xFF, 0xFF};
// Memos and blobs have a slot that nobody uses.
inline constexpr DWORD memoSlotLength = 4;

// The room that a field's values take in an image.
constexpr DWORD slotLengthOf(ValueType type, DWORD valueLength) noexcept {
    if (type == ValueType::string)
        return valueLength < 2 ? 2 : valueLength < longestSlotLength ? valueLength : longestSlotLength;
    return storedLength(type) != 0 ? storedLength(type) : memoSlotLength;
}

// Records are numbered from 0 as they are kept. The top bit is free for whoever sorts them.
inline constexpr DWORD sequenceNumberLength = 4;
inline constexpr DWORD duplicateKeysFlag = 0x80000000;

inline DWORD getSequenceNumber(const BYTE* databaseImage, DWORD length) noexcept {
    return loadLittle<DWORD>(databaseImage + length - sequenceNumberLength) & ~duplicateKeysFlag;
}
inline void setSequenceNumber(BYTE* databaseImage, DWORD length, DWORD number) noexcept {
    storeLittle(databaseImage + length - sequenceNumberLength, number);
}

// The slot of one value. Plain data, which any thread may copy.
struct ValuePlace {
    ValueType type = ValueType::none;
    RecordArea area = RecordArea::database;
    WORD presenceBit = 0;
    DWORD offset = 0;
    DWORD length = 0;  // of the slot
    // Read in place of a null, where the report converts those.
    const void* nullValue = nullptr;

    friend bool operator==(const ValuePlace&, const ValuePlace&) = default;
    bool isInImage() const noexcept { return area <= RecordArea::formula; }
    bool canHoldLongText() const noexcept { return type == ValueType::string && length >= longestSlotLength; }
    bool holdsLongText(const BYTE* image) const noexcept {
        return canHoldLongText() && isValuePresent(image, presenceBit) &&
               std::memcmp(image + offset, longValueMarker, sizeof longValueMarker) == 0;
    }
    // The slot or what replaces a null. For a long text that is only its marker, and the texts of older files
    // may lie at odd addresses: see `RecordImages::read`.
    const void* find(const BYTE* image) const noexcept {
        return isValuePresent(image, presenceBit) ? image + offset : nullValue;
    }
    // Whether what `find` gives is the value as it stands.
    bool isReadInPlace(const BYTE* image) const noexcept {
        return type != ValueType::string ||
               (reinterpret_cast<std::uintptr_t>(image + offset) % alignof(char16_t) == 0 &&
                !holdsLongText(image));
    }
};

// Knows the long texts of one record, and of no other.
class LongTextSource {
public:
    // Valid until the next call. A source that fails remembers that for its owner, and answers an empty text.
    virtual const char16_t* findLongText(const ValuePlace& place) = 0;

protected:
    ~LongTextSource() = default;
};

// One record, wherever it stands.
struct RecordImages {
    const BYTE* database = nullptr;
    const BYTE* formula = nullptr;
    // Without one, long texts read as empty.
    LongTextSource* longTexts = nullptr;

    // For a text that has to be moved to an even address.
    using TextRoom = char16_t[longestSlotLength / 2 + 1];

    // The values of a missing image are null.
    const void* read(const ValuePlace& place, TextRoom& room) const {
        const BYTE* image = place.area == RecordArea::formula ? formula : database;
        if (!image) return place.nullValue;
        return place.isReadInPlace(image) ? place.find(image) : readAside(place, image, room);
    }

private:
    const void* readAside(const ValuePlace& place, const BYTE* image, TextRoom& room) const;
};

}  // namespace varnock
