#include "reports/laws.h"

#include <set>

#include "support/sql_databases.h"

namespace varnock::reports {

using namespace host;

AddTable Trial::tables() const {
    return [file = folder.path("rows.db")](DatabaseTables to, const char* table) { to.Add(file, table); };
}

Report Trial::report() const {
    return Building(design, tables()).whole();
}

void Trial::giveParameters(Report to) {
    if (const auto parameter = to.ParameterFields()[1]; !parameter.IsCurrentValueSet())
        parameter.SetCurrentValue(5);
}

std::string Trial::exported(Report what, QVExportFormatType format) const {
    const std::string file = folder.path("exported");
    std::filesystem::remove(file);
    giveParameters(what);
    what.ExportOptions()
        .FormatType(format)
        .DestinationType(qvEDTDiskFile)
        .DiskFileName(file)
        .XMLFileName(file)
        .HTMLFileName(file);
    what.Export(false);
    return folder.read("exported");
}

Trial::Print Trial::print(Report what) {
    history += "print; ";
    Print print{figuresOfXml(exported(what, qvEFTXML)), figuresOfPages(exported(what, qvEFTHTML40))};
    if (what.ReportAlerts().Count() > 0)
        print.records[alertNumber] = {std::to_string(what.ReportAlerts()[1].AlertInstances().Count())};
    return print;
}

void expectSame(const char* what, const Figures& shown, const Figures& expected) {
    for (int number = alertNumber; number < 130; ++number) {
        const auto valuesIn = [&](const Figures& figures) {
            const auto found = figures.find(number);
            return found == figures.end() ? std::vector<std::string>() : found->second;
        };
        if (valuesIn(shown) != valuesIn(expected))
            throw std::runtime_error(what + std::string(number == alertNumber ? ": alert" : "") + "\nF" +
                                     std::to_string(number) + " is  " + written(valuesIn(shown)) +
                                     "\nand not " + written(valuesIn(expected)));
    }
}

void expectSame(const char* what, const Trial::Print& shown, const Trial::Print& expected) {
    expectSame(what, shown.records, expected.records);
    expectSame(what, shown.pages, expected.pages);
}

namespace {

Report reopened(const Trial& trial, Report what) {
    const std::string file = trial.folder.path("saved.rpt");
    what.Save(file);
    return Application().OpenReport(file, qvOpenReportByTempCopy).DisplayProgressDialog(false);
}

// Without what may stand on several pages: headers that are repeated, and cross-tabs, which repeat their
// names. Texts that go on there are put together.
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

// The order of reading decides these.
Figures withoutCounts(const Design& design, Figures figures) {
    design.forEachFigure([&](const Figure& figure, int number) {
        if (!named(columns, figure.of).sql) figures.erase(number);
    });
    return figures;
}
void expectSameButCounts(const Design& design, const char* what, const Trial::Print& shown,
                         const Trial::Print& expected) {
    expectSame(what, withoutCounts(design, shown.records), withoutCounts(design, expected.records));
    expectSame(what, withoutCounts(design, shown.pages), withoutCounts(design, expected.pages));
}

// Without a record, some formulas have values and others none, nothing has run up a total, and no group has
// one. Subreports may be linked by such formulas.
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
    if (trial.answers.run("SELECT 1 FROM every").empty()) return;  // totals then have no value at all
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
    expectSame("XML has other figures", withoutCounts(trial.design, records), expected);
}

void pagesShowWhatRecordsHave(Trial& trial) {
    const Report report = trial.report();
    Figures records = figuresOfXml(trial.exported(report, qvEFTXML), true);
    for (auto& [number, values] : records) std::erase(values, "");
    expectSame("pages have other figures than XML", shownOnce(trial, trial.expected().pages),
               shownOnce(trial, records));
}

void paperChangesNoFigure(Trial& trial) {
    const auto& before = trial.expected();
    const Report report = trial.report();
    for (const short length : {5000, 1500}) {
        report.SetUserPaperSize(length, paperWidth);
        const auto now = trial.print(report);
        expectSame("other paper", now.records, before.records);
        expectSame("other paper", shownOnce(trial, now.pages), shownOnce(trial, before.pages));
    }
}

// Whatever empty sections there are. A report that shows nothing at all has a single page.
void noPageIsEmpty(Trial& trial) {
    Design design = trial.design;
    design.countsPages = false;
    trial.exported(Building(design, trial.tables()).whole(), qvEFTPortableDocFormat);
    const std::string boxes = boxesOfPdf(trial.folder.path("exported"));
    if (std::ranges::count(boxes, '\n') > 1 && boxes.find("0 0 0 0") != std::string::npos)
        throw std::runtime_error("empty pages\n" + boxes);
}

// Also when it is printed on the way.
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
        // Whoever has read the query sees the database sort.
        if (trial.below(8) == 0) {
            Trial::giveParameters(building.report);
            building.report.SQLQueryString();
        }
        if (trial.below(4) == 0) trial.print(building.report);
    }
    expectSameButCounts(trial.design, "steps in another order", trial.print(building.report), expected);
}

