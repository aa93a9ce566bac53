// Facts about a report's areas and sections, computed once instead of for every record.
#pragma once

#include <vector>

#include "platform/base/types.h"

namespace varnock {

class RDArea;
class RDDrawingObject;
class RDGroupAreaPair;
class RDReportDefinition;
class RDReportObject;
class RDSection;

struct PFSectionWorkEntry {
    RDSection* section = nullptr;
    // In the order in which they are formatted and drawn, without lines and boxes.
    std::vector<RDReportObject*> objects;
    // The index of the section's first object among all objects of the report.
    std::size_t firstObject = 0;
    // The lines and boxes that begin in the section.
    std::vector<RDDrawingObject*> drawings;
    // Whether formulas of the section or its area may change variables.
    bool usesVariables = false;
    // Whether a format formula of the section, its area or its objects may change variables each time it
    // runs.
    bool hasCountingFormats = false;
    bool hasSubreports = false;
    // Whether the section's objects must be formatted even while pages are counted, because its height or its
    // changes to variables depend on them.
    bool mustFormatWhenCounting = false;
    // Whether the number of pages may decide if the section is shown, how high it is, or what continues on
    // later pages.
    bool followsPageCount = false;

    // Whether a line or box begins or ends in the section, or crosses it from another section of the body.
    bool hasDrawings = false;
    // The lowest point in the section of lines and boxes that begin or end there.
    LONG drawingsBottom = 0;
};

struct PFAreaWorkEntry {
    RDArea* area = nullptr;
    // Null if the area doesn't belong to a group.
    const RDGroupAreaPair* group = nullptr;
    // 0 for the report, then the groups and the details.
    WORD level = 0;
    // 0 for page areas, 1 for report areas, then the groups and the details.
    WORD flowLevel = 0;
    std::vector<PFSectionWorkEntry> sections;
    bool isInColumns = false;
    bool usesVariables = false;
    // Whether a page can end in the area. Not valid for drill-down views, or if a host listens to format
    // events.
    bool mayEndPage = true;
};

// A line or box that ends in another section than the one it begins in.
struct PFSpanningDrawing {
    RDDrawingObject* object;
    // The positions of the start and end sections in the report.
    LONG startOrder;
    LONG endOrder;
};

class PFReportWorkLists {
public:
    explicit PFReportWorkLists(const RDReportDefinition& report);

    WORD groupCount() const noexcept { return static_cast<WORD>(headers_.size() - 1); }
    const PFAreaWorkEntry& header(WORD level) const noexcept { return headers_[level]; }
    const PFAreaWorkEntry& footer(WORD level) const noexcept { return footers_[level]; }
    const PFAreaWorkEntry& details() const noexcept { return details_; }
    // Return an entry whose `area` is null if the report has no page areas.
    const PFAreaWorkEntry& pageHeader() const noexcept { return pageHeader_; }
    const PFAreaWorkEntry& pageFooter() const noexcept { return pageFooter_; }

    const std::vector<PFSpanningDrawing>& spanningDrawings() const noexcept { return spanningDrawings_; }
    std::size_t objectCount() const noexcept { return objectCount_; }
    // Whether a running total has formulas that may change variables.
    bool totalsUseVariables() const noexcept { return totalsUseVariables_; }
    // Whether any section depends on the number of pages, and may therefore change this number.
    bool pageCountMovesSections() const noexcept { return pageCountMovesSections_; }

private:
    PFAreaWorkEntry buildAreaEntry(RDArea& area, WORD level, WORD flowLevel);
    // Sets the members about lines and boxes, once all sections are known.
    void noteDrawings(PFAreaWorkEntry& area) const;
    PFSectionWorkEntry buildSectionEntry(RDSection& section);

    std::vector<PFAreaWorkEntry> headers_;
    std::vector<PFAreaWorkEntry> footers_;
    PFAreaWorkEntry details_;
    PFAreaWorkEntry pageHeader_;
    PFAreaWorkEntry pageFooter_;
    std::vector<PFSpanningDrawing> spanningDrawings_;
    std::size_t objectCount_ = 0;
    bool totalsUseVariables_ = false;
    bool pageCountMovesSections_ = false;
};

}  // namespace varnock
