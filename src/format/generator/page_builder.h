// The builder of one page, which decides where the page ends and the next one begins.
//
// A page usually ends at the first section that has no room. But this section may belong together with
// earlier ones, which must then move to the next page with it. How much room they need together is known only
// once they are laid out. So the builder doesn't look ahead. It places one section after the other, and sets
// a mark wherever it may have to return to. If a section doesn't fit, the page is cut back to one of these
// marks.
//
// For example, a page has 2,800 twips above its footer, and the details area has two sections for each
// customer:
//
//     top      section                                the next page begins here if
//     1,740    header of the group "Berlin"           the group is to be kept together
//     1,980    name of Adler
//     2,220    address of Adler
//     2,480    name of Beck                           the details area is to be kept together
//     2,720    address of Beck, 260 twips high        neither is to be kept together
//
// If the address had room for some of its lines and could be divided, the next page would begin inside this
// section (format/sections/section_formatter.h). Each mark has a `ResumePoint`: the record, the section, and
// the values that printing has computed up to there. That of the chosen mark becomes part of the next page's
// state.
//
// The page footer is laid out last. It shows the record of the last section, and running totals of what
// stands above it. If a page ends with the header of a group, totals that restart with each group have
// already restarted, but don't include the group's records, which are on the next page
// (`findRecordOfFooter`).
//
// If an option such as "new page after" requests a page, the builder waits for the next section that shows
// something (`PendingPage`). Otherwise, hidden sections at the end of the report would make an empty page.
//
// What must always hold:
// - The mark of a section is set before the section's formulas run, because they run again on the next page.
//   Only if a part of the section stays on this page, the mark is set again after them.
// - A page may be laid out several times, for instance without repeated group headers if these take all the
//   room. Each attempt begins by restoring the variables.
// - The next page begins further on in the report than this one. Otherwise, the report would never end. So
//   even a group that is to be kept together is divided if it begins at the top of a page and has no room.
// - The builder contains all working values of the page, so that nothing depends on the pages made before.
#pragma once

#include <optional>

#include "format/pages/formatted_page.h"
#include "format/pages/page_store.h"
#include "format/sections/section_formatter.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

class PagedDocument;

struct PageSetup {
    DSDataSourceBase& source;
    const DSReportParameters* parameters = nullptr;
    DSStatusSink* statusSink = nullptr;
    // The size of the page inside its margins, including the page footer.
    SIZE contentSize;
    // The sheets of paper that a wide page spans side by side; for a subreport, those of the containing page.
    SheetRow sheets{};
    PageOptions options;
    bool countingOnly = false;
    // The page count to print, as in "Page 1 of 7"; empty until all pages are counted.
    std::optional<DWORD> pageCount;
    // The page count for sections whose visibility or height depends on it; empty if they use `pageCount`
    // (see `PFPageFormatState`).
    std::optional<DWORD> assumedPageCount{};
    // The state of the next page; null until all pages are counted, and on the last page.
    const PFPageFormatState* countedNextPage = nullptr;
    // Whether this is a page of a subreport: it has no page header or footer, and may begin low on the
    // containing page.
    bool isSubreport = false;
    bool startsAtColumnTop = true;
    // See `FormatEnvironment::dropsRest`.
    bool dropsRest = false;
    // The containing report's variables; null if this isn't a subreport.
    const FLFormulaVariableSet* outerVariables = nullptr;
};

class PageBuilder {
public:
    // Prepares the page that begins at `state.start`. `build` makes it, and stores in `state` how it ends.
    PageBuilder(const PageSetup& setup, PFPageFormatState& state);
    ~PageBuilder();

    ErrorNumber build();

