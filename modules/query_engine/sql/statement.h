// A piece of SQL with the values of its "?" marks.
#pragma once

#include "database/engine/engine_value.h"

namespace varnock::engine {

struct Sql {
    Sql() = default;
    Sql(TextView words) : text(words) {}
    Sql(const char16_t* words) : text(words) {}
    Sql(const CString& words) : text(words.view()) {}

    bool empty() const noexcept { return text.empty(); }
    Sql& operator+=(const Sql& more) {
        text += more.text;
        values.insert(values.end(), more.values.begin(), more.values.end());
        isOfAuthor |= more.isOfAuthor;
        return *this;
    }
    // Appends the item as the next of a list.
    void add(const Sql& item, TextView separator = u", ") {
        if (!empty()) text += separator;
        *this += item;
    }

    std::u16string text;
    std::vector<QEValue> values;
    // Whether a report's author chose what it does, which may be more than to read: by a text of his own, or
    // by a procedure.
    bool isOfAuthor = false;
};

inline Sql operator+(Sql first, const Sql& second) {
    first += second;
    return first;
}

}  // namespace varnock::engine
