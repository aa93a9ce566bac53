// The base class of all sets of format options: those of field formats, report objects, borders and sections.
//
// Each class has its options as plain members, which the formatter reads directly. A table describes the
// options for code that treats them all alike: the bit in the option mask, the formula that may set the
// option, and the values that this formula may return.
//
//     constexpr FormatOption options[] = {
//         formatOption<&RDBooleanFieldFormatInstance::outputType>(0x1, ConditionId::booleanOutputType, 0,
//         4)};
//
// ConditionedFormat (conditioned_format.h) adds the formulas, which set options separately for each record.
#pragma once

#include <span>

#include "fields/formats/condition_ids.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class RDFormulaFieldDefinition;
struct FormatOption;

// Combines the bits whose flags are true.
DWORD maskOf(std::initializer_list<std::pair<DWORD, bool>> bits) noexcept;
// Packs the flags as formatted pages store them: the first flag is the lowest bit.
BYTE packFlags(std::initializer_list<bool> flags) noexcept;

// A set of options. It is a member of its owner, or the owner has a unique_ptr to it. Evaluation returns it
// as a CountedPtr: either the set itself, which still belongs to its owner, or a copy from `makeCounted`,
// which is deleted with its last reference.
class RDFormatOptionsBase : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDFormatOptionsBase)

    RDFormatOptionsBase() = default;
    RDFormatOptionsBase(const RDFormatOptionsBase& other) : CZObject(other), optionMask_(other.optionMask_) {}
    RDFormatOptionsBase& operator=(const RDFormatOptionsBase& other) {
        optionMask_ = other.optionMask_;
        return *this;
    }

    void addRef() const noexcept { ++references_; }
    void release() const noexcept {
        if (--references_ == 0 && isCounted_) delete this;
    }

    bool isShared() const noexcept { return references_ > 1; }

    // Which options this set defines: the lower 16 bits are for options, the upper ones for formulas.
    DWORD optionMask() const noexcept { return optionMask_; }
    void setOptionMask(DWORD mask) noexcept { optionMask_ = mask; }

    virtual std::span<const FormatOption> options() const { return {}; }

    // Compare this set with `other` of the same class, to merge the formats of several objects. An option is
    // different if this set defines it, and `other` doesn't or has another value. It is overridden if `other`
    // defines it, and this set doesn't or has another value.
    bool isOptionDifferent(DWORD bit, const RDFormatOptionsBase& other) const;
    bool isOptionOverridden(DWORD bit, const RDFormatOptionsBase& other) const;
    virtual bool isOptionValueDifferent(DWORD bit, const RDFormatOptionsBase& other) const;
    // If the option is different, marks it as undefined and removes its formula.
    virtual bool clearOptionIfDifferent(DWORD bit, const RDFormatOptionsBase& other);

    // Set and return the formula for an option. If the set doesn't have the option, they do nothing and
    // return null.
    virtual void setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id);
    virtual RDFormulaFieldDefinition* getConditionFormula(ConditionId id) const;

    ErrorNumber loadArchive(CArchive& archive) override;

private:
    template <class Record, class... Arguments>
    friend CountedPtr<Record> makeCounted(Arguments&&... arguments);

    mutable DWORD references_ = 0;
    bool isCounted_ = false;
    DWORD optionMask_ = 0;
};

template <class Record, class... Arguments>
CountedPtr<Record> makeCounted(Arguments&&... arguments) {
    CountedPtr<Record> record(new Record(std::forward<Arguments>(arguments)...));
    static_cast<RDFormatOptionsBase&>(*record).isCounted_ = true;
    return record;
}

enum class OptionForm : BYTE {
    flag,
    number,
    unsignedNumber,
    wholePart,  // a formula may return any number, which is truncated and limited to the bounds
    text
};

struct FormatOption {
    DWORD bit = 0;                              // options that are set together share a bit
    ConditionId condition = ConditionId::none;  // the formula that may set the option
    DWORD conditionBit = 0;
    OptionForm form = OptionForm::number;
    LONG minimum = 0;  // the bounds for the formula's result
    LONG maximum = 0;

    // Text options have `text` and `setText`, all others `number` and `setNumber`.
    LONG (*number)(const RDFormatOptionsBase& record) = nullptr;
    void (*setNumber)(RDFormatOptionsBase& record, LONG number) = nullptr;
    const CString& (*text)(const RDFormatOptionsBase& record) = nullptr;
    void (*setText)(RDFormatOptionsBase& record, const CString& text) = nullptr;

    bool isDifferent(const RDFormatOptionsBase& a, const RDFormatOptionsBase& b) const;
};

// The version of all format records in a report's formatted pages.
inline constexpr WORD formatPageVersion = 0x0550;

