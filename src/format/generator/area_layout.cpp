// The sections of one area: which of them are shown, and where their options end the page.
#include <algorithm>

#include "fields/definitions/formula_field_base.h"
#include "format/generator/page_builder.h"
#include "format/jobs/paged_document.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// Returns the height of the area's sections after `section`, for which a mailing label reserves room.
LONG heightAfter(const PFAreaWorkEntry& area, const RDSection& section) {
    std::int64_t height = 0;
    for (const PFSectionWorkEntry& later :
         std::span(area.sections).subspan(section.code().sectionIndex + 1u)) {
        const RDSectionOptions& options = later.section->getOptions();
        if (options.visible && !options.underlaySection) height += later.section->getHeight();
    }
    return static_cast<LONG>(std::min<std::int64_t>(height, maxLength));
}

// Whether a section of the area may be the first on a page or in a column even if it shows nothing. True for
// group headers, because their height separates groups, and in columns, where each record has its own cell.
// All others stay on the previous page, whose footer can then show the values that they compute.
bool mayBeginPageBlank(const PFAreaWorkEntry& area) {
    const AreaCode& code = area.area->code();
    return area.isInColumns || (code.kind == AreaPairKind::group && code.isHeader);
}

bool isReportHeader(const PFAreaWorkEntry& area) {
    return area.level == 0 && area.area->code().isHeader;
}

}  // namespace

ErrorNumber PageBuilder::layoutArea(AreaRun& run, std::size_t sectionCount) {
    const ResumePoint* continuation = run.resume && run.resume->isContinuation() ? run.resume : nullptr;
    const std::size_t first = run.resume ? run.resume->section->code().sectionIndex : 0;
    if (run.resume) {
        run.height = run.resume->areaHeight;
        // Keeps the area's options if part of the area has been shown, or if evaluating them again would
        // change variables.
        const bool hasBegun = run.height > 0 || continuation;
        if (hasBegun || (first < sectionCount && run.entry.sections[first].hasCountingFormats))
            run.options = run.resume->areaOptions;
    }
    for (std::size_t index = first; index < sectionCount; ++index) {
        const ErrorNumber error =
            layoutSection(run, run.entry.sections[index], std::exchange(continuation, nullptr));
        if (error || hasEnded()) return error;
    }
    if (run.options) finishArea(run);
    return errors::none;
}

ErrorNumber PageBuilder::evaluateSection(AreaRun& run, const PFSectionWorkEntry& entry, RecordCursor& cursor,
                                         const ResumePoint* continuation, Options& options) {
    RDSection& section = *entry.section;
    if (setup_.pageCount && setup_.assumedPageCount) {
        const auto& count = entry.followsPageCount ? setup_.assumedPageCount : setup_.pageCount;
        if (ErrorNumber error = cursor.setPageCount(count, state_.logicalPageNumber)) return error;
    }
    if (entry.usesVariables || !watched_.empty()) variables_.reset();
    if (!continuation) {
        if (ErrorNumber error = cursor.evaluateDependentFormulas(section)) return error;
    }
    if (!run.options) {
        if (ErrorNumber error = run.entry.area->options().evaluateConditions(&cursor, {}, run.options))
            return error;
    }
    if (std::ranges::find(watched_, &section) != watched_.end()) {
        const EventScope event(*this, cursor);
        section.beginFormatEvent();
        const ErrorNumber error = guarded([&] { document_.fireFormatEvent(section, cursor); });
        section.endFormatEvent();
        if (error) return error;
    }
    if (continuation && continuation->options) {
        options = section.getOptions().continued(*continuation->options);
        return errors::none;
    }
    return section.getOptions().evaluateConditions(&cursor, {}, options);
}

bool PageBuilder::isDrilledInto(WORD level) const {
    return drillDownLevel_ > 0 && (level == drillDownLevel_ || level == drillDownLevel_ + 1);
}

bool PageBuilder::isShown(const AreaRun& run, const RDSectionOptionsInstance& options) const {
    if (!run.options->visible || !options.visible) return false;
    const WORD level = run.entry.level;
    if (level < drillDownLevel_ && !report_.showAllHeadersOnDrillDown()) return false;
    if (!run.options->showArea && !isDrilledInto(level)) return false;
    const SkipLevel limit = cursor_.getSkipLevel();
    return !limit || (level < *limit && level <= lists_->groupCount());
}

LONG PageBuilder::indentOf(const AreaRun& run) const {
    if (run.entry.isInColumns && page_->flow().isLabels()) return 0;
    return indents_[run.entry.level] + std::clamp(run.options->horizontalOffset, -maxLength, maxLength);
}

