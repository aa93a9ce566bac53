#include "query_engine/connections/logon_pages.h"

#include <span>

namespace varnock::engine {

namespace {

enum class LogonControl : DWORD { edit = 1, fileBrowse = 7 };

struct LogonField {
    TextView name;
    TextView label;
    // Where its first value may come from.
    TextView otherName;
    LogonControl control = LogonControl::edit;
};

constexpr LogonField fileLogonFields[] = {
    {property_name::dataFile, u"Database file", property_name::serverName, LogonControl::fileBrowse},
};
constexpr LogonField serverLogonFields[] = {
    {property_name::serverName, u"Data source", u"DSN"},
    {property_name::databaseName, u"Database", u"Database"},
    {property_name::userId, u"User ID", u"UID"},
    {property_name::password, u"Password", u"PWD"},
};

QEProperty& setAttribute(QEProperty& owner, TextView name, Variant value, ValueType type) {
    if (!owner.children) owner.children = new QEPropertySet;
    QEProperty& attribute = owner.children->findOrAdd(name);
    attribute.setValue(std::move(value));
    attribute.valueType = type;
    return attribute;
}

// Answers the set of its controls.
QEPropertySet& addLogonPage(QEPropertySet& dialog, TextView name, TextView title, TextView kindAttribute) {
    QEProperty& page = dialog.findOrAdd(name);
    page.localizedName = title;
    page.flags = QEProperty::hidden;
    setAttribute(page, kindAttribute, Variant(true), ValueType::boolean);
    QEProperty& controls = setAttribute(page, u"PropInfo_TabProperties", Variant(), ValueType::none);
    controls.children = new QEPropertySet;
    return *controls.children;
}

}  // namespace

QEPropertySetPtr describeLogonPages(const QEPropertySet& properties, bool isFile) {
    QEPropertySetPtr dialog(new QEPropertySet);
    for (const QEPropertyPtr& property : properties.items) {
        // The pages of an earlier logon.
        if (property->children && property->children->find(u"PropInfo_TabProperties")) continue;
        dialog->items.emplace_back(new QEProperty(*property))->children.reset();
    }
    const std::vector<QEPropertyPtr> copies = dialog->items;

    QEPropertySet& first = addLogonPage(*dialog, u"Logon Page", u"Connection", u"PropInfo_Tab");
    for (const LogonField& field :
         isFile ? std::span<const LogonField>(fileLogonFields) : serverLogonFields) {
        QEProperty& property = dialog->findOrAdd(field.name);
        if (property.text().empty()) property.setValue(Variant(properties.text(field.otherName)));
        property.localizedName = field.label;
        if (isPasswordName(field.name)) property.flags |= QEProperty::secret;
        Variant control;
        control.vt = VT_UI4;
        control.ui4 = static_cast<DWORD>(field.control);
        setAttribute(property, u"PropInfo_UiControlType", control, ValueType::int32u);
        first.items.emplace_back(&property);
    }

    QEPropertySet& advanced = addLogonPage(*dialog, u"Advanced Page", u"Advanced", u"PropInfo_AdvanceTab");
    for (const QEPropertyPtr& property : copies) {
        if (property->isSecret()) property->flags |= QEProperty::secret;
        if (!first.find(property->name) && !(property->flags & QEProperty::hidden))
            advanced.items.push_back(property);
    }
    return dialog;
}

}  // namespace varnock::engine
