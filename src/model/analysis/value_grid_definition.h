// Definitions of the values that a chart or map shows: the base of all kinds, and the base of those made of
// groups and summaries.
#pragma once

#include <memory>
#include <vector>

#include "fields/report/report_interface.h"
#include "model/groups/group_options.h"

namespace varnock {

class RDAreaPair;
class RDReportDefinition;

// The numbers are stored.
enum class ValueGridKind : LONG { detail = 0, group = 1, crossTab = 2, olap = 3 };

// Where the groups and series of a chart come from in a grid. The numbers are stored.
enum class ValueGridLayout : LONG { rows = 0, columns = 1, rowsByColumns = 2, columnsByRows = 3, none = 4 };

// The base class for definitions of the values that a chart or map shows. Summaries may belong to a
// definition instead of an area pair, and are notified when the definition is deleted.
class RDValueGridDefinitionBase : public ReportValueGrid {
    VARNOCK_RUNTIME_CLASS(RDValueGridDefinitionBase)

    // Reads a definition of any kind. Fails with notSupported if the next record is of another type.
    static ErrorNumber createFromStream(TslvStream& stream, RDReportDefinition& report,
                                        std::unique_ptr<RDValueGridDefinitionBase>& definition);
    ~RDValueGridDefinitionBase() override;

    RDReportDefinition& report() const noexcept { return *report_; }
    virtual ValueGridKind getKind() const = 0;
    // Returns the level of the group whose records are shown; 0 is the whole report.
    WORD groupLevel() const noexcept { return groupLevel_; }
    virtual void attachAreaPair(const RDAreaPair* pair);
    virtual void setAnalysisId(WORD) {}

    virtual bool isSingleSeries() const = 0;
    virtual WORD getConditionCount() const = 0;
    virtual ValueGridLayout getLayout() const { return ValueGridLayout::columns; }
    // Whether there is something to show and no field is missing.
    virtual bool isComplete() const { return true; }
    // Whether everything that the values need is known while the records are read.
    virtual bool isComputableWhileReading() const { return false; }
    virtual bool isComputableForFooter() const { return true; }
    virtual void collectFields(FieldCollector& collector) const = 0;

    // Called when the whole report is loaded, to find the objects that the file names by number.
    virtual ErrorNumber finishReading() { return errors::none; }
    ErrorNumber save(TslvStream& stream) const final;

    LONG groupCount() const override { return 0; }
    RDFieldDefinition* groupField(LONG) const override { return nullptr; }

protected:
    explicit RDValueGridDefinitionBase(RDReportDefinition* report) : report_(report) {}
    // Reads or writes all records of the definition.
    virtual void fields(RecordFields& record) = 0;

    WORD groupLevel_ = 0;

private:
    RDReportDefinition* report_;
};

class RDStandardValueGridDefinition : public RDValueGridDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDStandardValueGridDefinition)

    // --- The values. Getters return null past the end.
    WORD getSummaryFieldCount() const noexcept { return static_cast<WORD>(summaries_.size()); }
    RDFieldDefinition* getSummaryField(WORD index) const noexcept;
    // Returns -1 if the field isn't shown.
    LONG findSummaryField(const RDFieldDefinition& field) const noexcept;
    void setSummaryField(WORD index, RDFieldDefinition& field);
    virtual void addSummaryField(RDFieldDefinition* field);
    virtual void removeSummaryField(WORD index);
    void removeAllSummaryFields();
    // Whether a pie shows several summaries as its slices, and has no groups.
    bool summariesAsCategories = false;

    // --- Copies of the groups' settings, from the outermost group to the innermost.
    WORD getConditionCount() const override { return static_cast<WORD>(conditions_.size()); }
    // Returns the number of groups chosen, without a group that is shown by default.
    virtual WORD chosenConditionCount() const { return getConditionCount(); }
    // `index` must be below `getConditionCount()`.
    const RDGroupOptions& getGroupOptions(WORD index) const { return *conditions_[index]; }
    // Returns null past the end.
    RDFieldDefinition* getConditionField(WORD index) const;
    virtual void setGroupOptions(WORD index, const RDGroupOptions& options) = 0;
    virtual void addGroupOptions(const RDGroupOptions& options) = 0;
    virtual void removeGroupOptions(WORD index);
    void removeAllGroupOptions();

    bool isSingleSeries() const override { return getConditionCount() == 1 && getSummaryFieldCount() == 1; }
    bool isComplete() const override;
    void collectFields(FieldCollector& collector) const override;
    LONG groupCount() const override { return getConditionCount(); }
    RDFieldDefinition* groupField(LONG index) const override;

protected:
    using RDValueGridDefinitionBase::RDValueGridDefinitionBase;

    std::vector<std::unique_ptr<RDGroupOptions>> conditions_;

private:
    // Each reference notifies the definition when its field changes.
    std::vector<std::unique_ptr<FieldReference>> summaries_;
};

}  // namespace varnock
