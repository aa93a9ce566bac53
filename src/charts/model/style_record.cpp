// The record of a chart's style in report files. Groups of fields were added over time, so an older record
// may end before any of them.
#include "charts/adapter/chart_interface.h"
#include "charts/model/chart_style.h"
#include "fields/highlighting/highlighting_rules.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/message_texts.h"
#include "model/analysis/detail_value_grid.h"
#include "model/document/report_document.h"
#include "model/report/report_definition.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

namespace {

constexpr WORD endOfChartObject = 181;
constexpr RecordKind chartStyleRecord{.tag = 289, .width = LengthWidth::four, .stopTag = endOfChartObject};
constexpr LONG percentagePrefix = 22298;

// The eight titles in the record, of which two aren't used.
constexpr std::optional<ChartTitle> storedTitles[] = {
    ChartTitle::title,  ChartTitle::subtitle, ChartTitle::footnote, {}, {},
    ChartTitle::groups, ChartTitle::data,     ChartTitle::series};

constexpr ChartFont allChartFonts[] = {ChartFont::title,      ChartFont::subtitle,   ChartFont::footnote,
                                       ChartFont::groupTitle, ChartFont::dataTitle,  ChartFont::seriesTitle,
                                       ChartFont::legend,     ChartFont::groupLabel, ChartFont::dataLabel,
                                       ChartFont::seriesLabel};

// Whether this font was added to the record later than the others.
bool isFontOfSeries(ChartFont font) {
    return font == ChartFont::seriesTitle || font == ChartFont::seriesLabel;
}

bool userSpeaksJapanese() {
    return (userLocaleId() & 0x3FF) == 0x11;
}

}  // namespace

class RDChartStyle::Record {
public:
    Record(RDChartStyle& style, RecordFields& record) : style_(style), record_(record) {}

    void move() {
        record_.packed15(style_.type.family);
        record_.packed15(style_.type.subtype);
        titleTexts();
        faces(false);
        settings();
        graph();
        if (record_.loading()) {
            for (ChartAxisSettings* axis : axes_) axis->autoScale = true;
        }
        for (const auto group :
             {&Record::retiredElements, &Record::characterSets, &Record::engineSizes, &Record::fontStyles,
              &Record::titleFlags, &Record::retiredLines, &Record::scaling, &Record::engineOption,
              &Record::titlePrefixes, &Record::optionWord, &Record::labelTexts, &Record::highlighting,
              &Record::seriesColours}) {
            if (record_.error() || (record_.loading() && record_.stream().remainingInRecord() == 0)) return;
            (this->*group)();
        }
    }

private:
    // Whether a generated title begins with the words for "percentage". These aren't stored with the title,
    // because they depend on the reader's language.
    bool hasPrefix(std::optional<ChartTitle> which) const {
        return which && which != ChartTitle::subtitle && style_.title(*which).isByDefault &&
               style_.title(*which).text.view().starts_with(prefix_.view());
    }

    void titleTexts() {
        for (const auto& which : storedTitles) {
            CString text;
            if (which)
                text = style_.title(*which).text.view().substr(hasPrefix(which) ? prefix_.view().size() : 0);
            record_.string(text);
            if (which && record_.loading()) style_.title(*which) = {text, false};
        }
    }

    void titleFlags() {
        for (const auto& which : storedTitles) {
            if (which)
                record_.int16(style_.title(*which).isByDefault);
            else
                record_.spare16();
        }
    }

    void titlePrefixes() {
        for (const auto& which : storedTitles) {
            bool isCut = hasPrefix(which);
            record_.int16(isCut);
            if (record_.loading() && !record_.error() && isCut && which && which != ChartTitle::subtitle)
                style_.title(*which).text = prefix_ + style_.title(*which).text;
        }
    }

    void faces(bool ofSeries) {
        for (const ChartFont which : allChartFonts) {
            if (isFontOfSeries(which) != ofSeries) continue;
            LOGFONTW& font = style_.font(which);
            CString face = font.faceName();
            record_.string(face);
            if (record_.loading() && face.view().size() < std::size(font.lfFaceName)) font.setFaceName(face);
        }
    }

