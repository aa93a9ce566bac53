// Describes the whole report, its areas and its sections to a format module.
#include "export/records/format_records.h"
#include "export/records/record_builder.h"
#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "format/sections/work_lists.h"
#include "foundation/document/summary_info.h"
#include "model/grids/grid_object.h"
#include "model/groups/sort_field.h"
#include "model/report/report_definition.h"
#include "model/report/selection_formula.h"

namespace varnock {

namespace {

// Builds the tree of records for a report: the report itself, its areas, their sections and,
// through describeObject, the objects in them. describeReport is the way in, also for a subreport
// inside another report. It prepares names and tags, fills in the document, page, selection and
// sorting, and then describes the areas that areasThatCount picks, either as line areas or as full
// area records, depending on the settings. The options of areas and sections start from the design
// and are then adapted to listeners and to a view of a single group.
bool hasListener(const RDSection& section) {
    // The cast isn't checked: it relies on the document of every report described here being a
    // PagedDocument.
    return static_cast<const PagedDocument*>(section.getReportDefinition()->document())
        ->hasFormatListener(section);
}

// Returns the areas, pair by pair, each header before its footer. Leaves out areas that are never shown,
// unless their formulas may change variables or a host listens to their sections.
std::vector<RDArea*> areasThatCount(const RDReportDefinition& report) {
    const auto lists = static_cast<PagedDocument*>(report.document())->workLists();
    std::vector<RDArea*> areas;
    const auto add = [&areas](const PFAreaWorkEntry& entry) {
        // Keeps null out of the result, whose entries describeReport dereferences without a test.
        if (!entry.area) return;
        const RDSectionOptions& options = entry.area->options();
        // Looks at the options of the area only, so hidden sections don't remove a visible area.
        if (options.visible || options.isConditionActive(ConditionId::sectionVisibility) ||
            entry.usesVariables || std::ranges::any_of(entry.area->sections(), [](const auto& section) {
                return hasListener(*section);
            }))
            areas.push_back(entry.area);
    };
    // The order isn't that of a printed page. With two groups it is header 0, footer 0, page
    // header, page footer, header 1, footer 1, header 2, footer 2, details.
    add(lists->header(0));
    add(lists->footer(0));
    add(lists->pageHeader());
    add(lists->pageFooter());
    for (WORD level = 1; level <= lists->groupCount(); ++level) {
        add(lists->header(level));
        add(lists->footer(level));
    }
    add(lists->details());
    return areas;
}

}  // namespace

const ExportReportRecord& ExportRecordBuilder::describeReport(RDReportDefinition& report) {
    constexpr WORD tellsOfGrid = 3;
    constexpr DWORD usersLocale = 1024;
    report.registerSectionNames();
    // Comes before any call of describeTag, which copies names into the records and wouldn't pick
    // up a name assigned later.
    if (settings_.xmlTags) {
        report.assignDefaultNames();
        report.registerTags();
    }
    const RDReportDocument& document = *report.document();
    // Null for a subreport, and possibly for a main report too, so each use below tests it. A
    // subreport takes its title from reportName instead.
    const CZSummaryInfo* summary = document.isSubreport() ? nullptr : document.summaryInfo();
    auto& record = arena_.make<ExportReportRecord>();
    record.path = arena_.copy(document.isSubreport() ? CString() : document.path());
    record.title = arena_.copy(document.isSubreport() ? document.reportName
                               : summary              ? summary->getTitle()
                                                      : CString());
    record.comments = arena_.copy(summary ? summary->getComments() : CString());
    // With lines and columns, a grid in a header or footer replaces the document's own header
    // value with 3.
    record.documentValue = settings_.linesAndColumns && findLeadingGrid(report)
                               ? tellsOfGrid
                               : static_cast<WORD>(document.headerValue());
    // Version 8.5 becomes 0x00080005. The cast comes before the shift, so that the major number is
    // shifted in 32 bits.
    record.documentVersion = static_cast<DWORD>(document.version.major) << 16 | document.version.minor;
    record.groupCount = static_cast<WORD>(report.getGroupCount());
    describePage(record, report);
    describeSelectionAndSorting(record, report);

    const std::vector<RDArea*> areas = areasThatCount(report);
    if (settings_.linesAndColumns) {
        std::vector<const ExportLineAreaRecord*> described;
        for (RDArea* area : areas) described.push_back(&describeLines(*area));
        // A subreport ends with an empty report header and an empty report footer, in addition to
        // the line areas of its own areas. That is why the list is collected in a vector first.
        if (document.isSubreport()) {
            for (const WORD code : {exportReportHeader, exportReportFooter})
                described.push_back(&emptyLineArea(code));
        }
        arena_.makeList(record.lineAreaCount, record.lineAreas, described, std::identity());
    } else {
        arena_.makeList(record.areaCount, record.areas, areas,
                        [this](RDArea* area) { return &describeArea(*area); });
        const DetailColumnLayout& columns = report.detailColumnLayout;
        // Exists only beside full area records; with lines and columns, definitionHeader stays
        // null.
        auto& header = arena_.make<ExportDefinitionHeaderRecord>();
        header.firstText = arena_.copy(columns.text1);
        header.secondText = arena_.copy(columns.text2);
        header.detailWidth = static_cast<WORD>(columns.detailWidth);
        header.detailHeight = static_cast<WORD>(columns.detailHeight);
        header.horizontalGap = static_cast<WORD>(columns.horizontalGap);
        header.verticalGap = static_cast<WORD>(columns.verticalGap);
        header.downThenAcross = columns.direction == ColumnDirection::downThenAcross;
        record.definitionHeader = &header;
    }

    // Set whether or not the settings ask for XML tags. The values below are filled in either way,
    // and only the tag may be null.
    record.hasXmlSettings = record.hasMoreXmlSettings = 1;
    record.xmlPlainNames = report.names().settings.descriptive;
    record.xmlSecondSetting = static_cast<std::int16_t>(report.names().settings.second);
    record.tag = describeTag(report.tag());
    record.xmlThirdSetting = static_cast<WORD>(report.names().settings.third);
    record.xmlText = arena_.copy(report.names().settings.text);
    record.locale = usersLocale;
    return record;
}

// Fills in as much as is known: the margins in any case, the paper size only with a printer, and
// the printer's names and settings only for a main report. What is skipped keeps the 0 or null
// that the arena gave it.
void ExportRecordBuilder::describePage(ExportReportRecord& record, const RDReportDefinition& report) {
    RECT margins;
    report.page().getMargins(margins);
    record.topMargin = static_cast<WORD>(margins.top);
    record.leftMargin = static_cast<WORD>(margins.left);
    record.bottomMargin = static_cast<WORD>(margins.bottom);
    record.rightMargin = static_cast<WORD>(margins.right);
    Printer* const printer = report.page().printer();
    if (!printer) return;
    record.paperWidth = printer->getPaperSize().cx;
    record.paperHeight = printer->getPaperSize().cy;
    if (report.document()->isSubreport()) return;
    CString device, driver, port;
    std::optional<DEVMODEW> settings;
    printer->getNamesAndSettings(device, driver, port, settings);
    record.printerName = arena_.copy(device);
    record.printerDriver = arena_.copy(driver);
    record.printerPort = arena_.copy(port);
    // Copies the settings into the arena, because the record keeps just a pointer and the local
    // variable ends with this function.
    if (settings) record.pageSettings = &(*arena_.makeArray<DEVMODEW>(1) = *settings);
}

void ExportRecordBuilder::describeSelectionAndSorting(ExportReportRecord& record,
                                                      const RDReportDefinition& report) {
    RDFormulaFieldDefinition* selection = nullptr;
    // May own the formula that `selection` points to, so it has to live until describeField has
    // read it.
    JoinedSelection joined;
    // Ignores errors, because a selection that doesn't compile still has its text.
    report.buildSelectionFormula(selection, joined).ignore();
    // The record stays usable after the formula is gone, because its name and text are copies in
    // the arena. Without a selection, this is an empty text piece and the erase below finds
    // nothing.
    record.recordSelection = describeField(selection);
    // Forgets the record, because `joined` may delete the formula, whose address could then be reused.
    fields_.erase(selection);
    record.groupSelection = describeField(report.getSpecialFormula(SpecialFormula::groupSelection));

    const auto field = [this](const auto& sort) { return describeField(sort->getField()); };
    const auto whole = [&](const auto& sort) {
        auto& described = arena_.make<ExportSortRecord>();
        described.field = field(sort);
        described.direction = static_cast<WORD>(sort->getSortDirection());
        return &described;
    };
    // Each sort order is given twice, as bare fields and as fields with a direction. Both lists
    // come from the same items, so writing the count a second time doesn't change it, and fields_
    // lets both share one descriptor for a field.
    arena_.makeList(record.recordSortCount, record.recordSortFields, report.recordSort().all(), field);
    arena_.makeList(record.recordSortCount, record.recordSorts, report.recordSort().all(), whole);
    arena_.makeList(record.groupSortCount, record.groupSortFields, report.groupSort().all(), field);
    arena_.makeList(record.groupSortCount, record.groupSorts, report.groupSort().all(), whole);
}

// The headers of all groups share one code, and so do their footers; the level is found only in
// the record from describeAreaKind. Details have a single code, whatever isHeader says.
WORD ExportRecordBuilder::areaCodeOf(const RDArea& area) {
    const bool header = area.code().isHeader;
    switch (area.code().kind) {
        case AreaPairKind::page:
            return header ? exportPageHeader : exportPageFooter;
        case AreaPairKind::report:
            return header ? exportReportHeader : exportReportFooter;
        case AreaPairKind::group:
            return header ? exportGroupHeader : exportGroupFooter;
        default:
            return exportDetails;
    }
}

const ExportAreaRecord& ExportRecordBuilder::describeArea(RDArea& area) {
    auto& record = arena_.make<ExportAreaRecord>({.area = &area});
    record.code = areaCodeOf(area);
    record.kindRecord = describeAreaKind(area);
    // A null section asks for the options of the area itself.
    record.options = &describeOptions(area, nullptr);
    arena_.makeList(record.sectionCount, record.sections, area.sections(),
                    [this](const auto& section) { return &describeSection(*section); });
    // Made anew for each area, so the header and the footer of a pair point to two records that
    // say the same.
    auto& pair = arena_.make<ExportAreaPairRecord>();
    const AreaPairKind kind = area.code().kind;
    pair.kind = kind == AreaPairKind::report  ? exportReportPair
                : kind == AreaPairKind::page  ? exportPagePair
                : kind == AreaPairKind::group ? exportGroupPair
                                              : exportDetailsPair;
    pair.tag = describeTag(area.areaPair()->tag());
    record.pair = &pair;
    record.tag = describeTag(area.tag());
    return record;
}

// Only groups and details have a record for their kind; page and report areas return null, and
// their code alone tells them apart.
const void* ExportRecordBuilder::describeAreaKind(const RDArea& area) {
    if (area.code().kind == AreaPairKind::group) {
        // The cast relies on the area code: an area of the group kind must belong to an
        // RDGroupAreaPair.
        const auto& group = static_cast<const RDGroupAreaPair&>(*area.areaPair());
        auto& record = arena_.make<ExportGroupRecord>();
        record.level = static_cast<WORD>(group.getLevel());
        record.field = describeField(group.groupField());
        record.condition = static_cast<WORD>(group.groupCondition());
        record.direction = static_cast<WORD>(group.groupOptions().sortDirection());
        record.repeatHeader = group.repeatGroupHeader;
        record.keepTogether = group.keepGroupTogether;
        return &record;
    }
    if (area.code().kind != AreaPairKind::details) return nullptr;
    const RDReportDefinition& report = *area.getReportDefinition();
    auto& record = arena_.make<ExportDetailsRecord>();
    record.level = 1;
    record.isMultiColumn = report.reportKind == ReportKind::multiColumn;
    // Uses the same condition and search as documentValue in describeReport, so the value 3 there
    // goes with a grid here. Change both together.
    if (RDGridObject* grid = settings_.linesAndColumns ? findLeadingGrid(report) : nullptr)
        record.leadingGrid = &describeGrid(*grid);
    return &record;
}

// Keeps the objects in the order of the section. An object that was already described, for
// instance as the target of a tag, is found in objects_ and not described again.
const ExportSectionRecord& ExportRecordBuilder::describeSection(RDSection& section) {
    auto& record = arena_.make<ExportSectionRecord>({.section = &section, .area = section.area()});
    record.height = static_cast<WORD>(section.getHeight());
    record.options = &describeOptions(*section.area(), &section);
    arena_.makeList(record.objectCount, record.objects, section.objects(),
                    [this](const auto& object) { return &describeObject(*object); });
    record.tag = describeTag(section.tag());
    return record;
}

void ExportRecordBuilder::allowForListener(ExportText& shownFormula, const RDSection* section) {
    // Leaves an existing formula alone, and an object without a section unchanged. The literal
    // outlives the arena, so it needs no copy.
    if (!shownFormula && section && hasListener(*section)) shownFormula = u"";
}

ExportSectionOptionsRecord& ExportRecordBuilder::describeOptions(RDArea& area, RDSection* section) {
    auto& record = arena_.make<ExportSectionOptionsRecord>({.section = section, .area = &area});
    fillRecord(record, section ? section->getOptions() : area.options(), &arena_);
    allowForListener(record.shownFormula, section);
    // Must come last: it may set formulas to null, and allowForListener would fill a null formula
    // again.
    adjustForDrillDown(record, area, !section);
    return record;
}

// For level 2, page and report areas and group number 0 are hidden, while groups from number 1 on
// stay as designed. Of the areas, groups 1 and 2 are also marked as shown without drill-down, but
// group 3 isn't. Details are marked only if the report has at most two groups.
void ExportRecordBuilder::adjustForDrillDown(ExportSectionOptionsRecord& options, const RDArea& area,
                                             bool isOfArea) const {
    const LONG level = settings_.drillDownLevel;
    // Level 0 stands for the whole report. A subreport keeps its options whatever the level is.
    if (level == 0 || area.getReportDefinition()->document()->isSubreport()) return;
    const AreaCode& code = area.code();
    const bool isGroup = code.kind == AreaPairKind::group;
    if (isGroup ? level - 1 > code.groupNumber : code.kind != AreaPairKind::details) {
        options.shown = false;
        // Also drops the empty formula that allowForListener may have added, which would keep
        // modules from leaving the section out.
        options.shownFormula = nullptr;
    } else if (isOfArea &&
               (isGroup ? code.groupNumber <= level : level >= area.getReportDefinition()->getGroupCount())) {
        options.shownWithoutDrillDown = true;
        options.shownWithoutDrillDownFormula = nullptr;
    }
}

// The outer loop goes through the codes, so their order decides and not the position in the
// report: a grid in a group header wins over one in the report header, even if the latter comes
// first. Among sections with the same code, the first one with a grid wins. Details aren't
// searched.
RDGridObject* ExportRecordBuilder::findLeadingGrid(const RDReportDefinition& report) {
    for (const WORD code : {exportGroupHeader, exportPageHeader, exportReportHeader, exportReportFooter,
                            exportPageFooter, exportGroupFooter}) {
        for (const RDSection* section : report.sections()) {
            if (areaCodeOf(*section->area()) != code) continue;
            for (const auto& object : section->objects()) {
                if (object->isGridObject()) return static_cast<RDGridObject*>(object.get());
            }
        }
    }
    return nullptr;
}

}  // namespace varnock
