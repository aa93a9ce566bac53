// The areas, groups and sections of a report, and their order.
#include <algorithm>
#include <ranges>

#include "foundation/objects/observed_ptr.h"
#include "model/analysis/analysis_object.h"
#include "model/changes/change_records.h"
#include "model/groups/sort_field.h"
#include "model/objects/drawing_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// `Pair` must be the class that belongs to `kind`, because the cast isn't checked. Returns the
// first match, or null if there is none.
template <class Pair>
Pair* findPair(const std::vector<std::unique_ptr<RDAreaPair>>& pairs, AreaPairKind kind) {
    for (const auto& pair : pairs) {
        if (pair->areaPairKind() == kind) return static_cast<Pair*>(pair.get());
    }
    return nullptr;
}

// Deletes the objects one by one; otherwise their subreports, pictures and graphs would stay in the file.
void deleteObjectsOfGroup(RDGroupAreaPair& group) {
    // Collects the objects first, because deleting changes the lists that the loops go through.
    // The pointers are observed, since deleting one object may delete another that is still
    // waiting here; it is then skipped.
    std::vector<ObservedPtr<RDReportObject>> objects;
    for (const bool header : {true, false}) {
        for (const auto& section : group.area(header).sections()) {
            for (const auto& object : section->objects()) objects.emplace_back(object.get());
        }
    }
    for (const auto& object : objects) {
        if (object) object->getSection()->deleteObject(*object.get());
    }
}

}  // namespace

// --- Look-ups

std::vector<RDGroupAreaPair*> RDReportDefinition::groups() const {
    // Returns a new list from the outermost group to the innermost. Callers can go on using it
    // while `areaPairs_` changes, as long as the groups themselves exist.
    std::vector<RDGroupAreaPair*> groups;
    for (const auto& pair : areaPairs_) {
        if (pair->areaPairKind() == AreaPairKind::group)
            groups.push_back(static_cast<RDGroupAreaPair*>(pair.get()));
    }
    return groups;
}

LONG RDReportDefinition::getGroupCount() const {
    return static_cast<LONG>(std::ranges::count(areaPairs_, AreaPairKind::group, &RDAreaPair::areaPairKind));
}

// Counts `group` down at group pairs only. With report, page, A, B and details, number 1 drops to
// 0 at A and matches at B. A negative number or one past the last group gives null.
RDGroupAreaPair* RDReportDefinition::getGroupAreaPair(LONG group) const {
    for (const auto& pair : areaPairs_) {
        if (pair->areaPairKind() == AreaPairKind::group && group-- == 0)
            return static_cast<RDGroupAreaPair*>(pair.get());
    }
    return nullptr;
}

RDPageAreaPair* RDReportDefinition::getPageAreaPair() const {
    return findPair<RDPageAreaPair>(areaPairs_, AreaPairKind::page);
}

RDReportAreaPair* RDReportDefinition::getReportAreaPair() const {
    return findPair<RDReportAreaPair>(areaPairs_, AreaPairKind::report);
}

RDDetailArea* RDReportDefinition::getDetailArea() const {
    // Searches from the back, because the details are the last pair in a report with sound areas.
    for (auto pair = areaPairs_.rbegin(); pair != areaPairs_.rend(); ++pair) {
        if ((*pair)->areaPairKind() == AreaPairKind::details) return static_cast<RDDetailArea*>(pair->get());
    }
    return nullptr;
}

// Level 0 is the report, the next levels are the groups from the outside in, and what lies beyond
// is the details. With two groups, level 2 gives the second group and level 3 the details.
// Negative levels count as 0.
RDAreaPair* RDReportDefinition::getAreaPairForLevel(LONG level) const {
    if (level <= 0) return getReportAreaPair();
    if (RDGroupAreaPair* group = getGroupAreaPair(level - 1)) return group;
    return getDetailArea();
}

// Gives the place among all pairs, which isn't the group number, or -1 if the pair isn't in this
// report.
LONG RDReportDefinition::findAreaPair(const RDAreaPair& pair) const {
    const auto found = std::ranges::find(areaPairs_, &pair, &std::unique_ptr<RDAreaPair>::get);
    return found == areaPairs_.end() ? -1 : static_cast<LONG>(found - areaPairs_.begin());
}

LONG RDReportDefinition::findSection(const RDSection& section) const {
    return findPlace(sections_, section);
}

RDGroupAreaPair* RDReportDefinition::findGroupAreaPair(const RDGroupOptions& options, bool ignoreDirection,
                                                       bool byFieldOnly) const {
    for (RDGroupAreaPair* group : groups()) {
        if (group->matchesGroupOptions(options, ignoreDirection, byFieldOnly)) return group;
    }
    return nullptr;
}