ErrorNumber PageBuilder::layoutSection(AreaRun& run, const PFSectionWorkEntry& entry,
                                       const ResumePoint* continuation) {
    // Marks where the section begins, so that the page can end there. Hidden areas without page breaks need
    // no mark, which saves time if a report hides a million records.
    Mark mark;
    if (run.entry.mayEndPage || drillDownLevel_ > 0 || !watched_.empty() ||
        (pendingPage_ && !pendingPage_->start)) {
        if (continuation) mark.point = *continuation;
        if (ErrorNumber error = makeMark(*entry.section, mark)) return error;
        mark.point.areaHeight = run.height;
        mark.point.areaOptions = run.options;
    }
    const bool opensRun = !run.options || (run.resume && run.resume->section == entry.section);
    Options options;
    if (ErrorNumber error = evaluateSection(run, entry, cursor_, continuation, options)) return error;
    // Undoes what the host's event handler did to the variables, because it has already run for this section
    // on an earlier page.
    if (continuation && !watched_.empty()) {
        if (ErrorNumber error = restoreVariables(mark.point.variables)) return error;
    }
    if (!mark.point.section) {
        page_->markHiddenSection(run.entry.flowLevel);
        return errors::none;
    }
    bool shown = isShown(run, *options);
    if (opensRun && run.options->keepTogether && !run.isRepeated) run.start = mark;

    if (!run.isRepeated) {
        if (ErrorNumber error = beginPageIfNeeded(run, entry, options, continuation, mark, shown);
            error || hasEnded())
            return error;
    }

    if (!shown) {
        page_->markHiddenSection(run.entry.flowLevel);
    } else {
        if (!isPageHeaderDone_ && !isReportHeader(run.entry)) {
            bool isUndone = false;
            if (ErrorNumber error = insertPageHeader(mark, isUndone); error || hasEnded()) return error;
            if (isUndone) {
                run.options = mark.point.areaOptions;
                return layoutSection(run, entry, continuation);
            }
        }
        if (ErrorNumber error = placeSection(run, entry, options, continuation, mark); error || hasEnded()) {
            return error;
        }
    }
    if (options->newPageAfter && !run.isRepeated) askForNewPage();
    return errors::none;
}

ErrorNumber PageBuilder::beginPageIfNeeded(const AreaRun& run, const PFSectionWorkEntry& entry,
                                           const Options& options, const ResumePoint* continuation,
                                           const Mark& mark, bool& shown) {
    const SectionCode& code = entry.section->code();
    const bool isAskedFor = options->newPageBefore || (code.sectionIndex == 0 && run.options->newPageBefore);
    if (isAskedFor && !continuation) {
        askForNewPage();
        if (hasEnded()) return errors::none;
    } else if (endsAfterReportHeader_ && !isReportHeader(run.entry) && !pendingPage_) {
        askForNewPage();
    }
    // Whether this empty section gets a page of its own if page breaks are requested before and after it.
    // The first section of an area doesn't, because every area must have one, used or not.
    const bool mayStayEmpty = pendingPage_ && pendingPage_->isAskedFor && shown &&
                              (options->newPageBefore || options->newPageAfter) &&
                              !options->suppressIfBlank && code.sectionIndex > 0 && entry.objects.empty() &&
                              entry.section->getHeight() > 0;
    // Checks whether the section shows anything. If not, it can't begin a page, and the page header is
    // placed before a later section. But an empty group header keeps its height, which separates groups.
    const bool opensPage = pendingPage_ || (!isPageHeaderDone_ && start_.section);
    const bool keepsDistance = !pendingPage_ && code.kind == AreaPairKind::group && code.isHeader &&
                               !options->suppressIfBlank && entry.section->getHeight() > 0;
    if (opensPage && shown && !keepsDistance && !continuation && !isEmptyPage(entry)) {
        if (ErrorNumber error = findContents(entry, options, shown)) return error;
    }
    if (pendingPage_ && (!pendingPage_->start || mayStayEmpty) &&
        (shown || pendingPage_->isAskedFor || mayBeginPageBlank(run.entry))) {
        pendingPage_->start = mark;
        pendingPage_->start->point.isEmptyPage = mayStayEmpty;
        if (!shown) endBlankPage();
    }
    if (pendingPage_ && shown) {
        ResumePoint& point = pendingPage_->start->point;
        point.isEmptyPage = false;
        if (!takesContentsAlong() && cursor_.getPosition() != point.position) {
            point.firstShown = {cursor_.getPosition(), cursor_.runningTotals()};
            point.firstShownLevel = run.entry.level;
        }
        breakAt(std::move(*pendingPage_->start), pendingPage_->mayStartColumn);
    }
    return errors::none;
}

