// The common part of both kinds of subreports, and the kind that is shown as a caption.
#include "format/subreports/formatted_subreport.h"

#include <algorithm>

#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "fields/values/value_formatter.h"
#include "format/records/format_registry.h"
#include "format/sections/formatted_section.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/areas/section.h"
#include "model/objects/subreport_links.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"
#include "records/parameters/source_parameters.h"
#include "records/source/subreport_data.h"

namespace varnock {

namespace {

constexpr ErrorNumber subreportNotFormatted{29818};

constexpr WORD captionLinesTag = 96;
constexpr WORD onDemandSubreportTag = 80;

// Sets `text` to the formula's value, or leaves it unchanged if there is no formula.
ErrorNumber evaluateSubreportText(RDFormulaFieldDefinition* formula, RecordCursor& cursor, CString& text) {
    if (!formula) return errors::none;
    if (!formula->isCompiled()) {
        if (ErrorNumber error = formula->compile()) return error;
    }
    return formula->hasCode() ? formula->evaluateToString(&cursor, {}, text) : errors::none;
}

// Whether a link passes on a value that is known only while the page is made, such as a page number.
bool hasLinkFromPage(const RDSubreportObject& object) {
    return object.links() && std::ranges::any_of(object.links()->links(), [](const auto& link) {
               return link->mainField() && link->mainField()->isEvaluatedWhilePrinting();
           });
}

char16_t areaLetter(AreaPairKind kind) {
    constexpr TextView letters = u"UPRGD";
    const auto index = static_cast<std::size_t>(kind);
    return letters[index < letters.size() ? index : 0];
}

}  // namespace

std::unique_ptr<PFFormattedSubReportObject> PFFormattedSubReportObject::create(RDSubreportObject& object) {
    if (object.isOnDemandSubreport()) return std::make_unique<PFFormattedOnDemandSubReportObject>(object);
    return std::make_unique<PFFormattedInPlaceSubReportObject>(object);
}

PFFormattedSubReportObject::PFFormattedSubReportObject(RDSubreportObject& object) noexcept
    : PFFormattedReportObject(object) {}

const RDSubreportObject& PFFormattedSubReportObject::subreportObject() const noexcept {
    return static_cast<const RDSubreportObject&>(reportObject());
}

ErrorNumber PFFormattedSubReportObject::format(const FormatArguments& arguments) {
    const RDSubreportObject& object = subreportObject();
    RecordCursor& cursor = arguments.cursor;
    const TimingScope timing(arguments.environment.report().document()->timingStatistics(),
                             TimingCategory::subreport, {.counted = !arguments.state, .subreport = &object});
    ErrorNumber error =
        object.getSubreportDefinition() ? evaluateFormats(cursor, {}) : setError(errors::notSupported);
    if (!error)
        error = object.getFontColour()->evaluate(&cursor, {}, arguments.environment.fonts(), fontColour_);
    if (error) return setError(subreportNotFormatted, error);
    setDesignedBounds(arguments);
    if (!isVisible()) return errors::none;

    if (arguments.isWithoutPage && !object.isOnDemandSubreport()) return errors::none;
    error = evaluateSubreportText(object.tabTextFormula(), cursor, tabText_);
    tabText_.trim();
    if (!error) error = formatSubreport(arguments);
    if (error) return setError(subreportNotFormatted, error);
    if (!arguments.environment.countingOnly && !arguments.isWithoutPage) keepPlace(cursor);
    return errors::none;
}

ErrorNumber PFFormattedSubReportObject::getDrillDownTarget(POINT, PageRequestContext& target) const {
    const PFFormattedPageContent* const section = getPageContent();
    if (!section) return setError(errors::notSupported);
    const SectionCode& code = section->section().code();
    const POINT designed = reportObject().getPosition();
    formatMessageArgs(target.reportName, u"SR_%1c_%2l_%3c_%4l_%5l_%6l",
                      {areaLetter(code.kind), code.groupNumber, code.isHeader ? u'H' : u'F',
                       code.sectionIndex, designed.x, designed.y});
    const RECT& bounds = getBounds();
    target.drillPoint = {section->position().x + bounds.left + bounds.width() / 2,
                         section->position().y + bounds.top + bounds.height() / 2};
    target.groupPath.clear();
    return describeLinkedValues(target.linkedValues.emplace());
}

// Keeps the values that formulas have here, because they may have others when a viewer opens the subreport.
void PFFormattedSubReportObject::keepPlace(const RecordCursor& cursor) {
    const RDSubreportObject& object = subreportObject();
    if (hasLinkFromPage(object)) recordValues_ = cursor.takeRecordSnapshot();
    if (!object.isOnDemandSubreport()) return;
    // Leaves out the variables that the subreport doesn't use, so that it isn't read again for each of their
    // values.
    std::vector<FLFormulaVariable*> used;
    if (object.getSubreportDefinition()->getFieldManager()->collectSharedVariables(&used)) {
        sharedVariables_ = FLFormulaVariableSet::create(*cursor.getVariableSet(),
                                                        FLFormulaVariableSet::Mode::sharedOnly, &used);
    }
    for (FLFormulaVariable* variable : used) variable->releaseReference();
}

ErrorNumber PFFormattedSubReportObject::returnToPlace(RecordCursor*& cursor) const {
    if (ErrorNumber error = getPageContent()->makeRecordCursor(cursor)) return error;
    if (recordValues_) cursor->restoreRecordSnapshot(*recordValues_);
    return errors::none;
}

// Writes the values of the subreport's links, to recognise them later. Omits parameters, because a host may
// give them other values, which the subreport then uses.
ErrorNumber PFFormattedSubReportObject::describeLinkedValues(CString& text) const {
    const RDPromptingVarLinkObject* const links = subreportObject().links();
    if (!links) return errors::none;
    RecordCursor* cursor = nullptr;
    if (ErrorNumber error = returnToPlace(cursor)) return error;
    for (const auto& link : links->links()) {
        const RDFieldDefinition* const field = link->mainField();
        if (!field || field->getKind() == FieldKind::parameter) continue;
        const void* value = nullptr;
        if (ErrorNumber error = cursor->getValue(RecordPlace::current, *field, value)) return error;
        CString shown;
        if (value) formatValueToText(field->recordValueType(), value, shown, valueTextFlag::allDecimals);
        text += (value ? u"=" : u"") + shown + u"\n";
    }
    return errors::none;
}

ErrorNumber PFFormattedSubReportObject::makeSubreportParameters(const DSReportParameters& run,
                                                                DSDataSourceParameters& parameters) const {
    if (!getPageContent()) return setError(errors::notSupported);
    RecordCursor* cursor = nullptr;
    if (ErrorNumber error = returnToPlace(cursor)) return error;
    const ErrorNumber error = buildForSubreport(run, *cursor, subreportObject(), parameters);
    if (!error && sharedVariables_) parameters.setFormulaVariables(sharedVariables_.get());
    return error;
}

void PFFormattedSubReportObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedReportObject::recordFormatUse(registry);
    registry.addFontColour(*fontColour_);
}

