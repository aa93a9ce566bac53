// Hosts that respond to a change with another one, which must be made as well or refused.
#include "support/change_listener.h"
#include "support/full_report.h"
#include "support/host_rows.h"

namespace varnock {
namespace {

using namespace host;

// The saved report refers to columns that its database no longer has, so using it makes fields
// that need mapping. The database `other` differs in another way, for changes that move a table
// there.
class AnsweredChanges : public ModelTest {
protected:
    using Change = std::function<void(Report)>;

    // Saves a report, then renames columns that it uses, so that the tests have fields to map.
    AnsweredChanges() {
        const auto made = newReport({"Customers", "Orders"});
        linkTables(made);
        show(made, "D", {"{Customers.Region}", "{Orders.Price}"});
        // The unbound fields bear the names of columns, which lets `AutoSetUnboundFieldSource`
        // find their sources by name.
        const auto bindLater = [](Report in) {
            for (const char* name : {"Id", "Quantity"})
                sectionOf(in, "D").AddUnboundFieldObject(qvNumberField, 0, 300).Name(name);
        };
        bindLater(made);
        for (const char* name : {"One", "Two", "Three"}) {
            const auto inner = addSubreport(made, "RF", name).OpenSubreport();
            show(inner, "D", {"{Orders.Price}"});
            bindLater(inner);
        }
        made.Save(file);
        // Copied before the renaming, so `other` still has Price and Region and loses only
        // Quantity.
        std::filesystem::copy_file(database, other);
        runSqlite(database,
                  "ALTER TABLE Orders RENAME Price TO Cost; ALTER TABLE Customers RENAME Region TO Area");
        // Sales has no column but Id, so a table moved to it lacks the others that the report
        // uses.
        runSqlite(
            other,
            "ALTER TABLE Orders RENAME Quantity TO Pieces; CREATE TABLE Sales AS SELECT Id FROM Orders");
    }

    // The collection counts from 1, so its count is also the index of the last table.
    static DatabaseTable lastTableOf(Report of) { return tablesOf(of)[tablesOf(of).Count()]; }

    // Initialized before the constructor's body runs, which already needs both paths.
    std::string file = folder.path("report.rpt"), other = folder.path("other.db");
};

TEST_F(AnsweredChanges, LeaveASoundReport) {
    // One record with the single column Id, so this source also lacks the other columns in use.
    HostRows::Data rows{{{u"Id", VT_I4}}, {{Variant(LONG{1})}}};
    const CountedPtr<IDispatch> hostRows(new HostRows(rows));
    const Change changes[] = {
        [](Report of) { of.SQLQueryString(); },
        [](Report of) { of.Database().Verify(); },
        [](Report of) { of.DiscardSavedData(); },
        [](Report of) { of.GetNextRows(1, 3); },
        [](Report of) { of.AutoSetUnboundFieldSource(qvBMTName, true); },
        [&](Report of) { lastTableOf(of).SetLogOnInfo(other, "", "me", "secret"); },
        [&](Report of) { lastTableOf(of).ConnectBufferString("Data File=" + other); },
        [&](Report of) { lastTableOf(of).SetTableLocation(other, "Sales", ""); },
        [&](Report of) { lastTableOf(of).SetDataSource(Variant(hostRows.get())); },
        [](Report of) { of.RecordSelectionFormula("{Orders.Id} > 10002"); },
        [](Report of) { sectionOf(of, "D").DeleteObject(1); },
    };
    // The answers always change the main report, even if the change that caused them was made in a
    // subreport.
    const Change answers[] = {
        [](Report of) { of.DiscardSavedData(); },
        [](Report of) { tablesOf(of).Delete(1); },
        [&](Report of) {
            for (int i = 0; i < 9; ++i) tablesOf(of).Add(other, "Customers");
        },
        [](Report of) {
            // The remaining objects move up after each deletion, so the first is deleted until
            // none is left. This footer holds the subreports, so the one being changed may vanish
            // as well.
            const auto footer = sectionOf(of, "RF");
            while (footer.ReportObjects().Count() > 0) footer.DeleteObject(1);
        },
    };
    // Eleven changes, four answers, two ways to hear of a change and two targets make 176
    // combinations, each with a newly opened report.
    for (const Change& change : changes) {
        for (const Change& answer : answers) {
            for (const bool isAsked : {true, false}) {
                for (const bool isOfSubreport : {true, false}) {
                    SCOPED_TRACE(testing::Message()
                                 << "change " << &change - changes << ", answer " << &answer - answers
                                 << (isAsked ? ", asked" : "") << (isOfSubreport ? ", of a subreport" : ""));
                    const auto report = opened(file);
                    bool isFirst = true;
                    // The flag is cleared before the answer runs, so events that the answer itself
                    // raises don't answer again without end. An answer may be refused, which
                    // `failureOf` absorbs.
                    const auto reply = [&] {
                        if (std::exchange(isFirst, false)) failureOf([&] { answer(report); });
                    };
                    // The expression in `decltype` is never run and only names the type. The
                    // vector keeps the connections until the change and the saving are done.
                    std::vector<decltype(report.FieldMapping([](Value&, const Value&, bool&) {}))> listening;
                    for (const auto& each :
                         {report, report.OpenSubreport("One"), report.OpenSubreport("Two")}) {
                        each.FieldMappingType(isAsked ? qvEventFieldMapping : qvAutoFieldMapping);
                        if (!isAsked) continue;
                        listening.push_back(each.FieldMapping([&](Value&, const Value&, bool& usesDefault) {
                            reply();
                            usesDefault = true;
                        }));
                    }
                    // The listeners are attached in both modes but stay silent if the host is
                    // asked, so that the answer comes from the mapping event alone.
                    const auto hear = [&](LONG) {
                        if (!isAsked) reply();
                    };
                    const ChangeListener ofReport(report, hear),
                        ofSubreport(report.OpenSubreport("Two"), hear);
                    // The change may succeed or be refused. What counts is that the report can be
                    // saved afterwards, under another name so that `file` stays as it was.
                    failureOf([&] { change(isOfSubreport ? report.OpenSubreport("Two") : report); });
                    EXPECT_EQ(failureOf([&] { report.Save(folder.path("again.rpt")); }).text, "");
                }
            }
        }
    }
}

TEST_F(AnsweredChanges, AreAlsoMadeWhileAHostMapsFields) {
    // Both changes meet missing columns, without which the host wouldn't be asked: `Verify` finds
    // Price and Region renamed, and Sales has only Id.
    const Change changes[] = {
        [](Report of) { of.Database().Verify(); },
        [&](Report of) { lastTableOf(of).SetTableLocation(other, "Sales", ""); },
    };
    for (const Change& change : changes) {
        const auto report = opened(file);
        report.FieldMappingType(qvEventFieldMapping);
        const auto listening = report.FieldMapping([&](Value&, const Value&, bool& usesDefault) {
            report.ReportTitle("mapped");
            tablesOf(report).Add(other, "Customers");
            usesDefault = true;
        });
        // Not wrapped in `failureOf`, because here the change itself has to succeed despite the
        // host's answer.
        change(report);
        EXPECT_EQ(report.ReportTitle(), "mapped");
        // The report starts with two tables. The event may come more than once and add a table
        // each time, so the exact count isn't checked.
        EXPECT_GT(tablesOf(report).Count(), 2);
    }
}

}  // namespace
}  // namespace varnock
