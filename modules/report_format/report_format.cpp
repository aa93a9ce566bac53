// Export as a report file with data. The system saves the report; this module only describes the file.
#include "kit/format_entries.h"

namespace varnock::kit {

namespace {

constexpr ExportFormat report = formatEntry(u"Varnock Report", 0, exportKindReportFile);
constexpr const ExportFormat* formats[] = {&report};

}  // namespace

const FormatModule formatModule{
    0x0806, formats, [](const ExportReportRecord&, std::uint32_t, const void*) {
        return std::make_unique<FormatJob>(FormatJob::File{report.name, u"application/octet-stream", u"zpt"});
    }};

}  // namespace varnock::kit
