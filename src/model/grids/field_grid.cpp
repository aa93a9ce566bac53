/*
 * Keeps the field objects of a cell in one flat list and presents it as a grid with a single row
 * or a single column. The arrangement alone decides which, so changing it moves no entry in the
 * list. Callers measure first and place afterwards: `getSize` may widen entries on the way, and
 * `setLeft` and `setTop` then step along by the entries' present widths and heights. `save` and
 * `load` agree on one order: a start record, the entries, an end mark. `loadArchive` reads a
 * different, older-style layout made of rows.
 */
#include "model/grids/field_grid.h"

#include <algorithm>

#include "fields/formats/font_colour_format.h"
#include "foundation/errors/error_chain.h"
#include "model/grids/grid_axis.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFieldGrid, CZObject)

namespace {

constexpr RecordKind startRecord{.tag = 219, .width = LengthWidth::one};
constexpr WORD endTag = 220;
// The gap between two columns. A horizontal margin is subtracted from it.
constexpr LONG defaultColumnGap = 16;

// Rejects `none` too, and numbers outside the enumeration, which a value read from a stream can
// hold.
bool isKnown(FieldArrangement arrangement) {
    return arrangement == FieldArrangement::belowOneAnother || arrangement == FieldArrangement::sideBySide;
}

}  // namespace

ErrorNumber RDFieldGrid::setArrangement(FieldArrangement arrangement) {
    if (!isKnown(arrangement)) return setError(errors::notSupported);
    arrangement_ = arrangement;
    return errors::none;
}

// Three entries side by side make 1 row and 3 columns, so (0, 2) gives entry 2. An empty grid has
// 0 rows and 0 columns, so every index fails the check.
RDReportObject* RDFieldGrid::getAt(std::size_t row, std::size_t column) const {
    // There is one row or one column, so one of the two indexes is 0.
    return row < getRowCount() && column < getColumnCount() ? entries_[row + column].get() : nullptr;
}

// Compares addresses, not contents. Returns the number of entries if the object isn't here, and
// the callers test for that.
std::size_t RDFieldGrid::indexOf(const RDReportObject& entry) const {
    const auto found = std::ranges::find_if(entries_, [&](const Entry& one) { return one.get() == &entry; });
    return static_cast<std::size_t>(found - entries_.begin());
}

bool RDFieldGrid::contains(const RDReportObject& entry) const {
    return indexOf(entry) < entries_.size();
}

// Entry 2 is at row 2, column 0 below one another, but at row 0, column 2 side by side. If the
// entry isn't found, `row` and `column` keep their old values.
bool RDFieldGrid::findEntry(const RDReportObject& entry, std::size_t& row, std::size_t& column) const {
    const std::size_t index = indexOf(entry);
    if (index == entries_.size()) return false;
    row = isSideBySide() ? 0 : index;
    column = isSideBySide() ? index : 0;
    return true;
}

// For an entry that isn't here, the index is one past the end, which `removeAtIndex` answers with
// null.
RDFieldGrid::Entry RDFieldGrid::removeEntry(const RDReportObject& entry) {
    return removeAtIndex(indexOf(entry));
}

RDFieldGrid::Entry RDFieldGrid::removeAtIndex(std::size_t index) {
    if (index >= entries_.size()) return nullptr;
    // Takes the entry out before erasing its place, because `erase` would otherwise delete the
    // object. Later entries then move down by one index.
    Entry removed = std::move(entries_[index]);
    entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(index));
    return removed;
}

template <class Visit>
void RDFieldGrid::forEachInColumn(std::size_t column, Visit&& visit) const {
    for (std::size_t row = 0; row < getRowCount(); ++row) {
        if (RDReportObject* entry = getAt(row, column)) visit(*entry);
    }
}

template <class Visit>
void RDFieldGrid::forEachInRow(std::size_t row, Visit&& visit) const {
    for (std::size_t column = 0; column < getColumnCount(); ++column) {
        if (RDReportObject* entry = getAt(row, column)) visit(*entry);
    }
}

// Needs two passes, because the widest entry is only known after the first. With widths of 500 and
// 900 and a margin of 20, both entries become 900 wide and the result is 940.
LONG RDFieldGrid::getColumnWidth(std::size_t column) {
    if (entries_.empty()) return 0;
    LONG widest = 0;
    forEachInColumn(column,
                    [&](const RDReportObject& entry) { widest = std::max(widest, entry.getWidth()); });
    forEachInColumn(column, [&](RDReportObject& entry) {
        if (entry.getWidth() != widest) entry.setWidth(widest);
    });
    return widest + 2 * horizontalMargin_;
}

// The width is that of the entries themselves, without the margins that `getColumnWidth` adds.
void RDFieldGrid::setColumnWidth(std::size_t column, LONG width) {
    forEachInColumn(column, [&](RDReportObject& entry) { entry.setWidth(width); });
}

// Measures only the first entry of the row and changes nothing. Past the last row it returns 0,
// without margins.
LONG RDFieldGrid::getRowHeight(std::size_t row) const {
    const RDReportObject* first = getAt(row, 0);
    return first ? first->getHeight() + 2 * verticalMargin_ : 0;
}

void RDFieldGrid::setRowHeight(std::size_t row, LONG height) {
    forEachInRow(row, [&](RDReportObject& entry) { entry.setHeight(height); });
}

void RDFieldGrid::setMargins(const SIZE& margins) noexcept {
    horizontalMargin_ = boundedLength(margins.cx);
    verticalMargin_ = boundedLength(margins.cy);
}

// A margin of 10 leaves a gap of 6. From a margin of 16 on, the gap is 0 and never negative.
LONG RDFieldGrid::columnGap() const {
    return std::max<LONG>(defaultColumnGap - horizontalMargin_, 0);
}

