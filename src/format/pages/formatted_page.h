// One page of a view: its sections, and the lines and boxes that run through them.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "format/pages/page_flow.h"
#include "format/sections/formatted_section.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class DSDataSourceBase;
class PFReportWorkLists;

// Return the size of the report's page without margins, and the width of each sheet of paper that the page
// takes.
SIZE contentSizeOf(const RDReportDefinition& report);
LONG sheetWidthOf(const RDReportDefinition& report);

// The position of a search on a page: a section in the order of printing, an object in reading order, and a
// character. In a backward search, -1 means the last one.
struct PagePosition {
    LONG section = 0;
    LONG object = 0;
    LONG character = 0;
};

// A page with everything that it shows. Lengths are in twips from the corner of its content, inside the
// margins. The page points into the report, so it must not be kept after the job that requested it.
class PFFormattedPage {
public:
    using Sections = std::vector<std::unique_ptr<PFFormattedPageContent>>;

    PFFormattedPage(DWORD number, DSDataSourceBase& source, SIZE contentSize, LONG footerHeight);
    ~PFFormattedPage();
    PFFormattedPage(const PFFormattedPage&) = delete;
    PFFormattedPage& operator=(const PFFormattedPage&) = delete;

    DWORD pageNumber() const noexcept { return number_; }
    RDReportDefinition& report() const noexcept { return report_; }
    // Returns null once the data source is deleted.
    DSDataSourceBase* dataSource() const noexcept;
    SIZE contentSize() const noexcept { return contentSize_; }
    const Sections& sections() const noexcept { return sections_; }
    const std::vector<PFPageDrawingObject>& lines() const noexcept { return lines_; }
    const std::vector<PFPageDrawingObject>& boxes() const noexcept { return boxes_; }

    struct Traits {
        bool isLastPage = false;
        // Whether the page was made before all pages were counted, although the report shows their number.
        bool isMissingPageCount = false;
        bool rawOutput = false;
        bool isSubreportPage = false;
    };
    Traits traits;
    bool isLastPage() const noexcept { return traits.isLastPage; }
    bool hasPageTimeObjects() const;
    // Return the record numbers of the first and the last section, in print order; nothing for a page without
    // sections.
    std::optional<DWORD> firstRecordNumber() const noexcept;
    std::optional<DWORD> lastRecordNumber() const noexcept;

    // --- Drawing. `origin` is the position of the content's corner: the left and top margins.
    void drawObjects(CZDrawContext& context, POINT origin) const;
    // Draws only what touches `part`, which is relative to the content's corner.
    void drawObjectsInRect(CZDrawContext& context, POINT origin, const RECT& part) const;
    // Returns the width of the page's contents, which is larger than the paper for wide grids.
    LONG computeExtent() const noexcept { return extent_.cx; }
    LONG computeBottom() const noexcept { return extent_.cy; }
    // Returns how far borders extend into the right margin.
    LONG frameRoom() const noexcept { return frameRoom_; }
    // Returns the width of the content area, including the further sheets of paper that wide contents need.
    LONG getTotalWidth() const;
    // Stores a picture of the page in the summary information of the report's document (page_thumbnail.cpp).
    ErrorNumber renderThumbnail() const;

    // --- Searching (page_search.cpp).
    const PFFormattedReportObject* hitTest(POINT point) const;
    ErrorNumber drillDownAt(POINT point, PageRequestContext& target) const;
    // Gets the parameters for running the view's subreport by itself. Fails if the subreport is no longer at
    // the same place.
    ErrorNumber makeSubreportParameters(const PageRequestContext& view, const DSReportParameters& run,
                                        DSDataSourceParameters& parameters) const;
    // Searches from `position` on, and moves it to the match.
    bool findText(const TextSearch& search, bool backward, PagePosition& position) const;
    // Finds the next object that is shown for the record.
    bool findRecord(DWORD record, bool backward, PagePosition& position) const;
    // Returns the first section of the group that contains the record on this level (from 1); null if the
    // group isn't on this page.
    const PFFormattedPageContent* findSectionOfGroup(WORD level, DWORD record) const;

    // --- Page data.
    void registerFormats(FormatRegistry& registry) const;
    // Writes the lines, boxes and sections. The registry writes the records around them.
    ErrorNumber writeRecords(FormatRegistry& registry) const;

    // --- For the generator.
    PageFlow& flow() noexcept { return flow_; }
    const PageFlow& flow() const noexcept { return flow_; }
    PFFormattedPageContent& addSection(std::unique_ptr<PFFormattedPageContent> section,
                                       const SectionPlace& place, LONG indent, bool isRepeated);
    void markHiddenSection(WORD level) noexcept { hiddenLevels_ |= levelBit(level); }
    static std::uint64_t levelBit(WORD level) noexcept {
        return std::uint64_t{1} << std::min<WORD>(level, 63);
    }
    // Whether the page has sections other than page headers and repeated group headers.
    bool hasBody() const noexcept { return firstBodySection_.has_value(); }
    // Whether any section of the body shows something, not only empty space.
    bool showsAnything(bool besidesReportHeader = false) const noexcept;
    // Whether `place` is at the top of a page or column, so that no later one has more room.
    bool isColumnTop(const SectionPlace& place) const noexcept;
    // Move the sections from `index` on to the bottom of the page, or remove them.
    void moveToBottom(std::size_t index);
    void cutAt(std::size_t index);
    // Places the lines and boxes, including those that have `begun` on earlier pages, and widens the sections
    // to the width of the page.
    ErrorNumber finish(const PFReportWorkLists& workLists, const std::vector<PFPageDrawingObject>& begun);

private:
    DWORD number_;
    RDReportDefinition& report_;
    ObservedPtr<CZObjectWithDependencies> source_;
    SIZE contentSize_;
    PageFlow flow_;
    Sections sections_;
    std::vector<PFPageDrawingObject> lines_;
    std::vector<PFPageDrawingObject> boxes_;
    std::optional<std::size_t> firstBodySection_;
    std::uint64_t hiddenLevels_ = 0;
    SIZE extent_;
    LONG frameRoom_ = 0;
};

}  // namespace varnock
