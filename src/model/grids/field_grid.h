// The fields in one cell of a cross-tab: below one another, or side by side.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "model/objects/report_object.h"

namespace varnock {

enum class FieldArrangement : DWORD { belowOneAnother = 0, sideBySide = 1, none = 0xFFFFFFFF };

// Owns its entries, the cell's field objects. Their order doesn't depend on the arrangement.
class RDFieldGrid : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDFieldGrid)

    using Entry = std::unique_ptr<RDReportObject>;
    // Reads the next entry of the cell from the stream.
    using ReadEntry = std::function<ErrorNumber(TslvStream& stream, Entry& entry)>;

    explicit RDFieldGrid(FieldArrangement arrangement = FieldArrangement::belowOneAnother)
        : arrangement_(arrangement) {}

    FieldArrangement arrangement() const noexcept { return arrangement_; }
    // Fails with notSupported, and changes nothing, if `arrangement` is `none` or unknown.
    ErrorNumber setArrangement(FieldArrangement arrangement);

    std::size_t entryCount() const noexcept { return entries_.size(); }
    std::size_t getRowCount() const noexcept { return isSideBySide() ? !entries_.empty() : entries_.size(); }
    std::size_t getColumnCount() const noexcept {
        return isSideBySide() ? entries_.size() : !entries_.empty();
    }
    // Returns null if the grid has no entry at this place.
    RDReportObject* getAt(std::size_t row, std::size_t column) const;
    RDReportObject* getAtIndex(std::size_t index) const {
        return index < entries_.size() ? entries_[index].get() : nullptr;
    }
    bool contains(const RDReportObject& entry) const;
    bool findEntry(const RDReportObject& entry, std::size_t& row, std::size_t& column) const;

    void addEntry(Entry entry) { entries_.push_back(std::move(entry)); }
    // Removes the entry and passes it to the caller. Returns null if the grid doesn't have it.
    Entry removeEntry(const RDReportObject& entry);
    Entry removeAtIndex(std::size_t index);

    // The margin on each side of every entry.
    SIZE margins() const noexcept { return {horizontalMargin_, verticalMargin_}; }
    void setMargins(const SIZE& margins) noexcept;
    // Returns the gap between two columns, in addition to the margin.
    LONG columnGap() const;
    // Returns the width in twips, with the margins. First widens all entries of the column to the widest one.
    LONG getColumnWidth(std::size_t column);
    void setColumnWidth(std::size_t column, LONG width);
    LONG getRowHeight(std::size_t row) const;
    void setRowHeight(std::size_t row, LONG height);
    SIZE getSize();
    // Resizes the entry's column and row to the size of `rect`, and returns their indexes in `column` and
    // `row`. Returns false if the entry isn't in the grid.
    bool resizeEntry(const RDReportObject& entry, const RECT& rect, std::size_t& row, std::size_t& column);
    // Returns the height of the tallest text line in the row's other entries, but at least `height`.
    LONG getMaxLineHeight(const RDReportObject& excluded, LONG height, std::size_t row) const;
    // Place the entries in an area that begins at this position.
    void setLeft(LONG x);
    void setTop(LONG y);

    ErrorNumber save(TslvStream& stream) const override;
    // Loads the entries into an empty grid. After an error, the entries loaded so far remain.
    ErrorNumber load(TslvStream& stream, const ReadEntry& readEntry);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    bool isSideBySide() const noexcept { return arrangement_ == FieldArrangement::sideBySide; }
    std::size_t indexOf(const RDReportObject& entry) const;
    // Calls the function with each entry of the column or of the row.
    template <class Visit>
    void forEachInColumn(std::size_t column, Visit&& visit) const;
    template <class Visit>
    void forEachInRow(std::size_t row, Visit&& visit) const;

    std::vector<Entry> entries_;
    LONG horizontalMargin_ = 0;
    LONG verticalMargin_ = 0;
    FieldArrangement arrangement_;
};

}  // namespace varnock
