#include "query_engine/connections/logon_pages.h"

#include <span>

namespace varnock::engine {

namespace {

constexpr TextView advancedPageName = u"Advanced Page";
constexpr TextView pageControls = u"PropInfo_TabProperties";
constexpr DWORD advancedPageHandler = 1;

enum class LogonControl : DWORD { edit = 1, fileBrowse = 7 };

struct LogonField {
    TextView name;
    TextView label;
    // The property whose value is shown if `name` has none.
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

void setNumberAttribute(QEProperty& owner, TextView name, DWORD number) {
    Variant value;
    value.vt = VT_UI4;
    value.ui4 = number;
    setAttribute(owner, name, value, ValueType::int32u);
}

// Adds a page and returns the set for its controls.
QEPropertySet& addLogonPage(QEPropertySet& dialog, TextView name, TextView title, TextView subtitle,
                            TextView kindAttribute) {
    QEProperty& page = dialog.findOrAdd(name);
    page.localizedName = title;
    page.description = subtitle;
    page.flags = QEProperty::hidden;
    setAttribute(page, kindAttribute, Variant(true), ValueType::boolean);
    QEProperty& controls = setAttribute(page, pageControls, Variant(), ValueType::none);
    controls.children = new QEPropertySet;
    return *controls.children;
}

}  // namespace

QEPropertySetPtr describeLogonPages(const QEPropertySet& properties, bool isFile) {
    QEPropertySetPtr dialog(new QEPropertySet);
    dialog->items = properties.items;
    dropLogonPages(*dialog);
    for (QEPropertyPtr& property : dialog->items) {
        property = new QEProperty(*property);
        property->children.reset();
    }
    const std::vector<QEPropertyPtr> copies = dialog->items;

    QEPropertySet& first = addLogonPage(*dialog, u"Logon Page", u"Connection",
                                        isFile ? u"Enter the location of the database file."
                                               : u"Enter what is needed to log on to the data source.",
                                        u"PropInfo_Tab");
    for (const LogonField& field :
         isFile ? std::span<const LogonField>(fileLogonFields) : serverLogonFields) {
        QEProperty& property = dialog->findOrAdd(field.name);
        if (property.text().empty()) property.setValue(Variant(properties.text(field.otherName)));
        property.localizedName = field.label;
        if (isNameOfSecret(field.name)) property.flags |= QEProperty::secret;
        setNumberAttribute(property, u"PropInfo_UiControlType", static_cast<DWORD>(field.control));
        if (field.control == LogonControl::fileBrowse) {
            setAttribute(property, u"PropInfo_FileBrowseFilter",
                         Variant(u"SQLite databases|*.db;*.sqlite;*.sqlite3|All files|*"), ValueType::string);
        }
        first.items.emplace_back(&property);
    }

    QEPropertySet& advanced = addLogonPage(*dialog, advancedPageName, u"Advanced",
                                           u"The other settings of the connection.", u"PropInfo_AdvanceTab");
    setNumberAttribute(*dialog->find(advancedPageName), u"PropInfo_RequestHandler", advancedPageHandler);
    for (const QEPropertyPtr& property : copies) {
        if (property->isSecret()) property->flags |= QEProperty::secret;
        if (!first.find(property->name) && !(property->flags & QEProperty::hidden))
            advanced.items.push_back(property);
    }
    return dialog;
}

QEPropertySetPtr answerLogonRequest(DWORD handler, const QEPropertySet& dialog) {
    const QEProperty* page = handler == advancedPageHandler ? dialog.find(advancedPageName) : nullptr;
    QEProperty* rows = page && page->children ? page->children->find(pageControls) : nullptr;
    if (!rows) return nullptr;
    QEPropertySetPtr reply(new QEPropertySet);
    reply->items.emplace_back(rows);
    return reply;
}

void dropLogonPages(QEPropertySet& properties) {
    std::erase_if(properties.items, [](const QEPropertyPtr& one) {
        return one->children && one->children->find(pageControls);
    });
}

}  // namespace varnock::engine