    // Returns null if the host has rejected a report without records.
    std::unique_ptr<PFFormattedPage> takePage() noexcept { return std::move(page_); }
    // None after the last page.
    std::shared_ptr<PFPageFormatState> takeNextState() noexcept { return std::move(next_); }
    // Whether the next page would begin where this one does, so that the report would never end.
    bool isStuck() const noexcept { return isStuck_; }

private:
    // A position to which the page can be cut back.
    struct Mark {
        ResumePoint point;
        std::size_t sectionCount = 0;
        bool restartsNumbering = false;
    };
    struct Break {
        ResumePoint point;
        bool mayStartColumn = false;
    };
    // A page break that waits until a section has something to show, so that no page is empty. An option has
    // requested it, or a section without contents had no room.
    struct PendingPage {
        // Where the new page begins; empty until a section is found that may begin it.
        std::optional<Mark> start{};
        // Whether a new column is enough.
        bool mayStartColumn = false;
        // Whether an option of a section or an area has requested the page, not just a lack of room.
        bool isAskedFor = false;
    };
    struct KeptGroup {
        WORD level;
        Mark start;
    };
    // The state of one area while its sections are placed on the page.
    struct AreaRun {
        const PFAreaWorkEntry& entry;
        // Where the area continues; null if it begins here.
        const ResumePoint* resume = nullptr;
        bool isRepeated = false;
        CountedPtr<const RDSectionOptionsInstance> options{};
        // The beginning of an area that must be kept together; empty if the area may be divided.
        std::optional<Mark> start{};
        // The index on the page of the first section that the area has placed.
        std::optional<std::size_t> firstIndex{};
        LONG height = 0;
        bool hasShownSection = false;
    };
    using Options = CountedPtr<const RDSectionOptionsInstance>;
    class EventScope;

    // --- page_builder.cpp: the page as a whole.
    ErrorNumber fillPage();
    // Fills the page down to its footer. Omits repeated group headers if they leave no room for anything
    // else.
    ErrorNumber fillBody();
    // Starts a new, empty page and lays out its columns.
    ErrorNumber layoutBody(bool repeatsHeaders);
    // Prepares another attempt and returns true if more pages follow, but this one shows nothing, or nothing
    // but the report header.
    bool findBetterPage();
    bool makesNoProgress() const;
    bool areRepeatedHeadersInTheWay(ErrorNumber error) const;
    // Copies the current shared variables of the containing report; null if this isn't a subreport.
    CountedPtr<FLFormulaVariableSet> sharedByOuter() const;
    ErrorNumber openCursor(const ResumePoint& point);
    ErrorNumber returnToStart();
    // Moves the cursor to a record and sets the running totals as of that record. Leaves the variables
    // unchanged.
    ErrorNumber moveTo(RecordCursor& cursor, const ReadPosition& position,
                       const std::shared_ptr<const DSGroupSummaries>& runningTotals) const;
    ErrorNumber announcePage(RecordCursor& cursor) const;
    ErrorNumber layoutColumns();
    ErrorNumber endPage();
    ErrorNumber makeNextState();
    ErrorNumber currentVariables(CountedPtr<FLFormulaVariableSet>& variables);
    ErrorNumber restoreVariables(const CountedPtr<FLFormulaVariableSet>& variables);
    ErrorNumber makeMark(RDSection& section, Mark& mark);
    void breakAt(Mark mark, bool mayStartColumn);
    bool hasEnded() const noexcept { return break_.has_value(); }

    // --- record_areas.cpp: which areas a record has.
    ErrorNumber layoutRecords(const ResumePoint* resume);
    ErrorNumber layoutHeaders(const ResumePoint*& resume);
    ErrorNumber layoutDetails(const ResumePoint*& resume);
    ErrorNumber layoutFooters(const ResumePoint*& resume);
    ErrorNumber repeatGroupHeaders(const RDSection& resumed);
    void updateIndent(WORD level);

    // --- area_layout.cpp: the sections of an area.
    ErrorNumber layoutArea(AreaRun& run, std::size_t sectionCount);
    ErrorNumber layoutSection(AreaRun& run, const PFSectionWorkEntry& entry, const ResumePoint* continuation);
    // Ends the current page at `mark`, or at an earlier one that still waits for contents, if the section
    // must begin a new page. Clears `shown` if the section would begin a page but shows nothing.
    ErrorNumber beginPageIfNeeded(const AreaRun& run, const PFSectionWorkEntry& entry, const Options& options,
                                  const ResumePoint* continuation, const Mark& mark, bool& shown);
    ErrorNumber findContents(const PFSectionWorkEntry& entry, const Options& options, bool& showsAnything);
    // Requests a new page, which begins with the next section that shows something. If the page requested
    // before was only for an empty section, that page stays empty.
    void askForNewPage();
    bool isEmptyPage(const PFSectionWorkEntry& entry) const;
    // Whether the requested page begins with sections that are still on this one and may show something.
    bool takesContentsAlong() const;
    // Handles a section that shows nothing and has no room: only a later section with contents begins a new
    // page.
    void waitForContents(const AreaRun& run, Mark mark);
    // Ends a page that is full but shows nothing, and so is left out, if a later record is known to show
    // something. Otherwise, each of many such pages would read all records up to that one.
    void endBlankPage();
    ErrorNumber placeSection(AreaRun& run, const PFSectionWorkEntry& entry, const Options& options,
                             const ResumePoint* continuation, Mark& mark);
    ErrorNumber breakInSection(AreaRun& run, const Options& options, Mark& mark, SectionResult& result);
    void finishArea(AreaRun& run);
    void moveToBottom(const AreaRun& run, std::size_t index);
    // Runs the section's formulas, fires its event and determines its options. Hidden sections need this as
    // well.
    ErrorNumber evaluateSection(AreaRun& run, const PFSectionWorkEntry& entry, RecordCursor& cursor,
                                const ResumePoint* continuation, Options& options);
    // Whether the view shows areas on this level that are hidden until readers drill down: those of its own
    // group, and of the groups directly inside.
    bool isDrilledInto(WORD level) const;
    bool isShown(const AreaRun& run, const RDSectionOptionsInstance& options) const;
    LONG indentOf(const AreaRun& run) const;

