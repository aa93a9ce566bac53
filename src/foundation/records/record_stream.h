// The stream of tagged records in which every engine object saves itself. Records can be nested. Readers skip
// unknown records, and unread fields at the end of a record.
#pragma once

#include <string>
#include <vector>

#include "foundation/buffers/file_buffer.h"
#include "foundation/objects/stored_value.h"
#include "platform/base/byte_order.h"
#include "platform/crypto/aes.h"

namespace varnock {

// The document that a record stream belongs to. It has the file format and, if the file is encrypted, the
// key.
class RecordDocument {
public:
    struct FileFormat {
        WORD headerVersion = 0;  // 0: compressed sections are not enciphered
        WORD second = 1;
        WORD third = 256;
    };

    virtual const FileFormat& fileFormat() const = 0;
    virtual void setFileFormat(const FileFormat& format) = 0;
    // The key of compressed sections; none when no key is set.
    virtual const CipherBlock* sectionKey() const = 0;

    // Returns the header version for new streams: without a key, their sections aren't enciphered.
    WORD writtenHeaderVersion() const { return sectionKey() ? 1 : 0; }

protected:
    ~RecordDocument() = default;
};

// Width in bytes of a record's length field. A record without one has no body.
enum class LengthWidth : BYTE { none = 0, one = 1, two = 2, four = 4 };

// The types in memory that a number in a record can have.
template <class T>
concept FieldValue = std::is_integral_v<T> || std::is_enum_v<T>;

class TslvStream : public CZObject {
public:
    // Defaults: the version of most records, and the tag at which `openRecord` gives up its search.
    static constexpr WORD reportVersion = 0x0700;
    static constexpr WORD defaultStopTag = 101;
    static constexpr WORD headerTag = 0xFFFF;

    // Every byte of a stream is combined with this mask by XOR, and the body of a record with the flag
    // `bodyIsMasked` also with the low byte of its tag. The mask isn't 0, so that zeros in a damaged file
    // aren't read as many empty records.
    static constexpr BYTE initialMask = 0x5C;
    // The initial vector of compressed sections, unless a header record has another.
    static constexpr CipherBlock defaultHeaderBytes{0x3A, 0x91, 0x5E, 0xC7, 0x08, 0xF4, 0x6B, 0xD2,
                                                    0x1D, 0xA6, 0x79, 0x40, 0xE3, 0x2C, 0xB5, 0x8F};

    // Settings that the creator of a stream makes before its first record.
    struct Modes {
        bool countedStrings = false;  // strings carry their lengths
        bool alwaysVersion = false;   // store a record's version even if it is that of the stream
        bool masked = false;
        bool shortLengths = true;  // if false, length fields of 1 and 2 bytes become 4
    };

    // Takes ownership of the file. It may be null until `attachFile`.
    TslvStream(std::unique_ptr<CZFileBase> file, WORD formatVersion, WORD creatorFlags = 0);
    ~TslvStream() override;
    TslvStream(const TslvStream&) = delete;
    TslvStream& operator=(const TslvStream&) = delete;

    ErrorNumber attachFile(std::unique_ptr<CZFileBase> file);
    // Writes the buffered data and returns the file.
    ErrorNumber detachFile(std::unique_ptr<CZFileBase>& file);
    void setModes(const Modes& modes) noexcept { modes_ = modes; }
    const Modes& modes() const noexcept { return modes_; }
    void setDocument(RecordDocument* document) noexcept { document_ = document; }
    RecordDocument* document() const noexcept { return document_; }
    WORD formatVersion() const noexcept { return formatVersion_; }
    WORD creatorFlags() const noexcept { return creatorFlags_; }
    const CipherBlock& getHeaderBytes() const noexcept { return headerBytes_; }

    ErrorNumber flush();
    ErrorNumber rewind();
    DWORD getPosition() const noexcept { return output_->getPosition(); }
    ErrorNumber seek(std::int64_t offset, CZFileBase::Origin origin, DWORD& position);

    // Write and read the header record of stand-alone streams. A compressed section follows, up to the call
    // of `commitCompressed` or `endCompressedRead`.
    virtual ErrorNumber writeFileHeader();
    virtual ErrorNumber readFileHeader();
    ErrorNumber commitCompressed();
    ErrorNumber endCompressedRead();

