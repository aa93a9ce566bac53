// The number of lines that a text takes in a cell that wraps it.
#pragma once

#include <vector>

#include "export/protocol/object_records.h"
#include "platform/drawing/device_context.h"

namespace varnock::kit {

class CellLines {
public:
    // `room` is in twips.
    std::int64_t count(TextView text, const ExportFontRecord* font, LONG room);

private:
    void useFont(const ExportFontRecord* font);
    std::int64_t countParagraph(TextView text, LONG room);

    DeviceContextPtr screen_;
    LOGFONTW font_;
    std::vector<LONG> ends_;
};

}  // namespace varnock::kit
