#include "model/analysis/analysis_definition.h"

#include <atomic>

#include "fields/highlighting/highlighting_rules.h"
#include "model/analysis/analysis_object.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDAnalysisObjectDefinition, CZObject)

namespace {

constexpr RecordKind analysisDefinitionRecord{.tag = 284, .width = LengthWidth::four};
constexpr WORD endOfAnalysisDefinition = 285;

// Shared by all reports of the process.
std::atomic<WORD> nextAnalysisId{0};

}  // namespace

RDAnalysisObjectDefinition::RDAnalysisObjectDefinition(RDReportDefinition& report,
                                                       std::unique_ptr<RDValueGridDefinitionBase> values)
    : report_(&report), id_(nextId()) {
    RDAnalysisObjectDefinition::setValueGridDefinition(std::move(values));
}

void RDAnalysisObjectDefinition::attachToReport(RDReportDefinition& report) {
    report_ = &report;
    id_ = nextId();
}

RDAnalysisObjectDefinition::~RDAnalysisObjectDefinition() = default;

// Whether another chart or map has this id, or an id that differs only in the top bit: that bit is lost when
// the groups of a chart get 16-bit numbers, beginning with twice the chart's id.
bool RDAnalysisObjectDefinition::isIdTaken(WORD id) const {
    return std::ranges::any_of(report_->grids().analysisObjects(), [&](const RDAnalysisObject* object) {
        const RDAnalysisObjectDefinition* other = object->definition();
        return other && other != this && ((other->id_ ^ id) & 0x7FFF) == 0;
    });
}

WORD RDAnalysisObjectDefinition::nextId() const {
    WORD id = nextAnalysisId++;
    for (std::size_t tries = report_->grids().analysisObjects().size(); tries > 0 && isIdTaken(id); --tries)
        id = nextAnalysisId++;
    return id;
}

void RDAnalysisObjectDefinition::setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase> values) {
    values_ = std::move(values);
    if (values_) values_->setAnalysisId(id_);
}

bool RDAnalysisObjectDefinition::isComputableWhileReading() const {
    return values_ && values_->isComputableWhileReading() &&
           std::ranges::all_of(getHighlightingItems(), &ChartHighlightingItem::isFreeOfPrintTimeFields);
}

void RDAnalysisObjectDefinition::collectFields(FieldCollector& collector) const {
    if (values_) values_->collectFields(collector);
}

// --- Records

ErrorNumber RDAnalysisObjectDefinition::save(TslvStream& stream) const {
    if (!values_) return setError(errors::notSupported);
    const ErrorNumber error = saveRecord(stream, analysisDefinitionRecord, [this](RecordFields& record) {
        ValueGridKind kind = values_->getKind();
        record.spare16(values_->groupLevel());
        record.packed15(kind);
        record.spare16(id_);
    });
    if (error) return error;
    if (ErrorNumber failure = values_->save(stream)) return failure;
    return saveMark(stream, endOfAnalysisDefinition);
}

ErrorNumber RDAnalysisObjectDefinition::load(TslvStream& stream) {
    WORD id = id_;
    // Skips the stored group level and kind of values: the section that contains the chart or map determines
    // the level, and the next record the kind.
    const ErrorNumber error = loadRecord(stream, analysisDefinitionRecord, [&](RecordFields& record) {
        ValueGridKind kind{};
        record.spare16();
        record.packed15(kind);
        record.whileBytesRemain();
        record.int16(id);
    });
    if (error) return error;
    if (!isIdTaken(id)) id_ = id;
    for (WORD next = nextAnalysisId; next <= id_ && !nextAnalysisId.compare_exchange_weak(next, id_ + 1);) {
    }
    std::unique_ptr<RDValueGridDefinitionBase> values;
    if (ErrorNumber failure = RDValueGridDefinitionBase::createFromStream(stream, *report_, values))
        return failure;
    setValueGridDefinition(std::move(values));
    return loadMark(stream, endOfAnalysisDefinition);
}

ErrorNumber RDAnalysisObjectDefinition::finishReading() {
    return values_ ? values_->finishReading() : errors::none;
}

}  // namespace varnock
