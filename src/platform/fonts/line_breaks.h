// Where a paragraph may be broken into lines, and how a line is stretched.
#pragma once

#include <vector>

#include "platform/fonts/text_shaping.h"

namespace varnock {

// Whether a line may end at this character because it is white space. False for no-break spaces.
bool isBreakingSpace(char16_t character) noexcept;

// Returns for each UTF-16 unit whether a line may begin with it. Thai and similar scripts, which have no
// blanks between words, are divided only between words.
std::vector<bool> findSoftBreaks(TextView paragraph);

// Justifies a line: distributes its remaining width among its blanks.
class Justification {
public:
    static LONG countBlanks(const GlyphRun& run);

    Justification(LONG room, LONG blanks) : room_(room), blanks_(blanks) {}
    // To be called for each run of the line, in order.
    void stretch(GlyphRun& run);

private:
    LONG room_;
    LONG blanks_;
    LONG stretched_ = 0;
};

}  // namespace varnock
