// The columns of exported tables for texts and values that are above, below or beside each other on pages.
#include <map>
#include <sstream>

#include "support/host_report.h"

namespace varnock {
namespace {

using Cells = std::map<std::size_t, std::string>;

class ColumnsOfTables : public HostTest {
protected:
    ColumnsOfTables() {
        std::string columns, values;
        for (int column = 0; column < 8; ++column) {
            columns += ", C" + std::to_string(column) + " REAL";
            values += ", " + std::to_string(100 + column);
        }
        runSqlite(database,
                  "CREATE TABLE Lines (Kind INT" + columns + "); INSERT INTO Lines VALUES (0" + values + ")");
    }

    std::vector<Cells> rowsIn(const host::Report& report, host::QVExportFormatType format) const {
        exportTo(report, folder.path("out"), format);
        std::string text = folder.read("out");
        if (format == host::qvEFTExcel80) {
            folder.write("reader.py",
                         "import xlrd, sys\nsheet = xlrd.open_workbook(sys.argv[1]).sheets()[0]\n"
                         "for row in range(sheet.nrows): print(*sheet.row_values(row), sep='\\t')");
            text = runShell("/usr/bin/python3 " + folder.path("reader.py") + " " + folder.path("out"));
        }
        std::vector<Cells> rows;
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);) {
            std::erase_if(line, [](char c) { return c == '"' || c == '\r'; });
            std::istringstream cells(line);
            Cells& row = rows.emplace_back();
            std::size_t column = 0;
            for (std::string cell; std::getline(cells, cell, '\t'); ++column) {
                if (cell.ends_with(".0")) cell.resize(cell.size() - 2);
                if (!cell.empty()) row[column] = cell;
            }
        }
        std::erase_if(rows, [](const Cells& row) { return row.empty(); });
        return rows;
    }
};

