#include "formula/errors/formula_error.h"

#include <new>

#include "fields/definitions/formula_field_base.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLFormulaErrorInfo, CZErrorInfo)

FLFormulaErrorInfo::FLFormulaErrorInfo(ErrorNumber code, const RDFormulaFieldDefinitionBase* formula,
                                       LONG start, LONG end, CZErrorInfoPtr cause, CString detail)
    : CZErrorInfo(code, std::move(cause), std::move(detail)),
      formula_(formula),
      sourceStart_(start),
      sourceEnd_(end) {
    if (!formula) return;
    formulaOwner_ = formula->owner();
    formulaName_ = formula->getName();
}

CZErrorInfoPtr createFormulaError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, LONG start,
                                  LONG end, const CZErrorInfoPtr& cause, const CString& detail) {
    if (!error) return {};
    try {
        return CZErrorInfoPtr(new FLFormulaErrorInfo(error, formula, start, end, cause, detail));
    } catch (const std::bad_alloc&) {
    } catch (const CMemoryException&) {
    }
    return cause ? cause : sharedErrorInfo(errors::memoryFull);
}

ErrorNumber setFormulaError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, LONG start,
                            LONG end, ErrorNumber cause, const CString& detail) {
    if (!error) return error;
    CZErrorInfoPtr causeRecord;
    if (cause) causeRecord = ensureCurrentError(cause);
    setCurrentError(createFormulaError(error, formula, start, end, causeRecord, detail)).ignore();
    return error;
}

}  // namespace varnock
