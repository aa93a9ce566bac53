#include "platform/fonts/line_breaks.h"

#include <unicode/ubrk.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <memory>

#include "platform/base/mul_div.h"
#include "platform/text/needed_memory.h"

namespace varnock {

namespace {

struct BreakIteratorCloser {
    void operator()(UBreakIterator* iterator) const { ubrk_close(iterator); }
};

// Returns an iterator that the thread reuses, because creating one takes twenty times as long as using it.
UBreakIterator* threadLineIterator() {
    thread_local std::unique_ptr<UBreakIterator, BreakIteratorCloser> iterator;
    if (!iterator) {
        UErrorCode status = U_ZERO_ERROR;
        iterator.reset(ubrk_open(UBRK_LINE, "", nullptr, 0, &status));
        requireMemory(status);
    }
    return iterator.get();
}

// Whether the glyph is the last one of a blank. A blank with a combining mark has several glyphs.
bool endsBlank(const GlyphRun& run, std::size_t index) {
    const LONG unit = run.glyphs[index].unit;
    if (index + 1 < run.glyphs.size() && run.glyphs[index + 1].unit == unit) return false;
    return isBreakingSpace(run.text[static_cast<std::size_t>(unit)]);
}

}  // namespace

bool isBreakingSpace(char16_t character) noexcept {
    return character > u' ' && character < 0x80 ? false : u_isWhitespace(character) != 0;
}

std::vector<bool> findSoftBreaks(TextView paragraph) {
    std::vector<bool> breaks(paragraph.size());
    UBreakIterator* const iterator = threadLineIterator();
    if (!iterator) return breaks;
    const auto length = static_cast<std::int32_t>(paragraph.size());
    UErrorCode status = U_ZERO_ERROR;
    ubrk_setText(iterator, paragraph.data(), length, &status);
    requireMemory(status);
    if (U_FAILURE(status)) return breaks;
    for (std::int32_t at = ubrk_next(iterator); at != UBRK_DONE && at < length; at = ubrk_next(iterator)) {
        breaks[static_cast<std::size_t>(at)] = true;
    }
    return breaks;
}

LONG Justification::countBlanks(const GlyphRun& run) {
    LONG count = 0;
    for (std::size_t index = 0; index < run.glyphs.size(); ++index) count += endsBlank(run, index);
    return count;
}

void Justification::stretch(GlyphRun& run) {
    for (std::size_t index = 0; index < run.glyphs.size() && stretched_ < blanks_; ++index) {
        if (!endsBlank(run, index)) continue;
        const LONG before = mulDiv(room_, stretched_, blanks_);
        run.glyphs[index].advance += mulDiv(room_, ++stretched_, blanks_) - before;
    }
}

}  // namespace varnock
