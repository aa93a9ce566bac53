// A module that offers one class to programs that know its id. Its objects support only IUnknown and
// IClassFactory.
#include "platform/com/dispatch.h"

namespace varnock {
namespace {

constexpr CLSID servedClass{0x11111111, 0x2222, 0x3333, {1, 2, 3, 4, 5, 6, 7, 8}};

class Factory : public IClassFactory {
public:
    HRESULT QueryInterface(const IID& id, void** out) override {
        *out = id == IUnknown::iid || id == IClassFactory::iid ? this : nullptr;
        return *out ? S_OK : E_NOINTERFACE;
    }
    ULONG AddRef() override { return 2; }
    ULONG Release() override { return 1; }
    HRESULT CreateInstance(IUnknown*, const IID& id, void** out) override { return QueryInterface(id, out); }
    HRESULT LockServer(BOOL) override { return S_OK; }
};

}  // namespace

extern "C" HRESULT DllGetClassObject(const CLSID& classId, const IID& id, void** out) {
    static Factory factory;
    return classId == servedClass ? factory.QueryInterface(id, out) : REGDB_E_CLASSNOTREG;
}

}  // namespace varnock
