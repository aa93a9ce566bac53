// Writes a page as data (docs/page-data.md). That takes two passes: all that is on the page registers the
// formats it uses, then the registry writes them as tables, and the objects' records refer to them by number.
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

// What record 9 tells of the view.
struct KnownPages {
    DWORD lastPageNumber = 0;
    bool isLastPageKnown = false;
};

// One serves one page, which outlives it. Numbers are -1 for what wasn't registered.
class FormatRegistry : public TslvStream {
public:
    struct GroupEntry {
        GroupPath path;
        CString name;
        CString pathText;
    };

    // All that the records of one field object depend on, but for the value's text.
    struct FieldLook {
        const RDReportObjectFormatInstance* objectFormat = nullptr;
        const RDAdornmentTypeInstance* border = nullptr;
        const RDFieldFormatInstance* fieldFormat = nullptr;
        const RDFontColourInstance* fontColour = nullptr;
        ValueType type = ValueType::none;
        RECT bounds;

        friend bool operator==(const FieldLook&, const FieldLook&) = default;
    };
    // In a list, each value of a field looks like the one before.
    struct LastField {
        const RDReportObject* object = nullptr;
        FieldLook look;
        RecordPattern record;
        LastField* next = nullptr;  // the one that was asked for after it
    };

    // It writes into memory. Bitmaps in the cache needn't be made again for later pages.
    explicit FormatRegistry(PageImages* imageCache = nullptr);
    ~FormatRegistry() override;

    // The keys are those of `pageOption`.
    CZMapDWordToDWord& options() noexcept { return options_; }
    const CZMapDWordToDWord& options() const noexcept { return options_; }
    bool hasOption(DWORD key, DWORD bit) const;

    // --- The whole of it (page_document.cpp).
    ErrorNumber writePage(const PFFormattedPage& page, const KnownPages& known,
                          const PageRequestContext* context, const RequestOrigin* origin);
    // What has been written; the registry is of no further use.
    ErrorNumber takeBytes(GlobalBlockPtr& block);
    // Placeholders stand for pictures and the like.
    bool hasPageTimeObjects() const noexcept { return hasPageTimeObjects_; }
    bool wroteBitmap() const noexcept { return wroteBitmap_; }
    bool wroteMetafile() const noexcept { return wroteMetafile_; }

    LastField& lastFieldOf(const RDReportObject& object);

    // --- First pass.
    // Not on the page of a subreport.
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
    // Registers the subreport with all that is on its page.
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

    // A record without a body.
    ErrorNumber writeMark(WORD tag) { return TslvStream::writeMark(tag, formatPageVersion); }
    // Of the record that was written last, from `start` on.
    RecordPattern makePattern(DWORD start, const TextPlace& text);
    // False where the record must be written in the usual way.
    bool writePattern(const RecordPattern& pattern, TextView text);
    // For the records of fields and texts, whose strings may be wanted without their lengths.
    PageRecord beginValueRecord(WORD tag, LengthWidth width);
    ErrorNumber writePageRequestContext(const PageRequestContext& context, WORD tag);
    ErrorNumber writeRequestOrigin(const RequestOrigin& origin);

private:
    // What belongs to one report; subreports have their own numbers.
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
    // page_images.cpp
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
    // Of the group around the last one: the next is mostly in it, too.
    GroupPath outerPath_;
    CString outerPathText_;

    bool isTopLevel_ = true;
    bool hasPageTimeObjects_ = false;
    bool wroteBitmap_ = false;
    bool wroteMetafile_ = false;
};

}  // namespace varnock
