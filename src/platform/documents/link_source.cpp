#include "platform/documents/link_source.h"

#include "platform/documents/elements.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr CLSID fileMoniker{0x00000303, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr CLSID compositeMoniker{0x00000309, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr CLSID urlMoniker{0x79EAC9E0, 0xBAF9, 0x11CE, {0x8C, 0x82, 0, 0xAA, 0, 0x4B, 0xA9, 0x0B}};
constexpr int deepestComposite = 16;

CLSID readId(FieldReader& fields) {
    CLSID id;
    const std::span<const BYTE> bytes = fields.bytes(sizeof id);
    if (!bytes.empty()) std::memcpy(&id, bytes.data(), sizeof id);
    return id;
}

// Text up to its end or its first zero.
CString wideText(std::span<const BYTE> bytes) {
    CString text;
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        const char16_t unit = loadLittle<WORD>(bytes.data() + i);
        if (unit == 0) break;
        text += unit;
    }
    return text;
}

CString narrowText(std::span<const BYTE> bytes) {
    while (!bytes.empty() && bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
    return toWideString({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

CString readFileName(FieldReader& fields) {
    fields.value<WORD>();  // steps up from a folder
    const CString narrow = narrowText(fields.bytes(fields.value<DWORD>()));
    fields.bytes(2 + 2 + 16 + 4);  // end of the server's part, version, reserved
    const DWORD wideSize = fields.value<DWORD>();
    if (wideSize < 6) return narrow;
    FieldReader wide(fields.bytes(wideSize));
    const DWORD textSize = wide.value<DWORD>();
    wide.value<WORD>();  // kind of text
    return wideText(wide.bytes(textSize));
}

Moniker readMoniker(FieldReader& fields, int depth) {
    Moniker moniker;
    const CLSID id = readId(fields);
    if (id == fileMoniker) {
        moniker.kind = Moniker::Kind::file;
        moniker.displayName = readFileName(fields);
    } else if (id == urlMoniker) {
        moniker.kind = Moniker::Kind::url;
        moniker.displayName = wideText(fields.bytes(fields.value<DWORD>()));
    } else if (id == compositeMoniker && depth < deepestComposite) {
        moniker.kind = Moniker::Kind::composite;
        for (DWORD left = fields.value<DWORD>(); left > 0 && fields.ok(); --left) {
            Moniker part = readMoniker(fields, depth + 1);
            moniker.displayName += part.displayName;
            const bool known = part.kind != Moniker::Kind::other;
            moniker.parts.push_back(std::move(part));
            if (!known) break;  // its length is known to its maker only
        }
    } else {
        moniker.kind = Moniker::Kind::other;
    }
    return moniker;
}

}  // namespace

bool readLinkSource(IStorage& storage, LinkSource& source) {
    const std::vector<BYTE> stream = readElement(storage, u"\001Ole");
    FieldReader fields(stream);
    fields.value<DWORD>();  // version
    const bool linked = fields.value<DWORD>() & 1;
    const DWORD update = fields.value<DWORD>();
    fields.value<DWORD>();
    if (!fields.ok() || !linked) return false;
    source.update =
        update == static_cast<DWORD>(LinkUpdate::always) ? LinkUpdate::always : LinkUpdate::onCall;

    fields.bytes(fields.value<DWORD>());  // the object's own name
    // The name relative to the document, then the absolute one, which counts when it is there.
    for (int i = 0; i < 2; ++i) {
        FieldReader name(fields.bytes(fields.value<DWORD>()));
        if (!name.left().empty()) source.moniker = readMoniker(name, 0);
    }
    return true;
}

}  // namespace varnock
