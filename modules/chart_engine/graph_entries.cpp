// The module's functions for graphs: creating and deleting them, and their attributes, texts and data.
#include "chart_data.h"
#include "charts/engine/engine_functions.h"
#include "number_text.h"

namespace varnock::chart {
namespace {

short answerFor(bool succeeded) {
    return succeeded ? done : failed;
}

TextView givenText(const char16_t* text) {
    return text ? text : u"";
}

short putTitle(Graph* graph, Title which, const char16_t* text) {
    if (graph) graph->setTitle(which, givenText(text));
    return answerFor(graph);
}

short takeTitle(const Graph* graph, Title which, char16_t* text) {
    if (!graph || !text) return failed;
    text[graph->title(which).view().copy(text, titleBufferLength - 1)] = 0;
    return done;
}

}  // namespace

short InitTDGLIB() {
    return done;
}

short FiniTDGLIB() {
    return done;
}

Graph* AllocGraphPtr() {
    return new Graph;
}

Graph* Clone_TIFFGraph(Graph* graph) {
    return graph ? new Graph(*graph) : nullptr;
}

void FreeGraphPtr(Graph* graph) {
    delete graph;
}

short GetGraphAttr(Graph* graph, short, short object, short series, short group, short number, void* value) {
    return answerFor(graph && value && graph->read(number, {object, series, group}, value));
}

short SetGraphAttr(Graph* graph, short, short object, short series, short group, short number,
                   const void* value) {
    return answerFor(graph && value && graph->write(number, {object, series, group}, value));
}

short GetGraphAttrSI(Graph* graph, short, short number, void* value) {
    return answerFor(graph && value && graph->read(number, {}, value));
}

short SetGraphAttrSI(Graph* graph, short, short number, const void* value) {
    return answerFor(graph && value && graph->write(number, {}, value));
}

void InitAdvFormat(NumberFormat* format) {
    if (format) *format = defaultNumberFormat();
}

// Removes the attributes of all series from `count` on.
short TrimSeries(Graph* graph, short count) {
    if (graph)
        graph->forget([&](const Graph::Key& key) {
            return key.element.series >= count && key.attribute != attribute::floorGrid3D.number &&
                   key.attribute != attribute::sideGrid3D.number &&
                   key.attribute != attribute::backGrid3D.number;
        });
    return answerFor(graph);
}

#define TITLE_ENTRIES(Name, which)                             \
    short SetGraph##Name(Graph* graph, const char16_t* text) { \
        return putTitle(graph, which, text);                   \
    }                                                          \
    short GetGraph##Name(Graph* graph, char16_t* text) {       \
        return takeTitle(graph, which, text);                  \
    }
TITLE_ENTRIES(Title, Title::main)
TITLE_ENTRIES(SubTitle, Title::sub)
TITLE_ENTRIES(FootNote, Title::footnote)
TITLE_ENTRIES(SeriesTitle, Title::series)
TITLE_ENTRIES(GroupsTitle, Title::groups)
TITLE_ENTRIES(Y1AxisTitle, Title::data)
TITLE_ENTRIES(Y2AxisTitle, Title::data2)
#undef TITLE_ENTRIES

void GetGraphDataInfo(Graph* graph, DataInfo* info) {
    if (!graph || !info) return;
    *info = graph->info;
    info->seriesCount = short(graph->seriesCount());
    info->groupCount = short(graph->groupCount());
}

short SetGraphDataInfo(Graph* graph, const DataInfo* info) {
    if (!graph || !info) return failed;
    graph->info = *info;
    graph->resize(info->seriesCount, info->groupCount);
    return done;
}

// Creates nothing, because the layout makes as many risers as the data needs.
short CreateRisers(Graph* graph, short count) {
    return answerFor(graph && count >= 0);
}

short GetSGCount(Graph* graph, short asDrawn, short* series, short* groups) {
    if (!graph || !series || !groups) return failed;
    const ChartData data(*graph);
    *series = short(asDrawn ? data.seriesCount() : graph->seriesCount());
    *groups = short(asDrawn ? data.groupCount() : graph->groupCount());
    return done;
}

short SetGraphSeriesLabel(Graph* graph, short series, const char16_t* text) {
    return answerFor(graph && graph->setSeriesLabel(series, givenText(text)));
}

short SetGraphGroupsLabel(Graph* graph, short group, const char16_t* text) {
    return answerFor(graph && graph->setGroupLabel(group, givenText(text)));
}

short SetGraphRowColData(Graph* graph, short series, short group, double value) {
    return answerFor(graph && graph->setValue(series, group, value));
}

short _SetGraphRowColData(Graph* graph, short series, short group, const double* value) {
    return answerFor(graph && graph->setValue(series, group, value ? std::optional(*value) : std::nullopt));
}

void GetGraphDocSize(Graph*, double* width, double* height) {
    if (width && height) *width = *height = documentExtent;
}

}  // namespace varnock::chart
