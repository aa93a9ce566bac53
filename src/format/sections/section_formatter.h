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
    // The room that is left on the page or column, and the width of the section.
    SIZE room;
    LONG width = 0;
    SheetRow sheets{};
    // Where the section continues; null if it begins here.
    const ResumePoint* continuation = nullptr;
    bool atColumnTop = false;
    // If false, contents that don't fit are cut off, as in page areas, repeated headers and labels.
    bool mayContinue = true;
    // Whether objects must be formatted even while pages are only counted, because a host may have changed
    // the section.
    bool mustFormat = false;
    // Whether `showsAnything` is needed even while pages are counted, because the page is still empty.
    bool mustFindContents = false;
    // Whether the page is empty on purpose.
    bool isEmptyPage = false;
    // The formats of the section's objects that needn't be evaluated again; empty if a host may change them.
    std::span<FieldPlan> plans{};
};

struct SectionResult {
    // Null if nothing of the section fits on this page, or if it is blank.
    std::unique_ptr<PFFormattedPageContent> section;
    // Whether the section shows nothing and takes no room.
    bool isBlank = false;
    // Whether the section shows anything. While pages are counted, this is only reliable if the request asks
    // for it or the section has no room.
    bool showsAnything = true;
    // Whether part of the section doesn't fit. The members below say where it would continue.
    bool isCut = false;
    LONG carriedHeight = 0;
    std::vector<std::shared_ptr<PFFormattedReportObjectState>> objectStates;
};

// The formatter of a single section. Each request needs a new one.
class PFSectionFormatter {
public:
    PFSectionFormatter(RecordCursor& cursor, FormatEnvironment& environment, const SectionRequest& request);

    ErrorNumber formatSection(SectionResult& result);

    // Finds out whether the section would show anything. If it may be suppressed as blank, only its objects
    // count, not its background, lines and boxes. Formats only as many objects as necessary.
    ErrorNumber findContents(bool& showsAnything);

private:
    ErrorNumber formatSlice(SectionResult& result);
    bool hasOwnLook() const noexcept;
    bool isSeen(const PFFormattedReportObject& object) const;
    ErrorNumber findIfSeen(RDReportObject& object, bool& isSeen);
    // Finds out whether any of these objects shows something below the slice. Undoes their changes to
    // variables, because the objects are formatted again there.
    ErrorNumber findLeftOut(const std::vector<RDReportObject*>& below);
    // Formats the objects, and lowers `limit_` until all objects above it can stay; 0 if none can.
    ErrorNumber fillSlice();
    ErrorNumber formatObjects();
    ErrorNumber formatAndAdd(RDReportObject& object, const FormatArguments& arguments);
    ErrorNumber makeObject(RDReportObject& object, const FormatArguments& arguments,
                           std::unique_ptr<PFFormattedReportObject>& formatted);
    // Splits objects that extend beyond the page, and returns the limit above which all others fit.
    LONG cutAtSliceBottom();
    bool passesPage(const PFFormattedReportObject& object) const;
    ErrorNumber finish(SectionResult& result);
    void computeSize(bool isCut);

    FormatArguments argumentsFor(const PFFormattedReportObjectState* state) const;
    // Returns the object's designed top in the slice, including its border.
    LONG designedTop(const RDReportObject& object) const;
    bool isSuppressedIfBlank() const noexcept;
    ErrorNumber keepVariables();
    ErrorNumber restoreVariables();

    RecordCursor& cursor_;
    FormatEnvironment& environment_;
    const SectionRequest& request_;
    std::unique_ptr<PFFormattedPageContent> section_;
    // How much of the designed height is on earlier pages, and how much is left.
    LONG carried_;
    LONG remaining_;
    LONG limit_;
    // Whether even objects that should be kept together are split, because no page has enough room for them.
    bool splitsAll_ = false;
    bool leftObjectsOut_ = false;
    // The variables from before the section's objects were formatted. Objects may change variables, and may
    // be formatted again for a lower limit.
    CountedPtr<FLFormulaVariableSet> variables_;
};

}  // namespace varnock
