// Which values a chart or map shows: what all kinds have, and what those share that are made of groups and
// summaries.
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

// Summaries may belong to it, as others do to an area pair; they are told of its end.
class RDValueGridDefinitionBase : public ReportValueGrid {
    VARNOCK_RUNTIME_CLASS(RDValueGridDefinitionBase)

    // notSupported for a record of any other thing.
    static ErrorNumber createFromStream(TslvStream& stream, RDReportDefinition& report,
                                        std::unique_ptr<RDValueGridDefinitionBase>& definition);
    ~RDValueGridDefinitionBase() override;

    RDReportDefinition& report() const noexcept { return *report_; }
    virtual ValueGridKind getKind() const = 0;
    // That of the area pair that holds the chart.
    WORD groupLevel() const noexcept { return groupLevel_; }
    virtual void attachAreaPair(const RDAreaPair* pair);
    virtual void setAnalysisId(WORD) {}

    virtual bool isSingleSeries() const = 0;
    virtual WORD getConditionCount() const = 0;
    virtual ValueGridLayout getLayout() const { return ValueGridLayout::columns; }
    // There is something to show, and nothing that it names is missing.
    virtual bool isComplete() const { return true; }
    // All that it needs is known while the records are read.
    virtual bool isComputableWhileReading() const { return false; }
    virtual bool isComputableForFooter() const { return true; }
    virtual void collectFields(FieldCollector& collector) const = 0;

    // When the whole report is there: finds what its record names by number.
    virtual ErrorNumber finishReading() { return errors::none; }
    ErrorNumber save(TslvStream& stream) const final;

    LONG groupCount() const override { return 0; }
    RDFieldDefinition* groupField(LONG) const override { return nullptr; }

protected:
    explicit RDValueGridDefinitionBase(RDReportDefinition* report) : report_(report) {}
    // Reads or writes all its records.
    virtual void fields(RecordFields& record) = 0;

    WORD groupLevel_ = 0;

private:
    RDReportDefinition* report_;
};

class RDStandardValueGridDefinition : public RDValueGridDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDStandardValueGridDefinition)

    // --- The values, in their order; none past the end.
    WORD getSummaryFieldCount() const noexcept { return static_cast<WORD>(summaries_.size()); }
    RDFieldDefinition* getSummaryField(WORD index) const noexcept;
    // -1 when it isn't there.
    LONG findSummaryField(const RDFieldDefinition& field) const noexcept;
    void setSummaryField(WORD index, RDFieldDefinition& field);
    virtual void addSummaryField(RDFieldDefinition* field);
    virtual void removeSummaryField(WORD index);
    void removeAllSummaryFields();
    // For pies of several summaries, which have no groups.
    bool summariesAsCategories = false;

    // --- The groups, from the outermost on. The definition keeps copies.
    WORD getConditionCount() const override { return static_cast<WORD>(conditions_.size()); }
    // Without what shows only until somebody chooses groups.
    virtual WORD chosenConditionCount() const { return getConditionCount(); }
    // Only for an index below `getConditionCount()`.
    const RDGroupOptions& getGroupOptions(WORD index) const { return *conditions_[index]; }
    // None past the end.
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
    // Each tells the definition of its field's changes.
    std::vector<std::unique_ptr<FieldReference>> summaries_;
};

}  // namespace varnock