// `groupNumber` counts only for groups, and `index` is the place within one area, not within the
// report. Returns null if the pair is missing or the area has fewer sections.
RDSection* RDReportDefinition::getSection(AreaPairKind kind, WORD index, WORD groupNumber,
                                          bool header) const {
    RDAreaPair* pair = nullptr;
    switch (kind) {
        case AreaPairKind::page:
            pair = getPageAreaPair();
            break;
        case AreaPairKind::report:
            pair = getReportAreaPair();
            break;
        case AreaPairKind::group:
            pair = getGroupAreaPair(groupNumber);
            break;
        case AreaPairKind::details:
            pair = getDetailArea();
            break;
        case AreaPairKind::none:
            break;
    }
    if (!pair) return nullptr;
    const auto& sections = pair->area(header).sections();
    return index < sections.size() ? sections[index].get() : nullptr;
}

bool RDReportDefinition::anyHierarchicalGroup() const {
    return std::ranges::any_of(areaPairs_, [](const auto& pair) { return pair->isHierarchical(); });
}

bool RDReportDefinition::isPlainGrouping() const {
    return groupSort_.all().empty() && !anyHierarchicalGroup();
}

// --- Changes

void RDReportDefinition::putInOrder(RDSection& added) {
    // Builds the whole list anew instead of looking for the place of one section. The section must
    // therefore already be in its area.
    rebuildSectionList();
    if (document_) document_->rootReport().sectionAdded(added);
}

bool RDReportDefinition::removeFromList(RDSection& section) {
    // Tells the root report while the section still has its place in the list. This happens even
    // if the section turns out not to be listed and the method returns false.
    if (document_) document_->rootReport().sectionRemoved(section);
    const auto place = std::ranges::find(sections_, &section);
    if (place == sections_.end()) return false;
    // Moves the ends of lines and boxes from the removed section to the bottom of the previous one. If only
    // the next section is in the same area, moves them to its top, so that a frame around a group doesn't end
    // in the details.
    const auto isInArea = [&](const RDSection* other) { return other->area() == section.area(); };
    const auto next = std::next(place);
    const bool isFirst = place == sections_.begin();
    // In an area with sections A and B, removing A moves the ends to the top of B, and removing B
    // moves them to the bottom of A. If A is alone in its area, they go to the bottom of the last
    // section of the area before.
    const bool endsInNext =
        next != sections_.end() && isInArea(*next) && (isFirst || !isInArea(*std::prev(place)));
    // Keeps a separate list, because `setEndSection` below changes which drawings end in this
    // section.
    const std::vector<RDDrawingObject*> ending = section.endingDrawingObjects();
    for (RDDrawingObject* drawing : ending) {
        // Skips drawings that begin in the removed section, since they go with it. The first test
        // also guards `std::prev(place)`, which doesn't exist for the first section.
        if ((isFirst && !endsInNext) || drawing->getSection() == &section) continue;
        RDSection& other = endsInNext ? **next : **std::prev(place);
        const LONG end = endsInNext ? 0 : other.getHeight();
        drawing->setEndSection(&other);
        const bool isOwn = drawing->getSection() == &other;
        // A drawing that begins in the section where it now ends must not end above its own start.
        // If it begins at 300 and the new end would be 200, it ends at 300.
        drawing->setEndPoint({drawing->endPoint().x, isOwn ? std::max(end, drawing->getPosition().y) : end});
    }
    sections_.erase(place);
    return true;
}

// Sets the order of the sections. With two groups it is report header, page header, headers of
// groups 1 and 2, details, footers of groups 2 and 1, report footer, page footer. The list only
// points to sections that the areas own, so it must be rebuilt or corrected whenever these change.
void RDReportDefinition::rebuildSectionList() {
    sections_.clear();
    const auto append = [this](RDAreaPair* pair, bool header) {
        // A report may have no page pair, as `hasSoundAreas` allows.
        if (!pair) return;
        for (const auto& section : pair->area(header).sections()) sections_.push_back(section.get());
    };
    RDAreaPair* const report = getReportAreaPair();
    RDAreaPair* const page = getPageAreaPair();
    const std::vector<RDGroupAreaPair*> outerFirst = groups();
    append(report, true);
    append(page, true);
    for (RDGroupAreaPair* group : outerFirst) append(group, true);
    append(getDetailArea(), true);
    for (auto group = outerFirst.rbegin(); group != outerFirst.rend(); ++group) append(*group, false);
    append(report, false);
    append(page, false);
}

