#include "platform/fonts/font_catalogue.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "platform/fonts/installed_fonts.h"

namespace varnock {

namespace {

CString inSmallLetters(TextView name) {
    CString result(name);
    result.makeLower();
    return result;
}

// The families that replace a missing one. Those with the same character widths come first, so that lines
// break as the author saw them.
struct Substitute {
    TextView wanted;
    std::initializer_list<TextView> instead;
    // The width of the wanted family's digits, in 2048ths of the font's size. A substitute with wider digits
    // is narrowed to it, because fields are often only as wide as their numbers. 0 if no family in `instead`
    // has wider digits.
    LONG digits = 0;
    LONG boldDigits = digits;
};
constexpr LONG digitsOfArial = 1139, digitsOfTimes = 1024, digitsOfCourier = 1229;
const Substitute substitutes[] = {
    {u"arial", {u"liberation sans", u"dejavu sans"}, digitsOfArial},
    {u"helvetica", {u"liberation sans", u"dejavu sans"}, digitsOfArial},
    {u"ms sans serif", {u"liberation sans", u"dejavu sans"}, digitsOfArial},
    {u"microsoft sans serif", {u"liberation sans", u"dejavu sans"}, digitsOfArial},
    {u"arial narrow", {u"liberation sans narrow", u"liberation sans", u"dejavu sans"}, 934},
    {u"times new roman", {u"liberation serif", u"dejavu serif"}, digitsOfTimes},
    {u"times", {u"liberation serif", u"dejavu serif"}, digitsOfTimes},
    {u"ms serif", {u"liberation serif", u"dejavu serif"}, digitsOfTimes},
    {u"courier new", {u"liberation mono", u"dejavu sans mono"}, digitsOfCourier},
    {u"courier", {u"liberation mono", u"dejavu sans mono"}, digitsOfCourier},
    {u"calibri", {u"carlito", u"liberation sans", u"dejavu sans"}, 1038},
    {u"cambria", {u"caladea"}},
    {u"georgia", {u"gelasio"}},
    {u"georgia", {u"dejavu serif"}, 1122, 1274},  // averages, because Georgia's digits differ in width
    {u"verdana", {u"dejavu sans"}},
    {u"tahoma", {u"dejavu sans condensed", u"dejavu sans"}, 1118, 1305},
    {u"trebuchet ms", {u"liberation sans", u"dejavu sans"}, 1074, 1200},
    {u"segoe ui", {u"liberation sans", u"dejavu sans"}, 1104},
    {u"lucida console", {u"dejavu sans mono"}},
    {u"consolas", {u"dejavu sans mono"}, 1126},
    // The default fonts of new reports in East Asia. Their digits are as narrow as those of Times, and so are
    // those of Liberation Serif; Liberation Sans must be narrowed.
    {u"\u65B0\u7D30\u660E\u9AD4", {u"liberation serif"}},
    {u"\uFF4D\uFF53 \uFF50\u30B4\u30B7\u30C3\u30AF", {u"liberation sans"}, digitsOfTimes},
    {u"\uBC14\uD0D5", {u"liberation serif"}},
    {u"\u5B8B\u4F53", {u"liberation serif"}},
};

struct Family {
    CString name;
    std::vector<std::size_t> entries;
};

// An installed font, with the name under which it was found.
struct Choice {
    const InstalledFont* entry = nullptr;
    CString family;
    LONG digits = 0;  // the width of the wanted family's digits, see `Substitute`
    const SymbolLetters* letters = nullptr;
    explicit operator bool() const { return entry != nullptr; }
};

// Fonts that turned out to be damaged while one was being chosen.
using DamagedEntries = std::vector<const InstalledFont*>;

bool isIn(const DamagedEntries& damaged, const InstalledFont& entry) {
    return std::ranges::find(damaged, &entry) != damaged.end();
}

// The result of one search for installed fonts. It never changes.
class FontList {
public:
    FontList() = default;
    explicit FontList(InstalledFonts found)
        : entries_(std::move(found.fonts)), familyForEastAsia_(inSmallLetters(found.familyForEastAsia)) {
        for (std::size_t i = 0; i < entries_.size(); ++i) {
            for (const CString& name : entries_[i].names) {
                Family& family = families_[inSmallLetters(name)];
                family.name = name;
                family.entries.push_back(i);
            }
        }
    }
    FontList(const FontList&) = delete;
    FontList& operator=(const FontList&) = delete;

    bool empty() const { return entries_.empty(); }
    bool hasSameFonts(const FontList& other) const {
        const auto placeOf = [](const InstalledFont& entry) { return std::tie(entry.path, entry.index); };
        return std::ranges::equal(entries_, other.entries_, {}, placeOf, placeOf);
    }

