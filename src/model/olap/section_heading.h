// The labels of an OLAP grid, which tell at which members its other dimensions are held. They flow into lines
// like the words of a paragraph.
#pragma once

#include "fields/formats/font_colour_format.h"
#include "model/olap/qualify_condition.h"
#include "model/text/text_object.h"

namespace varnock {

class RDOlapGridObject;

// The numbers are stored.
enum class OlapHeadingPlace : LONG { hidden = 0, above = 1, left = 2 };

// Whoever changes it has the grid compute its layout afterwards. Lengths are twips.
class RDOlapGridSectionHeadingObject final : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDOlapGridSectionHeadingObject)

    // One label. Its condition is the grid's for the same dimension.
    struct Element {
        CString dimensionName;
        // The first of them that has a value gives the text.
        std::vector<FieldReference> fields{};
        std::unique_ptr<RDTextObject> text{};
    };
    struct Line {
        // Which of the elements stand in the line.
        std::size_t first = 0;
        std::size_t count = 0;
        LONG height = 0;
        // From the grid's corner.
        POINT position{};
    };

    // Hidden, and without labels.
    explicit RDOlapGridSectionHeadingObject(RDOlapGridObject& grid);
    ~RDOlapGridSectionHeadingObject() override;

    const ReportObjectKind& kind() const override;
    RDReportObject* getOwningGrid() const override;
    CString getToolTipText() const override;
    void collectFields(FieldCollector& collector) const override;

    // --- Labels.
    const std::vector<Element>& elements() const noexcept { return elements_; }
    // None while the heading is hidden.
    const std::vector<Line>& lines() const noexcept { return lines_; }
    bool isShown() const noexcept { return !lines_.empty(); }
    // For one of the grid's conditions. `text` is what it shows for a fixed member.
    ErrorNumber addLabel(const RDOlapGridQualifyDimCondition& condition, const CString& text);
    // When the grid has lost a condition, its label goes, and the others are named anew from the open cube.
    ErrorNumber refresh();

    // --- Layout.
    // Labels flow within that width, or that of the widest one.
    void setWrapWidth(LONG width);
    // Breaks the lines, takes its size from them, and places the labels.
    void layOut();
    // The heading itself, or one of its labels, grows by so much.
    void resizeObject(RDReportObject& object, SIZE growth);

    bool locateObject(const RDReportObject& object, ObjectPosition& position) const override;
    RDReportObject* getObjectAt(const ObjectPosition& position) const override;

    // --- section_heading_records.cpp
    ErrorNumber save(TslvStream& stream) const override;
    // Older files have none; it stays hidden then.
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber finishReading() override;
    ErrorNumber writeGeometry(TslvStream& stream) const override { return writePageRecord(stream, {u""}); }

    OlapHeadingPlace place = OlapHeadingPlace::hidden;
    // Before each label and line, and behind the last ones.
    SIZE margins{100, 100};
    // "Time = 2024".
    bool showDimensionNames = false;

private:
    // Kept for other readers of the report.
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
    // Labels of older files. Their fields must keep their places until the whole report has been read.
    std::vector<std::unique_ptr<RDReportObject>> replacedObjects_;
};

}  // namespace varnock
