// The subreports of a report, and the links that give their parameters values.
#include <algorithm>

#include "fields/definitions/parameter_field.h"
#include "model/objects/subreport_links.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"

namespace varnock {

void RDReportDefinition::registerSubreportObject(RDSubreportObject& object) {
    if (std::ranges::find(subreports_, &object) == subreports_.end()) subreports_.push_back(&object);
}

void RDReportDefinition::unregisterSubreportObject(RDSubreportObject& object) {
    std::erase(subreports_, &object);
}

RDSubreportObject* RDReportDefinition::findSubreportObjectByDocument(const CZDoc* document) const {
    const auto found = std::ranges::find_if(subreports_, [&](const RDSubreportObject* object) {
        return object->getSubreportDocument() == document;
    });
    return found == subreports_.end() ? nullptr : *found;
}

RDPromptingVarLinkObject* RDReportDefinition::getSubreportLinks(const CZDoc* document) const {
    const RDSubreportObject* object = findSubreportObjectByDocument(document);
    return object ? object->links() : nullptr;
}

void RDReportDefinition::setSubreportLink(RDPromptingVarFieldDefinition& parameter,
                                          RDFieldDefinition* mainField, RDFieldDefinition* subreportField,
                                          RDSubreportObject& subreport, LONG index) {
    subreport.ensureLinks().setLink(parameter, mainField, subreportField, index);
    changed(ReportChange::subreportLinks);
    if (RDReportDocument* document = subreport.getSubreportDocument()) document->markDataSourcesChanged();
}

// A subreport without links lacks none.
bool RDReportDefinition::checkSubreportLinks() const {
    return std::ranges::all_of(subreports_, [](const RDSubreportObject* object) {
        return !object->links() || object->links()->allLinksComplete();
    });
}

void RDReportDefinition::removeIncompleteSubreportLinks() {
    for (RDSubreportObject* object : subreports_) {
        if (object->links()) object->links()->removeIncompleteLinks();
    }
}

void RDReportDefinition::refreshSubreportLinks() {
    for (RDSubreportObject* object : subreports_) {
        RDReportDocument* document = object->getSubreportDocument();
        if (object->links() && document) object->links()->resolveLinks(*document);
    }
}

void RDReportDefinition::deleteAllSubreports() {
    const std::vector<RDSubreportObject*> objects = subreports_;
    for (RDSubreportObject* object : objects) deleteObject(*object, false);
}

}  // namespace varnock
