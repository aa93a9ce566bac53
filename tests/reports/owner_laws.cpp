// The law that each table shows the rows of its owner, whichever logons a host uses and wherever the tables
// move.
#include <set>

#include "reports/laws.h"
#include "support/sql_databases.h"

namespace varnock::reports {

using namespace host;

namespace {

constexpr const char* owners[] = {"ann", "bob", "cat"};
constexpr int maxTables = 8;
using Owners = std::set<std::string>;

// A source in which each owner has the tables T0 to T7, either in a file or as a user of a server. Each table
// has one row with the name of its owner.
struct Source {
    using Give = std::function<void(DatabaseTable, const std::string& place)>;
    struct Way {
        const char* name;
        Give give;
    };

    // Returns the path of the owner's file, or only its name if the report's file is in the same folder. For
    // a server, returns the user.
    std::function<std::string(const std::string& owner, bool isBesideReport)> placeOf;
    std::function<void(DatabaseTables, const std::string& table, const std::string& place)> add;
    std::vector<Way> logons, moves;
    // Logs on to the server for all reports. Empty for files, which need no logon.
    std::function<void(const std::string& place)> logOnForAll;
};

// Returns a name that no file of another law has, because all laws use the same folder.
std::string fileOf(const std::string& owner) {
    return "tables of " + owner + ".db";
}

Source files(const Trial& trial) {
    for (const std::string owner : owners) {
        std::string rows;
        for (int number = 0; number < maxTables; ++number)
            rows += "CREATE TABLE T" + std::to_string(number) + " AS SELECT '" + owner + "' AS who;";
        const std::string file = trial.folder.path(fileOf(owner));
        if (!std::filesystem::exists(file)) runSqlite(file, rows);
    }
    return {
        .placeOf =
            [&trial](const std::string& owner, bool isBesideReport) {
                return isBesideReport ? fileOf(owner) : trial.folder.path(fileOf(owner));
            },
        .add = [](DatabaseTables to, auto& table, auto& file) { to.Add(file, table); },
        .logons = {{"log on by server:", [](DatabaseTable to, auto& file) { to.SetLogOnInfo(file); }},
                   {"log on by database:", [](DatabaseTable to, auto& file) { to.SetLogOnInfo("", file); }},
                   {"log on by text:",
                    [](DatabaseTable to, auto& file) {
                        // Setting a connection text that the table already has isn't a logon, so this
                        // case uses another call.
                        const std::string text = "Data File=" + file;
                        to.ConnectBufferString() == text ? to.SetLogOnInfo(file)
                                                         : to.ConnectBufferString(text);
                    }},
                   {"log on by property:",
                    [](DatabaseTable to, auto& file) {
                        to.ConnectionProperties()["Data File"].as<ConnectionProperty>().Value(file);
                    }}},
        .moves = {{"move by location:", [](DatabaseTable to, auto& file) { to.Location(file); }},
                  {"move by table location:",
                   [](DatabaseTable to, auto& file) { to.SetTableLocation(file, to.SubLocation(), ""); }}}};
}

// Returns the users of a server, which Reports::SetUpTestSuite has created.
Source users(Trial& trial, const char* server, const char* database) {
    const auto textFor = [=](const std::string& user) {
        return std::string("DSN=") + server + ";UID=" + user + ";PWD=" + user;
    };
    // A driver setting that only some logons contain. It doesn't affect which rows they read.
    const std::string setting = "BoolsAsChar=0";
    return {.placeOf = [](const std::string& owner, bool) { return owner; },
            .add =
                [=, &trial](DatabaseTables to, auto& table, auto& user) {
                    if (trial.below(3) == 0) {
                        to.Parent().AddOLEDBSource(textFor(user) + ";" + setting, table);
                        return;
                    }
                    to.Add(table, omitted, omitted, omitted, "qvdb_odbc.dll", server, omitted, database, user,
                           user);
                },
            .logons = {{"log on by server:",
                        [=](DatabaseTable to, auto& user) { to.SetLogOnInfo(server, database, user, user); }},
                       {"log on by name:",
                        [](DatabaseTable to, auto& user) { to.SetLogOnInfo("", "", user, user); }},
                       {"log on by text:",
                        [=](DatabaseTable to, auto& user) { to.ConnectBufferString(textFor(user)); }},
                       {"log on by properties:",
                        [](DatabaseTable to, auto& user) {
                            const bool isOfText = to.ConnectBufferString().find("UID=") != std::string::npos;
                            for (const char* name : {isOfText ? "UID" : "UserId", "Password"})
                                to.ConnectionProperties()[name].as<ConnectionProperty>().Value(user);
                        }}},
            .moves = {},
            .logOnForAll =
                [=](const std::string& user) {
                    Application().LogOnServerEx("qvdb_odbc.dll", server, database, user, user, omitted,
                                                setting);
                }};
}

bool meets(const Owners& some, const Owners& others) {
    return std::ranges::any_of(some, [&](const auto& one) { return others.contains(one); });
}

// A table, and the owners whose rows it may show. There are several if another table has got a new owner, and
// this table may have followed it.
struct Owned {
    int part;  // 0 for the main report, else the number of a subreport
    Owners atLastRun, now;
    bool isGiven = false;  // has got a logon since the last run
    bool isMoved = false;
    bool wasGiven = false;  // has got a logon since the last run, and may have moved afterwards
    bool isLent = false;    // uses the logon for all reports, unless it has followed another table

