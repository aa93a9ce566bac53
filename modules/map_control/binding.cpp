#include "binding.h"

#include <cmath>

#include "objects.h"

namespace varnock::map {
namespace {

constexpr std::size_t mostCandidates = 1000;
// Against a host that is never done.
constexpr LONG mostRows = 1 << 20;

std::vector<Row> requestRows(IMapControlEvents& events, const Bstr& dataset, std::size_t fieldCount) {
    std::vector<Row> rows;
    for (LONG number = 1; number <= mostRows; ++number) {
        Row row;
        for (std::size_t field = 1; field <= fieldCount; ++field) {
            Variant cell;
            VARIANT_BOOL done = VARIANT_FALSE;
            const auto fieldNumber = static_cast<std::int16_t>(field);
            if (failed(events.onRequestData(dataset.get(), number, fieldNumber, cell.out(), &done)) || done)
                return rows;
            if (field == 1) {
                row.name = cell.textView();
            } else {
                // Beyond this, sums and differences would be no numbers any more.
                row.values.push_back(cell.vt == VT_R8 && std::abs(cell.r8) < 1e100 ? cell.r8 : 0);
            }
        }
        rows.push_back(std::move(row));
    }
    return rows;
}

void addCandidates(std::vector<Candidate>& candidates, const std::vector<Row>& rows,
                   const LayerContent& content, Candidate candidate) {
    for (const auto& [key, column] : content.keys) {
        std::size_t features = 0;
        candidate.matches = 0;
        for (const Row& row : rows) {
            const std::vector<std::size_t>* found = column.find(row.name);
            if (!found) continue;
            ++candidate.matches;
            features += found->size();
        }
        candidate.key = key;
        candidate.coverage =
            static_cast<LONG>(std::min<std::size_t>(features * 1000 / content.shapes.size(), 1000));
        if (candidate.matches > 0) candidates.push_back(candidate);
    }
}

// The best first.
std::vector<Candidate> findCandidates(const Map& map, const std::vector<Row>& rows,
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
            addCandidates(candidates, rows, *layer->content, {layer->name, 0, 0, {}, layer, {}});
    }
    for (const LayerFile& file : listLayerFiles()) {
        if (isWanted(file.name))
            addCandidates(candidates, rows, *readLayerFile(file), {file.name, 0, 0, {}, {}, file});
    }
    std::ranges::stable_sort(candidates, std::greater(),
                             [](const Candidate& each) { return std::pair(each.matches, each.coverage); });
    if (candidates.size() > mostCandidates) candidates.resize(mostCandidates);
    return candidates;
}

const Candidate* askForChoice(IMapControlEvents& events, const std::vector<Candidate>& candidates) {
    const auto count = static_cast<std::int16_t>(candidates.size());
    std::int16_t choice = 1;
    VARIANT_BOOL cancel = VARIANT_FALSE;
    const Variant offered(static_cast<IDispatch*>(viewOfCandidates(candidates).get()));
    if (failed(events.onResolveDataBind(0, count, offered, &choice, &cancel)) || cancel) return nullptr;
    return choice >= 1 && choice <= count ? &candidates[choice - 1] : nullptr;
}

void reportMismatch(IMapControlEvents& events, const Bstr& dataset, LONG number, const Row& row) {
    BSTR name = Bstr(row.name).detach();
    events.onDataMismatch(dataset.get(), number, &name);
    freeBstr(name);
}

}  // namespace

std::shared_ptr<const Table> bindRows(Map& map, const CString& datasetName, std::vector<Field> fields,
                                      const CString& layerName) {
    const CountedPtr<IMapControlEvents> events = map.events;
    if (!events || fields.empty()) return nullptr;
    const Bstr dataset(datasetName);
    const std::vector<Row> rows = requestRows(*events, dataset, fields.size());
    const std::vector<Candidate> candidates = findCandidates(map, rows, layerName);
    const Candidate* chosen = candidates.empty()  ? nullptr
                              : layerName.empty() ? askForChoice(*events, candidates)
                                                  : &candidates.front();
    if (!chosen) {
        for (LONG number = 1; number <= std::ssize(rows); ++number)
            reportMismatch(*events, dataset, number, rows[number - 1]);
        return nullptr;
    }

    const auto table = std::make_shared<Table>(Table{chosen->layer, std::move(fields), {}});
    if (!table->layer) map.insertLayer(table->layer = Layer::ofFile(chosen->file), 0);
    table->layer->key = chosen->key;
    if (!table->layer->created) map.projectAbout(*table->layer);

    const KeyColumn& column = table->layer->content->keys.at(chosen->key);
    std::map<std::size_t, double> counts;
    for (LONG number = 1; number <= std::ssize(rows); ++number) {
        const Row& row = rows[number - 1];
        const std::vector<std::size_t>* features = column.find(row.name);
        if (!features) {
            reportMismatch(*events, dataset, number, row);
            continue;
        }
        for (const std::size_t feature : *features) {
            ++counts[feature];
            const auto [place, isNew] = table->rows.try_emplace(feature, Row{feature, row.name, row.values});
            for (std::size_t i = 0; !isNew && i < row.values.size(); ++i)
                place->second.values[i] += row.values[i];
        }
    }
    for (auto& [feature, row] : table->rows) {
        for (std::size_t i = 0; i < row.values.size(); ++i) {
            if (table->fields[i + 1].averages) row.values[i] /= counts[feature];
        }
    }
    return table;
}

}  // namespace varnock::map
