// A chart on a page.
#pragma once

#include "charts/pages/formatted_analysis.h"

namespace varnock {

class DSChartInterface;
class RDChartObject;

class PFFormattedChartObject final : public PFFormattedAnalysisObject {
public:
    explicit PFFormattedChartObject(RDChartObject& object) noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    // Never goes on on the next page: where no page has more room, it becomes lower.
    bool splitAt(const FormatArguments& arguments) override;
    DWORD imageKind() const override { return pageOption::chartImages; }
    CString getToolTipText(POINT point) const override;

private:
    // With this chart's values in its graph; none when there is nothing to draw.
    DSChartInterface* attachToAdapter() const;
    void drawAnalysis(CZDrawContext& context, const RECT& rect) const override;
    ErrorNumber hitTestDrillDown(POINT point, std::unique_ptr<DSDrillDownParameters>& group,
                                 CString& name) const override;
};

}  // namespace varnock