    // Functions for writing. Integers of any size, enumerations and booleans are stored in the number of bits
    // in the name.
    ErrorNumber beginRecord(WORD tag, WORD version, LengthWidth width);
    ErrorNumber endRecord();
    // Writes a record without a body.
    ErrorNumber writeMark(WORD tag, WORD version) { return writeHeader(tag, version, LengthWidth::none); }
    template <FieldValue T>
    ErrorNumber writeInt8(T value) {
        return write(static_cast<BYTE>(value));
    }
    template <FieldValue T>
    ErrorNumber writeInt16(T value) {
        return write(static_cast<WORD>(value));
    }
    template <FieldValue T>
    ErrorNumber writeInt32(T value) {
        return write(static_cast<DWORD>(value));
    }
    template <FieldValue T>
    ErrorNumber writeInt64(T value) {
        return write(static_cast<std::uint64_t>(value));
    }
    ErrorNumber writeDouble(double value) { return write(std::bit_cast<std::uint64_t>(value)); }
    // Small numbers take less room: 15 bits in one or two bytes, 31 bits in two or four. Values that don't
    // fit, and negative ones, are written as 0.
    template <FieldValue T>
    ErrorNumber writePackedInt15(T value) {
        const auto number = static_cast<std::int64_t>(value);
        if (number < 0 || number > 0x7FFF) return write(BYTE{0});
        if (number < 0x80) return write(static_cast<BYTE>(number));
        return write(static_cast<WORD>(number | 0x8000));
    }
    template <FieldValue T>
    ErrorNumber writePackedInt31(T value) {
        const auto number = static_cast<std::int64_t>(value);
        if (number < 0 || number > 0x7FFFFFFF) return write(WORD{0});
        if (number < 0x8000) return write(static_cast<WORD>(number));
        return write(static_cast<DWORD>(number | 0x80000000));
    }
    ErrorNumber writePackedInt31Pair(LONG first, LONG second);
    ErrorNumber writePackedRect(const RECT& rectangle);
    ErrorNumber writeString(TextView text);
    // Writes a null string. Only records with counted strings distinguish it from an empty one.
    ErrorNumber writeMissingString();
    ErrorNumber writeBytesWithLength(const void* bytes, DWORD count);
    ErrorNumber writeRaw(const void* bytes, DWORD count);

    // Functions for reading. `openRecord` skips records until it finds the tag, and returns recordNotFound if
    // the stop tag comes first. Pass the newest version that the caller can read; `version` receives the
    // record's. If the record is newer, returns wrongVersion and leaves the record open. `consumed` grows by
    // the number of bytes skipped and read.
    ErrorNumber openRecord(WORD tag, WORD& version, WORD stopTag = defaultStopTag, DWORD* consumed = nullptr);
    // Finds out whether `openRecord` would find the record. The position of the stream doesn't change.
    ErrorNumber findRecord(WORD tag, bool& found, WORD stopTag = defaultStopTag);
    // Opens the next record, whatever its tag.
    ErrorNumber readRecordHeader(WORD& tag, WORD& version, DWORD* consumed = nullptr);
    // Leaves the record and skips its unread bytes.
    ErrorNumber closeRecord();
    // Returns the number of unread bytes: right after opening a record, its length.
    DWORD remainingInRecord() const noexcept {
        const DWORD position = getPosition();
        return !reading_.empty() && position < recordEnd_ ? static_cast<DWORD>(recordEnd_ - position) : 0;
    }
    // Returns the next record's tag, and leaves the stream before the record.
    ErrorNumber peekNextTag(WORD& tag);
    ErrorNumber peekRecordTag(WORD tag, bool& matches);
    ErrorNumber isFileHeaderNext(bool& matches) { return peekRecordTag(headerTag, matches); }

    // Read a number of any type. A signed type that is wider than the stored number keeps the sign.
    template <FieldValue T>
    ErrorNumber readInt8(T& value) {
        return read<BYTE>(value);
    }
    template <FieldValue T>
    ErrorNumber readInt16(T& value) {
        return read<WORD>(value);
    }
    template <FieldValue T>
    ErrorNumber readInt32(T& value) {
        return read<DWORD>(value);
    }
    template <FieldValue T>
    ErrorNumber readInt64(T& value) {
        return read<std::uint64_t>(value);
    }
    ErrorNumber readDouble(double& value) {
        std::uint64_t bits = 0;
        const ErrorNumber error = readInt64(bits);
        if (!error) value = std::bit_cast<double>(bits);
        return error;
    }
    template <FieldValue T>
    ErrorNumber readPackedInt15(T& value) {
        return readPacked<BYTE>(value);
    }
    template <FieldValue T>
    ErrorNumber readPackedInt31(T& value) {
        return readPacked<WORD>(value);
    }
    ErrorNumber readPackedInt31Pair(LONG& first, LONG& second);
    ErrorNumber readPackedRect(RECT& rectangle);
    ErrorNumber readString(CString& text, bool* missing = nullptr);
    ErrorNumber readRaw(void* buffer, DWORD count);
    ErrorNumber skipBytes(DWORD count);

protected:
    // Functions of `CZFileBuffer`, with which derived classes copy whole records as they are stored, without
    // removing the mask from their bytes (`initialMask`).
    BYTE* roomFor(DWORD count) noexcept { return output_->roomFor(count); }
    void advance(DWORD count) noexcept { output_->advance(count); }
    const BYTE* written(DWORD position, DWORD count) noexcept { return output_->written(position, count); }

private:
    struct Record {
        DWORD header;
        DWORD start;  // just after the length field
        std::uint64_t end;
        LengthWidth width;
        BYTE mask;
        bool outerCounted;  // whether the record around this one has counted strings
    };
    // Flags in a record's header word. The two bits above the flags are the width of the length field. The
    // bits below them are the tag, unless `tagFollows` is set.
    static constexpr WORD versionFollows = 0x2000;
    static constexpr WORD stringsAreCounted = 0x1000;
    static constexpr WORD bodyIsMasked = 0x0800;
    static constexpr WORD tagFollows = 0x0400;
    static constexpr WORD maxShortTag = 0x03FF;
    static constexpr BYTE widestLength = 0xC0;  // in the header word's first byte: a length field of 4 bytes

