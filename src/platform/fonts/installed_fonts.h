// The fonts of this machine, as Fontconfig lists them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/text/string.h"

struct _FcCharSet;

namespace varnock {

// The characters that a font has. Shares Fontconfig's data, because copying it would take longer than the
// rest of the search.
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
    // Sorted by file, because the same fonts must be chosen on every machine, whatever the order in its file
    // system.
    std::vector<InstalledFont> fonts;
    // The sans-serif family with the forms of Chinese characters that the user's language has. Empty for
    // languages that don't use them.
    CString familyForEastAsia;
};

// Finds the fonts in `folders`, or all that the system lists if it is empty. Includes only fonts with
// outlines that the shaper and PDF files support.
InstalledFonts findInstalledFonts(const std::vector<std::string>& folders);
// Whether the process can open more files. If not, a search that has just ended may have missed fonts.
bool canOpenFiles();
// Whether this process may read the file. Fontconfig's cache also lists files that have been deleted, or that
// only some users may read.
bool isFontReadable(const std::string& path);

}  // namespace varnock
