// What field definitions see of the manager that owns them.
#pragma once

#include <functional>

#include "fields/definitions/formula_facts.h"
#include "fields/report/report_interface.h"

namespace varnock {

class PendingFieldReferences;
class RDFormulaFieldDefinitionBase;
enum class GroupKind : LONG;
enum class QVSpecialVarType : LONG;
enum class QVSummaryType : LONG;

// Which summary: everything that tells two summaries of a report apart.
struct SummarySettings {
    ReportAreaPair* areaPair = nullptr;
    ReportGrid* grid = nullptr;
    ReportValueGrid* valueGrid = nullptr;
    RDFieldDefinition* field = nullptr;
    QVSummaryType operation{};
    RDFieldDefinition* secondField = nullptr;
    WORD operationParameter = 0;
    DWORD hierarchicalType = 0;
    // Of a percentage of another group's total; none for the report's.
    ReportAreaPair* whole = nullptr;
    // While the summary is that of `whole` itself, it is a share of the group around.
    bool isOfGroupAround = false;
    // In cross-tabs, charts and maps, which know the whole by its number; 0 is the grand total.
    WORD percentageOfLevel = 0;
    DWORD gridPercentageKind = 0;
    bool isPercentage = false;

    friend bool operator==(const SummarySettings&, const SummarySettings&) = default;
};

class RDFieldManagerBase : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDFieldManagerBase)

    using FieldVisitor = std::function<bool(RDFieldDefinition&)>;

    virtual ReportInterface* getReport() const { return nullptr; }
    virtual bool isLive() const { return false; }
    virtual bool defersCompiling() const { return false; }
    virtual FLFormulaInterface* getFormulaEngine() const { return nullptr; }

    // The text between braces: "@" formula, "!" custom function, "?" parameter, "#" running total, "%" SQL
    // expression, anything else a database column. No error and no field when nothing has that name.
    virtual ErrorNumber findFieldByFormulaName(const CString& text, RDFieldDefinition*& field);
    virtual ErrorNumber getOrCreateSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field);
    virtual ErrorNumber getOrCreateSummaryField(const SummarySettings& settings, RDFieldDefinition*& field);
    // The number as in fields/definitions/group_name_field.h.
    virtual ErrorNumber getOrCreateGroupNameField(GroupKind kind, WORD groupNumber,
                                                  RDFieldDefinition*& field);

    // From the last to the first; a visitor that answers false ends the walk, which then answers false.
    virtual bool forEachDatabaseField(const FieldVisitor& visit);
    virtual bool forEachFormulaField(const FieldVisitor& visit);

    // Makes lookups of formulas by name fast for as long as it stands.
    virtual void buildFormulaNameIndex() {}
    virtual void clearFormulaNameIndex() {}
    virtual void setNameCaching(bool) {}
    virtual bool allowsNameCaching() const { return false; }

    // Fields that belong to their users ask for their end when the last claim has gone.
    virtual void deleteField(RDFieldDefinition&) {}
    virtual void deleteFormulaField(RDFormulaFieldDefinitionBase& field);

    // References in records (fields/manager/stored_references.h). A field that was loaded hands over what it
    // refers to, and gets it back in `resolveFieldReferences`: at once, or when all fields are there.
    virtual WORD getFieldIndex(const RDFieldDefinition&) const { return 0xFFFF; }
    virtual RDFieldDefinition* getFieldByKindAndIndex(FieldKind, WORD) const { return nullptr; }
    virtual ErrorNumber resolveReferences(RDFieldDefinition& owner, PendingFieldReferences references);
};

}  // namespace varnock
