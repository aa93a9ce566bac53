// One description of a record's fields serves saving and loading. A class names its records and moves its
// members in the order in which they are stored; a reader of the code sees the layout at a glance:
//
//     constexpr RecordKind sortRecord{.tag = 41, .version = 0x0701, .width = LengthWidth::two};
//     constexpr RecordKind colourRecord{.tag = 42, .width = LengthWidth::one};
//
//     void SortField::fields(RecordFields& record) {
//         record.int16(direction_);                        // a bool, an enumeration or a number
//         record.check(direction_ <= Direction::largest);  // refuses what no sound file holds
//         record.packed15(priority_);
//         record.string(name_);
//         record.spare16();                                // kept for older readers
//         record.record(colourRecord, colour_);            // a record inside this one
//         record.list16(limits_, [&](LONG& limit) { record.int32(limit); });
//         record.list16(groups_, groupRecord);             // each element a record
//         if (record.version() >= 0x0701) record.int32(depth_);
//         record.whileBytesRemain();                       // older files may end anywhere from here on,
//         record.float64(factor_);                         // and leave the members as they are
//     }
//     ErrorNumber SortField::save(TslvStream& stream) const { return saveRecord(stream, sortRecord, *this); }
//     ErrorNumber SortField::load(TslvStream& stream) { return loadRecord(stream, sortRecord, *this); }
//
// What takes several records in a row is described the same way, and moved by saveFields and loadFields:
//
//     void Ruler::fields(RecordFields& record) {
//         WORD count = static_cast<WORD>(lines_.size());
//         record.record(countRecord, [&](RecordFields& inner) { inner.int16(count); });
//         record.elements(lines_, count, lineRecord);
//         record.object(printer_);  // moves itself, by its own load and save
//         record.mark(265);         // an empty record at the end
//     }
//
// Objects may stand behind unique_ptr or CountedPtr: loading makes those that are missing. A base class's
// fields are moved by calling its `fields` first; where they have a record of their own, by a function:
//
//     record.record(baseRecord, [&](RecordFields& inner) { Base::fields(inner); });
//
// The first error sticks: later fields do nothing, and saving or loading the record answers it.
#pragma once

#include "foundation/records/record_stream.h"

namespace varnock {

struct RecordKind {
    WORD tag;
    // Written into the record; the newest that is read.
    WORD version = TslvStream::reportVersion;
    LengthWidth width = LengthWidth::two;
    // Looking for the record ends before one with this tag.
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
    // What was loaded must make sense: a wrong value fails with invalidRecord.
    void check(bool sound) noexcept {
        if (loading_ && !sound) fail(errors::invalidRecord);
    }

    // From here on, a field that the record no longer holds keeps its value.
    void whileBytesRemain() noexcept { optional_ = loading_; }
    // True when the next field will be moved: for fields that are there together or not at all.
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
    // Numbers that are mostly small; negative ones come back as 0.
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

    // A count, then the elements: each through a function that takes it, or as a record of the given kind.
    template <class T, class Element>
    void list16(std::vector<T>& elements, Element&& element) {
        list<WORD>(elements, element);
    }
    template <class T, class Element>
    void list32(std::vector<T>& elements, Element&& element) {
        list<DWORD>(elements, element);
    }
    // For a count that stands elsewhere; only loading needs `count`.
    template <class T, class Element>
    void elements(std::vector<T>& elements, DWORD count, Element&& element);

    // A record inside this one or next in the stream, described by the object's own `fields` or by a
    // function.
    template <class Fields>
    void record(const RecordKind& kind, Fields&& fields);
    // Like `record`, for a record that may be missing: `present` tells whether to save it, and whether it was
    // there.
    template <class Fields>
    void optionalRecord(const RecordKind& kind, bool& present, Fields&& fields);
    // A record that holds nothing, and only marks a place.
    void mark(const RecordKind& kind) {
        record(kind, [](RecordFields&) {});
    }
    void mark(WORD tag) { mark({.tag = tag, .width = LengthWidth::none}); }

