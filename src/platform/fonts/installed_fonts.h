// The fonts of this machine, as Fontconfig lists them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/text/string.h"

struct _FcCharSet;

namespace varnock {

// Fontconfig's own: copying them would take longer than all the rest.
class FontCharacters {
public:
    explicit FontCharacters(_FcCharSet* set);
    bool has(char32_t character) const;

private:
    struct Destroy {
        void operator()(_FcCharSet* set) const noexcept;
    };
    std::unique_ptr<_FcCharSet, Destroy> set_;
};

struct InstalledFont {
    std::string path;
    unsigned index;
    std::vector<CString> names;
    LONG weight;
    bool italic;
    bool fixed;
    int width;  // 100 is normal
    FontCharacters characters;
};

struct InstalledFonts {
    // By their files, since equal answers on every machine need an order that doesn't hang on the file
    // system.
    std::vector<InstalledFont> fonts;
    // The plain family with the user's own forms of Chinese characters; empty where the language has none.
    CString familyForEastAsia;
};

// With outlines that the shaper and a PDF can take. Without folders, all that the system names.
InstalledFonts findInstalledFonts(const std::vector<std::string>& folders);
// Asked right after the search, this tells whether that could open all fonts.
bool canOpenFiles();
// Fontconfig's cache also lists files that have gone, or that only some users may read.
bool isFontReadable(const std::string& path);

}  // namespace varnock
