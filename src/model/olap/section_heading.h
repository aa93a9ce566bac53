// The labels of an OLAP grid, which show the members at which its other dimensions are fixed. They wrap into
// lines like the words of a paragraph.
#pragma once

#include "fields/formats/font_colour_format.h"
#include "model/olap/qualify_condition.h"
#include "model/text/text_object.h"

namespace varnock {

class RDOlapGridObject;

// The numbers are stored in files.
enum class OlapHeadingPlace : LONG { hidden = 0, above = 1, left = 2 };

// A heading with a label for each fixed dimension. Lengths are in twips. After changing the heading, call the
// grid's `computeLayout`.
class RDOlapGridSectionHeadingObject final : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDOlapGridSectionHeadingObject)

    // A label, which belongs to the grid's condition for the same dimension.
    struct Element {
        CString dimensionName;
        // The label shows the first of these fields that has a value.
        std::vector<FieldReference> fields{};
        std::unique_ptr<RDTextObject> text{};
    };
    struct Line {
        // The index of the line's first element.
        std::size_t first = 0;
        std::size_t count = 0;
        LONG height = 0;
        // Relative to the grid's corner.
        POINT position{};
    };

    // Creates a hidden heading without labels.
    explicit RDOlapGridSectionHeadingObject(RDOlapGridObject& grid);
    ~RDOlapGridSectionHeadingObject() override;

    const ReportObjectKind& kind() const override;
    RDReportObject* getOwningGrid() const override;
    CString getToolTipText() const override;
    void collectFields(FieldCollector& collector) const override;

    // --- Labels.
    const std::vector<Element>& elements() const noexcept { return elements_; }
    // Empty while the heading is hidden.
    const std::vector<Line>& lines() const noexcept { return lines_; }
    bool isShown() const noexcept { return !lines_.empty(); }
    // Adds a label for one of the grid's conditions. `text` is what the label shows for a fixed member.
    ErrorNumber addLabel(const RDOlapGridQualifyDimCondition& condition, const CString& text);
    // Removes labels whose conditions the grid has lost. If it removes any, updates the other labels from the
    // open cube.
    ErrorNumber refresh();

    // --- Layout.
    // Sets the heading's width, at which lines of labels wrap. The width is never less than the widest label
    // needs.
    void setWrapWidth(LONG width);
    // Breaks the labels into lines, adapts the heading's size, and places the labels.
    void layOut();
    // Changes the width of the heading itself, or the size of one of its labels, by `growth`, which may be
    // negative.
    void resizeObject(RDReportObject& object, SIZE growth);

    bool locateObject(const RDReportObject& object, ObjectPosition& position) const override;
    RDReportObject* getObjectAt(const ObjectPosition& position) const override;

    // --- section_heading_records.cpp
    ErrorNumber save(TslvStream& stream) const override;
    // Loads the heading. Older files have none, so it stays hidden.
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber finishReading() override;
    ErrorNumber writeGeometry(TslvStream& stream) const override { return writePageRecord(stream, {u""}); }

    OlapHeadingPlace place = OlapHeadingPlace::hidden;
    // `cx` is the space before, between and after the labels of a line; `cy` is the space above, between and
    // below the lines.
    SIZE margins{100, 100};
    // Whether labels include the dimension's name, as in "Time = 2024".
    bool showDimensionNames = false;

private:
    // Not used, but saved for other readers of the report.
    struct DimensionFormat {
        CString dimensionName;
        SIZE size{};
        RDReportObjectFormat format;
        RDFontColour fontColour;
        RDAdornmentType border;
    };
    struct StoredCounts;

    ErrorNumber createLabel(const CString& text, std::unique_ptr<RDTextObject>& label);
    void adopt(RDTextObject& label);
    ErrorNumber rebuildFields(Element& element, const RDOlapGridQualifyDimCondition& condition) const;
    void buildLines();
    void placeLabels();

    void headFields(RecordFields& record, StoredCounts& counts);
    void lineFields(RecordFields& record, Line& line);
    ErrorNumber loadLabel(TslvStream& stream, std::size_t index);
    void tailFields(RecordFields& record, const StoredCounts& counts);

    RDOlapGridObject& grid_;
    std::vector<Element> elements_;
    std::vector<Line> lines_;
    std::vector<std::unique_ptr<DimensionFormat>> dimensionFormats_;
    LONG wrapWidth_ = 0;
    // Replaced labels of older files. Kept until the report is loaded, because deleting them may delete
    // fields, and the file refers to fields by their indexes.
    std::vector<std::unique_ptr<RDReportObject>> replacedObjects_;
};

}  // namespace varnock
