// The subreports of a report, and the links that set their parameters. Subreport objects add and remove
// themselves.
#pragma once

#include <functional>
#include <vector>

#include "model/report/report_change.h"

namespace varnock {

class CZDoc;
class RDFieldDefinition;
class RDPromptingVarFieldDefinition;
class RDPromptingVarLinkObject;
class RDReportDefinition;
class RDSubreportObject;

class SubreportRegistry {
public:
    // `tellChange` is called after a change of the links.
    explicit SubreportRegistry(std::function<void(ReportChange)> tellChange)
        : tellChange_(std::move(tellChange)) {}

    const std::vector<RDSubreportObject*>& all() const noexcept { return subreports_; }
    // Returns the definitions of all subreports that the file contains.
    std::vector<RDReportDefinition*> definitions() const;
    void add(RDSubreportObject& object);
    void remove(RDSubreportObject& object);
    RDSubreportObject* find(const CZDoc* document) const;
    bool contains(const CZDoc* document) const { return find(document) != nullptr; }

    RDPromptingVarLinkObject* findLinks(const CZDoc* document) const;
    void setLink(RDPromptingVarFieldDefinition& parameter, RDFieldDefinition* mainField,
                 RDFieldDefinition* subreportField, RDSubreportObject& subreport, LONG index);
    bool areLinksComplete() const;
    void removeIncompleteLinks();
    // Looks up the linked fields again, after loading.
    void resolveLinks();

private:
    std::function<void(ReportChange)> tellChange_;
    std::vector<RDSubreportObject*> subreports_;
};

}  // namespace varnock
