// The interface for the parameter values with which a report and its subreports run. Record processing
// implements it.
#pragma once

#include <memory>

#include "foundation/errors/error_number.h"

namespace varnock {

class RDReportDocument;

// The parameter values of one document that its database needs for stored procedures and queries.
class ReportParameterValues {
public:
    virtual ~ReportParameterValues() = default;
};

class ReportParameters {
public:
    virtual ~ReportParameters() = default;

    // Updates the values after changes of the parameters. Asks the user for missing values of stored
    // procedures, and fails with userCancelled if there is no answer.
    virtual ErrorNumber update() = 0;
    virtual ErrorNumber syncWithParameterFields() = 0;
    // Collects the values for stored procedures and queries. A subreport gets the values from its links.
    virtual ErrorNumber collectValues(const RDReportDocument& document,
                                      std::unique_ptr<ReportParameterValues>& values) = 0;
};

}  // namespace varnock