void PageBuilder::askForNewPage() {
    if (!page_->hasBody()) return;
    if (pendingPage_ && pendingPage_->start && pendingPage_->start->point.isEmptyPage)
        return breakAt(std::move(*pendingPage_->start), false);
    if (!pendingPage_) pendingPage_ = PendingPage{};
    pendingPage_->mayStartColumn = false;
    pendingPage_->isAskedFor = true;
}

bool PageBuilder::isEmptyPage(const PFSectionWorkEntry& entry) const {
    return start_.isEmptyPage && entry.section == start_.section && !page_->hasBody();
}

ErrorNumber PageBuilder::findContents(const PFSectionWorkEntry& entry, const Options& options,
                                      bool& showsAnything) {
    const SectionRequest request{.entry = entry,
                                 .options = options,
                                 .room = {setup_.contentSize.cx, 0},
                                 .width = setup_.contentSize.cx,
                                 .sheets = setup_.sheets};
    CountedPtr<FLFormulaVariableSet> before;
    if (entry.usesVariables) {
        if (ErrorNumber error = currentVariables(before)) return error;
    }
    if (ErrorNumber error = PFSectionFormatter(cursor_, environment_, request).findContents(showsAnything))
        return error;
    if (!entry.usesVariables) return errors::none;
    variables_.reset();
    // Restores the variables, because a section with contents is formatted again and its format formulas run
    // again.
    return showsAnything ? restoreVariables(before) : errors::none;
}

ErrorNumber PageBuilder::placeSection(AreaRun& run, const PFSectionWorkEntry& entry, const Options& options,
                                      const ResumePoint* continuation, Mark& mark) {
    const PageFlow& flow = page_->flow();
    const SectionPlace place{.level = run.entry.flowLevel,
                             .opensArea = !run.firstIndex,
                             .underlays = options->underlaySection,
                             .isInColumns = run.entry.isInColumns};
    const bool isLabel = place.isInColumns && flow.isLabels();
    const bool atColumnTop = isLabel || (setup_.startsAtColumnTop && page_->isColumnTop(place));
    const LONG indent = indentOf(run);
    SIZE room = flow.getRoom(place);
    room.cx -= indent;
    if (isLabel && !place.underlays) {
        const LONG own = std::min(entry.section->getHeight(), room.cy);
        room.cy = std::max(room.cy - heightAfter(run.entry, *entry.section), own);
    }
    // Allows the section to exceed the room by a rounding error: paper is measured in dots, so a label as
    // high as its paper, or the last of three forms on a sheet, may be slightly too high.
    const LONG missing = entry.section->getHeight() - room.cy;
    if ((atColumnTop || room.cy > 0) && missing > 0 && missing < flow.leastRoom()) room.cy += missing;
    if (!std::exchange(run.hasShownSection, true) && run.start) {
        run.start->sectionCount = page_->sections().size();
        if (atColumnTop) run.start.reset();
    }

    const SectionRequest request{
        .entry = entry,
        .options = options,
        .room = room,
        .width = room.cx,
        .sheets = place.isInColumns ? SheetRow{room.cx}
                                    : SheetRow{setup_.sheets.width, setup_.sheets.corner + indent},
        .continuation = continuation,
        .atColumnTop = atColumnTop,
        .mayContinue = !isLabel && !run.isRepeated,
        .mustFormat = !watched_.empty(),
        .mustFindContents = !run.isRepeated && !page_->showsAnything(true),
        .isEmptyPage = !run.isRepeated && isEmptyPage(entry),
        .plans = watched_.empty() && !entry.hasSubreports
                     ? std::span(plans_).subspan(entry.firstObject, entry.objects.size())
                     : std::span<FieldPlan>()};
    SectionResult result;
    if (ErrorNumber error = PFSectionFormatter(cursor_, environment_, request).formatSection(result))
        return error;
    if (entry.usesVariables) variables_.reset();
    // Clears all stored formats, because a host's event handler may have added format formulas while a
    // subreport was formatted.
    if (entry.hasSubreports) std::ranges::fill(plans_, FieldPlan());

    // Treats the blank section as shown: to suppress repeated values, the next record must be compared with
    // the current one, not with an earlier one.
    if (result.isBlank && cursor_.hasShown(entry.section)) cursor_.noteShown(*entry.section);
    // Leaves out the later sections of a label if they have no room.
    if (result.isBlank || (!result.section && isLabel && run.firstIndex)) {
        page_->markHiddenSection(place.level);
        return errors::none;
    }
    if (!result.section && !result.showsAnything && !run.isRepeated) {
        waitForContents(run, std::move(mark));
        return errors::none;
    }
    const bool goesOn = !result.section || (result.isCut && !isLabel);
    const std::size_t index = page_->sections().size();
    if (result.section) {
        run.height += place.underlays ? 0 : result.section->size().cy;
        page_->addSection(std::move(result.section), place, indent, run.isRepeated);
        cursor_.noteShown(*entry.section);
        if (!run.firstIndex) run.firstIndex = index;
    }
    if (goesOn) return breakInSection(run, options, mark, result);
    if (run.isRepeated) return errors::none;

    if (options->resetPageNumberAfter) restartsNumbering_ = true;
    if (options->printAtBottomOfPage && !run.options->printAtBottomOfPage && !continuation)
        moveToBottom(run, index);
    return errors::none;
}

