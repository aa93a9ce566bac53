// The definition of a chart or map: what it shows. Subclasses add how it is drawn.
#pragma once

#include <span>

#include "model/analysis/value_grid_definition.h"
#include "platform/base/counted.h"

namespace varnock {

class ChartHighlightingItem;

// What a chart or map shows. Copies of a chart or map may share one definition.
class RDAnalysisObjectDefinition : public CZObject, public Counted<RDAnalysisObjectDefinition> {
    VARNOCK_RUNTIME_CLASS(RDAnalysisObjectDefinition)

    explicit RDAnalysisObjectDefinition(RDReportDefinition& report,
                                        std::unique_ptr<RDValueGridDefinitionBase> values = nullptr);
    ~RDAnalysisObjectDefinition() override;

    RDReportDefinition& report() const noexcept { return *report_; }
    // Unique among the charts and maps of the report.
    WORD id() const noexcept { return id_; }
    RDValueGridDefinitionBase* getValueGridDefinition() const noexcept { return values_.get(); }
    virtual void setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase> values);

    virtual bool isChartDefinition() const { return false; }
    virtual bool isMapDefinition() const { return false; }
    // Returns the rules that colour points. The first rule that matches a point determines its colour.
    virtual std::span<const std::unique_ptr<ChartHighlightingItem>> getHighlightingItems() const {
        return {};
    }
    bool hasHighlightingItems() const { return !getHighlightingItems().empty(); }
    virtual bool isComputableWhileReading() const;
    virtual void collectFields(FieldCollector& collector) const;

    // Fails with notSupported if there is no definition of the values.
    ErrorNumber save(TslvStream& stream) const override;
    virtual ErrorNumber load(TslvStream& stream);
    virtual ErrorNumber finishReading();

protected:
    // Creates an empty definition for loading from an archive. The subclass then calls `attachToReport`.
    RDAnalysisObjectDefinition() = default;
    void attachToReport(RDReportDefinition& report);

private:
    bool isIdTaken(WORD id) const;
    WORD nextId() const;

    RDReportDefinition* report_ = nullptr;
    WORD id_ = 0;
    std::unique_ptr<RDValueGridDefinitionBase> values_;
};

}  // namespace varnock
