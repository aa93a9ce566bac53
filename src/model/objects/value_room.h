// Computes how wide fields must be to show their values. A number or date that doesn't fit is replaced by
// marks (#).
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldObject;
class RDTextObject;

// Returns a width in the object's font with room for the longest dates and times, for amounts of eight digits
// with their sign, and for texts of `length` bytes. Returns 0 if nothing can be measured.
LONG widthOfUsualValues(const RDFieldObject& object, ValueType type, DWORD length);

// Returns the width of a text without line breaks in the object's font.
LONG widthOfWords(const RDTextObject& text);
LONG widthOfWords(const RDFieldObject& object, const CString& text);

}  // namespace varnock
