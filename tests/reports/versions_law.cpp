// The law about when reports and their subreports read the database.
#include <set>

#include "reports/laws.h"
#include "support/sql_databases.h"

namespace varnock::reports {

using namespace host;

namespace {

// The version of each row that a report shows. A row is named by its table and its number, such as "0.4".
using Versions = std::map<std::string, int>;

// A report with one or two subreports. Each change of the database writes a new version number into all rows.
// The report shows table T0, and its subreports T1 and T2.
class VersionedReport {
public:
    explicit VersionedReport(Trial& trial) : trial_(trial) {
        std::string tables = "CREATE TABLE Version AS SELECT 1 AS now, '' AS failing;";
        for (const std::string number : {"0", "1", "2"}) {
            tables += "CREATE VIEW T" + number + " AS SELECT Id, (Id + 1) / 2 AS Pair";
            for (const std::string column : {"A", "B", "C", "D"})
                tables += ", 'row_" + number + ".' || Id || '=' || now || ';' AS " + column;
            // Reading the failing row overflows.
            tables +=
                " FROM Version, (SELECT column1 AS Id FROM (VALUES (1), (2), (3), (4), (5), (6))) WHERE "
                "abs(-9223372036854775807 - ('" +
                number + ".' || Id = failing));";
        }
        std::filesystem::remove(trial.folder.path(file));
        runSqlite(trial.folder.path(file), tables);

        showTable(report_, 0);
        report_.AddGroup(0, "{T0.Pair}", qvGCAnyValue, qvAscendingOrder);
        if (isGrouped_) {
            trial.history += "the database groups; ";
            report_.AddGroup(1, "{T0.A}", qvGCAnyValue, qvAscendingOrder);
            report_.Sections().Item("GH2").AddFieldObject("{T0.A}", 0, 0).Width(1400);
            report_.Areas().Item("D").HideForDrillDown(true);
            report_.PerformGroupingOnServer(true);
        }
        report_.SetUserPaperSize(static_cast<short>(700 + 500 * trial.below(4)), paperWidth);
        subreports_ = 1 + trial.below(2);
        for (int part = 1; part <= subreports_; ++part) {
            const char* const bands[] = {"RH", "GH1", "GF1", "RF", "D"};
            const char* const band = bands[trial.below(isGrouped_ ? 4 : 5)];
            const std::string number = std::to_string(part);
            const SubreportObject object =
                report_.Sections().Item(band).AddSubreportObject("Sub" + number, 0, 300 * part);
            showTable(object.OpenSubreport(), part);
            const char* const links[] = {"", "Pair", "Id"};
            const std::string link = links[trial.below(isGrouped_ ? 2 : 3)];
            if (!link.empty()) object.Links().Add("{T0." + link + "}", "{T" + number + "." + link + "}");
            trial.history += "Sub" + number + " in " + band + " linked by '" + link + "'; ";
            bands_.push_back(band);
        }
        print();
    }

