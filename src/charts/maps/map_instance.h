// The state of a map for one group of one data source: its layers and view, its pictures, and its own style,
// if it has one.
#pragma once

#include "charts/maps/geoset.h"
#include "charts/maps/map_style.h"
#include "platform/drawing/metafile.h"
#include "records/instances/object_instance.h"

namespace varnock {

class DSGridValueBase;
class RDMapObject;

class DSMapInstance final : public DSObjectInstance {
    VARNOCK_RUNTIME_CLASS(DSMapInstance)

    DSMapInstance();

    RDMapObject& mapObject() const;
    // Returns the instance's own style, or else that of the definition.
    RDMapStyle& getMapStyle() const;
    // Sets the style for this group. For a map outside all groups, sets the style of the definition, because
    // there is only one instance.
    void setMapStyle(RDMapStyle& style);
    void applyStyle(const CZObject& style) override;
    bool hasOwnState() const override { return static_cast<bool>(ownStyle_); }

    // --- The values.
    const DSGridValueBase* getValueGrid() const;
    void setValueGrid(CZObjectWithDependencies* grid) override;
    // Whether the map shows an OLAP grid, or its groups are lists of values. A group may then stand for
    // several regions.
    bool isOlapOrSpecial() const;
    // Returns the name by which the control searches for the region of a group. Returns an empty text if the
    // group has no region.
    CString regionNameOf(const CString& groupName) const;
    // Returns a weak pointer that expires when the instance is deleted, or when `releaseCache` drops its
    // pictures. Any thread can store and release it.
    std::weak_ptr<DSMapInstance> observe() const { return identity_; }

    // --- The pictures. DSMapControl creates missing ones.
    MetafilePtr mapPicture;
    MetafilePtr legendPicture;
    // The largest size, in twips, that the pictures were made for.
    SIZE cachedSize;
    bool hasImage() const { return static_cast<bool>(mapPicture); }
    std::size_t getMemoryUse() const override;
    void releaseCache() override;

    // --- What the control has found out about the values.
    bool hasMap = false;
    bool hasMismatches = false;
    bool hasCombinedLayer = false;
    // The layer for the values. If empty, the control chooses it.
    CString name;
    std::vector<CString> candidateLayers;
    std::vector<CString> unmatchedNames;
    // Names of groups whose regions have other names on the map. `renamingReplacements` has the region's name
    // at the same index, or the group's own name if the group has no region.
    std::vector<CString> renamingSources;
    std::vector<CString> renamingReplacements;

    // --- Geometry.
    DSGeoset geoset;
    // The centre of the first view, and the bounds of everything it showed.
    POINT initialCentre;
    MapBounds frame;
    // The width divided by the height, for the map and for the legend.
    double mapAspect = 1;
    double legendAspect = 1;
    // The share of the object's width that the legend has, on the right.
    double legendFraction = 0.25;
    // The factors by which zooming has changed the size of pies and bars, and the width of bars.
    std::array<double, 2> themeScales{1, 1};

    // Returns the share of the object's width that the legend leaves for the map; 1 if no legend is shown.
    double getFactor() const;
    // Returns the part of the object's rectangle that the legend leaves for the map.
    RECT getMapBox(const RECT& object) const;
    static POINT mapPoint(const RECT& object, POINT point) {
        return {point.x - object.left, point.y - object.top};
    }
    struct Zoom {
        // The size of the selected rectangle as a share of the map's size.
        double factor = 1;
        POINT centre;
    };
    Zoom computeZoom(const RECT& object, const RECT& selection) const;
    // Returns how far the view has moved from the first one, as shares of the width and height of the first
    // view.
    std::array<double, 2> getGeosetRatios() const;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;

private:
    void renewIdentity();
    void fields(RecordFields& record);

    CountedPtr<RDMapStyle> ownStyle_;
    // Points to this instance without owning it, so that `observe` can return weak pointers.
    std::shared_ptr<DSMapInstance> identity_;
};

}  // namespace varnock
