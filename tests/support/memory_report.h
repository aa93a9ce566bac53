// The smallest report in which fields and formulas work: a real field manager and a real formula interface,
// over columns without data. It has no document, sections or objects.
#pragma once

#include "fields/definitions/formula_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "fields/report/field_database.h"
#include "fields/report/olap_cubes.h"
#include "fields/report/report_alert.h"
#include "formula/environment/business_calendar.h"
#include "formula/environment/report_formula_interface.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"

namespace varnock {

class MemoryColumn final : public DatabaseColumn {
public:
    MemoryColumn(CString table, CString name, ValueType type, std::size_t position,
                 const CString& description)
        : position(position),
          table_(std::move(table)),
          name_(std::move(name)),
          type_(type),
          description_(description) {}

    void addRef() override { ++count_; }
    void release() override {
        if (--count_ == 0) delete this;
    }
    CString tableName() const override { return table_; }
    CString columnName() const override { return name_; }
    CString description() const override { return description_; }
    ValueType valueType() const override { return type_; }
    DWORD valueLength() const override { return storedLength(type_) ? storedLength(type_) : DWORD{510}; }

    const std::size_t position;

private:
    ~MemoryColumn() override = default;
    CString table_;
    CString name_;
    ValueType type_;
    const CString& description_;
    int count_ = 0;
};

class MemoryParameter final : public DatabaseParameter {
public:
    MemoryParameter(CString name, ValueType type, ValueCopy defaultValue = {})
        : name_(std::move(name)), type_(type), defaultValue_(std::move(defaultValue)) {}

    CString name() const override { return name_; }
    CString promptText() const override { return {}; }
    ValueType valueType() const override { return type_; }
    bool allowsNull() const override { return false; }
    bool allowsMultipleValues() const override { return false; }
    bool allowsDiscreteValues() const override { return true; }
    bool allowsRangeValues() const override { return false; }
    bool isPlacedInGroup() const override { return false; }
    WORD groupNumber() const override { return 0; }
    bool isExclusiveGroup() const override { return true; }
    ErrorNumber getDefaultValue(ValueCopy& value) const override {
        value = defaultValue_;
        return errors::none;
    }
    CString serverType() const override { return {}; }

private:
    CString name_;
    ValueType type_;
    ValueCopy defaultValue_;
};

// A database that has only columns. `Base` is the interface to implement: FieldDatabase for fields alone, or
// ReportDatabase for a whole report.
template <class Base>
class MemoryTables : public Base {
public:
    // The description of every column.
    CString description;
    ColumnDisplay display = ColumnDisplay::name;
    // The results of checking SQL expressions, and the expressions that were checked.
    ErrorNumber expressionError;
    ValueType expressionType = ValueType::string;
    std::vector<CString> checkedExpressions;
    // The parameters of stored procedures, and the parameter fields that the database has created for them.
    std::vector<MemoryParameter> parameters;
    std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> parameterFields;

    void addColumn(const CString& table, const CString& name, ValueType type) {
        columns_.push_back(new MemoryColumn(table, name, type, columns_.size(), description));
    }

    ErrorNumber getColumns(std::vector<DatabaseColumnPtr>& columns) override {
        columns = columns_;
        return errors::none;
    }
    ColumnDisplay getColumnDisplay() const override { return display; }
    ErrorNumber checkSQLExpression(const CString& expression, const std::vector<RDFieldDefinition*>&,
                                   ValueType& type, DWORD& length) override {
        checkedExpressions.push_back(expression);
        type = expressionType;
        length = storedLength(type) ? storedLength(type) : 510;
        return expressionError;
    }
    ErrorNumber getParameters(std::vector<std::unique_ptr<DatabaseParameter>>& declared) override {
        for (const MemoryParameter& one : parameters)
            declared.push_back(std::make_unique<MemoryParameter>(one));
        return errors::none;
    }
    std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields() override {
        return std::exchange(parameterFields, {});
    }

private:
    std::vector<DatabaseColumnPtr> columns_;
};
using MemoryDatabase = MemoryTables<FieldDatabase>;

// A group with its level, counted from 1. Level 0 is the whole report.
class MemoryAreaPair : public ReportAreaPair {
public:
    explicit MemoryAreaPair(LONG level = 0, RDFieldDefinition* field = nullptr, LONG condition = 0)
        : level_(level), field_(field, FieldClaim::hold), condition_(condition) {}

    AreaPairKind areaPairKind() const override {
        return level_ > 0 ? AreaPairKind::group : AreaPairKind::report;
    }
    LONG groupLevel() const override { return level_; }
    RDFieldDefinition* groupField() const override { return field_.get(); }
    LONG groupCondition() const override { return condition_; }
    CString displayName() const override { return field_ ? field_->getName() : CString(u"Report"); }

private:
    LONG level_;
    FieldReference field_;
    LONG condition_;
};

// A cross-tab that only has the fields of its groups.
class MemoryGrid : public ReportGrid {
public:
    explicit MemoryGrid(BYTE number) : number_(number) {}

