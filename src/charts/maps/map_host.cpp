// Creates the control, and copies layers between the control and the geoset of an instance.
#include "charts/maps/map_host.h"

#include "charts/maps/map_events.h"
#include "charts/maps/map_instance.h"
#include "charts/maps/map_object.h"

namespace varnock {

namespace {

// The height is the same for all maps, and resizeControl derives the width from it.
constexpr LONG mapControlHeight = 600;

// --- Settings of layers

void writeLayerSettings(const DSMapLayer& record, const MapPart<IMapLayer>& layer) {
    constexpr double labelPoints = 16;
    // Name, file, bounds and kinds are left out, because the control determines them when it adds
    // the layer.
    layer.call(&IMapLayer::put_Selectable, record.isSelectable);
    layer.call(&IMapLayer::put_HasOwnLook, record.hasOwnLook);
    layer.call(&IMapLayer::put_Visible, record.isVisible);
    layer.call(&IMapLayer::put_Labelled, record.isLabelled);
    layer.call(&IMapLayer::put_LimitedByZoom, record.isLimitedByZoom);
    layer.call(&IMapLayer::put_MinZoom, record.minZoom);
    layer.call(&IMapLayer::put_MaxZoom, record.maxZoom);

    const auto labels = layer.get(&IMapLayer::get_Labels);
    labels.call(&IMapLabels::put_MayOverlap, record.labels.mayOverlap);
    labels.call(&IMapLabels::put_MayRepeat, record.labels.mayRepeat);
    labels.call(&IMapLabels::put_MaxLabels, record.labels.maxCount);
    labels.call(&IMapLabels::put_LimitedByZoom, record.labels.isLimitedByZoom);
    labels.call(&IMapLabels::put_MinZoom, record.labels.minZoom);
    labels.call(&IMapLabels::put_MaxZoom, record.labels.maxZoom);
    setFontSize(labels.get(&IMapLabels::get_Look), labelPoints);
}

// The counterpart of writeLayerSettings, which also reads what the control determines itself.
// isTemporary stays false, because the control doesn't know it; storeLayers sets it.
DSMapLayer readLayerSettings(const MapPart<IMapLayer>& layer) {
    const auto labels = layer.get(&IMapLayer::get_Labels);
    return {.name = layer.get(&IMapLayer::get_Name),
            .filePath = layer.get(&IMapLayer::get_File),
            .isSelectable = layer.get(&IMapLayer::get_Selectable) != 0,
            .hasOwnLook = layer.get(&IMapLayer::get_HasOwnLook) != 0,
            .isVisible = layer.get(&IMapLayer::get_Visible) != 0,
            .isLabelled = layer.get(&IMapLayer::get_Labelled) != 0,
            .isLimitedByZoom = layer.get(&IMapLayer::get_LimitedByZoom) != 0,
            .minZoom = layer.get(&IMapLayer::get_MinZoom),
            .maxZoom = layer.get(&IMapLayer::get_MaxZoom),
            .bounds = boundsOf(layer.get(&IMapLayer::get_Bounds)),
            .shapeKind = layer.get(&IMapLayer::get_ShapeKind),
            .sourceKind = layer.get(&IMapLayer::get_SourceKind),
            .labels = {.mayOverlap = labels.get(&IMapLabels::get_MayOverlap) != 0,
                       .mayRepeat = labels.get(&IMapLabels::get_MayRepeat) != 0,
                       .maxCount = labels.get(&IMapLabels::get_MaxLabels),
                       .isLimitedByZoom = labels.get(&IMapLabels::get_LimitedByZoom) != 0,
                       .minZoom = labels.get(&IMapLabels::get_MinZoom),
                       .maxZoom = labels.get(&IMapLabels::get_MaxZoom)}};
}

// --- Coordinate systems

MapPart<IMapCoordSys> writeCoordSys(const MapCoordSys& record) {
    const auto affine = createMapPart<IMapAffine>();
    // Spreads the array over the separate parameters of Set, so its length must equal their
    // number.
    std::apply([&](auto... each) { affine.call(&IMapAffine::Set, record.affineUnits, each...); },
               record.affineCoefficients);
    const auto datum = createMapPart<IMapDatum>();
    std::apply([&](auto... each) { datum.call(&IMapDatum::Set, record.datumCode, each...); },
               record.datumParameters);
    const auto bounds = createMapPart<IMapRectangle>();
    bounds.call(&IMapRectangle::Set, record.bounds.left, record.bounds.bottom, record.bounds.right,
                record.bounds.top);

    // The system refers to the datum, the bounds and the transform as objects, so these are filled
    // first.
    const auto system = createMapPart<IMapCoordSys>();
    std::apply(
        [&](auto... each) {
            system.call(&IMapCoordSys::Set, record.type, datum.variant(), record.units, each...,
                        bounds.variant(), affine.variant());
        },
        record.parameters);
    return system;
}

MapCoordSys readCoordSys(const MapPart<IMapCoordSys>& system) {
    // The braces guarantee that the members are read from left to right. The length of the array
    // follows from the number of members, and must fit the field of the record.
    const auto numbers = [](const auto& part, auto... members) { return std::array{part.get(members)...}; };
    const auto datum = system.get(&IMapCoordSys::get_Datum);
    const auto affine = system.get(&IMapCoordSys::get_Affine);
    using D = IMapDatum;
    using S = IMapCoordSys;
    using A = IMapAffine;
    return {.type = system.get(&S::get_Type),
            .datumCode = datum.get(&D::get_Code),
            .datumParameters =
                numbers(datum, &D::get_Parameter1, &D::get_Parameter2, &D::get_Parameter3, &D::get_Parameter4,
                        &D::get_Parameter5, &D::get_Parameter6, &D::get_Parameter7, &D::get_Parameter8),
            .units = system.get(&S::get_Units),
            .parameters = numbers(system, &S::get_Parameter1, &S::get_Parameter2, &S::get_Parameter3,
                                  &S::get_Parameter4, &S::get_Parameter5, &S::get_Parameter6,
                                  &S::get_Parameter7, &S::get_Parameter8, &S::get_Parameter9),
            .bounds = boundsOf(system.get(&S::get_Bounds)),
            .affineUnits = affine.get(&A::get_Units),
            .affineCoefficients =
                numbers(affine, &A::get_Coefficient1, &A::get_Coefficient2, &A::get_Coefficient3,
                        &A::get_Coefficient4, &A::get_Coefficient5, &A::get_Coefficient6)};
}

}  // namespace

// Drops fractions of a metre, so that bounds read from the control can be compared with saved
// ones.
MapBounds boundsOf(const MapPart<IMapRectangle>& rectangle) {
    const auto side = [&](auto member) { return truncatedMapNumber(rectangle.get(member)); };
    return {side(&IMapRectangle::get_Left), side(&IMapRectangle::get_Bottom), side(&IMapRectangle::get_Right),
            side(&IMapRectangle::get_Top)};
}

DSMapControl::DSMapControl() : events_(new Events) {}

// Defined here because Events is complete only after map_events.h, which itself needs the class
// DSMapControl.
DSMapControl::~DSMapControl() = default;

ErrorNumber DSMapControl::initializeControl() {
    constexpr std::int16_t metres = 7;
    constexpr LONG restingTool = 1001;
    const ErrorNumber error = guardedMapCall([&] {
        control_ = createMapPart<IMapControl>();
        // Connects the events before any dataset is added, because its values are requested
        // through them.
        control_.call(&IMapControl::put_Events, events_.get());
        controlSize_ = {mapControlHeight, mapControlHeight};
        control_.call(&IMapControl::Resize, controlSize_.cx, controlSize_.cy);
        // The system in which all maps start: metres, with a transform that leaves coordinates as
        // they are.
        defaultCoordSys_ = writeCoordSys({.units = metres,
                                          .bounds = {-10, -10, 10, 10},
                                          .affineUnits = metres,
                                          .affineCoefficients = {1, 0, 0, 0, 1, 0}});
        removeAllLayers();
        control_.call(&IMapControl::put_RedrawsAtOnce, false);
        control_.call(&IMapControl::put_Tool, restingTool);
        makePlaceholder();
    });
    // Reads as `(error || control_) ? error : notSupported`. A missing control is thus reported
    // even if the guarded call returned no error.
    return error || control_ ? error : errors::notSupported;
}

// Throws if the instance is gone, because the control only observes it. Call this, and the methods
// that rely on it, inside guardedMapCall.
DSMapInstance& DSMapControl::instance() const {
    DSMapInstance* current = getMapInstance();
    if (!current) throw MapCallFailure{};
    return *current;
}

// Makes an instance the current one, and loads or builds only what is needed. With keepView, only
// the data layer is loaded and nothing is built. Null just forgets the current instance.
ErrorNumber DSMapControl::setMapInstance(DSMapInstance* instance, bool keepView) {
    // A control that has only the data layer is good enough for keepView, but must load again for
    // a whole map.
    const bool isLoaded = instance && instance == getMapInstance() && (!hasDataLayerOnly_ || keepView);
    // Set before loadLayers, which gets the geoset through instance().
    if (!isLoaded) current_ = instance ? instance->observe() : std::weak_ptr<DSMapInstance>();
    if (!instance) return errors::none;
    if (!isLoaded) {
        if (ErrorNumber error = guardedMapCall([&] { loadLayers(keepView); })) {
            // Otherwise the next call would take the half-loaded layers for complete ones.
            current_.reset();
            return error;
        }
    }
    // An instance that is loaded and has its image isn't built again, and one without values can't
    // be built.
    const bool needsBuild = !keepView && (!isLoaded || !instance->hasImage()) && instance->hasValueGrid();
    return guardedMapCall([&] {
        resizeControl();
        return needsBuild ? buildMap() : errors::none;
    });
}

void DSMapControl::resizeControl() {
    // A ratio of 2.5 gives 1500 by 600, and the limits in showWholeLayer keep the width between 60
    // and 6000.
    controlSize_ = {truncatedMapNumber(instance().mapAspect * mapControlHeight), mapControlHeight};
    control_.call(&IMapControl::Resize, controlSize_.cx, controlSize_.cy);
}

// --- Layers

std::vector<MapPart<IMapLayer>> DSMapControl::allLayers() const {
    const auto collection = layers();
    std::vector<MapPart<IMapLayer>> all;
    // The control counts from 1, so the layer at index 0 of the result has number 1.
    for (LONG number = 1, count = collection.get(&IMapLayers::get_Count); number <= count; ++number)
        all.push_back(collection.get(&IMapLayers::Item, number));
    return all;
}

// Removes the layers with their dataset and theme, so that the next map instance doesn't use them.
void DSMapControl::removeAllLayers() {
    // Releases the objects that depend on the layers before the layers themselves go.
    theme_ = {};
    dataset_ = {};
    dataLayer_ = {};
    layers().call(&IMapLayers::RemoveAll);
}

// Adds a layer below the others. Passes only the file's name, without its folder, to the control: a report
// must not read files outside the map folders.
MapPart<IMapLayer> DSMapControl::addLayer(const DSMapLayer& record) {
    const TextView path = record.filePath;
    const auto layer =
        layers().get(&IMapLayers::Add, path.substr(path.find_last_of(u"/\\:") + 1), Variant::missing());
    writeLayerSettings(record, layer);
    return layer;
}

void DSMapControl::loadLayers(bool keepView) {
    removeAllLayers();
    // setMapInstance reads this to decide whether the loaded layers suffice.
    hasDataLayerOnly_ = keepView;
    const DSGeoset& geoset = instance().geoset;
    for (const DSMapLayer& record : geoset.layers()) {
        // Compares addresses, so the loop must use references: a copy would never be the data
        // layer.
        const bool isDataLayer = &record == geoset.dataLayer();
        // With keepView, skips everything but the data layer. Otherwise skips only temporary
        // layers, which have no file to load and which buildMap creates again.
        if (keepView ? !isDataLayer : record.isTemporary) continue;
        const auto layer = addLayer(record);
        if (isDataLayer) dataLayer_ = layer;
    }
}

ErrorNumber DSMapControl::reloadLayers() {
    // Does nothing without values: no layers are loaded yet, and new values will load them.
    if (!getMapInstance() || !getMapInstance()->hasValueGrid()) return errors::none;
    return guardedMapCall([&] {
        loadLayers(false);
        // Drops the pictures, because they show the previous layers.
        instance().mapPicture = instance().legendPicture = nullptr;
        return buildMap();
    });
}

void DSMapControl::storeLayers() {
    DSGeoset& geoset = instance().geoset;
    const CString combinedName = combinedLayerName(instance().mapObject());
    // The geoset is filled from scratch in the control's order, from the topmost layer on.
    geoset.removeAllLayers();
    for (const auto& layer : allLayers()) {
        DSMapLayer record = readLayerSettings(layer);
        // Marks the layer of combined regions, so that loadLayers doesn't look for a file.
        record.isTemporary = record.name == combinedName;
        geoset.addLayer(std::move(record));
    }
    // Searched only after the loop, because addLayer may remove an earlier layer of the same name
    // and shift the others.
    geoset.dataLayerIndex = static_cast<WORD>(geoset.findLayer(dataLayer_.get(&IMapLayer::get_Name)));
}

void DSMapControl::captureMapState() {
    DSMapInstance& map = instance();
    map.hasMap = true;
    map.geoset.zoom = control_.get(&IMapControl::get_Zoom);
    map.geoset.centre = {truncatedMapNumber(control_.get(&IMapControl::get_CentreX)),
                         truncatedMapNumber(control_.get(&IMapControl::get_CentreY))};
    // Layers that are already stored stay as they are. To store them anew, empty the geoset first
    // or call storeLayers.
    if (map.geoset.layers().empty()) storeLayers();
}

ErrorNumber DSMapControl::applyCoordSys() {
    // Leaves ValueCoordSys alone, unlike showWholeLayer, which sets both.
    return guardedMapCall(
        [&] { control_.call(&IMapControl::put_CoordSys, writeCoordSys(instance().geoset.coordSys)); });
}

// --- Dialogs

bool DSMapControl::showLayerDialog() {
    // Tells only whether the dialog was confirmed. Errors are dropped, even one that occurs while
    // the layers are stored afterwards.
    bool confirmed = false;
    guardedMapCall([&] {
        // Copied before the dialog opens, because the user may remove the layer there, and it
        // couldn't be read any more.
        const DSMapLayer data = readLayerSettings(dataLayer_);
        const auto positionOfData = [&] {
            const auto all = allLayers();
            const auto found = std::ranges::find(
                all, data.name, [](const auto& layer) { return layer.get(&IMapLayer::get_Name); });
            // Counts from 1, and 0 means that the layer is gone.
            return found == all.end() ? 0 : found - all.begin() + 1;
        };
        const auto before = positionOfData();
        confirmed = layers().get(&IMapLayers::ShowDialog, Variant::missing(), Variant::missing());
        // If the data layer has moved or vanished although the dialog was cancelled, the stored
        // layers are loaded again.
        if (!confirmed) return positionOfData() == before ? errors::none : reloadLayers();
        // Must come before storeLayers, which asks dataLayer_ for its name.
        if (positionOfData() == 0) restoreDataLayer(data);
        storeLayers();
        return errors::none;
    }).ignore();
    return confirmed;
}

// Adds the data layer to the layers of its kind. If there are none, regions go to the bottom, lines above
// them, and anything else to the top.
void DSMapControl::restoreDataLayer(const DSMapLayer& record) {
    std::vector<LONG> kinds;
    for (const auto& layer : allLayers()) kinds.push_back(layer.get(&IMapLayer::get_ShapeKind));
    // With the kinds 2, 1, 0, 0, a region layer gets position 3, above the other regions. If the
    // kind isn't found, the position is one past the end: with 2, 1 it is 3 as well, which is the
    // bottom.
    auto position = std::ranges::find(kinds, record.shapeKind) - kinds.begin() + 1;
    if (position > std::ssize(kinds) && record.shapeKind != map::regionShapes) {
        const auto aboveRegions =
            std::ranges::find_if(kinds, [](LONG kind) { return kind <= 0; }) - kinds.begin();
        position = record.shapeKind == map::lineShapes ? std::max<std::ptrdiff_t>(aboveRegions, 1) : 1;
    }
    dataLayer_ = layers().get(&IMapLayers::Add, record.filePath, static_cast<LONG>(position));
}

bool DSMapControl::showCoordSysDialog(MapCoordSys& coordSys) {
    bool confirmed = false;
    guardedMapCall([&] {
        const auto system = control_.get(&IMapControl::get_CoordSys);
        confirmed = system.get(&IMapCoordSys::ShowDialog, Variant::missing(), Variant::missing());
        // A cancelled dialog leaves the caller's `coordSys` as it was.
        if (!confirmed) return;
        coordSys = readCoordSys(system);
        // Shows the choice at once. The geoset isn't changed here, so a caller that wants to keep
        // the choice has to store `coordSys`.
        control_.call(&IMapControl::put_CoordSys, system);
    }).ignore();
    return confirmed;
}

void DSMapControl::showThemeDialogs() {
    guardedMapCall([&] {
        // Takes the first theme of the dataset, counted from 1.
        const auto theme = dataset_.get(&IMapDataset::get_Themes).get(&IMapThemes::Item, LONG{1});
        theme.get(&IMapTheme::ShowDialog, Variant::missing(), Variant::missing());
        // The legend's dialog follows even if the theme's dialog was cancelled, because neither
        // result is checked.
        theme.get(&IMapTheme::get_Legend)
            .get(&IMapLegend::ShowDialog, Variant::missing(), Variant::missing());
        // Takes over the zoom and centre that the control has after both dialogs.
        captureMapState();
    }).ignore();
}

}  // namespace varnock
