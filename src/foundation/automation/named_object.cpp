#include "foundation/automation/named_object.h"

#include <algorithm>
#include <cassert>

#include "foundation/archives/side_archives.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "platform/locale/compare_strings.h"
#include "platform/text/characters.h"
#include "platform/text/numbered_name.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZNamedObjectWithProxy, CZObjectWithProxy)

CZNamedObjectWithProxy::~CZNamedObjectWithProxy() {
    detachName();
}

CString CZNamedObjectWithProxy::getName() {
    if (!name_.empty()) return name_;
    OwnerDocument* const document = getDocument();
    const CString prefix = getNamePrefix();
    if (!document || prefix.empty()) return name_;
    const WORD kind = getNameKind();
    DWORD number = kind ? document->nextNameIndex(kind) : document->firstFreeNumber(prefix);
    CString candidate = numberedName(prefix, number);
    while (document->findNamedObject(candidate)) {
        number = kind ? document->nextNameIndex(kind) : number + 1;
        candidate = numberedName(prefix, number);
    }
    name_ = candidate;
    attachOwner(document);
    return name_;
}

bool CZNamedObjectWithProxy::hasName(TextView name) const {
    return compareStringLocale(ignoreCase, name_, name) == stringsAreEqual;
}

bool CZNamedObjectWithProxy::setName(TextView name) {
    if (hasName(name)) return true;
    if (!isValidName(name) || !isNameFree(name)) return false;
    CString taken = name;
    detachName();
    name_ = std::move(taken);
    return attachOwner(nullptr);
}

bool CZNamedObjectWithProxy::isValidName(TextView name) {
    return !name.empty() && isAlphaChar(name.front()) &&
           std::all_of(name.begin(), name.end(),
                       [](char16_t c) { return isAlphaOrDigitChar(c) || c == u'_'; });
}

bool CZNamedObjectWithProxy::isNameFree(TextView name) const {
    const OwnerDocument* const document = getDocument();
    const CZNamedObjectWithProxy* const bearer = document ? document->findNamedObject(name) : nullptr;
    return !bearer || bearer == this;
}

bool CZNamedObjectWithProxy::attachOwner(OwnerDocument* document) {
    if (!document) document = getDocument();
    // Succeeds without a document, because names only need to differ within a document.
    if (!document) return true;
    if (!document->registerName(*this)) return false;
    owner_ = document;
    return true;
}

bool CZNamedObjectWithProxy::detachName() {
    if (owner_ && !name_.empty()) owner_->unregisterName(*this);
    owner_ = nullptr;
    return true;
}

bool CZNamedObjectWithProxy::clearName() {
    if (!name_.empty()) {
        detachName();
        name_.clear();
    }
    return true;
}

bool CZNamedObjectWithProxy::getCoclassId(CLSID&) const {
    return false;
}

void CZNamedObjectWithProxy::writeName(CArchive& archive) const {
    archive.writeString(name_);
}

void CZNamedObjectWithProxy::readName(CArchive& archive) {
    setName(archive.readString());
}

ErrorNumber CZNamedObjectWithProxy::loadArchive(CArchive& archive) {
    if (const ErrorNumber error = CZObjectWithProxy::loadArchive(archive)) return error;
    CArchive* const side = sideArchive(archive, objectNamesArchive);
    if (!archive.isLoading()) {
        if (!side) return errors::memoryFull;
        return guarded([&] {
            side->writeString(name_);
            side->writeValue(index_);
        });
    }
    // Files of the oldest versions have no names.
    if (!side) return errors::none;
    return guarded([&] {
        CString name = side->readString();
        index_ = side->readValue<LONG>();
        clearName();
        name_ = std::move(name);
        if (!name_.empty()) attachOwner(ownerDocument(archive));
    });
}

void CZNamedObjectWithProxy::nameFields(RecordFields& record) {
    assert(!record.loading() || getDocument());
    if (record.loading()) clearName();
    record.string(name_);
    record.int32(index_);
    if (record.loading() && !name_.empty()) attachOwner(nullptr);
}

}  // namespace varnock