void changedReportsAreAsIfMadeSo(Trial& trial) {
    // Which rows they read, and with which value of the parameter.
    const std::string ownRows = trial.folder.path("rows.db"), otherRows = trial.folder.path("others.db");
    std::string rows = ownRows;
    int most = 5;
    const AddTable tables = [&](DatabaseTables to, const char* table) { to.Add(rows, table); };
    const auto print = [&](Report what) {
        what.ParameterFields()[1].SetCurrentValue(most);
        return trial.print(what);
    };
    // None where it fails.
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
    const auto move = [&](Report what) {
        for (const DatabaseTable table : what.Database().Tables()) table.Location(rows);
    };
    const auto moveAll = [&](bool isBack) {
        rows = isBack ? ownRows : otherRows;
        move(changed.report);
        for (const Section section : changed.report.Sections()) {
            for (const Object object : section.ReportObjects()) {
                if (object.as<ReportObject>().Kind() == qvSubreportObject)
                    move(object.as<SubreportObject>().OpenSubreport());
            }
        }
    };
    changed.steps.push_back({"own rows", moveAll, {}, false, true});
    changed.steps.push_back({"value", [&](bool isThere) { most = isThere ? 5 : 2; }, {}, false, true});
    const auto expectBack = [&](const char* what) {
        expectSameButCounts(trial.design, what, print(changed.report), trial.expected());
    };
    std::set<int> undone;
    const auto change = [&](int number) {
        const auto& step = changed.steps[static_cast<std::size_t>(number)];
        if (step.isLasting) return;
        trial.history += (undone.contains(number) ? "" : "no ") + step.name + "; ";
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
            throw std::runtime_error(now ? "only a new report fails" : "only the changed report fails");
        if (now) expectSameButCounts(trial.design, "as changed", *now, *expected);
    }
    for (const int number : std::set(undone)) change(number);
    expectBack("changed and back");

    trial.history += "a group and back; ";
    const auto place = static_cast<short>(trial.below(trial.design.groups.size() + 1));
    // Totals name a group by its column, so no two have the same.
    const Word* by = &named(columns, "Customer");
    while (std::ranges::count(trial.design.groups, by->name, &Group::by) > 0) ++by;
    changed.report.AddGroup(place, by->formula, qvGCAnyValue, qvAscendingOrder);
    if (trial.below(2) == 0) print(changed.report);
    changed.report.DeleteGroup(static_cast<short>(place + 1));
    expectBack("a group and back");

    if (trial.design.groups.size() > 1) {
        for (int time = 0; time < 2; ++time) {
            try {
                if (time == 1 && trial.below(2) == 0) print(changed.report);
            } catch (const Error&) {
                // An inner group has no share of an outer one that stands inside it now.
            }
            changed.report.SwapGroups(1, 2);
        }
        expectBack("groups swapped and back");
    }

    trial.history += "away; ";
    const Trial::Away away(trial);
    const int number = trial.below(changed.steps.size());
    if (changed.steps[static_cast<std::size_t>(number)].readsAnew) return;
    change(number);
    try {
        print(changed.report);
    } catch (const Error&) {
        // It may need the database.
    }
    change(number);
    expectBack("changed and back without the database");
}

void filesGiveReportsBack(Trial& trial) {
    const Report report = trial.report();
    const Report empty = reopened(trial, report);
    const auto& expected = trial.expected();
    trial.print(report);
    expectSame("saved without data", trial.print(empty), expected);
    const Report full = reopened(trial, report);
    const Trial::Away away(trial);
    expectSame("saved with data", trial.print(full), expected);
    expectSame("saved again", trial.print(reopened(trial, full)), expected);
}

