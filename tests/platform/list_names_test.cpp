#include "platform/text/list_names.h"

#include <gtest/gtest.h>

#include <string>

namespace varnock {
namespace {

struct Shown {
    // The text of a heading, "=" and the expected heading for a value of the list, or "@" for a field above
    // the list.
    std::string text;
    int left, top, width;
    int letterSize = 200;
    bool endsAtRight = false;
    int weight = 400;
};

void expectNames(const std::vector<Shown>& list, ListItem::Place record = ListItem::Place::details) {
    std::vector<ListItem> items;
    for (const Shown& one : list) {
        const bool isValue = one.text.front() == '=';
        items.push_back({.kind = isValue || one.text == "@" ? ListItem::Kind::value : ListItem::Kind::word,
                         .place = isValue ? record : ListItem::Place::pageHeader,
                         .section = isValue,
                         .left = one.left,
                         .top = one.top,
                         .width = one.width,
                         .height = 220,
                         .endsAtRight = one.endsAtRight,
                         .letterSize = one.letterSize,
                         .weight = one.weight,
                         .length = one.text.size()});
    }
    std::vector<std::string> names(list.size());
    const auto named = valuesNamedIn(items);
    for (std::size_t i = 0; i < named.size(); ++i)
        if (named[i]) names[*named[i]] += (names[*named[i]].empty() ? "" : " ") + list[i].text;
    for (std::size_t i = 0; i < list.size(); ++i)
        EXPECT_EQ(items[i].section == 1 ? "=" + names[i] : list[i].text, list[i].text);
}

TEST(ListNames, AreThoseThatReadersSee) {
    // A title isn't part of the heading below it if there is a gap between them or its font differs.
    expectNames({{"Sales", 0, 0, 2000}, {"Name", 0, 400, 2000}, {"=Name", 0, 0, 2000}});
    expectNames({{"Sales", 0, 0, 2000, 220}, {"Name", 0, 240, 2000}, {"=Name", 0, 0, 2000}});
    expectNames({{"Sales", 0, 0, 2000, 200, false, 700}, {"Name", 0, 240, 2000}, {"=Name", 0, 0, 2000}});
    // A title that spans all headings or extends beyond the list isn't part of a heading, and neither is a
    // long note.
    expectNames({{"Sales", 0, 0, 4000},
                 {"Name", 0, 240, 2000},
                 {"Price", 2100, 240, 1000},
                 {"=Name", 0, 0, 2000},
                 {"=Price", 2100, 0, 1000}});
    expectNames({{"Sales", 0, 0, 2000},
                 {"Leeds", 8000, 0, 2000},
                 {"Name", 0, 240, 2000},
                 {"Price", 2100, 240, 1000},
                 {"=Name", 0, 0, 2000},
                 {"=Price", 2100, 0, 1000}});
    expectNames(
        {{"All prices are those of this March", 0, 0, 2000}, {"Name", 0, 240, 2000}, {"=Name", 0, 0, 2000}});
    // Labels beside the fields of a page header aren't headings of the list.
    expectNames({{"Town:", 0, 0, 800},
                 {"@", 900, 0, 1000},
                 {"Phone:", 2100, 0, 800},
                 {"@", 3000, 0, 1000},
                 {"=", 0, 0, 2000},
                 {"=", 2100, 0, 1000}});
    // Headings may be on the same line as the name of a group.
    expectNames({{"@", 0, 0, 2000},
                 {"Price", 2100, 0, 1000},
                 {"Sold", 3200, 0, 1000},
                 {"=Price", 2100, 0, 1000},
                 {"=Sold", 3200, 0, 1000}});
    // Headings may be above the name of a group, even if that spans several columns.
    expectNames({{"Name", 0, 0, 2000},
                 {"Price", 2100, 0, 1000},
                 {"Sold", 3200, 0, 1000},
                 {"@", 0, 240, 5000},
                 {"=Name", 0, 0, 2000},
                 {"=Price", 2100, 0, 1000},
                 {"=Sold", 3200, 0, 1000}});
    // Labels beside or above the data of a customer aren't headings of the list.
    expectNames({{"Name:", 0, 0, 900},
                 {"@", 1000, 0, 1900},
                 {"Date:", 3000, 0, 900},
                 {"@", 4000, 0, 900},
                 {"Street", 5000, 0, 2000},
                 {"@", 5000, 240, 2000},
                 {"=", 0, 0, 600},
                 {"=", 3000, 0, 1000},
                 {"=", 5000, 0, 1500}});
    // A heading may have two lines, and a single text below several headings is a remark.
    expectNames({{"Unit", 2100, 0, 1000},
                 {"Name", 0, 240, 2000},
                 {"price", 2100, 240, 1000},
                 {"=Name", 0, 0, 2000},
                 {"=Unit price", 2100, 0, 1000}});
    expectNames({{"Ordered", 0, 0, 2100},
                 {"Name", 2200, 0, 2000},
                 {"number", 0, 240, 1000},
                 {"price", 1100, 240, 1000},
                 {"=Ordered number", 0, 0, 1000},
                 {"=price", 1100, 0, 1000},
                 {"=Name", 2200, 0, 2000}});
    expectNames({{"Name", 0, 0, 2000},
                 {"Price", 2100, 0, 1000},
                 {"in EUR", 0, 240, 2000},
                 {"=Name", 0, 0, 2000},
                 {"=Price", 2100, 0, 1000}});
    // A heading above an amount and its unit belongs to the amount.
    expectNames({{"Name", 0, 0, 2000},
                 {"Amount", 2100, 0, 1500, 200, true},
                 {"=Name", 0, 0, 2000},
                 {"=Amount", 2100, 0, 1000, 200, true},
                 {"=", 3100, 0, 500}});
    // A heading belongs to a value further down if there is none right below it.
    expectNames({{"Name", 0, 0, 2000},
                 {"Remark", 2100, 0, 1000},
                 {"=Name", 0, 0, 2000},
                 {"=Remark", 2100, 240, 2000}});
    // A heading above the names of two groups belongs to the innermost group.
    expectNames({{"Town", 0, 0, 2000},
                 {"Amount", 2100, 0, 1000, 200, true},
                 {"=", 0, 0, 2000},
                 {"=Town", 0, 0, 2000},
                 {"=Amount", 2100, 0, 1000, 200, true}},
                ListItem::Place::groupFooter);
    // Headings may be below a line of key figures.
    expectNames({{"@", 0, 0, 1000, 200, true},
                 {"@", 1100, 0, 1000, 200, true},
                 {"Amount", 0, 240, 1000, 200, true},
                 {"=Amount", 0, 0, 1000, 200, true}},
                ListItem::Place::groupFooter);
    // A single text above two values is the heading of one, but above three values it is a title.
    expectNames({{"Name", 0, 0, 2000}, {"=Name", 0, 0, 2000}, {"=", 2100, 0, 1000}});
    expectNames({{"Sales", 0, 0, 4000}, {"=", 0, 0, 1000}, {"=", 1100, 0, 1000}, {"=", 2200, 0, 1000}});
    // An amount and its unit count as one value, so the text above them is a heading.
    expectNames({{"Amount", 2100, 0, 1500, 200, true},
                 {"=", 0, 0, 2000},
                 {"=Amount", 2100, 0, 1000, 200, true},
                 {"=", 3100, 0, 500}});
    // A few texts in a larger font are titles.
    expectNames({{"Sales", 0, 0, 1000, 280},
                 {"Leeds", 3300, 0, 1000, 280},
                 {"=", 0, 0, 1000},
                 {"=", 1100, 0, 1000},
                 {"=", 2200, 0, 1000},
                 {"=", 3300, 0, 1000}});
}

TEST(ListNames, BelongToTheInnermostTotalsEvenIfOuterGroupsHaveMoreLines) {
    const auto itemAt = [](int section, int left, int top) {
        return ListItem{.kind = section > 0 ? ListItem::Kind::value : ListItem::Kind::word,
                        .place = section > 0 ? ListItem::Place::groupFooter : ListItem::Place::pageHeader,
                        .section = section,
                        .left = left,
                        .top = top,
                        .width = 1000,
                        .height = 220,
                        .endsAtRight = true,
                        .letterSize = 200,
                        .weight = 400,
                        .length = 8};
    };
    const ListItem items[] = {itemAt(0, 0, 0),   itemAt(0, 2000, 0), itemAt(1, 0, 0),   itemAt(1, 2000, 0),
                              itemAt(1, 0, 240), itemAt(2, 0, 0),    itemAt(2, 2000, 0)};
    const auto named = valuesNamedIn(items);
    EXPECT_EQ(named[0], 5u);
    EXPECT_EQ(named[1], 6u);
}

}  // namespace
}  // namespace varnock
