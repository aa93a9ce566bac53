// The interfaces through which a container embeds an object, stores it in the container's file and finds out
// its class.
#pragma once

#include "platform/com/interface_description.h"

namespace varnock {

class IStorage;
class IStream;

inline constexpr HRESULT CO_E_ALREADYINITIALIZED = makeResult(0x800401F1);

class IPersist : public IUnknown {
public:
    static constexpr IID iid{0x0000010C, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT GetClassID(CLSID* out) = 0;
};

class IPersistStorage : public IPersist {
public:
    static constexpr IID iid{0x0000010A, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    // Returns S_OK if the object has unsaved changes, otherwise S_FALSE.
    virtual HRESULT IsDirty() = 0;
    virtual HRESULT InitNew(IStorage* storage) = 0;
    virtual HRESULT Load(IStorage* storage) = 0;
    virtual HRESULT Save(IStorage* storage, BOOL sameAsLoad) = 0;
    // Tells the object to use this storage from now on, or its old storage if `storage` is null.
    virtual HRESULT SaveCompleted(IStorage* storage) = 0;
    virtual HRESULT HandsOffStorage() = 0;
};

class IPersistStreamInit : public IPersist {
public:
    static constexpr IID iid{0x7FD52380, 0x4E07, 0x101B, {0xAE, 0x2D, 0x08, 0, 0x2B, 0x2E, 0xC7, 0x13}};

    virtual HRESULT IsDirty() = 0;
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
    virtual HRESULT GetSizeMax(std::uint64_t* out) = 0;
    virtual HRESULT InitNew() = 0;
};

// An object that a container can embed. Arguments whose interfaces the library doesn't use, such as sites and
// sinks, are plain `IUnknown`.
class IOleObject : public IUnknown {
public:
    static constexpr IID iid{0x00000112, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT SetClientSite(IUnknown* site) = 0;
    virtual HRESULT GetClientSite(IUnknown** out) = 0;
    virtual HRESULT SetHostNames(const char16_t* program, const char16_t* document) = 0;
    virtual HRESULT Close(DWORD saveOption) = 0;
    virtual HRESULT SetMoniker(DWORD which, IUnknown* moniker) = 0;
    virtual HRESULT GetMoniker(DWORD assign, DWORD which, IUnknown** out) = 0;
    virtual HRESULT InitFromData(IUnknown* data, BOOL creation, DWORD reserved) = 0;
    virtual HRESULT GetClipboardData(DWORD reserved, IUnknown** out) = 0;
    virtual HRESULT DoVerb(LONG verb, void* message, IUnknown* site, LONG index, DWORD window,
                           const RECT* rect) = 0;
    virtual HRESULT EnumVerbs(IUnknown** out) = 0;
    virtual HRESULT Update() = 0;
    virtual HRESULT IsUpToDate() = 0;
    virtual HRESULT GetUserClassID(CLSID* out) = 0;
    virtual HRESULT GetUserType(DWORD form, BSTR* out) = 0;
    virtual HRESULT SetExtent(DWORD aspect, const SIZE* size) = 0;
    virtual HRESULT GetExtent(DWORD aspect, SIZE* out) = 0;
    virtual HRESULT Advise(IUnknown* sink, DWORD* cookie) = 0;
    virtual HRESULT Unadvise(DWORD cookie) = 0;
    virtual HRESULT EnumAdvise(IUnknown** out) = 0;
    virtual HRESULT GetMiscStatus(DWORD aspect, DWORD* out) = 0;
    virtual HRESULT SetColorScheme(const void* palette) = 0;
};

// The type information of a class. Its ITypeInfo members describe the class's default interface.
class IClassInfo : public ITypeInfo {
public:
    static constexpr IID iid{0x5D0B9C1F, 0x7A43, 0x4F26, {0x9E, 0x18, 0x3C, 0x61, 0xD2, 0x0F, 0x84, 0xB7}};

    virtual const CoclassDescription& DescribeClass() = 0;
};

class IProvideClassInfo : public IUnknown {
public:
    static constexpr IID iid{0xB196B283, 0xBAB4, 0x101A, {0xB6, 0x9C, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};

    virtual HRESULT GetClassInfo(IClassInfo** out) = 0;
};

class IProvideDynamicClassInfo : public IProvideClassInfo {
public:
    static constexpr IID iid{0x468CFB80, 0xB4F9, 0x11CF, {0x80, 0xDD, 0, 0xAA, 0, 0x61, 0x48, 0x95}};

    // Describes the object's class with the members that the object currently has. When these members change,
    // `cookie` gets a new value. Either argument may be null.
    virtual HRESULT GetDynamicClassInfo(IClassInfo** out, DWORD* cookie) = 0;
    virtual HRESULT FreezeShape() = 0;
};

}  // namespace varnock
