// The fonts of a PDF file. Pages mark the glyphs that they use, and at the end only these are embedded.
#pragma once

#include <array>
#include <deque>
#include <map>

#include "platform/fonts/scaled_font.h"
#include "platform/pdf/pdf_file.h"

namespace varnock::pdf {

class EmbeddedFace {
public:
    static constexpr std::size_t maxCodeLength = 4;

    // A glyph, measured in design units.
    struct Glyph {
        bool isUsed = false;
        char16_t character = 0;  // its text, if that is one UTF-16 unit
        WORD number = 0;         // its number in the face
        WORD code = 0;
        WORD advance = 0;
        BYTE escapedLength = 0;
        std::array<char, maxCodeLength> escapedCode{};  // the code, escaped for a string in brackets
        // The edges of its ink. `top` is above the baseline and `bottom` below it.
        std::int16_t left = 0;
        std::int16_t right = 0;
        std::int16_t top = 0;
        std::int16_t bottom = 0;
    };

    explicit EmbeddedFace(const FontFace& face);

    // Returns a glyph and marks it as used. If the face has no glyph of this number, returns the glyph for
    // missing characters.
    Glyph& use(std::uint32_t number) {
        Glyph* const known = find(number);
        return known && known->isUsed ? *known : useFirst(number);
    }
    // Whether PDF viewers read the glyph as this text. They learn one text for each glyph: the first that it
    // is used for.
    bool standsFor(Glyph& glyph, TextView text) {
        return (text.size() == 1 && glyph.character == text[0] && text[0] != 0) || learnText(glyph, text);
    }
    // Returns the glyph of the character. Null if the character needs shaping, hasn't been used yet, or
    // shares the glyph of another character.
    const Glyph* findPlain(char16_t character) const;
    // Returns how far the ink of the used glyphs extends at most: before their start, above the baseline,
    // behind their advance and below the baseline.
    const RECT& reach() const noexcept { return reach_; }

    // Writes the face with the used glyphs. Returns false if it can't be embedded.
    bool write(File& file);
    // Writes a font object for one size, with the widths that glyphs have at that size. `write` must be
    // called first.
    void writeSize(File& file, Reference number, const ScaledFont& size) const;

private:
    // A block of glyphs. Only blocks with used glyphs are allocated, because a report uses few glyphs of a
    // face, which may have 50,000.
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
    std::map<WORD, CString> texts_;  // the text that each code stands for
    std::string name_;
    Reference descriptor_{};
    Reference characterMap_{};
    Reference glyphMap_{};  // maps codes to the glyphs of the subset; none if the font needs no map
};

class Fonts {
public:
    // A face at one size. Layout rounds each width to device units, and a font for each size has exactly
    // these widths, so that plain text needs no corrections.
    struct Font {
        // A character that needs no shaping, in device units.
        struct Character {
            LONG width = 0;
            LONG left = 0;  // `left` and `right` are the edges of its ink
            LONG right = 0;
            WORD glyph = 0;          // its number in the face
            BYTE escapedLength = 0;  // 0 until the character is used
            std::array<char, EmbeddedFace::maxCodeLength> escapedCode{};
        };

        ScaledFont size;
        EmbeddedFace* face;
        std::size_t number;  // its name in the file is "F" and this number
        std::array<std::unique_ptr<std::array<Character, 256>>, 256> characters{};

        // Returns the character, or null if `EmbeddedFace::findPlain` has no glyph for it.
        const Character* findPlain(char16_t character) {
            const auto& page = characters[character >> 8];
            const Character* const known = page ? &(*page)[character & 0xFF] : nullptr;
            return known && known->escapedLength ? known : learnPlain(character);
        }
        const Character* learnPlain(char16_t character);
    };

    // Returns null if no font of this face and size has been used yet.
    Font* find(const ScaledFont& size) {
        return last_ && keyOf(last_->size) == keyOf(size) ? last_ : findOther(size);
    }
    const Font& fontFor(const ScaledFont& size) {
        const Font* const known = find(size);
        return known ? *known : add(size);
    }
    // Writes the fonts, and the dictionary of their names. Returns false if a font can't be embedded.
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
