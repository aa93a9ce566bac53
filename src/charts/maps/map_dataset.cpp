// Assigns the values of an instance to the regions with the same names.
#include <set>
#include <unordered_map>

#include "charts/maps/map_events.h"
#include "charts/maps/map_instance.h"
#include "charts/maps/map_object.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

namespace {

// Field 1 takes the region names, and the columns of values follow from field 2 on. nameField in
// buildDataset and `field - 2` in onRequestData depend on this order.
MapPart<IMapFields> describeMapFields(const MapValues& values) {
    constexpr LONG numberField = 1;
    const auto fields = createMapPart<IMapFields>();
    fields.call(&IMapFields::Add, CString(), CString(), LONG{map::keepValues}, Variant::missing());
    for (const CString& column : values.columns) {
        // Gives an untitled column a space, because the empty name already belongs to the name
        // field.
        const CString name = column.empty() ? CString(u" ") : column;
        // Two rows of the same name with 10 and 30 become 20 if the values are averages, and 40
        // otherwise.
        fields.call(&IMapFields::Add, name, name, LONG{values.averages ? map::averageValues : map::sumValues},
                    numberField);
    }
    return fields;
}

// Whether the saved view fits the layer. In a replaced file or another control, the shapes may lie elsewhere.
bool hasViewOf(const DSGeoset& geoset, const MapPart<IMapLayer>& layer) {
    // Both bounds were truncated to whole metres by boundsOf, so an unchanged file compares as
    // equal without a tolerance.
    const LONG index = geoset.findLayer(layer.get(&IMapLayer::get_Name));
    return index >= 0 && geoset.layers()[index].bounds == boundsOf(layer.get(&IMapLayer::get_Bounds));
}

// Moves `centre` so that a view of this length stays between `low` and `high`, if it fits.
double centreWithin(double centre, double length, double low, double high) {
    // With bounds 0 to 100 and a length of 40, a centre of 90 becomes 80 and a centre of 10
    // becomes 20. A view that is longer than the bounds can't fit, and is only aligned with one of
    // the two ends.
    return centre + length / 2 > high ? high - length / 2 : std::max(centre, low + length / 2);
}

}  // namespace

// Binds the values to a layer, then sets the view and the theme. If no layer takes the values, it
// still returns no error, and hasMap stays false.
ErrorNumber DSMapControl::buildMap() {
    DSMapInstance& map = instance();
    const CString combinedName = combinedLayerName(map.mapObject());
    map.hasMap = false;
    // Only the control is emptied here. The geoset keeps its records, which bindValues and
    // hasViewOf read later.
    if (map.geoset.layers().empty() || map.isOlapOrSpecial()) {
        removeAllLayers();
        control_.call(&IMapControl::put_LayerSet, CString());
    }

    MapValues values;
    RegionLists members;
    if (ErrorNumber error = MapValues::read(map, values)) return error;
    if (ErrorNumber error = bindValues(values, members)) return error;
    if (!dataset_) return errors::none;

    // Keeps the layer with the single regions for the view, because the second buildDataset sets
    // dataLayer_ to the layer of the new dataset.
    const MapPart<IMapLayer> reference = dataLayer_;
    // Groups of several regions take two passes. The first dataset has found the rows of the
    // member regions, and the second one binds the groups to the shapes made of them. The layer
    // must be filled in between, while dataset_ is still the first one.
    if (!members.empty()) {
        constexpr LONG onTop = 1, keyLength = 32;
        fillCombinedLayer(
            layers().get(&IMapLayers::Create, combinedName, CString(), onTop, keyLength, Variant::missing()),
            values, members);
        // Lets bindValues go straight to the deeper levels the next time an OLAP map with a stored
        // data layer is built.
        map.hasCombinedLayer = true;
        if (!buildDataset(values, combinedName)) return errors::none;
    }
    map.hasMap = true;

    showWholeLayer(reference);
    // Compares before the geoset is cleared below. The saved view is restored after
    // showWholeLayer, which would overwrite it.
    const bool keepsView = hasViewOf(map.geoset, reference);
    if (keepsView) restoreView();
    applyTheme();
    // The geoset is emptied first, because captureMapState stores the layers only if there are
    // none. initialCentre keeps the centre of the whole layer, before the map moves to the matched
    // regions.
    if (!keepsView) {
        map.geoset.removeAllLayers();
        captureMapState();
        map.initialCentre = map.geoset.centre;
        centreOnMatchedFeatures(reference);
    }
    return errors::none;
}

