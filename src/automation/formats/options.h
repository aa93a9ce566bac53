// A member that reads and sets one option of a format. Setting the current value does nothing, unless a
// formula decides the option: then the value replaces the formula.
//
//     static constexpr Option KeepTogether{objectFormat, Plain{&Format::keepTogether},
//                                          Id::keepObjectTogether};
//
// The first argument, a `Kind`, finds the record that stores the option. It has these members:
//     using Owner = ...;                          // the class of the formatted objects
//     void admit(Owner&) const;                   // called first; may refuse the change
//     const Record& read(Owner&) const;
//     void change(Owner&, Change&& apply) const;  // calls apply(Record&) and announces the change
//     void confirm(Owner&) const;                 // optional; called if the value is the current one
#pragma once

#include "automation/frame/arguments.h"
#include "fields/formats/condition_ids.h"
#include "fields/formats/format_options.h"

namespace varnock {

inline constexpr COLORREF noColour = 0xFFFFFFFF;
// Convert a host's colour to red, green and blue. The second function accepts `noColour`, too.
COLORREF rgbOf(COLORREF hostsColour);
inline COLORREF rgbOrNoneOf(COLORREF hostsColour) {
    return hostsColour == noColour ? noColour : rgbOf(hostsColour);
}

// --- How the record stores the value.

// Stores the value as hosts give it. For an enumeration, accepts only its members.
template <class Record, class Value>
struct Plain {
    const Value& stored(const Record& record) const { return record.*member; }
    void store(Record& record, const Value& value) const { record.*member = value; }
    const Value& shown(const Record& record) const { return record.*member; }
    template <class Given>
    Value accepted(Given given) const {
        if constexpr (std::is_enum_v<Given>) requireMember(given, failure);
        return static_cast<Value>(given);
    }

    Value Record::*member;
    Outcome failure = E_INVALIDARG;
};

template <class Record>
struct Negated : Plain<Record, bool> {
    constexpr Negated(bool Record::*flag) : Plain<Record, bool>{flag} {}
    bool shown(const Record& record) const { return !this->stored(record); }
    bool accepted(bool given) const { return !given; }
};

template <class Record, class Value>
struct Colour : Plain<Record, Value> {
    constexpr Colour(Value Record::*colour) : Plain<Record, Value>{colour} {}
    Value accepted(COLORREF given) const { return static_cast<Value>(rgbOrNoneOf(given)); }
};

template <class Record, class Value>
struct Bounded : Plain<Record, Value> {
    constexpr Bounded(Value Record::*number, LONG least, LONG most, Outcome outside = E_INVALIDARG)
        : Plain<Record, Value>{number, outside}, least(least), most(most) {}
    Value accepted(LONG given) const {
        requireBetween(given, least, most, this->failure);
        return static_cast<Value>(given);
    }

    LONG least;
    LONG most;
};

// Reads and changes the value through a getter and a setter of the record.
template <class Record, class Value>
struct Accessed {
    Value stored(const Record& record) const { return (record.*get)(); }
    void store(Record& record, Value value) const { (record.*set)(value); }
    Value shown(const Record& record) const { return stored(record); }
    Value accepted(LONG given) const {
        requireBetween(given, least, most);
        return static_cast<Value>(given);
    }

    Value (Record::*get)() const noexcept;
    void (Record::*set)(Value);
    LONG least;
    LONG most;
};

template <class Kind, class Form>
struct Option {
    decltype(auto) operator()(typename Kind::Owner& owner) const { return form.shown(kind.read(owner)); }

    template <class Given>
    void operator()(typename Kind::Owner& owner, Given given) const {
        const auto value = form.accepted(given);
        kind.admit(owner);
        const auto& now = kind.read(owner);
        if (form.stored(now) == value && !now.getConditionFormula(condition)) {
            if constexpr (requires { kind.confirm(owner); }) kind.confirm(owner);
            return;
        }
        kind.change(owner, [&](auto& record) {
            form.store(record, value);
            if (condition != ConditionId::none) record.setConditionFormula(nullptr, condition);
        });
    }

    Kind kind;
    Form form;
    ConditionId condition = ConditionId::none;
};

}  // namespace varnock