// --- On demand

ErrorNumber PFFormattedOnDemandSubReportObject::formatSubreport(const FormatArguments& arguments) {
    if (arguments.state) return caption_.resume(*this, arguments, 0);
    CString caption = subreportObject().getSubreportDocument()->reportName;
    if (ErrorNumber error =
            evaluateSubreportText(subreportObject().onDemandFormula(), arguments.cursor, caption)) {
        return error;
    }
    const QVAlignment alignment = objectFormat().horAlignment;
    ParagraphFormat paragraph;
    paragraph.setAlignment(alignment == QVAlignment::standard ? QVAlignment::centred : alignment);
    const TextStyle style{fontColour().font, fontColour().colour};
    StyledText text;
    text.beginParagraph(paragraph, style, true);
    text.append(caption, style);
    return caption_.begin(*this, arguments, std::move(text), 0);
}

void PFFormattedOnDemandSubReportObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedSubReportObject::recordFormatUse(registry);
    caption_.registerFonts(registry);
}

ErrorNumber PFFormattedOnDemandSubReportObject::writePageRecord(FormatRegistry& registry) const {
    PageRecord lines(registry, captionLinesTag, LengthWidth::two);
    lines.packed15(registry.findReportObjectIndex(reportObject())).packed31(caption_.lines().count);
    if (ErrorNumber error = lines.end()) return error;
    if (ErrorNumber error = caption_.writeLines(registry, TextRecordFamily::caption)) return error;

    PageRecord record(registry, onDemandSubreportTag, LengthWidth::two);
    writeCommonRecordPart(record, registry);
    record.packed15(registry.findFontColourIndex(fontColour())).string(caption_.getText()).string(tabText());
    writeLinkTexts(record);
    saveLinkRecord(record);
    return record.end();
}

}  // namespace varnock
