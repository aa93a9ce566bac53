// Finds the report objects in a grid, and passes calls on to them.
#include "model/grids/grid_object.h"
#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Calls `keep` with a copy of each highlighting rule that tests a group's value. The copy, which `keep` may
// change, replaces the rule. If `keep` returns false, the rule is removed.
template <class Keep>
void filterGroupRules(RDReportObject& element, Keep&& keep) {
    if (!element.isFieldObject()) return;
    auto& object = static_cast<RDFieldObject&>(element);
    if (std::ranges::none_of(object.getHighlightingItems(), &HighlightingItem::isGridCellRule)) return;
    RDFieldObject::HighlightingRules kept;
    for (const auto& rule : object.getHighlightingItems()) {
        std::unique_ptr<HighlightingItem> copy = rule->clone();
        if (!copy->isGridCellRule() || keep(static_cast<GridCellHighlightingItem&>(*copy))) {
            kept.push_back(std::move(copy));
        }
    }
    object.setHighlightingItems(kept);
}

ErrorNumber firstErrorOfElements(const RDGridObject& grid, ErrorNumber (RDReportObject::*step)()) {
    ErrorNumber error;
    grid.forEachElement([&](RDReportObject& element) {
        if (!error) error = (element.*step)();
    });
    return error;
}

}  // namespace

void RDGridObject::forEachElement(const std::function<void(RDReportObject&)>& visit) const {
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : definition_.groups(axis)) {
            if (group->headerObject()) visit(*group->headerObject());
            if (group->totalHeaderObject()) visit(*group->totalHeaderObject());
            for (const auto& label : group->summaryLabels()) visit(*label);
        }
    }
    for (const auto& cell : definition_.cells()) {
        for (WORD i = 0; i < cell->getObjectCount(); ++i) visit(*cell->getObjectAt(i));
    }
}

bool RDGridObject::containsObject(const RDReportObject& object) const {
    ObjectPosition position;
    return locateObject(object, position);
}

bool RDGridObject::locateObject(const RDReportObject& object, ObjectPosition& position) const {
    auto& [row, column, index, kind] = position.sub;
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : definition_.groups(axis)) {
            const std::optional<WORD> found = group->locateObject(object);
            if (!found) continue;
            (group->isRow() ? row : column) = group->index();
            kind = *found;
            return true;
        }
    }
    for (const auto& cell : definition_.cells()) {
        const std::optional<WORD> found = cell->findObject(object);
        if (!found) continue;
        row = cell->row().index();
        column = cell->column().index();
        index = *found;
        return true;
    }
    return false;
}

RDReportObject* RDGridObject::getObjectAt(const ObjectPosition& position) const {
    const auto [row, column, index, kind] = position.sub;
    if (kind != ObjectPosition::none) {
        const RDGridGroup* group = column == ObjectPosition::none ? getEntry(GridAxis::rows, row)
                                                                  : getEntry(GridAxis::columns, column);
        return group ? group->getObjectAt(kind) : nullptr;
    }
    const RDGridCell* cell = getCell(row, column);
    return cell ? cell->getObjectAt(index) : nullptr;
}

// --- Highlighting rules that look at groups

void RDGridObject::elementTypeChanged(RDReportObject& element) {
    ObjectPosition place;
    // Checks the rules only if the element is a header, because they test the values of groups, which only
    // headers show.
    if (locateObject(element, place) && place.sub[3] != ObjectPosition::none) validateHighlightingGroupRefs();
}

void RDGridObject::validateHighlightingGroupRefs() {
    forEachElement([this](RDReportObject& element) {
        filterGroupRules(element, [this](const GridCellHighlightingItem& rule) {
            ValueType type;
            return rule.cellName.empty() ||
                   (findGroupValueType(rule.cellName, type) && rule.canConvertValuesTo(type));
        });
    });
}

void RDGridObject::renameHighlightingGroupRefs(const CString& oldName, const CString& newName) {
    const RDGridGroup* renamed = findGroupByName(newName);
    if (!renamed) return;
    const auto isOuterHeader = [&](const RDReportObject& element) {
        for (WORD i = 0; i < renamed->index(); ++i) {
            if (getEntry(renamed->axis(), i)->headerObject() == &element) return true;
        }
        return false;
    };
    forEachElement([&](RDReportObject& element) {
        filterGroupRules(element, [&](GridCellHighlightingItem& rule) {
            if (rule.cellName != oldName) return true;
            rule.cellName = newName;
            return !isOuterHeader(element);
        });
    });
}

// --- Calls passed on to the elements

void RDGridObject::setContainerOwner(RDSection* section) {
    RDReportObject::setContainerOwner(section);
    forEachElement([section](RDReportObject& element) { element.setContainerOwner(section); });
}

void RDGridObject::collectFields(FieldCollector& collector) const {
    RDReportObject::collectFields(collector);
    forEachElement([&](RDReportObject& element) { element.collectFields(collector); });
}

void RDGridObject::adaptToPrinter() {
    forEachElement(&RDReportObject::adaptToPrinter);
}

ErrorNumber RDGridObject::settle() {
    return firstErrorOfElements(*this, &RDReportObject::settle);
}

void RDGridObject::recompileLinkFormulas() {
    RDReportObject::recompileLinkFormulas();
    forEachElement(&RDReportObject::recompileLinkFormulas);
}

ErrorNumber RDGridObject::finishReading() {
    definition_.attachGroups();
    return firstErrorOfElements(*this, &RDReportObject::finishReading);
}

ErrorNumber RDGridObject::finishReadingArchive() {
    if (ErrorNumber error = registerWithReport(true)) return error;
    definition_.attachGroups();
    if (ErrorNumber error = firstErrorOfElements(*this, &RDReportObject::finishReadingArchive)) return error;
    computeLayout();
    return errors::none;
}

void RDGridObject::releaseResources() {
    forEachElement(&RDReportObject::releaseResources);
}

void RDGridObject::releaseTemporaryState() {
    RDReportObject::releaseTemporaryState();
    forEachElement(&RDReportObject::releaseTemporaryState);
}

bool RDGridObject::hasTemporaryState() const noexcept {
    bool has = RDReportObject::hasTemporaryState();
    forEachElement([&](const RDReportObject& element) { has = has || element.hasTemporaryState(); });
    return has;
}

}  // namespace varnock
