// A report with one of everything that hosts can make, and short ways to its parts.
#pragma once

#include "support/host_report.h"

namespace varnock {

class ModelTest : public HostTest {
protected:
    ModelTest() {
        // Two by one pixels.
        constexpr char bitmap[] =
            "BM\x3E\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\2\0\0\0\1\0\0\0\1\0\x18\0\0\0\0\0\x08\0\0\0"
            "\x0A\0\0\0\x0A\0\0\0\0\0\0\0\0\0\0\0\xFF\0\0\0\0\xFF\0\0";
        folder.write("dots.bmp", std::string(bitmap, sizeof bitmap - 1));
    }

    static Ref<IArea> areaOf(Ref<IReport> of, const char* name) {
        return of.call(&IReport::get_Areas).call(&IAreas::get_Item, name);
    }
    template <class Interface>
    static Ref<Interface> objectOf(Ref<IReport> of, const char* section, int position) {
        return sectionOf(of, section)
            .call(&ISection::get_ReportObjects)
            .call(&IReportObjects::get_Item, position)
            .template as<Interface>();
    }
    static Ref<IFormulaFieldDefinition> addFormula(Ref<IReport> to, const char* name, const char* text) {
        return to.call(&IReport::get_FormulaFields).call(&IFormulaFieldDefinitions::Add, name, text);
    }
    static Ref<IParameterFieldDefinition> addParameter(Ref<IReport> to, const char* name,
                                                       host::QVFieldValueType type) {
        return to.call(&IReport::get_ParameterFields).call(&IParameterFieldDefinitions::Add, name, type);
    }
    // The first two tables: customers and their orders.
    static void linkTables(Ref<IReport> of) {
        const auto table = [&](int number) { return tablesOf(of).call(&IDatabaseTables::get_Item, number); };
        of.call(&IReport::get_Database)
            .call(&IDatabase::get_Links)
            .call(&ITableLinks::Add, table(1), table(2), columnOf(of, "Id"), columnOf(of, "CustomerId", 2),
                  host::qvJTEqual, host::qvLTLookupParallel);
    }
    // With the table of the orders.
    Ref<ISubreportObject> addSubreport(Ref<IReport> to, const char* section, const char* name) const {
        const auto object = sectionOf(to, section).call(&ISection::AddSubreportObject, name, 0, 300);
        tablesOf(object.call(&ISubreportObject::OpenSubreport))
            .call(&IDatabaseTables::Add, database, "Orders");
        return object;
    }
    Ref<IReport> reopened(Ref<IReport> what) {
        const std::string file = folder.path(std::to_string(++savedReports_) + ".rpt");
        what.call(&IReport::Save, file);
        return opened(file);
    }
    Ref<IReport> opened(const std::string& file) const {
        return application.call(&IApplication::OpenReport, file, host::qvOpenReportByTempCopy)
            .call(&IReport::put_DisplayProgressDialog, false)
            .call(&IReport::put_EnableParameterPrompting, false);
    }

    Ref<IReport> fullReport() const {
        using namespace host;
        askSqlite(database, "ALTER TABLE Customers ADD Logo BLOB; DELETE FROM Orders WHERE Id > 10004");
        const auto made = newReport({"Customers", "Orders"});
        linkTables(made);
        made.call(&IReport::AddGroup, 0, columnOf(made, "Ordered", 2), qvGCAnnually, qvAscendingOrder);
        made.call(&IReport::get_RecordSortFields)
            .call(&ISortFields::Add, columnOf(made, "Name"), qvAscendingOrder);
        addFormula(made, "Amount", "{Orders.Quantity} * {Orders.Price}");
        const auto least = addParameter(made, "Least", qvNumberField);
        made.call(&IReport::put_RecordSelectionFormula, "{Orders.Quantity} > {?Least}");
        least.call(&IParameterFieldDefinition::AddDefaultValue, 1)
            .call(&IParameterFieldDefinition::AddCurrentValue, 1);
        made.call(&IReport::get_SQLExpressionFields)
            .call(&ISQLExpressionFieldDefinitions::Add, "Two", "1 + 1");
        made.call(&IReport::get_RunningTotalFields)
            .call(&IRunningTotalFieldDefinitions::Add, "SoFar")
            .call(&IRunningTotalFieldDefinition::SetSummarizedField, "{Orders.Quantity}");

        show(made, "D", {"{@Amount}", "{#SoFar}", "{Customers.Name}"});
        sectionOf(made, "D").call(&ISection::AddBlobFieldObject, "{Customers.Logo}", 9000, 0);
        const auto header = sectionOf(made, "GH1");
        header.call(&ISection::AddTextObject, "Orders of ", 0, 0)
            .call(&ITextObject::get_FieldElements)
            .call(&IFieldElements::Add, 10, "{Orders.Quantity}");
        header.call(&ISection::AddLineObject, 0, 300, 4000, 300);
        header.call(&ISection::AddBoxObject, 0, 0, 5000, 200, sectionOf(made, "GF1"));
        header.call(&ISection::AddPictureObject, picture, 6000, 0);
        sectionOf(made, "GF1").call(&ISection::AddSummaryFieldObject, "{@Amount}", qvSTSum, 0, 0);
        sectionOf(made, "PF").call(&ISection::AddSpecialVarFieldObject, qvSVTPageNumber, 0, 0);

        const auto subreport = addSubreport(made, "GF1", "Others");
        show(subreport.call(&ISubreportObject::OpenSubreport), "D", {"{Orders.Id}"});
        subreport.call(&ISubreportObject::get_Links)
            .call(&ISubreportLinks::Add, "{Orders.Product}", "{Orders.Product}");
        const auto crossTab = sectionOf(made, "RF").call(&ISection::AddCrossTabObject, 0, 0);
        crossTab.call(&ICrossTabObject::get_RowGroups).call(&ICrossTabGroups::Add, "{Orders.Ordered}");
        crossTab.call(&ICrossTabObject::get_SummaryFields)
            .call(&IObjectSummaryFieldDefinitions::Add, "{Orders.Price}");
        const auto addChart = [&](const char* section, QVGraphDataType type, int left,
                                  const char* condition) {
            const auto chart =
                sectionOf(made, section).call(&ISection::AddGraphObject, type, left, 0, crossTab);
            chart.call(&IGraphObject::get_ConditionFields).call(&IFieldDefinitions::Add, condition);
            return chart.call(&IGraphObject::get_SummaryFields);
        };
        addChart("RH", qvDetailGraph, 0, "{Orders.Product}")
            .call(&IObjectSummaryFieldDefinitions::Add, "{@Amount}");
        addChart("RH", qvGroupGraph, 5800, "{Orders.Ordered}")
            .call(&IObjectSummaryFieldDefinitions::Add, "Sum({Orders.Price}, {Orders.Ordered}, 'annually')");
        addChart("RF", qvCrossTabGraph, 5800, "{Orders.Ordered}");
        return made;
    }

    std::string picture = folder.path("dots.bmp");

private:
    int savedReports_ = 0;
};

}  // namespace varnock
