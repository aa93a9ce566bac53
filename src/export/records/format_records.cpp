// Converts format options to records for modules, and back. A list of members for each kind of record is used
// for both directions.
#include "export/records/format_records.h"

#include "fields/definitions/formula_field.h"
#include "fields/formats/field_format.h"
#include "model/areas/section_options.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

using Id = ConditionId;

// Converts a rounding type. Modules number the types from five decimals to millions, then from six to ten
// decimals.
WORD roundingCodeOf(RoundingType type) {
    // Codes 1 to 12 stand for types 6 to 17, and codes 13 to 17 for types 5 down to 1: type 6
    // gives 1, type 17 gives 12, type 5 gives 13 and type 1 gives 17. A number outside 1 to 17
    // gives 0.
    const auto number = static_cast<LONG>(type);
    if (number < 1 || number > 17) return 0;
    return static_cast<WORD>(number <= 5 ? 18 - number : number - 5);
}

// Undoes `roundingCodeOf`: code 12 gives type 17, and code 13 gives type 5. Code 0 gives type 1,
// and a code above 17 leaves the format's rounding as it is.
void applyRoundingCode(WORD code, RDNumericFieldFormatInstance& format) {
    if (code <= 17)
        format.setRoundingType(static_cast<RoundingType>(code == 0 ? 1 : code <= 12 ? code + 5 : 18 - code));
}

// Passed to a `matchMembers` list as `match` to copy from the options to the record. One filler
// serves one options object, because the formulas are looked up in that object.
class RecordFiller {
public:
    // Read at compile time through `Match::applies` where the two directions need different code.
    static constexpr bool applies = false;

    // Keeps a reference to the options, so they must outlive the filler. If `arena` is null, they
    // must also outlive the record, whose texts then point into them.
    RecordFiller(const RDFormatOptionsBase& options, RecordArena* arena) : options_(options), arena_(arena) {}

    // The cast lets one list serve enums, flags and numbers alike; a value is narrowed to the
    // width of the record's member.
    template <class Member, class Value>
    void operator()(Member& member, const Value& value) const {
        member = static_cast<Member>(value);
    }
    // Preferred to the template above for texts, since a plain function wins over an equally good
    // template. Without an arena, the pointer is valid only while the string exists and isn't
    // changed.
    void operator()(ExportText& member, const CString& value) const {
        member = arena_ ? arena_->copy(value) : value.c_str();
    }
    // The call with two arguments picks the overload for texts or for plain values.
    template <class Member, class Value>
    void operator()(Member& member, const Value& value, ExportText& formula, Id id) const {
        (*this)(member, value);
        // Without an arena, the formula member isn't touched at all, so it keeps what the record
        // had when it was created.
        if (arena_) formula = formulaTextOf(options_, id, *arena_);
    }
    // For texts where a module should see null rather than an empty text. The formula is still
    // passed on, because it can compute a text even if the designed one is empty.
    void unlessEmpty(ExportText& member, const CString& value, ExportText& formula, Id id) const {
        (*this)(member, value, formula, id);
        if (value.empty()) member = nullptr;
    }

private:
    const RDFormatOptionsBase& options_;
    RecordArena* arena_;
};

// The counterpart of `RecordFiller`: copies from the record to the format. It needs no state,
// because formulas aren't copied back.
struct RecordApplier {
    static constexpr bool applies = true;

    // The parameter pack takes the formula member and the condition that the shared lists pass,
    // and ignores both. `value` must be a real member of the format, not the result of a getter,
    // since it is assigned to.
    template <class Member, class Value, class... Formula>
    void operator()(const Member& member, Value& value, const Formula&...) const {
        value = static_cast<Value>(member);
    }
};

