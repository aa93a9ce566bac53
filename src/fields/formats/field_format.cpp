#include "fields/formats/field_format.h"

#include "fields/formats/default_formats.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_STORED_CLASS_RECORD(RDFieldFormat, RDFieldFormatInstance)

namespace {

constexpr WORD startTag = 234;
constexpr WORD endTag = 235;
constexpr RecordKind pageStart{.tag = 16, .version = formatPageVersion, .width = LengthWidth::none};
constexpr RecordKind pageEnd{.tag = 17, .version = formatPageVersion, .width = LengthWidth::none};

template <class Part>
CountedPtr<const Part> copyOf(const CountedPtr<const Part>& part) {
    return part ? makeCounted<Part>(*part) : CountedPtr<const Part>();
}

}  // namespace

RDFieldFormatInstance::RDFieldFormatInstance() {
    setOptionMask(0xFF);
}

RDFieldFormatInstance::RDFieldFormatInstance(const RDFieldFormatInstance& other)
    : RDFormatOptionsBase(other),
      common_(copyOf(other.common_)),
      number_(copyOf(other.number_)),
      currency_(copyOf(other.currency_)),
      boolean_(copyOf(other.boolean_)),
      date_(copyOf(other.date_)),
      time_(copyOf(other.time_)),
      dateTime_(copyOf(other.dateTime_)),
      string_(copyOf(other.string_)) {}

void RDFieldFormatInstance::clearParts() {
    common_.reset();
    number_.reset();
    currency_.reset();
    boolean_.reset();
    date_.reset();
    time_.reset();
    dateTime_.reset();
    string_.reset();
}

bool RDFieldFormatInstance::mayCutNumbers(ValueType type) const noexcept {
    return (type == ValueType::currency ? currency_ : number_)->allowFieldClipping;
}

ErrorNumber RDFieldFormatInstance::writePageRecord(TslvStream& stream, bool withParts) const {
    ErrorNumber error = saveMark(stream, pageStart);
    const auto write = [&](const auto& part) {
        if (part && !error) error = part->writePageRecord(stream);
    };
    if (withParts) {
        write(common_);
        write(number_);
        write(currency_);
        write(boolean_);
        write(date_);
        write(time_);
        write(dateTime_);
    }
    write(string_);
    return error ? error : saveMark(stream, pageEnd);
}

RDFieldFormat::RDFieldFormat() {
    common_ = makeCounted<RDCommonFieldFormat>();
    number_ = makeCounted<RDNumericFieldFormat>();
    currency_ = makeCounted<RDNumericFieldFormat>();
    boolean_ = makeCounted<RDBooleanFieldFormat>();
    date_ = makeCounted<RDDateFieldFormat>();
    time_ = makeCounted<RDTimeFieldFormat>();
    dateTime_ = makeCounted<RDDateTimeFieldFormat>();
    string_ = makeCounted<RDStringFieldFormat>();
}

RDFieldFormat::RDFieldFormat(const RDFieldFormat& other) : RDFieldFormat() {
    *this = other;
}

RDFieldFormat& RDFieldFormat::operator=(const RDFieldFormat& other) {
    setOptionMask(other.optionMask());
    common() = other.common();
    number() = other.number();
    currency() = other.currency();
    boolean() = other.boolean();
    date() = other.date();
    time() = other.time();
    dateTime() = other.dateTime();
    string() = other.string();
    former = other.former;
    return *this;
}

template <class Format, class Visit>
void RDFieldFormat::forEachPart(Format& format, Visit&& visit) {
    visit(format.common());
    visit(format.currency());
    visit(format.number());
    visit(format.boolean());
    visit(format.date());
    visit(format.time());
    visit(format.dateTime());
    visit(format.string());
}

