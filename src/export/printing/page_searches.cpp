/*
 * Searches a report by getting its pages one after another and testing each. All three searches
 * share walkPages, which handles cancelling, limits and the report's ends, while the caller's
 * function decides whether a page matches. The group search first uses record numbers to skip
 * pages that come too early, and the forward record search finally moves from a header to the
 * details. SearchPlace is both input and output, so a host can pass it back to continue a limited
 * search.
 */
#include "export/printing/page_searches.h"

#include "fields/definitions/formula_field.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"
#include "records/source/data_source_base.h"
#include "rows/context/report_context.h"
#include "totals/tree/totaller_group.h"

namespace varnock {

namespace {

// Searches page by page, beginning at `place`, until `searchPage` sets `place.isMatch`.
template <class SearchPage>
ErrorNumber walkPages(ExportPageJobContext& job, bool backward, SearchPlace& place,
                      const SearchLimits& limits, SearchPage searchPage) {
    place.isMatch = false;
    // Counting begins at 1, so a maxPages of 0 isn't reached and sets no limit.
    for (DWORD searched = 1;; ++searched) {
        if (job.pollCancel()) return setError(errors::userCancelled);
        std::shared_ptr<const PFFormattedPage> page;
        // getPage can lower the number to that of the last page, so the wanted one is kept for
        // comparison. In a report of 5 pages, a forward search from page 9 ends without a match,
        // but a backward one searches page 5.
        const DWORD wanted = place.page = std::max<DWORD>(place.page, 1);
        if (ErrorNumber error = job.getPage(place.page, page)) return error;
        if (!page || (place.page < wanted && !backward)) return errors::none;
        if (ErrorNumber error = searchPage(*page)) return error;
        if (place.isMatch || (backward ? place.page == 1 : page->isLastPage())) return errors::none;
        place.page += backward ? -1 : 1;
        // The old position belongs to the page just searched and would be wrong on the next one.
        place.position = backward ? PagePosition{-1, -1, -1} : PagePosition();
        // Tested after moving on, so that each call searches at least one page and `place` already
        // names the next: from page 3 with maxPages 2, pages 3 and 4 are searched and `place` ends
        // at 5.
        if (searched == limits.maxPages || (limits.stopFlag && *limits.stopFlag)) return errors::none;
    }
}

// Finds the first page that may show the record.
ErrorNumber findEarliestPageOf(ExportPageJobContext& job, DWORD record, DWORD& page) {
    PFPageGenerator* generator = nullptr;
    if (ErrorNumber error = job.getGenerator(generator)) return error;
    for (page = 1;; ++page) {
        if (generator->pageStore().getLastPageNumber() <= page) {
            if (ErrorNumber error = generator->formatPagesUntil({.requestedPage = page + 1})) return error;
            // Still no further page after formatting, so `page` is the last one.
            if (generator->pageStore().getLastPageNumber() <= page) return errors::none;
        }
        // Equality also stops here, because headers of the record may be at the end of the page
        // before. If pages begin with records 0, 12 and 25, record 12 gives page 1 and record 13
        // gives page 2.
        if (generator->pageStore().findPage(page + 1)->firstRecord() >= std::int64_t{record})
            return errors::none;
    }
}

// Moves on to the page with the record's details, because headers above the details may end a page or fill
// several.
ErrorNumber goOnToDetails(ExportPageJobContext& job, DWORD record, SearchPlace& place) {
    // Works on a copy, so that `place` stays at the header if no details turn up.
    for (SearchPlace below = place;; ++below.page) {
        std::shared_ptr<const PFFormattedPage> page;
        const DWORD wanted = below.page;
        if (ErrorNumber error = job.getPage(below.page, page)) return error;
        if (!page || below.page < wanted) return errors::none;
        const PFFormattedPageContent* last = nullptr;
        for (const auto& section : page->sections()) {
            if (!section->isPageArea()) last = section.get();
            if (section->recordNumber() != record || section->section().code().kind != AreaPairKind::details)
                continue;
            below.position = {};
            // Details on the starting page leave `place` alone, since the match there already has
            // its position.
            if (below.page > place.page && page->findRecord(record, false, below.position)) place = below;
            return errors::none;
        }
        // Going on makes sense only if the page breaks off after a header of this record. Page
        // areas don't count as the last section, because they may follow that header on the same
        // page.
        const bool endsWithHeader = last && last->recordNumber() == record && last->section().code().isHeader;
        if (!endsWithHeader || page->isLastPage()) return errors::none;
    }
}

// Finds the group or, if `source` doesn't have it, the innermost group around it. If the server groups the
// records, the source has only the outer groups, and separate sources read those inside them.
bool findReadGroup(DSDataSourceBase& source, GroupPath& path, std::optional<TotallerGroup>& group) {
    if (path.count() > source.reportContext().report().getGroupCount()) return false;
    while (!source.getGroupForPath(path, group)) {
        if (group || path.count() == 0) return group.has_value();
        // Shortens the caller's path as well, so that its count afterwards fits the group that is
        // really used.
        path = path.outer();
    }
    return false;
}

}  // namespace

ErrorNumber findPageOfGroup(ExportPageJobContext& job, GroupPath path, DWORD& page) {
    page = 0;
    job.options.allowsMissingPageCount = true;
    std::optional<TotallerGroup> group;
    if (!job.dataSource() || !findReadGroup(*job.dataSource(), path, group)) return errors::none;
    const DWORD record = group->firstRecord(false);
    // Counts an empty group as one record: from record 10, 5 records end at 14, and 0 records end
    // at 10 instead of 9.
    const DWORD lastRecord = record + std::max<DWORD>(group->recordCount(), 1) - 1;
    SearchPlace place;
    if (ErrorNumber error = findEarliestPageOf(job, record, place.page)) return error;
    // For a group with records 10 to 14, a page whose last record is 15 matches even if the group
    // shows nothing. A page without records can't match that way, because an empty optional
    // compares as less than any number.
    const ErrorNumber error = walkPages(job, false, place, {}, [&](const PFFormattedPage& shown) {
        // Also accepts the first page with records after the group's, because the group's sections may be
        // hidden.
        place.isMatch = path.count() == 0 || shown.findSectionOfGroup(path.count(), record) ||
                        shown.lastRecordNumber() > lastRecord ||
                        (shown.lastRecordNumber() > record &&
                         shown.findSectionOfGroup(path.count(), *shown.lastRecordNumber()));
        return errors::none;
    });
    // Doesn't ask for a match: if the walk reaches the end of the report, the group gets the page
    // where it ended.
    if (!error) page = place.page;
    return error;
}

ErrorNumber findTextOnPages(ExportPageJobContext& job, const TextSearch& search, bool backward,
                            SearchPlace& place, const SearchLimits& limits) {
    return walkPages(job, backward, place, limits, [&](const PFFormattedPage& page) {
        // Works on the position in `place` itself. Whatever a page without a match leaves there is
        // replaced when the walk moves on.
        place.isMatch = page.findText(search, backward, place.position);
        return errors::none;
    });
}

ErrorNumber findRecordOnPages(ExportPageJobContext& job, RDFormulaFieldDefinition& condition, bool backward,
                              SearchPlace& place, const SearchLimits& limits) {
    job.options.allowsMissingPageCount = true;
    DWORD found = 0;
    const auto searchPage = [&](const PFFormattedPage& page) -> ErrorNumber {
        std::vector<const PFFormattedPageContent*> sections;
        for (const auto& section : page.sections()) sections.push_back(section.get());
        // Going backward, the last record on the page must be tried first.
        if (backward) std::ranges::reverse(sections);
        std::optional<DWORD> tried;
        for (const PFFormattedPageContent* section : sections) {
            const DWORD record = section->recordNumber();
            // Evaluates the condition once for neighbouring sections of one record: sections of
            // records 4, 4 and 5 need two evaluations. The exchange comes last, so that skipped
            // sections don't change `tried`.
            if (!section->hasRecord() || section->isPageArea() || std::exchange(tried, record) == record)
                continue;
            RecordCursor* cursor = nullptr;
            std::int16_t isMet = 0;
            if (ErrorNumber error = section->makeRecordCursor(cursor)) return error;
            if (ErrorNumber error = condition.evaluateToInt16(cursor, {}, isMet)) return error;
            // A copy, because a record that fails must not move the position from which the next
            // one is looked for.
            PagePosition position = place.position;
            place.isMatch = isMet && page.findRecord(record, backward, position);
            if (!place.isMatch) continue;
            place.position = position;
            found = record;
            break;
        }
        return errors::none;
    };
    if (ErrorNumber error = walkPages(job, backward, place, limits, searchPage)) return error;
    // A backward search needs no such step: it comes to the later page with the details before the
    // one with the header.
    return place.isMatch && !backward ? goOnToDetails(job, found, place) : errors::none;
}

}  // namespace varnock
