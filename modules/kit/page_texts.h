// The texts in page data: fonts, and the lines with their pieces and runs.
#pragma once

#include <deque>
#include <vector>

#include "kit/data_records.h"
#include "kit/page_content.h"

namespace varnock::kit {

// A reader of texts. They point into its tables, whose entries therefore never move.
class PageTexts {
public:
    // Makes room for all texts in `records`, whose bodies have `byteCount` bytes at most.
    void reserveFor(std::span<const DataRecord> records, std::size_t byteCount);

    // Begins the texts of an object or description. Until `endText`, all lines that are read are added to
    // `lines`.
    void beginText(std::span<const PageTextLine>& lines) noexcept { lines_ = &lines; }
    void endText() noexcept { lines_ = nullptr; }
    // Reads a record that describes text. Returns false for other records.
    bool read(DataRecord& record);
    // Reads the value of a field, which comes next in the record, as one line. Returns whether it is a number
    // that must not lose digits.
    bool readValue(DataRecord& record, PageAlignment wanted, std::span<const PageTextLine>& lines);

    // Appends the text to the page's characters, and returns it from there.
    TextView keep(std::string_view text);

private:
    void readFont(DataRecord& record);
    void readParagraph(DataRecord& record);
    // Adds a line of the current paragraph to `lines_`. All lines are stored in `allLines_`; `lines_` is the
    // part of it that belongs to the current text.
    void readLine(DataRecord& record);
    void readPiece(DataRecord& record);
    void readTab();
    void readRun(DataRecord& record);
    TextView textFrom(std::size_t start) const {
        return TextView(characters_.data(), characters_.size()).substr(start);
    }

    KeptVector<char16_t> characters_;
    KeptVector<PageTextLine::Run> runs_;
    KeptVector<PageTextLine::Piece> pieces_;
    KeptVector<PageTextLine> allLines_;
    std::deque<PageFont> fonts_;
    std::deque<std::vector<std::size_t>> letterStarts_;

    // The text and the paragraph that are being read.
    std::span<const PageTextLine>* lines_ = nullptr;
    PageTextLine paragraph_;
    bool paragraphHasLine_ = false;
    LONG firstLineIndent_ = 0;
    std::optional<LONG> exactSpacing_;
    LONG piecePosition_ = 0;
};

}  // namespace varnock::kit