bool PageBuilder::takesContentsAlong() const {
    return page_->sections().size() > pendingPage_->start->sectionCount && page_->showsAnything();
}

void PageBuilder::waitForContents(const AreaRun& run, Mark mark) {
    page_->markHiddenSection(run.entry.flowLevel);
    pendingPage_ = PendingPage{.mayStartColumn = run.entry.isInColumns};
    const bool isKept = run.start && run.firstIndex;
    if (isKept || mayBeginPageBlank(run.entry)) pendingPage_->start = isKept ? *run.start : std::move(mark);
    endBlankPage();
}

void PageBuilder::endBlankPage() {
    if (!start_.firstShown || !pendingPage_->start || pendingPage_->start->point.isEmptyPage) return;
    const DWORD record = cursor_.getCurrentRecordNumber();
    const auto shown = static_cast<DWORD>(start_.firstShown->position.current.record);
    if (record >= shown || !page_->hasBody() || page_->showsAnything()) return;

    ResumePoint& point = pendingPage_->start->point;
    point.firstShown = start_.firstShown;
    point.firstShownLevel = start_.firstShownLevel;
    // Finds the innermost group that contains both records.
    point.openLevel = 0;
    while (point.openLevel < point.firstShownLevel &&
           cursor_.getLastRecordOfGroup(record, point.openLevel + 1) >= shown) {
        ++point.openLevel;
    }
    if (keptGroup_ && keptGroup_->level > point.openLevel) keptGroup_.reset();
    breakAt(std::move(*pendingPage_->start), pendingPage_->mayStartColumn);
}

ErrorNumber PageBuilder::breakInSection(AreaRun& run, const Options& options, Mark& mark,
                                        SectionResult& result) {
    const bool mayStartColumn = run.entry.isInColumns && !run.isRepeated;
    if (run.start && run.firstIndex) {
        breakAt(std::move(*run.start), mayStartColumn);
        return errors::none;
    }
    if (page_->sections().size() > mark.sectionCount) {
        // Marks the position again, because a slice of the section stays on this page, and the next slice
        // uses the values that the section's formulas have computed.
        if (ErrorNumber error = makeMark(*mark.point.section, mark)) return error;
        mark.point.carriedHeight = result.carriedHeight;
        mark.point.objectStates = std::move(result.objectStates);
        mark.point.areaHeight = std::min(run.height, maxLength);
        mark.point.options = options;
        mark.point.areaOptions = run.options;
    }
    breakAt(std::move(mark), mayStartColumn);
    return errors::none;
}

void PageBuilder::moveToBottom(const AreaRun& run, std::size_t index) {
    page_->moveToBottom(index);
    if (keptGroup_ && keptGroup_->level == run.entry.level) keptGroup_.reset();
}

void PageBuilder::finishArea(AreaRun& run) {
    PageFlow& flow = page_->flow();
    if (!run.firstIndex) {
        flow.noteHiddenArea(run.entry.flowLevel);
    } else {
        const LONG missing = run.entry.area->leastPrintedHeight() - std::min(run.height, maxLength);
        if (missing > 0 && !flow.isLabels()) flow.advance(missing);
        if (run.options->printAtBottomOfPage && !run.isRepeated &&
            !page_->sections()[*run.firstIndex]->isContinuation()) {
            moveToBottom(run, *run.firstIndex);
        }
        if (run.entry.isInColumns) flow.placeCell();
    }
    if (run.isRepeated) return;
    // Ignores the page break after the report footer: it is set by default, but nothing follows.
    const bool isReportFooter = run.entry.level == 0 && !run.entry.area->code().isHeader;
    if (run.options->newPageAfter && !isReportFooter) askForNewPage();
    if (hasEnded() || !run.options->resetPageNumberAfter) return;
    // Restarts the page numbers only if this page already shows something: otherwise, the visible part of the
    // area has ended on the previous page. The report header is checked separately, because it precedes the
    // page header.
    if (isPageHeaderDone_ || (isReportHeader(run.entry) && (run.firstIndex || !start_.section))) {
        restartsNumbering_ = true;
        if (pendingPage_ && pendingPage_->start) pendingPage_->start->restartsNumbering = true;
    }
}

}  // namespace varnock