    bool reaches(const Owned& other) const { return part == 0 || part == other.part; }
    bool isWith(const Owned& other) const {
        return meets(atLastRun, other.atLastRun) || ((isMoved || other.isMoved) && meets(now, other.now));
    }
};

class OwnedReport {
public:
    OwnedReport(Trial& trial, const Source& source) : trial_(trial), source_(source) {
        report_.ParameterFields().Add("Most", qvNumberField);
        const std::string designer = owners[trial.below(std::size(owners))];
        trial.history += "all tables of " + designer + "; ";
        const int parts = 1 + trial.below(3);
        for (int part = 0; part < parts; ++part) {
            Report in = report_;
            if (part > 0)
                in = report_.Sections().Item("RF").AddSubreportObject(nameOf(part), 0, 0).OpenSubreport();
            for (int count = 1 + trial.below(part == 0 ? 3 : 2); count > 0; --count) {
                const std::string number = std::to_string(tables_.size());
                source.add(in.Database().Tables(), "T" + number, source.placeOf(designer, false));
                in.Sections().Item("D").AddFieldObject("{T" + number + ".who}", 0, 0).Name("F" + number);
                tables_.push_back({part, {designer}, {designer}});
            }
        }
    }

    void logOn() {
        const int number = trial_.below(tables_.size());
        Owned& table = tables_[static_cast<std::size_t>(number)];
        // A second logon to a table may also apply to the tables that got the same first logon.
        for (Owned& each : tables_) {
            if (!table.wasGiven || !each.isGiven || !table.reaches(each) || !meets(each.now, table.now))
                continue;
            each.isGiven = &each == &table;
            each.isMoved = true;
        }
        table.isGiven = false;
        give(number, source_.logons);
        table.isGiven = table.wasGiven = true;
        table.isMoved = false;
    }
    void move() {
        if (source_.moves.empty()) return logOn();
        const int number = trial_.below(tables_.size());
        isWhole_ = false;
        give(number, source_.moves);
        tables_[static_cast<std::size_t>(number)].isGiven = false;
        tables_[static_cast<std::size_t>(number)].isMoved = true;
    }
    void run() {
        const Figures shown = figuresOfXml(trial_.exported(report_, qvEFTXML));
        trial_.history += "run; ";
        for (std::size_t number = 0; number < tables_.size(); ++number) {
            Owned& table = tables_[number];
            const auto found = shown.find(static_cast<int>(number));
            const Values values = found == shown.end() ? Values() : found->second;
            const Owners rows(values.begin(), values.end());
            if (rows.size() != 1 || !table.now.contains(*rows.begin()))
                throw std::runtime_error(
                    "a table shows the rows of another owner\nT" + std::to_string(number) + " in " +
                    (table.part == 0 ? "the report" : "subreport " + nameOf(table.part)) +
                    " shows the rows of " + written(values) + ", but may only show those of " +
                    written(Values(table.now.begin(), table.now.end())));
            table = {.part = table.part, .atLastRun = rows, .now = rows, .isLent = table.isLent};
        }
    }
    void reopen() {
        // Files contain no passwords, so the reopened report needs a logon for all reports.
        if (source_.logOnForAll && forAll_.empty()) logOnForAll();
        trial_.history += "reopen; ";
        if (trial_.below(2) == 0) discard();
        report_ = reopened(trial_, report_);
        isOpened_ = true;
        isAsOpened_ = static_cast<bool>(source_.logOnForAll);
        for (Owned& each : tables_) each.isLent = isAsOpened_;
        hasRecordsOfFile_ = report_.HasSavedData();
        if (!hasRecordsOfFile_ || trial_.below(4) == 0) discard();
        run();
        isWhole_ =
            std::ranges::all_of(tables_, [&](const Owned& each) { return each.now == tables_.front().now; });
    }

