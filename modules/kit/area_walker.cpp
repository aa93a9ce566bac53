#include "kit/area_walker.h"

#include <algorithm>

namespace varnock::kit {

namespace {

class SubreportJob final : public FormatJob {
public:
    SubreportJob(const ExportReportRecord& report, SectionWriter& writer)
        : report_(report), writer_(writer) {}

private:
    void start() override { walker_.emplace(report_, system(), writer_); }
    void processRecord(const ExportRecordPosition& position) override { walker_->walk(position); }

    const ExportReportRecord& report_;
    SectionWriter& writer_;
    std::optional<AreaWalker> walker_;
};

}  // namespace

AreaWalker::AreaWalker(const ExportReportRecord& report, const ExportCallbacks& system, SectionWriter& writer)
    : report_(report), services_(system), writer_(writer), details_(findArea(exportDetails)) {}

const ExportAreaRecord* AreaWalker::findArea(ExportAreaCode code, std::uint16_t level) const {
    for (const ExportAreaRecord* area : std::span(report_.areas, report_.areaCount)) {
        if (area->code != code) continue;
        if (level == 0 || static_cast<const ExportGroupRecord*>(area->kindRecord)->level == level)
            return area;
    }
    return nullptr;
}

void AreaWalker::walk(const ExportRecordPosition& position) {
    const bool isFirst = !std::exchange(hasBegun_, true);
    if (isFirst) {
        walkArea(findArea(exportReportHeader));
        walkArea(findArea(exportPageHeader));
    }
    if (position.recordNumber != 0) {
        // Here, `headerCount` and `footerCount` are the levels of the outermost groups that begin and end.
        ExportRecordPosition levels{};
        if (position.headerCount || position.footerCount)
            require(services_.table().getRecordPosition(services_.table().context, &levels));
        const int firstHeader = isFirst ? 1 : std::max<int>(levels.headerCount, 1);
        for (int i = 0; i < position.headerCount; ++i) {
            const auto level = static_cast<std::uint16_t>(firstHeader + i);
            writer_.beginGroup(*this, level);
            walkArea(findArea(exportGroupHeader, level));
        }
        walkArea(details_);
        const int lastFooter = position.isLast ? 1 : std::max<int>(levels.footerCount, 1);
        for (int i = position.footerCount - 1; i >= 0; --i) {
            const auto level = static_cast<std::uint16_t>(lastFooter + i);
            walkArea(findArea(exportGroupFooter, level));
            writer_.endGroup(*this, level);
        }
    }
    if (position.isLast) {
        walkArea(findArea(exportReportFooter));
        walkArea(findArea(exportPageFooter));
    }
}

void AreaWalker::walkArea(const ExportAreaRecord* area) {
    if (!area) return;
    const ExportCallbacks& table = services_.table();
    std::optional<bool> isShown;
    bool isBegun = false;
    // Evaluates hidden sections as well, because their formulas may set variables.
    for (const ExportSectionRecord* section : std::span(area->sections, area->sectionCount)) {
        require(table.pushSection(table.context, section, true));
        if (!isShown) {
            const ExportSectionOptionsRecord& options = services_.optionsOf(area);
            isShown = options.shown && options.shownWithoutDrillDown;
        }
        if (*isShown) {
            const ExportSectionOptionsRecord& options = services_.optionsOf(section);
            if (options.shown) {
                if (!std::exchange(isBegun, true)) writer_.beginArea(*this, *area);
                writer_.writeSection(*this, *area, *section, options);
            }
        }
        require(table.popSections(table.context));
    }
    if (isBegun) writer_.endArea(*this, *area);
}

void AreaWalker::walkSubreport(const ExportSubreportRecord& subreport) {
    if (!subreport.report) return;
    SubreportJob job(*subreport.report, writer_);
    require(services_.table().exportSubreport(services_.table().context, &subreport,
                                              static_cast<FormatJob*>(&job)));
}

void RecordJob::processRecord(const ExportRecordPosition& position) {
    if (!walker_) walker_.emplace(report_, system(), static_cast<SectionWriter&>(*this));
    walker_->walk(position);
}

}  // namespace varnock::kit
