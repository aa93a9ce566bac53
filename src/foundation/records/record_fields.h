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
//     }
//
//     ErrorNumber RDSortField::save(TslvStream& stream) const { return saveRecord(stream, sortFieldRecord, *this); }
//     ErrorNumber RDSortField::load(TslvStream& stream) { return loadRecord(stream, sortFieldRecord, *this); }
//
// The first error sticks: later fields do nothing, and closing the record answers it.
#pragma once

#include <type_traits>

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
        : stream_(stream), direction_(direction), version_(version) {}

    bool loading() const noexcept { return direction_ == Direction::load; }
    // When loading, the version of the record in the file.
    WORD version() const noexcept { return version_; }
    TslvStream& stream() const noexcept { return stream_; }
    ErrorNumber error() const noexcept { return error_; }
    void fail(ErrorNumber error) {
        if (!error_) error_ = error;
    }

    // From here on, a field that the record no longer holds keeps its value.
    void whileBytesRemain() noexcept { optional_ = true; }
    // True when the next field will be moved: for conditions between fields.
    bool more() const { return !error_ && (!loading() || !optional_ || stream_.remainingInRecord() > 0); }

    // Integers, enumerations and booleans of any width, moved in the width that the method names.
    template <class T> void int8(T& value) { move<BYTE>(value, &TslvStream::readInt8, &TslvStream::writeInt8); }
    template <class T> void int16(T& value) { move<WORD>(value, &TslvStream::readInt16, &TslvStream::writeInt16); }
    template <class T> void int32(T& value) { move<DWORD>(value, &TslvStream::readInt32, &TslvStream::writeInt32); }
    template <class T> void int64(T& value) {
        move<std::uint64_t>(value, &TslvStream::readInt64, &TslvStream::writeInt64);
    }
    template <class T> void packed15(T& value) {
        move<WORD, LONG>(value, &TslvStream::readPackedInt15, &TslvStream::writePackedInt15);
    }
    template <class T> void packed31(T& value) {
        move<LONG, std::int64_t>(value, &TslvStream::readPackedInt31, &TslvStream::writePackedInt31);
    }
    void string(CString& value);
    void rect(RECT& value);
    void pair(LONG& first, LONG& second);
    void raw(void* bytes, DWORD count);
    // A field that is written but has no meaning when read.
    template <class T> void constant16(T written) {
        T value = written;
        int16(value);
    }

    // A record inside this one, described by the object's own `fields`.
    template <class T> void record(const RecordKind& kind, T& object);
    // For what has no description: the function moves its bytes itself.
    template <class Load, class Save> void custom(Load&& load, Save&& save) {
        if (more()) fail(loading() ? load(stream_) : save(stream_));
    }

private:
    template <class Read, class Written = Read, class T>
    void move(T& value, ErrorNumber (TslvStream::*read)(Read&), ErrorNumber (TslvStream::*write)(Written)) {
        if (!more()) return;
        if (loading()) {
            Read stored{};
            error_ = (stream_.*read)(stored);
            // A narrow stored value keeps its sign in a wider signed field.
            if (!error_) {
                if constexpr (std::is_same_v<T, bool>) {
                    value = stored != 0;
                } else if constexpr (std::is_signed_v<T> && sizeof(T) > sizeof(Read)) {
                    value = static_cast<T>(static_cast<std::make_signed_t<Read>>(stored));
                } else {
                    value = static_cast<T>(stored);
                }
            }
        } else {
            error_ = (stream_.*write)(static_cast<Written>(value));
        }
    }

    TslvStream& stream_;
    Direction direction_;
    WORD version_;
    bool optional_ = false;
    ErrorNumber error_;
};

// `object.fields(RecordFields&)` only reads the object when saving.
template <class T>
ErrorNumber saveRecord(TslvStream& stream, const RecordKind& kind, const T& object) {
    if (ErrorNumber error = stream.beginRecord(kind.tag, kind.version, kind.width)) return error;
    RecordFields fields(stream, RecordFields::Direction::save, kind.version);
    const_cast<T&>(object).fields(fields);
    const ErrorNumber closed = stream.endRecord();
    return fields.error() ? fields.error() : closed;
}

// recordNotFound when the stop tag comes first; the stream then stands before it.
template <class T>
ErrorNumber loadRecord(TslvStream& stream, const RecordKind& kind, T& object) {
    WORD version = kind.version;
    DWORD length = 0;
    if (ErrorNumber error = stream.openRecord(kind.tag, version, kind.stopTag, length)) return error;
    RecordFields fields(stream, RecordFields::Direction::load, version);
    object.fields(fields);
    const ErrorNumber closed = stream.closeRecord();
    return fields.error() ? fields.error() : closed;
}

template <class T>
void RecordFields::record(const RecordKind& kind, T& object) {
    if (more()) fail(loading() ? loadRecord(stream_, kind, object) : saveRecord(stream_, kind, object));
}

// Records that only mark a place: no length field, no body.
ErrorNumber saveMark(TslvStream& stream, WORD tag, WORD version = TslvStream::reportVersion);
ErrorNumber loadMark(TslvStream& stream, WORD tag, WORD stopTag = TslvStream::defaultStopTag);

}  // namespace varnock
