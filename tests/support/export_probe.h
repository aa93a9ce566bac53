// What a test tells the module "export_probe", which is a format and a narrow destination at once, and what
// it learns from it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "export/protocol/export_entries.h"

struct ExportProbe {
    std::uint16_t kind = exportKindRecords;
    // The call of that name gives this answer.
    std::string failingCall;
    ExportStatus failure = exportMessage;
    bool namesTheFile = false;
    std::function<bool(std::uint32_t page)> needsPage;
    std::function<void(const ExportReportRecord&, const ExportCallbacks&)> onRecord;

    std::vector<std::string> calls;
    std::string fileName;  // from the destination's options
    std::string deliveredPath;
    std::string delivered;
};

extern "C" EXPORT_ENTRY ExportProbe* exportProbe();
