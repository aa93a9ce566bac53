// The stored form is little-endian: a mark and the version, then the connections, tables and links, each list
// after its count. A table refers to its connection, and a link to its tables, by index.
#include "query_engine/session.h"

#include <bit>

#include "platform/base/byte_fields.h"
#include "query_engine/failure.h"

namespace varnock::engine {

namespace {

constexpr DWORD sessionMark = 0x53455156;  // "VQES"
constexpr DWORD sessionVersion = 1;

[[noreturn]] void failAsDamagedSession() {
    fail(u"The description of the report's database is damaged.", engine_result::sessionUnreadable);
}

// The output stream of a session. `SessionInput` has the same operations, so that one function can both write
// and read each part.
class SessionOutput {
public:
    static constexpr bool loading = false;

    template <class T>
    void number(const T& value) {
        out.value(static_cast<DWORD>(value));
    }
    void wide(const std::int64_t& value) { out.value(static_cast<std::uint64_t>(value)); }
    void text(TextView value) {
        number(value.size());
        for (const char16_t unit : value) out.value(static_cast<WORD>(unit));
    }
    template <class T, class Element>
    void list(const std::vector<T>& elements, Element&& element) {
        number(elements.size());
        for (const T& one : elements) element(const_cast<T&>(one));
    }

    FieldWriter out;
};

class SessionInput {
public:
    static constexpr bool loading = true;

    template <class T>
    void number(T& value) {
        const DWORD stored = in.value<DWORD>();
        check(in.ok());
        value = static_cast<T>(stored);
    }
    void wide(std::int64_t& value) { value = static_cast<std::int64_t>(in.value<std::uint64_t>()); }
    void text(CString& value) {
        DWORD length = 0;
        number(length);
        check(length <= in.left().size() / 2);
        value.clear();
        if (length > 0)
            std::generate_n(value.writable(static_cast<LONG>(length)), length,
                            [&] { return in.value<WORD>(); });
    }
    // Reads one element at a time and allocates nothing in advance, because a damaged file may have a wrong
    // count.
    template <class T, class Element>
    void list(std::vector<T>& elements, Element&& element) {
        DWORD count = 0;
        number(count);
        check(count <= 0xFFFF);
        while (elements.size() < count) element(elements.emplace_back());
    }
    static void check(bool sound) {
        if (!sound) failAsDamagedSession();
    }

    FieldReader in;
};

struct StoredProperty {
    CString name;
    DWORD flags = 0;
    ValueType valueType = ValueType::string;
    VARTYPE variantType = VT_BSTR;
    CString text;

    friend bool operator==(const StoredProperty&, const StoredProperty&) = default;
};

struct StoredConnection {
    CString driverName;
    std::vector<StoredProperty> properties;