    std::vector<RDFieldDefinition*> rows;
    std::vector<RDFieldDefinition*> columns;

    BYTE gridNumber() const override { return number_; }
    LONG rowGroupCount() const override { return static_cast<LONG>(rows.size()); }
    LONG columnGroupCount() const override { return static_cast<LONG>(columns.size()); }
    RDFieldDefinition* rowGroupField(LONG index) const override {
        return rows.at(static_cast<std::size_t>(index));
    }
    RDFieldDefinition* columnGroupField(LONG index) const override {
        return columns.at(static_cast<std::size_t>(index));
    }
    const void* currentRowGroupValue(LONG) const override { return nullptr; }
    const void* currentColumnGroupValue(LONG) const override { return nullptr; }

private:
    BYTE number_;
};

class MemoryReport : public ReportInterface {
public:
    explicit MemoryReport(MemoryReport* mainReport = nullptr)
        : main_(mainReport),
          fields_(std::make_unique<RDFieldManager>(this)),
          formulas_(std::make_unique<RDReportFormulaInterface>(this)) {
        setUpError = formulas_->initialize(false);
    }
    virtual ~MemoryReport() {
        groups_.clear();
        fields_.reset();
    }

    void addGroup(RDFieldDefinition& field, LONG condition = 0) {
        groups_.push_back(std::make_unique<MemoryAreaPair>(getGroupCount() + 1, &field, condition));
    }

    MemoryDatabase database;
    RDOLAPCubeManager cubes;
    StringComparison comparison = StringComparison::exact;
    LONG printDate = -1;
    LONG printTime = -1;
    bool loading = false;
    std::vector<CountedPtr<ReportAlert>> alerts;
    std::unique_ptr<BusinessCalendar> calendar;
    ErrorNumber setUpError;
    MemoryGrid* grid = nullptr;
    // The hints of all changes that the document was notified of.
    std::vector<DWORD> changes;

    CZDoc* getDocument() const override { return nullptr; }
    FieldDatabase* getDatabase() const override { return const_cast<MemoryDatabase*>(&database); }
    RDFieldManager* getFieldManager() const override { return fields_.get(); }
    FLFormulaInterface* getFormulaInterface() const override { return formulas_.get(); }
    FontCache* getFontCache() const override { return nullptr; }
    RDOLAPCubeManager* getOlapCubes() const override { return const_cast<RDOLAPCubeManager*>(&cubes); }
    ReportInterface* getMainReport() const override { return main_; }
    bool isLoading() const override { return loading; }
    StringComparison getStringComparisonMode() const override { return comparison; }
    bool getCaseInsensitiveSQLData() const override { return false; }
    LONG getPrintDate() const override { return printDate; }
    LONG getPrintTime() const override { return printTime; }

    LONG getGroupCount() const override { return static_cast<LONG>(groups_.size()); }
    ReportAreaPair* getGroupAreaPair(LONG group) const override {
        return group >= 0 && group < getGroupCount() ? groups_[static_cast<std::size_t>(group)].get()
                                                     : nullptr;
    }
    ReportAreaPair* getReportAreaPair() const override { return &whole_; }
    ReportAreaPair* getAreaPairForLevel(LONG level) const override {
        return level > 0 ? getGroupAreaPair(level - 1) : &whole_;
    }
    ReportGrid* findGrid(BYTE number) const override {
        return grid && grid->gridNumber() == number ? grid : nullptr;
    }
    bool anyGridDemandsGroupOrder() const override { return false; }
    RDFormulaFieldDefinition* getSpecialFormula(SpecialFormula) const override { return nullptr; }
    ReportAlert* findAlertByName(const CString& name) const override {
        for (const auto& alert : alerts) {
            if (compareStringsNoCase(alert->alertName(), name) == 0) return alert.get();
        }
        return nullptr;
    }
    const BusinessCalendar* getBusinessCalendar() const override { return calendar.get(); }
    bool checkFieldUse(const RDFieldDefinition&, const RDFieldDefinition&) const override { return true; }

    void removeFieldFromPlaces(RDFieldDefinition&) override {}
    void rewriteSpecifiedGroups(const ReferenceRewrite&) override {}
    void renameParameterInGrids(const CString&, const CString&) override {}
    void renameHeadings(const CString&, const CString&) override {}
    void setDocumentError(ErrorNumber) override {}
    void announceChange(DWORD hint, CZChangeData*) override { changes.push_back(hint); }
    void setModified() override {}

private:
    MemoryReport* main_;
    mutable MemoryAreaPair whole_;
    std::unique_ptr<RDFieldManager> fields_;
    std::unique_ptr<RDReportFormulaInterface> formulas_;
    std::vector<std::unique_ptr<MemoryAreaPair>> groups_;
};

}  // namespace varnock
