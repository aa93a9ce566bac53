// Functions that read the part of a cube that belongs to a record. They open the cube if necessary.
#pragma once

#include "model/olap/olap_value_grid.h"
#include "rows/values/text_order.h"

namespace varnock {

class DSGridValueBase;
class RDReportDefinition;

// Selects a record's slice of the cube: for each condition of the grid, the key of a member. A key that the
// cube doesn't have gives no values. If a condition has several fields, their keys are joined by
// `olapKeySeparator`. The key of null is empty. A condition that is the same for all records has the member's
// name instead.
using OlapSliceMembers = std::vector<CString>;
inline constexpr char16_t olapKeySeparator = u'\x1E';
// Replaces the key if a condition uses a database field, but the report has no records.
inline constexpr TextView noOlapKey = u"\x1D";

// The settings that decide which keys of a cube count as equal. If they change, a key may choose other
// members.
struct OlapKeyRules {
    TextOrder texts;
    bool convertsNulls;
    LONG convertDateTimeType;

    explicit OlapKeyRules(const RDReportDefinition& report);
    friend bool operator==(const OlapKeyRules&, const OlapKeyRules&) = default;
};

ErrorNumber readOlapGridCells(RDOlapGridObject& grid, const OlapSliceMembers& members, OlapCellSet& cells);
// Fills an empty grid of a chart or map.
ErrorNumber fillChartValueGrid(const RDOlapValueGridDefinition& definition, const OlapSliceMembers& members,
                               DSGridValueBase& values);
// Appends the captions of all members on level `memberLevel` whose ancestor on `ancestorLevel` has the
// caption `ancestorCaption`.
ErrorNumber listMemberCaptions(RDOlapGridObject& grid, const CString& dimension, LONG ancestorLevel,
                               const CString& ancestorCaption, LONG memberLevel,
                               std::vector<CString>& captions);

}  // namespace varnock