    void logOnForAll() {
        if (!source_.logOnForAll) return logOn();
        forAll_ = owners[trial_.below(std::size(owners))];
        trial_.history += "log on for all reports as " + forAll_ + "; ";
        source_.logOnForAll(forAll_);
        if (!hasRecordsOfFile_) lend();
    }
    // Uses the database without reading records, which doesn't count as a run.
    void look() {
        const int part = trial_.below(static_cast<std::size_t>(tables_.back().part) + 1);
        const Report at = part == 0 ? report_ : report_.OpenSubreport(nameOf(part));
        const std::pair<const char*, std::function<void()>> ways[] = {
            {"verify", [&] { at.Database().Verify(); }},
            {"read the query", [&] { at.SQLQueryString(); }},
            {"ask for grouping", [&] { at.CanPerformGroupingOnServer(); }}};
        const auto& [name, way] = ways[trial_.below(std::size(ways))];
        trial_.history += std::string(name) + " of " + (part == 0 ? "the report" : nameOf(part)) + "; ";
        way();
    }

private:
    static std::string nameOf(int part) { return "Part" + std::to_string(part); }

    void discard() {
        trial_.history += "discard; ";
        report_.DiscardSavedData();
        hasRecordsOfFile_ = false;
        lend();
    }
    void lend() {
        for (Owned& each : tables_) {
            if (!each.isLent) continue;
            if (isAsOpened_) each.now.clear();
            each.now.insert(forAll_);
        }
    }

    void give(int number, const std::vector<Source::Way>& ways) {
        Owned& table = tables_[static_cast<std::size_t>(number)];
        const std::string owner = owners[trial_.below(std::size(owners))];
        const std::string place = source_.placeOf(owner, isOpened_ && trial_.below(2) == 0);
        const Source::Way& way = ways[trial_.below(ways.size())];
        trial_.history += std::string(way.name) + " T" + std::to_string(number) + " to " + owner + "; ";
        const Report part = table.part == 0 ? report_ : report_.OpenSubreport(nameOf(table.part));
        for (const DatabaseTable each : part.Database().Tables()) {
            if (each.Name() == "T" + std::to_string(number)) way.give(each, place);
        }
        // A logon applies to the whole report until a subreport or a second table gets one of its own.
        isWhole_ = isWhole_ && table.part == 0 && std::ranges::none_of(tables_, &Owned::isGiven);
        // The report now reads all tables again. Those without a logon of their own use the logon for all
        // reports.
        isAsOpened_ = hasRecordsOfFile_ = false;
        if (!isWhole_) lend();
        for (Owned& each : tables_) {
            if (isWhole_) {
                each.now.clear();
                each.isLent = false;
            }
            const bool mayFollow =
                table.reaches(each) && !each.isGiven && (each.isLent || each.isWith(table));
            if (!isWhole_ && !mayFollow) continue;
            each.now.insert(owner);
            // A table that has followed another one to a new file may now share a logon with the tables
            // there.
            each.isMoved = each.isMoved || &ways == &source_.moves;
        }
        table.now = {owner};
        table.isLent = false;
    }

    Trial& trial_;
    const Source& source_;
    Report report_ = Application().NewReport().DisplayProgressDialog(false);
    std::vector<Owned> tables_;
    bool isWhole_ = true, isOpened_ = false;
    bool isAsOpened_ = false;  // opened from a file, and nobody has logged on to it since
    bool hasRecordsOfFile_ = false;
    std::string forAll_;  // the user of the logon for all reports
};

}  // namespace

// After a logon or a move, a table shows the rows of its new owner. Other tables keep their owner, or follow
// if they had the same owner at the last run.
void tablesShowTheRowsOfTheirOwners(Trial& trial) {
    const int server = std::getenv("REPORT_SERVERS") ? trial.below(4) : 0;
    const Source source = server == 1   ? users(trial, "Shop", MariaDbServer::database)
                          : server == 2 ? users(trial, PostgresCluster::dataSource, PostgresCluster::database)
                                        : files(trial);
    for (int count = 0; count < 3; ++count) {
        trial.history.clear();
        OwnedReport report(trial, source);
        for (int step = 0; step < 20; ++step) {
            const int choice = trial.below(15);
            if (choice < 5) report.logOn();
            if (choice == 5) report.move();
            if (choice == 6) report.reopen();
            if (choice == 7 || choice == 8) report.logOnForAll();
            if (choice > 8 && choice < 12) report.look();
            if (choice > 11) report.run();
        }
        report.run();
    }
}

}  // namespace varnock::reports
