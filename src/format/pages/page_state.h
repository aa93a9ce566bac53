// Where pages begin. A page can be made from its state alone, without those before it, unless formulas have
// collected so much that only the state of an earlier page keeps it.
#pragma once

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

// A place in the flow of sections, with all that printing has computed up to it. What hasn't changed is
// shared with earlier points.
struct ResumePoint {
    // Of the record at hand; by default the beginning of the report.
    ReadPosition position;
    // None at the beginning of the report.
    RDSection* section = nullptr;
    // Which copy of the details, from 1.
    WORD copy = 1;
    // What earlier pages show of the section, and of its area.
    LONG carriedHeight = 0;
    LONG areaHeight = 0;
    // Groups of deeper levels end before anything more is shown: their headers aren't repeated.
    WORD openLevel = std::numeric_limits<WORD>::max();
    // Of the first section that is shown, where hidden and blank ones of earlier records come before it.
    struct Record {
        ReadPosition position;
        std::shared_ptr<const DSGroupSummaries> runningTotals;
    };
    std::optional<Record> firstShown;
    // The section has no objects, and the page to itself, such as the back of a sheet.
    bool isEmptyPage = false;
    // Of the objects that the page's end has divided.
    std::vector<std::shared_ptr<PFFormattedReportObjectState>> objectStates;
    // The lines and boxes that began before, as formulas had them there.
    std::vector<PFPageDrawingObject> drawings;
    // Of the section and its area, where these have begun on an earlier page. Formulas aren't asked again.
    CountedPtr<const RDSectionOptionsInstance> options;
    CountedPtr<const RDSectionOptionsInstance> areaOptions;

    // As they were before the section's formulas ran. In a continuation they have run, and don't run again.
    // None at the beginning of the report, and where the list of pages has let them go.
    CountedPtr<FLFormulaVariableSet> variables;
    std::shared_ptr<const DSRecordSnapshot> recordValues;
    std::shared_ptr<const DSGroupSummaries> runningTotals;

    bool isContinuation() const noexcept { return carriedHeight > 0; }
    const PFFormattedReportObjectState* findObjectState(const RDReportObject& object) const noexcept;
    // Whether the report has come nearer to its end since an earlier point.
    bool isBeyond(const ResumePoint& earlier) const;
    void releaseCaches() const;
};

class PFPageFormatState {
public:
    // Page 1.
    PFPageFormatState() = default;
    PFPageFormatState(const PFPageFormatState& previous, ResumePoint start);

    DWORD pageNumber = 1;
    // What the page shows as its number, and as the number of pages once they are counted. Both begin anew
    // after a page that restarts the numbering.
    DWORD logicalPageNumber = 1;
    DWORD runPageCount = 1;
    // For the sections that follow the number of pages, where none suits the pages that it leads to.
    std::optional<DWORD> assumedPageCount;
    // Of the run that the page belongs to, from 0.
    DWORD runIndex = 0;
    ResumePoint start;

    // A host has turned down the report for its lack of records; none before it was asked.
    std::optional<bool> isTurnedDown;
    // Known once the page has been made.
    DWORD nextRecordNumber = 0;
    bool isLastPage = false;
    bool restartsNumbering = false;

    // In print order; -1 on page 1.
    LONG firstRecord() const noexcept { return start.position.current.record; }
    bool hasVariables() const noexcept { return pageNumber == 1 || start.variables; }
};

// The states of all pages that have been reached, from page 1 on without a gap.
class PFPageList {
public:
    PFPageList() { states_.push_back(std::make_shared<PFPageFormatState>()); }

    // That of the last page reached for numbers beyond it, that of page 1 for 0.
    const std::shared_ptr<PFPageFormatState>& findPage(DWORD number) const noexcept;
    const std::shared_ptr<PFPageFormatState>& getLastPage() const noexcept { return states_.back(); }
    DWORD getLastPageNumber() const noexcept { return static_cast<DWORD>(states_.size()); }
    bool isLastPageKnown() const noexcept { return states_.back()->isLastPage; }
    DWORD getLastNextRecordNumber() const noexcept;

    // At most one beyond the last. False when the page was known to begin elsewhere, as it may when hosts or
    // the page count decide what is shown: those after it are then forgotten.
    bool addPage(std::shared_ptr<PFPageFormatState> state);
    // Where to go on from to make that page: it, or the nearest one before it that has its variables.
    const std::shared_ptr<PFPageFormatState>& returnTo(DWORD number);
    // Page 1 always stays, as a new one.
    void discardFrom(DWORD number);

    const std::vector<DWORD>& runPageCounts() const noexcept { return runPageCounts_; }
    // Gives every page the count of its run of numbers; does nothing until the last page is known.
    void finalise();
    bool isFinal() const noexcept { return isFinal_; }

private:
    // Lets go of what the page could make again.
    void shrink(std::size_t index);
    void finaliseObjects(std::size_t index) const;

    std::vector<std::shared_ptr<PFPageFormatState>> states_;
    // By run, as last counted: a page that begins elsewhere now takes its count from here.
    std::vector<DWORD> runPageCounts_;
    bool isFinal_ = false;
};

}  // namespace varnock
