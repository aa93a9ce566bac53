// Layers with their features, labels and looks.
#include <cmath>

#include "objects.h"

namespace varnock::map {
namespace {

class LookObject final : public MapObject<IMapLook> {
public:
    explicit LookObject(LookPtr given) : look(std::move(given)) {}

    MAP_GET(TextFont, IFontDisp*, look->textFont)
    MAP_GET(SymbolFont, IFontDisp*, look->symbolFont)
    MAP_PUT(FillColour, LONG, look->fillColour = static_cast<COLORREF>(value) & white)
    MAP_PUT(SymbolColour, LONG, look->symbolColour = static_cast<COLORREF>(value) & white)
    MAP_PUT(SymbolEdgeColour, LONG, look->symbolEdgeColour = static_cast<COLORREF>(value) & white)
    MAP_WITHOUT_EFFECT(SymbolCharacter, std::int16_t)
    MAP_WITHOUT_EFFECT(SymbolKind, LONG)
    MAP_WITHOUT_EFFECT(SymbolName, BSTR)
    MAP_WITHOUT_EFFECT(SymbolSize, LONG)
    MAP_WITHOUT_EFFECT(SymbolNumber, std::int16_t)
    MAP_WITHOUT_EFFECT(FirstSymbolFlag, VARIANT_BOOL)
    MAP_WITHOUT_EFFECT(SecondSymbolFlag, VARIANT_BOOL)
    MAP_WITHOUT_EFFECT(ThirdSymbolFlag, VARIANT_BOOL)
    MAP_WITHOUT_EFFECT(FourthSymbolFlag, VARIANT_BOOL)
    MAP_WITHOUT_EFFECT(FifthSymbolFlag, VARIANT_BOOL)

    LookPtr look;
};

struct Feature {
    // 0 for a feature that belongs to no layer.
    LONG number = 0;
    CString key;
    std::shared_ptr<const Shape> shape;

    static Feature of(const Layer& layer, std::size_t index) {
        return {static_cast<LONG>(index + 1), layer.keyOf(index), layer.content->shapes[index]};
    }
};

class FeatureObject final : public MapObject<IMapFeature> {
public:
    explicit FeatureObject(Feature given) : feature(std::move(given)) {}

    MAP_GET(Number, LONG, feature.number)
    MAP_GET(Key, BSTR, feature.key)
    MAP_PUT(Key, BSTR, feature.key = bstrView(value))

    Feature feature;
};

class FeaturesObject final : public MapObject<IMapFeatures> {
public:
    FeaturesObject(MapPtr map, LayerPtr layer) : map_(std::move(map)), layer_(std::move(layer)) {}

    MAP_GET(Count, LONG, features.size())
    MAP_GET(Bounds, IMapRectangle*, makeRectangle(map_->projection(bounds())))
    HRESULT Item(VARIANT index, IMapFeature** out) override {
        return answer(out, [&] { return make<FeatureObject>(features[indexIn(index, features.size())]); });
    }
    HRESULT Add(IMapFeature* feature) override {
        return perform([&] { features.push_back(ownObject<FeatureObject>(feature).feature); });
    }
    HRESULT AddByNumber(LONG number) override {
        return perform([&] {
            features.push_back(
                Feature::of(*layer_, indexIn(Variant(number), layer_->content->shapes.size())));
        });
    }

    std::vector<Feature> features;

private:
    Box bounds() const {
        Box all;
        for (const Feature& feature : features) all.include(feature.shape->bounds);
        return all;
    }

    MapPtr map_;
    LayerPtr layer_;
};

class FeatureFactoryObject final : public MapObject<IMapFeatureFactory> {
public:
    // Combines the areas of the features. If they are all places, returns the middle of these.
    HRESULT Combine(IMapFeatures* features, VARIANT, IMapFeature** out) override {
        return answer(out, [&] {
            std::vector<Ring> rings;
            Box places;
            for (const Feature& part : ownObject<FeaturesObject>(features).features) {
                rings.insert(rings.end(), part.shape->rings.begin(), part.shape->rings.end());
                places.include(part.shape->anchor);
            }
            require(!places.isEmpty());
            Shape whole = rings.empty() ? Shape::ofPlace(places.centre()) : Shape::ofRings(std::move(rings));
            return make<FeatureObject>(Feature{0, {}, std::make_shared<Shape>(std::move(whole))});
        });
    }
};

class LabelsObject final : public MapObject<IMapLabels> {
public:
    explicit LabelsObject(LayerPtr layer) : layer_(std::move(layer)) {}

    MAP_GET(Look, IMapLook*, viewOfLook(layer_->labels.look))
    MAP_PROPERTY(LimitedByZoom, VARIANT_BOOL, layer_->labels.zoomLimits.apply)
    MAP_PROPERTY(MinZoom, double, layer_->labels.zoomLimits.min)
    MAP_PROPERTY(MaxZoom, double, layer_->labels.zoomLimits.max)
    MAP_PROPERTY(MayOverlap, VARIANT_BOOL, layer_->labels.mayOverlap)
    MAP_PROPERTY(MayRepeat, VARIANT_BOOL, layer_->labels.mayRepeat)
    MAP_PROPERTY(MaxLabels, std::int16_t, layer_->labels.maxCount)

private:
    LayerPtr layer_;
};

class LayerObject final : public MapObject<IMapLayer> {
public:
    LayerObject(MapPtr map, LayerPtr layer) : map_(std::move(map)), layer_(std::move(layer)) {}

