// A report object as it stands on one page for one record.
#pragma once

#include <memory>

#include "fields/formats/object_format.h"
#include "format/objects/format_arguments.h"
#include "format/objects/object_state.h"
#include "model/borders/border.h"

namespace varnock {

class DSDataSourceParameters;
class FormatRegistry;
class PFFormattedPageContent;
class PageRecord;
struct EvaluationContext;
struct FieldPlan;
struct PageRequestContext;

struct TextSearch {
    TextView text;
    bool matchCase = false;
    bool wholeWord = false;
};

struct ObjectFormats {
    CountedPtr<const RDReportObjectFormatInstance> object;
    CountedPtr<const RDAdornmentTypeInstance> border;
    bool hasBorder = false;  // lines, shadow or background
};

// Geometry and formats are taken when it is formatted: by the time it is drawn, the report object has those
// of a later record. It must not outlive the report object.
class PFFormattedReportObject {
public:
    explicit PFFormattedReportObject(RDReportObject& object) noexcept : object_(&object) {}
    virtual ~PFFormattedReportObject();
    PFFormattedReportObject(const PFFormattedReportObject&) = delete;
    PFFormattedReportObject& operator=(const PFFormattedReportObject&) = delete;

    RDReportObject& reportObject() const noexcept { return *object_; }
    // The formatted section that holds it; none for objects outside pages.
    PFFormattedPageContent* getPageContent() const noexcept { return section_; }
    void setPageContent(PFFormattedPageContent* section) noexcept { section_ = section; }
    // On the object's record; none outside pages, and when the data is gone.
    RecordCursor* getRecordCursor() const;

    // --- Formatting. Everything below `format` is asked of formatted objects only.
    // Takes the size that the content needs, even beyond the bottom limit. Kinds that can only be made piece
    // by piece stop at the limit and say where they go on.
    virtual ErrorNumber format(const FormatArguments& arguments) = 0;
    // For its next piece, which takes them before it is formatted.
    virtual void keepFormats(FieldPlan& kept) const;
    virtual void takeFormats(const FieldPlan& kept);
    // Cuts the object at the bottom limit. False when no part of it can stay on this page.
    virtual bool splitAt(const FormatArguments& arguments);
    // Narrows a tight border to the text.
    virtual void updateForPage(FormatEnvironment&) {}
    // What is wider than the page goes on in further objects to its right.
    virtual std::unique_ptr<PFFormattedReportObject> takeNextPiece() { return nullptr; }

    bool canSplit() const noexcept { return !objectFormat().keepTogether; }
    // Not even its beginning has room on this page.
    virtual bool needsNewPage() const { return false; }
    bool isSplitAtTop() const noexcept { return isSplitAtTop_; }
    bool isSplitAtBottom() const noexcept { return isSplitAtBottom_; }
    // Where the next page goes on; the section takes it.
    std::unique_ptr<PFFormattedReportObjectState> takeContinuation() noexcept {
        return std::move(continuation_);
    }

    // --- Geometry, in twips from the corner of the formatted section.
    const RECT& getBounds() const noexcept { return bounds_; }
    POINT getPosition() const noexcept { return {bounds_.left, bounds_.top}; }
    void setPosition(POINT position) noexcept;
    void setSize(SIZE size) noexcept;
    // With border and shadow, but for edges that are open at a page break.
    RECT getBorderRect() const;
    LONG getTopBorderInset() const { return bounds_.top - getBorderRect().top; }
    LONG getBottomBorderInset() const { return getBorderRect().bottom - bounds_.bottom; }
    bool containsPoint(POINT point) const;

    // --- What it shows.
    const RDReportObjectFormatInstance& objectFormat() const noexcept { return *formats_.object; }
    const RDAdornmentTypeInstance& borderFormat() const noexcept { return *formats_.border; }
    virtual bool isVisible() const { return objectFormat().visible; }
    virtual bool isBlank() const { return !isVisible(); }
    // Without values, such as those of records, there is nothing of it to show but its border.
    virtual bool hasValues(const RecordCursor&) const { return true; }
    // Something of it, be it only a border, is on the page.
    bool isSeen(const RecordCursor& cursor) const;
    // Where a viewer allows placeholders, it gets one for the object, as for pictures.
    virtual bool isShownOnPage() const { return false; }
    virtual bool hasContentOnPage() const { return isShownOnPage(); }
    // Subreports and grids hold formatted objects of their own.
    virtual bool isLeafObject() const { return true; }
    virtual bool isGridObject() const { return false; }
    // Its section becomes wide enough for it, onto further sheets if need be.
    virtual bool mayLeaveSheet() const { return isGridObject(); }
    // Moves `position` on to the next occurrence. Positions count letters or, in an object that holds others,
    // those objects.
    virtual bool findText(const TextSearch&, LONG& /*position*/) const { return false; }
    bool showsText(const TextSearch& search) const {
        LONG start = 0;
        return isVisible() && findText(search, start);
    }

