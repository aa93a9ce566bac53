// What a dialog's model and its view tell each other. The dialog program includes this and links nothing of
// the library, and the link's thread takes no memory from a host's heap: hence the standard types.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/base/types.h"

namespace varnock::wire {

// Both ends are built together; a program of another version counts as none.
inline constexpr LONG version = 2;

using Text = std::u16string;

// Also the `kind` of an item in a dialog template.
enum class ControlKind : DWORD {
    label = 1,
    group,
    frame,
    picture,
    button,
    check,
    radio,
    edit,
    list,
    combo,
    columnList,
    tree,
    datePicker,
    timePicker
};

// Also the `style` of an item in a dialog template.
namespace style {
inline constexpr DWORD centred = 0x1;
inline constexpr DWORD right = 0x2;
inline constexpr DWORD noPrefix = 0x4;  // "&" marks no access key
inline constexpr DWORD bordered = 0x8;
inline constexpr DWORD bold = 0x10;
inline constexpr DWORD isDefault = 0x20;  // the button that Enter presses
inline constexpr DWORD boxAtRight = 0x40;
inline constexpr DWORD password = 0x80;
inline constexpr DWORD readOnly = 0x100;
inline constexpr DWORD listOnly = 0x200;  // a combo box without an edit field
inline constexpr DWORD sorted = 0x400;
inline constexpr DWORD keysToModel = 0x800;  // keys and pastes are sent, and not applied
inline constexpr DWORD multiLine = 0x1000;
inline constexpr DWORD pushLike = 0x2000;  // a check box that looks like a button
}  // namespace style

enum class Icon : DWORD {
    none,
    portrait,
    landscape,
    database,
    table,
    field,
    module,
    calendar,
    clock,
    question,
    warning,
    error
};

struct Item {
    Text text{};
    Text secondColumn{};
    LONG depth = 0;
    Icon icon = Icon::none;
};

// Lengths are pixels at 96 to the inch.
struct ControlState {
    DWORD key = 0;  // unique in its window; the order of the keys is the tab order
    DWORD id = 0;
    ControlKind kind = ControlKind::label;
    DWORD style = 0;
    RECT place;
    bool visible = true;
    bool enabled = true;
    Icon icon = Icon::none;
    std::vector<BYTE> png;
    // Only when they have changed. In a tree each item is followed by its children.
    std::optional<std::vector<Item>> items;
    Item header;
    LONG secondColumnAt = 0;
    LONG itemWidth = 0;
    LONG least = 0;
    LONG most = 0;

    // The user may have changed what follows since the model last heard of it, so the view takes it only with
    // a version that it hasn't seen.
    DWORD valueVersion = 0;
    Text text;
    // The check mark, the selected item, the days since 1970 or the seconds since midnight.
    LONG number = 0;
    LONG selectionStart = 0;
    LONG selectionEnd = 0;
};

// In all but `dialog` the view arranges the controls.
enum class WindowKind : DWORD { dialog, message, openFile, saveFile, folder };

struct FileChoice {
    Text start;
    Text filter;  // "Reports|*.rpt|All files|*"
    Text extension;
    std::vector<Text> places;
};

struct WindowState {
    WindowKind kind = WindowKind::dialog;
    Text caption;
    DWORD parent = 0;  // another of these windows, which takes no input meanwhile
    LONG hostWindow = 0;
    bool asks = false;  // somebody waits for its end, so it takes the keyboard
    bool isBusy = false;
    // The view takes the place only with a version that it hasn't seen.
    DWORD placeVersion = 0;
    RECT place;
    bool hasPosition = false;
    SIZE leastSize;  // 0 by 0: it can't be resized
    DWORD focusVersion = 0;
    DWORD focus = 0;
    DWORD beeps = 0;
    FileChoice file;
};

// The first update of a window opens it.
struct WindowUpdate {
    DWORD window = 0;
    bool isClosed = false;
    WindowState state;
    std::vector<ControlState> controls;
    std::vector<DWORD> removedKeys;
};

struct Request {
    std::vector<WindowUpdate> updates;
    std::vector<LONG> hostWindowsToCheck;
};

enum class Key : LONG { character, left, right, home, end, erase, backspace, escape };

enum class EventKind : DWORD {
    greeted,            // first: the version
    hostWindowChecked,  // first: the window; second: it is there
    clicked,
    textChanged,
    selected,  // first: the item
    doubleClicked,
    droppedDown,
    key,  // first: the key; second: with Shift; text: the characters
    pasted,
    textSelected,  // from first to second, where the caret is
    picked,        // first: the picker's number
    focused,
    placed,
    pathShown,
    pathChosen,
    closed,  // by Escape or the window's frame; the window stays until the model closes it
    viewLost
};

struct Event {
    EventKind kind = EventKind::closed;
    DWORD window = 0;
    DWORD key = 0;
    LONG first = 0;
    LONG second = 0;
    Text text{};
    RECT place{};
    DWORD valueVersion = 0;  // of the control, as the user saw it
};

}  // namespace varnock::wire
