// Places a report's lines and boxes on a page whose sections are already placed.
#pragma once

#include "format/pages/formatted_page.h"
#include "format/sections/work_lists.h"

namespace varnock {

class LinesAndBoxesWalker {
public:
    using Drawings = std::vector<PFPageDrawingObject>;

    // `begun` are the lines and boxes from earlier pages.
    LinesAndBoxesWalker(const PFFormattedPage& page, const PFReportWorkLists& workLists, Drawings begun)
        : page_(page),
          sections_(page.sections()),
          spanning_(workLists.spanningDrawings()),
          begun_(std::move(begun)) {}

    // Gets the lines and boxes of the page, both in drawing order.
    ErrorNumber walk(Drawings& lines, Drawings& boxes);
    // Returns the lines and boxes that begin on this page or an earlier one, if formulas determine their
    // formats. Doesn't require `walk`.
    Drawings allBegun();

private:
    struct Open {
        PFPageDrawingObject drawing;
        const PFSpanningDrawing* span;
        // The designed end, relative to the end section.
        LONG endY;
        // The index, on the page, of the first section in which the drawing may end. If the drawing begins in
        // a page area or the report header, this is where its end section is printed for the last time on the
        // page or, with several columns, in the first column.
        std::size_t firstEndIndex;
        // Whether the drawing began in a column, so that it must be closed at the end of this column.
        bool isInColumn;
    };

    ErrorNumber walkSection(std::size_t index);
    void closeAll(LONG y);
    void closeColumn(std::size_t nextIndex);
    static bool mayStillEnd(const PFSpanningDrawing& span, const PFFormattedPageContent& section, LONG order);
    void closeThoseLeft(std::size_t index, LONG order);
    LONG bottomBefore(std::size_t index, const Open& open) const;
    ErrorNumber takeInContinuing(std::size_t index, LONG order, bool opensPage, bool opensColumn);
    // Stores formats that formulas have determined, because a later page or column can't determine them again
    // for the rest of the line or box.
    void noteBegun(const PFFormattedPageContent& section);
    void startInSection(std::size_t index);
    void open(PFPageDrawingObject drawing, const PFSpanningDrawing& span, std::size_t index, LONG y);
    void endInSection(std::size_t index);
    // Adds a line or box that begins and ends in this section.
    void addWithinSection(PFPageDrawingObject drawing, std::size_t index);
    // Ends the drawing at its designed end, or leaves it open at the bottom of the slice if that end is on a
    // later page.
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
