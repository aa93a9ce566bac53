// "Division by zero." helps nobody who has a hundred formulas: a job's error also says which one it was.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class CZErrorInfo;
class DataDocument;
class RDFormulaFieldDefinitionBase;
class RDReportDefinition;

// Such as "condition Can Grow of object Total in subreport Orders"; empty for an error of no formula.
CString describeFailedFormula(const CZErrorInfo& error, DataDocument& mainReport);
// Nobody has given a condition its name, so its place says which it is. Empty for formulas with names.
CString describePlaceOfFormula(const RDReportDefinition& report, const RDFormulaFieldDefinitionBase& owned);

}  // namespace varnock
