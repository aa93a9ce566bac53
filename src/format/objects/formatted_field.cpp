// The common part of all field objects, and the kind with several lines.
#include "format/objects/formatted_field.h"

#include <cassert>

#include "fields/definitions/formula_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/values/data_value.h"
#include "fields/values/value_marks.h"
#include "format/objects/field_plan.h"
#include "format/objects/field_value.h"
#include "format/records/page_request.h"
#include "format/sections/formatted_section.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/section.h"
#include "model/groups/group_path.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"
#include "platform/text/characters.h"
#include "records/cursor/record_cursor.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

constexpr ErrorNumber fieldNotFormatted{29807};

bool hasLayoutOptions(const RDStringFieldFormatInstance& format) {
    return format.firstLineIndent != 0 || format.leftIndent != 0 || format.rightIndent != 0 ||
           format.characterSpacing != 0 || format.lineSpacingType != LineSpacingType::multiple ||
           format.lineSpacing != RDStringFieldFormatInstance::singleLineSpacing ||
           format.textFormat != TextFormat::standard;
}

// Whether the value needs the kind of object that wraps lines. `named` is the type of the values that a group
// name shows.
bool needsLines(const RDFieldObject& object, ValueType type, ValueType named,
                const RDFieldFormatInstance& format) {
    if (type != ValueType::string) return isMemoType(type);
    const RDReportObjectFormat& objectFormat = object.getObjectFormat();
    const LogicalFont* font = object.getFontColour()->font.get();
    // A number must not be divided between lines, but a date may have its year on the second one.
    const bool isOneLine = named != ValueType::none && isNumericType(named);
    return objectFormat.mayGrow() || objectFormat.rotation != 0 || objectFormat.rotationFormula() ||
           hasLayoutOptions(*format.string()) || !font || object.isInGrid() ||
           (object.getHeight() > font->height() * 3 / 2 && !isOneLine);
}

}  // namespace

ErrorNumber PFFormattedFieldObject::create(RDFieldObject& object, RecordCursor& cursor, const void* value,
                                           ReportObject* gridCell,
                                           std::unique_ptr<PFFormattedFieldObject>& formatted,
                                           const FieldPlan* plan) {
    const RDFieldDefinition& field = *object.getFieldDefinition();
    // The heading of a grid's group is passed as text, whatever the type of the group's values.
    const bool isHeading = gridCell && field.getKind() == FieldKind::groupName;
    const ValueType type = isHeading ? ValueType::string : field.recordValueType();
    const bool isPlanned = plan && plan->isFound;
    CountedPtr<const RDFieldFormatInstance> format;
    ErrorNumber error;
    if (isPlanned) {
        format = plan->fieldFormat;
    } else {
        DataValueView current(type, value);
        error = object.getFieldFormat()->evaluate(
            &cursor, {.currentFieldValue = &current, .gridCell = gridCell}, type, format);
    }
    if (!error && type == field.recordValueType())
        error = dropUnshownValue(field, *format, cursor, value, gridCell ? nullptr : &object);
    if (error) return setError(fieldNotFormatted, error);

    // Treats "Page 12 of 345" like a date, which may have several lines. In a single one, treats it like a
    // time, which is never cut: "Page 1" would be another page.
    const bool countsPages = field.getSpecialVarType() == QVSpecialVarType::pageNofM;
    const ValueType named =
        countsPages ? ValueType::date
        : gridCell  ? ValueType::none
                    : typeOfWholeNames(field, *object.getFieldFormat(), object.getReportDefinition());
    if (isPlanned ? plan->needsLines : needsLines(object, type, named, *format)) {
        formatted = std::make_unique<PFFormattedStringFieldObject>(object);
    } else {
        formatted = std::make_unique<PFFormattedOtherFieldObject>(object);
    }
    formatted->fieldFormat_ = std::move(format);
    formatted->gridCell_ = gridCell;
    formatted->type_ = type;
    formatted->namedType_ = countsPages && !formatted->flowingText() ? ValueType::time : named;
    formatted->hasValue_ = value != nullptr;
    if (value) formatted->keepValue(value);
    return errors::none;
}

