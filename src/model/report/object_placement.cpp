// Places the objects of a report and sizes its sections. Each change is announced once.
#include "fields/definitions/field_collector.h"
#include "foundation/errors/error_chain.h"
#include "foundation/objects/observed_ptr.h"
#include "model/analysis/analysis_object.h"
#include "model/areas/guideline.h"
#include "model/areas/ruler.h"
#include "model/changes/change_records.h"
#include "model/grids/grid_object.h"
#include "model/objects/field_object.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

bool usesField(const RDReportObject& object, RDFieldDefinition& field) {
    FieldCollector used;
    object.collectFields(used);
    return std::ranges::find(used.fields(), &field) != used.fields().end();
}

}  // namespace

// --- Adding and deleting

void RDReportDefinition::takeObject(std::unique_ptr<RDReportObject> object, RDSection& section,
                                    const RECT& rect, WORD index) {
    RDReportObject& added = *object;
    added.setRect(rect);
    section.insertObjectAt(std::move(object), index);
    RDObjectInsertChangeData record(section, added, rect, 0);
    changed(ReportChange::objectPlaced, &added, &record);
}

ErrorNumber RDReportDefinition::placeObjectAt(RDReportObject& object, RDSection& section, LONG x, LONG y,
                                              WORD index, WORD flags) {
    const SIZE size = object.getSize();
    const RECT rect{x, y, x + size.cx, y + size.cy};
    const ErrorNumber error = setObjectRectInSection(object, section, rect, flags);
    if (!error && index != ObjectPosition::none) {
        if (auto moved = section.removeObject(object)) section.insertObjectAt(std::move(moved), index);
    }
    RDObjectInsertChangeData record(section, object, rect, flags);
    changed(ReportChange::objectPlaced, &object, &record);
    return error;
}

void RDReportDefinition::deleteObject(RDReportObject& object, bool fromStructure) {
    if (!object.getSection()) return;
    object.disconnectGuidelines(true);
    object.disconnectGuidelines(false);
    // Watches the object, because a host that is notified may delete or move the object, or delete its whole
    // subreport.
    const ObservedPtr<RDReportObject> ending(&object);
    {
        RDObjectChangeData record(object, fromStructure);
        announceDeletion(ReportChange::objectDeleted, record);
    }
    if (!ending || !object.getSection()) return;
    setModified();
    object.getSection()->deleteObject(object);
}

// Deletes all charts, maps and cross-tabs that use the field: the newest first, and charts and maps before
// the cross-tabs that they may show.
void RDReportDefinition::removeFieldFromPlaces(RDFieldDefinition& field) {
    const auto& charts = grids_.analysisObjects();
    const auto& crossTabs = grids_.crossTabs();
    std::vector<ObservedPtr<RDReportObject>> objects(charts.rbegin(), charts.rend());
    objects.insert(objects.end(), crossTabs.rbegin(), crossTabs.rend());
    for (const auto& object : objects) {
        if (object && usesField(*object.get(), field)) deleteObject(*object.get(), true);
    }
}

void RDReportDefinition::deleteAllSubreports() {
    const std::vector<RDSubreportObject*> objects = subreports_.all();
    for (RDSubreportObject* object : objects) deleteObject(*object, false);
}

// --- Place and size

ErrorNumber RDReportDefinition::setObjectRect(RDReportObject& object, const RECT& rect, WORD flags) {
    RDSection* section = object.getSection();
    return section ? setObjectRectInSection(object, *section, rect, flags) : setError(errors::notSupported);
}

ErrorNumber RDReportDefinition::setObjectRectInSection(RDReportObject& object, RDSection& section,
                                                       const RECT& rect, WORD flags) {
    RDSection* const oldSection = object.getSection();
    const RECT oldRect = object.getRect();
    const bool wasFormatDependent = object.isFormatDependent();
    const bool staysInSection = oldSection == &section;
    if (staysInSection && oldRect == rect) return errors::none;
    if (!oldSection) return setError(errors::notSupported);

    if (!object.isDrawingObject()) {
        const LONG bottom = object.getBorderFormat().getAdornedRect(rect).bottom;
        if (bottom > section.getHeight()) section.growTo(bottom);
    }

    // In reports with columns, cuts objects to the column and shifts grids into it. An object that still
    // doesn't fit isn't moved.
    RECT placed = rect;
    const bool inColumns = reportKind != ReportKind::columnar;
    const LONG width = inColumns ? section.getWidth() : 0;
    auto* const grid = object.isInGrid() ? static_cast<RDGridObject*>(object.getOwningGrid()) : nullptr;
    RDReportObject& moved = grid ? static_cast<RDReportObject&>(*grid) : object;
    const RECT oldBorder = moved.getBorderRect();
    if (grid) {
        const LONG widening = (rect.right - rect.left) - (oldRect.right - oldRect.left);
        const LONG heightening = (rect.bottom - rect.top) - (oldRect.bottom - oldRect.top);
        const RECT newBorder = grid->resizeElement(object, widening, heightening);
        if (inColumns && width < newBorder.right) {
            grid->resizeElement(object, -widening, -heightening);
            return errors::none;
        }
    } else if (inColumns && width < rect.right) {
        if (!object.isGridObject()) {
            placed.right = width;
            placed.left = std::min(placed.left, width - 2);
        } else {
            placed.left -= placed.right - width;
            placed.right = width;
            if (placed.left < 0) return errors::none;
        }
    }

    if (!staysInSection) {
        std::unique_ptr<RDReportObject> taken = oldSection->removeObject(object);
        if (!taken) return setError(errors::notSupported);
        section.addObject(std::move(taken));
    }
    object.setRect(placed);
    if (grid) grid->layOutElements();

    if (object.isInFormatEvent()) return errors::none;
    const ObservedPtr<RDReportObject> living(&object);
    RDObjectRectChangeData record(moved, *oldSection, oldBorder, grid ? WORD{0} : flags, wasFormatDependent);
    changed(ReportChange::objectMoved, &moved, &record);
    if (living && object.isSubreportObject()) {
        RDReportDocument* document = static_cast<RDSubreportObject&>(object).getSubreportDocument();
        if (RDReportDefinition* report = document ? document->reportDefinition() : nullptr)
            report->changed(ReportChange::subreportMoved);
    }
    return errors::none;
}

