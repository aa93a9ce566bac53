// Names of areas, sections and objects: those by which hosts know them, and those in formatted output, of
// which none is given twice.
#include <algorithm>

#include "foundation/text/message_texts.h"
#include "foundation/text/number_text.h"
#include "model/report/report_definition.h"
#include "model/text/field_heading.h"

namespace varnock {

namespace {

constexpr LONG reportWord = 25213;

// Pictures, charts and lines have no text; others find them in the output by their names.
bool isAlwaysNamed(const RDReportObject& object) {
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    return object.isDrawingObject() || object.isAnalysisObject() || object.isOleObject() ||
           object.isBlobFieldObject() || (field && isBlobOrGraphicType(field->valueType()));
}

}  // namespace

CString RDReportDefinition::makeUniqueObjectName(TextView base, bool sanitize) const {
    CString name;
    if (sanitize) {
        for (const char16_t character : base.substr(0, base.find(u':'))) {
            if (isXmlNameChar(character)) name += character;
        }
    } else {
        name = base;
    }
    const auto taken = std::ranges::lower_bound(objectNames_, name);
    if (taken == objectNames_.end() || *taken != name) return name;
    // Names that begin alike stand together, and most of them have a number already.
    const auto next = std::partition_point(taken, objectNames_.end(), [&](const CString& other) {
        return other.view().starts_with(name.view());
    });
    for (auto number = static_cast<LONG>(next - taken);; ++number) {
        CString digits;
        formatLong(digits, number);
        CString candidate = name + u"_" + digits;
        if (isNameFree(candidate)) return candidate;
    }
}

bool RDReportDefinition::isNameFree(TextView name) const {
    return !std::ranges::binary_search(objectNames_, name, {}, &CString::view);
}

bool RDReportDefinition::registerObjectName(const CString& name) {
    const auto place = std::ranges::lower_bound(objectNames_, name);
    if (place != objectNames_.end() && *place == name) return false;
    objectNames_.insert(place, name);
    return true;
}

void RDReportDefinition::assignDefaultNames() {
    // One output has one way of naming.
    if (const RDReportDefinition* main = getMainReport();
        main && main->descriptiveNaming != descriptiveNaming) {
        clearNames();
        descriptiveNaming = main->descriptiveNaming;
        xmlSecondSetting = main->xmlSecondSetting;
        xmlThirdSetting = main->xmlThirdSetting;
        xmlText = main->xmlText;
    }
    if (tag_.name().empty()) {
        CString name;
        if (!descriptiveNaming || !loadMessageText(reportWord, name)) name = u"FormattedReport";
        tag_.setName(name);
    }
    for (const auto& pair : areaPairs_) {
        pair->registerTagName();
        pair->headerArea().registerTagName();
        if (!pair->footerArea().sections().empty()) pair->footerArea().registerTagName();
    }
    for (RDSection* section : sections_) {
        section->registerTagName();
        for (const auto& object : section->objects()) {
            if (object->tag().name().empty()) {
                object->assignDefaultTagName();
            } else {
                registerObjectName(object->tag().name());
            }
            if (isAlwaysNamed(*object)) object->tag().output = true;
        }
    }
}

template <class Visit>
void RDReportDefinition::forEachTag(Visit&& visit) {
    visit(tag_);
    for (const auto& pair : areaPairs_) {
        visit(pair->tag());
        visit(pair->headerArea().tag());
        if (!pair->footerArea().sections().empty()) visit(pair->footerArea().tag());
    }
    for (RDSection* section : sections_) visit(section->tag());
    forEachObject([&](RDReportObject& object) { visit(object.tag()); });
}

void RDReportDefinition::clearNames() {
    objectNames_.clear();
    forEachTag([](RDXmlTag& tag) { tag.clear(); });
}

void RDReportDefinition::registerTags() {
    forEachTag([this](RDXmlTag& tag) { tag.resolveAttributes(*this); });
}

bool RDReportDefinition::renameObject(RDReportObject& object, const CString& newName) {
    const CString oldName = object.getName();
    if (!object.setName(newName)) return false;
    if (RDFieldHeadingObject* heading = findFieldHeadingByText(*this, oldName))
        heading->setHeadingText(newName);
    return true;
}

void RDReportDefinition::registerSectionNames() {
    // Asking for a name makes one where there is none.
    for (RDSection* section : sections_) {
        section->area()->getName();
        section->getName();
        for (const auto& object : section->objects()) object->getName();
    }
}

}  // namespace varnock
