// The values that a report and its subreports run with, as the report needs them; record processing
// implements this.
#pragma once

#include <memory>

#include "foundation/errors/error_number.h"

namespace varnock {

class RDReportDocument;

// The values of one document's parameters, for its database.
class ReportParameterValues {
public:
    virtual ~ReportParameterValues() = default;
};

class ReportParameters {
public:
    virtual ~ReportParameters() = default;

    // Brings the values in line with the documents; userCancelled when the user doesn't give missing ones.
    virtual ErrorNumber update() = 0;
    virtual ErrorNumber syncWithParameterFields() = 0;
    // What a stored procedure or query takes. A subreport gets the values that its links give it.
    virtual ErrorNumber collectValues(const RDReportDocument& document,
                                      std::unique_ptr<ReportParameterValues>& values) = 0;
};

}  // namespace varnock