    // What moves itself: by its own `load` and `save`, or by two functions that take the stream.
    template <class Object>
    void object(Object& object);
    template <class Load, class Save>
    void custom(Load&& load, Save&& save) {
        if (more()) error_ = loading_ ? load(stream_) : save(stream_);
    }

private:
    template <class Count, class T, class Element>
    void list(std::vector<T>& elements, Element& element);

    TslvStream& stream_;
    bool loading_;
    bool optional_ = false;
    WORD version_;
    ErrorNumber error_;
};

namespace detail {

template <class T>
concept ObjectPointer = requires(T& pointer) {
    typename std::pointer_traits<T>::element_type;
    pointer.get();
    *pointer;
};

// The object behind a pointer, which loading makes when it is missing.
template <class T>
auto* pointedObject(T& pointer, RecordFields& record) {
    if constexpr (std::is_default_constructible_v<typename std::pointer_traits<T>::element_type>) {
        if (!pointer && record.loading()) pointer = T(new typename std::pointer_traits<T>::element_type);
    }
    if (!pointer) record.fail(errors::notSupported);
    return pointer.get();
}

template <class Fields>
void moveFields(Fields& fields, RecordFields& record) {
    if constexpr (std::is_invocable_v<Fields&, RecordFields&>) {
        fields(record);
    } else if constexpr (ObjectPointer<Fields>) {
        if (auto* object = pointedObject(fields, record)) object->fields(record);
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

// Fields and records in a row, without a record around them.
template <class Fields>
ErrorNumber saveFields(TslvStream& stream, const Fields& object) {
    RecordFields record(stream, RecordFields::Direction::save);
    detail::moveFields(const_cast<Fields&>(object), record);
    return record.error();
}
template <class Fields>
ErrorNumber loadFields(TslvStream& stream, Fields&& object) {
    RecordFields record(stream, RecordFields::Direction::load);
    detail::moveFields(object, record);
    return record.error();
}

// `mark` is a tag or a whole kind.
template <class Mark>
ErrorNumber saveMark(TslvStream& stream, const Mark& mark) {
    return saveFields(stream, [&](RecordFields& record) { record.mark(mark); });
}
template <class Mark>
ErrorNumber loadMark(TslvStream& stream, const Mark& mark) {
    return loadFields(stream, [&](RecordFields& record) { record.mark(mark); });
}

template <class Fields>
void RecordFields::record(const RecordKind& kind, Fields&& fields) {
    if (more()) error_ = loading_ ? loadRecord(stream_, kind, fields) : saveRecord(stream_, kind, fields);
}

template <class Fields>
void RecordFields::optionalRecord(const RecordKind& kind, bool& present, Fields&& fields) {
    if (loading_) {
        present = false;
        if (more()) error_ = stream_.findRecord(kind.tag, present, kind.stopTag);
    }
    if (present) record(kind, fields);
}

template <class Object>
void RecordFields::object(Object& object) {
    if (!more()) return;
    if constexpr (detail::ObjectPointer<Object>) {
        if (auto* pointed = detail::pointedObject(object, *this)) this->object(*pointed);
    } else {
        error_ = loading_ ? object.load(stream_) : object.save(stream_);
    }
}

template <class Count, class T, class Element>
void RecordFields::list(std::vector<T>& elements, Element& element) {
    if (!more()) return;
    Count count = static_cast<Count>(elements.size());
    if (count != elements.size()) return fail(errors::notSupported);
    if constexpr (sizeof(Count) == sizeof(WORD)) {
        int16(count);
    } else {
        int32(count);
    }
    this->elements(elements, count, element);
}

template <class T, class Element>
void RecordFields::elements(std::vector<T>& elements, DWORD count, Element&& element) {
    if (error_) return;
    const auto move = [&](T& value) {
        if constexpr (std::is_convertible_v<Element, const RecordKind&>) {
            record(element, value);
        } else {
            element(value);
        }
    };
    // A list that has begun is there as a whole.
    const bool optional = std::exchange(optional_, false);
    if (!loading_) {
        for (T& value : elements) move(value);
    } else {
        elements.clear();
        while (elements.size() < count && !error_) {
            // The count of a damaged file is only believed while its elements are there.
            const DWORD start = stream_.getPosition();
            move(elements.emplace_back());
            check(stream_.getPosition() != start);
        }
    }
    optional_ = optional;
}

}  // namespace varnock
