// Datasets with their fields, themes and legends.
#include <cmath>

#include "drawing.h"
#include "objects.h"

namespace varnock::map {
namespace {

using ThemePtr = std::shared_ptr<Theme>;
using DatasetPtr = std::shared_ptr<Dataset>;

class FieldsObject final : public MapObject<IMapFields> {
public:
    explicit FieldsObject(std::vector<Field> given) : fields(std::move(given)) {}

    MAP_GET(Count, LONG, fields.size())
    HRESULT Add(VARIANT source, VARIANT name, VARIANT aggregation, VARIANT) override {
        return perform([&] {
            require(fields.size() < 0x7FFF);
            fields.push_back(
                {wholeNumberIn(source), textIn(name), wholeNumberIn(aggregation) == averageValues});
        });
    }

    std::vector<Field> fields;
};

const std::vector<Field>& fieldsIn(const VARIANT& value) {
    return ownObject<FieldsObject>(value.vt == VT_DISPATCH ? value.dispatch : nullptr).fields;
}

// --- Themes

class LegendObject final : public MapObject<IMapLegend> {
public:
    explicit LegendObject(ThemePtr theme) : theme_(std::move(theme)), legend_(theme_->legend) {}

    MAP_PUT(Compact, VARIANT_BOOL, legend_.isCompact = value)
    MAP_PUT(Visible, VARIANT_BOOL, legend_.isVisible = value)
    MAP_PUT(ListsEmptyRanges, VARIANT_BOOL, legend_.listsEmptyRanges = value)
    MAP_PUT(Title, BSTR, legend_.title = bstrView(value))
    MAP_PUT(Subtitle, BSTR, legend_.subtitle = bstrView(value))
    MAP_GET(TitleLook, IMapLook*, viewOfLook(legend_.titleLook))
    MAP_GET(SubtitleLook, IMapLook*, viewOfLook(legend_.subtitleLook))
    MAP_GET(CompactTitleLook, IMapLook*, viewOfLook(legend_.compactTitleLook))
    MAP_GET(EntryLook, IMapLook*, viewOfLook(legend_.entryLook))
    MAP_GET(Width, double, measureLegend(*theme_).x)
    MAP_GET(Height, double, measureLegend(*theme_).y)
    MAP_DIALOG
    HRESULT Paint(LONG context, LONG x, LONG y, LONG width, LONG height) override {
        return perform([&] {
            drawInto(context, x, y, width, height,
                     [&](DeviceContext& device, const RECT& rect) { paintLegend(*theme_, device, rect); });
        });
    }

private:
    ThemePtr theme_;
    Legend& legend_;
};

class RangeObject final : public MapObject<IMapRange> {
public:
    explicit RangeObject(LookPtr look) : look_(std::move(look)) {}

    MAP_GET(Look, IMapLook*, viewOfLook(look_))

private:
    LookPtr look_;
};

class RangesObject final : public MapObject<IMapRanges> {
public:
    explicit RangesObject(ThemePtr theme) : theme_(std::move(theme)) {}

    // Only the looks of the first and the last range have an effect.
    HRESULT Item(VARIANT index, IMapRange** out) override {
        return answer(out, [&] {
            const auto count = static_cast<std::size_t>(theme_->rangeCount);
            const std::size_t range = indexIn(index, count);
            return make<RangeObject>(range == 0           ? theme_->firstRangeLook
                                     : range + 1 == count ? theme_->lastRangeLook
                                                          : std::make_shared<Look>());
        });
    }

private:
    ThemePtr theme_;
};

class ThemeSettingsObject final : public MapObject<IMapThemeSettings> {
public:
    explicit ThemeSettingsObject(ThemePtr theme) : theme_(std::move(theme)) {}

    MAP_PUT(Distribution, std::int16_t, theme_->distribution = Distribution{value})
    MAP_GET(RangeCount, std::int16_t, theme_->rangeCount)
    MAP_PUT(RangeCount, std::int16_t,
            theme_->rangeCount = std::clamp<std::int16_t>(value, 2, Theme::maxRanges))
    MAP_GET(Ranges, IMapRanges*, make<RangesObject>(theme_))
    MAP_PUT(KeepsEmptyRanges, VARIANT_BOOL, theme_->keepsEmptyRanges = value)
    MAP_WITHOUT_EFFECT(Blending, std::int16_t)
    MAP_PUT(LargeDots, std::int16_t, theme_->hasLargeDots = value)
    MAP_PUT(PiesShowTotals, VARIANT_BOOL, theme_->piesShowTotals = value)
    MAP_GET(ChartSize, double, theme_->chartSize)
    MAP_PUT(ChartSize, double, theme_->chartSize = finiteNumber(value))
    MAP_GET(ChartWidth, double, theme_->chartWidth)
    MAP_PUT(ChartWidth, double, theme_->chartWidth = finiteNumber(value))
    MAP_GET(SymbolLook, IMapLook*, viewOfLook(theme_->symbolLook))

private:
    ThemePtr theme_;
};

class ThemeObject final : public MapObject<IMapTheme> {
public:
    explicit ThemeObject(ThemePtr theme) : theme_(std::move(theme)) {}

