#include "totals/olap/olap_slices.h"

#include "database/definition/field_refs.h"
#include "fields/definitions/database_field.h"
#include "model/olap/member_names.h"
#include "model/olap/olap_errors.h"
#include "model/report/report_definition.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

namespace {

const CZComObjectRef* columnOf(const RDFieldDefinition& field) {
    const auto* const ofTable = objectCast<const RDDatabaseFieldDefinition>(&field);
    return ofTable ? dynamic_cast<const CZComObjectRef*>(ofTable->getColumn()) : nullptr;
}

const OlapConnection& openCubeOf(const RDOlapGridObject& grid) {
    return *grid.getCubeInfo()->connection();
}

OlapSliceKey sliceKeyOf(const CString& text, const RDFieldDefinition& field, const OlapKeyRules& rules) {
    // If the report converts nulls to default values, null numbers and booleans become 0, so the key 0 also
    // selects members with a null key. Nulls of other types keep their empty key.
    const ValueType type = field.recordValueType();
    const bool isZero = (isNumericType(type) || type == ValueType::boolean) && text == olapKeyOfNumber(0);
    const CZComObjectRef* const column = columnOf(field);
    const bool isTextOfMoment =
        type == ValueType::string && column && column->column().field.type == ValueType::dateTime;
    return {.text = isTextOfMoment ? olapKeyOfDateTimeText(text) : text,
            .column = column ? column->columnName() : CString(),
            .includesNull = isZero && rules.convertsNulls,
            .includesMoments = type == ValueType::date};
}

std::vector<OlapSliceKey> sliceKeysOf(const RDOlapGridQualifyDimCondition& condition, const CString& name,
                                      const OlapKeyRules& rules) {
    const std::vector<RDFieldDefinition*> fields = condition.getFields();
    if (fields.empty()) return {OlapSliceKey{name}};
    if (fields.size() == 1) return {sliceKeyOf(name, *fields.front(), rules)};
    std::vector<OlapSliceKey> path;
    LONG start = 0;
    for (const RDFieldDefinition* field : fields) {
        const LONG end = name.find(olapKeySeparator, start);
        path.push_back(sliceKeyOf(end < 0 ? name.mid(start) : name.mid(start, end - start), *field, rules));
        start = end < 0 ? name.length() : end + 1;
    }
    return path;
}

// Makes a view of the slice. The grid's own view isn't changed.
ErrorNumber makeViewOfSlice(RDOlapGridObject& grid, const OlapSliceMembers& members, OlapView& view) {
    if (ErrorNumber error = grid.prepareView()) return error;
    if (members.size() < grid.qualifyDimConditions().size()) return setError(errors::notSupported);
    const OlapKeyRules rules(*grid.getReportDefinition());
    view = *grid.getView();
    for (std::size_t index = 0; index < grid.qualifyDimConditions().size(); ++index) {
        const RDOlapGridQualifyDimCondition& condition = grid.qualifyDimConditions()[index];
        if (condition.isFixed()) continue;
        const OlapDimension* dimension = openCubeOf(grid).findDimension(condition.dimensionName());
        if (!dimension) return setError(olapErrors::notInCube, errors::none, condition.dimensionName());
        view.dimension(dimension->name()).slice =
            dimension->findSlice(sliceKeysOf(condition, members[index], rules), rules.texts.ignoresCase());
        if (!condition.isFieldForm()) grid.rememberParameterMember(index, members[index]);
    }
    return errors::none;
}

class OlapChartFiller {
public:
    OlapChartFiller(const OlapCellSet& cells, bool showsCaptions, DSGridValueBase& values)
        : cells_(cells), showsCaptions_(showsCaptions), values_(values) {}

    void fillByTwoDimensions() {
        for (const GridAxis axis : gridAxes) {
            const OlapPositions& positions = cells_.axes[axis];
            if (positions.count == 0 || positions.dimensions.empty()) addLine(axis, {});
            for (DWORD position = 0; position < positions.count && !positions.dimensions.empty(); ++position)
                addLine(axis, textOf(*positions.dimensions.front(), positions.at(position).front()));
        }
        for (const auto& [position, value] : cells_.cells) setValue(position.rows, position.columns, value);
    }

