// The name that a part of a report has in formatted output, with attributes of the report's author.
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
    // False when the value names the field of a field object, which `target` then is.
    bool isLiteral = true;
    WORD extraWord = 0;
    ObservedPtr<RDReportObject> target{};

    void fields(RecordFields& record);
};

class RDXmlTag : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDXmlTag)

    const CString& name() const noexcept { return name_; }
    // Names that the system makes aren't stored; a name from the file is stored again.
    void setName(CString name) { name_ = std::move(name); }
    const std::vector<RDXmlAttribute>& attributes() const noexcept { return attributes_; }
    // Enters the tag's name among those of the report. Without one it takes the usual one or, where the
    // report wants them, one that describes the part: true then.
    bool registerName(ObjectNames& names, TextView usualName, const std::function<CString()>& describe);
    // Takes the place of one with the same name.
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

// What may stand in the names of objects and tags.
bool isXmlNameChar(char16_t character) noexcept;

}  // namespace varnock