    MAP_GET(Type, std::int16_t, theme_->type)
    MAP_GET(Legend, IMapLegend*, make<LegendObject>(theme_))
    MAP_GET(Settings, IMapThemeSettings*, make<ThemeSettingsObject>(theme_))
    MAP_DIALOG

private:
    ThemePtr theme_;
};

class ThemesObject final : public MapObject<IMapThemes> {
public:
    explicit ThemesObject(DatasetPtr dataset) : dataset_(std::move(dataset)) {}

    HRESULT Add(VARIANT type, VARIANT fields, VARIANT, VARIANT, IMapTheme** out) override {
        return answer(out, [&] {
            const LONG code = wholeNumberIn(type);
            require(code >= rangeTheme && code <= dotTheme);
            const auto theme = std::make_shared<Theme>();
            theme->type = static_cast<ThemeType>(code);
            theme->table = dataset_->table;
            for (const Field& field : fieldsIn(fields)) {
                require(field.source >= 2 && field.source <= std::ssize(theme->table->fields));
                theme->shown.push_back(static_cast<std::size_t>(field.source - 2));
            }
            require(!theme->shown.empty());
            if (theme->type != pieTheme && theme->type != barTheme)
                theme->shown.erase(theme->shown.begin() + 1, theme->shown.end());
            dataset_->themes.push_back(theme);
            return make<ThemeObject>(theme);
        });
    }
    HRESULT Item(VARIANT index, IMapTheme** out) override {
        return answer(out, [&] {
            return make<ThemeObject>(dataset_->themes[indexIn(index, dataset_->themes.size())]);
        });
    }
    HRESULT RemoveAll() override {
        dataset_->themes.clear();
        return S_OK;
    }

private:
    DatasetPtr dataset_;
};

// --- Datasets

class DatasetObject final : public MapObject<IMapDataset> {
public:
    DatasetObject(MapPtr map, DatasetPtr dataset)
        : map_(std::move(map)), dataset_(std::move(dataset)), table_(*dataset_->table) {}

    MAP_GET(RowCount, LONG, table_.layer->content->shapes.size())
    MAP_GET(Fields, IMapFields*, makeFields(table_.fields))
    MAP_GET(Themes, IMapThemes*, make<ThemesObject>(dataset_))
    MAP_GET(Layer, IMapLayer*, viewOfLayer(map_, table_.layer))
    HRESULT get_Cell(VARIANT row, VARIANT field, VARIANT* out) override {
        return answer(out, [&] {
            const std::size_t column = indexIn(field, table_.fields.size());
            const Row* found = table_.rowOf(indexIn(row, table_.layer->content->shapes.size()));
            if (!found) return Variant();
            return column == 0 ? Variant(found->name) : Variant(found->values[column - 1]);
        });
    }

private:
    MapPtr map_;
    DatasetPtr dataset_;
    const Table& table_;
};

class DatasetsObject final : public MapObject<IMapDatasets> {
public:
    explicit DatasetsObject(MapPtr map) : map_(std::move(map)) {}

    MAP_GET(Count, LONG, map_->datasets.size())
    HRESULT Add(LONG type, VARIANT, VARIANT name, VARIANT nameField, VARIANT, VARIANT layer, VARIANT fields,
                VARIANT, IMapDataset** out) override {
        return answer(out, [&] {
            require(type == unboundDataset && wholeNumberIn(nameField, 1) == 1);
            const auto dataset = std::make_shared<Dataset>();
            dataset->table = bindRows(*map_, textIn(name), fieldsIn(fields), textIn(layer));
            if (!dataset->table) throw Refusal{E_FAIL};
            map_->datasets.push_back(dataset);
            return make<DatasetObject>(map_, dataset);
        });
    }
    HRESULT RemoveAll() override {
        map_->datasets.clear();
        return S_OK;
    }

private:
    MapPtr map_;
};

class CandidateObject final : public MapObject<IMapCandidate> {
public:
    explicit CandidateObject(Candidate candidate) : candidate_(std::move(candidate)) {}

    MAP_GET(LayerName, BSTR, candidate_.layerName)
    MAP_GET(Matches, LONG, candidate_.matches)
    MAP_GET(Coverage, LONG, candidate_.coverage)

private:
    Candidate candidate_;
};

class CandidatesObject final : public MapObject<IMapCandidates> {
public:
    explicit CandidatesObject(std::vector<Candidate> candidates) : candidates_(std::move(candidates)) {}

    HRESULT Item(VARIANT index, IMapCandidate** out) override {
        return answer(out,
                      [&] { return make<CandidateObject>(candidates_[indexIn(index, candidates_.size())]); });
    }

private:
    std::vector<Candidate> candidates_;
};

}  // namespace

CountedPtr<IMapFields> makeFields(std::vector<Field> fields) {
    return make<FieldsObject>(std::move(fields));
}

CountedPtr<IMapDatasets> viewOfDatasets(MapPtr map) {
    return make<DatasetsObject>(std::move(map));
}

CountedPtr<IMapCandidates> viewOfCandidates(std::vector<Candidate> candidates) {
    return make<CandidatesObject>(std::move(candidates));
}

}  // namespace varnock::map
