// Fills one page, from where it begins to where the next one does. It has all working values of that page, so
// that nothing depends on the pages that were made before.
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
    // Inside the margins, with the page footer.
    SIZE contentSize;
    // The sheets side by side; for a subreport, those of the page around it.
    SheetRow sheets{};
    PageOptions options;
    bool countingOnly = false;
    // What the page shows as the number of pages, and the next page's state; none until all are counted.
    std::optional<DWORD> pageCount;
    // Another one for the sections that follow it.
    std::optional<DWORD> assumedPageCount{};
    const PFPageFormatState* countedNextPage = nullptr;
    // A piece of a subreport has no page areas, and may begin low on the page of the report around it.
    bool isSubreport = false;
    bool startsAtColumnTop = true;
    // As in `FormatEnvironment`.
    bool dropsRest = false;
    // For a subreport, the variables of the report around it.
    const FLFormulaVariableSet* outerVariables = nullptr;
};

class PageBuilder {
public:
    // The builder notes in `state` how the page ends.
    PageBuilder(const PageSetup& setup, PFPageFormatState& state);
    ~PageBuilder();

    ErrorNumber build();

    // None when a host has turned down a report without records.
    std::unique_ptr<PFFormattedPage> takePage() noexcept { return std::move(page_); }
    // None after the last page.
    std::shared_ptr<PFPageFormatState> takeNextState() noexcept { return std::move(next_); }
    // The next page would begin where this one does.
    bool isStuck() const noexcept { return isStuck_; }

private:
    // A place that the page can be cut back to.
    struct Mark {
        ResumePoint point;
        std::size_t sectionCount = 0;
        bool restartsNumbering = false;
    };
    struct Break {
        ResumePoint point;
        bool mayStartColumn = false;
    };
    // A new page was asked for, or a section without contents has found no room. The page begins at `start`,
    // but only once a section has something to show.
    struct PendingPage {
        // None until a section comes that it can begin with.
        std::optional<Mark> start{};
        // The next column will do.
        bool mayStartColumn = false;
        // By the options of a section or an area, and not for lack of room.
        bool isAskedFor = false;
    };
    struct KeptGroup {
        WORD level;
        Mark start;
    };
    // One area on its way onto the page.
    struct AreaRun {
        const PFAreaWorkEntry& entry;
        // Where the area goes on; none when it begins here.
        const ResumePoint* resume = nullptr;
        bool isRepeated = false;
        CountedPtr<const RDSectionOptionsInstance> options{};
        // Where the area begins, while it is to be kept together.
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
    // Without repeated headers where they leave no room for anything else.
    ErrorNumber fillBody();
    // On a new, empty page.
    ErrorNumber layoutBody(bool repeatsHeaders);
    // Whether a page like this isn't worth having, and how to have a better one: notes where that begins or
    // ends.
    bool findBetterPage();
    bool makesNoProgress() const;
    bool areRepeatedHeadersInTheWay(ErrorNumber error) const;
    // The shared variables of the report around a subreport, as they are now; none for others.
    CountedPtr<FLFormulaVariableSet> sharedByOuter() const;
    ErrorNumber openCursor(const ResumePoint& point);
    ErrorNumber returnToStart();
    // The running totals are those of the record. Variables stay as they are.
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
    ErrorNumber findContents(const PFSectionWorkEntry& entry, const Options& options, bool& showsAnything);
    // Ends the page where the one that was asked for before is to stay empty.
    void askForNewPage();
    bool isEmptyPage(const PFSectionWorkEntry& entry) const;
    // Whether the pending page begins with sections that are on this one now.
    bool takesSectionsAlong() const;
    // For a section that shows nothing and has no room: only what comes after it may open a page.
    void waitForContents(const AreaRun& run, Mark mark);
    ErrorNumber placeSection(AreaRun& run, const PFSectionWorkEntry& entry, const Options& options,
                             const ResumePoint* continuation, Mark& mark);
    ErrorNumber breakInSection(AreaRun& run, const Options& options, Mark& mark, SectionResult& result);
    void finishArea(AreaRun& run);
    void moveToBottom(const AreaRun& run, std::size_t index);
    // The step that all sections take, shown or not: their formulas, their event, their options.
    ErrorNumber evaluateSection(AreaRun& run, const PFSectionWorkEntry& entry, RecordCursor& cursor,
                                const ResumePoint* continuation, Options& options);
    bool isShown(const AreaRun& run, const RDSectionOptionsInstance& options) const;
    LONG indentOf(const AreaRun& run) const;

    // --- page_areas.cpp
    bool showsPageAreas() const;
    LONG pageFooterHeight() const;
    ErrorNumber insertPageHeader(Mark& mark, bool& isUndone);
    ErrorNumber layoutPageHeader();
    ErrorNumber layoutPageFooter();
    // `fits` is cleared when the page has no room for all of it.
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
    // Hosts listen to the format events of these sections.
    std::vector<const RDSection*> watched_;
    // Of all objects of the work lists.
    std::vector<FieldPlan> plans_;

    std::unique_ptr<PFFormattedPage> page_;
    std::shared_ptr<PFPageFormatState> next_;
    // The last snapshot; none once a formula may have changed a variable.
    CountedPtr<FLFormulaVariableSet> variables_;
    // By level: how far hierarchical groups move its sections to the right.
    std::vector<LONG> indents_;
    WORD copy_ = 1;
    // Not where no records were found: groups and details are missing then.
    bool showsDetails_ = true;

    // Where the page begins: behind those sections that would have made an empty page.
    ResumePoint start_;
    // The report header has a page for itself, without page header and page footer.
    bool endsAfterReportHeader_ = false;
    std::optional<Break> break_;
    std::optional<KeptGroup> keptGroup_;
    std::optional<PendingPage> pendingPage_;
    bool restartsNumbering_ = false;
    bool isPageHeaderDone_ = false;
    // A page has its footer only when its header had room.
    bool hasPageHeader_ = false;
    bool isStuck_ = false;
};

// While a host handles an event, it finds the cursor in the document, and formulas run on it.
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
