#include "kit/services.h"

#include <span>

namespace varnock::kit {

void appendShown(std::u16string& text, const ExportFormattedValue& value) {
    for (const ExportText part : {value.leadingFixed, value.leadingFloating, value.text,
                                  value.trailingFloating, value.trailingFixed}) {
        if (part) text += part;
    }
}

void appendRuns(std::u16string& text, const ExportTextRecord& record) {
    for (const ExportParagraphRecord* paragraph : std::span(record.paragraphs, record.paragraphCount)) {
        for (const ExportTextElementRecord* element :
             std::span(paragraph->elements, paragraph->elementCount)) {
            if (!element->isField) text += static_cast<const ExportTextRunRecord*>(element->element)->text;
        }
    }
}

}  // namespace varnock::kit
