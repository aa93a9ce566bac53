// A server of embedded objects, which are short notes. A note's picture is as wide as its text is long. The
// server has two classes, like two versions of a program that can read each other's notes.
#include <algorithm>
#include <fstream>
#include <iterator>

#include "platform/base/byte_fields.h"
#include "platform/com/dispatch.h"
#include "platform/com/interface_object.h"
#include "platform/documents/object_server.h"
#include "platform/files/native_path.h"
#include "platform/storage/whole_streams.h"

namespace varnock {
namespace {

constexpr CLSID servedClasses[]{{1, 1, 1, {'n', 'o', 't', 'e'}}, {2, 1, 1, {'n', 'o', 't', 'e'}}};
constexpr char mark = '#';

class Note : public InterfaceObject<IServedObject> {
public:
    HRESULT InitNew(IStorage*) override {
        text_ = mark;
        return S_OK;
    }
    HRESULT Load(IStorage* storage) override {
        const std::vector<BYTE> stored = readElement(*storage, u"Note");
        text_.assign(stored.begin(), stored.end());
        saved_ = text_;
        return text_.starts_with(mark) ? S_OK : STG_E_INVALIDHEADER;
    }
    HRESULT LoadFile(TextView path, TextView part) override {
        std::ifstream file(nativePath(path));
        text_ = mark + std::string(std::istreambuf_iterator<char>(file), {});
        text_.append(part.begin(), part.end());
        return S_OK;
    }

    HRESULT IsDirty() override { return text_ == saved_ ? S_FALSE : S_OK; }
    HRESULT Save(IStorage* storage, BOOL isOwnStorage) override {
        if (text_.ends_with("full!")) return STG_E_MEDIUMFULL;
        written_ = text_;
        savesOwn_ = isOwnStorage;
        return writeElement(*storage, u"Note", {reinterpret_cast<const BYTE*>(text_.data()), text_.size()});
    }
    HRESULT SaveCompleted(IStorage* storage) override {
        if (storage || savesOwn_) saved_ = written_;
        return S_OK;
    }
    HRESULT HandsOffStorage() override { return S_OK; }

    HRESULT GetPicture(DrawAspect, ItemPicture* out) override {
        const auto width = static_cast<DWORD>(text_.size());
        FieldWriter bitmap;
        for (const DWORD field : {DWORD(40), width, DWORD(1), DWORD(1 | 32 << 16)}) bitmap.value(field);
        for (int i = 0; i < 6; ++i) bitmap.value<DWORD>(0);
        for (DWORD i = 0; i < width; ++i) bitmap.value<DWORD>(0xFF);
        out->extent = {static_cast<LONG>(width), 1};
        out->bitmap = GlobalBlock::copyOf(bitmap.written());
        return S_OK;
    }
    // Verb 0 adds a letter to the note, verb 1 closes its program, and all others are unknown.
    HRESULT DoVerb(LONG verb) override {
        if (verb != 0 && verb != 1) return E_INVALIDARG;
        if (verb == 0) text_ += '!';
        return site_->OnChange(verb == 0 ? ItemChange::changed : ItemChange::closed, 0);
    }
    HRESULT IsUpToDate() override { return E_FAIL; }
    HRESULT Advise(IObjectSite* site) override {
        site_ = site;
        return S_OK;
    }
    HRESULT Close() override { return S_OK; }

private:
    std::string text_;
    std::string saved_;
    std::string written_;
    bool savesOwn_ = false;
    CountedPtr<IObjectSite> site_;
};

class Notes : public InterfaceObject<IClassFactory> {
public:
    HRESULT CreateInstance(IUnknown*, const IID& id, void** out) override {
        return CountedPtr<Note>(new Note)->QueryInterface(id, out);
    }
    HRESULT LockServer(BOOL) override { return S_OK; }
};

}  // namespace

extern "C" HRESULT DllGetClassObject(const CLSID& classId, const IID& id, void** out) {
    if (std::ranges::find(servedClasses, classId) == std::end(servedClasses)) return REGDB_E_CLASSNOTREG;
    return CountedPtr<Notes>(new Notes)->QueryInterface(id, out);
}

}  // namespace varnock
