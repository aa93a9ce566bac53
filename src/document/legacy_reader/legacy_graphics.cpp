// Reads pictures and embedded objects of other programs in reports of version 4 and earlier.
#include "document/legacy_reader/legacy_report_reader.h"
#include "foundation/files/stream_file.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/ole_object.h"
#include "records/document/data_document.h"

namespace varnock::legacy {

namespace {

// Passes a failed storage call to `fail`, so that it reaches `guarded` in `readGraphic` like other
// reading errors.
void checkStorage(HRESULT result) {
    if (failed(result)) fail(storageErrorToCode(result));
}

// Tells which objects form the leading run of a section's list, after which `readGraphic` places
// the next graphic.
bool isGraphicObject(const std::unique_ptr<RDReportObject>& object) {
    return object->isBlobFieldObject() || object->isOleObject() || object->isAnalysisObject();
}

}  // namespace

void LegacyReportReader::readGraphics(WORD count, RDSection& section) {
    for (; count > 0; --count) readGraphic(section);
}

// Reads a header, then a body whose tag selects the reader for the records that follow. A failure
// is thrown on, which also ends the loop in `readGraphics`.
void LegacyReportReader::readGraphic(RDSection& section) {
    const Record head = records_.read(RecordTag::graphicHeader, 30);
    const Record body = records_.readAny();
    std::unique_ptr<RDGraphicObject> graphic;
    const ErrorNumber error = guarded([&] {
        if (body.tag == RecordTag::picture) graphic = readPicture(body, section);
        if (body.tag == RecordTag::oleObject) graphic = readOleObject(body, section);
        if (body.tag == RecordTag::blobField) graphic = readBlobFieldObject(body, section);
        if (body.tag == RecordTag::chart) graphic = readChart(body, section);
    });
    // `graphic` is null after an error, but also for an unknown tag, where no error was raised.
    // Both are reported as an invalid record, while a lack of memory keeps its own code.
    if (!graphic) {
        orThrow(setError(error == errors::memoryFull ? error : errors::invalidRecord, error));
    }

    graphic->formatToChange().visible = head.flag(2);
    const LONG left = boundedLength(head.signedWord(22));
    const LONG top = boundedLength(head.signedWord(24));
    // Keeps sizes and edges from collapsing: if `left` is 100, a stored right edge of 100 or less
    // becomes 101.
    graphic->setPictureGeometry(
        {std::max<LONG>(head.signedWord(6), 1), std::max<LONG>(head.signedWord(8), 1)},
        {head.signedWord(14), head.signedWord(16), head.signedWord(18), head.signedWord(20)},
        {left, top, std::max(head.signedWord(26), left + 1), std::max(head.signedWord(28), top + 1)});
    // Only ever enlarges the section: a height of 500 and a stored bottom edge of 800 give 800.
    section.setHeight(std::max(section.getHeight(), head.signedWord(28)));

    // Inserts the object below the texts, in the order of the file.
    const auto& objects = section.objects();
    // The index of the first object that isn't a graphic. Two pictures followed by a text give 2,
    // and a list with only graphics gives its size, so the object is appended.
    const auto place = std::ranges::find_if_not(objects, isGraphicObject) - objects.begin();
    section.insertObjectAt(std::move(graphic), static_cast<WORD>(place));
}

// Reads the pieces of a block. Allocates memory only as they are read, because the announced size may be
// wrong.
GlobalBlockPtr LegacyReportReader::readPieces(const Record& announcement, RecordTag tag) {
    // Each piece but the last contributes exactly this many bytes. A block of 70000 bytes in three
    // pieces is read as 32767, 32767 and 4466.
    constexpr std::size_t wholePiece = 32767;
    const std::size_t size = announcement.dword(0);
    std::vector<BYTE> bytes;
    for (WORD left = announcement.word(8); left > 0; --left) {
        const std::size_t rest = size - bytes.size();
        // Keeps `bytes` from growing past `size`, because the unsigned subtraction above would
        // then wrap around to a huge rest.
        require(left == 1 || rest >= wholePiece);
        const Record piece = records_.read(tag, 1);
        const std::span<const BYTE> part = piece.span(0, left == 1 ? rest : wholePiece);
        bytes.insert(bytes.end(), part.begin(), part.end());
    }
    // Also rejects a count of 0 pieces, which skips the loop and leaves `bytes` empty.
    require(size > 0 && bytes.size() == size);
    GlobalBlockPtr block = GlobalBlock::copyOf(bytes);
    if (!block) fail(errors::memoryFull);
    return block;
}

std::unique_ptr<RDGraphicObject> LegacyReportReader::readPicture(const Record& body, RDSection& section) {
    // The text isn't used, but its record must be consumed to reach the pieces.
    records_.read(RecordTag::pictureText);
    auto item = std::make_unique<RDOleItem>(&document_);
    require(item->createFromDib(readPieces(body, RecordTag::picturePiece)));
    return std::make_unique<RDOleObject>(&section, std::move(item));
}

// Copies the object to the document's own storage, where a save looks for it.
std::unique_ptr<RDGraphicObject> LegacyReportReader::readOleObject(const Record& body, RDSection& section) {
    records_.read(RecordTag::oleStorage, 6);
    require(storage_ && document_.rootStorage());
    CountedPtr<IStorage> source;
    checkStorage(storage_->OpenStorage(body.text(), stgm::read | stgm::shareExclusive, source.out()));

    auto item = std::make_unique<RDOleItem>(&document_);
    CountedPtr<IStorage> copy;
    checkStorage(document_.rootStorage()->CreateStorage(
        item->storageName(), stgm::create | stgm::readWrite | stgm::shareExclusive, copy.out()));
    checkStorage(source->CopyTo(copy.get()));
    // Releases the copy before loading, because it was created for exclusive access and can't be
    // opened a second time while it is held.
    copy.reset();
    orThrow(item->loadObject());
    return std::make_unique<RDOleObject>(&section, std::move(item));
}

std::unique_ptr<RDGraphicObject> LegacyReportReader::readBlobFieldObject(const Record& body,
                                                                         RDSection& section) {
    // The body itself holds the saved index and offset of the first reference, so the chain starts
    // with the next record instead of a `fieldReference` record.
    const Referent shown = resolve(readReferenceChain({{records_.readAny(), body.word(10), body.word(12)}}));
    auto object = std::make_unique<RDBlobFieldObject>(&section, shown.field.get());
    // A size of 0 means that no image is stored, and `readPieces` would reject it.
    if (body.dword(0) > 0) object->setImageData(readPieces(body, RecordTag::blobFieldPiece));
    return object;
}

}  // namespace varnock::legacy
