// The values of a map by region, and the regions that its groups stand for.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class DSMapInstance;
class RDAnalysisObject;

struct MapValues {
    // So many groups can be told apart. The last column has the sums of all further ones.
    static constexpr std::size_t mostColumns = 20;

    struct Row {
        CString name;
        // One for each column.
        std::vector<double> values;
        WORD group = 0;  // by its place in the value grid
    };

    // Of an instance that has a value grid, without the groups that have no value. Values without a column's
    // label get that of their summary: notSupported when there is none.
    static ErrorNumber read(const DSMapInstance& instance, MapValues& values);

    std::vector<CString> columns;
    std::vector<Row> rows;
    // The values of rows with the same name are averaged, not added up.
    bool averages = false;
};

// For each row of some values, the names of the regions that it stands for.
using RegionLists = std::vector<std::vector<CString>>;

// A row for each region, with the sum of all the groups that list it.
MapValues makeGroupGrid(const MapValues& groups, const RegionLists& members);

// The quoted texts behind the field of a condition such as {Orders.Region} in ["North", "South"].
std::vector<CString> parseNamedGroupMembers(TextView condition);
// For a map whose groups are named lists of values. A group without a list stands for itself.
RegionLists namedGroupMembers(const RDAnalysisObject& map, const MapValues& groups);

// For a map of an OLAP grid: how many levels of its dimension the grid has below the map's, and the
// members so many levels down.
WORD deeperOlapLevelCount(const RDAnalysisObject& map);
ErrorNumber olapGroupMembers(const RDAnalysisObject& map, const MapValues& groups, WORD levelsDown,
                             RegionLists& members);

// Of the layer in which the regions of each group are one.
CString combinedLayerName(const RDAnalysisObject& map);

}  // namespace varnock
