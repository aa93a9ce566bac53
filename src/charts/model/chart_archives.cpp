// The definitions of charts in the oldest files.
#include <cmath>

#include "charts/model/chart_definition.h"
#include "foundation/archives/archive_fields.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/analysis/group_value_grid.h"
#include "model/document/report_document.h"
#include "model/grids/cross_tab_object.h"
#include "model/olap/olap_value_grid.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// Reads a chart of detail values: an optional condition and the list of fields shown. The reads
// must keep this order, because the archive is a plain sequence without names.
class RDDetailChartDefinition final : public RDChartDefinition {
    VARNOCK_RUNTIME_CLASS(RDDetailChartDefinition)

private:
    std::unique_ptr<RDValueGridDefinitionBase> loadArchivedValues(ArchiveFields& fields,
                                                                  const ArchivedValues&) override {
        RDFieldDefinition* condition = nullptr;
        CZTypedPtrArray<RDFieldDefinition> shown;
        fields.version();
        fields.skip16();
        fields.reference(condition);
        fields.references(shown);
        const std::vector<RDFieldDefinition*> values(shown.begin(), shown.end());
        auto details = std::make_unique<RDDetailValueGridDefinition>(report());
        // A single pie has room for one series, so several fields become its slices and the
        // condition is dropped. A pie with three fields gets the flag and no condition; a bar
        // chart with the same fields keeps its condition.
        details->summariesAsCategories = style().type.isSinglePie() && values.size() > 1;
        details->setArchivedFields(values, details->summariesAsCategories ? nullptr : condition);
        return details;
    }
};

class RDCrossTabChartDefinition final : public RDChartDefinition {
    VARNOCK_RUNTIME_CLASS(RDCrossTabChartDefinition)

private:
    std::unique_ptr<RDValueGridDefinitionBase> loadArchivedValues(ArchiveFields& fields,
                                                                  const ArchivedValues& common) override {
        RDCrossTabObject* crossTab = nullptr;
        fields.version();
        fields.reference(crossTab);
        // The layout and the second condition were read with the part common to all charts, so
        // only the reference to the cross-tab comes from here.
        return std::make_unique<RDCrossTabValueGridDefinition>(report(), crossTab, 0, common.layout,
                                                               common.hasSecondCondition);
    }
};

class RDOlapGridChartDefinition final : public RDChartDefinition {
    VARNOCK_RUNTIME_CLASS(RDOlapGridChartDefinition)

private:
    std::unique_ptr<RDValueGridDefinitionBase> loadArchivedValues(ArchiveFields& fields,
                                                                  const ArchivedValues& common) override {
        constexpr WORD withConditions = 0x0501;
        RDOlapGridObject* grid = nullptr;
        OlapChartSettings settings{.layout = common.layout, .subdivide = true};
        CZStringArray names;
        fields.version();
        fields.reference(grid);
        fields.version(withConditions, withConditions);
        RDOlapGridQualifyDimCondition::readArchivedList(fields, settings.conditions);
        fields.int16(settings.levelMode);
        fields.strings(names);
        // The archive reads into its own array type, so the names are copied to the settings
        // before these are moved into the definition.
        settings.conditionNames.assign(names.begin(), names.end());
        return std::make_unique<RDOlapValueGridDefinition>(report(), grid, std::move(settings));
    }
};

VARNOCK_STORED_CLASS_RECORD(RDOlapGridChartDefinition, RDChartDefinition)
VARNOCK_STORED_CLASS_RECORD(RDDetailChartDefinition, RDChartDefinition)
VARNOCK_STORED_CLASS_RECORD(RDCrossTabChartDefinition, RDChartDefinition)

