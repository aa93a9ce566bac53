#include "charts/engine/chart_templates.h"

#include "charts/engine/engine_types.h"

namespace varnock {
namespace {

// Lines of a graph file. Each one sets an attribute: after the letter "a" come the numbers of the attribute,
// the object, the series and the group, then the value. The attributes are in engine_attributes.inc.
constexpr std::string_view templateFonts = R"(
a 583 5 -3 -3 140
a 584 5 -3 -3 1
a 583 4 -3 -3 100
a 583 3 -3 -3 80
a 584 3 -3 -3 3
a 583 293 -3 -3 80
a 584 293 -3 -3 1
a 583 299 -3 -3 80
a 584 299 -3 -3 1
a 583 339 -3 -3 80
a 584 339 -3 -3 1
a 583 515 -3 -3 80
a 584 515 -3 -3 1
a 583 534 -3 -3 80
a 584 534 -3 -3 1
a 583 555 -3 -3 80
a 584 555 -3 -3 1
)";

struct TemplateFamily {
    TextView name;
    std::string_view lines;
};

// Pies have depth and lines have markers here. The adapter turns them off for types without them.
constexpr TemplateFamily templateFamilies[] = {
    {u"BAR", "a 585 1 -3 -3 2 8\n"},
    {u"LINE", "a 585 1 -3 -3 3 0\n"},
    {u"PIE", "a 585 1 -3 -3 4 0\na 192 1 -3 -3 30\na 211 1 -3 -3 30\n"},
    {u"THREED", "a 585 1 -3 -3 0 0\na 116 1 -3 -3 0\n"},
    {u"SCATTER", "a 585 1 -3 -3 5 3\n"},
    {u"RADAR", "a 585 1 -3 -3 5 12\n"},
    {u"STOCK", "a 585 1 -3 -3 5 5\n"},
};

// Returns the greys and hatches of the series. They alternate, so that neighbours differ on any printer.
std::string blackAndWhiteSeries() {
    constexpr int greys[] = {0x40, 0xB0, 0x78, 0xD8, 0x00, 0x94, 0x5C, 0xC4, 0x24};
    std::string lines;
    for (int n = 0; n < chart::paletteSize; ++n) {
        const bool isHatched = n % 2;
        const std::string element = " 8 " + std::to_string(n) + ' ' + std::to_string(n) + ' ';
        const std::string grey = std::to_string((isHatched ? n / 12 * 0x80 : greys[n / 2]) << 8);
        lines += "a 564" + element + grey + ' ' + grey + ' ' + grey + '\n';
        lines += "a 587" + element + std::to_string(isHatched ? 2 + n / 2 % 6 : 1) + '\n';
    }
    return lines;
}

std::string templateFile(std::string_view lines, const std::string& series = {}) {
    return "graph 1 " + std::to_string(chart::graphFileNumber) + std::string(templateFonts) +
           std::string(lines) + series + "end\n";
}

}  // namespace

std::string chartTemplate(TextView name) {
    CString wanted = name;
    wanted.makeUpper();
    if (wanted == u"DEFAULTCHART") return templateFile("");
    for (const TemplateFamily& family : templateFamilies) {
        const CString ending = CString(family.name) + u"CHART";
        if (wanted == u"BLACKANDWHITE" + ending) return templateFile(family.lines, blackAndWhiteSeries());
        if (wanted == u"DEFAULT" + ending && family.name != u"LINE") return templateFile(family.lines);
    }
    return {};
}

}  // namespace varnock
