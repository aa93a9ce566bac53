// The values that are the same for all records of a run: special fields and constant formulas.
#include "fields/definitions/formula_field.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/document/summary_info.h"
#include "foundation/errors/error_chain.h"
#include "records/document/data_document.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"

namespace varnock {

// The variables begin anew: what the constant formulas assign is what the first record finds.
ErrorNumber DSDataSource::evaluateConstantFormulas() {
    connectFormulaInterface(true);
    currentRecord_->releaseRecord();
    constants_.reset(RecordArea::constantFormula);
    ErrorNumber error = variables_->copyFrom(nullptr);
    if (!error) error = constants_.evaluateFormulas(*layout_, cursor_);
    return error ? setError(sourceErrors::constantFormulas, error) : errors::none;
}

void DSDataSource::updatePrintDateTime() {
    RDReportDocument& root = document().rootReport();
    if (root.getPrintDate() < 0) root.setPrintDate(getTodayDayNumber(), false);
    if (root.getPrintTime() < 0) root.setPrintTime(getNowSeconds(), root.isPrintDateSet());
    storeSpecialValue(QVSpecialVarType::printDate, root.getPrintDate());
    storeSpecialValue(QVSpecialVarType::printTime, root.getPrintTime());
}

// -1 is a date or time that isn't known.
void DSDataSource::storeSpecialValue(QVSpecialVarType type, LONG moment) {
    if (const FieldPlace* place = plan_.specialPlace(type))
        constants_.storeValue(*place, moment < 0 ? nullptr : &moment);
}

void DSDataSource::fillSpecialValues() {
    using enum QVSpecialVarType;
    const RDReportDocument& root = document().rootReport();
    const CZSummaryInfo* summary = root.summaryInfo();
    const auto storeText = [this](QVSpecialVarType type, const CString& text) {
        if (const FieldPlace* place = plan_.specialPlace(type)) constants_.storeValue(*place, text.c_str());
    };
    const auto textOf = [](const RDFormulaFieldDefinition* formula) {
        return formula ? formula->text() : CString();
    };

    if (dataDate_ < 0 || (!valid_.savedRecords && !hasEarlierRecords())) {
        dataDate_ = getTodayDayNumber();
        dataTime_ = getNowSeconds();
    }
    updatePrintDateTime();
    const bool wasModified = document().modificationDay() > 0;
    storeSpecialValue(modificationDate, wasModified ? document().modificationDay() : -1);
    storeSpecialValue(modificationTime, wasModified ? document().modificationTime() : -1);
    storeSpecialValue(dataDate, dataDate_);
    storeSpecialValue(dataTime, dataTime_);
    storeSpecialValue(fileCreationDate, summary ? summary->getCreateDay() : -1);
    storeText(reportTitle,
              document().isSubreport() || !summary ? document().reportName : summary->getTitle());
    storeText(reportComments, summary ? summary->getComments() : CString());
    storeText(recordSelection, textOf(context_->getRecordSelectionFormula()));
    storeText(groupSelection, textOf(context_->getGroupSelectionFormula()));
    storeText(filename, root.path());
    storeText(fileAuthor, summary ? summary->getAuthor() : CString());
}

}  // namespace varnock
