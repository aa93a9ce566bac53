#include "model/objects/field_names.h"

#include "fields/definitions/field_definition.h"
#include "platform/settings/registry.h"
#include "platform/text/characters.h"

namespace varnock {

bool useBase80Naming() {
    static const bool isSet =
        registry::number(registry::productKey, u"Use80BaseNamingConvention").value_or(0) != 0;
    return isSet;
}

CString getFieldNamePrefix(const RDFieldDefinition* field) {
    CString name;
    if (field && !useBase80Naming()) {
        for (const char16_t character : field->getName()) {
            if (name.empty() ? isAlphaChar(character) : isAlphaOrDigitChar(character)) name += character;
        }
    }
    return name.empty() ? CString(u"Field") : name;
}

}  // namespace varnock
