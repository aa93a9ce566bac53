#include "fields/definitions/summary_field.h"

#include <algorithm>

#include "fields/definitions/field_records.h"
#include "fields/definitions/group_name_field.h"
#include "foundation/archives/archive_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDSummaryFieldDefinition, RDSummaryFieldDefinitionBase)

namespace {

constexpr RecordKind summaryFieldRecord{.tag = 127, .width = LengthWidth::four};
// Charts and maps show two groups at most.
constexpr LONG shownValueGridGroups = 2;

bool isGroup(const ReportAreaPair* pair) {
    return pair && pair->areaPairKind() == AreaPairKind::group;
}

}  // namespace

template <class Place>
void RDSummaryFieldDefinition::setPlace(Place*& member, Place* place) {
    if (member == place) return;
    if (member) member->removeDependant(this);
    member = place;
    if (place) place->addDependant(this);
}

RDSummaryFieldDefinition::RDSummaryFieldDefinition(RDFieldManagerBase* owner, const SummarySettings& settings)
    : RDSummaryFieldDefinitionBase(owner, settings) {
    setPlace(areaPair_, settings.areaPair);
    setPlace(crossTab_, settings.grid);
    setPlace(valueGrid_, settings.valueGrid);
    setPlace(whole_, settings.whole);
    isOfGroupAround_ = settings.isOfGroupAround;
}

void RDSummaryFieldDefinition::take(const SummarySettings& settings) {
    RDSummaryFieldDefinitionBase::take(settings);
    setPlace(whole_, settings.whole);
    isOfGroupAround_ = settings.isOfGroupAround;
}

bool RDSummaryFieldDefinition::takeStoredPlace(ReportValueGrid& grid,
                                               const RDSummaryFieldDefinition& stored) {
    if (storedLocation_ != Location::valueGrid || valueGrid_ || !isSameSummary(stored)) return false;
    setPlace(valueGrid_, &grid);
    return true;
}

LONG RDSummaryFieldDefinition::getGroupLevel() const {
    return areaPair_ ? areaPair_->groupLevel() : -1;
}

WORD RDSummaryFieldDefinition::percentageOfLevel() const {
    if (!areaPair_) return percentageOfLevel_;
    if (!whole_) return 0;
    // If groups were moved, `whole_`, the group whose total is 100%, may no longer contain the summary's own
    // group. Uses the next outer group then.
    const bool isOfItself = whole_ == areaPair_ && !isOfGroupAround_;
    const LONG innermost = isOfItself ? getGroupLevel() : getGroupLevel() - 1;
    return static_cast<WORD>(std::max<LONG>(std::min(whole_->groupLevel(), innermost), 0));
}

bool RDSummaryFieldDefinition::isAvailableAt(const SummaryPosition& position) const {
    if (valueGrid_ || position.always) return true;
    if (crossTab_ || !areaPair_ || position.kind != AreaPairKind::group) return false;
    if (areaPair_->areaPairKind() == AreaPairKind::report) return true;
    return isGroup(areaPair_) && getGroupLevel() <= position.groupLevel;
}

bool RDSummaryFieldDefinition::isSameSummary(const RDSummaryFieldDefinition& other) const {
    return RDSummaryFieldDefinitionBase::settings() == other.RDSummaryFieldDefinitionBase::settings();
}

bool RDSummaryFieldDefinition::isEqual(const CZObject& other) const {
    const auto* summary = objectCast<RDSummaryFieldDefinition>(&other);
    return summary && settings() == summary->settings();
}

void RDSummaryFieldDefinition::keep() {
    if (!std::exchange(isKept_, true)) hold();
}

SummarySettings RDSummaryFieldDefinition::settings() const {
    SummarySettings all = RDSummaryFieldDefinitionBase::settings();
    all.areaPair = areaPair_;
    all.grid = crossTab_;
    all.valueGrid = valueGrid_;
    all.whole = whole_;
    all.isOfGroupAround = whole_ && isOfGroupAround_;
    if (areaPair_) all.percentageOfLevel = 0;
    return all;
}