// Builds the dataset. If the groups stand for several regions each, the dataset contains these regions, and
// `members` lists them.
ErrorNumber DSMapControl::bindValues(const MapValues& values, RegionLists& members) {
    DSMapInstance& map = instance();
    const RDMapObject& object = map.mapObject();
    const DSMapLayer* stored = map.geoset.dataLayer();
    // A stored name that merely contains the combined name counts too.
    const bool storesCombined = stored && stored->name.find(combinedLayerName(object)) >= 0;
    if (map.getValueGrid()->hasPlainSpecifiedGroups()) {
        // Don't use `stored` after this, because it points into the geoset's layers. The name is
        // passed by value, so it outlives the layer.
        if (storesCombined) map.geoset.removeLayer(stored->name);
        members = namedGroupMembers(object, values);
        buildDataset(makeGroupGrid(values, members), map.name);
        return errors::none;
    }

    const WORD deeperLevels = object.isOlapBased() ? deeperOlapLevelCount(object) : 0;
    // Tries the groups themselves first, unless an earlier build of this OLAP map had to combine
    // regions. Without deeper levels this is the only attempt.
    if (deeperLevels == 0 || !stored || !(map.hasCombinedLayer || storesCombined)) {
        // onResolveDataBind prefers the layer with this name, so the map stays on the layer it was
        // saved with.
        if (stored && !storesCombined) map.name = stored->name;
        // Success leaves `members` empty, which tells buildMap that nothing has to be combined.
        if (buildDataset(values, map.name)) return errors::none;
    }
    // Tries deeper levels, because there may be no layer with a continent, but one with its countries.
    for (WORD level = 1; level <= deeperLevels && !dataset_; ++level) {
        if (ErrorNumber error = olapGroupMembers(object, values, level, members)) return error;
        buildDataset(makeGroupGrid(values, members), map.name);
    }
    return errors::none;
}

// Replaces the dataset, the theme and the data layer. Returns false if there is no dataset
// although no error occurred.
bool DSMapControl::buildDataset(const MapValues& values, const CString& layerName) {
    constexpr std::int16_t matchSetting = 10;
    constexpr LONG nameField = 1;
    constexpr COLORREF regionColour = 0xC0C0C0;
    constexpr double titlePoints = 27;

    DSMapInstance& map = instance();
    control_.call(&IMapControl::put_MatchSetting, matchSetting);
    const auto datasets = control_.get(&IMapControl::get_Datasets);
    datasets.call(&IMapDatasets::RemoveAll);
    theme_ = {};
    dataset_ = {};
    // onDataMismatch fills this list again while the dataset is added.
    map.unmatchedNames.clear();
    const ErrorNumber error = guardedMapCall([&] {
        // The control asks for the values during Add, so this scope must enclose the call. It also
        // ends if the call throws, and leaves no pointer to `values` behind.
        const Events::Serving serving(*events_, map, values);
        dataset_ = datasets.get(&IMapDatasets::Add, map::unboundDataset, Variant(),
                                CString(u"Varnock Reports Dataset"), nameField, Variant::missing(),
                                layerName.empty() ? Variant::missing() : Variant(layerName),
                                describeMapFields(values).variant(), Variant::missing());
    });
    orThrow(error);
    // Ignores unmatched names if every region has been matched, because no region is left for them.
    const auto matched = std::ssize(values.rows) - std::ssize(map.unmatchedNames);
    // With 52 rows and 2 unmatched names, 50 are matched. A dataset of 50 rows then has no
    // mismatches, but one of 60 rows has. Without a dataset, one unmatched name is enough.
    map.hasMismatches =
        !map.unmatchedNames.empty() && (!dataset_ || matched != dataset_.get(&IMapDataset::get_RowCount));
    if (!dataset_) return false;

    dataLayer_ = dataset_.get(&IMapDataset::get_Layer);
    // Asks for the layers only now, so that one that came with the dataset is coloured too.
    for (const auto& layer : allLayers()) {
        if (!layer.get(&IMapLayer::get_HasOwnLook)) continue;
        const auto look = layer.get(&IMapLayer::get_Look);
        look.call(&IMapLook::put_FillColour, regionColour);
        layer.call(&IMapLayer::put_Look, look);
    }
    control_.call(&IMapControl::put_TitleText, map.getMapStyle().mapTitle);
    setFontSize(control_.get(&IMapControl::get_Title).get(&IMapTitle::get_TextStyle), titlePoints);
    control_.call(&IMapControl::put_BackColour, white);
    return true;
}

std::optional<CString> DSMapControl::nameInRow(LONG row) const {
    // Column 1 holds the name. A row without text there has no value from the report, and the
    // callers skip it.
    const Variant cell = dataset_.get(&IMapDataset::get_Cell, row, LONG{1});
    return cell.vt == VT_BSTR ? std::optional<CString>(cell.textView()) : std::nullopt;
}

