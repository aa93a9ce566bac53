// What a host is told of a formula that fails while the report runs.
#include "support/host_report.h"

namespace varnock {
namespace {

using namespace host;

class FailedFormulas : public HostTest {
protected:
    static void showFormula(Ref<IReport> report, const char* text) {
        report.call(&IReport::get_FormulaFields).call(&IFormulaFieldDefinitions::Add, "Ratio", text);
        show(report, "D", {"{@Ratio}"});
    }
};

TEST_F(FailedFormulas, AreNamedWithTheirPlaceWhicheverTheFormat) {
    struct Case {
        void (*spoil)(Ref<IReport>);
        LONG error;
        const char* text;
    };
    const Case cases[] = {
        {[](Ref<IReport> report) { showFormula(report, "1 / ({Orders.Id} - {Orders.Id})"); }, 29314,
         "Division by zero.\nDetails: formula @Ratio"},
        {[](Ref<IReport> report) { showFormula(report, "1 / (RecordNumber - 2)"); }, 29314,
         "Division by zero.\nDetails: formula @Ratio"},
        {[](Ref<IReport> report) {
             report.call(&IReport::put_RecordSelectionFormula,
                         "{Orders.Id} > 0 And 1 / ({Orders.Id} - {Orders.Id}) > 0");
         },
         29314, "Division by zero.\nDetails: formula @Record_Selection"},
        {[](Ref<IReport> report) {
             sectionOf(report, "D")
                 .call(&ISection::put_ConditionFormula, qvSectionAreaBackgroundColorConditionFormulaType,
                       "-1");
         },
         28931, "Bad formula result.\nDetails: formula @Section_Back_Color of section Details"},
        {[](Ref<IReport> report) {
             sectionOf(report, "D")
                 .call(&ISection::AddFieldObject, "{Orders.Quantity}", 0, 0)
                 .call(&IFieldObject::put_Name, "Count")
                 .call(&IFieldObject::put_ConditionFormula, qvNDecimalPlacesConditionFormulaType, "99");
         },
         28931, "Bad formula result.\nDetails: formula @N_Decimal_Places of object Count"}};
    for (const Case& one : cases) {
        for (const bool inSubreport : {false, true}) {
            const auto report = newReport({"Orders"});
            auto spoiled = report;
            if (inSubreport) {
                spoiled = sectionOf(report, "RF")
                              .call(&ISection::AddSubreportObject, "Inner", 0, 0)
                              .call(&ISubreportObject::OpenSubreport);
                tablesOf(spoiled).call(&IDatabaseTables::Add, database, "Orders");
            }
            show(spoiled, "D", {"{Orders.Id}"});
            one.spoil(spoiled);
            for (const auto format : {qvEFTPortableDocFormat, qvEFTCommaSeparatedValues}) {
                const HostFailure failure = failureOf([&] { exportTo(report, pdf, format); });
                EXPECT_EQ(failure.text, one.text + std::string(inSubreport ? " in subreport Inner" : ""))
                    << format;
                EXPECT_EQ(failure.result, resultOfError(one.error));
            }
        }
    }
}

}  // namespace
}  // namespace varnock
