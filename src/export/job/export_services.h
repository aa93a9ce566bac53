// The services that a format module can call for the current record, described in protocol/export_entries.h.
// Comments such as "--- text_services.cpp" name the file that defines the functions below them.
#pragma once

#include <unordered_set>

#include "export/job/export_job.h"
#include "export/job/section_run.h"
#include "export/records/grid_cells.h"
#include "fields/definitions/formula_field_base.h"
#include "fields/formats/field_format.h"
#include "fields/values/data_value.h"
#include "fields/values/value_formatter.h"
#include "format/objects/format_arguments.h"
#include "format/text/styled_text.h"
#include "model/objects/report_object.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

class DSValueGrid;
class PFReportWorkLists;
struct PFAreaWorkEntry;
struct PFSectionWorkEntry;

// Answers the module's calls. The services read the record at the cursor, and fail without a cursor. A result
// is valid until its service is called again. Services for plain values allocate no memory.
class ExportServices {
public:
    ExportServices(ExportJob& job, PagedDocument& document, void* moduleContext);
    ~ExportServices();

    void setCursor(RecordCursor* cursor) noexcept { cursor_ = cursor; }
    bool hasCursor() const noexcept { return cursor_ != nullptr; }
    // Returns the error after which all services fail, or null.
    const CZErrorInfoPtr& fatalError() const noexcept { return fatalError_; }

    // --- section_services.cpp
    // Asks the module which page it is writing, so that page number fields show that page.
    void takePageNumber();
    ExportStatus pushSections(const ExportLineAreaRecord* area, std::int32_t check);
    ExportStatus pushSection(const ExportSectionRecord* section, std::int32_t check);
    ExportStatus popSections();
    ExportStatus checkSections();
    ExportStatus getSectionRecord(const void* record, const ExportSectionOptionsRecord** options);
    ExportStatus getGroupPath(WORD level, ExportGroupPath* path);
    ExportStatus getSubreportName(const void* record, ExportText* name);
    // Calls `run`, which exports the subreport. If the subreport has already run to change shared variables,
    // resets them for this second run, so that it doesn't change them twice.
    void runExported(const RDSubreportObject& subreport, const std::function<void()>& run);

    // --- value_services.cpp
    ExportStatus getObjectValue(const ExportFieldDescriptor* object, const void** value, std::int32_t* shown);
    ExportStatus formatObjectValue(const ExportFieldDescriptor* object, std::int32_t applyFormat,
                                   std::int32_t, const void* value, const ExportFormattedValue** text);
    ExportStatus getObjectText(const ExportFieldDescriptor* object, const ExportFormattedValue** text,
                               std::int32_t* shown);
    ExportStatus getElementValue(const ExportFieldValueRecord* field, const void** value,
                                 std::int32_t* shown);
    ExportStatus formatElementValue(const ExportFieldValueRecord* field, std::int32_t applyFormat,
                                    std::int32_t, const void* value, const ExportFormattedValue** text);
    ExportStatus getElementText(const ExportFieldValueRecord* field, const ExportFormattedValue** text,
                                std::int32_t* shown);

    // --- text_services.cpp
    ExportStatus getTextLayout(const ExportFieldValueRecord* field, const ExportTextRecord** text,
                               std::int32_t* shown);
    ExportStatus getTextObjectLayout(const ExportTextRecord* object, const ExportTextRecord** text);

    // --- format_services.cpp
    ExportStatus getFontRecord(const void* record, const ExportFontRecord** font);
    ExportStatus getBorderRecord(const void* record, const ExportBorderRecord** border);
    ExportStatus getFormatRecord(const void* record, std::int32_t, const ExportRecordBlock** formats);
    ExportStatus getObjectFormatRecord(const void* record, const ExportObjectFormatRecord** format);
    ExportStatus getFontRecordAt(const void* record, const ExportFontRecord** font, DWORD recordNumber);
    ExportStatus getBorderRecordAt(const void* record, const ExportBorderRecord** border, DWORD recordNumber);
    ExportStatus getFormatRecordAt(const void* record, std::int32_t, const ExportRecordBlock** formats,
                                   DWORD recordNumber);
    ExportStatus getObjectFormatRecordAt(const void* record, const ExportObjectFormatRecord** format,
                                         DWORD recordNumber);

