// Controls that offer a list of texts.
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

    // The new item's index, or -1 when there is no such place.
    virtual LONG insertString(LONG index, TextView text);
    // At the end; with the style `sorted` at its place in the alphabet.
    LONG addString(TextView text, WordParam data = 0);
    virtual bool deleteString(LONG index);
    virtual void resetContent();
    // In place of all items, in the order of the alphabet; of texts that differ only in case the first.
    void fillSorted(std::vector<CString> texts);

    // The first item with just this text, in any case; -1 when there is none.
    LONG findStringExact(TextView text) const;
    LONG findData(WordParam data) const;
    // What the owner keeps with an item.
    WordParam itemData(LONG index) const { return entry(index).data; }
    void setItemData(LONG index, WordParam data) { items_.at(static_cast<std::size_t>(index)).data = data; }
    void setItemIcon(LONG index, wire::Icon icon) { changeEntry(index, &Entry::icon, icon); }

    LONG selection() const noexcept { return selection_; }
    // An index without an item selects none.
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

// The view shows the whole text of a cut item as a tool tip.
class ListBox : public ItemBox {
public:
    explicit ListBox(ControlKind kind = ControlKind::list) : ItemBox(kind) {}

    // How far the list scrolls to the side, in pixels.
    LONG horizontalExtent() const noexcept { return horizontalExtent_; }
    void setHorizontalExtent(LONG width) { change(horizontalExtent_, width); }

    // A second column begins so many pixels from the left; 0 for none.
    void setSecondColumnAt(LONG pixels) { change(secondColumnAt_, pixels); }
    void setSecondColumn(LONG index, TextView text) { changeEntry(index, &Entry::secondColumn, text); }
    // Of a list of the kind `columnList`.
    void setHeader(TextView first, TextView second);

protected:
    void describe(wire::ControlState& state) override;

private:
    LONG horizontalExtent_ = 0;
    LONG secondColumnAt_ = 0;
    wire::Item header_;
};

// Its text is that of the item selected last, until code sets another or the user types; typing selects none.
class ComboBox : public ItemBox {
public:
    ComboBox() : ItemBox(ControlKind::combo) {}

    void select(LONG index) override;
    void resetContent() override;

    // The least width of the drop-down list, in pixels.
    LONG droppedWidth() const noexcept { return droppedWidth_; }
    void setDroppedWidth(LONG width) { change(droppedWidth_, width); }

    // The list's height is that of whole items.
    bool showsWholeItems = true;

    // The view asks each time it draws the open list, with the place that the list's inside has on the
    // screen; the list moves to the place that is answered.
    virtual RECT placeList(const RECT& present, [[maybe_unused]] LONG itemHeight) { return present; }
    // The view has closed the list.
    virtual void listClosed() {}

    std::function<void()> onDroppedDown;

protected:
    void describe(wire::ControlState& state) override;
    void handle(const wire::Event& event) override;

private:
    LONG droppedWidth_ = 0;
};

// Items are numbered through the whole tree, in sight or not, each before its children. New items are
// expanded.
class CZTreeCtrl : public ItemBox {
public:
    CZTreeCtrl() : ItemBox(ControlKind::tree) {}

    // Below the last item that is one less deep.
    LONG appendItem(LONG depth, TextView text, wire::Icon icon, WordParam data = 0);
};

}  // namespace varnock
