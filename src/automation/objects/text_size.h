// The size of texts for which nobody has set one.
#pragma once

#include <functional>

#include "model/text/text_object.h"

namespace varnock {

// Returns the width and height of the text's lines before any rotation. With `wraps`, lines that aren't
// rotated are wrapped at the right edge of the section.
SIZE sizeOfWords(const RDTextObject& text, bool wraps);
// Returns the size that a text will have with its left edge at `left`. Unless a host has set the width, lines
// are wrapped again at the right edge of the section.
SIZE sizeWhenMoved(const RDTextObject& text, LONG left);

// Makes the text grow on pages (CanGrow) if its lines will need more height at the new `width` and nobody has
// set its height. Call this before setting the width. Setting a height turns CanGrow off again.
void keepLinesWithin(RDTextObject& text, LONG width);

// Whether the text still has the size that was computed from its words.
bool isAsLargeAsWords(const RDTextObject& text);

// Makes a change of a text. If the text was as wide or as high as its words, it grows with them, and so does
// its section. Returns false if a host has deleted the text meanwhile.
bool changeWords(RDTextObject& text, const std::function<void()>& change);

}  // namespace varnock
