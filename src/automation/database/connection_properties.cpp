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

QEProperty& addConnectionProperty(QEPropertySet& properties, TextView name, const VARIANT& value) {
    QEProperty& added = setCollectionProperty(properties, name, value);
    if (isNameOfSecret(name)) added.flags |= QEProperty::secret;
    return added;
}

// Refuses objects: no file can store them, and an object that belongs to the report would keep it from
// closing.
const VARIANT& plainValue(const Argument& given) {
    const VARTYPE type = given.value().vt;
    require(type != VT_DISPATCH && type != VT_UNKNOWN, DISP_E_TYPEMISMATCH);
    return given.value();
}

struct OfConnectionProperties : OfTable {
    OfConnectionProperties(const OfTable& table, QEPropertySetPtr held = nullptr)
        : OfTable(table), children(std::move(held)) {}

    QEPropertySet& present() const { return children ? *children : *table().getConnection().getProperties(); }
    // Returns null if the connection has no property with this name.
    QEProperty* find(TextView name) const {
        QEProperty* found = present().find(name);
        // Adds a missing property for the password: reports don't save passwords, but hosts must be able to
        // set them by name.
        return found || !isNameOfSecret(name) ? found : &addConnectionProperty(present(), name, Variant(u""));
    }
    // Applies a change to the table's connection. `name` is the property that gets a new value, if any: other
    // properties for the same thing, such as the user, are then updated, too.
    void change(TextView name, const std::function<void(QEPropertySet&)>& change) const {
        changeConnection(*document(), [&] {
            if (children) return change(*children);
            QEObjectRef connection = connectionToLogOn(true);
            connection.changeProperty(name, [&] { change(*connection.getProperties()); });
        });
    }
    std::vector<QEProperty*> visible() const {
        std::vector<QEProperty*> found;
        for (const QEPropertyPtr& property : present().items) {
            if (!(property->flags & QEProperty::hidden)) found.push_back(property.get());
        }
        return found;
    }

    // The child properties of one property; null if this is the list of the connection's own properties.
    QEPropertySetPtr children;
};

struct OfConnectionProperty : OfConnectionProperties {
    OfConnectionProperty(OfConnectionProperties list, TextView propertyName)
        : OfConnectionProperties(std::move(list)), name(propertyName) {}
    QEProperty* subject() const { return find(name); }
    void change(const std::function<void(QEProperty&)>& change) const {
        OfConnectionProperties::change(name, [&](QEPropertySet&) { change(existing(subject())); });
    }

    CString name;
};

struct ConnectionPropertyMembers {
    static CString Name(QEProperty& property) { return property.name; }
    static void Name(OfConnectionProperty& place, TextView name) {
        place.change([&](QEProperty& property) {
            // Keeps a renamed password secret, because it would otherwise be saved with the report.
            if (property.isSecret()) property.flags |= QEProperty::secret;
            property.name = name;
        });
        place.name = name;
    }
    static constexpr Stored LocalizedName{&QEProperty::localizedName};
    static constexpr Stored Description{&QEProperty::description};

    static Variant Value(QEProperty& property) { return property.value(); }
    static void Value(OfConnectionProperty& place, Argument value) {
        const VARIANT& plain = plainValue(value);
        place.change([&](QEProperty& property) {
            property.valueType = variantTypeToValueType(plain.vt);
            property.setValue(plain);
        });
    }
    static CountedPtr<CZCollection> ChildProperties(OfConnectionProperty& place);
};
using CMConnectionProperty =
    Wrapper<OfConnectionProperty, IConnectionPropertyFace, ConnectionPropertyMembers>;

CountedPtr<CCmdTarget> objectFor(const OfConnectionProperties& list, TextView name) {
    return makeObject<CMConnectionProperty>(OfConnectionProperty(list, name));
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
    // Used only by the enumerator.
    static auto Item(List& list, LONG index) {
        return objectFor(list, list.visible()[placeOf(index, Count(list))]->name);
    }
    static Variant Item(List& list, TextView name) {
        list.find(name);  // adds a missing property for the password
        return Variant(objectFor(list, name)->getIDispatch(false));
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
        requireNoJob(*list.document());
        require(!list.present().find(name));
        const VARIANT& plain = plainValue(value);
        list.change(name, [&](QEPropertySet& properties) { addConnectionProperty(properties, name, plain); });
    }
    static void Delete(List& list, Argument index) {
        requireNoJob(*list.document());
        const CString name = nameOfProperty(index);
        require(!name.empty());
        list.change({},
                    [&](QEPropertySet& properties) { check(deleteCollectionProperty(properties, name)); });
        list.database().report().setModified();
    }
    static void DeleteAll(List& list) {
        requireNoJob(*list.document());
        list.change({}, deleteAllCollectionProperties);
        list.database().report().setModified();
    }
};
using CMConnectionProperties =
    Collection<OfConnectionProperties, INameValuePairsFace, ConnectionPropertiesMembers>;

CountedPtr<CZCollection> ConnectionPropertyMembers::ChildProperties(OfConnectionProperty& place) {
    QEPropertySetPtr& children = existing(place.subject()).children;
    if (!children) children = QEPropertySetPtr(new QEPropertySet);
    return makeObject<CMConnectionProperties>(OfConnectionProperties(place, children));
}

}  // namespace

CountedPtr<CZCollection> createConnectionProperties(const OfTable& table) {
    return makeObject<CMConnectionProperties>(OfConnectionProperties(table));
}

}  // namespace varnock