    MAP_GET(Name, BSTR, layer_->name)
    MAP_GET(File, BSTR, layer_->fileName)
    MAP_GET(Labels, IMapLabels*, make<LabelsObject>(layer_))
    MAP_GET(Look, IMapLook*, viewOfLook(layer_->look))
    MAP_PUT(Look, IMapLook*, layer_->look = ownObject<LookObject>(value).look)
    MAP_PROPERTY(Labelled, VARIANT_BOOL, layer_->isLabelled)
    MAP_PROPERTY(Visible, VARIANT_BOOL, layer_->isVisible)
    MAP_PROPERTY(Selectable, VARIANT_BOOL, layer_->isSelectable)
    MAP_PROPERTY(HasOwnLook, VARIANT_BOOL, layer_->hasOwnLook)
    MAP_PROPERTY(LimitedByZoom, VARIANT_BOOL, layer_->zoomLimits.apply)
    MAP_PROPERTY(MinZoom, double, layer_->zoomLimits.min)
    MAP_PROPERTY(MaxZoom, double, layer_->zoomLimits.max)
    MAP_GET(ShapeKind, std::int16_t,
            content().hasAreas || content().shapes.empty() ? regionShapes : pointShapes)
    MAP_GET(SourceKind, std::int16_t, layer_->created ? memoryLayer : fileLayer)
    MAP_GET(Bounds, IMapRectangle*, makeRectangle(map_->projection(content().bounds)))

    HRESULT AddFeature(IMapFeature* feature, IMapFeature** out) override {
        return answer(out, [&] {
            const Feature& given = ownObject<FeatureObject>(feature).feature;
            if (!layer_->created) throw Refusal{E_ACCESSDENIED};
            const std::size_t index = layer_->created->add(given.shape);
            layer_->created->keys[layer_->key].add(index, given.key);
            return make<FeatureObject>(Feature::of(*layer_, index));
        });
    }
    HRESULT EveryFeature(IMapFeatures** out) override {
        return answer(out, [&] { return select([](const Shape&) { return true; }); });
    }
    HRESULT NewCollection(IMapFeatures** out) override {
        return answer(out, [&] { return make<FeaturesObject>(map_, layer_); });
    }
    // Returns the features at the point, the nearest first.
    HRESULT FeaturesAt(IMapPoint* point, IMapFeatures** out) override {
        return answer(out, [&] {
            const Point metres = placeOf(point), degrees = map_->projection.inverse()(metres);
            const auto distanceOf = [&](const Shape& shape) {
                const Point position = map_->projection(shape.anchor);
                return std::hypot(position.x - metres.x, position.y - metres.y);
            };
            const double reach = map_->zoom / 30;
            const auto found = select([&](const Shape& shape) {
                if (shape.isPlace()) return distanceOf(shape) <= reach;
                return shape.bounds.overlaps({degrees, degrees}) && isInside(degrees, shape.rings);
            });
            std::ranges::stable_sort(found->features, {},
                                     [&](const Feature& each) { return distanceOf(*each.shape); });
            return found;
        });
    }

private:
    const LayerContent& content() const { return *layer_->content; }

    template <class Test>
    CountedPtr<FeaturesObject> select(Test isWanted) const {
        const auto selected = make<FeaturesObject>(map_, layer_);
        for (std::size_t i = 0; i < content().shapes.size(); ++i) {
            if (isWanted(*content().shapes[i])) selected->features.push_back(Feature::of(*layer_, i));
        }
        return selected;
    }

    MapPtr map_;
    LayerPtr layer_;
};

class LayersObject final : public MapObject<IMapLayers> {
public:
    explicit LayersObject(MapPtr map) : map_(std::move(map)) {}

    MAP_GET(Count, LONG, map_->layers.size())
    MAP_DIALOG
    HRESULT Item(VARIANT index, IMapLayer** out) override {
        return answer(out,
                      [&] { return viewOfLayer(map_, map_->layers[indexIn(index, map_->layers.size())]); });
    }
    // Adds an empty layer if the file is missing, so that later layers keep their positions.
    HRESULT Add(BSTR file, VARIANT position, IMapLayer** out) override {
        return answer(out, [&] { return insert(Layer::ofFile(findLayerFile(bstrView(file))), position); });
    }
    HRESULT Create(BSTR name, VARIANT, VARIANT position, VARIANT, VARIANT, IMapLayer** out) override {
        return answer(out, [&] { return insert(Layer::inMemory(bstrView(name)), position); });
    }
    HRESULT RemoveAll() override {
        map_->removeLayers();
        return S_OK;
    }

private:
    CountedPtr<IMapLayer> insert(const LayerPtr& layer, const VARIANT& position) {
        map_->insertLayer(layer, wholeNumberIn(position));
        return viewOfLayer(map_, layer);
    }

    MapPtr map_;
};

}  // namespace

CountedPtr<IMapLook> viewOfLook(LookPtr look) {
    return make<LookObject>(std::move(look));
}

CountedPtr<IMapLayers> viewOfLayers(MapPtr map) {
    return make<LayersObject>(std::move(map));
}

CountedPtr<IMapLayer> viewOfLayer(MapPtr map, LayerPtr layer) {
    return make<LayerObject>(std::move(map), std::move(layer));
}

CountedPtr<IMapFeatureFactory> makeFeatureFactory() {
    return make<FeatureFactoryObject>();
}

}  // namespace varnock::map
