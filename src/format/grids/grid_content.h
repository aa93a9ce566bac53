// What a grid shows, before anything is known of pages.
#pragma once

#include <memory>

#include "format/objects/object_state.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

// Finding the empty rows and columns takes all cells, so it is done once for all pages and pieces.
struct GridContent {
    CountedPtr<DSValueGrid> values;
    // Indexes in the value grid of the rows and columns that aren't hidden, in rising order.
    PerAxis<std::vector<WORD>> shown;
    // By level: what the longest name above columns needs beyond the designed height.
    std::vector<LONG> headingGrowth{};
};

// What a page begins with.
struct GridProgress {
    static constexpr DWORD afterRows = 0x10000;

    // In the value grid.
    DWORD row = 0;
    // The line of labels, in an OLAP grid.
    std::size_t labelLine = 0;

    friend auto operator<=>(const GridProgress&, const GridProgress&) = default;
};

// Where a grid goes on at the top of a page.
class PFFormattedGridObjectState final : public PFFormattedReportObjectState {
public:
    PFFormattedGridObjectState(const RDReportObject& object, LONG offset, GridProgress progress,
                               std::shared_ptr<const GridContent> content)
        : PFFormattedReportObjectState(object, offset), progress_(progress), content_(std::move(content)) {}

    GridProgress progress() const noexcept { return progress_; }
    // None once `releaseCaches` has dropped it.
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
