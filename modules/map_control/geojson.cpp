// Reads the file as a stream of events, because a tree would take ten times the size of the file, or far
// more.
#include "geojson.h"

#include <cmath>
#include <istream>
#include <nlohmann/json.hpp>

#include "platform/text/code_page.h"

namespace varnock::map {
namespace {

// Limits for the memory that a file can take.
constexpr std::size_t deepestNesting = 1000;
constexpr std::size_t maxKeys = 500;
constexpr std::size_t maxKeyValues = 4'000'000;

// The rings of an area or, for a place, one ring with its position.
struct Outline {
    std::vector<Ring> rings;
    bool isPlace = false;
};

// Moves western parts to the east if this makes the map much narrower. Files cut land at the 180th meridian,
// so that its parts are at both ends of the world.
void joinAcrossAntimeridian(std::vector<Outline>& outlines) {
    const auto isWestern = [](const Ring& ring) {
        return std::ranges::all_of(ring, [](Point point) { return point.x < 0; });
    };
    Box given, joined;
    for (const Outline& outline : outlines) {
        for (const Ring& ring : outline.rings) {
            const double turn = isWestern(ring) ? 360 : 0;
            for (const Point point : ring) {
                given.include(point);
                joined.include(Point{point.x + turn, point.y});
            }
        }
    }
    if (joined.width() >= 0.75 * given.width()) return;
    for (Outline& outline : outlines) {
        for (Ring& ring : outline.rings) {
            if (!isWestern(ring)) continue;
            for (Point& point : ring) point.x += 360;
        }
    }
}

// Returns how many degrees the points after this step must be shifted, so that the line takes the short way
// round the world. Returns 0 near a pole, where all ways are short.
double turnBehind(Point from, Point to) {
    constexpr double nearPole = 89;
    const double step = to.x - from.x;
    if (std::abs(step) <= 180 || (std::abs(from.y) > nearPole && std::abs(to.y) > nearPole)) return 0;
    return step > 0 ? -360 : 360;
}

// Continues an outline in the east if it crosses the 180th meridian. Many files don't cut their land there:
// after 179.9 comes -180, which would be a line across the whole map. Leaves outlines unchanged that go round
// a pole or round the whole world.
void followAcrossAntimeridian(Ring& ring) {
    const auto crosses = [](Point from, Point to) { return turnBehind(from, to) != 0; };
    if (std::ranges::adjacent_find(ring, crosses) == ring.end()) return;
    Ring followed = ring;
    Box box;
    double turn = 0;
    for (std::size_t i = 0; i < ring.size(); ++i) {
        if (i > 0) turn += turnBehind(ring[i - 1], ring[i]);
        followed[i].x += turn;
        box.include(followed[i]);
    }
    if (turn + turnBehind(ring.back(), ring.front()) != 0 || box.width() == 0 || box.width() > 360) return;
    for (Point& point : followed) point.x += box.low.x < -180 ? 360 : 0;
    ring = std::move(followed);
}

// A parser that collects the features while it reads the file. An object's members come in any order, so
// geometries and features are evaluated when they end.
class GeoJsonReader final : public nlohmann::json_sax<nlohmann::json> {
public:
    LayerContent finish() {
        joinAcrossAntimeridian(outlines_);
        for (Outline& outline : outlines_) {
            layer_.add(std::make_shared<Shape>(outline.isPlace ? Shape::ofPlace(outline.rings[0][0])
                                                               : Shape::ofRings(std::move(outline.rings))));
        }
        return std::move(layer_);
    }

    bool key(std::string& name) override {
        member_ = name;
        return true;
    }
    bool start_object(std::size_t) override {
        const Place place = placeOfObject();
        // Drops the properties of the collection that contains this feature, because they don't name the
        // feature.
        if (place == Place::feature) keys_.clear();
        return enter(place);
    }
    bool start_array(std::size_t) override {
        numberCount_ = 0;
        return enter(placeOfArray());
    }
    bool end_object() override {
        const Place left = leave();
        if (left == Place::geometry) endGeometry();
        if (left == Place::feature) endFeature();
        return keyValueCount_ <= maxKeyValues;
    }
    bool end_array() override {
        if (leave() == Place::coordinates) endCoordinates();
        return true;
    }

