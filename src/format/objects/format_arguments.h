// What an object is told when it is formatted.
#pragma once

#include <memory>

#include "model/objects/lengths.h"

namespace varnock {

class CZDrawContext;
class DSReportParameters;
class DSStatusSink;
class FontManager;
struct FieldPlan;
class PFFormattedReportObjectState;
class PFPageFormatState;
class RDReportDefinition;
class RecordCursor;
class ValueFormatter;

// The same for all objects of a page.
class FormatEnvironment {
public:
    explicit FormatEnvironment(RDReportDefinition& report);
    ~FormatEnvironment();

    RDReportDefinition& report() const noexcept { return report_; }
    // The printer's; all text is measured on it. None for a report without a printer.
    CZDrawContext* measuringContext() const noexcept { return measuringContext_; }
    FontManager* fonts() const noexcept { return fonts_; }
    // One formatter serves value after value. Who needs its result for longer takes it.
    ValueFormatter& valueFormatter();
    std::unique_ptr<ValueFormatter> takeValueFormatter();

    // The run's parameters, by which subreports find their data.
    const DSReportParameters* parameters = nullptr;
    DSStatusSink* statusSink = nullptr;
    // The page is only made to find where the next one begins.
    bool countingOnly = false;
    // In a frame that may not grow: no later page shows what has no room on this one.
    bool dropsRest = false;
    // Once all pages are counted, `countedNextPage` is where the next one begins, if there is one. Subreports
    // find there how many pages they take.
    bool knowsPageCount = false;
    const PFPageFormatState* countedNextPage = nullptr;

private:
    RDReportDefinition& report_;
    CZDrawContext* measuringContext_;
    FontManager* fonts_;
    std::unique_ptr<ValueFormatter> formatter_;
};

// What is wider than the paper goes on to further sheets at its right. Their width, and where the corner
// stands from which an object's lengths count, in twips from that of the first sheet.
struct SheetRow {
    LONG width = longestLength;
    LONG corner = 0;
};

// A section may take several pages; the part of it on one page is a slice. Lengths are twips from the slice's
// top left corner.
struct FormatArguments {
    RecordCursor& cursor;
    FormatEnvironment& environment;
    SheetRow sheets{};
    LONG bottomLimit = longestLength;
    // What stands beyond the page's right margin isn't seen.
    LONG rightLimit = longestLength;
    // How much of the section stands on earlier pages.
    LONG sliceOffset = 0;
    // Where the object goes on; none at its beginning.
    const PFFormattedReportObjectState* state = nullptr;
    // No later page has more room, so something must be placed even when it doesn't fit.
    bool atColumnTop = false;
    // No page is made: subreports, grids and charts evaluate their formats alone.
    bool isWithoutPage = false;
    // Formulas of the section may set variables, so none may be skipped while pages are counted.
    bool mayChangeVariables = false;
    // Of a field object, for the whole page; none where a host may change its formats from record to record.
    FieldPlan* plan = nullptr;
    // For the elements of grids: their place and size, instead of the designed ones.
    const RECT* cellBounds = nullptr;
};

}  // namespace varnock
