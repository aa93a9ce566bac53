#include "graph.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace varnock::chart {
namespace {

enum class Keying { byElement, bySeries, byAxis };

struct AttributeKind {
    short number;
    Keying keying;
    std::size_t size;
    const void* fallback;
};

namespace defaults {
#define CHART_ATTRIBUTE(number, name, Type, ...) constexpr Type name{__VA_ARGS__};
#include "charts/engine/engine_attributes.inc"
#undef CHART_ATTRIBUTE
}  // namespace defaults

template <class Value>
constexpr Keying keyingOf = std::is_same_v<Value, SeriesValue> ? Keying::bySeries
                            : std::is_same_v<Value, AxisValue> ? Keying::byAxis
                                                               : Keying::byElement;

constexpr AttributeKind attributeKinds[] = {
#define CHART_ATTRIBUTE(number, name, Type, ...) {number, keyingOf<Type>, sizeof(Type), &defaults::name},
#include "charts/engine/engine_attributes.inc"
#undef CHART_ATTRIBUTE
};
static_assert(std::ranges::is_sorted(attributeKinds, {}, &AttributeKind::number));

const AttributeKind* kindOf(short attribute) {
    const auto found = std::ranges::lower_bound(attributeKinds, attribute, {}, &AttributeKind::number);
    return found != std::end(attributeKinds) && found->number == attribute ? found : nullptr;
}

// Returns the element under which attributes are stored. For instance, the fonts of 3D labels are set and
// read with different object numbers.
Element canonical(Element element) {
    switch (element.object) {
        case none:
            element.object = object::background;
            break;
        case object::groupLabelFontRead3D:
            element.object = object::groupLabelFont3D;
            break;
        case object::dataLabelFontRead3D:
            element.object = object::dataLabelFont3D;
            break;
        case object::seriesLabelFontRead3D:
            element.object = object::seriesLabelFont3D;
            break;
    }
    if (element.series < 0) element.series = none;
    if (element.group < 0) element.group = none;
    return element;
}

short leadOf(const void* value) {
    short lead;
    std::memcpy(&lead, value, sizeof lead);
    return lead;
}

constexpr double missingValue = std::numeric_limits<double>::quiet_NaN();
// Larger values are treated as missing, so that sums and differences stay finite.
constexpr double maxValue = 1e290;

}  // namespace

std::size_t Graph::sizeOf(short attribute) {
    const AttributeKind* kind = kindOf(attribute);
    return kind ? kind->size : 0;
}

bool Graph::read(short attribute, Element element, void* value) const {
    const AttributeKind* kind = kindOf(attribute);
    if (!kind) return false;
    const auto [object, series, group] = canonical(element);
    const short lead = kind->keying == Keying::byAxis ? leadOf(value) : series;

    const void* source = kind->fallback;
    for (Element place : {Element{object, lead, group}, Element{object, lead},
                          Element{object::background, lead}, Element{object}, Element{}}) {
        if (const auto found = attributes_.find({attribute, place}); found != attributes_.end()) {
            source = found->second.data();
            break;
        }
    }
    std::memcpy(value, source, kind->size);
    if (kind->keying != Keying::byElement && lead >= 0) std::memcpy(value, &lead, sizeof lead);
    return true;
}

bool Graph::write(short attribute, Element element, const void* value) {
    const AttributeKind* kind = kindOf(attribute);
    if (!kind) return false;
    if (kind->keying != Keying::byElement) element = {object::background, leadOf(value)};
    element = canonical(element);
    if (kind->keying == Keying::bySeries && element.series == none) {
        // A value for all series replaces the values of single series.
        auto single = attributes_.upper_bound({attribute, element});
        while (single != attributes_.end() && single->first.attribute == attribute) {
            single = attributes_.erase(single);
            changed();
        }
    }
    store({attribute, element}, Bytes(static_cast<const char*>(value), kind->size));
    return true;
}

void Graph::store(const Key& key, Bytes bytes) {
    Bytes& place = attributes_[key];
    if (place == bytes) return;
    place = std::move(bytes);
    changed();
}

void Graph::assign(CString& place, TextView text) {
    if (place == text) return;
    place = text;
    changed();
}

void Graph::resize(int series, int groups) {
    groups = std::clamp(groups, 0, maximumCount);
    series = std::clamp(series, 0, std::min(maximumCount, maximumCells / std::max(groups, 1)));
    if (series == seriesCount() && groups == groupCount()) return;
    values_.assign(std::size_t(series * groups), missingValue);
    seriesLabels_.assign(std::size_t(series), {});
    groupLabels_.assign(std::size_t(groups), {});
    changed();
}

std::optional<double> Graph::value(int series, int group) const {
    if (series < 0 || series >= seriesCount() || group < 0 || group >= groupCount()) return std::nullopt;
    const double value = values_[std::size_t(series * groupCount() + group)];
    return std::isnan(value) ? std::nullopt : std::optional(value);
}

bool Graph::setSeriesLabel(int series, TextView text) {
    if (series < 0 || series >= seriesCount()) return false;
    assign(seriesLabels_[std::size_t(series)], text);
    return true;
}

bool Graph::setGroupLabel(int group, TextView text) {
    if (group < 0 || group >= groupCount()) return false;
    assign(groupLabels_[std::size_t(group)], text);
    return true;
}

bool Graph::setValue(int series, int group, std::optional<double> number) {
    if (series < 0 || series >= seriesCount() || group < 0 || group >= groupCount()) return false;
    if (number && !(std::abs(*number) <= maxValue)) number.reset();
    if (number == value(series, group)) return true;
    values_[std::size_t(series * groupCount() + group)] = number.value_or(missingValue);
    changed();
    return true;
}

}  // namespace varnock::chart
