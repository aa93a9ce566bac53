// The standard automation interfaces between objects and hosts, with their published ids and slots.
#pragma once

#include "platform/com/unknown.h"
#include "platform/com/variant.h"

namespace varnock {

class ITypeInfo;

using DISPID = LONG;
inline constexpr DISPID DISPID_VALUE = 0;
inline constexpr DISPID DISPID_UNKNOWN = -1;
inline constexpr DISPID DISPID_PROPERTYPUT = -3;
inline constexpr DISPID DISPID_NEWENUM = -4;

// The kinds of calls by name or number.
inline constexpr WORD DISPATCH_METHOD = 1;
inline constexpr WORD DISPATCH_PROPERTYGET = 2;
inline constexpr WORD DISPATCH_PROPERTYPUT = 4;
inline constexpr WORD DISPATCH_PROPERTYPUTREF = 8;

// The arguments of a call, in reverse order. Named arguments come first; `named` has the numbers of their
// parameters.
struct DISPPARAMS {
    VARIANT* arguments = nullptr;
    DISPID* named = nullptr;
    ULONG count = 0;
    ULONG namedCount = 0;
};

// The description of an error in a call. The receiver owns the texts.
struct EXCEPINFO {
    WORD code = 0;
    BSTR source = nullptr;
    BSTR description = nullptr;
    BSTR helpFile = nullptr;
    DWORD helpContext = 0;
    HRESULT result = S_OK;
};

class IDispatch : public IUnknown {
public:
    static constexpr IID iid{0x00020400, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT GetTypeInfoCount(ULONG* count) = 0;
    virtual HRESULT GetTypeInfo(ULONG index, LCID locale, ITypeInfo** out) = 0;
    // The first name is a member's name, the others are names of its parameters.
    virtual HRESULT GetIDsOfNames(const IID& reserved, const char16_t* const* names, ULONG count, LCID locale,
                                  DISPID* ids) = 0;
    virtual HRESULT Invoke(DISPID id, const IID& reserved, LCID locale, WORD flags, DISPPARAMS* arguments,
                           VARIANT* result, EXCEPINFO* exception, ULONG* argumentError) = 0;
};

class IEnumVARIANT : public IUnknown {
public:
    static constexpr IID iid{0x00020404, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT Next(ULONG count, VARIANT* out, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumVARIANT** out) = 0;
};

class IConnectionPointContainer;

class IConnectionPoint : public IUnknown {
public:
    static constexpr IID iid{0xB196B286, 0xBAB4, 0x101A, {0xB6, 0x9C, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};

    virtual HRESULT GetConnectionInterface(IID* out) = 0;
    virtual HRESULT GetConnectionPointContainer(IConnectionPointContainer** out) = 0;
    virtual HRESULT Advise(IUnknown* sink, DWORD* cookie) = 0;
    virtual HRESULT Unadvise(DWORD cookie) = 0;
};

class IEnumConnectionPoints : public IUnknown {
public:
    static constexpr IID iid{0xB196B285, 0xBAB4, 0x101A, {0xB6, 0x9C, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};

    virtual HRESULT Next(ULONG count, IConnectionPoint** out, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumConnectionPoints** out) = 0;
};

class IConnectionPointContainer : public IUnknown {
public:
    static constexpr IID iid{0xB196B284, 0xBAB4, 0x101A, {0xB6, 0x9C, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};

    virtual HRESULT EnumConnectionPoints(IEnumConnectionPoints** out) = 0;
    virtual HRESULT FindConnectionPoint(const IID& id, IConnectionPoint** out) = 0;
};

class IPropertyNotifySink : public IUnknown {
public:
    static constexpr IID iid{0x9BFBBC02, 0xEFF1, 0x101A, {0x84, 0xED, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};

    virtual HRESULT OnChanged(DISPID id) = 0;
    // Returns S_FALSE to refuse the change.
    virtual HRESULT OnRequestEdit(DISPID id) = 0;
};

// Tells hosts for which interfaces failed calls leave error information: the function returns S_OK for these.
class ISupportErrorInfo : public IUnknown {
public:
    static constexpr IID iid{0xDF0B3D60, 0x548F, 0x101B, {0x8E, 0x65, 0x08, 0, 0x2B, 0x2B, 0xD1, 0x19}};

    virtual HRESULT InterfaceSupportsErrorInfo(const IID& id) = 0;
};

class IErrorInfo : public IUnknown {
public:
    static constexpr IID iid{0x1CF2B120, 0x547D, 0x101B, {0x8E, 0x65, 0x08, 0, 0x2B, 0x2B, 0xD1, 0x19}};

    virtual HRESULT GetGUID(GUID* out) = 0;
    virtual HRESULT GetSource(BSTR* out) = 0;
    virtual HRESULT GetDescription(BSTR* out) = 0;
    virtual HRESULT GetHelpFile(BSTR* out) = 0;
    virtual HRESULT GetHelpContext(DWORD* out) = 0;
};

class IClassFactory : public IUnknown {
public:
    static constexpr IID iid{0x00000001, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT CreateInstance(IUnknown* outer, const IID& id, void** out) = 0;
    virtual HRESULT LockServer(BOOL lock) = 0;
};

}  // namespace varnock
