// The layers of a map and the part of them that is in view, as they are saved.
#pragma once

#include <array>
#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RecordFields;

// A rectangle on the map, in whole metres to the east and north of the data layer's centre.
struct MapBounds {
    LONG left = 0;
    LONG bottom = 0;
    LONG right = 0;
    LONG top = 0;

    friend bool operator==(const MapBounds&, const MapBounds&) = default;
};

struct DSMapLayer {
    struct Labels {
        bool mayOverlap = false;
        bool mayRepeat = false;
        std::int16_t maxCount = 0;
        bool isLimitedByZoom = false;
        double minZoom = 0;
        double maxZoom = 0;

        friend bool operator==(const Labels&, const Labels&) = default;
    };

    CString name;
    CString filePath;
    bool isSelectable = false;
    bool hasOwnLook = false;
    bool isVisible = false;
    bool isLabelled = false;
    bool isLimitedByZoom = false;
    double minZoom = 0;
    double maxZoom = 0;
    MapBounds bounds;
    LONG shapeKind = 0;
    LONG sourceKind = 0;
    Labels labels;
    // Whether the layer has no file and is created again with each map. Not saved.
    bool isTemporary = false;

    void fields(RecordFields& record);
    friend bool operator==(const DSMapLayer&, const DSMapLayer&) = default;
};

struct MapCoordSys {
    std::int16_t type = 0;
    std::int16_t datumCode = 0;
    std::array<double, 8> datumParameters{};
    std::int16_t units = 0;
    std::array<double, 9> parameters{};
    MapBounds bounds;
    std::int16_t affineUnits = 0;
    std::array<double, 6> affineCoefficients{};

    void fields(RecordFields& record);
    friend bool operator==(const MapCoordSys&, const MapCoordSys&) = default;
};

class DSGeoset {
public:
    // Returns the layers, from the topmost on.
    const std::vector<DSMapLayer>& layers() const noexcept { return layers_; }
    // Adds a layer at the end, and removes any other of the same name.
    void addLayer(DSMapLayer layer);
    // Returns false if there is no layer of this name.
    bool removeLayer(CString name);
    void removeAllLayers() { layers_.clear(); }
    // Returns -1 if there is no layer of this name.
    LONG findLayer(const CString& name) const;
    // Returns the layer with the regions that have values (`dataLayerIndex`), or null if there is none.
    const DSMapLayer* dataLayer() const;

    WORD dataLayerIndex = 0;
    // The width of the visible part.
    double zoom = 0;
    POINT centre;
    MapCoordSys coordSys;
    // Two texts that are saved, but not used.
    CString firstText;
    CString secondText;

    // Reads or writes all records of the geoset.
    void fields(RecordFields& record);
    friend bool operator==(const DSGeoset&, const DSGeoset&) = default;

private:
    std::vector<DSMapLayer> layers_;
};

}  // namespace varnock
