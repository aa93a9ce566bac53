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
struct ParameterSettings;
struct RunningTotalSettings;

// Owns its fields. Must be deleted before the report's formula interface, which the fields still need in
// their destructors.
class RDFieldManager : public RDFieldManagerInterface {
    VARNOCK_RUNTIME_CLASS(RDFieldManager)

    explicit RDFieldManager(ReportInterface* report = nullptr);
    ~RDFieldManager() override;

    // True while the report is being loaded, and after `close`.
    bool defersCompiling() const override;
    bool isLive() const override { return !closing_; }
    // Called when the report closes. After this, the report isn't notified when the use of a field begins or
    // ends.
    void close() noexcept { closing_ = true; }
    ErrorNumber findFieldByFormulaName(const CString& text, RDFieldDefinition*& field) override;

    // --- Creating fields
    // If an equal field exists, these functions return it instead of a new one, except for formulas that
    // belong to other objects. After an error, `field` is null.
    ErrorNumber createDatabaseField(const DatabaseColumnPtr& column, bool create, RDFieldDefinition*& field);
    // Takes a name such as "table.column".
    ErrorNumber findOrCreateDatabaseFieldByName(const CString& text, RDFieldDefinition*& field);
    ErrorNumber getDatabaseFieldByName(const CString& column, const CString& table,
                                       RDFieldDefinition*& field);
    ErrorNumber createFormulaField(const CString& name, RDFormulaFieldDefinition*& field,
                                   FormulaKind kind = FormulaKind::ordinary, LONG attributeCode = 0,
                                   LONG conditionId = 0, RDFieldDefinition* formattedField = nullptr,
                                   ReportObject* formattedObject = nullptr);
    // Creates a formula for a format option. Assigning it to the option marks it as used and compiles it.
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
    // Creates a summary even if an equal one exists. Cross-tabs, charts and maps don't share summaries,
    // because hosts can change each summary.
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
    // Adds a field that was created elsewhere, and takes ownership.
    template <class T>
    T& add(std::unique_ptr<T> field) {
        T& added = *field;
        takeIn(std::move(field));
        return added;
    }

    // --- Deleting fields
    void deleteField(RDFieldDefinition& field) override;
    // Deletes the field of the column, with the report objects that use it. Returns false if the column has
    // no field.
    bool deleteDatabaseField(const DatabaseColumn& column);
    // Deletes old selection formulas that are no longer in use. Returns whether there were any.
    bool purgeUnusedRecordSelectionFormulas();
    // Called when the whole report file is loaded. Deletes unused condition formulas, and unused summaries
    // without a field or a place. Forgets the indices that fields had in the file.
    void purgeUnusedFields();

    // --- Names
    bool nameExistsInKind(const CString& name, FieldKind kind) const;
    ErrorNumber validateCustomFunctionName(const CString& name) const;
    // Updates all formulas after a field or, with FieldKind::database, a table was renamed.
    void renameInFormulas(const CString& oldName, const CString& newName, FieldKind kind);
    // With `updateTexts`, also changes text objects whose whole text is the old name.
    void renameColumnInFormulas(const CString& table, const CString& oldName, const CString& newName,
                                bool updateTexts);
    bool renameAlertInFormulas(const CString& newName, ReportAlert& alert);
    // Updates the functions that came from a repository to their current texts.
    ErrorNumber refreshCustomFunctions();
    // Makes the field of `oldColumn` show `newColumn`, after the report's database has changed.
    ErrorNumber remapDatabaseField(const DatabaseColumn& oldColumn, const DatabaseColumnPtr& newColumn,
                                   bool updateTexts);

    // --- Updating the parameters of stored procedures and queries from the database
    ErrorNumber refreshParameters(bool withBrowseFields);
    ErrorNumber refreshDatabaseParameters();
    // Finds or creates the database columns from which parameters offer values. If a column doesn't exist,
    // clears its name in the parameter.
    void refreshBrowseFields();

    // --- Records
    void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const override;
    // Loads into an empty manager, which can't be used after an error.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber resolveReferences(RDFieldDefinition& owner, PendingFieldReferences references) override;
    // Until `purgeUnusedFields`, `index` is the field's index in the report file, even if fields were added,
    // deleted or moved since.
    RDFieldDefinition* getFieldByKindAndIndex(FieldKind kind, WORD index) const override;
    // Connects summaries and running totals with their groups and cross-tabs when the whole report is loaded.
    // Charts connect their own summaries (`takeStoredPlace`). Deletes no fields.
    ErrorNumber finishLoadingFields();

    // --- Summaries outside cross-tabs, as hosts count them
    LONG getSummaryCountOutsideCrossTabs() const;
    RDFieldDefinition* getSummaryOutsideCrossTabs(LONG index) const;
    // Whether a formula in use has shared variables. Adds each variable to the list once, with a reference
    // that the caller must release.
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
    // Returns all formulas that may name other fields, including the selections.
    std::vector<RDFormulaFieldDefinition*> formulasWithText() const;
    // Passes every reference in the report's formulas to `rewrite`. Includes the formulas of specified
    // groups, which the report's author has made by hand.
    void rewriteFormulas(const ReferenceRewrite& rewrite);
    void renameTableInFormulas(const CString& oldAlias, const CString& newAlias);

    std::unordered_map<const RDFieldDefinition*, std::unique_ptr<RDFieldDefinition>> owned_;
    // References of loaded fields, which are resolved when all fields are loaded.
    std::vector<std::pair<RDFieldDefinition*, PendingFieldReferences>> pending_;
    bool loading_ = false;
    std::array<std::vector<FieldReference>, kindCount> placesInFile_;
    bool closing_ = false;
};

}  // namespace varnock
