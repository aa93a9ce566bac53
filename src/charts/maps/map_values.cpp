/*
 * Turns the value grid of a map into rows of numbers and finds out which regions each row stands
 * for. `MapValues::read` makes a row for each group, and `namedGroupMembers` or `olapGroupMembers`
 * then lists the regions of these rows. `makeGroupGrid` joins both into one row for each region.
 * Rows and lists are matched by index alone, so the lists must be made from the same `MapValues`
 * and in the same order.
 */
#include "charts/maps/map_values.h"

#include <unordered_map>

#include "charts/maps/map_instance.h"
#include "charts/maps/map_object.h"
#include "fields/definitions/summary_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "totals/chart_values/chart_value_grid.h"
#include "totals/olap/olap_slices.h"

namespace varnock {

namespace {

constexpr LONG othersMessage = 16882;
constexpr LONG combinedLayerPrefix = 17397;

const RDOlapValueGridDefinition* olapValuesOf(const RDAnalysisObject& map) {
    return objectCast<const RDOlapValueGridDefinition>(map.getValueGridDefinition());
}

// Returns null past the last summary.
const RDFieldDefinition* mappedSummaryOf(const RDAnalysisObject& map, WORD index) {
    // Grids of cross-tabs and OLAP cubes offer only one summary here, so each index above 0 gives
    // null. `read` relies on that null to end its loop over the summaries.
    const RDValueGridDefinitionBase* definition = map.getValueGridDefinition();
    if (const auto* ofCrossTab = objectCast<const RDCrossTabValueGridDefinition>(definition))
        return index == 0 ? ofCrossTab->getSummaryField() : nullptr;
    if (const RDOlapValueGridDefinition* ofCube = olapValuesOf(map))
        return index == 0 && ofCube->gridObject() ? ofCube->gridObject()->getSummaryField(0) : nullptr;
    const auto* standard = objectCast<const RDStandardValueGridDefinition>(definition);
    return standard ? standard->getSummaryField(index) : nullptr;
}

}  // namespace

// In a map's grid, the values are transposed, but the labels aren't: each region has a row of values, and its
// name is a column label.
ErrorNumber MapValues::read(const DSMapInstance& instance, MapValues& values) {
    const DSGridValueBase& grid = *instance.getValueGrid();
    const RDMapObject& map = instance.mapObject();
    const auto* summary = objectCast<const RDSummaryFieldDefinition>(mappedSummaryOf(map, 0));
    values = {};
    values.averages = summary && summary->operation() == QVSummaryType::average;
    // `compared` keeps the full number of groups, while `columns` stops at 20. With 25 groups, the
    // last column gets the text for the others and later receives the values of groups 19 to 24,
    // counted from 0.
    WORD compared = grid.getColumnCount();
    for (WORD column = 0; column < compared && column < maxColumns; ++column)
        values.columns.push_back(grid.getLabel(GridAxis::rows, column));
    if (compared > maxColumns) values.columns.back() = messageText(othersMessage);

    // Without a second group, pies and bars compare the summaries.
    const bool showsSummaries = compared == 0;
    const MapThemeKind theme = instance.getMapStyle().themeKind;
    const bool comparesSummaries = theme == MapThemeKind::pies || theme == MapThemeKind::bars;
    // The first summary is taken for every theme, and further ones only for pies and bars: with
    // three summaries, pies get three columns and ranges get one.
    for (; showsSummaries && (comparesSummaries || compared == 0) && mappedSummaryOf(map, compared);
         ++compared)
        values.columns.push_back(mappedSummaryOf(map, compared)->getHeadingName(false));
    // Also protects the next line, where the size of an empty list minus 1 would wrap around to a
    // huge index.
    if (compared == 0) return setError(errors::notSupported);

    const std::size_t last = values.columns.size() - 1;
    for (WORD region = 0; region < grid.getRowCount(); ++region) {
        // Stores the index in the grid, because the position in `rows` differs from it as soon as
        // a region is left out.
        Row row{grid.getLabel(GridAxis::columns, region), std::vector<double>(last + 1), region};
        bool hasValue = false;
        int valuesOfLast = 0;
        for (WORD column = 0; column < compared; ++column) {
            // The last index selects the summary. With a second group the first summary is read
            // for each column, and without one the only column is read for each summary.
            const double* value = std::get_if<double>(showsSummaries ? grid.getCellValue(region, 0, column)
                                                                     : grid.getCellValue(region, column, 0));
            // A cell without a number is neither added as 0 nor counted for the average.
            if (!value) continue;
            hasValue = true;
            valuesOfLast += column >= last;
            row.values[std::min<std::size_t>(column, last)] += *value;
        }
        // Only the last column can collect several values, so it alone needs a division: averages
        // of 10, 20 and 60 become 90 / 3 = 30. This weights each group equally, however many
        // records it has.
        if (values.averages && valuesOfLast > 1) row.values[last] /= valuesOfLast;
        // Leaves out regions without values, because with 0 they would be among the smallest.
        if (hasValue) values.rows.push_back(std::move(row));
    }
    return errors::none;
}

MapValues makeGroupGrid(const MapValues& groups, const RegionLists& members) {
    MapValues regions{groups.columns, {}, groups.averages};
    std::unordered_map<CString, std::size_t> rowsByName;
    for (std::size_t group = 0; group < members.size(); ++group) {
        for (const CString& member : members[group]) {
            // Finds the row of the region or reserves the next free index for it, so regions keep
            // the order in which they are first listed. If North is in one group with 5 and in
            // another with 7, its single row gets 12. These rows leave `group` at 0, so it is no
            // index into the value grid here.
            const auto [place, isNew] = rowsByName.try_emplace(member, regions.rows.size());
            if (isNew) regions.rows.push_back({member, std::vector<double>(groups.columns.size())});
            std::vector<double>& sums = regions.rows[place->second].values;
            for (std::size_t column = 0; column < sums.size(); ++column)
                sums[column] += groups.rows[group].values[column];
        }
    }
    return regions;
}

std::vector<CString> parseNamedGroupMembers(TextView condition) {
    std::vector<CString> members;
    // Starts behind the field name, so that quotes within its braces aren't taken for texts.
    // Without a closing brace, the search starts past the end and the list stays empty.
    std::size_t at = condition.find(u'}');
    for (;;) {
        at = condition.find_first_of(u"\"'", at);
        if (at == condition.npos) return members;
        // Only the quote that opened the text can close it, so the other kind is an ordinary
        // character inside.
        const char16_t quote = condition[at++];
        CString& member = members.emplace_back();
        // In a quoted text, a quote is written twice.
        while (at < condition.size()) {
            const char16_t character = condition[at++];
            // A quote followed by the same quote belongs to the text: "North ""A""" gives North
            // "A". A text without a closing quote extends to the end of the condition.
            if (character == quote && (at == condition.size() || condition[at] != quote)) break;
            if (character == quote) ++at;
            member += character;
        }
    }
}

RegionLists namedGroupMembers(const RDAnalysisObject& map, const MapValues& groups) {
    // The cast isn't checked and the specified groups are dereferenced, so this may be called only
    // for a standard grid whose first field has such groups.
    const auto& definition = static_cast<const RDStandardValueGridDefinition&>(*map.getValueGridDefinition());
    std::unordered_map<CString, TextView> conditions;
    for (const RDValueRange& group : definition.getGroupOptions(0).specifiedGroups()->ranges)
        conditions.try_emplace(group.name, group.formula);
    RegionLists members;
    for (const MapValues::Row& row : groups.rows) {
        const auto found = conditions.find(row.name);
        // A row that has no definition, such as a group that collects the remaining values, stands
        // for the region with its own name.
        members.push_back(found == conditions.end() ? std::vector{row.name}
                                                    : parseNamedGroupMembers(found->second));
    }
    return members;
}

WORD deeperOlapLevelCount(const RDAnalysisObject& map) {
    const RDOlapValueGridDefinition* definition = olapValuesOf(map);
    if (!definition || definition->settings.levelMode == OlapChartSettings::allLevels) return 0;
    const LONG shown = definition->settings.axes[0].level;
    const std::optional<OlapAxisDimension> dimension = definition->findAxisDimension(0);
    constexpr LONG maxLevels = 64;
    // If level 2 of 5 is shown, 3 levels are deeper. At the last level, or without a dimension,
    // there are none. The limit of 64 keeps the result within a `WORD`.
    return dimension && shown > 0 && shown < dimension->lastLevel
               ? static_cast<WORD>(std::min(dimension->lastLevel - shown, maxLevels))
               : 0;
}

ErrorNumber olapGroupMembers(const RDAnalysisObject& map, const MapValues& groups, WORD levelsDown,
                             RegionLists& members) {
    const RDOlapValueGridDefinition& definition = *olapValuesOf(map);
    const auto& [dimension, level] = definition.settings.axes[0];
    // Creates an empty list for each row first, so that the lists match the rows by index. The
    // first failure ends the loop and leaves the later lists empty.
    members.assign(groups.rows.size(), {});
    for (std::size_t row = 0; row < members.size(); ++row) {
        // The target level counts from the shown one: level 1 with `levelsDown` 2 lists the
        // captions of level 3 below the member with the row's name.
        if (ErrorNumber error = listMemberCaptions(*definition.gridObject(), dimension, level,
                                                   groups.rows[row].name, level + levelsDown, members[row]))
            return error;
    }
    return errors::none;
}

CString combinedLayerName(const RDAnalysisObject& map) {
    const CString prefix = messageText(combinedLayerPrefix);
    // A cube names the layer after its dimension and a standard grid after its first group field.
    // If there is neither, the prefix alone is the name.
    if (const RDOlapValueGridDefinition* ofCube = olapValuesOf(map))
        return prefix + ofCube->settings.axes[0].dimension;
    const auto* standard = objectCast<const RDStandardValueGridDefinition>(map.getValueGridDefinition());
    const RDFieldDefinition* field = standard ? standard->getConditionField(0) : nullptr;
    return field ? prefix + field->getName() : prefix;
}

}  // namespace varnock