void RDSummaryFieldDefinition::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const auto isPlace = [sender](const CZObject* place) { return place && place == sender; };
    if (isPlace(whole_) && whole_ != areaPair_) {
        if (hint1 == hint::deleted) setPlace<ReportAreaPair>(whole_, nullptr);
        // Notifies the formulas that name the group, so that they look for the summary again.
        return notifyDependants(hint::groupOptionsChanged);
    }
    if (!isPlace(areaPair_) && !isPlace(crossTab_) && !isPlace(valueGrid_)) {
        return RDSummaryFieldDefinitionBase::update(sender, hint1, hint2);
    }
    if (hint1 == hint::deleted) {
        if (isPlace(whole_)) setPlace<ReportAreaPair>(whole_, nullptr);
        if (isPlace(areaPair_)) setPlace<ReportAreaPair>(areaPair_, nullptr);
        if (isPlace(crossTab_)) setPlace<ReportGrid>(crossTab_, nullptr);
        if (isPlace(valueGrid_)) setPlace<ReportValueGrid>(valueGrid_, nullptr);
        // Holds the summary until all dependants are notified, because they may release it.
        if (!std::exchange(isKept_, false)) hold();
        notifyDependants(hint::deleted);
        unhold();
    } else if (hint1 == hint::groupNumberChanged || hint1 == hint::groupOptionsChanged) {
        notifyDependants(hint1, hint2);
    }
}

CString RDSummaryFieldDefinition::displayName(const CString& summarizedName) const {
    if (summarizedName.empty()) return {};
    const CString secondName = secondaryField_ ? secondaryField_->getName() : CString();
    return summaryDisplayText(operation_, summarizedName, secondName, operationParameter_, isAnyPercentage());
}

CString RDSummaryFieldDefinition::computeName() const {
    return summarizedField_ ? displayName(summarizedField_->getName()) : CString();
}

CString RDSummaryFieldDefinition::getBraceName() const {
    return getName();
}

CString RDSummaryFieldDefinition::getPlainDisplayName() const {
    return summarizedField_ ? displayName(summarizedField_->getBraceName()) : CString();
}

CString RDSummaryFieldDefinition::getHeadingName(bool plain) const {
    const CString name = summarizedField_ ? summarizedField_->getHeadingName(true) : CString();
    if (plain || name.empty()) return name;
    const CString secondName = secondaryField_ ? secondaryField_->storedName() : CString();
    return summaryDisplayText(operation_, name, secondName, operationParameter_, isAnyPercentage());
}

CString RDSummaryFieldDefinition::getQualifiedName() const {
    const CString place = areaPair_ ? areaPair_->displayName() : CString();
    return place.empty() ? getName() : place + u":" + getName();
}

// Returns the group whose total is 100%; null if that is the report's total.
const ReportAreaPair* RDSummaryFieldDefinition::areaPairOfWhole() const {
    const ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    const WORD level = percentageOfLevel();
    return report && level > 0 ? report->getAreaPairForLevel(level) : nullptr;
}

CString RDSummaryFieldDefinition::getFormulaForm() const {
    if (!areaPair_) return {};
    CString text = operationCall();
    std::vector<const ReportAreaPair*> groups;
    if (!isPercentage_) {
        if (areaPair_->areaPairKind() != AreaPairKind::report) groups.push_back(areaPair_);
    } else {
        const TextView function = percentageFunction(operation_);
        const CString summarized = summarizedField_ ? summarizedField_->getFormulaForm() : CString();
        text = function.empty() || summarized.empty() ? CString() : CString(function) + summarized;
        if (getGroupLevel() > 0) groups.push_back(areaPair_);
        if (percentageOfLevel() > 0) groups.push_back(areaPairOfWhole());
    }
    if (text.empty()) return text;
    for (const ReportAreaPair* group : groups) {
        const CString reference = group ? groupReferenceText(*group) : CString();
        if (reference.empty()) return reference;
        text += u", " + reference;
    }
    return text + u")";
}

CString RDSummaryFieldDefinition::percentageOperand(const RDFieldDefinition* group) const {
    CString text = operationCall();
    const CString reference = group ? group->getFormulaForm() : CString();
    if (!text.empty() && !reference.empty()) text += u", " + reference;
    return text + u")";
}

RDFieldDefinition* RDSummaryFieldDefinition::innermostGroup() const {
    if (isGroup(areaPair_)) return areaPair_->groupField();
    if (valueGrid_) {
        const LONG count = std::min(valueGrid_->groupCount(), shownValueGridGroups);
        return count > 0 ? valueGrid_->groupField(count - 1) : nullptr;
    }
    if (!crossTab_) return nullptr;
    const bool byColumn = crossTabPercentageKind_ == 1;
    const LONG count = byColumn ? crossTab_->columnGroupCount() : crossTab_->rowGroupCount();
    if (count < 1) return nullptr;
    return byColumn ? crossTab_->columnGroupField(count - 1) : crossTab_->rowGroupField(count - 1);
}

CString RDSummaryFieldDefinition::getPercentageNumeratorText() const {
    return isAnyPercentage() ? percentageOperand(innermostGroup()) : CString();
}

