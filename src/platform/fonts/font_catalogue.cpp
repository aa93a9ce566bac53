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

// Families with the same character widths come first, so that lines break as the author saw them.
struct Substitute {
    TextView wanted;
    std::initializer_list<TextView> instead;
    // The width of the wanted family's digits, in 2048ths of the size. Wider ones are narrowed to it, since
    // fields are only as wide as their numbers. 0 where all that is listed fits.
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
    {u"georgia", {u"dejavu serif"}, 1122, 1274},  // on average: they differ
    {u"verdana", {u"dejavu sans"}},
    {u"tahoma", {u"dejavu sans condensed", u"dejavu sans"}, 1118, 1305},
    {u"trebuchet ms", {u"liberation sans", u"dejavu sans"}, 1074, 1200},
    {u"segoe ui", {u"liberation sans", u"dejavu sans"}, 1104},
    {u"lucida console", {u"dejavu sans mono"}},
    {u"consolas", {u"dejavu sans mono"}, 1126},
    // New reports in East Asia name these, which have narrow digits. The second is the only plain one.
    {u"\u65B0\u7D30\u660E\u9AD4", {u"liberation serif"}},
    {u"\uFF4D\uFF53 \uFF50\u30B4\u30B7\u30C3\u30AF", {u"liberation sans"}, digitsOfTimes},
    {u"\uBC14\uD0D5", {u"liberation serif"}},
    {u"\u5B8B\u4F53", {u"liberation serif"}},
};

struct Family {
    CString name;
    std::vector<std::size_t> entries;
};

// A face under the name by which it was found.
struct Choice {
    const InstalledFont* entry = nullptr;
    CString family;
    LONG digits = 0;  // as in `Substitute`
    const SymbolLetters* letters = nullptr;
    explicit operator bool() const { return entry != nullptr; }
};

// Faces that turned out to be damaged while a choice was made.
using DamagedEntries = std::vector<const InstalledFont*>;

bool isIn(const DamagedEntries& damaged, const InstalledFont& entry) {
    return std::ranges::find(damaged, &entry) != damaged.end();
}

// What one look at the installed fonts found. Never changed afterwards.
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

    // The family itself or one of the same widths.
    Choice findByName(const LOGFONTW& font, const DamagedEntries& damaged = {}) const {
        TextView name = font.faceName();
        if (name.starts_with(u'@')) name.remove_prefix(1);  // upright characters for vertical lines
        const CString wanted = inSmallLetters(name);
        if (Choice choice = best(wanted, font, damaged)) return choice;
        for (const Substitute& substitute : substitutes) {
            if (wanted != substitute.wanted) continue;
            for (const TextView family : substitute.instead) {
                if (Choice choice = best(family, font, damaged)) {
                    choice.digits = font.lfWeight >= leastBold ? substitute.boldDigits : substitute.digits;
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

    // Takes upright faces of normal weight, the well-known families first, then that of the user's language,
    // then one called "Sans": that is plain, while the first by name may be medieval or made for headings.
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
        // From files, which may have any number.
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
    std::vector<std::string> folders;  // none: all that the system names
    std::shared_ptr<const FontList> installed;
    Clock::time_point nextLook = Clock::time_point::max();
    std::unordered_map<char32_t, BYTE> fallbackNumbers;
    // Numbers stay valid for the process: glyphs that were placed carry them.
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
            // Better no font for now than the wrong ones. Those that were found before still serve.
            if (!installed) return std::make_shared<const FontList>();
            nextLook = Clock::now() + soon;
            return installed;
        }
        // A search may have missed fonts while files couldn't be opened, so a second one must find the same.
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
            // The file has gone since the search, as with an update of its package.
            {
                const std::lock_guard guard(lock);
                if (installed == opened.fonts) nextLook = Clock::time_point::min();
            }
            opened = openFrom(fonts(), choose);
        }
        // Another serves until a damaged font is mended, or one that is still being written is whole. A
        // character that `fallbackFor` found keeps its font until the list of fonts changes.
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
    match.embolden = weight >= leastBold && entry->weight < leastBold;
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
    // The first free number, or the face's own; 0 stands for none.
    unsigned number = face ? 1 : 0;
    while (number && number < all.fallbacks.size() && all.fallbacks[number] && all.fallbacks[number] != face)
        ++number;
    if (number == all.fallbacks.size()) number = 0;
    if (number) all.fallbacks[number] = face;
    const auto result = static_cast<BYTE>(number);
    // A font that couldn't be read now, or a list of fonts that isn't kept, says nothing about the next time.
    if (fonts == all.installed && (face || !choice)) all.fallbackNumbers.emplace(character, result);
    return result;
}

const FontFace& FontCatalogue::fallback(BYTE number) {
    return *catalogue().fallbacks[number].load(std::memory_order_acquire);
}

}  // namespace varnock
