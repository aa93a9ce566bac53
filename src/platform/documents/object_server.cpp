#include "platform/documents/object_server.h"

#include "platform/com/class_registry.h"

namespace varnock {

HRESULT classOfFile(TextView path, CLSID& classId) {
    const HRESULT form = StgIsStorageFile(path);
    if (failed(form)) return form;
    if (form == S_OK) {
        CountedPtr<IStorage> storage;
        const HRESULT opened =
            StgOpenStorage(path, stgm::read | stgm::transacted | stgm::shareDenyNone, storage.out());
        if (failed(opened)) return opened;
        ElementInfo info;
        if (succeeded(storage->Stat(&info)) && info.classId != CLSID()) {
            classId = info.classId;
            return S_OK;
        }
    }
    const TextView name = path.substr(path.find_last_of(u"/\\") + 1);
    const std::size_t extension = name.rfind(u'.');
    CLSID found;
    if (extension != TextView::npos && succeeded(classIdFromProgramId(name.substr(extension), found)))
        classId = found;
    return S_OK;
}

}  // namespace varnock
