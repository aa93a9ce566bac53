// Random lists as users lay them out: headings above the columns, and titles, notes, key figures, names of
// groups and totals around them.
#pragma once

#include <random>

#include "reports/design.h"

namespace varnock::reports {

class RandomList {
public:
    explicit RandomList(unsigned seed) : random_(seed) {}

    std::vector<Mark> marks() {
        const bool hasDetails = !oneIn(6);
        headings_ = !oneIn(5) ? "PH" : hasDetails ? "GH1" : "RH";
        headingTop_ = addTitles();
        // Some lists have their labels at the left edge of the page, and their columns further to the right.
        indent_ = oneIn(5) ? 600 : 0;
        if (!hasDetails) {
            addTotalsAlone();
            if (headings_ == "PH" && oneIn(2)) addKeyFigures();
            return std::move(marks_);
        }
        const int lines = oneIn(3) ? 2 + below(2) : 1;
        const bool hasNames = !oneIn(12), namesAllLines = hasNames && (lines == 1 || !oneIn(4));
        rooms_ = makeRooms();
        for (int line = 0; line < lines; ++line) {
            // A further line of the record often uses the columns of the first line, but not all of them.
            if (line > 0 && oneIn(2)) rooms_ = makeRooms();
            const auto last = rooms_.size() - 1;
            for (std::size_t room = 0; room <= last; ++room) {
                if (line == 0 || room == last || !oneIn(3))
                    addColumn(rooms_[room], line, line == 0 ? hasNames : namesAllLines);
            }
        }
        if (oneIn(6)) addSecondSection();
        if (oneIn(2)) addKeyFigures();
        if (headings_ == "PH" && oneIn(2)) addNamesOfGroups();
        for (const char* section : {"GF1", "RF"})
            if (oneIn(2)) addTotals(section);
        return std::move(marks_);
    }

private:
    static constexpr int widestList = 15000;  // fits on landscape paper

    struct Room {
        int left, width;
    };

    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    bool oneIn(int count) { return below(count) == 0; }

    std::vector<Room> makeRooms() {
        std::vector<Room> rooms;
        for (int left = indent_, count = 1 + below(5) + oneIn(2); count > 0; --count) {
            const int width = 900 + 100 * below(16);
            if (left + width > widestList) break;
            rooms.push_back({left, width});
            left += width + 50 * below(6);
        }
        return rooms;
    }

    // Adds titles and a note, and returns the top of the headings below them.
    int addTitles() {
        int top = 0;
        if (oneIn(2)) {
            const std::string section = headings_ == "RH" || oneIn(2) ? "RH" : "PH";
            marks_.push_back({.section = section, .text = "Sales", .width = 4000, .isTitle = true});
            if (oneIn(2))
                marks_.push_back({.section = section, .text = "Leeds", .left = 7000, .isTitle = true});
            if (section == headings_) top = oneIn(2) ? 400 : 240;
        }
        if (oneIn(4)) {
            marks_.push_back({.section = headings_,
                              .text = "All prices are those of the day before",
                              .top = top,
                              .width = 4000});
            top += 400;
        }
        return top;
    }

    void addColumn(const Room& room, int line, bool isNamed) {
        const bool isNumber = oneIn(2);
        const std::string column = (isNumber ? "N" : "T") + std::to_string(count_++);
        const int unit = isNumber && room.width > 1300 && oneIn(4) ? 450 : 0;
        const int top = 240 * line;
        Mark value{.of = column, .left = room.left, .top = top, .width = room.width - unit};
        if (!isNumber && room.width > 1800 && oneIn(4)) value.text = "~";
        // Uses a subreport only beside other values: alone in its line, it would be a separate list.
        const bool isBeside = std::ranges::any_of(marks_, [&](const Mark& other) {
            return other.section == "D" && other.top == top && !other.isInList;
        });
        value.isInList = isBeside && unit == 0 && value.text.empty() && oneIn(10);
        marks_.push_back(value);
        if (unit > 0) {
            Mark mark{.left = room.left + room.width - unit, .top = top, .width = unit};
            (oneIn(2) ? mark.text = "EUR" : mark.of = "Unit");
            marks_.push_back(mark);
        }
        if (isNamed && !oneIn(12)) addHeading(room, column, unit, top);
    }

