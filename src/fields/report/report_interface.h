// The interface through which fields and formulas use their report. `RDReportDefinition` implements it.
#pragma once

#include "fields/manager/field_renaming.h"
#include "fields/report/report_object.h"
#include "fields/value_types.h"
#include "foundation/objects/dependants.h"

namespace varnock {

class CZChangeData;
class CZDoc;
class FieldDatabase;
class FontManager;
class RDFieldDefinition;
class RDFieldManager;
class RDFormulaFieldDefinition;
class RDOLAPCubeManager;
class ReportAlert;
class FLFormulaInterface;
class DSFieldDataValue;
class RDFormulaFieldDefinitionBase;
struct BusinessCalendar;

// The fonts of a report, as its printer draws them.
using FontCache = FontManager;

enum class AreaPairKind : LONG { none = 0, page = 1, report = 2, group = 3, details = 4 };

// The header and footer of the page, the report or a group, or the details area. Each summary belongs to such
// a pair.
class ReportAreaPair : public CZObjectWithDependencies {
public:
    virtual AreaPairKind areaPairKind() const = 0;
    // Returns -1 for the page and 0 for the report; groups count from 1.
    virtual LONG groupLevel() const = 0;
    virtual RDFieldDefinition* groupField() const = 0;
    virtual LONG groupCondition() const = 0;
    virtual CString displayName() const = 0;
};

// A cross-tab or OLAP grid, with only what its summaries and group names need.
class ReportGrid : public CZObjectWithDependencies {
public:
    virtual BYTE gridNumber() const = 0;
    virtual LONG rowGroupCount() const = 0;
    virtual LONG columnGroupCount() const = 0;
    virtual RDFieldDefinition* rowGroupField(LONG index) const = 0;
    virtual RDFieldDefinition* columnGroupField(LONG index) const = 0;
    // Return the value of the group that is currently shown, in the stored layout of its field, or null.
    virtual const void* currentRowGroupValue(LONG index) const = 0;
    virtual const void* currentColumnGroupValue(LONG index) const = 0;
};

// The report object that shows a grid. Old files refer to it instead of the grid.
class ReportGridHolder {
public:
    virtual ReportGrid& reportGrid() = 0;

protected:
    ~ReportGridHolder() = default;
};

// The groups and values behind a chart or map.
class ReportValueGrid : public CZObjectWithDependencies {
public:
    virtual LONG groupCount() const = 0;
    virtual RDFieldDefinition* groupField(LONG index) const = 0;
};

enum class StringComparison : WORD { exact = 0, ignoreCase = 1 };

// Selection and search formulas that belong to the report itself. References to them have the index 0x8000
// plus the kind.
enum class SpecialFormula : WORD {
    recordSelection = 1,
    groupSelection = 2,
    recordSearch = 3,
    groupSearch = 4,
    additionalSelection = 10
};

class ReportInterface {
public:
    virtual CZDoc* getDocument() const = 0;
    virtual FieldDatabase* getDatabase() const = 0;
    virtual RDFieldManager* getFieldManager() const = 0;
    virtual FLFormulaInterface* getFormulaInterface() const = 0;
    virtual FontCache* getFontCache() const = 0;
    virtual RDOLAPCubeManager* getOlapCubes() const = 0;
    // The containing report of a subreport.
    virtual ReportInterface* getMainReport() const = 0;

    // Whether the report is being loaded. Formulas don't compile until it is finished.
    virtual bool isLoading() const = 0;
    virtual StringComparison getStringComparisonMode() const = 0;
    virtual bool getCaseInsensitiveSQLData() const = 0;
    // Return -1 if not set.
    virtual LONG getPrintDate() const = 0;
    virtual LONG getPrintTime() const = 0;

    virtual LONG getGroupCount() const = 0;
    virtual ReportAreaPair* getGroupAreaPair(LONG group) const = 0;
    virtual ReportAreaPair* getReportAreaPair() const = 0;
    virtual ReportAreaPair* getAreaPairForLevel(LONG level) const = 0;
    virtual ReportGrid* findGrid(BYTE number) const = 0;
    virtual bool anyGridDemandsGroupOrder() const = 0;
    virtual RDFormulaFieldDefinition* getSpecialFormula(SpecialFormula which) const = 0;
    virtual ReportAlert* findAlertByName(const CString& name) const = 0;
    // Returns the alert that has the formula as its condition or message; null for other formulas.
    virtual ReportAlert* findAlertOfFormula(const RDFormulaFieldDefinitionBase&) const { return nullptr; }
    // Returns the calendar of the topmost document, or null.
    virtual const BusinessCalendar* getBusinessCalendar() const { return nullptr; }
    // Return the value type, or the current value, of a named row or column in the grid that contains the
    // object.
    virtual bool getGridValueType(ReportObject&, const CString&, ValueType&) const { return false; }
    virtual DSFieldDataValue* getObjectValueSource(ReportObject&, const CString&) const { return nullptr; }

    // Whether an alert's formula may also use the field, given the fields that it already uses.
    virtual bool checkFieldUse(const RDFieldDefinition& field, const RDFieldDefinition& formula) const = 0;

    virtual void removeFieldFromPlaces(RDFieldDefinition& field) = 0;
    // Calls `rewrite` for each reference in the formulas of specified groups: groups that the author has made
    // by hand, in the report itself, a cross-tab or a chart.
    virtual void rewriteSpecifiedGroups(const ReferenceRewrite& rewrite) = 0;
    // Renames a parameter in the conditions of OLAP grids.
    virtual void renameParameterInGrids(const CString& oldName, const CString& newName) = 0;
    // Changes text objects whose whole text is the old name of the column.
    virtual void renameHeadings(const CString& oldColumn, const CString& newColumn) = 0;
    virtual void setDocumentError(ErrorNumber error) = 0;
    // Notifies the document of a change. `change` has the details, or is null.
    virtual void announceChange(DWORD hint, CZChangeData* change) = 0;
    virtual void setModified() = 0;
    // Updates the values given for parameters after the parameters have changed.
    virtual ErrorNumber syncParameterValues() { return errors::none; }

protected:
    ~ReportInterface() = default;
};

}  // namespace varnock
