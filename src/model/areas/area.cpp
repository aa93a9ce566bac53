#include "model/areas/area.h"

#include "foundation/text/message_texts.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDArea, RDNamedObjectWithProxy)

RDArea::RDArea() : options_(std::make_unique<RDSectionOptions>(AreaPairKind::none, false, false, false)) {}

RDArea::RDArea(const AreaCode& code, RDAreaPair* pair)
    : code_(code),
      options_(std::make_unique<RDSectionOptions>(code.kind, code.isHeader, false, false)),
      pair_(pair) {
    // Gives the area a name, by which hosts find it.
    if (pair) getName();
}

RDArea::~RDArea() {
    while (!sections_.empty()) sections_.pop_back();
    notifyDependants(hint::deleted);
}

RDReportDefinition* RDArea::getReportDefinition() const {
    return pair_ ? pair_->reportDefinition() : nullptr;
}

OwnerDocument* RDArea::getDocument() const {
    const RDReportDefinition* report = getReportDefinition();
    return report ? report->getDocument() : nullptr;
}

// --- Sections

LONG RDArea::findSection(const RDSection& section) const {
    const auto found = std::ranges::find(sections_, &section, &std::unique_ptr<RDSection>::get);
    return found == sections_.end() ? -1 : static_cast<LONG>(found - sections_.begin());
}

WORD RDArea::appendSection(std::unique_ptr<RDSection> section) {
    sections_.push_back(std::move(section));
    numberSections(sections_.size() - 1);
    return static_cast<WORD>(sections_.size() - 1);
}

void RDArea::insertSection(std::unique_ptr<RDSection> section) {
    const auto index = std::min<std::size_t>(section->code().sectionIndex, sections_.size());
    sections_.insert(sections_.begin() + static_cast<std::ptrdiff_t>(index), std::move(section));
    numberSections(index);
}

std::unique_ptr<RDSection> RDArea::removeSection(RDSection& section) {
    const LONG index = findSection(section);
    if (index < 0) return nullptr;
    const auto place = sections_.begin() + index;
    std::unique_ptr<RDSection> removed = std::move(*place);
    sections_.erase(place);
    numberSections(static_cast<std::size_t>(index));
    if (sections_.size() == 1) takePageControl(*sections_.front());
    return removed;
}

void RDArea::numberSections(std::size_t first) {
    for (std::size_t i = first; i < sections_.size(); ++i)
        sections_[i]->setPlace(*this, static_cast<WORD>(i));
}

void RDArea::setPlace(RDAreaPair& pair, bool isHeader) {
    pair_ = &pair;
    code_ = {pair.code(), isHeader};
    options_->setPlace(code_.kind, isHeader, false);
    numberSections(0);
}

void RDArea::takePageControl(RDSection& section) {
    RDSectionOptions rest(section.getOptions());
    // Moves an option from the section to the area. If the section doesn't set it, the area keeps its own.
    const auto take = [&](bool RDSectionOptionsInstance::*option, ConditionId condition) {
        if (!(rest.*option) && !rest.getConditionFormula(condition)) return;
        options().*option = std::exchange(rest.*option, false);
        options().setConditionFormula(rest.getConditionFormula(condition), condition);
        rest.setConditionFormula(nullptr, condition);
    };
    take(&RDSectionOptions::newPageBefore, ConditionId::newPageBefore);
    take(&RDSectionOptions::newPageAfter, ConditionId::newPageAfter);
    take(&RDSectionOptions::resetPageNumberAfter, ConditionId::resetPageNumberAfter);
    take(&RDSectionOptions::printAtBottomOfPage, ConditionId::printAtBottomOfPage);
    options().restrictFlag = rest.restrictFlag;
    section.ownOptions() = rest;
}

// --- Searching the sections

void RDArea::collectFields(FieldCollector& collector, bool includeSections) const {
    options_->collectConditionFields(collector);
    if (!includeSections) return;
    for (const auto& section : sections_) section->collectFields(collector);
}

RDFieldObject* RDArea::findFieldObject(const RDFieldDefinition& field) const {
    for (const auto& section : sections_) {
        if (RDFieldObject* object = section->findFieldObject(field)) return object;
    }
    return nullptr;
}

void RDArea::collectSummaryFields(std::vector<RDFieldDefinition*>& fields) const {
    for (const auto& section : sections_) section->collectSummaryFields(fields);
}

bool RDArea::isInColumnLayout() const {
    return pair_ && pair_->isInColumnLayout();
}

// --- Names

CString RDArea::getNamePrefix() const {
    switch (code_.kind) {
        case AreaPairKind::page:
            return code_.isHeader ? u"PageHeaderArea" : u"PageFooterArea";
        case AreaPairKind::report:
            return code_.isHeader ? u"ReportHeaderArea" : u"ReportFooterArea";
        case AreaPairKind::group:
            return code_.isHeader ? u"GroupHeaderArea" : u"GroupFooterArea";
        case AreaPairKind::details:
            return code_.isHeader ? u"DetailArea" : u"DetailFooter";
        default:
            return u"Area";
    }
}

CString RDArea::getDisplayName() const {
    if (sections_.size() == 1) return sections_.front()->getDescribedName();
    switch (code_.kind) {
        case AreaPairKind::page:
            return messageText(code_.isHeader ? 25217 : 25218);
        case AreaPairKind::report:
            return messageText(code_.isHeader ? 25215 : 25216);
        case AreaPairKind::group: {
            CString name;
            loadFormattedMessage(name, code_.isHeader ? 17013 : 17015, code_.groupNumber + 1, CString());
            return name;
        }
        case AreaPairKind::details:
            return messageText(25219);
        default:
            return {};
    }
}

void RDArea::registerTagName() {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    const bool isNew =
        tag_.registerName(report->names(), u"FormattedArea", [this] { return getDisplayName(); });
    if (isNew && code_.kind == AreaPairKind::page) tag_.output = true;
}

}  // namespace varnock
