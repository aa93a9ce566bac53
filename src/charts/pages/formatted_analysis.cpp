#include "charts/pages/formatted_analysis.h"

#include "fields/definitions/formula_field_base.h"
#include "format/objects/clip_scope.h"
#include "format/pages/formatted_page.h"
#include "format/records/format_registry.h"
#include "model/analysis/analysis_object.h"
#include "model/areas/section.h"
#include "platform/fonts/font_catalogue.h"
#include "records/cursor/record_cursor.h"
#include "records/instances/instance_manager.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"
#include "rows/parameters/drill_down_parameters.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

PFFormattedAnalysisObject::PFFormattedAnalysisObject(RDAnalysisObject& object, WORD pageRecordTag) noexcept
    : PFFormattedPictureObject(object), pageRecordTag_(pageRecordTag) {}

RDAnalysisObject& PFFormattedAnalysisObject::analysisObject() const noexcept {
    return static_cast<RDAnalysisObject&>(reportObject());
}

ErrorNumber PFFormattedAnalysisObject::format(const FormatArguments& arguments) {
    RecordCursor& cursor = arguments.cursor;
    RDAnalysisObject& object = analysisObject();
    if (ErrorNumber error = evaluateFormats(cursor, {})) return error;
    setDesignedBounds(arguments);
    wholeHeight_ = object.getHeight();
    if (!isVisible() || !object.getSection() || !cursor.dataSource()) return errors::none;
    if (arguments.isWithoutPage) return errors::none;
    const SectionCode& place = object.getSection()->code();
    if (place.kind == AreaPairKind::details || arguments.environment.countingOnly) return errors::none;

    // Updates the values only in a header, because an object in a footer got its values when its group began.
    if (place.isHeader && !cursor.isInRepeatedGroupHeader() && !arguments.state) {
        DSGridManager& grids = cursor.dataSource()->getDataSourceManager().getGridManager();
        if (ErrorNumber error = grids.renewGrid(cursor, object)) return error;
    }
    return bindInstance(cursor, object, bound_);
}

bool PFFormattedAnalysisObject::hasValues(const RecordCursor& cursor) const {
    const RDValueGridDefinitionBase* values = analysisObject().getValueGridDefinition();
    if (!values || !values->isComplete()) return false;
    return analysisObject().isOlapBased() ||
           (analysisObject().showsPrintedRecords() ? !cursor.hasNoRecords() : cursor.selectsRecords());
}

DSObjectInstance* PFFormattedAnalysisObject::objectInstance() const {
    if (!bound_.grid) return nullptr;
    RecordCursor* cursor = bound_.instance ? nullptr : getRecordCursor();
    if (cursor && cursor->dataSource()) {
        DataSourceManager& manager = cursor->dataSource()->getDataSourceManager();
        bound_.instance = manager.getObjectInstanceManager().getInstance(*cursor, reportObject());
    }
    if (bound_.instance) bound_.instance->setValueGrid(bound_.grid.get());
    return bound_.instance.get();
}

// --- Drawing

RECT PFFormattedAnalysisObject::getPictureRect(POINT origin) const {
    RECT rect = getContentRect(origin);
    if (!isSplitAtTop() && !isSplitAtBottom()) return rect;
    rect.top -= consumedHeight();
    rect.bottom += wholeHeight_ - consumedHeight() - getBounds().height();
    return rect;
}

void PFFormattedAnalysisObject::drawContent(CZDrawContext& context, POINT origin) const {
    if (!isVisible() || !context.device() || !objectInstance()) return;
    // Without a font, charts and maps would be blank.
    if (!FontCatalogue::match({}).face) orThrow(failWithoutFont());
    const RECT frame = getContentRect(origin);
    const RECT whole = getPictureRect(origin);
    std::optional<ClipScope> clip;
    if (whole != frame) clip.emplace(context, frame);
    drawAnalysis(context, whole);
}

// --- For viewers

bool PFFormattedAnalysisObject::canDrillDown() const {
    return !hasHyperlink() && analysisObject().hasValueGridKind(ValueGridKind::group);
}

ErrorNumber PFFormattedAnalysisObject::getDrillDownTarget(POINT point, PageRequestContext& target) const {
    std::unique_ptr<DSDrillDownParameters> group;
    CString name;
    if (objectInstance() && getPageContent() && getPageContent()->section().isReportOrGroupSection()) {
        if (ErrorNumber error = hitTestDrillDown(point, group, name)) return error;
    }
    if (!group) return setError(errors::userCancelled);
    if (ErrorNumber error = PFFormattedPictureObject::getDrillDownTarget(point, target)) return error;
    target.groupPath.assign(group->groupPath.numbers().begin(), group->groupPath.numbers().end());
    target.groupName = name;
    target.drillDownLevel = 0;
    return errors::none;
}

ErrorNumber PFFormattedAnalysisObject::findChildGroup(DWORD index, std::optional<DWORD> row,
                                                      std::unique_ptr<DSDrillDownParameters>& group) const {
    const PFFormattedPageContent& section = *getPageContent();
    DSDataSourceBase* source = section.page() ? section.page()->dataSource() : nullptr;
    if (!source) return errors::none;
    return source->getDrillDownParametersForChild(analysisObject(), section.recordNumber(), index, row,
                                                  group);
}

void PFFormattedAnalysisObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedPictureObject::recordFormatUse(registry);
    registry.registerImageObject(*this);
}

ErrorNumber PFFormattedAnalysisObject::writePageRecord(FormatRegistry& registry) const {
    if (registry.findImageObjectIndex(*this) < 0) return errors::none;
    PageRecord record(registry, pageRecordTag_, LengthWidth::two);
    saveLinkRecord(writeImagePart(record, registry));
    return record.end();
}

}  // namespace varnock
