// How label and multi-column reports arrange their details on a page.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class CArchive;
class RecordFields;

enum class ColumnDirection : LONG { acrossThenDown = 0, downThenAcross = 1 };

struct DetailColumnLayout {
    CString text1;
    CString text2;
    LONG detailWidth = 0;   // in twips; 0 for the page's width
    LONG detailHeight = 0;  // of a label, in twips
    LONG horizontalGap = 0;
    LONG verticalGap = 0;
    ColumnDirection direction = ColumnDirection::downThenAcross;
    bool groupsFormatted = false;

    void fields(RecordFields& record);  // reads or writes record 108
    ErrorNumber loadArchive(CArchive& archive);
};

}  // namespace varnock
