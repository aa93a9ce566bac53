// The values of a map by region, and the regions that its groups stand for.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class DSMapInstance;
class RDAnalysisObject;

struct MapValues {
    // The largest number of columns. The last one has the sums of all further groups.
    static constexpr std::size_t maxColumns = 20;

    struct Row {
        CString name;
        // One for each column.
        std::vector<double> values;
        WORD group = 0;  // its index in the value grid
    };

    // Reads the values of an instance that has a value grid, and leaves out groups without values. The
    // columns are the groups of the second field. Without one, they are the summaries for pies and bars, and
    // otherwise only the first summary. Fails with notSupported if there are no summaries either.
    static ErrorNumber read(const DSMapInstance& instance, MapValues& values);

    std::vector<CString> columns;
    std::vector<Row> rows;
    // Whether the values of rows with the same name are averaged instead of added up.
    bool averages = false;
};

// For each row of a MapValues, the names of the regions that the row stands for.
using RegionLists = std::vector<std::vector<CString>>;

// Returns a row for each region, with the sum of all groups that list it.
MapValues makeGroupGrid(const MapValues& groups, const RegionLists& members);

// Returns the quoted texts behind the field in a condition such as {Orders.Region} in ["North", "South"].
std::vector<CString> parseNamedGroupMembers(TextView condition);
// Returns the regions of each group: those that its definition lists or, without a list, the region with the
// group's name.
RegionLists namedGroupMembers(const RDAnalysisObject& map, const MapValues& groups);

// Returns the number of levels below the one that a map of an OLAP grid shows.
WORD deeperOlapLevelCount(const RDAnalysisObject& map);
// Lists for each group of an OLAP grid its members that are `levelsDown` levels deeper.
ErrorNumber olapGroupMembers(const RDAnalysisObject& map, const MapValues& groups, WORD levelsDown,
                             RegionLists& members);

// Returns the name of the layer in which the regions of each group are combined.
CString combinedLayerName(const RDAnalysisObject& map);

}  // namespace varnock
