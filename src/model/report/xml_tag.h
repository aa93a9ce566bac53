// The name that a part of a report has in formatted output, with attributes of the report's author.
#pragma once

#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/text/string.h"

namespace varnock {

class RDReportDefinition;
class RDReportObject;

struct RDXmlAttribute {
    CString name;
    CString value;
    CString thirdText;
    // False when the value names the field of a field object, which `target` then is.
    bool isLiteral = true;
    WORD extraWord = 0;
    RDReportObject* target = nullptr;

    void fields(RecordFields& record);
};

class RDXmlTag : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDXmlTag)

    const CString& name() const noexcept { return name_; }
    void setName(CString name) { name_ = std::move(name); }
    const std::vector<RDXmlAttribute>& attributes() const noexcept { return attributes_; }
    // Takes the place of one with the same name.
    void addAttribute(RDXmlAttribute attribute);
    void resolveAttributes(const RDReportDefinition& report);
    void clear();

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);

    bool output = false;

private:
    CString name_;
    std::vector<RDXmlAttribute> attributes_;
};

// What may stand in the names of objects and tags.
bool isXmlNameChar(char16_t character) noexcept;

}  // namespace varnock
