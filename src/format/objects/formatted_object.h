// A report object as it is printed on one page for one record.
#pragma once

#include <cassert>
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

// A report object on a page. `format` copies position, size and formats from the report object, which may
// already have those of a later record when the page is drawn. Must not outlive the report object.
class PFFormattedReportObject {
public:
    explicit PFFormattedReportObject(RDReportObject& object) noexcept : object_(&object) {}
    virtual ~PFFormattedReportObject();
    PFFormattedReportObject(const PFFormattedReportObject&) = delete;
    PFFormattedReportObject& operator=(const PFFormattedReportObject&) = delete;

    RDReportObject& reportObject() const noexcept { return *object_; }
    // Returns the formatted section that contains the object; null for objects outside pages.
    PFFormattedPageContent* getPageContent() const noexcept { return section_; }
    void setPageContent(PFFormattedPageContent* section) noexcept { section_ = section; }
    // Returns a cursor on the object's record; null outside pages, or if the data source is deleted.
    RecordCursor* getRecordCursor() const;

    // --- Formatting. All functions below `format` require a formatted object.
    // Formats the object in the size that its content needs, even beyond the bottom limit. Kinds that can
    // only be made piece by piece stop at the limit and store where they continue.
    virtual ErrorNumber format(const FormatArguments& arguments) = 0;
    // Copy the formats to the object's next piece, before that is formatted.
    virtual void keepFormats(FieldPlan& kept) const;
    virtual void takeFormats(const FieldPlan& kept);
    // Cuts the object at the bottom limit. Returns false if no part of it can stay on this page.
    virtual bool splitAt(const FormatArguments& arguments);
    // Narrows a tight border to the text. Not needed for counting pages.
    virtual void updateForPage(FormatEnvironment&) {}
    // Returns a further object to the right with the part that is wider than the page, or null.
    virtual std::unique_ptr<PFFormattedReportObject> takeNextPiece() { return nullptr; }

    bool canSplit() const noexcept { return !objectFormat().keepTogether; }
    // Whether not even the beginning of the object fits on this page.
    virtual bool needsNewPage() const { return false; }
    bool isSplitAtTop() const noexcept { return isSplitAtTop_; }
    bool isSplitAtBottom() const noexcept { return isSplitAtBottom_; }
    // Hands over the state with which the next page continues the object.
    std::unique_ptr<PFFormattedReportObjectState> takeContinuation() noexcept {
        return std::move(continuation_);
    }

    // --- Geometry, in twips from the corner of the formatted section.
    const RECT& getBounds() const noexcept { return bounds_; }
    POINT getPosition() const noexcept { return {bounds_.left, bounds_.top}; }
    void setPosition(POINT position) noexcept;
    void setSize(SIZE size) noexcept;
    // Returns the bounds with border and shadow, except at edges that are open at a page break.
    RECT getBorderRect() const;
    LONG getTopBorderInset() const { return bounds_.top - getBorderRect().top; }
    LONG getBottomBorderInset() const { return getBorderRect().bottom - bounds_.bottom; }
    bool containsPoint(POINT point) const;

    // --- Contents.
    const RDReportObjectFormatInstance& objectFormat() const noexcept {
        assert(formats_.object);
        return *formats_.object;
    }
    const RDAdornmentTypeInstance& borderFormat() const noexcept {
        assert(formats_.border);
        return *formats_.border;
    }
    virtual bool isVisible() const { return objectFormat().visible; }
    virtual bool isBlank() const { return !isVisible(); }
    // Whether there are values to show, such as those of records. Without values, only the border is visible.
    virtual bool hasValues(const RecordCursor&) const { return true; }
    // Whether anything of the object is visible on the page, even if only a border.
    bool isSeen(const RecordCursor& cursor) const;
    // Whether this is a visible object of a kind that page data may replace by a placeholder, such as a
    // picture.
    virtual bool isShownOnPage() const { return false; }
    virtual bool hasContentOnPage() const { return isShownOnPage(); }
    // False for subreports and grids, which contain formatted objects.
    virtual bool isLeafObject() const { return true; }
    virtual bool isGridObject() const { return false; }
    // Whether the section becomes wide enough for the object, even if this takes further sheets of paper.
    virtual bool mayLeaveSheet() const { return isGridObject(); }
    // Moves `position` to the next match. Positions are characters or, in an object that contains others, the
    // numbers of these objects.
    virtual bool findText(const TextSearch&, LONG& /*position*/) const { return false; }
    bool showsText(const TextSearch& search) const {
        LONG start = 0;
        return isVisible() && findText(search, start);
    }

    // Draws the border, then the content. `origin` is the position of the section's corner.
    void drawAt(CZDrawContext& context, POINT origin) const;
    virtual void drawContent(CZDrawContext& context, POINT origin) const = 0;

    // --- Links and drilling down (object_links.cpp).
    CString getLinkText() const;
    // Returns the hyperlink. A file name relative to the report becomes a full path.
    CString getResolvedLinkText() const;
    bool hasHyperlink() const;
    virtual bool canDrillDown() const { return false; }
    // Describes what a viewer must request to show more about the object at this point of the section. Empty
    // for most kinds.
    virtual ErrorNumber getDrillDownTarget(POINT point, PageRequestContext& target) const;
    // Gets the parameters for running a subreport for this record. Fails with notSupported for other kinds.
    virtual ErrorNumber makeSubreportParameters(const DSReportParameters& run,
                                                DSDataSourceParameters& parameters) const;

    // --- Page data (object_links.cpp); docs/page-data.md describes the records.
    // First pass: registers the formats to which the records will refer.
    virtual void recordFormatUse(FormatRegistry& registry) const;
    virtual ErrorNumber writePageRecord(FormatRegistry& registry) const = 0;
    // Whether the object is visible, or the options ask for it nevertheless.
    bool isInPageData(const FormatRegistry& registry) const;
    // Writes a placeholder instead of the object's record.
    ErrorNumber writePositionRecord(FormatRegistry& registry) const;
    bool isSelectedForOutput() const;

protected:
    // Evaluates the formats, unless an earlier piece has provided them.
    ErrorNumber evaluateFormats(RecordCursor& cursor, const EvaluationContext& context);
    // Sets the formats of an earlier record, so that they needn't be evaluated.
    void setFormats(const ObjectFormats& formats) noexcept { formats_ = formats; }
    const ObjectFormats& formats() const noexcept { return formats_; }
    // Sets the designed position and size, without the part on earlier pages. Call `evaluateFormats` first.
    void setDesignedBounds(const FormatArguments& arguments);
    // Ends the object at the page's right margin, so that the ends of its lines aren't cut off there.
    void endAtMargin(const FormatArguments& arguments) noexcept;
    // Makes this object continue `first` to the right, with the same formats.
    void becomePieceOf(const PFFormattedReportObject& first) noexcept;
    void setHeight(LONG height) noexcept { bounds_.bottom = bounds_.top + height; }
    // Returns the bounds without the insets, where `origin` is the position of the section's corner.
    RECT getContentRect(POINT origin) const;
    // Returns how much of the object's height is on earlier pages.
    LONG consumedHeight() const noexcept { return consumed_; }
    void continueWith(std::unique_ptr<PFFormattedReportObjectState> state) noexcept;
    // Like `splitAt`, for an object whose content fits. A frame without a border doesn't continue on the next
    // page.
    bool splitFrameAt(const FormatArguments& arguments);
    // Returns the height that the object can keep above the limit if it must be split.
    LONG roomAbove(LONG bottomLimit) const;

    // Write parts of page records: the beginning, the two link texts, and the record of the link formulas.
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
