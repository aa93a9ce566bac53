#include "reports/laws.h"
#include "support/sql_databases.h"

namespace varnock::reports {

using namespace host;

namespace {

// Reduces `design` to what a database can group and total by itself: groups and totals of columns, without
// formulas and details.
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

// Checks that a report shows the same whether the database or the library groups its records. Also tries a
// simplified design, because databases can't group the records of most reports.
void expectSameWhoeverGroups(Trial& trial, const AddTable& tables, bool surelyGroups) {
    std::vector<Design> designs{trial.design, summaryOf(trial.design)};
    if (designs.back().groups.empty()) designs.pop_back();
    for (const Design& design : designs) {
        Building building(design, tables);
        Report& report = building.report;
        building.whole().Areas().Item("D").HideForDrillDown(true);
        const int groups = static_cast<int>(design.groups.size());
        // The groups outside a top N are shown as one. If that group shows values of a record, it takes the
        // first record in the order of its inner groups, so these can't be hidden.
        const bool showsFirstOfOthers = std::ranges::any_of(design.groups, [](const Group& group) {
            const auto showsRecord = [](const Band& band) {
                return std::ranges::count(band.figures, "", &Figure::total) > 0;
            };
            return group.top > 0 && !group.discardsOthers &&
                   (showsRecord(group.header) || showsRecord(group.footer));
        });
        const int firstHidden = 1 + trial.below(design.groups.size() + 1);
        for (int level = firstHidden; level <= groups && !showsFirstOfOthers; ++level) {
            for (const char* area : {"GH", "GF"})
                report.Areas().Item(area + std::to_string(level)).HideForDrillDown(true);
        }
        const auto expected = trial.print(report);
        report.PerformGroupingOnServer(true);
        expectSame("a report with all its records differs once it may be grouped on the server",
                   trial.print(report), expected);
        // Discards the saved records, because the report would group these itself instead of asking the
        // server.
        report.DiscardSavedData();
        expectSameButCounts(design,
                            "a report that the server groups differs from one that the library groups",
                            trial.print(report), expected);
        // Finds out whether the report needs single records. If it doesn't, the server must group, or this
        // law would check nothing.
        bool asksRecords = &design == &designs.front() || !design.selection.empty() || !design.alert.empty();
        design.forEachBand([&](auto&&, const Band& band, int group, int) {
            // A group by month has records of several days, so a report that shows a day needs single
            // records.
            if (group > 0 && !design.groups[static_cast<std::size_t>(group - 1)].period.empty())
                asksRecords = asksRecords || std::ranges::count(band.figures, "", &Figure::total) > 0;
        });
        if (surelyGroups && !asksRecords && report.SQLQueryString().find("GROUP BY") == std::string::npos)
            throw std::runtime_error("the server doesn't group the records, although it could\n" +
                                     report.SQLQueryString());
        // Undoes some steps before the server groups the records again, and repeats them afterwards, when the
        // report has only groups that lack what these steps show.
        std::vector<const Building::Step*> later;
        for (const auto& step : building.steps) {
            // Leaves out steps that select other records, because the reopened report would still show those
            // records.
            const bool isOfOthers = step.hasOther && step.readsAnew;
            if (step.isLasting || isOfOthers || trial.below(2) == 0) continue;
            later.push_back(&step);
            trial.history += "undo " + step.name + "; ";
            step.set(false);
        }
        trial.print(report);
        report = reopened(trial, report);
        for (const auto* step : later) step->set(true);
        expectSameButCounts(design,
                            "a report that the server has grouped differs after its changes were undone",
                            trial.print(report), expected);
        report.PerformGroupingOnServer(false);
        // Ignores formulas that count records, because their values depend on the order in which the records
        // were last read.
        expectSameButCounts(design, "a report differs once it is no longer grouped on the server",
                            trial.print(report), expected);
    }
}

}  // namespace

void theServerGroupsAsReportsDo(Trial& trial) {
    expectSameWhoeverGroups(trial, trial.tables(), true);
}

// Viewers can open each group. Together, the opened groups show all records of the report, whether the server
// groups the records or the library.
void groupsOpenToTheirRecords(Trial& trial) {
    Design design = summaryOf(trial.design);
    if (design.groups.empty()) return;
    design.details = {.figures = {{}, {.of = "Day"}}, .newPageAfter = trial.below(2) == 0};
    design.sorting = {{}};
    if (design.groups.size() == 1 && design.groups.front().by != "Id") design.groups.push_back({.by = "Id"});
    design.groups.back().footer.figures = {{.of = "Units", .total = "sum"}};
    if (trial.below(2) == 0) {
        design.largest = "Units";
        design.largestIn = static_cast<int>(design.groups.size());
    }
    Building building(design, trial.tables());
    const Report report = building.whole();
    const std::string shown =
        report.FormulaFields().Add("Shown", "'shown=' + ToText({Orders.Id}, 0, '')").Name();
    report.Sections().Item("D").AddFieldObject(shown, 0, 0);

    std::vector<std::string> firstPages;
    // Adds the records of a view to `records`. Returns false if there is no such group.
    const auto open = [&](const Value& path, std::string& records) {
        try {
            const Pages pages = report.PageEngine().CreatePageGenerator(path).Pages();
            for (int number = 1; number <= pages.Count(); ++number) {
                const auto text =
                    pages[number]
                        .RenderHTML(false, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType)
                        .as<std::string>();
                if (number == 1) firstPages.push_back(text);
                for (Reader reader(text); reader.skipTo("shown=");) records += reader.until("<") + " ";
            }
            return true;
        } catch (const Error&) {
            return false;
        }
    };
    const auto openAll = [&] {
        Trial::giveParameters(report);
        firstPages.clear();
        std::string outer, inner;
        for (int group = 0; open(arrayOf(group), outer); ++group) {
            for (int each = 0; design.groups.size() > 1 && open(arrayOf(group, each), inner); ++each) {
            }
        }
        return std::pair(outer, design.groups.size() > 1 ? inner : outer);
    };
    const auto expect = [](const std::string& records, const std::string& expected) {
        if (records != expected)
            throw std::runtime_error("opened groups don't show the records of the whole report\n" + records +
                                     "\ninstead of\n" + expected);
    };
    Trial::giveParameters(report);
    std::string whole;
    if (!open(arrayOf(), whole)) throw std::runtime_error("the report has no pages");
    expect(openAll().first, whole);
    report.Areas().Item("D").HideForDrillDown(true);
    expect(openAll().second, whole);
    const std::vector<std::string> expected = firstPages;
    report.DiscardSavedData().PerformGroupingOnServer(true);
    expect(openAll().second, whole);
    if (firstPages != expected)
        throw std::runtime_error(
            "a viewer who opens a group sees another page if the server groups the records");
}

void serversGiveTheSameFigures(Trial& trial) {
    // Skips reports with an SQL expression ("Thrice"), which is written for SQLite.
    if (!std::getenv("REPORT_SERVERS") || written(trial.design).find("Thrice") != std::string::npos) return;
    const auto print = [&](const char* source, const char* database, const char* user, const char* password) {
        const auto tables = [=](DatabaseTables to, const char* table) {
            to.Add(table, omitted, omitted, omitted, "qvdb_odbc.dll", source, omitted, database, user,
                   password);
        };
        const Report report = Building(trial.design, tables).whole();
        // Compares values but no pages, because whole numbers from servers are shown without decimals.
        expectSame(
            std::string("a report on the data source ") + source + " differs from the same report on SQLite",
            withoutCounts(trial.design, trial.print(report).records),
            withoutCounts(trial.design, trial.expected().records));
        if (trial.below(2) == 0) expectSameWhoeverGroups(trial, tables, false);
    };
    const std::string rows =
        "DROP TABLE IF EXISTS \"Orders\"; DROP TABLE IF EXISTS \"Customers\";" + Answers::rows(trial.design);
    // A type of text that ignores letter case, as reports do.
    const std::string caseless =
        "SET client_min_messages = error; CREATE EXTENSION IF NOT EXISTS citext; ALTER TABLE \"Orders\" "
        "ALTER "
        "\"Product\" TYPE citext; ALTER TABLE \"Customers\" ALTER \"Name\" TYPE citext;";
    sharedPostgresCluster().run(rows + (trial.below(2) == 0 ? caseless : ""));
    print(PostgresCluster::dataSource, PostgresCluster::database, PostgresCluster::user,
          PostgresCluster::password);
    sharedMariaDbServer().run("USE shop; SET sql_mode = 'ANSI_QUOTES';" + rows);
    print("Shop", MariaDbServer::database, MariaDbServer::user, MariaDbServer::password);
}

namespace {

// Users of PostgreSQL, each of whom sees only every other row.
constexpr const char* readers[] = {"ann", "bob"};

AddTable tablesAs(const std::string& user, const std::string& password) {
    return [=](DatabaseTables to, const char* table) {
        to.Add(table, omitted, omitted, omitted, "qvdb_odbc.dll", PostgresCluster::dataSource, omitted,
               PostgresCluster::database, user, password);
    };
}

struct Seen {
    Trial::Print print;
    std::string firstGroup;  // the page that opens for the first group
};

Seen seenBy(Trial& trial, Report report) {
    Seen seen{trial.print(report), {}};
    // Leaves `firstGroup` empty if the report has no groups, or none that its group selection keeps.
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

// Returns what each reader sees in a new report. Compares it with the same report on a database that contains
// only that reader's rows.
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
        // Compares values but no pages, because whole numbers from servers are shown without decimals.
        expectSame(
            readers[reader] + std::string(" sees other values than in a database with only their own rows"),
            withoutCounts(trial.design, all.back().print.records),
            withoutCounts(trial.design, trial.print(ofFile).records));
    }
    return all;
}

}  // namespace

