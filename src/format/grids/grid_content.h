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
};

// Where a grid goes on at the top of a page.
class PFFormattedGridObjectState final : public PFFormattedReportObjectState {
public:
    PFFormattedGridObjectState(const RDReportObject& object, LONG offset, WORD startRow,
                               std::shared_ptr<const GridContent> content)
        : PFFormattedReportObjectState(object, offset), startRow_(startRow), content_(std::move(content)) {}

    // In the value grid.
    WORD startRow() const noexcept { return startRow_; }
    // None once it has been let go.
    const std::shared_ptr<const GridContent>& content() const noexcept { return content_; }

    bool isBeyond(const PFFormattedReportObjectState& earlier) const override {
        const auto* grid = dynamic_cast<const PFFormattedGridObjectState*>(&earlier);
        return !grid || startRow_ > grid->startRow_;
    }
    void releaseCaches() override { content_.reset(); }

private:
    WORD startRow_;
    std::shared_ptr<const GridContent> content_;
};

}  // namespace varnock
