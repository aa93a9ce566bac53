// Reads the records of report files of version 4 and earlier. If a record doesn't have the expected layout,
// throws invalidRecord, which the reader's entry points return as an error.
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
// Ignores the error, so that reading continues without a damaged part. Throws it only if the machine failed,
// for instance because of too little memory.
void leaveOutDamaged(ErrorNumber error);
inline void require(bool isSound) {
    if (!isSound) fail(errors::invalidRecord);
}
// Converts a number to an enumeration whose values begin with 0. Throws if the number is too large.
template <class Enum>
Enum upTo(Enum last, DWORD value) {
    require(value <= static_cast<DWORD>(last));
    return static_cast<Enum>(value);
}

// Sets an option that only affects the appearance. Ignores unknown values, because older programs didn't
// initialize options that the field's type doesn't use.
template <class Enum>
void setKnown(Enum& option, Enum last, DWORD value) {
    if (value <= static_cast<DWORD>(last)) option = static_cast<Enum>(value);
}

// One record. Numbers are little-endian. Texts have one byte per character and end with a zero.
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
    // Return `absent` if the record ends before the number, because earlier versions didn't write it.
    WORD wordOr(std::size_t offset, WORD absent) const { return holds(offset, 2) ? word(offset) : absent; }
    DWORD dwordOr(std::size_t offset, DWORD absent) const {
        return holds(offset, 4) ? dword(offset) : absent;
    }

    // Throws if the text doesn't end within `room` bytes.
    CString text(std::size_t offset = 0, std::size_t room = CZChunkFile::maxChunkSize) const;
    // Moves `offset` past the text and its closing zero.
    CString nextText(std::size_t& offset) const;
};

// Reads the records of a file, one after another.
class RecordSource {
public:
    explicit RecordSource(CZChunkFile& file) : file_(file) {}

    CZChunkFile& file() const noexcept { return file_; }
    bool isAtEnd() { return !peek(); }
    bool isNext(RecordTag tag);

    Record readAny();
    // If the next record is of another kind, skips it and throws.
    Record read(RecordTag tag, std::size_t leastSize = 0);
    std::optional<Record> readIfNext(RecordTag tag);
    std::optional<Record> readIfNext(RecordTag tag, std::size_t exactSize);
    // Returns an empty text if the next record is of another kind.
    CString readOptionalText(RecordTag tag);
    // Throws endOfFile if there is no such record.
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
