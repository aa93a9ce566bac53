// Controls that show a list of texts: lists, combo boxes and trees.
#pragma once

#include <vector>

#include "platform/ui/controls.h"

namespace varnock {

class ItemBox : public Control {
public:
    static constexpr LONG none = -1;

    using Control::Control;

    LONG count() const noexcept { return static_cast<LONG>(items_.size()); }
    const CString& item(LONG index) const { return entry(index).text; }

    // Returns the new item's index, or -1 if `index` is invalid.
    virtual LONG insertString(LONG index, TextView text);
    // Adds an item at the end or, with the style `sorted`, in alphabetical order. Returns its index.
    LONG addString(TextView text, WordParam data = 0);
    virtual bool deleteString(LONG index);
    virtual void resetContent();
    // Replaces all items by `texts` in alphabetical order. Keeps only the first of texts that differ only in
    // case.
    void fillSorted(std::vector<CString> texts);

    // Returns the index of the first item with this whole text, ignoring case, or -1.
    LONG findStringExact(TextView text) const;
    LONG findData(WordParam data) const;
    // Returns the data that the owner has stored with an item.
    WordParam itemData(LONG index) const { return entry(index).data; }
    void setItemData(LONG index, WordParam data) { items_.at(static_cast<std::size_t>(index)).data = data; }
    void setItemIcon(LONG index, wire::Icon icon) { changeEntry(index, &Entry::icon, icon); }

    LONG selection() const noexcept { return selection_; }
    // Selects an item, or none if `index` is invalid.
    virtual void select(LONG index);

    std::function<void()> onSelected;
    std::function<void()> onDoubleClicked;

protected:
    struct Entry {
        CString text;
        CString secondColumn{};
        LONG depth = 0;
        wire::Icon icon = wire::Icon::none;
        WordParam data = 0;
    };

    const Entry& entry(LONG index) const { return items_.at(static_cast<std::size_t>(index)); }
    template <class Member, class Value>
    void changeEntry(LONG index, Member Entry::*member, const Value& value) {
        items_.at(static_cast<std::size_t>(index)).*member = value;
        itemsChanged();
    }
    void describe(wire::ControlState& state) override;
    void handle(const wire::Event& event) override;

    LONG selection_ = none;

private:
    void itemsChanged();

    std::vector<Entry> items_;
    bool areItemsChanged_ = true;
};

// A list. The view shows the whole text of a truncated item as a tooltip.
class ListBox : public ItemBox {
public:
    explicit ListBox(ControlKind kind = ControlKind::list) : ItemBox(kind) {}

    // The width up to which the list scrolls sideways, in pixels.
    LONG horizontalExtent() const noexcept { return horizontalExtent_; }
    void setHorizontalExtent(LONG width) { change(horizontalExtent_, width); }

    // Starts a second column at this distance from the left. 0 means no second column.
    void setSecondColumnAt(LONG pixels) { change(secondColumnAt_, pixels); }
    void setSecondColumn(LONG index, TextView text) { changeEntry(index, &Entry::secondColumn, text); }
    // Sets the headings of a list of the kind `columnList`.
    void setHeader(TextView first, TextView second);

protected:
    void describe(wire::ControlState& state) override;

private:
    LONG horizontalExtent_ = 0;
    LONG secondColumnAt_ = 0;
    wire::Item header_;
};

// A combo box. Its text is that of the last selected item until code or the user changes the text. Typing
// clears the selection.
class ComboBox : public ItemBox {
public:
    ComboBox() : ItemBox(ControlKind::combo) {}

    void select(LONG index) override;
    void resetContent() override;

    // The minimum width of the drop-down list, in pixels.
    LONG droppedWidth() const noexcept { return droppedWidth_; }
    void setDroppedWidth(LONG width) { change(droppedWidth_, width); }

    // Whether the height of the drop-down list is limited to whole items, so that none is cut off.
    bool showsWholeItems = true;

    // Returns where the open list is shown. `present` is its current place on the screen. The dialog program
    // doesn't call this function; other views may call it each time they draw the list.
    virtual RECT placeList(const RECT& present, [[maybe_unused]] LONG itemHeight) { return present; }
    // Called after the list was closed, by views that call `placeList`.
    virtual void listClosed() {}

    std::function<void()> onDroppedDown;

protected:
    void describe(wire::ControlState& state) override;
    void handle(const wire::Event& event) override;

private:
    LONG droppedWidth_ = 0;
};

// A tree. Indexes count all items, visible or not, and each item comes before its children. New items are
// expanded.
class CZTreeCtrl : public ItemBox {
public:
    CZTreeCtrl() : ItemBox(ControlKind::tree) {}

    // Adds an item at the end, as a child of the last one whose depth is one less.
    LONG appendItem(LONG depth, TextView text, wire::Icon icon, WordParam data = 0);
};

}  // namespace varnock
