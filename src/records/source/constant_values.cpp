// The values that are the same for all records of a run: special fields and constant formulas.
#include "fields/definitions/formula_field.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/document/summary_info.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "records/source/special_values.h"

namespace varnock {

// Resets all formula variables first, so that the first record sees only what the constant formulas assign.
ErrorNumber DSDataSource::evaluateConstantFormulas() {
    connectFormulaInterface(true);
    currentRecord_->releaseRecord();
    run_.constants.reset(RecordArea::constantFormula);
    ErrorNumber error = variables_->copyFrom(nullptr);
    if (!error) error = run_.constants.evaluateFormulas(*run_.layout, cursor_);
    return error ? setError(sourceErrors::constantFormulas, error) : errors::none;
}

void DSDataSource::updatePrintDateTime() {
    document().completePrintMoment();
    storeSpecialValue(QVSpecialVarType::printDate, document().getPrintDate());
    storeSpecialValue(QVSpecialVarType::printTime, document().getPrintTime());
}

// Stores null if `moment` is -1, which means an unknown date or time.
void DSDataSource::storeSpecialValue(QVSpecialVarType type, LONG moment) {
    if (const FieldSlot* slot = run_.plan.specialSlot(type))
        run_.constants.storeValue(*slot, moment < 0 ? nullptr : &moment);
}

void DSDataSource::fillSpecialValues() {
    using enum QVSpecialVarType;
    if (run_.dataDate < 0 || (!reader_ && !run_.valid.savedRecords && !run_.previousRecords)) {
        run_.dataDate = getTodayDayNumber();
        run_.dataTime = getNowSeconds();
    }
    updatePrintDateTime();
    storeSpecialValue(dataDate, run_.dataDate);
    storeSpecialValue(dataTime, run_.dataTime);
    for (const SpecialValue& value : specialValuesOf(document())) {
        if (!value.isText) {
            storeSpecialValue(value.type, value.moment);
        } else if (const FieldSlot* slot = run_.plan.specialSlot(value.type)) {
            run_.constants.storeValue(*slot, value.text.c_str());
        }
    }
}

void DSDataSource::takeFormerValues(std::vector<SpecialValue>& present) const {
    if (!run_.valid.savedRecords || !run_.isUnicode) return;
    for (SpecialValue& value : present) {
        const FieldSlot* slot = run_.plan.specialSlot(value.type);
        if (!slot) continue;
        const void* stored = run_.constants.getValue(*slot);
        if (stored == slot->nullValue) stored = nullptr;
        SpecialValue former{.type = value.type, .isText = value.isText};
        if (stored && value.isText) former.text = textOfValue(stored);
        if (stored && !value.isText) std::memcpy(&former.moment, stored, sizeof former.moment);
        if (former != value) value = std::move(former);
    }
}

std::vector<SpecialValue> specialValuesOf(const DataDocument& document) {
    using enum QVSpecialVarType;
    const RDReportDocument& root = document.rootReport();
    const CZSummaryInfo* const summary = root.summaryInfo();
    const bool wasModified = document.modificationDay() > 0;
    const auto moment = [](QVSpecialVarType type, LONG value) {
        return SpecialValue{.type = type, .moment = value};
    };
    const auto text = [](QVSpecialVarType type, CString value) {
        return SpecialValue{.type = type, .isText = true, .text = std::move(value)};
    };
    const auto textOf = [&](SpecialFormula which) {
        const RDFormulaFieldDefinition* formula = document.reportDefinition()->getSpecialFormula(which);
        return formula ? formula->text() : CString();
    };
    return {moment(modificationDate, wasModified ? document.modificationDay() : -1),
            moment(modificationTime, wasModified ? document.modificationTime() : -1),
            moment(fileCreationDate, summary ? summary->getCreateDay() : -1),
            text(reportTitle, document.isSubreport() || !summary ? document.reportName : summary->getTitle()),
            text(reportComments, summary ? summary->getComments() : CString()),
            text(recordSelection, textOf(SpecialFormula::recordSelection)),
            text(groupSelection, textOf(SpecialFormula::groupSelection)),
            text(filename, root.path()),
            text(fileAuthor, summary ? summary->getAuthor() : CString())};
}

}  // namespace varnock
