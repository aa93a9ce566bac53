/*
 * Collects the parts of a report that lie in a range of its levels, and answers questions about
 * them. `prepare` builds everything in a fixed order: the area pairs give the sections, the
 * sections decide which objects belong to the range, and all of these give the fields to register.
 * The lists hold plain pointers into the report, whereas the field manager and the stream caches
 * belong to the context. The lookup functions read only what the last `prepare` left, but
 * formulas, alerts and settings are read from the report at each call.
 */
#include "rows/context/report_context.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/saved_data_fields.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/grid_object.h"
#include "model/groups/sort_field.h"
#include "model/objects/subreport_object.h"
#include "model/report/bursting_field.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"
#include "rows/context/stream_caches.h"

namespace varnock {

namespace {

// An enabled alert without a condition formula doesn't count.
bool hasEnabledAlert(const RDReportDefinition& report) {
    return std::ranges::any_of(report.alerts().all(), [](const auto& alert) {
        return alert->isEnabled() && alert->conditionFormula();
    });
}

void appendSections(const RDArea& area, std::vector<RDSection*>& sections) {
    for (const auto& section : area.sections()) sections.push_back(section.get());
}

// `test` is called with `std::invoke`, so it may also be a pointer to a member function, as in
// `collectAnalysisObjects`. The objects keep the order of their sections.
template <class Test>
std::vector<RDReportObject*> objectsOfSections(const std::vector<RDSection*>& sections, Test&& test) {
    std::vector<RDReportObject*> objects;
    for (const RDSection* section : sections) {
        for (const auto& object : section->objects()) {
            if (std::invoke(test, *object)) objects.push_back(object.get());
        }
    }
    return objects;
}

}  // namespace

DSReportContext::DSReportContext(RDReportDefinition& report)
    : report_(report), fields_(std::make_unique<DSFieldManagerInterface>(&report)) {}

// Defined here because the header only declares some of the classes that the context owns, and
// `unique_ptr` needs the complete types to delete them.
DSReportContext::~DSReportContext() = default;

// --- Preparing

void DSReportContext::reset() {
    // Empties what `prepare` fills, but keeps the level range, `rangeStart_` and the stream
    // caches. `fields_` is cleared rather than replaced, so references from `fields()` stay valid.
    areaPairs_.clear();
    groups_.clear();
    pagePair_ = reportPair_ = detailsPair_ = nullptr;
    sections_.clear();
    crossTabs_.clear();
    olapGrids_.clear();
    subreports_.clear();
    recordSortFields_.clear();
    groupSortFields_.clear();
    fields_->clear();
}

// The order of the steps matters. Area pairs are added from the outermost to the innermost, which
// `orderSections` and the level lookups rely on. `collectObjects` then needs the sections, and
// `registerFields` needs the groups, area pairs and objects.
void DSReportContext::prepare(WORD firstLevel, WORD lastLevel, bool includesDetails,
                              bool includePageAreaPair) {
    firstLevel_ = firstLevel;
    lastLevel_ = lastLevel;
    includesDetails_ = includesDetails;
    reset();

    if (includePageAreaPair && report_.getPageAreaPair()) addAreaPair(*report_.getPageAreaPair());
    const LONG groupCount = report_.getGroupCount();
    // Stops at the last group, because the details are handled below. With two groups and the
    // range 0 to 3, this adds levels 0, 1 and 2.
    for (LONG level = firstLevel; level <= std::min<LONG>(lastLevel, groupCount); ++level) {
        if (RDAreaPair* pair = report_.getAreaPairForLevel(level)) addAreaPair(*pair);
    }
    RDAreaPair* details = report_.getDetailArea();
    // A range that reaches past the groups gets the details even if they are hidden. A shorter
    // range gets them only if they are shown, whatever `includesDetails` says.
    if (details && (lastLevel > groupCount || !details->isHiddenOrSuppressed())) addAreaPair(*details);

    orderSections();
    collectObjects();
    registerFields();
}

// Keeps the pair in the common list and also under its kind. Groups are appended in the order of
// the calls, and their position in `groups_` later serves as their level.
void DSReportContext::addAreaPair(RDAreaPair& pair) {
    areaPairs_.push_back(&pair);
    switch (pair.areaPairKind()) {
        case AreaPairKind::page:
            pagePair_ = &pair;
            break;
        case AreaPairKind::report:
            reportPair_ = &pair;
            break;
        case AreaPairKind::group:
            groups_.push_back(static_cast<RDGroupAreaPair*>(&pair));
            break;
        default:
            detailsPair_ = &pair;
    }
}

// Headers go from the outside in, footers from the inside out. For page, report, groups 1 and 2
// and details, the headers are those of the report, page, group 1, group 2 and details; then come
// the footers of group 2, group 1, report and page. The report header is taken first because the
// page pair precedes it in `areaPairs_`. The details add only their header area.
void DSReportContext::orderSections() {
    if (reportPair_) appendSections(reportPair_->headerArea(), sections_);
    for (const RDAreaPair* pair : areaPairs_) {
        if (pair != reportPair_) appendSections(pair->headerArea(), sections_);
    }
    for (auto pair = areaPairs_.rbegin(); pair != areaPairs_.rend(); ++pair) {
        if (*pair != detailsPair_) appendSections((*pair)->footerArea(), sections_);
    }
}

// Keeps the objects whose section is in `sections_`, so it must run after `orderSections`. Objects
// without a section are left out.
void DSReportContext::collectObjects() {
    const auto collect = [this](const auto& all, auto& own) {
        std::ranges::copy_if(all, std::back_inserter(own), [this](const RDReportObject* object) {
            return object->getSection() && findSection(*object->getSection()) >= 0;
        });
    };
    collect(report_.grids().crossTabs(), crossTabs_);
    collect(report_.grids().olapGrids(), olapGrids_);
    collect(report_.subreports().all(), subreports_);
}

void DSReportContext::registerFields() {
    // If the database groups the records, leaves out the summarised fields, because grouped records have only
    // the summaries.
    FieldCollector used(FieldCollector::Choice::all, true, includesDetails_);
    // Accepts null, because a report may lack any of the special formulas and a sort or an alert
    // may have no field or formula.
    const auto add = [&](RDFieldDefinition* field) {
        if (field) field->collectFields(used);
    };
    // Begins with the name formulas of groups and the fields that they use, because a group name field would
    // add only the formula, without its fields.
    for (const RDGroupAreaPair* group : groups_) group->groupOptions().collectFields(used, true);
    // Selections and sorts of single records count only if the range includes details; the group
    // selection is added in either case.
    if (includesDetails_) add(getRecordSelectionFormula());
    add(getGroupSelectionFormula());
    if (includesDetails_) add(getViewTimeSelectionFormula());
    // Includes the fields of searches and viewers' selections, which look at records that have been read, and
    // may use columns that the report doesn't show.
    if (includesDetails_) add(getRecordSearchFormula());
    if (includesDetails_) add(report_.viewerSelection().formula());

    for (const auto& sort : report_.recordSort().all()) {
        if (!includesDetails_) break;
        recordSortFields_.push_back(sort.get());
        add(sort->keyField());
    }
    // Keeps only sorts by a summary whose level is in the range. For the range 1 to 2, a sort by a
    // summary of level 0 or 3 is skipped, as is one by a field that isn't a summary.
    for (const auto& sort : report_.groupSort().all()) {
        const auto* summary = objectCast<RDSummaryFieldDefinition>(sort->getField());
        if (!summary || !summary->areaPair()) continue;
        if (summary->getGroupLevel() < firstLevel_ || summary->getGroupLevel() > lastLevel_) continue;
        groupSortFields_.push_back(sort.get());
        add(sort->getField());
    }
    for (const auto& bursting : report_.burstingFields().all()) add(bursting->getField());
    for (const auto& alert : report_.alerts().all()) {
        if (!alert->isEnabled()) continue;
        add(alert->conditionFormula());
        add(alert->messageFormula());
    }
    for (const RDAreaPair* pair : areaPairs_) pair->collectFields(used, true);
    // Includes the conditions of all areas, because hidden groups and details may still break pages.
    for (const auto& pair : report_.areaPairs()) {
        if (!includesDetails_) pair->collectConditionFields(used);
    }

    // The manager is filled only now, when the collector is complete. Idle formulas can be removed
    // only after they have been added, and the sorting comes last so that it covers the final set.
    for (RDFieldDefinition* field : used.fields()) fields_->addField(field, false);
    fields_->copySpecialVarsAndParameters();
    dropIdleOrderFormulas();
    fields_->resortLikeReport();
}

// Leaves out order formulas that have no effect. Every group has an order formula, which would be evaluated
// for each record.
void DSReportContext::dropIdleOrderFormulas() {
    std::vector<RDFormulaFieldDefinition*> idle;
    // Idle formulas come from three places: the groups of the report, the cross-tabs and the
    // detail groups of charts and maps. In the last two, a formula is idle if its group has no
    // special order.
    for (const RDGroupAreaPair* group : groups_) group->collectOrderFormula(idle, false);
    const auto addIdle = [&](const std::vector<RDGroupOptions*>& groups) {
        for (const RDGroupOptions* group : groups) {
            if (!group->hasSpecialGroupOrder() && group->orderFormula())
                idle.push_back(group->orderFormula());
        }
    };
    for (RDGridObject* crossTab : crossTabs_) addIdle(crossTab->groupOptions());
    // The cast relies on `collectAnalysisObjects`, which returns only objects that pass
    // `isAnalysisObject`.
    for (RDReportObject* object : collectAnalysisObjects())
        addIdle(static_cast<RDAnalysisObject*>(object)->detailGroupOptions());
    fields_->removeFieldsOfReportObjects({idle.begin(), idle.end()});
}

// --- The report

RDReportDocument* DSReportContext::getDocument() const noexcept {
    return report_.document();
}

TextOrder DSReportContext::getStringCompare() const {
    return TextOrder(report_);
}

NullConversion DSReportContext::getNullConversion() const noexcept {
    return {report_.databaseSettings.convertNullFieldToDefault,
            report_.databaseSettings.convertOtherNullsToDefault};
}

RDFormulaFieldDefinition* DSReportContext::getRecordSelectionFormula() const {
    return report_.getSpecialFormula(SpecialFormula::recordSelection);
}

RDFormulaFieldDefinition* DSReportContext::getGroupSelectionFormula() const {
    return report_.getSpecialFormula(SpecialFormula::groupSelection);
}

RDFormulaFieldDefinition* DSReportContext::getViewTimeSelectionFormula() const {
    return report_.getSpecialFormula(SpecialFormula::additionalSelection);
}

RDFormulaFieldDefinition* DSReportContext::getRecordSearchFormula() const {
    return report_.getSpecialFormula(SpecialFormula::recordSearch);
}

// Looks at the subreports that `prepare` found, but not at subreports inside them. A subreport
// without a definition counts as having no alert.
bool DSReportContext::hasActiveAlerts() const {
    return hasEnabledAlert(report_) || std::ranges::any_of(subreports_, [](const RDSubreportObject* object) {
               const RDReportDefinition* subreport = object->getSubreportDefinition();
               return subreport && hasEnabledAlert(*subreport);
           });
}

// The cache is created once and lasts as long as the context, even through `reset`.
TempStreamCache& DSReportContext::getTempStreamCache() {
    if (!tempStreams_) tempStreams_ = std::make_unique<TempStreamCache>(*getDocument());
    return *tempStreams_;
}

SubStorageCache& DSReportContext::getSubStorageCache() {
    if (!subStorages_) subStorages_ = std::make_unique<SubStorageCache>(*getDocument());
    return *subStorages_;
}

// --- The range of levels

RDGroupAreaPair* DSReportContext::getGroupState(std::size_t index) const noexcept {
    // The index starts at 0, so it is one less than the level that `getLevelState` takes for the
    // same group.
    return index < groups_.size() ? groups_[index] : nullptr;
}

// With two groups, levels 1 and 2 give `groups_[0]` and `groups_[1]`, and 3 or more gives the
// details. This counts the groups in the context, so the first of them must be that of level 1.
RDAreaPair* DSReportContext::getLevelState(WORD level) const noexcept {
    if (level == 0) return reportPair_;
    return level <= groups_.size() ? groups_[level - 1u] : detailsPair_;
}

RDSection* DSReportContext::getLevelSection(AreaPairKind kind, WORD sectionIndex, WORD groupIndex,
                                            bool header) const {
    // `groupIndex` matters only for the group kind. An unknown kind, a part outside the range and
    // a section index that is too high all give null.
    RDAreaPair* pair = kind == AreaPairKind::page      ? pagePair_
                       : kind == AreaPairKind::report  ? reportPair_
                       : kind == AreaPairKind::group   ? getGroupState(groupIndex)
                       : kind == AreaPairKind::details ? detailsPair_
                                                       : nullptr;
    if (!pair) return nullptr;
    const auto& sections = pair->area(header).sections();
    return sectionIndex < sections.size() ? sections[sectionIndex].get() : nullptr;
}

// Compares addresses, so an equal copy of a section isn't found.
LONG DSReportContext::findSection(const RDSection& section) const noexcept {
    const auto found = std::ranges::find(sections_, &section);
    return found == sections_.end() ? -1 : static_cast<LONG>(found - sections_.begin());
}

std::vector<RDGroupAreaPair*> DSReportContext::groupsInRecordOrder() const {
    std::vector<RDGroupAreaPair*> found;
    std::ranges::copy_if(groups_, std::back_inserter(found), [](const RDGroupAreaPair* group) {
        return group->groupOptions().sortDirection() == QVSortDirection::recordOrder;
    });
    return found;
}

std::vector<RDFieldDefinition*> DSReportContext::collectGroupFields(WORD firstLevel, WORD lastLevel) const {
    std::vector<RDFieldDefinition*> fields;
    // Compares with the groups of the whole report, not only those in the context. In a report
    // with three groups, levels 1 to 2 give up to two fields, but 1 to 4 gives none.
    if (lastLevel > report_.getGroupCount()) return fields;
    for (const RDGroupAreaPair* group : groups_) {
        // Uses the group's own level rather than its position in `groups_`. Groups without a field
        // are skipped, so the result can be shorter than the range.
        const bool isWanted = group->getLevel() >= firstLevel && group->getLevel() <= lastLevel;
        if (isWanted && group->groupField()) fields.push_back(group->groupField());
    }
    return fields;
}

// The result follows the order of printing, because it is built from `sections_`, and is empty
// before `prepare`.
std::vector<RDReportObject*> DSReportContext::collectAnalysisObjects() const {
    return objectsOfSections(sections_, &RDReportObject::isAnalysisObject);
}

}  // namespace varnock
