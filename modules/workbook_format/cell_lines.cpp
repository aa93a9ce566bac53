#include "workbook_format/cell_lines.h"

#include <algorithm>
#include <ranges>

#include "platform/fonts/line_breaks.h"

namespace varnock::kit {

std::int64_t CellLines::count(TextView text, const ExportFontRecord* font, LONG room) {
    useFont(font);
    std::int64_t lines = 0;
    for (const auto paragraph : std::views::split(text, u'\n'))
        lines += countParagraph({paragraph.begin(), paragraph.end()}, room);
    return lines;
}

void CellLines::useFont(const ExportFontRecord* font) {
    LOGFONTW wanted;
    if (font) wanted = std::bit_cast<LOGFONTW>(font->font);
    if (!*wanted.lfFaceName) wanted.setFaceName(u"Arial");
    // Makes the font so large that one dot of the screen stands for a twip.
    wanted.lfHeight = -std::clamp(font ? font->sizeInTwips : 200, 20, 8180);
    wanted.lfWidth = wanted.lfEscapement = wanted.lfOrientation = 0;
    if (screen_ && wanted == font_) return;
    if (!screen_) screen_ = createScreenContext();
    screen_->select(DeviceFont::create(wanted));
    font_ = wanted;
}

std::int64_t CellLines::countParagraph(TextView text, LONG room) {
    ends_.resize(text.size());
    if (screen_->characterPositions(text, ends_).cx <= room) return 1;
    const std::vector<bool> breaks = findSoftBreaks(text);
    std::int64_t lines = 1;
    LONG lineStart = 0;
    LONG wordStart = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const LONG start = i ? ends_[i - 1] : 0;
        // Doesn't break after a slash, because not every program does.
        if (breaks[i] && text[i - 1] != u'/') wordStart = start;
        // Blanks at the end of a line take no room.
        if (ends_[i] - lineStart <= room || isBreakingSpace(text[i])) continue;
        // A word that is wider than the cell is divided.
        if (wordStart > lineStart) {
            lineStart = wordStart;
            ++lines;
        }
        if (ends_[i] - lineStart > room && start > lineStart) {
            lineStart = start;
            ++lines;
        }
    }
    return lines;
}

}  // namespace varnock::kit
