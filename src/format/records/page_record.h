// Writes one record of page data. Writes nothing more after the first error, which `end` returns:
//
//     return PageRecord(registry, 92, LengthWidth::two).int16(style).int32(colour).end();
#pragma once

#include <span>

#include "fields/formats/format_options.h"
#include "foundation/records/record_stream.h"

namespace varnock {

class PageRecord {
public:
    PageRecord(TslvStream& stream, WORD tag, LengthWidth width, WORD version = formatPageVersion)
        : stream_(stream),
          formerModes_(stream.modes()),
          error_(stream.beginRecord(tag, version, width)),
          isOpen_(!error_) {}
    // Writes this record with other modes than the stream's.
    PageRecord(TslvStream& stream, WORD tag, LengthWidth width, const TslvStream::Modes& modes)
        : stream_(stream), formerModes_(stream.modes()) {
        stream.setModes(modes);
        error_ = stream.beginRecord(tag, formatPageVersion, width);
        isOpen_ = !error_;
    }
    PageRecord(const PageRecord&) = delete;
    PageRecord& operator=(const PageRecord&) = delete;

    TslvStream& stream() const noexcept { return stream_; }

    PageRecord& int8(FieldValue auto value) { return fail(error_ ? error_ : stream_.writeInt8(value)); }
    PageRecord& int16(FieldValue auto value) { return fail(error_ ? error_ : stream_.writeInt16(value)); }
    PageRecord& int32(FieldValue auto value) { return fail(error_ ? error_ : stream_.writeInt32(value)); }
    // Writes 0 if the value is negative or doesn't fit.
    PageRecord& packed15(FieldValue auto value) {
        return fail(error_ ? error_ : stream_.writePackedInt15(value));
    }
    PageRecord& packed31(FieldValue auto value) {
        return fail(error_ ? error_ : stream_.writePackedInt31(value));
    }
    PageRecord& point(POINT value) { return packed31(value.x).packed31(value.y); }
    PageRecord& size(SIZE value) { return packed31(value.cx).packed31(value.cy); }
    PageRecord& float64(double value) { return fail(error_ ? error_ : stream_.writeDouble(value)); }
    PageRecord& string(TextView text) { return fail(error_ ? error_ : stream_.writeString(text)); }
    PageRecord& raw(std::span<const BYTE> bytes) {
        return fail(error_ ? error_ : stream_.writeRaw(bytes.data(), static_cast<DWORD>(bytes.size())));
    }

    PageRecord& fail(ErrorNumber error) noexcept {
        if (!error_) error_ = error;
        return *this;
    }
    ErrorNumber end() {
        if (std::exchange(isOpen_, false)) fail(stream_.endRecord());
        stream_.setModes(formerModes_);
        return error_;
    }

private:
    TslvStream& stream_;
    TslvStream::Modes formerModes_;
    ErrorNumber error_;
    bool isOpen_ = false;
};

}  // namespace varnock
