// Describes fields and the objects of sections to a format module.
#include "export/records/format_records.h"
#include "export/records/record_builder.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/summary_field.h"
#include "model/grids/grid_object.h"
#include "model/objects/drawing_object.h"
#include "model/objects/subreport_object.h"
#include "model/olap/section_heading.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Turns field definitions and report objects into linked records in the arena, which a format
// module reads through plain pointers. describeField and describeObject are the ways in. Both
// enter a new record in a map before they describe its kind, so a repeated reference gets the same
// record and a circular one ends. A common part is filled first; a second function then picks the
// record for the kind and sets the code that tells a module how to read it. A subreport that isn't
// on demand leads back to describeReport, so a whole report can hang below one object.
WORD exportTypeOf(ValueType type) {
    // Relies on the types up to `date` having the same numbers as the module's codes, so
    // reordering ValueType would change what modules read.
    if (type <= ValueType::date) return static_cast<WORD>(type);
    if (isMemoType(type)) return exportMemo;
    if (type == ValueType::time) return exportTime;
    if (type == ValueType::string) return exportString;
    return type == ValueType::dateTime ? exportDateTime : exportInt8;
}

// Converts a value of an enumeration to a module's number. `firstCodes` has the numbers of the first values;
// the other values up to `last` keep the engine's number.
template <class Enumeration>
WORD exportCodeOf(Enumeration value, std::initializer_list<WORD> firstCodes, DWORD last) {
    // With the summary codes {0, 1, 5, 6, 2, 3, 4} and a `last` of 18, value 2 gives 5, value 7
    // stays 7 and value 19 gives 0.
    const auto number = static_cast<DWORD>(value);
    if (number < firstCodes.size()) return firstCodes.begin()[number];
    return static_cast<WORD>(number <= last ? number : 0);
}

// Keeps the length in full and also capped for the 16-bit member: 70000 gives a shortLength of
// 65535, where a plain cast would wrap to 4464.
void setDescriptorLength(ExportDescriptorRecord& record, DWORD length) {
    record.length = length;
    record.shortLength = static_cast<WORD>(std::min<DWORD>(length, 0xFFFF));
}

}  // namespace

const ExportDescriptorRecord* ExportRecordBuilder::describeField(const RDFieldDefinition* field) {
    // Gives a missing field an empty text piece instead of null. It isn't entered in fields_, so
    // each such call makes a new record.
    if (!field) return &describeTextPiece(nullptr);
    if (const auto known = fields_.find(field); known != fields_.end()) return known->second;
    auto& record = arena_.make<ExportDescriptorRecord>();
    // describeFieldKind can call back here for the field of a summary. The key is an address, so
    // an entry must go before its field is deleted, as describeSelectionAndSorting ensures for the
    // joined formula.
    fields_.emplace(field, &record);
    const CString name = field->getFormulaForm();
    // Uses the plain name for totals of grids, which formulas can't refer to.
    record.name = arena_.copy(name.empty() ? field->getName() : name);
    record.kindRecord = describeFieldKind(*field, record.kind);
    record.valueType = exportTypeOf(field->recordValueType());
    setDescriptorLength(record, field->usualLength());
    return &record;
}

