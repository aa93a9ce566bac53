#include "model/report/xml_tag.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "platform/text/characters.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDXmlTag, CZObject)

namespace {

constexpr WORD tagRecord = 337;
constexpr WORD endOfAttributes = 338;
constexpr RecordKind attributeRecord{.tag = 339, .width = LengthWidth::one};

}  // namespace

void RDXmlAttribute::fields(RecordFields& record) {
    record.string(name);
    record.packed15(isLiteral);
    record.string(value);
    record.string(thirdText);
    record.whileBytesRemain();
    record.packed15(extraWord);
}

bool RDXmlTag::registerName(ObjectNames& names, TextView defaultName,
                            const std::function<CString()>& describe) {
    const bool isNew = name_.empty();
    if (isNew) name_ = names.settings.descriptive ? names.makeUnique(describe(), true) : CString(defaultName);
    names.add(name_);
    return isNew;
}

void RDXmlTag::addAttribute(RDXmlAttribute attribute) {
    std::erase_if(attributes_, [&](const RDXmlAttribute& known) { return known.name == attribute.name; });
    attributes_.push_back(std::move(attribute));
}

LONG RDXmlTag::findAttribute(const CString& name) const {
    const auto found = std::ranges::find(attributes_, name, &RDXmlAttribute::name);
    return found == attributes_.end() ? -1 : static_cast<LONG>(found - attributes_.begin());
}

void RDXmlTag::resolveAttributes(const RDReportDefinition& report) {
    if (std::ranges::all_of(attributes_, &RDXmlAttribute::isLiteral)) return;
    // The first object that shows each field. Attributes get the field's value from this object.
    std::unordered_map<CString, RDReportObject*> fieldObjects;
    report.forEachObject([&fieldObjects](RDReportObject& object) {
        const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
        if (field) fieldObjects.emplace(field->getName(), &object);
    });
    for (RDXmlAttribute& attribute : attributes_) {
        if (attribute.isLiteral) continue;
        const auto found = fieldObjects.find(attribute.value);
        attribute.target = found != fieldObjects.end() ? found->second : nullptr;
        attribute.isLiteral = !attribute.target;
    }
}

void RDXmlTag::clear() {
    name_.clear();
    hasStoredName_ = false;
    attributes_.clear();
    output = false;
}

ErrorNumber RDXmlTag::save(TslvStream& stream) const {
    if (name_.empty() || !hasStoredName_) return saveMark(stream, tagRecord);
    return saveFields(stream, [this](RecordFields& record) {
        record.record({.tag = tagRecord}, [this](RecordFields& inner) {
            WORD count = static_cast<WORD>(attributes_.size());
            if (count != attributes_.size()) inner.fail(errors::notSupported);
            const_cast<RDXmlTag*>(this)->fields(inner, count);
        });
        for (const RDXmlAttribute& attribute : attributes_) {
            record.record(attributeRecord, const_cast<RDXmlAttribute&>(attribute));
        }
        record.mark(endOfAttributes);
    });
}

ErrorNumber RDXmlTag::load(TslvStream& stream) {
    clear();
    return loadFields(stream, [this](RecordFields& record) {
        WORD count = 0;
        bool hasBody = false;
        record.record({.tag = tagRecord}, [&](RecordFields& inner) {
            hasBody = inner.stream().remainingInRecord() > 0;
            if (hasBody) fields(inner, count);
        });
        if (!hasBody || record.error()) return;
        hasStoredName_ = !name_.empty();
        record.elements(attributes_, count, attributeRecord);
        record.mark(endOfAttributes);
        keepLastOfEachName();
    });
}

void RDXmlTag::fields(RecordFields& record, WORD& count) {
    record.string(name_);
    WORD unused = 0;
    record.packed15(unused);
    record.int16(output);
    record.int16(count);
}

void RDXmlTag::keepLastOfEachName() {
    std::unordered_set<CString> names;
    std::vector<RDXmlAttribute> kept;
    for (auto attribute = attributes_.rbegin(); attribute != attributes_.rend(); ++attribute) {
        if (names.insert(attribute->name).second) kept.push_back(std::move(*attribute));
    }
    std::ranges::reverse(kept);
    attributes_ = std::move(kept);
}

bool isXmlNameChar(char16_t character) noexcept {
    return isAlphaOrDigitChar(character) || character == u'_' || character == u'-' || character == u':' ||
           character == u'.';
}

}  // namespace varnock
