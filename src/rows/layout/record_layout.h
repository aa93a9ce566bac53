// Where the value of each field is kept while a report runs. The first-pass analysis makes a layout; buffers,
// the database's binding, the stores and the totallers read it.
#pragma once

#include <span>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "platform/base/counted.h"
#include "rows/layout/record_image.h"
#include "rows/values/field_values.h"

namespace varnock {

// Only the report's own thread may copy these.
struct FieldPlace : ValuePlace {
    static constexpr WORD noSlot = 0xFFFF;

    FieldPlace() = default;
    // With the field's type and lengths, and what replaces its nulls in that area.
    FieldPlace(RDFieldDefinition& field, RecordArea area, NullConversion nulls);

    // Empty once the field has been deleted.
    FieldReference field{FieldClaim::observe};
    // The field's own length, which may be more than the slot's.
    DWORD valueLength = 0;
    // Among the print-time values, or among the memos and blobs of a record.
    WORD slot = noSlot;
    // For a summary that the database computes for each of its grouped records: where the record has that.
    const FieldPlace* fromDatabase = nullptr;

    bool isMemoOrBlob() const noexcept { return isInImage() && isMemoOrBlobType(type); }
    // Formulas that could be evaluated while reading may have been put off until printing.
    EvaluationTime evaluationTime() const noexcept {
        if (isInImage()) return EvaluationTime::whileReading;
        return area == RecordArea::printTime ? EvaluationTime::whilePrinting : EvaluationTime::beforeReading;
    }
};

// Hands out the slots of one image, each at an even offset.
class ImageSlots {
public:
    // For so many values.
    explicit ImageSlots(std::size_t count) : length_(even(static_cast<DWORD>(count / 8 + 1))) {}

    void assign(ValuePlace& place) noexcept {
        place.presenceBit = count_++;
        place.offset = length_;
        length_ += even(place.length);
    }
    DWORD length() const noexcept { return length_; }

private:
    static constexpr DWORD even(DWORD length) noexcept { return length + (length & 1); }

    DWORD length_;
    WORD count_ = 0;
};

// Never changes: a report that has changed gets a new one.
class RecordLayout final : public Counted<RecordLayout> {
public:
    struct Contents {
        // In each area in the order in which they are read or evaluated. The layout numbers the memos and the
        // print-time values in that order. These begin with the formulas that are evaluated on demand; the
        // other formulas follow, then special variables, then level by level group names and summaries.
        std::vector<FieldPlace> places;
        // In the formula image: the running number of each group that is kept in record order.
        std::vector<ValuePlace> groupOrdinals;
        DWORD databaseLength = sequenceNumberLength;
        DWORD formulaLength = 0;
        WORD onDemandFormulaCount = 0;
        WORD printFormulaCount = 0;  // with those evaluated on demand
        // The first print-time slot of each level, from that of the whole report on.
        std::vector<WORD> levelStarts;
        NullConversion nulls;
    };

    explicit RecordLayout(Contents contents);
    RecordLayout(const RecordLayout&) = delete;
    RecordLayout& operator=(const RecordLayout&) = delete;
    // Only the two images, for readers that analyse no report.
    static CountedPtr<const RecordLayout> forFields(std::span<RDFieldDefinition* const> databaseFields,
                                                    std::span<RDFieldDefinition* const> formulas = {},
                                                    NullConversion nulls = {});

    // None for a field without a place, such as a parameter or a running total. Cheap enough for every value.
    const FieldPlace* find(const RDFieldDefinition& field) const noexcept {
        for (std::size_t at = hashOf(&field);; ++at) {
            const FieldPlace* place = index_[at & (index_.size() - 1)];
            if (!place || place->field.get() == &field) return place;
        }
    }
    std::span<const FieldPlace> places(RecordArea area) const noexcept {
        return places_[static_cast<std::size_t>(area)];
    }
    // By their slots.
    std::span<const FieldPlace* const> memoPlaces() const noexcept { return memoPlaces_; }
    // The texts of one image, by their offsets.
    std::span<const ValuePlace> textPlaces(RecordArea image) const noexcept {
        return textPlaces_[static_cast<std::size_t>(image)];
    }
    std::span<const ValuePlace> groupOrdinals() const noexcept { return contents_.groupOrdinals; }

    // With the sequence number. Even, unless the layout comes from an older file.
    DWORD databaseLength() const noexcept { return contents_.databaseLength; }
    // 0 when nothing is evaluated while reading.
    DWORD formulaLength() const noexcept { return contents_.formulaLength; }
    DWORD imageLength(RecordArea image) const noexcept {
        return image == RecordArea::formula ? formulaLength() : databaseLength();
    }
    NullConversion nulls() const noexcept { return contents_.nulls; }

    WORD onDemandFormulaCount() const noexcept { return contents_.onDemandFormulaCount; }
    WORD printFormulaCount() const noexcept { return contents_.printFormulaCount; }
    // Where the print-time values of the level and all deeper ones begin; their end for the details.
    WORD levelStart(WORD level) const noexcept;

    // The same fields at the same places.
    bool isEqual(const RecordLayout& other) const;
    // As far as values from the database are concerned.
    bool hasSameColumns(const RecordLayout& other) const;
    // Its records have all values of the other's records.
    bool hasAllColumnsOf(const RecordLayout& other) const;
    // Whether each bit and slot lies inside its image, behind the bits and apart from the others. The layout
    // of a file must pass this before anything is read by it.
    bool isSound() const;
    // For an image from a file: afterwards each text ends inside its slot.
    void endTexts(RecordArea area, BYTE* image) const noexcept;

private:
    static constexpr std::size_t areaCount = 5;

    static std::size_t hashOf(const RDFieldDefinition* field) noexcept {
        return reinterpret_cast<std::uintptr_t>(field) * std::uint64_t{0x9E3779B97F4A7C15} >> 40;
    }
    void buildIndex();
    bool hasSamePlaces(RecordArea area, const RecordLayout& other) const;

    Contents contents_;
    std::vector<FieldPlace> places_[areaCount];
    std::vector<const FieldPlace*> memoPlaces_;
    std::vector<ValuePlace> textPlaces_[2];
    // Open addressing; a power of two, and never full.
    std::vector<const FieldPlace*> index_;
};

using RecordLayoutPtr = CountedPtr<const RecordLayout>;

}  // namespace varnock
