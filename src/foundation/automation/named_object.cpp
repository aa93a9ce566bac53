#include "foundation/automation/named_object.h"

#include "foundation/text/message_texts.h"
#include "platform/text/characters.h"
#include "platform/text/collation.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZNamedObjectWithProxy, CZObjectWithProxy)

namespace {

CString numberedName(TextView prefix, DWORD number) {
    char16_t digits[10];
    char16_t* first = std::end(digits);
    do *--first = static_cast<char16_t>(u'0' + number % 10);
    while (number /= 10);
    return CString(prefix) + TextView(first, static_cast<std::size_t>(std::end(digits) - first));
}

}  // namespace

CZNamedObjectWithProxy::~CZNamedObjectWithProxy() {
    detachName();
}

CString CZNamedObjectWithProxy::getName() {
    if (!name_.empty()) return name_;
    OwnerDocument* const document = getDocument();
    const CString prefix = getNamePrefix();
    if (!document || prefix.empty()) return name_;
    const WORD kind = getNameKind();
    DWORD number = 0;
    CString candidate;
    do {
        number = kind ? document->nextNameIndex(kind) : number + 1;
        candidate = numberedName(prefix, number);
    } while (document->findNamedObject(candidate));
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
    detachName();
    name_ = name;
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
    // Nobody can contest the name of an object that belongs to no document yet.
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
    return CZObjectWithProxy::loadArchive(archive);
}

}  // namespace varnock
