#include "platform/fonts/font_face.h"

#include <cairo-ft.h>
#include <fcntl.h>
#include <hb-ot.h>
#include <hb.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>
#include FT_CID_H

#include <algorithm>
#include <cmath>
#include <fstream>
#include <map>
#include <mutex>
#include <new>
#include <span>
#include <tuple>

#include "platform/base/own_descriptor.h"

namespace varnock {

namespace {

template <auto destroy>
struct Release {
    void operator()(auto* object) const { destroy(object); }
};
using FontBlob = std::unique_ptr<hb_blob_t, Release<hb_blob_destroy>>;

// A table of the font, or its whole file. Values past the end read as 0.
class FontTable {
public:
    explicit FontTable(hb_blob_t* owned) : blob_(owned) {
        bytes_ = reinterpret_cast<const BYTE*>(hb_blob_get_data(owned, &size_));
    }
    FontTable(hb_face_t* face, hb_tag_t tag) : FontTable(hb_face_reference_table(face, tag)) {}

    bool empty() const { return size_ == 0; }
    std::uint64_t size() const { return size_; }
    std::uint64_t longAt(std::uint64_t offset) const {
        return std::uint64_t{unsignedAt(offset)} << 16 | unsignedAt(offset + 2);
    }
    WORD unsignedAt(std::uint64_t offset) const {
        return offset + 2 <= size_ ? static_cast<WORD>(bytes_[offset] << 8 | bytes_[offset + 1]) : WORD{0};
    }
    std::int16_t signedAt(std::uint64_t offset) const {
        return static_cast<std::int16_t>(unsignedAt(offset));
    }

private:
    FontBlob blob_;
    const BYTE* bytes_;
    unsigned size_ = 0;
};

bool needsNoShaping(char16_t character) {
    switch (u_charType(character)) {
        case U_NON_SPACING_MARK:
        case U_ENCLOSING_MARK:
        case U_COMBINING_SPACING_MARK:
        case U_CONTROL_CHAR:
        case U_FORMAT_CHAR:
        case U_SURROGATE:
        case U_UNASSIGNED:
            return false;
        default:
            break;
    }
    switch (u_charDirection(character)) {
        case U_RIGHT_TO_LEFT:
        case U_RIGHT_TO_LEFT_ARABIC:
        case U_ARABIC_NUMBER:
            return false;
        default:
            break;
    }
    UErrorCode status = U_ZERO_ERROR;
    switch (uscript_getScript(character, &status)) {
        case USCRIPT_COMMON:
        case USCRIPT_LATIN:
        case USCRIPT_GREEK:
        case USCRIPT_CYRILLIC:
        case USCRIPT_ARMENIAN:
        case USCRIPT_GEORGIAN:
        case USCRIPT_HAN:
        case USCRIPT_HIRAGANA:
        case USCRIPT_KATAKANA:
        case USCRIPT_BOPOMOFO:
            return true;
        case USCRIPT_HANGUL:
            // Whole syllables need no shaping, but single Korean letters do: shaping joins them.
            return character >= 0xAC00;
        default:
            return false;
    }
}

FontFace::Metrics metricsOf(hb_face_t* face, const FontTable& system, const FontTable& horizontal) {
    const FontTable postscript(face, HB_TAG('p', 'o', 's', 't'));
    FontFace::Metrics m;
    m.unitsPerEm = static_cast<LONG>(hb_face_get_upem(face));
    const LONG lineAscent = horizontal.signedAt(4);
    const LONG lineDescent = -horizontal.signedAt(6);
    m.ascent = system.unsignedAt(74);
    m.descent = system.unsignedAt(76);
    if (m.ascent + m.descent == 0) {
        m.ascent = lineAscent;
        m.descent = lineDescent;
    }
    m.externalLeading =
        std::max(0, horizontal.signedAt(8) - (m.ascent + m.descent - (lineAscent + lineDescent)));
    m.averageWidth = system.signedAt(2);
    m.maximumWidth = horizontal.unsignedAt(10);
    if (m.averageWidth <= 0) m.averageWidth = m.maximumWidth;
    // Calculates the middle of underlines and strikeouts, because the tables give their upper edge.
    m.underlineThickness = std::max<LONG>(postscript.signedAt(10), m.unitsPerEm / 40);
    m.underlinePosition =
        (postscript.empty() ? m.unitsPerEm / 10 : -postscript.signedAt(8)) + m.underlineThickness / 2;
    m.strikeoutThickness = system.signedAt(26) > 0 ? system.signedAt(26) : m.underlineThickness;
    m.strikeoutPosition =
        (system.signedAt(28) > 0 ? system.signedAt(28) : m.unitsPerEm * 3 / 10) - m.strikeoutThickness / 2;

    // Derives the family from the font's own classification (PANOSE): fonts with the proportion 9 are
    // monospaced, and text fonts have a number for their kind of serifs.
    const WORD kindAndSerifs = system.unsignedAt(32);
    const int serifs = kindAndSerifs & 0xFF;
    if (system.unsignedAt(34) % 256 == 9) {
        m.family = fontFamily::modern;
    } else if (kindAndSerifs >> 8 == 2 && serifs >= 2) {
        m.family = serifs <= 10 ? fontFamily::roman : fontFamily::swiss;
    }
    return m;
}

std::string plainNameOf(hb_face_t* face) {
    std::string result;
    const auto add = [&](hb_ot_name_id_t id) {
        char own[64] = {};
        unsigned length = sizeof own;
        hb_ot_name_get_utf8(face, id, HB_LANGUAGE_INVALID, &length, own);
        for (const char c : std::string_view(own, length)) {
            const bool isPlain = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
            if (isPlain || c == '-') result += c;
        }
    };
    add(HB_OT_NAME_ID_POSTSCRIPT_NAME);
    // Adds the name of the instance, because all instances of a variable font have the same name.
    if (const unsigned instance = hb_face_get_index(face) >> 16) {
        result += '-';
        add(hb_ot_var_named_instance_get_subfamily_name_id(face, instance - 1));
    }
    return result;
}

// Returns a table of the font if drawing glyphs needs it, such as outlines, hints or widths. Doesn't return
// the character map, because making a subset would walk through all characters.
hb_blob_t* referenceDrawnTable(hb_face_t*, hb_tag_t tag, void* face) {
    static constexpr std::array<std::string_view, 14> drawn = {"glyf", "loca", "cvt ", "fpgm", "prep",
                                                               "CFF ", "head", "hhea", "hmtx", "maxp",
                                                               "fvar", "avar", "gvar", "HVAR"};
    char name[4];
    hb_tag_to_string(tag, name);
    const bool isDrawn = std::ranges::find(drawn, std::string_view(name, 4)) != drawn.end();
    return isDrawn ? hb_face_reference_table(static_cast<hb_face_t*>(face), tag) : hb_blob_get_empty();
}

// Lets the kernel copy the file into memory, so that the process uses only the pages that it reads. Returns
// null if that isn't possible. Checks the limit for file sizes, which includes files in memory: the kernel
// ends a process that exceeds it.
FontBlob copyByKernel(const std::string& path) {
    const Descriptor file(ownDescriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC)));
    struct stat status {};
    rlimit most{};
    if (::fstat(file, &status) != 0 || ::getrlimit(RLIMIT_FSIZE, &most) != 0) return nullptr;
    const auto size = static_cast<std::size_t>(status.st_size);
    if (size > most.rlim_cur || !std::in_range<unsigned>(size)) return nullptr;
    const Descriptor copy(ownDescriptor(::memfd_create("font", MFD_CLOEXEC)));
    if (::sendfile(copy, file, nullptr, size) != status.st_size) return nullptr;
    using Bytes = std::span<char>;
    auto owned = std::make_unique<Bytes>();
    void* const start = ::mmap(nullptr, size, PROT_READ, MAP_SHARED, copy, 0);
    if (start == MAP_FAILED) return nullptr;
    Bytes* const bytes = owned.release();
    *bytes = {static_cast<char*>(start), size};
    return FontBlob(hb_blob_create_or_fail(bytes->data(), static_cast<unsigned>(size),
                                           HB_MEMORY_MODE_READONLY, bytes, [](void* all) {
                                               const std::unique_ptr<Bytes> mapped(static_cast<Bytes*>(all));
                                               ::munmap(mapped->data(), mapped->size());
                                           }));
}