    // Makes each member a series, with a value in the group of its ancestor.
    ErrorNumber fillByAncestors(LONG level) {
        const OlapPositions& positions = cells_.axes.columns;
        const OlapDimension& dimension = *positions.dimensions.front();
        if (positions.count == 0) addLine(GridAxis::columns, {});
        std::vector<std::optional<WORD>> columns;
        for (DWORD position = 0; position < positions.count; ++position) {
            const OlapMemberIndex member = positions.at(position).front();
            const std::optional<OlapMemberIndex> ancestor =
                dimension.findAncestor(member, std::max<LONG>(level, 1));
            if (!ancestor) return setError(errors::notSupported);
            const CString& group = textOf(dimension, *ancestor);
            const std::optional<WORD> known = values_.findLabel(GridAxis::columns, group);
            columns.push_back(known ? known : addLine(GridAxis::columns, group));
            addLine(GridAxis::rows, textOf(dimension, member));
        }
        for (const auto& [position, value] : cells_.cells) {
            if (const std::optional<WORD> column = columns[position.columns])
                setValue(position.columns, *column, value);
        }
        return errors::none;
    }

private:
    const CString& textOf(const OlapDimension& dimension, OlapMemberIndex member) const {
        return showsCaptions_ ? dimension.member(member).caption : dimension.member(member).uniqueName;
    }
    std::optional<WORD> addLine(GridAxis axis, const CString& label) {
        const std::optional<WORD> index = values_.nextIndex(axis);
        if (index) values_.setLabel(axis, *index, label);
        return index;
    }
    void setValue(DWORD row, DWORD column, double value) {
        values_.addValue(static_cast<WORD>(row), static_cast<WORD>(column), 0, value / 100);
    }

    const OlapCellSet& cells_;
    bool showsCaptions_;
    DSGridValueBase& values_;
};

}  // namespace

OlapKeyRules::OlapKeyRules(const RDReportDefinition& report)
    : texts(report),
      convertsNulls(report.databaseSettings.convertNullFieldToDefault),
      convertDateTimeType(report.databaseSettings.convertDateTimeType) {}

ErrorNumber readOlapGridCells(RDOlapGridObject& grid, const OlapSliceMembers& members, OlapCellSet& cells) {
    OlapView view;
    if (ErrorNumber error = makeViewOfSlice(grid, members, view)) return error;
    return view.readCells(openCubeOf(grid), cells);
}

ErrorNumber fillChartValueGrid(const RDOlapValueGridDefinition& definition, const OlapSliceMembers& members,
                               DSGridValueBase& values) {
    RDOlapGridObject* const grid = definition.gridObject();
    if (!grid) return setError(errors::notSupported);
    OlapView view;
    OlapCellSet cells;
    if (ErrorNumber error = makeViewOfSlice(*grid, members, view)) return error;
    if (ErrorNumber error = definition.arrangeView(view)) return error;
    if (ErrorNumber error = view.readCells(openCubeOf(*grid), cells)) return error;
    OlapChartFiller filler(cells, grid->getShowCaptions(), values);
    if (definition.showsOneDimensionTwice()) return filler.fillByAncestors(definition.settings.axes[0].level);
    filler.fillByTwoDimensions();
    return errors::none;
}

ErrorNumber listMemberCaptions(RDOlapGridObject& grid, const CString& dimension, LONG ancestorLevel,
                               const CString& ancestorCaption, LONG memberLevel,
                               std::vector<CString>& captions) {
    if (ErrorNumber error = grid.prepareView()) return error;
    const OlapDimension* const ofCube = openCubeOf(grid).findDimension(dimension);
    if (!ofCube) return setError(olapErrors::notInCube, errors::none, dimension);
    for (OlapMemberIndex index = 0; index < ofCube->members().size(); ++index) {
        if (ofCube->member(index).level != memberLevel) continue;
        const std::optional<OlapMemberIndex> ancestor = ofCube->findAncestor(index, ancestorLevel);
        if (!ancestor) return setError(errors::notSupported);
        if (ofCube->member(*ancestor).caption == ancestorCaption)
            captions.push_back(ofCube->member(index).caption);
    }
    return errors::none;
}

}  // namespace varnock