ErrorNumber RDFieldFormat::evaluate(DSRecordCursor* records, const EvaluationContext& context, ValueType type,
                                    CountedPtr<const RDFieldFormatInstance>& out) const {
    out.reset();
    if (!result_ || result_->isShared()) result_ = makeCounted<RDFieldFormatInstance>();
    // Releases the options that the last call returned, so that `newResult` can reuse them if nobody else
    // holds them.
    result_->clearParts();
    RDFieldFormatInstance& result = *result_;
    bool changed = false;
    ErrorNumber error;
    const auto evaluate = [&](const auto& part, auto& place) {
        if (error) return;
        error = part.evaluateConditions(records, context, place);
        changed |= place != &part;
    };
    evaluate(common(), result.common_);
    switch (plainType(type)) {
        case ValueType::number:
            evaluate(number(), result.number_);
            break;
        case ValueType::currency:
            evaluate(currency(), result.currency_);
            break;
        case ValueType::boolean:
            evaluate(boolean(), result.boolean_);
            break;
        case ValueType::date:
            evaluate(date(), result.date_);
            break;
        case ValueType::time:
            evaluate(time(), result.time_);
            break;
        case ValueType::string:
            evaluate(string(), result.string_);
            break;
        case ValueType::dateTime:
            evaluate(dateTime(), result.dateTime_);
            evaluate(date(), result.date_);
            evaluate(time(), result.time_);
            break;
        default:
            if (!error) error = setError(errors::notSupported);
    }
    if (error) return error;
    if (changed) {
        out = result_;
    } else {
        out = this;
    }
    return errors::none;
}

ErrorNumber RDFieldFormat::compileConditions(RDFieldDefinition* formattedField) {
    ErrorNumber result;
    forEachPart(*this, [&](auto& part) {
        if (ErrorNumber error = part.compileConditions(formattedField)) result = error;
    });
    return result;
}

ErrorNumber RDFieldFormat::bindConditions(ReportObject* formattedObject, RDFieldDefinition* formattedField) {
    ErrorNumber result;
    forEachPart(*this, [&](auto& part) {
        if (ErrorNumber error = part.bindConditions(formattedObject, formattedField)) result = error;
    });
    return result;
}

void RDFieldFormat::collectFields(FieldCollector& collector) const {
    forEachPart(*this, [&](const auto& part) { part.collectConditionFields(collector); });
}

ErrorNumber RDFieldFormat::save(TslvStream& stream) const {
    ErrorNumber error = saveMark(stream, startTag);
    forEachPart(*this, [&](const auto& part) {
        if (!error) error = part.save(stream);
    });
    return error ? error : saveMark(stream, endTag);
}

ErrorNumber RDFieldFormat::load(TslvStream& stream, const RDFieldManagerBase& manager) {
    ErrorNumber error = loadMark(stream, startTag);
    forEachPart(*this, [&](auto& part) {
        if (!error) error = part.load(stream, manager);
    });
    return error ? error : loadMark(stream, endTag);
}

ErrorNumber RDFieldFormat::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldFormatInstance::loadArchive(archive));
    fields.version();
    forEachPart(*this, [&](auto& part) { fields.part(part); });
    return fields.error();
}

void applyEditedFieldFormat(RDFieldFormat& format, ValueType type) {
    format.common().useSystemDefaults = false;
    if (type == ValueType::date) format.date().windowsDefaultType = DateWindowsDefaultType::notUsed;
}

void applyPercentageFormat(RDFieldFormat& format, bool on) {
    if (!on) {
        getDefaultFieldFormats().applyDefaults(format, ValueType::number);
        getDefaultFieldFormats().applyDefaults(format, ValueType::currency);
        return;
    }
    for (RDNumericFieldFormat* part : {&format.number(), &format.currency()}) {
        part->currencySymbol = u"%";
        part->currencyPosition = CurrencyPosition::trailingOutsideNegative;
        part->currencySymbolType = CurrencySymbolType::floatingSymbol;
    }
    format.common().useSystemDefaults = false;
}

}  // namespace varnock
