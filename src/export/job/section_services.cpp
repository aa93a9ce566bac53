// The sections that a module is writing, and where they stand in the report.
#include "export/job/export_services.h"
#include "export/records/format_records.h"
#include "export/request/row_walk.h"
#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "model/report/report_definition.h"
#include "records/source/data_source_base.h"

namespace varnock {

ExportServices::ExportServices(ExportJob& job, PagedDocument& document, void* moduleContext)
    : job_(job),
      document_(document),
      moduleContext_(moduleContext),
      formats_(makeRecordBlock(answers_, {}, {})),
      textBuilder_(texts_, job.session().records().fonts()) {
    for (const RDSection* section : document.reportDefinition()->sections()) {
        for (const auto& object : section->objects()) {
            if (!object->isSubreportObject()) continue;
            auto& subreport = static_cast<RDSubreportObject&>(*object);
            const RDReportDefinition* report = subreport.getSubreportDefinition();
            if (report && report->getFieldManager()->collectSharedVariables(nullptr))
                sharingSubreports_.push_back(&subreport);
        }
    }
}

ExportServices::~ExportServices() = default;

void ExportServices::takePageNumber() {
    ExportFormatModule& module = job_.session().format().module();
    const DWORD page = module.invoke(module.entries().getPageN, moduleContext_);
    if (page == std::exchange(pageNumber_, page)) return;
    cursor_->setPageNumber(page);
    orThrow(cursor_->setPageCount({}, page));
}

ExportStatus ExportServices::pushSections(const ExportLineAreaRecord* area, std::int32_t check) {
    if (!pushed_.empty() || !area || !originOf(area).area) return exportInvalid;
    for (const auto& section : originOf(area).area->sections()) pushed_.push_back({section.get(), {}});
    return push(check);
}

ExportStatus ExportServices::pushSection(const ExportSectionRecord* section, std::int32_t check) {
    if (!pushed_.empty() || !section || !originOf(section).section) return exportInvalid;
    pushed_.push_back({originOf(section).section, {}});
    return push(check);
}

ExportStatus ExportServices::push(bool check) {
    if (pushed_.empty()) return exportInvalid;
    for (auto& [of, formats] : keptFormats_) formats = {};
    const ErrorNumber error = guarded([&] {
        takePageNumber();
        for (PushedSection& pushed : pushed_)
            orThrow(sections_.enter(*pushed.section, *cursor_, check, &document_, pushed.options));
    });
    // Sections that couldn't be entered have no options to answer with.
    if (error) pushed_.clear();
    orThrow(error);
    if (pushed_.front().section->code().kind != AreaPairKind::details) cursor_->forgetShown();
    return exportDone;
}

ExportStatus ExportServices::popSections() {
    if (pushed_.empty()) return exportInvalid;
    if (!sharingSubreports_.empty() && job_.parameters()) runSubreportsLeftOut();
    for (const PushedSection& pushed : pushed_) {
        if (pushed.options->visible && sections_.ofArea()->visible) cursor_->noteShown(*pushed.section);
    }
    pushed_.clear();
    exportedSubreports_.clear();
    return exportDone;
}

ExportStatus ExportServices::checkSections() {
    for (const PushedSection& pushed : pushed_) orThrow(cursor_->evaluateDependentFormulas(*pushed.section));
    return pushed_.empty() ? exportInvalid : exportDone;
}

// Pages run all that they show, and later sections may need what one has left in shared variables.
void ExportServices::runSubreportsLeftOut() {
    for (RDSubreportObject* subreport : sharingSubreports_) {
        const RDSection* const section = subreport->getSection();
        if (std::ranges::find(pushed_, section, &PushedSection::section) == pushed_.end() ||
            std::ranges::find(exportedSubreports_, subreport) != exportedSubreports_.end())
            continue;
        ExportSectionOptionsRecord ofArea{}, ofSection{};
        fillOptions(ofArea, *section->area(), nullptr);
        fillOptions(ofSection, *section->area(), section);
        if (!ofArea.shown || !ofArea.shownWithoutDrillDown || !ofSection.shown) continue;
        const RecordOrigin origin{.object = subreport};
        ShownValue shown(origin, *cursor_);
        if (objectFormatOf(shown)->visible) orThrow(runSubreport(*subreport, *job_.parameters(), *cursor_));
    }
}

void ExportServices::fillOptions(ExportSectionOptionsRecord& record, const RDArea& area,
                                 const RDSection* section) {
    SectionOptionsPtr options;
    const auto pushed = std::ranges::find(pushed_, section, &PushedSection::section);
    if (pushed != pushed_.end()) {
        options = pushed->options;
    } else if (!section && !pushed_.empty() && pushed_.front().section->area() == &area) {
        options = sections_.ofArea();
    } else {
        orThrow((section ? section->getOptions() : area.options()).evaluateConditions(cursor_, {}, options));
    }
    fillRecord(record, *options, nullptr);
    job_.session().records().adjustForDrillDown(record, area, !section);
    const SkipLevel hidden = cursor_->isAtEnd() ? SkipLevel() : cursor_->getSkipLevel();
    if (!hidden) return;
    const bool isDetails = area.code().kind == AreaPairKind::details;
    const LONG level =
        isDetails ? document_.reportDefinition()->getGroupCount() + 1 : area.areaPair()->getLevel();
    if (level > 0 && level >= *hidden) record.shown = false;
}

ExportStatus ExportServices::getSectionRecord(const void* record,
                                              const ExportSectionOptionsRecord** options) {
    if (!record || !options) return exportInvalid;
    const RecordOrigin& origin = originOf(record);
    const RDSection* section = origin.object ? origin.object->getSection() : origin.section;
    const RDArea* area = section ? section->area() : origin.area;
    if (!area) return exportInvalid;
    fillOptions(sectionOptions_, *area, section);
    *options = &sectionOptions_;
    return exportDone;
}

ExportStatus ExportServices::getGroupPath(WORD level, ExportGroupPath* path) {
    if (!path) return exportInvalid;
    *path = {};
    const LONG groupCount = std::min<LONG>(document_.reportDefinition()->getGroupCount(), GroupPath::deepest);
    if (cursor_->isAtEnd() || groupCount == 0) return exportDone;
    path->count = static_cast<WORD>(std::min<LONG>(level + 1, groupCount));
    GroupPath found;
    cursor_->dataSource()->getGroupPath(path->count, cursor_->getCurrentRecordNumber(), found);
    std::copy_n(found.numbers().begin(), std::min(found.count(), path->count), path->numbers);
    return exportDone;
}

ExportStatus ExportServices::getSubreportName(const void* record, ExportText* name) {
    RDReportObject* object = record ? originOf(record).object : nullptr;
    if (!name || !object || !object->isSubreportObject()) return exportInvalid;
    const auto& subreport = static_cast<RDSubreportObject&>(*object);
    const RDReportDocument* document = subreport.getSubreportDocument();
    subreportName_ = document ? document->reportName : CString();
    if (RDFormulaFieldDefinition* caption = subreport.onDemandFormula();
        caption && !caption->text().empty()) {
        if (!caption->hasCode()) orThrow(caption->compile());
        orThrow(caption->evaluateToString(cursor_, {}, subreportName_));
    }
    if (subreportName_.empty()) return exportOutOfMemory;
    *name = subreportName_.c_str();
    return exportDone;
}

}  // namespace varnock
