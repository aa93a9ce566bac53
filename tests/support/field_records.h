// Saves field definitions to records and loads them, also from records that are cut short like those of older
// versions.
#pragma once

#include <gtest/gtest.h>

#include "fields/definitions/field_definition.h"
#include "support/memory_stream.h"
#include "support/text.h"

namespace varnock {

using RecordBytes = std::vector<BYTE>;

inline RecordBytes recordOf(const RDFieldDefinition& field) {
    TslvStream stream = memoryStream();
    EXPECT_EQ(field.save(stream), errors::none);
    return bytesOfStream(stream);
}

inline ErrorNumber loadFrom(const RecordBytes& record, RDFieldDefinition& field) {
    TslvStream stream = streamOverBytes(record);
    return field.load(stream);
}

// A field's record that can be cut to any length. Its length field, which must have four bytes, is corrected.
class CutRecord {
public:
    explicit CutRecord(RecordBytes record) : record_(std::move(record)) {
        while (lengthAt(body_) != record_.size() - body_) ++body_;
    }
    std::size_t bodyLength() const { return record_.size() - body_; }
    RecordBytes cutTo(std::size_t length) const {
        RecordBytes record(record_.begin(), record_.begin() + static_cast<std::ptrdiff_t>(body_ + length));
        for (std::size_t i = 1; i <= 4; ++i) {
            record[body_ - i] = static_cast<BYTE>(length >> (8 * (i - 1))) ^ TslvStream::initialMask;
        }
        return record;
    }

private:
    std::size_t lengthAt(std::size_t end) const {
        std::size_t length = 0;
        for (std::size_t i = end - 4; i < end; ++i) {
            length = length << 8 | static_cast<BYTE>(record_.at(i) ^ TslvStream::initialMask);
        }
        return length;
    }

    RecordBytes record_;
    std::size_t body_ = 5;
};

}  // namespace varnock
