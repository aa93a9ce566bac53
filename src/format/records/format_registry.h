// Writes a page as data (docs/page-data.md) in two passes. First, everything on the page registers the
// formats that it uses. Then the registry writes the formats as tables, and the objects write records that
// refer to them by number.
#pragma once

#include <map>
#include <tuple>

#include "fields/value_types.h"
#include "format/pages/page_store.h"
#include "format/records/format_table.h"
#include "format/records/page_record.h"
#include "format/records/page_request.h"
#include "format/records/record_pattern.h"
#include "foundation/containers/option_map.h"
#include "model/grids/grid_lines.h"
#include "model/groups/group_path.h"

namespace varnock {

class DSDataSourceBase;
class LogicalFont;
class PFFormattedInPlaceSubReportObject;
class PFFormattedPageContent;
class PFFormattedPictureObject;
class RDAdornmentTypeInstance;
class RDFieldFormatInstance;
class RDFontColourInstance;
class RDReportDefinition;
class RDReportObjectFormatInstance;
class RDSectionOptionsInstance;
struct TextStyle;

// The last page of the view that is known so far. Viewers find it in the data of each page.
struct KnownPages {
    DWORD lastPageNumber = 0;
    bool isLastPageKnown = false;
};

// The formats and objects of one page with their numbers, and the stream to which the page is written. The
// page must outlive the registry. Functions that find a number return -1 for anything that wasn't registered.
class FormatRegistry : public TslvStream {
public:
    struct GroupEntry {
        GroupPath path;
        CString name;
        CString pathText;
    };

    // Everything that determines the record of a field object, except the value's text.
    struct FieldLook {
        const RDReportObjectFormatInstance* objectFormat = nullptr;
        const RDAdornmentTypeInstance* border = nullptr;
        const RDFieldFormatInstance* fieldFormat = nullptr;
        const RDFontColourInstance* fontColour = nullptr;
        ValueType type = ValueType::none;
        RECT bounds;

        friend bool operator==(const FieldLook&, const FieldLook&) = default;
    };
    // The previous value of a field object. In a list, most values look like the previous one, so its formats
    // and record can be reused.
    struct LastField {
        const RDReportObject* object = nullptr;
        FieldLook look;
        RecordPattern record;
        LastField* next = nullptr;  // the field that was looked up after this one
    };

    // Writes into memory. Reuses bitmaps from `imageCache`, if given, and adds new ones for later pages.
    explicit FormatRegistry(PageImages* imageCache = nullptr);
    ~FormatRegistry() override;

    // The keys are those of `pageOption`.
    CZMapDWordToDWord& options() noexcept { return options_; }
    const CZMapDWordToDWord& options() const noexcept { return options_; }
    bool hasOption(DWORD key, DWORD bit) const;

    // --- Writing the whole page (page_document.cpp).
    ErrorNumber writePage(const PFFormattedPage& page, const KnownPages& known,
                          const PageRequestContext* context, const RequestOrigin* origin);
    // Returns the written data. The registry can't be used afterwards.
    ErrorNumber takeBytes(GlobalBlockPtr& block);
    // Whether the data has placeholders for pictures and similar objects.
    bool hasPageTimeObjects() const noexcept { return hasPageTimeObjects_; }
    bool wroteBitmap() const noexcept { return wroteBitmap_; }
    bool wroteMetafile() const noexcept { return wroteMetafile_; }

    LastField& lastFieldOf(const RDReportObject& object);

    // --- First pass.
    // Whether the main report is being registered or written, not a subreport.
    bool isTopLevel() const noexcept { return isTopLevel_; }
    void registerObject(RDReportObject& object, const RDReportObjectFormatInstance& format,
                        const RDAdornmentTypeInstance& border);
    void registerSection(RDSection& section, const RDSectionOptionsInstance& options);
    void addFontColour(const RDFontColourInstance& fontColour);
    void addFontColour(const TextStyle& style);
    void addFieldFormat(const RDFieldFormatInstance& format) { fieldFormats_.add(format); }
    void registerGridLine(const GridLine& line);
    void addGroupPath(const PFFormattedPageContent& section, DSDataSourceBase& source, const GroupPath& path,
                      const CString& name);
    void registerImageObject(const PFFormattedPictureObject& object);
    // Registers the subreport with everything on its page.
    void addSubreportObject(const PFFormattedInPlaceSubReportObject& object);

