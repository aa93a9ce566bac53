// The stored values of one record: its two images, its long texts, its memos and blobs.
#pragma once

#include "rows/layout/record_layout.h"
#include "rows/values/data_values.h"

namespace varnock {

class DSRecordCursor;
class FLValue;

namespace errors {
// The layout has no place for the field.
inline constexpr ErrorNumber fieldHasNoPlace{29704};
}  // namespace errors

// Can be reused for one record after another without allocating memory. Reference-counted: if it is a member
// or a local variable, its owner must call `addRef` before any CountedPtr points to it.
class DSRecordValueBuffer : public Counted<DSRecordValueBuffer>, private LongTextSource {
public:
    DSRecordValueBuffer();
    explicit DSRecordValueBuffer(RecordLayoutPtr layout);
    DSRecordValueBuffer(const DSRecordValueBuffer&) = delete;
    DSRecordValueBuffer& operator=(const DSRecordValueBuffer&) = delete;
    virtual ~DSRecordValueBuffer();

    // Never null; a new buffer has an empty layout. Setting another layout drops all values.
    const RecordLayout& layout() const noexcept { return *layout_; }
    virtual void setLayout(RecordLayoutPtr layout);

    // --- Reading.
    // Read a value, which is valid until the buffer gets another record. It is null for a null that the
    // report doesn't convert to a default. `cursor` is for formulas that are evaluated on demand. `place`
    // must be from the buffer's layout.
    ErrorNumber getValue(const FieldPlace& place, const void*& value, DSRecordCursor* cursor = nullptr) {
        if (imagesLoaded_ && place.isInImage() && place.slot == FieldPlace::noSlot) {
            const BYTE* bytes = image(place.area).data();
            if (place.isReadInPlace(bytes)) {
                value = place.find(bytes);
                return errors::none;
            }
        }
        return readValue(place, value, cursor);
    }
    ErrorNumber getValue(const RDFieldDefinition& field, const void*& value,
                         DSRecordCursor* cursor = nullptr) {
        const FieldPlace* place = layout_->find(field);
        return place ? getValue(*place, value, cursor) : readUnplacedValue(field, value, cursor);
    }
    // Returns the value as an object that outlives the record; null for a null. This is the way to get a
    // blob's size and bytes.
    ErrorNumber getFieldValue(const RDFieldDefinition& field, DataValuePtr& value,
                              DSRecordCursor* cursor = nullptr);
    // Returns the images, to compare records by keys. Long texts that aren't loaded read as empty.
    RecordImages images() noexcept;

    // --- Filling.
    // Begins a record whose values are all null.
    void beginRecord();
    // Drops the record's values. The next record is loaded when a value is first read.
    void forgetRecord();
    // Called after the images were written directly. Their lengths are those of the layout.
    void setImagesLoaded() noexcept { imagesLoaded_ = true; }
    bool areImagesLoaded() const noexcept { return imagesLoaded_; }
    std::span<BYTE> image(RecordArea area) noexcept { return images_[static_cast<std::size_t>(area)]; }
    std::span<const BYTE> image(RecordArea area) const noexcept {
        return images_[static_cast<std::size_t>(area)];
    }

    // These store a value in an image and set its presence bit; a null pointer stores a null. A text that is
    // too long for its slot becomes a long text if the slot allows that, and is cut otherwise.
    void storeValue(const ValuePlace& place, const void* value);
    void storeText(const ValuePlace& place, TextView text);
    ErrorNumber storeFormulaResult(const FieldPlace& place, const FLValue& result);
    // Evaluates formulas of the formula image in the given order. The cursor must be on this buffer.
    ErrorNumber evaluateFormulas(std::span<const FieldPlace* const> formulas, DSRecordCursor& cursor);
    // A value of size 0 counts as a null.
    void storeMemo(const FieldPlace& place, DSMemoBlobValue value);

    DWORD getSequenceNumber() const noexcept;
    void setSequenceNumber(DWORD number) noexcept;

    // --- For the stores.
    // Returns the loaded long texts of one image, each with the offset of its slot.
    std::span<const DSMemoBlobValue> longTexts(RecordArea area) const noexcept {
        return longTexts_[static_cast<std::size_t>(area)];
    }
    void addLongText(RecordArea area, DSMemoBlobValue text);
    // The memos and blobs by slot. Those that were neither stored nor loaded are nulls.
    std::span<DSMemoBlobValue> memoValues() noexcept { return memoValues_; }
    std::span<const DSMemoBlobValue> memoValues() const noexcept { return memoValues_; }

protected:
    // Reads the values that `getValue` can't take directly from a loaded image.
    virtual ErrorNumber readValue(const FieldPlace& place, const void*& value, DSRecordCursor* cursor);
    virtual ErrorNumber readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                          DSRecordCursor* cursor);
    // These load missing images and long values. A plain buffer has no source for them: its values are null,
    // its long texts empty.
    virtual ErrorNumber fetchImages() { return errors::none; }
    virtual ErrorNumber fetchLongValue(const FieldPlace&) { return errors::none; }
    // Called when the buffer has begun another record.
    virtual void recordChanged() noexcept {}

private:
    const char16_t* findLongText(const ValuePlace& place) override;
    DSMemoBlobValue* longTextAt(const ValuePlace& place) noexcept;
    // Sets `value` to null for a null, and for a value that is in the image.
    ErrorNumber findLongValue(const FieldPlace& place, DSMemoBlobValue*& value);
    const void* alignedText(const ValuePlace& place);
    void dropLongValues() noexcept;

    RecordLayoutPtr layout_;
    std::vector<BYTE> images_[2];
    std::vector<DSMemoBlobValue> longTexts_[2];
    std::vector<DSMemoBlobValue> memoValues_;
    std::vector<bool> memosAtHand_;
    // Copies of the images, moved by one byte, to read the texts of older files that are at odd offsets.
    std::vector<BYTE> shiftedImages_[2];
    std::vector<BYTE> convertedResult_;
    bool imagesLoaded_ = false;
};

}  // namespace varnock
