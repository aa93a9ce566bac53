// A face of a font file, in its own design units. It is immutable, and shared by all threads and contexts.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "platform/fonts/device_font.h"
#include "platform/fonts/symbol_letters.h"

struct hb_blob_t;
struct hb_face_t;
struct hb_font_t;
struct _cairo_font_face;

namespace varnock {

constexpr LONG minBoldWeight = 600;  // the lowest weight that is bold

// One font of a font file. Faces are kept for the life of the process, so plain pointers to them are safe.
class FontFace {
public:
    // The measures of the face, in design units. The line height comes from the font's OS/2 and hhea tables,
    // so it is the same on every system.
    struct Metrics {
        LONG unitsPerEm = 1000;
        LONG ascent = 0;
        LONG descent = 0;
        LONG externalLeading = 0;
        LONG averageWidth = 0;
        LONG maximumWidth = 0;
        LONG underlinePosition = 0;  // of the stroke's middle, below the baseline
        LONG underlineThickness = 0;
        LONG strikeoutPosition = 0;  // of the stroke's middle, above the baseline
        LONG strikeoutThickness = 0;
        BYTE family = 0;  // a fontFamily value
    };

    // Opens a face. Returns null if the file can't be read or has no usable outline font at this index. With
    // `letters`, the face replaces a missing symbol font, such as Wingdings, and shows that font's symbols.
    static const FontFace* open(const std::string& path, unsigned index,
                                const SymbolLetters* letters = nullptr);

    const Metrics& metrics() const noexcept { return metrics_; }
    // Returns the family's English name, as in the font's file.
    const CString& family() const noexcept { return family_; }
    // The name of the face, or of a variable font's instance, in letters and digits that any program reads.
    const std::string& plainName() const noexcept { return plainName_; }
    LONG weight() const noexcept { return weight_; }
    bool isItalic() const noexcept { return italic_; }
    hb_font_t* shaper() const noexcept { return font_; }
    _cairo_font_face* outlines(bool embolden) const;
    // Returns the face without the tables that only shaping needs. Subsets for PDF files are made from it.
    hb_face_t* drawnTables() const noexcept { return drawnTables_; }
    // Returns the codes (CIDs) by which PDF viewers find the glyphs of a CID-keyed CFF font, as used for East
    // Asia. Empty for all other fonts.
    const std::vector<WORD>& ownCodes() const noexcept { return ownCodes_; }
    // Returns 0 if the face lacks the character.
    std::uint32_t glyph(char32_t character) const noexcept;

    // The glyph and width of a character that needs no shaping. `glyph` is 0 for all other characters, and
    // for those that the face lacks.
    struct PlainGlyph {
        std::uint16_t glyph;
        std::uint16_t advance;
    };
    PlainGlyph plainGlyph(char16_t character) const {
        const PlainPage* page = plain_[character >> 8].load(std::memory_order_acquire);
        return (page ? *page : makePlainPage(character >> 8))[character & 0xFF];
    }

private:
    using PlainPage = std::array<PlainGlyph, 256>;

    FontFace() = default;
    bool load(hb_blob_t* file, unsigned index, const SymbolLetters* letters);
    const PlainPage& makePlainPage(unsigned page) const;

    Metrics metrics_;
    CString family_;
    std::string plainName_;
    LONG weight_ = normalWeight;
    bool italic_ = false;
    hb_font_t* font_ = nullptr;
    hb_face_t* drawnTables_ = nullptr;
    std::vector<WORD> ownCodes_;
    mutable std::atomic<_cairo_font_face*> outlines_[2] = {};
    mutable std::array<std::atomic<const PlainPage*>, 256> plain_ = {};
};

}  // namespace varnock
