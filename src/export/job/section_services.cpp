// Services for the sections that a module is writing, and for their position in the report.
#include <ranges>

#include "export/job/export_services.h"
#include "export/records/format_records.h"
#include "export/request/row_walk.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "format/sections/work_lists.h"
#include "formula/variables/variable.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

using Variables = std::vector<FLFormulaVariable*>;

Variables variablesOfFormats(const RDReportObject& object) {
    FieldCollector used(FieldCollector::Choice::all, true);
    object.collectFields(used);
    Variables found;
    for (const RDFieldDefinition* field : used.fields()) {
        const auto* formula = objectCast<const RDFormulaFieldDefinitionBase>(field);
        if (formula && formula->formulaKind() == FormulaKind::condition)
            found.insert(found.end(), formula->variables().begin(), formula->variables().end());
    }
    return found;
}

Variables variablesSharedBy(const RDSubreportObject& subreport) {
    Variables shared;
    if (const RDReportDefinition* report = subreport.getSubreportDefinition())
        report->getFieldManager()->collectSharedVariables(&shared);
    for (FLFormulaVariable* variable : shared) variable->releaseReference();
    return shared;
}

}  // namespace

ExportServices::ExportServices(ExportJob& job, PagedDocument& document, void* moduleContext)
    : job_(job),
      document_(document),
      moduleContext_(moduleContext),
      formats_(makeRecordBlock(answers_, {}, {})),
      textBuilder_(texts_, job.session().records().fonts()),
      workLists_(document.workLists()) {
    const PFReportWorkLists& lists = *workLists_;
    for (const PFAreaWorkEntry* area : {&lists.pageHeader(), &lists.details(), &lists.pageFooter()})
        findRunningObjects(*area);
    for (WORD level = 0; level <= lists.groupCount(); ++level) {
        findRunningObjects(lists.header(level));
        findRunningObjects(lists.footer(level));
    }
}

ExportServices::~ExportServices() = default;

void ExportServices::findRunningObjects(const PFAreaWorkEntry& area) {
    for (const PFSectionWorkEntry& section : area.sections) {
        if (section.hasCountingFormats) orderedSections_.emplace(section.section, &section);
        if (!section.hasSubreports) continue;
        const auto first = std::ssize(sharingSubreports_);
        Variables neededBehind;
        for (RDReportObject* object : section.objects | std::views::reverse) {
            if (object->isSubreportObject()) {
                auto& subreport = static_cast<RDSubreportObject&>(*object);
                const Variables shared = variablesSharedBy(subreport);
                if (!shared.empty())
                    sharingSubreports_.insert(sharingSubreports_.begin() + first, &subreport);
                if (std::ranges::find_first_of(shared, neededBehind) != shared.end()) {
                    subreportsAhead_.insert(object);
                    orderedSections_.emplace(section.section, &section);
                    std::ranges::copy(shared, std::back_inserter(neededBehind));
                }
            }
            std::ranges::copy(variablesOfFormats(*object), std::back_inserter(neededBehind));
        }
    }
}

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
    runsFormulas_ = check;
    enteredCount_ = 0;
    enterSections(1);
    if (pushed_.front().section->code().kind != AreaPairKind::details) cursor_->forgetShown();
    return exportDone;
}

void ExportServices::enterSections(std::size_t count) {
    const ErrorNumber error = guarded([&] {
        if (enteredCount_ == 0) takePageNumber();
        for (; enteredCount_ < count; ++enteredCount_) {
            if (enteredCount_ > 0) runSubreportsLeftOut(*pushed_[enteredCount_ - 1].section);
            PushedSection& pushed = pushed_[enteredCount_];
            orThrow(sections_.enter(*pushed.section, *cursor_, runsFormulas_, &document_, pushed.options));
            const auto ordered = orderedSections_.find(pushed.section);
            if (runsFormulas_ && ordered != orderedSections_.end()) runObjects(*ordered->second);
        }
    });
    // Removes all sections after an error, because the module could otherwise ask for the options of a
    // section that has none yet.
    if (error) pushed_.clear();
    orThrow(error);
}

const RecordOrigin& ExportServices::originOf(const void* record) {
    const RecordOrigin& origin = varnock::originOf(record);
    if (enteredCount_ >= pushed_.size() || isAtOtherRecord_) return origin;
    const RDSection* section = origin.object ? origin.object->getSection() : origin.section;
    const auto asked = std::ranges::find(pushed_, section, &PushedSection::section);
    if (asked != pushed_.end()) enterSections(asked - pushed_.begin() + 1);
    return origin;
}

ExportStatus ExportServices::popSections() {
    if (pushed_.empty()) return exportInvalid;
    enterSections(pushed_.size());
    runSubreportsLeftOut(*pushed_.back().section);
    for (const PushedSection& pushed : pushed_) {
        if (pushed.options->visible && sections_.ofArea()->visible) cursor_->noteShown(*pushed.section);
    }
    pushed_.clear();
    ranSubreports_.clear();
    return exportDone;
}

ExportStatus ExportServices::checkSections() {
    if (pushed_.empty()) return exportInvalid;
    enterSections(pushed_.size());
    for (const PushedSection& pushed : pushed_) orThrow(cursor_->evaluateDependentFormulas(*pushed.section));
    return exportDone;
}

bool ExportServices::isShown(const RDSection& section) {
    ExportSectionOptionsRecord ofArea{}, ofSection{};
    fillOptions(ofArea, *section.area(), nullptr);
    fillOptions(ofSection, *section.area(), &section);
    return ofArea.shown && ofArea.shownWithoutDrillDown && ofSection.shown;
}

void ExportServices::runObjects(const PFSectionWorkEntry& section) {
    if (!isShown(*section.section)) return;
    for (RDReportObject* object : section.objects) {
        const RecordOrigin origin{.object = object};
        ShownValue shown(origin, *cursor_);
        if (object->isFieldObject()) formatOf(shown.fetch());
        const bool isVisible = objectFormatOf(shown)->visible;
        borderOf(shown);
        if (object->isFieldObject()) {
            fontOf(shown);
        } else if (isVisible && object->isTextObject()) {
            textOf(static_cast<const RDTextObject&>(*object));
        } else if (isVisible && job_.parameters() && subreportsAhead_.contains(object)) {
            auto& subreport = static_cast<RDSubreportObject&>(*object);
            orThrow(cursor_->snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting,
                                                      ranSubreports_[&subreport]));
            orThrow(runSubreport(subreport, *job_.parameters(), *cursor_));
        }
    }
}

void ExportServices::runExported(const RDSubreportObject& subreport, const std::function<void()>& run) {
    const CountedPtr<FLFormulaVariableSet> before = std::exchange(ranSubreports_[&subreport], nullptr);
    if (!before) return run();
    CountedPtr<FLFormulaVariableSet> after;
    orThrow(cursor_->snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, after));
    orThrow(cursor_->restoreFormulaVariables(before.get()));
    run();
    orThrow(cursor_->restoreFormulaVariables(after.get()));
}

// Runs the subreports that the module hasn't exported, because pages run all subreports that they show, and
// later sections may need the shared variables.
void ExportServices::runSubreportsLeftOut(const RDSection& section) {
    if (!job_.parameters()) return;
    for (RDSubreportObject* subreport : sharingSubreports_) {
        if (subreport->getSection() != &section || ranSubreports_.contains(subreport) || !isShown(section))
            continue;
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
