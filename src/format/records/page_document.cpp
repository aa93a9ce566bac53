// Writes the page data (docs/page-data.md) around the page's sections and images: for example, the tables of
// formats, the descriptions of the report's objects, and the pages of subreports.
#include <unistd.h>

#include <chrono>

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "format/pages/formatted_page.h"
#include "format/records/format_registry.h"
#include "format/subreports/formatted_subreport.h"
#include "foundation/errors/error_chain.h"
#include "foundation/printing/printer.h"
#include "foundation/text/message_texts.h"
#include "model/areas/section.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr ErrorNumber pageNotWritten{31555};
constexpr ErrorNumber documentRecordsNotWritten{31556};

namespace pageTag {
constexpr WORD endOfData = 0;
constexpr WORD tables = 1;
constexpr WORD tablesEnd = 2;
constexpr WORD report = 3;
constexpr WORD reportEnd = 4;
constexpr WORD subreport = 5;
constexpr WORD subreportEnd = 6;
constexpr WORD objects = 7;
constexpr WORD objectsEnd = 8;
constexpr WORD page = 9;
constexpr WORD pageEnd = 10;
constexpr WORD subreportPage = 11;
constexpr WORD subreportPageEnd = 12;
constexpr WORD groupPaths = 74;
constexpr WORD groupPathsEnd = 75;
constexpr WORD groupPath = 76;
constexpr WORD printer = 81;
constexpr WORD reportOptions = 82;
constexpr WORD sections = 89;
constexpr WORD sectionsEnd = 90;
constexpr WORD styleName = 93;
constexpr WORD pageOrigin = 105;
constexpr WORD groupTreeOrigin = 405;
}  // namespace pageTag

// The numbers of table entries have 15 bits.
constexpr std::size_t maxTableEntries = 0x8000;

CString groupPathAsText(const std::vector<LONG>& path) {
    CString text;
    for (const LONG number : path) {
        CString item;
        formatMessageArgs(item, text.empty() ? u"%1l" : u"-%1l", {number});
        text += item;
    }
    return text;
}

template <class Things, class Write>
ErrorNumber writeEach(const Things& things, Write&& write) {
    if (things.size() > maxTableEntries) return setError(errors::notSupported);
    for (const auto& thing : things) {
        if (ErrorNumber error = write(thing)) return error;
    }
    return errors::none;
}

}  // namespace

ErrorNumber FormatRegistry::writePage(const PFFormattedPage& page, const KnownPages& known,
                                      const PageRequestContext* context, const RequestOrigin* origin) {
    hasPageTimeObjects_ =
        hasOption(pageOption::placeholders, pageOption::allowPlaceholders) && page.hasPageTimeObjects();
    page.registerFormats(*this);
    for (auto& [report, entry] : reports_) {
        entry.objects.sortBy([](const RDReportObject* object) { return object->kind().pageRecordTag; });
    }
    subreports_.sortBy([&](const PFFormattedInPlaceSubReportObject* object) {
        return subreportDefinitions_.find(*object->subreportObject().getSubreportDefinition());
    });

    ErrorNumber error = writeMark(pageTag::tables);
    if (!error) error = writeDocumentRecords(page.report(), context);
    if (!error && origin) error = writeRequestOrigin(*origin);
    if (!error) error = writeMark(pageTag::tablesEnd);
    if (error) return setError(documentRecordsNotWritten, error);

    error = writeMainPage(page, known);
    if (!error) error = writeSubreportPages();
    if (!error) error = writeImages(page.report());
    if (!error) error = writeMark(pageTag::endOfData);
    return error ? setError(pageNotWritten, error) : errors::none;
}

// --- The tables

ErrorNumber FormatRegistry::writeDocumentRecords(RDReportDefinition& report,
                                                 const PageRequestContext* context) {
    const LONG zoom = report.pageOptionMode == 0 ? -1 : report.pageOptionMode == 1 ? -2 : 100;
    ErrorNumber error = PageRecord(*this, pageTag::reportOptions, LengthWidth::one)
                            .int8(report.pageOptionFlag != 0)
                            .int16(zoom)
                            .end();
    if (!error && !hasOption(pageOption::values, pageOption::textsOnly)) error = writePrinterRecord(report);
    if (!error) error = writeFormatTables();
    if (!error && context)
        error = writePageRequestContext(*context, static_cast<WORD>(RequestOrigin::Kind::page));
    return error;
}

