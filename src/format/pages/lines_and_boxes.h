// Finds where the lines and boxes of a report stand on a page whose sections are placed.
#pragma once

#include "format/pages/formatted_page.h"
#include "format/sections/work_lists.h"

namespace varnock {

class LinesAndBoxesWalker {
public:
    using Drawings = std::vector<PFPageDrawingObject>;

    // `begun` on earlier pages.
    LinesAndBoxesWalker(const PFFormattedPage& page, const PFReportWorkLists& workLists, Drawings begun)
        : page_(page),
          sections_(page.sections()),
          spanning_(workLists.spanningDrawings()),
          begun_(std::move(begun)) {}

    // Both in the order in which they are drawn.
    ErrorNumber walk(Drawings& lines, Drawings& boxes);
    // With those that have begun on the page, too; also of a page that isn't walked.
    Drawings allBegun();

private:
    struct Open {
        PFPageDrawingObject drawing;
        const PFSpanningDrawing* span;
        // In its end section.
        LONG endY;
        // The first section in which the drawing may end; for one from a page area or the report header, the
        // last one.
        std::size_t firstEndIndex;
        // It began in a column and ends there. All others run past the columns.
        bool isInColumn;
    };

    ErrorNumber walkSection(std::size_t index);
    void closeAll(LONG y);
    void closeColumn(std::size_t nextIndex);
    static bool mayStillEnd(const PFSpanningDrawing& span, const PFFormattedPageContent& section, LONG order);
    void closeThoseLeft(std::size_t index, LONG order);
    LONG bottomBefore(std::size_t index, const Open& open) const;
    ErrorNumber takeInContinuing(std::size_t index, LONG order, bool opensPage, bool opensColumn);
    // Keeps the formats that are no longer known when a later page or column shows the rest.
    void noteBegun(const PFFormattedPageContent& section);
    void startInSection(std::size_t index);
    void open(PFPageDrawingObject drawing, const PFSpanningDrawing& span, std::size_t index, LONG y);
    void endInSection(std::size_t index);
    void addWithinSection(PFPageDrawingObject drawing, std::size_t index);
    // At the designed end, or open at the bottom of the slice when that lies on a later page.
    void endAt(PFPageDrawingObject& drawing, LONG endY, std::size_t index) const;
    bool isBottomCovered(const PFPageDrawingObject& box, std::size_t index) const;
    bool isOpen(const RDDrawingObject& object) const;

    const PFFormattedPage& page_;
    const PFFormattedPage::Sections& sections_;
    const std::vector<PFSpanningDrawing>& spanning_;
    std::vector<Open> open_;
    Drawings placed_;
    Drawings begun_;
    bool hasMetBody_ = false;
};

}  // namespace varnock