// Can't be const, because `getColumnWidth` may widen entries. Two entries side by side, 300 and
// 400 wide with a margin of 4, give 308 + 12 + 408 = 728. The gap counts only between columns, and
// an empty grid measures 0 by 0.
SIZE RDFieldGrid::getSize() {
    SIZE size{};
    for (std::size_t row = 0; row < getRowCount(); ++row) size.cy = keptLength(size.cy + getRowHeight(row));
    for (std::size_t column = 0; column < getColumnCount(); ++column) {
        if (column > 0) size.cx += columnGap();
        size.cx = keptLength(size.cx + getColumnWidth(column));
    }
    return size;
}

// Below one another, the width goes to all entries, since they share column 0, while the height
// goes to this entry only. Side by side it is the reverse.
bool RDFieldGrid::resizeEntry(const RDReportObject& entry, const RECT& rect, std::size_t& row,
                              std::size_t& column) {
    if (!findEntry(entry, row, column)) return false;
    setColumnWidth(column, rect.right - rect.left);
    setRowHeight(row, rect.bottom - rect.top);
    return true;
}

LONG RDFieldGrid::getMaxLineHeight(const RDReportObject& excluded, LONG height, std::size_t row) const {
    forEachInRow(row, [&](const RDReportObject& entry) {
        const RDFontColour* format = &entry == &excluded ? nullptr : entry.getFontColour();
        // Leaves the function for this entry only, so the excluded entry and those without a font
        // don't affect the maximum kept in `height`.
        if (!format || !format->font) return;
        const LogicalFont& font = *format->font;
        height = std::max(height, font.ascent() + font.descent() + font.externalLeading());
    });
    return height;
}

void RDFieldGrid::setLeft(LONG x) {
    for (std::size_t row = 0; row < getRowCount(); ++row) {
        // Starts again for each row, so entries below one another share the same left edge.
        LONG left = x + horizontalMargin_;
        forEachInRow(row, [&](RDReportObject& entry) {
            entry.setLeft(left);
            left = keptLength(left + entry.getWidth() + horizontalMargin_ + columnGap());
        });
    }
}

void RDFieldGrid::setTop(LONG y) {
    for (std::size_t row = 0; row < getRowCount(); ++row) {
        // `y` carries the start of the next row. From 0, with a margin of 10 and heights of 200,
        // the first top is 10, `y` becomes 220 and the second top is 230.
        const LONG top = y + verticalMargin_;
        forEachInRow(row, [&](RDReportObject& entry) {
            entry.setTop(top);
            y = keptLength(top + entry.getHeight() + verticalMargin_);
        });
    }
}

ErrorNumber RDFieldGrid::save(TslvStream& stream) const {
    const auto count = static_cast<WORD>(entries_.size());
    // The record holds the count in 16 bits. 65536 entries would be written as 0, so this fails
    // before anything is written.
    if (count != entries_.size()) return setError(errors::notSupported);
    const ErrorNumber error = saveRecord(stream, startRecord, [&](RecordFields& record) {
        // Uses copies, because the record takes its fields by reference and this method is const.
        LONG horizontal = horizontalMargin_;
        LONG vertical = verticalMargin_;
        FieldArrangement arrangement = arrangement_;
        record.int32(horizontal);
        record.int32(vertical);
        record.spare16(count);
        record.spare16(count);              // the number of entries in the only row or column
        record.spare16(count > 0 ? 1 : 0);  // one row or column, unless there are no entries
        record.packed15(arrangement);
    });
    if (error) return error;
    for (const Entry& entry : entries_) {
        if (ErrorNumber failure = entry->save(stream)) return failure;
    }
    return saveMark(stream, endTag);
}

ErrorNumber RDFieldGrid::load(TslvStream& stream, const ReadEntry& readEntry) {
    DWORD count = 0;
    const ErrorNumber error = loadRecord(stream, startRecord, [&](RecordFields& record) {
        WORD length = 0;
        WORD breadth = 0;
        record.int32(horizontalMargin_);
        record.int32(verticalMargin_);
        // The margins were read straight into the members, so this passes them through the same
        // limits as margins set by a caller.
        setMargins(margins());
        record.int16(count);
        record.int16(length);
        record.int16(breadth);
        record.whileBytesRemain();
        record.packed15(arrangement_);
        // Without a known arrangement, the entries are counted from both dimensions and put below
        // one another: 2 and 3 give 6 entries. The cast makes the product unsigned, so even 65535
        // times 65535 fits.
        if (!isKnown(arrangement_)) {
            count = DWORD{length} * breadth;
            arrangement_ = FieldArrangement::belowOneAnother;
        }
    });
    if (error) return error;
    // Doesn't check the count first: if it is too large, reading fails after the last entry.
    for (; count > 0; --count) {
        Entry entry;
        if (ErrorNumber failure = readEntry(stream, entry)) return failure;
        // A reader may succeed without giving an entry. The list must not contain null, because
        // `save` and the cell's `loadArchive` use entries without a check.
        if (!entry) return setError(errors::invalidRecord);
        addEntry(std::move(entry));
    }
    return loadMark(stream, endTag);
}

ErrorNumber RDFieldGrid::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    WORD rows = 0;
    fields.version();
    fields.int32(horizontalMargin_);
    fields.int32(verticalMargin_);
    setMargins(margins());
    fields.skip16();
    fields.int16(rows);
    // Adds the entries of all rows to the one list, in the order read. Stops at the first error,
    // so a wrong row count doesn't keep the loop going.
    for (; rows > 0 && !fields.error(); --rows) {
        std::vector<Entry> row;
        fields.objects(row);
        for (Entry& entry : row) {
            if (entry) addEntry(std::move(entry));
        }
    }
    return fields.error();
}

}  // namespace varnock
