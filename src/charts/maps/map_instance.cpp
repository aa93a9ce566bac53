#include "charts/maps/map_instance.h"

#include <algorithm>

#include "charts/maps/map_object.h"
#include "foundation/records/record_fields.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(DSMapInstance, DSObjectInstance)

namespace {

constexpr RecordKind mapInstanceRecord{.tag = 70, .version = 0x0701, .width = LengthWidth::four};
constexpr RecordKind mapInstanceEnd{.tag = 71, .version = 0x0701, .width = LengthWidth::none};

double shareOf(double part, double whole) {
    return whole == 0 ? 0 : part / whole;
}

}  // namespace

DSMapInstance::DSMapInstance() {
    renewIdentity();
}

void DSMapInstance::renewIdentity() {
    identity_.reset(this, [](DSMapInstance*) {});
}

RDMapObject& DSMapInstance::mapObject() const {
    return static_cast<RDMapObject&>(*key().object);
}

// --- The style

RDMapStyle& DSMapInstance::getMapStyle() const {
    return ownStyle_ ? *ownStyle_ : mapObject().mapDefinition()->style();
}

void DSMapInstance::setMapStyle(RDMapStyle& style) {
    if (mapObject().getValueGridDefinition()->groupLevel() == 0) {
        mapObject().mapDefinition()->setMapStyle(style);
    } else {
        ownStyle_ = &style;
    }
    releaseCache();
}

void DSMapInstance::applyStyle(const CZObject& style) {
    const auto* source = objectCast<const RDMapStyle>(&style);
    if (!ownStyle_ || !source) return;
    ownStyle_->copyFrom(*source);
    releaseCache();
}

// --- The values

const DSGridValueBase* DSMapInstance::getValueGrid() const {
    return static_cast<const DSGridValueBase*>(valueGrid());
}

void DSMapInstance::setValueGrid(CZObjectWithDependencies* grid) {
    if (grid != valueGrid()) releaseCache();
    DSObjectInstance::setValueGrid(grid);
}

bool DSMapInstance::isOlapOrSpecial() const {
    return mapObject().isOlapBased() || (hasValueGrid() && getValueGrid()->hasPlainSpecifiedGroups());
}

CString DSMapInstance::regionNameOf(const CString& groupName) const {
    for (std::size_t i = 0; i < std::min(renamingSources.size(), renamingReplacements.size()); ++i) {
        if (renamingSources[i] == groupName)
            return renamingReplacements[i] == groupName ? CString() : renamingReplacements[i];
    }
    return groupName;
}

// --- The pictures

std::size_t DSMapInstance::getMemoryUse() const {
    return (mapPicture ? mapPicture->bits().size() : 0) + (legendPicture ? legendPicture->bits().size() : 0);
}

void DSMapInstance::releaseCache() {
    mapPicture = legendPicture = nullptr;
    cachedSize = {};
    renewIdentity();
}

// --- Geometry

double DSMapInstance::getFactor() const {
    return getMapStyle().showLegend ? 1 - legendFraction : 1;
}

RECT DSMapInstance::getMapBox(const RECT& object) const {
    const LONG legendWidth =
        getMapStyle().showLegend ? static_cast<LONG>(object.width() * legendFraction) : 0;
    return {object.left, object.top, object.right - legendWidth, object.bottom};
}

DSMapInstance::Zoom DSMapInstance::computeZoom(const RECT& object, const RECT& selection) const {
    constexpr double minFactor = 0.05;
    const double across = shareOf(selection.width(), static_cast<LONG>(getFactor() * object.width()));
    const POINT low = mapPoint(object, {selection.left, selection.top});
    const POINT high = mapPoint(object, {selection.right, selection.bottom});
    return {std::max({across, shareOf(selection.height(), object.height()), minFactor}),
            {(low.x + high.x) / 2, (low.y + high.y) / 2}};
}

std::array<double, 2> DSMapInstance::getGeosetRatios() const {
    return {shareOf(1.0 * geoset.centre.x - initialCentre.x, 1.0 * frame.right - frame.left),
            shareOf(1.0 * geoset.centre.y - initialCentre.y, 1.0 * frame.top - frame.bottom)};
}

// --- Records

void DSMapInstance::fields(RecordFields& record) {
    bool hasOwnStyle = hasOwnState();
    record.record(mapInstanceRecord, [&](RecordFields& inner) {
        inner.float64(legendFraction);
        inner.check(legendFraction >= 0 && legendFraction <= 1);
        inner.int32(initialCentre.x);
        inner.int32(initialCentre.y);
        inner.int16(hasOwnStyle);
        inner.whileBytesRemain();
        for (std::vector<CString>* names : {&renamingSources, &renamingReplacements})
            inner.list16(*names, [&](CString& text) { inner.string(text); });
        for (double& scale : themeScales) inner.float64(scale);
    });
    geoset.fields(record);
    if (hasOwnStyle) record.object(ownStyle_);
    keyRecord(record);
    const auto* map = objectCast<RDMapObject>(key().object);
    record.check(map && map->getValueGridDefinition());
    record.mark(mapInstanceEnd);
}

ErrorNumber DSMapInstance::save(TslvStream& stream) const {
    return saveFields(stream,
                      [this](RecordFields& record) { const_cast<DSMapInstance*>(this)->fields(record); });
}

ErrorNumber DSMapInstance::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) { fields(record); });
}

}  // namespace varnock
