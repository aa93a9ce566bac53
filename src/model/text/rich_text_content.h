// Texts that values hold as RTF, as the content of text objects.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDReportDefinition;
class RDTextContent;
class RichTextFields;

// The text's paragraphs take the place of the content's. A placeholder that isn't among the fields is
// notSupported.
ErrorNumber interpretRichText(RDTextContent& target, TextView text, RDReportDefinition& report,
                              const RichTextFields* fields = nullptr);

}  // namespace varnock
