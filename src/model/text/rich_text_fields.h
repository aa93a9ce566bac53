// The fields of a rich text that a user edits. Each is a placeholder in the text: an opening brace, the
// placeholder's name as hidden text, the field's visible name, and a closing brace. The user can't divide a
// placeholder. Positions count all characters of the text, including the hidden ones.
#pragma once

#include <map>
#include <optional>

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "foundation/errors/error_number.h"

namespace varnock {

struct RichTextDocument;

struct RichTextRange {
    LONG start = 0;
    LONG end = 0;

    bool empty() const noexcept { return start == end; }
    friend bool operator==(const RichTextRange&, const RichTextRange&) = default;
};

struct RichTextField {
    FieldReference field;
    RDFontColour fontColour;
    RDFieldFormat format;
    RichTextRange range;  // without the opening brace
};

class RichTextFields {
public:
    // Adds a field under the name of its placeholder. Replaces an earlier field of that name.
    void add(const CString& name, RDFieldDefinition& field, const RDFontColour& fontColour,
             const RDFieldFormat& format, const RichTextRange& range);
    const RichTextField* lookupField(const CString& name) const;
    const RichTextField* findFieldAt(LONG position) const;
    // Returns the range of the placeholder with both braces, or none if the text doesn't contain it.
    static std::optional<RichTextRange> getFieldExtent(const RichTextField& field);

    // --- Editing. A selection's start is never behind its end.
    // Returns the placeholder that Delete (`forward`) or Backspace removes at the caret, or none.
    std::optional<RichTextRange> getDeletedRange(LONG caret, bool forward) const;
    // Moves a position out of a placeholder: behind it if `forward`, otherwise before it. Other positions
    // don't change. Used when a caret or the end of a selection moves.
    LONG leavePlaceholder(LONG position, bool forward) const;
    RichTextRange widenSelection(const RichTextRange& selection) const;
    // Finds the placeholders whose range was lost because text was dragged.
    void relocate(const RichTextDocument& document);

private:
    std::map<CString, RichTextField> fields_;
};

}  // namespace varnock
