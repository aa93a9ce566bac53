// The names of areas, sections and objects: those that hosts use, and the unique ones in formatted output.
#include "foundation/text/message_texts.h"
#include "model/report/report_definition.h"
#include "model/text/field_heading.h"

namespace varnock {

namespace {

constexpr LONG reportWord = 25213;

// Whether the object is always named in the output, because it has no text to be found by: pictures, charts
// and lines.
bool isAlwaysNamed(const RDReportObject& object) {
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    return object.isDrawingObject() || object.isAnalysisObject() || object.isOleObject() ||
           object.isBlobFieldObject() || (field && isBlobOrGraphicType(field->valueType()));
}

}  // namespace

void RDReportDefinition::assignDefaultNames() {
    // Takes over the main report's settings, so that a subreport names its parts in the same way.
    if (const RDReportDefinition* main = getMainReport();
        main && main->names_.settings.descriptive != names_.settings.descriptive) {
        clearNames();
        names_.settings = main->names_.settings;
    }
    if (tag_.name().empty()) {
        CString name;
        if (!names_.settings.descriptive || !loadMessageText(reportWord, name)) name = u"FormattedReport";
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
                names_.add(object->tag().name());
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
    names_.clear();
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
    // Calls `getName`, which creates missing names.
    for (RDSection* section : sections_) {
        section->area()->getName();
        section->getName();
        for (const auto& object : section->objects()) object->getName();
    }
}

}  // namespace varnock
