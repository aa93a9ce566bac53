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
    // Never continues the chart on the next page. If no page has more room, reduces the chart's height.
    bool splitAt(const FormatArguments& arguments) override;
    DWORD imageKind() const override { return pageOption::chartImages; }
    CString getToolTipText(POINT point) const override;

private:
    // Returns the chart adapter with this chart's values in its graph, or null if there is nothing to draw.
    DSChartInterface* attachToAdapter() const;
    void drawAnalysis(CZDrawContext& context, const RECT& rect) const override;
    ErrorNumber hitTestDrillDown(POINT point, std::unique_ptr<DSDrillDownParameters>& group,
                                 CString& name) const override;
};

}  // namespace varnock
