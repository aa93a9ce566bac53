/*
 * Turns RTF into the paragraphs of a document in a single pass over the characters. `Reader` keeps
 * the state of the current group in `state_` and those of the enclosing groups in `outer_`, so a
 * closing brace restores the earlier style and destination. Control words are looked up in a
 * sorted table and call a method that changes the state or adds text. Text gathers as bytes in
 * `bytes_`, is converted into `pending_`, and goes with its style to `RichTextBuilder`, which
 * forms the paragraphs. What is pending has to be flushed before the style or the group changes.
 */
#include "model/text/rich_text_document.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "foundation/errors/error_chain.h"
#include "model/text/rich_text_builder.h"
#include "platform/fonts/device_font.h"
#include "platform/markup/rich_text_groups.h"
#include "platform/text/characters.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// RTF gives font sizes in half points. 24 of them are 12 points, or 24 * 10 = 240 twips, the unit
// of `font.size`.
constexpr LONG defaultHalfPoints = 24;
constexpr LONG twipsPerHalfPoint = 10;
constexpr TextView defaultFace = u"Arial";

struct FontEntry {
    CString face;
    // 0 if the font has no code page of its own; `codePageOfText` then takes that of the document.
    CodePage codePage = 0;
};

// The order matters: `addByte` collects bytes for the destinations up to `fonts`.
enum class Destination : BYTE { text, fonts, colours, shape, skipped };

// What a group inherits from the one around it and drops at its end. The tables of fonts and
// colours are kept outside it, so they outlast the groups that define them.
struct State {
    Destination destination = Destination::text;
    RichTextStyle style;
    CodePage fontCodePage = 0;
    int asides = 0;  // the number of open texts outside the main text, such as footnotes
    LONG nextTabAlignment = RDTabStop::left;
    LONG fallbackLength = 1;  // characters to skip after each \u
};

class Reader {
public:
    Reader(RichTextDocument& document, TextView text) : builder_(document.paragraphs), text_(text) {}

    ErrorNumber read() {
        resetLooks();
        while (position_ < text_.size()) {
            const char16_t c = text_[position_++];
            if (c == u'{') {
                // The paragraphs completed before the failure stay in the document.
                if (!openGroup()) return setError(errors::wrongVersion);
            } else if (c == u'}') {
                // Stops at the end of the document, because anything after it isn't text.
                if (outer_.size() <= 1) break;
                closeGroup();
            } else if (c == u'\\') {
                readControl();
            } else if (c != u'\r' && c != u'\n' && c != u'\0') {
                addCharacter(c);
            }
        }
        // The last group hasn't been closed here, so `state_` still has the style for the
        // remaining text.
        flush();
        builder_.finish(state_.style);
        return errors::none;
    }

private:
    using Act = void (Reader::*)(LONG value);
    struct ControlWord {
        TextView word;
        Act act;
        LONG defaultValue = 0;     // the value if the word has no number
        bool forcesValue = false;  // uses `defaultValue` even if the word has a number
    };
    static const ControlWord* findWord(TextView word);

    // --- Groups

    bool openGroup() {
        constexpr std::size_t deepest = 200;
        flush();
        outer_.push_back(state_);
        // `position_` is already past the brace, but `isUnseenGroup` gets the text from the brace
        // on. A skipped group is still read to its end, so that the braces inside it are matched.
        if (isUnseenGroup(text_.substr(position_ - 1))) state_.destination = Destination::skipped;
        skip_ = 0;
        return outer_.size() <= deepest;
    }
    void closeGroup() {
        flush();
        // Completes an entry that has no semicolon. This has to happen before the state is
        // restored, because it may write the default font to the saved states.
        if (state_.destination == Destination::fonts) endFont();
        // Ends the asides that began in this group, the innermost first. The enclosing group's
        // count tells which ones were open before.
        for (int left = state_.asides; left > outer_.back().asides; --left) builder_.endAside(state_.style);
        state_ = std::move(outer_.back());
        outer_.pop_back();
        skip_ = 0;
    }

    // --- Characters

    // Whether the character is a line feed, vertical tab, form feed or carriage return.
    static constexpr bool breaksLine(char16_t c) { return c >= u'\n' && c <= u'\r'; }

