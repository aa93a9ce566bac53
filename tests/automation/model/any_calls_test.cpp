// Random calls that change, add and delete parts of a report between its runs.
#include <fstream>
#include <iostream>
#include <random>

#include "support/member_sweep.h"
#include "support/time_limit.h"

namespace varnock {
namespace {

using namespace host;

class AnyCalls : public MemberSweep {
    using Held = std::pair<const Route*, CountedPtr<IUnknown>>;

    std::size_t below(std::size_t limit) { return random_() % limit; }
    int upTo(std::size_t limit) { return 1 + static_cast<int>(below(limit)); }
    bool oneIn(std::size_t count) { return below(count) == 0; }
    const auto& any(const auto& values) { return values[below(std::size(values))]; }

    void tell(const std::string& what) const {
        if (tells) std::cerr << what << std::endl;
    }
    // Makes the call and only prints its error, because many random calls are refused.
    void attempt(const std::string& what, const std::function<void()>& call) {
        tell(what);
        const std::string refusal = failureOf(call).text;
        if (!refusal.empty()) tell("    " + refusal);
    }

    // Calls a random member of the report, of its subreport, or of a part found earlier, which may no longer
    // exist.
    void callAny() {
        if (held_.empty() || !oneIn(3)) {
            // Rarely chooses the tables, parameters and the like: with a random database, hardly any run
            // would succeed.
            const Route& route = any(oneIn(10) ? surroundings : routes);
            held_.emplace_back(&route, route.follow(oneIn(5) ? report.OpenSubreport("Others") : report));
        }
        const auto [route, face] =
            any(std::span(held_).last(std::min<std::size_t>(held_.size(), oneIn(3) ? 99 : 1)));
        const MemberDescription& member = any(route->interface->members);
        std::string what = route->nameOf(member);
        // Leaves out members that `walk` calls itself, and those that print.
        static const std::set<std::string> others{"IReport.Save",        "IReport.SaveAs",
                                                  "IReport.PrintOut",    "IReport.PrintOutEx",
                                                  "IReport.GetNextRows", "IReport.Export"};
        if (!face || others.contains(what)) return;
        std::vector<Variant> arguments;
        for (const ParameterDescription& parameter : member.parameters) {
            const std::vector<Variant> candidates = candidatesFor(parameter);
            // Passes only moderate values in events, because enormous lengths would make pages without end.
            arguments.push_back(isInEvent_ || oneIn(2) ? candidates.front() : any(candidates));
            what += ' ' + Answer{S_OK, arguments.back()}.shown().substr(0, 40);
        }
        tell(what);
        if (failed(callSlot(face.get(), member, arguments).result)) tell("    refused");
    }

    void takeRows() {
        if (oneIn(3)) row_ = 1;
        row_ += report.GetNextRows(row_, upTo(4)).RowN;
    }
    void takePage() {
        static const Route generators{{}, &IPageGenerator::description}, pages{{}, &IPage::description};
        if (!pages_ || oneIn(3)) pages_ = report.PageEngine().CreatePageGenerator(arrayOf());
        held_.emplace_back(&generators, pages_.as<IUnknown>());
        const Page page = pages_.Pages().Item(upTo(2));
        held_.emplace_back(&pages, page.as<IUnknown>());
        if (oneIn(2))
            page.RenderEPF(qvUISafeArrayType);
        else
            page.RenderHTML(true, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType);
    }
    void addGroup() {
        report.AddGroup(upTo(3) - 2, columnOf(report, oneIn(2) ? "Region" : "Name"), qvGCAnyValue,
                        qvAscendingOrder);
    }
    void listen() {
        const auto hear = [this](auto&&...) {
            if (!oneIn(5)) return;
            isInEvent_ = true;
            attempt("in an event:", [&] { callAny(); });
            isInEvent_ = false;
        };
        if (oneIn(3))
            listening_ = oneIn(2) ? report.BeforeFormatPage(hear) : report.AfterFormatPage(hear);
        else
            listening_ = report.Sections().Item(upTo(6)).as<Section>().format(hear);
    }

