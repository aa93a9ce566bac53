// Converts RTF in field values to the content of text objects.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDReportDefinition;
class RDTextContent;
class RichTextFields;

// Replaces the content by the paragraphs of an RTF text. Fails with notSupported for a placeholder that isn't
// among the fields.
ErrorNumber interpretRichText(RDTextContent& target, TextView text, RDReportDefinition& report,
                              const RichTextFields* fields = nullptr);

}  // namespace varnock
