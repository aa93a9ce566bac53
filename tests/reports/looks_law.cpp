// The law that a list stays readable in every ready-made look.
#include "reports/laws.h"
#include "reports/list_report.h"

namespace varnock::reports {

using namespace host;

namespace {

struct Place {
    std::string section;
    ReportObject object;
    int left = object.Left(), top = object.Top(), right = left + object.Width(),
        bottom = top + object.Height();

    bool sharesLine(const Place& other) const {
        return section == other.section && top + 90 < other.bottom && other.top + 90 < bottom;
    }
    bool covers(const Place& other) const {
        return sharesLine(other) && left + 20 < other.right && other.left + 20 < right;
    }
    // Whether this object is the text `name`, or a field that shows the column `name`.
    bool isNamed(const std::string& name) const {
        return object.Kind() == qvTextObject ? object.as<TextObject>().Text() == name
                                             : object.Name() == "List" + name + "1";
    }
};

std::vector<Place> placesIn(const Report& report) {
    std::vector<Place> places;
    for (const Section section : report.Sections()) {
        for (const Object each : section.ReportObjects()) {
            const auto object = each.as<ReportObject>();
            if (object.Kind() != qvLineObject && object.Kind() != qvBoxObject)
                places.push_back({section.Name(), object});
        }
    }
    return places;
}

// Adds, at random, objects that people often place around the columns of a list, such as remarks and
// sentences with totals.
void addCompany(Trial& trial, const Report& report) {
    const Section footer = report.Sections().Item("GF1"), end = report.Sections().Item("RF");
    const auto isAdded = [&](const char* what) {
        if (trial.below(6) > 0) return false;
        trial.history += what + std::string("; ");
        return true;
    };
    const int first = 300;  // in twips, below the totals of the list
    // Adds nothing to hidden details, where nobody would see it.
    const bool hasDetails = !report.Areas().Item("D").Suppress();
    if (hasDetails && isAdded("a remark below each record"))
        report.Areas().Item("D").Sections().Add().AddFieldObject("{List.T19}", 0, 0).Width(9000);
    if (hasDetails && isAdded("a subreport below each record")) {
        const auto list = report.Areas().Item("D").Sections().Add().AddSubreportObject("Below", 0, 0);
        list.Width(3000).Height(220);
    }
    if (isAdded("a count beside the group's name")) {
        footer.AddFieldObject(report.GroupNameFields()[1], 0, first).Width(1500);
        footer.AddSummaryFieldObject("{List.T1}", qvSTCount, 1600, first).Width(900).DecimalPlaces(0);
    } else if (isAdded("a sentence with totals")) {
        footer.AddSummaryFieldObject("{List.T1}", qvSTCount, 0, first).Width(600).DecimalPlaces(0);
        footer.AddTextObject("orders", 700, first).Width(700);
        footer.AddTextObject("Sum of all deliveries", 1500, first).Width(2200);
        footer.AddSummaryFieldObject("{List.N1}", qvSTSum, 4100, first).DecimalPlaces(0);
    }
    if (isAdded("a note of several lines beside a total")) {
        end.AddTextObject("All prices are without taxes, and are valid until the end of the year.", 0, first)
            .Width(2000)
            .Height(900);
        end.AddSummaryFieldObject("{List.T1}", qvSTCount, 2100, first).Width(900).DecimalPlaces(0);
    }
    if (isAdded("a large total")) {
        report.FormulaFields().Add("Worth", "{List.N1} * 1000000");
        footer.AddSummaryFieldObject("{@Worth}", qvSTSum, 5000, 2 * first).Width(1800);
    }
    const std::vector<Place> places = placesIn(report);
    const std::string header = report.Sections().Item("PH").Name(),
                      details = report.Sections().Item("D").Name();
    const auto isHeading = [&](const Place& place) {
        return place.section == header && place.object.Kind() == qvTextObject &&
               place.object.as<TextObject>().Text().front() == '#';
    };
    if (isAdded("wide headings")) {
        for (const Place& place : places)
            if (isHeading(place) && place.object.as<TextObject>().HorAlignment() != qvRightAlign)
                place.object.Width(place.right - place.left + 150);
    }
    if (isAdded("a large font")) {
        // Enlarges only the lowest value, because larger letters in another line would cover the line below.
        const auto lowest = std::ranges::max_element(
            places, {}, [&](const Place& place) { return std::pair(place.section == details, place.top); });
        // Enlarges only wide fields: a narrower one would cut off the enlarged text even without a ready-made
        // look.
        const bool hasRoom = lowest->right - lowest->left > 1200;
        if (hasRoom && lowest->section == details && lowest->object.Kind() == qvFieldObject)
            lowest->object.as<FieldObject>().Font().Size(16);
    }
}

}  // namespace

// A list stays readable in a ready-made look, also after its title has changed and when the look is applied
// again.
void looksKeepListsReadable(Trial& trial) {
    const std::vector<Mark>& marks = trial.design.list;
    if (marks.empty() || !isReadable(marks)) return;
    const Report report = listOf(trial);
    const auto look = QVReportFormatStyle{trial.below(10)};
    addCompany(trial, report);
    const std::vector<Place> before = placesIn(report);
    report.ReportTitle("Sales in May").ReportFormatStyle(look).ReportTitle("Sales in September and October");
    const std::vector<Place> places = placesIn(report);
    const auto expect = [&](bool holds, const char* fault, const std::string& where) {
        if (!holds)
            throw std::runtime_error(fault + ("\n" + where) + " in ready-made look " + std::to_string(look));
    };

    const Values values = valuesOfXml(trial.exported(report, qvEFTXML), true);
    trial.exported(report, qvEFTPortableDocFormat);
    const std::string text = textOfPdf(trial.folder.path("exported"), "-raw");
    for (const std::string& value : values) {
        for (const std::string& word : wordsOf(value))
            expect(text.find(word) != std::string::npos, "a ready-made look cuts off a word", word);
    }
    for (const Place& one : places) {
        expect(one.left >= 0 && one.right <= 15120, "a ready-made look moves an object off the page",
               one.object.Name());
        for (const Place& other : places)
            expect(&one == &other || !one.covers(other), "two objects overlap in a ready-made look",
                   one.object.Name() + " and " + other.object.Name());
    }
    for (const Place& one : before) {
        for (const Place& other : before) {
            const Place now{one.section, one.object}, otherNow{other.section, other.object};
            const bool areInOrder = one.sharesLine(other) && one.left < other.left;
            expect(!areInOrder || !now.sharesLine(otherNow) || now.left < otherNow.left,
                   "a ready-made look changes the order of two objects in a line",
                   one.object.Name() + " and " + other.object.Name());
        }
    }
    for (const auto& [column, heading] : namesOnPaper(marks)) {
        const auto find = [&](const std::string& name) {
            return std::ranges::find_if(places, [&](const Place& place) { return place.isNamed(name); });
        };
        // Skips totals and subreports, because `find` doesn't know their names. A heading may begin further
        // to the right than its values, because it may be above their unit.
        const auto value = find(column), name = find(heading);
        expect(value == places.end() || name == places.end() || name->left > value->left - 90,
               "a heading begins to the left of its values in a ready-made look", heading);
    }
    report.ReportFormatStyle(look);
    for (const Place& one : places) {
        const Place now{one.section, one.object};
        expect(std::abs(one.left - now.left) < 20, "an object moves when a ready-made look is applied again",
               one.object.Name() + " from " + std::to_string(one.left) + " to " + std::to_string(now.left));
    }
}

}  // namespace varnock::reports
