// The members that add fields, totals and pictures from the database to a section.
#include "automation/areas/adding_objects.h"
#include "automation/fields/field_values.h"
#include "automation/fields/summary_request.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/object_font.h"
#include "automation/frame/parents.h"
#include "database/definition/database_definition.h"
#include "database/queries/field_reader.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/formats/default_formats.h"
#include "format/pictures/picture_blob.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/field_object.h"
#include "model/objects/section_summary.h"
#include "model/objects/value_room.h"
#include "model/settings/new_object_defaults.h"
#include "platform/text/numbered_name.h"

namespace varnock {

namespace {

constexpr LONG defaultFieldWidth = 1440;

// Creates the object with the default formats for values of the field's type.
std::unique_ptr<RDFieldObject> makeFieldObject(RDSection& section, RDFieldDefinition& field) {
    const LONG fontKind =
        field.getKind() == FieldKind::groupName ? object_font::groupNameField : object_font::field;
    LogicalFont& font = defaultFont(reportOf(section), fontKind);
    const ValueType type = field.valueType();
    const FieldObjectFormats formats{getNewObjectDefaults().getObjectFormat(type),
                                     getNewObjectDefaults().getBorderFormat(type),
                                     getDefaultFieldFormats().getFormat(type)};
    require(formats.object && formats.border && formats.field, refusal::invalidValueType);
    auto object = std::make_unique<RDFieldObject>(&section, &field, &font, 0, formats);
    const auto* const summary = objectCast<RDSummaryFieldDefinition>(&field);
    if (summary && summary->isAnyPercentage()) applyPercentageFormat(object->fieldFormatToChange(), true);
    return object;
}

// Returns the size of a sample value of `length` bytes in the object's font.
SIZE measureSample(const RDFieldObject& object, ValueType type, DWORD length) {
    constexpr LONG defaultHeight = 200;
    const LogicalFont& font = *object.getFontColour()->font;
    existing(reportOf(object).page().printer(), E_OUTOFMEMORY);
    LONG width = widthOfUsualValues(object, type, length);
    if (width > 0 && type == ValueType::string) {
        // Leaves room for up to four wide letters, because a short sample is too narrow for a check mark or a
        // Chinese name.
        constexpr DWORD shortText = 4;
        const DWORD letters = std::max<DWORD>(length / sizeof(char16_t), 1) - 1;
        width = std::max(width, static_cast<LONG>(std::min(letters, shortText)) * font.height());
    }
    // Leaves room for dates with blanks, because the report may later run in a locale that has them.
    if (type == ValueType::date) width = std::max(width, widthOfWords(object, u"2000. 12. 28."));
    return {width > 0 ? width : defaultFieldWidth, font.height() > 0 ? font.height() : defaultHeight};
}

// Whether the field shows names that the report gives its groups, instead of the values that form the groups.
bool givesOwnNames(const RDReportDefinition& report, const RDFieldDefinition& field) {
    const auto* const name = objectCast<RDGroupNameFieldDefinition>(&field);
    if (!name || !name->isReportGroup()) return false;
    const RDGroupAreaPair* const group = report.getGroupAreaPair(name->getGroupNumber());
    return group && (group->groupOptions().specifiedGroups() || group->groupOptions().useGroupNameFormula());
}

AddedObject createFieldObject(RDSection& section, RDFieldDefinition& given, POINT position) {
    constexpr DWORD maxTextSampleLength = 41;
    constexpr DWORD memoSample = 21;
    // Extra width for fields that are evaluated before records are read, whose values may be longer than the
    // sample.
    constexpr double earlyFieldRoom = 1.35f;

    // If `given` totals the records of another group, shows the same total for the group or report to which
    // this section belongs.
    RDFieldDefinition* shown = &given;
    if (section.isReportOrGroupSection()) check(findSummaryForSection(&given, section, shown));
    // Takes the field into use, because an unused formula has no type.
    const FieldReference field(shown);
    const ValueType type = existing(field.get()).valueType();

    std::unique_ptr<RDFieldObject> object = makeFieldObject(section, *field.get());
    SIZE size = isMemoType(type)
                    ? measureSample(*object, ValueType::string, memoSample)
                    : measureSample(*object, type, std::min(field->usualLength(), maxTextSampleLength));
    if (givesOwnNames(reportOf(section), *field.get()))
        size.cx = std::max(size.cx, measureSample(*object, ValueType::string, maxTextSampleLength).cx);
    if (field->isEvaluatedBeforeReading()) size.cx = static_cast<LONG>(size.cx * earlyFieldRoom);
    return placeObject(std::move(object), position, size);
}

struct SamplePicture {
    GlobalBlockPtr bytes;
    SIZE size;
};

// Returns the first picture in the first records of the column, or nothing if they have none or the database
// can't be read.
SamplePicture findSampleBlob(RDReportDefinition& report, RDFieldDefinition& field) {
    constexpr int maxRecords = 100;
    DBDatabaseDefinition* const database = DBDatabaseDefinition::of(report);
    if (!database) return {};
    QEFieldReader reader(*database, false);
    bool hasRow = !reader.addField(field) && !reader.prepare();
    for (int record = 0; hasRow && record < maxRecords; ++record) {
        GlobalBlockPtr bytes;
        if (reader.fetchNext(hasRow) || !hasRow || reader.readBlob(0, bytes)) break;
        if (!bytes) continue;
        const PictureObject picture = pictureBlobToHandle(bytes->bytes());
        if (!picture) continue;
        // If a photograph lies on its side in the file, uses the size that it has there. The upright
        // photograph then gets margins.
        const SIZE size = picture.size;
        return {bytes, picture.wasSideways ? SIZE{size.cy, size.cx} : size};
    }
    clearCurrentError();
    return {};
}

struct UnboundKind {
    ValueType type;
    const char16_t* word;
    const char16_t* constant;
};
constexpr UnboundKind unboundKinds[] = {{ValueType::number, u"Number", u"0.0"},
                                        {ValueType::currency, u"Currency", u"$0.0"},
                                        {ValueType::boolean, u"Boolean", u"True"},
                                        {ValueType::date, u"Date", u"Date(0, 0, 0)"},
                                        {ValueType::time, u"Time", u"Time(0, 0, 0)"},
                                        {ValueType::string, u"String", u"Space(10)"},
                                        {ValueType::dateTime, u"DateTime", u"DateTime(0, 0, 0, 0, 0, 0)"}};

constexpr TextView unboundName = u"Unbound";

CString textOfUnbound(const UnboundKind& kind) {
    return CString(u"WhileReadingRecords; \n") + kind.constant;
}

// Returns a name that no object and no formula has.
CString freeUnboundName(const RDReportDefinition& report, const UnboundKind& kind) {
    constexpr DWORD firstUntried = 16000;
    for (DWORD number = 1; number < firstUntried; ++number) {
        CString name = numberedName(CString(unboundName) + kind.word, number);
        if (!report.document()->findNamedObject(name) &&
            !report.getFieldManager()->findFormulaFieldByName(name))
            return name;
    }
    refuse(E_OUTOFMEMORY);
}

}  // namespace

bool isUnbound(const RDFormulaFieldDefinition& formula) {
    const TextView text = trimmed(formula.text());
    const bool isColumn = text.starts_with(u'{') && text.find(u'}') == text.size() - 1 &&
                          text.find(u'.') != text.npos && TextView(u"@?#%").find(text[1]) == text.npos;
    // Checks the name, too, because a formula that an author wrote may consist of just a column.
    if (isColumn) return TextView(formula.storedName()).starts_with(unboundName);
    return std::ranges::any_of(
        unboundKinds, [&](const UnboundKind& kind) { return formula.text() == textOfUnbound(kind); });
}

AddedObject AddingMembers::AddFieldObject(RDSection& section, Argument given, LONG left, LONG top) {
    requireDesign(section);
    const FieldReference field = requireField(reportOf(section), given);
    require(!isBlobType(field->valueType()), refusal::invalidValueType,
            u"Use AddBlobFieldObject to show a picture. If the column stores text as bytes, convert it with "
            u"an SQL expression such as CAST(page.page_title AS CHAR(255)).");
    return createFieldObject(section, *field.get(), {left, top});
}

AddedObject AddingMembers::AddBlobFieldObject(RDSection& section, Argument given, LONG left, LONG top) {
    requireDesign(section);
    const FieldReference field = requireField(reportOf(section), given);
    require(isBlobType(field->valueType()), refusal::invalidValueType,
            u"The column has no pictures. Use AddFieldObject to show its values.");
    const POINT position{soundLength(left), soundLength(top)};
    const ObservedPtr<RDSection> living(&section);
    SamplePicture sample = findSampleBlob(reportOf(section), *field.get());
    require(living && field, E_POINTER);
    auto object = std::make_unique<RDBlobFieldObject>(&section, field.get());
    const SIZE size =
        sample.size.cx > 0 && sample.size.cy > 0 ? sample.size : SIZE{defaultFieldWidth, defaultFieldWidth};
    object->setImageData(std::move(sample.bytes));
    object->setNaturalSize(size);
    return placeObject(std::move(object), position, size);
}

AddedObject AddingMembers::AddSpecialVarFieldObject(RDSection& section, host::QVSpecialVarType type,
                                                    LONG left, LONG top) {
    requireDesign(section);
    requireMember(type);
    const POINT position{soundLength(left), soundLength(top)};
    RDFieldDefinition* field = nullptr;
    check(reportOf(section).getFieldManager()->getOrCreateSpecialVarField(static_cast<QVSpecialVarType>(type),
                                                                          field));
    return createFieldObject(section, *field, position);
}

AddedObject AddingMembers::AddSummaryFieldObject(RDSection& section, Argument field, host::QVSummaryType type,
                                                 LONG left, LONG top, Argument secondFieldOrFactor) {
    requireDesign(section);
    require(section.isReportOrGroupSection(), refusal::invalidSection, whereTotalsGo);
    const POINT position{soundLength(left), soundLength(top)};
    RDSummaryFieldDefinition& summary =
        findOrCreateSummary(*section.getAreaPair(), field, type, secondFieldOrFactor);
    if (RDFieldObject* shown = section.findFieldObject(summary)) return heldProxyOf(*shown);
    return createFieldObject(section, summary, position);
}

AddedObject AddingMembers::AddUnboundFieldObject(RDSection& section, host::QVFieldValueType given, LONG left,
                                                 LONG top) {
    constexpr DWORD textSample = 11;
    requireDesign(section);
    const auto* const kind =
        std::ranges::find(unboundKinds, automationToFieldValueType(given), &UnboundKind::type);
    require(kind != std::end(unboundKinds));
    const POINT position{soundLength(left), soundLength(top)};
    RDReportDefinition& report = reportOf(section);
    const CString name = freeUnboundName(report, *kind);

    RDFormulaFieldDefinition* formula = nullptr;
    check(report.getFieldManager()->createFormulaField(name, formula));
    formula->setFormulaText(textOfUnbound(*kind), QVFormulaSyntax::varnock);
    check(formula->compile());
    const ObservedPtr<RDSection> living(&section);
    const FieldReference field(formula, FieldClaim::observe);
    announce(*report.document(), ReportChange::formulaAdded);
    require(living && field, E_POINTER);

    std::unique_ptr<RDFieldObject> object = makeFieldObject(section, *formula);
    require(object->setName(name), refusal::invalidName);
    const SIZE size = measureSample(*object, kind->type, textSample);
    return placeObject(std::move(object), position, size);
}

}  // namespace varnock
