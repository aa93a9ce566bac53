// One description of a record's fields serves saving and loading:
//
//     constexpr RecordKind sortFieldRecord{.tag = 41, .version = 0x0701, .width = LengthWidth::two};
//
//     void RDSortField::fields(RecordFields& record) {
//         record.int16(direction_);
//         record.packed15(kind_);
//         record.string(name_);
//         record.whileBytesRemain();  // fields that older files lack keep their defaults
//         record.int32(limit_);
//         record.list16(colours_, [&](COLORREF& colour) { record.int32(colour); });
//     }
//
//     ErrorNumber RDSortField::save(TslvStream& stream) const { return saveRecord(stream, sortFieldRecord,
//     *this); } ErrorNumber RDSortField::load(TslvStream& stream) { return loadRecord(stream,
//     sortFieldRecord, *this); }
//
// The first error sticks: later fields do nothing, and closing the record answers it.
#pragma once

#include "foundation/records/record_stream.h"

namespace varnock {

struct RecordKind {
    WORD tag;
    WORD version = TslvStream::reportVersion;
    LengthWidth width = LengthWidth::two;
    WORD stopTag = TslvStream::defaultStopTag;
};

class RecordFields {
public:
    enum class Direction { load, save };

    RecordFields(TslvStream& stream, Direction direction, WORD version = TslvStream::reportVersion)
        : stream_(stream), loading_(direction == Direction::load), version_(version) {}

    bool loading() const noexcept { return loading_; }
    // When loading, the version of the record in the file.
    WORD version() const noexcept { return version_; }
    TslvStream& stream() const noexcept { return stream_; }
    ErrorNumber error() const noexcept { return error_; }
    void fail(ErrorNumber error) noexcept {
        if (!error_) error_ = error;
    }

    // From here on, a field that the record no longer holds keeps its value.
    void whileBytesRemain() noexcept { optional_ = loading_; }
    // True when the next field will be moved: for conditions between fields.
    bool more() const noexcept { return !error_ && (!optional_ || stream_.remainingInRecord() > 0); }

    // Integers, enumerations and booleans of any size, moved in the width that the method names.
    template <FieldValue T>
    void int8(T& value) {
        if (more()) error_ = loading_ ? stream_.readInt8(value) : stream_.writeInt8(value);
    }
    template <FieldValue T>
    void int16(T& value) {
        if (more()) error_ = loading_ ? stream_.readInt16(value) : stream_.writeInt16(value);
    }
    template <FieldValue T>
    void int32(T& value) {
        if (more()) error_ = loading_ ? stream_.readInt32(value) : stream_.writeInt32(value);
    }
    template <FieldValue T>
    void int64(T& value) {
        if (more()) error_ = loading_ ? stream_.readInt64(value) : stream_.writeInt64(value);
    }
    template <FieldValue T>
    void packed15(T& value) {
        if (more()) error_ = loading_ ? stream_.readPackedInt15(value) : stream_.writePackedInt15(value);
    }
    template <FieldValue T>
    void packed31(T& value) {
        if (more()) error_ = loading_ ? stream_.readPackedInt31(value) : stream_.writePackedInt31(value);
    }
    void float64(double& value) {
        if (more()) error_ = loading_ ? stream_.readDouble(value) : stream_.writeDouble(value);
    }
    void string(CString& value) {
        if (more()) error_ = loading_ ? stream_.readString(value) : stream_.writeString(value);
    }
    void raw(void* bytes, DWORD count) {
        if (more()) error_ = loading_ ? stream_.readRaw(bytes, count) : stream_.writeRaw(bytes, count);
    }
    // Corners and sizes, each number packed into 31 bits.
    void packedRect(RECT& value) {
        if (more()) error_ = loading_ ? stream_.readPackedRect(value) : stream_.writePackedRect(value);
    }
    void packedPair(LONG& first, LONG& second) {
        if (more()) {
            error_ = loading_ ? stream_.readPackedInt31Pair(first, second)
                              : stream_.writePackedInt31Pair(first, second);
        }
    }

