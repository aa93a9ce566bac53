// The sections that a module is writing, and where they stand in the report.
#include "export/job/export_services.h"
#include "export/records/format_records.h"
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
      textBuilder_(texts_, job.session().records().fonts()) {}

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
    for (const auto& section : originOf(area).area->sections()) pushed_.push_back(section.get());
    return push(check);
}

ExportStatus ExportServices::pushSection(const ExportSectionRecord* section, std::int32_t check) {
    if (!pushed_.empty() || !section || !originOf(section).section) return exportInvalid;
    pushed_.push_back(originOf(section).section);
    return push(check);
}

ExportStatus ExportServices::push(bool check) {
    if (pushed_.empty()) return exportInvalid;
    takePageNumber();
    if (check) checkSections();
    for (RDSection* section : pushed_) {
        if (document_.hasFormatListener(*section)) fireFormatEvent(*section);
    }
    // As on pages, nothing is suppressed as a duplicate in headers and footers, nor in the first details
    // after them.
    if (pushed_.front()->code().kind != AreaPairKind::details) cursor_->pageFlags.headerPass = true;
    return exportDone;
}

void ExportServices::fireFormatEvent(RDSection& section) {
    section.beginFormatEvent();
    RecordCursor* former = document_.setCurrentFormattingInfo(cursor_);
    const ErrorNumber error = guarded([&] { document_.fireFormatEvent(section, *cursor_); });
    document_.setCurrentFormattingInfo(former);
    section.endFormatEvent();
    orThrow(error);
}

ExportStatus ExportServices::popSections() {
    if (pushed_.empty()) return exportInvalid;
    const RDSection& last = *pushed_.back();
    if (last.code().kind == AreaPairKind::details && &last == last.area()->sections().back().get())
        cursor_->pageFlags.headerPass = false;
    pushed_.clear();
    return exportDone;
}

ExportStatus ExportServices::checkSections() {
    for (const RDSection* section : pushed_) orThrow(cursor_->evaluateDependentFormulas(*section));
    return pushed_.empty() ? exportInvalid : exportDone;
}

ExportStatus ExportServices::getSectionRecord(const void* record,
                                              const ExportSectionOptionsRecord** options) {
    if (!record || !options) return exportInvalid;
    const RecordOrigin& origin = originOf(record);
    const RDSection* section = origin.object ? origin.object->getSection() : origin.section;
    const RDArea* area = section ? section->area() : origin.area;
    if (!area) return exportInvalid;
    CountedPtr<const RDSectionOptionsInstance> evaluated;
    orThrow((section ? section->getOptions() : area->options()).evaluateConditions(cursor_, {}, evaluated));
    fillRecord(sectionOptions_, *evaluated, nullptr);
    job_.session().records().adjustForDrillDown(sectionOptions_, *area, !section);
    if (const SkipLevel hidden = cursor_->isAtEnd() ? SkipLevel() : cursor_->getSkipLevel()) {
        const bool isDetails = area->code().kind == AreaPairKind::details;
        const LONG level =
            isDetails ? document_.reportDefinition()->getGroupCount() + 1 : area->areaPair()->getLevel();
        if (level > 0 && level >= *hidden) sectionOptions_.shown = false;
    }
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
