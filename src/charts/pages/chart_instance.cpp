#include "charts/pages/chart_instance.h"

#include <algorithm>

#include "charts/engine/engine_types.h"
#include "charts/model/chart_object.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/number_text.h"
#include "model/areas/area_pair.h"
#include "model/document/report_document.h"
#include "model/grids/grid_limits.h"
#include "model/report/report_definition.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(DSChartInstance, DSObjectInstance)

namespace {

constexpr RecordKind chartInstanceRecord{.tag = 76, .version = 0x0701, .width = LengthWidth::four};
constexpr RecordKind chartInstanceEnd{.tag = 77, .version = 0x0701, .width = LengthWidth::none};

}  // namespace

RDChartObject& DSChartInstance::chart() const {
    return static_cast<RDChartObject&>(*key().object);
}

// --- The style

RDChartStyle* DSChartInstance::getStyle() {
    if (!ownStyle_) return chart().getStyle();
    if (const RDValueGridDefinitionBase* values = chart().getValueGridDefinition())
        ownStyle_->follow(*values);
    return ownStyle_.get();
}

void DSChartInstance::setChartStyle(RDChartStyle& style) {
    const RDValueGridDefinitionBase* values = chart().getValueGridDefinition();
    if (values && values->groupLevel() == 0) return chart().chartDefinition()->setStyle(style);
    ownStyle_ = &style;
}

void DSChartInstance::applyStyle(const CZObject& style) {
    const auto* source = objectCast<const RDChartStyle>(&style);
    if (ownStyle_ && source) ownStyle_->copySettingsFrom(*source);
}

CString DSChartInstance::getSubtitle() {
    const RDValueGridDefinitionBase* values = chart().getValueGridDefinition();
    if (!values) return {};
    const ChartTitleText& subtitle = getStyle()->title(ChartTitle::subtitle);
    const std::size_t level = values->groupLevel();
    if (level == 0 || !(subtitle.isByDefault || getStyle()->hasMadeTitle(ChartTitle::subtitle)))
        return subtitle.text;
    const std::vector<CString>& names = key().strings;
    // Doesn't name groups that may combine several others, such as "Others", because `names` has only the
    // value of their first record.
    const bool namesGroup =
        fieldNamedInSubtitle(*values) && level <= names.size() && !names[level - 1].empty() &&
        !values->report().getGroupAreaPair(values->groupLevel() - 1)->groupOptions().hasSpecialGroupOrder();
    if (!namesGroup) return {};
    return subtitleForGroup(groupName().empty() ? names[level - 1] : groupName());
}

SIZE DSChartInstance::getObjectSize() {
    return chart().getSize();
}

bool DSChartInstance::isSplitStyle() {
    const RDChartStyle* style = getStyle();
    return style && style->sliceDetachment != SliceDetachment::none && style->type.isSinglePie();
}

// --- The values

DSGridValueBase* DSChartInstance::getValueGrid() {
    return static_cast<DSGridValueBase*>(valueGrid());
}

ChartDataRange DSChartInstance::getRange() {
    const ChartType type = getStyle()->type;
    if (range_ && type.isBarOrLine()) return *range_;
    const DSGridValueBase* grid = getValueGrid();
    if (!grid) return {};
    ChartDataRange range{0, 0, grid->getRowCount() - 1, grid->getColumnCount() - 1};
    // If there are several series, a single pie shows only the first group, with a slice for each series.
    if (type.isSinglePie() && !chart().getValueGridDefinition()->isSingleSeries())
        range.lastColumn = std::min(range.lastColumn, 0);
    return range;
}

ErrorNumber DSChartInstance::checkRange() {
    constexpr LONG maxSolids = 100000;
    if (!getStyle()) return errors::none;
    const ChartType type = getStyle()->type;
    const ChartDataRange range = getRange();
    const std::int64_t rows = range.lastRow - range.firstRow + 1;
    // With a numeric axis, a column of the grid needs two groups of the graph, one for x and one for y.
    const int groupsOfColumn = type.family == ChartFamily::numericAxis ? 2 : 1;
    const std::int64_t groups = std::int64_t{range.lastColumn - range.firstColumn + 1} * groupsOfColumn;
    if (std::max(rows, groups) > chart::maximumCount)
        return tooManyGridLines(chart::maximumCount / groupsOfColumn);
    const LONG most = type.is3D() ? maxSolids : chart::maximumCells;
    if (rows * groups <= most) return errors::none;
    CString limit;
    formatLong(limit, most);
    return setError(
        tooManyLines, errors::none,
        u"The chart would have more than " + limit +
            (type.is3D() ? u" values in three dimensions. A flat one can have more." : u" values."));
}

