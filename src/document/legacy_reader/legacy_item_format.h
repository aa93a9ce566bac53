// The position and format of a field or text in a line of a report of version 4 or earlier.
#pragma once

#include "document/legacy_reader/legacy_chunks.h"
#include "fields/formats/format_types.h"
#include "fields/value_types.h"

namespace varnock {
class RDFieldFormat;
class RDNumericFieldFormat;
}  // namespace varnock

namespace varnock::legacy {

class ItemFormat {
public:
    enum class TextMode : WORD { standard, oneLine, wrapped };

    // `mayLackRounding` is set for files before version 2, which leave out the rounding if it follows from
    // the decimal places.
    ItemFormat(Record record, bool mayLackRounding);

    LONG left() const { return record_.signedWord(0); }
    LONG width() const { return record_.signedWord(2); }
    bool suppressesDuplicates() const { return record_.flag(4); }
    bool isVisible() const { return record_.flag(6); }
    QVAlignment alignment() const;
    TextMode textMode() const;
    WORD maximumLines() const;
    // Whether a field with values of this type wraps its words.
    bool wrapsWords(ValueType type) const;
    void fill(RDFieldFormat& format, ValueType type) const;

private:
    void fillNumbers(RDNumericFieldFormat& format, ValueType type) const;

    // Always in the later, longer layout.
    Record record_;
    bool derivesRounding_;
};

}  // namespace varnock::legacy