    // The border, then the content. `origin` is where the section's corner stands.
    void drawAt(CZDrawContext& context, POINT origin) const;
    virtual void drawContent(CZDrawContext& context, POINT origin) const = 0;

    // --- Links and drilling down (object_links.cpp).
    CString getLinkText() const;
    // Links to files beside the report become whole paths.
    CString getResolvedLinkText() const;
    bool hasHyperlink() const;
    virtual bool canDrillDown() const { return false; }
    // What a viewer asks for to see more of the object at that point of the section; empty for most kinds.
    virtual ErrorNumber getDrillDownTarget(POINT point, PageRequestContext& target) const;
    // The values with which a subreport is run for this record; notSupported for other kinds.
    virtual ErrorNumber makeSubreportParameters(const DSReportParameters& run,
                                                DSDataSourceParameters& parameters) const;

    // --- Page data (object_links.cpp); docs/page-data.md has the records.
    // First pass: the formats that the records will refer to.
    virtual void recordFormatUse(FormatRegistry& registry) const;
    virtual ErrorNumber writePageRecord(FormatRegistry& registry) const = 0;
    // It is visible, or the data is to have it all the same.
    bool isInPageData(const FormatRegistry& registry) const;
    // For a placeholder, in place of `writePageRecord`.
    ErrorNumber writePositionRecord(FormatRegistry& registry) const;
    bool isSelectedForOutput() const;

protected:
    // Those taken from an earlier piece stay.
    ErrorNumber evaluateFormats(RecordCursor& cursor, const EvaluationContext& context);
    // Takes the formats of an earlier record instead of evaluating them.
    void setFormats(const ObjectFormats& formats) noexcept { formats_ = formats; }
    const ObjectFormats& formats() const noexcept { return formats_; }
    // The designed place and size, less what stands on earlier pages. Needs the formats.
    void takeDesignedBounds(const FormatArguments& arguments);
    // For an object that would lose the ends of its lines there.
    void endAtMargin(const FormatArguments& arguments) noexcept;
    // For an object that goes on to the right of `first`: it takes its formats from there.
    void becomePieceOf(const PFFormattedReportObject& first) noexcept;
    void setHeight(LONG height) noexcept { bounds_.bottom = bounds_.top + height; }
    // Without the insets, where the section's corner stands at the origin.
    RECT getContentRect(POINT origin) const;
    // How much of its height stands on earlier pages.
    LONG consumedHeight() const noexcept { return consumed_; }
    void continueWith(std::unique_ptr<PFFormattedReportObjectState> state) noexcept;
    // For an object whose content has room, as `splitAt`: a frame without border has nothing to go on with.
    bool splitFrameAt(const FormatArguments& arguments);
    // For an object that must be cut: the height that it may keep above the limit.
    LONG roomAbove(LONG bottomLimit) const;

    // Pieces of page records: what they begin with, the two link texts, and the record of the link formulas.
    void writeCommonRecordPart(PageRecord& record, const FormatRegistry& registry, POINT offset = {}) const;
    void writeLinkTexts(PageRecord& record) const;
    void saveLinkRecord(PageRecord& record) const;

private:
    friend class FlowingText;

    void drawBorder(CZDrawContext& context, POINT origin) const;

    RDReportObject* object_;
    PFFormattedPageContent* section_ = nullptr;
    ObjectFormats formats_;
    std::unique_ptr<PFFormattedReportObjectState> continuation_;
    RECT bounds_;
    LONG consumed_ = 0;
    bool isSplitAtTop_ = false;
    bool isSplitAtBottom_ = false;
};

}  // namespace varnock
