#include "platform/fonts/installed_fonts.h"

#include <fcntl.h>
#include <fontconfig/fontconfig.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <new>
#include <set>
#include <sstream>

#include "platform/locale/locale_items.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

std::string textIn(FcPattern* font, const char* property) {
    FcChar8* text = nullptr;
    FcPatternGetString(font, property, 0, &text);
    return text ? reinterpret_cast<const char*>(text) : "";
}

bool isSet(FcPattern* font, const char* property) {
    FcBool answer = FcFalse;
    FcPatternGetBool(font, property, 0, &answer);
    return answer == FcTrue;
}

// Whether the file is made for browsers. Its tables are compressed, which neither the shaper nor PDF files
// support.
bool isWebFont(FcPattern* font) {
    const std::string file = textIn(font, FC_FILE);
    return file.ends_with(".woff") || file.ends_with(".woff2");
}

CString familyForEastAsia(FcConfig* config) {
    const std::string language = eastAsianLanguage();
    if (language.empty()) return {};
    FcChar8* const tag = FcLangNormalize(reinterpret_cast<const FcChar8*>(language.c_str()));
    FcPattern* const wanted =
        FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, "sans-serif", FC_LANG, FcTypeString, tag, nullptr);
    if (!wanted) throw std::bad_alloc();
    FcConfigSubstitute(config, wanted, FcMatchPattern);
    FcDefaultSubstitute(wanted);
    FcResult result = FcResultMatch;
    FcPattern* const found = FcFontMatch(config, wanted, &result);
    CString family;
    if (found) {
        family = fromUtf8(textIn(found, FC_FAMILY));
        FcPatternDestroy(found);
    }
    FcPatternDestroy(wanted);
    FcStrFree(tag);
    return family;
}

void addFont(FcPattern* font, std::vector<InstalledFont>& fonts) {
    int index = 0;
    double weight = FC_WEIGHT_REGULAR;
    int slant = FC_SLANT_ROMAN;
    double width = FC_WIDTH_NORMAL;
    int spacing = FC_PROPORTIONAL;
    FcCharSet* characters = nullptr;
    if (FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) != FcResultMatch) return;
    FcPatternGetInteger(font, FC_INDEX, 0, &index);
    FcPatternGetDouble(font, FC_WEIGHT, 0, &weight);
    FcPatternGetInteger(font, FC_SLANT, 0, &slant);
    FcPatternGetDouble(font, FC_WIDTH, 0, &width);
    FcPatternGetInteger(font, FC_SPACING, 0, &spacing);
    std::vector<CString> names;
    FcChar8* family = nullptr;
    for (int i = 0; FcPatternGetString(font, FC_FAMILY, i, &family) == FcResultMatch; ++i) {
        names.push_back(fromUtf8(reinterpret_cast<const char*>(family)));
    }
    if (names.empty()) return;
    fonts.push_back({textIn(font, FC_FILE), static_cast<unsigned>(index), std::move(names),
                     static_cast<LONG>(FcWeightToOpenTypeDouble(weight)), slant != FC_SLANT_ROMAN,
                     spacing >= FC_MONO, static_cast<int>(width), FontCharacters(characters)});
}

// Reads only those of Fontconfig's files that affect the list of fonts. Most others only say which families
// replace others, and reading them takes much longer than the list. Returns null if that fails, for instance
// because the main file has an unusual form.
FcConfig* configurationWithoutRules() {
    FcConfig* const config = FcConfigCreate();
    const auto fileOf = [config](const char* name) {
        FcChar8* const found = FcConfigGetFilename(config, reinterpret_cast<const FcChar8*>(name));
        const std::string path = found ? reinterpret_cast<const char*>(found) : "";
        FcStrFree(found);
        return path;
    };
    const auto textOf = [](const std::filesystem::path& path) {
        std::ostringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
    };
    constexpr std::string_view include = "<include ignore_missing=\"yes\">conf.d</include>";
    std::string text = textOf(fileOf(nullptr));
    const std::size_t index = text.find(include);
    std::error_code failure;
    std::vector<std::filesystem::path> files;
    for (const auto& file : std::filesystem::directory_iterator(fileOf("conf.d"), failure)) {
        if (file.path().extension() == ".conf") files.push_back(file.path());
    }
    std::ranges::sort(files);
    bool isRead = index != std::string::npos && !failure;
    if (isRead) {
        text.erase(index, include.size());
        isRead =
            FcConfigParseAndLoadFromMemory(config, reinterpret_cast<const FcChar8*>(text.c_str()), FcTrue);
    }
    for (const std::filesystem::path& file : files) {
        constexpr std::string_view others[] = {"<dir",     "-dir",        "<cachedir",
                                               "<include", "<selectfont", "\"scan\""};
        const std::string rules = textOf(file);
        if (std::ranges::any_of(others, [&](std::string_view one) { return rules.find(one) != rules.npos; }))
            isRead = isRead &&
                     FcConfigParseAndLoad(config, reinterpret_cast<const FcChar8*>(file.c_str()), FcTrue);
    }
    if (isRead && FcConfigBuildFonts(config)) return config;
    FcConfigDestroy(config);
    return nullptr;
}

