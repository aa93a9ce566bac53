#include "model/styles/column_needs.h"

#include <algorithm>

#include "fields/formats/font_colour_format.h"
#include "model/objects/field_object.h"
#include "model/objects/value_room.h"
#include "model/settings/new_object_defaults.h"
#include "model/styles/style_placement.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// In characters.
constexpr LONG shortWord = 5;
constexpr LONG defaultWordLength = 10;
constexpr LONG maxLineLength = 41;
constexpr LONG maxInAnyLine = 1000;

constexpr LONG widthOfCharacter = 100;

ValueType typeOf(const RDReportObject& object) {
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    // Treats the names of groups as texts, even for groups of dates or numbers.
    return !field                                     ? ValueType::none
           : field->getKind() == FieldKind::groupName ? ValueType::string
                                                      : field->valueType();
}

bool isText(ValueType type) {
    return type == ValueType::string || isMemoType(type);
}

LONG characterWidth(const RDFieldObject& object) {
    const RDFontColour* const look = object.getFontColour();
    return look && look->font ? look->font->averageWidth() : 0;
}

LONG characterCount(const RDFieldDefinition& field) {
    const DWORD unit = field.valueType() == ValueType::string ? sizeof(char16_t) : 1;
    return static_cast<LONG>(std::min<DWORD>(field.usualLength() / unit, maxLineLength));
}

// Returns the length of the field's longest value. The name of a group may be as long as the text fields from
// which it is computed.
LONG maxLetters(const RDFieldDefinition& field) {
    if (isMemoType(field.valueType())) return maxInAnyLine;
    if (field.getKind() != FieldKind::groupName) {
        const DWORD withEnd = std::max<DWORD>(field.usualLength() / sizeof(char16_t), 1);
        return static_cast<LONG>(std::min<DWORD>(withEnd - 1, maxInAnyLine));
    }
    LONG most = maxLineLength;
    for (const RDFieldDefinition* source : field.usedFields()) {
        if (isText(source->valueType())) most = std::max(most, maxLetters(*source));
    }
    return most;
}

ColumnNeeds sameFor(LONG width) {
    return {width, width, width, width};
}

ColumnNeeds needsOfCharacters(LONG count, LONG width) {
    const auto upTo = [&](LONG most) { return std::min(count, most) * width; };
    // Assumes that long texts have longer words.
    const LONG some = upTo(shortWord + (count + 3) / 4);
    return {upTo(shortWord), some, some, upTo(maxLineLength)};
}

// Returns the widths for a number, which is printed as marks if it doesn't fit. Considers the designed width,
// because narrow fields have short values, and wide totals have long ones.
ColumnNeeds needsOfNumber(const RDFieldObject& object, LONG usual) {
    const LONG size = object.getFontColour()->font->size(), width = object.getWidth();
    // Ten points, but more in China, Japan and Taiwan.
    const LONG newSize = getNewObjectDefaults().getFontRecord(object_font::field)->lfHeight;
    // Whether this is a new field whose letters were enlarged, which doesn't widen it. Such a field gets the
    // usual width if the page has room, but not at the expense of other columns.
    const bool isLikeNew = size > newSize && mulDiv(width, size, newSize) >= usual * 2 / 3;
    const LONG designed = std::min(usual, width);
    const LONG whole = isLikeNew ? usual : designed;
    const LONG wide = std::max(whole, width);
    if (showsSummaryField(object)) return {designed, designed, wide, wide};
    // At first requires no more than three quarters of the usual width, which is enough for 888,888.88.
    const LONG least = std::min(designed, usual * 3 / 4);
    return {least, least, whole, whole};
}

QVAlignment alignmentOf(const RDReportObject& object) {
    if (object.isTextObject()) return static_cast<const RDTextObject&>(object).getHorAlignment();
    const QVAlignment alignment = object.getObjectFormat().horAlignment;
    if (alignment != QVAlignment::standard) return alignment;
    return object.isFieldObject() && isNumericType(typeOf(object)) ? QVAlignment::right : QVAlignment::left;
}

}  // namespace

ColumnNeeds needsOfValues(const RDReportObject& object) {
    if (!hasBaseline(object) || object.getObjectFormat().rotation != 0) return sameFor(object.getWidth());
    if (object.isTextObject()) {
        const auto length = static_cast<const RDTextObject&>(object).getText().length();
        ColumnNeeds needs = needsOfCharacters(
            static_cast<LONG>(std::min<std::int64_t>(length, maxLineLength)), widthOfCharacter);
        // Also measures the actual words, because bold letters need more room than `widthOfCharacter`.
        increaseTo(needs, needsOfWords(object));
        return needs;
    }
    if (!object.isFieldObject() || !object.getFieldDefinition()) return {};
    const auto& shown = static_cast<const RDFieldObject&>(object);
    const ValueType type = typeOf(object);
    if (isText(type))
        return needsOfCharacters(characterCount(*object.getFieldDefinition()), characterWidth(shown));
    const LONG whole = widthOfUsualValues(shown, type, 0);
    if (whole == 0) return sameFor(object.getWidth());
    if (isNumericType(type)) return needsOfNumber(shown, whole);
    return sameFor(whole);
}

ColumnNeeds needsOfWords(const RDReportObject& object) {
    const LONG whole = std::min(widthOfAllWords(object), maxLineLength * widthOfCharacter);
    const LONG some = std::min(whole, defaultWordLength * widthOfCharacter);
    return {some, some, some, whole};
}

void increaseTo(ColumnNeeds& needs, const ColumnNeeds& other) {
    for (std::size_t step = 0; step < needs.size(); ++step) needs[step] = std::max(needs[step], other[step]);
}

bool showsWords(const RDReportObject& object) {
    return object.isTextObject() || isText(typeOf(object));
}

bool standsRight(const RDReportObject& object) {
    return alignmentOf(object) == QVAlignment::right;
}

bool standsLeft(const RDReportObject& object) {
    const QVAlignment alignment = alignmentOf(object);
    return alignment == QVAlignment::left || alignment == QVAlignment::standard;
}

LONG widthOfAllWords(const RDReportObject& object) {
    if (object.isTextObject()) {
        const auto& text = static_cast<const RDTextObject&>(object);
        // Returns at least the current width for a text with fields, because only its author knows how long
        // their values are.
        return std::max(widthOfWords(text), text.isPlainText() ? 0 : text.getWidth());
    }
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    if (!field) return 0;
    const auto& shown = static_cast<const RDFieldObject&>(object);
    const ValueType type = typeOf(object);
    // Multiplies the width of one letter, because the sample values of long texts have only forty letters.
    return isText(type) ? maxLetters(*field) * widthOfWords(shown, u"X") : widthOfUsualValues(shown, type, 0);
}

}  // namespace varnock