    void addCharacter(char16_t c) {
        if (skip_ > 0) {
            --skip_;
            return;
        }
        // Takes an ASCII character as the second byte if the first byte of a two-byte character came before
        // it.
        if (lacksSecondByte_ && c >= u'@' && c < 0x80) return addByte(static_cast<BYTE>(c));
        switch (state_.destination) {
            case Destination::text:
                if (breaksLine(c)) return breakParagraph(0);
                // The bytes collected so far come before this character, so they have to be
                // converted first.
                flushBytes();
                if (c != u'\0') pending_ += c;
                break;
            case Destination::fonts:
                flushBytes();
                if (c == u';') {
                    endFont();
                } else {
                    fontName_ += c;
                }
                break;
            case Destination::colours:
                if (c == u';') {
                    // A semicolon ends an entry even if no colour was given. The list `;\red255;`
                    // has 0 at index 0 and 0x0000FF at index 1.
                    colours_.push_back(tableColour_);
                    tableColour_ = 0;
                }
                break;
            // Characters of a shape are dropped, but its control words still take effect, which is
            // how `beginBox` gets called. In a skipped group, `readControl` ignores those too.
            case Destination::shape:
            case Destination::skipped:
                break;
        }
    }

    // Collects the bytes of a character, which are written one at a time.
    void addByte(BYTE byte) {
        // A byte written in hex counts as one character of the fallback.
        if (skip_ > 0) {
            --skip_;
        } else if (state_.destination == Destination::text && breaksLine(byte)) {
            breakParagraph(0);
        } else if (state_.destination <= Destination::fonts && byte != 0) {
            bytes_ += static_cast<char>(byte);
            // In code page 932, 0x83 is a first byte and sets the flag. The byte after it clears
            // the flag without being tested, because a second byte can have the value of a first
            // byte.
            lacksSecondByte_ = !lacksSecondByte_ && isLeadByte(byte, codePageOfText());
        }
    }

    // Returns the code page of the current text or, in the list of fonts, that of the font being defined.
    CodePage codePageOfText() const {
        const CodePage own = state_.destination == Destination::fonts ? fontCodePage_ : state_.fontCodePage;
        return own ? own : codePage_;
    }

    void flushBytes() {
        if (bytes_.empty()) return;
        // Converts the collected bytes together, since a character may take two of them.
        const CString text = toWideString(bytes_, codePageOfText());
        if (state_.destination == Destination::fonts) {
            fontName_ += text;
        } else {
            pending_ += text.view();
        }
        bytes_.clear();
        lacksSecondByte_ = false;
    }

    // Adds the text read so far in the current style. Must be called before the style changes.
    void flush() {
        // Has to precede `addText`, because it moves the bytes to `pending_`. In the list of fonts
        // they go to the font's name instead, and `addText` gets an empty text, which it ignores.
        flushBytes();
        builder_.addText(pending_, state_.style);
        pending_.clear();
    }

    // --- Control words

    void readControl() {
        if (position_ == text_.size()) return;
        const char16_t first = text_[position_];
        if (!isAsciiLetter(first)) {
            ++position_;
            return readSymbol(first);
        }
        const std::size_t start = position_;
        while (position_ < text_.size() && isAsciiLetter(text_[position_])) ++position_;
        const TextView word = text_.substr(start, position_ - start);
        LONG value = 0;
        const bool hasValue = readNumber(value);
        // One blank after a control word belongs to it. A second one is text.
        if (position_ < text_.size() && text_[position_] == u' ') ++position_;

        // The data after \bin may contain braces and backslashes, so it's jumped over by its
        // length, even in a skipped group. The length is cut to the rest of the text, and a
        // negative one counts as 0.
        if (word == u"bin") {
            position_ +=
                std::min<std::size_t>(text_.size() - position_, static_cast<std::size_t>(std::max(value, 0)));
            return;
        }
        // A whole control word counts as one character of the fallback, whether it's known or not.
        if (skip_ > 0) {
            --skip_;
            return;
        }
        const ControlWord* known = findWord(word);
        if (!known || state_.destination == Destination::skipped) return;
        flush();
        (this->*known->act)(hasValue && !known->forcesValue ? value : known->defaultValue);
    }

