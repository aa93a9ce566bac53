// A description of a report as a plain value: the rows of its database, and its design.
#pragma once

#include <varnock.h>

#include "reports/description.h"

namespace varnock::reports {

struct Customer {
    std::optional<std::string> name, region;

    using Members = List<&Customer::name, &Customer::region>;
};

struct Order {
    std::optional<int> customer;  // the number of a customer, from 1
    std::optional<std::string> product, day;
    std::optional<int> units;
    std::optional<double> price;
    bool isTwice = false;

    using Members =
        List<&Order::customer, &Order::product, &Order::day, &Order::units, &Order::price, &Order::isTwice>;
};

// A field object: it shows the record's own value, or a total of the section's group.
struct Figure {
    std::string of = "Id";         // one of `columns`
    std::string total = "";        // one of `totals`
    std::string runs = "";         // "field" for a running total, "variable" for a formula that adds up
    std::string only = "";         // the condition of a running total, one of `selections`
    std::optional<int> anewIn{};   // the group that resets a running total
    std::optional<int> ofGroup{};  // the group that a formula totals; 0 is the whole report
    std::optional<int> shareOf{};  // shows the total in percent of this group's total
    bool isInText = false;         // in a text object, between < and >

    using Members = List<&Figure::of, &Figure::total, &Figure::runs, &Figure::only, &Figure::anewIn,
                         &Figure::ofGroup, &Figure::shareOf, &Figure::isInText>;
};

// A subreport that lists and totals the orders with the same value in the column `link`.
struct Subreport {
    std::string link = "Product";
    bool isKeyed = false;  // linked by a formula that returns the column
    std::string by = "";   // the column that the subreport groups by, if any
    std::vector<Figure> details, footer;
    bool addsUp = false;          // adds its units to a shared sum, which the group's footer shows
    std::string hiddenWhen = "";  // one of `selections`

    using Members = List<&Subreport::link, &Subreport::isKeyed, &Subreport::by, &Subreport::details,
                         &Subreport::footer, &Subreport::addsUp, &Subreport::hiddenWhen>;

    // Returns the number of places for figures: one for each that the subreport shows, and one for the value
    // that it passes on.
    int size() const { return static_cast<int>(details.size() + footer.size()) + 1; }
};

struct Amount {
    std::string of = "Units", total = "sum";
    std::optional<int> shareOf{};  // shows a percentage of the total of this row group; 0 is the grand total

    using Members = List<&Amount::of, &Amount::total, &Amount::shareOf>;
};

// A cross-tab or a chart that totals the records.
struct Grid {
    std::vector<std::string> rows{"Product"}, across{};
    std::vector<Amount> amounts{{}};

    using Members = List<&Grid::rows, &Grid::across, &Grid::amounts>;
};

struct Band {
    std::vector<Figure> figures{};
    std::vector<Subreport> subreports{};
    std::vector<Grid> charts{}, crossTabs{};
    bool newPageBefore = false, newPageAfter = false, keepTogether = false, atBottom = false;
    bool resetsPageNumber = false, suppressIfBlank = false, underlays = false;
    bool isStriped = false;       // counts its sections in a variable, which the column "Striped" shows
    std::string hiddenWhen = "";  // one of `selections`

    using Members =
        List<&Band::figures, &Band::subreports, &Band::charts, &Band::crossTabs, &Band::newPageBefore,
             &Band::newPageAfter, &Band::keepTogether, &Band::atBottom, &Band::resetsPageNumber,
             &Band::suppressIfBlank, &Band::underlays, &Band::isStriped, &Band::hiddenWhen>;

    // Returns the number of figures in the band.
    int size() const {
        auto count = static_cast<int>(figures.size() + charts.size() + crossTabs.size());
        for (const Subreport& subreport : subreports) count += subreport.size();
        return count;
    }
};

struct Group {
    std::string by = "Product";  // one of `columns`
    std::string period;          // one of `periods`, for dates
    bool isDivided = false;      // has only two groups: values above 3, and all others
    bool isOriginal = false;     // begins a group wherever the value changes in the order of the table
    std::string ordered = "";    // sorts the groups by the sum of this column
    int top = 0;                 // shows only the first groups in that order, and all others as one
    bool discardsOthers = false;
    bool descends = false, repeatsHeader = false, keepsTogether = false;
    Band header, footer;

