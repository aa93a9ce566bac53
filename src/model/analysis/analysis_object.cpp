#include "model/analysis/analysis_object.h"

#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDAnalysisObject, RDGraphicObject)

RDAnalysisObject::RDAnalysisObject(RDSection& section, CountedPtr<RDAnalysisObjectDefinition> definition)
    : RDGraphicObject(&section), definition_(std::move(definition)) {
    joinReport(&section);
}

RDAnalysisObject::~RDAnalysisObject() {
    notifyDependants(hint::deleted);
    if (registry_) registry_->remove(*this);
}

// --- What it shows

void RDAnalysisObject::setDefinition(CountedPtr<RDAnalysisObjectDefinition> definition) {
    definition_ = std::move(definition);
    followGroups();
}

RDValueGridDefinitionBase* RDAnalysisObject::getValueGridDefinition() const noexcept {
    return definition_ ? definition_->getValueGridDefinition() : nullptr;
}

bool RDAnalysisObject::hasValueGridKind(ValueGridKind kind) const {
    return getValueGridDefinition() && getValueGridDefinition()->getKind() == kind;
}

bool RDAnalysisObject::needsValuesOfPrinting() const {
    if (const auto* cells = objectCast<RDCrossTabValueGridDefinition>(getValueGridDefinition()))
        return cells->gridObject() && !cells->gridObject()->testDefinitionFields();
    return isRecordLevel() && !isComputableWhileReading();
}

bool RDAnalysisObject::showsPrintedRecords() const {
    const auto* details = objectCast<RDDetailValueGridDefinition>(getValueGridDefinition());
    return needsValuesOfPrinting() || (details && details->isForEachRecord());
}

bool RDAnalysisObject::isReadyInSection() const {
    const RDValueGridDefinitionBase* values = getValueGridDefinition();
    return (getSection() && getSection()->code().isHeader) || (values && values->isComputableForFooter());
}

std::vector<RDGroupOptions*> RDAnalysisObject::detailGroupOptions() {
    auto* details = objectCast<RDDetailValueGridDefinition>(getValueGridDefinition());
    return details ? details->groupOptions() : std::vector<RDGroupOptions*>();
}

std::vector<RDFieldDefinition*> RDAnalysisObject::drawnSummaries() const {
    std::vector<RDFieldDefinition*> summaries;
    const auto* values = objectCast<RDStandardValueGridDefinition>(getValueGridDefinition());
    for (WORD i = 0; values && i < values->getSummaryFieldCount(); ++i) {
        if (RDFieldDefinition* summary = values->getSummaryField(i)) summaries.push_back(summary);
    }
    return summaries;
}

void RDAnalysisObject::collectFields(FieldCollector& collector) const {
    RDGraphicObject::collectFields(collector);
    if (definition_) definition_->collectFields(collector);
}

// --- Its section and area pair

void RDAnalysisObject::joinReport(RDSection* section) {
    RDReportDefinition* report = section ? section->getReportDefinition() : nullptr;
    if (!report) return;
    if (!registry_) {
        registry_ = &report->grids();
        registry_->add(*this);
    }
    setSourceAreaPair(section->getAreaPair());
}

void RDAnalysisObject::setContainerOwner(RDSection* section) {
    joinReport(section);
    RDGraphicObject::setContainerOwner(section);
}

void RDAnalysisObject::setSourceAreaPair(RDAreaPair* pair) {
    if (pair == sourceAreaPair_) return;
    if (pair && pair->areaPairKind() != AreaPairKind::report && pair->areaPairKind() != AreaPairKind::group)
        return;
    if (sourceAreaPair_) sourceAreaPair_->removeDependant(this);
    sourceAreaPair_ = pair;
    if (pair) pair->addDependant(this);
    if (RDValueGridDefinitionBase* values = getValueGridDefinition()) values->attachAreaPair(pair);
}

void RDAnalysisObject::followGroups() {
    if (sourceAreaPair_ && getValueGridDefinition())
        getValueGridDefinition()->attachAreaPair(sourceAreaPair_);
}

void RDAnalysisObject::update(CZObject* sender, DWORD hint1, WordParam) {
    if (sourceAreaPair_ && sender == sourceAreaPair_ && hint1 == hint::deleted) setSourceAreaPair(nullptr);
}

// --- Records

void RDAnalysisObject::fields(RecordFields& record) {
    record.record({.tag = 179, .width = LengthWidth::one},
                  [this](RecordFields& inner) { graphicFields(inner); });
    record.packedPair(naturalSize_.cx, naturalSize_.cy);
}

ErrorNumber RDAnalysisObject::saveAs(const StoredForm& form, TslvStream& stream) const {
    const auto own = [this](RecordFields& record) { const_cast<RDAnalysisObject*>(this)->fields(record); };
    if (ErrorNumber error = saveRecord(stream, form.record, own)) return error;
    if (ErrorNumber error = saveFormats(stream)) return error;
    if (ErrorNumber error = definition_ ? definition_->save(stream) : errors::none) return error;
    return saveMark(stream, form.endTag);
}

ErrorNumber RDAnalysisObject::loadAs(const StoredForm& form, TslvStream& stream, RDSection& section) {
    if (ErrorNumber error = loadRecord(stream, form.record, [this](RecordFields& record) { fields(record); }))
        return error;
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    bool hasDefinition = false;
    if (ErrorNumber error = stream.findRecord(form.definitionTag, hasDefinition, form.endTag)) return error;
    if (hasDefinition) {
        const CountedPtr<RDAnalysisObjectDefinition> read =
            form.makeDefinition(*section.getReportDefinition());
        if (ErrorNumber error = read->load(stream)) return error;
        setDefinition(read);
    }
    return loadMark(stream, form.endTag);
}

ErrorNumber RDAnalysisObject::finishReading() {
    joinReport(getSection());
    return definition_ ? definition_->finishReading() : errors::none;
}

ErrorNumber RDAnalysisObject::writeGeometry(TslvStream& stream) const {
    // The stored numbers of the kinds, indexed by ValueGridKind.
    static constexpr BYTE dataKinds[] = {4, 1, 2, 8};
    const RDValueGridDefinitionBase* values = getValueGridDefinition();
    const RecordKind pageRecord{.tag = kind().pageRecordTag, .version = formatPageVersion};
    return saveRecord(stream, pageRecord, [&](RecordFields& record) {
        BYTE dataKind = values ? dataKinds[static_cast<std::size_t>(values->getKind())] : 0;
        CString name = const_cast<RDAnalysisObject*>(this)->getName();
        record.fail(RDReportObject::writeGeometry(stream));
        record.int8(dataKind);
        record.spareString();
        record.string(name);
    });
}

}  // namespace varnock