void PFFormattedFieldObject::keepFormats(FieldPlan& kept) const {
    PFFormattedReportObject::keepFormats(kept);
    kept.needsLines = flowingText() != nullptr;
    kept.fieldFormat = fieldFormat_;
    kept.fontColour = fontColour_;
}

void PFFormattedFieldObject::takeFormats(const FieldPlan& kept) {
    PFFormattedReportObject::takeFormats(kept);
    fontColour_ = kept.fontColour;
}

ErrorNumber PFFormattedFieldObject::evaluateAllFormats(const FormatArguments& arguments) {
    const auto& object = static_cast<const RDFieldObject&>(reportObject());
    DataValueView current(type_, value());
    const EvaluationContext context{.currentFieldValue = &current,
                                    .gridCell = std::exchange(gridCell_, nullptr)};
    if (ErrorNumber error = evaluateFormats(arguments.cursor, context)) return error;
    if (!fontColour_) {
        if (ErrorNumber error = object.getFontColour()->evaluate(&arguments.cursor, context,
                                                                 arguments.environment.fonts(), fontColour_))
            return error;
    }
    // Stores the formats in the page's plan if no formula determines any of them.
    if (arguments.plan && fieldFormat_ == object.getFieldFormat() && fontColour_ == object.getFontColour() &&
        formats().object == &object.getObjectFormat() && formats().border == &object.getBorderFormat()) {
        keepFormats(*arguments.plan);
        arguments.plan->bounds = object.getRect();
    }
    return errors::none;
}

ErrorNumber PFFormattedFieldObject::format(const FormatArguments& arguments) {
    const auto& object = static_cast<const RDFieldObject&>(reportObject());
    const bool isPlanned = arguments.plan && arguments.plan->isFound;
    if (isPlanned) {
        // The object was created with the same plan.
        assert(fieldFormat_ == arguments.plan->fieldFormat);
        setFormats(arguments.plan->formats);
        fontColour_ = arguments.plan->fontColour;
    } else if (ErrorNumber error = evaluateAllFormats(arguments)) {
        return setError(fieldNotFormatted, error);
    }
    setDesignedBounds(arguments);
    // Ends the object at the page's margin if its text must be complete or is placed by the object's right
    // edge. Otherwise, part of the text could be outside the page.
    if (mustStayWhole() || isMomentType(type_) || objectFormat().horAlignment == QVAlignment::right ||
        objectFormat().canGrow) {
        endAtMargin(arguments);
    }

    if (!hasValue_ || !objectFormat().visible) return errors::none;
    if (arguments.isWithoutPage &&
        object.isSummaryInHeader(arguments.cursor.dataSource()->isDataComplete())) {
        return errors::none;
    }
    if (!isPlanned && object.getObjectFormat().hasConditions()) {
        const RDFormulaFieldDefinition* formula =
            object.getObjectFormat().getConditionFormula(ConditionId::displayString);
        showsDisplayString_ = formula && formula->hasCode();
    }
    const ErrorNumber error = layoutText(arguments);
    return error ? setError(fieldNotFormatted, error) : errors::none;
}

bool PFFormattedFieldObject::mustStayWhole() const {
    const bool namesWords = namedType_ == ValueType::none || namedType_ == ValueType::string;
    return !mayBeCut_ && (!namesWords || staysWhole(type_, *fieldFormat_));
}

void PFFormattedFieldObject::setFont(LogicalFont& font, const FormatArguments& arguments) {
    setFont(makeCounted<RDFontColourInstance>(&font, fontColour_->colour), arguments);
}

void PFFormattedFieldObject::setFont(CountedPtr<const RDFontColourInstance> font,
                                     const FormatArguments& arguments) {
    fontColour_ = std::move(font);
    if (arguments.plan) arguments.plan->hasSmallerFont = true;
}

