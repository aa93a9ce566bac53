// The records of report files of version 4 and earlier. Whatever doesn't fit their layout is thrown as
// invalidRecord, which the reader's entry points turn into their answer.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "foundation/errors/error_chain.h"
#include "foundation/records/chunk_file.h"

namespace varnock::legacy {

enum class RecordTag : WORD {
    header = 4096,
    database = 4097,
    section = 4098,
    line = 4099,
    textRun = 4100,
    text = 4101,
    itemFormat = 4102,
    fieldReference = 4103,
    databaseFieldName = 4104,
    font = 4106,
    formulaCounts = 4107,
    formulaHeader = 4108,
    formulaName = 4109,
    formulaText = 4110,
    selectionFormulaText = 4111,
    summaryField = 4112,
    sortDirection = 4113,
    group = 4114,
    tabRun = 4115,
    specialField = 4116,
    printerNames = 4117,
    printerSettings = 4118,
    border = 4119,
    literalText = 4120,
    title = 4121,
    comments = 4122,
    graphicHeader = 4123,
    picture = 4124,
    pictureText = 4125,
    picturePiece = 4126,
    oleObject = 4128,
    blobFieldPiece = 4129,
    margins = 4130,
    reportOptions = 4131,
    reportOptionsTexts = 4135,
    lineObject = 4136,
    boxObject = 4137,
    itemColour = 4138,
    oleStorage = 4139,
    databaseFieldNameEx = 4140,
    crossTab = 4141,
    savedRecords = 4142,
    savedMemos = 4143,
    crossTabGrid = 4144,
    crossTabGroup = 4145,
    crossTabCell = 4146,
    crossTabEmptyCell = 4147,
    crossTabFirstItem = 4148,
    crossTabDroppedItem = 4151,
    blobField = 4152,
    savedOrder = 4153,
    chart = 4154,
    chartTexts = 4155,
    chartEngineData = 4156,
    specifiedGroup = 4157,
    specifiedOthersName = 4158,
    topNOthersName = 4159,
    groupNameField = 4160,
    parameterField = 4161,
};

[[noreturn]] void fail(ErrorNumber error);
// Goes on without a part that can't be read, unless the machine failed to read it.
void leaveOutDamaged(ErrorNumber error);
inline void require(bool isSound) {
    if (!isSound) fail(errors::invalidRecord);
}
// For enumerations that count from 0.
template <class Enum>
Enum upTo(Enum last, DWORD value) {
    require(value <= static_cast<DWORD>(last));
    return static_cast<Enum>(value);
}

// For what only changes looks. Older programs didn't set what the field's type has no use for, so an unknown
// value leaves the option as it is.
template <class Enum>
void setKnown(Enum& option, Enum last, DWORD value) {
    if (value <= static_cast<DWORD>(last)) option = static_cast<Enum>(value);
}

// One record. Numbers are little-endian, texts are narrow and end with a zero.
struct Record {
    RecordTag tag{};
    std::vector<BYTE> bytes;

    std::size_t size() const noexcept { return bytes.size(); }
    bool holds(std::size_t offset, std::size_t count) const noexcept { return offset + count <= size(); }
    std::span<const BYTE> span(std::size_t offset, std::size_t count) const;

    BYTE byte(std::size_t offset) const { return span(offset, 1)[0]; }
    WORD word(std::size_t offset) const;
    LONG signedWord(std::size_t offset) const { return static_cast<std::int16_t>(word(offset)); }
    bool flag(std::size_t offset) const { return word(offset) != 0; }
    DWORD dword(std::size_t offset) const;
    double real(std::size_t offset) const;
    // For fields that earlier versions didn't write.
    WORD wordOr(std::size_t offset, WORD absent) const { return holds(offset, 2) ? word(offset) : absent; }
    DWORD dwordOr(std::size_t offset, DWORD absent) const {
        return holds(offset, 4) ? dword(offset) : absent;
    }

    // It must end within `room` bytes.
    CString text(std::size_t offset = 0, std::size_t room = CZChunkFile::largestChunk) const;
    // Moves `offset` behind the text.
    CString nextText(std::size_t& offset) const;
};

// The records of a file, one after another.
class RecordSource {
public:
    explicit RecordSource(CZChunkFile& file) : file_(file) {}

    CZChunkFile& file() const noexcept { return file_; }
    bool isAtEnd() { return !peek(); }
    bool isNext(RecordTag tag);

    Record readAny();
    // A record of another kind is an error, but is passed all the same.
    Record read(RecordTag tag, std::size_t leastSize = 0);
    std::optional<Record> readIfNext(RecordTag tag);
    std::optional<Record> readIfNext(RecordTag tag, std::size_t exactSize);
    // Empty without the record.
    CString readOptionalText(RecordTag tag);
    // endOfFile when there is none.
    void skipTo(RecordTag tag);

private:
    struct Head {
        RecordTag tag;
        WORD size;
    };
    std::optional<Head> peek();

    CZChunkFile& file_;
};

}  // namespace varnock::legacy