    // --- object_services.cpp
    ExportStatus getObjectPicture(const void* record, ExportHandle* picture);
    ExportStatus getGridRecord(const ExportGridRecord**) { return exportDone; }
    ExportStatus getGridCells(const ExportGridRecord* grid, const ExportGridCellTable** cells);
    ExportStatus getGridCellsWithLabels(const ExportGridRecord* grid, const ExportGridCellTable** cells);
    // Returns null for a grid without values.
    CountedPtr<const DSValueGrid> findValueGrid(RDGridObject& grid);

private:
    // A field in an object or text, with one of its values. Without a field, the value is a text.
    class ShownValue {
    public:
        ShownValue(const RecordOrigin& origin, RecordCursor& cursor);
        void setValue(const void* given) { view_ = {type, value = given}; }
        // Reads the field's value in the cursor's record. `name` is the buffer for a group's name.
        ShownValue& fetch(CString& name);
        ShownValue& fetch() { return fetch(ownName_); }

        EvaluationContext context() { return {.currentFieldValue = &view_}; }
        // Return the formats for `value`. Release the result before the next call, which then reuses its
        // memory.
        CountedPtr<const RDFieldFormatInstance> evaluateFormat();
        CountedPtr<const RDFontColourInstance> evaluateFont();
        bool isSuppressed(const RDFieldFormatInstance& format) const;

        const RecordOrigin& origin;
        RecordCursor& cursor;
        const RDFieldDefinition* field;
        const RDFieldFormat* format;
        ValueType type;
        const void* value = nullptr;

    private:
        DataValueView view_{type, nullptr};
        CString ownName_;
    };

    // The formats of an object, or of a field in a text, as evaluated for the current record.
    struct KeptFormats : ShownFormats {
        std::optional<StyledText> text;
    };

    // --- section_services.cpp
    void findRunningObjects(const PFAreaWorkEntry& area);
    ExportStatus push(bool check);
    // Enters the first `count` of the sections that the module is writing: runs their formulas and events,
    // and evaluates their options. Completes each section, with its subreports, before it enters the next
    // one.
    void enterSections(std::size_t count);
    // Returns what the record describes. All services begin with this call, because it enters the section to
    // which the record belongs.
    const RecordOrigin& originOf(const void* record);
    // Uses the options of the area if `section` is null.
    void fillOptions(ExportSectionOptionsRecord& record, const RDArea& area, const RDSection* section);
    bool isShown(const RDSection& section);
    // Evaluates the formats of the section's objects and runs its subreports that share variables, in the
    // same order as pages do.
    void runObjects(const PFSectionWorkEntry& section);
    void runSubreportsLeftOut(const RDSection& section);

    // --- value_services.cpp
    ExportStatus getValue(const void* record, const void** value, std::int32_t* shown);
    ExportStatus getText(const void* record, const ExportFormattedValue** text, std::int32_t* shown);
    template <class Apply>
    ExportStatus formatValue(const void* record, const void* value, bool applies, Apply apply,
                             const ExportFormattedValue** text);
    ExportStatus lendFormatted(ShownValue& shown, const RDFieldFormatInstance& format,
                               const ExportFormattedValue** text);
    // Copies the text to `plainText_`. Rich text and HTML become plain text.
    void keepPlainText(ShownValue& shown, const RDStringFieldFormatInstance& format, QVAlignment alignment);
    // Stores the error, after which all services fail.
    ExportStatus giveUp(ErrorNumber error);