    // Finds a font of the wanted family, or else of one that may replace it.
    Choice findByName(const LOGFONTW& font, const DamagedEntries& damaged = {}) const {
        TextView name = font.faceName();
        if (name.starts_with(u'@')) name.remove_prefix(1);  // the mark of a font for vertical text
        const CString wanted = inSmallLetters(name);
        if (Choice choice = best(wanted, font, damaged)) return choice;
        for (const Substitute& substitute : substitutes) {
            if (wanted != substitute.wanted) continue;
            for (const TextView family : substitute.instead) {
                if (Choice choice = best(family, font, damaged)) {
                    choice.digits =
                        font.lfWeight >= minBoldWeight ? substitute.boldDigits : substitute.digits;
                    return choice;
                }
            }
        }
        return {};
    }

    Choice find(const LOGFONTW& font, const DamagedEntries& damaged) const {
        if (Choice choice = findByName(font, damaged)) return choice;
        if (const SymbolLetters* const letters = SymbolLetters::of(font.faceName())) {
            if (Choice choice = findCharacter(letters->symbols.front(), damaged)) {
                choice.family = choice.entry->names.front();
                choice.letters = letters;
                return choice;
            }
        }
        const BYTE family = font.lfPitchAndFamily & 0xF0;
        const bool fixed = family == fontFamily::modern || (font.lfPitchAndFamily & 0x3) == fontPitch::fixed;
        const TextView general[] = {fixed                         ? u"liberation mono"
                                    : family == fontFamily::roman ? u"liberation serif"
                                                                  : u"liberation sans",
                                    fixed                         ? u"dejavu sans mono"
                                    : family == fontFamily::roman ? u"dejavu serif"
                                                                  : u"dejavu sans"};
        for (const TextView next : general) {
            if (Choice choice = best(next, font, damaged)) return choice;
        }
        const Choice any = findCharacter(U'a', damaged);
        return any ? best(inSmallLetters(any.entry->names.front()), font, damaged) : any;
    }

    // Finds a font that has the character, if possible an upright one of normal weight. Tries the well-known
    // families first, then the one for the user's language, then fonts called "Sans", because others may be
    // medieval or made for headings.
    Choice findCharacter(char32_t character, const DamagedEntries& damaged) const {
        const LOGFONTW plain;
        for (const TextView family :
             {TextView(u"liberation sans"), TextView(u"dejavu sans"), familyForEastAsia_.view()}) {
            const Choice choice = best(family, plain, damaged);
            if (choice && choice.entry->characters.has(character)) return choice;
        }
        const InstalledFont* upright = nullptr;
        const InstalledFont* any = nullptr;
        for (const InstalledFont& entry : entries_) {
            if (!entry.characters.has(character) || isIn(damaged, entry)) continue;
            if (!any) any = &entry;
            if (entry.italic || entry.weight != normalWeight || entry.width != 100) continue;
            if (inSmallLetters(entry.names.front()).find(u"sans") >= 0) return {&entry, {}};
            if (!upright) upright = &entry;
        }
        return {upright ? upright : any, {}};
    }

private:
    Choice best(const CString& family, const LOGFONTW& font, const DamagedEntries& damaged) const {
        const auto found = families_.find(family);
        if (found == families_.end()) return {};
        // Limits the weight, because a report's file may contain any number.
        const LONG weight = font.lfWeight ? std::clamp<LONG>(font.lfWeight, 0, 1000) : normalWeight;
        const InstalledFont* best = nullptr;
        LONG bestDistance = 0;
        for (const std::size_t i : found->second.entries) {
            const InstalledFont& entry = entries_[i];
            if (isIn(damaged, entry)) continue;
            const LONG distance = std::abs(entry.weight - weight) + std::abs(entry.width - 100) * 100 +
                                  (entry.italic != (font.lfItalic != 0) ? 2000 : 0);
            if (!best || distance < bestDistance) {
                best = &entry;
                bestDistance = distance;
            }
        }
        return {best, found->second.name};
    }

    std::vector<InstalledFont> entries_;
    CString familyForEastAsia_;
    std::unordered_map<CString, Family> families_;
};

struct Catalogue {
    using Clock = std::chrono::steady_clock;
    std::shared_mutex lock;
    std::vector<std::string> folders;  // the only folders to search; if empty, those of the system
    std::shared_ptr<const FontList> installed;
    Clock::time_point nextLook = Clock::time_point::max();
    std::unordered_map<char32_t, BYTE> fallbackNumbers;
    // Fallback faces by their numbers, which stay valid for the life of the process, because placed glyphs
    // contain them.
    std::array<std::atomic<const FontFace*>, 256> fallbacks{};

    std::shared_ptr<const FontList> fonts() {
        const auto isKnown = [&] { return installed && Clock::now() < nextLook; };
        {
            const std::shared_lock guard(lock);
            if (isKnown()) return installed;
        }
        const std::lock_guard guard(lock);
        if (isKnown()) return installed;
        auto found = std::make_shared<const FontList>(findInstalledFonts(folders));
        constexpr std::chrono::milliseconds soon{100}, later{1000};
        if (!canOpenFiles()) {
            // Ignores `found`, which may lack fonts because the process can't open more files. Without an
            // earlier result, returns no fonts for now, because that is better than a wrong one.
            if (!installed) return std::make_shared<const FontList>();
            nextLook = Clock::now() + soon;
            return installed;
        }
        // Stops searching once two searches find the same fonts. The first may have missed some while files
        // couldn't be opened.
        if (installed && !found->empty() && found->hasSameFonts(*installed)) {
            nextLook = Clock::time_point::max();
            return installed;
        }
        installed = std::move(found);
        fallbackNumbers.clear();
        nextLook = Clock::now() + (installed->empty() ? soon : later);
        return installed;
    }