    // --- Second pass.
    LONG findReportObjectIndex(const RDReportObject& object) const;
    LONG findSectionIndex(const RDSection& section) const;
    LONG findObjectFormatIndex(const RDReportObjectFormatInstance& format) const {
        return objectFormats_.find(format);
    }
    LONG findBorderIndex(const RDAdornmentTypeInstance& border) const { return borders_.find(border); }
    LONG findSectionOptionsIndex(const RDSectionOptionsInstance& options) const {
        return sectionOptions_.find(options);
    }
    LONG findFontColourIndex(const RDFontColourInstance& fontColour) const;
    LONG findFontColourIndex(const TextStyle& style) const;
    LONG findFieldFormat(const RDFieldFormatInstance& format) const { return fieldFormats_.find(format); }
    LONG findGridLine(const GridLine& line) const;
    LONG findGroupPathIndex(const PFFormattedPageContent& section) const;
    LONG findImageObjectIndex(const PFFormattedPictureObject& object) const;
    LONG findSubreportIndex(const PFFormattedInPlaceSubReportObject& object) const {
        return subreports_.find(object);
    }

    // Writes a record without a body.
    ErrorNumber writeMark(WORD tag) { return TslvStream::writeMark(tag, formatPageVersion); }
    // Makes a pattern of the last record written, which begins at `start`, for records that differ only in
    // their text.
    RecordPattern makePattern(DWORD start, const TextPlace& text);
    // Writes a record from the pattern and this text. Returns false if it must be written in the usual way.
    bool writePattern(const RecordPattern& pattern, TextView text);
    // Begins a record of a field or text. An option can omit the lengths of its strings.
    PageRecord beginValueRecord(WORD tag, LengthWidth width);
    ErrorNumber writePageRequestContext(const PageRequestContext& context, WORD tag);
    ErrorNumber writeRequestOrigin(const RequestOrigin& origin);

private:
    // The numbered things of one report. Each subreport has its own numbers.
    struct ReportEntry {
        FormatTable<RDReportObject> objects;
        FormatTable<RDSection> sections;
        FormatTable<const PFFormattedPictureObject> images;
    };
    using FontKey = std::tuple<const LogicalFont*, COLORREF, DWORD>;

    void addStyleName(const CString& name);
    WORD findStyleName(TextView name) const;
    const ReportEntry* findReport(const RDReportDefinition* report) const;

    ErrorNumber writeDocumentRecords(RDReportDefinition& report, const PageRequestContext* context);
    ErrorNumber writePrinterRecord(RDReportDefinition& report);
    ErrorNumber writeFormatTables();
    ErrorNumber writeDefinitionObjects(const RDReportDefinition& report);
    ErrorNumber writeDefinitionSections(const RDReportDefinition& report);
    ErrorNumber writeGroupPaths();
    ErrorNumber writePageGeometry(const PFFormattedPage& page, const KnownPages& known);
    ErrorNumber writeMainPage(const PFFormattedPage& page, const KnownPages& known);
    ErrorNumber writeSubreportPages();
    // Defined in page_images.cpp.
    ErrorNumber writeImages(RDReportDefinition& report);
    ErrorNumber writeImageRecords(RDReportDefinition& main, const RDReportDefinition& report, LONG number);
    ErrorNumber writeImage(RDReportDefinition& main, const PFFormattedPictureObject& object, LONG index);

    CZMapDWordToDWord options_;
    PageImages* imageCache_;

    std::vector<std::unique_ptr<RDFontColourInstance>> fontColours_;
    std::map<FontKey, LONG> fontNumbers_;
    FormatTable<const RDFieldFormatInstance> fieldFormats_;
    FormatTable<const RDReportObjectFormatInstance> objectFormats_;
    FormatTable<const RDAdornmentTypeInstance> borders_;
    FormatTable<const RDSectionOptionsInstance> sectionOptions_;
    std::vector<CString> styleNames_;
    std::vector<GridLine> gridLines_;
    std::unordered_map<const RDReportDefinition*, ReportEntry> reports_;
    FormatTable<const PFFormattedInPlaceSubReportObject> subreports_;
    // In the order in which they first appear.
    FormatTable<const RDReportDefinition> subreportDefinitions_;
    std::unordered_map<const RDReportObject*, LastField> lastFields_;
    LastField* askedField_ = nullptr;
    std::vector<GroupEntry> groupPaths_;
    std::unordered_map<const PFFormattedPageContent*, LONG> groupPathNumbers_;
    // The path and text of the group that contains the last group added. Usually, it contains the next group
    // as well.
    GroupPath outerPath_;
    CString outerPathText_;

    bool isTopLevel_ = true;
    bool hasPageTimeObjects_ = false;
    bool wroteBitmap_ = false;
    bool wroteMetafile_ = false;
};

}  // namespace varnock
