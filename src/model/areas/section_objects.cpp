// The objects of a section, in the order in which they are drawn and by their left edges.
#include <algorithm>

#include "model/areas/section.h"
#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

LONG leftOf(const RDReportObject* object) {
    return object->getPosition().x;
}

}  // namespace

// An index past the end appends the object. The section takes ownership.
void RDSection::insertObjectAt(std::unique_ptr<RDReportObject> object, WORD index) {
    object->setContainerOwner(this);
    const auto place = std::min<std::size_t>(index, objects_.size());
    // An empty list by left edge means that it hasn't been created, so nothing is added to it; a
    // single entry would pass for the complete list. Must come before the move below, which leaves
    // `object` null.
    if (!objectsByLeft_.empty()) placeByLeft(*object);
    objects_.insert(objects_.begin() + static_cast<std::ptrdiff_t>(place), std::move(object));
}

// Hands ownership to the caller, or returns null if the object isn't directly in this section.
// Also takes it out of the list by left edge, which would otherwise keep a dangling pointer.
std::unique_ptr<RDReportObject> RDSection::removeObject(RDReportObject& object) {
    const LONG index = findObject(object);
    if (index < 0) return nullptr;
    const auto place = objects_.begin() + index;
    std::unique_ptr<RDReportObject> removed = std::move(*place);
    objects_.erase(place);
    std::erase(objectsByLeft_, &object);
    return removed;
}

// The object is out of both lists before its dependants are notified, but stays alive until this
// method returns.
void RDSection::deleteObject(RDReportObject& object) {
    const std::unique_ptr<RDReportObject> last = removeObject(object);
    if (!last) return;
    last->releaseResources();
    last->notifyDependants(hint::deleted);
}

LONG RDSection::findObject(const RDReportObject& object) const {
    return findPlace(objects_, object);
}

// The inverse of `locateObject`. Returns null for an index past the end.
RDReportObject* RDSection::getObjectAt(const ObjectPosition& position) const {
    if (position.object >= objects_.size()) return nullptr;
    RDReportObject* object = objects_[position.object].get();
    return position.isInsideObject() ? object->getObjectAt(position) : object;
}

bool RDSection::locateObject(const RDReportObject& object, ObjectPosition& position) const {
    const LONG index = findObject(object);
    if (index >= 0) {
        position.object = static_cast<WORD>(index);
        return true;
    }
    // Not directly in the section, so looks for an object that contains it. That object fills in
    // the rest of the position. If none does, `position` is left unchanged.
    for (std::size_t i = 0; i < objects_.size(); ++i) {
        if (!objects_[i]->containsObject(object)) continue;
        position.object = static_cast<WORD>(i);
        return objects_[i]->locateObject(object, position);
    }
    return false;
}

// --- By the left edge. The list is created on the first request and kept in order from then on.

void RDSection::placeByLeft(RDReportObject& object) const {
    // Goes after objects with the same left edge. The search needs the rest of the list to be in
    // order, so an object whose edge changed must be taken out first, as `repositionObject` does.
    objectsByLeft_.insert(std::ranges::upper_bound(objectsByLeft_, leftOf(&object), {}, leftOf), &object);
}

RDReportObject* RDSection::getObjectByLeft(WORD rank) const {
    if (objectsByLeft_.empty()) {
        // Reserves the memory first, so that the list is complete or empty even if memory runs out.
        objectsByLeft_.reserve(objects_.size());
        for (const auto& object : objects_) objectsByLeft_.push_back(object.get());
        // Stable, so objects with the same left edge keep their drawing order.
        std::ranges::stable_sort(objectsByLeft_, {}, leftOf);
    }
    return rank < objectsByLeft_.size() ? objectsByLeft_[rank] : nullptr;
}

// To be called after the object's left edge has changed, since the new place is found from the
// current position.
void RDSection::repositionObject(RDReportObject& object) {
    // Elements of grids aren't in the list.
    if (objectsByLeft_.empty() || object.isInGrid()) return;
    // An object that wasn't in the list isn't added.
    if (std::erase(objectsByLeft_, &object) > 0) placeByLeft(object);
}

// --- Searching the objects

RDFieldObject* RDSection::findFieldObject(const RDFieldDefinition& field) const {
    // Compares fields by address and returns the first match in drawing order.
    for (const auto& object : objects_) {
        if (object->isFieldObject() && object->getFieldDefinition() == &field) {
            return static_cast<RDFieldObject*>(object.get());
        }
    }
    return nullptr;
}

// Finds a text object whose whole text equals the field's name, such as a column heading.
RDReportObject* RDSection::findTextObjectNamed(const RDFieldDefinition& field) const {
    const CString name = field.getName();
    for (const auto& object : objects_) {
        if (object->isTextObject() && static_cast<const RDTextObject&>(*object).getText() == name)
            return object.get();
    }
    return nullptr;
}

// Appends to `fields` without clearing it. A field shown by two objects is added twice.
void RDSection::collectSummaryFields(std::vector<RDFieldDefinition*>& fields) const {
    for (const auto& object : objects_) {
        RDFieldDefinition* field = object->isFieldObject() ? object->getFieldDefinition() : nullptr;
        if (field && field->getKind() == FieldKind::summary) fields.push_back(field);
    }
}

void RDSection::collectFields(FieldCollector& collector) const {
    getOptions().collectConditionFields(collector);
    for (const auto& object : objects_) object->collectFields(collector);
}

void RDSection::forceObjectNames() {
    // The results are dropped: the calls are made only for what `getName` does to the object.
    for (const auto& object : objects_) object->getName();
}

}  // namespace varnock
