#include "automation/report/embedded_report.h"

#include "automation/report/report_interfaces.h"
#include "foundation/files/temp_file.h"

namespace varnock {

IUnknown* EmbeddedReport::findInterface(const IID& id) {
    if (id == IPersist::iid) return static_cast<IPersistStorage*>(this);
    if (id == IProvideClassInfo::iid) return static_cast<IProvideClassInfo*>(this);
    return Implements::findInterface(id);
}

HRESULT EmbeddedReport::InterfaceSupportsErrorInfo(const IID& id) {
    return id == IReport::iid ? S_OK : S_FALSE;
}

HRESULT EmbeddedReport::GetClassID(CLSID* out) {
    if (!out) return E_POINTER;
    *out = describeReport.id;
    return S_OK;
}

HRESULT EmbeddedReport::InitNew(IStorage* storage) {
    return serve(IReport::iid, [&] {
        require(!subject(), CO_E_ALREADYINITIALIZED);
        return initNewInStorage(&existing(storage));
    });
}

void EmbeddedReport::loadFromContainer(IStorage* storage) {
    check(loadFromGivenStorage(&existing(storage)));
    if (!path().empty()) return;
    // Sets the name of a temporary file as the path, because formulas and error texts need one.
    CZTempFile file;
    check(file.createTempFile({}, CFile::modeReadWrite | CFile::shareDenyNone));
    SetPathName(file.name());
}

HRESULT EmbeddedReport::Load(IStorage* storage) {
    return serve(IReport::iid, [&] {
        require(!subject(), CO_E_ALREADYINITIALIZED);
        loadFromContainer(storage);
    });
}

HRESULT EmbeddedReport::Load(IStream* stream) {
    return serve(IReport::iid, [&] {
        require(!subject(), CO_E_ALREADYINITIALIZED);
        CZTempFile file;
        require(!file.createTempFile({}, CFile::modeReadWrite | CFile::shareDenyNone), E_FAIL);
        std::vector<BYTE> block(32768);
        for (ULONG count = static_cast<ULONG>(block.size()); count == block.size();) {
            check(existing(stream).Read(block.data(), count, &count));
            require(count <= block.size() && !file.write(block.data(), count), E_FAIL);
        }
        require(!file.close(), E_FAIL);
        // The storage can still read the contents after `file` has deleted them from the disk.
        CountedPtr<IStorage> storage;
        COleException::throwIfFailed(StgOpenStorage(
            file.name(), stgm::transacted | stgm::readWrite | stgm::shareExclusive | stgm::deleteOnRelease,
            storage.out()));
        loadFromContainer(storage.get());
    });
}

HRESULT EmbeddedReport::Save(IStorage* storage, BOOL sameAsLoad) {
    return serve(IReport::iid, [&] {
        changeable(existing(subject()));
        if ((sameAsLoad && !isModified()) || !checkSavedDataBeforeSave()) return errors::none;
        return saveToGivenStorage(sameAsLoad ? storage : &existing(storage), sameAsLoad);
    });
}

HRESULT EmbeddedReport::SaveCompleted(IStorage* storage) {
    return serve(IReport::iid, [&] {
        requireNoJob(*this);
        return saveCompleted(storage);
    });
}

HRESULT EmbeddedReport::HandsOffStorage() {
    return serve(IReport::iid, [&] {
        requireNoJob(*this);
        closeStorage();
        detachRootStorage();
    });
}

HRESULT EmbeddedReport::GetSizeMax(std::uint64_t* out) {
    return frame::clear(out) ? S_OK : E_POINTER;
}

HRESULT EmbeddedReport::GetClassInfo(IClassInfo** out) {
    if (!frame::clear(out)) return E_POINTER;
    return serve(IProvideClassInfo::iid, [&] { *out = describeReportClass().detach(); });
}

HRESULT EmbeddedReport::GetDynamicClassInfo(IClassInfo** out, DWORD* cookie) {
    if (cookie) *cookie = static_cast<DWORD>(rootReport().dynamicType.cookie);
    if (!frame::clear(out)) return S_OK;
    return serve(IProvideDynamicClassInfo::iid,
                 [&] { *out = of(rootReport()).namedMembers().describe().detach(); });
}

HRESULT EmbeddedReport::SetClientSite(IUnknown* site) {
    clientSite_ = site;
    return S_OK;
}

HRESULT EmbeddedReport::GetClientSite(IUnknown** out) {
    if (!out) return E_POINTER;
    *out = CountedPtr<IUnknown>(clientSite_).detach();
    return S_OK;
}

HRESULT EmbeddedReport::GetClipboardData(DWORD, IUnknown** out) {
    frame::clear(out);
    return E_NOTIMPL;
}

}  // namespace varnock
