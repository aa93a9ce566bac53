// What the library shows to hosts by name.
#pragma once

#include "platform/com/interface_description.h"

extern "C" {

// Gives the IClassFactory of a class. Nothing need be registered first.
[[gnu::visibility("default")]] varnock::HRESULT DllGetClassObject(const varnock::CLSID& classId,
                                                                  const varnock::IID& id, void** out);
// S_OK when hosts hold nothing of the library, else S_FALSE.
[[gnu::visibility("default")]] varnock::HRESULT DllCanUnloadNow();
// Enter the classes in the machine's settings, for hosts that know only their names, and take them out.
[[gnu::visibility("default")]] varnock::HRESULT DllRegisterServer();
[[gnu::visibility("default")]] varnock::HRESULT DllUnregisterServer();
// The text of that number; none when there is no such text.
[[gnu::visibility("default")]] varnock::HRESULT DLLGetDocumentation(varnock::IUnknown* typeLibrary,
                                                                    varnock::ITypeInfo* type,
                                                                    varnock::LCID locale,
                                                                    varnock::DWORD number,
                                                                    varnock::BSTR* out);
}
