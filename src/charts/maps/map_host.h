// The host of one map control. It serves any number of map instances, one at a time, and one thread at a
// time.
#pragma once

#include <memory>

#include "charts/maps/geoset.h"
#include "charts/maps/map_parts.h"
#include "charts/maps/map_values.h"
#include "platform/drawing/metafile.h"

namespace varnock {

class CZDrawContext;

// Points, sizes and rectangles are in twips. What the control refuses is no error: the operation ends there,
// and the map keeps what it had.
class DSMapControl {
public:
    DSMapControl();
    ~DSMapControl();

    // --- The control and its layers (map_host.cpp).
    // notSupported without a control.
    ErrorNumber initializeControl();
    // `keepView`: loads only the data layer, and builds nothing.
    ErrorNumber setMapInstance(DSMapInstance* instance, bool keepView);
    // None once it has ended, or has dropped its pictures.
    DSMapInstance* getMapInstance() const { return current_.lock().get(); }
    // After a change of the instance's geoset.
    ErrorNumber reloadLayers();
    ErrorNumber applyCoordSys();
    // The first two answer whether the user confirmed.
    bool showLayerDialog();
    bool showCoordSysDialog(MapCoordSys& coordSys);
    void showThemeDialogs();

    // --- Pictures (map_pictures.cpp).
    // Makes those that the instance lacks, or has only in a smaller size.
    ErrorNumber createImage(SIZE size);
    enum class Pictures { both, map, legend };
    // Plays the pictures of `instance`, or else of the current one; without a map, the placeholder.
    void draw(CZDrawContext& context, const RECT& rect, const DSMapInstance* instance,
              Pictures which = Pictures::both) const;

    // --- The view (map_view.cpp). `point` and `rect` have the same origin in hits.
    // "North : 12.5"; none where there is no region, and for pies and bars.
    std::optional<CString> hitTest(POINT point, const RECT& rect) const;
    // The name by which the region got its values, or else its own.
    std::optional<CString> findFeature(POINT point, const RECT& rect) const;
    // Moves the map by that distance.
    void pan(POINT distance, const RECT& rect);
    // About a point that counts from the rectangle's corner.
    void zoom(POINT point, const RECT& rect, double factor);
    void restoreView();

private:
    class Events;
    struct Place {
        double x = 0;
        double y = 0;
    };

    // These throw MapCallFailure.
    DSMapInstance& instance() const;
    MapPart<IMapLayers> layers() const { return control_.get(&IMapControl::get_Layers); }
    std::vector<MapPart<IMapLayer>> allLayers() const;
    void removeAllLayers();
    void resizeControl();
    MapPart<IMapLayer> addLayer(const DSMapLayer& record);
    void loadLayers(bool keepView);
    void storeLayers();
    void captureMapState();
    void restoreDataLayer(const DSMapLayer& record);

    // map_dataset.cpp
    ErrorNumber buildMap();
    ErrorNumber bindValues(const MapValues& values, RegionLists& members);
    // False when the control finds no layer for the values.
    bool buildDataset(const MapValues& values, const CString& layerName);
    void fillCombinedLayer(const MapPart<IMapLayer>& combined, const MapValues& groups,
                           const RegionLists& members);
    void showWholeLayer(const MapPart<IMapLayer>& layer);
    void centreOnMatchedFeatures(const MapPart<IMapLayer>& reference);
    // None for a region that no group's name has led to.
    std::optional<CString> nameInRow(LONG row) const;

    // map_theme.cpp
    void applyTheme();
    void configureTheme();

    void makePlaceholder();
    void createMapImage(SIZE size);
    void createLegendImage(SIZE size);
    void useJapaneseFonts();

    Place boxPointToMap(POINT point, const RECT& rect) const;
    void moveView(double width, Place centre);
    // None where there is no region.
    MapPart<IMapFeature> featureAt(POINT point, const RECT& rect) const;

    CountedPtr<Events> events_;
    MapPart<IMapControl> control_;
    SIZE controlSize_;
    MapPart<IMapCoordSys> defaultCoordSys_;
    MetafilePtr placeholder_;

    std::weak_ptr<DSMapInstance> current_;
    bool hasDataLayerOnly_ = false;
    MapPart<IMapDataset> dataset_;
    MapPart<IMapLayer> dataLayer_;
    MapPart<IMapTheme> theme_;
};

MapBounds boundsOf(const MapPart<IMapRectangle>& rectangle);

}  // namespace varnock
