// A report in a container's file, and the class information that development tools request.
#pragma once

#include "automation/frame/member_frame.h"
#include "automation/report/hosted_report.h"

namespace varnock {

// The report document with the standard COM interfaces for containers and development tools.
class EmbeddedReport : public Implements<HostedReport, IPersistStorage, IPersistStreamInit, IOleObject,
                                         IProvideDynamicClassInfo, ISupportErrorInfo> {
public:
    HRESULT InterfaceSupportsErrorInfo(const IID& id) override;

    HRESULT GetClassID(CLSID* out) override;
    HRESULT IsDirty() override { return isModified() ? S_OK : S_FALSE; }
    HRESULT InitNew(IStorage* storage) override;
    HRESULT Load(IStorage* storage) override;
    HRESULT Save(IStorage* storage, BOOL sameAsLoad) override;
    HRESULT SaveCompleted(IStorage* storage) override;
    HRESULT HandsOffStorage() override;

    // Loads a whole report file from a stream. Saving to a stream does nothing.
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream*, BOOL) override { return S_OK; }
    HRESULT GetSizeMax(std::uint64_t* out) override;
    HRESULT InitNew() override { return S_OK; }

    HRESULT GetClassInfo(IClassInfo** out) override;
    HRESULT GetDynamicClassInfo(IClassInfo** out, DWORD* cookie) override;
    HRESULT FreezeShape() override { return S_OK; }

    // Most functions for containers aren't implemented, because a report shows nothing in its container.
    HRESULT SetClientSite(IUnknown* site) override;
    HRESULT GetClientSite(IUnknown** out) override;
    HRESULT GetUserClassID(CLSID* out) override { return GetClassID(out); }
    HRESULT GetClipboardData(DWORD, IUnknown** out) override;
    HRESULT Update() override { return S_OK; }
    HRESULT IsUpToDate() override { return S_OK; }
    HRESULT SetColorScheme(const void*) override { return S_OK; }
    HRESULT SetHostNames(const char16_t*, const char16_t*) override { return E_NOTIMPL; }
    HRESULT Close(DWORD) override { return E_NOTIMPL; }
    HRESULT SetMoniker(DWORD, IUnknown*) override { return E_NOTIMPL; }
    HRESULT GetMoniker(DWORD, DWORD, IUnknown**) override { return E_NOTIMPL; }
    HRESULT InitFromData(IUnknown*, BOOL, DWORD) override { return E_NOTIMPL; }
    HRESULT DoVerb(LONG, void*, IUnknown*, LONG, DWORD, const RECT*) override { return E_NOTIMPL; }
    HRESULT EnumVerbs(IUnknown**) override { return E_NOTIMPL; }
    HRESULT GetUserType(DWORD, BSTR*) override { return E_NOTIMPL; }
    HRESULT SetExtent(DWORD, const SIZE*) override { return E_NOTIMPL; }
    HRESULT GetExtent(DWORD, SIZE*) override { return E_NOTIMPL; }
    HRESULT Advise(IUnknown*, DWORD*) override { return E_NOTIMPL; }
    HRESULT Unadvise(DWORD) override { return E_NOTIMPL; }
    HRESULT EnumAdvise(IUnknown**) override { return E_NOTIMPL; }
    HRESULT GetMiscStatus(DWORD, DWORD*) override { return E_NOTIMPL; }

protected:
    using Implements::Implements;
    IUnknown* findInterface(const IID& id) override;

    // Runs a member that has no generated code, with the context and error handling of all calls by hosts.
    template <class Member>
    HRESULT serve(const IID& calledInterface, Member&& member) {
        const frame::Call call(*this, calledInterface);
        try {
            return call.finish(member);
        } catch (...) {
            return call.failure();
        }
    }

private:
    void loadFromContainer(IStorage* storage);

    CountedPtr<IUnknown> clientSite_;
};

}  // namespace varnock
