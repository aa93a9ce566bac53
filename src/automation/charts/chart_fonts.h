// The fonts of a chart, as objects that hosts may keep and change.
#pragma once

#include <map>

#include "automation/charts/chart_changes.h"
#include "automation/formats/font_link.h"

namespace varnock {

// The base class of a chart's proxy. Links the chart's fonts to the font objects that hosts get for them.
class ChartFontObjects : public RDReportObjectProxy {
public:
    explicit ChartFontObjects(RDChartObject& chart) : RDReportObjectProxy(chart) {}

    // existing() refuses the call once the model object is gone. The static cast holds because the
    // constructor takes only an RDChartObject.
    RDChartObject& chart() const { return static_cast<RDChartObject&>(existing(getModelObject())); }
    // Makes the link at the first request for a font and returns the same link afterwards:
    // try_emplace() constructs a Link only if the key is missing.
    FontLink& linkOf(ChartFont which) { return links_.try_emplace(which, *this, which).first->second; }

private:
    class Link final : public FontLink {
    public:
        Link(ChartFontObjects& proxy, ChartFont which) : FontLink(proxy), proxy_(proxy), which_(which) {}
        using FontLink::disconnectFont;

    private:
        RDSection& owningSection() override { return sectionOf(proxy_.chart()); }
        LogicalFont* shownFont() override;
        void showFont(LogicalFont& font) override;

        // The proxy owns this link through links_, so the reference stays valid for as long as the
        // link exists.
        ChartFontObjects& proxy_;
        ChartFont which_;
    };

    void onModelObjectEnding() noexcept override;

    // Holds only the fonts that were asked for so far. The nodes of a map don't move, so
    // references from linkOf() survive later insertions.
    std::map<ChartFont, Link> links_;
};

struct ChartFontRow {
    IFontDisp& operator()(ChartFontObjects& proxy) const { return proxy.linkOf(which).fontObject(); }
    void operator()(ChartFontObjects& proxy, IFontDisp* font) const {
        // Called only for its refusal, which must come before the link takes the new font.
        styleToChange(proxy.chart());
        proxy.linkOf(which).setFontObject(font);
    }

    ChartFont which;
};

struct ChartFontMembers {
    static constexpr ChartFontRow TitleFont{ChartFont::title};
    static constexpr ChartFontRow SubTitleFont{ChartFont::subtitle};
    static constexpr ChartFontRow FootnoteFont{ChartFont::footnote};
    static constexpr ChartFontRow GroupTitleFont{ChartFont::groupTitle};
    static constexpr ChartFontRow DataTitleFont{ChartFont::dataTitle};
    // Both names carry the same ChartFont, so they reach the same link. The same holds for the two
    // names of the label font below.
    static constexpr ChartFontRow SeriesTitleFont{ChartFont::seriesTitle}, Data2TitleFont = SeriesTitleFont;
    static constexpr ChartFontRow LegendFont{ChartFont::legend};
    static constexpr ChartFontRow GroupLabelFont{ChartFont::groupLabel};
    static constexpr ChartFontRow DataLabelFont{ChartFont::dataLabel};
    static constexpr ChartFontRow SeriesLabelFont{ChartFont::seriesLabel}, Data2LabelFont = SeriesLabelFont;
};

}  // namespace varnock
