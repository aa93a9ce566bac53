// Converts HTML in field values to the content of text objects.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDReportDefinition;
class RDTextContent;
struct ParagraphFormat;
struct TextStyle;

// Adds the paragraphs of an HTML text to `target`. Whatever the markup doesn't say is taken from
// `paragraphAround` and `styleAround`, which must have a font.
ErrorNumber interpretHtml(RDTextContent& target, TextView text, const ParagraphFormat& paragraphAround,
                          const TextStyle& styleAround, RDReportDefinition& report);

}  // namespace varnock
