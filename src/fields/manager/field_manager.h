// All fields of a report: makes, finds, renames, saves and deletes them.
#pragma once

#include <memory>
#include <unordered_map>

#include "fields/definitions/field_reference.h"
#include "fields/formats/condition_ids.h"
#include "fields/manager/field_manager_interface.h"
#include "fields/manager/field_renaming.h"
#include "fields/manager/stored_references.h"
#include "fields/report/field_database.h"
#include "fields/report/report_object.h"

namespace varnock {

class FLFormulaVariable;
class RDDatabaseFieldDefinition;
class RDOlapCubeInfo;
class RDOlapDimensionFieldDefinition;
class RDOlapGenerationFieldDefinition;
class RDOlapGridSummaryFieldDefinition;
class RDSQLExpressionFieldDefinition;
// Everything that a parameter or running total is made of, in the headers of their classes.
struct ParameterSettings;
struct RunningTotalSettings;

// Owns its fields, and must end before the report's formula interface, which they still need then.
class RDFieldManager : public RDFieldManagerInterface {
    VARNOCK_RUNTIME_CLASS(RDFieldManager)

    explicit RDFieldManager(ReportInterface* report = nullptr);
    ~RDFieldManager() override;

    // While the report is being read, and when the manager ends.
    bool defersCompiling() const override;
    bool isLive() const override { return !closing_; }
    // The report ends: nobody hears of its fields any more.
    void close() noexcept { closing_ = true; }
    ErrorNumber findFieldByFormulaName(const CString& text, RDFieldDefinition*& field) override;

    // --- Making fields. One that is equal and already there is answered instead of a new one, except for
    // formulas that belong to other objects. After an error there is no field.
    ErrorNumber createDatabaseField(const DatabaseColumnPtr& column, bool create, RDFieldDefinition*& field);
    // By "table.column".
    ErrorNumber findOrCreateDatabaseFieldByName(const CString& text, RDFieldDefinition*& field);
    ErrorNumber getDatabaseFieldByName(const CString& column, const CString& table,
                                       RDFieldDefinition*& field);
    ErrorNumber createFormulaField(const CString& name, RDFormulaFieldDefinition*& field,
                                   FormulaKind kind = FormulaKind::ordinary, LONG attributeCode = 0,
                                   LONG conditionId = 0, RDFieldDefinition* formattedField = nullptr,
                                   ReportObject* formattedObject = nullptr);
    // Makes the formula of a format's option, in use and compiled as soon as the option has it.
    ErrorNumber createConditionFormula(ConditionId option, const CString& text, QVFormulaSyntax syntax,
                                       RDFormulaFieldDefinition*& formula,
                                       RDFieldDefinition* formattedField = nullptr,
                                       ReportObject* formattedObject = nullptr);
    ErrorNumber createCustomFunction(const CString& name, RDCustomFunctionFieldDefinition*& field);
    ErrorNumber createParameterField(const ParameterSettings& settings,
                                     RDPromptingVarFieldDefinition*& field);
    ErrorNumber getOrCreateSQLExpressionField(const CString& name, RDSQLExpressionFieldDefinition*& field);
    ErrorNumber getOrCreateSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field) override;
    ErrorNumber getOrCreateSummaryField(const SummarySettings& settings, RDFieldDefinition*& field) override;
    // For cross-tabs, charts and maps, whose summaries differ once hosts have changed them.
    ErrorNumber createSummaryField(const SummarySettings& settings, RDFieldDefinition*& field);
    ErrorNumber getOrCreateGroupNameField(GroupKind kind, WORD groupNumber,
                                          RDFieldDefinition*& field) override;
    ErrorNumber getOrCreateRunningTotalField(const RunningTotalSettings& settings, RDFieldDefinition*& field);
    ErrorNumber getOrCreateOlapDimensionField(RDOlapCubeInfo& cube, const CString& dimensionName,
                                              RDOlapDimensionFieldDefinition*& field);
    RDOlapDimensionFieldDefinition* findOlapDimensionField(const RDOlapCubeInfo& cube,
                                                           const CString& dimensionName) const;
    ErrorNumber getOrCreateOlapGenerationField(RDOlapDimensionFieldDefinition& dimension, std::int16_t level,
                                               RDOlapGenerationFieldDefinition*& field);
    ErrorNumber getOlapGridSummaryField(RDOlapGridSummaryFieldDefinition*& field);
    // Takes over a field that was made elsewhere.
    template <class T>
    T& add(std::unique_ptr<T> field) {
        T& added = *field;
        takeIn(std::move(field));
        return added;
    }

