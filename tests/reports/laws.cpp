#include "reports/laws.h"

#include <set>

#include "support/sql_databases.h"

namespace varnock::reports {

using namespace host;

namespace {

// Leaves out figures that may stand on several pages: those in repeated headers, and cross-tabs, which repeat
// their names. Joins texts that continue on the next page.
Figures shownOnce(const Trial& trial, Figures figures) {
    trial.design.forEachBand([&](const std::string& name, const Band& band, int group, int number) {
        const bool isRepeated = name.starts_with("GH") && band.hiddenWhen != "again" &&
                                trial.design.groups[static_cast<std::size_t>(group - 1)].repeatsHeader;
        const int end = number + band.size(), crossTabs = static_cast<int>(band.crossTabs.size());
        for (int at = isRepeated ? number : end - crossTabs - static_cast<int>(band.charts.size()); at < end;
             ++at)
            figures.erase(at);
    });
    figures.erase(figures.lower_bound(placesOfFigures), figures.end());
    if (trial.design.countsPages) figures.erase(0);
    trial.design.forEachFigure([&](const Figure& figure, int number) {
        const auto found = figures.find(number);
        if (figure.of != "Story" || found == figures.end()) return;
        std::string whole;
        for (const std::string& part : found->second) whole += part;
        std::erase(whole, ' ');
        if (whole.empty())
            figures.erase(found);
        else
            found->second = {whole};
    });
    return figures;
}

// Removes the figures that need a record, for a report without any: values, running totals, totals of groups,
// and subreports, which may be linked by values.
void dropValuesOfRecords(const Design& design, Figures& figures) {
    design.forEachBand([&](auto&&, const Band& band, int, int number) {
        for (const Figure& figure : band.figures) {
            if (figure.total.empty() || !figure.runs.empty() || figure.ofGroup.value_or(0) > 0)
                figures.erase(number);
            ++number;
        }
        for (const Subreport& subreport : band.subreports) {
            for (const int end = number + subreport.size(); number < end; ++number) figures.erase(number);
        }
    });
}

void figuresAreThoseOfSql(Trial& trial) {
    if (trial.answers.run("SELECT 1 FROM every").empty()) return;  // without records, totals have no value
    Figures records = trial.expected().records;
    for (auto& [number, values] : records) {
        for (std::string& value : values) {
            if (value.starts_with("picture")) value = "picture";
        }
    }
    Figures expected = trial.answers.figures();
    if (trial.answers.run("SELECT 1 FROM r").empty()) {
        for (Figures* const figures : {&records, &expected}) dropValuesOfRecords(trial.design, *figures);
    }
    expectSame("the XML export differs from the results of SQL", withoutCounts(trial.design, records),
               expected);
}

void pagesShowWhatRecordsHave(Trial& trial) {
    const Report report = trial.report();
    Figures records = figuresOfXml(trial.exported(report, qvEFTXML), true);
    for (auto& [number, values] : records) std::erase(values, "");
    expectSame("pages differ from the XML export", shownOnce(trial, trial.expected().pages),
               shownOnce(trial, records));
}

void paperChangesNoFigure(Trial& trial) {
    const auto& before = trial.expected();
    const Report report = trial.report();
    for (const short length : {5000, 1500}) {
        report.SetUserPaperSize(length, paperWidth);
        const auto now = trial.print(report);
        expectSame("the XML export changes with the paper size", now.records, before.records);
        expectSame("pages show other values on another paper size", shownOnce(trial, now.pages),
                   shownOnce(trial, before.pages));
    }
}

// Empty sections don't cause empty pages. Only a report that shows nothing at all has one.
void noPageIsEmpty(Trial& trial) {
    Design design = trial.design;
    design.countsPages = false;
    trial.exported(Building(design, trial.tables()).whole(), qvEFTPortableDocFormat);
    const std::string boxes = boxesOfPdf(trial.folder.path("exported"));
    if (std::ranges::count(boxes, '\n') > 1 && boxes.find("0 0 0 0") != std::string::npos)
        throw std::runtime_error(
            "the report has an empty page (a line for each page with the box around its contents)\n" + boxes);
}

// A report shows the same in whatever order a host has made it, even if the host has printed it before it was
// finished.
void stepsMayComeInAnyOrder(Trial& trial) {
    const auto& expected = trial.expected();
    Building building(trial.design, trial.tables());
    building.choose = [&](std::size_t count) { return trial.below(count); };
    auto steps = building.steps;
    while (!steps.empty()) {
        const auto next = steps.begin() + trial.below(steps.size());
        if (!building.canTake(*next)) continue;
        trial.history += next->name + "; ";
        next->set(true);
        steps.erase(next);
        // Sometimes reads the query's text, because the database must then sort the records.
        if (trial.below(8) == 0) {
            Trial::giveParameters(building.report);
            building.report.SQLQueryString();
        }
        if (trial.below(4) == 0) trial.print(building.report);
    }
    expectSameButCounts(trial.design, "a report that was made in another order differs from the usual one",
                        trial.print(building.report), expected);
}

void changedReportsEqualNewOnes(Trial& trial) {
    // Reports read one of these two files: `rows` is its path. `most` is the value of their parameter.
    const std::string ownRows = trial.folder.path("rows.db"), otherRows = trial.folder.path("others.db");
    std::string rows = ownRows;
    int most = 5;
    const AddTable tables = [&](DatabaseTables to, const char* table) { to.Add(rows, table); };
    const auto print = [&](Report what) {
        what.ParameterFields()[1].SetCurrentValue(most);
        return trial.print(what);
    };
    // Returns none if the report fails.
    const auto tryToPrint = [&](Report what) {
        try {
            return std::optional(print(what));
        } catch (const Error&) {
            return std::optional<Trial::Print>();
        }
    };
    std::filesystem::copy_file(ownRows, otherRows, std::filesystem::copy_options::overwrite_existing);
    runSqlite(otherRows, "DELETE FROM Orders WHERE Id % 3 = 0; UPDATE Orders SET Units = 12 - Units");

    Building changed(trial.design, tables);
    changed.whole();
    print(changed.report);
    const auto move = [&](bool isBack) {
        rows = isBack ? ownRows : otherRows;
        forReportAndSubreports(changed.report, [&](Report each) {
            for (const DatabaseTable table : each.Database().Tables()) table.Location(rows);
        });
    };
    changed.steps.push_back({"own rows", move, {}, false, true});
    changed.steps.push_back({"value", [&](bool isThere) { most = isThere ? 5 : 2; }, {}, false, true});
    const auto expectBack = [&](const char* what) {
        expectSameButCounts(trial.design, what, print(changed.report), trial.expected());
    };
    std::set<int> undone;
    const auto change = [&](int number) {
        const auto& step = changed.steps[static_cast<std::size_t>(number)];
        if (step.isLasting) return;
        trial.history += (undone.contains(number) ? "repeat " : "undo ") + step.name + "; ";
        const bool isThere = undone.erase(number) > 0 || !undone.insert(number).second;
        step.set(isThere);
    };
    for (int count = 0; count < 6; ++count) {
        change(trial.below(changed.steps.size()));
        if (trial.below(2) == 0) continue;
        const Building made(trial.design, tables);
        for (int number = 0; const auto& step : made.steps) {
            const bool isThere = !undone.contains(number++);
            if (isThere || step.hasOther) step.set(isThere);
        }
        const auto now = tryToPrint(changed.report), expected = tryToPrint(made.report);
        if (!now != !expected)
            throw std::runtime_error(now ? "a new report fails, but an equal one that was changed doesn't"
                                         : "a changed report fails, but an equal new one doesn't");
        if (now)
            expectSameButCounts(trial.design, "a changed report differs from an equal new one", *now,
                                *expected);
    }
    for (const int number : std::set(undone)) change(number);
    expectBack("a report differs after its changes were undone");

    trial.history += "add and delete a group; ";
    const auto place = static_cast<short>(trial.below(trial.design.groups.size() + 1));
    // Takes a column that no other group has, because totals name a group by its column.
    const Word* by = &named(columns, "Customer");
    while (std::ranges::count(trial.design.groups, by->name, &Group::by) > 0) ++by;
    changed.report.AddGroup(place, by->formula, qvGCAnyValue, qvAscendingOrder);
    if (trial.below(2) == 0) print(changed.report);
    changed.report.DeleteGroup(static_cast<short>(place + 1));
    expectBack("a report differs after a group was added and deleted");

    if (trial.design.groups.size() > 1) {
        for (int time = 0; time < 2; ++time) {
            try {
                if (time == 1 && trial.below(2) == 0) print(changed.report);
            } catch (const Error&) {
                // While the groups are swapped, a total can't be shown in percent of a group that is now
                // inside its own.
            }
            changed.report.SwapGroups(1, 2);
        }
        expectBack("a report differs after its groups were swapped twice");
    }

    trial.history += "move the database away; ";
    const Trial::Away away(trial);
    const int number = trial.below(changed.steps.size());
    if (changed.steps[static_cast<std::size_t>(number)].readsAnew) return;
    change(number);
    try {
        print(changed.report);
    } catch (const Error&) {
        // The changed report may need the database, which is gone.
    }
    change(number);
    expectBack("a report differs after a change was undone without the database");
}

void savedReportsShowTheSame(Trial& trial) {
    const Report report = trial.report();
    const Report empty = reopened(trial, report);
    const auto& expected = trial.expected();
    trial.print(report);
    expectSame("a report differs after it was saved without data and reopened", trial.print(empty), expected);
    const Report full = reopened(trial, report);
    const Trial::Away away(trial);
    expectSame("a report differs after it was saved with data and reopened", trial.print(full), expected);
    expectSame("a report differs after it was reopened, saved and reopened again",
               trial.print(reopened(trial, full)), expected);
}

void pagesMayBeAskedForInAnyOrder(Trial& trial) {
    const auto withFooter = [&] {
        const Report report = trial.report();
        const Section footer = report.Sections().Item("PF");
        const auto total = report.RunningTotalFields().Add("Passed").SetSummarizedField("{Orders.Id}");
        footer.AddFieldObject(total.SummaryType(qvSTCount), 2000, 0);
        footer.AddFieldObject("{Orders.Id}", 4000, 0);
        footer.AddFieldObject(report.FormulaFields().Add("Following", "Next({Orders.Id})"), 6000, 0);
        return report;
    };
    const auto pagesOf = [](Report report) {
        Trial::giveParameters(report);
        return report.PageEngine().CreatePageGenerator(arrayOf()).Pages();
    };
    const auto textOf = [](Page page) {
        return page.RenderHTML(false, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType)
            .as<std::string>();
    };
    std::vector<std::string> expected;
    for (const Page page : pagesOf(withFooter())) expected.push_back(textOf(page));
    const Pages pages = pagesOf(withFooter());
    for (int count = 0; count < 6; ++count) {
        const int number = trial.below(expected.size());
        const std::string text = textOf(pages[number + 1]);
        if (text != expected[static_cast<std::size_t>(number)])
            throw std::runtime_error("a page differs if pages are requested in another order\npage " +
                                     std::to_string(number + 1) + " is\n" + text + "\ninstead of\n" +
                                     expected[static_cast<std::size_t>(number)]);
    }
}

void formatsHaveTheSameValues(Trial& trial) {
    const Report report = trial.report();
    const std::string xml = trial.exported(report, qvEFTXML);
    const auto expectAll = [&](const char* what, const Values& values, const Values& shown) {
        Values missing;
        std::ranges::set_difference(values, shown, std::back_inserter(missing));
        if (!missing.empty()) throw std::runtime_error(what + ("\n" + written(missing)));
    };
    const Values values = valuesOfXml(xml, false);
    expectSame("the CSV export differs from the XML export",
               {{0, valuesOfTable(trial.exported(report, qvEFTCommaSeparatedValues), ',')}}, {{0, values}});
    trial.exported(report, qvEFTExcel97);
    expectAll("the workbook lacks values of the XML export", values,
              valuesOfWorkbook(trial.folder.path("exported")));
    std::string words;
    for (const auto& [place, texts] : trial.expected().pages)
        for (const std::string& text : texts) words += text.starts_with("picture") ? "" : text + " ";
    trial.exported(report, qvEFTPortableDocFormat);
    expectAll("the PDF export lacks words of the HTML export", wordsOf(words),
              wordsOf(textOfPdf(trial.folder.path("exported"), "-raw")));
    if (trial.design.countsPages) return;
    // Tab-separated text is made from pages: it repeats some values, and has the names of cross-tab groups
    // only once.
    const Values shown = valuesOfTable(trial.exported(report, qvEFTTabSeparatedText), '\t');
    Values inXml = valuesOfXml(xml, true);
    if (xml.find("<FormattedGrid") != std::string::npos)
        inXml.erase(std::ranges::unique(inXml).begin(), inXml.end());
    std::erase_if(inXml,
                  [](const std::string& value) { return value.find("some words") != std::string::npos; });
    expectAll("tab-separated text lacks values of the XML export", inXml, shown);
}

// The rows that a host reads have a column for each figure of the details, with the same values.
void hostsGetTheSameRows(Trial& trial) {
    const Report report = trial.report();
    Trial::giveParameters(report);
    const int count = static_cast<int>(trial.answers.run("SELECT 1 FROM r").size());
    if (count == 0 || !trial.design.details.hiddenWhen.empty()) return;
    const auto read = [&](int atOnce) {
        std::vector<Values> columns;
        for (int row = 1; row <= count; row += atOnce) {
            const auto cells = report.GetNextRows(row, atOnce).result.as<std::vector<Value>>();
            columns.resize(cells.size() / static_cast<std::size_t>(atOnce));
            for (std::size_t i = 0; i < cells.size(); ++i) {
                std::string value = cells[i].empty() ? "" : cells[i].as<std::string>();
                std::string digits = value;  // may have the decimal comma of the user's locale
                std::ranges::replace(digits, ',', '.');
                char* end = nullptr;
                const double number = std::strtod(digits.c_str(), &end);
                if (!value.empty() && !*end) value = rounded(number);
                columns[i / static_cast<std::size_t>(atOnce)].push_back(value);
            }
        }
        for (Values& column : columns) column.resize(static_cast<std::size_t>(count));
        return columns;
    };
    const std::vector<Values> whole = read(count), inSteps = read(1 + trial.below(4));
    for (std::size_t i = 0; i < whole.size(); ++i)
        expectSame("rows differ if a host reads a few at a time instead of all at once", {{0, inSteps[i]}},
                   {{0, whole[i]}});
    trial.design.forEachBand([&](const std::string& name, const Band& band, int, int number) {
        for (const Figure& figure : band.figures) {
            const auto shown = trial.expected().records.find(number++);
            const bool isTotal = !figure.total.empty() && figure.runs != "variable";
            // Rows for hosts have no columns for SQL expressions ("Thrice").
            if (name != "D" || isTotal || shown == trial.expected().records.end() || figure.isInText ||
                figure.of == "Thrice" || named(columns, figure.of).kind == Word::date)
                continue;
            const Values& expected = shown->second;
            if (std::ranges::find(whole, expected) == whole.end())
                throw std::runtime_error("the rows that a host reads lack a column of the report\n" +
                                         written(figure) + " has " + written(expected) +
                                         ", but the columns are " + written(whole));
        }
    });
}

// A report shows the same after a run that failed or was cancelled at any record, page or line.
void failuresAndCancelsLeaveNoTrace(Trial& trial) {
    const Report report = trial.report();
    const auto& expected = trial.expected();
    for (int count = 0; count < 3; ++count) {
        if (trial.below(2) == 0) {
            trial.history += "failure; ";
            report.DiscardSavedData();
            // Makes the query fail at a random record, because SQLite has no absolute value for the smallest
            // integer.
            trial.answers.run(
                "ALTER TABLE Orders RENAME TO Kept; CREATE VIEW Orders AS SELECT * FROM Kept WHERE "
                "abs(-9223372036854775807 - (Id = " +
                std::to_string(1 + trial.below(trial.design.orders.size() + 1)) + "))");
            try {
                trial.print(report);
            } catch (const Error&) {
            }
            trial.answers.run("DROP VIEW Orders; ALTER TABLE Kept RENAME TO Orders");
        } else {
            trial.history += "cancel; ";
            int left = trial.below(20);
            const auto cancel = [&](auto&&) {
                if (left-- == 0) report.CancelPrinting();
            };
            const auto pages = report.BeforeFormatPage(cancel);
            const auto details = report.Sections().Item("D").format(cancel);
            trial.exported(report, qvEFTHTML40);
        }
        expectSame("a report differs after a run that failed or was cancelled", trial.print(report),
                   expected);
        if (trial.below(2) == 0) report.DiscardSavedData();
    }
}

}  // namespace

const std::vector<Law> laws{
    {"figures equal the results of SQL", figuresAreThoseOfSql},
    {"pages show the values of the XML export", pagesShowWhatRecordsHave},
    {"the paper size changes no figure", paperChangesNoFigure},
    {"no page is empty", noPageIsEmpty},
    {"steps may come in any order", stepsMayComeInAnyOrder, true},
    {"changed reports equal new ones", changedReportsEqualNewOnes, true},
    {"saved reports show the same", savedReportsShowTheSame},
    {"pages may be asked for in any order", pagesMayBeAskedForInAnyOrder, true},
    {"all export formats have the same values", formatsHaveTheSameValues},
    {"exported columns have the headings of the page", columnsHaveTheirNames},
    {"hosts read the rows that reports show", hostsGetTheSameRows, true},
    {"the server groups records as reports do", theServerGroupsAsReportsDo, true},
    {"viewers who open a group see its records", groupsOpenToTheirRecords, true},
    {"servers give the same figures", serversGiveTheSameFigures, true},
    {"each reader sees only their records", eachReaderSeesOnlyTheirRecords, true},
    {"tables show the rows of their owners", tablesShowTheRowsOfTheirOwners, true},
    {"a column with another type selects no other records", otherTypesSelectNoOtherRecords, true},
    {"failures and cancels leave no trace", failuresAndCancelsLeaveNoTrace, true},
    {"page headers show the first record of the page", pagesNameTheirFirstRecord, true},
    {"page footers count all sections above", pageFootersCountAllSectionsAbove, true},
    {"undone changes restore heights", undoneChangesRestoreHeights, true},
    {"records do not overlap", recordsDoNotOverlap, true},
    {"looks keep lists readable", looksKeepListsReadable, true},
    {"records are of one time", recordsAreOfOneTime, true},
    {"answers to viewers don't depend on earlier ones", answersDontDependOnEarlierOnes, true}};

}  // namespace varnock::reports