// Returns the record that `kind` describes, so the code and the type of the record must be changed
// together. A kind without a case counts as a database field, which has no record of its own.
const void* ExportRecordBuilder::describeFieldKind(const RDFieldDefinition& field, WORD& kind) {
    switch (field.getKind()) {
        case FieldKind::formula: {
            kind = exportFormulaField;
            auto& record = arena_.make<ExportFormulaRecord>();
            record.text = arena_.copy(static_cast<const RDFormulaFieldDefinition&>(field).text());
            record.isConstant = field.isEvaluatedBeforeReading();
            return &record;
        }
        case FieldKind::summary: {
            kind = exportSummaryField;
            auto& record = arena_.make<ExportSummaryRecord>();
            record.operation = exportCodeOf(static_cast<const RDSummaryFieldDefinition&>(field).operation(),
                                            {0, 1, 5, 6, 2, 3, 4}, 18);
            // Descends into the summarized field, which may be a formula or a summary itself. If
            // there is none, the module finds an empty text piece here.
            record.field = describeField(field.getSummarizedField());
            return &record;
        }
        case FieldKind::specialVariable: {
            kind = exportSpecialVariable;
            auto& record = arena_.make<ExportSpecialVariableRecord>();
            // Value 0 becomes 3 and value 7 becomes 0, while 10 to 17 keep their numbers.
            record.variable = exportCodeOf(field.getSpecialVarType(), {3, 4, 8, 9, 5, 6, 1, 0, 2, 7}, 17);
            return &record;
        }
        case FieldKind::groupName: {
            kind = exportGroupNameField;
            auto& record = arena_.make<ExportGroupNameRecord>();
            record.group = static_cast<const RDGroupNameFieldDefinition&>(field).getGroupNumber();
            return &record;
        }
        case FieldKind::parameter:
            kind = exportParameterField;
            return &arena_.make<ExportEmptyRecord>();
        default:
            kind = exportDatabaseField;
            return nullptr;
    }
}

// Describes a text as if it were a field: the whole text serves as the name, and the fields inside
// it form a list. Only the other elements count towards the length, so an element of length 7
// followed by a field gives a length of 7 and one field. Without a text, the name and the list are
// empty and the length is 1.
const ExportDescriptorRecord& ExportRecordBuilder::describeTextPiece(const RDTextObject* text) {
    std::vector<const RDFieldDefinition*> fields;
    std::uint64_t length = text ? 0 : 1;
    if (text) {
        text->content().forEachElement([&](const RDParagraphElement& element) {
            if (element.isField()) {
                fields.push_back(static_cast<const RDFieldElement&>(element).getFieldDefinition());
            } else {
                length += element.getLength();
            }
        });
    }
    auto& piece = arena_.make<ExportTextPieceRecord>();
    piece.text = arena_.copy(text ? text->getText() : CString());
    arena_.makeList(piece.fieldCount, piece.fields, fields,
                    [this](const RDFieldDefinition* field) { return describeField(field); });
    auto& record = arena_.make<ExportDescriptorRecord>();
    record.name = piece.text;
    record.kind = exportTextPiece;
    record.kindRecord = &piece;
    record.valueType = exportString;
    // The sum has 64 bits and is capped here, so that many long elements can't wrap it round to a
    // small DWORD.
    setDescriptorLength(record, static_cast<DWORD>(std::min<std::uint64_t>(length, 0xFFFFFFFF)));
    return record;
}

const ExportObjectRecord& ExportRecordBuilder::describeObject(RDReportObject& object) {
    // Returns a known record, which also ends the recursion if the tags of two objects refer to each other.
    if (const auto known = objects_.find(&object); known != objects_.end()) return *known->second;
    auto& record = arena_.make<ExportObjectRecord>({.object = &object});
    // Calls made further down, for instance for the target of a tag, may get this record while its
    // kind, tag or name is still unset. They can store its address but must not rely on its
    // contents.
    objects_.emplace(&object, &record);
    // Excludes the labels of a grid, which have their own record.
    const POINT body = object.isGridObject() ? static_cast<RDGridObject&>(object).getBodyOffset() : POINT{};
    // Each of these lines stores the full value and then its low 16 bits, without a cap. A
    // position of -10 becomes 65526, which is -10 again when read as a signed 16-bit number.
    record.shortTop = static_cast<WORD>(record.top = object.getPosition().y + body.y);
    record.shortLeft = static_cast<WORD>(record.left = object.getPosition().x + body.x);
    record.shortWidth = static_cast<WORD>(record.width = object.getWidth());
    record.shortHeight = static_cast<WORD>(record.height = object.getHeight());
    auto& format = arena_.make<ExportObjectFormatRecord>({.object = &object});
    fillRecord(format, object.getObjectFormat(), &arena_);
    // Must follow fillRecord, because it looks at the formula that the design left and replaces
    // only a null one.
    allowForListener(format.shownFormula, object.getSection());
    if (object.isTextObject())
        format.alignment = static_cast<WORD>(static_cast<RDTextObject&>(object).getHorAlignment());
    record.format = &format;
    record.border = &describeBorder(object);
    record.kindRecord = describeObjectKind(object, record.kind);
    record.tag = describeTag(object.tag());
    record.name = arena_.copy(object.getName());
    return record;
}

