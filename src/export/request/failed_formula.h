// Describes which formula of a job has failed, because a message such as "Division by zero." doesn't help in
// a report with a hundred formulas.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class CZErrorInfo;
class DataDocument;
class RDFormulaFieldDefinitionBase;
class RDReportDefinition;

// Returns a text such as "condition Can Grow of object Total in subreport Orders", or an empty text if the
// error doesn't come from a formula.
CString describeFailedFormula(const CZErrorInfo& error, DataDocument& mainReport);
// Describes where a condition formula is used, because conditions have no names. Returns an empty text for
// formulas with names.
CString describePlaceOfFormula(const RDReportDefinition& report, const RDFormulaFieldDefinitionBase& owned);

}  // namespace varnock
