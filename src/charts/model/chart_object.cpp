/*
 * Puts a chart into a report section and supplies its adapter with a small made-up grid.
 * getValueGrid builds the grid when it is first asked for and again when the values need another
 * number of rows; getRange then cuts it to what the chart type can draw. For a chart from a file,
 * loadBody or loadArchive brings the definition, and finishReading prepares the graph before
 * settle ends the style's reading. A new chart goes through create, which sets the type and builds
 * the graph at once.
 */
#include "charts/model/chart_object.h"

#include "charts/adapter/chart_interface.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/message_texts.h"
#include "model/analysis/detail_value_grid.h"
#include "model/document/report_document.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDChartObject, RDAnalysisObject)

namespace {

constexpr RDAnalysisObject::StoredForm storedChart{
    .record = {.tag = static_cast<WORD>(ReportObjectRecord::chart)},
    .definitionTag = RDChartDefinition::firstTag,
    .endTag = 181,
    .makeDefinition = [](RDReportDefinition& report) -> CountedPtr<RDAnalysisObjectDefinition> {
        return new RDChartDefinition(report);
    }};
constexpr LONG chartToolTip = 17072;

constexpr ReportObjectKind chartObjectKind{.record = ReportObjectRecord::chart,
                                           .nameKind = 7,
                                           .kindCode = 4,
                                           .pageRecordTag = 40,
                                           .namePrefix = u"Graph",
                                           .kindWord = 25223,
                                           .outputName = u"FormattedPicture",
                                           .hostClass = &host_id::graphObjectClass};

// Gives 4 rows if the chart has several series, otherwise 1. Two conditions give 4, and so does a
// detail grid with one condition and three summary fields. If those summaries serve as categories,
// they aren't series, and the result is 1.
WORD sampleRowsFor(const RDValueGridDefinitionBase& values) {
    const auto* details = objectCast<const RDDetailValueGridDefinition>(&values);
    const bool hasSeries = values.getConditionCount() > 1 || (details && details->getSummaryFieldCount() > 1);
    return hasSeries && !(details && details->summariesAsCategories) ? 4 : 1;
}

}  // namespace

RDChartObject::RDChartObject() = default;

RDChartObject::RDChartObject(RDSection& section, CountedPtr<RDChartDefinition> definition)
    : RDAnalysisObject(section, std::move(definition)) {
    // Called for its effect, not its result: this is where the chart gets its name.
    getName();
}

std::unique_ptr<RDChartObject> RDChartObject::create(RDSection& section,
                                                     std::unique_ptr<RDValueGridDefinitionBase> values,
                                                     ChartType type) {
    // Taken before `values` is moved away in the next statement. `values` must not be null.
    RDReportDefinition& report = values->report();
    auto chart = std::make_unique<RDChartObject>(section, new RDChartDefinition(report, std::move(values)));
    // The type must be set before the graph is rebuilt, because a new style has none.
    chart->getStyle()->type = type;
    chart->getStyle()->rebuildGraph(*chart->getValueGridDefinition());
    return chart;
}

RDChartObject::~RDChartObject() = default;

const ReportObjectKind& RDChartObject::kind() const {
    return chartObjectKind;
}

bool RDChartObject::usesXYData() const {
    return chartDefinition() && chartDefinition()->style().type.family == ChartFamily::numericAxis;
}

bool RDChartObject::showsDates() const {
    return chartDefinition() && chartDefinition()->style().type.family == ChartFamily::gantt;
}

// Falls back on a general text if the base class has none.
CString RDChartObject::getToolTipText() const {
    const CString text = RDAnalysisObject::getToolTipText();
    return text.empty() ? messageText(chartToolTip) : text;
}

bool RDChartObject::getNaturalSize(SIZE& size) const {
    size = naturalSize_;
    return true;
}

// --- Sample values

RDChartStyle* RDChartObject::getStyle() {
    // Goes through style(), so each call also brings the style up to date with the values.
    return chartDefinition() ? &chartDefinition()->style() : nullptr;
}

DSGridValueBase* RDChartObject::getValueGrid() {
    const RDValueGridDefinitionBase* values = getValueGridDefinition();
    if (!values) return nullptr;
    const WORD rows = sampleRowsFor(*values);
    // A change to the definition, such as a second condition, can change the number of rows, so
    // the cached grid is kept only while that number fits.
    if (!sample_ || sample_->getRowCount() != rows) buildSampleGrid(rows);
    return sample_.get();
}

// The labels have consecutive message numbers, so row 3 takes 20483. The values rise by 100 along
// rows and columns: the first row is 100, 200, 300, and row 3 ends with 600.
void RDChartObject::buildSampleGrid(WORD rows) {
    constexpr LONG firstRowLabel = 20480;
    constexpr LONG firstColumnLabel = 20546;
    constexpr WORD columns = 3;
    sample_ = DSGridValueBase::create(*this);
    for (WORD column = 0; column < columns; ++column)
        sample_->setLabel(GridAxis::columns, column, messageText(firstColumnLabel + column));
    for (WORD row = 0; row < rows; ++row) {
        sample_->setLabel(GridAxis::rows, row, messageText(firstRowLabel + row));
        for (WORD column = 0; column < columns; ++column)
            sample_->addValue(row, column, 0, (row + column + 1) * 100.0);
    }
}