// Returns the report that contains `inner`. While it is being read, the document doesn't have it yet, so this
// searches the objects read so far.
RDReportDefinition* reportAround(CArchive& archive, const CObject& inner) {
    // Without a report document there is nothing to search for, and a document that already has
    // its report answers at once. The search is only for a chart met while its report is still
    // being read.
    const auto* document = dynamic_cast<RDReportDocument*>(ownerDocument(archive));
    if (!document || document->reportDefinition()) return document ? document->reportDefinition() : nullptr;
    // The report contains the chart, so it was numbered earlier. For a chart with number 9,
    // objects 1 to 8 are examined.
    for (DWORD number = 1, end = archive.numberOf(&inner); number < end; ++number) {
        auto* report = objectCast<RDReportDefinition>(archive.objectAt(number));
        // Comparing documents passes over a report that belongs to another one.
        if (report && report->document() == document) return report;
    }
    return nullptr;
}

void loadArchivedLimits(ArchiveFields& fields, RDChartStyle& style) {
    constexpr double nearlyZero = 1e-14;
    style.dataAxis.autoScale = style.data2Axis.autoScale = style.seriesAxis.autoScale = true;
    // Both numbers are read even if they aren't used, which keeps the archive at the right place.
    // A stored 0 means that no limit was given and leaves the style's own value, while 250
    // replaces it.
    for (double* limit : {&style.dataAxis.minimum, &style.dataAxis.maximum}) {
        double stored = 0;
        fields.float64(stored);
        if (std::abs(stored) > nearlyZero) *limit = stored;
    }
}

void loadArchivedTitles(ArchiveFields& fields, RDChartStyle& style) {
    using enum ChartTitle;
    // The order is that of the strings in the archive. An empty place stands for a string that
    // must be read but has no title here: the sixth is dropped, and the seventh is the data title.
    static constexpr std::optional<ChartTitle> places[] = {title,  subtitle, footnote, series,
                                                           groups, {},       data,     {}};
    for (const auto& which : places) {
        CString text;
        fields.string(text);
        if (which) style.title(*which) = {text, false};
    }
}

}  // namespace

// Reads the common part, then lets loadArchivedValues read the rest. That call must come last,
// both for the order of the archive and because the detail chart asks for the style's type, which
// is set here first.
ErrorNumber RDChartDefinition::loadArchive(CArchive& archive) {
    constexpr WORD noSecondCondition = 0xFFFF;
    ArchiveFields fields(archive);
    fields.version();
    RDReportDefinition* owner = reportAround(archive, *this);
    // The error check after the next reads returns before `*owner` is used.
    if (!owner) fields.fail(errors::notSupported);
    DWORD graphNumber = 0;
    WORD secondCondition = noSecondCondition;
    short typeCode = 0;
    ArchivedValues common;
    fields.int32(graphNumber);
    fields.skip16();
    fields.int16(secondCondition);
    fields.int16(typeCode);
    fields.int16(common.layout);
    if (fields.error()) return fields.error();
    // 0xFFFF marks a missing second condition; any other number, 0 included, means that there is
    // one.
    common.hasSecondCondition = secondCondition != noSecondCondition;

    // The style is created with report(), so the chart must be attached first.
    attachToReport(*owner);
    style_ = new RDChartStyle(report());
    if (ErrorNumber error = mapLegacyChartType(typeCode, style_->type)) return error;
    style_->loadArchivedGraph(graphNumber);
    loadArchivedLimits(fields, *style_);
    fields.reference(common.summary);
    loadArchivedTitles(fields, *style_);
    // This also checks the highlighting rules of `style_`, so the new style must already be in
    // place.
    setValueGridDefinition(loadArchivedValues(fields, common));
    return fields.error();
}

// The version for charts of groups reads nothing further from the archive. It only notes how many
// groups the chart needs, 2 with a second condition and otherwise 1, and adds the summary if there
// was one.
std::unique_ptr<RDValueGridDefinitionBase> RDChartDefinition::loadArchivedValues(
    ArchiveFields&, const ArchivedValues& common) {
    auto groups = std::make_unique<RDGroupValueGridDefinition>(report());
    groups->setPendingGroupCount(common.hasSecondCondition ? 2 : 1);
    if (common.summary) groups->addSummaryField(common.summary);
    return groups;
}

}  // namespace varnock