// Makes a shallow copy: the object and its border get new records, but the format, the kind's
// record and the tag stay shared with the source. Expects a complete record, since it reads
// through the border. One copy is kept for each pair of record and colour.
const ExportObjectRecord& ExportRecordBuilder::recoloured(const ExportObjectRecord& object,
                                                          COLORREF backColour) {
    // The first request enters a null pointer here, and the last line stores the copy through this
    // reference. If an allocation throws in between, the null stays and the next call tries again.
    const ExportObjectRecord*& known = recoloured_[{&object, backColour}];
    if (known) return *known;
    // Hands on the origin explicitly, because it lies behind the record, where assigning the
    // record doesn't reach.
    auto& border = arena_.make<ExportBorderRecord>(originOf(&object));
    border = *object.border;
    border.backColour = backColour;
    auto& record = arena_.make<ExportObjectRecord>(originOf(&object));
    record = object;
    record.border = &border;
    return *(known = &record);
}

const void* ExportRecordBuilder::describeObjectKind(RDReportObject& object, WORD& kind) {
    // Takes the record by reference, so that the address it returns is the one in the arena. The
    // record is built before `kind` is set.
    const auto as = [&kind](ExportObjectKind given, const auto& record) -> const void* {
        kind = given;
        return &record;
    };
    if (object.isFieldObject()) return as(exportFieldObject, describeValue({.object = &object}));
    if (object.isTextObject()) return as(exportTextObject, describeText(static_cast<RDTextObject&>(object)));
    if (object.isDrawingObject())
        return as(object.isLineObject() ? exportLineObject : exportBoxObject, describeDrawing(object));
    if (object.isSubreportObject())
        return as(exportSubreportObject, describeSubreport(static_cast<RDSubreportObject&>(object)));
    if (object.isGridObject()) return as(exportGridObject, describeGrid(static_cast<RDGridObject&>(object)));
    if (auto* labels = objectCast<RDOlapGridSectionHeadingObject>(&object))
        return as(exportGridHeadingObject, describeGridHeading(*labels));
    // These kinds have no details to tell, but the empty record still carries its origin, through
    // which a service finds the object.
    const auto& empty = arena_.make<ExportEmptyRecord>({.object = &object});
    if (object.isBlobFieldObject()) return as(exportBlobObject, empty);
    if (object.isOleObject()) return as(exportOleObject, empty);
    // Whatever no earlier test has recognized and isn't a map is reported as a chart.
    return as(object.kind().record == ReportObjectRecord::map ? exportMapObject : exportChartObject, empty);
}

// Serves both a field object and a field inside a text. With an element in the origin, the font,
// the format and the field come from that element; without one they come from the object, whose
// font and field format must not be null.
const ExportFieldValueRecord& ExportRecordBuilder::describeValue(const RecordOrigin& origin) {
    // The cast isn't checked, so a caller may pass only elements for which isField() is true.
    auto* element = static_cast<RDFieldElement*>(origin.element);
    const RDFieldDefinition* field =
        element ? element->getFieldDefinition() : origin.object->getFieldDefinition();
    // A missing field counts as a string, which agrees with the value type of the text piece that
    // describeField returns for it.
    const ValueType type = field ? field->recordValueType() : ValueType::string;
    auto& record = arena_.make<ExportFieldValueRecord>(origin);
    record.font = &describeFont(element ? element->fontColour() : *origin.object->getFontColour(), origin);
    record.formats = &makeRecordBlock(arena_, origin, type);
    fillRecords(*record.formats, element ? element->fieldFormat() : *origin.object->getFieldFormat(), type,
                &arena_);
    record.field = describeField(field);
    return record;
}

