// What the elements of an HTML document have in common stands in it once: as a class in a style sheet before
// the first page that needs it. A list has some classes for each column, whatever its length.
#pragma once

#include <list>
#include <map>
#include <unordered_map>

#include "kit/page_content.h"
#include "platform/fonts/device_font.h"

namespace varnock::kit {

// Values as CSS has them.
void appendPoints(std::string& css, std::int64_t twips);
std::string points(std::int64_t twips);
std::string cssColour(COLORREF colour);
// Without its size.
LOGFONTW logicalFontOf(const PageFont& font);

// How one element looks: by classes, and by rules of its own.
struct HtmlLook {
    std::string classes;
    std::string rules;

    void addRules(const std::string& more) { rules += (rules.empty() ? "" : ";") + more; }
    // With a blank before each.
    std::string attributes() const;
};

class HtmlStyles {
public:
    void add(HtmlLook& look, const std::string& rules);
    void add(HtmlLook& look, const PageFont& font);
    // Browsers print on the paper that they are set to unless the document names one. Those that know no
    // named pages take the first page's for all.
    void addPaper(HtmlLook& look, SIZE paper);
    // As a background, for a picture that has come before. False for one that hasn't, or too long ago.
    bool addPicture(HtmlLook& look, std::span<const BYTE> packedBitmap);

    // The rules added since the last call.
    std::string takeStyleSheet() { return std::exchange(sheet_, {}); }

private:
    struct Picture {
        std::vector<BYTE> packedBitmap;
        std::string className;  // empty until the picture comes again
    };

    // Makes the class, and its name, if `name` is still empty.
    void addClass(HtmlLook& look, std::string& name, const std::string& rules);

    // The names of classes, by the rules, font or paper that they stand for.
    std::unordered_map<std::string, std::string> rules_;
    std::map<PageFont, std::string> fonts_;
    std::map<std::pair<LONG, LONG>, std::string> papers_;
    // The one used last is the first.
    std::list<Picture> pictures_;
    std::size_t pictureBytes_ = 0;
    std::size_t classCount_ = 0;
    std::string sheet_;
};

}  // namespace varnock::kit
