// What hosts see alike of summaries and running totals.
#pragma once

#include "automation/fields/field_proxy.h"
#include "fields/definitions/summary_field.h"

namespace varnock {

inline constexpr Outcome unsuitableSummaryType = Outcome::message(31442);

bool suitsSummarizedField(host::QVSummaryType type, const RDFieldDefinition& field);
// In use, so that a formula knows its type and its own operands. E_INVALIDARG when it depends on the total.
FieldReference operandFor(RDSummaryFieldDefinitionBase& total, const Argument& field);
// An operation that doesn't suit the new field becomes a count.
void setSummarizedField(RDSummaryFieldDefinitionBase& total, RDFieldDefinition& field);

template <ReportChange told>
struct SummaryBaseMembers : FieldMembers {
    static WORD SummaryOperationParameter(RDSummaryFieldDefinitionBase& total) {
        return total.operationParameter();
    }
    static void SummaryOperationParameter(RDSummaryFieldDefinitionBase& total, LONG number) {
        changeableReportOf(total);
        total.setOperationParameter(narrowed<WORD>(number));
        announce(documentOf(total), told);
    }

    static DWORD HierarchicalSummaryType(RDSummaryFieldDefinitionBase& total) {
        return total.hierarchicalSummaryType();
    }
    // Also numbers that mean nothing yet are kept, as far as files hold them.
    static void HierarchicalSummaryType(RDSummaryFieldDefinitionBase& total, LONG type) {
        changeableReportOf(total);
        total.setHierarchicalSummaryType(narrowed<DWORD>(narrowed<std::int16_t>(type)));
        announce(documentOf(total), ReportChange::areas);
    }
};

}  // namespace varnock
