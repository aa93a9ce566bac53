// The size of texts for which nobody has set one.
#pragma once

#include <functional>

#include "model/text/text_object.h"

namespace varnock {

// Returns the width and height of the text's lines before any rotation. With `wraps`, lines that aren't
// rotated are wrapped at the right edge of the section.
SIZE sizeOfWords(const RDTextObject& text, bool wraps);
// Returns the size of a text after a move of its left edge to `left`. If it is as wide as its words, they are
// wrapped again.
SIZE sizeWhenMoved(const RDTextObject& text, LONG left);

// Call this before the text gets another width. If its lines will then need more than its height, and nobody
// has set that height, makes the text grow on pages. A height that is set later ends this.
void keepLinesWithin(RDTextObject& text, LONG width);

// Whether the text is as large as its words, so that nobody has set another size.
bool isAsLargeAsWords(const RDTextObject& text);

// Makes a change of a text. If the text was as wide or as high as its words, it grows with them, and so does
// its section. Returns false if a host has deleted the text meanwhile.
bool changeWords(RDTextObject& text, const std::function<void()>& change);

}  // namespace varnock