// `Match` is a named template parameter here, unlike in the lists below, because the code asks for
// `Match::applies`. The record isn't const, since the filler writes to it.
template <class Match, class Format>
void matchMembers(Match match, ExportNumberFormatRecord& r, Format& f) {
    constexpr WORD lastNegativeType = 3;
    match(r.suppressIfZero, f.suppressIfZero, r.suppressIfZeroFormula, Id::suppressIfZero);
    // Tests the side that is read: the record when applying, the format when filling. A type above
    // 3 is skipped, so the other side keeps its value; for a new block that is the leading minus
    // set by `makeRecordBlock`.
    if ((Match::applies ? r.negativeType : static_cast<DWORD>(f.negativeType)) <= lastNegativeType) {
        match(r.negativeType, f.negativeType, r.negativeTypeFormula, Id::negativeType);
    }
    match(r.thousandsSeparators, f.thousandsSeparators, r.thousandsSeparatorsFormula,
          Id::thousandsSeparators);
    match(r.useLeadingZero, f.useLeadingZero, r.useLeadingZeroFormula, Id::useLeadingZero);
    match(r.displayReverseSign, f.displayReverseSign, r.displayReverseSignFormula, Id::displayReverseSign);
    match(r.currencySymbolType, f.currencySymbolType, r.currencySymbolTypeFormula, Id::currencySymbolType);
    match(r.useOneSymbolPerPage, f.useOneSymbolPerPage, r.useOneSymbolPerPageFormula,
          Id::useOneSymbolPerPage);
    match(r.currencyPosition, f.currencyPosition, r.currencyPositionFormula, Id::currencyPosition);
    match(r.thousandSymbol, f.thousandSymbol, r.thousandSymbolFormula, Id::thousandSymbol);
    match(r.decimalSymbol, f.decimalSymbol, r.decimalSymbolFormula, Id::decimalSymbol);
    match(r.currencySymbol, f.currencySymbol, r.currencySymbolFormula, Id::currencySymbol);
    match(r.allowFieldClipping, f.allowFieldClipping, r.allowFieldClippingFormula, Id::allowFieldClipping);
    // Has no formula, so only the value is matched.
    match(r.zeroValueString, f.zeroValueString);
    // Rounding and decimal places are behind getters and setters, and the rounding is numbered
    // differently in records. So they can't be matched as plain members in both directions.
    if constexpr (Match::applies) {
        applyRoundingCode(r.rounding, f);
        f.setDecimalPlaces(r.decimalPlaces);
    } else {
        match(r.rounding, roundingCodeOf(f.roundingType()), r.roundingFormula, Id::roundingType);
        match(r.decimalPlaces, f.decimalPlaces(), r.decimalPlacesFormula, Id::decimalPlaces);
        // The format marks "show zero like other numbers" with a text of one character. Modules
        // get null for it, so they don't take the marker for a text to print.
        if (f.zeroValueString == TextView(f.zeroLikeAnyNumber, 1)) r.zeroValueString = nullptr;
    }
}

void matchMembers(auto match, ExportBooleanFormatRecord& r, auto& f) {
    match(r.outputType, f.outputType, r.outputTypeFormula, Id::booleanOutputType);
}

// Some names differ between the record, the format and the condition, as in `leadingDayType` and
// `dayOfWeekType`. The three must stay matched, or a module gets the formula of another option.
void matchMembers(auto match, ExportDateFormatRecord& r, auto& f) {
    match(r.systemDefaultType, f.windowsDefaultType, r.systemDefaultTypeFormula, Id::dateWindowsDefaultType);
    match(r.order, f.dateOrder, r.orderFormula, Id::dateOrder);
    match(r.yearType, f.yearType, r.yearTypeFormula, Id::yearType);
    match(r.monthType, f.monthType, r.monthTypeFormula, Id::monthType);
    match(r.dayType, f.dayType, r.dayTypeFormula, Id::dayType);
    match(r.leadingDayType, f.leadingDayType, r.leadingDayTypeFormula, Id::dayOfWeekType);
    match(r.firstSeparator, f.firstSeparator, r.firstSeparatorFormula, Id::dateFirstSeparator);
    match(r.secondSeparator, f.secondSeparator, r.secondSeparatorFormula, Id::dateSecondSeparator);
    match(r.leadingDaySeparator, f.leadingDaySeparator, r.leadingDaySeparatorFormula, Id::dayOfWeekSeparator);
}

