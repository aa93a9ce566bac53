#include "format/objects/flowing_text.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/objects/report_object.h"

namespace varnock {

namespace {

ErrorNumber layOutForPrinter(std::shared_ptr<const StyledText> text, const FormatEnvironment& environment,
                             LONG width, CountedPtr<const ScriptTextLayout>& layout) {
    CZDrawContext* const context = environment.measuringContext();
    return context ? ScriptTextLayout::create(std::move(text), *context, width, layout)
                   : setError(errors::notSupported);
}

bool hasTurnedText(const PFFormattedReportObject& object) {
    return object.objectFormat().rotation != 0;
}

LONG verticalInsets(const PFFormattedReportObject& object) {
    const RECT& insets = object.reportObject().insets();
    return insets.top + insets.bottom;
}

}  // namespace

PFFormattedTextObjectState::PFFormattedTextObjectState(const RDReportObject& object, LONG offset,
                                                       std::size_t line, LONG width,
                                                       CountedPtr<const ScriptTextLayout> layout)
    : PFFormattedReportObjectState(object, offset),
      line_(line),
      width_(width),
      text_(layout->sharedText()),
      layout_(std::move(layout)) {}

ErrorNumber PFFormattedTextObjectState::getLayout(const FormatEnvironment& environment,
                                                  CountedPtr<const ScriptTextLayout>& layout) const {
    layout = layout_;
    return layout ? errors::none : layOutForPrinter(text_, environment, width_, layout);
}

bool PFFormattedTextObjectState::isBeyond(const PFFormattedReportObjectState& earlier) const {
    const auto* text = dynamic_cast<const PFFormattedTextObjectState*>(&earlier);
    return text && line_ > text->line_;
}

LONG FlowingText::lineLength(const PFFormattedReportObject& owner) {
    const RECT content = owner.getContentRect({});
    return hasTurnedText(owner) ? content.height() : content.width();
}

ErrorNumber FlowingText::begin(PFFormattedReportObject& owner, const FormatArguments& arguments,
                               StyledText text, std::size_t maximumLines) {
    CountedPtr<const ScriptTextLayout> layout;
    if (ErrorNumber error =
            layOutForPrinter(std::move(text).share(), arguments.environment, lineLength(owner), layout))
        return error;
    begin(owner, std::move(layout), maximumLines);
    return errors::none;
}

void FlowingText::begin(PFFormattedReportObject& owner, CountedPtr<const ScriptTextLayout> layout,
                        std::size_t maximumLines) {
    layout_ = std::move(layout);
    width_ = lineLength(owner);
    fitLines(owner, 0, maximumLines);
}

ErrorNumber FlowingText::resume(PFFormattedReportObject& owner, const FormatArguments& arguments,
                                std::size_t maximumLines) {
    const auto* state = dynamic_cast<const PFFormattedTextObjectState*>(arguments.state);
    if (!state) return errors::none;
    if (ErrorNumber error = state->getLayout(arguments.environment, layout_)) return error;
    width_ = state->width();
    fitLines(owner, state->line(), maximumLines);
    return errors::none;
}

void FlowingText::fitLines(PFFormattedReportObject& owner, std::size_t firstLine, std::size_t maximumLines) {
    lines_ = layout_->linesFrom(firstLine, maximumLines);
    if (owner.objectFormat().canGrow && !hasTurnedText(owner)) {
        owner.setHeight(layout_->getHeight(lines_) + verticalInsets(owner));
    } else {
        const RECT content = owner.getContentRect({});
        lines_ = layout_->fitIntoBox(lines_, hasTurnedText(owner) ? content.width() : content.height());
    }
}

bool FlowingText::splitAt(PFFormattedReportObject& owner, const FormatArguments& arguments) {
    if (!layout_) return owner.PFFormattedReportObject::splitAt(arguments);
    // Rotated text can't continue on another page: the section cuts it off.
    if (hasTurnedText(owner)) return true;

    const bool grows = owner.objectFormat().canGrow;
    const LONG room = owner.roomAbove(arguments.bottomLimit);
    LineRange kept = layout_->fitWholeLines(lines_, room - verticalInsets(owner));
    if (kept.count == lines_.count) {
        if (!grows) return owner.splitFrameAt(arguments);
        // Only the bottom edge of the border doesn't fit, so the last line moves to the next page with it.
        if (kept.count > 0) --kept.count;
    }
    if (kept.count == 0) {
        if (!arguments.atColumnTop || owner.getBorderRect().top > 0 || room <= 0) return false;
        kept.count = std::min<std::size_t>(lines_.count, 1);
    }

    const LONG used = layout_->getHeight(kept);
    owner.setHeight(std::min(used + verticalInsets(owner), room));
    if (kept.count < lines_.count) {
        const LONG consumed = std::min(owner.consumedHeight() + used, maxLength);
        owner.continueWith(std::make_unique<PFFormattedTextObjectState>(owner.reportObject(), consumed,
                                                                        kept.end(), width_, layout_));
    }
    lines_ = kept;
    return true;
}

void FlowingText::fitFrameToText(PFFormattedReportObject& owner) const {
    if (!layout_ || !owner.borderFormat().tightHorizontal || hasTurnedText(owner) ||
        owner.objectFormat().horAlignment == QVAlignment::justified) {
        return;
    }
    const RECT text = layout_->getBounds(lines_, owner.getContentRect({}), 0);
    const RECT& insets = owner.reportObject().insets();
    owner.bounds_.left = text.left - insets.left;
    owner.bounds_.right = text.right + insets.right;
}

void FlowingText::draw(const PFFormattedReportObject& owner, CZDrawContext& context, POINT origin) const {
    if (layout_) layout_->draw(lines_, context, owner.getContentRect(origin), owner.objectFormat().rotation);
}

bool FlowingText::findText(const TextSearch& search, LONG& position) const {
    std::u16string shown;
    for (std::size_t index = lines_.first; index < lines_.end(); ++index) {
        const ScriptTextLayout::Line& line = layout_->lines()[index];
        shown += line.text;
        if (line.endsParagraph) shown += u'\n';
    }
    return findShownText(shown, search.text, position, search.matchCase, search.wholeWord);
}

void FlowingText::registerFonts(FormatRegistry& registry) const {
    if (layout_) layout_->registerFonts(registry);
}

ErrorNumber FlowingText::writeLines(FormatRegistry& registry, TextRecordFamily family, bool withRest) const {
    if (!layout_) return errors::none;
    return layout_->writeRecords(withRest ? layout_->linesFrom(lines_.first, 0) : lines_, registry, family);
}

}  // namespace varnock
