// The page header and the page footer. The header comes just before the first section that is shown after the
// report header. The footer comes last, and shows the record that `findRecordOfFooter` returns.
#include <algorithm>
#include <ranges>

#include "format/generator/page_builder.h"
#include "format/generator/page_errors.h"
#include "format/jobs/paged_document.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"
#include "records/cursor/running_totals.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

bool isGroupHeader(const RDSection& section) {
    return section.code().isHeader && section.code().kind == AreaPairKind::group;
}

// Whether the section is a group header that only separates groups: it shows nothing but lines and boxes. It
// may have a formula that resets a variable.
bool isEmptyHeader(const PFFormattedPageContent& content) {
    const RDSection& section = content.section();
    return isGroupHeader(section) &&
           (content.isBlank() || std::ranges::all_of(section.objects(), [](const auto& object) {
                return object->isDrawingObject() || !object->getObjectFormat().mayBeVisible();
            }));
}

}  // namespace

bool PageBuilder::showsPageAreas() const {
    return lists_->pageHeader().area && !setup_.isSubreport &&
           (!setup_.source.hasDrillDownParameters() || report_.showAllHeadersOnDrillDown());
}

LONG PageBuilder::pageFooterHeight() const {
    if (!showsPageAreas()) return 0;
    // Undoes what a host has changed in the footer for the previous page, because it must not affect the room
    // on this page.
    for (const PFSectionWorkEntry& entry : lists_->pageFooter().sections) {
        if (!document_.hasFormatListener(*entry.section)) continue;
        entry.section->beginFormatEvent();
        entry.section->endFormatEvent();
    }
    return boundedLength(lists_->pageFooter().area->getMaxHeight());
}

// Inserts the page header before the section at `mark`. That section is already evaluated, but the header
// must see the variables from before. Sets `isUndone` if the section must be evaluated again, because the
// header may have changed variables or the page count, or had no room.
ErrorNumber PageBuilder::insertPageHeader(Mark& mark, bool& isUndone) {
    isUndone = showsPageAreas() && (lists_->pageHeader().usesVariables || setup_.assumedPageCount);
    const CountedPtr<FLFormulaVariableSet> before = mark.point.variables;
    if (isUndone) {
        if (ErrorNumber error = restoreVariables(mark.point.variables)) return error;
    }
    if (ErrorNumber error = layoutPageHeader()) return error;
    if (!hasPageHeader_) {
        // Ends the page here if the section shows anything, because the page header has no room.
        isPageHeaderDone_ = false;
        isUndone = true;
        askForNewPage();
        return restoreVariables(before);
    }

    mark.sectionCount = page_->sections().size();
    mark.restartsNumbering = restartsNumbering_;
    if (isUndone) {
        if (ErrorNumber error = currentVariables(mark.point.variables)) return error;
    }
    return errors::none;
}

ErrorNumber PageBuilder::layoutPageHeader() {
    isPageHeaderDone_ = hasPageHeader_ = true;
    if (!showsPageAreas()) return errors::none;
    const std::size_t first = page_->sections().size();
    const bool isRepeating = cursor_.isInRepeatedGroupHeader();
    cursor_.setInRepeatedGroupHeader(false);
    const ErrorNumber error = layoutPageArea(lists_->pageHeader(), cursor_, hasPageHeader_);
    cursor_.setInRepeatedGroupHeader(isRepeating);
    if (error) return setError(pageErrors::pageHeader, error);
    if (hasPageHeader_) return errors::none;
    if (!page_->hasBody()) return setError(pageErrors::nothingFits);
    page_->cutAt(first);
    return errors::none;
}

const PFFormattedPageContent* PageBuilder::findLastSection() const {
    const PFFormattedPageContent* last = nullptr;
    for (const auto& section : std::views::reverse(page_->sections())) {
        if (section->isPageArea()) break;
        if (!isEmptyHeader(*section)) return section.get();
        if (!last) last = section.get();
    }
    return last;
}

void PageBuilder::noteGroupEnd(const RDArea& header) {
    if (!cursor_.runningTotals()) return;
    for (const auto& section : std::views::reverse(page_->sections())) {
        if (section->section().area() == &header) {
            // This is the header of an earlier group, because the one that has ended shows nothing.
            if (section->totalsAtGroupEnd) return;
            section->totalsAtGroupEnd = cursor_.runningTotals();
        }
        if (!isEmptyHeader(*section)) return;
    }
}

bool PageBuilder::mayShowObjects(const PFAreaWorkEntry& area) const {
    const bool isOpened = isDrilledInto(area.level) && area.area->isHiddenWithDrillDown();
    return (isOpened || !area.area->isHiddenOrSuppressed()) &&
           std::ranges::any_of(area.sections, [](const auto& entry) {
               return entry.section->getOptions().mayBeVisible() && !entry.objects.empty();
           });
}

