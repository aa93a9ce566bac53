#include "model/objects/field_names.h"

#include "fields/definitions/field_definition.h"
#include "model/objects/report_object.h"
#include "platform/text/characters.h"

namespace varnock {

CString getFieldNamePrefix(const RDFieldDefinition* field) {
    CString name;
    if (field && !RDReportObject::useBase80Naming()) {
        for (const char16_t character : field->getName()) {
            if (name.empty() ? isAlphaChar(character) : isAlphaOrDigitChar(character)) name += character;
        }
    }
    return name.empty() ? CString(u"Field") : name;
}

}  // namespace varnock
