// The law about viewers, who ask for pages, groups, subreports, trees, searches and exports in any order.
#include "reports/laws.h"
#include "support/altered_files.h"

namespace varnock::reports {

using namespace host;

namespace {

constexpr int left = 104 * figureWidth;  // behind all cross-tabs

// A subreport that is added to the design's report.
struct Opened {
    std::string band, link;
    bool isOnDemand;
};

// Adds the subreport, which shows the number of the last line above it, and may also be linked by that
// number.
Report withSubreport(const Trial& trial, const Opened& opened) {
    const std::string line = "WhilePrintingRecords; Shared NumberVar line";
    const Report report = trial.report();
    report.FormulaFields().Add("Page", "PageNumber");
    report.FormulaFields().Add("Other", "WhilePrintingRecords; NumberVar other := other + 1");
    const auto next = report.FormulaFields().Add("Line", line + " := line + 1");
    const Section section = report.Sections().Item(opened.band.c_str());
    const SubreportObject object = section.AddSubreportObject("Opened", left + 2000, 0);
    object.Width(figureWidth).Name("Opened");
    const Report inner = object.OpenSubreport();
    trial.tables()(inner.Database().Tables(), "Orders");
    inner.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
    inner.Sections().Item("D").AddFieldObject("{Orders.Id}", 0, 0);
    inner.Sections().Item("RF").AddFieldObject(inner.FormulaFields().Add("Line", line), 0, 0);
    if (!opened.link.empty()) object.Links().Add(opened.link, "{Orders.Id}");
    // Leaves these objects without names, because exports must not name them in the order of earlier
    // requests.
    for (const char* band : {"RH", "D"}) report.Sections().Item(band).AddFieldObject(next, left, 0);
    return report;
}

// Saves the report with the subreport shown only on demand. Changes the file, because hosts can't set this.
void saveOnDemand(const Report& report, const std::string& file) {
    constexpr char mask = 0x5C;         // of all bytes in the records of a report
    constexpr std::size_t option = 28;  // the distance from the end of the object's name
    std::string name = "Opened";
    for (char& letter : name) letter ^= mask;
    report.Save(file);
    std::mt19937 random;
    for (bool isDone = false; !isDone;) {
        throwIfFailed(alterFile(textFromNative(file), random, [&](std::string& records) {
            const std::size_t at = records.find(name);
            isDone = at != std::string::npos;
            if (isDone) records[at + name.size() + option] ^= 1;
        }));
    }
}

std::string valueIn(const std::string& request, const std::string& name) {
    Reader reader("&" + request + "&");
    return reader.skipTo("&" + name + "=") ? reader.until("&") : "";
}

std::vector<Value> pathIn(const std::string& request, const std::string& name) {
    std::vector<Value> numbers;
    const std::string path = valueIn(request, name);
    for (Reader reader(path.empty() ? "" : path + "-"); !reader.isAtEnd();)
        numbers.push_back(std::stoi(reader.until("-")));
    return numbers;
}

// Answers a request like those in docs/viewers.md. If it has a point, it is for the subreport there: `view`
// is the group in whose view the subreport was opened, and `at` the page.
std::string answerTo(const Report& report, const std::string& request) {
    const auto number = [&](const char* name) { return std::atoi(valueIn(request, name).c_str()); };
    const std::string command = valueIn(request, "cmd");
    const std::vector<Value> group = pathIn(request, "group");
    const PageEngine engine = report.PageEngine();
    const auto source = report.as<IVarnockReportSourceEx>();
    const int page = std::max(number("page"), 1);
    // Requests with formulas, and those of hosts for rows, matter only for later answers.
    if (command == "select")
        source->GetPage(1, nullptr, nullptr, Bstr(u"{Orders.Units} > 3").get(), {}, page, 0);
    if (command == "find")
        source->Search(1, nullptr, nullptr, nullptr, {}, 1, 0,
                       Bstr(page == 1 ? u"{Orders.Price} > 9" : u"{@Other} = 3").get());
    try {
        PageGenerator view = engine.CreatePageGenerator(group);
        if (number("x") > 0) {
            view = engine.CreatePageGenerator(pathIn(request, "view"))
                       .DrillOnSubreport(number("at"), number("x"), number("y"));
            if (!group.empty()) view = view.CreateSubreportPageGenerator(group);
        }
        if (command == "rows") report.GetNextRows(page, 2);
        if (command == "search") return view.FindText("e", qvForward, page).result ? "found" : "not found";
        if (command == "tree")
            return view.RenderTotallerHTML(group, 1, 2, omitted, group, true, "", qvUISafeArrayType)
                .as<std::string>();
        if (command == "export") {
            const QVExportFormatType formats[] = {qvEFTXML, qvEFTCommaSeparatedValues, qvEFTTabSeparatedText};
            report.ExportOptions().FormatType(formats[page - 1]);
            return view.Export(qvUISafeArrayType).as<std::string>();
        }
        return view.Pages()[page]
            .RenderHTML(true, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType)
            .as<std::string>();
    } catch (const Error& error) {
        return error.what();
    }
}

}  // namespace

// Each answer is the same as if nothing had been asked before.
void answersDontDependOnEarlierOnes(Trial& trial) {
    const auto any = [&]<std::size_t count>(const char* const(&choices)[count], std::size_t among = count) {
        return std::string(choices[trial.below(among)]);
    };
    const Opened opened{any({"D", "RH", "RF", "PH", "PF", "GH1", "GF1"}, trial.design.groups.empty() ? 5 : 7),
                        any({"", "{Orders.Id}", "{@Line}", "{@Page}"}), trial.below(2) == 0};
    trial.history += "a subreport" + std::string(opened.isOnDemand ? " on demand" : "") + " in " +
                     opened.band + " linked by '" + opened.link + "'; ";
    const std::string file = trial.folder.path("viewed.rpt");
    if (opened.isOnDemand) saveOnDemand(withSubreport(trial, opened), file);
    const auto make = [&] {
        const Report report = opened.isOnDemand ? Application().OpenReport(file, qvOpenReportByTempCopy)
                                                : withSubreport(trial, opened);
        Trial::giveParameters(report.DisplayProgressDialog(false));
        return report;
    };

    const Report asked = make();
    std::vector<std::string> links{"cmd=page", "cmd=drill&group=0"};
    for (int count = 0; count < 12; ++count) {
        std::string request = links[trial.below(links.size())];
        const std::string place = request.substr(0, request.find("cmd=")), group = valueIn(request, "group"),
                          page = std::to_string(1 + trial.below(3));
        if (trial.below(2) == 0) {
            request = place + "cmd=" + any({"page", "search", "tree", "export", "select", "find", "rows"}) +
                      "&group=" + group + "&page=" + page;
        } else if (!opened.isOnDemand && trial.below(2) == 0) {
            // Tries some point, because pages have links only to subreports on demand.
            request = "view=" + group + "&at=" + page + "&x=" + std::to_string(left + 2100) +
                      "&y=" + std::to_string(100 * trial.below(150)) + "&cmd=page";
        }
        trial.history += request + "; ";
        const std::string answer = answerTo(asked, request), expected = answerTo(make(), request);
        if (answer != expected)
            throw std::runtime_error("a viewer gets another answer because of earlier requests\n" + answer +
                                     "\ninstead of\n" + expected);
        for (Reader reader(answer); reader.skipTo("href=\"?");) {
            std::string link = withoutMarkup(reader.until("\""));
            const std::size_t point = link.find("view=");
            if (point == std::string::npos) {
                links.push_back(place + link);
            } else {
                replaceAll(link, "&page=", "&at=");
                links.push_back(link.substr(point) + "&cmd=page");
            }
        }
    }
}

}  // namespace varnock::reports