ErrorNumber FormatRegistry::writePrinterRecord(RDReportDefinition& report) {
    CString device, driver, port;
    std::optional<DEVMODEW> given;
    if (const Printer* printer = report.page().printer())
        printer->getNamesAndSettings(device, driver, port, given);
    const DEVMODEW settings = given.value_or(DEVMODEW());
    const auto valueOr = [&](DWORD field, LONG value, LONG usual) {
        return settings.dmFields & field ? value : usual;
    };

    PageRecord record(*this, pageTag::printer, LengthWidth::two);
    record.string(driver).string(device).string(port);
    record.int16(valueOr(pageField::orientation, settings.dmOrientation, 1));
    record.int16(valueOr(pageField::paperSize, settings.dmPaperSize, 1));
    record.int16(valueOr(pageField::paperLength, settings.dmPaperLength, 0));
    return record.int16(valueOr(pageField::paperWidth, settings.dmPaperWidth, 0)).end();
}

ErrorNumber FormatRegistry::writeFormatTables() {
    const auto writeOwn = [this](const auto& format) { return format->writePageRecord(*this); };
    // Programs that read raw values format them themselves, and need all parts of the formats for that.
    const bool withAllParts = hasOption(pageOption::values, pageOption::rawValues);
    ErrorNumber error = writeEach(styleNames_, [this](const CString& name) {
        return PageRecord(*this, pageTag::styleName, LengthWidth::one).string(name).end();
    });
    if (!error) {
        error = writeEach(objectFormats_.kept(), [this](const RDReportObjectFormatInstance* format) {
            return format->writePageRecord(*this, findStyleName(format->cssClass));
        });
    }
    if (!error) error = writeEach(fontColours_, writeOwn);
    if (!error) {
        error = writeEach(fieldFormats_.kept(), [&](const RDFieldFormatInstance* format) {
            return format->writePageRecord(*this, withAllParts);
        });
    }
    if (!error) error = writeEach(borders_.kept(), writeOwn);
    if (!error) {
        error = writeEach(sectionOptions_.kept(), [this](const RDSectionOptionsInstance* options) {
            return options->writeFormattedRecord(*this, findStyleName(options->cssClass));
        });
    }
    return error
               ? error
               : writeEach(gridLines_, [this](const GridLine& line) { return line.writePageRecord(*this); });
}

ErrorNumber FormatRegistry::writePageRequestContext(const PageRequestContext& context, WORD tag) {
    PageRecord record(*this, tag, LengthWidth::two);
    record.string(groupPathAsText(context.groupPath))
        .string(context.groupName)
        .packed15(context.drillDownLevel);
    record.string(context.reportName).packed31(context.drillPageNumber);
    record.string(groupPathAsText(context.containingGroupPath)).string(context.containingGroupName);
    return record.point(context.drillPoint).end();
}

ErrorNumber FormatRegistry::writeRequestOrigin(const RequestOrigin& origin) {
    const bool isPage = origin.kind == RequestOrigin::Kind::page;
    if (!isPage) {
        if (ErrorNumber error = writePageRequestContext(origin.context, static_cast<WORD>(origin.kind)))
            return error;
    }
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const std::int64_t milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
    PageRecord record(*this, isPage ? pageTag::pageOrigin : pageTag::groupTreeOrigin, LengthWidth::two);
    record.packed15(origin.number).int32(getpid()).string(origin.text);
    // Writes a stamp instead of the time, so that pages written in the same second can usually be told apart.
    return record.int32(milliseconds / 1000 + milliseconds % 1000).end();
}

// --- The main report

ErrorNumber FormatRegistry::writeMainPage(const PFFormattedPage& page, const KnownPages& known) {
    const RDReportDefinition& report = page.report();
    PageRecord record(*this, pageTag::report, LengthWidth::one);
    ErrorNumber error = record.packed15(0)
                            .packed15(reports_[&report].images.kept().size())
                            .packed15(report.getGroupCount())
                            .end();
    if (!error) error = writeDefinitionObjects(report);
    if (!error) error = writeGroupPaths();
    if (!error) error = writeDefinitionSections(report);
    if (!error) error = writePageGeometry(page, known);
    if (!error) error = page.writeRecords(*this);
    if (!error) error = writeMark(pageTag::pageEnd);
    return error ? error : writeMark(pageTag::reportEnd);
}

