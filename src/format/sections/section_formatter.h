// The formatter of one section: how high the section becomes for a record, and what fits on the page.
//
// In the design, each object of a section has a fixed place. But a text may need more lines than its object
// has room for, and the page may end in the middle of the section. The idea is that objects don't push each
// other down. Each object begins at its designed place and grows downwards, and the section becomes high
// enough for the lowest one. If the page has too little room, the section is cut at one height, the limit:
// objects that begin below it are left to the next page. At first, the limit is the end of the page.
//
// For example, a section is designed 1,500 twips high, but the page has only 860 twips left (1,440 twips are
// an inch):
//
//     object       designed place     on this page             on the next page
//     Number           0 to   240     0 to 240
//     Notes          300 to   540     300 to 760: 2 lines      0 to 1,380: 6 lines
//     Discount       700 to   940                              0 to 240
//     Signature    1,200 to 1,440                              500 to 740
//
// 1. Notes has 8 lines of 230 twips. With enough room, it would end at 2,140, and so would the section. The
//    other objects would still be at their designed places, beside Notes.
// 2. Here, Notes doesn't fit, and is divided between two lines (format/objects/flowing_text.h). Discount has
//    no room for its only line and moves to the next page. Its top, 700, becomes the limit.
// 3. Whatever else begins below the new limit must move as well. So the section is formatted again, until no
//    further object moves. Notes begins above the limit, so it may use the page down to its end.
// 4. The next page continues 700 twips below the top of the section (`ResumePoint::carriedHeight`), so all
//    designed places move up by 700. Notes continues with its third line.
//
// Sections and objects with the option to keep them together, which is the default except for cross-tabs and
// OLAP grids, aren't divided, but move to the next page. In the example, this option is off for the section
// and for Notes.
//
// What must always hold:
// - What begins at the top of a page is divided even if it should be kept together. No later page has more
//   room, so the report would otherwise never end.
// - Before objects are formatted again for a new limit, the variables that their formulas have changed are
//   restored. Otherwise, a formula that counts records would count one twice.
// - While pages are only counted, the section gets the same height as on the finished page, although its
//   objects may then be skipped (`PFSectionWorkEntry::mustFormatWhenCounting`).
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
