// Finds where the lines and boxes of a report stand on a page whose sections are placed.
#pragma once

#include "format/pages/formatted_page.h"
#include "format/sections/work_lists.h"

namespace varnock {

class LinesAndBoxesWalker {
public:
    LinesAndBoxesWalker(const PFFormattedPage& page, const PFReportWorkLists& workLists)
        : page_(page), sections_(page.sections()), spanning_(workLists.spanningDrawings()) {}

    // Both in the order in which they are drawn.
    ErrorNumber walk(std::vector<PFPageDrawingObject>& lines, std::vector<PFPageDrawingObject>& boxes);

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
    void closeThoseLeft(std::size_t index, LONG order);
    LONG bottomBefore(std::size_t index, const Open& open) const;
    ErrorNumber takeInContinuing(std::size_t index, LONG order, bool opensPage, bool opensColumn);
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
    std::vector<PFPageDrawingObject> placed_;
    bool hasMetBody_ = false;
};

}  // namespace varnock