    using Members = List<&Group::by, &Group::period, &Group::isDivided, &Group::isOriginal, &Group::ordered,
                         &Group::top, &Group::discardsOthers, &Group::descends, &Group::repeatsHeader,
                         &Group::keepsTogether, &Group::header, &Group::footer>;
};

struct Sorting {
    std::string by = "Id";
    bool descends = false;

    using Members = List<&Sorting::by, &Sorting::descends>;
};

// An object in a list that a user has laid out: a text, a value, a total, or a text with a value behind it.
struct Mark {
    std::string section = "D";  // "D2" is the second section of the details
    std::string text = "";
    std::string of = "";  // a column of the table "List": "N" with a number has numbers, "T" has texts
    std::string total = "";
    int left = 0, top = 0, width = 1000;
    bool isRight = false, isTitle = false;
    bool isInList = false;  // the value is in a subreport

    using Members = List<&Mark::section, &Mark::text, &Mark::of, &Mark::total, &Mark::left, &Mark::top,
                         &Mark::width, &Mark::isRight, &Mark::isTitle, &Mark::isInList>;
};

struct Design {
    std::vector<Customer> customers;
    std::vector<Order> orders;
    std::string join;         // how the customers are joined: "", "equal" or "left"
    bool isDistinct = false;  // shows equal records once
    std::string selection;    // one of `selections`
    std::string instead;      // replaces `selection` after a law has undone it
    std::vector<Group> groups;
    std::string largest = "";      // selects groups by the sum of this column
    int above = 5;                 // the sum that selected groups must exceed
    int largestIn = 1;             // the level of the groups that `largest` selects
    std::vector<Sorting> sorting;  // the sort fields in front of the Id
    Band reportHeader, details, reportFooter;
    bool countsPages = false;
    std::string alert = "";  // one of `selections`
    std::string locale = "en-US";
    int paperHeight = 2794;  // in tenths of a millimetre
    int chance = 0;          // the seed for the random choices of laws
    std::vector<Mark> list;  // the objects of a second report, which only some laws use

    using Members = List<&Design::customers, &Design::orders, &Design::join, &Design::isDistinct,
                         &Design::selection, &Design::instead, &Design::groups, &Design::largest,
                         &Design::above, &Design::largestIn, &Design::sorting, &Design::reportHeader,
                         &Design::details, &Design::reportFooter, &Design::countsPages, &Design::alert,
                         &Design::locale, &Design::paperHeight, &Design::chance, &Design::list>;

    bool selectsGroups() const { return !largest.empty() && largestIn <= static_cast<int>(groups.size()); }
    // Visits each band with its name, the number of its group (0 if it has none) and the number of its first
    // figure.
    void forEachBand(auto&& visit) const {
        int figures = 0;
        const auto next = [&](const std::string& name, const Band& band, int group) {
            visit(name, band, group, figures);
            figures += band.size();
        };
        next("RH", reportHeader, 0);
        for (int number = 1; const Group& group : groups) {
            next("GH" + std::to_string(number), group.header, number);
            next("GF" + std::to_string(number), group.footer, number);
            ++number;
        }
        next("D", details, 0);
        next("RF", reportFooter, 0);
    }
    // Visits each figure with its number.
    void forEachFigure(auto&& visit) const {
        forEachBand([&](auto&&, const Band& band, int, int number) {
            for (const Figure& figure : band.figures) visit(figure, number++);
            for (const Subreport& subreport : band.subreports) {
                for (const auto* figures : {&subreport.details, &subreport.footer})
                    for (const Figure& figure : *figures) visit(figure, number++);
                ++number;
            }
        });
    }
};

// A column or condition, as report formulas and as SQL have it.
struct Word {
    const char* name;
    const char* formula;
    const char* sql;  // null if the order of reading decides the value
    enum Kind { number, text, date } kind = number;
    bool isJoined = false;
    bool isLate = false;  // known only while the report is printed

