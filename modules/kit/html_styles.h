// The styles that elements of an HTML document share. Each is written once, as a class in a style sheet
// before the first page that needs it. A list has a few classes for each column, however long it is.
#pragma once

#include <list>
#include <map>
#include <unordered_map>

#include "kit/page_content.h"
#include "platform/fonts/device_font.h"

namespace varnock::kit {

// Convert lengths and colours to CSS.
void appendPoints(std::string& css, std::int64_t twips);
std::string points(std::int64_t twips);
std::string cssColour(COLORREF colour);
// Returns the font without its size.
LOGFONTW logicalFontOf(const PageFont& font);

// The look of one element: its classes and its own rules.
struct HtmlLook {
    std::string classes;
    std::string rules;

    void addRules(const std::string& more) { rules += (rules.empty() ? "" : ";") + more; }
    // Returns the attributes, each with a space before it.
    std::string attributes() const;
};

class HtmlStyles {
public:
    void add(HtmlLook& look, const std::string& rules);
    void add(HtmlLook& look, const PageFont& font);
    // Sets the size of the page's paper. Without a size, browsers would print on the paper that they are set
    // to. Browsers that don't know named pages use the first page's size for all pages.
    void addPaper(HtmlLook& look, SIZE paper);
    // Adds a picture as a background if it has appeared before. Returns false if it hasn't, or too long ago.
    bool addPicture(HtmlLook& look, std::span<const BYTE> packedBitmap);

    // Returns the rules added since the last call.
    std::string takeStyleSheet() { return std::exchange(sheet_, {}); }

private:
    struct Picture {
        std::vector<BYTE> packedBitmap;
        std::string className;  // empty until the picture is repeated
    };

    // Adds the class to the look. If `name` is still empty, creates the class and sets its name.
    void addClass(HtmlLook& look, std::string& name, const std::string& rules);

    // The names of classes, by their rules, font or paper.
    std::unordered_map<std::string, std::string> rules_;
    std::map<PageFont, std::string> fonts_;
    std::map<std::pair<LONG, LONG>, std::string> papers_;
    // The most recently used picture comes first.
    std::list<Picture> pictures_;
    std::size_t pictureBytes_ = 0;
    std::size_t classCount_ = 0;
    std::string sheet_;
};

}  // namespace varnock::kit
