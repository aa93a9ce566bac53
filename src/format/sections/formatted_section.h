// One printing of a section on one page, or the slice of it that the page has room for.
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

    // For the cursor's current record.
    PFFormattedPageContent(RDSection& section, const RecordCursor& cursor,
                           CountedPtr<const RDSectionOptionsInstance> options);
    ~PFFormattedPageContent();
    PFFormattedPageContent(const PFFormattedPageContent&) = delete;
    PFFormattedPageContent& operator=(const PFFormattedPageContent&) = delete;

    RDSection& section() const noexcept { return section_; }
    const RDSectionOptionsInstance& options() const noexcept { return *options_; }
    // None until it is placed.
    const PFFormattedPage* page() const noexcept { return page_; }
    bool isUnderlay() const noexcept { return options_->underlaySection; }
    bool isPageArea() const noexcept;

    // --- Where it stands, in twips from the corner of the page's content.
    POINT position() const noexcept { return position_; }
    SIZE size() const noexcept { return size_; }
    RECT getRect() const noexcept;
    LONG bottom() const noexcept { return position_.y + size_.cy; }
    // How much of the section stands on earlier pages.
    LONG sliceOffset() const noexcept { return sliceOffset_; }
    // How much of it stands here. Objects that begin above the end of this slice may reach below it, and then
    // the section does so, too.
    LONG sliceHeight() const noexcept { return sliceHeight_; }
    bool isContinuation() const noexcept { return sliceOffset_ > 0; }
    bool isContinued() const noexcept { return isContinued_; }
    // A group header that is shown again at the top of a page.
    bool isRepeated() const noexcept { return isRepeated_; }

    // --- Its record.
    const ReadPosition& readPosition() const noexcept { return readPosition_; }
    // In print order; 0 in a report without records.
    DWORD recordNumber() const noexcept;
    bool hasRecord() const noexcept { return hasRecord_; }
    const std::shared_ptr<const DSGroupSummaries>& runningTotals() const noexcept { return runningTotals_; }
    // Made at the first request, and the section's own. notSupported when the page's data is gone.
    ErrorNumber makeRecordCursor(RecordCursor*& cursor) const;
    // Of the record's group on that level; false when there is none.
    bool getGroupPath(WORD level, GroupPath& path, CString* name = nullptr) const;

    // --- Its objects, in the order in which they are drawn; lines and boxes are the page's.
    const Objects& objects() const noexcept { return objects_; }
    // From top to bottom, then from left to right.
    std::vector<const PFFormattedReportObject*> objectsInReadingOrder() const;
    // The topmost one at a point that counts from the section's corner.
    const PFFormattedReportObject* hitTest(POINT point) const;
    // The lines and boxes that begin in it.
    const std::vector<PFPageDrawingObject>& drawings() const noexcept { return drawings_; }

    // `origin` is where the corner of the page's content stands.
    void drawBackground(CZDrawContext& context, POINT origin) const;
    void drawObjects(CZDrawContext& context, POINT origin) const;

    // Whether it uses the same formats as another one on its page.
    bool sharesFormats(const PFFormattedPageContent& other) const noexcept {
        return hasUsualFormats_ && other.hasUsualFormats_ && &section_ == &other.section_ &&
               options_ == other.options_;
    }
    // False when some of its objects are left out.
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
    // How far the frames of objects that fit stand out at the right.
    LONG frameRoom_ = 0;
    LONG sliceOffset_ = 0;
    LONG sliceHeight_ = 0;
    // Where its column begins; the section itself may be indented.
    LONG columnLeft_ = 0;
    // One bit for each level on which a section was hidden since the last one that is shown.
    std::uint64_t hiddenLevels_ = 0;
    bool isContinued_ = false;
    bool isRepeated_ = false;
    bool showsAnything_ = true;
    bool isInColumns_ = false;
    // Some object reaches beyond its edges.
    bool needsClip_ = false;
    // Otherwise only marks stand out there, above the letters of a first line.
    bool isCutAtTop_ = false;
    bool hasRecord_;
    // All its objects are there, and use the formats of their report objects and nothing else. Those don't
    // change while a page is made.
    bool hasUsualFormats_ = false;
    ReadPosition readPosition_;
    std::shared_ptr<const DSGroupSummaries> runningTotals_;
    mutable CountedPtr<RecordCursor> cursor_;
};

}  // namespace varnock