void matchMembers(auto match, ExportTimeFormatRecord& r, auto& f) {
    match(r.timeBase, f.timeBase, r.timeBaseFormula, Id::timeBase);
    match(r.amPmType, f.amPmType, r.amPmTypeFormula, Id::amPmType);
    match(r.hourType, f.hourType, r.hourTypeFormula, Id::hourType);
    match(r.minuteType, f.minuteType, r.minuteTypeFormula, Id::minuteType);
    match(r.secondType, f.secondType, r.secondTypeFormula, Id::secondType);
    match(r.amString, f.amString, r.amStringFormula, Id::amString);
    match(r.pmString, f.pmString, r.pmStringFormula, Id::pmString);
    match(r.hourMinuteSeparator, f.hourMinuteSeparator, r.hourMinuteSeparatorFormula,
          Id::hourMinuteSeparator);
    match(r.minuteSecondSeparator, f.minuteSecondSeparator, r.minuteSecondSeparatorFormula,
          Id::minuteSecondSeparator);
}

// Covers only how the date and the time are joined; the two parts themselves are matched by the
// lists for dates and times.
void matchMembers(auto match, ExportDateTimeFormatRecord& r, auto& f) {
    match(r.order, f.order, r.orderFormula, Id::dateTimeOrder);
    match(r.separator, f.separator, r.separatorFormula, Id::dateTimeSeparator);
}

void matchMembers(auto match, ExportStringFormatRecord& r, auto& f) {
    match(r.wordWrap, f.wordWrap, r.wordWrapFormula, Id::wordWrap);
    match(r.firstLineIndent, f.firstLineIndent, r.firstLineIndentFormula, Id::firstLineIndent);
    match(r.leftIndent, f.leftIndent, r.leftIndentFormula, Id::leftIndent);
    match(r.rightIndent, f.rightIndent, r.rightIndentFormula, Id::rightIndent);
    match(r.maxNumberOfLines, f.maximumLines, r.maxNumberOfLinesFormula, Id::maxLines);
    match(r.textFormat, f.textFormat, r.textFormatFormula, Id::textInterpretation);
}

// Calls `visit` for each part of `format` that values of the type use, such as the date format, and passes
// the block's record for this part.
template <class Format, class Visit>
void forPartsOfType(const ExportRecordBlock& block, Format& format, ValueType type, Visit visit) {
    // Numbers and currency amounts share the block's number record but have separate formats, so
    // the type decides which format is read or changed.
    if (isNumericType(type))
        visit(block.number, type == ValueType::currency ? format.currency() : format.number());
    if (type == ValueType::boolean) visit(block.boolean, format.boolean());
    // A dateTime value uses three parts: date, time, and the way they are joined. `visit` must
    // accept null records, because a block made for one type has no records for the others.
    if (type == ValueType::date || type == ValueType::dateTime) visit(block.date, format.date());
    if (type == ValueType::time || type == ValueType::dateTime) visit(block.time, format.time());
    if (type == ValueType::dateTime) visit(block.dateTime, format.dateTime());
    // Compares the plain type, so that each type that `plainType` maps to string uses the string
    // format.
    if (plainType(type) == ValueType::string) visit(block.string, format.string());
}

// Match the members of a record from `makeValueRecord` that need no conversion.
void matchMembers(auto match, ExportNumberValueRecord& r, auto& f) {
    // These records have no members for formulas, hence the calls with two arguments. Members that
    // need conversion are handled in both `makeValueRecord` and `applyValueRecord`, which have to
    // be changed together.
    match(r.suppressIfZero, f.suppressIfZero);
    match(r.thousandsSeparators, f.thousandsSeparators);
    match(r.useLeadingZero, f.useLeadingZero);
    match(r.currencySymbolType, f.currencySymbolType);
    match(r.useOneSymbolPerPage, f.useOneSymbolPerPage);
    match(r.currencySymbol, f.currencySymbol);
}

void matchMembers(auto match, ExportDateValueRecord& r, auto& f) {
    match(r.order, f.dateOrder);
    match(r.dayType, f.dayType);
    match(r.monthType, f.monthType);
    match(r.yearType, f.yearType);
    match(r.firstSeparator, f.firstSeparator);
    match(r.secondSeparator, f.secondSeparator);
}

}  // namespace

