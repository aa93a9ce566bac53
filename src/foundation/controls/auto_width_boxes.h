// List boxes and combo boxes that measure their items, so that even the widest can be shown in full.
#pragma once

#include <algorithm>
#include <functional>

#include "platform/ui/item_boxes.h"

namespace varnock {

// Returns the text's width in pixels, plus the width of an average character.
LONG itemWidth(TextView text, const DeviceFontPtr& font);

template <class Box>
class MeasuredBox : public Box {
public:
    LONG insertString(LONG index, TextView text) override {
        const LONG inserted = Box::insertString(index, text);
        if (inserted < 0) return inserted;
        const LONG width = itemWidth(text, this->font());
        widths_.insert(widths_.begin() + inserted, width);
        widest_ = std::max(widest_, width);
        useWidth(widest_);
        return inserted;
    }
    bool deleteString(LONG index) override {
        if (!Box::deleteString(index)) return false;
        const LONG width = widths_[static_cast<std::size_t>(index)];
        widths_.erase(widths_.begin() + index);
        if (width == widest_) measureWidest();
        useWidth(widest_);
        return true;
    }
    void resetContent() override {
        Box::resetContent();
        widths_.clear();
        widest_ = 0;
        useWidth(0);
    }
    void setFont(DeviceFontPtr font) override {
        Box::setFont(std::move(font));
        for (LONG i = 0; i < this->count(); ++i) {
            widths_[static_cast<std::size_t>(i)] = itemWidth(this->item(i), this->font());
        }
        measureWidest();
        useWidth(widest_);
    }

protected:
    LONG widest() const noexcept { return widest_; }
    virtual void useWidth(LONG width) = 0;

private:
    void measureWidest() {
        widest_ = widths_.empty() ? 0 : *std::max_element(widths_.begin(), widths_.end());
    }

    std::vector<LONG> widths_;
    LONG widest_ = 0;
};

class CZExtentListBox : public MeasuredBox<ListBox> {
protected:
    void useWidth(LONG width) override { setHorizontalExtent(width); }
};

class CZAutoWidthComboBox : public MeasuredBox<ComboBox> {
public:
    // Makes the list as wide as its widest item. By default, the box's owner sets the width.
    void setAutoWidth(bool on);
    // Called when the list has closed.
    std::function<void()> onListClosed;

    // Returns where to show the list: makes room for a scroll bar if the items are wider than the list.
    RECT placeList(const RECT& present, LONG itemHeight) override;
    void listClosed() override;

protected:
    void useWidth(LONG width) override {
        if (autoWidth_) setDroppedWidth(width);
    }

private:
    bool autoWidth_ = false;
    bool nudged_ = false;
};

}  // namespace varnock