void eachReaderSeesOnlyTheirRecords(Trial& trial) {
    // Skips reports with an SQL expression ("Thrice"), which is written for SQLite.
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
        int reader = -1;  // who has logged on to this report; -1 for nobody
        // Whether the report still has the records from its file, which it shows to everybody who doesn't log
        // on to it.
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
        expectSameButCounts(trial.design, "a reader sees other records than their own", seen.print,
                            own.print);
        if (!isCounted && seen.firstGroup != own.firstGroup)
            throw std::runtime_error(
                "a reader who opens a group sees another page than in a report of their own\n" +
                seen.firstGroup + "\ninstead of\n" + own.firstGroup);
    };

    // The designer of the report sees all rows, and saves it without and with them.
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
                trial.history += "log on with a wrong password; ";
                logOn(one.report, name, "guess");
                bool opens = true;
                try {
                    trial.print(one.report);
                } catch (const Error&) {
                    opens = false;
                }
                if (opens && !one.hasRecordsOfFile)
                    throw std::runtime_error("a report reads the database with a wrong password");
            }
            trial.history += "log on; ";
            logOn(one.report, name, name);
            one.reader = reader;
        } else {
            if (one.hasRecordsOfFile) discard(one);
            trial.history += "log on for all reports; ";
            logOnForAll(name);
            readerForAll = reader;
        }
        if (trial.below(4) == 0) {
            trial.history += "verify; ";
            one.report.Database().Verify();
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
            // The server refuses to log off a reader who wasn't logged on.
        }
    }
}

namespace {

// Returns the sorted values of the details, and the final value of the running total that is their last
// figure.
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

}  // namespace

// After a column or parameter has changed its type, a selection that uses it fails or selects the same
// records.
void otherTypesSelectNoOtherRecords(Trial& trial) {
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
        {"Units", "INTEGER", "VARCHAR(40)"},    {"Price", "DECIMAL(14,6)", "VARCHAR(40)"},
        {"Day", "DATE", "VARCHAR(40)"},         {"Day", "DATE", "DATETIME"},
        {"Product", "VARCHAR(40)", "CLOB"},     {"CustomerId", "INTEGER", "VARCHAR(40)"}};
    const Type& type = types[trial.below(std::size(types))];
    // Skips top N groups by the changed column: those with equal totals are sorted by their values, and texts
    // sort differently from numbers.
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
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"location",
         [&] {
             forReportAndSubreports(report, [&](Report each) {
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
        expectSame("a selection gives other records after a column or parameter has changed its type",
                   recordsIn(design, figuresOfXml(shown)), expected);
    }
}

}  // namespace varnock::reports
