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

// The report's page without its margins, and the width of each of the sheets that it takes.
SIZE contentSizeOf(const RDReportDefinition& report);
LONG sheetWidthOf(const RDReportDefinition& report);

// Where a search stands on a page: a section in the order of placing, an object in reading order, and a
// character. When it goes backwards, -1 is the last one.
struct PagePosition {
    LONG section = 0;
    LONG object = 0;
    LONG character = 0;
};

// Lengths are twips from the corner of its content, inside the margins. A page points into the report: nobody
// keeps one beyond the job that asked for it.
class PFFormattedPage {
public:
    using Sections = std::vector<std::unique_ptr<PFFormattedPageContent>>;

    PFFormattedPage(DWORD number, DSDataSourceBase& source, SIZE contentSize, LONG footerHeight);
    ~PFFormattedPage();
    PFFormattedPage(const PFFormattedPage&) = delete;
    PFFormattedPage& operator=(const PFFormattedPage&) = delete;

    DWORD pageNumber() const noexcept { return number_; }
    RDReportDefinition& report() const noexcept { return report_; }
    // None once it has ended.
    DSDataSourceBase* dataSource() const noexcept;
    SIZE contentSize() const noexcept { return contentSize_; }
    const Sections& sections() const noexcept { return sections_; }
    const std::vector<PFPageDrawingObject>& lines() const noexcept { return lines_; }
    const std::vector<PFPageDrawingObject>& boxes() const noexcept { return boxes_; }

    struct Traits {
        bool isLastPage = false;
        // It shows the page count, and was made before the pages were counted.
        bool isMissingPageCount = false;
        bool rawOutput = false;
        bool isSubreportPage = false;
    };
    Traits traits;
    bool isLastPage() const noexcept { return traits.isLastPage; }
    bool hasPageTimeObjects() const;
    // Of its first and its last section, in print order; none on a page without sections.
    std::optional<DWORD> firstRecordNumber() const noexcept;
    std::optional<DWORD> lastRecordNumber() const noexcept;

    // --- Drawing. `origin` is where the corner of the content stands: the left and the top margin.
    void drawObjects(CZDrawContext& context, POINT origin) const;
    // Only what meets `part`, which counts from the content's corner.
    void drawObjectsInRect(CZDrawContext& context, POINT origin, const RECT& part) const;
    // The width of what it shows; wide grids reach beyond the paper.
    LONG computeExtent() const noexcept { return extent_.cx; }
    LONG computeBottom() const noexcept { return extent_.cy; }
    // How far frames stand out into the right margin.
    LONG frameRoom() const noexcept { return frameRoom_; }
    // That of the content, and of as many further sheets as the extent needs.
    LONG getTotalWidth() const;
    // Into the summary information of the report's document (page_thumbnail.cpp).
    ErrorNumber renderThumbnail() const;

    // --- Searching (page_search.cpp).
    const PFFormattedReportObject* hitTest(POINT point) const;
    ErrorNumber drillDownAt(POINT point, PageRequestContext& target) const;
    // Of the subreport that the view shows, which must stand where it did.
    ErrorNumber makeSubreportParameters(const PageRequestContext& view, const DSReportParameters& run,
                                        DSDataSourceParameters& parameters) const;
    // From the position on, which moves to the match.
    bool findText(const TextSearch& search, bool backward, PagePosition& position) const;
    // The next object that is shown for the record.
    bool findRecord(DWORD record, bool backward, PagePosition& position) const;
    // The first section of the group on that level, from 1, that holds the record; none when it isn't here.
    const PFFormattedPageContent* findSectionOfGroup(WORD level, DWORD record) const;

    // --- Page data.
    void registerFormats(FormatRegistry& registry) const;
    // Lines, boxes and sections; the registry writes what stands around them.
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
    // Page headers and repeated group headers aren't body.
    bool hasBody() const noexcept { return firstBodySection_.has_value(); }
    // Some section of the body has more to it than its height.
    bool showsAnything(bool besidesReportHeader = false) const noexcept;
    // No later page or column has more room than this place.
    bool isColumnTop(const SectionPlace& place) const noexcept;
    // These work on the sections from the index on.
    void moveToBottom(std::size_t index);
    void cutAt(std::size_t index);
    // Places the lines and boxes, also those that have `begun` on earlier pages, and gives the sections the
    // page's width.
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
