// Turns values into display text, and measures and draws that text.
#pragma once

#include "fields/formats/format_types.h"
#include "fields/value_types.h"
#include "fields/values/formatted_parts.h"
#include "fields/values/line_layout.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class DSFieldDataValue;
class RDFieldDefinition;
class RDFieldFormatInstance;
class RDFontColourInstance;
class RDNumericFieldFormatInstance;
class RDReportObjectFormatInstance;

namespace valueTextFlag {
inline constexpr DWORD allDecimals = 1;      // numbers and currency show as many decimals as they need
inline constexpr DWORD defaultDateForm = 2;  // dates are in their default format, not the short numeric one
}  // namespace valueTextFlag

// Converts a value to text in the default format of its type. `value` has the type's stored layout; null
// gives an empty text. Returns false, and changes nothing, if there is no text for the value.
bool formatValueToText(ValueType type, const void* value, CString& text, DWORD flags = 0);

// The box for a value. Lengths are in twips.
struct ValueBox {
    CZDrawContext* context = nullptr;  // needed to break texts into lines
    const RDFontColourInstance* fontColour = nullptr;
    QVAlignment alignment = QVAlignment::standard;
    bool canGrow = false;
    LONG pageRoom = 0;  // the height that is left on the page
    // The size of the box. Formatting changes the height if a value that can grow needs more, or if a text is
    // divided between pages.
    SIZE size;
    bool showCurrencySymbol = true;
};

// The properties of a field object that the formatter needs.
struct FormattedFieldObject {
    const RDFieldDefinition* field = nullptr;
    DSFieldDataValue* value = nullptr;
    // The formats for the current record.
    const RDFieldFormatInstance* format = nullptr;
    const RDReportObjectFormatInstance* objectFormat = nullptr;
    // Whether a formula has set the display string, which is then shown instead of the value.
    bool showsDisplayString = false;
};

// Formats one value at a time. Reusing a formatter saves memory allocations.
class ValueFormatter {
public:
    ValueFormatter();
    ~ValueFormatter();
    ValueFormatter(const ValueFormatter&) = delete;
    ValueFormatter& operator=(const ValueFormatter&) = delete;

    ErrorNumber formatValue(ValueType type, DSFieldDataValue& value, const RDFieldFormatInstance& format,
                            ValueBox& box);
    // `value` has the type's stored layout; null gives an empty text.
    ErrorNumber formatStoredValue(ValueType type, const void* value, const RDFieldFormatInstance& format,
                                  ValueBox& box);
    ErrorNumber formatSimple(ValueType type, DSFieldDataValue& value, const RDFieldFormatInstance& format);
    // Formats a field inside a text object, as a single text without lines.
    ErrorNumber formatForFieldElement(CZDrawContext* context, const RDFieldDefinition& field,
                                      DSFieldDataValue& value, const RDFieldFormatInstance& format,
                                      bool showCurrencySymbol);
    // Takes the alignment and growth from the object's format, not from `box`.
    ErrorNumber formatForFieldObject(const FormattedFieldObject& object, ValueBox& box);
    // Formats a value of typical length, which shows how wide new fields of the type must be.
    ErrorNumber formatSampleValue(ValueType type, DWORD valueLength, ValueBox& box);

    CString getFormattedText() const;
    // Returns the text with the symbols that this value doesn't show but leaves room for.
    CString getTextWithRoom() const;
    CString getFirstLineText();
    QVAlignment alignment() const noexcept { return alignment_; }
    const FormattedParts& parts() const noexcept { return parts_; }
    const std::vector<FormattedTextLine>& lines() const noexcept { return layout_.lines; }
    void removeLinesFrom(std::size_t index);
    void reset();
    // Allows this value to be clipped. The next value resets this.
    void allowClipping() noexcept { allowClipping_ = true; }
    // Searches from `position`, which moves to the match.
    bool findText(TextView text, LONG& position, bool matchCase, bool wholeWord) const;

    // Whether the text continues on the next page. To lay out the rest, format the same value again: it
    // continues at `continuation`. The formatter updates its `startOffset`, but the caller must update its
    // `linesBefore` and `heightBefore`.
    bool textContinues() const noexcept { return layout_.continues; }
    TextContinuation continuation;

    LONG getTextWidth(CZDrawContext& context) const;
    // Gets the part of the box that the value covers. Returns false if the font isn't available.
    bool getTextBounds(const RECT& box, RECT& bounds, bool fitWidth, bool fitHeight, CZDrawContext& context,
                       WORD rotation) const;
    void draw(CZDrawContext& context, const RECT& box, RECT& bounds) const;

    // A value that can be drawn as one text: its pieces, and the position in the box at which the text begins
    // or, with `endsAtAnchor`, ends.
    struct OneText {
        TextView pieces[3];
        LONG anchor = 0;
        bool endsAtAnchor = false;
    };
    // Returns false if the value can't be drawn as one text, for instance because it is rotated, has lines or
    // fixed symbols, or doesn't fit.
    bool getOneText(CZDrawContext& context, LONG boxWidth, OneText& one) const;

private:
    class Drawing;

    // Formats numbers as `number` says, which may differ from the field's format.
    ErrorNumber formatWith(ValueType type, const void* value, const RDFieldFormatInstance& format,
                           const RDNumericFieldFormatInstance* number, ValueBox& box);
    ErrorNumber layoutStringLines(TextView text, const RDFieldFormatInstance& format, ValueBox& box);
    LONG lineHeight() const;
    // Whether to leave room for symbols before the text. Right-aligned text needs it only if symbols are
    // shown there.
    bool keepsRoomBefore() const noexcept {
        return alignment_ != QVAlignment::right || !parts_.leadingFloating.shown.empty();
    }

    FormattedParts parts_;
    TextLayout layout_;
    LONG firstLineIndent_ = 0;
    LONG leftIndent_ = 0;
    LONG rightIndent_ = 0;
    bool canGrow_ = true;
    bool allowClipping_ = true;
    bool needsAllCharacters_ = false;
    bool isDrawable_ = true;
    QVAlignment alignment_ = QVAlignment::standard;
    WORD rotation_ = 0;
    CountedPtr<const RDFontColourInstance> fontColour_;
};

}  // namespace varnock
