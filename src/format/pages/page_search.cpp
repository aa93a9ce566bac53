// Searches on a finished page: for objects at a point, texts, records and groups.
#include <algorithm>
#include <ranges>

#include "format/pages/formatted_page.h"
#include "format/records/page_request.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/section.h"
#include "records/source/data_source_base.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

constexpr ErrorNumber drillDownFailed{31559};
constexpr ErrorNumber hitTestFailed{31560};
constexpr ErrorNumber noObjectAtPoint{31561};

// Calls `test` for the objects from `position` on until it returns true, and moves `position` there. Only the
// first object is searched from the character in `position` on, all others are searched completely.
template <class Test>
bool walkPageObjects(const PFFormattedPage::Sections& sections, bool backward, PagePosition& position,
                     Test&& test) {
    const LONG step = backward ? -1 : 1;
    const LONG anew = backward ? -1 : 0;
    const auto startAt = [&](LONG index, std::size_t count) {
        const auto last = static_cast<LONG>(count) - 1;
        return backward ? (index < 0 ? last : std::min(index, last)) : std::max<LONG>(index, 0);
    };
    PagePosition at = position;
    for (at.section = startAt(at.section, sections.size());
         at.section >= 0 && at.section < std::ssize(sections); at = {at.section + step, anew, anew}) {
        const PFFormattedPageContent& section = *sections[static_cast<std::size_t>(at.section)];
        const std::vector<const PFFormattedReportObject*> objects = section.objectsInReadingOrder();
        for (at.object = startAt(at.object, objects.size());
             at.object >= 0 && at.object < std::ssize(objects); at = {at.section, at.object + step, anew}) {
            if (!test(section, *objects[static_cast<std::size_t>(at.object)], at.character)) continue;
            position = at;
            return true;
        }
    }
    return false;
}

// Finds the last match that begins at `position` or before it; the last one in the object if `position` is
// negative.
bool findTextBackward(const PFFormattedReportObject& object, const TextSearch& search, LONG& position) {
    LONG last = -1;
    for (LONG at = 0; object.findText(search, at) && (position < 0 || at <= position); ++at) last = at;
    if (last >= 0) position = last;
    return last >= 0;
}

}  // namespace

const PFFormattedReportObject* PFFormattedPage::hitTest(POINT point) const {
    for (const auto& section : sections_ | std::views::reverse) {
        const RECT rect = section->getRect();
        if (point.x < rect.left || point.x >= rect.right || point.y < rect.top || point.y >= rect.bottom)
            continue;
        if (const auto* object = section->hitTest({point.x - rect.left, point.y - rect.top})) return object;
    }
    return nullptr;
}

ErrorNumber PFFormattedPage::drillDownAt(POINT point, PageRequestContext& target) const {
    const PFFormattedReportObject* const object = hitTest(point);
    if (!object || !object->canDrillDown()) return setError(hitTestFailed, setError(noObjectAtPoint));
    target.drillPageNumber = number_;
    target.drillPoint = point;
    const POINT corner = object->getPageContent()->position();
    const ErrorNumber error = object->getDrillDownTarget({point.x - corner.x, point.y - corner.y}, target);
    return !error || error == errors::userCancelled ? error : setError(drillDownFailed, error);
}

ErrorNumber PFFormattedPage::makeSubreportParameters(const PageRequestContext& view,
                                                     const DSReportParameters& run,
                                                     DSDataSourceParameters& parameters) const {
    const PFFormattedReportObject* const object = hitTest(view.drillPoint);
    if (number_ != view.drillPageNumber || !object || !object->reportObject().isSubreportObject())
        return setError(sourceErrors::viewIsElsewhere);
    PageRequestContext found;
    if (ErrorNumber error = object->getDrillDownTarget({}, found)) return error;
    const bool isSame = view.reportName == found.reportName && view.linkedValues == found.linkedValues;
    if (view.linkedValues && !isSame) return setError(sourceErrors::viewIsElsewhere);
    return object->makeSubreportParameters(run, parameters);
}

bool PFFormattedPage::findText(const TextSearch& search, bool backward, PagePosition& position) const {
    return walkPageObjects(
        sections_, backward, position,
        [&](const PFFormattedPageContent&, const PFFormattedReportObject& object, LONG& character) {
            return object.isVisible() && (backward ? findTextBackward(object, search, character)
                                                   : object.findText(search, character));
        });
}

bool PFFormattedPage::findRecord(DWORD record, bool backward, PagePosition& position) const {
    return walkPageObjects(
        sections_, backward, position,
        [&](const PFFormattedPageContent& section, const PFFormattedReportObject& object, LONG&) {
            return section.hasRecord() && section.recordNumber() == record && !section.isPageArea() &&
                   object.isVisible();
        });
}

const PFFormattedPageContent* PFFormattedPage::findSectionOfGroup(WORD level, DWORD record) const {
    GroupPath wanted;
    if (!dataSource() || !dataSource()->getGroupPath(level, record, wanted)) return nullptr;
    for (const auto& section : sections_) {
        GroupPath path;
        if (section->section().getLevel() >= level && !section->isPageArea() &&
            section->getGroupPath(level, path) && path == wanted) {
            return section.get();
        }
    }
    return nullptr;
}

}  // namespace varnock
