// Texts that values hold as HTML, as the content of text objects.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDReportDefinition;
class RDTextContent;
struct ParagraphFormat;
struct TextStyle;

// Adds the text's paragraphs to the content. They look as the text around them, which has a font, except for
// what the markup says.
ErrorNumber interpretHtml(RDTextContent& target, TextView text, const ParagraphFormat& paragraphAround,
                          const TextStyle& styleAround, RDReportDefinition& report);

}  // namespace varnock
