// The areas that are printed for each record: the headers that begin with it, its details, and the footers
// that end with it.
#include <algorithm>

#include "format/generator/page_builder.h"
#include "format/generator/page_errors.h"
#include "model/analysis/analysis_object.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"
#include "records/instances/grid_manager.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

bool isDetailsSection(const RDSection& section) {
    return section.code().kind == AreaPairKind::details;
}

// In the footer that belongs to `header`, recomputes the charts and maps whose values are only known while
// printing. They use the running totals and variables as they are after the header.
ErrorNumber prepareLevelInstances(const RDArea& header, RecordCursor& cursor) {
    const RDAreaPair* pair = header.areaPair();
    for (RDAnalysisObject* object : pair->reportDefinition()->grids().analysisObjects()) {
        const RDSection* section = object->getSection();
        if (!section || section->getAreaPair() != pair || section->code().isHeader || !cursor.dataSource())
            continue;
        DSGridManager& grids = cursor.dataSource()->getDataSourceManager().getGridManager();
        if (ErrorNumber error = grids.renewGrid(cursor, *object)) return error;
    }
    return errors::none;
}

}  // namespace

ErrorNumber PageBuilder::layoutRecords(const ResumePoint* resume) {
    if (ErrorNumber error = cursor_.showsDetails(showsDetails_)) return setError(pageErrors::headers, error);
    for (;;) {
        if (ErrorNumber error = layoutHeaders(resume)) return setError(pageErrors::headers, error);
        if (hasEnded()) return errors::none;
        if (ErrorNumber error = layoutDetails(resume)) return setError(pageErrors::details, error);
        if (hasEnded()) return errors::none;
        if (ErrorNumber error = layoutFooters(resume)) return setError(pageErrors::footers, error);
        if (hasEnded() || cursor_.isAtEnd() || !cursor_.hasNextRecord()) return errors::none;

        if (setup_.source.poll() || setup_.source.isHalted()) return setError(errors::userCancelled);
        if (ErrorNumber error = cursor_.next(setup_.statusSink, skip_)) return error;
        if (lists_->totalsUseVariables()) variables_.reset();
    }
}

ErrorNumber PageBuilder::layoutHeaders(const ResumePoint*& resume) {
    if (resume ? !resume->section->code().isHeader || isDetailsSection(*resume->section)
               : !cursor_.startsGroups()) {
        return errors::none;
    }
    cursor_.forgetShown();
    const auto first = static_cast<WORD>(resume ? resume->section->getLevel() : cursor_.startLevel());
    const WORD innermost = showsDetails_ ? lists_->groupCount() : 0;
    for (WORD level = first; level <= innermost && !hasEnded(); ++level) {
        const PFAreaWorkEntry& area = lists_->header(level);
        if (area.group) updateIndent(level);
        if (area.group && area.group->keepGroupTogether && !keptGroup_ && !resume && page_->hasBody() &&
            !area.sections.empty()) {
            keptGroup_.emplace(KeptGroup{level, {}});
            if (ErrorNumber error = makeMark(*area.sections.front().section, keptGroup_->start)) return error;
        }
        AreaRun run{area, std::exchange(resume, nullptr)};
        if (ErrorNumber error = layoutArea(run, area.sections.size())) return error;
        if (ErrorNumber error = hasEnded() ? errors::none : prepareLevelInstances(*area.area, cursor_))
            return error;
    }
    return errors::none;
}

ErrorNumber PageBuilder::layoutDetails(const ResumePoint*& resume) {
    if (!showsDetails_ || (resume && !isDetailsSection(*resume->section))) return errors::none;
    const PFAreaWorkEntry& area = lists_->details();
    const DWORD copies = static_cast<const RDDetailArea*>(area.area->areaPair())->copiesToPrint;
    for (DWORD copy = resume ? resume->copy : 1; copy <= copies && !hasEnded(); ++copy) {
        copy_ = cursor_.pageFlags.copy = static_cast<WORD>(copy);
        AreaRun run{area, std::exchange(resume, nullptr)};
        if (ErrorNumber error = layoutArea(run, area.sections.size())) return error;
    }
    resume = nullptr;
    copy_ = cursor_.pageFlags.copy = 1;
    return errors::none;
}

