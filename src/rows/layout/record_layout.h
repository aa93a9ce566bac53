// The layout of records: where the value of each field is stored while a report runs. The first-pass analysis
// creates it; buffers, the database binding, the stores and the totallers use it.
#pragma once

#include <span>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "platform/base/counted.h"
#include "rows/layout/record_image.h"
#include "rows/values/field_values.h"

namespace varnock {

// The slot of a field's value. Only the report's own thread may copy it, because a copy registers a
// reference to the field.
struct FieldSlot : ValueSlot {
    static constexpr WORD noIndex = 0xFFFF;

    FieldSlot() = default;
    // Copies the type and lengths from the field, and finds the default for its nulls in this area.
    FieldSlot(RDFieldDefinition& field, RecordArea area, NullConversion nulls);

    // Empty once the field has been deleted.
    FieldReference field{FieldClaim::observe};
    // The field's own length, which may be more than the slot's.
    DWORD valueLength = 0;
    // The index among the print-time values, or among the memos and blobs of a record.
    WORD index = noIndex;
    // The slot of the same summary in the database's values, if the database has computed it; otherwise
    // null.
    const FieldSlot* fromDatabase = nullptr;

    bool isMemoOrBlob() const noexcept { return isInImage() && isMemoOrBlobType(type); }
    // Returns when the value is computed. This may be while printing, even for a formula that could be
    // evaluated while reading.
    EvaluationTime evaluationTime() const noexcept {
        if (isInImage()) return EvaluationTime::whileReading;
        return area == RecordArea::printTime ? EvaluationTime::whilePrinting : EvaluationTime::beforeReading;
    }
};

// Assigns slots to the values of one record image (record_image.h). Each slot begins at an even offset.
class ImageSlots {
public:
    // `count` is the number of values.
    explicit ImageSlots(std::size_t count) : length_(even(static_cast<DWORD>(count / 8 + 1))) {}

    void assign(ValueSlot& slot) noexcept {
        slot.presenceBit = count_++;
        slot.offset = length_;
        length_ += even(slot.length);
    }
    DWORD length() const noexcept { return length_; }

private:
    static constexpr DWORD even(DWORD length) noexcept { return length + (length & 1); }

    DWORD length_;
    WORD count_ = 0;
};

// The immutable layout of a report's records. A changed report gets a new one.
class RecordLayout final : public Counted<RecordLayout> {
public:
    struct Contents {
        // All slots. Those of one area are in the order in which their values are read or evaluated.
        // Print-time values begin with the formulas that are evaluated on demand. Other formulas, special
        // variables, and the group names and summaries of each level follow.
        std::vector<FieldSlot> slots;
        // The slots of groups' running numbers in the formula image. Only groups with the sort direction
        // `QVSortDirection::recordOrder` have running numbers.
        std::vector<ValueSlot> groupOrdinals;
        DWORD databaseLength = sequenceNumberLength;
        DWORD formulaLength = 0;
        WORD onDemandFormulaCount = 0;
        WORD printFormulaCount = 0;  // including those evaluated on demand
        // The first print-time slot of each level, beginning with level 0, the whole report.
        std::vector<WORD> levelStarts;
        NullConversion nulls;
    };

    explicit RecordLayout(Contents contents);
    RecordLayout(const RecordLayout&) = delete;
    RecordLayout& operator=(const RecordLayout&) = delete;
    // Creates a layout of only these fields, for code that reads records without analysing a report.
    static CountedPtr<const RecordLayout> forFields(std::span<RDFieldDefinition* const> databaseFields,
                                                    std::span<RDFieldDefinition* const> formulas = {},
                                                    NullConversion nulls = {});

    // Returns null for a field without a slot, such as a parameter or a running total. Fast enough to be
    // called for every value.
    const FieldSlot* find(const RDFieldDefinition& field) const noexcept {
        for (std::size_t at = hashOf(&field);; ++at) {
            const FieldSlot* slot = index_[at & (index_.size() - 1)];
            if (!slot || slot->field.get() == &field) return slot;
        }
    }
    std::span<const FieldSlot> slots(RecordArea area) const noexcept {
        return slots_[static_cast<std::size_t>(area)];
    }
    // The slots of memos and blobs, ordered by index.
    std::span<const FieldSlot* const> memoSlots() const noexcept { return memoSlots_; }
    // The slots of the texts in one image, ordered by offset.
    std::span<const ValueSlot> textSlots(RecordArea image) const noexcept {
        return textSlots_[static_cast<std::size_t>(image)];
    }
    std::span<const ValueSlot> groupOrdinals() const noexcept { return contents_.groupOrdinals; }

    // Includes the sequence number. Even, unless the layout comes from an older file.
    DWORD databaseLength() const noexcept { return contents_.databaseLength; }
    // 0 if records have no formula image. Includes the running numbers of groups.
    DWORD formulaLength() const noexcept { return contents_.formulaLength; }
    DWORD imageLength(RecordArea image) const noexcept {
        return image == RecordArea::formula ? formulaLength() : databaseLength();
    }
    NullConversion nulls() const noexcept { return contents_.nulls; }

    WORD onDemandFormulaCount() const noexcept { return contents_.onDemandFormulaCount; }
    WORD printFormulaCount() const noexcept { return contents_.printFormulaCount; }
    // Returns the index of the first print-time slot of this level or a deeper one; for the details, which
    // have none, the number of slots.
    WORD levelStart(WORD level) const noexcept;

    // Whether both layouts have the same fields in the same slots.
    bool isEqual(const RecordLayout& other) const;
    // Like `isEqual`, but only for values from the database.
    bool hasSameColumns(const RecordLayout& other) const;
    // Whether records of this layout have all values from the database that those of `other` have.
    bool hasAllColumnsOf(const RecordLayout& other) const;
    // Whether each bit and slot is inside its image, with the slots after the bits and none overlapping. A
    // layout from a file must pass this check before anything is read with it.
    bool isSound() const;
    // Ends each text at the end of its slot, because a damaged file may contain texts without a closing zero.
    void endTexts(RecordArea area, BYTE* image) const noexcept;

private:
    static constexpr std::size_t areaCount = 5;

    static std::size_t hashOf(const RDFieldDefinition* field) noexcept {
        return reinterpret_cast<std::uintptr_t>(field) * std::uint64_t{0x9E3779B97F4A7C15} >> 40;
    }
    void buildIndex();
    bool hasSameSlots(RecordArea area, const RecordLayout& other) const;

    Contents contents_;
    std::vector<FieldSlot> slots_[areaCount];
    std::vector<const FieldSlot*> memoSlots_;
    std::vector<ValueSlot> textSlots_[2];
    // A hash table with open addressing. Its size is a power of two, and it is never full.
    std::vector<const FieldSlot*> index_;
};

using RecordLayoutPtr = CountedPtr<const RecordLayout>;

}  // namespace varnock
