// The dialogs for embedded and linked objects, which a host shows.
#pragma once

#include <memory>
#include <optional>

#include "platform/documents/document_item.h"

namespace varnock {

// The links of a document, for a dialog that lists and updates them. To change a link's settings, the dialog
// calls functions of the link itself.
class COleUILinkInfo {
public:
    explicit COleUILinkInfo(const COleDocument& document) noexcept : document_(document) {}
    virtual ~COleUILinkInfo() = default;

    std::vector<COleClientItem*> links() const;
    virtual bool updateLink(COleClientItem& link) const { return link.updateLink(); }

private:
    const COleDocument& document_;
};

// The user's choice in the dialog that converts an embedded object to a still picture or to another class.
struct ItemConversion {
    bool toPicture = false;
    CLSID classId{};  // the new class, unless the object becomes a picture
};

class ObjectDialogs {
public:
    virtual ~ObjectDialogs() = default;
    virtual void editLinks(const COleUILinkInfo& links) = 0;
    // None if the user cancelled.
    virtual std::optional<ItemConversion> askConversion(const COleClientItem& item) = 0;
};

// Sets the host's dialogs and returns the previous ones. Without dialogs, the commands that would show one do
// nothing.
std::shared_ptr<ObjectDialogs> setObjectDialogs(std::shared_ptr<ObjectDialogs> dialogs);
std::shared_ptr<ObjectDialogs> objectDialogs();

}  // namespace varnock