// Feeds the builder in reading order. Each paragraph must be begun before its elements are added,
// and finish turns everything collected into one record.
const ExportTextRecord& ExportRecordBuilder::describeText(RDTextObject& text) {
    TextRecordBuilder builder(arena_, fonts_);
    for (const auto& paragraph : text.content().paragraphs()) {
        builder.beginParagraph(paragraph->format);
        for (const auto& element : paragraph->elements()) {
            // Names the element as well as the text, so that a service can tell which run or field
            // a module passes back.
            const RecordOrigin origin{.object = &text, .element = element.get()};
            if (element->isField()) {
                builder.addField(describeValue(origin));
            } else {
                builder.addRun(element->getText(), element->fontColour(), origin);
            }
        }
    }
    return builder.finish(text);
}

// Expects a drawing object, because it asks RDDrawingObject for the end section;
// describeObjectKind tests for that first.
const ExportDrawingRecord& ExportRecordBuilder::describeDrawing(RDReportObject& object) {
    const auto pointIn = [&](const RDSection* section) {
        auto& point = arena_.make<ExportSectionPointRecord>();
        // A missing section gives -1, which a module sees as 65535.
        point.section = static_cast<WORD>(section ? object.getReportDefinition()->findSection(*section) : -1);
        point.x = static_cast<WORD>(object.getPosition().x);
        point.y = static_cast<WORD>(object.getPosition().y);
        return &point;
    };
    auto& record = arena_.make<ExportDrawingRecord>({.object = &object});
    record.start = pointIn(object.getSection());
    record.end = pointIn(static_cast<RDDrawingObject&>(object).endSection());
    record.more = &arena_.make<ExportEmptyRecord>();
    return record;
}

// On demand, only the font is filled and `report` stays null, so nothing of the inner report is
// described. Otherwise the inner report is described by this same builder and shares its arena,
// fonts and maps.
const ExportSubreportRecord& ExportRecordBuilder::describeSubreport(RDSubreportObject& subreport) {
    auto& record = arena_.make<ExportSubreportRecord>({.object = &subreport});
    record.isOnDemand = subreport.isOnDemandSubreport();
    if (record.isOnDemand) {
        record.font = &describeFont(*subreport.getFontColour(), {.object = &subreport});
    } else if (RDReportDefinition* report = subreport.getSubreportDefinition()) {
        record.report = &describeReport(*report);
    } else {
        // Ends the description with an error rather than handing a module a subreport with neither
        // a font nor a report.
        throwErrorCode(errors::notSupported);
    }
    return record;
}

const ExportFontRecord& ExportRecordBuilder::describeFont(const RDFontColourInstance& fontColour,
                                                          const RecordOrigin& origin) {
    auto& record = arena_.make<ExportFontRecord>(origin);
    fonts_.fill(record, fontColour);
    record.colourFormula = formulaTextOf(fontColour, ConditionId::fontColour, arena_);
    return record;
}

const ExportBorderRecord& ExportRecordBuilder::describeBorder(RDReportObject& object) {
    auto& record = arena_.make<ExportBorderRecord>({.object = &object});
    fillRecord(record, object.getBorderFormat(), &arena_);
    return record;
}

// Returns null for every tag if the settings don't ask for XML tags, so readers of a `tag` member
// must expect null.
const ExportXmlTagRecord* ExportRecordBuilder::describeTag(const RDXmlTag& tag) {
    if (!settings_.xmlTags) return nullptr;
    auto& record = arena_.make<ExportXmlTagRecord>();
    record.flag = tag.output;
    record.name = arena_.copy(tag.name());
    arena_.makeList(record.attributeCount, record.attributes, tag.attributes(),
                    [&](const RDXmlAttribute& attribute) {
                        auto& described = arena_.make<ExportXmlAttributeRecord>();
                        // An attribute that is neither literal nor has a target is still marked as
                        // taken from a field, but its fieldObject stays null.
                        described.isFromField = !attribute.isLiteral;
                        if (!attribute.isLiteral && attribute.target)
                            described.fieldObject = &describeObject(*attribute.target.get());
                        described.name = arena_.copy(attribute.name);
                        described.value = arena_.copy(attribute.value);
                        described.thirdText = arena_.copy(attribute.thirdText);
                        // Lets through 0 to 5 and turns anything higher, such as 6, into 0.
                        described.type = attribute.extraWord <= 5 ? attribute.extraWord : WORD{0};
                        return &described;
                    });
    return &record;
}

}  // namespace varnock
