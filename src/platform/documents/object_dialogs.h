// The dialogs about embedded and linked objects. A host shows them.
#pragma once

#include <memory>
#include <optional>

#include "platform/documents/document_item.h"

namespace varnock {

// The links of a document, as a dialog lists and updates them. All else is done through the items.
class COleUILinkInfo {
public:
    explicit COleUILinkInfo(const COleDocument& document) noexcept : document_(document) {}
    virtual ~COleUILinkInfo() = default;

    std::vector<COleClientItem*> links() const;
    virtual bool updateLink(COleClientItem& link) const { return link.updateLink(); }

private:
    const COleDocument& document_;
};

// What a user converts an object to.
struct ItemConversion {
    bool toPicture = false;
    CLSID classId{};  // unless it becomes a picture
};

class ObjectDialogs {
public:
    virtual ~ObjectDialogs() = default;
    virtual void editLinks(const COleUILinkInfo& links) = 0;
    // None when the user cancelled.
    virtual std::optional<ItemConversion> askConversion(const COleClientItem& item) = 0;
};

// Answers the former ones. Without dialogs the commands that need them do nothing.
std::shared_ptr<ObjectDialogs> setObjectDialogs(std::shared_ptr<ObjectDialogs> dialogs);
std::shared_ptr<ObjectDialogs> objectDialogs();

}  // namespace varnock