CString RDSummaryFieldDefinition::getPercentageDenominatorText() const {
    if (!isAnyPercentage()) return {};
    const LONG level = percentageOfLevel();
    const RDFieldDefinition* group = nullptr;
    if (isGroup(areaPair_)) {
        if (getGroupLevel() <= level) return {};
        if (const ReportAreaPair* whole = areaPairOfWhole()) group = whole->groupField();
    } else if (valueGrid_) {
        if (valueGrid_->groupCount() <= level) return {};
        if (level > 0 && level <= shownValueGridGroups) group = valueGrid_->groupField(level - 1);
    } else if (crossTab_) {
        const bool ofRow = crossTabPercentageKind_ == 1;
        if (level >= (ofRow ? crossTab_->rowGroupCount() : crossTab_->columnGroupCount())) return {};
        if (level > 0)
            group = ofRow ? crossTab_->rowGroupField(level - 1) : crossTab_->columnGroupField(level - 1);
    }
    return percentageOperand(group);
}

// Gets the place for the summary's record. Changes nothing if the place was deleted.
void RDSummaryFieldDefinition::describePlace(Location& location, WORD& index) const {
    if (crossTab_) {
        location = Location::crossTab;
        index = crossTab_->gridNumber();
    } else if (areaPair_) {
        location = Location::areaPair;
        const AreaPairKind kind = areaPair_->areaPairKind();
        if (kind == AreaPairKind::report || kind == AreaPairKind::group)
            index = static_cast<WORD>(getGroupLevel());
    } else if (valueGrid_) {
        location = Location::valueGrid;
    }
}

void RDSummaryFieldDefinition::fields(RecordFields& record) {
    PendingFieldReferences references;
    summaryRecord(record, references, true);
    Location location = storedLocation_;
    WORD index = storedIndex_;
    if (!record.loading()) {
        describePlace(location, index);
        if (location > Location::valueGrid || location < Location::crossTab)
            record.fail(errors::notSupported);
    }
    record.int16(location);
    record.int16(index);
    if (record.loading()) {
        storedLocation_ = location;
        storedIndex_ = index;
    }
    // Stores the level of `whole_`, the group whose total is 100%, if groups were moved and `whole_` is now
    // inside the summary's own group. For this case, `summaryRecord` has stored the next outer group.
    record.whileBytesRemain();
    const bool isInside = areaPair_ && whole_ && whole_->groupLevel() > getGroupLevel();
    WORD wholeInside = isInside ? static_cast<WORD>(whole_->groupLevel()) : 0;
    if (record.loading() || isInside) record.int16(wholeInside);
    if (record.loading() && wholeInside > 0) percentageOfLevel_ = wholeInside;
    handOverReferences(record, *this, std::move(references));
}

RecordKind RDSummaryFieldDefinition::recordKind() const {
    return summaryFieldRecord;
}

ErrorNumber RDSummaryFieldDefinition::resolveLocation() {
    const WORD index = std::exchange(storedIndex_, noLocation);
    const ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    switch (storedLocation_) {
        case Location::crossTab:
            if (report && index <= 0xFF) setPlace(crossTab_, report->findGrid(static_cast<BYTE>(index)));
            return errors::none;
        case Location::areaPair:
            if (!report || index == noLocation) return errors::none;
            if (index > report->getGroupCount()) return errors::none;
            setPlace(areaPair_, report->getAreaPairForLevel(index));
            if (percentageOfLevel_ > 0 && percentageOfLevel_ <= report->getGroupCount())
                setPlace(whole_, report->getAreaPairForLevel(percentageOfLevel_));
            return errors::none;
        case Location::valueGrid:
            storedIndex_ = index;
            return errors::none;
    }
    return errors::notSupported;
}

ErrorNumber RDSummaryFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldDefinition::loadArchive(archive));
    fields.version();
    // Reads `areaPair` and `crossTab` as general objects and checks their types below, because the file may
    // contain any object here.
    CZObjectWithDependencies* areaPair = nullptr;
    CZObjectWithDependencies* crossTab = nullptr;
    RDFieldDefinition* summarized = nullptr;
    fields.reference(areaPair);
    fields.reference(crossTab);
    fields.reference(summarized);
    fields.int16(operation_);
    fields.skip16();
    if (fields.error()) return fields.error();
    setPlace(areaPair_, dynamic_cast<ReportAreaPair*>(areaPair));
    if (auto* holder = dynamic_cast<ReportGridHolder*>(crossTab)) setPlace(crossTab_, &holder->reportGrid());
    summarizedField_.set(summarized);
    return errors::none;
}

ErrorNumber RDSummaryFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveDescription(stream, 604, *this);
}

}  // namespace varnock