const CString* PFFormattedFieldObject::displayString() const noexcept {
    return showsDisplayString_ ? &objectFormat().displayString : nullptr;
}

bool PFFormattedFieldObject::isVisible() const {
    if (!objectFormat().visible) return false;
    const RDFieldDefinition* field = hasValue_ ? nullptr : reportObject().getFieldDefinition();
    return hasValue_ || (field && field->getSpecialVarType() == QVSpecialVarType::totalPageCount);
}

bool PFFormattedFieldObject::isBlank() const {
    if (!isVisible()) return true;
    if (!hasValue_ || plainType(type_) != ValueType::string) return false;
    const LogicalFont* font = fontColour_->font.get();
    const bool showsBlanks = font && (font->underline() || font->strikeout());
    return !showsBlanks && isBlankString(static_cast<const char16_t*>(storedValue()));
}

bool PFFormattedFieldObject::canDrillDown() const {
    const RDFieldDefinition* field = reportObject().getFieldDefinition();
    if (!field || !getPageContent() || getPageContent()->section().code().kind != AreaPairKind::group)
        return false;
    const FieldKind kind = field->getKind();
    return kind == FieldKind::database || kind == FieldKind::formula || kind == FieldKind::summary ||
           kind == FieldKind::groupName;
}

ErrorNumber PFFormattedFieldObject::getDrillDownTarget(POINT point, PageRequestContext& target) const {
    if (ErrorNumber error = PFFormattedReportObject::getDrillDownTarget(point, target)) return error;
    const PFFormattedPageContent& content = *getPageContent();
    GroupPath path;
    if (content.getGroupPath(static_cast<WORD>(content.section().getLevel()), path, &target.groupName))
        target.groupPath.assign(path.numbers().begin(), path.numbers().end());
    return errors::none;
}

// --- Strings with several lines

StyledText PFFormattedStringFieldObject::buildTextParts(RDReportDefinition& report, TextView shown) const {
    const RDStringFieldFormatInstance& options = *fieldFormat().string();
    ParagraphFormat paragraph;
    paragraph.setAlignment(objectFormat().horAlignment);
    paragraph.firstLineIndent = options.firstLineIndent;
    paragraph.leftIndent = options.leftIndent;
    paragraph.rightIndent = options.rightIndent;
    paragraph.lineSpacing = options.lineSpacing;
    paragraph.lineSpacingType = options.lineSpacingType;
    const TextStyle style{fontColour().font, fontColour().colour, options.characterSpacing};

    StyledText text;
    text.beginParagraph(paragraph, style, true);
    text.appendInterpreted(shown, options.textFormat, style, report);
    return text;
}

std::optional<TextView> PFFormattedStringFieldObject::onlyText() const {
    const ScriptTextLayout* const layout = text_.layout();
    if (!layout || layout->text().paragraphs().size() != 1) return std::nullopt;
    const TextView text = layout->text().paragraphs().front().text;
    return text.find(u'\u00A0') == text.npos ? std::optional(text) : std::nullopt;
}

ErrorNumber PFFormattedStringFieldObject::layoutText(const FormatArguments& arguments) {
    const WORD maximumLines = fieldFormat().string()->maximumLines;
    if (arguments.state) return text_.resume(*this, arguments, maximumLines);
    const FormatEnvironment& environment = arguments.environment;
    TextView shown = displayString() ? displayString()->view() : value_.view();
    WholeText whole{};
    LogicalFont* const font = fontColour().font.get();
    if (namedType() != ValueType::none && !displayString() && font && environment.measuringContext()) {
        const LONG height = objectFormat().canGrow ? maxLength : getContentRect({}).height();
        whole = keptWhole(*environment.measuringContext(), environment.fonts(), *font, shown, namedType(),
                          {FlowingText::lineLength(*this), height}, reportObject().isInGrid());
        shown = whole.text;
        if (whole.font != font) setFont(*whole.font, arguments);
    }
    return text_.begin(*this, arguments, buildTextParts(environment.report(), shown), maximumLines);
}

}  // namespace varnock