    struct Opened {
        std::shared_ptr<const FontList> fonts;
        Choice choice;
        const FontFace* face = nullptr;
    };
    using Choose = std::function<Choice(const FontList&, const DamagedEntries&)>;

    Opened open(const Choose& choose) {
        Opened opened = openFrom(fonts(), choose);
        if (opened.face || !opened.choice) return opened;
        if (!isFontReadable(opened.choice.entry->path)) {
            // Searches again, because the file has disappeared since the last search, for instance in an
            // update of its package.
            {
                const std::lock_guard guard(lock);
                if (installed == opened.fonts) nextLook = Clock::time_point::min();
            }
            opened = openFrom(fonts(), choose);
        }
        // Tries other fonts if the file is damaged or still being written. The file stays in the list of
        // fonts, so that later calls try it again. Only `fallbackFor` keeps the other font for a character
        // until the list changes.
        DamagedEntries damaged;
        for (Opened next = opened; next.choice && canOpenFiles();) {
            if (next.face) return next;
            damaged.push_back(next.choice.entry);
            next = openFrom(opened.fonts, choose, damaged);
        }
        return opened;
    }

private:
    static Opened openFrom(std::shared_ptr<const FontList> fonts, const Choose& choose,
                           const DamagedEntries& damaged = {}) {
        Opened opened{std::move(fonts), {}};
        opened.choice = choose(*opened.fonts, damaged);
        if (const InstalledFont* entry = opened.choice.entry)
            opened.face = FontFace::open(entry->path, entry->index, opened.choice.letters);
        return opened;
    }
};

Catalogue& catalogue() {
    static Catalogue& only = *new Catalogue;
    return only;
}

}  // namespace

void FontCatalogue::useFolders(const std::vector<std::string>& folders) {
    Catalogue& all = catalogue();
    const std::lock_guard guard(all.lock);
    all.folders = folders;
    all.installed.reset();
    all.fallbackNumbers.clear();
}

FontMatch FontCatalogue::match(const LOGFONTW& font) {
    const auto [fonts, choice, face] = catalogue().open(
        [&](const FontList& list, const DamagedEntries& damaged) { return list.find(font, damaged); });
    FontMatch match;
    match.face = face;
    if (!face) return match;
    match.family = choice.family;
    const InstalledFont* const entry = choice.entry;
    const LONG weight = font.lfWeight ? font.lfWeight : normalWeight;
    match.embolden = weight >= minBoldWeight && entry->weight < minBoldWeight;
    match.weight = match.embolden ? boldWeight : entry->weight;
    match.slant = font.lfItalic && !entry->italic;
    const double digit = static_cast<double>(face->plainGlyph(u'0').advance) / face->metrics().unitsPerEm;
    if (choice.digits > 0 && digit > 0) match.stretch = std::min(choice.digits / 2048.0 / digit, 1.0);
    match.pitchAndFamily =
        match.face->metrics().family | (entry->fixed ? fontPitch::fixed : fontPitch::variable);
    return match;
}

bool FontCatalogue::has(TextView family) {
    LOGFONTW font;
    font.setFaceName(family);
    return static_cast<bool>(catalogue().fonts()->findByName(font));
}

BYTE FontCatalogue::fallbackFor(char32_t character) {
    Catalogue& all = catalogue();
    {
        const std::shared_lock guard(all.lock);
        const auto known = all.fallbackNumbers.find(character);
        if (known != all.fallbackNumbers.end()) return known->second;
    }
    const auto [fonts, choice, face] = all.open([&](const FontList& list, const DamagedEntries& damaged) {
        return list.findCharacter(character, damaged);
    });
    const std::lock_guard guard(all.lock);
    // Finds the number of the face, or the first free one. 0 means no face.
    unsigned number = face ? 1 : 0;
    while (number && number < all.fallbacks.size() && all.fallbacks[number] && all.fallbacks[number] != face)
        ++number;
    if (number == all.fallbacks.size()) number = 0;
    if (number) all.fallbacks[number] = face;
    const auto result = static_cast<BYTE>(number);
    // Remembers the result only if it is final: not if a font couldn't be read, or the list of fonts is no
    // longer in use.
    if (fonts == all.installed && (face || !choice)) all.fallbackNumbers.emplace(character, result);
    return result;
}

const FontFace& FontCatalogue::fallback(BYTE number) {
    return *catalogue().fallbacks[number].load(std::memory_order_acquire);
}

}  // namespace varnock
