// Where a linked object comes from, read from the object's storage. Nothing is opened or asked.
#pragma once

#include <vector>

#include "platform/storage/storage.h"

namespace varnock {

enum class LinkUpdate : DWORD { always = 1, onCall = 3 };

// The name of a link's source: a file, an address, or a chain of such parts.
struct Moniker {
    enum class Kind { none, file, url, composite, other };

    Kind kind = Kind::none;
    CString displayName;
    std::vector<Moniker> parts;  // of a composite, in order
};

struct LinkSource {
    LinkUpdate update = LinkUpdate::onCall;
    Moniker moniker;
};

// False when the storage holds no link.
bool readLinkSource(IStorage& storage, LinkSource& source);

}  // namespace varnock
