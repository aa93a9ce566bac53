// The named values of a table's connection.
#include "automation/database/database_changes.h"
#include "automation/database/database_faces.h"
#include "automation/database/database_objects.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/member_rows.h"
#include "database/connections/property_collection.h"
#include "database/engine/value_conversions.h"
#include "platform/com/safe_array.h"

namespace varnock {

namespace {

struct OfConnectionProperty : OfReport {
    OfConnectionProperty(RDReportDocument& owner, QEProperty* held) : OfReport(owner), property(held) {}
    QEProperty* subject() const noexcept { return property.get(); }

    // None for a name that the connection doesn't have.
    QEPropertyPtr property;
};

struct ConnectionPropertyMembers {
    static CString Name(QEProperty& property) { return property.name; }
    static void Name(OfConnectionProperty& place, TextView name) {
        QEProperty& property = *place.property;
        // A password stays secret under another name: else it would be saved with the report.
        if (property.isSecret()) property.flags |= QEProperty::secret;
        changeConnection(*place.document(), [&] { property.name = name; });
    }
    static constexpr Stored LocalizedName{&QEProperty::localizedName};
    static constexpr Stored Description{&QEProperty::description};

    static Variant Value(QEProperty& property) { return property.value(); }
    static void Value(OfConnectionProperty& place, Argument value) {
        QEProperty& property = *place.property;
        property.valueType = variantTypeToValueType(value.value().vt);
        changeConnection(*place.document(), [&] { property.setValue(value.value()); });
    }
    static CountedPtr<CZCollection> ChildProperties(OfConnectionProperty& place) {
        QEPropertySetPtr& children = place.property->children;
        if (!children) children = QEPropertySetPtr(new QEPropertySet);
        return createConnectionProperties(*place.document(), *children);
    }
};
using CMConnectionProperty =
    Wrapper<OfConnectionProperty, IConnectionPropertyFace, ConnectionPropertyMembers>;

struct OfConnectionProperties : OfReport {
    OfConnectionProperties(RDReportDocument& owner, QEPropertySet& held)
        : OfReport(owner), properties(&held) {}

    void change(const std::function<void(QEPropertySet&)>& change) const {
        requireNoJob(*document());
        changeConnection(*document(), [&] { change(*properties); });
    }
    CountedPtr<CCmdTarget> objectFor(QEProperty* property) const {
        return makeObject<CMConnectionProperty>(OfConnectionProperty(*document(), property));
    }
    std::vector<QEProperty*> visible() const {
        std::vector<QEProperty*> found;
        for (const QEPropertyPtr& property : properties->items) {
            if (!(property->flags & QEProperty::hidden)) found.push_back(property.get());
        }
        return found;
    }

    QEPropertySetPtr properties;
};

QEProperty& addConnectionProperty(QEPropertySet& properties, TextView name, const VARIANT& value) {
    QEProperty& added = setCollectionProperty(properties, name, value);
    if (isPasswordName(name)) added.flags |= QEProperty::secret;
    return added;
}

CString nameOfProperty(Argument index) {
    if (const auto name = index.find<TextView>()) return *name;
    const auto property = queryInterface<IConnectionProperty>(index.as<IUnknown*>(E_INVALIDARG));
    Bstr name;
    check(existing(property.get(), E_INVALIDARG).get_Name(name.out()));
    return name.string();
}

struct ConnectionPropertiesMembers : CollectionMembers {
    using List = OfConnectionProperties;

    static std::size_t Count(List& list) { return list.visible().size(); }
    // For the enumerator.
    static auto Item(List& list, LONG index) {
        return list.objectFor(list.visible()[placeOf(index, Count(list))]);
    }
    static Variant Item(List& list, TextView name) {
        QEProperty* found = list.properties->find(name);
        // No report keeps a password, but a host can always set one by its name.
        if (!found && isPasswordName(name))
            found = &addConnectionProperty(*list.properties, name, Variant(u""));
        return Variant(list.objectFor(found)->getIDispatch(false));
    }
    static Variant NameIDs(List& list) {
        const std::vector<QEProperty*> properties = list.visible();
        Variant names =
            arrayToVariant(safeArrayCreateVector(VT_BSTR, 0, static_cast<ULONG>(properties.size())));
        const SafeArrayAccess<BSTR> access(*names.array);
        std::ranges::transform(properties, access.elements().begin(),
                               [](const QEProperty* property) { return Bstr(property->name).detach(); });
        return names;
    }

    static void Add(List& list, TextView name, Argument value) {
        list.change([&](QEPropertySet& properties) {
            require(!properties.find(name));
            addConnectionProperty(properties, name, value.value());
        });
    }
    static void Delete(List& list, Argument index) {
        list.change([&](QEPropertySet& properties) {
            const CString name = nameOfProperty(index);
            require(!name.empty());
            check(deleteCollectionProperty(properties, name));
        });
        list.subject()->setModified();
    }
    static void DeleteAll(List& list) {
        list.change(deleteAllCollectionProperties);
        list.subject()->setModified();
    }
};
using CMConnectionProperties =
    Collection<OfConnectionProperties, INameValuePairsFace, ConnectionPropertiesMembers>;

}  // namespace

CountedPtr<CZCollection> createConnectionProperties(RDReportDocument& document, QEPropertySet& properties) {
    return makeObject<CMConnectionProperties>(OfConnectionProperties(document, properties));
}

}  // namespace varnock
