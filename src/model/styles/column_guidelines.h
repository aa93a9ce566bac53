// Arranges the objects of a report in columns across the page, which are as wide as their contents need, and
// puts a vertical guideline on each column.
#pragma once

#include <map>
#include <vector>

#include "model/areas/guideline.h"
#include "model/report/report_definition.h"
#include "model/styles/column_needs.h"

namespace varnock {

enum class ColumnAlignment : LONG {
    standard = 0,  // centres all columns together, and aligns single objects left
    left = 1,
    centred = 2,
    right = 3
};

class ColumnGuidelineBuilder {
public:
    explicit ColumnGuidelineBuilder(RDReportDefinition& report) : report_(report) {}

    // Arranges the report in columns. `header` and `footer` align objects that are alone on a line of the
    // page header or footer. If there is nothing to make columns of, returns false and leaves the report
    // unchanged.
    bool build(ColumnAlignment header, ColumnAlignment footer, ColumnAlignment columns);

private:
    // A report object, or one end of a line or box.
    struct LayoutElement {
        enum class Kind { object, start, end };

        Kind kind;
        RDReportObject* object;
        const RDHorizontalGuideline* guideline;
        RECT before;  // its place before the layout
        bool makesColumn = false;
        // for headings, group names and totals: the object with their values; otherwise null
        const LayoutElement* values = nullptr;
    };
    struct Column {
        RECT before;  // its place before the layout
        ColumnNeeds needs;
        std::vector<const LayoutElement*> members;
        LONG width = 0, x = 0;

        LONG centre() const { return before.left + before.width() / 2; }
        // Returns the members on one line, from left to right.
        std::vector<const LayoutElement*> membersOn(const RDHorizontalGuideline* line) const;
    };

    // In twips.
    static constexpr LONG defaultGap = 200, minOffset = 60;

    static LONG leftOf(const Column& column) { return column.before.left; }
    static std::size_t countOf(const RDHorizontalGuideline* line);
    void collect();
    bool isOfRecords(const LayoutElement& element) const;
    void makeColumns();
    void matchHeadings();
    bool isHeading(const LayoutElement& element) const { return names_.contains(&element); }
    void assignElements();
    const LayoutElement* findValues(const LayoutElement& element) const;
    Column* columnOf(const LayoutElement& value);
    Column* findAt(const LayoutElement& element);
    void measureMembers();
    void setColumnWidths(LONG usableWidth);
    void placeColumns(LONG usableWidth, ColumnAlignment alignment);
    void alignSingleObjects(RDSection* section, ColumnAlignment alignment) const;
    static bool isFreeLabel(const LayoutElement& element);
    static bool isLoneTotal(const LayoutElement& element);
    // Returns the first column after the element, or the end of the columns.
    const Column* findBehind(const LayoutElement& element, const Column& column) const;
    // Returns the right edge of the column before `next`, or of the last column if `next` is the end.
    LONG endBefore(const Column* next) const;
    static bool isAboveSubreport(const LayoutElement& element);
    // Returns the element's distance from the left edge of its column: the width of the members before it on
    // the same line. For a heading above a subreport, returns the distance from the subreport's left edge.
    LONG startOf(const LayoutElement& element, const Column& column) const;
    LONG widthOfLabel(const LayoutElement& element, const Column& column, LONG left, LONG least) const;
    void placeObject(const LayoutElement& element, const Column& column) const;
    void placeEnd(const LayoutElement& element, const Column& column) const;
    void applyColumns() const;
    void attachColumns() const;
    std::int64_t widthOfAll(std::size_t need) const;

    RDReportDefinition& report_;
    std::vector<LayoutElement> elements_;
    // Pairs of a formula and the object at the same place, whose position and width the formula gets.
    std::vector<std::pair<RDReportObject*, const RDReportObject*>> followers_;
    std::vector<Column> columns_;
    // The area that contains the records: the details or, in a report that shows only groups, an area of a
    // group.
    const RDArea* records_ = nullptr;
    std::vector<const RDHorizontalGuideline*> lines_;  // the lines of `records_`, from top to bottom
    std::map<const LayoutElement*, const LayoutElement*> names_;  // headings and their values
    LONG gap_ = 0;
    bool mustBeginAtLeft_ = false;
    // Whether there are lines between the columns.
    bool isTable_ = false;
};

}  // namespace varnock