// Copies the file instead of mapping it: a mapped file changes when another program overwrites it, and ends
// the process if it becomes shorter.
FontBlob copyFile(const std::string& path) {
    if (FontBlob copy = copyByKernel(path)) return copy;
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    const std::streamoff size = file.tellg();
    if (size <= 0 || !std::in_range<unsigned>(size)) return nullptr;
    auto copy = std::make_unique_for_overwrite<char[]>(static_cast<std::size_t>(size));
    if (!file.seekg(0).read(copy.get(), size)) return nullptr;
    char* const bytes = copy.release();
    return FontBlob(hb_blob_create_or_fail(bytes, static_cast<unsigned>(size), HB_MEMORY_MODE_READONLY, bytes,
                                           [](void* all) { delete[] static_cast<char*>(all); }));
}

// Whether the file is complete. While it is being written, or if the disk was full, it lists tables beyond
// its end.
bool isWhole(hb_face_t* face) {
    const FontTable file(hb_face_reference_blob(face));
    constexpr unsigned resources = 0x100, collection = HB_TAG('t', 't', 'c', 'f');
    const std::uint64_t kind = file.longAt(0);
    if (kind == resources) return true;  // not checked: a Mac resource file lists its tables elsewhere
    const std::uint64_t list =
        kind == collection ? file.longAt(12 + 4 * (hb_face_get_index(face) & 0xFFFF)) : 0;
    for (unsigned i = 0; i < file.unsignedAt(list + 4); ++i) {
        const std::uint64_t table = list + 12 + 16 * i;
        if (file.longAt(table + 8) + file.longAt(table + 12) > file.size()) return false;
    }
    return true;
}

