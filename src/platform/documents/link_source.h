// Where a linked object comes from, as the object's storage keeps it. Nothing is opened or asked.
#pragma once

#include <array>
#include <vector>

#include "platform/storage/storage.h"

namespace varnock {

enum class LinkUpdate : DWORD { always = 1, onCall = 3 };

// The name of a link's source: a file, an address, a part of what stands before it, or a chain of such names.
struct Moniker {
    enum class Kind { none, file, url, composite, item, other };

    Kind kind = Kind::none;
    CString displayName;
    std::vector<Moniker> parts;  // of a composite, in order
};

struct LinkSource {
    LinkUpdate update = LinkUpdate::onCall;
    Moniker moniker;
    CLSID classId;  // the source's at its last use, or none
    // As they are stored: the object's own name, then the source's from the document's folder and in full.
    std::array<std::vector<BYTE>, 3> names;
};

// False when the storage holds no link.
bool readLinkSource(IStorage& storage, LinkSource& source);
HRESULT writeLinkSource(IStorage& storage, const LinkSource& source);
LinkSource linkToFile(TextView path);

struct SourceFile {
    CString path;
    CString part;  // with its delimiter, as in "!Sheet1!R1C1"
};
// False for a source that is no file.
bool findSourceFile(const Moniker& moniker, SourceFile& source);

}  // namespace varnock
