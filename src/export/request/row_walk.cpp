#include "export/request/row_walk.h"

#include <limits>

#include "export/job/section_run.h"
#include "format/jobs/paged_document.h"
#include "format/objects/formatted_object.h"
#include "format/objects/object_factory.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "records/source/data_source_base.h"
#include "records/source/subreport_data.h"

namespace varnock {

RowWalk::RowWalk(DSDataSourceBase& source)
    : cursor_(source),
      lists_(PagedDocument::of(source).workLists()),
      changeCount_(PagedDocument::of(source).changeCount()) {}

bool RowWalk::leadsTo(const DSDataSourceBase& source, LONG row) const {
    const LONG nearest = owesFooters_ || !isThere_ ? row_ : row_ + 1;
    return cursor_.dataSource() == &source && changeCount_ == PagedDocument::of(source).changeCount() &&
           row >= nearest;
}

ErrorNumber RowWalk::pause() {
    return cursor_.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables_);
}

ErrorNumber RowWalk::resume(const DSReportParameters& run) {
    run_ = &run;
    return variables_ ? cursor_.restoreFormulaVariables(variables_.get()) : errors::none;
}

ErrorNumber RowWalk::moveTo(LONG row, bool& isThere) {
    while (isThere_ && row_ < row) {
        if (ErrorNumber error = moveOn()) return error;
        ++row_;
    }
    isThere = isThere_;
    return errors::none;
}

ErrorNumber RowWalk::moveOn() {
    DSDataSourceBase* const source = cursor_.dataSource();
    if (!source || source->poll() || source->isHalted()) return setError(errors::userCancelled);
    if (row_ > 0) {
        if (ErrorNumber error = runFooters()) return error;
        if (ErrorNumber error = cursor_.next()) return error;
        isThere_ = !cursor_.isAtEnd();
    } else {
        if (ErrorNumber error = cursor_.seekAndRestore({}, nullptr)) return error;
        if (ErrorNumber error = cursor_.startRunningTotals()) return error;
        if (cursor_.isAtEnd()) cursor_.markGroupBoundaries();
        if (ErrorNumber error = cursor_.showsDetails(isThere_)) return error;
    }
    // Continues without records in the first call, because such a report still has its header and footer.
    if (!isThere_ && row_ > 0) return errors::none;
    owesFooters_ = true;
    if (ErrorNumber error = runHeadersAndDetails()) return error;
    return isThere_ ? errors::none : runFooters();
}

// Runs the formulas that are evaluated while printing, in the order in which pages have their sections.
ErrorNumber RowWalk::runHeadersAndDetails() {
    ErrorNumber error;
    for (LONG level = cursor_.startLevel(); cursor_.startsGroups() && !error && level <= innermostLevel();
         ++level) {
        error = runArea(lists_->header(static_cast<WORD>(level)));
        if (!error && level == 0 && !cursor_.dataSource()->document().isSubreport())
            error = runArea(lists_->pageHeader());
    }
    return error || !isThere_ ? error : runArea(lists_->details());
}

ErrorNumber RowWalk::runFooters() {
    if (!std::exchange(owesFooters_, false) || !cursor_.endsGroups()) return errors::none;
    ErrorNumber error;
    for (LONG level = innermostLevel(); !error && level >= cursor_.endLevel(); --level)
        error = runArea(lists_->footer(static_cast<WORD>(level)));
    return error;
}

bool RowWalk::isOfFooters(const RDFieldDefinition& field) {
    if (field.getKind() != FieldKind::formula) return false;
    if (!aboveFooters_) {
        aboveFooters_.emplace(FieldCollector::Choice::all, true);
        const auto collect = [&](const PFAreaWorkEntry& area) {
            if (area.area) area.area->collectFields(*aboveFooters_, true);
        };
        for (LONG level = 0; level <= lists_->groupCount(); ++level)
            collect(lists_->header(static_cast<WORD>(level)));
        collect(lists_->pageHeader());
        collect(lists_->details());
    }
    return std::ranges::find(aboveFooters_->fields(), &field) == aboveFooters_->fields().end();
}

ErrorNumber RowWalk::runArea(const PFAreaWorkEntry& area) {
    SectionRun sections;
    for (const PFSectionWorkEntry& entry : area.sections) {
        SectionOptionsPtr options;
        if (ErrorNumber error = sections.enter(*entry.section, cursor_, true, nullptr, options)) return error;
        const RDSectionOptionsInstance& ofArea = *sections.ofArea();
        if (!ofArea.visible || !ofArea.showArea || !options->visible) continue;
        if (ErrorNumber error = runObjects(entry)) return error;
    }
    return errors::none;
}

ErrorNumber RowWalk::runObjects(const PFSectionWorkEntry& section) {
    if (!section.hasCountingFormats && !section.hasSubreports) return errors::none;
    FormatEnvironment environment(*section.section->getReportDefinition());
    for (RDReportObject* object : section.objects) {
        if (!section.hasCountingFormats && !object->isSubreportObject()) continue;
        std::unique_ptr<PFFormattedReportObject> formatted;
        if (ErrorNumber error = createFormattedObject(*object, cursor_, formatted)) return error;
        if (!formatted) continue;
        if (ErrorNumber error =
                formatted->format({.cursor = cursor_, .environment = environment, .isWithoutPage = true}))
            return error;
        if (!object->isSubreportObject() || !formatted->objectFormat().visible) continue;
        if (ErrorNumber error = runSubreport(static_cast<RDSubreportObject&>(*object), *run_, cursor_))
            return error;
    }
    return errors::none;
}

ErrorNumber runSubreport(const RDSubreportObject& subreport, const DSReportParameters& run,
                         RecordCursor& cursor) {
    if (subreport.checkSectionAndLinks(cursor.dataSource()) ||
        !subreport.getSubreportDefinition()->getFieldManager()->collectSharedVariables(nullptr))
        return errors::none;
    DSDataSourceBase* source = nullptr;
    if (ErrorNumber error = openSubreportSource(subreport, run, cursor, source)) return error;
    if (ErrorNumber error = source->startBackgroundProcessing(nullptr)) return error;
    const SharedVariablesScope sharing(*source, cursor);
    RowWalk walk(*source);
    bool isThere = false;
    if (ErrorNumber error = walk.resume(run)) return error;
    if (ErrorNumber error = walk.moveTo(std::numeric_limits<LONG>::max(), isThere)) return error;
    source->releaseMemory();
    return errors::none;
}

}  // namespace varnock
