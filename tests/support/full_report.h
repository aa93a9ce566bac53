// A fixture for tests that use the library as C++ hosts do: `fullReport` has one of each kind of object, and
// the other functions add and find parts of any report.
#pragma once

#include "support/host_report.h"

namespace varnock {

class ModelTest : public HostTest {
protected:
    ModelTest() {
        // A bitmap of two pixels.
        constexpr char bitmap[] =
            "BM\x3E\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\2\0\0\0\1\0\0\0\1\0\x18\0\0\0\0\0\x08\0\0\0"
            "\x0A\0\0\0\x0A\0\0\0\0\0\0\0\0\0\0\0\xFF\0\0\0\0\xFF\0\0";
        folder.write("dots.bmp", std::string(bitmap, sizeof bitmap - 1));
    }

    static host::Area areaOf(host::Report of, const char* name) { return of.Areas().Item(name); }
    template <class Object>
    static Object objectOf(host::Report of, const char* section, int position) {
        return sectionOf(of, section).ReportObjects().Item(position).template as<Object>();
    }
    static host::FormulaFieldDefinition addFormula(host::Report to, const char* name, const char* text) {
        return to.FormulaFields().Add(name, text);
    }
    static host::ParameterFieldDefinition addParameter(host::Report to, const char* name,
                                                       host::QVFieldValueType type) {
        return to.ParameterFields().Add(name, type);
    }
    // Places the fields side by side, as whole numbers without separators.
    static void showPlainly(host::Report in, const char* section, std::initializer_list<const char*> fields) {
        int left = -2600;
        for (const char* field : fields) {
            sectionOf(in, section)
                .AddFieldObject(field, left += 2600, 0)
                .Width(2200)
                .ThousandsSeparators(false)
                .DecimalPlaces(0)
                .RoundingType(host::qvRoundToUnit);
        }
    }
    // Links the report's first two tables, which must be Customers and Orders.
    static void linkTables(host::Report of) {
        const auto table = [&](int number) { return tablesOf(of).Item(number); };
        of.Database().Links().Add(table(1), table(2), columnOf(of, "Id"), columnOf(of, "CustomerId", 2),
                                  host::qvJTEqual, host::qvLTLookupParallel, false, 0);
    }
    // Adds a subreport with the table Orders.
    host::SubreportObject addSubreport(host::Report to, const char* section, const char* name) const {
        const auto object = sectionOf(to, section).AddSubreportObject(name, 0, 300);
        tablesOf(object.OpenSubreport()).Add(database, "Orders");
        return object;
    }
    host::Report reopened(host::Report what) {
        const std::string file = folder.path(std::to_string(++savedReports_) + ".rpt");
        what.Save(file);
        return opened(file);
    }
    host::Report opened(const std::string& file) const {
        return application.OpenReport(file, host::qvOpenReportByTempCopy)
            .DisplayProgressDialog(false)
            .EnableParameterPrompting(false);
    }

    host::Report fullReport() const {
        using namespace host;
        runSqlite(database, "ALTER TABLE Customers ADD Logo BLOB; DELETE FROM Orders WHERE Id > 10004");
        const auto made = newReport({"Customers", "Orders"});
        linkTables(made);
        made.AddGroup(0, columnOf(made, "Ordered", 2), qvGCAnnually, qvAscendingOrder);
        made.RecordSortFields().Add(columnOf(made, "Name"), qvAscendingOrder);
        addFormula(made, "Amount", "{Orders.Quantity} * {Orders.Price}");
        const auto least = addParameter(made, "Least", qvNumberField);
        made.RecordSelectionFormula("{Orders.Quantity} > {?Least}");
        least.AddDefaultValue(1).AddCurrentValue(1);
        made.SQLExpressionFields().Add("Two", "1 + 1");
        made.RunningTotalFields().Add("SoFar").SetSummarizedField("{Orders.Quantity}");

        show(made, "D", {"{@Amount}", "{#SoFar}", "{Customers.Name}"});
        sectionOf(made, "D").AddBlobFieldObject("{Customers.Logo}", 9000, 0);
        const auto header = sectionOf(made, "GH1");
        header.AddTextObject("Orders of ", 0, 0).FieldElements().Add(10, "{Orders.Quantity}");
        header.AddLineObject(0, 300, 4000, 300);
        header.AddBoxObject(0, 0, 5000, 200, sectionOf(made, "GF1"));
        header.AddPictureObject(picture, 6000, 0);
        sectionOf(made, "GF1").AddSummaryFieldObject("{@Amount}", qvSTSum, 0, 0);
        sectionOf(made, "PF").AddSpecialVarFieldObject(qvSVTPageNumber, 0, 0);

        const auto subreport = addSubreport(made, "GF1", "Others");
        show(subreport.OpenSubreport(), "D", {"{Orders.Id}"});
        subreport.Links().Add("{Orders.Product}", "{Orders.Product}");
        const auto crossTab = sectionOf(made, "RF").AddCrossTabObject(0, 0);
        crossTab.RowGroups().Add("{Orders.Ordered}");
        crossTab.SummaryFields().Add("{Orders.Price}");
        const auto addChart = [&](const char* section, QVGraphDataType type, int left,
                                  const char* condition) {
            const auto chart = sectionOf(made, section).AddGraphObject(type, left, 0, crossTab);
            chart.ConditionFields().Add(condition);
            return chart.SummaryFields();
        };
        addChart("RH", qvDetailGraph, 0, "{Orders.Product}").Add("{@Amount}");
        addChart("RH", qvGroupGraph, 5800, "{Orders.Ordered}")
            .Add("Sum({Orders.Price}, {Orders.Ordered}, 'annually')");
        addChart("RF", qvCrossTabGraph, 5800, "{Orders.Ordered}");
        return made;
    }

    std::string picture = folder.path("dots.bmp");

private:
    int savedReports_ = 0;
};

}  // namespace varnock
