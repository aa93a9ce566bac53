#include "format/objects/format_arguments.h"

#include "fields/values/value_formatter.h"
#include "foundation/printing/printer.h"
#include "model/report/report_definition.h"

namespace varnock {

FormatEnvironment::FormatEnvironment(RDReportDefinition& report)
    : report_(report), measuringContext_(nullptr), fonts_(report.getFontCache()) {
    if (Printer* printer = report.page().printer(); printer && printer->hasDC()) {
        measuringContext_ = &printer->getDrawContext();
    }
}

FormatEnvironment::~FormatEnvironment() = default;

ValueFormatter& FormatEnvironment::valueFormatter() {
    if (!formatter_) formatter_ = std::make_unique<ValueFormatter>();
    return *formatter_;
}

std::unique_ptr<ValueFormatter> FormatEnvironment::takeValueFormatter() {
    return std::move(formatter_);
}

}  // namespace varnock
