// The name of a report's part in formatted output, with attributes that the report's author has set.
#pragma once

#include <functional>
#include <vector>

#include "foundation/objects/observed_ptr.h"
#include "platform/text/string.h"

namespace varnock {

class ObjectNames;
class RDReportDefinition;
class RDReportObject;
class RecordFields;

struct RDXmlAttribute {
    CString name;
    CString value;
    CString thirdText;
    // False if `value` is the name of a field; `target` is then the object that shows the field.
    bool isLiteral = true;
    WORD extraWord = 0;
    ObservedPtr<RDReportObject> target{};

    void fields(RecordFields& record);
};

class RDXmlTag : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDXmlTag)

    const CString& name() const noexcept { return name_; }
    // Generated names aren't saved, only a name that was already in the file.
    void setName(CString name) { name_ = std::move(name); }
    const std::vector<RDXmlAttribute>& attributes() const noexcept { return attributes_; }
    // Registers the tag's name in the report. Returns true if the tag had no name: it then gets one from
    // `describe` if the report wants descriptive names, otherwise `defaultName`.
    bool registerName(ObjectNames& names, TextView defaultName, const std::function<CString()>& describe);
    // Replaces an attribute with the same name.
    void addAttribute(RDXmlAttribute attribute);
    // -1 when there is none.
    LONG findAttribute(const CString& name) const;
    void resolveAttributes(const RDReportDefinition& report);
    void clear();

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);

    bool output = false;

private:
    void fields(RecordFields& record, WORD& count);
    void keepLastOfEachName();

    CString name_;
    bool hasStoredName_ = false;
    std::vector<RDXmlAttribute> attributes_;
};

// Whether the character may be part of an object's or tag's name.
bool isXmlNameChar(char16_t character) noexcept;

}  // namespace varnock