    bool readNumber(LONG& value) {
        // The cap prevents an overflow: 0xFFFFFF * 10 + 9 is 167772159, which fits into 32 bits.
        // Digits beyond the cap are still consumed. `value` has to be 0 at the start.
        constexpr LONG largest = 0xFFFFFF;
        std::size_t digit = position_;
        const bool isNegative = digit < text_.size() && text_[digit] == u'-';
        if (isNegative) ++digit;
        // `position_` hasn't moved yet, so a hyphen without a digit after it is read as text.
        if (digit == text_.size() || !isAsciiDigit(text_[digit])) return false;
        for (; digit < text_.size() && isAsciiDigit(text_[digit]); ++digit) {
            value = std::min(value * 10 + (text_[digit] - u'0'), largest);
        }
        position_ = digit;
        if (isNegative) value = -value;
        return true;
    }

    void readSymbol(char16_t symbol) {
        constexpr char16_t hardBlank = 0xA0;
        constexpr char16_t hardHyphen = 0x2011;
        switch (symbol) {
            case u'\'':
                return readByte();
            case u'~':
                return addCharacter(hardBlank);
            case u'_':
                return addCharacter(hardHyphen);
            // A backslash before a line break works like \par, whereas `read` ignores a bare line
            // break.
            case u'\r':
            case u'\n':
                if (state_.destination == Destination::text) breakParagraph(0);
                return;
            case u'{':
            case u'}':
            case u'\\':
                return addCharacter(symbol);
            default:
                return;
        }
    }

    void readByte() {
        // Unless two hex digits follow, nothing more is consumed and the characters are read as
        // ordinary ones. For \'e9 the byte is 14 * 16 + 9 = 233.
        if (text_.size() - position_ < 2) return;
        const int high = hexDigitValue(text_[position_]);
        const int low = hexDigitValue(text_[position_ + 1]);
        if (high < 0 || low < 0) return;
        position_ += 2;
        addByte(static_cast<BYTE>(high * 16 + low));
    }

    // --- Effects of the control words

    void skipGroup(LONG) { state_.destination = Destination::skipped; }
    void beginFonts(LONG) { state_.destination = Destination::fonts; }
    void beginColours(LONG) { state_.destination = Destination::colours; }
    // Ignores code page 0: it means the default of the system that wrote the text, which is unknown.
    void setCodePage(LONG value) {
        if (value > 0) codePage_ = static_cast<CodePage>(value);
    }
    // If the font isn't listed yet, the text gets `defaultFace` for now, and `endFont` sets the
    // right face once it reaches the entry.
    void setDefaultFont(LONG value) {
        defaultFont_ = value;
        resetLooks();
    }
    void setFallbackLength(LONG value) { state_.fallbackLength = std::max(value, 0); }
    // RTF writes code units above 32767 as negative numbers, and the cast turns -10179 back into
    // 0xD83D. `skip_` is set after the character is added, or else `addCharacter` would skip the
    // character itself.
    void addUnicode(LONG value) {
        addCharacter(static_cast<char16_t>(value));
        skip_ = state_.fallbackLength;
    }
    void addSymbol(LONG value) { addCharacter(static_cast<char16_t>(value)); }
    bool isInText() const { return state_.destination == Destination::text; }
    void endCell(LONG) {
        if (isInText()) builder_.endCell(state_.style);
    }
    void addNoteNumber(LONG) {
        if (isInText()) builder_.addNoteNumber(state_.style);
    }
    // Skips a shape, except for the text boxes that `beginBox` finds in it.
    void beginShape(LONG) {
        if (isInText()) state_.destination = Destination::shape;
    }
    void beginBox(LONG) {
        // Lasts until the group of the box closes. The restored state then skips the rest of the
        // shape again.
        if (state_.destination == Destination::shape) state_.destination = Destination::text;
        beginAside(static_cast<LONG>(RichTextBuilder::Aside::box));
    }
    void beginAside(LONG kind) {
        if (!isInText()) return;
        builder_.beginAside(static_cast<RichTextBuilder::Aside>(kind));
        // The count lets `closeGroup` end the aside together with its group.
        ++state_.asides;
    }

