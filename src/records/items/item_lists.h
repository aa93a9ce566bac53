// Functions that save and load lists of analysis items.
#pragma once

#include "foundation/records/record_fields.h"
#include "rows/values/archived_fields.h"

namespace varnock {

inline constexpr WORD analysisRecordVersion = 0x0701;

inline constexpr RecordKind shortAnalysisRecord(WORD tag) {
    return {.tag = tag, .version = analysisRecordVersion, .width = LengthWidth::one};
}

inline void analysisMark(RecordFields& record, WORD tag) {
    record.mark({.tag = tag, .version = analysisRecordVersion, .width = LengthWidth::none});
}

// The record tags that enclose a list: `head` is for the record with the number of items, `end` for the mark
// after the items. If older files may lack the list, `missingBefore` is the tag that they have in its place.
struct ItemListTags {
    WORD head;
    WORD end;
    WORD missingBefore = 0;
};

template <class Item, class Fields>
void itemListFields(RecordFields& record, ItemListTags tags, std::vector<Item>& items, Fields&& itemFields) {
    auto count = static_cast<WORD>(items.size());
    if (count != items.size()) return record.fail(errors::notSupported);
    const auto head = [&](RecordFields& inner) { inner.int16(count); };
    RecordKind kind = shortAnalysisRecord(tags.head);
    bool isThere = true;
    if (tags.missingBefore == 0) {
        record.record(kind, head);
    } else {
        kind.stopTag = tags.missingBefore;
        record.optionalRecord(kind, isThere, head);
    }
    if (!isThere) return;
    record.elements(items, count, itemFields);
    analysisMark(record, tags.end);
}

// Loads one item of the given kind from the oldest files. Returns false after an error, and if the file has
// none, which leaves the item unchanged.
template <class Read>
bool archivedItem(ArchiveFields& archive, WORD kind, ErrorNumber failure, Read&& read) {
    const WORD found = readArchivedKind(archive);
    if (archive.error() || found == 0) return false;
    archive.custom([&](CArchive& from) {
        ArchiveFields fields(from, found == kind ? errors::none : errors::wrongVersion);
        read(fields);
        return fields.error() ? setError(failure, fields.error()) : errors::none;
    });
    return !archive.error();
}

// Loads a count, and then as many items.
template <class Item, class Read>
void archivedItemList(ArchiveFields& archive, WORD kind, ErrorNumber failure, std::vector<Item>& items,
                      Read&& read) {
    items.clear();
    WORD count = 0;
    archive.int16(count);
    for (; count > 0 && !archive.error(); --count) {
        Item item;
        if (archivedItem(archive, kind, failure, [&](ArchiveFields& fields) { read(fields, item); }))
            items.push_back(item);
    }
}

}  // namespace varnock
