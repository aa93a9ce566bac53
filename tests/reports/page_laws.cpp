// Laws about pages: what their headers and footers know, and how much room objects take.
#include "reports/laws.h"

namespace varnock::reports {

using namespace host;

namespace {

constexpr int behindCrossTabs = 104 * figureWidth;

std::string heightsOf(Report report) {
    std::string heights;
    for (const Section section : report.Sections())
        heights += std::string(section.Name()) + " " + std::to_string(section.Height()) + "\n";
    return heights;
}

// Returns the design with low pages, and without sections that could continue on the next page.
Design withLowPages(Trial& trial) {
    Design design = trial.design;
    const auto shorten = [](Band& band) {
        std::erase_if(band.figures, [](const Figure& figure) { return figure.of == "Story"; });
        band.subreports.clear();
        band.charts.clear();
        band.crossTabs.clear();
        band.hiddenWhen = "";
    };
    for (Band* const band : {&design.reportHeader, &design.details, &design.reportFooter}) shorten(*band);
    for (Group& group : design.groups) {
        group.repeatsHeader = true;
        shorten(group.header);
        shorten(group.footer);
    }
    design.paperHeight = 900 + trial.below(600);
    return design;
}

}  // namespace

// A page header shows the first record of its page. This also applies to a record that is there only because
// the empty section at its end had no room on the page before.
void pagesNameTheirFirstRecord(Trial& trial) {
    // Leaves out sections that are hidden or continue from the page before, because the page wouldn't show
    // their record.
    const Design design = withLowPages(trial);
    const Report report = Building(design, trial.tables()).whole();
    const std::string id = "If IsNull({Orders.Id}) Then '0' Else ToText({Orders.Id}, 0, '')";
    const std::string first = report.FormulaFields().Add("First", "'first=' + (" + id + ")").Name();
    const std::string shown =
        report.FormulaFields()
            .Add("Shown", "If InRepeatedGroupHeader Then '' Else 'shown=' + (" + id + ")")
            .Name();
    const Area details = report.Areas().Item("D");
    report.Sections().Item("PH").AddFieldObject(first, behindCrossTabs, 0);
    trial.design.forEachBand([&](const std::string& name, auto&&...) {
        report.Sections().Item(name).AddFieldObject(shown, behindCrossTabs, 0);
    });
    const Section last = details.KeepTogether(true).Sections().Add();
    const std::string note = "If {Orders.Id} mod 4 = 0 Then " + shown;
    last.AddFieldObject(report.FormulaFields().Add("Note", note), behindCrossTabs, 0);
    last.Height(100 + trial.below(1500));
    Reader pages(trial.exported(report, qvEFTHTML40));
    bool areNamed = false;
    while (pages.skipTo(" id=\"page")) {
        const std::string number = pages.until("\"");
        if (!pages.skipTo("first=", " id=\"page")) continue;
        const std::string named = pages.until("<");
        if (!pages.skipTo("shown=", " id=\"page")) continue;
        if (const std::string record = pages.until("<"); record != named)
            throw std::runtime_error(
                "a page header doesn't show the first record of its page\nthe header of page " + number +
                " shows record " + named + ", but the page begins with " + record);
        areNamed = true;
    }
    if (!areNamed) throw std::runtime_error("no page header shows a record");
}

// A page footer adds up what stands above it. The lines, which are details, or headers or footers of the
// innermost groups, show how many records they stand for. A formula in an empty section counts the lines,
// even if the last empty section had no room on its page.
void pageFootersCountAllSectionsAbove(Trial& trial) {
    Design design = withLowPages(trial);
    // Removes page breaks, which could separate a section from the empty one that counts it.
    design.details.newPageAfter = false;
    for (Group& group : design.groups) group.footer.newPageAfter = false;
    const Report report = Building(design, trial.tables()).whole();
    const auto innermost = static_cast<short>(design.groups.size());
    const int choice = innermost == 0 ? 0 : trial.below(3);
    const std::string bands[] = {"D", "GF" + std::to_string(innermost), "GH" + std::to_string(innermost)};
    const std::string& band = bands[choice];
    const bool isHeader = choice == 2;
    const auto show = [&](const Section& section, const char* name, const std::string& text) {
        section.AddFieldObject(report.FormulaFields().Add(name, text), behindCrossTabs, 0);
    };
    const auto number = [](const std::string& field) {
        return "(If IsNull(" + field + ") Then '0' Else ToText(" + field + ", 0, ''))";
    };
    if (innermost > 0)
        show(report.Sections().Item("GH1"), "Begun", "If not InRepeatedGroupHeader Then 'line=anew'");
    std::string records = "1";
    if (band != "D") {
        report.Areas().Item("D").Suppress(true);
        if (isHeader) report.Areas().Item(bands[1]).Suppress(true);
        records = report.SummaryFields().Add(innermost, "{Orders.Id}", qvSTCount).Name();
    }
    show(report.Sections().Item(band), "Line",
         "If not InRepeatedGroupHeader Then 'line=' + ToText(" + records + ", 0, '')");
    const Section last = report.Areas().Item(band).Sections().Add();
    last.Height(100 + trial.below(1500));
    // An empty header may begin a page, so it would count a line of the page before. A rule below the line
    // may also come on the next page.
    if (isHeader) {
        last.AddLineObject(0, 50, 3000, 50);
    } else {
        show(last, "Count", "WhilePrintingRecords; NumberVar above := above + 1; ''");
    }
    const Section footer = report.Sections().Item("PF");
    show(footer, "Passed", "WhilePrintingRecords; NumberVar above; 'above=' + ToText(above, 0, '')");
    for (const std::string name : {"Total", "Own"}) {
        const auto total = report.RunningTotalFields().Add(name).SetSummarizedField("{Orders.Id}");
        total.SummaryType(qvSTCount);
        if (name == "Own" && innermost > 0) total.ResetGroupNumber(1);
        show(footer, ("Shown" + name).c_str(), "'" + name + "=' + " + number("{#" + name + "}"));
    }
    Reader pages(trial.exported(report, qvEFTHTML40));
    int lines = 0, total = 0, own = 0;
    while (pages.skipTo(" id=\"page")) {
        const std::string page = pages.until("\"");
        while (pages.skipTo(">line=", "above=")) {
            const std::string line = pages.until("<");
            if (line == "anew") {
                own = 0;
                continue;
            }
            ++lines;
            total += std::stoi(line);
            own += std::stoi(line);
        }
        for (const auto& [name, expected] :
             {std::pair("above=", isHeader ? 0 : lines), {"Total=", total}, {"Own=", own}}) {
            if (!pages.skipTo(name, " id=\"page")) break;
            if (const std::string shown = pages.until("<"); shown != std::to_string(expected))
                throw std::runtime_error("a page footer doesn't add up what stands above it\npage " + page +
                                         " shows " + name + shown + " instead of " +
                                         std::to_string(expected));
        }
    }
}

// Sections have their former heights again after a host has changed places, sizes and fonts of objects and
// undone that.
void undoneChangesRestoreHeights(Trial& trial) {
    const Report report = trial.report();
    const std::string before = heightsOf(report);
    std::vector<std::function<void()>> backs;
    const auto change = [&](const auto& object, auto get, auto put, int by) {
        const auto former = get(object);
        put(object, former + by);
        backs.push_back([=] { put(object, former); });
    };
    for (const Section section : report.Sections()) {
        for (const Object each : section.ReportObjects()) {
            const auto object = each.as<ReportObject>();
            const auto top = [](const ReportObject& of) { return of.Top(); };
            const auto setTop = [](const ReportObject& of, int to) { of.Top(to); };
            const auto height = [](const ReportObject& of) { return of.Height(); };
            const auto setHeight = [](const ReportObject& of, int to) { of.Height(to); };
            change(object, top, setTop, trial.below(3000));
            // Changes either the font or the height, because a height that was set doesn't follow the font.
            if (object.Kind() == qvFieldObject && trial.below(2) == 0) {
                change(
                    each.as<FieldObject>(), [](const FieldObject& of) { return int(of.Font().Size()); },
                    [](const FieldObject& of, int to) { of.Font().Size(to); }, trial.below(90));
            } else if (object.Kind() != qvCrossTabObject) {
                change(object, height, setHeight, trial.below(3000));
            }
        }
    }
    const Section header = report.Sections().Item("RH");
    header.AddGraphObject(qvDetailGraph, 0, 2000).Name("Passing");
    backs.push_back([=] { header.DeleteObject("Passing"); });
    while (!backs.empty()) {
        const auto next = backs.begin() + trial.below(backs.size());
        (*next)();
        backs.erase(next);
    }
    if (const std::string now = heightsOf(report); now != before)
        throw std::runtime_error("sections have other heights after all changes were undone\n" + now +
                                 "\ninstead of\n" + before);
}

// Records don't cover each other, whatever the size of their font.
void recordsDoNotOverlap(Trial& trial) {
    Design design;
    design.details.figures = {{}};
    const Report report = Building(design, trial.tables()).whole();
    const auto number = report.Sections().Item("D").ReportObjects()[1].as<FieldObject>();
    number.Font().Size(6 + trial.below(40));
    trial.exported(report, qvEFTPortableDocFormat);
    Reader pages(runShell("pdftotext -bbox " + trial.folder.path("exported") + " -"));
    std::ptrdiff_t missing = 0;
    for (const Order& order : trial.design.orders) missing += order.isTwice ? 2 : 1;
    while (pages.skipTo("<page ")) {
        std::vector<std::array<double, 4>> words;
        while (pages.skipTo("<word ", "</page>")) {
            std::array<double, 4> box{};
            for (double& side : box) {
                pages.skipTo("=\"");
                side = pages.number();
            }
            for (const auto& other : words) {
                // The boxes of words may overlap a little, because part of a font's height is empty.
                const double shared = std::min(box[3], other[3]) - std::max(box[1], other[1]);
                const bool isBelow = box[0] < other[2] && other[0] < box[2];
                if (isBelow && shared > 0.3 * std::min(box[3] - box[1], other[3] - other[1]))
                    throw std::runtime_error("two records overlap on a page");
            }
            words.push_back(box);
        }
        missing -= std::ssize(words);
    }
    if (missing != 0) throw std::runtime_error("the pages don't show each record exactly once");
}

}  // namespace varnock::reports
