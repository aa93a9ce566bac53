// What fields and formulas ask of the report that holds them. The report definition implements it.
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

// Header and footer of the page, the report or a group, or the details. Summaries belong to one.
class ReportAreaPair : public CZObjectWithDependencies {
public:
    virtual AreaPairKind areaPairKind() const = 0;
    // -1 page, 0 report, then the groups from 1.
    virtual LONG groupLevel() const = 0;
    virtual RDFieldDefinition* groupField() const = 0;
    virtual LONG groupCondition() const = 0;
    virtual CString displayName() const = 0;
};

// A cross-tab or OLAP grid, as far as summaries and group names in it need it.
class ReportGrid : public CZObjectWithDependencies {
public:
    virtual BYTE gridNumber() const = 0;
    virtual LONG rowGroupCount() const = 0;
    virtual LONG columnGroupCount() const = 0;
    virtual RDFieldDefinition* rowGroupField(LONG index) const = 0;
    virtual RDFieldDefinition* columnGroupField(LONG index) const = 0;
    // The value of the group that is shown at the moment, in the layout of its field; none without one.
    virtual const void* currentRowGroupValue(LONG index) const = 0;
    virtual const void* currentColumnGroupValue(LONG index) const = 0;
};

// The report object that shows a grid; old files name it in place of the grid.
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

// Selection and search formulas that belong to the report itself; references to them carry 0x8000 + their
// kind.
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

    // While a report is being read, formulas don't compile.
    virtual bool isLoading() const = 0;
    virtual StringComparison getStringComparisonMode() const = 0;
    virtual bool getCaseInsensitiveSQLData() const = 0;
    // -1 when not set.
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
    // The alert whose condition or message the formula is; none for other formulas.
    virtual ReportAlert* findAlertOfFormula(const RDFormulaFieldDefinitionBase&) const { return nullptr; }
    // The topmost document's; none when it has none.
    virtual const BusinessCalendar* getBusinessCalendar() const { return nullptr; }
    // The type of the values in a row or column, given by its name, of the grid that the object stands in.
    virtual bool getGridValueType(ReportObject&, const CString&, ValueType&) const { return false; }
    virtual DSFieldDataValue* getObjectValueSource(ReportObject&, const CString&) const { return nullptr; }

    // May the formula refer to the field, given what it refers to already?
    virtual bool checkFieldUse(const RDFieldDefinition& field, const RDFieldDefinition& formula) const = 0;

    virtual void removeFieldFromPlaces(RDFieldDefinition& field) = 0;
    // The conditions of specified groups, in the report's groups, cross-tabs and charts.
    virtual void rewriteSpecifiedGroups(const ReferenceRewrite& rewrite) = 0;
    // In OLAP grids, whose conditions may name parameters.
    virtual void renameParameterInGrids(const CString& oldName, const CString& newName) = 0;
    // Texts that say nothing but a column's name.
    virtual void renameHeadings(const CString& oldColumn, const CString& newColumn) = 0;
    virtual void setDocumentError(ErrorNumber error) = 0;
    // The document's change notification; `change` carries what changed, or nothing.
    virtual void announceChange(DWORD hint, CZChangeData* change) = 0;
    virtual void setModified() = 0;
    // The parameters changed: the values that were given for them follow.
    virtual ErrorNumber syncParameterValues() { return errors::none; }

protected:
    ~ReportInterface() = default;
};

}  // namespace varnock
