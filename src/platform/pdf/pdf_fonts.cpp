#include "platform/pdf/pdf_fonts.h"

#include <cassert>

#include <hb-ot.h>
#include <hb-subset.h>

namespace varnock::pdf {

namespace {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

constexpr hb_tag_t trueTypeOutlines = HB_TAG('g', 'l', 'y', 'f');
constexpr hb_tag_t compactOutlines = HB_TAG('C', 'F', 'F', ' ');

hb_face_t* tablesOf(const FontFace& face) {
    return hb_font_get_face(face.shaper());
}

Owned<hb_blob_t> tableOf(hb_face_t* face, hb_tag_t tag) {
    return {hb_face_reference_table(face, tag), hb_blob_destroy};
}

std::string_view bytesOf(const Owned<hb_blob_t>& blob) {
    unsigned size = 0;
    const char* bytes = hb_blob_get_data(blob.get(), &size);
    return {bytes, size};
}

// Fixes the weight, width and other properties of a variable font to those of the face, because PDF files
// don't support variable fonts. Returns false for other fonts.
bool pinInstance(hb_subset_input_t* input, const FontFace& face) {
    unsigned count = 0;
    const float* places = hb_font_get_var_coords_design(face.shaper(), &count);
    const unsigned axisCount = hb_ot_var_get_axis_count(tablesOf(face));
    for (unsigned i = 0; i < axisCount; ++i) {
        hb_ot_var_axis_info_t axis;
        unsigned one = 1;
        hb_ot_var_get_axis_infos(tablesOf(face), i, &one, &axis);
        hb_subset_input_pin_axis_location(input, face.drawnTables(), axis.tag,
                                          i < count ? places[i] : axis.default_value);
    }
    return axisCount > 0;
}

// A font file with the glyphs of one face that a document uses.
struct Subset {
    Owned<hb_subset_plan_t> plan;
    Owned<hb_blob_t> file;
    Owned<hb_face_t> face;
};

std::optional<Subset> cutSubset(const FontFace& face, const auto& glyphs, bool keepNumbers) {
    const Owned<hb_subset_input_t> input(hb_subset_input_create_or_fail(), hb_subset_input_destroy);
    if (!input) throw std::bad_alloc();
    for (const auto* glyph : glyphs) hb_set_add(hb_subset_input_glyph_set(input.get()), glyph->number);
    unsigned flags = HB_SUBSET_FLAGS_NOTDEF_OUTLINE;
    if (keepNumbers) flags |= HB_SUBSET_FLAGS_RETAIN_GIDS;
    // Removes hints, because they only fit the default outlines.
    if (pinInstance(input.get(), face)) flags |= HB_SUBSET_FLAGS_NO_HINTING;
    hb_subset_input_set_flags(input.get(), flags);
    Owned<hb_subset_plan_t> plan(hb_subset_plan_create_or_fail(face.drawnTables(), input.get()),
                                 hb_subset_plan_destroy);
    if (!plan) return {};
    const Owned<hb_face_t> made(hb_subset_plan_execute_or_fail(plan.get()), hb_face_destroy);
    if (!made) return {};
    Owned<hb_blob_t> file(hb_face_reference_blob(made.get()), hb_blob_destroy);
    Owned<hb_face_t> read(hb_face_create(file.get(), 0), hb_face_destroy);
    return Subset{std::move(plan), std::move(file), std::move(read)};
}

// Whether the glyphs have the same sizes in the subset as in their face.
bool drawsGlyphs(const Subset& subset, const auto& glyphs) {
    constexpr int rounding = 2;  // sizes may differ by this in the subset of a variable font
    const hb_map_t* numbers = hb_subset_plan_old_to_new_glyph_mapping(subset.plan.get());
    const Owned<hb_font_t> font(hb_font_create(subset.face.get()), hb_font_destroy);
    return std::ranges::all_of(glyphs, [&](const auto* glyph) {
        const hb_codepoint_t number = hb_map_get(numbers, glyph->number);
        hb_glyph_extents_t ink{};
        hb_font_get_glyph_extents(font.get(), number, &ink);
        const auto isAbout = [](int value, int expected) { return std::abs(value - expected) <= rounding; };
        return isAbout(ink.x_bearing, glyph->left) && isAbout(ink.x_bearing + ink.width, glyph->right) &&
               isAbout(ink.y_bearing, glyph->top) && isAbout(-ink.y_bearing - ink.height, glyph->bottom) &&
               isAbout(hb_font_get_glyph_h_advance(font.get(), number), glyph->advance);
    });
}

}  // namespace

EmbeddedFace::EmbeddedFace(const FontFace& face)
    : face_(face),
      hasTrueTypeOutlines_(!bytesOf(tableOf(tablesOf(face), trueTypeOutlines)).empty()),
      glyphCount_(hb_face_get_glyph_count(tablesOf(face))),
      pages_(glyphCount_ / std::tuple_size_v<GlyphPage> + 1) {}

EmbeddedFace::Glyph& EmbeddedFace::useFirst(std::uint32_t number) {
    if (number >= glyphCount_) return use(0);
    auto& page = pages_[number / std::tuple_size_v<GlyphPage>];
    if (!page) page = std::make_unique<GlyphPage>();
    Glyph& glyph = *find(number);
    hb_glyph_extents_t ink{};
    hb_font_get_glyph_extents(face_.shaper(), number, &ink);
    glyph.isUsed = true;
    glyph.number = static_cast<WORD>(number);
    // Assigns codes in the order of first use, which keeps the subset and its tables short. 0 is for missing
    // characters.
    if (hasTrueTypeOutlines_) {
        glyph.code = number == 0 ? WORD{0} : ++lastCode_;
    } else {
        glyph.code = face_.ownCodes().empty() ? glyph.number : face_.ownCodes()[number];
    }
    for (const char byte : {static_cast<char>(glyph.code >> 8), static_cast<char>(glyph.code)}) {
        const bool isEscaped = byte == '(' || byte == ')' || byte == '\\' || byte == '\r';
        if (isEscaped) glyph.escapedCode[glyph.escapedLength++] = '\\';
        glyph.escapedCode[glyph.escapedLength++] = byte == '\r' ? 'r' : byte;
    }
    used_.push_back(&glyph);
    glyph.advance = static_cast<WORD>(hb_font_get_glyph_h_advance(face_.shaper(), number));
    glyph.left = static_cast<std::int16_t>(ink.x_bearing);
    glyph.right = static_cast<std::int16_t>(ink.x_bearing + ink.width);
    glyph.top = static_cast<std::int16_t>(ink.y_bearing);
    glyph.bottom = static_cast<std::int16_t>(-ink.y_bearing - ink.height);
    reach_ = {std::max<LONG>(reach_.left, -glyph.left), std::max<LONG>(reach_.top, glyph.top),
              std::max<LONG>(reach_.right, glyph.right - glyph.advance),
              std::max<LONG>(reach_.bottom, glyph.bottom)};
    return glyph;
}

bool EmbeddedFace::learnText(Glyph& glyph, TextView text) {
    constexpr std::size_t longest = 16;
    // The glyph for missing characters gets no text, as it stands for many.
    if (glyph.code == 0 || text.empty() || text.size() > longest) return false;
    // The blank's glyph also shows no-break spaces and invisible characters, but its text is always a blank:
    // PDF viewers read a glyph as the same text wherever it is used.
    const bool isBlank = glyph.number == face_.glyph(u' ');
    const auto [known, isNew] = texts_.try_emplace(glyph.code, isBlank ? TextView(u" ") : text);
    if (isNew && known->second.length() == 1) glyph.character = known->second[0];
    return known->second == text;
}

const EmbeddedFace::Glyph* EmbeddedFace::findPlain(char16_t character) const {
    const std::uint32_t number = face_.plainGlyph(character).glyph;
    const Glyph* const glyph = number ? find(number) : nullptr;
    return glyph && glyph->isUsed && glyph->character == character ? glyph : nullptr;
}

// Returns the name of the face after a prefix of six letters, which distinguishes this subset from others of
// the face.
std::string EmbeddedFace::subsetName() const {
    std::uint32_t mark = 2166136261U;
    for (const Glyph* glyph : used_) mark = (mark ^ glyph->number) * 16777619U;
    std::string name;
    for (int i = 0; i < 6; ++i, mark /= 26) name += static_cast<char>('A' + mark % 26);
    return name + '+' + (face_.plainName().empty() ? "Font" : face_.plainName());
}

bool EmbeddedFace::writeOutlines(File& file, Syntax& descriptor) {
    // Keeps the glyph numbers of CFF fonts without codes of their own (CIDs), because PDF viewers find their
    // glyphs by number. All other fonts have a map from codes to glyphs.
    const bool keepNumbers = !hasTrueTypeOutlines_ && face_.ownCodes().empty();
    const std::optional<Subset> subset = cutSubset(face_, used_, keepNumbers);
    if (!subset) return false;
    if (!drawsGlyphs(*subset, used_)) {
        // Makes the subset again to find the cause: HarfBuzz silently leaves out glyphs if memory is
        // exhausted, but two equal results mean that the face itself is at fault.
        const std::optional<Subset> second = cutSubset(face_, used_, keepNumbers);
        if (!second || bytesOf(second->file) != bytesOf(subset->file)) throw std::bad_alloc();
    }
    const hb_map_t* numbers = hb_subset_plan_old_to_new_glyph_mapping(subset->plan.get());
    if (hasTrueTypeOutlines_) {
        std::string places(2 * (std::size_t{lastCode_} + 1), '\0');
        for (const Glyph* glyph : used_) {
            const hb_codepoint_t place = hb_map_get(numbers, glyph->number);
            places[2 * std::size_t{glyph->code}] = static_cast<char>(place >> 8);
            places[2 * std::size_t{glyph->code} + 1] = static_cast<char>(place);
        }
        Syntax map;
        map << std::string_view(places);
        file.putStream(glyphMap_ = file.reserve(), {}, std::move(map), File::Packing::fast);
    }
    const Owned<hb_blob_t> compact = tableOf(subset->face.get(), compactOutlines);
    Syntax entries;
    Syntax data;
    if (hasTrueTypeOutlines_) {
        data << bytesOf(subset->file);
        entries << "/Length1 " << data.size();
    } else {
        data << bytesOf(compact);
        entries << "/Subtype/CIDFontType0C";
    }
    if (data.size() == 0) return false;
    const Reference number = file.reserve();
    file.putStream(number, std::move(entries), std::move(data), File::Packing::fast);
    descriptor << (hasTrueTypeOutlines_ ? "/FontFile2 " : "/FontFile3 ") << number;
    return true;
}

Syntax EmbeddedFace::characterMap() const {
    constexpr std::size_t maxInList = 100;
    Syntax map;
    map << "/CIDInit/ProcSet findresource begin 12 dict begin begincmap\n"
           "/CIDSystemInfo<</Registry(Adobe)/Ordering(UCS)/Supplement 0>>def\n"
           "/CMapName/Adobe-Identity-UCS def/CMapType 2 def\n"
           "1 begincodespacerange\n<0000> <FFFF>\nendcodespacerange\n";
    auto next = texts_.begin();
    for (std::size_t left = texts_.size(); left > 0;) {
        const std::size_t count = std::min(left, maxInList);
        map << count << "beginbfchar\n";
        for (std::size_t i = 0; i < count; ++i, ++next) {
            const char16_t code = next->first;
            map.addHex({&code, 1}) << " ";
            map.addHex(next->second) << "\n";
        }
        map << "endbfchar\n";
        left -= count;
    }
    map << "endcmap CMapName currentdict/CMap defineresource pop end end";
    return map;
}

bool EmbeddedFace::write(File& file) {
    std::ranges::sort(used_, {}, &Glyph::code);
    name_ = subsetName();
    const FontFace::Metrics& metrics = face_.metrics();
    const auto thousandths = [&](LONG units) { return std::int64_t{units} * 1000 / metrics.unitsPerEm; };
    RECT ink;
    for (const Glyph* glyph : used_) {
        ink = {std::min<LONG>(ink.left, glyph->left), std::max<LONG>(ink.top, glyph->top),
               std::max<LONG>(ink.right, glyph->right), std::max<LONG>(ink.bottom, glyph->bottom)};
    }
    constexpr int symbolic = 4;
    constexpr int italic = 64;
    Syntax descriptor;
    descriptor << "<</Type/FontDescriptor/FontName/" << name_ << "/Flags "
               << (symbolic | (face_.isItalic() ? italic : 0)) << "/FontBBox[" << thousandths(ink.left)
               << -thousandths(ink.bottom) << thousandths(ink.right) << thousandths(ink.top)
               << "]/ItalicAngle " << (face_.isItalic() ? -12 : 0) << "/Ascent "
               << thousandths(metrics.ascent) << "/Descent " << -thousandths(metrics.descent) << "/CapHeight "
               << thousandths(metrics.ascent) << "/StemV " << face_.weight() / 5;
    if (!writeOutlines(file, descriptor)) return false;
    descriptor << ">>";
    file.put(descriptor_ = file.reserve(), std::move(descriptor));
    file.putStream(characterMap_ = file.reserve(), {}, characterMap(), File::Packing::fast);
    return true;
}

void EmbeddedFace::writeSize(File& file, Reference number, const ScaledFont& size) const {
    assert(!name_.empty());
    Syntax widths;
    widths << "<</Type/Font/Subtype" << (hasTrueTypeOutlines_ ? "/CIDFontType2" : "/CIDFontType0")
           << "/BaseFont/" << name_ << "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"
           << "/FontDescriptor " << descriptor_;
    if (hasTrueTypeOutlines_) widths << "/CIDToGIDMap " << glyphMap_;
    widths << "/W[";
    // Writes successive codes as the first code, followed by a list of their widths.
    for (std::size_t i = 0; i < used_.size(); ++i) {
        const Glyph& glyph = *used_[i];
        if (i == 0 || glyph.code != used_[i - 1]->code + 1)
            widths << (i == 0 ? "" : "]") << glyph.code << "[";
        widths << size.toDevice(glyph.advance) * 1000.0 / (size.em * size.stretch);
    }
    widths << "]]>>";
    const Reference descendant = file.reserve();
    file.put(descendant, std::move(widths));

    Syntax font;
    font << "<</Type/Font/Subtype/Type0/BaseFont/" << name_ << "/Encoding/Identity-H/DescendantFonts["
         << descendant << "]/ToUnicode " << characterMap_ << ">>";
    file.put(number, std::move(font));
}

const Fonts::Font::Character* Fonts::Font::learnPlain(char16_t character) {
    const EmbeddedFace::Glyph* const glyph = face->findPlain(character);
    if (!glyph) return nullptr;
    auto& page = characters[character >> 8];
    if (!page) page = std::make_unique<std::array<Character, 256>>();
    return &((*page)[character & 0xFF] = {size.toDevice(glyph->advance), size.toDevice(glyph->left),
                                          size.toDevice(glyph->right), glyph->number, glyph->escapedLength,
                                          glyph->escapedCode});
}

Fonts::Font* Fonts::findOther(const ScaledFont& size) {
    const auto known = byKey_.find(keyOf(size));
    if (known == byKey_.end()) return nullptr;
    last_ = known->second;
    return last_;
}

const Fonts::Font& Fonts::add(const ScaledFont& size) {
    const auto sameFace =
        std::ranges::find(fonts_, size.face, [](const Font& font) { return font.size.face; });
    EmbeddedFace* face = sameFace != fonts_.end() ? sameFace->face : &faces_.emplace_back(*size.face);
    fonts_.push_back({size, face, fonts_.size()});
    last_ = &fonts_.back();
    byKey_.emplace(keyOf(size), last_);
    return *last_;
}

bool Fonts::write(File& file, Reference dictionary) {
    for (EmbeddedFace& face : faces_) {
        if (!face.write(file)) return false;
    }
    Syntax names;
    names << "<<";
    for (const Font& font : fonts_) {
        const Reference number = file.reserve();
        font.face->writeSize(file, number, font.size);
        names << "/F" << font.number << number;
    }
    names << ">>";
    file.put(dictionary, std::move(names));
    return true;
}

}  // namespace varnock::pdf
