// Windows that offer a list of texts.
#pragma once

#include <vector>

#include "platform/locale/compare_strings.h"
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
        data_.insert(data_.begin() + index, 0);
        return index;
    }
    LONG addString(TextView text) { return insertString(count(), text); }
    virtual bool deleteString(LONG index) {
        if (index < 0 || index >= count()) return false;
        items_.erase(items_.begin() + index);
        data_.erase(data_.begin() + index);
        return true;
    }
    virtual void resetContent() {
        items_.clear();
        data_.clear();
    }

    // The first item with just this text, in any case; -1 when there is none.
    LONG findStringExact(TextView text) const {
        for (LONG index = 0; index < count(); ++index) {
            if (compareStringLocale(ignoreCase, item(index), text) == stringsAreEqual) return index;
        }
        return -1;
    }
    // What the owner keeps with an item.
    WordParam itemData(LONG index) const { return data_.at(static_cast<std::size_t>(index)); }
    void setItemData(LONG index, WordParam data) { data_.at(static_cast<std::size_t>(index)) = data; }

private:
    std::vector<CString> items_;
    std::vector<WordParam> data_;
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

    // The list's height is that of whole items.
    bool showsWholeItems = true;

    // The view asks each time it draws the open list, with the place that the list's inside has on the
    // screen; the list moves to the place that is answered.
    virtual RECT placeList(const RECT& present, [[maybe_unused]] LONG itemHeight) { return present; }
    // The view has closed the list.
    virtual void listClosed() {}

private:
    LONG droppedWidth_ = 0;
};

}  // namespace varnock
