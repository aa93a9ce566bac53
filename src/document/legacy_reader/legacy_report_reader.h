// Builds a report from the records of a file of version 4 or earlier. Such a file has no free positions: its
// sections are lines of text, which become objects on guidelines. Each heading names the file that defines
// the functions below it. These functions throw errors.
#pragma once

#include <unordered_map>

#include "document/legacy_reader/legacy_chunks.h"
#include "model/data/saved_record_file.h"
#include "model/grids/grid_axis.h"
#include "model/report/report_definition.h"

namespace varnock {
class DataDocument;
class RDChartObject;
class RDCrossTabObject;
class RDGraphicObject;
class RDGridGroup;
struct DrawingShape;
}  // namespace varnock

namespace varnock::legacy {

class ItemFormat;
struct LineMetrics;
struct SectionRecord;

class LegacyReportReader {
public:
    // `storage` contains the objects of other programs; it is null for a plain file.
    LegacyReportReader(DataDocument& document, CZChunkFile& file, IStorage* storage);
    ~LegacyReportReader();

    // Returns the records of the last run, or null if the file has none or they don't fit the report.
    std::unique_ptr<SavedRecordFile> load(bool skipSavedData);

private:
    struct Header {
        ReportVersion format;
        WORD sections = 0;
        WORD groups = 0;
        WORD recordSortFields = 0;
        WORD groupSortFields = 0;
        WORD lines = 0;
        WORD boxes = 0;
        DWORD trailingReferences = 0;
        bool hasMemos = false;
        DWORD orderSize = 0;
    };

    RDReportDefinition& report() const;
    RDFieldManager& fields() const { return *report().getFieldManager(); }

    // --- The file as a whole (legacy_report_reader.cpp).
    void readHeader(bool skipSavedData);
    CString readSelectionText();
    void createReport(const Record& database, std::unique_ptr<Printer> printer);
    void readSavedData();
    void skipSavedData();
    void readReportOptions();
    bool savedDataFitsReport();

    // --- Formulas, references to fields, sorting and groups (legacy_fields.cpp).
    // A record that refers to a field. The record of a summary is followed by that of the summarized field:
    // together, they form a chain.
    struct StoredReference {
        Record body;
        WORD savedOffset = 0;
        WORD savedIndex = 0;
    };
    using ReferenceChain = std::vector<StoredReference>;
    // What a reference refers to: a field, a text, or nothing.
    struct Referent {
        FieldReference field{FieldClaim::hold};
        std::optional<CString> text;
    };
    ReferenceChain readReferenceChain(std::optional<StoredReference> first = {});
    Referent resolve(std::span<const StoredReference> chain);
    Referent readFieldReference() { return resolve(readReferenceChain()); }
    // Leaves out references that can't be read.
    void readReferenceList(DWORD count, std::vector<ReferenceChain>& chains);
    // Resolves references only to register where the saved data has the values of their database fields.
    void resolveAndDrop(const std::vector<ReferenceChain>& chains);
    RDFieldDefinition* resolveDatabaseField(const StoredReference& reference);
    RDFieldDefinition* resolveSummary(std::span<const StoredReference> chain);
    RDFieldDefinition* resolveGroupName(const Record& body);
    RDFieldDefinition* resolveParameter(const Record& body);
    void readFormulas();
    void readFormula(std::vector<ReferenceChain>& usedFields);
    std::unique_ptr<RDSortField> readSortField();
    void readSortFields();
    void orderGroupSortFields();
    void readGroupOptions(RDGroupAreaPair& group);
    // Converts the number of a group condition, such as "each month". Returns 0 if the field's type doesn't
    // have this condition.
    static LONG groupConditionFor(const RDFieldDefinition& field, WORD stored);

