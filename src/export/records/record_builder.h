// Creates the records that describe a report to a format module. Comments such as "--- grid_records.cpp" name
// the file that defines the functions below them.
#pragma once

#include <map>
#include <unordered_map>

#include "export/records/record_arena.h"
#include "foundation/drawing/logical_font.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;
class RDFontColourInstance;
class RDGridObject;
class RDOlapGridSectionHeadingObject;
class RDReportDefinition;
class RDSortField;
class RDSubreportObject;
class RDTextObject;
class RDXmlTag;
struct ParagraphFormat;

// The settings of the module and the view that the records depend on.
struct ExportRecordSettings {
    bool linesAndColumns = false;
    bool columnOrder = false;
    bool xmlTags = false;
    // The level of a group that is exported alone; 0 for the whole report.
    WORD drillDownLevel = 0;
};

// The fonts of one job. Each font has one handle, however many records use it.
class ExportFonts {
public:
    void fill(ExportFontRecord& record, const RDFontColourInstance& fontColour);

private:
    struct Font {
        explicit Font(LogicalFont& logical);

        LogicalFontPtr font;
        LOGFONTW description;
        ScopedHandle handle;
    };
    std::unordered_map<const LogicalFont*, Font> fonts_;
};

// Collects paragraphs and their elements into a text record.
class TextRecordBuilder {
public:
    TextRecordBuilder(RecordArena& arena, ExportFonts& fonts) : arena_(arena), fonts_(fonts) {}

    // Drops an unfinished text and frees all records of the arena.
    void clear();
    void beginParagraph(const ParagraphFormat& format);
    void addRun(TextView text, const RDFontColourInstance& fontColour, const RecordOrigin& origin);
    void addField(const ExportFieldValueRecord& field);
    // Creates the record of the text. Then the builder is ready for the next text.
    ExportTextRecord& finish(RDReportObject& object);

private:
    void addElement(bool isField, const void* element);
    void endParagraph(bool isLast);

    RecordArena& arena_;
    ExportFonts& fonts_;
    std::vector<ExportParagraphRecord*> paragraphs_;
    std::vector<const ExportTextElementRecord*> elements_;  // of the last paragraph
};

// Creates and owns the records, which point into the report. Its functions throw errors, so call them inside
// `guarded`.
class ExportRecordBuilder {
public:
    explicit ExportRecordBuilder(const ExportRecordSettings& settings) : settings_(settings) {}

    const ExportRecordSettings& settings() const noexcept { return settings_; }
    ExportFonts& fonts() noexcept { return fonts_; }

    // --- report_records.cpp
    const ExportReportRecord& describeReport(RDReportDefinition& report);
    // Adapts the options of an area, or of one of its sections, to a view of a single group.
    void adjustForDrillDown(ExportSectionOptionsRecord& options, const RDArea& area, bool isOfArea) const;
    // Returns the first cross-tab or OLAP grid in a header or footer, or null.
    static RDGridObject* findLeadingGrid(const RDReportDefinition& report);

    // --- object_records.cpp
    // Returns the record of the object, which only the first call creates.
    const ExportObjectRecord& describeObject(RDReportObject& object);
    // Returns a copy of the record with another background colour.
    const ExportObjectRecord& recoloured(const ExportObjectRecord& object, COLORREF backColour);
    // Returns the record of the field, which only the first call creates.
    const ExportDescriptorRecord* describeField(const RDFieldDefinition* field);

    // --- grid_records.cpp
    const ExportGridRecord& describeGrid(RDGridObject& grid);
    const ExportGridHeadingRecord& describeGridHeading(RDOlapGridSectionHeadingObject& heading);

private:
    // --- report_records.cpp
    void describePage(ExportReportRecord& record, const RDReportDefinition& report);
    void describeSelectionAndSorting(ExportReportRecord& record, const RDReportDefinition& report);
    const ExportAreaRecord& describeArea(RDArea& area);
    const void* describeAreaKind(const RDArea& area);
    const ExportSectionRecord& describeSection(RDSection& section);
    ExportSectionOptionsRecord& describeOptions(RDArea& area, RDSection* section);
    static WORD areaCodeOf(const RDArea& area);
    // If a host listens to the section, adds an empty formula, so that modules don't leave out a section that
    // the design hides: the host may show it.
    static void allowForListener(ExportText& shownFormula, const RDSection* section);

    // --- object_records.cpp
    const ExportDescriptorRecord& describeTextPiece(const RDTextObject* text);
    const void* describeFieldKind(const RDFieldDefinition& field, WORD& kind);
    const void* describeObjectKind(RDReportObject& object, WORD& kind);
    const ExportFieldValueRecord& describeValue(const RecordOrigin& origin);
    const ExportTextRecord& describeText(RDTextObject& text);
    const ExportDrawingRecord& describeDrawing(RDReportObject& object);
    const ExportSubreportRecord& describeSubreport(RDSubreportObject& subreport);
    const ExportFontRecord& describeFont(const RDFontColourInstance& fontColour, const RecordOrigin& origin);
    const ExportBorderRecord& describeBorder(RDReportObject& object);
    const ExportXmlTagRecord* describeTag(const RDXmlTag& tag);

    // --- line_records.cpp
    const ExportLineAreaRecord& describeLines(RDArea& area);
    const ExportLineAreaRecord& emptyLineArea(WORD code);
    const ExportSectionOptionsRecord& combineOptions(RDArea& area);
    void addLinesOf(RDSection& section, std::vector<const ExportLineRecord*>& lines);
    const ExportFieldDescriptor& describeLineObject(RDReportObject& object);

    const ExportRecordSettings settings_;
    ExportFonts fonts_;
    RecordArena arena_;
    std::unordered_map<const RDFieldDefinition*, const ExportDescriptorRecord*> fields_;
    std::unordered_map<const RDReportObject*, const ExportObjectRecord*> objects_;
    std::map<std::pair<const ExportObjectRecord*, COLORREF>, const ExportObjectRecord*> recoloured_;
    bool hasMetPageFooter_ = false;
};

}  // namespace varnock
