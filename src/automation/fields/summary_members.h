// What hosts see alike of summaries and running totals.
#pragma once

#include "automation/fields/field_proxy.h"
#include "fields/definitions/summary_field.h"

namespace varnock {

inline constexpr Outcome unsuitableSummaryType = Outcome::message(31442);

// Any type does for a total that learns of its field later.
bool suitsSummarizedField(host::QVSummaryType type, const RDFieldDefinition* field);
// In use, so that a formula knows its type and its own operands. E_INVALIDARG when it depends on the total.
FieldReference operandFor(RDSummaryFieldDefinitionBase& total, const Argument& field);
// The change compiles formulas that named the summary as it was, and so may delete it.
template <class Value>
void changeSummary(RDSummaryFieldDefinitionBase& total, Value SummarySettings::*member,
                   std::type_identity_t<Value> value, ReportChange told) {
    RDReportDocument& document = *changeableReportOf(total).document();
    dropPages(document);
    SummarySettings settings = total.settings();
    settings.*member = value;
    total.change(settings);
    announce(document, told);
}

template <ReportChange told>
struct SummaryBaseMembers : FieldMembers {
    static WORD SummaryOperationParameter(RDSummaryFieldDefinitionBase& total) {
        return total.operationParameter();
    }
    static void SummaryOperationParameter(RDSummaryFieldDefinitionBase& total, LONG number) {
        changeSummary(total, &SummarySettings::operationParameter, static_cast<WORD>(number), told);
    }

    static DWORD HierarchicalSummaryType(RDSummaryFieldDefinitionBase& total) {
        return total.hierarchicalSummaryType();
    }
    // Numbers that mean nothing yet are kept, too. Files hold 16 bits of them.
    static void HierarchicalSummaryType(RDSummaryFieldDefinitionBase& total, LONG type) {
        changeSummary(total, &SummarySettings::hierarchicalType, static_cast<WORD>(type),
                      ReportChange::areas);
    }
};

}  // namespace varnock
