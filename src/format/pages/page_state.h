// The states from which pages are made. Each page can be made from its own state, without the pages before
// it. Only if its formula variables were too large to keep, the pages from an earlier one on are made again.
#pragma once

#include <deque>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "format/objects/object_state.h"
#include "format/pages/page_drawing_object.h"
#include "formula/variables/variable_set.h"
#include "model/areas/section_options.h"
#include "records/cursor/read_position.h"

namespace varnock {

class DSGroupSummaries;
struct DSRecordSnapshot;
class RDSection;

// A position in the sequence of sections, with everything that printing has computed up to there. Unchanged
// values are shared with earlier points.
struct ResumePoint {
    // The position of the current record; by default, the beginning of the report.
    ReadPosition position;
    // None at the beginning of the report.
    RDSection* section = nullptr;
    // The number, from 1, of the current copy if the details are printed several times
    // (`RDDetailArea::copiesToPrint`).
    WORD copy = 1;
    // How much of the section, and of its area, is on earlier pages.
    LONG carriedHeight = 0;
    LONG areaHeight = 0;
    // The level of the innermost group that has more to show. Headers of deeper groups aren't repeated,
    // because nothing more of these groups is shown.
    WORD openLevel = std::numeric_limits<WORD>::max();
    // The record and the level of the first section that is shown, if hidden or blank sections of earlier
    // records come before it.
    struct Record {
        ReadPosition position;
        std::shared_ptr<const DSGroupSummaries> runningTotals;
    };
    std::optional<Record> firstShown;
    WORD firstShownLevel = 0;
    // Whether the section is empty but has the page to itself, for instance for the back of a sheet.
    bool isEmptyPage = false;
    // The states of the objects that the page break has divided.
    std::vector<std::shared_ptr<PFFormattedReportObjectState>> objectStates;
    // The lines and boxes that have begun on earlier pages, with the formats that formulas gave them there.
    std::vector<PFPageDrawingObject> drawings;
    // The options of the section and of its area if these have begun on an earlier page, so that their
    // formulas don't run again.
    CountedPtr<const RDSectionOptionsInstance> options;
    CountedPtr<const RDSectionOptionsInstance> areaOptions;

    // The variables as they were before the section's formulas ran or, if the section continues, after that.
    // Null at the beginning of the report, and if the page list has released them.
    CountedPtr<FLFormulaVariableSet> variables;
    std::shared_ptr<const DSRecordSnapshot> recordValues;
    std::shared_ptr<const DSGroupSummaries> runningTotals;
    // The running totals at the end of the current group on `level`. Empty unless the footer of the previous
    // page shows them.
    struct GroupEnd {
        WORD level = 0;
        std::shared_ptr<const DSGroupSummaries> runningTotals;
    };
    GroupEnd groupEnd;

    bool isContinuation() const noexcept { return carriedHeight > 0; }
    const PFFormattedReportObjectState* findObjectState(const RDReportObject& object) const noexcept;
    // Whether this point is nearer to the end of the report than an earlier one.
    bool isBeyond(const ResumePoint& earlier) const;
    void releaseCaches() const;
};

class PFPageFormatState {
public:
    // Creates the state of page 1.
    PFPageFormatState() = default;
    PFPageFormatState(const PFPageFormatState& previous, ResumePoint start);

    DWORD pageNumber = 1;
    // The page number and the page count to print, as in "Page 1 of 7". Both start again after a page that
    // restarts the numbering. The page count is set once all pages are counted.
    DWORD logicalPageNumber = 1;
    DWORD runPageCount = 1;
    // The page count that decides which sections are shown and how high they are. Only set if the real count
    // never settles, because these sections change whenever it changes.
    std::optional<DWORD> assumedPageCount;
    // The index, from 0, of the page's run. A run ends with a page that restarts the numbering.
    DWORD runIndex = 0;
    ResumePoint start;

    // Whether a host has rejected the report because it has no records; empty until the host is asked.
    std::optional<bool> isTurnedDown;
    // The members below are known once the page has been made.
    DWORD nextRecordNumber = 0;
    bool isLastPage = false;
    bool restartsNumbering = false;

    // Returns the page's first record in print order; -1 on page 1.
    LONG firstRecord() const noexcept { return start.position.current.record; }
    bool hasVariables() const noexcept { return pageNumber == 1 || start.variables; }
};

// The states of all pages that have been reached, from page 1 on without a gap.
class PFPageList {
public:
    PFPageList() { states_.push_back(std::make_shared<PFPageFormatState>()); }

    // Returns the state of the page; that of the last page reached if the number is too high, and that of
    // page 1 for 0.
    const std::shared_ptr<PFPageFormatState>& findPage(DWORD number) const noexcept;
    const std::shared_ptr<PFPageFormatState>& getLastPage() const noexcept { return states_.back(); }
    DWORD getLastPageNumber() const noexcept { return static_cast<DWORD>(states_.size()); }
    bool isLastPageKnown() const noexcept { return states_.back()->isLastPage; }
    DWORD getLastNextRecordNumber() const noexcept;

    // Adds a page, at most one beyond the last, or updates its state. Returns false if the page used to begin
    // elsewhere, and then drops the pages after it. This happens if hosts or the page count decide what is
    // shown.
    bool addPage(std::shared_ptr<PFPageFormatState> state);
    // Returns the state from which to make the page: its own, or that of the nearest earlier page that has
    // kept its variables.
    const std::shared_ptr<PFPageFormatState>& returnTo(DWORD number);
    // Drops the states from `number` on. If page 1 is among them, it gets a new one.
    void discardFrom(DWORD number);

    const std::vector<DWORD>& runPageCounts() const noexcept { return runPageCounts_; }
    // Sets the page count ("Page 1 of 7") in all states, separately for each part if the numbering restarts.
    // Does nothing until the last page is known.
    void finalise();
    bool isFinal() const noexcept { return isFinal_; }

private:
    // Releases what can be computed again when the page is made.
    void shrink(std::size_t index);
    void finaliseObjects(std::size_t index) const;

    std::vector<std::shared_ptr<PFPageFormatState>> states_;
    // The indices of the states that were made last, from the oldest on.
    std::deque<std::size_t> recent_;
    // For each run of page numbers (`runIndex`), the number of its pages at the last count. New page states
    // use it until the next count.
    std::vector<DWORD> runPageCounts_;
    bool isFinal_ = false;
};

}  // namespace varnock
