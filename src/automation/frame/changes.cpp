#include "automation/frame/changes.h"

#include "automation/frame/arguments.h"
#include "automation/frame/parents.h"
#include "model/areas/section.h"
#include "model/changes/change_records.h"
#include "model/objects/lengths.h"

namespace varnock {

RDReportDocument& documentOf(const CZObjectWithProxy& model) {
    return static_cast<RDReportDocument&>(existing(model.getDocument()));
}

bool isInFormatEvent(const RDSection& section) noexcept {
    return section.state() == RDSection::State::formatting;
}

void requireDesign(const RDSection& section) {
    if (section.state() != RDSection::State::design) refuseDuringJob();
    requireNoOperation(documentOf(section));
}

void requireEditable(const RDSection& section) {
    if (section.state() == RDSection::State::formatted) refuseDuringJob();
    requireNoOperation(documentOf(section));
}

void announce(RDReportDocument& document, ReportChange change, CZChangeData* record) {
    existing(document.reportDefinition()).changed(change, nullptr, record);
}

void announce(RDReportObject& object, ReportChange change, CZChangeData* record) {
    reportOf(object).changed(change, &object, record);
}

void markChanged(RDReportDocument& document) {
    announce(document, ReportChange::untold);
}

void dropPages(RDReportDocument& document) {
    if (!document.isProcessing()) document.rootReport().discardViewFormatInfos();
}

void announceNewName(CZNamedObjectWithProxy& renamed) {
    CZRenameChangeData record(renamed, renamed.storedName());
    announce(documentOf(renamed), ReportChange::renamed, &record);
}

void fitSection(RDSection& section, LONG bottom) {
    const LONG oldHeight = section.getHeight();
    if (bottom > oldHeight) section.growTo(bottom);
    section.giveHeightBack();
    announceNewHeight(section, oldHeight);
}

void fitSection(RDSection& section) {
    fitSection(section, section.getRequiredHeight(true));
}

void announceNewHeight(RDSection& section, LONG oldHeight) {
    if (section.getHeight() == oldHeight) return;
    RDSizeChangeData record(section, oldHeight);
    documentOf(section).notifyChange(nullptr, static_cast<DWORD>(ReportChange::sectionHeight), &record);
}

LONG soundLength(std::int64_t twips) {
    requireBetween(twips, -maxLength, maxLength);
    return static_cast<LONG>(twips);
}

}  // namespace varnock
