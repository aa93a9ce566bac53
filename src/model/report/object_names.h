// The names that areas, sections and objects have in formatted output, of which none is given twice.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock {

class ObjectNames {
public:
    // Stored with the report.
    struct Settings {
        // Names say what a part shows, not only its kind.
        bool descriptive = false;
        // Kept for the module that exports XML.
        WORD second = 0;
        LONG third = 0;
        CString text;
    };
    Settings settings;

    // `sanitize`: with those characters only that names in XML may have.
    CString makeUnique(TextView base, bool sanitize) const;
    bool isFree(TextView name) const;
    // False when it was there.
    bool add(const CString& name);
    void clear() { names_.clear(); }

private:
    std::vector<CString> names_;  // sorted
};

}  // namespace varnock
