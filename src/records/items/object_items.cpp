/*
 * Remembers what the analysis objects of a report were computed from, tells how much of it differs
 * now, and saves and loads it. An object item records the place, the kind of values and the
 * highlighting, and its grid node records the value definition with its groups, summaries,
 * cross-tab or cube. `compare` returns `instances` for a changed place, kind, first condition or
 * highlighting, and otherwise asks the node. When loading, the object's record must come first,
 * because it holds the kind that selects the node's format.
 */
#include "records/items/object_items.h"

#include "fields/definitions/summary_field.h"
#include "fields/highlighting/highlighting_rules.h"
#include "fields/manager/field_manager.h"
#include "model/analysis/analysis_object.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "records/items/item_lists.h"

namespace varnock {

namespace {

namespace objectTags {
constexpr WORD object = 80;
constexpr WORD objectEnd = 81;
constexpr WORD node = 82;
constexpr WORD nodeEnd = 83;
constexpr ItemListTags groups{84, 85};
constexpr WORD detail = 86;
constexpr WORD detailEnd = 87;
constexpr ItemListTags summaries{88, 89};
constexpr WORD crossTab = 90;
constexpr WORD crossTabEnd = 91;
constexpr WORD olap = 92;
constexpr WORD olapEnd = 93;
constexpr WORD sortIndexes = 319;
constexpr WORD sortEnd = 320;
}  // namespace objectTags

// The code that files store for each `ValueGridKind`.
constexpr WORD gridNodeCodes[] = {4, 3, 5, 6};

WORD levelOfChart(const RDAnalysisObject& object) {
    const RDAreaPair* pair = areaPairOf(object);
    return static_cast<WORD>(pair ? pair->getLevel() : 0);
}

bool isTotalledWithRecords(const RDAnalysisObject* object) {
    return object && object->isRecordLevel() && object->isComputableWhileReading();
}

// Compares what the summary computes, not its field, because the summary items of detail charts are loaded
// without their fields.
bool isSummaryChanged(const AnalysisSummaryFieldItem& item, const RDFieldDefinition* field,
                      const ChangedFields& changed) {
    const auto* summary = objectCast<RDSummaryFieldDefinition>(field);
    return summary ? item.isChanged(*summary, changed) : static_cast<bool>(item.computes.summarizedField);
}

}  // namespace

// --- Values

AnalysisGridNode::AnalysisGridNode(const RDValueGridDefinitionBase& values) {
    if (const auto* crossTab = objectCast<RDCrossTabValueGridDefinition>(&values)) {
        layout_ = crossTab->shownLayout();
        summaryIndex_ = crossTab->getSummaryFieldIndex();
        // Adds an item even for a null summary field, because `crossTabFields` saves exactly one.
        summaryItems_.emplace_back(objectCast<RDSummaryFieldDefinition>(crossTab->getSummaryField()));
        if (crossTab->gridObject()) crossTabItem_ = AnalysisCrossTabItem(*crossTab->gridObject());
    }
    if (const auto* ofCube = objectCast<RDOlapValueGridDefinition>(&values)) {
        olapGrid_ = ofCube->gridObject();
        olapSettings_ = ofCube->settings;
    }
    const auto* standard = objectCast<RDStandardValueGridDefinition>(&values);
    if (!standard) return;
    for (WORD index = 0; index < standard->getConditionCount(); ++index)
        groupItems_.emplace_back(standard->getGroupOptions(index));
    for (WORD index = 0; index < standard->getSummaryFieldCount(); ++index) {
        summaryItems_.emplace_back(objectCast<RDSummaryFieldDefinition>(standard->getSummaryField(index)));
    }
    const auto* detail = objectCast<RDDetailValueGridDefinition>(&values);
    if (!detail) return;
    forEachRecord_ = detail->isForEachRecord();
    summariesAsCategories_ = detail->summariesAsCategories;
    conditionFormula_.set(detail->getConditionFormula());
    // One flag for each summary, in the order of `summaryItems_`. 1 means that the value isn't
    // summarized.
    for (WORD index = 0; index < detail->getSummaryFieldCount(); ++index)
        valuesAsTheyAre_.push_back(!detail->summarizesValues(index));
    for (std::size_t condition = 0; condition < sortKeys_.size(); ++condition) {
        for (const auto& sort : detail->groupSortFields[condition]) {
            // Sort keys name summaries by index, so they can still be compared after loading, when
            // the summary items have no fields. The third summary in descending order gives the
            // key 2 and descending. A sort without a field gives -1, stored as 65535.
            const LONG summary = sort->getField() ? detail->findSummaryField(*sort->getField()) : -1;
            sortKeys_[condition].emplace_back(static_cast<WORD>(summary), sort->getSortDirection());
        }
    }
}

bool AnalysisGridNode::groupsByText() const {
    return std::ranges::any_of(groupItems_, [](const AnalysisGroupItem& item) {
        return item.options().conditionField() &&
               item.options().conditionField()->valueType() == ValueType::string;
    });
}

bool AnalysisGridNode::hasOtherFirstCondition(const RDValueGridDefinitionBase& values) const {
    // If a chart is grouped by country and then by year, another first field gives true. Another
    // second field gives false here and is left to `isChanged`. An item without groups gives
    // false.
    return !groupItems_.empty() && groupItems_.front().options().conditionField() != values.groupField(0);
}

bool AnalysisGridNode::isChanged(const RDValueGridDefinitionBase& values,
                                 const ChangedFields& changed) const {
    if (const auto* ofCube = objectCast<RDOlapValueGridDefinition>(&values))
        return ofCube->gridObject() != olapGrid_.get() || !ofCube->settings.showsTheSame(olapSettings_);
    // Captures the present definition with the same constructor, so both sides are built by the
    // same rules and can be compared member by member.
    const AnalysisGridNode now(values);
    const auto settingsOf = [](const AnalysisGridNode& of) {
        return std::tuple(of.forEachRecord_, of.summariesAsCategories_, of.valuesAsTheyAre_, of.sortKeys_,
                          of.conditionFormula_.get(), of.layout_, of.summaryIndex_,
                          of.crossTabItem_.object());
    };
    // The saved item comes first and the present one second. The order matters, because
    // `isChanged` looks for changed fields in the present options.
    const auto isSameGroup = [&](const AnalysisGroupItem& item, const AnalysisGroupItem& other) {
        return !item.isChanged(other.options(), changed);
    };
    const auto isSameSummary = [&](const AnalysisSummaryFieldItem& item,
                                   const AnalysisSummaryFieldItem& other) {
        return !isSummaryChanged(item, other.field.get(), changed);
    };
    // The settings compare the formula as a pointer, so a formula that is still the same object
    // needs `dependsOnChanges` too. Lists of different length are unequal, so 2 groups before and
    // 3 now is a change.
    if (settingsOf(now) != settingsOf(*this) || dependsOnChanges(conditionFormula_.get(), changed) ||
        !std::ranges::equal(groupItems_, now.groupItems_, isSameGroup) ||
        !std::ranges::equal(summaryItems_, now.summaryItems_, isSameSummary)) {
        return true;
    }
    // By now both nodes name the same cross-tab or none. With none, the cross-tab's groups can't
    // be compared, so the values count as changed.
    const RDGridObject* crossTab = crossTabItem_.object();
    return values.getKind() == ValueGridKind::crossTab &&
           (!crossTab || crossTabItem_.isChanged(*crossTab, changed));
}

void AnalysisGridNode::fields(RecordFields& record, RDReportDefinition& report, ValueGridKind kind) {
    // Both marks stand before the content and enclose nothing. A standard grid gives the tags 82
    // and 83, then 84 and 85 around the groups and 88 and 89 around the summaries. The node
    // doesn't store its kind, so `kind` must be the one it was saved with.
    analysisMark(record, objectTags::node);
    analysisMark(record, objectTags::nodeEnd);
    if (kind == ValueGridKind::crossTab) return crossTabFields(record, report);
    if (kind == ValueGridKind::olap) return olapFields(record, report);
    itemListFields(record, objectTags::groups, groupItems_,
                   [&](AnalysisGroupItem& item) { item.fields(record, report); });
    if (kind == ValueGridKind::detail) return detailFields(record, report);
    itemListFields(record, objectTags::summaries, summaryItems_,
                   [&](AnalysisSummaryFieldItem& item) { item.fields(record, report); });
}

void AnalysisGridNode::detailFields(RecordFields& record, RDReportDefinition& report) {
    auto count = static_cast<WORD>(summaryItems_.size());
    record.record({.tag = objectTags::detail, .version = analysisRecordVersion, .width = LengthWidth::four},
                  [&](RecordFields& inner) {
                      inner.int16(forEachRecord_);
                      inner.spare16();
                      inner.int16(count);
                      inner.list16(valuesAsTheyAre_, [&](DWORD& value) { inner.int32(value); });
                      inner.int16(summariesAsCategories_);
                      fieldReferenceFields(inner, conditionFormula_, report);
                      // Saves these summaries without references to their fields. Such references couldn't be
                      // resolved later, because the fields belong to the chart, not to the report.
                      inner.elements(summaryItems_, count, [&](AnalysisSummaryFieldItem& item) {
                          // Saving clears the field in a copy, so the live item keeps its own.
                          // Loading must go to `item` itself, or what is read would be lost with
                          // the copy.
                          AnalysisSummaryFieldItem unnamed = item;
                          unnamed.field.set(nullptr);
                          (inner.loading() ? item : unnamed).fields(inner, report);
                      });
                  });
    // The number of key lists isn't stored, so it must be the same when loading as when saving.
    for (SortKeys& keys : sortKeys_) sortKeyFields(record, keys, report);
    analysisMark(record, objectTags::detailEnd);
}

// Saves or loads the sort keys in the format of the chart's own definition: first all summary indexes, then
// an `RDSortField` for each, of which only the direction is used.
void AnalysisGridNode::sortKeyFields(RecordFields& record, SortKeys& keys, const RDReportDefinition& report) {
    record.record({.tag = objectTags::sortIndexes, .width = LengthWidth::four}, [&](RecordFields& inner) {
        // Loading sets the size of `keys` here, and the loop below reads as many sort fields. The
        // keys (2, descending) and (0, ascending) give the indexes 2 and 0, then two sort fields,
        // then the end mark.
        inner.list16(keys, [&](SortKeys::value_type& key) { inner.int16(key.first); });
    });
    for (auto& [summary, direction] : keys) {
        RDSortField sort(nullptr, direction);
        record.custom([&](TslvStream& stream) { return sort.load(stream, *report.getFieldManager()); },
                      [&](TslvStream& stream) { return sort.save(stream); });
        direction = sort.getSortDirection();
    }
    record.mark({.tag = objectTags::sortEnd, .width = LengthWidth::one});
}

void AnalysisGridNode::crossTabFields(RecordFields& record, RDReportDefinition& report) {
    record.record(shortAnalysisRecord(objectTags::crossTab), [&](RecordFields& inner) {
        inner.packed15(layout_);
        inner.int16(summaryIndex_);
    });
    // Makes the one item that loading fills. When saving, the constructor has already added it.
    summaryItems_.resize(1);
    summaryItems_.front().fields(record, report);
    crossTabItem_.fields(record, report);
    analysisMark(record, objectTags::crossTabEnd);
}

void AnalysisGridNode::olapFields(RecordFields& record, const RDReportDefinition& report) {
    const std::vector<RDGridObject*>& grids = report.grids().olapGrids();
    // A grid that is gone isn't found and gets the list's size, such as 2 for two grids. That
    // index is out of range again below, so the pointer becomes null.
    auto index = static_cast<WORD>(std::ranges::find(grids, olapGrid_.get()) - grids.begin());
    record.record({.tag = objectTags::olap, .version = analysisRecordVersion, .width = LengthWidth::four},
                  [&](RecordFields& inner) {
                      inner.packed15(olapSettings_.layout);
                      inner.packed15(olapSettings_.levelMode);
                      inner.int16(olapSettings_.subdivide);
                      inner.int16(index);
                      olapSettings_.axisFields(inner);
                      inner.list16(olapSettings_.conditions, [&](RDOlapGridQualifyDimCondition& condition) {
                          condition.fields(inner, *report.getFieldManager());
                      });
                  });
    olapGrid_ = index < grids.size() ? grids[index] : nullptr;
    analysisMark(record, objectTags::olapEnd);
}

// --- Objects

AnalysisObjectItem::AnalysisObjectItem(RDAnalysisObject& object)
    : object_(&object),
      areaPair_(areaPairOf(object)),
      level_(levelOfChart(object)),
      computedWhileReading_(isTotalledWithRecords(&object)) {
    if (const RDValueGridDefinitionBase* values = object.getValueGridDefinition()) {
        kind_ = values->getKind();
        values_ = AnalysisGridNode(*values);
        // Copies the rules, so later edits to the object's own rules show up as differences in
        // `hasSameHighlighting`.
        for (const auto& rule : object.definition()->getHighlightingItems())
            highlighting_.push_back(std::make_shared<ChartHighlightingItem>(*rule));
    }
}

RDAnalysisObject* AnalysisObjectItem::object() const noexcept {
    return static_cast<RDAnalysisObject*>(object_.get());
}

bool AnalysisObjectItem::hasSameHighlighting(const RDAnalysisObject& object,
                                             const ChangedFields& changed) const {
    // Compares the rules in order, so an added or removed rule is a difference. Equal rules still
    // differ if their tested field depends on a change.
    return std::ranges::equal(
        highlighting_, object.definition()->getHighlightingItems(), [&](const auto& before, const auto& now) {
            return before->isEqual(*now) && !dependsOnChanges(now->getTestedField(), changed);
        });
}

void AnalysisObjectItem::highlightingFields(RecordFields& record, const RDReportDefinition& report) {
    const auto* values =
        object_ ? objectCast<RDStandardValueGridDefinition>(object()->getValueGridDefinition()) : nullptr;
    record.list32(highlighting_, [&](std::shared_ptr<ChartHighlightingItem>& rule) {
        // A loaded list starts with null pointers, which need a rule to load into. When saving,
        // the rules exist already.
        if (!rule) rule = std::make_shared<ChartHighlightingItem>();
        record.custom([&](TslvStream& stream) { return rule->loadRule(stream, *report.getFieldManager()); },
                      [&](TslvStream& stream) { return rule->saveRule(stream); });
        // A rule loaded without a field tests the first summary. If the object wasn't found or its
        // values aren't standard, the rule stays without one.
        if (record.loading() && values && !rule->getTestedField()) rule->setField(values->getSummaryField(0));
    });
}

AnalysisObjectItem::Difference AnalysisObjectItem::compare(RDAnalysisObject& object,
                                                           const ChangedFields& changed,
                                                           bool textOrderChanged) const {
    const RDValueGridDefinitionBase* values = object.getValueGridDefinition();
    // The null test must come first, because the other tests use `values`. These differences
    // outrank those in the values: a chart whose area pair and groups both changed gives
    // `instances`.
    if (!values || areaPairOf(object) != areaPair_.get() || levelOfChart(object) != level_ ||
        values->getKind() != kind_ || values_.hasOtherFirstCondition(*values) ||
        !hasSameHighlighting(object, changed)) {
        return Difference::instances;
    }
    return values_.isChanged(*values, changed) || (textOrderChanged && values_.groupsByText())
               ? Difference::values
               : Difference::none;
}

void AnalysisObjectItem::fields(RecordFields& record, RDReportDefinition& report) {
    record.record(shortAnalysisRecord(objectTags::object), [&](RecordFields& inner) {
        const RDSection* section = object_ ? object()->getSection() : nullptr;
        // An object that is gone or in no section gets 0xFFFF for both indexes, which leads to
        // null when loading.
        auto sectionIndex = static_cast<WORD>(section ? report.findSection(*section) : -1);
        auto objectIndex = static_cast<WORD>(section ? section->findObject(*object()) : -1);
        WORD pairIndex = indexOfAreaPair(report, areaPair_.get());
        inner.int16(level_);
        inner.spare16(values_.groupsByText());
        inner.packed15(kind_);
        // The table of node codes has four entries, so a kind past `olap` must stop here before it
        // is used as an index.
        inner.check(kind_ <= ValueGridKind::olap);
        if (inner.error()) return;
        inner.int16(sectionIndex);
        inner.int16(objectIndex);
        inner.int16(pairIndex);
        // Loading reads this code but doesn't use it, because `kind_` already selects the format.
        WORD nodeCode = gridNodeCodes[static_cast<std::size_t>(kind_)];
        inner.packed15(nodeCode);
        if (!inner.loading()) return highlightingFields(inner, report);

        // The object must be found before the highlighting is loaded, because a rule without a
        // field takes one from it. Saving has no need for this and has returned above.
        section = sectionIndex < report.sections().size() ? report.sections()[sectionIndex] : nullptr;
        const bool isThere = section && objectIndex < section->objects().size();
        object_ = isThere ? objectCast<RDAnalysisObject>(section->objects()[objectIndex].get()) : nullptr;
        areaPair_ = areaPairAt(report, pairIndex);
        // The flag isn't stored but worked out from the report's present object. Without the
        // object, only detail values count as computed while reading.
        computedWhileReading_ = object_ ? isTotalledWithRecords(object()) : kind_ == ValueGridKind::detail;
        highlightingFields(inner, report);
    });
    values_.fields(record, report, kind_);
    analysisMark(record, objectTags::objectEnd);
}

}  // namespace varnock