    // Fields that are written for older readers and have no meaning when read.
    void spare16(WORD written = 0) { int16(written); }
    void spare32(DWORD written = 0) { int32(written); }
    void spareString() {
        CString unused;
        string(unused);
    }

    // A count, then every element through the function.
    template <class T, class Element>
    void list16(std::vector<T>& elements, Element&& element) {
        list<WORD>(elements, element);
    }
    template <class T, class Element>
    void list32(std::vector<T>& elements, Element&& element) {
        list<DWORD>(elements, element);
    }

    // A record inside this one, described by the object's own `fields` or by a function.
    template <class Fields>
    void record(const RecordKind& kind, Fields&& fields);
    // For what has no description: the functions move their bytes themselves.
    template <class Load, class Save>
    void custom(Load&& load, Save&& save) {
        if (more()) error_ = loading_ ? load(stream_) : save(stream_);
    }

private:
    template <class Count, class T, class Element>
    void list(std::vector<T>& elements, Element& element) {
        Count count = static_cast<Count>(elements.size());
        if (count != elements.size()) fail(errors::notSupported);
        if (!more()) return;
        if constexpr (sizeof(Count) == sizeof(WORD)) {
            int16(count);
        } else {
            int32(count);
        }
        // The count of a damaged file is only believed while its elements are there.
        if (loading_) elements.clear();
        for (Count index = 0; index < count && more(); ++index) {
            if (loading_) elements.emplace_back();
            element(elements[index]);
        }
    }

    TslvStream& stream_;
    bool loading_;
    bool optional_ = false;
    WORD version_;
    ErrorNumber error_;
};

namespace detail {
template <class Fields>
void moveFields(Fields& fields, RecordFields& record) {
    if constexpr (std::is_invocable_v<Fields&, RecordFields&>) {
        fields(record);
    } else {
        fields.fields(record);
    }
}
}  // namespace detail

// `object.fields(RecordFields&)` only reads the object when saving.
template <class Fields>
ErrorNumber saveRecord(TslvStream& stream, const RecordKind& kind, const Fields& object) {
    if (ErrorNumber error = stream.beginRecord(kind.tag, kind.version, kind.width)) return error;
    RecordFields record(stream, RecordFields::Direction::save, kind.version);
    detail::moveFields(const_cast<Fields&>(object), record);
    const ErrorNumber closed = stream.endRecord();
    return record.error() ? record.error() : closed;
}

// recordNotFound when the stop tag comes first; the stream then stands before it.
template <class Fields>
ErrorNumber loadRecord(TslvStream& stream, const RecordKind& kind, Fields&& object) {
    WORD version = kind.version;
    if (ErrorNumber error = stream.openRecord(kind.tag, version, kind.stopTag)) {
        if (error == errors::wrongVersion) stream.closeRecord().ignore();
        return error;
    }
    RecordFields record(stream, RecordFields::Direction::load, version);
    detail::moveFields(object, record);
    const ErrorNumber closed = stream.closeRecord();
    return record.error() ? record.error() : closed;
}

template <class Fields>
void RecordFields::record(const RecordKind& kind, Fields&& fields) {
    if (more()) error_ = loading_ ? loadRecord(stream_, kind, fields) : saveRecord(stream_, kind, fields);
}

// Records that only mark a place: no length field, no body.
inline ErrorNumber saveMark(TslvStream& stream, WORD tag, WORD version = TslvStream::reportVersion) {
    const ErrorNumber error = stream.beginRecord(tag, version, LengthWidth::none);
    return error ? error : stream.endRecord();
}
inline ErrorNumber loadMark(TslvStream& stream, WORD tag, WORD stopTag = TslvStream::defaultStopTag) {
    WORD version = TslvStream::reportVersion;
    const ErrorNumber error = stream.openRecord(tag, version, stopTag);
    return error ? error : stream.closeRecord();
}

}  // namespace varnock