    std::mt19937 random_;
    std::vector<Held> held_;
    PageGenerator pages_ = nullptr;
    std::optional<Listening> listening_;
    bool isInEvent_ = false;
    int row_ = 1;

protected:
    void walk(unsigned seed) {
        const std::pair<const char*, std::function<void()>> others[] = {
            {"rows", [&] { takeRows(); }},
            {"a page", [&] { takePage(); }},
            {"PDF", [&] { exportTo(report, pdf); }},
            {"text", [&] { exportTo(report, folder.path("report.txt"), qvEFTText); }},
            {"read", [&] { report.ReadRecords(); }},
            {"discard", [&] { report.DiscardSavedData(); }},
            {"save and open", [&] { report = reopened(report); }},
            {"listen", [&] { listen(); }},
            {"add a group", [&] { addGroup(); }},
            {"delete a group", [&] { report.DeleteGroup(upTo(2)); }},
            {"swap groups", [&] { report.SwapGroups(1, 2); }}};
        tell("seed " + std::to_string(seed));
        random_.seed(seed);
        report = opened(file);
        for (int step = 0; step < 80; ++step) {
            const auto& [what, call] = any(others);
            if (oneIn(2))
                attempt("any", [&] { callAny(); });
            else
                attempt(what, call);
        }
        tell("the end");
        listening_.reset();
        const auto printed = [&](const Report& which) {
            // Exports all pages, because a range that a random call has set isn't saved with the report.
            which.ExportOptions().PDFExportAllPages(true);
            std::string text;
            const std::string failure = failureOf([&] {
                                            for (const std::string& row : printedRows(which))
                                                text += row + '\n';
                                        }).text;
            return std::pair(text + failure, failure.empty() ? folder.read("report.pdf") : "");
        };
        Report again = nullptr;
        EXPECT_EQ(failureOf([&] { again = reopened(report); }).text, "") << "seed " << seed;
        const auto before = printed(report), after = printed(again);
        // If the report has lost its database, it can't be printed, but the saved one still has its records.
        const bool isLost = before.first.starts_with("Query Engine Error");
        EXPECT_EQ(isLost ? before.first : after.first, before.first) << "seed " << seed;
        if (after.first == before.first && after.second != before.second) {
            ADD_FAILURE() << "the saved report has other pages after it is reopened, seed " << seed;
            if (const char* const keep = std::getenv("KEEP")) {
                std::ofstream(keep + std::to_string(seed) + ".a.pdf") << before.second;
                std::ofstream(keep + std::to_string(seed) + ".b.pdf") << after.second;
            }
        }
        held_.clear();
        pages_ = nullptr;
    }

    bool tells = false;
    std::vector<Route> surroundings;
};

// Tries ten seeds. CALLS_SEEDS="1000 50" tries those from 1000 to 1049, and prints each call before it is
// made.
TEST_F(AnyCalls, InAnyOrderLeaveAReportThatCanBeSavedAndOpened) {
    unsigned first = 1, count = 10;
    if (const char* const seeds = std::getenv("CALLS_SEEDS")) {
        std::istringstream(seeds) >> first >> count;
        tells = true;
    }
    // Adds totals to the groups' footers, which also run when `GetNextRows` leaves a group.
    addFormula(report, "Share", "Sum({@Amount}, {Orders.Ordered}, 'annually') / Sum({@Amount})");
    show(report, "GF1", {"{@Share}"});
    report.AddGroup(-1, columnOf(report, "Region"), qvGCAnyValue, qvAscendingOrder);
    show(report, "GF2", {"{@Share}"});
    // Selects records without the parameter, which has no value in an opened report and so would leave no
    // records.
    report.RecordSelectionFormula("{Orders.Quantity} > 1");
    report.ReportAlerts().Add("Many", "A large order", true, "{Orders.Quantity} > 5");
    report.Save(file);
    routes = findRoutes(report);
    routes.push_back({{}, &IReport::description});
    surroundings = findRoutes(
        report, descriptionsOf<IDatabase, IDatabaseTables, IDatabaseTable, IDatabaseFieldDefinitions,
                               INameValuePairs, IConnectionProperty, IParameterFieldDefinitions,
                               IParameterValues, IParameterValueInfos, IReportAlerts, IReportAlert,
                               IReportAlertInstances, IReportAlertInstance, IExportOptions, IPageEngine>());
    for (unsigned seed = first; seed - first < count; ++seed) {
        restartTimeLimit();
        walk(seed);
    }
}

}  // namespace
}  // namespace varnock
