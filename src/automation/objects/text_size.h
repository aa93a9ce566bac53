// How large texts are whose size nobody has set.
#pragma once

#include <functional>

#include "model/text/text_object.h"

namespace varnock {

// Of a new text, whose lines don't wrap.
SIZE sizeOfWords(const RDReportDefinition& report, TextView text, LogicalFont& font, LONG spacing = 0);

// Makes a change of a text. Where the text was just as wide or high as its words, it grows with them, and so
// does its section. False when the text has gone meanwhile.
bool changeWords(RDTextObject& text, const std::function<void()>& change);

}  // namespace varnock
