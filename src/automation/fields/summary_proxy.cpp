// Summaries, as hosts see them. For hosts, a percentage is the quotient of two summaries.
#include "automation/fields/summary_fields_faces.h"
#include "automation/fields/summary_members.h"
#include "automation/fields/summary_request.h"
#include "automation/frame/explained_refusal.h"
#include "fields/formats/field_format.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/field_object.h"
#include "platform/locale/compare_strings.h"

namespace varnock {

bool suitsSummarizedField(host::QVSummaryType type, const RDFieldDefinition* field) {
    if (!field) return true;
    if (isMemoType(field->valueType()) || isBlobOrGraphicType(field->valueType()))
        return type == host::qvSTCount;
    return isNumericType(field->valueType()) ||
           (type != host::qvSTDPercentage && !needsNumbers(static_cast<QVSummaryType>(type)));
}

FieldReference operandFor(RDSummaryFieldDefinitionBase& total, const Argument& given) {
    const FieldReference named = requireField(changeableReportOf(total), given);
    require(named.get() != &total);
    const FieldReference living(&total, FieldClaim::observe);
    FieldReference field(named.get());
    require(living && field, E_POINTER);
    require(!field->dependsOnAnyOf({&total}));
    return field;
}

namespace {

constexpr DWORD percentageOfRows = 1;

// Returns null for the grand total, then the group fields of the cross-tab or chart. `percentageOfLevel` is
// an index in this list.
std::vector<RDFieldDefinition*> groupFieldsAround(const RDSummaryFieldDefinition& summary) {
    std::vector<RDFieldDefinition*> fields{nullptr};
    if (const ReportValueGrid* values = summary.valueGrid()) {
        for (LONG i = 0; i < values->groupCount(); ++i) fields.push_back(values->groupField(i));
    } else if (const ReportGrid* grid = summary.crossTab()) {
        const bool ofRows = summary.crossTabPercentageKind() == percentageOfRows;
        for (LONG i = 0; i < (ofRows ? grid->rowGroupCount() : grid->columnGroupCount()); ++i)
            fields.push_back(ofRows ? grid->rowGroupField(i) : grid->columnGroupField(i));
    }
    return fields;
}

// The proxy of a summary. For a percentage, owns the two summaries that represent it, which aren't fields of
// the report.
class SummaryState : public RDFieldDefinitionProxy {
public:
    using RDFieldDefinitionProxy::RDFieldDefinitionProxy;

    RDSummaryFieldDefinition& summary() const {
        return static_cast<RDSummaryFieldDefinition&>(existing(subject()));
    }

    RDFieldDefinition& part() { return helper(part_, summary().areaPair()); }
    bool isPart(const Argument& field) const {
        return part_ && getModelObjectFromUnknown(field.find<IUnknown*>().value_or(nullptr)) == part_.get();
    }
    // Returns what counts as 100% for a percentage: the summary of an outer group or of the whole report. In
    // a cross-tab or chart, returns the field of that group instead, or null for the grand total.
    RDFieldDefinition* whole() {
        const WORD level = summary().percentageOfLevel();
        if (summary().areaPair()) return &helper(whole_, reportOf(summary()).getAreaPairForLevel(level));
        const std::vector<RDFieldDefinition*> groups = groupFieldsAround(summary());
        return level < groups.size() ? groups[level] : nullptr;
    }
    void dropHelpers() noexcept {
        part_.reset();
        whole_.reset();
    }

private:
    RDFieldDefinition& helper(std::unique_ptr<RDSummaryFieldDefinition>& kept, ReportAreaPair* place) const {
        const SummarySettings all = summary().settings();
        auto fresh = std::make_unique<RDSummaryFieldDefinition>(summary().owner(),
                                                                SummarySettings{.areaPair = place,
                                                                                .grid = all.grid,
                                                                                .valueGrid = all.valueGrid,
                                                                                .field = all.field,
                                                                                .operation = all.operation});
        if (!kept || !kept->isEqual(*fresh)) kept = std::move(fresh);
        return *kept;
    }
    void onModelObjectEnding() noexcept override { dropHelpers(); }

    std::unique_ptr<RDSummaryFieldDefinition> part_;
    std::unique_ptr<RDSummaryFieldDefinition> whole_;
};

// Adds a percent sign to the summary's values in its field object and in cross-tabs or, without `on`,
// restores the default format.
void formatPercentage(const RDSummaryFieldDefinition& summary, bool on) {
    const RDReportDefinition& report = reportOf(summary);
    if (RDFieldObject* shown = report.findFieldObject(summary))
        applyPercentageFormat(shown->fieldFormatToChange(), on);
    for (RDGridObject* grid : report.grids().crossTabs()) {
        for (LONG i = 0; i < grid->getSummaryFieldCount(); ++i) {
            if (grid->getSummaryField(i) == &summary) grid->resetSummaryCellFormats(i, on);
        }
    }
}

struct SummaryMembers : SummaryBaseMembers<ReportChange::areas> {
    static bool ForCrossTab(RDSummaryFieldDefinition& summary) { return summary.crossTab() != nullptr; }
    static RDArea* HeaderArea(RDSummaryFieldDefinition& summary) { return areaOf(summary, true); }
    static RDArea* FooterArea(RDSummaryFieldDefinition& summary) { return areaOf(summary, false); }

