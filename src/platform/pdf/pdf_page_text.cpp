// Draws glyphs on a page, with the text that PDF viewers need for searching and copying.
#include <cstring>

#include "platform/fonts/font_catalogue.h"
#include "platform/pdf/pdf_page.h"
#include "platform/text/characters.h"

namespace varnock::pdf {

namespace {

// The slant and the outline's width for families without an italic or bold face, as parts of the font's size.
constexpr double artificialSlant = 0.2;
constexpr double artificialWeight = 1.0 / 28;

// A writer for the operand of `TJ`, a list of glyph codes and corrections of their positions. It opens the
// list with the first item.
class ShownCodes {
public:
    explicit ShownCodes(Syntax& out) : out_(out) {}

    void add(const EmbeddedFace::Glyph& glyph) {
        if (!inList_) out_ << "[";
        if (!inString_) out_ << "(";
        inList_ = inString_ = true;
        out_ << std::string_view(glyph.escapedCode.data(), glyph.escapedLength);
    }
    // Moves the next glyph to the right, in thousandths of the font's size.
    void moveRight(double distance) {
        out_ << (inString_ ? ")" : inList_ ? "" : "[") << -distance;
        inList_ = true;
        inString_ = false;
    }
    // Closes the list, so that other operators can follow.
    Syntax& interrupt() {
        if (inString_) out_ << ")";
        if (inList_) out_ << "]TJ\n";
        inList_ = inString_ = false;
        return out_;
    }

private:
    Syntax& out_;
    bool inList_ = false;
    bool inString_ = false;
};

// Returns the position in the run's text after the characters of the glyphs from `first` to `end`.
std::size_t endOfText(const GlyphRun& run, std::size_t first, std::size_t end) {
    const std::size_t all = run.text.size();
    if (run.rightToLeft ? first == 0 : end == run.glyphs.size()) return all;
    return std::min(all, static_cast<std::size_t>(run.glyphs[run.rightToLeft ? first - 1 : end].unit));
}

// Returns the text of a piece, which is a group of glyphs that belong together, such as a letter and its
// marks.
TextView textOfPiece(const GlyphRun& run, std::size_t first, std::size_t end) {
    const auto start = static_cast<std::size_t>(run.glyphs[first].unit);
    const std::size_t limit = endOfText(run, first, end);
    return start < limit ? TextView(run.text.data() + start, limit - start) : TextView();
}

std::size_t endOfPiece(std::span<const PlacedGlyph> glyphs, std::size_t start) {
    std::size_t end = start + 1;
    while (end < glyphs.size() && glyphs[end].unit == glyphs[start].unit) ++end;
    return end;
}

// Reverses the text of a piece, because PDF viewers read letters from left to right, and then reverse whole
// words of Arabic and Hebrew. Otherwise the letters of a ligature, or a letter and its marks, would change
// places.
std::u16string turnedRound(TextView text) {
    std::u16string turned(text);
    std::ranges::reverse(turned);
    for (std::size_t i = 1; i < turned.size(); ++i) {
        if (isLowSurrogate(turned[i - 1]) && isHighSurrogate(turned[i])) std::swap(turned[i - 1], turned[i]);
    }
    return turned;
}

struct ShownGlyph {
    std::uint32_t number;
    std::int64_t place;  // from the run's start
    LONG rise;
};

// Stores the glyphs of a piece in `shown`, and moves a glyph that stands at the piece's start, on the
// baseline, to the front. In right-to-left text that is often the letter, which comes after its marks. PDF
// viewers would take a gap before the first glyph for a blank, and a step up or down for a new line.
void arrangePiece(std::span<const PlacedGlyph> piece, std::int64_t start, LONG em,
                  std::vector<ShownGlyph>& shown) {
    shown.clear();
    std::int64_t pen = start;
    for (const PlacedGlyph& placed : piece) {
        shown.push_back({placed.glyph & 0xFFFFFF, pen + placed.dx, placed.dy});
        pen += placed.advance;
    }
    const auto first = std::ranges::find_if(shown, [&](const ShownGlyph& glyph) {
        return glyph.rise == 0 && std::abs(glyph.place - start) * 10 < em;
    });
    if (first != shown.end()) std::rotate(shown.begin(), first, first + 1);
}

// Assigns to each glyph of a piece the letters that it stands for, because some PDF viewers ignore the text
// of the whole piece. In right-to-left text, a letter's glyph comes after those of its marks, and one glyph
// often shows several marks.
void learnParts(const Fonts::Font& font, std::span<const PlacedGlyph> piece, TextView text,
                bool rightToLeft) {
    const auto numberOf = [](const PlacedGlyph& placed) { return placed.glyph & 0xFFFFFF; };
    const auto learn = [&](const PlacedGlyph& placed, TextView part) {
        font.face->standsFor(font.face->use(numberOf(placed)), part);
    };
    std::u16string letters(text);
    if (!rightToLeft) {
        // Splits the vowel "am" of Thai and Lao into its mark and its letter, as the shaper does.
        for (const char16_t am : {u'\u0E33', u'\u0EB3'}) {
            const std::size_t index = letters.find(am);
            if (index != letters.npos)
                letters.replace(index, 1, {static_cast<char16_t>(am + 0x1A), static_cast<char16_t>(am - 1)});
        }
        // Gives each glyph its own character. Glyphs of special forms, such as the raised marks of Thai, get
        // the remaining characters in their order.
        std::vector<const PlacedGlyph*> others;
        for (const PlacedGlyph& placed : piece) {
            const auto own = std::ranges::find_if(letters, [&](char16_t character) {
                return font.size.face->glyph(character) == numberOf(placed);
            });
            if (own == letters.end()) {
                others.push_back(&placed);
            } else {
                learn(placed, {&*own, 1});
                letters.erase(own);
            }
        }
        for (std::size_t i = 0; i < others.size() && i < letters.size(); ++i) {
            const std::size_t end = i + 1 == others.size() ? letters.size() : i + 1;
            if (isHighSurrogate(letters[end - 1])) return;
            learn(*others[i], {letters.data() + i, end - i});
        }
        return;
    }
    const PlacedGlyph* joined = nullptr;
    for (const PlacedGlyph& mark : piece.first(piece.size() - 1)) {
        const auto own = std::ranges::find_if(letters, [&](char16_t character) {
            return isCombiningMark(character) && font.size.face->glyph(character) == numberOf(mark);
        });
        if (own != letters.end()) {
            learn(mark, {&*own, 1});
            letters.erase(own);
        } else if (!joined) {
            joined = &mark;
        } else {
            return;
        }
    }
    if (joined) {
        std::u16string marks;
        std::ranges::copy_if(letters, std::back_inserter(marks), isCombiningMark);
        if (marks.empty()) return;
        learn(*joined, marks);
        std::erase_if(letters, isCombiningMark);
    }
    if (!letters.empty()) learn(piece.back(), letters);
}

// Whether the glyph's face is lighter than the font, so that its outline must be drawn too.
bool isThickened(const ScaledFont& font, const PlacedGlyph& glyph) {
    const auto fallback = static_cast<BYTE>(glyph.glyph >> 24);
    return fallback ? font.withFace(FontCatalogue::fallback(fallback)).embolden : font.embolden;
}

}  // namespace

const Fonts::Font& Page::fontOf(const ScaledFont& font, const PlacedGlyph& glyph) {
    const auto fallback = static_cast<BYTE>(glyph.glyph >> 24);
    return fallback ? fonts_.fontFor(font.withFace(FontCatalogue::fallback(fallback))) : fonts_.fontFor(font);
}

Page::Bounds Page::inkOf(const ScaledFont& font, PathPoint start, std::span<const PlacedGlyph> glyphs) {
    // The edges of the ink, in device units from the start. They include the start itself, so that blanks
    // have a position.
    std::int64_t left = 0, right = 0;
    double top = 0, bottom = 0;
    std::int64_t x = 0;
    const Fonts::Font* own = nullptr;
    std::uint32_t fallback = 0;
    bool anyFallback = false;
    for (const PlacedGlyph& placed : glyphs) {
        if (!own || placed.glyph >> 24 != fallback) own = &fontOf(font, placed);
        fallback = placed.glyph >> 24;
        anyFallback |= fallback != 0;
        const EmbeddedFace::Glyph& glyph = own->face->use(placed.glyph & 0xFFFFFF);
        left = std::min(left, x + placed.dx + own->size.toDevice(glyph.left));
        right = std::max(right, x + placed.dx + own->size.toDevice(glyph.right));
        top = std::max(top, placed.dy + own->size.toDevice(glyph.top) / own->size.stretch);
        bottom = std::max(bottom, -placed.dy + own->size.toDevice(glyph.bottom) / own->size.stretch);
        x += placed.advance;
    }
    const double more =
        font.slant || font.embolden || anyFallback ? font.em * (artificialSlant + artificialWeight) : 0;
    const Bounds ink{left - more, -top - more, right + more, bottom + more};
    if (font.escapement == 0)
        return {start.x + ink.left, start.y + ink.top, start.x + ink.right, start.y + ink.bottom};
    const Transform line = Transform::alongLine(start, font.escapement);
    return Bounds::of(std::array{line.apply({ink.left, ink.top}), line.apply({ink.right, ink.top}),
                                 line.apply({ink.left, ink.bottom}), line.apply({ink.right, ink.bottom})});
}

// Leaves out glyphs that the clip hides, usually the end of a long text, because readers could still find and
// copy their text.
Page::Part Page::shownPart(const ScaledFont& font, PathPoint& start, std::span<const PlacedGlyph> glyphs) {
    const Transform line = Transform::alongLine(start, font.escapement);
    const auto placeAt = [&](std::int64_t pen) { return line.apply({static_cast<double>(pen), 0}); };
    const auto widthOf = [](std::span<const PlacedGlyph> piece) {
        std::int64_t width = 0;
        for (const PlacedGlyph& placed : piece) width += placed.advance;
        return width;
    };
    const auto isHidden = [&](std::int64_t pen, std::span<const PlacedGlyph> piece) {
        return inkOf(font, placeAt(pen), piece).misses(clipBox_);
    };
    Part shown{0, glyphs.size()};
    std::int64_t left = 0;
    while (shown.first < shown.end) {
        const auto piece = glyphs.subspan(shown.first, endOfPiece(glyphs, shown.first) - shown.first);
        if (!isHidden(left, piece)) break;
        left += widthOf(piece);
        shown.first += piece.size();
    }
    std::int64_t right = left + widthOf(glyphs.subspan(shown.first));
    while (shown.first < shown.end) {
        std::size_t begin = shown.end - 1;
        while (begin > shown.first && glyphs[begin - 1].unit == glyphs[begin].unit) --begin;
        const auto piece = glyphs.subspan(begin, shown.end - begin);
        right -= widthOf(piece);
        if (!isHidden(right, piece)) break;
        shown.end = begin;
    }
    start = placeAt(left);
    return shown;
}

void Page::placeText(const ScaledFont& font, PathPoint start) {
    if (!std::exchange(inText_, true)) out_ << "BT\n";
    constexpr double furthest = 1 << 29;
    const bool isNear = std::abs(start.x) + std::abs(start.y) < furthest;
    const LONG x = isNear ? static_cast<LONG>(start.x) : 0;
    const LONG y = isNear ? static_cast<LONG>(start.y) : 0;
    const bool isUpright =
        font.escapement == 0 && !font.slant && font.stretch == 1 && x == start.x && y == start.y;
    if (isUpright && lineStart_) {
        // Writes the distance from the last text: distances repeat from row to row, which packs well.
        out_ << x - lineStart_->x << lineStart_->y - y << "Td";
    } else {
        const Transform line = Transform::alongLine(start, font.escapement);
        const double slant = font.slant ? artificialSlant : 0;
        out_ << font.stretch * line.xx << font.stretch * line.yx << slant * line.xx - line.xy
             << slant * line.yx - line.yy << start.x << start.y << "Tm";
    }
    if (isUpright) {
        lineStart_.emplace(x, y);
    } else {
        lineStart_.reset();
    }
}

void Page::setFont(const Fonts::Font& font) {
    if (&font == std::exchange(settings_.font, &font)) return;
    out_ << "/F" << font.number << font.size.em << "Tf";
}

void Page::showGlyphs(const ScaledFont& font, const GlyphRun& run, Part part) {
    ShownCodes shown(out_);
    const std::span<const PlacedGlyph> glyphs = run.glyphs;
    const Fonts::Font* own = nullptr;
    std::uint32_t fallback = 0;  // number of the current fallback face, or 0 for the font's own face
    std::int64_t pen = 0;        // from the run's start
    std::int64_t reader = 0;     // where PDF viewers would put the next glyph
    LONG rise = 0;
    bool thickens = false;
    double stretch = font.stretch;
    std::vector<ShownGlyph> arranged;
    for (std::size_t start = part.first, end = 0; start < part.end; start = end) {
        end = endOfPiece(glyphs, start);
        const std::span<const PlacedGlyph> piece = glyphs.subspan(start, end - start);
        // Takes the blank after a word from the word's font, because some readers reverse the text of each
        // font separately: with blanks from another font, the words would be in the wrong order.
        const std::uint32_t blank =
            own && run.rightToLeft && textOfPiece(run, start, end) == u" " ? own->size.face->glyph(u' ') : 0;
        if (!own || (!blank && piece[0].glyph >> 24 != fallback)) {
            own = &fontOf(font, piece[0]);
            fallback = piece[0].glyph >> 24;
            if (own != settings_.font) {
                shown.interrupt();
                setFont(*own);
            }
            if (own->size.stretch != stretch) {
                stretch = own->size.stretch;
                shown.interrupt() << " " << 100 * stretch / font.stretch << "Tz";
            }
            if (isThickened(font, piece[0]) != thickens)
                shown.interrupt() << ((thickens = !thickens) ? " 2 Tr" : " 0 Tr");
        }
        arrangePiece(piece, pen, font.em, arranged);
        if (blank) arranged[0].number = blank;
        for (const PlacedGlyph& placed : piece) pen += placed.advance;
        TextView text = textOfPiece(run, start, end);
        std::u16string turned;
        if (run.rightToLeft && text.size() > 1) text = turned = turnedRound(text);
        const auto glyphOf = [&](const ShownGlyph& glyph) -> EmbeddedFace::Glyph& {
            return own->face->use(glyph.number);
        };
        const auto endOf = [&](const ShownGlyph& glyph) {
            return glyph.place + own->size.toDevice(glyphOf(glyph).advance);
        };
        bool isSpelledOut = true;
        std::int64_t spacing = 0;  // added behind each glyph, so that the last one ends where the piece does
        if (piece.size() > 1) {
            learnParts(*own, piece, text, run.rightToLeft);
            spacing = pen - endOf(arranged.back());
        } else {
            isSpelledOut = !own->face->standsFor(glyphOf(arranged[0]), text);
        }
        for (const ShownGlyph& glyph : arranged) {
            if (glyph.place != reader)
                shown.moveRight(static_cast<double>(glyph.place - reader) * 1000 / (font.em * stretch));
            if (isSpelledOut && &glyph == &arranged.front()) {
                (shown.interrupt() << "/Span<</ActualText").addText(text) << ">>BDC";
                if (spacing != 0) out_ << " " << static_cast<double>(spacing) / stretch << "Tc";
            }
            if (glyph.rise != rise) shown.interrupt() << " " << (rise = glyph.rise) << "Ts";
            shown.add(glyphOf(glyph));
            reader = endOf(glyph) + spacing;
        }
        if (isSpelledOut) shown.interrupt() << (spacing != 0 ? "0 Tc EMC\n" : "EMC\n");
    }
    shown.interrupt();
    if (rise != 0) out_ << "0 Ts\n";
    if (thickens) out_ << "0 Tr\n";
    if (stretch != font.stretch) out_ << "100 Tz\n";
}

Page::PlainText Page::findPlainText(const ScaledFont& font, TextView text) {
    if (font.slant || font.embolden || font.stretch != 1) return {};
    Fonts::Font* const own = fonts_.find(font);
    if (!own) return {};
    if (plainText_.size() < text.size()) plainText_.resize(text.size());
    const Fonts::Font::Character** const found = plainText_.data();
    std::int64_t width = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        found[i] = own->findPlain(text[i]);
        if (!found[i]) return {};
        width += found[i]->width;
    }
    return {own, {found, text.size()}, width};
}

