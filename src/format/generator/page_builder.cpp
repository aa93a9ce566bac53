#include "format/generator/page_builder.h"

#include "format/generator/page_errors.h"
#include "format/jobs/paged_document.h"
#include "format/pages/lines_and_boxes.h"
#include "formula/environment/formula_interface.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"

namespace varnock {

PageBuilder::EventScope::EventScope(PageBuilder& builder, RecordCursor& cursor)
    : document_(builder.document_),
      formerInfo_(document_.setCurrentFormattingInfo(&cursor)),
      formerSource_(document_.getFormulaInterface()->recordSource()) {
    document_.getFormulaInterface()->setRecordSource(&cursor);
    // Drops the snapshot of the formula variables, because the host may set variables in its event handler.
    builder.variables_.reset();
}

PageBuilder::EventScope::~EventScope() {
    document_.getFormulaInterface()->setRecordSource(formerSource_.get());
    document_.setCurrentFormattingInfo(formerInfo_);
}

PageBuilder::PageBuilder(const PageSetup& setup, PFPageFormatState& state)
    : setup_(setup),
      state_(state),
      document_(PagedDocument::of(setup.source)),
      report_(*document_.reportDefinition()),
      lists_(document_.workLists()),
      environment_(report_),
      cursor_(setup.source),
      drillDownLevel_(setup.source.getDrillDownLevel()),
      indents_(lists_->groupCount() + 2u),
      start_(state.start) {
    environment_.parameters = setup.parameters;
    environment_.statusSink = setup.statusSink;
    environment_.countingOnly = setup.countingOnly;
    environment_.dropsRest = setup.dropsRest;
    environment_.knowsPageCount = setup.pageCount.has_value();
    environment_.countedNextPage = setup.countedNextPage;
    const WORD lastLevel = setup.source.getDataSourceManager().getFormattingRangeEnd(setup.source);
    // Checks whether a host listens to hidden sections: it may show them, so none may be skipped.
    const bool isWatched = std::ranges::any_of(report_.sections(), [&](const RDSection* section) {
        return section->getLevel() > lastLevel && document_.hasFormatListener(*section);
    });
    if (lastLevel <= lists_->groupCount() && !isWatched) skip_ = lastLevel;
}

PageBuilder::~PageBuilder() = default;

ErrorNumber PageBuilder::build() {
    return pageErrors::failedIn(pageErrors::pageFormatting, guarded([this] { return fillPage(); }));
}

ErrorNumber PageBuilder::fillPage() {
    const CountedPtr<FLFormulaVariableSet> given = start_.section ? sharedByOuter() : nullptr;
    if (ErrorNumber error = openCursor(start_)) return setError(pageErrors::openingCursor, error);
    // Updates the shared variables of a subreport, which other reports may have changed since its last page.
    if (given) {
        if (ErrorNumber error = cursor_.getVariableSet()->copyFrom(given.get())) return error;
        variables_.reset();
    }
    // Lets the host reject a report without records. This has no effect on a report with OLAP grids, which
    // need no records.
    if (cursor_.isAtEnd() && state_.pageNumber == 1 && !state_.isTurnedDown)
        state_.isTurnedDown = document_.fireNoData() && report_.grids().olapGrids().empty();
    if (state_.isTurnedDown.value_or(false)) {
        state_.isLastPage = true;
        return errors::none;
    }
    {
        const EventScope event(*this, cursor_);
        document_.fireBeforeFormatPage(state_.pageNumber, cursor_);
    }
    for (const RDSection* section : report_.sections()) {
        if (document_.hasFormatListener(*section)) watched_.push_back(section);
    }
    if (watched_.empty()) plans_.resize(lists_->objectCount());

    // Keeps the variables as the event has left them, because the page may be laid out several times.
    ErrorNumber error = currentVariables(start_.variables);
    if (!error) error = fillBody();
    while (!error && findBetterPage()) {
        error = returnToStart();
        if (!error) error = fillBody();
    }
    return error ? error : endPage();
}

ErrorNumber PageBuilder::returnToStart() {
    const CountedPtr<FLFormulaVariableSet> variables = start_.variables;
    if (ErrorNumber error = openCursor(start_)) return error;
    cursor_.forgetShown();
    variables_.reset();
    return restoreVariables(variables);
}

ErrorNumber PageBuilder::fillBody() {
    const ErrorNumber error = layoutBody(true);
    if (!areRepeatedHeadersInTheWay(error)) return error;
    clearCurrentError();
    if (ErrorNumber failure = returnToStart()) return failure;
    return layoutBody(false);
}

bool PageBuilder::findBetterPage() {
    if (!break_ || makesNoProgress()) return false;
    if (!page_->showsAnything()) {
        start_ = std::move(break_->point);
        return true;
    }
    // Whether the report header is alone on the page. The page is then made again without page header and
    // footer, which would show a record of the next page.
    const bool endsLate = hasPageHeader_ && showsPageAreas() && !page_->showsAnything(true);
    return endsLate && !std::exchange(endsAfterReportHeader_, true);
}

ErrorNumber PageBuilder::layoutBody(bool repeatsHeaders) {
    break_.reset();
    keptGroup_.reset();
    pendingPage_.reset();
    restartsNumbering_ = isPageHeaderDone_ = hasPageHeader_ = false;
    copy_ = 1;
    page_ = std::make_unique<PFFormattedPage>(state_.pageNumber, setup_.source, setup_.contentSize,
                                              pageFooterHeight());
    page_->traits.rawOutput = setup_.options.rawOutput;
    page_->traits.isSubreportPage = setup_.isSubreport;
    if (!page_->flow().hasSoundColumns()) return setError(pageErrors::nothingFits);

    if (repeatsHeaders && start_.section) {
        if (ErrorNumber error = repeatGroupHeaders(*start_.section)) return error;
    }
    return layoutColumns();
}

bool PageBuilder::makesNoProgress() const {
    if (!break_) return false;
    // A subreport that can't show anything here waits for the next page, which has more room.
    const bool hadBetterWait = !setup_.startsAtColumnTop && !page_->showsAnything();
    return !page_->hasBody() || hadBetterWait || !break_->point.isBeyond(start_);
}

// Whether repeated headers leave too little room, so that the page may succeed without them.
bool PageBuilder::areRepeatedHeadersInTheWay(ErrorNumber error) const {
    const CZErrorInfoPtr chain = error ? getCurrentError() : nullptr;
    const bool lacksRoom = error ? chain && chain->hasCode(pageErrors::gridNotFormatted) : makesNoProgress();
    return lacksRoom && page_ &&
           std::ranges::any_of(page_->sections(), [](const auto& section) { return section->isRepeated(); });
}

CountedPtr<FLFormulaVariableSet> PageBuilder::sharedByOuter() const {
    using Mode = FLFormulaVariableSet::Mode;
    const FLFormulaVariableSet* const outer = setup_.isSubreport ? setup_.outerVariables : nullptr;
    return outer ? FLFormulaVariableSet::create(*outer, Mode::sharedOnly) : nullptr;
}

ErrorNumber PageBuilder::openCursor(const ResumePoint& point) {
    const bool isStart = !point.section;
    ErrorNumber error = cursor_.seek(point.position, setup_.statusSink, skip_);
    if (error) return error;
    if (cursor_.isAtEnd()) cursor_.markGroupBoundaries();
    variables_ = point.variables;
    if (!isStart) {
        cursor_.setRunningTotals(point.runningTotals);
        if (point.recordValues) cursor_.restoreRecordSnapshot(*point.recordValues);
        error = cursor_.restoreFormulaVariables(variables_.get());
    } else {
        // A subreport begins with the current shared variables of the containing report.
        CountedPtr<FLFormulaVariableSet> given = setup_.source.parameters().formulaVariables();
        if (setup_.isSubreport) given = sharedByOuter();
        error = cursor_.restoreFormulaVariables(nullptr);
        if (!error && given) error = cursor_.getVariableSet()->copyFrom(given.get());
        if (!error) error = cursor_.startRunningTotals();
    }
    if (error) return error;

    cursor_.setInRepeatedGroupHeader(false);
    cursor_.pageFlags = {.rawOutput = setup_.options.rawOutput};
    for (WORD level = 1; level <= lists_->groupCount(); ++level) updateIndent(level);
    return announcePage(cursor_);
}

ErrorNumber PageBuilder::moveTo(RecordCursor& cursor, const ReadPosition& position,
                                const std::shared_ptr<const DSGroupSummaries>& runningTotals) const {
    if (ErrorNumber error = cursor.seek(position, setup_.statusSink, skip_)) return error;
    cursor.setRunningTotals(runningTotals);
    return announcePage(cursor);
}

ErrorNumber PageBuilder::announcePage(RecordCursor& cursor) const {
    cursor.pageFlags.lacksPageCount = !setup_.pageCount && !setup_.countingOnly;
    cursor.setPageNumber(state_.logicalPageNumber);
    return cursor.setPageCount(setup_.pageCount, state_.logicalPageNumber);
}

// Fills the columns. Like a page, each column continues where the previous one ended.
ErrorNumber PageBuilder::layoutColumns() {
    if (hasEnded()) return errors::none;
    if (ErrorNumber error = layoutRecords(start_.section ? &start_ : nullptr)) return error;
    while (break_ && break_->mayStartColumn && page_->flow().canStartColumn()) {
        const ResumePoint resume = std::move(break_->point);
        break_.reset();
        page_->flow().startNextColumn();
        if (ErrorNumber error = openCursor(resume)) return setError(pageErrors::openingCursor, error);
        if (ErrorNumber error = layoutRecords(&resume)) return error;
        // Stops if nothing fits into this column, because the next one has no more room.
        if (break_ && !break_->point.isBeyond(resume)) break;
    }
    if (break_ && keptGroup_ && page_->sections().size() > keptGroup_->start.sectionCount) {
        breakAt(std::move(keptGroup_->start), false);
    }
    return errors::none;
}

ErrorNumber PageBuilder::endPage() {
    isStuck_ = makesNoProgress();
    if (isStuck_) return errors::none;
    page_->traits.isLastPage = !break_;
    if (!break_ && !isPageHeaderDone_) {
        if (ErrorNumber error = layoutPageHeader()) return error;
    }
    if (break_) {
        if (ErrorNumber error = restoreVariables(break_->point.variables)) return error;
    }
    if (hasPageHeader_) {
        if (ErrorNumber error = layoutPageFooter()) return error;
    }
    if (!setup_.countingOnly || setup_.isSubreport) {
        if (ErrorNumber error = page_->finish(*lists_, state_.start.drawings)) return error;
    }
    {
        const EventScope event(*this, cursor_);
        document_.fireAfterFormatPage(state_.pageNumber, cursor_);
    }
    return makeNextState();
}

ErrorNumber PageBuilder::makeNextState() {
    state_.isLastPage = !break_;
    state_.restartsNumbering = restartsNumbering_;
    if (const std::optional<DWORD> last = page_->lastRecordNumber()) state_.nextRecordNumber = *last + 1;
    if (!break_) return errors::none;

    // Gets the variables again, because the page footer or a host may have changed them.
    ResumePoint& point = break_->point;
    if (ErrorNumber error = currentVariables(point.variables)) return error;
    if (state_.start.variables && point.variables->isEqual(*state_.start.variables)) {
        point.variables = state_.start.variables;
    }
    point.drawings = LinesAndBoxesWalker(*page_, *lists_, state_.start.drawings).allBegun();
    next_ = std::make_shared<PFPageFormatState>(state_, std::move(point));
    return errors::none;
}

ErrorNumber PageBuilder::currentVariables(CountedPtr<FLFormulaVariableSet>& variables) {
    if (!variables_) {
        if (ErrorNumber error =
                cursor_.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables_)) {
            return error;
        }
    }
    variables = variables_;
    return errors::none;
}

