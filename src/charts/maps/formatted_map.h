// A map on a page.
#pragma once

#include <functional>
#include <optional>

#include "charts/pages/formatted_analysis.h"

namespace varnock {

class DSMapControl;
class DSMapInstance;
class RDMapObject;

// Without a map control, the map is an empty frame.
class PFFormattedMapObject final : public PFFormattedAnalysisObject {
public:
    explicit PFFormattedMapObject(RDMapObject& object) noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    bool isVisible() const override { return canDraw_ && PFFormattedAnalysisObject::isVisible(); }
    DWORD imageKind() const override { return pageOption::mapImages; }
    CString getToolTipText(POINT point) const override;
    void recordFormatUse(FormatRegistry& registry) const override;

private:
    using Job = std::function<ErrorNumber(DSMapControl& control, DSMapInstance& instance)>;
    using Search = std::optional<CString> (DSMapControl::*)(POINT point, const RECT& rect) const;

    RDMapObject& mapObject() const noexcept;
    // Runs a job for the map control, if there is an instance and a control. Returns errors such as too
    // little memory. After any other error, the map isn't drawn any more.
    ErrorNumber runJob(const Job& job) const;
    ErrorNumber provideImage(DSMapControl& control, DSMapInstance& instance) const;
    std::optional<CString> searchAt(POINT point, Search search) const;

    void drawAnalysis(CZDrawContext& context, const RECT& rect) const override;
    ErrorNumber hitTestDrillDown(POINT point, std::unique_ptr<DSDrillDownParameters>& group,
                                 CString& name) const override;

    mutable bool canDraw_ = true;
};

}  // namespace varnock