Page::PlainText Page::findPlainText(const ScaledFont& font, const GlyphRun& run, Part part) {
    if (font.escapement != 0 || run.rightToLeft || run.glyphs.size() != run.text.size() ||
        endOfText(run, part.first, part.end) != part.end) {
        return {};
    }
    const PlainText text = findPlainText(font, run.text.substr(part.first, part.end - part.first));
    for (std::size_t i = 0; i < text.characters.size(); ++i) {
        const PlacedGlyph& placed = run.glyphs[part.first + i];
        const Fonts::Font::Character& plain = *text.characters[i];
        if (placed.glyph != plain.glyph || placed.unit != static_cast<LONG>(part.first + i) ||
            placed.dx != 0 || placed.dy != 0 || placed.advance != plain.width) {
            return {};
        }
    }
    return text;
}

void Page::showPlainText(const PlainText& text) {
    setFont(*text.font);
    out_ << "[(";
    char* end = out_.room(text.characters.size() * EmbeddedFace::maxCodeLength);
    for (const Fonts::Font::Character* character : text.characters) {
        std::memcpy(end, character->escapedCode.data(), EmbeddedFace::maxCodeLength);
        end += character->escapedLength;
    }
    out_.endAt(end);
    out_ << ")]TJ\n";
}

bool Page::drawPlainText(const PlainText& text, const ScaledFont& font, PathPoint anchor, bool endsAtAnchor,
                         COLORREF colour) {
    if (!text.font) return false;
    const auto width = static_cast<double>(text.width);
    // Calculates the left and right edges of the ink from the first and last letter. With the largest values
    // of the font, texts that begin or end at the clip's edge would seem to be cut off.
    const Fonts::Font::Character& first = *text.characters.front();
    const Fonts::Font::Character& last = *text.characters.back();
    const RECT& reach = text.font->face->reach();
    const PathPoint start{endsAtAnchor ? anchor.x - width : anchor.x, anchor.y};
    const Bounds inkBounds{
        start.x + std::min({0, first.left, first.width - font.toDevice(reach.left)}),
        start.y - font.toDevice(reach.top),
        start.x + width + std::max(last.right, font.toDevice(reach.right) + 1) - last.width,
        start.y + font.toDevice(reach.bottom)};
    if (!inkBounds.liesIn(clipBox_)) return false;

    setFillColour(colour);
    placeText(font, start);
    showPlainText(text);
    return true;
}

