// Descriptions of records, each for both saving and loading. A class declares the kinds of its records, and
// lists its members in the order in which they are stored:
//
//     constexpr RecordKind sortRecord{.tag = 41, .version = 0x0701, .width = LengthWidth::two};
//     constexpr RecordKind colourRecord{.tag = 42, .width = LengthWidth::one};
//
//     void SortField::fields(RecordFields& record) {
//         record.int16(direction_);                        // a bool, an enumeration or a number
//         record.check(direction_ <= Direction::largest);  // loading fails if this is false
//         record.packed15(priority_);
//         record.string(name_);
//         record.spare16();                                // unused, written for older readers
//         record.record(colourRecord, colour_);            // a record inside this one
//         record.list16(limits_, [&](LONG& limit) { record.int32(limit); });
//         record.list16(groups_, groupRecord);             // each element a record
//         if (record.version() >= 0x0701) record.int32(depth_);
//         record.whileBytesRemain();                       // older records may end from here on:
//         record.float64(factor_);                         // then the member keeps its value
//     }
//     ErrorNumber SortField::save(TslvStream& stream) const { return saveRecord(stream, sortRecord, *this); }
//     ErrorNumber SortField::load(TslvStream& stream) { return loadRecord(stream, sortRecord, *this); }
//
// Several records in a row are described in the same way, but saved and loaded by saveFields and loadFields:
//
//     void Ruler::fields(RecordFields& record) {
//         WORD count = static_cast<WORD>(lines_.size());
//         record.record(countRecord, [&](RecordFields& inner) { inner.int16(count); });
//         record.elements(lines_, count, lineRecord);
//         record.object(printer_);  // calls the object's own load and save
//         record.mark(265);         // an empty record at the end
//     }
//
// Objects may be given as unique_ptr or CountedPtr: if it is null, loading creates the object. For the fields
// of a base class, call its `fields` first or, if they have a record of their own, use a function:
//
//     record.record(baseRecord, [&](RecordFields& inner) { Base::fields(inner); });
//
// After the first error, later fields do nothing, and saving or loading the record returns that error.
#pragma once

#include "foundation/records/record_stream.h"

namespace varnock {

struct RecordKind {
    WORD tag;
    // The version to write into the record, and the newest that can be read.
    WORD version = TslvStream::reportVersion;
    LengthWidth width = LengthWidth::two;
    // The search for the record stops at a record with this tag.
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
    // Fails with invalidRecord if a loaded value isn't valid.
    void check(bool sound) noexcept {
        if (loading_ && !sound) fail(errors::invalidRecord);
    }

    // Makes all following fields optional: if the record ends before a field, the member keeps its value.
    void whileBytesRemain() noexcept { optional_ = loading_; }
    // Whether the next field will be loaded or saved. False after an error, or if the record being loaded
    // ends before an optional field.
    bool more() const noexcept { return !error_ && (!optional_ || stream_.remainingInRecord() > 0); }

    // Load or save integers, enumerations and booleans of any size. The record has the number of bits in the
    // name.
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
    // Load or save a number with at most 15 or 31 bits, in half the room if it is small. Negative and larger
    // numbers are saved as 0.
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
    // For rectangles and pairs of numbers, each stored like `packed31`.
    void packedRect(RECT& value) {
        if (more()) error_ = loading_ ? stream_.readPackedRect(value) : stream_.writePackedRect(value);
    }
    void packedPair(LONG& first, LONG& second) {
        if (more()) {
            error_ = loading_ ? stream_.readPackedInt31Pair(first, second)
                              : stream_.writePackedInt31Pair(first, second);
        }
    }

    // For fields that are written for older readers, and ignored when loading.
    void spare16(WORD written = 0) { int16(written); }
    void spare32(DWORD written = 0) { int32(written); }
    void spareString() {
        CString unused;
        string(unused);
    }

    // Load or save the number of elements, then the elements. `element` is a function to call with each, or
    // the kind of record that each has.
    template <class T, class Element>
    void list16(std::vector<T>& elements, Element&& element) {
        list<WORD>(elements, element);
    }
    template <class T, class Element>
    void list32(std::vector<T>& elements, Element&& element) {
        list<DWORD>(elements, element);
    }
    // Loads or saves elements whose number is stored elsewhere. Only loading needs `count`.
    template <class T, class Element>
    void elements(std::vector<T>& elements, DWORD count, Element&& element);

    // Loads or saves a record, inside this one or next in the stream. `fields` is a function that describes
    // it, or an object with a member function `fields`.
    template <class Fields>
    void record(const RecordKind& kind, Fields&& fields);
    // Like `record`, for a record that may be missing: `present` tells whether to save it and, after loading,
    // whether it was there.
    template <class Fields>
    void optionalRecord(const RecordKind& kind, bool& present, Fields&& fields);
    // Loads or saves an empty record, which only marks a place.
    void mark(const RecordKind& kind) {
        record(kind, [](RecordFields&) {});
    }
    void mark(WORD tag) { mark({.tag = tag, .width = LengthWidth::none}); }

    // Load or save an object by its own `load` and `save`, or by two functions that take the stream.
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

// Returns the object that the pointer refers to. If it is null, loading creates the object.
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

// Saves an object in a record. The object's `fields` isn't a const function, but must not change the object
// when saving.
template <class Fields>
ErrorNumber saveRecord(TslvStream& stream, const RecordKind& kind, const Fields& object) {
    if (ErrorNumber error = stream.beginRecord(kind.tag, kind.version, kind.width)) return error;
    RecordFields record(stream, RecordFields::Direction::save, kind.version);
    detail::moveFields(const_cast<Fields&>(object), record);
    const ErrorNumber closed = stream.endRecord();
    return record.error() ? record.error() : closed;
}

// Loads an object from its record. If the stop tag comes first, returns recordNotFound, with the stream
// before that tag.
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

// Save or load the fields of an object without enclosing them in a record, unlike `saveRecord` and
// `loadRecord`.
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

// Save and load an empty record. `mark` is its tag or its whole kind.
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
    // Elements aren't optional: a record has a list as a whole or not at all.
    const bool optional = std::exchange(optional_, false);
    if (!loading_) {
        for (T& value : elements) move(value);
    } else {
        elements.clear();
        while (elements.size() < count && !error_) {
            // Fails if an element has no bytes: a damaged file may have a large count, and nothing after it.
            const DWORD start = stream_.getPosition();
            move(elements.emplace_back());
            check(stream_.getPosition() != start);
        }
    }
    optional_ = optional;
}

}  // namespace varnock