bool PageBuilder::hasContentsOnNextPage(WORD level) const {
    const PFAreaWorkEntry& footer = lists_->footer(level);
    if (mayShowObjects(footer)) return true;
    if (break_->point.section->area() == footer.area) return false;
    bool found = mayShowObjects(lists_->details());
    while (!found && ++level <= lists_->groupCount())
        found = mayShowObjects(lists_->header(level)) || mayShowObjects(lists_->footer(level));
    return found;
}

ErrorNumber PageBuilder::findTotalsAtGroupEnd(WORD level) {
    ResumePoint& next = break_->point;
    // Reads the group only once, although its header may fill several pages.
    if (start_.groupEnd.level == level && start_.position.current == next.position.current) {
        next.groupEnd = start_.groupEnd;
        return errors::none;
    }
    RecordCursor ahead(setup_.source);
    ErrorNumber error = moveTo(ahead, next.position, next.runningTotals);
    while (!error && ahead.hasNextRecord() && !(ahead.endsGroups() && ahead.endLevel() <= level))
        error = ahead.next(setup_.statusSink, skip_);
    next.groupEnd = {level, ahead.runningTotals()};
    // Undoes what the conditions of running totals did to the variables.
    variables_.reset();
    return error ? error : restoreVariables(next.variables);
}

ErrorNumber PageBuilder::findRecordOfFooter(ResumePoint::Record& record) {
    record = {cursor_.getPosition(), cursor_.runningTotals()};
    const PFFormattedPageContent* const last = findLastSection();
    if (!last) return errors::none;
    // Headers that are repeated don't know which of their records are on former pages, but those below do.
    const bool isOpen = last->isRepeated() && !last->totalsAtGroupEnd;
    const PFFormattedPageContent& counted = isOpen ? *page_->sections().back() : *last;
    const auto& totals = counted.runningTotals();
    record = {last->readPosition(), totals};
    if (!totals || !isGroupHeader(counted.section())) return errors::none;

    const auto level = static_cast<WORD>(counted.section().getLevel());
    std::shared_ptr<const DSGroupSummaries> atEnd = counted.totalsAtGroupEnd;
    if (!atEnd && break_ && !hasContentsOnNextPage(level)) {
        if (ErrorNumber error = findTotalsAtGroupEnd(level)) return error;
        atEnd = break_->point.groupEnd.runningTotals;
    }
    record.runningTotals = atEnd ? totals->withTotalsOf(*atEnd) : totals->atGroupStart(report_, level);
    return errors::none;
}

ErrorNumber PageBuilder::layoutPageFooter() {
    if (!showsPageAreas()) return errors::none;
    ResumePoint::Record record;
    ErrorNumber error = findRecordOfFooter(record);
    const auto& [position, runningTotals] = record;
    std::optional<RecordCursor> earlier;
    if (!error && (position != cursor_.getPosition() || runningTotals != cursor_.runningTotals())) {
        earlier.emplace(setup_.source);
        earlier->pageFlags = cursor_.pageFlags;
        error = moveTo(*earlier, position, runningTotals);
    }
    RecordCursor& cursor = earlier ? *earlier : cursor_;
    bool fits = true;
    if (!error) error = layoutPageArea(lists_->pageFooter(), cursor, fits);
    return pageErrors::failedIn(pageErrors::pageFooter, error);
}

ErrorNumber PageBuilder::layoutPageArea(const PFAreaWorkEntry& area, RecordCursor& cursor, bool& fits) {
    const bool isFooter = !area.area->code().isHeader;
    AreaRun run{area};
    for (const PFSectionWorkEntry& entry : area.sections) {
        Options options;
        if (ErrorNumber error = evaluateSection(run, entry, cursor, nullptr, options)) return error;
        if (!run.options->visible || !options->visible) {
            page_->markHiddenSection(area.flowLevel);
            continue;
        }
        const SectionPlace place{
            .opensArea = !run.firstIndex, .underlays = options->underlaySection, .isPageFooter = isFooter};
        SIZE room = page_->flow().getRoom(place);
        if (isFooter) room.cy = entry.section->getHeight();
        const SectionRequest request{.entry = entry,
                                     .options = options,
                                     .room = room,
                                     .width = room.cx,
                                     .sheets = setup_.sheets,
                                     .atColumnTop = true,
                                     .mayContinue = false,
                                     .mustFormat = !watched_.empty()};
        SectionResult result;
        if (ErrorNumber error = PFSectionFormatter(cursor, environment_, request).formatSection(result))
            return error;
        if (result.isBlank || (isFooter && !result.section)) continue;
        // An underlying section takes no room, and is cut off at the end of the page.
        if (!isFooter && (!result.section || (result.isCut && !options->underlaySection))) {
            fits = false;
            return errors::none;
        }
        run.firstIndex = run.firstIndex.value_or(page_->sections().size());
        page_->addSection(std::move(result.section), place, 0, false);
        if (options->resetPageNumberAfter || run.options->resetPageNumberAfter) restartsNumbering_ = true;
    }
    return errors::none;
}

}  // namespace varnock
