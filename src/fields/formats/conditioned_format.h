// Adds to a record of options the formulas that decide them record by record:
//
//     class RDDateFieldFormat : public ConditionedFormat<RDDateFieldFormatInstance> { ... };
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "fields/formats/condition_slot.h"
#include "fields/formats/format_options.h"
#include "fields/report/report_object.h"

namespace varnock {

class FieldCollector;
class RDFieldManagerBase;

// The formulas of one record. Most records have none.
class FormatConditions {
public:
    explicit FormatConditions(const FormatDescription& description) : description_(&description) {}
    // A copy gets formulas of its own with the same texts.
    FormatConditions(const FormatConditions& other);
    FormatConditions& operator=(const FormatConditions& other);

    RDFormulaFieldDefinition* get(ConditionId id) const;
    // A null `formula` removes the old one.
    void set(ConditionId id, RDFormulaFieldDefinition* formula);
    // `other` has none then.
    void takeFrom(FormatConditions& other) { conditions_ = std::exchange(other.conditions_, {}); }
    // Formulas that were deleted are no more.
    bool empty() const noexcept {
        return std::ranges::none_of(conditions_, [](const Condition& one) { return one.slot.formula(); });
    }
    // One that doesn't compile decides nothing.
    bool isAnyActive() const;

    // All are compiled, for the field or the object whose values they format; the last error is answered.
    ErrorNumber compile(RDFieldDefinition* formattedField);
    ErrorNumber bind(ReportObject* formattedObject, RDFieldDefinition* formattedField);
    void collectFields(FieldCollector& collector) const;

    // `values` has the options that the formulas see as their defaults; `result` takes what they say. When
    // `settles` answers true for an option just decided, the other formulas don't run.
    using Settles = bool (*)(const FormatOption& decided, const RDFormatOptionsBase& result);
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context,
                         const RDFormatOptionsBase& values, RDFormatOptionsBase& result,
                         Settles settles = nullptr) const;
    // Takes over the options that active formulas decide.
    void copyDecided(const RDFormatOptionsBase& from, RDFormatOptionsBase& to) const;
    // Runs the formula of one option, if it is active; `values` are those of `ConditionSlot::evaluate`.
    template <class... Values>
    ErrorNumber evaluateOne(ConditionId id, DSRecordCursor* records, const EvaluationContext& context,
                            Values&&... values) const {
        const ConditionSlot* slot = findSlot(id);
        return slot && slot->isActive() ? slot->evaluate(records, context, values...) : ErrorNumber();
    }
    bool isActive(ConditionId id) const {
        const ConditionSlot* slot = findSlot(id);
        return slot && slot->isActive();
    }

    bool isDifferent(DWORD bit, const FormatConditions& other) const;
    void clear(DWORD bit);

    // The references to the formulas. Loading looks them up in the manager.
    void fields(RecordFields& record, const RDFieldManagerBase* manager);
    // Formulas of options that came later are unknown to the oldest files.
    static constexpr ConditionId newestInArchives = ConditionId::onDemandSubreport;
    void archiveFields(ArchiveFields& archive, ConditionId newest = newestInArchives);

private:
    struct Condition {
        const FormatOption* option;
        ConditionSlot slot;
    };
    template <class Visit>
    void forEachFormula(Visit&& visit) const;
    const ConditionSlot* findSlot(ConditionId id) const;
    // Takes a formula from a file for the option, and gives a condition formula the option's name.
    void adopt(ConditionId id, RDFieldDefinition* field);

    const FormatDescription* description_;
    std::vector<Condition> conditions_;  // in the order in which they run
};

template <class Options>
class ConditionedFormat : public Options {
public:
    ConditionedFormat() { this->setOptionMask(this->optionMask() | conditionBits()); }
    // The options alone; for exchange and defaults. The formulas stay.
    void copyOptions(const Options& other) {
        const DWORD formulas = this->optionMask() & 0xFFFF0000;
        Options::operator=(other);
        this->setOptionMask((other.optionMask() & 0xFFFF) | formulas);
    }

    // For a value that `other` formatted until now.
    void takeConditions(ConditionedFormat& other) { conditions_.takeFrom(other.conditions_); }

    // The options for the cursor's current record: this object itself, or one that is valid as long as `out`
    // holds it. None after an error. What pages hold has no formulas: these would stay in use with it.
    ErrorNumber evaluateConditions(DSRecordCursor* records, const EvaluationContext& context,
                                   CountedPtr<const Options>& out) const {
        out.reset();
        if (!records || conditions_.empty()) {
            out = this;
            return errors::none;
        }
        const CountedPtr<Options> result = newResult();
        if (ErrorNumber error = evaluateInto(records, context, *result)) return error;
        out = result;
        return errors::none;
    }
    bool hasConditions() const { return conditions_.isAnyActive(); }
    ErrorNumber compileConditions(RDFieldDefinition* formattedField) {
        return conditions_.compile(formattedField);
    }
    ErrorNumber bindConditions(ReportObject* formattedObject, RDFieldDefinition* formattedField) {
        return conditions_.bind(formattedObject, formattedField);
    }
    void collectConditionFields(FieldCollector& collector) const { conditions_.collectFields(collector); }

    void setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id) override {
        if (describeCondition(id).record != FormatRecordKind::none) conditions_.set(id, formula);
    }
    RDFormulaFieldDefinition* getConditionFormula(ConditionId id) const override {
        return describeCondition(id).record != FormatRecordKind::none ? conditions_.get(id) : nullptr;
    }

    bool isOptionValueDifferent(DWORD bit, const RDFormatOptionsBase& other) const override {
        return Options::isOptionValueDifferent(bit, other) ||
               conditions_.isDifferent(bit, static_cast<const ConditionedFormat&>(other).conditions_);
    }
    bool clearOptionIfDifferent(DWORD bit, const RDFormatOptionsBase& other) override {
        const bool different = Options::clearOptionIfDifferent(bit, other);
        if (different) conditions_.clear(bit);
        return different;
    }

    ErrorNumber save(TslvStream& stream) const override {
        return saveRecord(stream, Options::description().record, [this](RecordFields& record) {
            const_cast<ConditionedFormat*>(this)->fields(record, nullptr);
        });
    }
    // Formulas are looked up in the manager of the report's fields.
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager) {
        return loadRecord(stream, Options::description().record,
                          [&](RecordFields& record) { fields(record, &manager); });
    }
    ErrorNumber loadArchive(CArchive& archive) override {
        ArchiveFields fields(archive, Options::loadArchive(archive));
        fields.version();
        conditions_.archiveFields(fields);
        return fields.error();
    }

protected:
    virtual ErrorNumber evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                                     Options& result) const {
        return conditions_.evaluate(records, context, *this, result);
    }
    // A copy of the options. The last result serves again when nobody holds it any more.
    CountedPtr<Options> newResult() const {
        const Options& values = *this;
        if (result_ && !result_->isShared()) {
            *result_ = values;
        } else {
            result_ = makeCounted<Options>(values);
        }
        return result_;
    }

    FormatConditions conditions_{Options::description()};

private:
    static DWORD conditionBits() {
        DWORD bits = 0;
        for (const FormatOption& option : Options::description().options) bits |= option.conditionBit;
        return bits;
    }
    void fields(RecordFields& record, const RDFieldManagerBase* manager) {
        record.record(Options::description().valuesRecord,
                      [this](RecordFields& inner) { Options::fields(inner); });
        conditions_.fields(record, manager);
    }

    mutable CountedPtr<Options> result_;
};

}  // namespace varnock
