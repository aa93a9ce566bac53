// The fields by which a chart groups its values: its own, those of the report's groups, or a cross-tab's.
#include "automation/charts/chart_changes.h"
#include "automation/charts/chart_collections.h"
#include "automation/charts/charts_faces.h"
#include "automation/frame/explained_refusal.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "platform/locale/compare_strings.h"

namespace varnock {

namespace {

using ConditionFields = std::vector<RDFieldDefinition*>;

constexpr std::size_t maxConditionFields = 2;

// Returns at most `count` of the cross-tab's fields that the layout uses as condition fields.
ConditionFields conditionsInCrossTab(const RDCrossTabObject* crossTab, ValueGridLayout layout,
                                     std::size_t count) {
    using enum ValueGridLayout;
    ConditionFields fields;
    if (!crossTab || layout == none) return fields;
    const GridAxis first = layout == rows || layout == rowsByColumns ? GridAxis::rows : GridAxis::columns;
    const GridAxis second = layout == rows || layout == columnsByRows ? GridAxis::rows : GridAxis::columns;
    for (const RDCrossTabGroup* group : {crossTab->getCrossTabGroup(first, 0),
                                         crossTab->getCrossTabGroup(second, first == second ? 1 : 0)}) {
        if (!group || fields.size() == count) break;
        fields.push_back(group->groupOptions().conditionField());
    }
    return fields;
}

ConditionFields conditionFieldsOf(const RDChartObject& chart) {
    constexpr Outcome invalidDataType = Outcome::message(30480);
    if (const auto* grid = objectCast<RDCrossTabValueGridDefinition>(&valuesOf(chart)))
        return conditionsInCrossTab(grid->gridObject(), grid->getLayout(),
                                    grid->getSecondConditionFlag() ? 2 : 1);
    const auto& values =
        existing(objectCast<RDStandardValueGridDefinition>(&valuesOf(chart)), invalidDataType);
    ConditionFields fields;
    for (WORD i = 0; i < values.chosenConditionCount(); ++i) fields.push_back(values.getConditionField(i));
    return fields;
}

// Returns the layout that shows exactly these groups. Refuses groups that no layout shows, such as an inner
// group without the one around it.
ValueGridLayout layoutWithConditions(const RDCrossTabObject* crossTab, const ConditionFields& wanted) {
    using enum ValueGridLayout;
    constexpr Outcome invalidCrossTabField = Outcome::message(30450);
    for (const ValueGridLayout layout : {none, rows, columns, rowsByColumns, columnsByRows}) {
        if (conditionsInCrossTab(crossTab, layout, wanted.size()) == wanted) return layout;
    }
    refuse(invalidCrossTabField);
}

void chooseCrossTabConditions(RDChartObject& chart, RDCrossTabValueGridDefinition& values,
                              const ConditionFields& wanted) {
    const ValueGridLayout layout = layoutWithConditions(values.gridObject(), wanted);
    const auto change = [&] {
        values.storedLayout = layout;
        values.subdivide = wanted.size() > 1;
    };
    if (changeChartValues(chart, change)) announceChart(chart);
}

// Returns the report's group by this field. Accepts only the next group inside those that the chart shows
// already, because a file stores only how many groups a chart shows.
const RDGroupOptions& reportGroupOn(const RDFieldDefinition& field,
                                    const RDStandardValueGridDefinition& values) {
    const RDGroupAreaPair* const next =
        values.report().getGroupAreaPair(values.groupLevel() + values.chosenConditionCount());
    require(next && next->groupField() == &field, refusal::invalidFieldName,
            u"A chart of groups uses the report's groups inside the chart's section, the outermost first.");
    return next->groupOptions();
}

RDGroupOptions ownGroupOn(RDFieldDefinition& field) {
    require(field.getKind() != FieldKind::groupName && field.getKind() != FieldKind::parameter &&
                !isMemoType(field.valueType()) && !isBlobOrGraphicType(field.valueType()),
            refusal::invalidFieldName);
    return {&field, 0, QVSortDirection::ascending};
}

// Finds a condition by its position, its object, or its name in formulas.
std::size_t placeOfCondition(const RDChartObject& chart, const ConditionFields& fields,
                             const Argument& given) {
    if (const std::optional<LONG> position = given.find<LONG>()) return placeOf(*position, fields.size());
    const std::optional<TextView> text = given.find<TextView>();
    const CString name = text ? CString(*text)
                              : existing(modelObjectOf<RDFieldDefinition>(given.as<IUnknown*>(E_INVALIDARG),
                                                                          chart.getDocument()),
                                         E_INVALIDARG)
                                    .getFormulaForm();
    const auto found = std::ranges::find_if(fields, [&](const RDFieldDefinition* field) {
        return field && compareStringLocale(0, field->getFormulaForm(), name) == stringsAreEqual;
    });
    require(found != fields.end());
    return static_cast<std::size_t>(found - fields.begin());
}

using OfConditionsChart = OfModel<RDChartObject>;

struct ChartConditionsMembers : CollectionMembers {
    static RDChartObject& Parent(RDChartObject& chart) { return chart; }
    // Returns 0 once the chart is deleted.
    static std::size_t Count(OfConditionsChart* parent) {
        return parent->subject() ? conditionFieldsOf(*parent->subject()).size() : 0;
    }
    static RDFieldDefinition* Item(RDChartObject& chart, LONG position) {
        const ConditionFields fields = conditionFieldsOf(chart);
        return fields[placeOf(position, fields.size())];
    }