ErrorNumber PageBuilder::restoreVariables(const CountedPtr<FLFormulaVariableSet>& variables) {
    if (variables == variables_) return errors::none;
    variables_ = variables;
    return cursor_.restoreFormulaVariables(variables.get());
}

ErrorNumber PageBuilder::makeMark(RDSection& section, Mark& mark) {
    mark.point.position = cursor_.getPosition();
    mark.point.section = &section;
    mark.point.copy = copy_;
    mark.point.runningTotals = cursor_.runningTotals();
    mark.sectionCount = page_->sections().size();
    mark.restartsNumbering = restartsNumbering_;
    return currentVariables(mark.point.variables);
}

void PageBuilder::breakAt(Mark mark, bool mayStartColumn) {
    page_->cutAt(mark.sectionCount);
    restartsNumbering_ = mark.restartsNumbering;
    // Keeps the values that earlier sections of the area have computed, because later ones may use them.
    const bool isInsideArea = mark.point.isContinuation() || mark.point.section->code().sectionIndex > 0;
    if (isInsideArea && mark.point.position.current == cursor_.getPosition().current) {
        mark.point.recordValues = cursor_.takeRecordSnapshot();
    }
    break_ = Break{std::move(mark.point), mayStartColumn};
    pendingPage_.reset();
}

}  // namespace varnock