// The text is copied to the arena, so the result doesn't depend on the life of the formula field.
ExportText formulaTextOf(const RDFormatOptionsBase& options, ConditionId id, RecordArena& arena) {
    // The rotation formula of an object format has its own getter. The cast gives null for options
    // of another class, and then the general lookup is used.
    const auto* objectFormat =
        id == Id::rotation ? dynamic_cast<const RDReportObjectFormat*>(&options) : nullptr;
    const RDFormulaFieldDefinition* formula =
        objectFormat ? objectFormat->rotationFormula() : options.getConditionFormula(id);
    return formula ? arena.copy(formula->text()) : nullptr;
}

void fillRecord(ExportObjectFormatRecord& r, const RDReportObjectFormatInstance& f, RecordArena* arena) {
    const RecordFiller fill(f, arena);
    fill(r.shown, f.visible, r.shownFormula, Id::objectVisibility);
    fill(r.alignment, f.horAlignment, r.alignmentFormula, Id::horAlignment);
    // Set directly, because no formula is passed on for it.
    r.verticalAlignment = f.defaultVerAlignment;
    fill(r.keepTogether, f.keepTogether, r.keepTogetherFormula, Id::keepObjectTogether);
    // The formula for this option is stored under `splitAdornment`, not under an id named like the
    // member.
    fill(r.openAtPageBreak, f.openAtPageBreak, r.openAtPageBreakFormula, Id::splitAdornment);
    fill(r.canGrow, f.canGrow, r.canGrowFormula, Id::expand);
    fill.unlessEmpty(r.toolTip, f.toolTipText, r.toolTipFormula, Id::toolTipText);
    fill.unlessEmpty(r.hyperlink, f.hyperlinkText, r.hyperlinkFormula, Id::hyperlinkText);
    fill(r.rotation, f.rotation, r.rotationFormula, Id::rotation);
    // An empty display string becomes null here, which tells the module to show the value.
    // `setDisplayString` can later replace this with a computed text, even an empty one.
    fill.unlessEmpty(r.displayString, f.displayString, r.displayStringFormula, Id::displayString);
}

// Must run after the record is filled or copied, because it overrides the display string. The
// record then points into `evaluated`, which has to live as long as the record.
void setDisplayString(ExportObjectFormatRecord& record, const RDReportObjectFormat& designed,
                      const RDReportObjectFormatInstance& evaluated) {
    const RDFormulaFieldDefinition* formula =
        designed.hasConditions() ? designed.getConditionFormula(Id::displayString) : nullptr;
    // If the evaluation gave back the designed format itself, no formula was computed, and the
    // text there is only the designed one. So the addresses are compared, not the texts.
    if (formula && formula->hasCode() && &evaluated != &designed)
        record.displayString = evaluated.displayString.c_str();
}

void fillRecord(ExportBorderRecord& r, const RDAdornmentTypeInstance& f, RecordArena* arena) {
    // Line styles outside the range from `none` to `dotted` are passed on as `none`, so modules
    // don't get a number outside that range.
    const auto drawn = [](QVLineStyle style) {
        return style > QVLineStyle::none && style <= QVLineStyle::dotted ? style : QVLineStyle::none;
    };
    const RecordFiller fill(f, arena);
    fill(r.top, drawn(f.topLineStyle), r.topFormula, Id::topLineStyle);
    fill(r.left, drawn(f.leftLineStyle), r.leftFormula, Id::leftLineStyle);
    fill(r.right, drawn(f.rightLineStyle), r.rightFormula, Id::rightLineStyle);
    fill(r.bottom, drawn(f.bottomLineStyle), r.bottomFormula, Id::bottomLineStyle);
    fill(r.tightHorizontal, f.tightHorizontal, r.tightHorizontalFormula, Id::tightHorizontal);
    fill(r.dropShadow, f.dropShadow, r.dropShadowFormula, Id::dropShadow);
    fill(r.borderColour, f.borderColor, r.borderColourFormula, Id::borderColour);
    fill(r.backColour, f.backColor, r.backColourFormula, Id::backgroundColour);
}