void pagesMayBeAskedForInAnyOrder(Trial& trial) {
    const auto pagesOf = [](Report report) {
        Trial::giveParameters(report);
        return report.PageEngine().CreatePageGenerator(arrayOf()).Pages();
    };
    const auto textOf = [](Page page) {
        return page.RenderHTML(false, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType)
            .as<std::string>();
    };
    std::vector<std::string> expected;
    for (const Page page : pagesOf(trial.report())) expected.push_back(textOf(page));
    const Pages pages = pagesOf(trial.report());
    for (int count = 0; count < 6; ++count) {
        const int number = trial.below(expected.size());
        const std::string text = textOf(pages[number + 1]);
        if (text != expected[static_cast<std::size_t>(number)])
            throw std::runtime_error("a page out of turn\npage " + std::to_string(number + 1) + " is\n" +
                                     text + "\nand not\n" + expected[static_cast<std::size_t>(number)]);
    }
}

void formatsHaveTheSameValues(Trial& trial) {
    const Report report = trial.report();
    const std::string xml = trial.exported(report, qvEFTXML);
    const auto expectAll = [&](const char* what, const Values& values, const Values& shown) {
        Values missing;
        std::ranges::set_difference(values, shown, std::back_inserter(missing));
        expectSame(what, {{0, missing}}, Figures());
    };
    const Values values = valuesOfXml(xml, false);
    expectSame("separated values",
               {{0, valuesOfTable(trial.exported(report, qvEFTCommaSeparatedValues), ',')}}, {{0, values}});
    trial.exported(report, qvEFTExcel97);
    expectAll("workbook", values, valuesOfWorkbook(trial.folder.path("exported")));
    std::string words;
    for (const auto& [place, texts] : trial.expected().pages)
        for (const std::string& text : texts) words += text.starts_with("picture") ? "" : text + " ";
    trial.exported(report, qvEFTPortableDocFormat);
    expectAll("PDF", wordsOf(words), wordsOf(textOfPdf(trial.folder.path("exported"), "-raw")));
    if (trial.design.countsPages) return;
    // It is made of pages, where some values come again, and groups of cross-tabs have their names once.
    const Values shown = valuesOfTable(trial.exported(report, qvEFTTabSeparatedText), '\t');
    Values inXml = valuesOfXml(xml, true);
    if (xml.find("<FormattedGrid") != std::string::npos)
        inXml.erase(std::ranges::unique(inXml).begin(), inXml.end());
    std::erase_if(inXml,
                  [](const std::string& value) { return value.find("some words") != std::string::npos; });
    expectAll("separated text", inXml, shown);
}

// Each detail figure is a column there.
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
                std::string digits = value;  // written as the user's locale has it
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
        expectSame("rows in steps", {{0, inSteps[i]}}, {{0, whole[i]}});
    trial.design.forEachBand([&](const std::string& name, const Band& band, int, int number) {
        for (const Figure& figure : band.figures) {
            const auto shown = trial.expected().records.find(number++);
            const bool isTotal = !figure.total.empty() && figure.runs != "variable";
            // Hosts get no SQL expressions.
            if (name != "D" || isTotal || shown == trial.expected().records.end() || figure.isInText ||
                figure.of == "Thrice" || named(columns, figure.of).kind == Word::date)
                continue;
            const Values& expected = shown->second;
            if (std::ranges::find(whole, expected) == whole.end())
                throw std::runtime_error("rows lack a column\nof " + written(figure) + ": " +
                                         written(expected) + " in " + written(whole));
        }
    });
}

// Only what a database can sum up by itself: columns, for groups by the values of others.
Design summaryOf(Design design) {
    const auto isColumn = [](const std::string& name) { return named(columns, name).isColumn(); };
    const auto simplify = [&](Band& band, const std::string& by = "") {
        std::vector<Figure> sums;
        for (const Figure& figure : band.figures) {
            const bool isForServer = figure.total != "average" && figure.total != "distinct";
            if (figure.total.empty() ? figure.of == by : isColumn(figure.of))
                sums.push_back({.of = figure.of, .total = isForServer ? figure.total : "greatest"});
        }
        band = {.figures = sums, .newPageAfter = band.newPageAfter, .suppressIfBlank = band.suppressIfBlank};
    };
    std::erase_if(design.groups, [&](const Group& group) {
        return !isColumn(group.by) || group.isDivided || !(group.ordered.empty() || isColumn(group.ordered));
    });
    for (Group& group : design.groups) {
        group.isOriginal = false;
        simplify(group.header, group.by);
        simplify(group.footer, group.by);
    }
    simplify(design.reportHeader);
    simplify(design.reportFooter);
    if (!design.largest.empty() && !isColumn(design.largest)) design.largest = "";
    design.details = {};
    design.sorting.clear();
    design.isDistinct = false;
    return design;
}

