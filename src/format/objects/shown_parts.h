// How page data describes a value that isn't a text.
#pragma once

#include <optional>

#include "fields/values/value_formatter.h"

namespace varnock {

struct ShownParts {
    const FormattedParts* symbols = nullptr;  // none for texts
    TextView text;

    // The buffers that `symbols` and `text` may point into.
    FormattedParts hiddenSymbols;
    std::optional<ValueFormatter> formatter;
};

}  // namespace varnock
