/*
 * Builds the names of sections from the table of section kinds and numbered messages. The public
 * variants of the name all go through `describe`, which finds the kind for the section's code,
 * adds letters if the area has several sections and, for groups, the group's number and
 * description. The tag name registered with the report comes from the same path, through
 * `getDescribedName`.
 */
#include "foundation/text/message_texts.h"
#include "model/areas/section_kinds.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// a to z, then aa, ab, ...
CString sectionLetters(WORD index) {
    constexpr int count = 26;
    CString text;
    const auto prepend = [&text](int letter) {
        const auto character = static_cast<char16_t>(u'a' + letter);
        text.insert(0, TextView(&character, 1));
    };
    int rest = index;
    do {
        prepend(rest % count);
        rest /= count;
    } while (rest > count);
    // The leading letter counts from 1, hence the minus 1: index 27 gives "b" with 1 left over,
    // which becomes "a", so "ab".
    if (rest != 0) prepend(rest - 1);
    return text;
}

}  // namespace

CString RDSection::getNamePrefix() const {
    const SectionKind* kind = findSectionKind(code_);
    return kind ? kind->namePrefix : u"Section";
}

bool RDSection::getCoclassId(CLSID& out) const {
    out = host_id::sectionClass;
    return true;
}

// `message` selects the long or short name in the table. Returns an empty name if the code belongs
// to no area or the section is in none. `suffix` replaces the letters, but is ignored too if the
// section is the area's only one.
CString RDSection::describe(LONG SectionKind::*message, const CString* suffix,
                            std::optional<RDGroupAreaPair::GroupDescription> form) const {
    const SectionKind* kind = findSectionKind(code_);
    CString name;
    if (!kind || !area_) return name;
    CString letters;
    if (area_->sections().size() != 1) letters = suffix ? *suffix : sectionLetters(code_.sectionIndex);
    if (code_.kind != AreaPairKind::group) {
        loadFormattedMessage(name, kind->*message, letters);
        return name;
    }
    // Group numbers start at 0 in the code and at 1 in names.
    loadFormattedMessage(name, kind->*message, code_.groupNumber + 1, letters);
    // The cast relies on the kind being `group`, as checked above.
    if (form) static_cast<const RDGroupAreaPair*>(getAreaPair())->describeGroup(name, *form);
    return name;
}

CString RDSection::getDescribedName(const CString* suffix) const {
    return describe(&SectionKind::longName, suffix, RDGroupAreaPair::GroupDescription::byQualifiedField);
}

CString RDSection::getLongName(const CString* suffix) const {
    return describe(&SectionKind::longName, suffix, RDGroupAreaPair::GroupDescription::byField);
}

CString RDSection::getPlainLongName() const {
    return describe(&SectionKind::longName, nullptr, RDGroupAreaPair::GroupDescription::plain);
}

CString RDSection::getShortName() const {
    // The empty form leaves out the group's description.
    return describe(&SectionKind::shortName, nullptr, {});
}

void RDSection::registerTagName() {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    const bool isNew =
        tag_.registerName(report->names(), u"FormattedSection", [this] { return getDescribedName(); });
    // Changes `output` only on a new registration, so a later call keeps what was set since.
    if (isNew && (code_.kind == AreaPairKind::page || area_->tagsSectionsAndObjects())) tag_.output = true;
}

}  // namespace varnock
