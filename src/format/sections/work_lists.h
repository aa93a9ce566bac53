// What is worked out once about a report's areas and sections, so that it needn't be for every record.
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
    // The number of the first one among all of the report.
    std::size_t firstObject = 0;
    // The lines and boxes that begin in it.
    std::vector<RDDrawingObject*> drawings;
    // Its formulas, with those of its area, may change variables.
    bool usesVariables = false;
    // Some formula of a format, its own or of its area or objects, may change variables whenever it is asked.
    bool hasCountingFormats = false;
    bool hasSubreports = false;
    // Its height, or what its formulas leave behind, isn't known without its objects.
    bool mustFormatWhenCounting = false;
    // The number of pages may decide if it is shown, how high it is or what goes on to later pages.
    bool followsPageCount = false;

    // A line or box begins or ends in it, or runs through it from another section of the body.
    bool hasDrawings = false;
    // How far down the lines and boxes reach that begin or end in it.
    LONG drawingsBottom = 0;
};

struct PFAreaWorkEntry {
    RDArea* area = nullptr;
    // For the areas of a group; else none.
    const RDGroupAreaPair* group = nullptr;
    // The report is 0, then come the groups and the details.
    WORD level = 0;
    // The page is 0, the report 1, then come the groups and the details.
    WORD flowLevel = 0;
    std::vector<PFSectionWorkEntry> sections;
    bool isInColumns = false;
    bool usesVariables = false;
    // False when no page can end in it, outside drill-down views and unless a host steps in.
    bool mayEndPage = true;
};

// A line or box that ends in another section than the one it begins in.
struct PFSpanningDrawing {
    RDDrawingObject* object;
    // In the order of the report's sections.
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
    // These two have no area in a report without page areas.
    const PFAreaWorkEntry& pageHeader() const noexcept { return pageHeader_; }
    const PFAreaWorkEntry& pageFooter() const noexcept { return pageFooter_; }

    const std::vector<PFSpanningDrawing>& spanningDrawings() const noexcept { return spanningDrawings_; }
    std::size_t objectCount() const noexcept { return objectCount_; }
    // Some running total has formulas that may change variables.
    bool totalsUseVariables() const noexcept { return totalsUseVariables_; }
    // Some section follows the number of pages, which then follows from itself.
    bool pageCountMovesSections() const noexcept { return pageCountMovesSections_; }

private:
    PFAreaWorkEntry buildAreaEntry(RDArea& area, WORD level, WORD flowLevel);
    // Once all sections are known.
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
