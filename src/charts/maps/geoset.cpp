#include "charts/maps/geoset.h"

#include <algorithm>

#include "foundation/records/record_fields.h"

namespace varnock {

namespace {

constexpr RecordKind geosetRecord{.tag = 72, .version = 0x0701, .width = LengthWidth::four};
constexpr RecordKind geosetEnd{.tag = 73, .version = 0x0701, .width = LengthWidth::none};
constexpr RecordKind mapLayerRecord{.tag = 74, .version = 0x0701, .width = LengthWidth::four};
constexpr RecordKind coordSysRecord{.tag = 75, .version = 0x0701, .width = LengthWidth::four};

// The parameter of a coordinate system that files store before all others.
constexpr std::size_t loneParameter = 4;

}  // namespace

void DSMapLayer::fields(RecordFields& record) {
    record.int16(isSelectable);
    for (LONG* side : {&bounds.left, &bounds.right, &bounds.bottom, &bounds.top}) record.int32(*side);
    record.int16(isVisible);
    record.packed15(shapeKind);
    record.int16(isLimitedByZoom);
    record.packed15(sourceKind);
    record.float64(maxZoom);
    record.float64(minZoom);
    record.string(name);
    record.int16(hasOwnLook);
    record.string(filePath);
    record.int16(isLabelled);
    record.int16(labels.mayOverlap);
    record.int16(labels.mayRepeat);
    record.int16(labels.maxCount);
    record.int16(labels.isLimitedByZoom);
    record.float64(labels.maxZoom);
    record.float64(labels.minZoom);
}

void MapCoordSys::fields(RecordFields& record) {
    for (double& coefficient : affineCoefficients) record.float64(coefficient);
    record.int16(affineUnits);
    record.float64(parameters[loneParameter]);
    for (LONG* side : {&bounds.left, &bounds.bottom, &bounds.right, &bounds.top}) record.int32(*side);
    record.int16(datumCode);
    for (double& parameter : datumParameters) record.float64(parameter);
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        if (i != loneParameter) record.float64(parameters[i]);
    }
    record.int16(type);
    record.int16(units);
}

void DSGeoset::addLayer(DSMapLayer layer) {
    removeLayer(layer.name);
    layers_.push_back(std::move(layer));
}

bool DSGeoset::removeLayer(CString name) {
    return std::erase_if(layers_, [&](const DSMapLayer& layer) { return layer.name == name; }) > 0;
}

LONG DSGeoset::findLayer(const CString& name) const {
    const auto found = std::ranges::find(layers_, name, &DSMapLayer::name);
    return found == layers_.end() ? -1 : static_cast<LONG>(found - layers_.begin());
}

const DSMapLayer* DSGeoset::dataLayer() const {
    return dataLayerIndex < layers_.size() ? &layers_[dataLayerIndex] : nullptr;
}

void DSGeoset::fields(RecordFields& record) {
    // Limits the number of layers, because each one is searched for in the map folders whenever the map is
    // built.
    constexpr WORD maxLayers = 1000;
    auto count = static_cast<WORD>(layers_.size());
    record.record(geosetRecord, [&](RecordFields& inner) {
        inner.float64(zoom);
        inner.int32(centre.x);
        inner.int32(centre.y);
        inner.string(firstText);
        inner.string(secondText);
        inner.int16(count);
        inner.check(count <= maxLayers);
        inner.int16(dataLayerIndex);
    });
    record.elements(layers_, count, mapLayerRecord);
    if (record.loading()) {
        for (DSMapLayer& layer : std::exchange(layers_, {})) addLayer(std::move(layer));
    }
    record.record(coordSysRecord, coordSys);
    record.mark(geosetEnd);
}

}  // namespace varnock
