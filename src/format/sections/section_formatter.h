// Formats one section for the current record, as far as the page has room for it.
#pragma once

#include <span>

#include "format/objects/field_plan.h"
#include "format/pages/page_state.h"
#include "format/sections/formatted_section.h"
#include "format/sections/work_lists.h"

namespace varnock {

struct SectionRequest {
    const PFSectionWorkEntry& entry;
    const CountedPtr<const RDSectionOptionsInstance>& options;
    // What the page or column still has, and the section's own width.
    SIZE room;
    LONG width = 0;
    SheetRow sheets{};
    // Where the section goes on; none at its beginning.
    const ResumePoint* continuation = nullptr;
    bool atColumnTop = false;
    // Off, what doesn't fit is cut off: in page areas, repeated headers and labels.
    bool mayContinue = true;
    // A host may have changed what the work lists say.
    bool mustFormat = false;
    // The page hasn't shown anything yet, so the section must tell whether it does, also while pages are
    // counted.
    bool mustFindContents = false;
    // The page is empty on purpose.
    bool isEmptyPage = false;
    // Of the entry's objects; none while hosts listen.
    std::span<FieldPlan> plans{};
};

struct SectionResult {
    // None when nothing of it goes on this page, and when it is blank.
    std::unique_ptr<PFFormattedPageContent> section;
    // It shows nothing and takes no room.
    bool isBlank = false;
    // Known where none of it goes on this page, and where the request asks for it.
    bool showsAnything = true;
    // Not all of it is there; this is where it would go on.
    bool isCut = false;
    LONG carriedHeight = 0;
    std::vector<std::shared_ptr<PFFormattedReportObjectState>> objectStates;
};

// One serves one request.
class PFSectionFormatter {
public:
    PFSectionFormatter(RecordCursor& cursor, FormatEnvironment& environment, const SectionRequest& request);

    ErrorNumber formatSection(SectionResult& result);

    // Whether anything of the section would be seen, or keeps it from being suppressed as blank. Formats no
    // more of it than that takes.
    ErrorNumber findContents(bool& showsAnything);

private:
    ErrorNumber formatSlice(SectionResult& result);
    bool hasOwnLook() const noexcept;
    bool isSeen(const PFFormattedReportObject& object) const;
    ErrorNumber findIfSeen(RDReportObject& object, bool& isSeen);
    // Whether any of these shows something below the slice. What changes variables does so only there.
    ErrorNumber findLeftOut(const std::vector<RDReportObject*>& below);
    // Lowers the limit until all objects above it can stay; to 0 when none can.
    ErrorNumber fillSlice();
    ErrorNumber formatObjects();
    ErrorNumber formatAndAdd(RDReportObject& object, const FormatArguments& arguments);
    ErrorNumber makeObject(RDReportObject& object, const FormatArguments& arguments,
                           std::unique_ptr<PFFormattedReportObject>& formatted);
    // Splits what reaches beyond the page, and answers the limit above which nothing else does.
    LONG cutAtSliceBottom();
    bool passesPage(const PFFormattedReportObject& object) const;
    ErrorNumber finish(SectionResult& result);
    void computeSize(bool isCut);

    FormatArguments argumentsFor(const PFFormattedReportObjectState* state) const;
    // The object's designed top in the slice, with its border.
    LONG designedTop(const RDReportObject& object) const;
    bool isSuppressedIfBlank() const noexcept;
    ErrorNumber keepVariables();
    ErrorNumber restoreVariables();

    RecordCursor& cursor_;
    FormatEnvironment& environment_;
    const SectionRequest& request_;
    std::unique_ptr<PFFormattedPageContent> section_;
    // What earlier pages show of the designed height, and what is left of it.
    LONG carried_;
    LONG remaining_;
    LONG limit_;
    // No page has room otherwise, so objects that should be kept together are split too.
    bool splitsAll_ = false;
    bool leftObjectsOut_ = false;
    // From before the section's objects, which may change them and be formatted again for a lower limit.
    CountedPtr<FLFormulaVariableSet> variables_;
};

}  // namespace varnock
