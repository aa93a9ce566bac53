// The fonts of a PDF file: pages note the glyphs that they show, and at the end only those are embedded.
#pragma once

#include <array>
#include <map>

#include "platform/fonts/scaled_font.h"
#include "platform/pdf/pdf_file.h"

namespace varnock::pdf {

class EmbeddedFace {
public:
    static constexpr std::size_t longestCode = 4;

    // Design units.
    struct Glyph {
        bool isUsed = false;
        char16_t character = 0;  // that it stands for, when that is one unit
        WORD number = 0;         // in the face
        WORD code = 0;
        WORD advance = 0;
        BYTE escapedLength = 0;
        std::array<char, longestCode> escapedCode{};  // the code in a string in brackets
        // Its ink; `top` is above the baseline and `bottom` below it.
        std::int16_t left = 0;
        std::int16_t right = 0;
        std::int16_t top = 0;
        std::int16_t bottom = 0;
    };

    explicit EmbeddedFace(const FontFace& face);

    // A number that the face lacks gives its glyph for missing characters.
    Glyph& use(std::uint32_t number) {
        Glyph* const known = find(number);
        return known && known->isUsed ? *known : useFirst(number);
    }
    // Readers learn one text for each glyph: the first that it is shown for. False for any other.
    bool standsFor(Glyph& glyph, TextView text) {
        return (text.size() == 1 && glyph.character == text[0] && text[0] != 0) || learnText(glyph, text);
    }
    // Of a character that needs no shaping; none before it was shown.
    const Glyph* findPlain(char16_t character) const;
    // How far the ink of any used glyph goes before its start, above the baseline, behind its advance and
    // below.
    const RECT& reach() const noexcept { return reach_; }

    // False when the face can't be embedded.
    bool write(File& file);
    // The face with the widths that glyphs have at one size, after `write`.
    void writeSize(File& file, Reference number, const ScaledFont& size) const;

private:
    // Of a face with 50,000 glyphs a report shows a few, so only their neighbours get room.
    using GlyphPage = std::array<Glyph, 128>;

    Glyph* find(std::uint32_t number) const {
        const std::size_t page = number / std::tuple_size_v<GlyphPage>;
        return page < pages_.size() && pages_[page] ? &(*pages_[page])[number % std::tuple_size_v<GlyphPage>]
                                                    : nullptr;
    }
    Glyph& useFirst(std::uint32_t number);
    bool learnText(Glyph& glyph, TextView text);
    std::string subsetName() const;
    bool writeOutlines(File& file, Syntax& descriptor);
    Syntax characterMap() const;

    const FontFace& face_;
    bool hasTrueTypeOutlines_;
    std::uint32_t glyphCount_;
    std::vector<std::unique_ptr<GlyphPage>> pages_;
    std::vector<const Glyph*> used_;
    WORD lastCode_ = 0;
    RECT reach_{};
    std::map<WORD, CString> texts_;  // by code
    std::string name_;
    Reference descriptor_{};
    Reference characterMap_{};
    Reference glyphMap_{};  // from codes to the glyphs of the subset; none when they are the same
};

class Fonts {
public:
    // Layout rounds each width to device units. A font for each size has those very widths, so that plain
    // text needs no corrections.
    struct Font {
        // A character that needs no shaping, in device units.
        struct Character {
            LONG width = 0;
            LONG left = 0;  // its ink
            LONG right = 0;
            WORD glyph = 0;          // its number in the face
            BYTE escapedLength = 0;  // 0 before it was shown
            std::array<char, EmbeddedFace::longestCode> escapedCode{};
        };

        ScaledFont size;
        EmbeddedFace* face;
        std::size_t number;  // its name is "F" and this
        std::array<std::unique_ptr<std::array<Character, 256>>, 256> characters{};

        // None before it was shown.
        const Character* findPlain(char16_t character) {
            const auto& page = characters[character >> 8];
            const Character* const known = page ? &(*page)[character & 0xFF] : nullptr;
            return known && known->escapedLength ? known : learnPlain(character);
        }
        const Character* learnPlain(char16_t character);
    };

    // None before a font of that size is used.
    Font* find(const ScaledFont& size) {
        return last_ && keyOf(last_->size) == keyOf(size) ? last_ : findOther(size);
    }
    const Font& fontFor(const ScaledFont& size) {
        const Font* const known = find(size);
        return known ? *known : add(size);
    }
    // Writes the fonts, and the dictionary of their names. False when one can't be embedded.
    bool write(File& file, Reference dictionary);

private:
    using Key = std::tuple<const FontFace*, LONG, std::int64_t>;
    static Key keyOf(const ScaledFont& size) { return {size.face, size.em, size.scale}; }
    Font* findOther(const ScaledFont& size);
    const Font& add(const ScaledFont& size);

    // In the order of their first use, so that equal pages make equal files.
    std::deque<EmbeddedFace> faces_;
    std::deque<Font> fonts_;
    std::map<Key, Font*> byKey_;
    Font* last_ = nullptr;
};

}  // namespace varnock::pdf
