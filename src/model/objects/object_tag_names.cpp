// The names of report objects in formatted output.
#include "foundation/text/message_texts.h"
#include "model/report/report_definition.h"
#include "platform/settings/registry.h"

namespace varnock {

CString RDReportObject::makeDescriptiveName() const {
    const RDReportDefinition& report = *getReportDefinition();
    if (const RDFieldDefinition* field = isFieldObject() ? getFieldDefinition() : nullptr) {
        // The name is empty if no character of the field's name is allowed in a tag.
        const CString name = report.names().makeUnique(field->getName(), true);
        if (!name.empty()) return name;
    }
    return report.names().makeUnique(messageText(kind().kindWord), false);
}

void RDReportObject::assignDefaultTagName() {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    const CString name =
        report->names().settings.descriptive ? makeDescriptiveName() : getFormattedKindName();
    tag_.setName(name);
    report->names().add(name);
    const RDSection& section = *getSection();
    const bool isPicture = isDrawingObject() || isOleObject() || isAnalysisObject();
    if (isPicture || section.tagsObjects() || section.area()->tagsSectionsAndObjects()) tag_.output = true;
}

bool RDReportObject::useBase80Naming() {
    static const bool isUsed =
        registry::number(registry::productKey, u"Use80BaseNamingConvention").value_or(0) != 0;
    return isUsed;
}

}  // namespace varnock