// What all sets of options of the same class have in common.
struct FormatDescription {
    std::span<const FormatOption> options;  // formulas run in this order
    // The stored record of the options, and the record around it, which adds the references to the formulas.
    RecordKind valuesRecord;
    RecordKind record;
    std::span<const ConditionId> storedConditions;  // in the order of their references in the record
    std::size_t oldestConditions;                   // how many references to formulas the oldest files have
    RecordKind pageRecord;                          // for the formatted pages of a report
    bool takesOnlyConditions = false;               // ignores ordinary formulas to which a file refers
};

// The base of each class of options. `Self` has the options as members, and these functions:
//     static const FormatDescription& description();
//     void fields(RecordFields& record);          // the options in the order of their record
//     void archiveFields(ArchiveFields& archive)  // the same for the old archive form, after the version
//     void pageFields(RecordFields& record);      // only if the record in formatted pages differs
template <class Self>
class FormatRecord : public RDFormatOptionsBase {
public:
    // Marks all options as defined.
    FormatRecord() {
        DWORD mask = 0;
        for (const FormatOption& option : Self::description().options) mask |= option.bit;
        setOptionMask(mask);
    }

    std::span<const FormatOption> options() const override { return Self::description().options; }

    ErrorNumber save(TslvStream& stream) const override {
        return saveRecord(stream, Self::description().valuesRecord, self());
    }
    ErrorNumber load(TslvStream& stream) {
        return loadRecord(stream, Self::description().valuesRecord, self());
    }
    ErrorNumber loadArchive(CArchive& archive) override {
        ArchiveFields fields(archive, RDFormatOptionsBase::loadArchive(archive));
        self().archiveFields(fields);
        return fields.error();
    }
    ErrorNumber writePageRecord(TslvStream& stream) const {
        return saveRecord(stream, Self::description().pageRecord,
                          [this](RecordFields& record) { const_cast<Self&>(self()).pageFields(record); });
    }
    void pageFields(RecordFields& record) { self().fields(record); }

private:
    Self& self() noexcept { return static_cast<Self&>(*this); }
    const Self& self() const noexcept { return static_cast<const Self&>(*this); }
};

namespace detail {

template <class Record, class Value>
struct OptionMember {
    using RecordType = Record;
    using ValueType = Value;
};
template <class Record, class Value>
OptionMember<Record, Value> optionMember(Value Record::*);

}  // namespace detail

// Describes the option `Member`. Without bounds, its formula may return any unsigned 32-bit number.
template <auto Member>
constexpr FormatOption formatOption(DWORD bit, ConditionId condition = ConditionId::none, LONG minimum = 0,
                                    LONG maximum = 0) {
    using Described = decltype(detail::optionMember(Member));
    using Record = typename Described::RecordType;
    using Value = typename Described::ValueType;
    FormatOption option;
    option.bit = bit;
    option.condition = condition;
    // Derives the formula's bit from that of the option. `withConditionBit` sets another one.
    if (condition != ConditionId::none) option.conditionBit = bit << 16;
    option.minimum = minimum;
    option.maximum = maximum;
    if constexpr (std::is_same_v<Value, CString>) {
        option.form = OptionForm::text;
        option.text = [](const RDFormatOptionsBase& record) -> const CString& {
            return static_cast<const Record&>(record).*Member;
        };
        option.setText = [](RDFormatOptionsBase& record, const CString& text) {
            static_cast<Record&>(record).*Member = text;
        };
    } else {
        option.form = std::is_same_v<Value, bool> ? OptionForm::flag
                      : minimum == maximum        ? OptionForm::unsignedNumber
                                                  : OptionForm::number;
        option.number = [](const RDFormatOptionsBase& record) {
            return static_cast<LONG>(static_cast<const Record&>(record).*Member);
        };
        option.setNumber = [](RDFormatOptionsBase& record, LONG number) {
            static_cast<Record&>(record).*Member = static_cast<Value>(number);
        };
    }
    return option;
}

// Describes a flag whose formula returns the opposite of the stored value.
template <auto Member>
constexpr FormatOption invertedOption(DWORD bit, ConditionId condition) {
    using Record = typename decltype(detail::optionMember(Member))::RecordType;
    FormatOption option = formatOption<Member>(bit, condition);
    option.number = [](const RDFormatOptionsBase& record) -> LONG {
        return !(static_cast<const Record&>(record).*Member);
    };
    option.setNumber = [](RDFormatOptionsBase& record, LONG number) {
        static_cast<Record&>(record).*Member = number == 0;
    };
    return option;
}

constexpr FormatOption withConditionBit(FormatOption option, DWORD bit) {
    option.conditionBit = bit;
    return option;
}

}  // namespace varnock
