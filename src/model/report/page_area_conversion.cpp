// Moves the contents of the page header and footer to the report header and footer when a report becomes a
// subreport, which has no pages of its own.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/objects/drawing_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

ErrorNumber moveContent(RDReportDefinition& report, RDSection& from, RDSection& to) {
    report.setSectionHeight(to, from.getHeight(), false);
    // Begins with the first object, so that all are drawn in the same order as before.
    while (!from.objects().empty()) {
        RDReportObject& object = *from.objects().front();
        const POINT position = object.getPosition();
        if (ErrorNumber error =
                report.placeObjectAt(object, to, position.x, position.y, ObjectPosition::none, 1)) {
            return error;
        }
        // Fails if the object wasn't moved, because the loop would otherwise never end.
        if (object.getSection() != &to) return setError(errors::notSupported);
    }
    const std::vector<RDDrawingObject*> ending = from.endingDrawingObjects();
    for (RDDrawingObject* object : ending) object->setEndSection(&to);
    return to.setOptions(from.getOptions());
}

}  // namespace

ErrorNumber RDReportDefinition::convertPageAreaToReportArea() {
    RDPageAreaPair* const page = getPageAreaPair();
    RDReportAreaPair* const whole = getReportAreaPair();
    if (!page || !whole) return errors::none;
    return guarded([&]() -> ErrorNumber {
        for (const bool header : {true, false}) {
            for (const auto& section : page->area(header).sections()) {
                const auto index = static_cast<WORD>(whole->area(header).sections().size());
                std::unique_ptr<RDSection> made = whole->createSection(header, index);
                RDSection& added = *made;
                addSection(std::move(made));
                if (ErrorNumber error = moveContent(*this, *section, added)) return error;
            }
        }
        if (document_) document_->markDataSourcesChanged();
        for (const bool header : {true, false}) {
            const auto& sections = page->area(header).sections();
            while (!sections.empty()) deleteSection(*sections.back());
        }
        page->notifyDependants(hint::deleted);
        areaPairs_.erase(areaPairs_.begin() + findAreaPair(*page));
        return errors::none;
    });
}

}  // namespace varnock
