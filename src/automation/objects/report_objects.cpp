/*
 * Shows a section's objects to hosts as a collection that reads the section's own list at each
 * call, so it needs no update when objects come or go.
 */
#include "automation/objects/report_objects.h"

#include "automation/frame/automation_objects.h"
#include "automation/objects/report_objects_faces.h"
#include "model/objects/report_object.h"

namespace varnock {

namespace {

struct ReportObjectsMembers : CollectionMembers {
    static std::size_t Count(RDSection& section) { return section.objects().size(); }
    static RDSection& Parent(RDSection& section) { return section; }
    static RDReportObject& Item(RDSection& section, Argument index) {
        // A string is looked up as a name, anything else must convert to a number. Both ways fail
        // with DISP_E_BADINDEX.
        if (const auto name = index.find<TextView>())
            return existing(findObjectByName(section, *name), DISP_E_BADINDEX);
        return *section.objects()[placeOf(index.as<LONG>(DISP_E_BADINDEX), Count(section))];
    }
};
using CMReportObjects = Collection<OfModel<RDSection>, IReportObjectsFace, ReportObjectsMembers>;

}  // namespace

CountedPtr<CZCollection> createReportObjects(RDSection& section) {
    return makeObject<CMReportObjects>(section);
}

RDReportObject* findObjectByName(const RDSection& section, TextView name) {
    const auto found = std::ranges::find_if(section.objects(), [&](const auto& object) {
        // Objects without a stored name are passed over, so an empty name finds nothing.
        return !object->storedName().empty() && object->hasName(name);
    });
    return found == section.objects().end() ? nullptr : found->get();
}

}  // namespace varnock
