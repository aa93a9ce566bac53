#include "platform/documents/object_dialogs.h"

#include <algorithm>
#include <mutex>

#include "platform/documents/document.h"

namespace varnock {

namespace {

struct Dialogs {
    std::mutex lock;
    std::shared_ptr<ObjectDialogs> current;
};

Dialogs& dialogs() {
    static auto* one = new Dialogs;
    return *one;
}

}  // namespace

std::vector<COleClientItem*> COleUILinkInfo::links() const {
    std::vector<COleClientItem*> found;
    std::ranges::copy_if(document_.items(), std::back_inserter(found), &COleClientItem::linkSource);
    return found;
}

std::shared_ptr<ObjectDialogs> setObjectDialogs(std::shared_ptr<ObjectDialogs> fresh) {
    const std::lock_guard hold(dialogs().lock);
    dialogs().current.swap(fresh);
    return fresh;
}

std::shared_ptr<ObjectDialogs> objectDialogs() {
    const std::lock_guard hold(dialogs().lock);
    return dialogs().current;
}

}  // namespace varnock
