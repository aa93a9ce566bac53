// Random designs of reports, with combinations that nobody would think of.
#pragma once

#include <random>

#include "reports/answers.h"
#include "reports/random_list.h"

namespace varnock::reports {

class RandomDesign {
public:
    explicit RandomDesign(unsigned seed) : random_(seed) {}

    Design design() {
        Design made;
        if (oneIn(3)) locale_ = made.locale = any(locales);
        for (int count = below(4); count > 0; --count) made.customers.push_back({text(), text()});
        for (int count = below(oneIn(4) ? 30 : 8); count > 0; --count) {
            made.orders.push_back(
                {maybe(1 + below(4)), text(), maybe(day()), maybe(below(12) - 2), maybe(price()), oneIn(8)});
        }
        // The first order has no nulls, because an SQL expression takes its type from its first value.
        made.orders.insert(made.orders.begin(), {1, "apple", day(), 1 + below(9), 12.5});
        if (oneIn(2)) made.join = oneIn(2) ? "left" : "equal";
        isJoined_ = !made.join.empty();
        made.isDistinct = oneIn(6);
        for (std::string* const chosen : {&made.selection, &made.instead})
            if (oneIn(2)) *chosen = selection();
        made.groups.resize(groups_ = static_cast<std::size_t>(below(3)));
        for (Group& group : made.groups) group.by = "";
        for (int number = 1; Group & group : made.groups) {
            // Takes a column that no other group has, because totals name a group by its column.
            const Word& by = any(columns, [&](const Word& word) {
                return isKnown(word) && std::ranges::none_of(made.groups, [&](const Group& other) {
                           return other.by == word.name;
                       });
            });
            group = {.by = by.name,
                     .period = by.kind == Word::date ? any(periods).name : "",
                     .isDivided = by.kind == Word::number && oneIn(6),
                     .ordered = oneIn(4) ? column(Word::number) : "",
                     .descends = oneIn(3),
                     .repeatsHeader = oneIn(4),
                     .keepsTogether = oneIn(4),
                     .header = band(number, true),
                     .footer = band(number)};
            if (!group.ordered.empty() && oneIn(2)) {
                group.top = 1 + below(3);
                group.discardsOthers = oneIn(2);
            }
            ++number;
        }
        for (Group& group : made.groups) settle(group.header, group.footer);
        for (int count = below(2); count > 0; --count) made.sorting.push_back({anyKnown().name, oneIn(2)});
        made.reportHeader = band(0, true);
        made.reportFooter = band(0);
        made.details = band(-1);
        made.paperHeight = oneIn(2) ? 2794 : 900 + below(1500);
        settle(made.reportHeader, made.reportFooter);
        if (!made.groups.empty() && oneIn(6)) {
            made.largest = column(Word::number);
            if (oneIn(2)) made.above = 0;
            made.largestIn = 1 + below(static_cast<int>(groups_));
        }
        made.countsPages = oneIn(6);
        if (oneIn(12)) made.alert = selection();
        made.chance = 1 + below(1000);
        // Groups can follow the order of the table only if its rows are read in this order. Joined and
        // distinct rows aren't, and neither are those outside a top N, which come group by group.
        bool hasOrder = !isJoined_ && !made.isDistinct;
        for (Group& group : made.groups) {
            group.isOriginal = hasOrder && !group.isDivided && oneIn(4);
            hasOrder = hasOrder && (group.top == 0 || group.discardsOthers);
        }
        made.list = RandomList(random_()).marks();
        return made;
    }

private:
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    bool oneIn(int count) { return below(count) == 0; }
    template <class Type, std::size_t count>
    const Type& any(const Type (&choices)[count]) {
        return choices[random_() % count];
    }
    template <class Type, std::size_t count>
    const Type& any(const Type (&choices)[count], const auto& fits) {
        for (;;) {
            if (const Type& choice = any(choices); fits(choice)) return choice;
        }
    }
    template <class Type>
    std::optional<Type> maybe(Type value) {
        return oneIn(6) ? std::nullopt : std::optional(value);
    }
    std::optional<std::string> text() {
        return maybe<std::string>(
            any(texts, [&](const Text& text) { return !text.locale || text.locale == locale_; }).text);
    }
    std::string selection() {
        return any(selections, [](const Word& word) { return !word.isLate; }).name;
    }
    double price() {
        return oneIn(2) ? below(4000) / 100.0 : ((below(12) - 2) * 11012 + below(2) * 305) / 10000.0;
    }
    std::string day() {
        const auto two = [&](int first, int count) {
            return std::to_string(100 + first + below(count)).substr(1);
        };
        return "20" + two(23, 3) + "-" + two(1, 12) + "-" + two(1, 28);
    }
    bool isKnown(const Word& word) const { return !word.isLate && (!word.isJoined || isJoined_); }
    const Word& anyKnown() {
        return any(columns, [&](const Word& word) { return isKnown(word); });
    }
    std::string column(Word::Kind kind) {
        return any(columns, [&](const Word& word) { return isKnown(word) && word.kind == kind; }).name;
    }
    std::string columnOfOrders() {
        return any(columns, [](const Word& word) { return !word.isLate && !word.isJoined; }).name;
    }

