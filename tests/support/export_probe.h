// Controls the export module "export_probe" and records its calls. The module is both a format and a
// destination. As a destination, it takes texts with one byte per character, as older modules do.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "export/protocol/export_entries.h"

struct ExportProbe {
    std::uint16_t kind = exportKindRecords;
    // The module's call with this name returns `failure`.
    std::string failingCall;
    ExportStatus failure = exportMessage;
    bool namesTheFile = false;
    std::function<bool(std::uint32_t page)> needsPage;
    std::function<void(const ExportReportRecord&, const ExportCallbacks&)> onRecord;

    std::vector<std::string> calls;
    std::string fileName;  // from the options that the destination got
    std::string deliveredPath;
    std::string delivered;
};

extern "C" EXPORT_ENTRY ExportProbe* exportProbe();