// Corrects lines and boxes that end in an earlier section than they begin in.
void RDReportDefinition::startDrawingsFirst() {
    // Collects the drawings first, because exchanging their sections changes the object lists that
    // `forEachObject` goes through.
    std::vector<RDDrawingObject*> reversed;
    forEachObject([&](RDReportObject& object) {
        if (!object.isDrawingObject()) return;
        auto& drawing = static_cast<RDDrawingObject&>(object);
        const RDSection* const end = drawing.endSection();
        if (end && findSection(*end) < findSection(*drawing.getSection())) reversed.push_back(&drawing);
    });
    // Goes backward, because each drawing is inserted before those that are already in its section.
    for (RDDrawingObject* drawing : std::views::reverse(reversed)) drawing->exchangeSections();
}

void RDReportDefinition::addAreaPair(std::unique_ptr<RDAreaPair> pair, bool notify) {
    RDAreaPair& added = *pair;
    // Puts the pair before the last one, so that the details stay at the end: report, page,
    // details become report, page, group, details. In an empty report the pair is simply the
    // first, so the details must be added before the others.
    areaPairs_.insert(areaPairs_.end() - (areaPairs_.empty() ? 0 : 1), std::move(pair));
    for (const bool header : {true, false}) {
        for (const auto& section : added.area(header).sections()) putInOrder(*section);
    }
    if (notify) changed(ReportChange::areas);
}

RDGroupAreaPair& RDReportDefinition::addGroup(RDFieldDefinition& field) {
    // The count before adding is the next free number, as groups are numbered from 0. The new
    // group becomes the innermost one.
    auto pair = std::make_unique<RDGroupAreaPair>(static_cast<WORD>(getGroupCount()), *this);
    RDGroupAreaPair& group = *pair;
    addAreaPair(std::move(pair), true);
    group.setGroupOptions(RDGroupOptions(&field, 0, QVSortDirection::ascending));
    return group;
}

void RDReportDefinition::renumberGroups() {
    // Keeps the old number with each group, because dependants are given its address and need it
    // to find what they stored. If group 1 of 0, 1 and 2 is deleted, the last one becomes 1 and
    // its dependants are told 2. The address is valid only during the call.
    std::vector<std::pair<RDGroupAreaPair*, DWORD>> renumbered;
    WORD number = 0;
    for (RDGroupAreaPair* group : groups()) {
        const DWORD old = group->code().groupNumber;
        if (old != number) {
            group->setGroupNumber(number);
            renumbered.emplace_back(group, old);
        }
        ++number;
    }
    // Notifies dependants only now, because they may ask for the numbers of other groups.
    for (auto& [group, old] : renumbered)
        group->notifyDependants(hint::groupNumberChanged, reinterpret_cast<WordParam>(&old));
    for (const auto& [group, old] : renumbered) group->notifyNamesakes();
    const auto& charts = grids_.analysisObjects();
    // Goes through a copy of observed pointers, so that the loop survives if charts are deleted or
    // the list changes meanwhile.
    for (const auto& chart : std::vector<ObservedPtr<RDAnalysisObject>>(charts.begin(), charts.end())) {
        if (chart) chart->followGroups();
    }
}

void RDReportDefinition::deleteGroup(RDGroupAreaPair& group) {
    // Watches the group, because a host that is notified may delete it first.
    const ObservedPtr<RDGroupAreaPair> ending(&group);
    RDGroupChangeData record(group);
    announceDeletion(ReportChange::groupDeleted, record);
    if (ending) deleteObjectsOfGroup(group);
    // Deleting the objects may also lead to the end of the group, so it is checked again before
    // its sections are used.
    if (!ending) return;
    for (const bool header : {true, false}) {
        // Takes the sections only out of the list of the report. They stay in the area of the
        // group, so the loop can go on safely.
        for (const auto& section : group.area(header).sections()) removeFromList(*section);
    }
    const auto place = areaPairs_.begin() + findAreaPair(group);
    // Keeps the group alive until the end of the method. It is already out of `areaPairs_` when
    // its dependants are told, so the new numbering doesn't count it, yet they can still use it.
    const std::unique_ptr<RDAreaPair> last = std::move(*place);
    areaPairs_.erase(place);
    last->notifyDependants(hint::deleted);

    renumberGroups();
    changed(ReportChange::areas);
}