ErrorNumber PageBuilder::layoutFooters(const ResumePoint*& resume) {
    if (!resume && !cursor_.endsGroups()) return errors::none;
    cursor_.forgetShown();
    const LONG innermost = resume ? resume->section->getLevel() : showsDetails_ ? lists_->groupCount() : 0;
    const LONG outermost = std::min<LONG>(cursor_.endLevel(), resume ? innermost : innermost + 1);
    for (LONG level = innermost; level >= outermost; --level) {
        const PFAreaWorkEntry& area = lists_->footer(static_cast<WORD>(level));
        AreaRun run{area, std::exchange(resume, nullptr)};
        if (ErrorNumber error = layoutArea(run, area.sections.size()); error || hasEnded()) return error;
        noteGroupEnd(*lists_->header(static_cast<WORD>(level)).area);
        if (keptGroup_ && keptGroup_->level >= level) keptGroup_.reset();
        if (pendingPage_ && pendingPage_->start && !takesContentsAlong() && level > 0) {
            WORD& openLevel = pendingPage_->start->point.openLevel;
            openLevel = std::min(openLevel, static_cast<WORD>(level - 1));
        }
    }
    return errors::none;
}

ErrorNumber PageBuilder::repeatGroupHeaders(const RDSection& resumed) {
    const SectionCode& code = resumed.code();
    if (code.kind == AreaPairKind::report) return errors::none;
    // A page that begins inside a group header also repeats the earlier sections of that header.
    const auto own = static_cast<WORD>(resumed.getLevel());
    const bool isInHeader = code.kind == AreaPairKind::group && code.isHeader;

    CountedPtr<FLFormulaVariableSet> before;
    bool isAhead = false;
    // Repeats the headers of all groups around the section, but not that of a group whose own footer begins
    // the page, or that has nothing left to show.
    const LONG innermost = std::min<LONG>(isInHeader ? own : own - 1, start_.openLevel);
    for (WORD level = 1; level <= innermost && !hasEnded(); ++level) {
        const PFAreaWorkEntry& area = lists_->header(level);
        const std::size_t count = level == own ? code.sectionIndex : area.sections.size();
        if (!area.group->repeatGroupHeader || count == 0) continue;
        if (start_.firstShown && !std::exchange(isAhead, true)) {
            const auto& [position, runningTotals] = *start_.firstShown;
            if (ErrorNumber error = moveTo(cursor_, position, runningTotals)) return error;
        }
        // Saves the shared variables, which are restored below, because a subreport in a repeated header must
        // not change them twice. Lays out the page header first, because its changes must be kept.
        if (!before && std::ranges::any_of(area.sections, &PFSectionWorkEntry::hasSubreports)) {
            ErrorNumber error = isPageHeaderDone_ ? errors::none : layoutPageHeader();
            if (!error) error = currentVariables(before);
            if (error) return error;
        }
        cursor_.setInRepeatedGroupHeader(true);
        AreaRun run{area, nullptr, true};
        if (ErrorNumber error = layoutArea(run, count)) return error;
        cursor_.setInRepeatedGroupHeader(false);
    }
    if (before) {
        const auto shared = FLFormulaVariableSet::create(*before, FLFormulaVariableSet::Mode::sharedOnly);
        if (ErrorNumber error = cursor_.getVariableSet()->copyFrom(shared.get())) return error;
        variables_.reset();
    }
    if (isAhead) {
        if (ErrorNumber error = moveTo(cursor_, start_.position, start_.runningTotals)) return error;
        if (start_.recordValues) cursor_.restoreRecordSnapshot(*start_.recordValues);
    }

    // Removes repeated headers that fill the page or leave too little room for the next section.
    const auto following =
        std::ranges::find_if(std::ranges::find(report_.sections(), &resumed), report_.sections().end(),
                             [](const RDSection* section) { return section->getHeight() > 0; });
    const LONG designed = following == report_.sections().end() ? 0 : (*following)->getHeight();
    const LONG needed = std::max<LONG>(std::min(designed, setup_.contentSize.cy / 2), 1);
    const SectionPlace place{.level = static_cast<WORD>(own + 1), .isInColumns = resumed.isInColumnLayout()};
    if (!break_ && page_->flow().getRoom(place).cy >= needed) return errors::none;
    const auto& sections = page_->sections();
    const auto first =
        std::ranges::find_if(sections, [](const auto& section) { return section->isRepeated(); });
    page_->cutAt(static_cast<std::size_t>(first - sections.begin()));
    if (hasPageHeader_ || !isPageHeaderDone_) break_.reset();
    return errors::none;
}

void PageBuilder::updateIndent(WORD level) {
    const LONG step = lists_->header(level).group->groupIndent;
    const std::int64_t own = step > 0 ? std::int64_t{step} * cursor_.getHierarchyDepth(level) : 0;
    indents_[level] = static_cast<LONG>(std::min<std::int64_t>(indents_[level - 1] + own, maxLength));
    // Indents the details as far as the innermost group.
    indents_[level + 1u] = indents_[level];
}

}  // namespace varnock