    void setFont(LONG number) {
        // In the list of fonts, this selects the entry that `endFont` will fill.
        fontNumber_ = number;
        if (!isInText()) return;
        const auto found = fonts_.find(number);
        state_.style.looks.font.faceName = found != fonts_.end() ? found->second.face : CString(defaultFace);
        state_.fontCodePage = found != fonts_.end() ? found->second.codePage : CodePage{0};
    }
    void setCharSet(LONG value) { fontCodePage_ = codePageOfCharSet(value); }
    void endFont() {
        fontName_.trim();
        // After a semicolon, the end of the group calls this a second time. The name is empty by
        // then, and the entry made before has to stay.
        if (!fontName_.empty()) fonts_[fontNumber_] = {fontName_, fontCodePage_};
        if (fontNumber_ == defaultFont_ && !outer_.empty()) setFaceOfOpenGroups();
        fontName_.clear();
        // The next font may have no character set, and mustn't inherit this one's code page.
        fontCodePage_ = 0;
    }
    // Sets the document's default font in the open groups, because they began before the font was defined.
    void setFaceOfOpenGroups() {
        const FontEntry& font = fonts_[defaultFont_];
        // Leaves `state_` alone, because it belongs to the list of fonts. The text gets the font
        // when `closeGroup` restores a saved state.
        for (State& state : outer_) {
            state.style.looks.font.faceName = font.face.empty() ? CString(defaultFace) : font.face;
            state.fontCodePage = font.codePage;
        }
    }
    // A COLORREF has red in its lowest byte, then green, then blue. Each setter replaces just its
    // own byte: red 255 and green 128 without blue give 0x0080FF.
    void setRed(LONG value) { tableColour_ = (tableColour_ & 0xFFFF00) | (value & 0xFF); }
    void setGreen(LONG value) { tableColour_ = (tableColour_ & 0xFF00FF) | (value & 0xFF) << 8; }
    void setBlue(LONG value) { tableColour_ = (tableColour_ & 0x00FFFF) | (value & 0xFF) << 16; }

    // Leaves the paragraph's format as it is, which `resetParagraph` resets separately.
    void resetLooks(LONG = 0) {
        state_.style.looks = {};
        state_.style.height = TextHeight::line;
        state_.style.isDeleted = false;
        FontDescription& font = state_.style.looks.font;
        font.mask = fontGroup::all;
        font.size = defaultHalfPoints * twipsPerHalfPoint;
        font.weight = normalWeight;
        setFont(defaultFont_);
        // The name can still be empty: `setFont` doesn't set it outside the text, and
        // `setFaceOfOpenGroups` may have created an entry without a name.
        if (font.faceName.empty()) font.faceName = defaultFace;
    }
    void setHalfPoints(LONG value) {
        constexpr LONG largest = 3276;
        // The size stays between 20 and 32760 twips, so even \fs0 gives a font of 1 point.
        state_.style.looks.font.size = static_cast<DWORD>(std::clamp(value, 2, largest) * twipsPerHalfPoint);
    }
    void setBold(LONG on) { state_.style.looks.font.weight = on ? boldWeight : normalWeight; }
    void setEffect(DWORD effect, LONG on) {
        DWORD& effects = state_.style.looks.font.effects;
        effects = on ? effects | effect : effects & ~effect;
    }
    void setItalic(LONG on) { setEffect(fontGroup::italic, on); }
    void setUnderline(LONG on) { setEffect(fontGroup::underline, on); }
    void setStrikeOut(LONG on) { setEffect(fontGroup::strikeout, on); }
    void setHidden(LONG on) { state_.style.looks.isHidden = on != 0; }
    void setColour(LONG index) {
        // The index is resolved at once, so the list of colours has to come before the text that
        // uses it. An index that isn't in the list gives 0, which is black.
        const bool exists = index >= 0 && static_cast<std::size_t>(index) < colours_.size();
        state_.style.looks.colour = exists ? colours_[static_cast<std::size_t>(index)] : 0;
    }
    void setDeleted(LONG on) { state_.style.isDeleted = on != 0; }
    // Turning off either height returns to the line, so \super0 also ends a \sub.
    void setHeight(TextHeight height, LONG on) { state_.style.height = on ? height : TextHeight::line; }
    void setRaised(LONG on) { setHeight(TextHeight::raised, on); }
    void setLowered(LONG on) { setHeight(TextHeight::lowered, on); }