CString RDChartObject::getSubtitle() {
    return getStyle() ? getStyle()->title(ChartTitle::subtitle).text : CString();
}

ChartDataRange RDChartObject::getRange() {
    const DSGridValueBase* grid = getValueGrid();
    // The default range ends at -1, before its start, and so contains no cells.
    if (!grid) return {};
    // The ends are inclusive, hence the 1 subtracted. A grid of 4 rows and 3 columns gives 0 to 3
    // and 0 to 2.
    ChartDataRange range{0, 0, grid->getRowCount() - 1, grid->getColumnCount() - 1};
    // A grid exists only if there is a definition, so the style can't be null here.
    const ChartType type = getStyle()->type;
    // A single pie can't show several series, so only the first column is kept: 4 rows and 3
    // columns become 4 rows and 1 column.
    if (type.isSinglePie() && !getValueGridDefinition()->isSingleSeries()) range.lastColumn = 0;
    // Leaves out further rows: in these charts, two or three values make one point.
    if (type.family == ChartFamily::gantt || type.family == ChartFamily::scatter) range.lastRow = 1;
    if (type.family == ChartFamily::bubble) range.lastRow = 2;
    return range;
}

bool RDChartObject::isSplitStyle() {
    return getStyle() && getStyle()->type.isSinglePie() &&
           getStyle()->sliceDetachment != SliceDetachment::none;
}

// --- Records

void RDChartObject::releaseResources() {
    if (RDChartStyle* style = getStyle()) style->releaseStoredGraph();
}

ErrorNumber RDChartObject::save(TslvStream& stream) const {
    return saveAs(storedChart, stream);
}

ErrorNumber RDChartObject::loadBody(TslvStream& stream, RDSection& section) {
    return loadAs(storedChart, stream, section);
}

ErrorNumber RDChartObject::loadArchive(CArchive& archive) {
    // The base class reads its part first, and its result is handed to `fields`, so that an error
    // there is reported as one of this chart's.
    ArchiveFields fields(archive, RDGraphicObject::loadArchive(archive));
    CountedPtr<RDChartDefinition> read;
    fields.version();
    fields.object(read);
    fields.pair(naturalSize_.cx, naturalSize_.cy);
    // The definition is set only after everything was read, so a failed load leaves the object's
    // previous one.
    if (!fields.error()) setDefinition(read);
    return fields.error();
}

// Moves a chart of a page header or footer to the top of the area's last section. Only files contain such
// charts, because hosts can't create them.
void RDChartObject::placeInPageArea() {
    RDSection& section = *getSection();
    RDSection& last = *section.getAreaPair()->area(section.code().isHeader).sections().back();
    // Saved before the chart can leave its section. Its horizontal place is kept, and only the
    // vertical one becomes 0.
    const POINT position{getPosition().x, 0};
    // removeObject hands the chart over to addObject. A chart that is already in the last section
    // is only moved to its top.
    if (&last != &section) last.addObject(section.removeObject(*this));
    setPosition(position);
    // The section only grows: a chart 1440 high raises a section of 720 to 1440, but a section of
    // 2000 stays as it is.
    if (last.getHeight() < getHeight()) last.setHeight(getHeight());
}

ErrorNumber RDChartObject::finishReading() {
    constexpr WORD versionWithoutGroupColours = 7;
    // A chart that isn't in a section yet has nothing to move.
    if (getSection() && getSection()->code().kind == AreaPairKind::page) placeInPageArea();
    if (ErrorNumber error = RDAnalysisObject::finishReading()) return error;
    const RDValueGridDefinitionBase* values = getValueGridDefinition();
    // A file may contain no definition or no values. Past this point both exist, so getStyle() can
    // be used without a test.
    if (!values) return errors::none;
    RDChartStyle& style = *getStyle();
    style.prepareGraph(*this);
    // May be null, in which case the colours are left alone. They are changed only after
    // prepareGraph, and only for single-series bar or 3D charts in documents of major version 7.
    DSChartInterface* adapter = style.adapterOnOwnGraph();
    if (adapter && values->report().document()->version.major == versionWithoutGroupColours &&
        values->isSingleSeries() && (style.type.family == ChartFamily::bar || style.type.is3D()))
        adapter->colourByGroups();
    return errors::none;
}

ErrorNumber RDChartObject::settle() {
    // Without values there may be no style either, so the test protects both.
    if (const RDValueGridDefinitionBase* values = getValueGridDefinition()) getStyle()->endReading(*values);
    return errors::none;
}

}  // namespace varnock
