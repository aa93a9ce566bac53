// The host of one map control. Any number of map instances can use it, but only one at a time, and on one
// thread at a time.
#pragma once

#include <memory>

#include "charts/maps/geoset.h"
#include "charts/maps/map_parts.h"
#include "charts/maps/map_values.h"
#include "platform/drawing/metafile.h"

namespace varnock {

class CZDrawContext;

// A map control with the map instance that it shows. Points, sizes and rectangles are in twips. If the
// control refuses a call, the operation ends there without an error, and the map keeps what it had.
class DSMapControl {
public:
    DSMapControl();
    ~DSMapControl();

    // --- The control and its layers (map_host.cpp).
    // Fails with notSupported if there is no control.
    ErrorNumber initializeControl();
    // Loads the layers of an instance and builds its map. With `keepView`, loads only the data layer and
    // builds nothing.
    ErrorNumber setMapInstance(DSMapInstance* instance, bool keepView);
    // Returns null if the instance has been deleted or has dropped its pictures.
    DSMapInstance* getMapInstance() const { return current_.lock().get(); }
    // Loads the layers again and rebuilds the map, after the instance's geoset has changed.
    ErrorNumber reloadLayers();
    ErrorNumber applyCoordSys();
    // Return whether the user has confirmed the dialog.
    bool showLayerDialog();
    bool showCoordSysDialog(MapCoordSys& coordSys);
    void showThemeDialogs();

    // --- Pictures (map_pictures.cpp).
    // Creates the pictures that the instance lacks, or has only in a smaller size.
    ErrorNumber createImage(SIZE size);
    enum class Pictures { both, map, legend };
    // Draws the pictures of `instance`, or of the current instance if it is null. Draws a placeholder if
    // there is no map.
    void draw(CZDrawContext& context, const RECT& rect, const DSMapInstance* instance,
              Pictures which = Pictures::both) const;

    // --- The view (map_view.cpp).
    // Returns the text for the region at the point, such as "North : 12.5". Returns none if there is no
    // region, and for pies and bars. `point` and `rect` have the same origin.
    std::optional<CString> hitTest(POINT point, const RECT& rect) const;
    // Returns the name by which the region at the point got its values, or else its own name. `point` and
    // `rect` have the same origin.
    std::optional<CString> findFeature(POINT point, const RECT& rect) const;
    // Moves the map by `distance`.
    void pan(POINT distance, const RECT& rect);
    // Zooms by `factor` and centres the view on `point`, which is relative to the corner of `rect`.
    void zoom(POINT point, const RECT& rect, double factor);
    void restoreView();

private:
    class Events;
    struct Place {
        double x = 0;
        double y = 0;
    };

    // These functions throw MapCallFailure, which ends the operation that called them.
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

    // Defined in map_dataset.cpp:
    ErrorNumber buildMap();
    ErrorNumber bindValues(const MapValues& values, RegionLists& members);
    // Returns false if the control finds no layer for the values.
    bool buildDataset(const MapValues& values, const CString& layerName);
    void fillCombinedLayer(const MapPart<IMapLayer>& combined, const MapValues& groups,
                           const RegionLists& members);
    void showWholeLayer(const MapPart<IMapLayer>& layer);
    void centreOnMatchedFeatures(const MapPart<IMapLayer>& reference);
    // Returns the name that was matched with the region in this row, or none.
    std::optional<CString> nameInRow(LONG row) const;

    // Defined in map_theme.cpp:
    void applyTheme();
    void configureTheme();

    void makePlaceholder();
    void createMapImage(SIZE size);
    void createLegendImage(SIZE size);
    void useJapaneseFonts();

    Place boxPointToMap(POINT point, const RECT& rect) const;
    void moveView(double width, Place centre);
    // Returns null if there is no region.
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
