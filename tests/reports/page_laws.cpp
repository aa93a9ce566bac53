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

// A formula in an empty section counts the sections above it. The page footer must show the count of all
// sections on the pages so far, even if the last empty section had no room on its page.
void pageFootersCountAllSectionsAbove(Trial& trial) {
    Design design = withLowPages(trial);
    // Removes page breaks, which could separate a section from the empty one that counts it.
    design.details.newPageAfter = false;
    for (Group& group : design.groups) group.footer.newPageAfter = false;
    const Report report = Building(design, trial.tables()).whole();
    const std::string band =
        design.groups.empty() || trial.below(2) == 0 ? "D" : "GF" + std::to_string(design.groups.size());
    const auto show = [&](const Section& section, const char* name, const char* text) {
        section.AddFieldObject(report.FormulaFields().Add(name, text), behindCrossTabs, 0);
    };
    show(report.Sections().Item(band), "Shown", "'shown'");
    const Section counting = report.Areas().Item(band).Sections().Add();
    show(counting, "Count", "WhilePrintingRecords; NumberVar above := above + 1; ''");
    show(report.Sections().Item("PF"), "Passed",
         "WhilePrintingRecords; NumberVar above; 'above=' + ToText(above, 0, '')");
    counting.Height(100 + trial.below(1500));
    // Without details, the footers of the innermost groups are the lines.
    const auto total = report.RunningTotalFields().Add("Total").SetSummarizedField("{Orders.Id}");
    total.SummaryType(qvSTCount);
    if (band != "D") {
        report.Areas().Item("D").Suppress(true);
        total.EvaluateGroupNumber(static_cast<short>(design.groups.size()));
    }
    show(report.Sections().Item("PF"), "Totalled",
         "'total=' + (If IsNull({#Total}) Then '0' Else ToText({#Total}, 0, ''))");
    Reader pages(trial.exported(report, qvEFTHTML40));
    int count = 0;
    while (pages.skipTo(" id=\"page")) {
        const std::string number = pages.until("\"");
        while (pages.skipTo(">shown<", "above=")) ++count;
        for (const char* const passed : {"above=", "total="}) {
            if (!pages.skipTo(passed, " id=\"page")) break;
            if (const std::string above = pages.until("<"); above != std::to_string(count))
                throw std::runtime_error("a page footer shows a wrong count of the sections above it\npage " +
                                         number + " shows " + passed + above + " instead of " +
                                         std::to_string(count));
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
