// How the details of label and multi-column reports stand on a page.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class CArchive;
class RecordFields;

struct DetailColumnLayout {
    CString text1;
    CString text2;
    LONG values[5] = {0, 0, 0, 0, 1};
    bool groupsFormatted = false;

    void fields(RecordFields& record);  // record 108
    ErrorNumber loadArchive(CArchive& archive);
};

}  // namespace varnock