    // --- text_services.cpp
    // Converts a value to styled text. A value that isn't valid in its text format is shown as it is.
    StyledText interpretTextValue(ShownValue& shown, const RDStringFieldFormatInstance& format,
                                  QVAlignment alignment);
    const StyledText& textOf(const RDTextObject& object);
    const ExportTextRecord& lendText(const StyledText& text, const RecordOrigin& origin);

    // --- format_services.cpp
    template <class Service>
    ExportStatus atRecord(DWORD recordNumber, Service service);
    // Whether the object's formats are evaluated only once while the module writes its section, so that
    // counters in their formulas don't count twice. This excludes the cells of a grid, where each value has
    // its own formats.
    bool keepsFormatsOf(const RDReportObject& object) const {
        return !pushed_.empty() && !isAtOtherRecord_ && !object.isInGrid();
    }
    template <class Format, class Evaluate>
    CountedPtr<const Format> evaluateOnce(CountedPtr<const Format> ShownFormats::*part,
                                          const RecordOrigin& origin, const Format* designed,
                                          Evaluate evaluate);
    CountedPtr<const RDFieldFormatInstance> formatOf(ShownValue& shown);
    CountedPtr<const RDFontColourInstance> fontOf(ShownValue& shown);
    CountedPtr<const RDReportObjectFormatInstance> objectFormatOf(ShownValue& shown);
    CountedPtr<const RDAdornmentTypeInstance> borderOf(ShownValue& shown);

    // --- object_services.cpp
    ExportStatus makeGridCells(const ExportGridRecord* grid, bool withLabels,
                               const ExportGridCellTable** cells);

    ExportJob& job_;
    PagedDocument& document_;
    void* const moduleContext_;
    RecordCursor* cursor_ = nullptr;
    CZErrorInfoPtr fatalError_;

    struct PushedSection {
        RDSection* section;
        SectionOptionsPtr options;
    };
    std::vector<PushedSection> pushed_;
    std::size_t enteredCount_ = 0;
    bool runsFormulas_ = false;
    SectionRun sections_;
    std::unordered_map<const void*, KeptFormats> keptFormats_;  // by object, or by element of a text
    bool isAtOtherRecord_ = false;
    std::vector<RDSubreportObject*> sharingSubreports_;  // the subreports that share variables
    // Subreports that must run before the formats of later objects in their section, which use variables that
    // the subreports change.
    std::unordered_set<const RDReportObject*> subreportsAhead_;
    // The subreports that have run in the sections that the module is writing, each with the variables from
    // before its run. Null once the module has exported the subreport.
    std::unordered_map<const RDSubreportObject*, CountedPtr<FLFormulaVariableSet>> ranSubreports_;
    DWORD pageNumber_ = 1;

    // The results of services, with the evaluated options that their texts point into.
    RecordArena answers_;
    ValueFormatter formatter_;
    RDFieldFormat appliedFormat_;
    ExportFormattedValue formattedValue_{};
    std::u16string plainText_;
    CString objectText_;
    CString subreportName_;
    ExportFontRecord& font_ = answers_.make<ExportFontRecord>();
    ExportBorderRecord& border_ = answers_.make<ExportBorderRecord>();
    ExportSectionOptionsRecord& sectionOptions_ = answers_.make<ExportSectionOptionsRecord>();
    ExportObjectFormatRecord& objectFormat_ = answers_.make<ExportObjectFormatRecord>();
    CountedPtr<const RDReportObjectFormatInstance> lentObjectFormat_;
    const ExportRecordBlock& formats_;
    CountedPtr<const RDFieldFormatInstance> lentFormats_;
    std::optional<FormatEnvironment> environment_;
    RecordArena texts_;
    TextRecordBuilder textBuilder_;
    std::optional<GridCells> gridCells_;

    const std::shared_ptr<const PFReportWorkLists> workLists_;
    // Sections whose objects must be run in order, because formats or subreports change variables that later
    // formats may use.
    std::unordered_map<const RDSection*, const PFSectionWorkEntry*> orderedSections_;
};

}  // namespace varnock
