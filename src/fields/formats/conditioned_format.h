// Adds formulas to a set of format options. They set the options separately for each record:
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

// The formulas of one set of options. Most sets have none.
class FormatConditions {
public:
    explicit FormatConditions(const FormatDescription& description) : description_(&description) {}
    // Clones the formulas, so that each copy has its own.
    FormatConditions(const FormatConditions& other);
    FormatConditions& operator=(const FormatConditions& other);

    RDFormulaFieldDefinition* get(ConditionId id) const;
    // A null `formula` removes the old one.
    void set(ConditionId id, RDFormulaFieldDefinition* formula);
    // Moves all formulas of `other` to this set.
    void takeFrom(FormatConditions& other) { conditions_ = std::exchange(other.conditions_, {}); }
    // Whether there are no formulas, apart from deleted ones.
    bool empty() const noexcept {
        return std::ranges::none_of(conditions_, [](const Condition& one) { return one.slot.formula(); });
    }
    // Whether any formula has compiled code. Formulas without it are ignored.
    bool isAnyActive() const;

    // Compile all formulas, for the field or object whose values they format. Return the last error.
    ErrorNumber compile(RDFieldDefinition* formattedField);
    ErrorNumber bind(ReportObject* formattedObject, RDFieldDefinition* formattedField);
    void collectFields(FieldCollector& collector) const;

    // Whether the remaining formulas needn't run after a formula has set the option `decided` in `result`.
    using Settles = bool (*)(const FormatOption& decided, const RDFormatOptionsBase& result);
    // Runs the formulas. They get the options of `values` as their defaults, and set the options of `result`.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context,
                         const RDFormatOptionsBase& values, RDFormatOptionsBase& result,
                         Settles settles = nullptr) const;
    // Copies the options that active formulas set.
    void copyDecided(const RDFormatOptionsBase& from, RDFormatOptionsBase& to) const;
    // Runs the formula of one option, if it is active. Passes `values` on to `ConditionSlot::evaluate`.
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

    // Saves or loads the references to the formulas. Loading looks up the formulas in `manager`.
    void fields(RecordFields& record, const RDFieldManagerBase* manager);
    // The last option whose formula the oldest files can have.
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
    // Uses a formula from a file for the option. A condition formula gets the option's name.
    void adopt(ConditionId id, RDFieldDefinition* field);

    const FormatDescription* description_;
    std::vector<Condition> conditions_;  // in the order in which they run
};

template <class Options>
class ConditionedFormat : public Options {
public:
    ConditionedFormat() { this->setOptionMask(this->optionMask() | conditionBits()); }
    // Copies the options, but keeps this format's own formulas.
    void copyOptions(const Options& other) {
        const DWORD formulas = this->optionMask() & 0xFFFF0000;
        Options::operator=(other);
        this->setOptionMask((other.optionMask() & 0xFFFF) | formulas);
    }

    // Moves the formulas from `other`, the format for the values' former type.
    void takeConditions(ConditionedFormat& other) { conditions_.takeFrom(other.conditions_); }

    // Gets the options for the cursor's current record: this object itself, or a copy that is valid as long
    // as `out` holds it. The copy has no formulas, because formatted pages keep copies, and would keep their
    // formulas in use. After an error, `out` is null.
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
    // Looks up the formulas in `manager`, which has the report's fields.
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
    // Returns a copy of the options. Reuses the last copy if nobody else holds it.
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