bool DSChartInstance::setRange(const ChartDataRange& wanted) {
    const DSGridValueBase* grid = getValueGrid();
    if (!grid) return false;
    ChartDataRange range = wanted;
    range.firstRow = std::max(range.firstRow, 0);
    if (range.firstColumn < 0) range.lastColumn -= std::exchange(range.firstColumn, 0);
    range.lastRow = std::min(range.lastRow, grid->getRowCount() - 1);
    if (const LONG excess = range.lastColumn - (grid->getColumnCount() - 1); excess > 0) {
        range.firstColumn = std::max(range.firstColumn - excess, 0);
        range.lastColumn -= excess;
    }
    range_ = range;
    return true;
}

bool DSChartInstance::checkCell(ChartCell& cell) {
    const DSGridValueBase* grid = getValueGrid();
    if (!grid || !chart().hasValueGridKind(ValueGridKind::group)) return false;
    // With one group field, each column of the value grid is a group, and the rows are its summaries. The row
    // then doesn't matter, because all summaries in a column belong to the same group.
    const WORD conditions = chart().getValueGridDefinition()->getConditionCount();
    if (conditions == 0) return false;
    if (conditions == 1) cell.row = -1;
    return cell.column >= 0 && cell.column < grid->getColumnCount() && cell.row < grid->getRowCount();
}

// --- Records

void DSChartInstance::ownFields(RecordFields& record, bool& hasOwnStyle) {
    // Skips what older files contain about single elements of the chart: eight words, and two lists.
    for (int word = 0; word < 8; ++word) record.spare16();
    for (int list = 0; list < 2; ++list) {
        WORD count = 0;
        for (record.int16(count); count > 0 && !record.error(); --count) {
            for (int word = 0; word < 3; ++word) record.spare16();
            record.spare32();
        }
    }
    bool hasRange = range_.has_value();
    record.int16(hasOwnStyle);
    record.whileBytesRemain();
    record.spare16();
    record.int16(hasRange);
    if (!hasRange) return;
    ChartDataRange range = range_.value_or(ChartDataRange());
    for (LONG* limit : {&range.firstRow, &range.firstColumn, &range.lastRow, &range.lastColumn})
        record.int16(*limit);
    range_ = range;
}

void DSChartInstance::fields(RecordFields& record) {
    bool hasOwnStyle = hasOwnState();
    record.record(chartInstanceRecord, [&](RecordFields& inner) { ownFields(inner, hasOwnStyle); });
    if (hasOwnStyle && record.loading()) {
        const auto* document = dynamic_cast<RDReportDocument*>(record.stream().document());
        if (!document || !document->reportDefinition()) return record.fail(errors::notSupported);
        ownStyle_ = new RDChartStyle(*document->reportDefinition());
    }
    if (hasOwnStyle) record.object(ownStyle_);
    keyRecord(record);
    record.check(asChart(key().object) != nullptr);
    record.mark(chartInstanceEnd);
}

ErrorNumber DSChartInstance::save(TslvStream& stream) const {
    return saveFields(stream,
                      [this](RecordFields& record) { const_cast<DSChartInstance*>(this)->fields(record); });
}

ErrorNumber DSChartInstance::load(TslvStream& stream) {
    if (ErrorNumber error = loadFields(stream, [this](RecordFields& record) { fields(record); }))
        return error;
    if (!ownStyle_) return errors::none;
    const RDValueGridDefinitionBase* values = chart().getValueGridDefinition();
    ownStyle_->finishLoading(values);
    if (values) ownStyle_->endReading(*values);
    ownStyle_->prepareGraph(*this);
    return errors::none;
}

}  // namespace varnock
