// The data that a dialog's model and its view exchange. It uses standard types, because the dialog program
// links nothing of the library, and the thread that exchanges it must not allocate memory from a host's heap.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/base/types.h"

namespace varnock::wire {

// The library and the dialog program are built together. A program with another version isn't used.
inline constexpr LONG version = 2;

using Text = std::u16string;

// The kinds of controls, which dialog templates use as well.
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

// The styles of controls, which dialog templates use as well.
namespace style {
inline constexpr DWORD centred = 0x1;
inline constexpr DWORD right = 0x2;
inline constexpr DWORD noPrefix = 0x4;  // "&" is plain text and marks no access key
inline constexpr DWORD bordered = 0x8;
inline constexpr DWORD bold = 0x10;
inline constexpr DWORD isDefault = 0x20;  // the button that Enter presses
inline constexpr DWORD boxAtRight = 0x40;
inline constexpr DWORD password = 0x80;
inline constexpr DWORD readOnly = 0x100;
inline constexpr DWORD listOnly = 0x200;  // a combo box without an edit field
inline constexpr DWORD sorted = 0x400;
inline constexpr DWORD keysToModel = 0x800;  // keys and pasted text are sent to the model, but not applied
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

// The state of a control. Lengths are in pixels at 96 pixels per inch.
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
    // Set only if the items have changed. In a tree, each item is followed by its children.
    std::optional<std::vector<Item>> items;
    Item header;
    LONG secondColumnAt = 0;
    LONG itemWidth = 0;
    LONG least = 0;
    LONG most = 0;

    // The version of the members below. The view applies them only if it is new, because the user may have
    // changed them in the meantime.
    DWORD valueVersion = 0;
    Text text;
    // The value of the control: 1 for a checked box, the index of the selected item, the days since 1970, or
    // the seconds since midnight.
    LONG number = 0;
    LONG selectionStart = 0;
    LONG selectionEnd = 0;
};

// The view arranges the controls of all windows but those of kind `dialog`.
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
    DWORD parent = 0;  // the window below this one, which accepts no input meanwhile; 0 for none
    LONG hostWindow = 0;
    bool asks = false;  // code waits for an answer, so the window takes the keyboard focus
    bool isBusy = false;
    // The view applies `place` only if this version is new.
    DWORD placeVersion = 0;
    RECT place;
    bool hasPosition = false;
    SIZE leastSize;  // 0 by 0 if the window can't be resized
    DWORD focusVersion = 0;
    DWORD focus = 0;
    DWORD beeps = 0;
    FileChoice file;
};

// The changes of a window. The first update opens it.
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

// The comments name the members of `Event` that belong to each kind.
enum class EventKind : DWORD {
    greeted,            // first: the version
    hostWindowChecked,  // first: the window; second: whether it exists
    clicked,
    textChanged,
    selected,  // first: the item
    doubleClicked,
    droppedDown,
    key,  // first: the key; second: with Shift; text: the characters
    pasted,
    textSelected,  // from first to second, where the caret is
    picked,        // first: the new `ControlState::number`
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
    DWORD valueVersion = 0;  // the control's version that the user saw
};

}  // namespace varnock::wire
