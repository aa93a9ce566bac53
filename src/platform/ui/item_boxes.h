// Windows that offer a list of texts.
#pragma once

#include <vector>

#include "platform/ui/window.h"

namespace varnock {

class ItemBox : public Window {
public:
    LONG count() const noexcept { return static_cast<LONG>(items_.size()); }
    const CString& item(LONG index) const { return items_.at(static_cast<std::size_t>(index)); }

    // The new item's index, or -1 when there is no such place.
    virtual LONG insertString(LONG index, TextView text) {
        if (index < 0 || index > count()) return -1;
        items_.emplace(items_.begin() + index, text);
        return index;
    }
    LONG addString(TextView text) { return insertString(count(), text); }
    virtual bool deleteString(LONG index) {
        if (index < 0 || index >= count()) return false;
        items_.erase(items_.begin() + index);
        return true;
    }
    virtual void resetContent() { items_.clear(); }

private:
    std::vector<CString> items_;
};

class ListBox : public ItemBox {
public:
    // How far the list scrolls to the side, in pixels.
    LONG horizontalExtent() const noexcept { return horizontalExtent_; }
    void setHorizontalExtent(LONG width) noexcept { horizontalExtent_ = width; }

private:
    LONG horizontalExtent_ = 0;
};

class ComboBox : public ItemBox {
public:
    // The least width of the drop-down list, in pixels.
    LONG droppedWidth() const noexcept { return droppedWidth_; }
    void setDroppedWidth(LONG width) noexcept { droppedWidth_ = width; }

    // The view asks before it shows the list, with the inner size that it has for it.
    virtual SIZE listSize(SIZE offered, [[maybe_unused]] LONG itemHeight) const { return offered; }

private:
    LONG droppedWidth_ = 0;
};

}  // namespace varnock