FcConfig* configurationOf(const std::vector<std::string>& folders) {
    // Uses a separate configuration, because the host may use the one that Fontconfig shares.
    if (folders.empty()) {
        FcConfig* const config = eastAsianLanguage().empty() ? configurationWithoutRules() : nullptr;
        return config ? config : FcInitLoadConfigAndFonts();
    }
    FcConfig* config = FcConfigCreate();
    // Uses the system's cache, which saves reading every font file.
    const char* cache = "<fontconfig><cachedir>/var/cache/fontconfig</cachedir></fontconfig>";
    FcConfigParseAndLoadFromMemory(config, reinterpret_cast<const FcChar8*>(cache), FcTrue);
    for (const std::string& folder : folders)
        FcConfigAppFontAddDir(config, reinterpret_cast<const FcChar8*>(folder.c_str()));
    return config;
}

}  // namespace

FontCharacters::FontCharacters(_FcCharSet* set) : set_(FcCharSetCopy(set)) {}

void FontCharacters::Destroy::operator()(_FcCharSet* set) const noexcept {
    FcCharSetDestroy(set);
}

bool FontCharacters::has(char32_t character) const {
    return FcCharSetHasChar(set_.get(), character);
}

InstalledFonts findInstalledFonts(const std::vector<std::string>& folders) {
    FcConfig* const config = configurationOf(folders);
    if (!config) throw std::bad_alloc();
    InstalledFonts installed;
    std::vector<FcPattern*> found;
    for (const FcSetName name : {FcSetSystem, FcSetApplication}) {
        // Requires outlines: emoji fonts with coloured bitmaps are scalable, but a PDF file can't embed them.
        if (const FcFontSet* const fonts = FcConfigGetFonts(config, name)) {
            std::copy_if(fonts->fonts, fonts->fonts + fonts->nfont, std::back_inserter(found),
                         [](FcPattern* font) { return isSet(font, FC_OUTLINE); });
        }
    }
    std::set<std::string> variableFiles;
    for (FcPattern* font : found) {
        if (isSet(font, FC_VARIABLE)) variableFiles.insert(textIn(font, FC_FILE));
    }
    for (FcPattern* font : found) {
        // Includes only the named instances of variable fonts, and only those with TrueType outlines, because
        // PDF files can't embed variable CFF outlines. Leaves out fonts in older formats, which neither the
        // shaper nor PDF files support.
        const std::string kind = textIn(font, FC_FONTFORMAT);
        if (!isSet(font, FC_VARIABLE) && !isWebFont(font) &&
            (kind == "TrueType" || (kind == "CFF" && !variableFiles.contains(textIn(font, FC_FILE)))) &&
            isFontReadable(textIn(font, FC_FILE))) {
            addFont(font, installed.fonts);
        }
    }
    installed.familyForEastAsia = familyForEastAsia(config);
    FcConfigDestroy(config);
    std::ranges::sort(installed.fonts, {},
                      [](const InstalledFont& font) { return std::tie(font.path, font.index); });
    return installed;
}

bool canOpenFiles() {
    std::array<int, 4> files;  // more files than a search for fonts opens at once
    for (int& file : files) file = ::open("/", O_PATH | O_CLOEXEC);
    const bool areAllOpen = std::ranges::find(files, -1) == files.end();
    for (const int file : files) {
        if (file != -1) ::close(file);
    }
    return areAllOpen;
}

bool isFontReadable(const std::string& path) {
    return ::faccessat(AT_FDCWD, path.c_str(), R_OK, AT_EACCESS) == 0;
}

}  // namespace varnock
