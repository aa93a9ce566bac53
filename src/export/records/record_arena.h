// Memory for the records that modules read. All records of an arena are freed together.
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

// What a record describes. The arena stores it behind the record, where no module reads, so that a service
// finds it when a module passes the record back.
struct RecordOrigin {
    RDReportObject* object = nullptr;
    RDParagraphElement* element = nullptr;  // an element of the object's text
    RDSection* section = nullptr;
    RDArea* area = nullptr;
    // The evaluated formats of a grid's cell, or null if it has no formulas.
    const ShownFormats* cellFormats = nullptr;
};

// Returns the font of the element or, for a whole text, of its first element. Returns null for an object
// without text.
const RDFontColour* designedFontOf(const RecordOrigin& origin);

// Returns the origin of a record, which must come from an arena.
inline const RecordOrigin& originOf(const void* record) {
    const std::size_t size = *static_cast<const std::uint16_t*>(record);
    const std::size_t padded =
        (size + alignof(RecordOrigin) - 1) / alignof(RecordOrigin) * alignof(RecordOrigin);
    return *reinterpret_cast<const RecordOrigin*>(static_cast<const std::byte*>(record) + padded);
}

class RecordArena {
public:
    // Creates a record in which all members but the size are 0.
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
    // Returns null if `count` is 0.
    template <class Element>
    Element* makeArray(std::size_t count) {
        if (count == 0) return nullptr;
        auto* elements = static_cast<Element*>(memory_.allocate(count * sizeof(Element), alignof(Element)));
        std::uninitialized_value_construct_n(elements, count);
        return elements;
    }
    // Creates a list with a record for each item. If there are more items than `Count` can express, leaves
    // out the rest.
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

    // Frees all records. The next small records fit into the arena's own memory, without any allocation.
    void clear() { memory_.release(); }

private:
    alignas(std::max_align_t) std::byte first_[4096];
    std::pmr::monotonic_buffer_resource memory_{first_, sizeof first_};
};

}  // namespace varnock