    void characterSets() {
        faces(true);
        for (const ChartFont which : allChartFonts) {
            record_.int8(style_.font(which).lfCharSet);
            record_.int8(style_.font(which).lfPitchAndFamily);
        }
    }

    void fontStyles() {
        for (const ChartFont which : allChartFonts) {
            if (which == ChartFont::dataLabel) continue;
            LOGFONTW& font = style_.font(which);
            record_.int16(font.lfWeight);
            which == ChartFont::groupTitle ? record_.int16(font.lfItalic) : record_.int8(font.lfItalic);
            record_.int8(font.lfUnderline);
            record_.int8(font.lfStrikeOut);
        }
    }

    void settings() {
        LONG barSize = style_.barSize();
        LONG markerSize = style_.markerSize();
        record_.int16(style_.showsLegend);
        record_.packed15(style_.legendPosition);
        record_.int16(style_.isVertical);
        record_.packed15(barSize);
        if (style_.type.isPieOrDoughnut()) {
            record_.packed15(style_.pieSize);
            record_.packed15(style_.sliceDetachment);
        }
        record_.packed15(markerSize);
        record_.packed15(style_.markerShape);
        if (record_.loading()) {
            style_.setBarSize(barSize);
            style_.setMarkerSize(markerSize);
        }
        axes();
        record_.packed15(style_.graphColor);
        record_.packed15(style_.dataPoint);
        record_.packed15(style_.dataValueNumberFormat);
        if (style_.type.is3D()) record_.packed15(style_.viewingAngle);
    }

    void axes() {
        record_.packed15(style_.groupGridlines);
        for (ChartAxisSettings* axis : {&style_.seriesAxis, &style_.dataAxis, &style_.data2Axis})
            record_.packed15(axis->gridlines);
        for (ChartAxisSettings* axis : axes_) {
            record_.float64(axis->minimum);
            record_.float64(axis->maximum);
        }
        for (ChartAxisSettings* axis : axes_) record_.packed15(axis->numberFormat);
        for (ChartAxisSettings* axis : axes_) record_.packed15(axis->autoRange);
        for (ChartAxisSettings* axis : axes_) record_.packed15(axis->divisionMethod);
        for (ChartAxisSettings* axis : axes_) {
            record_.int32(axis->divisionNumber);
            if (record_.loading()) axis->divisionNumber = std::max(axis->divisionNumber, 1);
        }
    }

    void graph() {
        if (record_.error()) return;
        DWORD number = record_.loading() ? 0 : style_.storeGraph(record_.stream());
        record_.int32(number);
        if (record_.loading() && !record_.error()) style_.takeStoredGraph(number, record_.stream());
    }

    // Skips a list that is no longer used: a count, and entries that begin with three words for a part of the
    // chart.
    void retiredList(auto skipEntry) {
        WORD count = 0;
        for (record_.int16(count); count > 0 && !record_.error(); --count) {
            spareWords(3);
            skipEntry();
        }
    }

    void spareWords(int count) {
        for (; count > 0; --count) record_.spare16();
    }

    void retiredElements() {
        spareWords(8);
        for (int list = 0; list < 2; ++list) retiredList([this] { record_.spare32(); });
        spareWords(1);
    }

    void retiredLines() {
        retiredList([this] {
            LONG kind = 0;
            record_.packed15(kind);
            spareWords(7);
        });
    }

    void engineSizes() {
        short barWidth = style_.barWidth();
        short markerSize = style_.markerSizeEngine();
        record_.int16(style_.pieSize);
        record_.int16(barWidth);
        record_.int16(markerSize);
        if (barWidth != style_.barWidth()) style_.setBarWidth(barWidth);
        if (markerSize != style_.markerSizeEngine()) style_.setMarkerSizeEngine(markerSize);
    }

    void scaling() {
        record_.packed15(style_.legendLayout);
        for (ChartAxisSettings* axis : axes_) record_.packed15(axis->autoScale);
    }

    void engineOption() { record_.int16(style_.engineOption); }
    void optionWord() { record_.int16(style_.optionWord); }

    void labelTexts() {
        std::vector<std::pair<CString, CString>> texts(style_.labelTexts.begin(), style_.labelTexts.end());
        record_.list32(texts, [this](std::pair<CString, CString>& text) {
            record_.string(text.first);
            record_.string(text.second);
        });
        if (record_.loading()) style_.labelTexts = {texts.begin(), texts.end()};
    }

