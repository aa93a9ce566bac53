// A viewer's formula selects among the report's records for the question that came with it.
#pragma once

#include <optional>

#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "model/report/report_definition.h"

namespace varnock {

// During a job nothing changes, as the question is then refused.
class QuestionSelection {
public:
    QuestionSelection(const PagedDocument& document, TextView formula) {
        RDReportDefinition* report = document.reportDefinition();
        if (formula.empty() || !report || document.isProcessing()) return;
        if (report->getSpecialFormula(SpecialFormula::recordSelection)->text() != formula)
            viewers_.emplace(*report, formula);
    }

private:
    std::optional<RDReportDefinition::ViewerSelection> viewers_;
};

}  // namespace varnock