void fillRecord(ExportSectionOptionsRecord& r, const RDSectionOptionsInstance& f, RecordArena* arena) {
    const RecordFiller fill(f, arena);
    fill(r.shown, f.visible, r.shownFormula, Id::sectionVisibility);
    fill(r.newPageBefore, f.newPageBefore, r.newPageBeforeFormula, Id::newPageBefore);
    fill(r.newPageAfter, f.newPageAfter, r.newPageAfterFormula, Id::newPageAfter);
    fill(r.keepTogether, f.keepTogether, r.keepTogetherFormula, Id::keepAreaOrSectionTogether);
    fill(r.suppressIfBlank, f.suppressIfBlank, r.suppressIfBlankFormula, Id::suppressBlankSection);
    fill(r.resetPageNumberAfter, f.resetPageNumberAfter, r.resetPageNumberAfterFormula,
         Id::resetPageNumberAfter);
    fill(r.printAtBottomOfPage, f.printAtBottomOfPage, r.printAtBottomOfPageFormula, Id::printAtBottomOfPage);
    // The record's member and the option have the same sense, so the value is copied without being
    // inverted.
    fill(r.shownWithoutDrillDown, f.showArea, r.shownWithoutDrillDownFormula, Id::showArea);
    fill(r.underlay, f.underlaySection, r.underlayFormula, Id::underlaySection);
    fill(r.backColour, f.backColor, r.backColourFormula, Id::sectionBackgroundColour);
}

// The block must have its common record if the format has common options. The other records may be
// null.
void fillRecords(const ExportRecordBlock& block, const RDFieldFormatInstance& format, ValueType type,
                 RecordArena* arena) {
    if (const RDCommonFieldFormatInstance* common = format.common()) {
        // The common options need a filler of their own, since their formulas belong to `common`
        // and not to the format of the type.
        const RecordFiller fill(*common, arena);
        ExportCommonFormatRecord& r = *block.common;
        fill(r.suppressIfDuplicated, common->suppressIfDuplicated, r.suppressIfDuplicatedFormula,
             Id::suppressIfDuplicated);
        fill(r.useSystemDefaults, common->useSystemDefaults);
    }
    // Makes a filler for each part, so that each formula is looked up in the part it belongs to.
    // Parts without a record or without options are skipped.
    forPartsOfType(block, format, type, [&](auto* record, const auto* part) {
        if (record && part) matchMembers(RecordFiller(*part, arena), *record, *part);
    });
}

ExportRecordBlock& makeRecordBlock(RecordArena& arena, const RecordOrigin& origin,
                                   std::optional<ValueType> type) {
    ExportRecordBlock& block = arena.make<ExportRecordBlock>(origin);
    // The record's class is deduced from the pointer member, so a call names only the member.
    // Members for other types keep their initial value.
    const auto add = [&]<class Record>(Record*& record, bool isForType) {
        if (isForType || !type) record = &arena.make<Record>(origin);
    };
    // Without a type, `plain` matches none of the tests below, but `add` then creates the records
    // regardless.
    const ValueType plain = plainType(type.value_or(ValueType::none));
    add(block.common, true);
    add(block.number, isNumericType(plain));
    add(block.boolean, plain == ValueType::boolean);
    add(block.date, plain == ValueType::date);
    add(block.time, plain == ValueType::time);
    add(block.dateTime, plain == ValueType::dateTime);
    add(block.string, plain == ValueType::string);
    // `matchMembers` skips negative types above 3, so the record needs a valid type before it is
    // filled.
    if (block.number) block.number->negativeType = static_cast<WORD>(NegativeType::leadingMinus);
    return block;
}

// Changes the given format in place, and only the parts that values of the type use. Changes to
// the common record aren't applied.
void applyRecords(const ExportRecordBlock& block, RDFieldFormat& format, ValueType type) {
    forPartsOfType(block, format, type, [](auto* record, auto& part) {
        if (record) matchMembers(RecordApplier(), *record, part);
    });
}

