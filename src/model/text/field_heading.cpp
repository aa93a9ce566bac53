/*
 * Saves and loads the heading text as a record of its own through the `saveRest` and `loadRest`
 * hooks, and finds a heading by that text with a search through the sections of a report.
 */
#include "model/text/field_heading.h"

#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDFieldHeadingObject, RDTextObject)

namespace {

constexpr RecordKind headingRecord{.tag = 358, .width = LengthWidth::four, .stopTag = 166};

}  // namespace

const ReportObjectKind& RDFieldHeadingObject::kind() const {
    // Both variants are static, so the returned reference stays valid. They differ only in the
    // fourth value, 28 or 27.
    static constexpr ReportObjectKind plain{
        ReportObjectRecord::text, 2, 16, 28, u"Text", 25221, u"FormattedText", &host_id::textObjectClass};
    static constexpr ReportObjectKind withFields{
        ReportObjectRecord::text, 2, 16, 27, u"Text", 25221, u"FormattedText", &host_id::textObjectClass};
    return isPlainText() ? plain : withFields;
}

ErrorNumber RDFieldHeadingObject::saveRest(TslvStream& stream) const {
    // `string` takes a modifiable reference because loading fills the same field through it.
    return saveRecord(stream, headingRecord,
                      [this](RecordFields& record) { record.string(const_cast<CString&>(headingText_)); });
}

ErrorNumber RDFieldHeadingObject::loadRest(TslvStream& stream) {
    return loadRecord(stream, headingRecord, [this](RecordFields& record) { record.string(headingText_); });
}

RDFieldHeadingObject* findFieldHeadingByText(const RDReportDefinition& report, TextView name) {
    // Without this check, an empty name would match a heading whose text was never set.
    if (name.empty()) return nullptr;
    for (const RDSection* section : report.sections()) {
        for (const auto& object : section->objects()) {
            if (!object->isFieldHeadingObject()) continue;
            auto& heading = static_cast<RDFieldHeadingObject&>(*object);
            if (heading.headingText() == name) return &heading;
        }
    }
    return nullptr;
}

}  // namespace varnock