    friend bool operator==(const StoredConnection&, const StoredConnection&) = default;
};

template <class Stream>
void moveConnection(Stream& stream, StoredConnection& connection) {
    stream.text(connection.driverName);
    stream.list(connection.properties, [&](StoredProperty& property) {
        stream.text(property.name);
        stream.number(property.flags);
        stream.number(property.valueType);
        stream.number(property.variantType);
        stream.text(property.text);
    });
}

template <class Stream>
void moveField(Stream& stream, QEField& field) {
    stream.text(field.name);
    stream.text(field.description);
    stream.number(field.type);
    stream.number(field.length);
    stream.text(field.nativeType);
    if constexpr (Stream::loading) {
        stream.check(field.type <= ValueType::dateTime && field.length <= maxStringLength);
        stream.check(field.type != ValueType::string || field.length >= sizeof(char16_t));
    }
}

template <class Stream>
void moveDefaultValue(Stream& stream, QEValue& value) {
    auto realBits = std::bit_cast<std::int64_t>(value.real);
    CString text = TextView(value.text);
    stream.number(value.kind);
    stream.wide(value.integer);
    stream.wide(realBits);
    for (int* part : {&value.moment.year, &value.moment.month, &value.moment.day, &value.moment.seconds})
        stream.number(*part);
    stream.text(text);
    if constexpr (Stream::loading) {
        stream.check(value.kind <= QEValue::Kind::text);
        stream.check(value.moment.year > 0 && value.moment.year <= 9999);
        value.real = std::bit_cast<double>(realBits);
        value.text = text.view();
    }
}

template <class Stream>
void moveTable(Stream& stream, QETable& table) {
    stream.number(table.kind);
    for (CString* text :
         {&table.schema, &table.name, &table.alias, &table.description, &table.dataFile, &table.commandText})
        stream.text(*text);
    stream.list(table.fields, [&](QEField& field) { moveField(stream, field); });
    stream.list(table.parameters, [&](QEParameter& parameter) {
        moveField(stream, parameter);
        stream.number(parameter.kind);
        stream.number(parameter.allowsNull);
        stream.number(parameter.allowsMultipleValues);
        moveDefaultValue(stream, parameter.defaultValue);
    });
    if constexpr (Stream::loading)
        stream.check(table.kind >= QETableKind::table && table.kind <= QETableKind::command &&
                     !table.alias.empty());
}

// Writes or reads a reference to an element of `all`, which is stored as its index.
template <class Stream, class Pointer>
void moveReference(Stream& stream, const std::vector<Pointer>& all, Pointer& one) {
    std::size_t index =
        Stream::loading ? 0 : static_cast<std::size_t>(std::ranges::find(all, one) - all.begin());
    stream.number(index);
    if (index >= all.size()) failAsDamagedSession();
    if constexpr (Stream::loading) one = all[index];
}

template <class Stream>
void moveTablesAndLinks(Stream& stream, const std::vector<QEConnectionPtr>& connections, QESession& session) {
    stream.list(session.tables, [&](QETablePtr& table) {
        if constexpr (Stream::loading) table = new QETable;
        moveReference(stream, connections, table->connection);
        moveTable(stream, *table);
    });
    stream.list(session.links, [&](QELink& link) {
        for (QEColumn* end : {&link.from, &link.to}) {
            moveReference(stream, session.tables, end->table);
            moveField(stream, end->field);
        }
        stream.number(link.comparison);
        stream.number(link.joinType);
    });
}

StoredConnection storedFormOf(QEConnection& connection) {
    StoredConnection stored{connection.driverName(), {}};
    for (const QEPropertyPtr& property : connection.properties().items) {
        const VARTYPE type = property->value().vt;
        // Skips secrets and properties without a value, such as the pages of a logon dialog.
        if (property->isSecret() || type == VT_EMPTY || type == VT_DISPATCH || type == VT_UNKNOWN) continue;
        CString text = property->text();
        // Names the user who has read the saved records. With a logon for all reports, this may be another
        // user than the connection's.
        if (const std::optional<CString> reader = connection.readerName();
            reader && isAmong(property_name::userNames, property->name))
            text = *reader;
        stored.properties.push_back({property->name, property->flags, property->valueType,
                                     type == VT_BOOL || type == VT_I4 ? type : VT_BSTR, std::move(text)});
    }
    return stored;
}

QEConnectionPtr connectionFrom(const StoredConnection& stored, QEEngine& engine) {
    constexpr std::size_t maxProperties = 1000;
    if (stored.properties.size() > maxProperties) failAsDamagedSession();
    QEConnectionPtr connection = engine.createConnection();
    connection->setDriverName(stored.driverName);
    for (const StoredProperty& one : stored.properties) {
        Variant value(one.text);
        const bool isText = one.variantType != VT_BOOL && one.variantType != VT_I4;
        if (!isText && failed(variantChangeType(value, value, 0, one.variantType))) failAsDamagedSession();
        QEProperty& property = connection->properties().findOrAdd(one.name);
        property.flags = one.flags;
        property.valueType = one.valueType;
        property.setValueFromFile(std::move(value));
    }
    return connection;
}

}  // namespace

std::vector<BYTE> writeSession(const QESession& session) {
    std::vector<QEConnectionPtr> connections;
    std::vector<StoredConnection> stored;
    for (const QETablePtr& table : session.tables) {
        if (std::ranges::find(connections, table->connection) != connections.end()) continue;
        connections.push_back(table->connection);
        stored.push_back(storedFormOf(*table->connection));
    }
    SessionOutput stream;
    stream.number(sessionMark);
    stream.number(sessionVersion);
    stream.list(stored, [&](StoredConnection& connection) { moveConnection(stream, connection); });
    moveTablesAndLinks(stream, connections, const_cast<QESession&>(session));
    return stream.out.written();
}

QESession readSession(std::span<const BYTE> bytes, QEEngine& engine) {
    SessionInput stream{FieldReader(bytes)};
    if (stream.in.value<DWORD>() != sessionMark || stream.in.value<DWORD>() != sessionVersion) {
        fail(
            u"The description of the report's database was written by another query engine or a newer "
            u"version.",
            engine_result::sessionUnreadable);
    }
    std::vector<StoredConnection> stored;
    stream.list(stored, [&](StoredConnection& connection) { moveConnection(stream, connection); });
    // Tables whose stored connections are equal share one connection again, even if the host logged on for
    // each table separately.
    std::vector<QEConnectionPtr> connections;
    for (const StoredConnection& connection : stored) {
        const auto same = static_cast<std::size_t>(std::ranges::find(stored, connection) - stored.begin());
        connections.push_back(same < connections.size() ? connections[same]
                                                        : connectionFrom(connection, engine));
    }
    QESession session;
    moveTablesAndLinks(stream, connections, session);
    return session;
}

}  // namespace varnock::engine
