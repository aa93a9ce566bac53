// The rule that texts look the same in every format.
#include "host_commands.h"
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

constexpr const char* allLooks[] = {"bold", "italic", "underlined", "struck", "large",
                                    "blue", "yellow", "centred",    "left",   "right",
                                    "top",  "bottom", "shadow",     "hidden", "trailing"};

template <class Text>
void dress(const Text& text, const std::string& looks) {
    const auto has = [&](const char* look) { return looks.find(look) != looks.npos; };
    const auto line = [&](const char* side, QVLineStyle style) { return has(side) ? style : qvLSNoLine; };
    text.Width(2400).Height(300).Suppress(has("hidden"));
    text.Font().Bold(has("bold")).Italic(has("italic")).Size(has("large") ? 14 : 10);
    text.Font().Underline(has("underlined")).Strikethrough(has("struck"));
    text.TextColor(has("blue") ? 0xFF0000 : 0).BorderColor(0x0000FF).HasDropShadow(has("shadow"));
    text.LeftLineStyle(line("left", qvLSSingleLine)).RightLineStyle(line("right", qvLSDoubleLine));
    text.TopLineStyle(line("top", qvLSDashLine)).BottomLineStyle(line("bottom", qvLSSingleLine));
    text.HorAlignment(has("centred") ? qvHorCenterAlign : has("trailing") ? qvRightAlign : qvLeftAlign);
    if (has("yellow")) text.BackColor(0x00FFFF);
}

// Shows a number for each pair of looks, as a text, a field of text and a field of numbers. looks.py reads
// the files and names the numbers that look different there.
TEST_F(ModelTest, TextsLookTheSameInEveryFormat) {
    std::vector<std::string> pairs{""};
    for (const std::string one : allLooks) {
        for (const std::string other : allLooks) {
            if (one != "trailing" || other != "centred") pairs.push_back(one + " " + other);
            if (other == one) break;
        }
    }
    const Report report = newReport({"Orders"}).RecordSelectionFormula("{Orders.Id} = 10001");
    report.LeftMargin(0).TopMargin(0).SetUserPaperSize(12000, 2100);
    for (const char* other : {"PH", "D", "PF"}) sectionOf(report, other).Suppress(true);
    const Section header = sectionOf(report, "RH"), footer = sectionOf(report, "RF").BackColor(0x00FFFF);
    // These texts have the colour of a box or their section. The second box is hidden.
    header.AddBoxObject(0, 0, 2700, 500).FillColor(0x00FFFF);
    header.AddBoxObject(2800, 0, 5300, 500).FillColor(0x00FFFF).Suppress(true);
    dress(header.AddTextObject("11", 200, 100), "");
    dress(header.AddTextObject("12", 3000, 100), "");
    dress(footer.AddTextObject("13", 200, 100), "");
    std::string texts = "11 yellow\n12\n13 yellow\n";
    int top = 100, number = 100;
    for (const std::string& looks : pairs) {
        top += 440;
        const auto next = [&] {
            texts += std::to_string(++number) + " " + looks + "\n";
            return std::to_string(number);
        };
        const auto add = [&](int left, const std::string& formula) {
            report.FormulaFields().Add(formula, formula);
            return header.AddFieldObject("{@" + formula + "}", left, top);
        };
        dress(header.AddTextObject(next(), 200, top), looks);
        dress(add(3000, "'" + next() + "'"), looks);
        dress(add(5800, next()).DecimalPlaces(0).NegativeType(qvNotNegative), looks);
    }
    folder.write("texts", texts);
    const std::string file = folder.path("texts");
    exportTo(report, file + ".pdf");
    exportTo(report, file + ".html", qvEFTHTML40);
    exportTo(report, file + ".xls", qvEFTExcel97);
    exportTo(report, file + ".txt", qvEFTText);
    exportTo(report, file + ".xml", qvEFTXML);
    const std::string reader = PROJECT_IN_SHELL "/tests/automation/gallery/looks.py ";
    EXPECT_EQ(runShell("/usr/bin/python3 -X utf8 " + reader + file), "");
}

}  // namespace
}  // namespace varnock
