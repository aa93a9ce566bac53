// How wide values are in an object's font: a number or date that doesn't fit shows only marks.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldObject;
class RDTextObject;

// In the object's font: room for the longest dates and times, for amounts of eight digits with their sign,
// and for texts of that many bytes. 0 when nothing can be measured.
LONG widthOfUsualValues(const RDFieldObject& object, ValueType type, DWORD length);

// Of a text without line breaks, in the object's font.
LONG widthOfWords(const RDTextObject& text);
LONG widthOfWords(const RDFieldObject& object, const CString& text);

}  // namespace varnock
