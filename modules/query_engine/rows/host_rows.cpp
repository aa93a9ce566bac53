#include "query_engine/rows/host_rows.h"

#include <atomic>
#include <cmath>
#include <map>
#include <mutex>

#include "platform/base/date_fields.h"
#include "platform/com/dispatch.h"
#include "platform/com/safe_array.h"
#include "query_engine/drivers/sqlite_link.h"
#include "query_engine/failure.h"
#include "query_engine/sql/sql_writer.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

[[noreturn]] void failForHostMember(TextView name, TextView detail = {}) {
    fail(u"The object with the rows doesn't support " + inQuotes(name) + (detail.empty() ? u"" : u": ") +
             detail +
             u". It needs Fields (with Count, and Item with Name, Type and Value), EOF and MoveNext.",
         engine_result::cannotOpen);
}

// A property or method of a host's object, looked up once.
class HostMember {
public:
    HostMember(CountedPtr<IDispatch> object, const char16_t* name) : object_(std::move(object)), name_(name) {
        exists_ = succeeded(object_->GetIDsOfNames(IID{}, &name, 1, userDefaultLocale, &id_));
    }
    bool exists() const noexcept { return exists_; }

    Variant call(VARIANT* argument = nullptr) const {
        if (!exists_) failForHostMember(name_);
        DISPPARAMS arguments{.arguments = argument, .count = argument ? 1u : 0u};
        Variant result;
        EXCEPINFO exception;
        const HRESULT outcome =
            object_->Invoke(id_, IID{}, userDefaultLocale, DISPATCH_METHOD | DISPATCH_PROPERTYGET, &arguments,
                            &result, &exception, nullptr);
        const Variant texts[] = {adoptText(exception.description), adoptText(exception.source),
                                 adoptText(exception.helpFile)};
        if (failed(outcome)) failForHostMember(name_, texts[0].textView());
        return result;
    }
    Variant callFor(VARTYPE type, VARIANT* argument = nullptr) const {
        Variant result = call(argument);
        if (result.vt != type && failed(variantChangeType(result, result, 0, type))) failForHostMember(name_);
        return result;
    }
    CountedPtr<IDispatch> object(VARIANT* argument = nullptr) const {
        const Variant result = call(argument);
        auto answered = queryInterface<IDispatch>(
            result.vt == VT_DISPATCH || result.vt == VT_UNKNOWN ? result.unknown : nullptr);
        if (!answered) failForHostMember(name_);
        return answered;
    }

private:
    static Variant adoptText(BSTR text) {
        Variant owner;
        owner.vt = VT_BSTR;
        owner.text = text;
        return owner;
    }

    CountedPtr<IDispatch> object_;
    TextView name_;
    DISPID id_ = DISPID_UNKNOWN;
    bool exists_;
};

// Type numbers of recordsets for columns that have no corresponding automation type.
enum RecordsetType : LONG {
    recordsetBinary = 128,
    recordsetNumeric = 131,
    recordsetDate = 133,
    recordsetTime = 134,
    recordsetTimestamp = 135,
    recordsetVarNumeric = 139,
    recordsetVarBinary = 204,
    recordsetLongVarBinary = 205
};

ValueType typeOfHostField(LONG type) {
    switch (type) {
        case VT_I1:
            return ValueType::int8s;
        case VT_UI1:
            return ValueType::int8u;
        case VT_I2:
            return ValueType::int16s;
        case VT_UI2:
            return ValueType::int16u;
        case VT_I4:
        case VT_INT:
            return ValueType::int32s;
        case VT_UI4:
        case VT_UINT:
            return ValueType::int32u;
        case VT_I8:
        case VT_UI8:
        case VT_R4:
        case VT_R8:
        case VT_DECIMAL:
        case recordsetNumeric:
        case recordsetVarNumeric:
            return ValueType::number;
        case VT_CY:
            return ValueType::currency;
        case VT_BOOL:
            return ValueType::boolean;
        case recordsetDate:
            return ValueType::date;
        case recordsetTime:
            return ValueType::time;
        case VT_DATE:
        case recordsetTimestamp:
            return ValueType::dateTime;
        case VT_ARRAY | VT_UI1:
        case recordsetBinary:
        case recordsetVarBinary:
        case recordsetLongVarBinary:
            return ValueType::blob;
        default:
            return ValueType::string;
    }
}

