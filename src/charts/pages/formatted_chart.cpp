#include "charts/pages/formatted_chart.h"

#include "charts/adapter/chart_interface.h"
#include "charts/model/chart_object.h"
#include "charts/pages/chart_instance.h"
#include "format/objects/object_factory.h"
#include "foundation/drawing/draw_context.h"
#include "model/document/report_document.h"
#include "model/report/report_definition.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

namespace {

constexpr WORD formattedChartTag = 63;

ErrorNumber makeFormattedChart(RDReportObject& object, RecordCursor&,
                               std::unique_ptr<PFFormattedReportObject>& formatted) {
    formatted = std::make_unique<PFFormattedChartObject>(static_cast<RDChartObject&>(object));
    return errors::none;
}

const FormattedObjectRegistration formattedCharts(ReportObjectRecord::chart, makeFormattedChart);

}  // namespace

PFFormattedChartObject::PFFormattedChartObject(RDChartObject& object) noexcept
    : PFFormattedAnalysisObject(object, formattedChartTag) {}

ErrorNumber PFFormattedChartObject::format(const FormatArguments& arguments) {
    const TimingScope timing(arguments.environment.report().document()->timingStatistics(),
                             TimingCategory::chart, {.counted = !arguments.state});
    if (ErrorNumber error = PFFormattedAnalysisObject::format(arguments)) return error;
    auto* instance = static_cast<DSChartInstance*>(objectInstance());
    return instance ? instance->checkRange() : errors::none;
}

bool PFFormattedChartObject::splitAt(const FormatArguments& arguments) {
    const LONG room = arguments.bottomLimit - getBounds().top - getBottomBorderInset();
    // Reduces the height only if `atColumnTop` is set and at least half of the page is left: a chart that
    // begins lower has more room on the next page.
    const bool isForced = arguments.atColumnTop && room >= arguments.bottomLimit / 2;
    if (!isForced || room <= 0) return false;
    setHeight(std::min(room, getBounds().height()));
    return true;
}

DSChartInterface* PFFormattedChartObject::attachToAdapter() const {
    auto* instance = static_cast<DSChartInstance*>(objectInstance());
    if (!instance) return nullptr;
    DSChartInterface& adapter = getChartInterface(*reportObject().getReportDefinition()->document());
    adapter.attachChart(instance);
    return adapter.updateGraph() ? &adapter : nullptr;
}

void PFFormattedChartObject::drawAnalysis(CZDrawContext& context, const RECT& rect) const {
    if (DSChartInterface* adapter = attachToAdapter()) adapter->draw(context, rect);
}

CString PFFormattedChartObject::getToolTipText(POINT point) const {
    CString text;
    CZDrawContext screen(createScreenContext());
    if (DSChartInterface* adapter = attachToAdapter()) {
        adapter->getTooltip(*screen.device(), screen.toDeviceRect(getPictureRect()),
                            screen.toDevicePoint(point), text);
    }
    return text;
}

ErrorNumber PFFormattedChartObject::hitTestDrillDown(POINT point,
                                                     std::unique_ptr<DSDrillDownParameters>& group,
                                                     CString& name) const {
    DSChartInterface* adapter = attachToAdapter();
    CZDrawContext screen(createScreenContext());
    const auto cell = adapter ? adapter->hitTest(screen, point, getPictureRect()) : std::nullopt;
    if (!cell) return errors::none;
    const DSGridValueBase& grid = *static_cast<DSChartInstance*>(objectInstance())->getValueGrid();
    const auto column = static_cast<DWORD>(cell->column);
    const auto row = cell->row < 0 ? std::nullopt : std::optional(static_cast<DWORD>(cell->row));
    const CString series = row ? grid.getLabel(GridAxis::rows, *row) : CString();
    name = series.empty() ? grid.getLabel(GridAxis::columns, column) : series;
    return findChildGroup(column, row, group);
}

}  // namespace varnock
