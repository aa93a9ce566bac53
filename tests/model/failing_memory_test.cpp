// The behaviour of reports if the memory is full for a moment.
#include "support/failing_memory.h"
#include "formula/compiler/compiler_errors.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// A report that can't be run. If it is asked to update its parameters, it only compiles its formulas.
class ReportThatCanNotRun : public StoredReport {
public:
    ReportThatCanNotRun() {
        EXPECT_EQ(createReportDefinition(), errors::none);
        static_cast<StoredDatabase&>(*report().database()).tables = 1;
    }
    ErrorNumber createParameters(bool, std::unique_ptr<ReportParameters>&) override {
        return errors::notSupported;
    }
};

TEST(ReportDefinitions, CompileAgainOnceThereIsMemory) {
    bool isWhole = false;
    for (int last = 1; !isWhole; ++last) {
        const CountedPtr<ReportThatCanNotRun> document(new ReportThatCanNotRun);
        RDReportDefinition& report = document->report();
        RDFormulaFieldDefinition& wrong = document->addFormula(u"Wrong", u"{Orders.Region} + 1");
        report.beginChangingReportStructure();
        const FieldReference used(&wrong);
        allocationsLeft = last;
        guarded([&] { return report.resyncParameterSets(true, true, nullptr, false); }).ignore();
        isWhole = allocationsLeft > 0;
        allocationsLeft = 0;
        ASSERT_EQ(wrong.compile(), compilerErrors::stringRequired) << last;
    }
}

}  // namespace
}  // namespace varnock
