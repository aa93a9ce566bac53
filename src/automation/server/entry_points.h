// The functions that the library exports to hosts by name.
#pragma once

#include "platform/com/interface_description.h"

extern "C" {

// Returns the IClassFactory of a class, which needn't be registered.
[[gnu::visibility("default")]] varnock::HRESULT DllGetClassObject(const varnock::CLSID& classId,
                                                                  const varnock::IID& id, void** out);
// Returns S_OK if hosts have no references to objects of the library, otherwise S_FALSE.
[[gnu::visibility("default")]] varnock::HRESULT DllCanUnloadNow();
// Register the library's classes in the machine's settings, so that hosts can create objects by the names of
// their classes, or unregister them.
[[gnu::visibility("default")]] varnock::HRESULT DllRegisterServer();
[[gnu::visibility("default")]] varnock::HRESULT DllUnregisterServer();
// Returns the message text with this number in `out`, or null if there is none.
[[gnu::visibility("default")]] varnock::HRESULT DLLGetDocumentation(varnock::IUnknown* typeLibrary,
                                                                    varnock::ITypeInfo* type,
                                                                    varnock::LCID locale,
                                                                    varnock::DWORD number,
                                                                    varnock::BSTR* out);
}
