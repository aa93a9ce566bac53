// The fields in one cell of a cross-tab: below one another, or side by side.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "model/objects/report_object.h"

namespace varnock {

enum class FieldArrangement : DWORD { belowOneAnother = 0, sideBySide = 1, none = 0xFFFFFFFF };

// Owns its entries, the cell's field objects. They keep their order whatever the arrangement.
class RDFieldGrid : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDFieldGrid)

    using Entry = std::unique_ptr<RDReportObject>;
    // Reads the next entry of the cell from the stream.
    using ReadEntry = std::function<ErrorNumber(TslvStream& stream, Entry& entry)>;

    explicit RDFieldGrid(FieldArrangement arrangement = FieldArrangement::belowOneAnother)
        : arrangement_(arrangement) {}

    FieldArrangement arrangement() const noexcept { return arrangement_; }
    // notSupported, and no change, for anything but the two arrangements.
    ErrorNumber setArrangement(FieldArrangement arrangement);

    std::size_t entryCount() const noexcept { return entries_.size(); }
    std::size_t getRowCount() const noexcept { return isSideBySide() ? !entries_.empty() : entries_.size(); }
    std::size_t getColumnCount() const noexcept {
        return isSideBySide() ? entries_.size() : !entries_.empty();
    }
    // None where there is no entry.
    RDReportObject* getAt(std::size_t row, std::size_t column) const;
    RDReportObject* getAtIndex(std::size_t index) const {
        return index < entries_.size() ? entries_[index].get() : nullptr;
    }
    bool contains(const RDReportObject& entry) const;
    bool findEntry(const RDReportObject& entry, std::size_t& row, std::size_t& column) const;

    void addEntry(Entry entry) { entries_.push_back(std::move(entry)); }
    // The caller's from then on; none when it isn't there.
    Entry removeEntry(const RDReportObject& entry);
    Entry removeAtIndex(std::size_t index);

    // On each side of every entry.
    SIZE margins() const noexcept { return {horizontalMargin_, verticalMargin_}; }
    void setMargins(const SIZE& margins) noexcept;
    // Between two columns, beyond the margins.
    LONG columnGap() const;
    // In twips, with the margins. All entries of a column get the width of the widest one.
    LONG getColumnWidth(std::size_t column);
    void setColumnWidth(std::size_t column, LONG width);
    LONG getRowHeight(std::size_t row) const;
    void setRowHeight(std::size_t row, LONG height);
    SIZE getSize();
    // The entry's column and row become as large as the rectangle.
    bool resizeEntry(const RDReportObject& entry, const RECT& rect, std::size_t& row, std::size_t& column);
    // `height`, or that of a higher line in another entry of the row.
    LONG getMaxLineHeight(const RDReportObject& excluded, LONG height, std::size_t row) const;
    // The cell's area begins there; the entries are placed inside it.
    void setLeft(LONG x);
    void setTop(LONG y);

    ErrorNumber save(TslvStream& stream) const override;
    // Into an empty grid. After an error, the entries before it are there.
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