    void resetParagraph(LONG) {
        state_.style.paragraph = {};
        state_.style.lineSpacing = 0;
        state_.style.isSpacingMultiple = false;
        state_.nextTabAlignment = RDTabStop::left;
    }
    void setAlignment(LONG value) { state_.style.paragraph.setAlignment(static_cast<QVAlignment>(value)); }
    void setFirstLineIndent(LONG twips) { state_.style.paragraph.firstLineIndent = twips; }
    void setLeftIndent(LONG twips) { state_.style.paragraph.leftIndent = twips; }
    void setRightIndent(LONG twips) { state_.style.paragraph.rightIndent = twips; }
    void setRightToLeft(LONG on) { state_.style.paragraph.rightToLeft = on != 0; }
    void setLineSpacing(LONG value) { state_.style.lineSpacing = value; }
    void setSpacingMultiple(LONG on) { state_.style.isSpacingMultiple = on != 0; }
    void setTabAlignment(LONG value) { state_.nextTabAlignment = value; }
    // An alignment applies to one tab stop: `\tqr\tx2880\tx4320` makes a right one at 2880 and a
    // left one at 4320. Beyond 32 tab stops, further ones are ignored.
    void addTabStop(LONG position) {
        constexpr std::size_t most = 32;
        if (state_.style.paragraph.tabStops().size() < most) {
            state_.style.paragraph.insertTabStop(
                RDTabStop(position, std::exchange(state_.nextTabAlignment, RDTabStop::left)));
        }
    }

    void breakParagraph(LONG) {
        if (!isInText()) return;
        // `readControl` has already flushed for a control word, but a break that comes as a
        // character or byte may still have text pending.
        flush();
        if (state_.style.isDeleted) return builder_.joinParagraphs();
        builder_.endParagraph(state_.style);
    }

    RichTextBuilder builder_;
    // A view, so the caller's text has to outlive the reader.
    TextView text_;
    std::size_t position_ = 0;
    State state_;
    // The states of the enclosing groups, the innermost last; one for each open group.
    std::vector<State> outer_;
    LONG skip_ = 0;

    // Converted text that `flush` hasn't passed on yet. All of it has the current style.
    std::u16string pending_;
    // Bytes that `flushBytes` hasn't converted yet.
    std::string bytes_;
    bool lacksSecondByte_ = false;

    // For text whose font has no code page of its own. \ansicpg replaces it.
    CodePage codePage_ = ansiCodePage();
    std::unordered_map<LONG, FontEntry> fonts_;
    LONG defaultFont_ = 0;
    LONG fontNumber_ = 0;
    CString fontName_;
    CodePage fontCodePage_ = 0;
    std::vector<COLORREF> colours_;
    // The colour being defined, which the next semicolon adds to `colours_`.
    COLORREF tableColour_ = 0;
};