    // Adds a heading that is as wide as its column or narrower, and sometimes indented a little.
    void addHeading(const Room& room, const std::string& column, int unit, int top) {
        const int in = oneIn(3) ? 50 * below(5) : 0;
        const int width = unit == 0 && oneIn(3) ? 600 : room.width - in;
        const bool isRight = column.front() == 'N' && oneIn(2);
        marks_.push_back({.section = headings_,
                          .text = "#" + column,
                          .left = isRight ? room.left + room.width - in - width : room.left + in,
                          .top = headingTop_ + top,
                          .width = width,
                          .isRight = isRight});
    }

    // Adds a second section to the details, with a remark or with a sum below a column.
    void addSecondSection() {
        const Room& room = rooms_[below(static_cast<int>(rooms_.size()))];
        if (oneIn(2) || room.left < 600) {
            marks_.push_back({.section = "D2", .of = "T" + std::to_string(count_++), .width = 4000});
            return;
        }
        marks_.push_back({.section = "D2", .text = "Sum", .width = 600});
        marks_.push_back(
            {.section = "D2", .of = "N" + std::to_string(count_++), .left = room.left, .width = room.width});
    }

    // Adds totals of two groups without their records, and the names of the groups.
    void addTotalsAlone() {
        int left = 0;
        for (const char* name : {"Kind", "Town"}) {
            const std::string section = left == 0 ? "GH1" : "GH2";
            marks_.push_back({.section = section, .of = name, .left = left});
            left += oneIn(2) ? 1000 : 200;
        }
        for (int count = 1 + below(4), start = left + 1000; count > 0; --count) {
            const Room room{start, 900 + 100 * below(10)};
            const std::string column = "N" + std::to_string(count_++);
            marks_.push_back(
                {.section = "GF2", .of = column, .total = "sum", .left = room.left, .width = room.width});
            addHeading(room, column, 0, 0);
            start += room.width + 50 * below(6);
        }
    }

    void addKeyFigures() {
        const bool areBeside = oneIn(2);
        for (int left = 0, count = 1 + below(5); count > 0; --count) {
            marks_.push_back({.section = "RH", .text = "Figure", .left = left, .top = 500});
            marks_.push_back({.section = "RH",
                              .of = "N" + std::to_string(count),
                              .total = oneIn(2) ? "sum" : "count",
                              .left = left + (areBeside ? 1000 : 0),
                              .top = areBeside ? 500 : 740});
            left += (areBeside ? 2000 : 1000) + 100 * below(8);
        }
    }

    void addNamesOfGroups() {
        for (int left = 0, count = 1 + below(4); count > 0; --count) {
            if (!oneIn(4)) {
                marks_.push_back({.section = "GH1", .text = "Kind:", .left = left, .width = 700});
                left += 700;
            }
            marks_.push_back({.section = "GH1", .of = "Kind", .left = left});
            left += 1000 + 100 * below(8);
        }
    }

    void addTotals(const std::string& section) {
        bool hasLabel = false;
        int number = 0;
        for (const Room& room : rooms_) {
            ++number;
            if (!hasLabel) marks_.push_back({.section = section, .text = "Total", .width = 600});
            if (!std::exchange(hasLabel, true) && room.left < 600) {
                // A figure may fit beside the label, but it isn't aligned with the column then.
                if (room.width > 1500 && oneIn(3))
                    marks_.push_back(
                        {.section = section, .of = "N29", .total = "count", .left = 700, .width = 700});
                continue;
            }
            if (oneIn(2)) continue;
            marks_.push_back({.section = section,
                              .of = "N" + std::to_string(number),
                              .total = oneIn(2) ? "sum" : "count",
                              .left = room.left + 50 * below(8),
                              .width = room.width - 400});
        }
    }

    std::mt19937 random_;
    std::vector<Mark> marks_;
    std::vector<Room> rooms_;
    std::string headings_;
    int headingTop_ = 0, indent_ = 0;
    int count_ = 0;  // the number of columns so far
};

}  // namespace varnock::reports
