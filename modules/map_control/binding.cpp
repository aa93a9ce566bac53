#include "binding.h"

#include <cmath>

#include "objects.h"
#include "platform/base/exact_number.h"
#include "platform/storage/read_failures.h"

namespace varnock::map {
namespace {

constexpr std::size_t maxCandidates = 1000;
// Limits the number of rows, for hosts whose rows never end.
constexpr LONG maxRows = 1 << 20;

// Whether a call to the host has succeeded. Throws if it failed for a temporary reason, such as a lack of
// memory: the map would otherwise silently lack data.
bool isAnswered(HRESULT result) {
    if (isFailureOfMachine(result)) throw COleException(result);
    return !failed(result);
}

std::vector<Row> requestRows(IMapControlEvents& events, const Bstr& dataset, std::size_t fieldCount) {
    std::vector<Row> rows;
    for (LONG number = 1; number <= maxRows; ++number) {
        Row row;
        for (std::size_t field = 1; field <= fieldCount; ++field) {
            Variant cell;
            VARIANT_BOOL done = VARIANT_FALSE;
            const auto fieldNumber = static_cast<std::int16_t>(field);
            if (!isAnswered(events.onRequestData(dataset.get(), number, fieldNumber, cell.out(), &done)) ||
                done)
                return rows;
            if (field == 1) {
                row.name = cell.textView();
            } else {
                // Replaces huge values by 0, so that sums and differences stay finite.
                row.values.push_back(cell.vt == VT_R8 && std::abs(cell.r8) < 1e100 ? cell.r8 : 0);
            }
        }
        rows.push_back(std::move(row));
    }
    return rows;
}

void addCandidates(std::vector<Candidate>& candidates, const std::vector<SoughtName>& names,
                   const LayerContent& content, Candidate candidate) {
    for (const auto& [key, column] : content.keys) {
        const auto matches = static_cast<std::size_t>(
            std::ranges::count_if(names, [&](const SoughtName& name) { return column.find(name); }));
        if (matches == 0) continue;
        candidate.key = key;
        candidate.matches = static_cast<LONG>(matches);
        candidate.coverage =
            static_cast<LONG>(std::min<std::size_t>(matches * 1000 / content.shapes.size(), 1000));
        candidate.nameCount = column.nameCount();
        candidates.push_back(candidate);
    }
}

// Returns the candidates, the best first. If two properties match equally well, prefers the one with more
// different values: the name of a region is a better match than that of its country, which many regions
// share.
std::vector<Candidate> findCandidates(const Map& map, const std::vector<SoughtName>& names,
                                      const CString& layerName) {
    std::vector<Candidate> candidates;
    std::vector<CString> seen;
    const auto isWanted = [&](const CString& name) {
        const CString comparable = comparableName(name);
        if (!layerName.empty() && comparable != comparableName(layerName)) return false;
        if (std::ranges::find(seen, comparable) != seen.end()) return false;
        seen.push_back(comparable);
        return true;
    };
    for (const LayerPtr& layer : map.layers) {
        if (isWanted(layer->name))
            addCandidates(candidates, names, *layer->content, {layer->name, 0, 0, 0, {}, layer, {}});
    }
    for (const LayerFile& file : listLayerFiles()) {
        if (isWanted(file.name))
            addCandidates(candidates, names, *readLayerFile(file), {file.name, 0, 0, 0, {}, {}, file});
    }
    std::ranges::stable_sort(candidates, std::greater(), [](const Candidate& each) {
        return std::tuple(each.matches, each.coverage, each.nameCount);
    });
    if (candidates.size() > maxCandidates) candidates.resize(maxCandidates);
    return candidates;
}

const Candidate* askForChoice(IMapControlEvents& events, const std::vector<Candidate>& candidates) {
    const auto count = static_cast<std::int16_t>(candidates.size());
    std::int16_t choice = 1;
    VARIANT_BOOL cancel = VARIANT_FALSE;
    const Variant offered(static_cast<IDispatch*>(viewOfCandidates(candidates).get()));
    if (!isAnswered(events.onResolveDataBind(0, count, offered, &choice, &cancel)) || cancel) return nullptr;
    return choice >= 1 && choice <= count ? &candidates[choice - 1] : nullptr;
}

void reportMismatch(IMapControlEvents& events, const Bstr& dataset, LONG number, const Row& row) {
    BSTR name = Bstr(row.name).detach();
    const HRESULT result = events.onDataMismatch(dataset.get(), number, &name);
    freeBstr(name);
    isAnswered(result);
}

// Adds the values to the row of their region, and returns its index.
std::size_t addToRegion(Table& table, const std::vector<std::size_t>& features, const Row& given) {
    const auto [place, isNew] = table.rowsByFeature.try_emplace(features.front(), table.rows.size());
    const std::size_t index = place->second;
    if (!isNew) {
        std::ranges::transform(table.rows[index].values, given.values, table.rows[index].values.begin(),
                               std::plus());
        return index;
    }
    Row& row = table.rows.emplace_back(Row{features, given.name, given.values});
    std::ranges::stable_sort(row.features, std::greater(), [&](std::size_t feature) {
        return table.layer->content->shapes[feature]->extent;
    });
    for (const std::size_t feature : features) table.rowsByFeature[feature] = index;
    return index;
}

}  // namespace

std::shared_ptr<const Table> bindRows(Map& map, const CString& datasetName, std::vector<Field> fields,
                                      const CString& layerName) {
    const CountedPtr<IMapControlEvents> events = map.events;
    if (!events || fields.empty()) return nullptr;
    const Bstr dataset(datasetName);
    const std::vector<Row> rows = requestRows(*events, dataset, fields.size());
    std::vector<SoughtName> names;
    for (const Row& row : rows) names.emplace_back(row.name);
    const std::vector<Candidate> candidates = findCandidates(map, names, layerName);
    const Candidate* chosen = candidates.empty()  ? nullptr
                              : layerName.empty() ? askForChoice(*events, candidates)
                                                  : &candidates.front();
    if (!chosen) {
        for (LONG number = 1; number <= std::ssize(rows); ++number)
            reportMismatch(*events, dataset, number, rows[number - 1]);
        return nullptr;
    }

    const auto table = std::make_shared<Table>(Table{chosen->layer, std::move(fields), {}, {}});
    if (!table->layer) map.insertLayer(table->layer = Layer::ofFile(chosen->file), 0);
    table->layer->key = chosen->key;
    if (!table->layer->created) map.projectAbout(*table->layer);

    const KeyColumn& column = table->layer->content->keys.at(chosen->key);
    std::vector<double> counts;
    for (LONG number = 1; number <= std::ssize(rows); ++number) {
        const Row& row = rows[number - 1];
        const std::vector<std::size_t>* features = column.find(names[number - 1]);
        if (!features) {
            reportMismatch(*events, dataset, number, row);
            continue;
        }
        const std::size_t region = addToRegion(*table, *features, row);
        counts.resize(table->rows.size());
        ++counts[region];
    }
    for (std::size_t region = 0; region < counts.size(); ++region) {
        std::vector<double>& values = table->rows[region].values;
        for (std::size_t i = 0; i < values.size(); ++i) {
            if (table->fields[i + 1].averages) values[i] /= counts[region];
            values[i] = roundToExactDigits(values[i]);
        }
    }
    return table;
}

}  // namespace varnock::map
