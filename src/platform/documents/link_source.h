// The source of a linked object, as stored in the object's storage. The source itself isn't opened.
// Specified in [MS-OLEDS] as OLEStream.
#pragma once

#include <array>
#include <vector>

#include "platform/storage/storage.h"

namespace varnock {

enum class LinkUpdate : DWORD { always = 1, onCall = 3 };

// The name of a link's source: a file, a web address, a part of a file, or a composite of several names, such
// as a file and a part of it.
struct Moniker {
    enum class Kind { none, file, url, composite, item, other };

    Kind kind = Kind::none;
    CString displayName;
    std::vector<Moniker> parts;  // the parts of a composite, in order
};

struct LinkSource {
    LinkUpdate update = LinkUpdate::onCall;
    Moniker moniker;
    CLSID classId;  // the source's class at its last use, or none
    // The stored forms of three names: the object's own name, the source's name relative to the document's
    // folder, and the source's full name.
    std::array<std::vector<BYTE>, 3> names;
};

// Returns false if the storage contains no link.
bool readLinkSource(IStorage& storage, LinkSource& source);
HRESULT writeLinkSource(IStorage& storage, const LinkSource& source);
LinkSource linkToFile(TextView path);

struct SourceFile {
    CString path;
    CString part;  // with its delimiter, as in "!Sheet1!R1C1"
};
// Returns false if the source is not a file.
bool findSourceFile(const Moniker& moniker, SourceFile& source);

}  // namespace varnock
