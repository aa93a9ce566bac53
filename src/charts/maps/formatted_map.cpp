#include "charts/maps/formatted_map.h"

#include <algorithm>

#include "charts/maps/map_dispatcher.h"
#include "charts/maps/map_host.h"
#include "charts/maps/map_instance.h"
#include "charts/maps/map_object.h"
#include "charts/maps/map_values.h"
#include "format/objects/object_factory.h"
#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"

namespace varnock {

namespace {

constexpr WORD formattedMapTag = 79;

ErrorNumber makeFormattedMap(RDReportObject& object, RecordCursor&,
                             std::unique_ptr<PFFormattedReportObject>& formatted) {
    formatted = std::make_unique<PFFormattedMapObject>(static_cast<RDMapObject&>(object));
    return errors::none;
}

const FormattedObjectRegistration formattedMaps(ReportObjectRecord::map, makeFormattedMap);

}  // namespace

PFFormattedMapObject::PFFormattedMapObject(RDMapObject& object) noexcept
    : PFFormattedAnalysisObject(object, formattedMapTag) {}

RDMapObject& PFFormattedMapObject::mapObject() const noexcept {
    return static_cast<RDMapObject&>(reportObject());
}

ErrorNumber PFFormattedMapObject::runJob(const Job& job) const {
    auto* instance = static_cast<DSMapInstance*>(objectInstance());
    DSMapJobDispatcher* worker = instance ? mapObject().getMapWorker() : nullptr;
    if (!worker) return errors::none;
    const ErrorNumber error = worker->run([&](DSMapControl& control) { return job(control, *instance); });
    if (isFailureOfMachine(error) || error == errors::resourcesExhausted) return error;
    if (error) canDraw_ = false;
    return errors::none;
}

// Creates the pictures if the instance has none of this size. It may have dropped them since the page was
// formatted, to free memory.
ErrorNumber PFFormattedMapObject::provideImage(DSMapControl& control, DSMapInstance& instance) const {
    const RECT rect = getPictureRect();
    const SIZE size{rect.width(), rect.height()};
    if (instance.hasImage() && instance.cachedSize != size) instance.releaseCache();
    if (instance.hasImage()) return errors::none;
    if (ErrorNumber error = control.setMapInstance(&instance, false)) return error;
    return control.createImage(size);
}

ErrorNumber PFFormattedMapObject::format(const FormatArguments& arguments) {
    if (ErrorNumber error = PFFormattedAnalysisObject::format(arguments)) return error;
    return runJob(
        [this](DSMapControl& control, DSMapInstance& instance) { return provideImage(control, instance); });
}

void PFFormattedMapObject::drawAnalysis(CZDrawContext& context, const RECT& rect) const {
    orThrow(runJob([&](DSMapControl& control, DSMapInstance& instance) {
        const ErrorNumber error = provideImage(control, instance);
        if (!error) control.draw(context, rect, &instance);
        return error;
    }));
}

void PFFormattedMapObject::recordFormatUse(FormatRegistry& registry) const {
    if (mapObject().getMapWorker()) {
        PFFormattedAnalysisObject::recordFormatUse(registry);
    } else {
        PFFormattedPictureObject::recordFormatUse(registry);
    }
}

// --- For viewers

std::optional<CString> PFFormattedMapObject::searchAt(POINT point, Search search) const {
    std::optional<CString> found;
    const RECT rect = getPictureRect();
    runJob([&](DSMapControl& control, DSMapInstance& instance) {
        const RECT box = instance.getMapBox(rect);
        if (point.x < box.left || point.x >= box.right || point.y < box.top || point.y >= box.bottom)
            return errors::none;
        const ErrorNumber error = control.setMapInstance(&instance, false);
        if (!error) found = (control.*search)(point, rect);
        return error;
    }).ignore();
    return found;
}

CString PFFormattedMapObject::getToolTipText(POINT point) const {
    return searchAt(point, &DSMapControl::hitTest).value_or(CString());
}

// If several groups share a region, uses the first.
ErrorNumber PFFormattedMapObject::hitTestDrillDown(POINT point, std::unique_ptr<DSDrillDownParameters>& group,
                                                   CString& name) const {
    const std::optional<CString> region = searchAt(point, &DSMapControl::findFeature);
    if (!region || region->empty()) return errors::none;
    const auto& instance = static_cast<const DSMapInstance&>(*objectInstance());
    MapValues values;
    if (ErrorNumber error = MapValues::read(instance, values)) return error;
    const auto shown = std::ranges::find(values.rows, *region, [&instance](const MapValues::Row& row) {
        return instance.regionNameOf(row.name);
    });
    if (shown == values.rows.end()) return errors::none;
    name = shown->name;
    return findChildGroup(shown->group, {}, group);
}

}  // namespace varnock
