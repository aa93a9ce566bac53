// Saves and loads field objects, and writes them to formatted pages.
#include <algorithm>

#include "fields/definitions/running_total_field.h"
#include "fields/formats/default_formats.h"
#include "fields/manager/field_manager.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr WORD endOfFieldObject = 160;
constexpr RecordKind pageRecord{.tag = 26, .version = formatPageVersion};

// Removes the percent signs of running totals from the format while it is saved, because older programs don't
// support them there.
class PlainNumbersWhileSaving {
public:
    explicit PlainNumbersWhileSaving(RDFieldFormat* format)
        : format_(format), useSystemDefaults_(format && format->common().useSystemDefaults) {
        if (!format) return;
        number_ = format->number();
        currency_ = format->currency();
        applyPercentageFormat(*format, false);
    }
    ~PlainNumbersWhileSaving() {
        if (!format_) return;
        format_->number().copyOptions(number_);
        format_->currency().copyOptions(currency_);
        format_->common().useSystemDefaults = useSystemDefaults_;
    }
    PlainNumbersWhileSaving(const PlainNumbersWhileSaving&) = delete;
    PlainNumbersWhileSaving& operator=(const PlainNumbersWhileSaving&) = delete;

private:
    RDFieldFormat* format_;
    bool useSystemDefaults_;
    RDNumericFieldFormatInstance number_;
    RDNumericFieldFormatInstance currency_;
};

}  // namespace

bool RDFieldObject::showsPercentage() const {
    return field_ && field_->getKind() == FieldKind::runningTotal &&
           static_cast<const RDRunningTotalFieldDefinition&>(*field_.get()).isPercentage();
}

void RDFieldObject::fields(RecordFields& record, WORD& ruleCount, const RDReportDefinition* report) {
    commonFields(record);
    StoredFieldReference stored(field_.get());
    stored.fields(record);
    if (record.loading() && !record.error()) {
        RDFieldDefinition* field = nullptr;
        record.fail(stored.resolve(*report->getFieldManager(), field));
        field_.set(field);
    }
    if (!record.loading()) {
        ruleCount = static_cast<WORD>(highlighting_.size());
        if (ruleCount != highlighting_.size()) return record.fail(setError(errors::notSupported));
    }
    // Writes the number of numeric rules first, because the oldest programs read no others.
    auto numericRules = static_cast<WORD>(
        std::ranges::count_if(highlighting_, [](const auto& rule) { return rule->hasNumericValues(); }));
    record.int16(numericRules);
    if (record.loading()) ruleCount = numericRules;
    record.whileBytesRemain();
    record.int16(ruleCount);
}

ErrorNumber RDFieldObject::saveAllFormats(TslvStream& stream) const {
    const PlainNumbersWhileSaving plain(showsPercentage() ? &*fieldFormat_ : nullptr);
    const SavedFormat saved(*fieldFormat_, valueType(), symbolPlace());
    if (ErrorNumber error = saveFormats(stream)) return error;
    if (ErrorNumber error = fontColour_->save(stream)) return error;
    if (ErrorNumber error = fieldFormat_->save(stream)) return error;
    for (const auto& rule : highlighting_) {
        if (ErrorNumber error = rule->saveRule(stream)) return error;
    }
    return errors::none;
}

ErrorNumber RDFieldObject::loadAllFormats(TslvStream& stream, RDSection& section, WORD ruleCount) {
    const RDReportDefinition* report = section.getReportDefinition();
    const RDFieldManager& manager = *report->getFieldManager();
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    if (ErrorNumber error = fontColour_->load(stream, manager, *report->getFontCache())) return error;
    if (ErrorNumber error = fieldFormat_->load(stream, manager)) return error;
    applySystemDefaults();
    // Ignores errors, because formulas can compile only once the whole report is loaded.
    compileFormats().ignore();
    HighlightingRules rules;
    for (; ruleCount > 0; --ruleCount) {
        std::unique_ptr<HighlightingItem> rule;
        if (ErrorNumber error = HighlightingItem::create(stream, manager, valueType(), rule)) return error;
        rules.push_back(std::move(rule));
    }
    highlighting_ = std::move(rules);
    attachToRules();
    if (showsPercentage()) applyPercentageFormat(*fieldFormat_, true);
    return errors::none;
}

