// The root of all records of options: those of field formats, report objects, borders and sections.
//
// A record's class holds its options as plain members; the formatter reads them there. A table describes them
// once, for everything that treats all options alike: the bit in the option mask, the formula that may decide
// the option, and what that formula may answer.
//
//     constexpr FormatOption options[] = {
//         formatOption<&RDBooleanFieldFormatInstance::outputType>(0x1, ConditionId::booleanOutputType, 0,
//         4)};
//
// What a formula can decide record by record is added by ConditionedFormat (conditioned_format.h).
#pragma once

#include <span>

#include "fields/formats/condition_ids.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class RDFormulaFieldDefinition;
struct FormatOption;

// The bits of what is true.
DWORD maskOf(std::initializer_list<std::pair<DWORD, bool>> bits) noexcept;
// As pages store a row of flags: the first has the lowest bit.
BYTE packFlags(std::initializer_list<bool> flags) noexcept;

// Records belong to whoever has them as members or by unique_ptr. What evaluation answers is shared by
// CountedPtr: the record itself, which its owner keeps, or one from `makeCounted`, which goes with its last
// user.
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

    // Which options the record defines: the lower 16 bits stand for options, the upper ones for formulas.
    DWORD optionMask() const noexcept { return optionMask_; }
    void setOptionMask(DWORD mask) noexcept { optionMask_ = mask; }

    virtual std::span<const FormatOption> options() const { return {}; }

    // For merging the records of several objects, one bit of the mask at a time. The other record is of the
    // same class. Different is what this record defines and the other doesn't, or says differently.
    bool isOptionDifferent(DWORD bit, const RDFormatOptionsBase& other) const;
    bool isOptionOverridden(DWORD bit, const RDFormatOptionsBase& other) const;
    virtual bool isOptionValueDifferent(DWORD bit, const RDFormatOptionsBase& other) const;
    // The record then no longer defines the option, and loses its formula.
    virtual bool clearOptionIfDifferent(DWORD bit, const RDFormatOptionsBase& other);

    // Records ignore formulas for what isn't theirs, and have none for it.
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
    wholePart,  // formulas may answer any number: it loses its fraction and stays within the bounds
    text
};

struct FormatOption {
    DWORD bit = 0;                              // options that are set together share it
    ConditionId condition = ConditionId::none;  // of the formula that may decide the option
    DWORD conditionBit = 0;
    OptionForm form = OptionForm::number;
    LONG minimum = 0;  // what the formula may answer
    LONG maximum = 0;

    // For texts, `text` and `setText`; for all other options, `number` and `setNumber`.
    LONG (*number)(const RDFormatOptionsBase& record) = nullptr;
    void (*setNumber)(RDFormatOptionsBase& record, LONG number) = nullptr;
    const CString& (*text)(const RDFormatOptionsBase& record) = nullptr;
    void (*setText)(RDFormatOptionsBase& record, const CString& text) = nullptr;

    bool isDifferent(const RDFormatOptionsBase& a, const RDFormatOptionsBase& b) const;
};

// Records in the formatted pages of a report.
inline constexpr WORD formatPageVersion = 0x0550;

// What is the same for all records of a class.
struct FormatDescription {
    std::span<const FormatOption> options;  // formulas run in this order
    // The record of the options, and the one around it that adds the references to the formulas.
    RecordKind valuesRecord;
    RecordKind record;
    std::span<const ConditionId> storedConditions;  // in the order of that record
    std::size_t oldestConditions;                   // so many references are in every file
    RecordKind pageRecord;                          // in the formatted pages of a report
    bool takesOnlyConditions = false;               // ignores formulas of other kinds in files
};

// The class of a record: its members, and besides
//     static const FormatDescription& description();
//     void fields(RecordFields& record);          // the options in the order of their record
//     void archiveFields(ArchiveFields& archive)  // and in that of the old archive form, after the version
//     void pageFields(RecordFields& record);      // only where the page record differs
template <class Self>
class FormatRecord : public RDFormatOptionsBase {
public:
    // A new record defines all its options.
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

// Without bounds, a formula may answer any unsigned 32-bit number.
template <auto Member>
constexpr FormatOption formatOption(DWORD bit, ConditionId condition = ConditionId::none, LONG minimum = 0,
                                    LONG maximum = 0) {
    using Described = decltype(detail::optionMember(Member));
    using Record = typename Described::RecordType;
    using Value = typename Described::ValueType;
    FormatOption option;
    option.bit = bit;
    option.condition = condition;
    // Most formulas have the bit of their option, 16 places up.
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

// For a flag whose formula says the opposite of what is stored.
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
