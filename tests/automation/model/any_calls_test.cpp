// Hosts that change, add and delete whatever they get hold of, while the report runs in between.
#include <iostream>
#include <random>

#include "support/member_sweep.h"

namespace varnock {
namespace {

using namespace host;

class AnyCalls : public MemberSweep {
    std::size_t below(std::size_t limit) { return random_() % limit; }
    bool oneIn(std::size_t count) { return below(count) == 0; }
    const auto& any(const auto& values) { return values[below(std::size(values))]; }

    void tell(const std::string& what) const {
        if (tells) std::cerr << what << std::endl;
    }
    // Many calls are refused.
    void attempt(const std::string& what, const std::function<void()>& call) {
        tell(what);
        tell("    " + failureOf(call).text);
    }

    // Of the report as it is, or of a part from earlier, which may be gone.
    void callAny() {
        const Route& route = any(routes);
        std::pair face(&route, route.follow(report));
        if (!held_.empty() && oneIn(3)) face = any(held_);
        if (!face.second) return;
        held_.push_back(face);
        const MemberDescription& member = any(face.first->interface->members);
        std::string what = face.first->nameOf(member);
        std::vector<Variant> arguments;
        for (const ParameterDescription& parameter : member.parameters) {
            const std::vector<Variant> candidates = candidatesFor(parameter);
            arguments.push_back(oneIn(2) ? candidates.front() : any(candidates));
            what += ' ' + Answer{S_OK, arguments.back()}.shown().substr(0, 40);
        }
        tell(what);
        if (failed(callSlot(face.second.get(), member, arguments).result)) tell("    refused");
    }

    void takeRows() {
        if (oneIn(3)) row_ = 1;
        row_ += report.GetNextRows(row_, 1 + static_cast<int>(below(4))).RowN;
    }
    void takePage() {
        if (!pages_ || oneIn(3)) pages_ = report.PageEngine().CreatePageGenerator(arrayOf());
        pages_.Pages().Item(1 + static_cast<int>(below(2))).RenderEPF(qvUISafeArrayType);
    }
    void addGroup() {
        report.AddGroup(static_cast<int>(below(3)) - 1, columnOf(report, oneIn(2) ? "Region" : "Name"),
                        qvGCAnyValue, qvAscendingOrder);
    }

    std::mt19937 random_;
    std::vector<std::pair<const Route*, CountedPtr<IUnknown>>> held_;
    PageGenerator pages_ = nullptr;
    int row_ = 1;

protected:
    void walk(unsigned seed) {
        const std::pair<const char*, std::function<void()>> others[] = {
            {"rows", [&] { takeRows(); }},
            {"a page", [&] { takePage(); }},
            {"PDF", [&] { exportTo(report, pdf); }},
            {"text", [&] { exportTo(report, pdf, qvEFTText); }},
            {"read", [&] { report.ReadRecords(); }},
            {"discard", [&] { report.DiscardSavedData(); }},
            {"save and open", [&] { report = reopened(report); }},
            {"add a group", [&] { addGroup(); }},
            {"delete a group", [&] { report.DeleteGroup(1 + static_cast<int>(below(2))); }},
            {"swap groups", [&] { report.SwapGroups(1, 2); }}};
        tell("seed " + std::to_string(seed));
        random_.seed(seed);
        report = opened(file);
        for (int step = 0; step < 80; ++step) {
            const auto& [what, call] = any(others);
            oneIn(2) ? callAny() : attempt(what, call);
        }
        tell("the end");
        EXPECT_EQ(failureOf([&] { reopened(report); }).text, "") << "seed " << seed;
        held_.clear();
        pages_ = nullptr;
    }

    bool tells = false;
};

// Some always. CALLS_SEEDS="1000 50" tries those from 1000 to 1049, and tells of each call before it is made.
TEST_F(AnyCalls, InAnyOrderLeaveAReportThatCanBeSavedAndOpened) {
    unsigned first = 1, count = 10;
    if (const char* const seeds = std::getenv("CALLS_SEEDS")) {
        std::istringstream(seeds) >> first >> count;
        tells = true;
    }
    for (unsigned seed = first; seed - first < count; ++seed) walk(seed);
}

}  // namespace
}  // namespace varnock
