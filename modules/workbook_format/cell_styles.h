// The looks of a workbook's cells. Each is stored once. If the format has no room for more, a plainer one is
// used.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "export/protocol/object_records.h"
#include "platform/text/string.h"

namespace varnock::kit {

// The lines around a cell: four bits for each side.
namespace cellLines {
inline constexpr WORD left = 0x000F, right = 0x00F0;
WORD of(const ExportBorderRecord& border);
}  // namespace cellLines

struct CellLook {
    const ExportFontRecord* font = nullptr;
    TextView numberFormat;  // as spreadsheets write it; empty for the default one
    std::uint16_t alignment = exportAlignDefault;
    std::optional<COLORREF> background;
    WORD lines = 0;
    COLORREF lineColour = 0;
    bool wraps = false;
    bool rightToLeft = false;
};

class CellStyles {
public:
    // Returns the number by which cells refer to the look.
    WORD numberOf(const CellLook& look);
    void appendRecords(std::string& bytes) const;

private:
    // Numbers values in the order in which they are added.
    template <class Value>
    class Table {
    public:
        // Returns the number of a value, and adds new ones. None if the table is full.
        template <class Like>
        std::optional<WORD> numberOf(const Like& value, std::size_t most) {
            if (const auto known = numbers_.find(value); known != numbers_.end()) return known->second;
            if (values.size() == most) return {};
            values.emplace_back(value);
            return numbers_[values.back()] = static_cast<WORD>(values.size() - 1);
        }
        std::vector<Value> values;

    private:
        std::map<Value, WORD, std::less<>> numbers_;
    };
    struct Font {
        std::u16string face;
        WORD height, weight, colour;
        bool italic, underline, strikeOut;
        friend auto operator<=>(const Font&, const Font&) = default;
    };
    struct Style {
        WORD font, numberFormat, alignment, background;
        bool wraps, rightToLeft;
        WORD lines = 0;
        WORD lineColour = 0;
        friend auto operator<=>(const Style&, const Style&) = default;
    };

    // Returns a number that stands for the colour until the palette is chosen.
    WORD colourNumberOf(COLORREF colour);
    WORD fontNumberOf(const ExportFontRecord& record);
    WORD addFont(const ExportFontRecord& record);

    Table<COLORREF> colours_;
    Table<Font> fonts_;
    // The numbers of fonts, by the handle and the colour in their `ExportFontRecord`.
    std::map<std::pair<ExportHandle, COLORREF>, WORD> fontNumbers_;
    Table<std::u16string> numberFormats_;
    Table<Style> styles_;
};

}  // namespace varnock::kit
