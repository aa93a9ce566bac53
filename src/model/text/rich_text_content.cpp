#include "model/text/rich_text_content.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "model/text/rich_text_document.h"
#include "model/text/rich_text_fields.h"
#include "model/text/text_content.h"

namespace varnock {

namespace {

class RichTextFiller {
public:
    RichTextFiller(RDReportDefinition& report, const RichTextFields* fields)
        : report_(report), fields_(fields) {}

    ErrorNumber fill(RDParagraph& paragraph, const RichTextParagraph& source) {
        paragraph.format = source.format;
        hasBraceAhead_ = true;
        for (std::size_t i = 0; i < source.runs.size(); ++i) {
            const RichTextRun& run = source.runs[i];
            const TextView text = run.text.view().substr(std::exchange(skipped_, 0));
            std::size_t end = i + 2;
            if (!text.ends_with(u'{') || !findPlaceholderEnd(source, end)) {
                if (ErrorNumber error = addText(paragraph, text, run.looks)) return error;
                continue;
            }
            if (text.size() > 1) {
                if (ErrorNumber error = addText(paragraph, text.substr(0, text.size() - 1), run.looks))
                    return error;
            }
            const RichTextField* field = fields_ ? fields_->lookupField(source.runs[i + 1].text) : nullptr;
            if (!field) return setError(errors::notSupported);
            paragraph.addElement(
                std::make_unique<RDFieldElement>(field->field.get(), field->fontColour, field->format));
            // Continues with the rest of the run that contains the closing brace, which is text.
            i = end - 1;
        }
        return errors::none;
    }

private:
    // Finds the end of a placeholder (rich_text_fields.h). `run` is the run after the hidden name, and
    // becomes the one with the closing brace. Returns false if this isn't a placeholder.
    bool findPlaceholderEnd(const RichTextParagraph& source, std::size_t& run) {
        if (!hasBraceAhead_ || run >= source.runs.size() || !source.runs[run - 1].looks.isHidden)
            return false;
        for (; run < source.runs.size(); ++run) {
            const LONG brace = source.runs[run].text.find(u'}');
            if (brace < 0) continue;
            skipped_ = static_cast<std::size_t>(brace) + 1;
            return true;
        }
        hasBraceAhead_ = false;
        return false;
    }

    ErrorNumber addText(RDParagraph& paragraph, TextView text, const RichTextLooks& looks) {
        if (looks.isHidden) return errors::none;
        if (!font_ || looks.font != description_) {
            description_ = looks.font;
            font_ = report_.getFontCache()->getFontForDescription(description_);
        }
        if (!font_) return setError(errors::resourcesExhausted);
        paragraph.addElement(std::make_unique<RDTextElement>(text, font_.get(), looks.colour));
        return errors::none;
    }

    RDReportDefinition& report_;
    const RichTextFields* fields_;
    std::size_t skipped_ = 0;
    // Whether the paragraph may have another closing brace. False once a search has failed, so that it isn't
    // repeated.
    bool hasBraceAhead_ = true;
    FontDescription description_;
    LogicalFontPtr font_;
};

}  // namespace

ErrorNumber interpretRichText(RDTextContent& target, TextView text, RDReportDefinition& report,
                              const RichTextFields* fields) {
    return guarded([&]() -> ErrorNumber {
        RichTextDocument document;
        if (ErrorNumber error = document.read(text)) return error;
        target.removeAll();
        RichTextFiller filler(report, fields);
        for (const RichTextParagraph& source : document.paragraphs) {
            auto paragraph = std::make_unique<RDParagraph>(&report);
            if (ErrorNumber error = filler.fill(*paragraph, source)) return error;
            // Leaves out a paragraph that is completely hidden.
            if (!paragraph->elements().empty()) target.appendParagraph(std::move(paragraph));
        }
        return errors::none;
    });
}

}  // namespace varnock
