// The images of a record: the blocks of bytes that contain its values.
//
// A report may read a million records, sort them, write them to a file and read them back. An object for each
// value would make this slow. Instead, the values that a record has from the database are in one block of
// bytes, its database image, in which each value has a slot. A field's slot is at the same offset in all
// records, and the record layout (record_layout.h) has these offsets. An image has no pointers, so it can be
// copied and written as bytes. For example:
//
//     offset  length
//          0       2   presence bits: bit 0 for Id, bit 1 for Name, bit 2 for Notes, bit 3 for Photo
//          2       4   Id, a 32-bit integer
//          6      42   Name, a text of up to 20 UTF-16 units, with a terminating null
//         48     512   Notes, a text of up to 1,000 units
//        560       4   Photo, a blob: unused
//        564       4   the sequence number: how many records were stored before this one
//
// Long values are stored outside the image. These are all memos and blobs, and texts of more than 255 units,
// whose slots get a marker (`longValueMarker`). `DSRecordValueBuffer`, which has one record in memory, reads
// values from either place. Once the record is in a batch (saved/saved_records/saved_records.h), its long
// values are stored with the batch. The sequence number finds them there even after the records are sorted.
//
// The results of formulas that run while reading are in a second block, the formula image, so that they can
// be replaced without reading the database again. It also has presence bits and slots, but no sequence
// number. Neither image has values that are the same for all records, such as the print date, or that are
// known only while printing, such as the page number.
//
// What must always hold:
// - An image is read only with a layout that has its fields in the same slots as when it was written.
// - If a value's presence bit is clear, the value is null, whatever its slot contains.
// - Images begin at even addresses and texts at even offsets, so that texts can be read in place. Only older
//   files have texts at odd offsets.
#pragma once

#include <cstring>

#include "fields/value_types.h"
#include "platform/base/byte_order.h"

namespace varnock {

// Where a value is stored. `database` and `formula` are the two blocks of bytes that each record has, its
// images. Files use the numbers of these two.
enum class RecordArea : BYTE { database = 0, formula = 1, constantDatabase, constantFormula, printTime };

inline bool isValuePresent(const BYTE* image, WORD bit) noexcept {
    return (image[bit >> 3] >> (bit & 7) & 1) != 0;
}
inline void setValuePresent(BYTE* image, WORD bit, bool present) noexcept {
    const auto mask = static_cast<BYTE>(1 << (bit & 7));
    image[bit >> 3] = static_cast<BYTE>(present ? image[bit >> 3] | mask : image[bit >> 3] & ~mask);
}

// The length of the largest slot. A text that needs more bytes is stored outside the record, and its slot
// begins with the marker, which reads as an empty text.
inline constexpr DWORD maxSlotLength = 512;
inline constexpr BYTE longValueMarker[] = {0, 0, 0xFF, 0xFF, 0xFF, 0xFF};
// Memos and blobs have an unused slot of this length.
inline constexpr DWORD memoSlotLength = 4;

// Returns the length of the slot for a field's values.
constexpr DWORD slotLengthOf(ValueType type, DWORD valueLength) noexcept {
    if (type == ValueType::string)
        return valueLength < 2 ? 2 : valueLength < maxSlotLength ? valueLength : maxSlotLength;
    return storedLength(type) != 0 ? storedLength(type) : memoSlotLength;
}

// Records are numbered from 0, in the order in which they are stored. The top bit of a stored number may be a
// flag.
inline constexpr DWORD sequenceNumberLength = 4;
inline constexpr DWORD duplicateKeysFlag = 0x80000000;

inline DWORD getSequenceNumber(const BYTE* databaseImage, DWORD length) noexcept {
    return loadLittle<DWORD>(databaseImage + length - sequenceNumberLength) & ~duplicateKeysFlag;
}
inline void setSequenceNumber(BYTE* databaseImage, DWORD length, DWORD number) noexcept {
    storeLittle(databaseImage + length - sequenceNumberLength, number);
}

// The slot of one value. Plain data, which any thread may copy.
struct ValueSlot {
    ValueType type = ValueType::none;
    RecordArea area = RecordArea::database;
    WORD presenceBit = 0;
    DWORD offset = 0;
    DWORD length = 0;  // the length of the slot
    // Read in place of a null; null if the report doesn't convert nulls.
    const void* nullValue = nullptr;

    friend bool operator==(const ValueSlot&, const ValueSlot&) = default;
    bool isInImage() const noexcept { return area <= RecordArea::formula; }
    bool canHoldLongText() const noexcept { return type == ValueType::string && length >= maxSlotLength; }
    bool holdsLongText(const BYTE* image) const noexcept {
        return canHoldLongText() && isValuePresent(image, presenceBit) &&
               std::memcmp(image + offset, longValueMarker, sizeof longValueMarker) == 0;
    }
    // Returns the slot, or what replaces a null. Some texts can't be read directly from the slot (see
    // `isReadInPlace`); `RecordImages::read` can read all values.
    const void* find(const BYTE* image) const noexcept {
        return isValuePresent(image, presenceBit) ? image + offset : nullValue;
    }
    // Whether the value can be read directly from its slot. False for a long text, which is stored elsewhere,
    // and for a text at an odd address, as in older files.
    bool isReadInPlace(const BYTE* image) const noexcept {
        return type != ValueType::string ||
               (reinterpret_cast<std::uintptr_t>(image + offset) % alignof(char16_t) == 0 &&
                !holdsLongText(image));
    }
};

// Finds the long texts of one record.
class LongTextSource {
public:
    // Returns a text that is valid until the next call. After a failure, returns an empty text and remembers
    // the error for the source's owner.
    virtual const char16_t* findLongText(const ValueSlot& slot) = 0;

protected:
    ~LongTextSource() = default;
};

// Points to the images of one record, wherever they are stored.
struct RecordImages {
    const BYTE* database = nullptr;
    const BYTE* formula = nullptr;
    // If null, long texts read as empty.
    LongTextSource* longTexts = nullptr;

    // A buffer for a text that has to be copied to an even address.
    using TextBuffer = char16_t[maxSlotLength / 2 + 1];

    // Returns the value, using `buffer` if a text must be copied. The values of a missing image are null.
    const void* read(const ValueSlot& slot, TextBuffer& buffer) const {
        const BYTE* image = slot.area == RecordArea::formula ? formula : database;
        if (!image) return slot.nullValue;
        return slot.isReadInPlace(image) ? slot.find(image) : readAside(slot, image, buffer);
    }

private:
    const void* readAside(const ValueSlot& slot, const BYTE* image, TextBuffer& buffer) const;
};

}  // namespace varnock