// Opens the face with FreeType, for the life of the process, like the copy of its file. Returns null if the
// font is damaged.
FT_Face openForDrawing(hb_face_t* face) {
    static std::mutex lock;
    const std::lock_guard guard(lock);
    static const FT_Library library = [] {
        FT_Library made = nullptr;
        if (FT_Init_FreeType(&made) != 0) throw std::bad_alloc();
        return made;
    }();
    hb_blob_t* const file = hb_face_reference_blob(face);
    unsigned size = 0;
    const char* const bytes = hb_blob_get_data(file, &size);
    FT_Face opened = nullptr;
    const FT_Error error = FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(bytes), size,
                                              hb_face_get_index(face), &opened);
    hb_blob_destroy(file);
    if (error == FT_Err_Out_Of_Memory) throw std::bad_alloc();
    if (error != 0) return nullptr;
    // Hides from cairo that the font is variable, because cairo would request the list of instances and never
    // free it. The face still has the instance that its index names.
    opened->face_flags &= ~FT_FACE_FLAG_MULTIPLE_MASTERS;
    return opened;
}

std::vector<WORD> ownCodesOf(FT_Face face, unsigned glyphCount) {
    std::vector<WORD> codes;
    FT_Bool hasCodes = false;
    if (FT_Get_CID_Is_Internally_CID_Keyed(face, &hasCodes) || !hasCodes) return codes;
    for (FT_UInt glyph = 0; glyph < glyphCount; ++glyph) {
        FT_UInt code = 0;
        FT_Get_CID_From_Glyph_Index(face, glyph, &code);
        codes.push_back(static_cast<WORD>(code));
    }
    return codes;
}

hb_font_t* withSymbols(hb_font_t* font, const SymbolLetters& letters) {
    static hb_font_funcs_t* const functions = [] {
        hb_font_funcs_t* const made = hb_font_funcs_create();
        const auto findGlyph = [](hb_font_t* own, void* known, hb_codepoint_t character,
                                  hb_codepoint_t* glyph, void*) -> hb_bool_t {
            return hb_font_get_nominal_glyph(hb_font_get_parent(own),
                                             static_cast<const SymbolLetters*>(known)->symbolFor(character),
                                             glyph);
        };
        hb_font_funcs_set_nominal_glyph_func(made, findGlyph, nullptr, nullptr);
        hb_font_funcs_make_immutable(made);
        return made;
    }();
    hb_font_t* const made = hb_font_create_sub_font(font);
    hb_font_set_funcs(made, functions, const_cast<SymbolLetters*>(&letters), nullptr);
    hb_font_destroy(font);
    return made;
}

}  // namespace

const FontFace* FontFace::open(const std::string& path, unsigned index, const SymbolLetters* letters) {
    using Key = std::tuple<std::string, unsigned, const SymbolLetters*>;
    static std::mutex lock;
    static auto& faces = *new std::map<Key, std::unique_ptr<FontFace>>;
    const std::lock_guard guard(lock);
    const auto known = faces.find({path, index, letters});
    if (known != faces.end()) return known->second.get();
    std::unique_ptr<FontFace> face(new FontFace);
    // If another face of this file is already open, uses that face's copy of the file. Copies the file again
    // if the old copy lacks this face, because the file may have been replaced since.
    const auto other = faces.lower_bound({path, 0, nullptr});
    const bool isUsable =
        (other != faces.end() && std::get<0>(other->first) == path &&
         face->load(FontBlob(hb_face_reference_blob(hb_font_get_face(other->second->font_))).get(), index,
                    letters)) ||
        face->load(copyFile(path).get(), index, letters);
    // Doesn't remember a file that can't be read or used: the cause may be a lack of memory, and the next
    // attempt may succeed.
    if (!isUsable) return nullptr;
    return faces.emplace(Key(path, index, letters), std::move(face)).first->second.get();
}