// A database can group few reports; all others must do it themselves, whatever they are told.
void expectSameWhoeverGroups(Trial& trial, const AddTable& tables, bool surelyGroups) {
    std::vector<Design> designs{trial.design, summaryOf(trial.design)};
    if (designs.back().groups.empty()) designs.pop_back();
    for (const Design& design : designs) {
        Building building(design, tables);
        Report& report = building.report;
        building.whole().Areas().Item("D").HideForDrillDown(true);
        const int groups = static_cast<int>(design.groups.size());
        for (int level = 1 + trial.below(design.groups.size() + 1); level <= groups; ++level) {
            for (const char* area : {"GH", "GF"})
                report.Areas().Item(area + std::to_string(level)).HideForDrillDown(true);
        }
        const auto expected = trial.print(report);
        report.PerformGroupingOnServer(true);
        expectSame("to be grouped on the server", trial.print(report), expected);
        // Which it is only without the details that the report has kept.
        report.DiscardSavedData();
        expectSameButCounts(design, "grouped on the server", trial.print(report), expected);
        // Else this law would hold nothing.
        bool asksRecords = &design == &designs.front() || !design.selection.empty() || !design.alert.empty();
        design.forEachBand([&](auto&&, const Band& band, int group, int) {
            // A month has many days.
            if (group > 0 && !design.groups[static_cast<std::size_t>(group - 1)].period.empty())
                asksRecords = asksRecords || std::ranges::count(band.figures, "", &Figure::total) > 0;
        });
        if (surelyGroups && !asksRecords && report.SQLQueryString().find("GROUP BY") == std::string::npos)
            throw std::runtime_error("the server doesn't group\n" + report.SQLQueryString());
        // The kept groups lack what comes only now.
        std::vector<const Building::Step*> later;
        for (const auto& step : building.steps) {
            // A file that is saved with other records goes on showing those.
            const bool isOfOthers = step.hasOther && step.readsAnew;
            if (step.isLasting || isOfOthers || trial.below(2) == 0) continue;
            later.push_back(&step);
            trial.history += "no " + step.name + "; ";
            step.set(false);
        }
        trial.print(report);
        report = reopened(trial, report);
        for (const auto* step : later) step->set(true);
        expectSameButCounts(design, "changed when the server had grouped", trial.print(report), expected);
        report.PerformGroupingOnServer(false);
        // What counts while records are read keeps the figures of the order in which they were.
        expectSameButCounts(design, "no more grouped on the server", trial.print(report), expected);
    }
}

void theServerGroupsAsReportsDo(Trial& trial) {
    expectSameWhoeverGroups(trial, trial.tables(), true);
}

void serversGiveTheSameFigures(Trial& trial) {
    // Its SQL expression is for the others.
    if (!std::getenv("REPORT_SERVERS") || written(trial.design).find("Thrice") != std::string::npos) return;
    const auto print = [&](const char* source, const char* database, const char* user, const char* password) {
        const auto tables = [=](DatabaseTables to, const char* table) {
            to.Add(table, omitted, omitted, omitted, "qvdb_odbc.dll", source, omitted, database, user,
                   password);
        };
        const Report report = Building(trial.design, tables).whole();
        // Their whole numbers are shown without decimals.
        expectSame(source, withoutCounts(trial.design, trial.print(report).records),
                   withoutCounts(trial.design, trial.expected().records));
        if (trial.below(2) == 0) expectSameWhoeverGroups(trial, tables, false);
    };
    const std::string rows =
        "DROP TABLE IF EXISTS \"Orders\"; DROP TABLE IF EXISTS \"Customers\";" + Answers::rows(trial.design);
    sharedPostgresCluster().run(rows);
    print(PostgresCluster::dataSource, PostgresCluster::database, PostgresCluster::user,
          PostgresCluster::password);
    sharedMariaDbServer().run(
        "CREATE DATABASE IF NOT EXISTS shop CHARACTER SET utf8mb4; USE shop; SET sql_mode = 'ANSI_QUOTES';" +
        rows);
    print("Shop", MariaDbServer::database, MariaDbServer::user, MariaDbServer::password);
}

