#include "automation/fields/summary_request.h"

#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/summary_field.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr TextView needsNumbersAdvice =
    u"This summary needs numbers, and the field has none. A formula can convert a text with ToNumber.";

}  // namespace

bool isValidSummaryFieldCombination(host::QVSummaryType type, const RDFieldDefinition& field) {
    if (type != host::qvSTDPercentage)
        return isNumericType(field.valueType()) || !needsNumbers(static_cast<QVSummaryType>(type));
    const auto* const summary = objectCast<RDSummaryFieldDefinition>(&field);
    return summary && !percentageFunction(summary->operation()).empty();
}

void requireNumbersInSecondField(const RDFieldDefinition& field) {
    require(isNumericType(field.valueType()), refusal::invalidSummaryType, needsNumbersAdvice);
}

RDSummaryFieldDefinition& findOrCreateSummary(RDAreaPair& place, const Argument& given,
                                              host::QVSummaryType type, const Argument& secondFieldOrFactor) {
    RDReportDefinition& report = *place.reportDefinition();
    requireMember(type, refusal::invalidSummaryType);
    const bool isPercentage = type == host::qvSTDPercentage;
    SummarySettings settings{.areaPair = &place, .isPercentage = isPercentage};
    if (!isPercentage) settings.operation = static_cast<QVSummaryType>(type);

    if (isPercentage) {
        constexpr TextView wantsOuterGroup =
            u"A percentage needs the number of an outer group as its last argument, or 0 for the report. The "
            u"report's own header and footer can't have percentages.";
        require(secondFieldOrFactor.isGiven(), E_INVALIDARG, wantsOuterGroup);
        // Negative levels mean the whole report.
        const LONG whole = std::max(secondFieldOrFactor.as<LONG>(E_INVALIDARG), 0);
        require(whole < place.getLevel(), E_INVALIDARG, wantsOuterGroup);
        if (whole > 0) settings.whole = report.getAreaPairForLevel(whole);
    } else if (takesParameter(settings.operation)) {
        require(secondFieldOrFactor.isGiven(), E_INVALIDARG,
                u"This summary needs its N or its percentile as the last argument.");
        settings.operationParameter =
            narrowed<WORD>(narrowed<std::int16_t>(secondFieldOrFactor.as<LONG>(E_INVALIDARG)));
    }
    require(secondFieldOrFactor.isGiven() || !takesSecondField(settings.operation), E_INVALIDARG,
            u"This summary needs a second field as the last argument, such as the weights of an average.");
    const FieldReference second =
        takesSecondField(settings.operation) ? requireField(report, secondFieldOrFactor) : FieldReference();
    require(!second || second->getKind() != FieldKind::summary);
    if (second) requireNumbersInSecondField(*second.get());
    settings.secondField = second.get();

    const FieldReference field = requireField(report, given);
    require(
        isValidSummaryFieldCombination(type, *field.get()), refusal::invalidSummaryType,
        isPercentage
            ? u"A percentage needs another summary as its field, such as Sum({table.column}, {table.group})."
            : needsNumbersAdvice);
    require(settings.operation == QVSummaryType::count || !isBlobOrGraphicType(field->valueType()),
            refusal::invalidValueType, u"Blobs can only be counted.");
    const auto* const part = objectCast<RDSummaryFieldDefinition>(field.get());
    require(isPercentage == (part != nullptr));
    settings.field = part ? part->getSummarizedField() : field.get();
    if (part) settings.operation = part->operation();

    RDFieldDefinition* summary = nullptr;
    check(report.getFieldManager()->getOrCreateSummaryField(settings, summary));
    return static_cast<RDSummaryFieldDefinition&>(*summary);
}

SummarySettings summaryOfRecords(RDFieldDefinition& field) {
    if (const auto* summary = objectCast<RDSummaryFieldDefinition>(&field)) {
        require(!summary->isAnyPercentage(), refusal::invalidFieldName,
                u"For percentages, add the summary itself and set its SummaryType to qvSTDPercentage.");
        return {.field = summary->getSummarizedField(),
                .operation = summary->operation(),
                .secondField = summary->getSecondaryField(),
                .operationParameter = summary->operationParameter()};
    }
    return {.field = &field,
            .operation = isNumericType(field.valueType()) ? QVSummaryType::sum : QVSummaryType::count};
}

}  // namespace varnock