void DSMapControl::fillCombinedLayer(const MapPart<IMapLayer>& combined, const MapValues& groups,
                                     const RegionLists& members) {
    // One name may belong to several rows, and all of them go into the combined region.
    std::unordered_map<CString, std::vector<LONG>> rowsByName;
    for (LONG row = 1, count = dataset_.get(&IMapDataset::get_RowCount); row <= count; ++row) {
        if (const std::optional<CString> name = nameInRow(row)) rowsByName[*name].push_back(row);
    }
    const auto features = dataLayer_.get(&IMapLayer::EveryFeature);
    const auto factory = control_.get(&IMapControl::get_FeatureFactory);
    for (std::size_t group = 0; group < members.size(); ++group) {
        // Uses each region only once, because a region that is combined with itself would leave a hole.
        std::set<LONG> rows;
        for (const CString& member : members[group]) {
            // Translates the name as onRequestData did, otherwise it wouldn't equal the text in
            // the dataset.
            const auto found = rowsByName.find(instance().regionNameOf(member));
            if (found != rowsByName.end()) rows.insert(found->second.begin(), found->second.end());
        }
        // A group without any known region gets no shape.
        if (rows.empty()) continue;
        const auto parts = dataLayer_.get(&IMapLayer::NewCollection);
        // The row number serves as the number of the feature, so rows and features must be in the
        // same order.
        for (const LONG row : rows) parts.call(&IMapFeatures::Add, features.get(&IMapFeatures::Item, row));
        const auto whole = factory.get(&IMapFeatureFactory::Combine, parts, Variant::missing());
        // The second dataset finds the group by this key, so it has to be the name that
        // onRequestData will return.
        whole.call(&IMapFeature::put_Key, instance().regionNameOf(groups.rows[group].name));
        combined.get(&IMapLayer::AddFeature, whole);
    }
}

void DSMapControl::showWholeLayer(const MapPart<IMapLayer>& layer) {
    // Limits the ratio of width to height, which would be extreme for points on one line.
    constexpr double flattest = 10;
    DSMapInstance& map = instance();
    control_.call(&IMapControl::put_CoordSys, defaultCoordSys_);
    control_.call(&IMapControl::put_ValueCoordSys, defaultCoordSys_);
    const auto bounds = layer.get(&IMapLayer::get_Bounds);
    const double width = bounds.get(&IMapRectangle::get_Width),
                 height = bounds.get(&IMapRectangle::get_Height);
    map.frame = boundsOf(bounds);
    // 5000 by 2000 metres give 2.5, and 100000 by 1000 give 10 instead of 100. A layer without
    // width or height gets a square.
    map.mapAspect = width > 0 && height > 0 ? std::clamp(width / height, 1 / flattest, flattest) : 1;
    // Uses the new mapAspect, and comes before the bounds are set, so that they are fitted to the
    // final size.
    resizeControl();
    control_.call(&IMapControl::put_Bounds, bounds);
}

void DSMapControl::centreOnMatchedFeatures(const MapPart<IMapLayer>& reference) {
    constexpr LONG maxRows = 1000;
    const LONG rows = dataset_.get(&IMapDataset::get_RowCount);
    // Leaves the view on the whole layer if there are many rows, because each one takes calls to
    // the control.
    if (rows > maxRows) return;
    const auto matched = dataLayer_.get(&IMapLayer::NewCollection);
    for (LONG row = 1; row <= rows; ++row) {
        if (nameInRow(row)) matched.call(&IMapFeatures::AddByNumber, row);
    }
    if (matched.get(&IMapFeatures::get_Count) == 0) return;

    // Starts at 0, 0, so this point is part of the range wherever the layers lie.
    MapBounds all;
    for (const auto& layer : allLayers()) {
        const MapBounds own = boundsOf(layer.get(&IMapLayer::get_Bounds));
        all = {std::min(all.left, own.left), std::min(all.bottom, own.bottom), std::max(all.right, own.right),
               std::max(all.top, own.top)};
    }
    const auto view = reference.get(&IMapLayer::get_Bounds);
    const MapBounds wanted = boundsOf(matched.get(&IMapFeatures::get_Bounds));
    // Uses whole metres, as the geoset does, so that the map looks the same when it is built again.
    POINT& centre = instance().geoset.centre;
    // If the view is 10000 wide and all layers span -8000 to 8000, the centre can move by 3000 at
    // most: a wanted 4000 becomes 3000. If no layer is wider than the view, it hardly moves.
    centre.x = truncatedMapNumber(centreWithin((wanted.left + wanted.right) / 2.0,
                                               view.get(&IMapRectangle::get_Width), all.left, all.right));
    centre.y = truncatedMapNumber(centreWithin((wanted.bottom + wanted.top) / 2.0,
                                               view.get(&IMapRectangle::get_Height), all.bottom, all.top));
    restoreView();
}

}  // namespace varnock