QEValue valueOfHostField(const VARIANT& given) {
    Variant value;
    if (failed(variantCopyIndirect(value, given)) || value.vt == VT_EMPTY || value.vt == VT_NULL) return {};
    if (value.vt == VT_BSTR) return QEValue::ofText(value.textView());
    if (value.vt == VT_BOOL) return QEValue::ofBoolean(value.boolean != 0);
    if (value.vt == VT_DATE) {
        const std::optional<DateFields> at = fieldsFromDate(value.date);
        if (!at) return {};
        return QEValue::ofMoment(QEValue::Kind::dateTime, {at->year, at->month, at->day,
                                                           (at->hour * 60 + at->minute) * 60 + at->second});
    }
    if (value.vt == (VT_ARRAY | VT_UI1) && value.array) {
        const SafeArrayAccess<BYTE> bytes(*value.array);
        QEValue blob;
        blob.kind = QEValue::Kind::bytes;
        blob.bytes.assign(bytes.elements().begin(), bytes.elements().end());
        return blob;
    }
    if (value.vt == VT_I8) return QEValue::ofInteger(value.i8);
    return succeeded(variantChangeType(value, value, 0, VT_R8)) ? QEValue::ofReal(value.r8) : QEValue();
}

// Moves to the first row. Returns false if the host's object refuses, because it has no rows, only goes
// forward or is closed.
bool moveToFirst(IDispatch& rows) {
    const HostMember moveFirst(&rows, u"MoveFirst");
    if (!moveFirst.exists()) return false;
    try {
        moveFirst.call();
        return true;
    } catch (const Failure&) {
        return false;
    }
}

// Whether there are no rows: the object is then at its beginning and its end at once.
bool isEmpty(IDispatch& rows) {
    const HostMember beginning(&rows, u"BOF");
    if (!beginning.exists()) return false;
    try {
        return beginning.callFor(VT_BOOL).boolean && HostMember(&rows, u"EOF").callFor(VT_BOOL).boolean;
    } catch (const Failure&) {
        return false;
    }
}

class HostCursor final : public Cursor {
public:
    explicit HostCursor(IDispatch& rows) : atEnd_(&rows, u"EOF"), moveNext_(&rows, u"MoveNext") {
        const CountedPtr<IDispatch> collection = HostMember(&rows, u"Fields").object();
        const HostMember item(collection, u"Item");
        const LONG count = HostMember(collection, u"Count").callFor(VT_I4).i4;
        if (count <= 0) fail(u"The object with the rows has no fields.", engine_result::cannotOpen);
        for (LONG i = 0; i < count; ++i) {
            Variant index(i);
            const CountedPtr<IDispatch> field = item.object(&index);
            const LONG type = HostMember(field, u"Type").callFor(VT_I4).i4;
            fields.push_back(fieldOfType(typeOfHostField(type)));
            hasType.push_back(type != VT_EMPTY && type != VT_NULL);
            // Marks 64-bit integers by their native type, because reports have no such type.
            if (type == VT_I8 || type == VT_UI8) fields.back().nativeType = u"bigint";
            fields.back().name = HostMember(field, u"Name").callFor(VT_BSTR).textView();
            values_.emplace_back(field, u"Value");
        }
        std::vector<CString*> names;
        for (QEField& field : fields) names.push_back(&field.name);
        nameApart(names, LetterCase::ignored);
        // If the object can't move to its first row, it is read from the current one.
        moveToFirst(rows);
    }

    bool fetch(std::span<QEValue> row) override {
        if (std::exchange(started_, true)) moveNext_.call();
        if (atEnd_.callFor(VT_BOOL).boolean) return false;
        for (std::size_t i = 0; i < row.size(); ++i) row[i] = valueOfHostField(values_[i].call());
        return true;
    }

    std::vector<QEField> fields;
    // False for a column whose type isn't known yet, because the host's object takes it from the values.
    std::vector<bool> hasType;

private:
    HostMember atEnd_;
    HostMember moveNext_;
    std::vector<HostMember> values_;
    bool started_ = false;
};