    // --- Ending them.
    void deleteField(RDFieldDefinition& field) override;
    // Also drops the field from all places of the report; false when the column has no field.
    bool deleteDatabaseField(const DatabaseColumn& column);
    // Old selection formulas that nobody uses any more; true when there were any.
    bool purgeUnusedRecordSelectionFormulas();
    // The whole report file has been read, so that nothing names fields by their places in it any more.
    void purgeUnusedFields();

    // --- Names.
    bool nameExistsInKind(const CString& name, FieldKind kind) const;
    ErrorNumber validateCustomFunctionName(const CString& name) const;
    // A field, or with FieldKind::database a table, has a new name: changes the texts of all formulas.
    void renameInFormulas(const CString& oldName, const CString& newName, FieldKind kind);
    // `updateTexts`: texts of the report that say nothing but the old name follow.
    void renameColumnInFormulas(const CString& table, const CString& oldName, const CString& newName,
                                bool updateTexts);
    bool renameAlertInFormulas(const CString& newName, ReportAlert& alert);
    // Takes the current texts of the functions that came from a repository.
    ErrorNumber refreshCustomFunctions();
    // The report's database changed: the fields of the old column show the new one from now on.
    ErrorNumber remapDatabaseField(const DatabaseColumn& oldColumn, const DatabaseColumnPtr& newColumn,
                                   bool updateTexts);

    // --- Parameters of stored procedures and queries follow what the database declares now.
    ErrorNumber refreshParameters(bool withBrowseFields);
    ErrorNumber refreshDatabaseParameters();
    // The columns whose values parameters offer: looked up or made, and forgotten where there is none.
    void refreshBrowseFields();

    // --- Records.
    void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const override;
    // Into an empty manager; after an error it is of no use.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber resolveReferences(RDFieldDefinition& owner, PendingFieldReferences references) override;
    // By the place in the report file until `purgeUnusedFields`, whatever comes, goes or moves meanwhile.
    RDFieldDefinition* getFieldByKindAndIndex(FieldKind kind, WORD index) const override;
    // When the whole report is there: binds summaries and running totals to their places. All fields stay.
    ErrorNumber finishLoadingFields();

    // --- Summaries that belong to no cross-tab, as hosts count them.
    LONG getSummaryCountOutsideCrossTabs() const;
    RDFieldDefinition* getSummaryOutsideCrossTabs(LONG index) const;
    // True when a formula in use has a shared variable. The list gets each once, with a reference to give
    // back.
    bool collectSharedVariables(std::vector<FLFormulaVariable*>* variables) const;

private:
    void takeIn(std::unique_ptr<RDFieldDefinition> field);
    ErrorNumber takeColumn(ErrorNumber found, const CString& text, const DatabaseColumnPtr& column,
                           RDFieldDefinition*& field);
    bool takeHandedOverParameters();
    void addDatabaseParameter(const DatabaseParameter& declared);
    void endDatabaseParameter(RDPromptingVarFieldDefinition& parameter);
    RDDatabaseFieldDefinition* findFieldOfColumn(const DatabaseColumn& column) const;
    RDPromptingVarFieldDefinition* findParameterBySourceName(const CString& name) const;
    template <class End>
    void endUnclaimedFields(FieldKind kind, End&& end);
    // Every formula that may name other fields, selections among them.
    std::vector<RDFormulaFieldDefinition*> formulasWithText() const;
    // Passes every reference in `formulasWithText`, and in the conditions of specified groups, to `rewrite`.
    void rewriteFormulas(const ReferenceRewrite& rewrite);
    void renameTableInFormulas(const CString& oldAlias, const CString& newAlias);

    std::unordered_map<const RDFieldDefinition*, std::unique_ptr<RDFieldDefinition>> owned_;
    // While the fields are being loaded.
    std::vector<std::pair<RDFieldDefinition*, PendingFieldReferences>> pending_;
    bool loading_ = false;
    std::array<std::vector<FieldReference>, kindCount> placesInFile_;
    bool closing_ = false;
};

}  // namespace varnock
