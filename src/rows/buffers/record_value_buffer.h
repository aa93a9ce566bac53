// The values that one record brings with it: its two images, its long texts, its memos and blobs.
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

// Serves record after record without allocating. Counted; one that is a member or stands on the stack is
// given a use by its owner before any CountedPtr sees it.
class DSRecordValueBuffer : public Counted<DSRecordValueBuffer>, private LongTextSource {
public:
    DSRecordValueBuffer();
    explicit DSRecordValueBuffer(RecordLayoutPtr layout);
    DSRecordValueBuffer(const DSRecordValueBuffer&) = delete;
    DSRecordValueBuffer& operator=(const DSRecordValueBuffer&) = delete;
    virtual ~DSRecordValueBuffer();

    // Never none; that of a new buffer is empty. Setting another one drops all values.
    const RecordLayout& layout() const noexcept { return *layout_; }
    virtual void setLayout(RecordLayoutPtr layout);

    // --- Reading. The value stands until the buffer takes another record, and is none for a null that the
    // report doesn't convert. Formulas that are evaluated on demand get the cursor. Places are those of the
    // buffer's layout.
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
    // As an object that outlives the record; none for a null. This is the way to a blob's size and block.
    ErrorNumber getFieldValue(const RDFieldDefinition& field, DataValuePtr& value,
                              DSRecordCursor* cursor = nullptr);
    // For comparing by keys. Only loaded long texts are seen.
    RecordImages images() noexcept;

    // --- Filling. A record begins with all values null and its images in place.
    void beginRecord();
    // Begins a record whose images are fetched when a value is first asked for.
    void forgetRecord();
    // After the images were written directly. They are as long as the layout says.
    void setImagesLoaded() noexcept { imagesLoaded_ = true; }
    bool areImagesLoaded() const noexcept { return imagesLoaded_; }
    std::span<BYTE> image(RecordArea area) noexcept { return images_[static_cast<std::size_t>(area)]; }
    std::span<const BYTE> image(RecordArea area) const noexcept {
        return images_[static_cast<std::size_t>(area)];
    }

    // Into an image, with the presence bit; none stores a null. A text is cut to its slot or, where the slot
    // allows that, becomes a long text.
    void storeValue(const ValuePlace& place, const void* value);
    void storeText(const ValuePlace& place, TextView text);
    ErrorNumber storeFormulaResult(const FieldPlace& place, const FLValue& result);
    // Evaluates formulas of the formula image, in that order. The cursor stands on this buffer.
    ErrorNumber evaluateFormulas(std::span<const FieldPlace* const> formulas, DSRecordCursor& cursor);
    // A value of size 0 counts as a null.
    void storeMemo(const FieldPlace& place, DSMemoBlobValue value);

    DWORD getSequenceNumber() const noexcept;
    void setSequenceNumber(DWORD number) noexcept;

    // --- For the stores. The long texts of one image that are at hand, each with the offset of its slot.
    std::span<const DSMemoBlobValue> longTexts(RecordArea area) const noexcept {
        return longTexts_[static_cast<std::size_t>(area)];
    }
    void addLongText(RecordArea area, DSMemoBlobValue text);
    // By their slots; those that were neither stored nor asked for are nulls.
    std::span<DSMemoBlobValue> memoValues() noexcept { return memoValues_; }
    std::span<const DSMemoBlobValue> memoValues() const noexcept { return memoValues_; }

protected:
    // Reads the values that don't stand in a loaded image as they are.
    virtual ErrorNumber readValue(const FieldPlace& place, const void*& value, DSRecordCursor* cursor);
    virtual ErrorNumber readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                          DSRecordCursor* cursor);
    // What isn't at hand is asked for here. A plain buffer has nobody to ask: its values are null, its long
    // texts empty.
    virtual ErrorNumber fetchImages() { return errors::none; }
    virtual ErrorNumber fetchLongValue(const FieldPlace&) { return errors::none; }
    // Called when the images have become those of another record.
    virtual void recordChanged() noexcept {}

private:
    const char16_t* findLongText(const ValuePlace& place) override;
    DSMemoBlobValue* longTextAt(const ValuePlace& place) noexcept;
    // None for a value that is in the image, or null.
    ErrorNumber findLongValue(const FieldPlace& place, DSMemoBlobValue*& value);
    const void* alignedText(const ValuePlace& place);
    void dropLongValues() noexcept;

    RecordLayoutPtr layout_;
    std::vector<BYTE> images_[2];
    std::vector<DSMemoBlobValue> longTexts_[2];
    std::vector<DSMemoBlobValue> memoValues_;
    std::vector<bool> memosAtHand_;
    // Texts of older files that lie at odd offsets are read from these copies of the images, moved by a byte.
    std::vector<BYTE> shiftedImages_[2];
    std::vector<BYTE> convertedResult_;
    bool imagesLoaded_ = false;
};

}  // namespace varnock