// Returns the lock for a host's object. Reports of several threads may share the object, which has only one
// current row.
std::shared_ptr<std::recursive_mutex> lockOf(const IDispatch& rows) {
    static std::mutex guard;
    static std::map<const IDispatch*, std::weak_ptr<std::recursive_mutex>> locks;
    const std::lock_guard held(guard);
    std::erase_if(locks, [](const auto& one) { return one.second.expired(); });
    std::weak_ptr<std::recursive_mutex>& known = locks[&rows];
    std::shared_ptr<std::recursive_mutex> lock = known.lock();
    if (!lock) known = lock = std::make_shared<std::recursive_mutex>();
    return lock;
}

class StoredHostRows final : public QEHostRows {
public:
    explicit StoredHostRows(IDispatch& rows) : rows_(&rows), lock_(lockOf(rows)) {
        const std::lock_guard held(*lock_);
        copy();
    }

    void expire() noexcept override { isExpired_ = true; }
    bool areOfSameObject(const QEHostRows& other) const noexcept override {
        return rows_ == static_cast<const StoredHostRows&>(other).rows_;
    }

    std::shared_ptr<TemporaryStore> store() {
        const std::lock_guard held(*lock_);
        // If the object can't be read again, keeps its old rows.
        if (isExpired_ && (moveToFirst(*rows_) || isEmpty(*rows_))) copy();
        isExpired_ = false;
        return store_;
    }
    // Returns the fields of the first copy, because the report knows only these.
    const std::vector<QEField>& fields() const noexcept { return fields_; }
    void giveTypesTo(std::vector<QEField>& fields) const {
        const std::lock_guard held(*lock_);
        for (QEField& field : fields) {
            const auto typed = std::ranges::find_if(typedFields_, [&](const QEField& present) {
                return isSameEngineName(present.name, field.name);
            });
            if (typed == typedFields_.end() || typed->type == field.type) continue;
            // Keeps the type of a field from which the report wants only the date or only the time.
            if (typed->type == ValueType::dateTime &&
                (field.type == ValueType::date || field.type == ValueType::time))
                continue;
            const CString name = field.name;
            field = *typed;
            field.name = name;
        }
    }

private:
    void copy() {
        HostCursor cursor(*rows_);
        if (!store_) fields_ = cursor.fields;
        const bool hasAll = std::ranges::all_of(fields_, [&](const QEField& field) {
            return std::ranges::any_of(cursor.fields, [&](const QEField& present) {
                return isSameEngineName(present.name, field.name);
            });
        });
        if (!hasAll) {
            fail(u"The rows have other fields now. Supply them again with SetDataSource.",
                 engine_result::cannotOpen);
        }
        const std::shared_ptr<TemporaryStore> made = createTemporaryStore();
        made->addTable(storedTableName(), cursor.fields, cursor.fields, cursor);
        store_ = made;
        typedFields_.clear();
        for (std::size_t i = 0; i < cursor.fields.size(); ++i) {
            if (cursor.hasType[i]) typedFields_.push_back(cursor.fields[i]);
        }
    }

    CountedPtr<IDispatch> rows_;
    std::shared_ptr<std::recursive_mutex> lock_;
    std::vector<QEField> fields_;
    std::vector<QEField> typedFields_;  // of the current rows, without fields of unknown type
    std::shared_ptr<TemporaryStore> store_;
    std::atomic<bool> isExpired_ = false;
};

}  // namespace

void copyHostRows(IDispatch& rows, QETable& table) {
    const auto stored = std::make_shared<StoredHostRows>(rows);
    table.fields = stored->fields();
    table.hostRows = stored;
}

LinkPtr linkOfHostRows(const QETable& table) {
    if (!table.hostRows) {
        fail(u"The table " + inQuotes(table.alias) +
                 u" has no rows. Supply them with SetDataSource before the report runs.",
             engine_result::cannotOpen);
    }
    return static_cast<StoredHostRows&>(*table.hostRows).store();
}

void followHostRows(QETable& table) {
    static_cast<const StoredHostRows&>(*table.hostRows).giveTypesTo(table.fields);
}

}  // namespace varnock::engine
