// How large texts are whose size nobody has set.
#pragma once

#include <functional>

#include "model/text/text_object.h"

namespace varnock {

// Along and across the lines, which may be turned. With `wraps`, lines that aren't go on in the next one at
// the right end of the section.
SIZE sizeOfWords(const RDTextObject& text, bool wraps);
// With its left edge there. Where the text is as wide as its words, these wrap anew.
SIZE sizeWhenMoved(const RDTextObject& text, LONG left);

// Before it has that width. What had room for its lines may grow with them on paper, until somebody sets its
// height.
void keepLinesWithin(RDTextObject& text, LONG width);

// Nobody has given it another size.
bool isAsLargeAsWords(const RDTextObject& text);

// Makes a change of a text. Where the text was just as wide or high as its words, it grows with them, and so
// does its section. False when the text has gone meanwhile.
bool changeWords(RDTextObject& text, const std::function<void()>& change);

}  // namespace varnock
