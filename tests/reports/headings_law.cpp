// The law that exported tables have the right name above each column, because users sort, filter and import
// by these names.
#include <map>
#include <ranges>
#include <set>

#include "reports/laws.h"
#include "reports/list_report.h"
#include "support/sql_databases.h"

namespace varnock::reports {

using namespace host;

namespace {

bool hasDetails(const std::vector<Mark>& marks) {
    return std::ranges::find(marks, "D", &Mark::section) != marks.end();
}

// Returns the values of a record, or those of a group if the list shows no records.
std::vector<const Mark*> valuesIn(const std::vector<Mark>& marks) {
    std::vector<const Mark*> values;
    for (const Mark& mark : marks) {
        const bool isInTable = mark.section == (hasDetails(marks) ? "D" : "GF2");
        if (isInTable && !mark.of.empty() && mark.of != "Unit") values.push_back(&mark);
    }
    return values;
}

// Returns what the first row of an exported table shows for `mark`.
std::string shownBy(const Mark& mark) {
    const int number = std::stoi(mark.of.substr(1));
    if (mark.of.front() == 'T') return mark.text + "value" + std::to_string(number);
    return std::to_string((100 + number) * (mark.total.empty() ? 1 : 2));
}

// Returns the section called `name`, and adds the second section of the details ("D2") if it is missing.
Section sectionOf(const Report& report, const std::string& name) {
    if (name != "D2") return report.Sections().Item(name);
    const auto details = report.Areas().Item("D").Sections();
    return details.Count() > 1 ? details.Item(2) : details.Add();
}

void show(const Mark& mark, const Report& report) {
    const Section section = sectionOf(report, mark.section);
    const std::string field = "{List." + mark.of + "}";
    if (mark.isInList) {
        const SubreportObject list = section.AddSubreportObject(mark.of, mark.left, mark.top);
        list.Width(mark.width).Height(220);
        const Report inner = list.OpenSubreport();
        inner.Database().Tables().Add(report.Database().Tables()[1].Location(), "List");
        inner.RecordSelectionFormula("{List.Id} = 1");
        inner.Sections().Item("D").AddFieldObject(field, 0, 0).Width(mark.width).DecimalPlaces(0);
    } else if (!mark.text.empty()) {
        const TextObject text = section.AddTextObject(mark.text, mark.left, mark.top);
        text.Width(mark.width).Height(220);
        if (!mark.of.empty()) text.FieldElements().Add(static_cast<int>(mark.text.size()) + 1, field);
        if (mark.isRight) text.HorAlignment(qvRightAlign);
        if (mark.isTitle) text.Font().Size(14).Bold(true);
    } else {
        const FieldObject value =
            mark.total.empty()
                ? section.AddFieldObject(field, mark.left, mark.top)
                : section.AddSummaryFieldObject(field, named(totals, mark.total).type, mark.left, mark.top);
        value.Width(mark.width).Height(220).DecimalPlaces(0);
    }
}

}  // namespace

Report listOf(const Trial& trial) {
    const std::string file = trial.folder.path("list.db");
    std::string columns, values;
    for (int i = 0; i < 30; ++i) {
        const std::string number = std::to_string(i);
        columns += ", N" + number + " REAL, T" + number + " TEXT";
        values += ", " + std::to_string(100 + i) + ", 'value" + number + "'";
    }
    std::filesystem::remove(file);
    runSqlite(file, "CREATE TABLE List (Id INT, Kind TEXT, Town TEXT, Unit TEXT" + columns +
                        "); INSERT INTO List SELECT column1, 'kind' || (column1 / 3), 'Rome', 'EUR'" +
                        values + " FROM (VALUES (1), (2), (3), (4), (5))");
    const Report report = Application().NewReport().DisplayProgressDialog(false);
    report.Database().Tables().Add(file, "List");
    // Uses landscape paper, because many lists are too wide for portrait.
    report.PaperOrientation(qvLandscape);
    const std::vector<Mark>& marks = trial.design.list;
    report.AddGroup(0, "{List.Kind}", qvGCAnyValue, qvAscendingOrder);
    if (!hasDetails(marks)) {
        report.AddGroup(1, "{List.Town}", qvGCAnyValue, qvAscendingOrder);
        report.Areas().Item("D").Suppress(true);
    }
    for (const Mark& mark : marks) show(mark, report);
    return report;
}

namespace {

// Returns the texts that may be names of columns.
std::vector<const Mark*> headingsIn(const std::vector<Mark>& marks) {
    std::vector<const Mark*> headings;
    for (const Mark& mark : marks) {
        const bool isAbove = mark.section.ends_with("H") || mark.section == "GH1";
        // Texts of this length are wider than any column.
        const bool isNote = mark.text.size() > 30;
        // In a section with values, texts are labels of these values.
        const bool isLabel = std::ranges::any_of(
            marks, [&](const Mark& other) { return !other.of.empty() && other.section == mark.section; });
        if (isAbove && !isLabel && !isNote && !mark.isTitle) headings.push_back(&mark);
    }
    return headings;
}

bool standSideBySide(const Mark& one, const Mark& other) {
    return one.left >= other.left + other.width || other.left >= one.left + one.width;
}

}  // namespace

// Whether a reader of the page can tell which heading belongs to which value. Nobody can if objects cover
// each other, if a line of the record without headings is above one with headings, or if the first line of
// headings could be a title.
bool isReadable(const std::vector<Mark>& marks) {
    const auto areOnEachOther = [&](const Mark& one) {
        return std::ranges::any_of(marks, [&](const Mark& other) {
            return &one != &other && one.section == other.section && one.top == other.top &&
                   !standSideBySide(one, other);
        });
    };
    const std::vector<const Mark*> named = headingsIn(marks);
    std::map<int, int> headings, values;  // how many each line has
    std::set<int> namedLines;
    for (const Mark* heading : named) ++headings[heading->top];
    for (const Mark* value : valuesIn(marks)) {
        ++values[value->top];
        if (std::ranges::find(named, "#" + value->of, &Mark::text) != named.end())
            namedLines.insert(value->top);
    }
    if (values.empty()) return false;
    if (headings.empty()) return std::ranges::none_of(marks, areOnEachOther);
    const int fullest = std::ranges::max(headings | std::views::values);
    // Counts all objects in the first line of the record, including the units of amounts.
    const auto inFirst = std::ranges::count_if(marks, [&](const Mark& mark) {
        return mark.section == valuesIn(marks)[0]->section && mark.top == values.begin()->first;
    });
    const bool mayBeTitle = headings.begin()->second < fullest && headings.begin()->second < inFirst;
    const bool isLineMissed =
        !namedLines.empty() &&
        std::distance(values.begin(), values.find(*namedLines.rbegin())) >= std::ssize(namedLines);
    const auto isAboveSingle = [&](const Mark& text) {
        return text.of.empty() && text.section == named[0]->section && text.top < named[0]->top;
    };
    const bool isBelowTitle =
        values.size() > 1 && named.size() == 1 && std::ranges::any_of(marks, isAboveSingle);
    return !mayBeTitle && !isBelowTitle && !isLineMissed && std::ranges::none_of(marks, areOnEachOther);
}

// Returns the name that a reader of the page sees for each value: the heading that is written above it.
std::map<std::string, std::string> namesOnPaper(const std::vector<Mark>& marks) {
    std::set<int> linesOfHeadings, linesOfRecord;
    const std::vector<const Mark*> headings = headingsIn(marks);
    for (const Mark* heading : headings) linesOfHeadings.insert(heading->top);
    const std::vector<const Mark*> values = valuesIn(marks);
    // Nobody can tell whether a single text above several values is their title or the name of one.
    if (headings.size() == 1 && values.size() > 1) return {};
    for (const Mark* value : values) linesOfRecord.insert(value->top);
    const auto standsAbove = [&](const Mark& heading, const Mark& value) {
        int end = value.left + value.width;
        for (const Mark& unit : marks) {
            const bool isUnit = unit.text == "EUR" || unit.of == "Unit";
            if (isUnit && unit.top == value.top && unit.left == end) end += unit.width;
        }
        constexpr int letter = 110;
        const int written = std::min(letter * static_cast<int>(heading.text.size()), heading.width);
        const int start = heading.isRight ? heading.left + heading.width - written : heading.left;
        return start >= value.left && start + written <= end;
    };
    std::map<std::string, std::string> names;
    for (const Mark* heading : headings) {
        // If the headings have more lines than a record, the first of these lines are titles.
        const auto line =
            std::distance(linesOfHeadings.begin(), linesOfHeadings.find(heading->top)) -
            std::max(std::ssize(linesOfHeadings) - std::ssize(linesOfRecord), std::ptrdiff_t{0});
        for (auto top = linesOfRecord.begin(); line >= 0 && top != linesOfRecord.end(); ++top) {
            if (std::distance(linesOfRecord.begin(), top) < line) continue;
            const auto value = std::ranges::find_if(
                values, [&](const Mark* one) { return one->top == *top && standsAbove(*heading, *one); });
            if (value == values.end()) continue;
            names.emplace((*value)->of, heading->text);
            break;
        }
    }
    return names;
}

namespace {

using Rows = std::vector<std::vector<std::string>>;

Rows rowsOf(const Trial& trial, const Report& report, QVExportFormatType format) {
    std::string text = trial.exported(report, format);
    if (format == qvEFTExcel80 || format == qvEFTExcel80Tabular)
        text = runShell(R"py(/usr/bin/python3 -X utf8 -c "
import sys, xlrd
for row in xlrd.open_workbook(sys.argv[1]).sheet_by_index(0).get_rows():
    print(*('%g' % cell.value if cell.ctype == 2 else cell.value.replace('\n', '/') for cell in row), sep='\t')
" )py" + trial.folder.path("exported"));
    Rows rows;
    std::erase_if(text, [](char c) { return c == '"' || c == '\r'; });
    for (Reader lines(text); !lines.isAtEnd();) {
        std::vector<std::string>& row = rows.emplace_back();
        for (Reader cells(lines.until("\n") + "\t"); !cells.isAtEnd();) row.push_back(cells.until("\t"));
    }
    return rows;
}

std::optional<std::size_t> columnOf(const std::string& text, const Rows& rows) {
    for (const auto& row : rows) {
        const auto cell = std::ranges::find(row, text);
        if (cell != row.end()) return cell - row.begin();
    }
    return std::nullopt;
}

std::string written(const Rows& rows) {
    std::string text;
    for (const auto& row : rows) {
        for (const std::string& cell : row) text += cell + " | ";
        text += "\n";
    }
    return text;
}

}  // namespace

void columnsHaveTheirNames(Trial& trial) {
    const std::vector<Mark>& marks = trial.design.list;
    if (marks.empty() || !isReadable(marks)) return;
    const Report report = listOf(trial);
    const std::vector<const Mark*> headings = headingsIn(marks), values = valuesIn(marks);
    const auto names = namesOnPaper(marks);
    // Tabular workbooks leave subreports out.
    const auto isInTable = [](const Mark* value) { return !value->isInList; };
    const auto unitCount = std::ranges::count(marks, "Unit", &Mark::of);
    const auto valueCount = std::ranges::count_if(values, isInTable) + unitCount;
    const auto nameCount = std::ranges::count_if(
        values, [&](const Mark* value) { return isInTable(value) && names.contains(value->of); });
    // Headings can be mistaken for titles if they name at most half of the values, or if one is alone in its
    // line while some values have none.
    const auto mayBeTitle = [&](const std::string& name) {
        const int top = (*std::ranges::find(headings, name, &Mark::text))->top;
        return nameCount * 2 <= valueCount ||
               (nameCount < valueCount && std::ranges::count(headings, top, &Mark::top) == 1);
    };
    // If the page has no clear name for a value, any text above it will do, unless that is the name of
    // another value.
    const auto mayName = [&](const std::string& text, const Mark& value) {
        const auto isAbove = [&](const Mark* one) {
            return one->text == text && !standSideBySide(*one, value);
        };
        const auto isThis = [&](const auto& name) { return name.second == text; };
        return std::ranges::any_of(headings, isAbove) && std::ranges::none_of(names, isThis);
    };
    // Whether the title `text` can be mistaken for a heading, because the list has only one or two columns,
    // or because the title's section has at least as many texts as there are headings elsewhere.
    const auto isTitleLikeName = [&](const std::string& text) {
        return std::ranges::any_of(marks, [&](const Mark& title) {
            const auto isBeside = [&](const Mark& one) {
                return one.of.empty() && one.section == title.section;
            };
            const auto beside = std::ranges::count_if(marks, isBeside);
            const auto elsewhere = std::ranges::count_if(
                headings, [&](const Mark* one) { return one->section != title.section; });
            return title.isTitle && title.text == text &&
                   (valueCount <= 2 || (beside > 1 && beside >= elsewhere));
        });
    };
    for (const auto& [format, called] : {std::pair(qvEFTExcel80, "workbook"),
                                         {qvEFTExcel80Tabular, "tabular workbook"},
                                         {qvEFTTabSeparatedValues, "file of tab-separated values"},
                                         {qvEFTTabSeparatedText, "file of tab-separated text"}}) {
        // Without headings, a tabular workbook may take a title for one.
        if (format == qvEFTExcel80Tabular && headings.empty()) continue;
        const Rows rows = rowsOf(trial, report, format);
        const auto expect = [&](bool holds, const std::string& what, const std::string& found) {
            if (!holds)
                throw std::runtime_error("the " + std::string(called) + " has " + what + "\n" + found + "\n" +
                                         written(rows));
        };
        for (const Mark* mark : values) {
            if (format == qvEFTExcel80Tabular && !isInTable(mark)) continue;
            const std::string value = shownBy(*mark);
            const auto column = columnOf(value, rows);
            const auto known = names.find(mark->of);
            expect(column.has_value(), "no column for a value", value);
            if (format != qvEFTExcel80Tabular) {
                expect(known == names.end() || columnOf(known->second, rows) == column,
                       "a wrong heading above a value", value);
                continue;
            }
            const std::string& name = rows.front()[*column];
            if (known != names.end() && name == known->second) continue;
            const bool hasNone = name.empty() || name == value;
            expect((known == names.end() || mayBeTitle(known->second)) &&
                       (hasNone || mayName(name, *mark) || isTitleLikeName(name)),
                   "a wrong heading above a value", value + " is below \"" + name + "\"");
        }
        if (format == qvEFTExcel80Tabular) continue;
        // Titles, names of groups and labels of totals at the edge of the page begin in one column.
        std::set<std::optional<std::size_t>> edges;
        for (const Mark& mark : marks) {
            const bool isLabel = mark.isTitle || mark.text == "Total" || mark.of == "Kind";
            if (mark.left > 0 || !isLabel || (mark.isTitle && isTitleLikeName(mark.text))) continue;
            edges.insert(columnOf(mark.of.empty() ? mark.text : "kind0", rows));
        }
        expect(edges.size() < 2, "texts from the left edge of the page in several columns", "");
    }
}

}  // namespace varnock::reports
