#include "model/objects/subreport_object.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "foundation/text/message_texts.h"
#include "model/areas/area.h"
#include "model/areas/section.h"
#include "model/areas/section_options.h"
#include "model/changes/change_records.h"
#include "model/document/report_document.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDSubreportObject, RDReportObject)

namespace {

constexpr RecordKind subreportRecord{.tag = static_cast<WORD>(ReportObjectRecord::subreport),
                                     .width = LengthWidth::one};
constexpr WORD endOfSubreport = 164;
constexpr LONG subreportText = 21464;
constexpr LONG onDemandSubreportText = 18026;
constexpr WORD oldestArchive = 1280;
constexpr WORD newestArchive = 1537;

constexpr ReportObjectKind subreportKind{.record = ReportObjectRecord::subreport,
                                         .nameKind = 5,
                                         .kindCode = 2,
                                         .pageRecordTag = 42,
                                         .namePrefix = u"Subreport",
                                         .kindWord = 25222,
                                         .outputName = u"FormattedSubreport",
                                         .hostClass = &host_id::subreportObjectClass};

bool hasText(const RDFormulaFieldDefinition* formula) {
    return formula && !formula->text().empty();
}

}  // namespace

// Describes the formulas that only subreports have. Formulas that other objects can have, too, belong to the
// object's formats.
const FormatDescription& RDSubreportObject::conditionDescription() {
    static constexpr FormatOption options[] = {{.condition = ConditionId::onDemandSubreport},
                                               {.condition = ConditionId::subreportTabText}};
    static constexpr ConditionId stored[] = {ConditionId::onDemandSubreport, ConditionId::subreportTabText};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {},
                                                   .record = {},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 2,
                                                   .pageRecord = {}};
    return description;
}

RDSubreportObject::RDSubreportObject(RDSection* section, LogicalFont* font, COLORREF colour,
                                     DWORD subreportNumber)
    : RDReportObject(section),
      fontColour_(std::make_unique<RDFontColour>(font, colour)),
      subreportNumber_(subreportNumber) {
    ownFormat().canGrow = true;
    ownFormat().horAlignment = QVAlignment::left;
    if (!section) return;
    if (RDReportDefinition* report = getReportDefinition()) report->subreports().add(*this);
    getName();
}

RDSubreportObject::~RDSubreportObject() {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    report->subreports().remove(*this);
    if (RDReportDocument* document = getSubreportDocument()) report->document()->removeSubdocument(document);
}

const ReportObjectKind& RDSubreportObject::kind() const {
    return subreportKind;
}

void RDSubreportObject::setFontColour(const RDFontColour& source) {
    fontColour_ = std::make_unique<RDFontColour>(source);
}

// --- The subreport

RDReportDocument* RDSubreportObject::getSubreportDocument() const {
    const RDReportDefinition* report = getReportDefinition();
    const RDReportDocument* document = report ? report->document() : nullptr;
    return document ? static_cast<RDReportDocument*>(document->findSubdocument(subreportNumber_)) : nullptr;
}

RDReportDefinition* RDSubreportObject::getSubreportDefinition() const {
    const RDReportDocument* document = getSubreportDocument();
    return document ? document->reportDefinition() : nullptr;
}

void RDSubreportObject::releaseResources() {
    RDReportDocument* document = getSubreportDocument();
    if (!document) return;
    links_.reset();
    const bool allClosed = document->closeAllViews();
    CZDoc& root = *document->getRootDocument();
    RDReportChangeData2 record(*document);
    constexpr DWORD subreportDeleted = 1042;
    root.notifyChange(nullptr, subreportDeleted, &record);
    if (allClosed) document->parentDocument()->deleteSubdocument(document);
}

void RDSubreportObject::adaptToPrinter() {
    if (RDReportDefinition* report = getSubreportDefinition()) report->adaptObjectsToPrinter();
}

// --- Links

RDSubreportPromptingVarLinkObject& RDSubreportObject::ensureLinks() {
    if (!links_) links_ = std::make_unique<RDSubreportPromptingVarLinkObject>();
    return *links_;
}

bool RDSubreportObject::hasLinkedMainField() const {
    return links_ && std::ranges::any_of(links_->links(), [](const auto& link) { return link->mainField(); });
}

bool RDSubreportObject::hasNonParameterMainField() const {
    return links_ && std::ranges::any_of(links_->links(), [](const auto& link) {
               return link->mainField() && link->mainField()->getKind() != FieldKind::parameter;
           });
}

bool RDSubreportObject::checkSectionAndLinks(const RecordSource* source) const {
    const RDSection* section = getSection();
    if (section && !section->isAreaAndSectionVisible()) return true;
    if (!getObjectFormat().mayBeVisible() || onDemand_) return true;
    return source && source->hasSavedRecords() && !source->isDataComplete() && hasNonParameterMainField();
}

// --- Formulas and fields

void RDSubreportObject::setConditionFormula(RDFormulaFieldDefinition* formula, LONG conditionId) {
    if (describeCondition(static_cast<ConditionId>(conditionId)).record ==
        FormatRecordKind::subreportObject) {
        conditions_.set(static_cast<ConditionId>(conditionId), formula);
    } else {
        RDReportObject::setConditionFormula(formula, conditionId);
    }
}

RDFormulaFieldDefinition* RDSubreportObject::getConditionFormula(LONG conditionId) const {
    const auto id = static_cast<ConditionId>(conditionId);
    return describeCondition(id).record == FormatRecordKind::subreportObject
               ? conditions_.get(id)
               : RDReportObject::getConditionFormula(conditionId);
}

