// What is read of a cube for the members that a record names. Each of these opens the cube when it must.
#pragma once

#include "model/olap/olap_value_grid.h"

namespace varnock {

class DSGridValueBase;

// One for each condition of a grid. A member that the cube doesn't have gives no values, and so does an empty
// name; those of fixed conditions only tell slices apart.
using OlapSliceMembers = std::vector<CString>;

ErrorNumber readOlapGridCells(RDOlapGridObject& grid, const OlapSliceMembers& members, OlapCellSet& cells);
// Into an empty grid of a chart or map.
ErrorNumber fillChartValueGrid(const RDOlapValueGridDefinition& definition, const OlapSliceMembers& members,
                               DSGridValueBase& values);
// Appends the captions of all members on one level whose ancestor on another level has that caption.
ErrorNumber listMemberCaptions(RDOlapGridObject& grid, const CString& dimension, LONG ancestorLevel,
                               const CString& ancestorCaption, LONG memberLevel,
                               std::vector<CString>& captions);

}  // namespace varnock
