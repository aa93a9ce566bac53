/*
 * Holds copies of group options and compares them with the options that a report has now, for
 * single groups and for both axes of a cross-tab. The comparisons sort a difference into
 * definition, limit and names, and `isChanged` joins the three. Each `fields` method serves saving
 * and loading with the same calls, so their order is the file format. Loading turns stored indexes
 * into pointers through the report, whose area pairs and cross-tabs must therefore be in place
 * first.
 */
#include "records/items/group_items.h"

#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "records/items/item_lists.h"

namespace varnock {

namespace {

constexpr WORD groupItemTag = 27;
constexpr WORD groupItemEndTag = 28;
constexpr WORD crossTabItemTag = 32;
constexpr WORD crossTabItemEndTag = 33;
constexpr ItemListTags groupListTags{25, 26};
constexpr WORD archivedGroupKind = 1;
constexpr ErrorNumber groupItemUnreadable{31625};

bool haveSameSpecifiedGroups(const RDGroupOptions& a, const RDGroupOptions& b) {
    // If either pointer is null, the two are equal only if both are null. The next line can then
    // dereference both.
    if (!a.specifiedGroups() || !b.specifiedGroups()) return a.specifiedGroups() == b.specifiedGroups();
    return a.othersMode() == b.othersMode() && a.specifiedGroups()->isEqual(*b.specifiedGroups());
}

const RDGroupOptions& optionsOfGridGroup(const RDGridObject& grid, GridAxis axis, std::size_t index) {
    return static_cast<const RDCrossTabObject&>(grid).getGroupOptions(axis, static_cast<WORD>(index));
}

AnalysisGroupItems itemsOfAxis(const RDGridObject& grid, GridAxis axis) {
    AnalysisGroupItems items;
    for (WORD index = 0; index < grid.getGroupCount(axis); ++index)
        items.emplace_back(optionsOfGridGroup(grid, axis, index));
    return items;
}

bool isAxisChanged(const AnalysisGroupItems& items, const RDGridObject& grid, GridAxis axis,
                   const ChangedFields& changed) {
    // Comparing the sizes first keeps `index` within both lists. Groups are matched by position,
    // so two different groups that swap places count as a change.
    if (items.size() != grid.getGroupCount(axis)) return true;
    for (std::size_t index = 0; index < items.size(); ++index) {
        if (items[index].isChanged(optionsOfGridGroup(grid, axis, index), changed)) return true;
    }
    return false;
}

}  // namespace

RDAreaPair* areaPairOf(const RDReportObject& object) {
    return object.getSection() ? object.getSection()->getAreaPair() : nullptr;
}

WORD indexOfAreaPair(const RDReportDefinition& report, const CZObject* pair) {
    return static_cast<WORD>(pair ? report.findAreaPair(static_cast<const RDAreaPair&>(*pair)) : -1);
}

RDAreaPair* areaPairAt(const RDReportDefinition& report, WORD index) {
    return index < report.areaPairs().size() ? report.areaPairs()[index].get() : nullptr;
}

// --- Groups

bool AnalysisGroupItem::hasOtherDefinition(const RDGroupOptions& now, const ChangedFields& changed) const {
    // Going from ascending to descending gives true here and also in `isOnlyReversed`, so a caller
    // that treats a reversal differently must ask both.
    return now.sortDirection() != options_.sortDirection() || hasOtherRecords(now, changed);
}

bool AnalysisGroupItem::isOnlyReversed(const RDGroupOptions& now, const ChangedFields& changed) const {
    const auto isSorted = [](const RDGroupOptions& of) {
        return of.sortDirection() == QVSortDirection::ascending ||
               of.sortDirection() == QVSortDirection::descending;
    };
    // `isSorted` admits just two directions, so if they differ, one is the reverse of the other.
    return isSorted(now) && isSorted(options_) && !hasOtherRecords(now, changed);
}

bool AnalysisGroupItem::hasOtherRecords(const RDGroupOptions& now, const ChangedFields& changed) const {
    const auto settingsOf = [](const RDGroupOptions& of) {
        // The fields are compared as pointers here. This finds a replaced field, but not one that
        // was edited in place, which `dependsOnChanges` looks for below.
        return std::tuple(of.conditionField(), of.condition(), of.enableHierarchicalGroupSorting,
                          of.parentIdField(), of.instanceIdField(), of.specifiedOthersName());
    };
    if (settingsOf(now) != settingsOf(options_) || !haveSameSpecifiedGroups(now, options_)) return true;
    // By now the first three fields are the same in both options, so testing those of `now` is
    // enough. The order formula counts only if there are specified groups. Entries can be null.
    const RDFieldDefinition* sources[] = {now.conditionField(), now.parentIdField(), now.instanceIdField(),
                                          now.specifiedGroups() ? now.orderFormula() : nullptr};
    return std::ranges::any_of(
        sources, [&](const RDFieldDefinition* field) { return dependsOnChanges(field, changed); });
}

bool AnalysisGroupItem::wantsDiscardedRecords(const RDGroupOptions* now, const ChangedFields& changed) const {
    if (!discardsOthers()) return false;
    if (!now || !now->isSpecifiedOrderDiscardingOthers() ||
        now->conditionField() != options_.conditionField())
        return true;
    const RDFormulaFieldDefinition* order = now->orderFormula();
    // A changed field in the order formula can move records between kept and discarded, even if
    // the ranges are the same.
    for (std::size_t index = 0; order && index < order->getUsedFieldCount(); ++index) {
        if (dependsOnChanges(order->getUsedField(index), changed)) return true;
    }
    const auto isNew = [&kept = options_.specifiedGroups()->ranges](const RDValueRange& range) {
        return std::ranges::find(kept, range.formula, &RDValueRange::formula) == kept.end();
    };
    // Only added ranges need discarded records. If A and B were kept, then B and A, or A alone,
    // gives false, but A, B and C gives true because C isn't among the kept formulas. Both options
    // discard others at this point, and the code relies on such options having specified groups.
    return std::ranges::any_of(now->specifiedGroups()->ranges, isNew);
}

bool AnalysisGroupItem::hasOtherLimit(const RDGroupOptions& now) const {
    const auto limitOf = [](const RDGroupOptions& of) {
        return std::tuple(of.topN(), of.discardOtherGroups(), of.topNExtra(), of.topNOthersName(),
                          of.sortPairs());
    };
    const bool hasOtherPercentage =
        now.topNValue() < options_.topNValue() || now.topNValue() > options_.topNValue();
    return hasOtherPercentage || limitOf(now) != limitOf(options_);
}

bool AnalysisGroupItem::hasOtherNames(const RDGroupOptions& now, const ChangedFields& changed) const {
    return now.useGroupNameFormula() != options_.useGroupNameFormula() ||
           now.groupNameFormula() != options_.groupNameFormula() ||
           dependsOnChanges(now.groupNameFormula(), changed);
}

bool AnalysisGroupItem::isChanged(const RDGroupOptions& now, const ChangedFields& changed) const {
    return hasOtherDefinition(now, changed) || hasOtherLimit(now) || hasOtherNames(now, changed);
}

void AnalysisGroupItem::fields(RecordFields& record, RDReportDefinition& report) {
    // When saving, these two describe the present owner. When loading, the record overwrites them.
    // If it says that there is no area pair, `index` isn't read and stays 0xFFFF for a new item,
    // so the options are loaded with a null owner.
    bool hasAreaPair = options_.ownerGroup() != nullptr;
    WORD index = indexOfAreaPair(report, options_.ownerGroup());
    record.record(shortAnalysisRecord(groupItemTag), [&](RecordFields& inner) {
        inner.int16(hasAreaPair);
        if (hasAreaPair) inner.int16(index);
    });
    // Must follow the record above, because loading the options needs the area pair that `index`
    // stands for.
    record.custom(
        [&](TslvStream& stream) {
            return options_.load(stream, report, objectCast<RDGroupAreaPair>(areaPairAt(report, index)));
        },
        [&](TslvStream& stream) { return options_.saveRecord(stream); });
    analysisMark(record, groupItemEndTag);
}

void AnalysisGroupItem::archiveFields(ArchiveFields& archive, RDReportDefinition& report) {
    archive.version();
    // Attaches the options to the report first, because `serializeArchive` gets only the archive
    // and no report.
    options_.attach(&report, options_.groupNumber(), options_.ownerKind(), false);
    archive.custom([&](CArchive& from) { return options_.serializeArchive(from); });
}

void groupItemListFields(RecordFields& record, AnalysisGroupItems& items, RDReportDefinition& report) {
    itemListFields(record, groupListTags, items,
                   [&](AnalysisGroupItem& item) { item.fields(record, report); });
}

void archivedGroupItemList(ArchiveFields& archive, AnalysisGroupItems& items, RDReportDefinition& report) {
    // An item whose kind is 0 is skipped, so the list can end up shorter than the stored count. A
    // kind other than 0 or 1 is an error.
    archivedItemList(
        archive, archivedGroupKind, groupItemUnreadable, items,
        [&](ArchiveFields& fields, AnalysisGroupItem& item) { item.archiveFields(fields, report); });
}

// --- Cross-tabs

AnalysisCrossTabItem::AnalysisCrossTabItem(RDGridObject& crossTab)
    : object_(&crossTab),
      areaPair_(areaPairOf(crossTab)),
      rowGroups_(itemsOfAxis(crossTab, GridAxis::rows)),
      columnGroups_(itemsOfAxis(crossTab, GridAxis::columns)),
      totalledWhileReading_(crossTab.testDefinitionFields()) {}

RDGridObject* AnalysisCrossTabItem::object() const noexcept {
    return static_cast<RDGridObject*>(object_.get());
}

bool AnalysisCrossTabItem::isChanged(const RDGridObject& crossTab, const ChangedFields& changed) const {
    return areaPairOf(crossTab) != areaPair_.get() ||
           isAxisChanged(columnGroups_, crossTab, GridAxis::columns, changed) ||
           isAxisChanged(rowGroups_, crossTab, GridAxis::rows, changed);
}

void AnalysisCrossTabItem::takePlaces(const RDReportDefinition& report, WORD objectIndex, WORD pairIndex) {
    object_ =
        objectIndex < report.grids().crossTabs().size() ? report.grids().crossTabs()[objectIndex] : nullptr;
    areaPair_ = areaPairAt(report, pairIndex);
}

void AnalysisCrossTabItem::fields(RecordFields& record, RDReportDefinition& report) {
    record.record(shortAnalysisRecord(crossTabItemTag), [&](RecordFields& inner) {
        const auto& grids = report.grids().crossTabs();
        // Saves 0xFFFF if the cross-tab is gone. One that isn't in the list gets the list's size,
        // such as 3 for three cross-tabs, which `takePlaces` turns into null as well.
        auto objectIndex =
            static_cast<WORD>(object_ ? std::ranges::find(grids, object()) - grids.begin() : -1);
        WORD pairIndex = indexOfAreaPair(report, areaPair_.get());
        inner.int16(objectIndex);
        inner.int16(pairIndex);
        inner.spare16(static_cast<WORD>(rowGroups_.size()));
        inner.spare16(static_cast<WORD>(columnGroups_.size()));
        // The places are needed before the ID is read, because the search by ID runs only if the
        // index led to a cross-tab.
        if (inner.loading()) takePlaces(report, objectIndex, pairIndex);
        inner.whileBytesRemain();
        inner.int16(totalledWhileReading_);
        BYTE id = object_ ? object()->gridId() : 0;
        // Records may end before the ID. The cross-tab found by index then stays, as it does if no
        // cross-tab has the ID.
        if (!inner.more()) return;
        inner.int8(id);
        // Prefers the ID to the index, because a loaded report lists its cross-tabs by position and not in
        // the order of their creation.
        if (RDGridObject* grid = inner.loading() && object_ ? report.grids().findCrossTab(id) : nullptr)
            object_ = grid;
    });
    groupItemListFields(record, rowGroups_, report);
    groupItemListFields(record, columnGroups_, report);
    analysisMark(record, crossTabItemEndTag);
}

void AnalysisCrossTabItem::archiveFields(ArchiveFields& archive, RDReportDefinition& report) {
    archive.version(0x0501);
    WORD objectIndex = 0xFFFF;
    WORD pairIndex = 0xFFFF;
    archive.int16(objectIndex);
    archivedGroupItemList(archive, rowGroups_, report);
    archivedGroupItemList(archive, columnGroups_, report);
    // This format stores the area pair's index after the groups, so both places are taken at the
    // end. It doesn't store `totalledWhileReading_`, which keeps its value, true in a new item.
    archive.int16(pairIndex);
    takePlaces(report, objectIndex, pairIndex);
}

}  // namespace varnock
