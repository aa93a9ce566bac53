#include "export/request/row_walk.h"

#include "format/jobs/paged_document.h"
#include "format/sections/work_lists.h"
#include "records/source/data_source_base.h"

namespace varnock {

RowWalk::RowWalk(DSDataSourceBase& source) : cursor_(source), lists_(PagedDocument::of(source).workLists()) {}

bool RowWalk::leadsTo(const DSDataSourceBase& source, LONG row) const {
    return cursor_.dataSource() == &source && lists_ == PagedDocument::of(source).workLists() && row >= row_;
}

ErrorNumber RowWalk::pause() {
    return cursor_.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables_);
}

ErrorNumber RowWalk::resume() {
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
        if (ErrorNumber error = cursor_.next()) return error;
        isThere_ = !cursor_.isAtEnd();
    } else {
        if (ErrorNumber error = cursor_.seekAndRestore({}, nullptr)) return error;
        if (ErrorNumber error = cursor_.startRunningTotals()) return error;
        if (cursor_.isAtEnd()) cursor_.markGroupBoundaries();
        if (ErrorNumber error = cursor_.showsDetails(isThere_)) return error;
    }
    return isThere_ ? runFormulas() : errors::none;
}

// Those that wait for the pages, in the order in which a page has their sections.
ErrorNumber RowWalk::runFormulas() {
    const auto run = [&](const PFAreaWorkEntry& area) {
        ErrorNumber error;
        for (const PFSectionWorkEntry& entry : area.sections) {
            if (!error) error = cursor_.evaluateDependentFormulas(*entry.section);
        }
        return error;
    };
    ErrorNumber error;
    const LONG innermost = lists_->groupCount();
    for (LONG level = cursor_.startLevel(); cursor_.startsGroups() && !error && level <= innermost; ++level)
        error = run(lists_->header(static_cast<WORD>(level)));
    if (!error) error = run(lists_->details());
    for (LONG level = innermost; cursor_.endsGroups() && !error && level >= cursor_.endLevel(); --level)
        error = run(lists_->footer(static_cast<WORD>(level)));
    return error;
}

}  // namespace varnock
