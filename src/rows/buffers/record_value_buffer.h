// The stored values of one record. Most of them are in two blocks of bytes, the record images
// (record_image.h); long texts, memos and blobs are stored separately.
#pragma once

#include "rows/layout/record_layout.h"
#include "rows/values/data_values.h"

namespace varnock {

class DSRecordCursor;
class FLValue;

namespace errors {
// The layout has no slot for the field.
inline constexpr ErrorNumber fieldHasNoSlot{29704};
}  // namespace errors

// A buffer for the stored values of one record, which can be reused for the next one without allocating
// memory. Reference-counted: if it is a member or a local variable, its owner must call `addRef` before any
// CountedPtr points to it.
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
    // Read a value, which is valid until the buffer gets another record. For a null, return a null pointer
    // or, if the report converts nulls, the default value. `cursor` is for formulas that are evaluated on
    // demand. `slot` must be from the buffer's layout.
    ErrorNumber getValue(const FieldSlot& slot, const void*& value, DSRecordCursor* cursor = nullptr) {
        if (imagesLoaded_ && slot.isInImage() && slot.index == FieldSlot::noIndex) {
            const BYTE* bytes = image(slot.area).data();
            if (slot.isReadInPlace(bytes)) {
                value = slot.find(bytes);
                return errors::none;
            }
        }
        return readValue(slot, value, cursor);
    }
    ErrorNumber getValue(const RDFieldDefinition& field, const void*& value,
                         DSRecordCursor* cursor = nullptr) {
        const FieldSlot* slot = layout_->find(field);
        return slot ? getValue(*slot, value, cursor) : readUnplacedValue(field, value, cursor);
    }
    // Returns the value as an object that outlives the record; null for a null. This is the way to get a
    // blob's size and bytes.
    ErrorNumber getFieldValue(const RDFieldDefinition& field, DataValuePtr& value,
                              DSRecordCursor* cursor = nullptr);
    // Returns pointers to the record's bytes, for comparisons by sort keys. Long texts that aren't loaded
    // read as empty.
    RecordImages images() noexcept;

    // --- Filling.
    // Begins a record whose values are all null.
    void beginRecord();
    // Drops the record's values. The next record is loaded when a value is first read.
    void forgetRecord();
    // Must be called after the record's bytes have been written directly into `image`.
    void setImagesLoaded() noexcept { imagesLoaded_ = true; }
    bool areImagesLoaded() const noexcept { return imagesLoaded_; }
    std::span<BYTE> image(RecordArea area) noexcept { return images_[static_cast<std::size_t>(area)]; }
    std::span<const BYTE> image(RecordArea area) const noexcept {
        return images_[static_cast<std::size_t>(area)];
    }

    // Store a value in the record; a null pointer stores a null. A text that is too long for its slot is cut,
    // unless the slot has the maximum length for slots: the whole text is then stored outside the slot.
    void storeValue(const ValueSlot& slot, const void* value);
    void storeText(const ValueSlot& slot, TextView text);
    ErrorNumber storeFormulaResult(const FieldSlot& slot, const FLValue& result);
    // Evaluates the formulas in this order, and stores their results in the record. The cursor must read the
    // record from this buffer.
    ErrorNumber evaluateFormulas(std::span<const FieldSlot* const> formulas, DSRecordCursor& cursor);
    // A value of size 0 counts as a null.
    void storeMemo(const FieldSlot& slot, DSMemoBlobValue value);

    DWORD getSequenceNumber() const noexcept;
    void setSequenceNumber(DWORD number) noexcept;

    // --- For the stores.
    // Returns the loaded long texts of `area`, each with the offset of its slot.
    std::span<const DSMemoBlobValue> longTexts(RecordArea area) const noexcept {
        return longTexts_[static_cast<std::size_t>(area)];
    }
    void addLongText(RecordArea area, DSMemoBlobValue text);
    // The memos and blobs by index. Those that were neither stored nor loaded are nulls.
    std::span<DSMemoBlobValue> memoValues() noexcept { return memoValues_; }
    std::span<const DSMemoBlobValue> memoValues() const noexcept { return memoValues_; }

protected:
    // Reads the values that `getValue` can't take directly from the loaded bytes.
    virtual ErrorNumber readValue(const FieldSlot& slot, const void*& value, DSRecordCursor* cursor);
    virtual ErrorNumber readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                          DSRecordCursor* cursor);
    // These load the record's bytes and its memos, blobs and long texts when they are first needed. This base
    // class loads nothing: values stay null, long texts empty.
    virtual ErrorNumber fetchImages() { return errors::none; }
    virtual ErrorNumber fetchLongValue(const FieldSlot&) { return errors::none; }
    // Called when the buffer has begun another record.
    virtual void recordChanged() noexcept {}

private:
    const char16_t* findLongText(const ValueSlot& slot) override;
    DSMemoBlobValue* longTextAt(const ValueSlot& slot) noexcept;
    // Finds a memo, a blob or a long text. Sets `value` to null for nulls and for all other values.
    ErrorNumber findLongValue(const FieldSlot& slot, DSMemoBlobValue*& value);
    const void* alignedText(const ValueSlot& slot);
    void dropLongValues() noexcept;

    RecordLayoutPtr layout_;
    std::vector<BYTE> images_[2];
    std::vector<DSMemoBlobValue> longTexts_[2];
    std::vector<DSMemoBlobValue> memoValues_;
    std::vector<bool> memosAtHand_;
    // Copies of `images_`, moved by one byte, so that the texts of older files at odd offsets get even
    // addresses.
    std::vector<BYTE> shiftedImages_[2];
    std::vector<BYTE> convertedResult_;
    bool imagesLoaded_ = false;
};

}  // namespace varnock
