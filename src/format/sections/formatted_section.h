// A section as it is printed once on one page, or the slice of it that fits there.
#pragma once

#include <memory>
#include <vector>

#include "format/objects/formatted_object.h"
#include "format/pages/page_drawing_object.h"
#include "model/areas/section_options.h"
#include "platform/memory/reused_memory.h"
#include "records/cursor/read_position.h"

namespace varnock {

class DSDrillDownParameters;
class DSGroupSummaries;
class GroupPath;
class PFFormattedPage;

class PFFormattedPageContent : public ReusedMemory<PFFormattedPageContent, 200> {
public:
    using Objects = std::vector<std::unique_ptr<PFFormattedReportObject>>;

    // Creates the section for the cursor's current record.
    PFFormattedPageContent(RDSection& section, const RecordCursor& cursor,
                           CountedPtr<const RDSectionOptionsInstance> options);
    ~PFFormattedPageContent();
    PFFormattedPageContent(const PFFormattedPageContent&) = delete;
    PFFormattedPageContent& operator=(const PFFormattedPageContent&) = delete;

    RDSection& section() const noexcept { return section_; }
    const RDSectionOptionsInstance& options() const noexcept { return *options_; }
    // Returns null until the section is placed on a page.
    const PFFormattedPage* page() const noexcept { return page_; }
    bool isUnderlay() const noexcept { return options_->underlaySection; }
    bool isPageArea() const noexcept;

    // --- Position and size, in twips from the corner of the page's content.
    POINT position() const noexcept { return position_; }
    SIZE size() const noexcept { return size_; }
    RECT getRect() const noexcept;
    LONG bottom() const noexcept { return position_.y + size_.cy; }
    // Returns how much of the section is on earlier pages.
    LONG sliceOffset() const noexcept { return sliceOffset_; }
    // Returns how much of the section's height this slice covers. `size` may be higher, because objects that
    // begin in the slice may extend below it.
    LONG sliceHeight() const noexcept { return sliceHeight_; }
    bool isContinuation() const noexcept { return sliceOffset_ > 0; }
    bool isContinued() const noexcept { return isContinued_; }
    // Whether this is a group header that is repeated at the top of a page.
    bool isRepeated() const noexcept { return isRepeated_; }
    // Whether the section's formulas have left all its objects empty or hidden. Only true if the objects are
    // formatted even while pages are counted, because the page footer must be the same then.
    bool isBlank() const noexcept { return isBlank_; }

    // --- The record.
    const ReadPosition& readPosition() const noexcept { return readPosition_; }
    // Returns the number of the record in print order; 0 in a report without records.
    DWORD recordNumber() const noexcept;
    bool hasRecord() const noexcept { return hasRecord_; }
    const std::shared_ptr<const DSGroupSummaries>& runningTotals() const noexcept { return runningTotals_; }
    // For a group header with nothing below it, the running totals at the end of its group; otherwise null.
    std::shared_ptr<const DSGroupSummaries> totalsAtGroupEnd;
    // Gets the section's own cursor, which is created at the first request. Fails with notSupported if the
    // data source is deleted.
    ErrorNumber makeRecordCursor(RecordCursor*& cursor) const;
    // Gets the path of the record's group on this level. Returns false if there is none.
    bool getGroupPath(WORD level, GroupPath& path, CString* name = nullptr) const;

    // --- The objects, in drawing order. Lines and boxes belong to the page.
    const Objects& objects() const noexcept { return objects_; }
    // Returns the objects from top to bottom, then from left to right.
    std::vector<const PFFormattedReportObject*> objectsInReadingOrder() const;
    // Returns the topmost object at the point, which is relative to the section's corner, or null.
    const PFFormattedReportObject* hitTest(POINT point) const;
    // Returns the lines and boxes that begin in the section.
    const std::vector<PFPageDrawingObject>& drawings() const noexcept { return drawings_; }

    // `origin` is the position of the corner of the page's content.
    void drawBackground(CZDrawContext& context, POINT origin) const;
    void drawObjects(CZDrawContext& context, POINT origin) const;

    // Whether the section uses the same formats as another one on its page.
    bool sharesFormats(const PFFormattedPageContent& other) const noexcept {
        return hasDesignedFormats_ && other.hasDesignedFormats_ && &section_ == &other.section_ &&
               options_ == other.options_;
    }
    // Registers the formats of the section and its objects. Returns false if some objects were left out.
    bool registerFormats(FormatRegistry& registry) const;
    void registerGroupPath(FormatRegistry& registry) const;
    ErrorNumber writeRecords(FormatRegistry& registry) const;

private:
    friend class PFFormattedPage;
    friend class PFSectionFormatter;
    friend class LinesAndBoxesWalker;

    RDSection& section_;
    CountedPtr<const RDSectionOptionsInstance> options_;
    const PFFormattedPage* page_ = nullptr;
    Objects objects_;
    std::vector<PFPageDrawingObject> drawings_;
    POINT position_;
    SIZE size_;
    // How far borders extend beyond the right edge, for objects that otherwise fit.
    LONG frameRoom_ = 0;
    LONG sliceOffset_ = 0;
    LONG sliceHeight_ = 0;
    // The left edge of the section's column; the section itself may be indented.
    LONG columnLeft_ = 0;
    // One bit for each level on which sections were hidden since the previous visible section.
    std::uint64_t hiddenLevels_ = 0;
    bool isContinued_ = false;
    bool isRepeated_ = false;
    bool isBlank_ = false;
    bool showsAnything_ = true;
    bool isInColumns_ = false;
    // Whether an object extends beyond the section's edges.
    bool needsClip_ = false;
    // Whether objects are cut off at the top. If not, the section isn't clipped there, so that accents above
    // the letters of a first line are visible.
    bool isCutAtTop_ = false;
    bool hasRecord_;
    // Whether all objects are present and use only the formats of their report objects, which don't change
    // while a page is made.
    bool hasDesignedFormats_ = false;
    ReadPosition readPosition_;
    std::shared_ptr<const DSGroupSummaries> runningTotals_;
    mutable CountedPtr<RecordCursor> cursor_;
};

}  // namespace varnock
