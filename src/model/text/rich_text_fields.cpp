/*
 * Keeps the placeholders of an edited rich text whole. The caller registers fields with their
 * ranges, and the editing methods look positions up in these ranges to work out where a caret, a
 * deletion or a selection has to end. They leave the text itself to the caller. Ranges that have
 * been emptied are filled in again by a search through the whole document.
 */
#include "model/text/rich_text_fields.h"

#include <algorithm>

#include "fields/definitions/field_definition.h"
#include "model/text/rich_text_document.h"

namespace varnock {

void RichTextFields::add(const CString& name, RDFieldDefinition& field, const RDFontColour& fontColour,
                         const RDFieldFormat& format, const RichTextRange& range) {
    RichTextField& entry = fields_[name];
    entry.field.set(&field);
    entry.fontColour = fontColour;
    entry.format = format;
    entry.range = range;
}

const RichTextField* RichTextFields::lookupField(const CString& name) const {
    const auto found = fields_.find(name);
    // An entry whose field reference is unset counts as missing.
    return found != fields_.end() && found->second.field ? &found->second : nullptr;
}

const RichTextField* RichTextFields::findFieldAt(LONG position) const {
    for (const auto& [name, field] : fields_) {
        // The range begins behind the opening brace. With a range of 11 to 20, positions 11 to 19
        // are inside, while 10 (before the brace) and 20 (behind the placeholder) are outside.
        if (field.range.start <= position && position < field.range.end) return &field;
    }
    return nullptr;
}

std::optional<RichTextRange> RichTextFields::getFieldExtent(const RichTextField& field) {
    if (field.range.empty()) return std::nullopt;
    return RichTextRange{field.range.start - 1, field.range.end};
}

std::optional<RichTextRange> RichTextFields::getDeletedRange(LONG caret, bool forward) const {
    // With a range of 11 to 20, Delete at caret 10 looks up 11 and Backspace at caret 20 looks up
    // 19. Both give 10 to 20.
    const RichTextField* field = findFieldAt(forward ? caret + 1 : caret - 1);
    return field ? getFieldExtent(*field) : std::nullopt;
}

LONG RichTextFields::leavePlaceholder(LONG position, bool forward) const {
    const RichTextField* field = findFieldAt(position);
    if (!field) return position;
    return forward ? field->range.end : field->range.start - 1;
}

RichTextRange RichTextFields::widenSelection(const RichTextRange& selection) const {
    if (const RichTextField* field = findFieldAt(selection.end)) {
        // The extent exists, because findFieldAt() can't find a field with an empty range.
        const RichTextRange extent = *getFieldExtent(*field);
        return {std::min(selection.start, extent.start), extent.end};
    }
    if (const RichTextField* field = findFieldAt(selection.start)) {
        const RichTextRange extent = *getFieldExtent(*field);
        return {extent.start, std::max(selection.end, extent.end)};
    }
    return selection;
}

void RichTextFields::relocate(const RichTextDocument& document) {
    // Joins the paragraphs, each of which ends with one character.
    CString text;
    std::vector<RichTextRange> hidden;
    for (const RichTextParagraph& paragraph : document.paragraphs) {
        for (const RichTextRun& run : paragraph.runs) {
            const LONG start = text.length();
            text += run.text;
            if (run.looks.isHidden) hidden.push_back({start, text.length()});
        }
        text += u'\r';
    }
    for (auto& [name, field] : fields_) {
        if (!field.range.empty() || !field.field) continue;
        const CString placeholder = u"{" + name + field.field->getName() + u"}";
        for (LONG found = text.find(placeholder); found >= 0; found = text.find(placeholder, found + 1)) {
            const RichTextRange nameRange{found + 1, found + 1 + name.length()};
            const bool isHidden = std::ranges::any_of(hidden, [&](const RichTextRange& range) {
                return range.start <= nameRange.start && nameRange.end <= range.end;
            });
            // Typed text may look the same as a placeholder, so a match counts if its name lies
            // within one hidden run.
            if (!isHidden) continue;
            // If "{a1bTotal}" with the name "a1b" is found at 10, the range becomes 11 to 20.
            field.range = {nameRange.start, found + placeholder.length()};
            break;
        }
    }
}

}  // namespace varnock
