// The arguments with which an object is formatted.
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

// Values that are the same for all objects of a page.
class FormatEnvironment {
public:
    explicit FormatEnvironment(RDReportDefinition& report);
    ~FormatEnvironment();

    RDReportDefinition& report() const noexcept { return report_; }
    // Returns the printer's context, on which all text is measured; null for a report without a printer.
    CZDrawContext* measuringContext() const noexcept { return measuringContext_; }
    FontManager* fonts() const noexcept { return fonts_; }
    // Returns a formatter that is reused for every value. A caller that needs the result for longer calls
    // `takeValueFormatter`.
    ValueFormatter& valueFormatter();
    std::unique_ptr<ValueFormatter> takeValueFormatter();

    // The run's parameters, by which subreports find their data.
    const DSReportParameters* parameters = nullptr;
    DSStatusSink* statusSink = nullptr;
    // Whether the page is only made to find where the next one begins.
    bool countingOnly = false;
    // Whether contents that don't fit on this page are dropped, because the frame around them can't grow.
    bool dropsRest = false;
    // Set once all pages are counted. `countedNextPage` is the state of the page after this one, or null if
    // this is the last. It has the page counts of subreports that continue there.
    bool knowsPageCount = false;
    const PFPageFormatState* countedNextPage = nullptr;

private:
    RDReportDefinition& report_;
    CZDrawContext* measuringContext_;
    FontManager* fonts_;
    std::unique_ptr<ValueFormatter> formatter_;
};

// The sheets of paper on which wide contents continue to the right: the width of a sheet, and the position of
// the formatted section's corner relative to the first sheet, in twips.
struct SheetRow {
    LONG width = maxLength;
    LONG corner = 0;
};

// What an object needs to know to be formatted. Lengths are in twips from the top left corner of the slice,
// which is the part of a section that is on one page.
struct FormatArguments {
    RecordCursor& cursor;
    FormatEnvironment& environment;
    SheetRow sheets{};
    LONG bottomLimit = maxLength;
    // The right margin of the page: contents beyond it aren't visible.
    LONG rightLimit = maxLength;
    // How much of the section is on earlier pages.
    LONG sliceOffset = 0;
    // Where the object continues; null if it begins here.
    const PFFormattedReportObjectState* state = nullptr;
    // Whether no later page has more room, so that something must be placed even if it doesn't fit.
    bool atColumnTop = false;
    // Whether no page is made, so that subreports, grids and charts only evaluate their formats.
    bool isWithoutPage = false;
    // Whether formulas of the section may set variables, so that none may be skipped while pages are counted.
    bool mayChangeVariables = false;
    // The stored formats of a field object for the whole page; null if a host may change the formats from
    // record to record.
    FieldPlan* plan = nullptr;
    // The bounds of a grid's element, used instead of the designed ones; null for other objects.
    const RECT* cellBounds = nullptr;
};

}  // namespace varnock