void RDReportDefinition::setSectionHeight(RDSection& section, LONG height, bool allowShrink) {
    const LONG oldHeight = section.getHeight();
    section.setHeight(height);
    const LONG needed = allowShrink ? height : section.getRequiredHeight(true);
    if (needed > height) section.growTo(needed);
    // A height that a host sets in the section's format event is only for one record.
    if (section.getHeight() == oldHeight || section.state() == RDSection::State::formatting) return;
    RDSizeChangeData record(section, oldHeight);
    changed(ReportChange::sectionHeight, nullptr, &record);
}

// --- Formats

ErrorNumber RDReportDefinition::applyFieldFormat(RDFieldObject& object, const RDFieldFormat& format) {
    RDFieldFormatChangeData record(object);
    if (ErrorNumber error = object.setFieldFormat(format)) return error;
    changed(ReportChange::fieldFormat, &object, &record);
    return errors::none;
}

ErrorNumber RDReportDefinition::applyObjectFormat(RDReportObject& object,
                                                  const RDReportObjectFormat& format) {
    RDObjectFormatChangeData record(object, object.isFormatDependent());
    if (ErrorNumber error = object.setObjectFormat(format)) return error;
    changed(ReportChange::objectFormat, &object, &record);
    return errors::none;
}

// --- Guidelines

RDVerticalGuideline* RDReportDefinition::addVerticalGuideline(LONG position, LONG index) {
    if (!horizontalRuler_) horizontalRuler_ = std::make_unique<RDHorizontalRulerDefinition>(this);
    auto* guideline = static_cast<RDVerticalGuideline*>(horizontalRuler_->createGuideline(index));
    guideline->setPosition(position);
    changed(ReportChange::guidelines);
    return guideline;
}

void RDReportDefinition::deleteHorizontalRuler() {
    horizontalRuler_.reset();
}

void RDReportDefinition::adaptObjectsToPrinter() {
    forEachObject([](RDReportObject& object) { object.adaptToPrinter(); });
    alignObjectsOnGuidelines().ignore();
}

ErrorNumber RDReportDefinition::alignObjectsOnGuidelines() {
    if (refreshingStructure_) return errors::none;
    for (const RDSection* section : sections_) {
        if (section->getOptions().guidelineSetting || !section->verticalRuler()) continue;
        if (ErrorNumber error = section->verticalRuler()->alignAttachedObjects()) return error;
    }
    return errors::none;
}

// --- Finding objects

bool RDReportDefinition::getObjectPosition(const RDReportObject& object, ObjectPosition& position) const {
    const RDSection* section = object.getSection();
    const LONG index = section ? findSection(*section) : -1;
    position.section = static_cast<WORD>(index);
    position.object = ObjectPosition::none;
    return index >= 0 && section->locateObject(object, position);
}

RDReportObject* RDReportDefinition::getObjectAtPosition(const ObjectPosition& position) const {
    const bool exists = position.section < sections_.size() && position.object != ObjectPosition::none;
    return exists ? sections_[position.section]->getObjectAt(position) : nullptr;
}

RDFieldObject* RDReportDefinition::findFieldObject(const RDFieldDefinition& field) const {
    for (const auto& pair : areaPairs_) {
        if (RDFieldObject* object = pair->findFieldObject(field)) return object;
    }
    return nullptr;
}

void RDReportDefinition::collectLines(std::vector<RDReportObject*>& lines) const {
    forEachObject([&](RDReportObject& object) {
        if (object.isLineObject()) lines.push_back(&object);
    });
}

void RDReportDefinition::collectBoxes(std::vector<RDReportObject*>& boxes) const {
    forEachObject([&](RDReportObject& object) {
        if (object.isBoxObject()) boxes.push_back(&object);
    });
}

RDReportDefinition::SectionDemands RDReportDefinition::collectSectionDefaults() const {
    SectionDemands demands;
    forEachObject([&](const RDReportObject& object) {
        if (object.isAnalysisObject()) {
            (static_cast<const RDAnalysisObject&>(object).isChart() ? demands.hasChart : demands.hasMap) =
                true;
        }
        if (object.hasInterpretedText()) demands.hasInterpretedText = true;
    });
    return demands;
}

}  // namespace varnock