    enum class Section { none, writing, reading };

    template <class Stored>
    Stored masked(Stored value) const noexcept {
        return value ^ static_cast<Stored>(mask_ * 0x0101010101010101ull);
    }
    template <class Stored>
    ErrorNumber write(Stored value) {
        if (BYTE* destination = output_->place(sizeof(Stored))) {
            storeBig(destination, masked(value));
            return errors::none;
        }
        value = bigEndian(value);
        return writeRaw(&value, sizeof(value));
    }
    template <class Stored, FieldValue T>
    ErrorNumber read(T& value) {
        Stored stored;
        const BYTE* destination = nullptr;
        if (std::uint64_t{getPosition()} + sizeof(Stored) <= recordEnd_)
            destination = output_->take(sizeof(Stored));
        if (destination) {
            stored = masked(loadBig<Stored>(destination));
        } else {
            if (ErrorNumber error = readRaw(&stored, sizeof(stored))) return error;
            stored = bigEndian(stored);
        }
        value = fromStored<T>(stored);
        return errors::none;
    }
    // Reads a packed number. If the top bit is set, it has twice as many bytes.
    template <class Half, FieldValue T>
    ErrorNumber readPacked(T& value) {
        constexpr int bits = 8 * sizeof(Half);
        Half first = 0;
        Half second = 0;
        if (ErrorNumber error = read<Half>(first)) return error;
        if (first >> (bits - 1) == 0) {
            value = fromStored<T>(static_cast<DWORD>(first));
            return errors::none;
        }
        if (ErrorNumber error = read<Half>(second)) return error;
        value = fromStored<T>((static_cast<DWORD>(first) << bits | second) & ~(1u << (2 * bits - 1)));
        return errors::none;
    }

    // Limits nested records, because hostile files may nest them without end. Sound ones stay far below.
    static constexpr std::size_t deepestRecord = 200;
    // Whether the innermost record has no room for another one.
    bool atRecordEnd() const noexcept;
    ErrorNumber passRecords(WORD tag, WORD stopTag, WORD& found, WORD& version);
    ErrorNumber readHeader(WORD& tag, WORD& version);
    ErrorNumber readHeaderWords(WORD& tag, WORD& version, Record& record);
    ErrorNumber writeHeader(WORD tag, WORD version, LengthWidth width);
    Record leaveRecord() noexcept;
    // Changes the length field of a record to the widest, because its own is too short for the length.
    ErrorNumber widenLength(const Record& record, DWORD length);
    // Returns to the position before the record that was just opened.
    ErrorNumber leaveHeader();
    // Makes sure that the innermost record contains the next bytes.
    ErrorNumber holdInRecord(DWORD count);
    ErrorNumber readEncodedString(bool& missing);
    ErrorNumber beginCompressedWrite();
    ErrorNumber beginCompressedRead();
    void endSection() noexcept;

    std::unique_ptr<CZFileBase> file_;
    CZFileBuffer fileBuffer_;
    // The compressed section that is being written or read. `sectionFile_` has its decompressed bytes: when
    // writing, all of them, in memory; when reading, they are decompressed as needed.
    Section section_ = Section::none;
    bool enciphered_ = false;
    std::unique_ptr<CZFileBase> sectionFile_;
    std::unique_ptr<CZFileBuffer> sectionBuffer_;
    CZFileBuffer* output_ = &fileBuffer_;

    BYTE mask_ = initialMask;
    bool countedStrings_ = false;  // in the record being read
    std::uint64_t recordEnd_ = unbounded;
    static constexpr std::uint64_t unbounded = ~std::uint64_t{0};
    std::vector<Record> writing_;
    std::vector<Record> reading_;
    // Buffers for encoding strings, as large as the longest string so far.
    std::vector<BYTE> narrow_;
    std::vector<char16_t> wide_;

    Modes modes_;
    RecordDocument* document_ = nullptr;
    CipherBlock headerBytes_ = defaultHeaderBytes;
    WORD formatVersion_;
    WORD creatorFlags_;
};

}  // namespace varnock
