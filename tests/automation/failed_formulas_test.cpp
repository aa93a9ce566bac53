// The error that a host gets if a formula fails while the report runs.
#include "support/host_report.h"

namespace varnock {
namespace {

using namespace host;

class FailedFormulas : public HostTest {
protected:
    static void showFormula(Report report, const char* text) {
        report.FormulaFields().Add("Ratio", text);
        show(report, "D", {"{@Ratio}"});
    }
};

TEST_F(FailedFormulas, AreNamedWithTheirPlaceWhicheverTheFormat) {
    struct Case {
        void (*spoil)(Report);
        LONG error;
        const char* text;
    };
    const Case cases[] = {
        {[](Report report) { showFormula(report, "1 / ({Orders.Id} - {Orders.Id})"); }, 29314,
         "Division by zero.\nDetails: formula @Ratio"},
        {[](Report report) { showFormula(report, "1 / (RecordNumber - 2)"); }, 29314,
         "Division by zero.\nDetails: formula @Ratio"},
        {[](Report report) {
             report.RecordSelectionFormula("{Orders.Id} > 0 And 1 / ({Orders.Id} - {Orders.Id}) > 0");
         },
         29314, "Division by zero.\nDetails: formula @Record_Selection"},
        {[](Report report) {
             sectionOf(report, "D").ConditionFormula(qvSectionAreaBackgroundColorConditionFormulaType, "-1");
         },
         28931, "Bad formula result.\nDetails: condition Background Color of section Details"},
        {[](Report report) {
             sectionOf(report, "D")
                 .AddFieldObject("{Orders.Quantity}", 0, 0)
                 .Name("Count")
                 .ConditionFormula(qvNDecimalPlacesConditionFormulaType, "99");
         },
         28931, "Bad formula result.\nDetails: condition Decimals of object Count"},
        {[](Report report) {
             report.RunningTotalFields()
                 .Add("Late")
                 .SetSummarizedField("{Orders.Id}")
                 .EvaluateConditionFormula("1 / ({Orders.Id} - {Orders.Id}) = 1");
             show(report, "D", {"{#Late}"});
         },
         29314, "Division by zero.\nDetails: condition of running total #Late"}};
    for (const Case& one : cases) {
        for (const bool inSubreport : {false, true}) {
            const auto report = newReport({"Orders"});
            auto spoiled = report;
            if (inSubreport) {
                spoiled = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
                tablesOf(spoiled).Add(database, "Orders");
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
