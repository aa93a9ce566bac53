// The labels of an OLAP grid on one page: as many of their lines as fit.
#pragma once

#include <vector>

#include "format/objects/formatted_text.h"

namespace varnock {

class RDOlapGridSectionHeadingObject;

// The labels that head an OLAP grid. All positions are relative to the corner of the grid.
class PFFormattedSectionHeading final : public PFFormattedReportObject {
public:
    PFFormattedSectionHeading(RDOlapGridSectionHeadingObject& heading, std::size_t firstLine) noexcept;

    // Places the lines that fit above the bottom limit, which is relative to the corner of the grid.
    ErrorNumber format(const FormatArguments& arguments) override;
    bool needsNewPage() const override { return nextLine_ == firstLine_; }
    bool isLeafObject() const override { return false; }
    // Returns the first line that isn't on this page.
    std::size_t nextLine() const noexcept { return nextLine_; }

    struct Label {
        std::unique_ptr<PFFormattedTextObject> text;
        // The number of the label's line on this page, and the label's number within the line.
        WORD line;
        WORD index;
    };
    const std::vector<Label>& labels() const noexcept { return labels_; }
    // Returns the label at the point, or else the heading itself; null if the point is outside.
    const PFFormattedReportObject* findObjectAt(POINT point) const;

    void drawContent(CZDrawContext& context, POINT origin) const override;
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override {
        return writeRecords(registry, {});
    }
    ErrorNumber writeRecords(FormatRegistry& registry, POINT gridCorner) const;

private:
    RDOlapGridSectionHeadingObject& design() const noexcept;
    // Appends the labels of the next line.
    ErrorNumber formatLine(const FormatArguments& outer, LONG top, LONG& bottom);

    std::size_t firstLine_;
    std::size_t nextLine_;
    std::vector<Label> labels_;
};

}  // namespace varnock