TEST_F(ColumnsOfTables, AreThoseThatReadersSeeOnPaper) {
    struct Object {
        const char* area;
        int left, top, width;
        std::string text;  // a label, the digit of a column such as C1, or "=" and a field
    };
    struct Design {
        std::vector<Object> objects;
        const char* rows;
        const char* rowsOfPages;  // in tab-separated text, which has a row for each line on the page
    };
    const Design designs[]{
        // The group's name lies above the figures of other columns, but has a heading and so a column of its
        // own.
        {{{"PH", 0, 0, 900, "Kind"},
          {"PH", 1000, 0, 900, "One"},
          {"PH", 2000, 0, 900, "Two"},
          {"GH1", 0, 0, 4000, "=GroupName ({Lines.Kind})"},
          {"D", 1000, 0, 900, "1"},
          {"D", 2000, 0, 900, "2"}},
         "Kind|One|Two / 0 / |101|102",
         "Kind|One|Two / 0 / |101|102"},
        // Without a heading, the group's name begins in the first column, though its end is nearer to the
        // second.
        {{{"GH1", 0, 0, 2000, "=GroupName ({Lines.Kind})"},
          {"D", 300, 0, 900, "1"},
          {"D", 1300, 0, 900, "2"}},
         "0 / 101|102",
         "0 / 101|102"},
        {{{"D", 0, 0, 900, "One:"},
          {"D", 1000, 0, 900, "1"},
          {"D", 0, 300, 900, "Two:"},
          {"D", 1000, 300, 900, "2"},
          {"RF", 0, 0, 900, "Most:"},
          {"RF", 1000, 0, 900, "2"}},
         "One:|101|Two:|102 / ||Most:|102",
         "One:|101 / Two:|102 / Most:|102"},
        {{{"PH", 0, 0, 900, "List"},
          {"PH", 0, 300, 900, "One"},
          {"PH", 1000, 300, 900, "Two"},
          {"PH", 1000, 600, 900, "Three"},
          {"D", 0, 0, 900, "1"},
          {"D", 1000, 0, 900, "2"},
          {"D", 1000, 300, 900, "3"}},
         "List / One|Two / ||Three / 101|102|103",
         "List / One|Two / |Three / 101|102 / |103"},
        // The header line with the most texts contains the headings for the first line of the details.
        {{{"PH", 0, 0, 900, "List"},
          {"PH", 2000, 0, 900, "March"},
          {"PH", 0, 300, 900, "One"},
          {"PH", 1000, 300, 900, "Two"},
          {"PH", 2000, 300, 900, "Three"},
          {"D", 0, 0, 900, "1"},
          {"D", 1000, 0, 900, "2"},
          {"D", 2000, 0, 900, "3"},
          {"D", 0, 300, 900, "4"},
          {"D", 1000, 300, 900, "5"},
          {"D", 2000, 300, 900, "6"}},
         "List||||March / One||Two||Three / 101|104|102|105|103|106",
         "List||March / One|Two|Three / 101|102|103 / 104|105|106"},
        // A header line with a page number is a title, even if no other line has more texts.
        {{{"PH", 0, 0, 900, "List"},
          {"PH", 1000, 0, 900, "=PageNumber"},
          {"PH", 0, 300, 900, "One"},
          {"PH", 1000, 300, 900, "Two"},
          {"D", 0, 0, 900, "1"},
          {"D", 1000, 0, 900, "2"},
          {"D", 0, 300, 900, "3"},
          {"D", 1000, 300, 900, "4"}},
         "List||1 / One||Two / 101|103|102|104",
         "List|1 / One|Two / 101|102 / 103|104"},
        // The heading of a column can be a formula.
        {{{"PH", 0, 0, 900, "One"},
          {"PH", 1000, 0, 900, "={@Heading}"},
          {"D", 0, 0, 900, "1"},
          {"D", 1000, 0, 900, "2"},
          {"D", 0, 300, 900, "3"}},
         "One||Two / 101|103|102",
         "One|Two / 101|102 / 103"},
        // The formula "Count" only adds to a variable and shows nothing. It must not push the heading and the
        // value that it covers out of their column.
        {{{"PH", 0, 0, 900, "={@Count}"},
          {"PH", 0, 0, 900, "One"},
          {"PH", 1000, 0, 900, "Two"},
          {"D", 0, 0, 900, "={@Count}"},
          {"D", 0, 0, 900, "1"},
          {"D", 1000, 0, 900, "2"}},
         "One||Two / 101||102",
         "One||Two / 101||102"},
        // Objects in the same place keep the order in which they were added.
        {{{"PH", 0, 0, 900, "One"},
          {"D", 0, 0, 900, "={@Amount}"},
          {"D", 0, 0, 900, "1"},
          {"D", 0, 0, 900, "Each"}},
         "One / 5|101|Each",
         "One / 5|101|Each"},
        // The wide total belongs below "Two", which covers most of it, and the label "Most" below "Three".
        {{{"PH", 1000, 0, 500, "One"},
          {"PH", 1600, 0, 1900, "Two"},
          {"PH", 3600, 0, 900, "Three"},
          {"GH1", 0, 0, 3000, "1"},
          {"GH1", 6000, 0, 900, "Most"},
          {"GH1", 7000, 0, 900, "2"},
          {"D", 300, 0, 600, "1"},
          {"RF", 700, 0, 900, "1"}},
         "|One|Two|Three / ||101|Most|102 / 101 / |101",
         "|One|Two|Three / ||101|Most|102 / 101 / |101"},
        // The total is as wide as the amount and its unit together, but belongs in the amount's column.
        {{{"D", 0, 0, 900, "1"}, {"D", 900, 0, 500, "EUR"}, {"RF", 0, 0, 1400, "={@Amount}"}},
         "101|EUR / 5",
         "101|EUR / 5"},
        // Both lines of the footer have the same label. In the second line, it must leave its column to the
        // total.
        {{{"D", 0, 0, 900, "1"},
          {"D", 3000, 0, 900, "2"},
          {"RF", 0, 0, 900, "1"},
          {"RF", 1000, 0, 900, "Most"},
          {"RF", 1000, 300, 900, "Most"},
          {"RF", 3000, 300, 900, "2"}},
         "101|102 / 101|Most / Most|102",
         "101|102 / 101|Most / Most|102"}};
    for (const Design& design : designs) {
        SCOPED_TRACE(design.rows);
        const host::Report report = newReport({"Lines"});
        report.AddGroup(0, "{Lines.Kind}", host::qvGCAnyValue, host::qvAscendingOrder);
        report.FormulaFields().Add("Heading", "'Two'");
        report.FormulaFields().Add("Amount", "5");
        report.FormulaFields().Add("Count", "WhilePrintingRecords; numberVar n := n + 1; ''");
        for (const auto& [area, left, top, width, text] : design.objects) {
            const host::Section section = sectionOf(report, area);
            if (text.starts_with("=")) {
                section.AddFieldObject(text.substr(1), left, top).Width(width).DecimalPlaces(0);
            } else if (text.size() > 1) {
                section.AddTextObject(text, left, top).Width(width);
            } else if (const std::string field = "{Lines.C" + text + "}"; *area == 'D') {
                section.AddFieldObject(field, left, top).Width(width).DecimalPlaces(0);
            } else {
                section.AddSummaryFieldObject(field, host::qvSTMaximum, left, top)
                    .Width(width)
                    .DecimalPlaces(0);
            }
        }
        const auto shown = [&](host::QVExportFormatType format) {
            std::string all;
            for (const Cells& row : rowsIn(report, format)) {
                std::string line;
                std::size_t next = 0;
                for (const auto& [column, text] : row) {
                    line.append(column - next, '|').append(text);
                    next = column;
                }
                all += (all.empty() ? "" : " / ") + line;
            }
            return all;
        };
        EXPECT_EQ(shown(host::qvEFTExcel80), design.rows);
        EXPECT_EQ(shown(host::qvEFTTabSeparatedValues), design.rows);
        EXPECT_EQ(shown(host::qvEFTTabSeparatedText), design.rowsOfPages);
    }
}

}  // namespace
}  // namespace varnock
