// Lays the objects of a report into columns across the page, as wide as their contents ask, and puts a
// vertical guideline on each column.
//
//     ColumnGuidelineBuilder(report).build(ColumnAlignment::left, ColumnAlignment::right,
//     ColumnAlignment::usual);
#pragma once

#include <unordered_map>
#include <unordered_set>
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
        LONG centre;
    };
    struct Column {
        // False when it has an element of the same guideline.
        bool take(const LayoutElement& element);

        LONG centre;
        LONG left;  // before it is placed
        const RDFieldDefinition* field;
        ColumnNeeds needs;
        LONG width = 0;
        LONG x = 0;
        std::vector<const LayoutElement*> members{};
        std::unordered_set<const RDHorizontalGuideline*> guidelines{};
    };

    // What isn't at the place of its values.
    struct LineOfOthers {
        std::size_t waiting = 0;
        std::ptrdiff_t next = 0;  // the first column that may be taken
    };

    void collect();
    void collectGuideline(const RDHorizontalGuideline& guideline);
    void collectPicturesBeside();
    void makeColumns();
    void assignElements();
    Column* findUnder(const LayoutElement& element);
    Column* findNearest(const LayoutElement& element, LineOfOthers& line);
    void measureMembers();
    void setColumnWidths(LONG usableWidth);
    bool hasFixedObjects() const;
    void placeColumns(LONG usableWidth, ColumnAlignment alignment);
    void alignSingleObjects(RDSection* section, ColumnAlignment alignment) const;
    bool isFreeLabel(const LayoutElement& element) const;
    // Whether the words may go on over the next column.
    bool reachesOver(const LayoutElement& element, const Column& column) const;
    LONG widthOfLabel(const LayoutElement& element, const Column& column, LONG left) const;
    bool hasValuesAtRight(const Column& column) const;
    LONG indentOf(const RDReportObject& object, const Column& column) const;
    void placeObject(const LayoutElement& element, const Column& column) const;
    void placeEnd(const LayoutElement& element, const Column& column) const;
    void applyColumns() const;
    void attachColumns() const;
    std::int64_t widthOfAll(std::size_t need) const;

    RDReportDefinition& report_;
    std::vector<LayoutElement> elements_;
    std::vector<Column> columns_;
    // The line with the most objects makes the columns.
    const RDHorizontalGuideline* reference_ = nullptr;
    LONG gap_ = 0;
    // Lines stand between the columns.
    bool isTable_ = false;
};

}  // namespace varnock