void RDReportDefinition::reorderGroups(const std::vector<RDGroupAreaPair*>& order) {
    // Groups that are missing from `order` come after the others.
    const auto rank = [&](const std::unique_ptr<RDAreaPair>& pair) -> std::size_t {
        switch (pair->areaPairKind()) {
            case AreaPairKind::page:
                return 0;
            case AreaPairKind::report:
                return 1;
            case AreaPairKind::group:
                return 2 + static_cast<std::size_t>(std::ranges::find(order, pair.get()) - order.begin());
            default:
                return 3 + order.size();
        }
    };
    // With B and A in `order`, the ranks are page 0, report 1, B 2, A 3, a missing group 4 and
    // details 5. The sort is stable, so several missing groups keep their order among themselves.
    std::ranges::stable_sort(areaPairs_, {}, rank);
    rebuildSectionList();
    // Needs the new section list, because it compares the places of sections. A line from an outer
    // to an inner header may now run backward.
    startDrawingsFirst();
    renumberGroups();
    changed(ReportChange::areas);
}

// Returns the first sort field that sums up the group, or null. The field belongs to `groupSort_`,
// so the pointer must not be kept across changes of the sorting.
const RDSortField* RDReportDefinition::sortByTotalOf(const RDGroupAreaPair& group) const {
    const auto found = std::ranges::find_if(
        groupSort_.all(), [&](const auto& sort) { return group.isSummedUpBy(sort->getField()); });
    return found == groupSort_.all().end() ? nullptr : found->get();
}

void RDReportDefinition::changeGroupSort(const std::function<void()>& change) {
    const auto isSorted = [this](const RDGroupAreaPair* group) { return sortByTotalOf(*group) != nullptr; };
    // Remembers the groups that are sorted by a total. If the change ends this sorting, the code below also
    // removes their limit to the top or bottom groups. Other groups keep their limit, so that the next run
    // reports the missing total.
    std::vector<RDGroupAreaPair*> sorted;
    // Holds plain pointers to the groups, so `change` may alter the sort fields but must not
    // delete groups.
    std::ranges::copy_if(groups(), std::back_inserter(sorted), isSorted);
    change();
    for (RDGroupAreaPair* group : sorted) {
        if (isSorted(group) || !group->groupOptions().hasLimit()) continue;
        RDGroupOptions options(group->groupOptions());
        options.setTopOrBottomN(0, false, 0);
        group->setGroupOptions(options);
    }
}

void RDReportDefinition::addSection(std::unique_ptr<RDSection> section) {
    RDSection& added = *section;
    // The section must already know its area. It goes in there first, because `putInOrder` builds
    // the list from the areas.
    added.area()->insertSection(std::move(section));
    putInOrder(added);
    changed(ReportChange::sectionOptions);
}

// Returns the section if its objects are kept, so that the caller can still use it. Returns null
// if it was deleted together with its objects, or if a host deleted it first.
std::unique_ptr<RDSection> RDReportDefinition::deleteSection(RDSection& section, bool deleteObjects) {
    // Watches the section, because a host that is notified may delete it first.
    const ObservedPtr<RDSection> ending(&section);
    // Checks the section and its list anew in each turn, since deleting an object may also remove
    // others or the section itself.
    while (deleteObjects && ending && !section.objects().empty())
        deleteObject(*section.objects().back(), true);
    if (!ending) return nullptr;
    RDSectionChangeData record(section, deleteObjects);
    announceDeletion(ReportChange::sectionDeleted, record);
    if (!ending) return nullptr;
    // Must come before the section leaves its area, because the new place for the ends of lines
    // depends on which neighbours share that area.
    removeFromList(section);
    std::unique_ptr<RDSection> removed = section.area()->removeSection(section);
    if (deleteObjects) removed.reset();
    setModified();
    return removed;
}

void RDReportDefinition::toggleSectionSuppress(RDSection& section) {
    // Changes a copy, so that `setOptions` can refuse it. After an error nothing is broadcast and
    // the section isn't reported as changed.
    RDSectionOptions options(section.getOptions());
    options.visible = !options.visible;
    if (ErrorNumber error = section.setOptions(options)) return setDocumentError(error);
    RDSectionChangeData record(section, true);
    broadcastChange(ReportChange::sectionSuppressed, &record);
    changed(ReportChange::sectionOptions, nullptr, &record);
}

void RDReportDefinition::toggleAreaHideForDrillDown(RDArea& area) {
    // Works on the options of the area itself, unlike `toggleSectionSuppress`. If the option isn't
    // available, the broadcast still goes out, but the report doesn't count as changed.
    RDSectionOptions& options = area.options();
    const bool canHide = options.isAvailable(SectionOption::showArea);
    if (canHide) options.showArea = !options.showArea;
    RDAreaChangeData record(area);
    broadcastChange(ReportChange::drillDown, &record);
    if (canHide) changed(ReportChange::areas, nullptr, &record);
}

}  // namespace varnock
