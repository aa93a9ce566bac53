// A graph: its attributes, its texts and its data.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "charts/engine/engine_attributes.h"
#include "platform/text/string.h"

namespace varnock::chart {

struct Scene;

enum class Title { main, sub, footnote, series, groups, data, data2, count };

struct Graph {
    struct Key {
        short attribute;
        Element element;

        friend auto operator<=>(const Key&, const Key&) = default;
    };
    // The bytes of a value. The table of attributes defines their type.
    using Bytes = std::string;

    // Returns the size of an attribute's value; 0 for an unknown attribute.
    static std::size_t sizeOf(short attribute);

    // Returns false for an unknown attribute. A value that an element lacks is taken from its series, its
    // object, the graph or the default, in this order.
    bool read(short attribute, Element element, void* value) const;
    bool write(short attribute, Element element, const void* value);
    // Removes the values that were written to elements for which `matches` returns true.
    void forget(auto matches) {
        if (std::erase_if(attributes_, [&](const auto& entry) { return matches(entry.first); })) changed();
    }
    const std::map<Key, Bytes>& attributes() const { return attributes_; }

    template <class Value>
    Value get(Attribute<Value> attribute, Element element = {}, Value value = {}) const {
        read(attribute.number, element, &value);
        return value;
    }
    template <class Value>
    void set(Attribute<Value> attribute, Element element, const Value& value) {
        write(attribute.number, element, &value);
    }
    short ofSeries(Attribute<SeriesValue> attribute, int series) const {
        return get(attribute, {object::background, short(series)}).value;
    }
    bool hasOwn(short attribute, Element element) const { return attributes_.contains({attribute, element}); }

    const CString& title(Title which) const { return titles_[std::size_t(which)]; }
    void setTitle(Title which, TextView text) { assign(titles_[std::size_t(which)], text); }

    // Sets the numbers of series and groups as the host gives them, not as they are swapped for drawing. If
    // they change, the data is emptied.
    void resize(int series, int groups);
    int seriesCount() const { return int(seriesLabels_.size()); }
    int groupCount() const { return int(groupLabels_.size()); }
    const CString& seriesLabel(int series) const { return seriesLabels_[std::size_t(series)]; }
    const CString& groupLabel(int group) const { return groupLabels_[std::size_t(group)]; }
    std::optional<double> value(int series, int group) const;
    // Return false outside the data.
    bool setSeriesLabel(int series, TextView text);
    bool setGroupLabel(int group, TextView text);
    bool setValue(int series, int group, std::optional<double> value);

    DataInfo info;
    // The last layout; null if anything has changed since.
    std::shared_ptr<const Scene> scene;

private:
    void changed() { scene.reset(); }
    void assign(CString& place, TextView text);
    void store(const Key& key, Bytes bytes);

    std::map<Key, Bytes> attributes_;
    CString titles_[std::size_t(Title::count)];
    std::vector<CString> seriesLabels_;
    std::vector<CString> groupLabels_;
    std::vector<double> values_;  // series by series; NaN if missing
};

// Returns the graph as a file with lines of text.
std::string graphFileOf(const Graph& graph, short fileNumber, bool withData);
// Returns none unless the file is complete and has that number.
std::optional<Graph> graphFromFile(std::string_view file, short fileNumber);

}  // namespace varnock::chart