// To each of two users PostgreSQL gives every other row.
constexpr const char* readers[] = {"ann", "bob"};

AddTable tablesAs(const std::string& user, const std::string& password) {
    return [=](DatabaseTables to, const char* table) {
        to.Add(table, omitted, omitted, omitted, "qvdb_odbc.dll", PostgresCluster::dataSource, omitted,
               PostgresCluster::database, user, password);
    };
}

struct Seen {
    Trial::Print print;
    std::string firstGroup;  // a page of its view
};

Seen seenBy(Trial& trial, Report report) {
    Seen seen{trial.print(report), {}};
    // A group may be left out.
    if (trial.design.groups.empty()) return seen;
    try {
        const auto view = report.PageEngine().CreatePageGenerator(arrayOf(0));
        seen.firstGroup =
            view.Pages()[1]
                .RenderHTML(false, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType)
                .as<std::string>();
    } catch (const Error&) {
    }
    return seen;
}

// What a new report shows to each, held against a database that has just their rows.
std::vector<Seen> ownRecords(Trial& trial) {
    std::string rows =
        "DROP TABLE IF EXISTS \"Orders\"; DROP TABLE IF EXISTS \"Customers\";" + Answers::rows(trial.design);
    const std::pair<std::string, std::string> tables[] = {{"\"Orders\"", "\"Id\""},
                                                          {"\"Customers\"", "\"CustomerId\""}};
    for (const auto& [table, number] : tables)
        rows += "ALTER TABLE " + table + " ENABLE ROW LEVEL SECURITY; GRANT SELECT ON " + table +
                " TO PUBLIC; CREATE POLICY own ON " + table + " USING (current_user = CASE WHEN " + number +
                " % 2 = 0 THEN '" + readers[0] + "' ELSE '" + readers[1] + "' END);";
    sharedPostgresCluster().run(rows);

    std::vector<Seen> all;
    for (const int reader : {0, 1}) {
        const std::string file = trial.folder.path(readers[reader] + std::string(".db"));
        std::filesystem::remove(file);
        Answers own(file, trial.design);
        for (const auto& [table, number] : tables)
            own.run("DELETE FROM " + table + " WHERE " + number + " % 2 <> " + std::to_string(reader));
        const Report ofFile = Building(trial.design, [&](DatabaseTables to, const char* table) {
                                  to.Add(file, table);
                              }).whole();
        all.push_back(
            seenBy(trial, Building(trial.design, tablesAs(readers[reader], readers[reader])).whole()));
        // Whole numbers are shown without decimals.
        expectSame(readers[reader], withoutCounts(trial.design, all.back().print.records),
                   withoutCounts(trial.design, trial.print(ofFile).records));
    }
    return all;
}

