// Where a paragraph may be broken into lines, and how a line is stretched.
#pragma once

#include <vector>

#include "platform/fonts/text_shaping.h"

namespace varnock {

// White space at which a line may end: not the blanks that are there to hold words together.
bool isBreakingSpace(char16_t character) noexcept;

// For each unit, whether a line may begin with it. Scripts without blanks are divided by their words.
std::vector<bool> findSoftBreaks(TextView paragraph);

// Shares the room that a line has left among its blanks.
class Justification {
public:
    static LONG countBlanks(const GlyphRun& run);

    Justification(LONG room, LONG blanks) : room_(room), blanks_(blanks) {}
    // For the line's runs, one after the other.
    void stretch(GlyphRun& run);

private:
    LONG room_;
    LONG blanks_;
    LONG stretched_ = 0;
};

}  // namespace varnock