    // Whether this is a column or an SQL expression, and not a formula.
    constexpr bool isColumn() const {
        const std::string_view text = formula;
        return text.front() == '%' || text.find('}') == text.size() - 1;
    }
};
inline constexpr Word columns[] = {
    {"Id", "{Orders.Id}", "Id"},
    {"Customer", "{Orders.Customer}", "Customer"},
    {"Units", "{Orders.Units}", "Units"},
    {"Price", "{Orders.Price}", "Price"},
    {"Product", "{Orders.Product}", "Product", Word::text},
    {"Day", "{Orders.Day}", "Day", Word::date},
    {"Name", "{Customers.Name}", "Name", Word::text, true},
    {"Region", "{Customers.Region}", "Region", Word::text, true},
    // Rounds the products, because SQL would otherwise tell amounts apart that differ only by a rounding
    // error.
    {"Cost", "{Orders.Units} * {Orders.Price}", "round(Units * Price, 6)"},
    {"Rest", "{Orders.Price} - {Orders.Units} * 1.1012", "round(Price - Units * 1.1012, 6)"},
    {"Known", "If IsNull({Orders.Units}) Then -1 Else {Orders.Units}", "coalesce(Units, -1)"},
    {"Year", "Year({Orders.Day})", "CAST(strftime('%Y', Day) AS INTEGER)"},
    {"Initial", "Left({Orders.Product}, 1)", "substr(Product, 1, 1)", Word::text},
    {"Story", "ReplicateString('some words ', {Orders.Id} * 7 mod 23)",
     "replace(printf('%*s', Id * 7 % 23, ''), ' ', 'some words ')", Word::text},
    {"Thrice", "%3 * \"Orders\".\"Units\"", "3 * Units"},
    {"Counted", "WhileReadingRecords; NumberVar n := n + 1; n", nullptr, Word::number, false, true},
    {"Number", "RecordNumber", "at", Word::number, false, true},
    {"Before", "Previous({Orders.Units})", "lag(Units) OVER (ORDER BY at)", Word::number, false, true},
    {"After", "Next({Orders.Product})", "lead(Product) OVER (ORDER BY at)", Word::text, false, true},
    {"Twice", "WhilePrintingRecords; {Orders.Units} * 2", "Units * 2", Word::number, false, true},
    {"Striped", "WhilePrintingRecords; NumberVar stripes", nullptr, Word::number, false, true},
    {"Last", "If OnLastRecord Then 1 Else 0", "at = (SELECT max(at) FROM r)", Word::number, false, true},
    {"Above", "{Orders.Units} - Average({Orders.Units})", "Units - (SELECT avg(Units) FROM every)",
     Word::number, false, true},
};
inline constexpr Word selections[] = {
    {"dear", "{Orders.Price} > 10", "Price > 10"},
    {"counted", "not IsNull({Orders.Units})", "Units IS NOT NULL"},
    {"dear or late", "{Orders.Price} > 10 or {Orders.Day} >= Date(2024, 3, 1)",
     "Price > 10 OR (Price IS NOT NULL AND Day >= '2024-03-01')"},
    {"even", "{Orders.Id} mod 2 = 0", "Id % 2 = 0"},
    {"exact", "{Orders.Price} - {Orders.Units} * 1.1012 = 0.0305",
     "round(Price - Units * 1.1012, 6) = 0.0305"},
    {"few", "{?Most} >= {Orders.Units}", "Units <= 5"},
    {"many", "{?Most} > 3", "1"},
    {"again", "InRepeatedGroupHeader", "0", Word::number, false, true},
};

struct Total {
    const char* name;
    const char* formula;
    host::QVSummaryType type;
    const char* sql;
    bool isForNumbers = false;
    const char* ofNothing = "NULL";
};
inline constexpr Total totals[] = {
    {"sum", "Sum", host::qvSTSum, "sum($)", true, "0"},
    {"average", "Average", host::qvSTAverage, "avg($)", true},
    {"greatest", "Maximum", host::qvSTMaximum, "max(($) COLLATE report)"},
    {"least", "Minimum", host::qvSTMinimum, "min(($) COLLATE report)"},
    {"count", "Count", host::qvSTCount, "count($)", false, "0"},
    {"distinct", "DistinctCount", host::qvSTDistinctCount, "count(DISTINCT $)", false, "0"},
};

struct Period {
    const char* name;
    const char* formula;
    host::QVGroupCondition condition;
    const char* sql;
};
inline constexpr Period periods[] = {
    {"day", "daily", host::qvGCDaily, "$"},
    {"week", "weekly", host::qvGCWeekly, "date($, '-6 days', 'weekday 0')"},
    {"quarter", "quarterly", host::qvGCQuarterly,
     "date($, 'start of month', '-' || ((strftime('%m', $) - 1) % 3) || ' months')"},
    {"month", "monthly", host::qvGCMonthly, "date($, 'start of month')"},
    {"year", "annually", host::qvGCAnnually, "date($, 'start of year')"},
};

template <class Entry, std::size_t count>
const Entry& named(const Entry (&entries)[count], const std::string& name) {
    for (const Entry& entry : entries) {
        if (name == entry.name) return entry;
    }
    throw std::runtime_error("the design uses an unknown name: " + name);
}

}  // namespace varnock::reports
