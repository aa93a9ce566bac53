// The lines that an object shows of a text that may run over pages: a string, a text object or a caption.
#pragma once

#include "format/objects/formatted_object.h"
#include "format/text/text_layout.h"

namespace varnock {

class PFFormattedTextObjectState final : public PFFormattedReportObjectState {
public:
    PFFormattedTextObjectState(const RDReportObject& object, LONG offset, std::size_t line, LONG width,
                               CountedPtr<const ScriptTextLayout> layout);

    // The first of the next page.
    std::size_t line() const noexcept { return line_; }
    // The same lines as on the page before; laid out again when they have been let go of.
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

// Every operation takes the object that has this as a member, with its formats and designed bounds set.
class FlowingText {
public:
    // For an owner that begins on this page; one that goes on calls `resume`.
    ErrorNumber begin(PFFormattedReportObject& owner, const FormatArguments& arguments, StyledText text,
                      std::size_t maximumLines);
    void begin(PFFormattedReportObject& owner, CountedPtr<const ScriptTextLayout> layout,
               std::size_t maximumLines);
    ErrorNumber resume(PFFormattedReportObject& owner, const FormatArguments& arguments,
                       std::size_t maximumLines);

    // Between two lines. Where all lines fit, the frame goes on alone, or with the last line where the object
    // can grow.
    bool splitAt(PFFormattedReportObject& owner, const FormatArguments& arguments);
    // Where the owner's border is to be tight.
    void fitFrameToText(PFFormattedReportObject& owner) const;
    void draw(const PFFormattedReportObject& owner, CZDrawContext& context, POINT origin) const;

    // None when only the frame stands on this page.
    const ScriptTextLayout* layout() const noexcept { return layout_.get(); }
    LineRange lines() const noexcept { return lines_; }
    // From the top of the text to the first line of this page.
    LONG firstLineTop() const noexcept { return layout_ ? layout_->getHeight({0, lines_.first}) : 0; }
    // Of all pages.
    CString getText() const { return layout_ ? layout_->text().getText(true) : CString(); }
    // In the lines of this page.
    bool findText(const TextSearch& search, LONG& position) const;

    void registerFonts(FormatRegistry& registry) const;
    // `withRest`: those as well that follow the lines shown.
    ErrorNumber writeLines(FormatRegistry& registry, TextRecordFamily family = TextRecordFamily::usual,
                           bool withRest = false) const;

    // How long a line may be, also in turned text.
    static LONG lineLength(const PFFormattedReportObject& owner);

private:
    void fitLines(PFFormattedReportObject& owner, std::size_t firstLine, std::size_t maximumLines);

    CountedPtr<const ScriptTextLayout> layout_;
    LineRange lines_;
    LONG width_ = 0;
};

}  // namespace varnock
