/*
 * Compares the cubes of a report and moves them between memory and files. The list writes a count,
 * one record per cube and an end mark, and the same `fields` methods serve loading and saving.
 * Connection texts from records are converted only after the whole list is loaded, because that
 * step needs the file's version, while cubes from archives encrypt theirs as they are read.
 */
#include "fields/report/olap_cubes.h"

#include <algorithm>

#include "fields/report/olap_connection_text.h"
#include "fields/report/olap_driver_names.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/connection_text.h"
#include "foundation/text/text_compare.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDOlapCubeInfo, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDOLAPCubeManager, CZObject)

namespace {

// These tags are part of the stored format, so changing one would break the reading of existing
// files.
constexpr RecordKind countRecord{.tag = 104, .width = LengthWidth::one};
constexpr RecordKind cubeRecord{.tag = 106};
constexpr WORD cubesEnd = 105;

// Replaces the second letter of a driver's name, in which some releases of the driver differ.
CString comparableDriver(CString name) {
    // "PQMOLAP.DLL" and "PSMOLAP.DLL" both become "PqMOLAP.DLL". The case of the new letter
    // doesn't matter, because the results are compared without case.
    if (name.length() >= 2) name.setAt(1, u'q');
    return name;
}

}  // namespace

bool RDOlapCubeInfo::matches(const OlapCubeSource& source) const {
    const auto same = [&](CString OlapCubeSource::*text) {
        return compareStringsNoCase(source_.*text, source.*text) == 0;
    };
    // The connection texts come last, since they may have to be decrypted and parsed. Cubes that
    // differ only in the password match.
    return same(&OlapCubeSource::serverType) && same(&OlapCubeSource::driverTextA) &&
           same(&OlapCubeSource::driverTextB) && same(&OlapCubeSource::cube) &&
           same(&OlapCubeSource::userName) &&
           compareStringsNoCase(comparableDriver(source_.driverName), comparableDriver(source.driverName)) ==
               0 &&
           sameOlapConnectionText(source_.connectionText, source.connectionText);
}

bool RDOlapCubeInfo::isOleDbForOlap() const {
    const auto has = [](const CString& text, TextView part) { return text.findNoCase(part) >= 0; };
    if (has(source_.serverType, u"OLE DB") || has(source_.serverType, u"OLEDB for OLAP")) return true;
    if (!has(source_.serverType, u"Harbrook Info Cube")) return false;
    const CString text = decryptConnectionText(source_.connectionText);
    // The quotes are part of the search text, so a provider written without them doesn't count.
    return (has(text, u"hb_oledb") && has(text, u"provider=\"MSOLAP\"")) || has(text, u"oxwa:odbo:");
}

bool RDOlapCubeInfo::isEssbaseServer() const {
    constexpr LONG tooLong = 20;
    // The name itself has 16 characters, so at most three more may surround it.
    return source_.serverType.find(u"Hyperion Essbase") >= 0 && source_.serverType.length() < tooLong;
}

void RDOlapCubeInfo::fields(RecordFields& record) {
    // The order of these calls is the layout of the record and must stay the same for loading and
    // saving.
    record.string(source_.serverType);
    record.string(source_.driverTextA);
    record.string(source_.driverName);
    record.string(source_.driverTextB);
    record.string(source_.cube);
    // Leaves the user name empty when saving, because whoever opens the report must enter it.
    CString userName;
    record.string(userName);
    // The password is removed from a copy, so the cube in memory keeps it after saving.
    CString connectionText =
        record.loading() ? CString() : withoutOlapPassword(source_.connectionText, source_.cube);
    record.string(connectionText);
    // Copies back only when loading. When saving, this would erase the user name and the password
    // in memory.
    if (record.loading()) {
        source_.userName = userName;
        source_.connectionText = connectionText;
    }
    record.whileBytesRemain();
    // An empty description isn't written, so a record may end after the connection text.
    if (record.loading() || !description_.empty()) record.string(description_);
}

void RDOlapCubeInfo::upgradeConnectionText(WORD fileVersion) {
    // The cube's name is needed for files before version 10: a text without "#" gets "#Sales"
    // appended if the cube is "Sales".
    source_.connectionText = upgradeOlapConnectionText(source_.connectionText, source_.cube, fileVersion);
}

ErrorNumber RDOlapCubeInfo::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.skipObject();  // a reference to the list that contains the cube
    for (CString* text : {&source_.serverType, &source_.driverTextA, &source_.driverName,
                          &source_.driverTextB, &source_.cube, &source_.userName, &source_.connectionText}) {
        fields.optionalString(*text);
    }
    // Source and target may be the same string, because the function works on a copy.
    // "PSMTARVS.DLL" becomes "PQMOLAP.DLL", and names that it doesn't know stay unchanged.
    mapLegacyOlapDriverName(source_.driverName, source_.driverName);
    source_.connectionText = encryptConnectionText(source_.connectionText);
    return fields.error();
}

WORD RDOLAPCubeManager::getIndex(const RDOlapCubeInfo* cube) const {
    // A null cube matches no entry and so gives the number of cubes, for which `getCube` returns
    // null again.
    const auto found = std::ranges::find_if(
        cubes_, [cube](const OlapCubePtr& one) { return cube && one->isSameCube(*cube); });
    return static_cast<WORD>(found - cubes_.begin());
}

RDOlapCubeInfo* RDOLAPCubeManager::getCube(WORD index) const {
    return index < cubes_.size() ? cubes_[index].get() : nullptr;
}

void RDOLAPCubeManager::purgeUnused() {
    // A count of 1 is the list's own reference. Removal shifts the later cubes, so indexes must be
    // taken with `getIndex` afterwards.
    std::erase_if(cubes_, [](const OlapCubePtr& cube) { return cube->useCount() == 1; });
}

void RDOLAPCubeManager::fields(RecordFields& record) {
    auto count = static_cast<WORD>(cubes_.size());
    // The count is stored in 16 bits: 65,536 cubes would become 0, so this fails before anything
    // is written.
    if (count != cubes_.size()) return record.fail(errors::notSupported);
    record.record(countRecord, [&](RecordFields& inner) { inner.int16(count); });
    record.elements(cubes_, count, cubeRecord);
    record.mark(cubesEnd);
}

ErrorNumber RDOLAPCubeManager::save(TslvStream& stream) const {
    return saveFields(stream, *this);
}

ErrorNumber RDOLAPCubeManager::load(TslvStream& stream, WORD fileVersion) {
    if (ErrorNumber error = loadFields(stream, *this)) return error;
    // Runs only after a successful load, and once per load.
    for (const OlapCubePtr& cube : cubes_) cube->upgradeConnectionText(fileVersion);
    return errors::none;
}

ErrorNumber RDOLAPCubeManager::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.skipObject();  // a reference to the report
    fields.objects(cubes_);
    // `getIndex` and `purgeUnused` dereference the entries without a check, so nulls must not stay
    // in the list.
    std::erase(cubes_, nullptr);
    return fields.error();
}

}  // namespace varnock
