// The lines of a text that an object shows on one page. The text is a string, a text object or a caption, and
// may continue on further pages.
#pragma once

#include "format/objects/formatted_object.h"
#include "format/text/text_layout.h"

namespace varnock {

class PFFormattedTextObjectState final : public PFFormattedReportObjectState {
public:
    PFFormattedTextObjectState(const RDReportObject& object, LONG offset, std::size_t line, LONG width,
                               CountedPtr<const ScriptTextLayout> layout);

    // Returns the first line of the next page.
    std::size_t line() const noexcept { return line_; }
    // Returns the same layout as on the previous page. Lays out the text again if the layout has been
    // released.
    ErrorNumber getLayout(const FormatEnvironment& environment,
                          CountedPtr<const ScriptTextLayout>& layout) const;
    LONG width() const noexcept { return width_; }

    bool isBeyond(const PFFormattedReportObjectState& earlier) const override;
    void releaseCaches() override { layout_.reset(); }

private:
    std::size_t line_;
    LONG width_;
    std::shared_ptr<const StyledText> text_;
    CountedPtr<const ScriptTextLayout> layout_;
};

// The text of an object on one page. `owner` is always the object that has this as a member. Its formats and
// designed bounds must be set.
class FlowingText {
public:
    // Lay out the text, or use a given layout, if the owner begins on this page. If it continues here,
    // `resume` is called instead.
    ErrorNumber begin(PFFormattedReportObject& owner, const FormatArguments& arguments, StyledText text,
                      std::size_t maximumLines);
    void begin(PFFormattedReportObject& owner, CountedPtr<const ScriptTextLayout> layout,
               std::size_t maximumLines);
    ErrorNumber resume(PFFormattedReportObject& owner, const FormatArguments& arguments,
                       std::size_t maximumLines);

    // Splits the text between two lines. If only the bottom edge of the border has no room, it takes the last
    // line with it to the next page, unless the object can't grow.
    bool splitAt(PFFormattedReportObject& owner, const FormatArguments& arguments);
    // Narrows the owner's frame to the text if its border is to be tight.
    void fitFrameToText(PFFormattedReportObject& owner) const;
    void draw(const PFFormattedReportObject& owner, CZDrawContext& context, POINT origin) const;

    // Returns null if nothing of the text is on this page, except perhaps its frame.
    const ScriptTextLayout* layout() const noexcept { return layout_.get(); }
    LineRange lines() const noexcept { return lines_; }
    // Returns the distance from the top of the whole text to the first line on this page.
    LONG firstLineTop() const noexcept { return layout_ ? layout_->getHeight({0, lines_.first}) : 0; }
    // Returns the text of all pages.
    CString getText() const { return layout_ ? layout_->text().getText(true) : CString(); }
    // Searches only the lines on this page.
    bool findText(const TextSearch& search, LONG& position) const;

    void registerFonts(FormatRegistry& registry) const;
    // With `withRest`, also writes the lines that follow those shown.
    ErrorNumber writeLines(FormatRegistry& registry, TextRecordFamily family = TextRecordFamily::standard,
                           bool withRest = false) const;

    // Returns the maximum length of a line, which in rotated text is the height of the content.
    static LONG lineLength(const PFFormattedReportObject& owner);

private:
    void fitLines(PFFormattedReportObject& owner, std::size_t firstLine, std::size_t maximumLines);

    CountedPtr<const ScriptTextLayout> layout_;
    LineRange lines_;
    LONG width_ = 0;
};

}  // namespace varnock
