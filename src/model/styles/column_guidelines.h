// Lays the objects of a report into columns across the page, as wide as their contents ask, and puts a
// vertical guideline on each column.
//
//     ColumnGuidelineBuilder(report).build(ColumnAlignment::left, ColumnAlignment::right,
//     ColumnAlignment::usual);
#pragma once

#include <unordered_set>
#include <vector>

#include "model/areas/guideline.h"
#include "model/report/report_definition.h"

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
        LONG centre;
        LONG measuredWidth = 0;
    };
    struct Column {
        LONG centre;
        LONG left;  // before it is placed
        LONG width;
        // Of the values of its members. 0 for values of any length.
        LONG leastWidth = 0;
        LONG numberWidth = 0;
        LONG x = 0;
        std::vector<const LayoutElement*> members{};
        std::unordered_set<const RDHorizontalGuideline*> guidelines{};
    };

    void collect();
    void collectGuideline(const RDHorizontalGuideline& guideline);
    void makeColumns();
    void assignElements();
    void setColumnWidths(LONG usableWidth);
    bool keepValuesWhole(LONG usableWidth, LONG tenthsOfNumbers);
    void placeColumns(LONG usableWidth, ColumnAlignment alignment);
    void alignSingleObjects(RDSection* section, ColumnAlignment alignment) const;
    LONG widthFor(const LayoutElement& element, const Column& column) const;
    void applyColumns() const;
    void attachColumns() const;
    std::int64_t widthOfAll() const;

    RDReportDefinition& report_;
    std::vector<LayoutElement> elements_;
    std::vector<Column> columns_;
    // The line with the most objects makes the columns.
    const RDHorizontalGuideline* reference_ = nullptr;
};

}  // namespace varnock
