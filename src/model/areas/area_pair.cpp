#include "model/areas/area_pair.h"

#include "fields/definitions/summary_field.h"
#include "foundation/text/message_texts.h"
#include "model/areas/section_kinds.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDAreaPair, CZObjectWithDependencies)
VARNOCK_STORED_CLASS_RECORD(RDReportAreaPair, RDAreaPair)
VARNOCK_STORED_CLASS_RECORD(RDPageAreaPair, RDAreaPair)
VARNOCK_STORED_CLASS_RECORD(RDDetailArea, RDAreaPair)
VARNOCK_STORED_CLASS_RECORD(RDGroupAreaPair, RDAreaPair)

RDAreaPair::RDAreaPair(AreaPairKind kind) {
    code_.kind = kind;
}

RDAreaPair::RDAreaPair(const AreaKindCode& code, RDReportDefinition& report)
    : code_(code),
      report_(&report),
      header_(std::make_unique<RDArea>(AreaCode{code, true}, this)),
      footer_(std::make_unique<RDArea>(AreaCode{code, false}, this)) {
    header_->appendSection(createSection(true, 0));
    if (code.kind != AreaPairKind::details) footer_->appendSection(createSection(false, 0));
}

RDAreaPair::~RDAreaPair() = default;

void RDAreaPair::placeAreas() {
    header_->setPlace(*this, true);
    footer_->setPlace(*this, false);
}

std::unique_ptr<RDSection> RDAreaPair::createSection(bool isHeader, WORD index) {
    RDArea& side = area(isHeader || code_.kind == AreaPairKind::details);
    return findSectionKind(side.code())->make(&side, index, code_.groupNumber);
}

void RDAreaPair::appendSection(std::unique_ptr<RDSection> section) {
    area(section->code().isHeader).appendSection(std::move(section));
}

void RDAreaPair::insertSection(std::unique_ptr<RDSection> section) {
    area(section->code().isHeader).insertSection(std::move(section));
}

std::unique_ptr<RDSection> RDAreaPair::removeSection(RDSection& section) {
    return area(section.code().isHeader).removeSection(section);
}

void RDAreaPair::collectFields(FieldCollector& collector, bool includeSections, bool) const {
    header_->collectFields(collector, includeSections);
    footer_->collectFields(collector, includeSections);
}

void RDAreaPair::collectConditionFields(FieldCollector& collector) const {
    for (const RDArea* area : {header_.get(), footer_.get()}) {
        area->collectFields(collector, false);
        for (const auto& section : area->sections()) section->getOptions().collectConditionFields(collector);
    }
}

bool RDAreaPair::isHiddenOrSuppressed() const {
    return header_->isHiddenOrSuppressed() && footer_->isHiddenOrSuppressed();
}

bool RDAreaPair::isNeverHidden() const {
    return header_->isNeverHidden() && footer_->isNeverHidden();
}

bool RDAreaPair::isHiddenWithDrillDown() const {
    return (header_->isHiddenWithDrillDown() && footer_->isHiddenOrSuppressed()) ||
           (footer_->isHiddenWithDrillDown() && header_->isHiddenOrSuppressed());
}

bool RDAreaPair::getRestrictFlag() const {
    return header_->options().restrictFlag && footer_->options().restrictFlag;
}

RDFieldObject* RDAreaPair::findFieldObject(const RDFieldDefinition& field) const {
    RDFieldObject* object = header_->findFieldObject(field);
    return object ? object : footer_->findFieldObject(field);
}

void RDAreaPair::registerTagName() {
    const bool isNew =
        tag_.registerName(report_->names(), u"FormattedAreaPair", [this] { return getLongName(); });
    if (isNew && code_.kind == AreaPairKind::page) tag_.output = true;
}

// --- The kinds

CString RDReportAreaPair::getDisplayName() const {
    return messageText(17063);
}

CString RDPageAreaPair::getDisplayName() const {
    return messageText(17062);
}

CString RDDetailArea::getDisplayName() const {
    return messageText(17065);
}

bool RDDetailArea::isInColumnLayout() const {
    return report_->reportKind != ReportKind::columnar;
}

// --- Groups

void RDGroupAreaPair::setGroupOptions(const RDGroupOptions& options) {
    RDFieldDefinition* const name = groupOptions_.groupNameField();
    const ValueType oldType = name ? name->valueType() : ValueType::none;
    groupOptions_ = options;
    groupOptions_.setOwnerGroup(this);
    groupOptions_.setAttached(true);
    if (name && name == groupOptions_.groupNameField() && name->valueType() != oldType)
        name->notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(oldType));
    notifyDependants(hint::groupOptionsChanged);
    notifyNamesakes();
}

void RDGroupAreaPair::notifyNamesakes() {
    for (RDGroupAreaPair* group : report_->groups()) {
        if (group != this && group->matchesGroupOptions(groupOptions_, true, false))
            group->notifyDependants(hint::groupOptionsChanged);
    }
}

bool RDGroupAreaPair::matchesGroupOptions(const RDGroupOptions& options, bool ignoreDirection,
                                          bool byFieldOnly) const {
    if (groupOptions_.conditionField() != options.conditionField()) return false;
    if (byFieldOnly) return true;
    return groupOptions_.condition() == options.condition() &&
           (ignoreDirection || groupOptions_.sortDirection() == options.sortDirection());
}

void RDGroupAreaPair::setGroupNumber(WORD number) {
    code_.groupNumber = number;
    placeAreas();
    groupOptions_.setOwnerGroup(this);
}

RDFieldDefinition* RDGroupAreaPair::groupField() const {
    return groupOptions_.conditionField();
}

LONG RDGroupAreaPair::groupCondition() const {
    return groupOptions_.condition();
}

bool RDGroupAreaPair::isInColumnLayout() const {
    return report_->reportKind == ReportKind::multiColumn && report_->detailColumnLayout.groupsFormatted;
}

bool RDGroupAreaPair::isHierarchical() const {
    return groupOptions_.enableHierarchicalGroupSorting;
}

void RDGroupAreaPair::collectFields(FieldCollector& collector, bool includeSections,
                                    bool withNameFormula) const {
    groupOptions_.collectFields(collector, withNameFormula);
    RDAreaPair::collectFields(collector, includeSections, withNameFormula);
}

bool RDGroupAreaPair::collectOrderFormula(std::vector<RDFormulaFieldDefinition*>& formulas,
                                          bool special) const {
    const bool isSpecial = groupOptions_.hasSpecialGroupOrder();
    RDFormulaFieldDefinition* formula = groupOptions_.orderFormula();
    if (isSpecial != special || !formula) return isSpecial;
    formulas.push_back(formula);
    return true;
}

bool RDGroupAreaPair::isSummedUpBy(const RDFieldDefinition* field) const {
    const auto* total = objectCast<RDSummaryFieldDefinition>(field);
    return total && total->areaPair() == this;
}

void RDGroupAreaPair::collectSummaryFields(std::vector<RDFieldDefinition*>& fields, bool fromSections) const {
    if (fromSections) {
        headerArea().collectSummaryFields(fields);
        footerArea().collectSummaryFields(fields);
        return;
    }
    for (RDFieldDefinition* field : report_->getFieldManager()->getFields(FieldKind::summary)) {
        if (isSummedUpBy(field)) fields.push_back(field);
    }
}

}  // namespace varnock