void* makeValueRecord(RecordArena& arena, RDReportObject& object) {
    const RDFieldDefinition* field = object.getFieldDefinition();
    // Text objects are treated as strings, so their records have the same form as those of string
    // fields.
    const ValueType type = object.isTextObject() ? ValueType::string
                           : field               ? plainType(field->recordValueType())
                                                 : ValueType::none;
    QVAlignment alignment = object.getObjectFormat().horAlignment;
    // Field objects can have only the alignments up to `right` in these records; later ones are
    // replaced by the standard alignment.
    if (object.isFieldObject() && alignment > QVAlignment::right) alignment = QVAlignment::standard;
    // Starts each kind of record in the same way. The `type_identity` argument only names the
    // record's class, as a lambda's template argument is awkward to give directly.
    const auto begin = [&]<class Record>(std::type_identity<Record>) -> Record& {
        Record& record = arena.make<Record>({.object = &object});
        record.alignment = static_cast<WORD>(alignment);
        return record;
    };
    // Strings are finished before the field format is used, as their record needs only the
    // object's format.
    if (type == ValueType::string) {
        auto& record = begin(std::type_identity<ExportStringValueRecord>());
        record.canGrow = object.getObjectFormat().canGrow;
        return &record;
    }
    const RDFieldFormat& format = *object.getFieldFormat();
    if (isNumericType(type)) {
        auto& record = begin(std::type_identity<ExportNumberValueRecord>());
        const RDNumericFieldFormat& number =
            type == ValueType::currency ? format.currency() : format.number();
        matchMembers(RecordFiller(number, &arena), record, number);
        // Unlike in the blocks, the negative type is copied here without a check.
        record.negativeType = static_cast<WORD>(number.negativeType);
        record.decimalPlaces = number.decimalPlaces();
        record.rounding = roundingCodeOf(number.roundingType());
        // Splits the position of the currency symbol into two flags, which `setCurrencyPosition`
        // joins again in `applyValueRecord`.
        record.symbolLeads = number.isCurrencyLeading();
        record.symbolIsInsideSign = number.isCurrencyInsideNegative();
        // The record has room for one character. An empty symbol gives 0, from the end of the
        // string, and a longer one loses all but its first character.
        record.thousandSymbol = number.thousandSymbol.c_str()[0];
        record.decimalSymbol = number.decimalSymbol.c_str()[0];
        return &record;
    }
    if (type == ValueType::boolean) {
        auto& record = begin(std::type_identity<ExportBooleanValueRecord>());
        record.outputType = static_cast<WORD>(format.boolean().outputType);
        return &record;
    }
    if (!isMomentType(type)) return nullptr;
    auto& record = begin(std::type_identity<ExportDateValueRecord>());
    matchMembers(RecordFiller(format.date(), &arena), record, format.date());
    return &record;
}

// Nothing in the record tells its kind, so `type` must lead to the same kind that
// `makeValueRecord` chose for the value.
void applyValueRecord(const void* given, RDFieldFormat& format, ValueType type) {
    if (!given) return;
    if (isNumericType(type)) {
        // Works on a copy, because `matchMembers` takes a record that isn't const, while the given
        // one is.
        ExportNumberValueRecord record = *static_cast<const ExportNumberValueRecord*>(given);
        RDNumericFieldFormat& number = type == ValueType::currency ? format.currency() : format.number();
        matchMembers(RecordApplier(), record, number);
        // A type above 3 becomes 0 here, whereas `matchMembers` would keep the format's old type.
        number.negativeType = static_cast<NegativeType>(record.negativeType <= 3 ? record.negativeType : 0);
        applyRoundingCode(record.rounding, number);
        number.setDecimalPlaces(record.decimalPlaces);
        number.setCurrencyPosition(record.symbolLeads, record.symbolIsInsideSign);
        // A 0 stands for no symbol and gives an empty string; otherwise the string has this one
        // character.
        number.thousandSymbol = CString(record.thousandSymbol ? 1 : 0, record.thousandSymbol);
        number.decimalSymbol = CString(record.decimalSymbol ? 1 : 0, record.decimalSymbol);
    } else if (type == ValueType::boolean) {
        // One member needs no list, so the applier is called directly.
        RecordApplier()(static_cast<const ExportBooleanValueRecord*>(given)->outputType,
                        format.boolean().outputType);
    } else if (isMomentType(type)) {
        ExportDateValueRecord record = *static_cast<const ExportDateValueRecord*>(given);
        matchMembers(RecordApplier(), record, format.date());
    } else if (plainType(type) == ValueType::string) {
        // These records have no member for word wrap, so a text that can grow is wrapped. The
        // alignment isn't applied for any type.
        format.string().wordWrap = static_cast<const ExportStringValueRecord*>(given)->canGrow != 0;
    }
}

}  // namespace varnock