    void changeRows() {
        trial_.history += "version " + std::to_string(++now_) + "; ";
        runSqlite(trial_.folder.path(file), "UPDATE Version SET now = " + std::to_string(now_));
    }
    void print() {
        trial_.history += "print; ";
        expectAll(report_);
    }
    void printWhileARowFails() {
        const std::string row =
            std::to_string(trial_.below(1 + subreports_)) + "." + std::to_string(1 + trial_.below(6));
        trial_.history += "print while " + row + " fails; ";
        runSqlite(trial_.folder.path(file), "UPDATE Version SET failing = '" + row + "'");
        showIfPossible(report_, !changed_.empty());
        runSqlite(trial_.folder.path(file), "UPDATE Version SET failing = ''");
    }
    void cancelPrint() {
        trial_.history += "cancel a print; ";
        int groups = 1 + trial_.below(3);
        const auto listener = report_.Sections().Item("GH1").format([&] {
            if (--groups == 0) report_.CancelPrinting();
        });
        showIfPossible(report_, false);
    }
    void showFirstPage() {
        trial_.history += "first page; ";
        showPage(arrayOf());
    }
    void openGroup() {
        if (isGrouped_) return;  // The group would have records of its own.
        trial_.history += "open a group; ";
        showPage(arrayOf(trial_.below(2)));
    }
    void changeColumn() {
        const int part = trial_.below(1 + subreports_);
        const std::string name = trial_.below(2) == 0 ? "B" : "C";
        const std::string column = "{T" + std::to_string(part) + "." + name + "}";
        const Section details = partOf(part).Sections().Item("D");
        if (added_.erase(column) > 0) {
            trial_.history += "remove " + column + "; ";
            details.DeleteObject(name);
            return;
        }
        trial_.history += "add " + column + "; ";
        added_.insert(column);
        details.AddFieldObject(column, name == "B" ? 1500 : 3000, 0).Width(1400).Name(name);
        changed_.insert(part);
        isEdited_ = true;
    }
    void setParameter() {
        const int part = trial_.below(1 + subreports_), last = 4 + trial_.below(3);
        trial_.history += "T" + std::to_string(part) + " up to " + std::to_string(last) + "; ";
        partOf(part).ParameterFields()[1].SetCurrentValue(last);
        changed_.insert(part);
        isEdited_ = true;
    }
    // Hides the section of a subreport for one record, for none, or not at all. Two of the conditions need
    // other columns.
    void hide() {
        const std::string band = bands_[trial_.below(static_cast<int>(bands_.size()))];
        const char* const conditions[] = {"", "PageNumber < 1", "{T0.D} = ''", "{T0.Id} = 2"};
        const char* const condition = conditions[trial_.below(std::size(conditions))];
        trial_.history += "hide " + band + " if " + condition + "; ";
        report_.Sections()
            .Item(band.c_str())
            .ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, condition);
        changed_.insert(0);
        isEdited_ = true;
    }
    void refresh() {
        trial_.history += "refresh; ";
        giveParameters(report_);
        report_.as<IVarnockReportSource>()->Refresh(0);
        changed_.insert(0);
        refreshed_ = now_;
    }
    void discard() {
        trial_.history += "discard; ";
        report_.DiscardSavedData();
        printed_.clear();
        changed_.insert(0);
        print();
        for (const auto& [row, version] : printed_)
            expectThat(version == now_, "a report has old records after they were discarded", row);
    }
    void search() {
        trial_.history += "search; ";
        giveParameters(report_);
        report_.as<IVarnockReportSourceEx>()->Search(1, nullptr, nullptr, nullptr, {}, 1, 0,
                                                     Bstr(u"{T0.D} <> ''").get());
    }
    // Another viewer selects some of the records, by a column that the report may lack.
    void select() {
        trial_.history += "select; ";
        giveParameters(report_);
        report_.as<IVarnockReportSourceEx2>()->GetLastPageNumber(
            1, nullptr, nullptr, Bstr(u"{T0.D} <> '' and {T0.Id} > 1").get(), Variant(), 0);
    }
    void save() {
        trial_.history += "save; ";
        giveParameters(report_);
        const Report saved = reopened(trial_, report_).EnableParameterPrompting(false);
        {
            const Trial::Away away(trial_, file);
            const Versions shown = expectAll(saved);
            if (trial_.below(2) == 0)
                expectThat(expectAll(report_) == shown, "a saved file shows other records than the report",
                           "");
        }
        if (trial_.below(2) == 0) return;
        trial_.history += "go on with the file; ";
        report_ = saved;
    }
    void printWithoutDatabase() {
        trial_.history += "print without the database; ";
        const Trial::Away away(trial_, file);
        showIfPossible(report_, !changed_.empty());
    }
    void saveWithoutDatabase() {
        trial_.history += "save without the database; ";
        giveParameters(report_);
        const Trial::Away away(trial_, file);
        // The file has the former records until the report can complete a refresh.
        const int refreshed = std::exchange(refreshed_, 0);
        showIfPossible(reopened(trial_, report_).EnableParameterPrompting(false), isEdited_);
        refreshed_ = refreshed;
    }

private:
    static constexpr const char* file = "versions.db";

    void showTable(Report in, int part) const {
        const std::string table = "T" + std::to_string(part);
        in.Database().Tables().Add(trial_.folder.path(file), table);
        in.ParameterFields().Add("Last", qvNumberField);
        in.RecordSelectionFormula("{" + table + ".Id} <= {?Last}");
        in.Sections().Item("D").AddFieldObject("{" + table + ".A}", 0, 0).Width(1400);
    }
    Report partOf(int part) const {
        return part == 0 ? report_ : report_.OpenSubreport("Sub" + std::to_string(part));
    }
    // Subreports lose their values when the report gets another one.
    static void giveParameters(Report to) { forReportAndSubreports(to, Trial::giveParameters); }