bool Page::drawPlainText(const ScaledFont& font, PathPoint anchor, bool endsAtAnchor, TextView text,
                         COLORREF colour) {
    return !isClipped_ && !shapedClip_ &&
           drawPlainText(findPlainText(font, text), font, anchor, endsAtAnchor, colour);
}

void Page::drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) {
    if (run.glyphs.empty()) return;
    if (!isClipped_ && !shapedClip_ &&
        drawPlainText(findPlainText(font, run, {0, run.glyphs.size()}), font, start, false, colour)) {
        return;
    }
    const Bounds ink = inkOf(font, start, run.glyphs);
    if (!prepare(ink)) return;
    const Part part = ink.liesIn(clipBox_) ? Part{0, run.glyphs.size()} : shownPart(font, start, run.glyphs);
    const std::span glyphs = std::span(run.glyphs).subspan(part.first, part.end - part.first);
    if (glyphs.empty()) return;
    setFillColour(colour);
    if (std::ranges::any_of(glyphs, [&](const PlacedGlyph& glyph) { return isThickened(font, glyph); })) {
        StrokeStyle outline;
        outline.width = font.em * artificialWeight;
        outline.join = LineJoin::round;
        setStroke(outline, colour, 1);
    }
    placeText(font, start);
    const PlainText plain = findPlainText(font, run, part);
    if (plain.font)
        showPlainText(plain);
    else
        showGlyphs(font, run, part);
}

void Page::endText() {
    if (std::exchange(inText_, false)) out_ << "ET\n";
    lineStart_.reset();
}

}  // namespace varnock::pdf
