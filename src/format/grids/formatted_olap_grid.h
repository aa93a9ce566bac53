// An OLAP grid on a page. If it continues on further pages, labels above the grid are repeated there, but
// labels to its left aren't.
#pragma once

#include "format/grids/formatted_grid.h"
#include "format/grids/formatted_section_heading.h"

namespace varnock {

class RDOlapGridObject;

class PFFormattedOlapGridObject final : public PFFormattedGridObject {
public:
    explicit PFFormattedOlapGridObject(RDOlapGridObject& grid) noexcept;

    // Returns null if this piece shows no labels.
    const PFFormattedSectionHeading* sectionHeading() const noexcept { return heading_.get(); }
    bool findText(const TextSearch& search, LONG& position) const override;
    const PFFormattedReportObject* findObjectAt(POINT point) const override;
    std::vector<const PFFormattedReportObject*> collectObjectsOf(
        const RDReportObject& element) const override;

    void drawContent(CZDrawContext& context, POINT origin) const override;
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

private:
    ErrorNumber fetchValueGrid(const FormatArguments& arguments,
                               CountedPtr<DSValueGrid>& values) const override;
    bool isHidden(const DSValueGrid&, const DSGridHeaderNode& header) const override {
        return header.isNonLeaf;
    }
    std::unique_ptr<PFFormattedGridObject> createPiece() const override;
    ErrorNumber placeContent(const FormatArguments& arguments) override;

    RDOlapGridObject& olapGrid() const noexcept;
    ErrorNumber formatSectionHeading(const FormatArguments& arguments, std::size_t firstLine);

    std::unique_ptr<PFFormattedSectionHeading> heading_;
};

}  // namespace varnock
