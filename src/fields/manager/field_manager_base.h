// The interface through which field definitions use the manager that owns them.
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

// Everything that distinguishes two summaries of a report.
struct SummarySettings {
    ReportAreaPair* areaPair = nullptr;
    ReportGrid* grid = nullptr;
    ReportValueGrid* valueGrid = nullptr;
    RDFieldDefinition* field = nullptr;
    QVSummaryType operation{};
    RDFieldDefinition* secondField = nullptr;
    WORD operationParameter = 0;
    DWORD hierarchicalType = 0;
    // The group whose total is 100% for a percentage; null for the report.
    ReportAreaPair* whole = nullptr;
    // Whether 100% is the total of the next outer group instead of that of `whole`. Only used if `whole` is
    // the summary's own group.
    bool isOfGroupAround = false;
    // The number of the group whose total is 100%, in cross-tabs, charts and maps only; 0 is the grand total.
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

    // Finds a field by the text between braces: "@" begins the name of a formula, "!" a custom function, "?"
    // a parameter, "#" a running total, "%" an SQL expression, and anything else a database column. If there
    // is none, `field` is null, but only a missing column is an error.
    virtual ErrorNumber findFieldByFormulaName(const CString& text, RDFieldDefinition*& field);
    virtual ErrorNumber getOrCreateSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field);
    virtual ErrorNumber getOrCreateSummaryField(const SummarySettings& settings, RDFieldDefinition*& field);
    // `groupNumber` is explained in fields/definitions/group_name_field.h.
    virtual ErrorNumber getOrCreateGroupNameField(GroupKind kind, WORD groupNumber,
                                                  RDFieldDefinition*& field);

    // Visit the fields from the last to the first. If `visit` returns false, they stop and return false.
    virtual bool forEachDatabaseField(const FieldVisitor& visit);
    virtual bool forEachFormulaField(const FieldVisitor& visit);

    // Makes finding formulas by name fast until `clearFormulaNameIndex`.
    virtual void buildFormulaNameIndex() {}
    virtual void clearFormulaNameIndex() {}
    virtual void setNameCaching(bool) {}
    virtual bool allowsNameCaching() const { return false; }

    // Deletes a field. If a field's `endsWithLastClaim` is true, the field calls this itself as soon as its
    // `isClaimed` is false.
    virtual void deleteField(RDFieldDefinition&) {}
    virtual void deleteFormulaField(RDFormulaFieldDefinitionBase& field);

    // --- References in records (fields/manager/stored_references.h)
    virtual WORD getFieldIndex(const RDFieldDefinition&) const { return 0xFFFF; }
    virtual RDFieldDefinition* getFieldByKindAndIndex(FieldKind, WORD) const { return nullptr; }
    // Called by a loaded field with the references that it has read. Calls the field's
    // `resolveFieldReferences`: at once or, while a whole report is being loaded, after its last field.
    virtual ErrorNumber resolveReferences(RDFieldDefinition& owner, PendingFieldReferences references);
};

}  // namespace varnock
