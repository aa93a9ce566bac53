#include "charts/maps/map_object.h"

#include "charts/maps/map_dispatcher.h"
#include "fields/manager/field_manager.h"
#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/message_texts.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDMapDefinition, RDAnalysisObjectDefinition)
VARNOCK_STORED_CLASS_RECORD(RDMapObject, RDAnalysisObject)

namespace {

constexpr RDAnalysisObject::StoredForm storedMap{
    .record = {.tag = static_cast<WORD>(ReportObjectRecord::map), .width = LengthWidth::four},
    .definitionTag = RDMapDefinition::firstTag,
    .endTag = RDMapObject::endTag,
    .makeDefinition = [](RDReportDefinition& report) -> CountedPtr<RDAnalysisObjectDefinition> {
        return new RDMapDefinition(report);
    }};
constexpr RecordKind mapDefinitionStart{
    .tag = RDMapDefinition::firstTag, .width = LengthWidth::four, .stopTag = RDMapObject::endTag};
constexpr RecordKind mapDefinitionEnd{.tag = 282, .width = LengthWidth::four, .stopTag = RDMapObject::endTag};
constexpr LONG mapToolTip = 17265;

constexpr ReportObjectKind mapObjectKind{.record = ReportObjectRecord::map,
                                         .nameKind = 9,
                                         .kindCode = 5,
                                         .pageRecordTag = 78,
                                         .namePrefix = u"Map",
                                         .kindWord = 25224,
                                         .outputName = u"FormattedPicture",
                                         .hostClass = &host_id::mapObjectClass};

}  // namespace

// --- The definition

ErrorNumber RDMapDefinition::save(TslvStream& stream) const {
    if (ErrorNumber error = saveRecord(stream, mapDefinitionStart, StoredFieldReference(getMapField())))
        return error;
    if (ErrorNumber error = RDAnalysisObjectDefinition::save(stream)) return error;
    if (ErrorNumber error = style_->save(stream)) return error;
    return saveMark(stream, mapDefinitionEnd);
}

ErrorNumber RDMapDefinition::load(TslvStream& stream) {
    StoredFieldReference reference;
    RDFieldDefinition* field = nullptr;
    if (ErrorNumber error = loadRecord(stream, mapDefinitionStart, reference)) return error;
    if (ErrorNumber error = reference.resolve(*report().getFieldManager(), field)) return error;
    setMapField(field);
    if (ErrorNumber error = RDAnalysisObjectDefinition::load(stream)) return error;
    if (ErrorNumber error = style_->load(stream)) return error;
    return loadMark(stream, mapDefinitionEnd);
}

// --- The object

RDMapObject::RDMapObject(RDSection& section, CountedPtr<RDMapDefinition> definition)
    : RDAnalysisObject(section, std::move(definition)) {
    getName();
}

const ReportObjectKind& RDMapObject::kind() const {
    return mapObjectKind;
}

CString RDMapObject::getToolTipText() const {
    const CString text = RDAnalysisObject::getToolTipText();
    return text.empty() ? messageText(mapToolTip) : text;
}

DSMapJobDispatcher* RDMapObject::getMapWorker() {
    if (!worker_ || worker_->isInherited()) worker_ = getMapJobDispatcher();
    return worker_.get();
}

ErrorNumber RDMapObject::save(TslvStream& stream) const {
    return saveAs(storedMap, stream);
}

ErrorNumber RDMapObject::loadBody(TslvStream& stream, RDSection& section) {
    return loadAs(storedMap, stream, section);
}

}  // namespace varnock
