#include "model/grids/grid_lines.h"

#include <algorithm>
#include <span>

#include "fields/formats/format_options.h"
#include "foundation/records/record_fields.h"

namespace varnock {

namespace {

// Returns the line and the lines that continue it in other parts of the grid, such as from the headers into
// the cells. All of these have the same width.
std::span<const WORD> linesOfOneWidth(const WORD& line) {
    static const std::vector<WORD> families[] = {{1, 13, 18, 19}, {6, 12, 16, 17}, {2, 9},
                                                 {3, 14},         {5, 10},         {11, 15}};
    for (const std::vector<WORD>& family : families) {
        if (std::ranges::find(family, line) != family.end()) return family;
    }
    return {&line, 1};
}

}  // namespace

void GridLine::setWidth(LONG twips) noexcept {
    width = std::clamp<LONG>(twips, 0, widest);
    if (width != 0) style = solid;
}

ErrorNumber GridLine::writePageRecord(TslvStream& stream) const {
    constexpr RecordKind pageRecord{.tag = 87, .version = formatPageVersion, .width = LengthWidth::one};
    return saveRecord(stream, pageRecord, [this](RecordFields& record) {
        GridLine line = *this;
        record.packed15(line.style);
        record.int32(line.colour);
    });
}

GridLineSet::GridLineSet() {
    for (WORD line = grid_line::firstOfGrandTotals; line < grid_line::count; ++line)
        lines_[line].shown = false;
}

LONG GridLineSet::getUsedWidth(WORD line) const noexcept {
    const bool takesRoom =
        std::ranges::any_of(linesOfOneWidth(line), [this](WORD one) { return isShown(one); });
    return takesRoom ? lines_[line].width : 0;
}

void GridLineSet::setWidth(WORD line, LONG twips) noexcept {
    for (const WORD one : linesOfOneWidth(line)) lines_[one].setWidth(twips);
}

void GridLineSet::setShown(WORD line, bool shown) noexcept {
    using namespace grid_line;
    lines_[line].shown = shown;
    if (line == betweenRowHeaderLevels || line == betweenRowHeaders) {
        lines_[betweenRowHeaderLevels].shown = lines_[betweenRowHeaders].shown = shown;
    } else if (line == betweenColumnHeaderLevels || line == betweenColumnHeaders) {
        lines_[betweenColumnHeaderLevels].shown = lines_[betweenColumnHeaders].shown = shown;
    }
}

void GridLineSet::setLook(WORD line, DWORD style, COLORREF colour) noexcept {
    lines_[line].style = lines_[line].width != 0 ? GridLine::solid : style;
    lines_[line].colour = colour;
}

void GridLineSet::swapRowsAndColumns() noexcept {
    constexpr std::pair<WORD, WORD> mirrored[] = {{0, 7}, {1, 6},   {2, 10},  {3, 11},  {4, 8},
                                                  {5, 9}, {12, 13}, {14, 15}, {16, 18}, {17, 19}};
    for (const auto& [one, other] : mirrored) std::swap(lines_[one], lines_[other]);
}

void GridLineSet::fields(RecordFields& record) {
    constexpr RecordKind countRecord{.tag = firstTag, .width = LengthWidth::one};
    constexpr RecordKind lineRecord{.tag = 325, .width = LengthWidth::one};
    constexpr WORD endOfLines = 324;

    WORD count = record.loading() ? grid_line::firstOfGrandTotals : grid_line::count;
    record.record(countRecord, [&](RecordFields& inner) {
        inner.whileBytesRemain();
        inner.int16(count);
    });
    for (WORD i = 0; i < count && !record.error(); ++i) {
        GridLine dropped;
        GridLine& line = i < grid_line::count ? lines_[i] : dropped;
        record.record(lineRecord, [&](RecordFields& inner) {
            inner.int32(line.width);
            inner.packed15(line.style);
            inner.int32(line.colour);
            inner.int16(line.shown);
        });
        line.setWidth(line.width);
    }
    // Older files have no lines beside the grand totals. Gives each of these the width of the line that it
    // continues.
    constexpr WORD continued[] = {12, 6, 13, 1};
    for (WORD i = std::max(count, grid_line::firstOfGrandTotals); i < grid_line::count; ++i) {
        setWidth(i, lines_[continued[i - grid_line::firstOfGrandTotals]].width);
    }
    record.mark(endOfLines);
}

}  // namespace varnock