    // Returns a band for the section of `group`: 0 is the report, and -1 the details.
    Band band(int group, bool isHeader = false) {
        Band made;
        if (group >= 0 && oneIn(3)) return made;
        for (int count = below(3); count > 0; --count) made.figures.push_back(figure(group));
        if (oneIn(6)) made.subreports.push_back(subreport(isHeader));
        if (group >= 0 && oneIn(8)) made.crossTabs.push_back(grid(true));
        if (group >= 0 && oneIn(8)) made.charts.push_back(grid(false));
        for (bool* option : {&made.newPageBefore, &made.newPageAfter, &made.atBottom, &made.resetsPageNumber})
            *option = oneIn(12);
        made.underlays = group >= 0 && oneIn(10);
        made.isStriped = oneIn(8);
        made.keepTogether = oneIn(3);
        made.suppressIfBlank = oneIn(6);
        if (oneIn(6)) made.hiddenWhen = group > 0 && isHeader ? "again" : selection();
        return made;
    }
    Grid grid(bool isCrossTab) {
        Grid made{.rows = {column(Word::text)}, .amounts = {}};
        // Takes two different columns, because percentages name a group of rows by its column.
        if (const std::string inner = column(Word::text); inner != made.rows.front() && oneIn(2))
            made.rows.push_back(inner);
        for (int count = isCrossTab ? below(3) : 0; count > 0; --count)
            made.across.push_back(column(Word::text));
        do {
            Amount amount{.of = column(Word::number), .total = any(totals).name};
            if (oneIn(3)) amount.shareOf = below(static_cast<int>(made.rows.size()) + 1);
            made.amounts.push_back(amount);
        } while (made.amounts.size() < 4 && oneIn(2));
        return made;
    }
    // Always shows both bands if a subreport in the header passes its sum to the footer.
    static void settle(Band& header, Band& footer) {
        for (const Subreport& subreport : header.subreports) {
            if (subreport.addsUp) header.hiddenWhen = footer.hiddenWhen = "";
        }
    }
    Figure figure(int group) {
        const Word& of = oneIn(3) ? any(columns) : anyKnown();
        if (of.isJoined && !isJoined_) return {};
        Figure made{.of = of.name};
        if (of.kind == Word::text && oneIn(3)) made.isInText = true;
        if (made.isInText || of.isLate || oneIn(3)) return made;
        do made.total = any(totals).name;
        while (of.kind != Word::number && named(totals, made.total).isForNumbers);
        const int groups = static_cast<int>(groups_);
        if (oneIn(4) && of.kind == Word::number) {
            made.total = "sum";
            made.runs = group < 0 && oneIn(2) ? "variable" : "field";
            if (made.runs == "field" && oneIn(2)) made.only = selection();
            if (made.runs == "field" && groups > 0 && oneIn(2)) made.anewIn = 1 + below(groups);
        } else if (group < 0 || oneIn(4)) {
            made.ofGroup = below(std::max(group, groups) + 1);
            if (made.total == "sum" && *made.ofGroup > 0 && oneIn(2)) made.shareOf = below(*made.ofGroup);
        } else if (group > 0 && made.total == "sum" && oneIn(2)) {
            made.shareOf = below(group);
        }
        return made;
    }
    Subreport subreport(bool isHeader) {
        Subreport made{.link = columnOfOrders(), .isKeyed = oneIn(3), .by = oneIn(3) ? "Product" : ""};
        for (int count = below(3); count > 0; --count) made.details.push_back({.of = columnOfOrders()});
        for (int count = below(3); count > 0; --count)
            made.footer.push_back({.of = columnOfOrders(), .total = "count"});
        made.addsUp = isHeader && oneIn(2);
        if (!made.addsUp && oneIn(4)) made.hiddenWhen = selection();
        return made;
    }

    std::mt19937 random_;
    static constexpr const char* locales[] = {"de-DE", "tr-TR", "ar-EG", "ja-JP"};
    std::string locale_ = "en-US";
    bool isJoined_ = false;
    std::size_t groups_ = 0;
};

}  // namespace varnock::reports
