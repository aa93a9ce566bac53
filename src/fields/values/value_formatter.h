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
inline constexpr DWORD defaultDateForm = 2;  // not the short numeric form
}  // namespace valueTextFlag

// Under the default format of the type. `value` has the type's stored layout and may be missing. False, and
// no change, when there is no text.
bool formatValueToText(ValueType type, const void* value, CString& text, DWORD flags = 0);

// Where a value is to stand. Lengths are in twips.
struct ValueBox {
    CZDrawContext* context = nullptr;  // texts are broken into lines only with one
    const RDFontColourInstance* fontColour = nullptr;
    QVAlignment alignment = QVAlignment::standard;
    bool canGrow = false;
    LONG pageRoom = 0;  // the height that the page still has
    SIZE size;          // the height becomes what the value takes
    bool showCurrencySymbol = true;
};

// What the formatter needs to know of a field object.
struct FormattedFieldObject {
    const RDFieldDefinition* field = nullptr;
    DSFieldDataValue* value = nullptr;
    // Both as they are for the current record.
    const RDFieldFormatInstance* format = nullptr;
    const RDReportObjectFormatInstance* objectFormat = nullptr;
    // A formula has decided the display string, which then stands in place of the value.
    bool showsDisplayString = false;
};

// One formatter serves one value after another; it keeps its memory.
class ValueFormatter {
public:
    ValueFormatter();
    ~ValueFormatter();
    ValueFormatter(const ValueFormatter&) = delete;
    ValueFormatter& operator=(const ValueFormatter&) = delete;

    ErrorNumber formatValue(ValueType type, DSFieldDataValue& value, const RDFieldFormatInstance& format,
                            ValueBox& box);
    // `value` has the type's stored layout; none is an empty text.
    ErrorNumber formatStoredValue(ValueType type, const void* value, const RDFieldFormatInstance& format,
                                  ValueBox& box);
    ErrorNumber formatSimple(ValueType type, DSFieldDataValue& value, const RDFieldFormatInstance& format);
    // Inside a text object: one text without lines.
    ErrorNumber formatForFieldElement(CZDrawContext* context, const RDFieldDefinition& field,
                                      DSFieldDataValue& value, const RDFieldFormatInstance& format,
                                      bool showCurrencySymbol);
    // The object's format decides over alignment and growth.
    ErrorNumber formatForFieldObject(const FormattedFieldObject& object, ValueBox& box);
    // A value of the usual length, to see how wide new fields of the type must be.
    ErrorNumber formatSampleValue(ValueType type, DWORD valueLength, ValueBox& box);

    CString getFormattedText() const;
    // With the signs that the value doesn't show, where it keeps room for them.
    CString getTextWithRoom() const;
    CString getFirstLineText();
    QVAlignment alignment() const noexcept { return alignment_; }
    const FormattedParts& parts() const noexcept { return parts_; }
    const std::vector<FormattedTextLine>& lines() const noexcept { return layout_.lines; }
    // From the index to the end.
    void removeLinesFrom(std::size_t index);
    void reset();
    // Until the next value.
    void allowClipping() noexcept { allowClipping_ = true; }
    // The position moves to the match.
    bool findText(TextView text, LONG& position, bool matchCase, bool wholeWord) const;

    // While the text goes on, formatting the same value again lays out the next page. The formatter keeps
    // `startOffset`; the caller counts `linesBefore` and `heightBefore`.
    bool textContinues() const noexcept { return layout_.continues; }
    TextContinuation continuation;

    LONG getTextWidth(CZDrawContext& context) const;
    // The part of the box that the value takes. False when the font can't be had.
    bool getTextBounds(const RECT& box, RECT& bounds, bool fitWidth, bool fitHeight, CZDrawContext& context,
                       WORD rotation) const;
    void draw(CZDrawContext& context, const RECT& box, RECT& bounds) const;

    // Most values are drawn as one text: its pieces, and the place in the box at which it begins or ends.
    struct OneText {
        TextView pieces[3];
        LONG anchor = 0;
        bool endsAtAnchor = false;
    };
    // False for those that aren't: they are turned, have lines or fixed symbols, or don't fit.
    bool getOneText(CZDrawContext& context, LONG boxWidth, OneText& one) const;

private:
    class Drawing;

    // Numbers may have another format than the field's.
    ErrorNumber formatWith(ValueType type, const void* value, const RDFieldFormatInstance& format,
                           const RDNumericFieldFormatInstance* number, ValueBox& box);
    ErrorNumber layoutStringLines(TextView text, const RDFieldFormatInstance& format, ValueBox& box);
    LONG lineHeight() const;
    // At the right, a sign that isn't shown needs no room before the number.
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
