// Fields that stand in a rich text as placeholders: a brace, the placeholder's name as hidden text, the
// field's name for people, and the closing brace. Whoever edits the text meets each as one piece that can't
// be divided. Positions count the characters of the text, hidden ones too.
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
    RichTextRange range;  // behind the opening brace
};

class RichTextFields {
public:
    // By the placeholders' names. One that is there already is replaced.
    void add(const CString& name, RDFieldDefinition& field, const RDFontColour& fontColour,
             const RDFieldFormat& format, const RichTextRange& range);
    const RichTextField* lookupField(const CString& name) const;
    const RichTextField* findFieldAt(LONG position) const;
    // With both braces; none for a placeholder that isn't in the text.
    static std::optional<RichTextRange> getFieldExtent(const RichTextField& field);

    // --- What keys and mouse select. A selection's ends are in order; `anchor` is the end that stays.
    // What Delete and Backspace take away beside a caret; none where no placeholder is.
    std::optional<RichTextRange> getDeletedRange(LONG caret, bool forward) const;
    // Where a caret, or the moving end of a selection, comes to stand when it was moved into a placeholder.
    LONG leavePlaceholder(LONG position, bool forward) const;
    RichTextRange widenSelection(const RichTextRange& selection) const;
    // After text was dragged: placeholders that lost their place are looked for.
    void relocate(const RichTextDocument& document);

private:
    std::map<CString, RichTextField> fields_;
};

}  // namespace varnock