    static void Add(OfConditionsChart& parent, Argument given) {
        RDReportDefinition& report = changeableReportOf(*parent.subject());
        require(Count(&parent) < maxConditionFields, E_INVALIDARG,
                u"A chart groups by two fields at most: delete one first.");
        const FieldReference field = requireField(report, given);
        RDChartObject& chart = existing(parent.subject());
        if (auto* grid = objectCast<RDCrossTabValueGridDefinition>(&valuesOf(chart))) {
            ConditionFields wanted = conditionFieldsOf(chart);
            wanted.push_back(field.get());
            return chooseCrossTabConditions(chart, *grid, wanted);
        }
        auto& values = static_cast<RDStandardValueGridDefinition&>(valuesOf(chart));
        const auto add = [&](const RDGroupOptions& options) {
            if (changeChartValues(chart, [&] { values.addGroupOptions(options); })) announceChart(chart);
        };
        if (chart.isRecordLevel())
            add(ownGroupOn(*field.get()));
        else
            add(reportGroupOn(*field.get(), values));
    }

    static void Delete(RDChartObject& chart, Argument given) {
        changeableReportOf(chart);
        ConditionFields fields = conditionFieldsOf(chart);
        const std::size_t index = placeOfCondition(chart, fields, given);
        if (auto* grid = objectCast<RDCrossTabValueGridDefinition>(&valuesOf(chart))) {
            fields.erase(fields.begin() + static_cast<std::ptrdiff_t>(index));
            return chooseCrossTabConditions(chart, *grid, fields);
        }
        require(chart.isRecordLevel() || index + 1 == fields.size(), refusal::invalidFieldName,
                u"A chart of groups needs the outermost groups: delete the last one first.");
        auto& values = static_cast<RDStandardValueGridDefinition&>(valuesOf(chart));
        if (changeChartValues(chart, [&] { values.removeGroupOptions(static_cast<WORD>(index)); }))
            announceChart(chart);
    }
};
using CMFieldDefinitions = Collection<OfConditionsChart, IFieldDefinitionsFace, ChartConditionsMembers>;

}  // namespace

CountedPtr<CZCollection> createChartConditions(RDChartObject& chart) {
    conditionFieldsOf(chart);
    return makeObject<CMFieldDefinitions>(chart);
}

}  // namespace varnock
