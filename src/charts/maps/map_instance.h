// What a map keeps for one group of one data source: its layers and view, its pictures, perhaps a style.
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
    // Its own, else the definition's.
    RDMapStyle& getMapStyle() const;
    // A map outside all groups has one instance, so its style goes to the definition.
    void setMapStyle(RDMapStyle& style);
    void applyStyle(const CZObject& style) override;
    bool hasOwnState() const override { return static_cast<bool>(ownStyle_); }

    // --- Its values.
    const DSGridValueBase* getValueGrid() const;
    void setValueGrid(CZObjectWithDependencies* grid) override;
    // Its groups may stand for several regions each.
    bool isOlapOrSpecial() const;
    // By which the control looks for the region of a group; empty for a group that has none.
    CString regionNameOf(const CString& groupName) const;
    // Expires with the instance, and when `releaseCache` drops its pictures. Unlike a dependant, it may be
    // kept and dropped by any thread.
    std::weak_ptr<DSMapInstance> observe() const { return identity_; }

    // --- Its pictures. The control's host makes those that are missing.
    MetafilePtr mapPicture;
    MetafilePtr legendPicture;
    // The largest size, in twips, that the pictures were made for.
    SIZE cachedSize;
    bool hasImage() const { return static_cast<bool>(mapPicture); }
    std::size_t getMemoryUse() const override;
    void releaseCache() override;

    // --- What the control made of the values.
    bool hasMap = false;
    bool hasMismatches = false;
    bool hasCombinedLayer = false;
    // The layer that the values go to; empty leaves the choice to the control.
    CString name;
    std::vector<CString> candidateLayers;
    std::vector<CString> unmatchedNames;
    // Groups that go by other names on the map, index by index. A name that replaces itself has no region.
    std::vector<CString> renamingSources;
    std::vector<CString> renamingReplacements;

    // --- Geometry.
    DSGeoset geoset;
    // The centre of the first view, and all that it showed.
    POINT initialCentre;
    MapBounds frame;
    // Width by height, of the map and of the legend.
    double mapAspect = 1;
    double legendAspect = 1;
    // The legend's share of the object's width, at its right.
    double legendFraction = 0.25;
    // How far zooming has made pies and bars taller and wider.
    std::array<double, 2> themeScales{1, 1};

    // The share of the object's width that the map itself has.
    double getFactor() const;
    // The part of the object's rectangle that the map itself has.
    RECT getMapBox(const RECT& object) const;
    static POINT mapPoint(const RECT& object, POINT point) {
        return {point.x - object.left, point.y - object.top};
    }
    struct Zoom {
        // The selection's size as a share of the map's.
        double factor = 1;
        POINT centre;
    };
    Zoom computeZoom(const RECT& object, const RECT& selection) const;
    // How far the view has moved from the first one, in widths and heights of that.
    std::array<double, 2> getGeosetRatios() const;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;

private:
    void renewIdentity();
    void fields(RecordFields& record);

    CountedPtr<RDMapStyle> ownStyle_;
    // Owns nothing; `observe` watches it.
    std::shared_ptr<DSMapInstance> identity_;
};

}  // namespace varnock