void eachReaderSeesOnlyTheirRecords(Trial& trial) {
    // An SQL expression is written for one database.
    if (!std::getenv("REPORT_SERVERS") || written(trial.design).find("Thrice") != std::string::npos) return;
    const std::vector<Seen> expected = ownRecords(trial);
    const auto logOnForAll = [](const char* reader) {
        Application().LogOnServer("qvdb_odbc.dll", PostgresCluster::dataSource, PostgresCluster::database,
                                  reader, reader);
    };
    const auto logOn = [](Report to, const char* reader, const char* password) {
        to.Database().Tables()[1].SetLogOnInfo(PostgresCluster::dataSource, PostgresCluster::database, reader,
                                               password);
    };

    struct Held {
        Report report;
        int reader = -1;  // whoever has logged on to it; -1 for nobody
        // A file's records are shown to all who don't log on to the report itself.
        bool hasRecordsOfFile = report.HasSavedData();
    };
    const auto discard = [&](Held& one) {
        trial.history += "discard; ";
        one.report.DiscardSavedData();
        one.hasRecordsOfFile = false;
    };
    const bool isCounted = written(trial.design).find("Counted") != std::string::npos ||
                           written(trial.design).find("Striped") != std::string::npos;
    int readerForAll = -1;
    const auto expectOwn = [&](const Held& one) {
        const Seen seen = seenBy(trial, one.report);
        const Seen& own = expected[static_cast<std::size_t>(one.reader < 0 ? readerForAll : one.reader)];
        expectSameButCounts(trial.design, "records of others", seen.print, own.print);
        if (!isCounted && seen.firstGroup != own.firstGroup)
            throw std::runtime_error("a group of others\n" + seen.firstGroup + "\nand not\n" +
                                     own.firstGroup);
    };

    // Their designer sees all rows.
    const Report designed =
        Building(trial.design, tablesAs(PostgresCluster::user, PostgresCluster::password)).whole();
    std::vector<Held> held{{reopened(trial, designed)}};
    trial.print(designed);
    held.push_back({reopened(trial, designed)});
    for (int turn = 0; turn < 8; ++turn) {
        const int place = trial.below(held.size()), reader = trial.below(2);
        Held& one = held[static_cast<std::size_t>(place)];
        const char* const name = readers[reader];
        trial.history += "report " + std::to_string(place) + " for " + name + ": ";
        if (trial.below(3) == 0) discard(one);
        if (one.reader >= 0 || trial.below(2) == 0) {
            if (trial.below(4) == 0) {
                trial.history += "guess; ";
                logOn(one.report, name, "guess");
                bool opens = true;
                try {
                    trial.print(one.report);
                } catch (const Error&) {
                    opens = false;
                }
                if (opens && !one.hasRecordsOfFile)
                    throw std::runtime_error("a wrong password opens a report");
            }
            trial.history += "log on; ";
            logOn(one.report, name, name);
            one.reader = reader;
        } else {
            if (one.hasRecordsOfFile) discard(one);
            trial.history += "log on for all; ";
            logOnForAll(name);
            readerForAll = reader;
        }
        if (trial.below(2) == 0) expectOwn(one);
        if (trial.below(3) == 0) {
            trial.history += "reopen; ";
            one = {reopened(trial, one.report)};
        } else {
            expectOwn(one);
        }
    }
    for (const char* reader : readers) {
        try {
            Application().LogOffServer("qvdb_odbc.dll", PostgresCluster::dataSource,
                                       PostgresCluster::database, reader);
        } catch (const Error&) {
            // Nobody was logged on.
        }
    }
}

// Which records the details show, in any order, and to what their last figure runs up.
Figures recordsIn(const Design& design, const Figures& figures) {
    Figures records;
    const auto valuesOf = [&](int number) {
        const auto found = figures.find(number);
        return found == figures.end() ? Values() : found->second;
    };
    design.forEachBand([&](const std::string& name, const Band& band, int, int number) {
        if (name != "D") return;
        for (const Figure& figure : band.figures) {
            if (figure == Figure()) records[number] = sorted(valuesOf(number));
            ++number;
        }
        double last = 0;
        for (const std::string& value : valuesOf(number - 1))
            last = std::max(last, std::strtod(value.c_str(), nullptr));
        records[number - 1] = {rounded(last)};
    });
    return records;
}

