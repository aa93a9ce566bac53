// A graph of the chart engine, with access to its attributes by name.
#pragma once

#include <type_traits>

#include "charts/engine/engine_attributes.h"
#include "charts/engine/engine_functions.h"
#include "platform/base/counted.h"

namespace varnock {

// Owns a graph, and is shared by a style and the adapter that works on it. Without the engine, there is no
// graph: setting an attribute does nothing, and reading one returns an empty value.
class ChartGraphHolder final : public Counted<ChartGraphHolder> {
public:
    explicit ChartGraphHolder(chart::Graph* graph = nullptr) noexcept : graph_(graph) {}
    ~ChartGraphHolder() {
        if (graph_) chart::FreeGraphPtr(graph_);
    }
    ChartGraphHolder(const ChartGraphHolder&) = delete;
    ChartGraphHolder& operator=(const ChartGraphHolder&) = delete;

    chart::Graph* handle() const noexcept { return graph_; }

    // Reads an attribute of an element, or by default of the whole graph. For a SeriesValue or AxisValue,
    // `value` must name the series or axis.
    template <class Value>
    Value get(chart::Attribute<Value> attribute, chart::Element at = {},
              std::type_identity_t<Value> value = {}) const {
        chart::GetGraphAttr(graph_, 1, at.object, at.series, at.group, attribute.number, &value);
        return value;
    }
    template <class Value>
    void set(chart::Attribute<Value> attribute, const std::type_identity_t<Value>& value,
             chart::Element at = {}) {
        chart::SetGraphAttr(graph_, 1, at.object, at.series, at.group, attribute.number, &value);
    }

    chart::EngineType type() const { return get(chart::attribute::graphType); }

    struct Counts {
        short series = 0;
        short groups = 0;
    };
    Counts drawnCounts() const {
        Counts counts;
        chart::GetSGCount(graph_, 1, &counts.series, &counts.groups);
        return counts;
    }

private:
    chart::Graph* graph_;
};

}  // namespace varnock
