// Generates the titles of charts from their fields.
#include "charts/adapter/chart_interface.h"
#include "charts/model/chart_style.h"
#include "foundation/text/message_texts.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

namespace titleText {
constexpr LONG grandTotals = 16779;
constexpr LONG subtotals = 16780;
constexpr LONG records = 16785;
constexpr LONG twoGroups = 17235;
constexpr LONG valuesByGroups = 17236;
constexpr LONG olap = 17543;
constexpr LONG bubbleSize = 17544;
constexpr LONG forGroup = 17545;
constexpr LONG stock = 17546;
constexpr LONG bubble = 17547;
constexpr LONG scatter = 17548;
}  // namespace titleText

// The generated titles. An empty optional keeps the previous title.
struct DefaultTitles {
    std::optional<CString> title = CString();
    std::optional<CString> groups = CString();
    std::optional<CString> series = CString();
    CString data;
    CString footnote;
};

CString titleOfBoth(LONG message, const CString& first, const CString& second) {
    if (first.empty() || second.empty()) return first + second;
    CString text;
    loadFormattedMessage(text, message, first, second);
    return text;
}

CString titleOfField(const RDFieldDefinition* field, bool isBare) {
    return field ? field->getHeadingName(isBare) : CString();
}

// Returns the titles of a chart that shows one value by one or two groups. In three dimensions, the second
// group has its own axis.
DefaultTitles titlesOfGroups(ChartType type, const CString& value, const RDFieldDefinition* first,
                             const RDFieldDefinition* second) {
    const CString outer = titleOfField(first, true);
    const CString both =
        second ? titleOfBoth(titleText::twoGroups, outer, titleOfField(second, true)) : outer;
    return {.title = titleOfBoth(titleText::valuesByGroups, value, both),
            .groups = type.is3D() ? outer : both,
            .series = type.is3D() ? titleOfField(second, true) : CString(),
            .data = value,
            .footnote = {}};
}

DefaultTitles titlesOfCrossTab(ChartType type, const RDCrossTabValueGridDefinition& values) {
    const CString value = titleOfField(values.getSummaryField(), false);
    const RDCrossTabObject* crossTab = values.gridObject();
    if (!crossTab || crossTab->getRowCount() + crossTab->getColumnCount() == 0) {
        return {.title = std::nullopt,
                .groups = std::nullopt,
                .series = type.is3D() ? std::nullopt : std::optional(CString()),
                .data = value,
                .footnote = {}};
    }
    const auto fieldOf = [&](GridAxis axis, WORD index) -> const RDFieldDefinition* {
        const RDCrossTabGroup* group = crossTab->getCrossTabGroup(axis, index);
        return group ? group->groupOptions().conditionField() : nullptr;
    };
    using enum ValueGridLayout;
    const ValueGridLayout layout = values.shownLayout();
    if (layout < rows || layout > columnsByRows) return titlesOfGroups(type, value, nullptr, nullptr);
    const GridAxis axis = layout == rows || layout == rowsByColumns ? GridAxis::rows : GridAxis::columns;
    const RDFieldDefinition* second =
        layout == rows || layout == columns ? fieldOf(axis, 1) : fieldOf(otherAxis(axis), 0);
    return titlesOfGroups(type, value, fieldOf(axis, 0), values.getSecondConditionFlag() ? second : nullptr);
}

