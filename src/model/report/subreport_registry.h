// The subreports that stand in a report, and the links that give their parameters values. They enter and
// leave by themselves.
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
    // `tellChange` ends a change of the report.
    explicit SubreportRegistry(std::function<void(ReportChange)> tellChange)
        : tellChange_(std::move(tellChange)) {}

    const std::vector<RDSubreportObject*>& all() const noexcept { return subreports_; }
    // The definitions of the subreports, as far as the file holds them.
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
    // Finds the linked fields again.
    void resolveLinks();

private:
    std::function<void(ReportChange)> tellChange_;
    std::vector<RDSubreportObject*> subreports_;
};

}  // namespace varnock
