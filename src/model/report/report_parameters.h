// The interface for the parameter values with which a report and its subreports run. Record processing
// implements it.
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

    // Adapts the values to the documents' parameters. Fails with userCancelled if the user doesn't enter
    // missing values.
    virtual ErrorNumber update() = 0;
    virtual ErrorNumber syncWithParameterFields() = 0;
    // Collects the values for stored procedures and queries. A subreport gets the values from its links.
    virtual ErrorNumber collectValues(const RDReportDocument& document,
                                      std::unique_ptr<ReportParameterValues>& values) = 0;
};

}  // namespace varnock
