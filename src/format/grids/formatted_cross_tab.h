// A cross-tab on a page: where its values come from, and which of its rows and columns are left out.
#pragma once

#include "format/grids/formatted_grid.h"

namespace varnock {

class RDCrossTabObject;

class PFFormattedCrossTabObject final : public PFFormattedGridObject {
public:
    explicit PFFormattedCrossTabObject(RDCrossTabObject& crossTab) noexcept;

    bool hasValues(const RecordCursor& cursor) const override;

private:
    ErrorNumber fetchValueGrid(const FormatArguments& arguments,
                               CountedPtr<DSValueGrid>& values) const override;
    bool isHidden(const DSValueGrid& values, const DSGridHeaderNode& header) const override;
    std::unique_ptr<PFFormattedGridObject> createPiece() const override;

    RDCrossTabObject& crossTab() const noexcept;
    bool isEmpty(const DSGridCell& cell) const;
};

}  // namespace varnock