void RDSubreportObject::collectFields(FieldCollector& collector) const {
    RDReportObject::collectFields(collector);
    if (fontColour_) fontColour_->collectFields(collector);
    if (links_) {
        for (const auto& link : links_->links()) {
            if (link->mainField()) link->mainField()->collectFields(collector);
        }
    }
    conditions_.collectFields(collector);
}

// Whether the subreport may look different in different places, even if its links pass the same values.
bool RDSubreportObject::dependsOnVisibilityOrFormulas() const {
    const RDReportDefinition* report = getSubreportDefinition();
    const RDSection* section = getSection();
    if (report && (!report->grids().olapGrids().empty() ||
                   report->getFieldManager()->collectSharedVariables(nullptr))) {
        return true;
    }
    return (section && section->hasVisibilityFormula()) ||
           hasText(getObjectFormat().getConditionFormula(ConditionId::objectVisibility));
}

bool RDSubreportObject::isDataDependent() const {
    return hasLinkedMainField() || dependsOnVisibilityOrFormulas();
}

bool RDSubreportObject::isPageDependent() const {
    if (RDReportObject::isPageDependent() || dependsOnVisibilityOrFormulas()) return true;
    // Repeated group headers show the record with which their page begins, so subreports in them depend on
    // the page.
    const RDSection* section = getSection();
    const auto* group =
        section && section->area() ? objectCast<RDGroupAreaPair>(section->area()->areaPair()) : nullptr;
    if (group && section->code().isHeader && group->repeatGroupHeader) return true;
    return links_ && std::ranges::any_of(links_->links(), [](const auto& link) {
               const RDFieldDefinition* field = link->mainField();
               if (!field || !field->isEvaluatedWhilePrinting()) return false;
               const FieldKind kind = field->getKind();
               if (kind == FieldKind::summary || kind == FieldKind::groupName) return false;
               if (kind != FieldKind::formula) return true;
               const auto* formula = static_cast<const RDFormulaFieldDefinition*>(field);
               return !formula->isConstantFormula() || formula->facts().usesPageTimeSpecials;
           });
}

CString RDSubreportObject::getToolTipText() const {
    CString text = RDReportObject::getToolTipText();
    if (!text.empty()) return text;
    loadMessageText(onDemand_ ? onDemandSubreportText : subreportText, text);
    text += u':';
    if (const RDReportDocument* document = getSubreportDocument()) text += document->reportName;
    return text;
}

// --- Records

void RDSubreportObject::fields(RecordFields& record, const RDFieldManager* manager, bool& hasLinks) {
    commonFields(record);
    record.int32(subreportNumber_);
    record.int16(hasLinks);
    record.int16(onDemand_);
    conditions_.fields(record, manager);
    record.whileBytesRemain();
    record.int16(suppressIfBlank_);
}

ErrorNumber RDSubreportObject::save(TslvStream& stream) const {
    bool hasLinks = links_ != nullptr;
    if (ErrorNumber error = saveRecord(stream, subreportRecord, [&](RecordFields& record) {
            const_cast<RDSubreportObject*>(this)->fields(record, nullptr, hasLinks);
        })) {
        return error;
    }
    if (ErrorNumber error = saveFormats(stream)) return error;
    if (ErrorNumber error = fontColour_ ? fontColour_->save(stream) : setError(errors::notSupported))
        return error;
    if (links_) {
        if (ErrorNumber error = links_->save(stream)) return error;
    }
    return saveMark(stream, endOfSubreport);
}

ErrorNumber RDSubreportObject::loadBody(TslvStream& stream, RDSection& section) {
    RDReportDefinition* report = section.getReportDefinition();
    if (!report || !report->getFieldManager() || !report->getFontCache())
        return setError(errors::notSupported);
    const RDFieldManager& manager = *report->getFieldManager();
    bool hasLinks = false;
    if (ErrorNumber error = loadRecord(stream, subreportRecord,
                                       [&](RecordFields& record) { fields(record, &manager, hasLinks); })) {
        return error;
    }
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    fontColour_ = std::make_unique<RDFontColour>();
    if (ErrorNumber error = fontColour_->load(stream, manager, *report->getFontCache())) return error;
    if (hasLinks) {
        if (ErrorNumber error = ensureLinks().load(stream, manager)) return error;
    }
    if (ErrorNumber error = loadMark(stream, endOfSubreport)) return error;
    report->subreports().add(*this);
    return errors::none;
}

ErrorNumber RDSubreportObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDReportObject::loadArchive(archive));
    const WORD version = fields.version(newestArchive, oldestArchive);
    fields.int32(subreportNumber_);
    fields.object(fontColour_);
    fields.object(links_);
    if (version > oldestArchive) {
        fields.int16(onDemand_);
        conditions_.archiveFields(fields, ConditionId::subreportTabText);
    }
    if (!fields.error() && !fontColour_) fields.fail(errors::invalidRecord);
    return fields.error();
}

// Registers the subreport only now, because the report's fonts and list of subreports don't exist while the
// archive is read.
ErrorNumber RDSubreportObject::finishReadingArchive() {
    if (RDReportDefinition* report = getReportDefinition()) {
        fontColour_->takeArchivedFont(*report->getFontCache());
        report->subreports().add(*this);
    }
    return errors::none;
}

ErrorNumber RDSubreportObject::writeGeometry(TslvStream& stream) const {
    const RDReportDocument* document = getSubreportDocument();
    return writePageRecord(stream, {document ? document->reportName.view() : TextView(), TextView()});
}

}  // namespace varnock