bool FontFace::load(hb_blob_t* file, unsigned index, const SymbolLetters* letters) {
    const std::unique_ptr<hb_face_t, Release<hb_face_destroy>> owned(hb_face_create(file, index));
    hb_face_t* const face = owned.get();
    const FontTable system(face, HB_TAG('O', 'S', '/', '2'));
    const FontTable horizontal(face, HB_TAG('h', 'h', 'e', 'a'));
    if (hb_face_get_glyph_count(face) == 0 || horizontal.empty() || !isWhole(face)) return false;
    FT_Face const drawn = openForDrawing(face);
    if (!drawn) return false;
    ownCodes_ = ownCodesOf(drawn, hb_face_get_glyph_count(face));
    outlines_[false] = cairo_ft_font_face_create_for_ft_face(drawn, FT_LOAD_NO_BITMAP);
    metrics_ = metricsOf(face, system, horizontal);

    char16_t name[LOGFONTW::faceSize] = {};
    unsigned length = std::size(name);
    hb_ot_name_get_utf16(face, HB_OT_NAME_ID_FONT_FAMILY, hb_language_from_string("en", -1), &length,
                         reinterpret_cast<std::uint16_t*>(name));
    family_ = TextView(name, length);
    // Reads the name now instead of on first use: HarfBuzz frees its names when the process ends, while
    // threads may still be writing files.
    plainName_ = plainNameOf(face);
    if (const WORD weight = system.unsignedAt(4)) weight_ = weight;
    italic_ = system.unsignedAt(62) & 1;

    drawnTables_ = hb_face_create_for_tables(referenceDrawnTable, face, nullptr);
    font_ = hb_font_create(face);  // scaled to design units, so that all sizes share it
    if (hb_ot_var_has_data(face)) {
        // Asks for the style of this instance, because the tables only contain the default style of a
        // variable font.
        weight_ = std::lround(hb_style_get_value(font_, HB_STYLE_TAG_WEIGHT));
        italic_ = hb_style_get_value(font_, HB_STYLE_TAG_ITALIC) > 0 ||
                  hb_style_get_value(font_, HB_STYLE_TAG_SLANT_ANGLE) != 0;
    }
    if (letters) font_ = withSymbols(font_, *letters);
    hb_font_make_immutable(font_);
    return true;
}

_cairo_font_face* FontFace::outlines(bool embolden) const {
    std::atomic<_cairo_font_face*>& kept = outlines_[embolden];
    // Replaces outlines that have failed, for instance for lack of memory, because they would fail in every
    // later use. Doesn't delete the old ones, which other threads may still use.
    const auto isUsable = [](_cairo_font_face* face) {
        return face && cairo_font_face_status(face) == CAIRO_STATUS_SUCCESS;
    };
    _cairo_font_face* face = kept.load(std::memory_order_acquire);
    if (isUsable(face)) return face;
    static std::mutex lock;
    const std::lock_guard guard(lock);
    face = kept.load(std::memory_order_acquire);
    if (isUsable(face)) return face;
    // Opens the face again, because cairo would make all outlines of one opened face bold together.
    FT_Face const drawn = openForDrawing(hb_font_get_face(font_));
    // The face could be opened before, so memory is exhausted. FreeType sometimes reports this as an unknown
    // format.
    if (!drawn) throw std::bad_alloc();
    face = cairo_ft_font_face_create_for_ft_face(drawn, FT_LOAD_NO_BITMAP);
    if (embolden) cairo_ft_font_face_set_synthesize(face, CAIRO_FT_SYNTHESIZE_BOLD);
    kept.store(face, std::memory_order_release);
    return face;
}

std::uint32_t FontFace::glyph(char32_t character) const noexcept {
    hb_codepoint_t glyph = 0;
    return hb_font_get_nominal_glyph(font_, character, &glyph) ? glyph : 0;
}

const FontFace::PlainPage& FontFace::makePlainPage(unsigned page) const {
    auto made = std::make_unique<PlainPage>();
    for (unsigned i = 0; i < 256; ++i) {
        const auto character = static_cast<char16_t>(page << 8 | i);
        const std::uint32_t index = needsNoShaping(character) ? glyph(character) : 0;
        const hb_position_t advance = index ? hb_font_get_glyph_h_advance(font_, index) : 0;
        (*made)[i] = {static_cast<std::uint16_t>(index), static_cast<std::uint16_t>(advance)};
    }
    const PlainPage* other = nullptr;
    if (plain_[page].compare_exchange_strong(other, made.get(), std::memory_order_acq_rel))
        return *made.release();
    return *other;
}

}  // namespace varnock
