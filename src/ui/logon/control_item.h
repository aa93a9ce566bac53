// One property on a page of the logon sheet: its label, its control, and a button to browse with.
#pragma once

#include <memory>

#include "platform/ui/item_boxes.h"
#include "ui/logon/logon_attributes.h"

namespace varnock {

class DbLogonSheet;

class DbLogonControlItem : public std::enable_shared_from_this<DbLogonControlItem> {
public:
    enum class Kind : DWORD {
        edit = 1,
        list = 3,
        dropDownList,
        combo,
        check,
        fileBrowse,
        folderBrowse = 9,
        button,
        otherButton,
        radio = 12
    };
    // Called when the user operates a control whose property names a request handler.
    using Notice = std::function<void(const QEProperty& descriptor, TextView message)>;

    // The difference between the ids of a browse button and of its edit field.
    static constexpr DWORD browseButtonIds = 1000;

    // Where to place an item. `top` is in dialog units, and is moved below the item.
    struct Site {
        DbLogonSheet& sheet;
        Window& page;
        DWORD id;
        LONG& top;
    };

    // Returns none for a kind that has no control.
    static std::shared_ptr<DbLogonControlItem> create(const Site& site, QEPropertyPtr descriptor,
                                                      const CString& label, Notice notice);
    void removeControls();

    const QEProperty& descriptor() const noexcept { return *descriptor_; }
    Control& control() const noexcept { return *control_; }

    // Copies the descriptor's value to the control; `save` copies it back. With `notify`, a check box reports
    // its state as a click.
    void load(bool notify);
    void save();
    void applyUpdate(const LogonUpdate& update);

private:
    DbLogonControlItem(DbLogonSheet& sheet, QEPropertyPtr descriptor, Kind kind, Notice notice)
        : sheet_(sheet), descriptor_(std::move(descriptor)), kind_(kind), notice_(std::move(notice)) {}

    void listen();
    void sendNotice(TextView message);
    void setValue(const QEProperty* value, bool notify);
    void browse();

    DbLogonSheet& sheet_;
    const QEPropertyPtr descriptor_;
    const Kind kind_;
    const Notice notice_;
    // All controls of the item. Empty after `removeControls`.
    std::vector<Control*> controls_;
    Control* control_ = nullptr;
    bool isNotifying_ = false;
};

}  // namespace varnock