    Versions expectAll(Report report) {
        giveParameters(report);
        const Versions shown = expect(trial_.exported(report, trial_.below(2) == 0 ? qvEFTXML : qvEFTHTML40));
        if (changed_.contains(0)) printed_.clear();  // Hidden rows may have to be read again.
        for (const auto& [row, version] : shown) printed_[row] = version;
        changed_.clear();
        isEdited_ = false;
        return shown;
    }
    // With `mayFail`, accepts an error, because the database can't be read.
    void showIfPossible(Report report, bool mayFail) {
        giveParameters(report);
        refreshed_ = 0;  // If a refresh can't be completed, the former records return.
        std::string text;
        try {
            text = trial_.exported(report, qvEFTXML);
        } catch (const Error&) {
            if (!mayFail) throw;
            trial_.history += "fails; ";
        }
        expect(text);
    }
    void showPage(const Value& path) {
        giveParameters(report_);
        const Page page = report_.PageEngine().CreatePageGenerator(path).Pages()[1];
        expect(page.RenderHTML(false, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType)
                   .as<std::string>());
    }
    Versions expect(const std::string& text) {
        Versions versions;
        for (Reader reader(text); reader.skipTo("row_");) {
            const std::string row = reader.until("=");
            const int version = std::stoi(reader.until(";"));
            expectThat(versions.try_emplace(row, version).first->second == version, "a row has two versions",
                       row);
        }
        for (const auto& [row, version] : versions)
            trial_.history += row + "=" + std::to_string(version) + " ";
        for (const auto& [row, version] : versions) {
            const bool isOfReport = row[0] == '0';
            // A page may show only subreports. Otherwise, a row of the report comes first.
            if (const auto& [first, ofReport] = *versions.begin(); first[0] == '0') {
                expectThat(!isOfReport || version == ofReport, "a report has records of two times", row);
                expectThat(version >= ofReport, "a subreport has older records than the report", row);
            }
            expectThat(!isOfReport || version >= refreshed_, "a refreshed report has its former records",
                       row);
            const auto before = printed_.find(row);
            if (before == printed_.end()) continue;
            const bool mayRead = changed_.contains(0) || changed_.contains(row[0] - '0');
            expectThat(mayRead || version == before->second, "records are read again without need", row);
            expectThat(!isOfReport || version >= before->second, "older records return", row);
        }
        return versions;
    }
    static void expectThat(bool isTrue, const std::string& fault, const std::string& row) {
        if (!isTrue) throw std::runtime_error(fault + "\nrow " + row);
    }

    Trial& trial_;
    const bool isGrouped_ = trial_.below(3) == 0;  // whether the database groups the records
    Report report_ = Application().NewReport().DisplayProgressDialog(false).EnableParameterPrompting(false);
    int subreports_ = 0;
    std::vector<std::string> bands_;  // the sections of the subreports
    std::set<std::string> added_;     // the columns that `changeColumn` has added
    int now_ = 1;
    int refreshed_ = 0;  // the version that the last refresh has read
    Versions printed_;   // what the whole report last showed
    // The parts that may read the database because they were changed since then: 0 is the report, which its
    // subreports follow.
    std::set<int> changed_;
    bool isEdited_ = false;  // whether a change since then was more than a refresh
};

}  // namespace

// All records of a report are from the same read, and those of its subreports are never older. Nothing is
// read again without need, and a saved file shows the same as the report, even without the database.
void recordsAreOfOneTime(Trial& trial) {
    using Steps = VersionedReport;
    void (Steps::*const steps[])() = {&Steps::print,
                                      &Steps::printWhileARowFails,
                                      &Steps::cancelPrint,
                                      &Steps::showFirstPage,
                                      &Steps::openGroup,
                                      &Steps::changeColumn,
                                      &Steps::setParameter,
                                      &Steps::refresh,
                                      &Steps::search,
                                      &Steps::select,
                                      &Steps::save,
                                      &Steps::discard,
                                      &Steps::hide,
                                      &Steps::printWithoutDatabase,
                                      &Steps::saveWithoutDatabase};
    VersionedReport report(trial);
    for (int count = 0; count < 10; ++count) {
        if (trial.below(2) == 0) report.changeRows();
        (report.*steps[trial.below(std::size(steps))])();
    }
}

}  // namespace varnock::reports
