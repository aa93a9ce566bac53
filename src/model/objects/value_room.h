// How wide values are in an object's font: a number that is cut off would read as another number.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

class CZDrawContext;
class RDFieldObject;
class RDTextObject;

// In the object's font: room for the longest dates and times, for amounts of eight digits with their sign,
// and for texts of that many bytes. 0 when nothing can be measured.
LONG widthOfUsualValues(const RDFieldObject& object, ValueType type, DWORD length);

// What stands for a number's text where that is wider than its room; empty where it fits.
CString numberMarksFor(const RDFieldObject& object, const CString& text, LONG room);
// In the font that is selected.
CString numberMarksFor(CZDrawContext& context, const CString& text, LONG room);

// Of a text without line breaks, in the object's font.
LONG widthOfWords(const RDTextObject& text);
LONG widthOfWords(const RDFieldObject& object, const CString& text);

}  // namespace varnock
