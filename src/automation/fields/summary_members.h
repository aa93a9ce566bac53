// The members that summaries and running totals share.
#pragma once

#include "automation/fields/field_proxy.h"
#include "fields/definitions/summary_field.h"

namespace varnock {

inline constexpr Outcome unsuitableSummaryType = Outcome::message(31442);

// Whether the total can have this type for the field. Without a field, any type is allowed.
bool suitsSummarizedField(host::QVSummaryType type, const RDFieldDefinition* field);
// Returns the field that the argument names. The result's claim (`FieldClaim::use`) compiles a formula, so
// that its type and operands are known. Refuses a field that depends on the total, with E_INVALIDARG.
FieldReference operandFor(RDSummaryFieldDefinitionBase& total, const Argument& field);
// Changes one setting of the summary. Formulas that name the summary by its old settings, such as
// Sum({Orders.Price}), then use another summary. If nothing else uses the changed one, it is deleted.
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
    // Accepts numbers that aren't in the enumeration, too. Keeps only 16 bits, as files do.
    static void HierarchicalSummaryType(RDSummaryFieldDefinitionBase& total, LONG type) {
        changeSummary(total, &SummarySettings::hierarchicalType, static_cast<WORD>(type),
                      ReportChange::areas);
    }
};

}  // namespace varnock
