#include "model/report/subreport_registry.h"

#include <algorithm>

#include "fields/definitions/parameter_field.h"
#include "model/objects/subreport_links.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"

namespace varnock {

std::vector<RDReportDefinition*> SubreportRegistry::definitions() const {
    std::vector<RDReportDefinition*> found;
    for (const RDSubreportObject* object : subreports_) {
        const RDReportDocument* document = object->getSubreportDocument();
        if (document && document->reportDefinition()) found.push_back(document->reportDefinition());
    }
    return found;
}

void SubreportRegistry::add(RDSubreportObject& object) {
    if (std::ranges::find(subreports_, &object) == subreports_.end()) subreports_.push_back(&object);
}

void SubreportRegistry::remove(RDSubreportObject& object) {
    std::erase(subreports_, &object);
}

RDSubreportObject* SubreportRegistry::find(const CZDoc* document) const {
    // Compares the numbers first, because `getSubreportDocument` searches all documents.
    const auto found = std::ranges::find_if(subreports_, [&](const RDSubreportObject* object) {
        return (!document || object->subreportNumber() == document->subdocumentNumber()) &&
               object->getSubreportDocument() == document;
    });
    return found == subreports_.end() ? nullptr : *found;
}

RDPromptingVarLinkObject* SubreportRegistry::findLinks(const CZDoc* document) const {
    const RDSubreportObject* object = find(document);
    return object ? object->links() : nullptr;
}

void SubreportRegistry::setLink(RDPromptingVarFieldDefinition& parameter, RDFieldDefinition* mainField,
                                RDFieldDefinition* subreportField, RDSubreportObject& subreport, LONG index) {
    subreport.ensureLinks().setLink(parameter, mainField, subreportField, index);
    if (RDReportDocument* document = subreport.getSubreportDocument()) document->markDataSourcesChanged();
    tellChange_(ReportChange::subreportLinks);
}

// Subreports without links count as complete.
bool SubreportRegistry::areLinksComplete() const {
    return std::ranges::all_of(subreports_, [](const RDSubreportObject* object) {
        return !object->links() || object->links()->allLinksComplete();
    });
}

void SubreportRegistry::removeIncompleteLinks() {
    for (RDSubreportObject* object : subreports_) {
        if (object->links()) object->links()->removeIncompleteLinks();
    }
}

void SubreportRegistry::resolveLinks() {
    for (RDSubreportObject* object : subreports_) {
        RDReportDocument* document = object->getSubreportDocument();
        if (object->links() && document) object->links()->resolveLinks(*document);
    }
}

}  // namespace varnock
