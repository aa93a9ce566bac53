// Lays the objects of a report into columns across the page, as wide as their contents ask, and puts a
// vertical guideline on each column.
//
//     ColumnGuidelineBuilder(report).build(ColumnAlignment::left, ColumnAlignment::right,
//     ColumnAlignment::usual);
#pragma once

#include <map>
#include <vector>

#include "model/areas/guideline.h"
#include "model/report/report_definition.h"
#include "model/styles/column_needs.h"

namespace varnock {

enum class ColumnAlignment : LONG {
    usual = 0,  // centred for all columns together, left for an object
    left = 1,
    centred = 2,
    right = 3
};

class ColumnGuidelineBuilder {
public:
    explicit ColumnGuidelineBuilder(RDReportDefinition& report) : report_(report) {}

    // Single objects on the lines of page header and footer are aligned over all columns. False when there is
    // nothing to make columns of; the report is unchanged then.
    bool build(ColumnAlignment header, ColumnAlignment footer, ColumnAlignment columns);

private:
    // A report object, or one end of a line or box.
    struct LayoutElement {
        enum class Kind { object, start, end };

        Kind kind;
        RDReportObject* object;
        const RDHorizontalGuideline* guideline;
        RECT before;  // it is placed
        bool makesColumn = false;
        const LayoutElement* values = nullptr;  // that it names or sums up
    };
    struct Column {
        RECT before;  // it is placed
        ColumnNeeds needs;
        std::vector<const LayoutElement*> members;
        LONG width = 0, x = 0;

        LONG centre() const { return before.left + before.width() / 2; }
        // What stands there in one line, from left to right.
        std::vector<const LayoutElement*> membersOn(const RDHorizontalGuideline* line) const;
    };

    // In twips.
    static constexpr LONG usualGap = 200, smallestOffset = 60;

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
    // The first column that the element doesn't reach over, or the end of them.
    const Column* findBehind(const LayoutElement& element, const Column& column) const;
    // Where the room before a column ends, or that of all.
    LONG endBefore(const Column* next) const;
    static bool isAboveSubreport(const LayoutElement& element);
    // Within the column, behind what stands there in the same line, or from the left edge of its subreport.
    LONG startOf(const LayoutElement& element, const Column& column) const;
    LONG widthOfLabel(const LayoutElement& element, const Column& column, LONG left, LONG least) const;
    void placeObject(const LayoutElement& element, const Column& column) const;
    void placeEnd(const LayoutElement& element, const Column& column) const;
    void applyColumns() const;
    void attachColumns() const;
    std::int64_t widthOfAll(std::size_t need) const;

    RDReportDefinition& report_;
    std::vector<LayoutElement> elements_;
    // With what they share their place with.
    std::vector<std::pair<RDReportObject*, const RDReportObject*>> followers_;
    std::vector<Column> columns_;
    // The details, or the groups that are shown without them.
    const RDArea* records_ = nullptr;
    std::vector<const RDHorizontalGuideline*> lines_;             // of them, from above
    std::map<const LayoutElement*, const LayoutElement*> names_;  // the values of headings
    LONG gap_ = 0;
    bool mustBeginAtLeft_ = false;
    // Lines stand between the columns.
    bool isTable_ = false;
};

}  // namespace varnock
