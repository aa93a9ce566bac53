// What is read of a cube for the members that a record names. Each of these opens the cube when it must.
#pragma once

#include "model/olap/olap_value_grid.h"
#include "rows/values/text_order.h"

namespace varnock {

class DSGridValueBase;
class RDReportDefinition;

// One for each condition of a grid: the key that its field or parameter holds, or the keys of several fields
// with separators. Null is the empty key. A member that the cube doesn't have gives no values; those of fixed
// conditions only tell slices apart.
using OlapSliceMembers = std::vector<CString>;
inline constexpr char16_t olapKeySeparator = u'\x1E';
// The key of a report without records.
inline constexpr TextView noOlapKey = u"\x1D";

// Which keys of a cube a report reads as one value. By other rules a key chooses other members.
struct OlapKeyRules {
    TextOrder texts;
    bool convertsNulls;
    LONG convertDateTimeType;

    explicit OlapKeyRules(const RDReportDefinition& report);
    friend bool operator==(const OlapKeyRules&, const OlapKeyRules&) = default;
};

ErrorNumber readOlapGridCells(RDOlapGridObject& grid, const OlapSliceMembers& members, OlapCellSet& cells);
// Into an empty grid of a chart or map.
ErrorNumber fillChartValueGrid(const RDOlapValueGridDefinition& definition, const OlapSliceMembers& members,
                               DSGridValueBase& values);
// Appends the captions of all members on one level whose ancestor on another level has that caption.
ErrorNumber listMemberCaptions(RDOlapGridObject& grid, const CString& dimension, LONG ancestorLevel,
                               const CString& ancestorCaption, LONG memberLevel,
                               std::vector<CString>& captions);

}  // namespace varnock
