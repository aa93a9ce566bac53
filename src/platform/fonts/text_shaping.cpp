#include "platform/fonts/text_shaping.h"

#include <hb.h>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>
#include <unicode/utf16.h>

#include <algorithm>

#include "platform/fonts/font_catalogue.h"
#include "platform/text/needed_memory.h"

namespace varnock {

namespace {

char32_t characterAt(TextView text, std::size_t& position) {
    char32_t character;
    U16_NEXT(text.data(), position, text.size(), character);
    return character;
}

// Returns the script of each UTF-16 unit. Characters that all scripts share get the script of the text before
// them, or after them at the start.
std::vector<std::int16_t> scriptsOf(TextView text) {
    std::vector<std::int16_t> scripts(text.size(), USCRIPT_COMMON);
    std::int16_t current = USCRIPT_COMMON;
    std::size_t open = 0;  // units before the first character that has a script
    for (std::size_t next = 0; next < text.size();) {
        const std::size_t start = next;
        const char32_t character = characterAt(text, next);
        UErrorCode status = U_ZERO_ERROR;
        const UScriptCode script = uscript_getScript(static_cast<UChar32>(character), &status);
        if (U_SUCCESS(status) && script > USCRIPT_INHERITED && script != USCRIPT_UNKNOWN) {
            if (current == USCRIPT_COMMON) open = start;
            current = static_cast<std::int16_t>(script);
        }
        std::fill(scripts.begin() + static_cast<std::ptrdiff_t>(start),
                  scripts.begin() + static_cast<std::ptrdiff_t>(next), current);
    }
    std::fill_n(scripts.begin(), open, open < scripts.size() ? scripts[open] : current);
    return scripts;
}

struct BidiCloser {
    void operator()(UBiDi* bidi) const { ubidi_close(bidi); }
};

std::vector<BYTE> levelsOf(TextView text, bool rightToLeft) {
    std::vector<BYTE> levels(text.size(), rightToLeft);
    thread_local std::unique_ptr<UBiDi, BidiCloser> bidi;
    if (!bidi) bidi.reset(ubidi_open());
    UErrorCode status = bidi ? U_ZERO_ERROR : U_MEMORY_ALLOCATION_ERROR;
    ubidi_setPara(bidi.get(), text.data(), static_cast<int32_t>(text.size()), rightToLeft, nullptr, &status);
    const UBiDiLevel* found = ubidi_getLevels(bidi.get(), &status);
    requireMemory(status);
    if (U_SUCCESS(status)) levels.assign(found, found + text.size());
    return levels;
}

bool staysWithFormer(char32_t character) {
    const auto c = static_cast<UChar32>(character);
    return (U_GET_GC_MASK(c) & (U_GC_M_MASK | U_GC_CF_MASK)) != 0;
}

bool isInvisible(char32_t character) {
    const auto c = static_cast<UChar32>(character);
    return u_hasBinaryProperty(c, UCHAR_DEFAULT_IGNORABLE_CODE_POINT) || u_charType(c) == U_CONTROL_CHAR;
}

bool covers(const FontFace& face, TextView text) {
    for (std::size_t next = 0; next < text.size();) {
        const char32_t character = characterAt(text, next);
        if (!isInvisible(character) && !face.glyph(character)) return false;
    }
    return true;
}

// Returns the number of the fallback face for a base character with its marks, or 0 if the font itself has
// them or no font does.
BYTE faceFor(const ScaledFont& font, TextView character) {
    if (covers(*font.face, character)) return 0;
    for (std::size_t next = 0; next < character.size();) {
        const char32_t part = characterAt(character, next);
        if (isInvisible(part) || font.face->glyph(part)) continue;
        const BYTE number = FontCatalogue::fallbackFor(part);
        if (number && covers(FontCatalogue::fallback(number), character)) return number;
    }
    std::size_t next = 0;
    const char32_t base = characterAt(character, next);
    return font.face->glyph(base) ? BYTE{0} : FontCatalogue::fallbackFor(base);
}

struct BufferCloser {
    void operator()(hb_buffer_t* buffer) const { hb_buffer_destroy(buffer); }
};

// Turns off kerning and optional ligatures, because text may be divided anywhere, and its widths must still
// add up.
constexpr hb_feature_t plainLetters[] = {
    {HB_TAG('k', 'e', 'r', 'n'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END},
    {HB_TAG('l', 'i', 'g', 'a'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END},
    {HB_TAG('c', 'l', 'i', 'g'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END},
};

hb_script_t shaperScript(int script) {
    return hb_script_from_string(uscript_getShortName(static_cast<UScriptCode>(script)), -1);
}

void shapeStretch(const ScaledFont& font, TextView paragraph, const TextItem& item, std::size_t start,
                  std::size_t end, BYTE number, std::vector<PlacedGlyph>& glyphs) {
    thread_local std::unique_ptr<hb_buffer_t, BufferCloser> kept;
    if (!kept) kept.reset(hb_buffer_create());
    hb_buffer_t* buffer = kept.get();
    hb_buffer_clear_contents(buffer);
    hb_buffer_set_cluster_level(buffer, HB_BUFFER_CLUSTER_LEVEL_MONOTONE_GRAPHEMES);
    hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(paragraph.data()),
                        static_cast<int>(paragraph.size()), static_cast<unsigned>(start),
                        static_cast<int>(end - start));
    hb_buffer_set_direction(buffer, item.analysis.rightToLeft() ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_set_script(buffer, shaperScript(item.analysis.script()));
    hb_buffer_set_language(buffer, HB_LANGUAGE_INVALID);

    const ScaledFont own = number ? font.withFace(FontCatalogue::fallback(number)) : font;
    hb_shape(own.face->shaper(), buffer, plainLetters, std::size(plainLetters));
    if (!hb_buffer_allocation_successful(buffer)) {
        // Deletes the buffer, because after a lack of memory it stays empty forever.
        kept.reset();
        throw std::bad_alloc();
    }
    unsigned count = 0;
    const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &count);
    for (unsigned i = 0; i < count; ++i) {
        glyphs.push_back({infos[i].codepoint | static_cast<std::uint32_t>(number) << 24,
                          own.toDevice(positions[i].x_advance), own.toDevice(positions[i].x_offset),
                          own.toDevice(positions[i].y_offset),
                          static_cast<LONG>(infos[i].cluster) - item.start});
    }
}

}  // namespace

std::vector<TextItem> itemizeText(TextView text, bool rightToLeft) {
    std::vector<TextItem> items;
    if (text.empty()) return items;
    const std::vector<std::int16_t> scripts = scriptsOf(text);
    const std::vector<BYTE> levels = levelsOf(text, rightToLeft);
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (i == 0 || scripts[i] != scripts[i - 1] || levels[i] != levels[i - 1]) {
            items.push_back({static_cast<LONG>(i), 0, TextAnalysis(scripts[i], levels[i])});
        }
        ++items.back().length;
    }
    return items;
}

std::vector<std::size_t> visualOrder(std::span<const TextItem> items) {
    std::vector<UBiDiLevel> levels;
    for (const TextItem& item : items) levels.push_back(item.analysis.level());
    std::vector<int32_t> order(items.size());
    ubidi_reorderVisual(levels.data(), static_cast<int32_t>(levels.size()), order.data());
    return {order.begin(), order.end()};
}

std::int64_t GlyphRun::width() const {
    std::int64_t sum = 0;
    for (const PlacedGlyph& glyph : glyphs) sum += glyph.advance;
    return sum;
}

void GlyphRun::addWidths(std::span<LONG> widths) const {
    for (const PlacedGlyph& glyph : glyphs) widths[static_cast<std::size_t>(glyph.unit)] += glyph.advance;
}

void GlyphRun::applyWidths(std::span<const LONG> widths) {
    const std::size_t count = glyphs.size();
    for (std::size_t first = 0; first < count;) {
        std::size_t end = first + 1;
        while (end < count && glyphs[end].unit == glyphs[first].unit) ++end;
        // The glyphs from `first` to `end` show the text from `unit` to `limit`, where the text of the next
        // glyph in reading order begins.
        const std::size_t unit = static_cast<std::size_t>(glyphs[first].unit);
        std::size_t limit = text.size();
        if (rightToLeft ? first > 0 : end < count) {
            limit = static_cast<std::size_t>(rightToLeft ? glyphs[first - 1].unit : glyphs[end].unit);
        }
        LONG wanted = 0;
        for (std::size_t i = unit; i < limit; ++i) wanted += widths[i];
        LONG natural = 0;
        for (std::size_t i = first; i < end; ++i) natural += glyphs[i].advance;
        // Changes only the last advance, so that the glyphs of a letter keep their distances.
        glyphs[end - 1].advance += wanted - natural;
        first = end;
    }
}

GlyphRun shapeText(const ScaledFont& font, TextView paragraph, const TextItem& item) {
    GlyphRun run;
    run.text = paragraph.substr(static_cast<std::size_t>(item.start), static_cast<std::size_t>(item.length));
    run.rightToLeft = item.analysis.rightToLeft();

    struct Stretch {
        std::size_t start;
        std::size_t end;
        BYTE face;
    };
    std::vector<Stretch> stretches;
    const auto itemEnd = static_cast<std::size_t>(item.start + item.length);
    for (std::size_t next = static_cast<std::size_t>(item.start); next < itemEnd;) {
        const std::size_t start = next;
        // Begins a new `Stretch` after more accents than anybody can read. Otherwise shaping would take very
        // long, because for each accent of a letter the shaper looks back over all others.
        constexpr std::size_t maxLetterLength = 100;
        const bool isCutOff = staysWithFormer(characterAt(paragraph, next));
        for (std::size_t after = next; after < itemEnd && after - start < maxLetterLength &&
                                       staysWithFormer(characterAt(paragraph, after));)
            next = after;
        next = std::min(next, itemEnd);
        const BYTE face = faceFor(font, paragraph.substr(start, next - start));
        if (!stretches.empty() && stretches.back().face == face && !isCutOff) {
            stretches.back().end = next;
        } else {
            stretches.push_back({start, next, face});
        }
    }
    if (run.rightToLeft) std::reverse(stretches.begin(), stretches.end());
    for (const Stretch& stretch : stretches) {
        shapeStretch(font, paragraph, item, stretch.start, stretch.end, stretch.face, run.glyphs);
    }
    return run;
}

bool isPlainText(const ScaledFont& font, TextView text) {
    return std::all_of(text.begin(), text.end(),
                       [&](char16_t character) { return font.face->plainGlyph(character).glyph != 0; });
}

bool placePlainText(const ScaledFont& font, TextView text, GlyphRun& run) {
    run.text = text;
    run.glyphs.resize(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        const FontFace::PlainGlyph plain = font.face->plainGlyph(text[i]);
        if (!plain.glyph) return false;
        run.glyphs[i] = {plain.glyph, font.toDevice(plain.advance), 0, 0, static_cast<LONG>(i)};
    }
    return true;
}

}  // namespace varnock