    static host::QVSummaryType SummaryType(RDSummaryFieldDefinition& summary) {
        return summary.isAnyPercentage() ? host::qvSTDPercentage
                                         : static_cast<host::QVSummaryType>(summary.operation());
    }
    static void SummaryType(SummaryState& proxy, host::QVSummaryType type) {
        RDSummaryFieldDefinition& summary = proxy.summary();
        RDReportDocument& document = *changeableReportOf(summary).document();
        requireMember(type, refusal::invalidSummaryType);
        if (type == SummaryType(summary)) return summary.keepOperation();
        require(suitsSummarizedField(type, summary.getSummarizedField()), unsuitableSummaryType);
        dropPages(document);
        proxy.dropHelpers();
        const bool wasPercentage = summary.isAnyPercentage();
        const bool isPercentage = type == host::qvSTDPercentage;
        SummarySettings settings = summary.settings();
        settings.whole = nullptr;
        settings.percentageOfLevel = 0;
        settings.gridPercentageKind = isPercentage && summary.crossTab() ? percentageOfRows : 0;
        settings.isPercentage = isPercentage && !summary.crossTab();
        if (!isPercentage) settings.operation = static_cast<QVSummaryType>(type);
        const FieldReference living(&summary, FieldClaim::hold);
        summary.change(settings);
        if (isPercentage || wasPercentage) formatPercentage(summary, isPercentage);
        announce(document, ReportChange::areas);
    }

    static RDFieldDefinition* SummarizedField(SummaryState& proxy) {
        return proxy.summary().isAnyPercentage() ? &proxy.part() : proxy.summary().getSummarizedField();
    }
    static void SetSummarizedField(SummaryState& proxy, Argument given) {
        RDSummaryFieldDefinition& summary = proxy.summary();
        RDReportDocument& document = *changeableReportOf(summary).document();
        if (proxy.isPart(given)) return;
        SummarySettings settings = summary.settings();
        FieldReference operand;
        if (summary.isAnyPercentage()) {
            const SummarySettings part = summaryNamed(summary, given);
            settings.operation = part.operation;
            operand.set(&existing(part.field, E_INVALIDARG));
        } else {
            operand.set(plainOperand(summary, given).get());
        }
        settings.field = operand.get();
        dropPages(document);
        summary.change(settings);
        announce(document, ReportChange::areas);
    }

    static RDFieldDefinition* SecondarySummarizedField(SummaryState& proxy) {
        return proxy.summary().isAnyPercentage() ? proxy.whole() : proxy.summary().getSecondaryField();
    }
    // Null removes the second field. For a percentage, it selects the share of the grand total.
    static void SetSecondarySummarizedField(RDSummaryFieldDefinition& summary, Argument given) {
        changeableReportOf(summary);
        const bool isNone = !given.isGiven() || given.value().vt == VT_NULL;
        if (summary.isAnyPercentage() && summary.areaPair()) {
            ReportAreaPair* whole =
                isNone ? nullptr : &existing(summaryNamed(summary, given).areaPair, E_INVALIDARG);
            if (whole && whole->groupLevel() <= 0) whole = nullptr;
            require(!whole || whole->groupLevel() <= summary.areaPair()->groupLevel(), E_INVALIDARG,
                    u"A percentage must be of an outer group or of the report.");
            changeSummary(summary, &SummarySettings::whole, whole, ReportChange::areas);
        } else if (summary.isAnyPercentage()) {
            changeSummary(summary, &SummarySettings::percentageOfLevel,
                          isNone ? 0 : levelOfWhole(summary, given), ReportChange::areas);
        } else {
            const FieldReference field = isNone ? FieldReference() : plainOperand(summary, given);
            if (field) requireNumbersInSecondField(*field.get());
            changeSummary(summary, &SummarySettings::secondField, field.get(), ReportChange::areas);
        }
    }

private:
    static RDArea* areaOf(const RDSummaryFieldDefinition& summary, bool header) {
        return summary.areaPair() ? &static_cast<RDAreaPair*>(summary.areaPair())->area(header) : nullptr;
    }
    static FieldReference plainOperand(RDSummaryFieldDefinition& summary, const Argument& given) {
        FieldReference field = operandFor(summary, given);
        require(field->getKind() != FieldKind::summary);
        return field;
    }
    static SummarySettings summaryNamed(const RDSummaryFieldDefinition& summary, const Argument& given) {
        const FieldReference field = requireField(reportOf(summary), given);
        return existing(objectCast<RDSummaryFieldDefinition>(field.get()), E_INVALIDARG).settings();
    }
    // Returns the number of the group with this field. Any other field stands for the grand total.
    static WORD levelOfWhole(const RDSummaryFieldDefinition& summary, const Argument& given) {
        const FieldReference field = requireField(reportOf(summary), given);
        require(field->getKind() != FieldKind::summary);
        const std::vector<RDFieldDefinition*> groups = groupFieldsAround(summary);
        const auto found = std::ranges::find_if(groups, [&](const RDFieldDefinition* group) {
            return group && compareStringLocale(ignoreCase, group->getFormulaForm(),
                                                field->getFormulaForm()) == stringsAreEqual;
        });
        return found == groups.end() ? 0 : static_cast<WORD>(found - groups.begin());
    }
};

using RDSummaryFieldDefinitionProxy =
    Proxy<RDSummaryFieldDefinition, ISummaryFieldDefinitionFace, SummaryMembers, SummaryState>;
const ProxyRegistration<RDSummaryFieldDefinition, RDSummaryFieldDefinitionProxy> summaryRegistration;

}  // namespace

}  // namespace varnock
