// The tagged-record stream in which every engine object saves itself. Records nest; readers skip what
// they don't know, and what a closed record holds beyond the fields they read.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "foundation/files/file_base.h"

namespace varnock {

class CZDoc;
class CZFileBuffer;
class CZZFileBufferCompressor;

// Width in bytes of a record's length field. A record without one has no body.
enum class LengthWidth : BYTE { none = 0, one = 1, two = 2, four = 4 };

class TslvStream : public CZObject {
public:
    // The version that most records carry, and the tag at which their readers stop looking.
    static constexpr WORD reportVersion = 0x0700;
    static constexpr WORD defaultStopTag = 101;
    static constexpr WORD headerTag = 0xFFFF;

    // What the creator of a stream settles before its first record.
    struct Modes {
        bool countedStrings = false;  // strings carry their lengths
        bool alwaysVersion = false;   // write a version word even when it is the stream's own
        bool masked = false;
        bool shortLengths = true;     // off: length fields of 1 and 2 bytes become 4
    };

    // Takes over the file; none is attached later.
    TslvStream(std::unique_ptr<CZFileBase> file, WORD formatVersion, WORD creatorFlags = 0);
    ~TslvStream() override;
    TslvStream(const TslvStream&) = delete;
    TslvStream& operator=(const TslvStream&) = delete;

    ErrorNumber attachFile(std::unique_ptr<CZFileBase> file);
    void setModes(const Modes& modes);
    const Modes& modes() const noexcept;
    // The document that the header record exchanges its words and key with.
    void setDocument(CZDoc* document);
    CZDoc* document() const noexcept;
    void closeFileAtEnd(bool close);
    WORD formatVersion() const noexcept;
    WORD creatorFlags() const noexcept;
    ErrorNumber flush();
    ErrorNumber rewind();
    std::array<BYTE, 16> getHeaderBytes() const;

    // Writing.
    ErrorNumber beginRecord(WORD tag, WORD version, LengthWidth width);
    ErrorNumber endRecord();
    ErrorNumber writeInt8(BYTE value);
    ErrorNumber writeInt16(WORD value);
    ErrorNumber writeInt32(DWORD value);
    ErrorNumber writeInt64(std::uint64_t value);
    // Values that don't fit are written as 0.
    ErrorNumber writePackedInt15(LONG value);
    ErrorNumber writePackedInt31(std::int64_t value);
    ErrorNumber writePackedInt31Pair(LONG first, LONG second);
    ErrorNumber writePackedRect(const RECT& rectangle);
    ErrorNumber writeString(TextView text);
    // Only in counted mode does a missing string differ from an empty one.
    ErrorNumber writeMissingString();
    ErrorNumber writeBytesWithLength(const void* bytes, DWORD count);
    ErrorNumber writeRaw(const void* bytes, DWORD count);
    virtual ErrorNumber writeFileHeader();
    ErrorNumber beginCompressedWrite();
    ErrorNumber commitCompressed();

    // Reading. `version` is the newest that the caller knows and becomes the record's own; `consumed`
    // grows by every byte that the call passes.
    ErrorNumber openRecord(WORD tag, WORD& version, WORD stopTag, DWORD& length, DWORD* consumed = nullptr);
    ErrorNumber closeRecord();
    DWORD remainingInRecord() const;
    ErrorNumber readRecordHeader(WORD& tag, WORD& version, DWORD& length, DWORD* consumed = nullptr);
    ErrorNumber peekRecordTag(WORD tag, bool& matches);
    ErrorNumber isFileHeaderNext(bool& matches);
    // The next record's tag and nothing else; the stream stays before the record.
    ErrorNumber peekNextTag(WORD& tag);
    ErrorNumber readInt8(BYTE& value);
    ErrorNumber readInt16(WORD& value);
    ErrorNumber readInt32(DWORD& value);
    ErrorNumber readInt64(std::uint64_t& value);
    ErrorNumber readPackedInt15(WORD& value);
    ErrorNumber readPackedInt31(LONG& value);
    ErrorNumber readPackedInt31Pair(LONG& first, LONG& second);
    ErrorNumber readPackedRect(RECT& rectangle);
    ErrorNumber readString(CString& text, bool* missing = nullptr);
    ErrorNumber readRaw(void* buffer, DWORD count);
    ErrorNumber skipBytes(DWORD count);
    virtual ErrorNumber readFileHeader();
    ErrorNumber beginCompressedRead();
    ErrorNumber endCompressedRead();
    DWORD getPosition() const;
    ErrorNumber seek(std::int64_t offset, CZFileBase::Origin origin, DWORD& position);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace varnock
