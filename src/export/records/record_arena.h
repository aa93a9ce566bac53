// Memory for the records that modules read. A tree of them ends as a whole, with its arena.
#pragma once

#include <algorithm>
#include <memory_resource>
#include <span>

#include "export/protocol/report_records.h"
#include "platform/text/string.h"

namespace varnock {

class RDArea;
class RDFontColour;
class RDParagraphElement;
class RDReportObject;
class RDSection;
struct ShownFormats;

// What a record describes. It stands behind the record, where no module reads, so that services know what is
// meant when a module hands the record back.
struct RecordOrigin {
    RDReportObject* object = nullptr;
    RDParagraphElement* element = nullptr;  // of the object's text
    RDSection* section = nullptr;
    RDArea* area = nullptr;
    // What the formats of a grid's cell say, if it has formulas.
    const ShownFormats* cellFormats = nullptr;
};

// Of the element or, for a whole text, of its first one; none for an object without writing.
const RDFontColour* designedFontOf(const RecordOrigin& origin);

// Of a record that an arena made.
inline const RecordOrigin& originOf(const void* record) {
    const std::size_t size = *static_cast<const std::uint16_t*>(record);
    const std::size_t padded =
        (size + alignof(RecordOrigin) - 1) / alignof(RecordOrigin) * alignof(RecordOrigin);
    return *reinterpret_cast<const RecordOrigin*>(static_cast<const std::byte*>(record) + padded);
}

class RecordArena {
public:
    // All zeros but for its size.
    template <class Record>
    Record& make(const RecordOrigin& origin = {}) {
        struct Whole {
            Record record;
            RecordOrigin origin;
        };
        Whole& whole = *new (memory_.allocate(sizeof(Whole), alignof(Whole))) Whole{{}, origin};
        whole.record.size = sizeof(Record);
        return whole.record;
    }
    // None for no elements.
    template <class Element>
    Element* makeArray(std::size_t count) {
        if (count == 0) return nullptr;
        auto* elements = static_cast<Element*>(memory_.allocate(count * sizeof(Element), alignof(Element)));
        std::uninitialized_value_construct_n(elements, count);
        return elements;
    }
    // A record for each item; a list ends where its count can't go on.
    template <class Count, class Record, class Items, class Describe>
    void makeList(Count& count, const Record* const*& list, const Items& items, Describe describe) {
        count =
            static_cast<Count>(std::min<std::size_t>(std::size(items), std::numeric_limits<Count>::max()));
        const Record** records = makeArray<const Record*>(count);
        auto item = std::begin(items);
        for (Count i = 0; i < count; ++i, ++item) records[i] = describe(*item);
        list = records;
    }
    ExportText copy(TextView text, TextView more = {}) {
        char16_t* units = makeArray<char16_t>(text.size() + more.size() + 1);
        std::ranges::copy(more, std::ranges::copy(text, units).out);
        return units;
    }

    // A small tree is made again without any allocation.
    void clear() { memory_.release(); }

private:
    alignas(std::max_align_t) std::byte first_[4096];
    std::pmr::monotonic_buffer_resource memory_{first_, sizeof first_};
};

}  // namespace varnock