    // --- Sections (legacy_sections.cpp).
    // Returns the section that summaries and drawings refer to by the number of an area, or null if the
    // number is unknown.
    RDSection* mapSectionIndex(WORD number) const;
    bool hasReportHeaderRecord() const noexcept { return header_.format.major >= 4 && header_.sections >= 5; }
    RDSection& addSibling(const RDSection& section, std::size_t index);
    void readSection();
    void readGroupSections(RDGroupAreaPair& group);
    void readArea(const SectionRecord& record, RDSection& first);
    void readSectionBody(const SectionRecord& record, RDSection& section, bool maySplit);
    // Returns true if the lines needed more than one section.
    bool readLines(WORD count, RDSection& first, bool maySplit);
    void readSectionLineByLine(const SectionRecord& record, RDSection& first);
    void fitObjectsToSections();
    void fixOlderSectionOptions();
    void fixPageAreaSuppression();

    // --- One line of a section (legacy_lines.cpp).
    struct Line {
        LONG height = 0;
        bool canGrow = false;
    };
    Line readLine(RDSection& section, LONG top);
    void readLineText(WORD runs, RDSection& section, LONG top, LineMetrics& metrics);
    // Returns null if the item shows neither a field nor a text.
    RDReportObject* readItem(RDSection& section, LONG top, LineMetrics& metrics, bool isCell);
    LogicalFont& readFont();
    COLORREF readColour();
    bool canGrow(const RDFieldObject& object, const ItemFormat& format) const;

    // --- Lines and boxes (legacy_drawings.cpp).
    struct Endpoint {
        RDSection* section = nullptr;
        POINT point{};
        bool isAtBottom = false;
    };
    Endpoint resolveEndpoint(const Record& record, std::size_t offset) const;
    DrawingShape readShape(const Record& record, std::size_t endpoints, RDSection*& section);
    void readLineObject();
    void readBoxObject();

    // --- Pictures and objects of other programs (legacy_graphics.cpp), charts (legacy_charts.cpp).
    void readGraphics(WORD count, RDSection& section);
    void readGraphic(RDSection& section);
    GlobalBlockPtr readPieces(const Record& announcement, RecordTag tag);
    std::unique_ptr<RDGraphicObject> readPicture(const Record& body, RDSection& section);
    std::unique_ptr<RDGraphicObject> readOleObject(const Record& body, RDSection& section);
    std::unique_ptr<RDGraphicObject> readBlobFieldObject(const Record& body, RDSection& section);
    std::unique_ptr<RDGraphicObject> readChart(const Record& body, RDSection& section);
    void bindChartsTo(RDCrossTabObject& crossTab);
    void finishCharts();

    // --- The cross-tab (legacy_cross_tab.cpp).
    // The groups by level, from the grand total on. Null for a group that has no field in the file.
    using CrossTabEntries = PerAxis<std::vector<RDGridGroup*>>;
    void readCrossTab();
    void readCrossTabFields(PerAxis<WORD> counts);
    void readOlderCrossTabGrid(PerAxis<WORD> counts);
    CrossTabEntries readCrossTabGroups(PerAxis<WORD> counts);
    void takeCrossTabItems(const CrossTabEntries& entries);
    void convertCrossTabSection();

    DataDocument& document_;
    RecordSource records_;
    IStorage* storage_;
    Header header_;

    std::unique_ptr<SavedRecordFile> savedData_;
    // The widths of formulas that have the same value for all records.
    SavedRecordFile::FieldWidths formulaWidths_;

    // For the first section of each band: the tops of its lines, and the bottom of the last line.
    std::unordered_map<const RDSection*, std::vector<LONG>> lineTables_;
    bool hasFirstReportFooter_ = false;
    WORD secondReportFooter_ = 0;

    // A section outside all areas. It contains the cross-tab and the items of its cells until the report has
    // all its sections.
    std::unique_ptr<RDSection> crossTabSection_;
    RDCrossTabObject* crossTab_ = nullptr;
    struct Chart {
        RDChartObject* object;
        WORD layout;
        bool hasSeries;
    };
    std::vector<Chart> charts_;
};

}  // namespace varnock::legacy
