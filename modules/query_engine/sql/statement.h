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
    // Whether the SQL may do more than read, because it has a text or calls a procedure that a report's
    // author has chosen.
    bool isOfAuthor = false;
};

inline Sql operator+(Sql first, const Sql& second) {
    first += second;
    return first;
}

}  // namespace varnock::engine