// A choice of records that needs a column or parameter of another type fails, or chooses the same ones.
void otherTypesBringNoOtherRecords(Trial& trial) {
    Design design = trial.design;
    design.details.hiddenWhen = "";
    design.details.figures.emplace_back();
    const Word& only = selections[trial.below(std::size(selections))];
    design.details.figures.push_back({.total = "sum", .runs = "field", .only = only.name});
    struct Type {
        const char *column, *former, *now;
    };
    static constexpr Type types[] = {
        {"Customer", "INTEGER", "VARCHAR(40)"}, {"Customer", "INTEGER", "MONEY"},
        {"Units", "INTEGER", "VARCHAR(40)"},    {"Price", "DECIMAL(8,2)", "VARCHAR(40)"},
        {"Day", "DATE", "VARCHAR(40)"},         {"Day", "DATE", "DATETIME"},
        {"Product", "VARCHAR(40)", "CLOB"},     {"CustomerId", "INTEGER", "VARCHAR(40)"}};
    const Type& type = types[trial.below(std::size(types))];
    // Among equal totals, the order of the groups decides which come first.
    for (const Group& group : design.groups) {
        if (group.top > 0 &&
            std::string(named(columns, group.by).formula).find(type.column) != std::string::npos)
            return;
    }
    const auto quoted = [&](const char* what) { return "\"" + std::string(type.column) + "\" " + what; };
    std::string rows = Answers::rows(design);
    rows.replace(rows.find(quoted(type.former)), quoted(type.former).size(), quoted(type.now));
    const std::string own = trial.folder.path("own.db"), typed = trial.folder.path("typed.db");
    for (const std::string& file : {own, typed}) {
        std::filesystem::remove(file);
        runSqlite(file, file == own ? Answers::rows(design) : rows);
    }

    Report report =
        Building(design, [&](DatabaseTables to, const char* table) { to.Add(own, table); }).whole();
    const Figures expected = recordsIn(design, figuresOfXml(trial.exported(report, qvEFTXML)));
    const auto forEachReport = [&](auto&& visit) {
        visit(report);
        for (const Section section : report.Sections()) {
            for (const Object object : section.ReportObjects()) {
                if (object.as<ReportObject>().Kind() == qvSubreportObject)
                    visit(object.as<SubreportObject>().OpenSubreport());
            }
        }
    };
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"location",
         [&] {
             forEachReport([&](const Report& each) {
                 for (const DatabaseTable table : each.Database().Tables()) table.Location(typed);
             });
         }},
        {"log on", [&] { report.Database().Tables()[1].SetLogOnInfo(typed); }},
        {"alter",
         [&] { std::filesystem::copy_file(typed, own, std::filesystem::copy_options::overwrite_existing); }},
        {"discard", [&] { report.DiscardSavedData(); }},
        {"reopen", [&] { report = reopened(trial, report); }},
        {"value as text", [&] { report.ParameterFields()[1].SetCurrentValue("5", qvStringField); }},
        {"value", [&] { report.ParameterFields()[1].SetCurrentValue(5, qvNumberField); }}};
    trial.history += quoted(type.now) + ": ";
    for (int count = 0; count < 12; ++count) {
        const auto& [name, change] = ways[trial.below(std::size(ways))];
        trial.history += std::string(name) + "; ";
        std::string shown;
        try {
            change();
            if (trial.below(3) == 0) report.Database().Verify();
            if (trial.below(2) == 0) continue;
            const auto parameter = report.ParameterFields()[1];
            if (!parameter.IsCurrentValueSet() && parameter.ValueType() == qvStringField)
                parameter.SetCurrentValue("5");
            shown = trial.exported(report, qvEFTXML);
        } catch (const Error&) {
            continue;
        }
        expectSame("other records", recordsIn(design, figuresOfXml(shown)), expected);
    }
}

// At any record, page or line.
void failuresAndCancelsLeaveNoTrace(Trial& trial) {
    const Report report = trial.report();
    const auto& expected = trial.expected();
    for (int count = 0; count < 3; ++count) {
        if (trial.below(2) == 0) {
            trial.history += "failure; ";
            report.DiscardSavedData();
            // The least of all integers has no absolute value.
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
        expectSame("after a failure or cancel", trial.print(report), expected);
        if (trial.below(2) == 0) report.DiscardSavedData();
    }
}

}  // namespace

const std::vector<Law> laws{{"figures are those of SQL", figuresAreThoseOfSql},
                            {"pages show what records have", pagesShowWhatRecordsHave},
                            {"paper changes no figure", paperChangesNoFigure},
                            {"no page is empty", noPageIsEmpty},
                            {"steps may come in any order", stepsMayComeInAnyOrder, true},
                            {"changed reports are as if made so", changedReportsAreAsIfMadeSo, true},
                            {"files give reports back", filesGiveReportsBack},
                            {"pages may be asked for in any order", pagesMayBeAskedForInAnyOrder, true},
                            {"formats have the same values", formatsHaveTheSameValues},
                            {"hosts get the same rows", hostsGetTheSameRows, true},
                            {"the server groups as reports do", theServerGroupsAsReportsDo, true},
                            {"servers give the same figures", serversGiveTheSameFigures, true},
                            {"each reader sees only their records", eachReaderSeesOnlyTheirRecords, true},
                            {"other types bring no other records", otherTypesBringNoOtherRecords, true},
                            {"failures and cancels leave no trace", failuresAndCancelsLeaveNoTrace, true}};

}  // namespace varnock::reports
