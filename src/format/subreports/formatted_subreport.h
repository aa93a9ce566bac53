// Subreports on a page: either laid out in place, or shown as a caption until a reader opens them.
#pragma once

#include "fields/formats/font_colour_format.h"
#include "format/objects/flowing_text.h"
#include "formula/variables/variable_set.h"

namespace varnock {

class DSDataSourceBase;
class PFFormattedPage;
class RDSubreportObject;
class RecordCursor;
struct DSRecordSnapshot;

class PFFormattedSubReportObject : public PFFormattedReportObject {
public:
    static std::unique_ptr<PFFormattedSubReportObject> create(RDSubreportObject& object);

    ErrorNumber format(const FormatArguments& arguments) final;
    bool isLeafObject() const final { return false; }
    bool canDrillDown() const final { return true; }
    ErrorNumber getDrillDownTarget(POINT point, PageRequestContext& target) const final;
    ErrorNumber makeSubreportParameters(const DSReportParameters& run,
                                        DSDataSourceParameters& parameters) const final;
    void recordFormatUse(FormatRegistry& registry) const override;

    const RDSubreportObject& subreportObject() const noexcept;
    // Returns the name that viewers show when they open the subreport by itself.
    const CString& tabText() const noexcept { return tabText_; }

protected:
    explicit PFFormattedSubReportObject(RDSubreportObject& object) noexcept;

    // Formats the subreport. Only called if it is visible.
    virtual ErrorNumber formatSubreport(const FormatArguments& arguments) = 0;
    const RDFontColourInstance& fontColour() const noexcept { return *fontColour_; }

private:
    void keepPlace(const RecordCursor& cursor);
    // Gets a cursor for the record at the subreport's place, with the values that its links had there.
    ErrorNumber returnToPlace(RecordCursor*& cursor) const;
    ErrorNumber describeLinkedValues(CString& text) const;

    CountedPtr<const RDFontColourInstance> fontColour_;
    CString tabText_;
    // The record's values at the subreport's place, if a link passes on one that only the page knows.
    std::shared_ptr<const DSRecordSnapshot> recordValues_;
    // The shared variables that the subreport uses, with their values there, if it is shown on demand.
    CountedPtr<FLFormulaVariableSet> sharedVariables_;
};

// A subreport that is laid out in place. It contains one page of the subreport, which is as high as the room
// for the object.
class PFFormattedInPlaceSubReportObject final : public PFFormattedSubReportObject {
public:
    explicit PFFormattedInPlaceSubReportObject(RDSubreportObject& object) noexcept;
    ~PFFormattedInPlaceSubReportObject() override;

    bool needsNewPage() const override { return needsNewPage_; }
    bool isVisible() const override { return hasContent_ && objectFormat().visible; }
    // Whether the subreport shows nothing and has no border.
    bool isBlank() const override;
    bool mayLeaveSheet() const override { return isWidened_; }
    bool isShownOnPage() const override { return isVisible() && !isSplitAtTop(); }
    bool hasContentOnPage() const override { return page_ != nullptr; }
    void drawContent(CZDrawContext& context, POINT origin) const override;

    // Searches the subreport's objects, which are numbered in reading order, from the number `position` on.
    // Sets `position` to the number of the object that shows the text.
    bool findText(const TextSearch& search, LONG& position) const override;
    // Returns null if nothing of the subreport is on this page, except perhaps its frame.
    const PFFormattedPage* subreportPage() const noexcept { return page_.get(); }
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

private:
    ErrorNumber formatSubreport(const FormatArguments& arguments) override;
    ErrorNumber prepareDataSource(const FormatArguments& arguments, DSDataSourceBase*& source) const;
    ErrorNumber generate(const FormatArguments& arguments, DSDataSourceBase& source,
                         PFPageFormatState& state);
    DWORD countedPages(const FormatArguments& arguments) const;

    std::unique_ptr<PFFormattedPage> page_;
    bool hasContent_ = true;
    bool needsNewPage_ = false;
    // Whether a grid that doesn't fit into the designed width has widened the object.
    bool isWidened_ = false;
};

class PFFormattedOnDemandSubReportObject final : public PFFormattedSubReportObject {
public:
    explicit PFFormattedOnDemandSubReportObject(RDSubreportObject& object) noexcept
        : PFFormattedSubReportObject(object) {}

    bool splitAt(const FormatArguments& arguments) override { return caption_.splitAt(*this, arguments); }
    void updateForPage(FormatEnvironment&) override { caption_.fitFrameToText(*this); }
    void drawContent(CZDrawContext& context, POINT origin) const override {
        caption_.draw(*this, context, origin);
    }

    bool findText(const TextSearch& search, LONG& position) const override {
        return caption_.findText(search, position);
    }
    const FlowingText& caption() const noexcept { return caption_; }
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

private:
    ErrorNumber formatSubreport(const FormatArguments& arguments) override;

    FlowingText caption_;
};

}  // namespace varnock