    bool string(std::string& text) override {
        if (here() == Place::geometry && member_ == "type") geometryType_ = text;
        if (isAtKey()) takeKey(text);
        return true;
    }
    bool number_integer(std::int64_t value) override { return takeWholeNumber(value); }
    bool number_unsigned(std::uint64_t value) override { return takeWholeNumber(value); }
    bool number_float(double value, const std::string&) override {
        // Reads numbers such as 6.0 as whole numbers, because tables that know only one kind of number write
        // codes this way.
        if (value == std::trunc(value) && std::abs(value) < 1e15)
            return takeWholeNumber(static_cast<std::int64_t>(value));
        takeCoordinate(value);
        return true;
    }
    bool null() override { return true; }
    bool boolean(bool) override { return true; }
    bool binary(binary_t&) override { return true; }
    bool parse_error(std::size_t, const std::string&, const nlohmann::json::exception&) override {
        return false;
    }

private:
    // The part of the file that is being read. The outermost object counts as a feature, because it may be
    // one.
    enum class Place { outside, feature, features, properties, geometry, geometries, coordinates, ignored };

    Place here() const { return places_.back(); }
    bool enter(Place place) {
        places_.push_back(place);
        return places_.size() <= deepestNesting;
    }
    Place leave() {
        const Place left = here();
        places_.pop_back();
        return left;
    }

    Place placeOfObject() const {
        if (here() == Place::outside || here() == Place::features) return Place::feature;
        if (here() == Place::geometries) return Place::geometry;
        if (here() == Place::feature && member_ == "geometry") return Place::geometry;
        return here() == Place::feature && member_ == "properties" ? Place::properties : Place::ignored;
    }
    Place placeOfArray() const {
        if (here() == Place::coordinates) return Place::coordinates;
        if (here() == Place::geometry && member_ == "coordinates") return Place::coordinates;
        if (here() == Place::geometry && member_ == "geometries") return Place::geometries;
        const bool isOutermost = places_.size() == 2 && here() == Place::feature;
        return isOutermost && member_ == "features" ? Place::features : Place::ignored;
    }

    // --- Keys

    bool isAtKey() const {
        return here() == Place::properties || (here() == Place::feature && member_ == "id");
    }

    bool takeWholeNumber(auto value) {
        if (isAtKey()) takeKey(std::to_string(value));
        takeCoordinate(static_cast<double>(value));
        return true;
    }

    void takeKey(const std::string& text) {
        if (keys_.size() < maxKeys)
            keys_.emplace_back(here() == Place::properties ? member_ : std::string(), text);
    }

    // --- Shapes

    // Stores a coordinate. Heights are ignored.
    void takeCoordinate(double value) {
        if (here() != Place::coordinates) return;
        if (numberCount_ < 2) (numberCount_ == 0 ? position_.x : position_.y) = value;
        ++numberCount_;
    }

    // Ends an array. An array of numbers is a position, and an array of positions a line.
    void endCoordinates() {
        if (numberCount_ == 0) {
            endLine();
        } else if (numberCount_ >= 2 && std::abs(position_.x) <= 360 && std::abs(position_.y) <= 90.5) {
            line_.push_back(position_);
        }
        numberCount_ = 0;
    }

    void endLine() {
        if (!line_.empty()) lines_.emplace_back(line_.begin(), line_.end());
        line_.clear();
    }

    // Adds the geometry to the feature. If there are several, only the areas count or, if there are none, the
    // first place.
    void endGeometry() {
        endLine();
        if (geometryType_ == "Polygon" || geometryType_ == "MultiPolygon") {
            for (Ring& ring : lines_) {
                if (ring.size() < 3) continue;
                if (outline_.isPlace) outline_ = {};
                followAcrossAntimeridian(ring);
                outline_.rings.push_back(std::move(ring));
            }
        } else if (geometryType_ == "Point" || geometryType_ == "MultiPoint") {
            if (outline_.rings.empty() && !lines_.empty()) outline_ = {{Ring{lines_[0][0]}}, true};
        }
        lines_.clear();
        geometryType_.clear();
    }

    void endFeature() {
        if (!outline_.rings.empty()) {
            for (const auto& [name, text] : keys_) {
                if (layer_.keys.size() < maxKeys || layer_.keys.contains(name))
                    layer_.keys[name].add(outlines_.size(), fromUtf8(text));
            }
            keyValueCount_ += keys_.size();
            outlines_.push_back(std::move(outline_));
        }
        outline_ = {};
        keys_.clear();
    }

    LayerContent layer_;
    std::vector<Outline> outlines_;
    std::size_t keyValueCount_ = 0;

    std::vector<Place> places_{Place::outside};
    std::string member_;

    // The properties of the current feature. Its own id has an empty name, because a property may also be
    // called "id".
    std::vector<std::pair<std::string, std::string>> keys_;
    Outline outline_;

    // The current geometry.
    std::string geometryType_;
    std::vector<Ring> lines_;
    Ring line_;
    Point position_;
    std::size_t numberCount_ = 0;
};

}  // namespace

LayerContent readGeoJson(std::istream& file) {
    GeoJsonReader reader;
    return nlohmann::json::sax_parse(file, &reader) ? reader.finish() : LayerContent();
}

}  // namespace varnock::map