    void highlighting() {
        record_.list32(style_.highlightingItems_, [this](std::unique_ptr<ChartHighlightingItem>& item) {
            if (!item) item = std::make_unique<ChartHighlightingItem>();
            record_.custom(
                [&](TslvStream& stream) {
                    return item->loadRule(stream, *style_.report_->getFieldManager());
                },
                [&](TslvStream& stream) { return item->saveRule(stream); });
        });
    }

    void seriesColours() {
        record_.list32(style_.seriesColours, [this](COLORREF& colour) { record_.int32(colour); });
    }

    RDChartStyle& style_;
    RecordFields& record_;
    const std::array<ChartAxisSettings*, 3> axes_{&style_.dataAxis, &style_.data2Axis, &style_.seriesAxis};
    const CString prefix_ = messageText(percentagePrefix);
};

ErrorNumber RDChartStyle::save(TslvStream& stream) const {
    if (!document()) return setError(errors::notSupported);
    return saveRecord(stream, chartStyleRecord, [this](RecordFields& record) {
        Record(const_cast<RDChartStyle&>(*this), record).move();
    });
}

ErrorNumber RDChartStyle::load(TslvStream& stream) {
    if (!document()) return setError(errors::notSupported);
    isBeingRead_ = true;
    return loadRecord(stream, chartStyleRecord,
                      [this](RecordFields& record) { Record(*this, record).move(); });
}

// --- The graph

DWORD RDChartStyle::storeGraph(const TslvStream& records) {
    RDReportDocument& file = *document();
    const DWORD number = file.nextBinaryDataNumber();
    if (sequenceNumber_ != 0) DSChartInterface::destroyStoredGraph(file, sequenceNumber_);
    bool isStored = false;
    if (DSChartInterface* adapter = adapterOnOwnGraph()) {
        adapter->applyLegendFont(*this);
        // Restores the style's titles, which drawing has replaced by those for the last group.
        adapter->applyTitlesFromStyle(*this);
        isStored = adapter->writeStoredGraph(file, number, records);
    }
    file.whenSaveIsKept([style = CountedPtr<RDChartStyle>(this), kept = isStored ? number : 0] {
        style->sequenceNumber_ = kept;
    });
    return number;
}

void RDChartStyle::takeStoredGraph(DWORD number, const TslvStream& records) {
    constexpr WORD firstVersionWithPieLegends = 8;
    sequenceNumber_ = number;
    prepareFlags_ = chart_preparation::normalize | chart_preparation::layOut;
    DSChartInterface* adapter = adapterOnOwnGraph();
    lacksGraph_ = !adapter || !adapter->readStoredGraph(*document(), number, &records);
    if (lacksGraph_) return;
    if (type.family == ChartFamily::keptByGraph) type = adapter->getChartType();
    adapter->readFonts(*this);
    adapter->applyUsersCurrencySymbol(*this);
    if (userSpeaksJapanese()) adapter->applyFonts(*this);
    adapter->setLegendShown(showsLegend && !type.is3D());
    if (document()->version.major < firstVersionWithPieLegends) adapter->normalizePieLegend();
}

void RDChartStyle::loadArchivedGraph(DWORD number) {
    isBeingRead_ = true;
    sequenceNumber_ = number;
    DSChartInterface* adapter = adapterOnOwnGraph();
    lacksGraph_ = !adapter || !adapter->readStoredGraph(*document(), number, nullptr);
    if (lacksGraph_) return;
    adapter->normalizePieLegend();
    adapter->readStyle(*this);
}

void RDChartStyle::finishLoading(const RDValueGridDefinitionBase* values) {
    if (const auto* details = objectCast<const RDDetailValueGridDefinition>(values))
        fillHighlightingFields(*details);
    if (values && std::exchange(lacksGraph_, false)) rebuildGraph(*values);
}

void RDChartStyle::releaseStoredGraph() {
    if (document() && sequenceNumber_ != 0)
        DSChartInterface::destroyStoredGraph(*document(), std::exchange(sequenceNumber_, 0));
}

}  // namespace varnock