ErrorNumber FormatRegistry::writeDefinitionObjects(const RDReportDefinition& report) {
    const bool describesFields = !hasOption(pageOption::values, pageOption::textsOnly);
    // Names all objects at once: otherwise, their names would depend on which page is shown first.
    const_cast<RDReportDefinition&>(report).registerSectionNames();
    ErrorNumber error = writeMark(pageTag::objects);
    if (!error) {
        error = writeEach(reports_[&report].objects.kept(), [&](const RDReportObject* object) {
            if (describesFields || !object->isFieldObject()) return object->writeGeometry(*this);
            PageRecord record(*this, object->kind().pageRecordTag, LengthWidth::two);
            return record.fail(object->RDReportObject::writeGeometry(*this))
                .string(const_cast<RDReportObject*>(object)->getName())
                .end();
        });
    }
    return error ? error : writeMark(pageTag::objectsEnd);
}

ErrorNumber FormatRegistry::writeDefinitionSections(const RDReportDefinition& report) {
    ErrorNumber error = writeMark(pageTag::sections);
    if (!error) {
        error = writeEach(reports_[&report].sections.kept(),
                          [this](RDSection* section) { return section->writeNameRecord(*this); });
    }
    return error ? error : writeMark(pageTag::sectionsEnd);
}

ErrorNumber FormatRegistry::writeGroupPaths() {
    ErrorNumber error = writeMark(pageTag::groupPaths);
    if (!error) {
        error = writeEach(groupPaths_, [this](const GroupEntry& group) {
            PageRecord record(*this, pageTag::groupPath, LengthWidth::four);
            record.packed15(group.path.count());
            for (const LONG number : group.path.numbers()) record.int32(number);
            return record.string(group.name).string(group.pathText).end();
        });
    }
    return error ? error : writeMark(pageTag::groupPathsEnd);
}

ErrorNumber FormatRegistry::writePageGeometry(const PFFormattedPage& page, const KnownPages& known) {
    RECT margins;
    page.report().page().getMargins(margins);
    const bool isCountedLast = known.isLastPageKnown && known.lastPageNumber == page.pageNumber() &&
                               !hasOption(pageOption::values, pageOption::markedObjectsOnly);
    PageRecord record(*this, pageTag::page, LengthWidth::two);
    record.size({page.getTotalWidth(), page.contentSize().cy});
    record.packed31(margins.left).packed31(margins.top).packed31(margins.right).packed31(margins.bottom);
    record.packed31(page.pageNumber()).packed31(known.lastPageNumber);
    record.int8((page.isLastPage() || isCountedLast ? 1 : 0) | (known.isLastPageKnown ? 2 : 0) |
                (page.traits.isMissingPageCount ? 4 : 0) | (hasPageTimeObjects_ ? 8 : 0));
    return record.packed15(subreports_.kept().size()).size(page.contentSize()).end();
}

// --- Subreports

ErrorNumber FormatRegistry::writeSubreportPages() {
    isTopLevel_ = false;
    auto next = subreports_.kept().begin();
    const ErrorNumber result = writeEach(subreportDefinitions_.kept(), [&](const RDReportDefinition* report) {
        PageRecord record(*this, pageTag::subreport, LengthWidth::one);
        record.packed15(subreportDefinitions_.find(*report) + 1)
            .packed15(reports_[report].images.kept().size());
        ErrorNumber error = record.packed15(report->getGroupCount()).end();
        if (!error) error = writeDefinitionObjects(*report);
        for (; !error && next != subreports_.kept().end() &&
               (*next)->subreportObject().getSubreportDefinition() == report;
             ++next) {
            error = PageRecord(*this, pageTag::subreportPage, LengthWidth::one)
                        .packed15(subreports_.find(**next))
                        .end();
            if (!error && (*next)->subreportPage()) error = (*next)->subreportPage()->writeRecords(*this);
            if (!error) error = writeMark(pageTag::subreportPageEnd);
        }
        return error ? error : writeMark(pageTag::subreportEnd);
    });
    isTopLevel_ = true;
    return result;
}

}  // namespace varnock