DefaultTitles titlesOfDetails(ChartType type, const RDDetailValueGridDefinition& values) {
    DefaultTitles titles;
    if (values.summariesAsCategories) {
        titles.title = messageText(values.groupLevel() == 0 ? titleText::grandTotals : titleText::subtotals);
        return titles;
    }
    const auto summary = [&](WORD index) {
        return titleOfField(values.getSummaryField(index), !values.summarizesValues(index));
    };
    const bool hasOneValue = values.getSummaryFieldCount() == 1;
    if (hasOneValue && values.isForEachRecord()) {
        titles.data = titleOfField(values.getSummaryField(0), true);
        titles.groups = messageText(titleText::records);
        titles.title = titleOfBoth(titleText::valuesByGroups, titles.data, *titles.groups);
    } else if (hasOneValue) {
        titles = titlesOfGroups(type, summary(0), values.getConditionField(0), values.getConditionField(1));
        if (!values.summarizesValues(0)) titles.title = summary(0);
    }

    // Chooses other titles for scatter, bubble and stock charts, where several values make one point.
    using enum ChartFamily;
    if (type.family != scatter && type.family != bubble && type.family != stock) return titles;
    titles.title = messageText(type.family == scatter  ? titleText::scatter
                               : type.family == bubble ? titleText::bubble
                                                       : titleText::stock);
    titles.data.clear();
    if (type.family == stock) return titles;
    if (hasOneValue || !values.isForEachRecord()) titles.groups = summary(0);
    if (values.isForEachRecord()) return titles;
    titles.data = summary(1);
    if (type.family == bubble && values.getSummaryFieldCount() >= 3)
        titles.footnote = messageText(titleText::bubbleSize) + summary(2);
    return titles;
}

DefaultTitles defaultTitlesOf(ChartType type, const RDValueGridDefinitionBase& values) {
    if (const auto* details = objectCast<const RDDetailValueGridDefinition>(&values))
        return titlesOfDetails(type, *details);
    if (const auto* cells = objectCast<const RDCrossTabValueGridDefinition>(&values))
        return titlesOfCrossTab(type, *cells);
    if (const auto* groups = objectCast<const RDStandardValueGridDefinition>(&values)) {
        return titlesOfGroups(type, titleOfField(groups->getSummaryField(0), false),
                              groups->getConditionField(0), groups->getConditionField(1));
    }
    DefaultTitles titles;
    titles.title = messageText(titleText::olap);
    return titles;
}

}  // namespace

const RDFieldDefinition* fieldNamedInSubtitle(const RDValueGridDefinitionBase& values) {
    const RDGroupAreaPair* group =
        values.groupLevel() > 0 ? values.report().getGroupAreaPair(values.groupLevel() - 1) : nullptr;
    if (!group || group->groupOptions().sortDirection() == QVSortDirection::specifiedOrder) return nullptr;
    const RDFieldDefinition* field = group->groupOptions().conditionField();
    return field && field->valueType() == ValueType::string ? field : nullptr;
}

CString subtitleForGroup(const CString& name) {
    return messageText(titleText::forGroup) + name;
}

void RDChartStyle::follow(const RDValueGridDefinitionBase& values) {
    if (isBeingRead_ || !values.isComplete()) return;
    const auto refresh = [this](ChartTitle which, const std::optional<CString>& text) {
        CString& made = madeTitles_[static_cast<std::size_t>(which)];
        if (!text || *text == made) return;
        made = *text;
        if (title(which).isByDefault) title(which).text = made;
    };
    const DefaultTitles titles = defaultTitlesOf(type, values);
    const RDFieldDefinition* groupField = fieldNamedInSubtitle(values);
    const bool hasAnyAxes = type.hasAxes() || type.is3D();
    refresh(ChartTitle::title, titles.title);
    refresh(ChartTitle::subtitle,
            groupField ? subtitleForGroup(CString(u" ") + titleOfField(groupField, true)) : CString());
    refresh(ChartTitle::footnote, titles.footnote);
    refresh(ChartTitle::groups, titles.groups);
    refresh(ChartTitle::data, hasAnyAxes ? titles.data : CString());
    refresh(ChartTitle::series, titles.series);

    if (std::exchange(isSingleSeries_, values.isSingleSeries()) == isSingleSeries_) return;
    if (DSChartInterface* adapter = adapterOnOwnGraph()) adapter->setDataOrientation(isSingleSeries_);
}

void RDChartStyle::endReading(const RDValueGridDefinitionBase& values) {
    if (!std::exchange(isBeingRead_, false)) return;
    isSingleSeries_ = values.isSingleSeries();
    const auto stored = titles_;
    follow(values);
    titles_ = stored;
}

void RDChartStyle::setTitleByDefault(ChartTitle which, bool on) {
    title(which).isByDefault = on;
    if (on) title(which).text = madeTitles_[static_cast<std::size_t>(which)];
}

}  // namespace varnock
