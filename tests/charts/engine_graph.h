// A graph of the chart engine, filled with a table and drawn on paper of its own.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <optional>

#include "charts/engine/chart_templates.h"
#include "charts/engine/engine_attributes.h"
#include "charts/engine/engine_functions.h"
#include "charts/engine/engine_loader.h"
#include "platform/drawing/device_context.h"
#include "support/ink.h"

namespace varnock::chart {

using Table = std::vector<std::vector<std::optional<double>>>;

class EngineGraph {
public:
    static constexpr SIZE pixels{480, 300};

    explicit EngineGraph(EngineType type, TextView look = u"DefaultChart") {
        EXPECT_TRUE(loadChartEngine());
        graph = AllocGraphPtr();
        environment = AllocDrawEnvPtr(0, 0);
        EXPECT_EQ(load(chartTemplate(look)), done);
        set(attribute::graphType, type);
    }
    ~EngineGraph() {
        FreeDrawEnvPtr(environment);
        FreeGraphPtr(graph);
    }

    template <class Value>
    void set(Attribute<Value> attribute, std::type_identity_t<Value> value, Element at = {}) {
        EXPECT_EQ(SetGraphAttr(graph, 1, at.object, at.series, at.group, attribute.number, &value), done);
    }
    template <class Value>
    Value get(Attribute<Value> attribute, Element at = {}, Value value = {}) {
        EXPECT_EQ(GetGraphAttr(graph, 1, at.object, at.series, at.group, attribute.number, &value), done);
        return value;
    }

    void fill(const Table& table, bool hasLongNames = false) {
        const char16_t* series[] = {u"Bicycles", u"Helmets", u"Gloves", u"Saddles and locks"};
        const char16_t* groups[] = {u"North", u"South", u"East", u"West", u"Overseas", u"Islands"};
        const CString more = hasLongNames ? u" and all that lies beyond it" : u"";
        const DataInfo info{.groupCount = short(table[0].size()), .seriesCount = short(table.size())};
        SetGraphDataInfo(graph, &info);
        for (short s = 0; s < info.seriesCount; ++s) {
            SetGraphSeriesLabel(graph, s, (series[s % 4] + more).c_str());
            for (short g = 0; g < info.groupCount; ++g) {
                SetGraphGroupsLabel(graph, g, (groups[g % 6] + more).c_str());
                const auto& value = table[std::size_t(s)][std::size_t(g)];
                _SetGraphRowColData(graph, s, g, value ? &*value : nullptr);
            }
        }
    }

    void drawOn(const BitmapPtr& paper, const RECT& destination) {
        const ScopedHandle port(createBitmapContext(paper));
        DESetPortInfo(environment, port.get(), screenOrPrinterPort);
        DESetDestRect(environment, &destination);
        EXPECT_EQ(DrawTheGraph(environment, graph, 1, 1, 1), done);
    }
    BitmapPtr picture() {
        const BitmapPtr paper = whitePaper(pixels.cx, pixels.cy);
        drawOn(paper, {0, 0, pixels.cx, pixels.cy});
        return paper;
    }
    std::size_t pictureHash() {
        const BitmapPtr paper = picture();
        return std::hash<std::string_view>()(
            {reinterpret_cast<const char*>(paper->row(0)), 4u * pixels.cx * pixels.cy});
    }

    RECT boundsOf(Element element) {
        Node node;
        EXPECT_EQ(GetDetNode(graph, element.object, element.series, element.group, none, &node), 1);
        return node.bounds;
    }

    short load(std::string_view bytes) {
        return withFile([&](Path& path) {
            IOwrite(&path, bytes.data(), LONG(bytes.size()));
            IOseek(&path, 0, 0);
            return Load_TIFFGraphPath(&path, graph, graphFileNumber);
        });
    }
    std::string saved() {
        std::string bytes;
        withFile([&](Path& path) {
            EXPECT_EQ(Save_TIFFGraphPath(&path, graph, graphFileNumber, 1, 0), done);
            bytes.assign(reinterpret_cast<const char*>(GetRamFileBuffer(path.file)),
                         std::size_t(IOseek(&path, 0, 2)));
            return done;
        });
        return bytes;
    }

    Graph* graph;
    Environment* environment;

private:
    short withFile(const std::function<short(Path&)>& work) {
        RamFile* file = AllocRamFile(0);
        CString name;
        varnock::GetRamFileName(file, name);
        Path path;
        EXPECT_EQ(IOopen(&path, name.c_str(), 0, 1), done);
        const short result = work(path);
        IOclose(&path);
        FreeRamFile(file);
        return result;
    }
};

}  // namespace varnock::chart
