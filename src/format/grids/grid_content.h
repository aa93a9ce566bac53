// What a grid shows, regardless of pages, and where it continues on a page.
#pragma once

#include <memory>

#include "format/objects/object_state.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

// The values of a grid, and which rows and columns are shown. Computed once for all pages and pieces, because
// all cells must be read to find the empty rows and columns.
struct GridContent {
    CountedPtr<DSValueGrid> values;
    // The indexes of visible rows and columns in the value grid, in ascending order.
    PerAxis<std::vector<WORD>> shown;
    // For each level, how much higher than designed the headings of columns must be for the longest name.
    std::vector<LONG> headingGrowth{};
};

// The place in a grid at which the next page continues it.
struct GridProgress {
    static constexpr DWORD afterRows = 0x10000;

    // The index of the row in the value grid, or `afterRows`.
    DWORD row = 0;
    // The line of labels; only in an OLAP grid.
    std::size_t labelLine = 0;

    friend auto operator<=>(const GridProgress&, const GridProgress&) = default;
};

// The state of a grid that continues at the top of a page.
class PFFormattedGridObjectState final : public PFFormattedReportObjectState {
public:
    PFFormattedGridObjectState(const RDReportObject& object, LONG offset, GridProgress progress,
                               std::shared_ptr<const GridContent> content)
        : PFFormattedReportObjectState(object, offset), progress_(progress), content_(std::move(content)) {}

    GridProgress progress() const noexcept { return progress_; }
    // Returns null after `releaseCaches`.
    const std::shared_ptr<const GridContent>& content() const noexcept { return content_; }

    bool isBeyond(const PFFormattedReportObjectState& earlier) const override {
        const auto* grid = dynamic_cast<const PFFormattedGridObjectState*>(&earlier);
        return !grid || progress_ > grid->progress_;
    }
    void releaseCaches() override { content_.reset(); }

private:
    GridProgress progress_;
    std::shared_ptr<const GridContent> content_;
};

}  // namespace varnock
