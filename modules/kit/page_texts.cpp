#include "kit/page_texts.h"

#include "kit/page_tags.h"
#include "platform/text/characters.h"

namespace varnock::kit {

namespace {

// Adds an entry to the table and to `part`, which must be at the end of the table.
template <class Entry>
Entry& addTo(std::span<const Entry>& part, KeptVector<Entry>& table) {
    Entry& added = table.emplace_back();
    if (!part.empty() && part.data() + part.size() != &added) throwDamagedData();
    part = {part.empty() ? &added : part.data(), part.size() + 1};
    return added;
}

// Returns the symbols, such as a sign or the currency, that are in `full` but not in `shown`.
std::string_view withoutShown(std::string_view full, std::string_view shown) {
    if (full.starts_with(shown)) return full.substr(shown.size());
    return full.ends_with(shown) ? full.substr(0, full.size() - shown.size()) : std::string_view();
}

}  // namespace

PageTextLine PageTextLine::placedIn(LONG boxWidth) const {
    PageTextLine line = *this;
    if (!hasTabs() || alignment == PageAlignment::justified) return line;
    const LONG room = boxWidth - leftIndent - rightIndent - width;
    const PageAlignment farSide = rightToLeft ? PageAlignment::left : PageAlignment::right;
    const LONG shift = alignment == farSide ? room : alignment == PageAlignment::centre ? room / 2 : 0;
    line.firstIndent() += shift;
    if (rightToLeft) line.leftIndent += room - shift;
    line.alignment = PageAlignment::standard;
    return line;
}

void PageTexts::reserveFor(std::span<const DataRecord> records, std::size_t byteCount) {
    // Reserves a character for each byte, because no byte becomes more than one.
    characters_.reserve(byteCount);
    std::size_t lineCount = 0, pieceCount = 0, runCount = 0;
    for (const DataRecord& record : records) {
        const bool isValue = record.tag == fieldTag || record.tag == gridFieldTag;
        // Rejects values that are too short. Room for three entries is reserved for each value below, so many
        // empty records would take far more memory than the data.
        if (isValue && record.rest().size() < 8) throwDamagedData();
        lineCount += isValue || record.tag == lineTag;
        pieceCount += isValue || record.tag == pieceTag;
        runCount += isValue || record.tag == runTag;
    }
    allLines_.reserve(lineCount);
    pieces_.reserve(pieceCount);
    runs_.reserve(runCount);
}

TextView PageTexts::keep(std::string_view text) {
    if (text.empty()) return {};
    const std::size_t start = characters_.size();
    characters_.resize(start + text.size());
    char16_t* next = characters_.data() + start;
    for (const char byte : text) {
        if (static_cast<BYTE>(byte) >= 0x80) {
            const CString wide = fromUtf8(text);
            characters_.resize(start);
            characters_.insert(characters_.end(), wide.begin(), wide.end());
            break;
        }
        *next++ = static_cast<char16_t>(byte);
    }
    return textFrom(start);
}

bool PageTexts::read(DataRecord& record) {
    switch (record.tag) {
        case fontTag:
            readFont(record);
            return true;
        case paragraphTag:
            readParagraph(record);
            return true;
        case lineTag:
            readLine(record);
            return true;
        case pieceTag:
            readPiece(record);
            return true;
        case tabTag:
            readTab();
            return true;
        case runTag:
            readRun(record);
            return true;
        default:
            return false;
    }
}

void PageTexts::readFont(DataRecord& record) {
    PageFont& font = fonts_.emplace_back();
    record.i32();
    font.face = record.str();
    record.str();
    record.u8();
    font.pitchAndFamily = static_cast<BYTE>(record.u8());
    record.i32();
    font.size = record.p31();
    font.lineHeight = record.p31();
    const LONG effects = record.i32();
    font.italic = effects & 2;
    font.underline = effects & 4;
    font.strikeOut = effects & 8;
    font.weight = record.i32();
    font.colour = static_cast<COLORREF>(record.i32());
}

void PageTexts::readParagraph(DataRecord& record) {
    paragraph_ = {};
    paragraphHasLine_ = false;
    paragraph_.alignment = PageAlignment{record.p15()};
    record.p31();
    paragraph_.leftIndent = record.p31();
    paragraph_.rightIndent = record.p31();
    const bool isExact = record.p15() == 1;
    const LONG spacing = std::clamp(record.i32(), 0, 1 << 24);
    exactSpacing_ = isExact ? std::optional(spacing) : std::nullopt;
    firstLineIndent_ = std::clamp(record.i32(), -(1 << 24), 1 << 24);
    const LONG flags = record.u8();
    paragraph_.rightToLeft = flags & 1;
    paragraph_.endsParagraph = !(flags & 2);
    paragraph_.beginsDesignedParagraph = !(flags & 4);
    // Swaps the indents, because the data measures them from the edge where the lines begin.
    if (paragraph_.rightToLeft) std::swap(paragraph_.leftIndent, paragraph_.rightIndent);
}

void PageTexts::readLine(DataRecord& record) {
    if (!lines_) throwDamagedData();
    if (std::exchange(paragraphHasLine_, true) && !lines_->empty()) allLines_.back().endsParagraph = false;
    PageTextLine& line = addTo(*lines_, allLines_) = paragraph_;
    paragraph_.beginsDesignedParagraph = false;
    const LONG baseline = record.p31();
    const LONG ascent = record.p31();
    const LONG descent = record.p31();
    line.top = baseline - ascent;
    line.height = ascent + descent;
    line.drop = exactSpacing_ ? *exactSpacing_ - line.height : 0;
    line.width = record.p31();
    line.firstIndent() = std::max(line.firstIndent() + std::exchange(firstLineIndent_, 0), 0);
}

void PageTexts::readPiece(DataRecord& record) {
    if (!lines_ || lines_->empty()) throwDamagedData();
    PageTextLine::Piece& piece = addTo(allLines_.back().pieces, pieces_);
    piece.alignment = PageAlignment{record.p15()};
    piecePosition_ = record.p31();
    // Subtracts the tab before the text, which counts as a run in the data.
    piece.decimalRun = static_cast<std::size_t>(std::max(record.p15() - 1, 0));
    piece.decimalOffset = static_cast<std::size_t>(record.p31());
}

void PageTexts::readTab() {
    if (!lines_ || lines_->empty()) throwDamagedData();
    PageTextLine& line = allLines_.back();
    if (!line.pieces.empty()) pieces_.back().position = piecePosition_ - line.firstIndent();
}

void PageTexts::readRun(DataRecord& record) {
    if (!lines_ || lines_->empty()) throwDamagedData();
    if (allLines_.back().pieces.empty()) return;
    PageTextLine::Run& run = addTo(pieces_.back().runs, runs_);
    run.font = &entryAt(fonts_, record.p15());
    run.text = keep(record.utf8());
    run.spacing = record.p31();
    if (run.spacing == 0) return;
    run.rightToLeft = record.u8();
    const auto length = static_cast<std::size_t>(record.p15());
    const std::span<const BYTE> starts = record.take((length + 7) / 8);
    std::vector<std::size_t>& letterStarts = letterStarts_.emplace_back();
    for (std::size_t unit = 0; unit < std::min(length, run.text.size()); ++unit) {
        if (unit == 0 || starts[unit / 8] >> unit % 8 & 1) letterStarts.push_back(unit);
    }
    run.letterStarts = letterStarts;
}

bool PageTexts::readValue(DataRecord& record, PageAlignment wanted, std::span<const PageTextLine>& lines) {
    constexpr LONG isNumeric = 4, staysWhole = 0x10;
    record.p15();
    const PageFont& font = entryAt(fonts_, record.p15());
    const bool isVisible = record.i16();
    const LONG flags = record.u8();
    // The fixed symbols before and after the number, then the floating ones before and after it. The last
    // entry is unused.
    std::string_view symbols[5];
    std::string_view hidden[5];
    for (int i = 0; i < (flags & isNumeric ? 5 : 0); ++i) {
        const std::string_view full = record.utf8();
        symbols[i] = record.utf8();
        if (full.size() > symbols[i].size()) hidden[i] = withoutShown(full, symbols[i]);
    }
    PageTextLine& line = addTo(lines, allLines_);
    line.height = font.lineHeight;
    line.alignment = wanted == PageAlignment::justified  ? PageAlignment::left
                     : wanted != PageAlignment::standard ? wanted
                     : flags & isNumeric                 ? PageAlignment::right
                                                         : PageAlignment::left;
    PageTextLine::Piece& piece = addTo(line.pieces, pieces_);
    bool hasDigits = false;
    if (isVisible) {
        PageTextLine::Run& run = addTo(piece.runs, runs_);
        run.font = &font;
        const std::string_view text = record.utf8();
        const std::size_t start = characters_.size();
        const std::size_t symbolLength = keep(symbols[0]).size();
        if (line.alignment == PageAlignment::right) line.symbolLength = symbolLength;
        for (const std::string_view part : {symbols[2], text, symbols[3], symbols[1]}) keep(part);
        run.text = textFrom(start);
        const auto keepHidden = [&](int first, int second) {
            const std::size_t begin = characters_.size();
            keep(hidden[first]);
            keep(hidden[second]);
            return textFrom(begin);
        };
        // Reserves no room for a missing sign before a right-aligned number, because the sign wouldn't move
        // the digits.
        if (line.alignment == PageAlignment::right) hidden[2] = {};
        line.hiddenBefore = keepHidden(0, 2);
        line.hiddenBehind = keepHidden(3, 1);
        line.rightToLeft = !(flags & isNumeric) && isReadFromRight(run.text);
        hasDigits = std::ranges::any_of(run.text, isAsciiDigit);
    }
    return flags & staysWhole && hasDigits;
}

}  // namespace varnock::kit
