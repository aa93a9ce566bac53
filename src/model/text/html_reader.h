// Texts that values hold as HTML, as the content of text objects.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class LogicalFont;
class RDReportDefinition;
class RDTextContent;

// Adds the text's paragraphs to the content. Without tags, text looks as the base font does.
ErrorNumber interpretHtml(RDTextContent& target, TextView text, LogicalFont& baseFont,
                          RDReportDefinition& report);

}  // namespace varnock