ErrorNumber RDFieldObject::save(TslvStream& stream) const {
    WORD ruleCount = 0;
    if (ErrorNumber error = saveRecord(stream, fieldObjectRecord, [&](RecordFields& record) {
            const_cast<RDFieldObject&>(*this).fields(record, ruleCount);
        })) {
        return error;
    }
    if (ErrorNumber error = saveAllFormats(stream)) return error;
    return saveMark(stream, endOfFieldObject);
}

ErrorNumber RDFieldObject::loadBody(TslvStream& stream, RDSection& section) {
    WORD ruleCount = 0;
    if (ErrorNumber error = loadRecord(stream, fieldObjectRecord, [&](RecordFields& record) {
            fields(record, ruleCount, section.getReportDefinition());
        })) {
        return error;
    }
    if (ErrorNumber error = loadAllFormats(stream, section, ruleCount)) return error;
    return loadMark(stream, endOfFieldObject);
}

ErrorNumber RDFieldObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDReportObject::loadArchive(archive));
    fields.version();
    RDFieldDefinition* field = nullptr;
    fields.reference(field);
    std::unique_ptr<RDFontColour> fontColour;
    std::unique_ptr<RDFieldFormat> fieldFormat;
    fields.object(fontColour);
    fields.object(fieldFormat);
    if (!fontColour || !fieldFormat) fields.fail(errors::invalidRecord);
    if (fields.error()) return fields.error();
    fontColour_.setStored(std::move(fontColour));
    fieldFormat_.setStored(std::move(fieldFormat));
    field_.set(field);
    applySystemDefaults();
    compileFormats().ignore();
    return errors::none;
}

// --- Formatted pages. Their readers don't have the report's fields, so the record describes them.

namespace {

struct PageField {
    const RDFieldDefinition* field;

    CString name() const { return field ? field->getName() : CString(); }
    const RDSummaryFieldDefinitionBase* summary() const {
        const bool isSummary = field && field->getKind() == FieldKind::summary;
        return isSummary ? static_cast<const RDSummaryFieldDefinitionBase*>(field) : nullptr;
    }
    LONG groupLevel() const { return summary() ? summary()->getGroupLevel() : 0; }
    BYTE kind() const {
        constexpr BYTE beforeReading = 0x10;
        constexpr BYTE whilePrinting = 0x20;
        if (!field) return 0;
        const BYTE times = (field->isEvaluatedBeforeReading() ? beforeReading : 0) |
                           (field->isEvaluatedWhilePrinting() ? whilePrinting : 0);
        switch (field->getKind()) {
            case FieldKind::database:
                return times | 1;
            case FieldKind::formula:
                return times | 5;
            case FieldKind::summary:
                return times | 6;
            case FieldKind::specialVariable:
                return times | 7;
            case FieldKind::groupName:
                return times | 8;
            case FieldKind::parameter:
                return times | 9;
            default:
                return times;
        }
    }
    void write(RecordFields& record) const {
        CString text = name();
        BYTE code = kind();
        record.string(text);
        record.int8(code);
        if (!summary()) return;
        LONG level = groupLevel();
        record.packed15(level);
    }
};

void writeSummary(RecordFields& record, const RDSummaryFieldDefinitionBase& summary) {
    constexpr BYTE hasSecondField = 0x10;
    const PageField second{summary.getSecondaryField()};
    auto operation =
        static_cast<BYTE>(static_cast<BYTE>(summary.operation()) | (second.field ? hasSecondField : 0));
    record.int8(operation);
    if (summary.operation() == QVSummaryType::average) {
        WORD parameter = summary.operationParameter();
        record.packed15(parameter);
    }
    LONG level = summary.getGroupLevel();
    record.packed15(level);
    PageField{summary.getSummarizedField()}.write(record);
    if (second.field) second.write(record);
}

}  // namespace

ErrorNumber RDFieldObject::writeGeometry(TslvStream& stream) const {
    constexpr BYTE hasDisplayFormula = 0x40;
    return saveRecord(stream, pageRecord, [this](RecordFields& record) {
        record.fail(RDReportObject::writeGeometry(record.stream()));
        const PageField shown{field_.get()};
        CString fieldName = shown.name();
        ValueType type = valueType();
        BYTE code = shown.kind();
        if (getObjectFormat().getConditionFormula(ConditionId::displayString)) code |= hasDisplayFormula;
        CString objectName = const_cast<RDFieldObject*>(this)->getName();
        record.string(fieldName);
        record.packed15(type);
        record.int8(code);
        record.spareString();
        record.string(objectName);
        if (const auto* summary = shown.summary()) writeSummary(record, *summary);
    });
}

}  // namespace varnock