    // --- page_areas.cpp
    bool showsPageAreas() const;
    LONG pageFooterHeight() const;
    ErrorNumber insertPageHeader(Mark& mark, bool& isUndone);
    ErrorNumber layoutPageHeader();
    // Returns the last section above the page footer, or null. Passes over group headers that show nothing
    // but lines and boxes, unless the page has nothing else.
    const PFFormattedPageContent* findLastSection() const;
    // Called at the end of a group. If nothing follows its header on the page, stores the running totals
    // there, because the header then stands for all records of the group.
    void noteGroupEnd(const RDArea& header);
    // Whether the area may show anything but lines and boxes.
    bool mayShowObjects(const PFAreaWorkEntry& area) const;
    // Whether the next page may show more of the group on this level than lines, boxes and the rest of its
    // header.
    bool hasContentsOnNextPage(WORD level) const;
    // Reads on to the end of the group on this level, in which the page ends. Stores the running totals in
    // the next page's `ResumePoint::groupEnd`.
    ErrorNumber findTotalsAtGroupEnd(WORD level);
    // Finds the record and the running totals that the page footer shows: those of the last section. If this
    // is a group header, the totals include all records of its group, because the group shows nothing else,
    // or none of them, because the rest of the group is on the next page.
    ErrorNumber findRecordOfFooter(ResumePoint::Record& record);
    ErrorNumber layoutPageFooter();
    // Clears `fits` if the page has no room for the whole area.
    ErrorNumber layoutPageArea(const PFAreaWorkEntry& area, RecordCursor& cursor, bool& fits);

    const PageSetup& setup_;
    PFPageFormatState& state_;
    PagedDocument& document_;
    RDReportDefinition& report_;
    const std::shared_ptr<const PFReportWorkLists> lists_;
    FormatEnvironment environment_;
    RecordCursor cursor_;
    SkipLevel skip_;
    WORD drillDownLevel_;
    // The sections whose format events a host listens to.
    std::vector<const RDSection*> watched_;
    // For each object of the report, the formats that needn't be evaluated again; empty if a host listens to
    // format events.
    std::vector<FieldPlan> plans_;

    std::unique_ptr<PFFormattedPage> page_;
    std::shared_ptr<PFPageFormatState> next_;
    // The last snapshot of the variables; null if a formula may have changed a variable since then.
    CountedPtr<FLFormulaVariableSet> variables_;
    // For each level, how far hierarchical groups indent its sections.
    std::vector<LONG> indents_;
    WORD copy_ = 1;
    // False if no records were found: then the report has no groups or details.
    bool showsDetails_ = true;

    // Where the page begins. Moved forward if the page would show nothing otherwise.
    ResumePoint start_;
    // Whether the report header gets a page for itself, without page header and page footer.
    bool endsAfterReportHeader_ = false;
    std::optional<Break> break_;
    std::optional<KeptGroup> keptGroup_;
    std::optional<PendingPage> pendingPage_;
    bool restartsNumbering_ = false;
    bool isPageHeaderDone_ = false;
    // Whether the page header had room. Only then does the page get a footer.
    bool hasPageHeader_ = false;
    bool isStuck_ = false;
};

// A scope in which a host handles an event. Meanwhile, the document and its formulas use the event's cursor.
class PageBuilder::EventScope {
public:
    EventScope(PageBuilder& builder, RecordCursor& cursor);
    ~EventScope();
    EventScope(const EventScope&) = delete;
    EventScope& operator=(const EventScope&) = delete;

private:
    PagedDocument& document_;
    RecordCursor* formerInfo_;
    CountedPtr<DSRecordCursor> formerSource_;
};

}  // namespace varnock
