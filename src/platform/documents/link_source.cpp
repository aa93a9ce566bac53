#include "platform/documents/link_source.h"

#include <algorithm>

#include "platform/base/byte_fields.h"
#include "platform/base/file_time.h"
#include "platform/storage/whole_streams.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr CLSID fileMoniker{0x00000303, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr CLSID itemMoniker{0x00000304, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr CLSID compositeMoniker{0x00000309, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr CLSID urlMoniker{0x79EAC9E0, 0xBAF9, 0x11CE, {0x8C, 0x82, 0, 0xAA, 0, 0x4B, 0xA9, 0x0B}};
constexpr int deepestComposite = 16;

CLSID readId(FieldReader& fields) {
    CLSID id;
    const std::span<const BYTE> bytes = fields.bytes(sizeof id);
    if (!bytes.empty()) std::memcpy(&id, bytes.data(), sizeof id);
    return id;
}

// Returns the text up to its end or its first zero.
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
    fields.value<WORD>();  // skips the number of steps up to a parent folder
    const CString narrow = narrowText(fields.bytes(fields.value<DWORD>()));
    fields.bytes(2 + 2 + 16 + 4);  // skips the length of the server's name, a version and reserved bytes
    const DWORD wideSize = fields.value<DWORD>();
    if (wideSize < 6) return narrow;
    FieldReader wide(fields.bytes(wideSize));
    const DWORD textSize = wide.value<DWORD>();
    wide.value<WORD>();  // skips the kind of text
    return wideText(wide.bytes(textSize));
}

// Reads a text in narrow characters, or its copy in wide characters if one follows.
CString readItemText(FieldReader& fields) {
    const std::span<const BYTE> bytes = fields.bytes(fields.value<DWORD>());
    const auto narrowEnd = std::ranges::find(bytes, 0);
    const std::span<const BYTE> wide(narrowEnd == bytes.end() ? narrowEnd : narrowEnd + 1, bytes.end());
    return wide.size() >= 2 ? wideText(wide) : narrowText(bytes);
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
    } else if (id == itemMoniker) {
        moniker.kind = Moniker::Kind::item;
        moniker.displayName = readItemText(fields);
        moniker.displayName += readItemText(fields);
    } else if (id == compositeMoniker && depth < deepestComposite) {
        moniker.kind = Moniker::Kind::composite;
        for (DWORD left = fields.value<DWORD>(); left > 0 && fields.ok(); --left) {
            Moniker part = readMoniker(fields, depth + 1);
            moniker.displayName += part.displayName;
            const bool known = part.kind != Moniker::Kind::other;
            moniker.parts.push_back(std::move(part));
            if (!known) break;  // only the program that wrote this part knows its length
        }
    } else {
        moniker.kind = Moniker::Kind::other;
    }
    return moniker;
}

void writeId(FieldWriter& fields, const CLSID& id) {
    fields.bytes({reinterpret_cast<const BYTE*>(&id), sizeof id});
}

}  // namespace

bool readLinkSource(IStorage& storage, LinkSource& source) {
    const std::vector<BYTE> stream = readElement(storage, u"\001Ole");
    FieldReader fields(stream);
    fields.value<DWORD>();  // skips the version
    const bool linked = fields.value<DWORD>() & 1;
    const DWORD update = fields.value<DWORD>();
    fields.value<DWORD>();
    if (!fields.ok() || !linked) return false;
    source.update =
        update == static_cast<DWORD>(LinkUpdate::always) ? LinkUpdate::always : LinkUpdate::onCall;

    for (std::vector<BYTE>& name : source.names) {
        const std::span<const BYTE> stored = fields.bytes(fields.value<DWORD>());
        name.assign(stored.begin(), stored.end());
    }
    // Prefers the full name to the one relative to the document's folder.
    const std::vector<BYTE>& counting = source.names[2].empty() ? source.names[1] : source.names[2];
    FieldReader name(counting);
    source.moniker = counting.empty() ? Moniker() : readMoniker(name, 0);
    fields.value<DWORD>();  // skips the marker before a class id
    source.classId = readId(fields);
    return true;
}

HRESULT writeLinkSource(IStorage& storage, const LinkSource& source) {
    FieldWriter fields;
    fields.value<DWORD>(0x02000001);  // version
    fields.value<DWORD>(1);           // a link
    fields.value(static_cast<DWORD>(source.update));
    fields.value<DWORD>(0);
    for (const std::vector<BYTE>& name : source.names) fields.sized(name);
    fields.value<DWORD>(0xFFFFFFFF);
    writeId(fields, source.classId);
    fields.value<DWORD>(0);  // no display name
    fields.value<DWORD>(0);
    // The times of the last update, the last request for changes, and the last change.
    for (int i = 0; i < 3; ++i) fields.value(fileTimeNow());
    return writeElement(storage, u"\001Ole", fields.written());
}

LinkSource linkToFile(TextView path) {
    const std::string narrow = toMultiByte(path);
    FieldWriter fields;
    writeId(fields, fileMoniker);
    fields.value<WORD>(0);
    fields.value(static_cast<DWORD>(narrow.size() + 1));
    fields.bytes({reinterpret_cast<const BYTE*>(narrow.c_str()), narrow.size() + 1});
    fields.value<WORD>(0xFFFF);
    fields.value<WORD>(0xDEAD);
    for (int i = 0; i < 5; ++i) fields.value<DWORD>(0);
    fields.value(static_cast<DWORD>(6 + 2 * path.size()));
    fields.value(static_cast<DWORD>(2 * path.size()));
    fields.value<WORD>(3);
    for (const char16_t unit : path) fields.value(static_cast<WORD>(unit));

    LinkSource source;
    source.moniker = {Moniker::Kind::file, path, {}};
    source.names[2] = fields.written();
    return source;
}

bool findSourceFile(const Moniker& moniker, SourceFile& source) {
    const bool isWhole = moniker.kind == Moniker::Kind::file;
    const bool hasFile = isWhole || (!moniker.parts.empty() && moniker.parts[0].kind == Moniker::Kind::file);
    if (!hasFile) return false;
    source.path = isWhole ? moniker.displayName : moniker.parts[0].displayName;
    source.part.clear();
    for (std::size_t i = 1; i < moniker.parts.size(); ++i) {
        if (moniker.parts[i].kind != Moniker::Kind::item) return false;
        source.part += moniker.parts[i].displayName;
    }
    return true;
}

}  // namespace varnock