const Reader::ControlWord* Reader::findWord(TextView word) {
    using R = Reader;
    constexpr auto aside = [](RichTextBuilder::Aside kind) { return static_cast<LONG>(kind); };
    // Sorted, for the binary search below.
    static constexpr ControlWord words[] = {
        {u"ansicpg", &R::setCodePage, 1252},
        {u"b", &R::setBold, 1},
        {u"blue", &R::setBlue},
        {u"bullet", &R::addSymbol, 0x2022, true},
        {u"cell", &R::endCell},
        {u"cf", &R::setColour},
        {u"chftn", &R::addNoteNumber},
        {u"colortbl", &R::beginColours},
        {u"column", &R::breakParagraph},
        {u"deff", &R::setDefaultFont},
        {u"deleted", &R::setDeleted, 1},
        {u"dn", &R::setLowered, 1},
        {u"do", &R::beginShape},
        {u"dptxbxtext", &R::beginBox},
        {u"emdash", &R::addSymbol, 0x2014, true},
        {u"emspace", &R::addSymbol, 0x2003, true},
        {u"endash", &R::addSymbol, 0x2013, true},
        {u"enspace", &R::addSymbol, 0x2002, true},
        {u"f", &R::setFont},
        {u"fcharset", &R::setCharSet},
        {u"fi", &R::setFirstLineIndent},
        {u"fonttbl", &R::beginFonts},
        {u"footnote", &R::beginAside, aside(RichTextBuilder::Aside::note), true},
        {u"fs", &R::setHalfPoints, defaultHalfPoints},
        {u"green", &R::setGreen},
        {u"i", &R::setItalic, 1},
        {u"ldblquote", &R::addSymbol, 0x201C, true},
        {u"li", &R::setLeftIndent},
        {u"line", &R::breakParagraph},
        {u"listtext", &R::beginAside, aside(RichTextBuilder::Aside::label), true},
        {u"lquote", &R::addSymbol, 0x2018, true},
        {u"ltrpar", &R::setRightToLeft, 0, true},
        {u"mvf", &R::setDeleted, 1},
        {u"nestcell", &R::endCell},
        {u"nosupersub", &R::setRaised, 0, true},
        {u"page", &R::breakParagraph},
        {u"par", &R::breakParagraph},
        {u"pard", &R::resetParagraph},
        {u"pict", &R::skipGroup},
        {u"plain", &R::resetLooks},
        {u"qc", &R::setAlignment, static_cast<LONG>(QVAlignment::centred), true},
        {u"qj", &R::setAlignment, static_cast<LONG>(QVAlignment::justified), true},
        {u"ql", &R::setAlignment, static_cast<LONG>(QVAlignment::left), true},
        {u"qr", &R::setAlignment, static_cast<LONG>(QVAlignment::right), true},
        {u"rdblquote", &R::addSymbol, 0x201D, true},
        {u"red", &R::setRed},
        {u"ri", &R::setRightIndent},
        {u"row", &R::breakParagraph},
        {u"rquote", &R::addSymbol, 0x2019, true},
        {u"rtlpar", &R::setRightToLeft, 1, true},
        {u"sect", &R::breakParagraph},
        {u"shpinst", &R::beginShape},
        {u"shptxt", &R::beginBox},
        {u"sl", &R::setLineSpacing},
        {u"slmult", &R::setSpacingMultiple},
        {u"strike", &R::setStrikeOut, 1},
        {u"sub", &R::setLowered, 1},
        {u"super", &R::setRaised, 1},
        {u"tab", &R::addSymbol, u'\t', true},
        {u"tqc", &R::setTabAlignment, RDTabStop::centred, true},
        {u"tqdec", &R::setTabAlignment, RDTabStop::decimal, true},
        {u"tqr", &R::setTabAlignment, RDTabStop::right, true},
        {u"tx", &R::addTabStop},
        {u"u", &R::addUnicode},
        {u"uc", &R::setFallbackLength, 1},
        {u"ul", &R::setUnderline, 1},
        {u"uld", &R::setUnderline, 1},
        {u"uldash", &R::setUnderline, 1},
        {u"uldashd", &R::setUnderline, 1},
        {u"uldashdd", &R::setUnderline, 1},
        {u"uldb", &R::setUnderline, 1},
        {u"ulnone", &R::setUnderline, 0, true},
        {u"ulth", &R::setUnderline, 1},
        {u"ulw", &R::setUnderline, 1},
        {u"ulwave", &R::setUnderline, 1},
        {u"up", &R::setRaised, 1},
        {u"v", &R::setHidden, 1}};
    // A word added in the wrong place would make the search miss entries, so the build fails
    // instead.
    static_assert(std::ranges::is_sorted(words, {}, &ControlWord::word));
    const auto* found = std::ranges::lower_bound(words, word, {}, &ControlWord::word);
    // The search finds the first word that isn't less, which may be a different one: "cel" leads
    // to "cell". Hence the comparison.
    return found != std::end(words) && found->word == word ? found : nullptr;
}

}  // namespace

ErrorNumber RichTextDocument::read(TextView text) {
    paragraphs.clear();
    text.remove_prefix(countLeadingSpaces(text));
    // An empty text is valid and gives no paragraphs.
    if (text.empty()) return errors::none;
    // The old paragraphs are gone even if this fails.
    if (!isRichText(text)) return setError(errors::wrongVersion);
    return Reader(*this, text).read();
}

}  // namespace varnock
