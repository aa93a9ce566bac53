// The names of areas, sections and objects in formatted output. Each is unique.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock {

class ObjectNames {
public:
    // Stored with the report.
    struct Settings {
        // Whether names say what a part shows, not only its kind.
        bool descriptive = false;
        // This member and the next two are only passed on to the module that exports XML.
        WORD second = 0;
        LONG third = 0;
        CString text;
    };
    Settings settings;

    // Appends a number to `base` if that name is taken. With `sanitize`, first cuts `base` at a colon and
    // drops characters that XML names can't have.
    CString makeUnique(TextView base, bool sanitize) const;
    bool isFree(TextView name) const;
    // Returns false if the name exists already.
    bool add(const CString& name);
    void clear() { names_.clear(); }

private:
    std::vector<CString> names_;  // sorted
};

}  // namespace varnock
